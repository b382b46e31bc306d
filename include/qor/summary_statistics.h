/* Summary statistics of p variables over n observations: a task names the data, the parameters and the arrays for the
   results; a method computes the estimates that are asked for.

     #include <qor/summary_statistics.h>
     #include <stdio.h>

     int main(void) {
       int p = 2, n = 4, storage = SSColumns, full = SSFull;
       double x[4][2] = {{1, 2}, {2, 4}, {3, 7}, {4, 7}}, means[2], cov[2][2];
       SSTask* task;
       __kaddSSNewTask(&task, &p, &n, &storage, x[0], 0, 0, 0);
       __kaddSSEditCovCor(task, means, cov[0], &full, 0, 0);
       _kaddSSBasic(task, SSEstCov, SSMethodOnePass, qor_serv_threader_table());
       printf("%g %g\n", means[1], cov[0][1]);
       __kadSSDeleteTask(&task);
     }

     5 3

   Functions whose names begin with kadd are for double arrays, those with kads for float ones; a task serves one of the
   two. It keeps addresses only, so what they point to must stay while the task is used. Functions return 0, a
   negative status when they fail, or a positive one as a warning.

   Equal calls give equal bits, however threads are timed. Another number of threads may move the last ones: null in
   place of a threading table, or a table with a fixed limit, gives the same on every machine. */
#ifndef QOR_SUMMARY_STATISTICS_H
#define QOR_SUMMARY_STATISTICS_H
#include <qor/threader.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* Estimates. The result of SSEstKurtosis goes to the array at SSParKurtosis, and so on. All that one function computes
   can be asked for together; it passes over those of the others and returns 0, as when Basic is asked for a minimum.
   Functions that compute a single thing don't read them: 0 will do.

   A NaN makes NaNs of all results that it takes part in; but minima and maxima pass over it, and what sorts takes it
   for the greatest number. Choose a unit in which powers of deviations don't leave the range of the type. */
#define SSEstMean UINT64_C(0x1)
#define SSEstRawMoment2 UINT64_C(0x2)
#define SSEstRawMoment3 UINT64_C(0x4)
#define SSEstRawMoment4 UINT64_C(0x8)
#define SSEstCentralMoment2 UINT64_C(0x10) /* the variance, without bias */
#define SSEstCentralMoment3 UINT64_C(0x20)
#define SSEstCentralMoment4 UINT64_C(0x40)
#define SSEstKurtosis UINT64_C(0x80)   /* central moment 4 / variance^2 - 3: 0 for normal data */
#define SSEstSkewness UINT64_C(0x100)  /* central moment 3 / variance^1.5; both with the variance without bias */
#define SSEstVariation UINT64_C(0x200) /* deviation over mean */
#define SSEstMinimum UINT64_C(0x400)
#define SSEstMaximum UINT64_C(0x800)
#define SSEstCov UINT64_C(0x1000)
#define SSEstCor UINT64_C(0x2000)       /* with the variances on the diagonal */
#define SSEstPooledCov UINT64_C(0x4000) /* and the pooled mean */
#define SSEstGroupCov UINT64_C(0x8000)  /* and the means of the groups */
#define SSEstQuantiles UINT64_C(0x10000)
#define SSEstOrderStats UINT64_C(0x20000) /* the sorted observations */
#define SSEstPartialCov UINT64_C(0x100000)
#define SSEstPartialCor UINT64_C(0x200000) /* with the partial variances on the diagonal */
#define SSEstSum UINT64_C(0x2000000)
#define SSEstRawSum2 UINT64_C(0x4000000)
#define SSEstRawSum3 UINT64_C(0x8000000)
#define SSEstRawSum4 UINT64_C(0x10000000)
#define SSEstCentralSum2 UINT64_C(0x20000000)
#define SSEstCentralSum3 UINT64_C(0x40000000)
#define SSEstCentralSum4 UINT64_C(0x80000000)
#define SSEstCrossProduct UINT64_C(0x100000000) /* sums of products of deviations */
#define SSEstMedianAbsDev UINT64_C(0x200000000) /* the median of the deviations from the median */
#define SSEstMeanAbsDev UINT64_C(0x400000000)   /* the mean of the deviations from the mean */
#define SSEstPooledMean UINT64_C(0x800000000)
#define SSEstGroupMean UINT64_C(0x1000000000)

/* Methods of the Basic computation.
   Fast: sums of powers, the quickest way to means. Variances and what is made from them lose digits when deviations are
     small beside the mean; in float all of them, when the mean is a thousand deviations. Kurtosis loses all of them
     when it is thirty, in double some thousand.
   OnePass: running means and deviations from them, accurate for everything.
   UserMean: deviations from the means that the task holds. Two calls are the most accurate way, and but for matrices
     and 32 variables or more the fastest from some hundred observations on; kurtosis of doubles takes a third of the
     time of OnePass:

       _kaddSSBasic(task, SSEstMean, SSMethodFast, threading);
       _kaddSSBasic(task, SSEstKurtosis, SSMethodUserMean, threading);

     About means that aren't the data's own, variances and covariances are the spread about those. All batches take the
     same means.
   Conversion: reads no observations; turns sums into moments, and cross-products into covariance and correlation. */
enum { SSMethodFast = 0x1, SSMethodOnePass = 0x2, SSMethodUserMean = 0x100, SSMethodConversion = 0x200 };

/* Methods of the others. */
enum {
  SSMethodRepair = 0x4,
  SSMethodRobust = 0x8,
  SSMethodMissing = 0x10,
  SSMethodOutliers = 0x20,
  SSMethodStreamAnswer = 0x40, /* adds the observations, then answers */
  SSMethodStreamAdd = 0x80,    /* adds them only */
  SSMethodSort = 0x100000
};

/* Storage codes. SSColumns is a table with a line for each observation: x[n][p] in C, shape (n, p) in NumPy. SSRows has
   a line for each variable: x[p][n], shape (p, n). */
enum { SSRows = 0x10000, SSColumns = 0x20000 };
/* Symmetric matrices: full, or one triangle packed column by column. */
enum { SSFull = 0, SSUpper = 1, SSLower = 2 };

/* Parameters of a task: SSParMeans and so on, as summary_statistics_parameters.def lists them. */
enum SSParameter {
#define QOR_PARAMETER(number, name, kind, status) SSPar##name = number,
#include <qor/summary_statistics_parameters.def>
  SSParCount = 0
#define QOR_PARAMETER(number, name, kind, status) +1
#include <qor/summary_statistics_parameters.def>
};

/* Statuses. When a parameter is missing, its own tells which: SSErrorMeans, or -4006, and so on. A number from -4001 to
   -4085 that isn't here stands in the last column of summary_statistics_parameters.def; -4044 says that one of the
   storage codes is missing. */
enum SSStatus {
#define QOR_PARAMETER(number, name, kind, status) SSError##name = status,
#include <qor/summary_statistics_parameters.def>
  SSErrorStorageCode = -4003, /* unknown storage code */
  SSErrorMethod = -4029,      /* no such method, or it can't give that estimate */
  SSErrorTask = -4031,        /* no task */
  SSErrorMemory = -4000,
  SSErrorNoResult = -4026,      /* too few observations are left */
  SSErrorNoGroups = -4030,      /* no group indices, or no group selection */
  SSErrorNotDefinite = -4033,   /* a covariance matrix is not positive definite */
  SSErrorMvParamValue = -4050,  /* there must be 5 parameters */
  SSErrorMvImputations = -4051, /* nothing is missing, or no imputation is asked for */
  SSErrorMvValuesSize = -4058,
  SSErrorMvEstimatesSize = -4059,
  SSErrorMvNoResults = -4060,
  SSErrorMvMissingCount = -4063, /* the data hold another number of missing values */
  SSErrorNoStreamParamCount = -4064,
  SSErrorStreamEpsilon = -4067,
  SSErrorAllEigenvalues = -4072, /* all eigenvalues are too small */
  SSErrorPartialSets = -4073,    /* no kept variables, or no conditioning ones */
  SSErrorSortInPlace = -4085,    /* only all variables can be sorted in place */
  SSErrorRobustEigenvalues = -5000,
  SSErrorNotPositive = -5010, /* the conditioning variables' covariance is not positive definite */
  SSErrorNoInverse = -5011,
  SSErrorMvConditional = -5021, /* of missing values: a conditional covariance has no Cholesky factor */
  SSErrorMvNoise = -5022,       /* no random numbers for values */
  SSErrorMvNormals = -5023,     /* none for parameters */
  SSErrorMvScale = -5024,       /* the scale of the posterior has no Cholesky factor */
  SSErrorMvInverse = -5025,     /* a drawn factor has no inverse */
  SSErrorEigenvalues = -5030,
  SSErrorRankEigenvalues = -5040, /* of the test of a covariance matrix */
  SSErrorCovFactor = -5041,       /* a covariance matrix has no Cholesky factor */
  SSErrorCovInverse = -5042,
  SSWarningNothingToRepair = 4029,
  SSErrorParameter = -3, /* no such parameter, or it is of the other kind */
  SSOk = 0
};

typedef struct SSTask SSTask;

/* Frees the task and sets it to null. */
int32_t __kadSSDeleteTask(SSTask** task);

/* Integers are int32_t, or int64_t in tasks made with wide_integers other than 0. */
int32_t __kadiSSEditTask(SSTask* task, int64_t parameter, const void* integers);

/* Functions of one precision: t is d or s, T double or float.

   Weights and selection of a new task may be null. The selection has a 1 for each variable that gets results, and 0 for
   the others. Without x, it and its count and storage can be set later.

   A weight says how much an observation is worth, not how often it came. Only ratios of weights matter, but for sums.
   With W for the sum of all, variances are divided by W - (sum of squared weights) / W; that is n - 1 when all are 1.
   Basic, pooled covariance, mean absolute deviations, weighted medians and the outlier search read weights. All others
   pass over them, so there an observation of weight 0 counts like any other.

   __kaddSSEditTask and __kadsSSEditTask set any array, __kadiSSEditTask any integer. Editors of several parameters
   leave one as it was where they get a null pointer. */
#define QOR_DECLARE_SUMMARY_STATISTICS(t, T)                                                                           \
  int32_t __kad##t##SSNewTask(SSTask** task, const void* p, const void* n, const void* x_storage, const T* x,          \
                              const T* weights, const void* selection, uint32_t wide_integers);                        \
  int32_t __kad##t##SSEditTask(SSTask* task, int64_t parameter, const T* array);                                       \
  int32_t __kad##t##SSEditMoments(SSTask* task, T* means, T* raw2, T* raw3, T* raw4, T* central2, T* central3,         \
                                  T* central4);                                                                        \
  int32_t __kad##t##SSEditSums(SSTask* task, T* sums, T* raw2, T* raw3, T* raw4, T* central2, T* central3,             \
                               T* central4);                                                                           \
  int32_t __kad##t##SSEditCovCor(SSTask* task, T* means, T* cov, const void* cov_storage, T* cor,                      \
                                 const void* cor_storage);                                                             \
  int32_t __kad##t##SSEditCP(SSTask* task, T* means, T* sums, T* cross_product, const void* storage);                  \
  int32_t __kad##t##SSEditPartialCovCor(                                                                               \
      SSTask* task, const void* indices, const T* cov, const void* cov_storage, const T* cor, const void* cor_storage, \
      T* partial_cov, const void* partial_cov_storage, T* partial_cor, const void* partial_cor_storage);               \
  int32_t __kad##t##SSEditQuantiles(SSTask* task, const void* order_count, const T* orders, T* quantiles,              \
                                    T* order_stats, const void* order_stats_storage);                                  \
  int32_t __kad##t##SSEditStreamQuantiles(SSTask* task, const void* order_count, const T* orders, T* quantiles,        \
                                          const void* param_count, const T* params);                                   \
  int32_t __kad##t##SSEditPooledCovariance(SSTask* task, const void* group_indices, T* pooled_mean, T* pooled_cov,     \
                                           const void* group_selection, T* group_means, T* group_cov);                 \
  int32_t __kad##t##SSEditRCov(SSTask* task, const void* cov_storage, const void* param_count, const T* params,        \
                               T* robust_mean, T* robust_cov);                                                         \
  int32_t __kad##t##SSEditOutDetect(SSTask* task, const void* param_count, const T* params, T* weights);               \
  int32_t __kad##t##SSEditMissingVals(SSTask* task, const void* param_count, const T* params, const void* count_a,     \
                                      T* array_a, const void* count_b, T* array_b, const void* count_c, T* array_c,    \
                                      const void* count_d, T* array_d);                                                \
  int32_t __kad##t##SSEditMtxParametrz(SSTask* task, const T* cor, const void* cor_storage, T* param_cor,              \
                                       const void* param_cor_storage);
QOR_DECLARE_SUMMARY_STATISTICS(d, double)
QOR_DECLARE_SUMMARY_STATISTICS(s, float)
#undef QOR_DECLARE_SUMMARY_STATISTICS

/* Means, moments, sums, covariance, correlation, cross-products. Means and variances:

     __kaddSSEditMoments(task, means, raw2, 0, 0, variances, 0, 0);
     _kaddSSBasic(task, SSEstCentralMoment2, SSMethodOnePass, threading);

   What an estimate is made from is computed too, and needs its arrays:

     Cov, Cor, CrossProduct        means
     CentralMoment2, 3, 4          means, raw moments from 2 to the same order
     Variation                     means, raw moment 2, central moment 2
     Skewness                      means, raw moments 2 and 3, central moments 2 and 3
     Kurtosis                      means, raw moments 2 to 4, central moments 2 and 4
     CentralSum2, 3, 4             means; by the method Fast also raw moments from 2 to the same order

   Where all values are alike, correlation, skewness and kurtosis are NaN.

   Data can come in batches: put two zeros at SSParAccWeights before the first one, and call with each batch in turn at
   SSParObservations. A call goes on from what the last one left there and in the results. All batches must ask for the
   same estimates by the same method; those of the one-pass method must ask for a central sum of order 3 or 4 together
   with the ones below it. */
int32_t _kaddSSBasic(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSBasic(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* Quantiles of the orders given, from 0 to 1, and order statistics. The quantile of order q is observation q (n - 1) of
   the sorted ones, counted from 0; between two of them it is linear. The results of the selected variables are packed:
   those of the i-th one begin at quantiles[i * order_count]. Method SSMethodFast. */
int32_t _kaddSSQuantiles(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSQuantiles(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* The sorted observations of the selected variables, packed in the same way; also in place of the observations. The
   storage code SSParSortedObsStorage is set with __kadiSSEditTask. Method SSMethodSort. */
int32_t _kaddSSSort(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSSort(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* Approximate quantiles of data that come in portions of any size: each call adds the task's observations to a summary
   that the task keeps. The one parameter, epsilon, says how far off a quantile may be: by about epsilon times the
   number of observations, in rank; at the upper end, by three times that. Methods SSMethodStreamAdd and
   SSMethodStreamAnswer; a last call with 0 observations only answers. A call that fails has added nothing. */
int32_t _kaddSSStreamQuantiles(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSStreamQuantiles(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
/* Forgets the summary. */
void __kadSQuantilesFreeBuffers(SSTask* task);

/* SSEstMinimum and SSEstMaximum. They go on from what the results hold, so preset these to infinity and minus infinity
   before the first batch. Method SSMethodFast. */
int32_t _kaddSSMinmax(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSMinmax(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* SSEstMedianAbsDev and SSEstMeanAbsDev. Method SSMethodFast; with SSMethodUserMean the task's means stand for those of
   the data. */
int32_t _kaddSSMAD(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSMAD(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* The weighted quantile of every variable for the first quantile order (0.5: the median); that of variable j goes to
   quantiles[j]. The last three arguments are not read. */
int32_t _kaddSSWMedian(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSWMedian(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* Means and covariances of groups: group_indices holds the group of every observation, from 0 on. Pooled estimates take
   in all groups; those of single groups (SSEstGroupMean, SSEstGroupCov) are written one after the other for the groups
   whose entry in group_selection is 1. The storage codes SSParPooledCovStorage and SSParGroupCovStorage are set with
   __kadiSSEditTask. Method SSMethodOnePass. */
int32_t _kaddSSPooledCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSPooledCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* Covariance and correlation of the variables marked 1 in the partial indices without the linear influence of those
   marked -1, from the task's covariance matrix or, if it has none, from its correlation matrix. Method SSMethodFast. */
int32_t _kaddSSPartialCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSPartialCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* The correlation matrix nearby that is positive definite, at SSParParamCor. Returns SSWarningNothingToRepair when the
   matrix is so already. Method SSMethodRepair. */
int32_t _kaddSSCorParametrization(SSTask* task, uint64_t estimates, uint64_t method);
int32_t _kadsSSCorParametrization(SSTask* task, uint64_t estimates, uint64_t method);

/* Marks outliers: their weight becomes 0, that of the others 1 or what the task's weights say. Three parameters: 1 to
   begin at the mean, else at the median (the default); alpha, the level of the threshold (0.05); the relative change at
   which the search ends (0.005). Each pass cuts off what the one before left, so by default more clean data than alpha
   are marked: 19 % of one variable, 12 % of two, 8 % of ten, and of a few hundred observations sometimes half. An alpha
   of 0.001 marks no more than that. Needs 5 clean observations for every variable. Leave out variables in which half of
   the observations or more are equal: the others may all be marked, unless they are equal too and make up 30 %. Method
   SSMethodOutliers. */
int32_t _kaddSSOutliersDetection(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSOutliersDetection(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* Mean and covariance that outliers don't spoil. Four parameters: the part of the data that may be arbitrary (by
   default nearly half); the part of clean data that gets no weight (0.001); the change of the weights at which the
   rounds end (0.001); the most rounds (100). For up to 4 variables the defaults cut off far observations sharply;
   outliers that are only a few deviations off are then handled better with a smaller first parameter, or with no
   rounds. The covariance grows with the spoiled part: 5 % of far outliers make it 7 % too great for 2 variables, and
   2 % for 20. Basic with the weights that SSMethodOutliers gives for an alpha of 0.001 is right within 2 %. Method
   SSMethodRobust. */
int32_t _kaddSSRobustCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSRobustCovariance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* Always fails: no task can hold a centre and an inverse covariance. */
int32_t _kaddSSMahDistance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);
int32_t _kadsSSMahDistance(SSTask* task, uint64_t estimates, uint64_t method, const ThreaderTable* threading);

/* Fills gaps in normal data by multiple imputation. A gap is a NaN with its sign bit set: -NAN in C, -numpy.nan in
   Python. The constant NAN has no sign and counts as a value. First the likeliest mean and covariance are found, then
   values and parameters are drawn in turn; x holds the last values drawn. The same task gives the same draws.

   Take out outliers before. Leave out variables without any value, which get numbers around 0 if the call succeeds at
   all, and those without gaps whose values are all alike: with them it fails.

     Parameters: most rounds of the search (0: 50); rounds of drawing for each imputation, L (0: 30); the change that
                 ends the search, with variances as 1 (0: 0.001); imputations, m; missing values, k
     A: where the search begins. B: a prior: means, the observations that they are worth, degrees of freedom, scale.
        A scale of zeros, or no prior, gives each variable the spread of one observation around what the others say.
     C: receives the m * k values drawn. D: receives the m * L estimates. Only C or D must be given.
   An estimate is the p means and the upper triangle of the covariance, row by row. Method SSMethodMissing. */
int32_t _kaddSSMissingValues(SSTask* task, uint64_t estimates, uint64_t method);
int32_t _kadsSSMissingValues(SSTask* task, uint64_t estimates, uint64_t method);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
