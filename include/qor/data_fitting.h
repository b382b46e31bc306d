/* Data fitting: splines through the values of one or more functions at the points of a partition.

     #include <qor/data_fitting.h>
     #include <stdio.h>

     int main(void) {
       const double x[] = {0, 1, 2, 3, 4}, y[] = {0, 1, 4, 9, 16}, sites[] = {0.5, 2.25};
       const int64_t orders[] = {1, 1};            // the value and the first derivative
       double coefficients[4 * (5 - 1)], r[2][2];  // a cubic has 4 for each interval between the 5 points
       DfTask* task;
       qor_df_kernel_dNewTask1D(&task, 5, x, DfPartitionAny, 1, y, DfStorageDefault, 1);
       qor_df_kernel_dEditPPSpline1D(task, 4, DfTypeCubic, DfBcNotAKnot, NULL, DfIcNone, NULL, coefficients, 0);
       qor_df_kernel_dDFNaturalCubicSpline1D(task, 0, 0, NULL);
       qor_df_kernel_dDFInterpolate1D(task, DfRequestValues, 0, 2, sites, DfSitesAny, 2, orders, NULL, r[0],
                                      DfResultsByFunction, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL);
       for (int i = 0; i < 2; ++i) printf("%.2f: value %.4f, slope %.4f\n", sites[i], r[i][0], r[i][1]);
       qor_df_kernel_DeleteTask(&task);
     }

     0.50: value 0.2500, slope 1.0000
     2.25: value 5.0625, slope 4.5000

   Which spline to take:

     smooth data          NaturalCubic with DfBcNotAKnot, from four points on; for fewer with DfBcFreeEnd
     periodic data        NaturalCubic with DfBcPeriodic. The last value is the first again, and sites lie in the period
     data that only rise  HymanCubic with DfBcFreeEnd, which never falls between them
     jumps and outliers   AkimaCubic with DfBcNone, which bends only near them

   One task fits all functions over the same points, such as the channels of a recording: DfStorageColumns reads them
   sample by sample, and DfResultsBySite writes them so.

   A task keeps the caller's arrays by address and copies none of them: to fit other values, write them there and
   construct again. Several threads may search, interpolate and integrate with one task at a time, while none edits it
   or constructs. Every function returns a status. Arguments `method` and `format` are 0, and a threading table (the
   last NULL above) may be that of qor_serv_threader_table().

   Functions beginning with qor_df_kernel_d work on tasks of doubles, those with qor_df_kernel_s on tasks of floats. A
   float site has 24 bits and is off by up to n / 2^24 of a step among n points: beyond some thousand take doubles. */
#ifndef QOR_DATA_FITTING_H
#define QOR_DATA_FITTING_H
#include <qor/threader.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

typedef struct DfTask DfTask;

/* What a function returns: 0, or the first thing that it found wrong. */
enum DfStatus {
  DfOk = 0,
  DfNoTask = -1000, /* or one of the other precision */
  DfNoMemory = -1001,
  DfBadMethod = -1002,
  DfBadPointCount = -1004,
  DfNoPartition = -1005,
  DfBadPartitionHint = -1006,
  DfBadFunctionCount = -1007,
  DfNoFunctions = -1008,
  DfBadFunctionStorage = -1009,
  DfBadSplineOrder = -1010, /* also a construction of another order than the task's */
  DfBadSplineType = -1011,
  DfBadInternalType = -1012,
  DfNoInternalConditions = -1013,
  DfBadBoundaryType = -1014,
  DfNoBoundaryConditions = -1015,
  DfNoCoefficients = -1016, /* or rows that are too short, see DfField */
  DfBadCoefficientStorage = -1017,
  DfNotPeriodic = -1018, /* a function's first and last values differ */
  DfBadParameter = -1019,
  DfBadRow = -1020,
  DfNoSuchPoint = -1022,      /* a look-up at a site that is no point of the partition */
  DfLookUpDerivative = -1024, /* a look-up has values only */
  DfLookUpNothing = -1025,
  DfBadDataHint = -1026,
  DfBadResultLayout = -1028,
  DfBadIntegralLayout = -1034,
  DfBadCheckFlag = -1036,
  DfNoOutput = -1037,
  DfSolverFailed = -1500
};

/* The partition. Its points ascend, which nothing checks. A uniform one is given by its two ends alone. */
enum DfPartitionHint {
  DfPartitionAny = 0,
  DfPartitionNonUniform = 1,
  DfPartitionQuasiUniform = 2,
  DfPartitionUniform = 4
};

/* How the functions' values, and their coefficients, lie in memory. Coefficients are never stored by columns. */
enum DfStorageHint {
  DfStorageDefault = 0,     /* as by rows */
  DfStorageRows = 0x10,     /* one function after the other */
  DfStorageColumns = 0x20,  /* all functions at the first point, then at the second */
  DfStorageSeparate = 0x80, /* an array for each function, set by qor_df_kernel_dEditIdxPtr */
};

/* A spline's order is the number of coefficients of a piece: 2 for straight lines, 4 for cubics, 5 and more for others
   whose coefficients the caller fills in. The type says more:

     order 2     any type
     order 3     0: a piece on each interval between points; DfTypeKnots: a piece around each point
     order 4     DfTypeCubic. 0, 3, 4, 5 and 9 are the same, but that 0 and 3 want an array of boundary conditions even
                 for periodic splines that don't read it
     order 0     functions without coefficients, which need their values alone: DfTypeStepRight and DfTypeStepLeft are
                 constant pieces, continuous from that side; DfTypeLookUp has values at the points and nowhere else */
enum DfType { DfTypeKnots = 1, DfTypeCubic = 2, DfTypeLookUp = 6, DfTypeStepRight = 7, DfTypeStepLeft = 8 };

/* The ends of a spline; conditions[0] belongs to the left end and conditions[1] to the right one. A derivative on the
   left goes with one on the right: DfBcLeftFirst | DfBcRightSecond. */
enum DfBcType {
  DfBcNone = 0,
  DfBcNotAKnot = 1, /* two pieces at either end have one third derivative (natural and default cubics) */
  DfBcFreeEnd = 2,  /* second derivative 0 at both ends: the textbook's natural spline */
  DfBcLeftFirst = 4,
  DfBcRightFirst = 8,
  DfBcLeftSecond = 16,
  DfBcRightSecond = 32,
  DfBcPeriodic = 64, /* Hermite's and default cubics need the derivative at the joint, conditions[0] */
  DfBcMiddle = 128   /* quadratic splines: conditions[0] is the value in the middle of the first interval */
};

/* What the internal conditions are. */
enum DfIcType {
  DfIcNone = 0,
  DfIcValues = 1, /* a derivative at each inner point, nx - 2 in all */
  DfIcKnots = 8,  /* a knot between each two points, with the partition's ends before and behind them: nx + 1 in all */
  DfIcEvenKnots = 12 /* the first and the last of equally spaced knots */
};

/* Creates a task over nx ascending points x and ny functions with the values y. Integers that go through addresses
   (cells of sites, answers of qor_df_kernel_iQueryVal) are 64 bits wide when wide_integers is not 0, else 32. */
int32_t qor_df_kernel_dNewTask1D(DfTask** task, int64_t nx, const double* x, int64_t partition_hint, int64_t ny,
                                 const double* y, int64_t y_hint, uint32_t wide_integers);
int32_t qor_df_kernel_sNewTask1D(DfTask** task, int64_t nx, const float* x, int64_t partition_hint, int64_t ny,
                                 const float* y, int64_t y_hint, uint32_t wide_integers);
/* Frees what the task owns and sets the handle to null. */
int32_t qor_df_kernel_DeleteTask(DfTask** task);

/* Fields of a task. Setting the partition hint to 1 prepares the search for the points as they are now; setting y or
   the coefficients lays out their rows by the fields as they are now. Set these again after changing the others: rows
   of several functions that have become too short are refused. */
enum DfField {
  DfFieldPartition = 1, /* arrays: EditPtr, QueryPtr */
  DfFieldFunctions = 2,
  DfFieldInternalConditions = 3,
  DfFieldBoundaryConditions = 4,
  DfFieldCoefficients = 5,
  DfFieldPointCount = 14, /* integers: EditVal, QueryVal */
  DfFieldPartitionHint = 15,
  DfFieldFunctionCount = 16,
  DfFieldFunctionStorage = 17,
  DfFieldSplineOrder = 18,
  DfFieldSplineType = 19,
  DfFieldInternalType = 20,
  DfFieldBoundaryType = 21,
  DfFieldCoefficientStorage = 22,
  DfFieldCheckFlag = 23 /* 0 or 1, which changes nothing */
};
int32_t qor_df_kernel_iEditVal(DfTask* task, int64_t field, int64_t value);
int32_t qor_df_kernel_iQueryVal(DfTask* task, int64_t field, void* value);
int32_t qor_df_kernel_dEditPtr(DfTask* task, int64_t field, double* array);
int32_t qor_df_kernel_sEditPtr(DfTask* task, int64_t field, float* array);
int32_t qor_df_kernel_dQueryPtr(DfTask* task, int64_t field, double** array);
int32_t qor_df_kernel_sQueryPtr(DfTask* task, int64_t field, float** array);
/* One function's values (DfFieldFunctions) or coefficients (DfFieldCoefficients). */
int32_t qor_df_kernel_dEditIdxPtr(DfTask* task, int64_t field, int64_t function, double* array);
int32_t qor_df_kernel_sEditIdxPtr(DfTask* task, int64_t field, int64_t function, float* array);
int32_t qor_df_kernel_dQueryIdxPtr(DfTask* task, int64_t field, int64_t function, double** array);
int32_t qor_df_kernel_sQueryIdxPtr(DfTask* task, int64_t field, int64_t function, float** array);
/* Everything about the spline at once. Its coefficients need room for order * (nx - 1) numbers a function. */
int32_t qor_df_kernel_dEditPPSpline1D(DfTask* task, int64_t order, int64_t type, int64_t bc_type, const double* bc,
                                      int64_t ic_type, const double* ic, double* coefficients, int64_t storage);
int32_t qor_df_kernel_sEditPPSpline1D(DfTask* task, int64_t order, int64_t type, int64_t bc_type, const float* bc,
                                      int64_t ic_type, const float* ic, float* coefficients, int64_t storage);

/* A caller's own search. It writes the cells of n sites and marks those that are final in site_done; the library
   completes the others, looking from the cell written for them. A negative status ends the call; 1000 makes all cells
   final. limit_side points to 0 for the left limits of integrals and to 1 for the right ones, otherwise it is null. */
typedef int32_t (*dDfSearchCallback)(int64_t* n, const double* site, int64_t* cell, uint32_t* site_done,
                                     void* search_params, int32_t* limit_side);
typedef int32_t (*sDfSearchCallback)(int64_t* n, const float* site, int64_t* cell, uint32_t* site_done,
                                     void* search_params, int32_t* limit_side);

enum DfSiteHint {
  DfSitesAny = 0,
  DfSitesUniform = 4,  /* given by the first and the last */
  DfSitesSorted = 0x40 /* ascending; a NaN may stand anywhere, and changes no other result */
};

/* Finds the cell of every site: 0 left of the partition, i from point i-1 on and before point i, nx right of it; the
   last point itself lies in cell nx-1. Cells have the task's integer width. A data hint of at least 5 numbers, with 1
   as its second, names in its fifth the cell around which the sites gather. */
int32_t qor_df_kernel_dDFSearch1D(DfTask* task, int64_t method, int64_t nsite, const double* site, int64_t site_hint,
                                  const double* data_hint, void* cell, dDfSearchCallback search_cb, void* search_params,
                                  const ThreaderTable* threading);
int32_t qor_df_kernel_sDFSearch1D(DfTask* task, int64_t method, int64_t nsite, const float* site, int64_t site_hint,
                                  const float* data_hint, void* cell, sDfSearchCallback search_cb, void* search_params,
                                  const ThreaderTable* threading);

/* The searches themselves, for a block of sites: qor_df_kernel_<t>DF<Method>Search1D<form>.

     Uniform, UniUserDef    x holds the two ends; method_scalar is (nx - 1) / (x[1] - x[0])
     QuasiUniform           method_scalar is (nx - 1) / (x[nx-1] - x[0])
     Sorted                 begins at *cursor and leaves it for the next block
     Peak                   method_scalar is the cell to begin with
     Hybrid                 bins and method_scalar come from a task's bins; without them it halves the partition
     UserDef, UniUserDef    search_cb finds the cells

   Form 32 writes 32-bit cells and has a 32-bit cursor; 64 and 64Pack write 64-bit cells; without a form, flags decide:
   2 without 1 means 32-bit cells. */
#define QOR_DF_SEARCH_ARGUMENTS(T, t)                                                                                 \
  (int64_t nx, const T* x, int64_t nsite, const T* site, void* cursor, T method_scalar, const T* datahint,            \
   int64_t nbins, const int64_t* bins, void* cell, int32_t flags, t##DfSearchCallback search_cb, void* search_params, \
   int32_t* limit_side, uint32_t* site_done)
#define QOR_DF_SEARCH_FORMS(T, t, method)                                              \
  int32_t qor_df_kernel_##t##DF##method##Search1D32 QOR_DF_SEARCH_ARGUMENTS(T, t);     \
  int32_t qor_df_kernel_##t##DF##method##Search1D64 QOR_DF_SEARCH_ARGUMENTS(T, t);     \
  int32_t qor_df_kernel_##t##DF##method##Search1D64Pack QOR_DF_SEARCH_ARGUMENTS(T, t); \
  int32_t qor_df_kernel_##t##DF##method##Search1D QOR_DF_SEARCH_ARGUMENTS(T, t);
#define QOR_DF_SEARCH_METHODS(form, T, t)                                                             \
  form(T, t, Uniform) form(T, t, QuasiUniform) form(T, t, Sorted) form(T, t, Peak) form(T, t, Hybrid) \
      form(T, t, UserDef) form(T, t, UniUserDef)
QOR_DF_SEARCH_METHODS(QOR_DF_SEARCH_FORMS, double, d)
QOR_DF_SEARCH_METHODS(QOR_DF_SEARCH_FORMS, float, s)

/* Constructions: they write the coefficients of every function, interval after interval, lowest power first, in powers
   of the distance from the interval's left end.

     construction    order   points   boundary type                  internal conditions
     Linear          2       2        any                            none
     NaturalCubic    4       2        any but none (not-a-knot: 3)   none
     AkimaCubic      4       5        any                            none
     BesselCubic     4       4        any but none                   none
     HymanCubic      4       4        any but none                   none
     HermiteCubic    4       3        any but none                   DfIcValues: slopes
     DefaultCubic    4       3        any but none                   DfIcValues: second derivatives
     Quadratic       3       2        DfBcMiddle                     none
       DfTypeKnots   3       2        a derivative at either end     DfIcKnots or DfIcEvenKnots

   Natural cubics have two continuous derivatives; with DfBcNotAKnot, three points make one that is flat in the middle.
   Akima's, Bessel's and Hyman's have one, which comes from the neighbouring points: Akima's bend least where the points
   lie on straight lines, Bessel's follow parabolas, Hyman's rise and fall only where the points do, though beside the
   ends with DfBcFreeEnd alone. Quadratics of DfTypeKnots need room for 3 * nx coefficients a function. For knots in the
   middle of the intervals give no conditions, and set the field DfFieldInternalType to DfIcKnots afterwards. */
int32_t qor_df_kernel_dDFLinearSpline1D(DfTask* task, int64_t format, int64_t method, const ThreaderTable* threading);
int32_t qor_df_kernel_sDFLinearSpline1D(DfTask* task, int64_t format, int64_t method, const ThreaderTable* threading);
int32_t qor_df_kernel_dDFNaturalCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                              const ThreaderTable* threading);
int32_t qor_df_kernel_sDFNaturalCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                              const ThreaderTable* threading);
int32_t qor_df_kernel_dDFAkimaCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                            const ThreaderTable* threading);
int32_t qor_df_kernel_sDFAkimaCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                            const ThreaderTable* threading);
int32_t qor_df_kernel_dDFBesselCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                             const ThreaderTable* threading);
int32_t qor_df_kernel_sDFBesselCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                             const ThreaderTable* threading);
int32_t qor_df_kernel_dDFHymanCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                            const ThreaderTable* threading);
int32_t qor_df_kernel_sDFHymanCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                            const ThreaderTable* threading);
int32_t qor_df_kernel_dDFHermiteCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                              const ThreaderTable* threading);
int32_t qor_df_kernel_sDFHermiteCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                              const ThreaderTable* threading);
int32_t qor_df_kernel_dDFDefaultCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                              const ThreaderTable* threading);
int32_t qor_df_kernel_sDFDefaultCubicSpline1D(DfTask* task, int64_t format, int64_t method,
                                              const ThreaderTable* threading);
int32_t qor_df_kernel_dDFQuadraticSpline1D(DfTask* task, int64_t format, int64_t method,
                                           const ThreaderTable* threading);
int32_t qor_df_kernel_sDFQuadraticSpline1D(DfTask* task, int64_t format, int64_t method,
                                           const ThreaderTable* threading);

enum DfInterpRequest {
  DfRequestValues = 1,
  DfRequestCells = 2,  /* the sites' cells too */
  DfRequestAtCells = 4 /* values in the cells that the caller gives */
};

/* How results are nested, the outermost first. */
enum DfResultHint {
  DfResultsByFunction = 0x10,     /* function, site, derivative order; also 0 */
  DfResultsSeparate = 0x80,       /* the same */
  DfResultsByOrder = 0x20,        /* function, derivative order, site */
  DfResultsBySite = 0x100,        /* site, function, derivative order */
  DfResultsBySiteAndOrder = 0x200 /* site, derivative order, function */
};

/* Evaluates all functions at the n sites in the caller's place: left of the partition, inside it or right of it.
   Results are nested by function, site and derivative order; cell holds each site's piece. A negative status ends the
   call. */
typedef int32_t (*dDfInterpCallBack)(const int64_t* n, const int64_t* cell, const double* site, double* r, void* params,
                                     void* reserved);
typedef int32_t (*sDfInterpCallBack)(const int64_t* n, const int64_t* cell, const float* site, float* r, void* params,
                                     void* reserved);

/* Values and derivatives at sites; dorder[k] is 1 for each order k that is wanted (none: the value). Sites outside the
   partition continue the first or the last piece. Cells, and dorder, have the task's integer width. */
int32_t qor_df_kernel_dDFInterpolate1D(DfTask* task, int64_t request, int64_t method, int64_t nsite, const double* site,
                                       int64_t site_hint, int64_t ndorder, const void* dorder, const double* data_hint,
                                       double* r, int64_t result_hint, void* cell, dDfInterpCallBack left_cb,
                                       void* left_params, dDfInterpCallBack right_cb, void* right_params,
                                       dDfInterpCallBack inside_cb, void* inside_params, dDfSearchCallback search_cb,
                                       void* search_params, const ThreaderTable* threading);
int32_t qor_df_kernel_sDFInterpolate1D(DfTask* task, int64_t request, int64_t method, int64_t nsite, const float* site,
                                       int64_t site_hint, int64_t ndorder, const void* dorder, const float* data_hint,
                                       float* r, int64_t result_hint, void* cell, sDfInterpCallBack left_cb,
                                       void* left_params, sDfInterpCallBack right_cb, void* right_params,
                                       sDfInterpCallBack inside_cb, void* inside_params, sDfSearchCallback search_cb,
                                       void* search_params, const ThreaderTable* threading);

/* Integrates all functions between two limits in the caller's place: left of the partition, inside it or right of it.
   The limits ascend; n is 1. A negative status ends the call. */
typedef int32_t (*dDfIntegCallBack)(const int64_t* n, const int64_t* left_cell, const double* left,
                                    const int64_t* right_cell, const double* right, double* r, void* params,
                                    void* reserved);
typedef int32_t (*sDfIntegCallBack)(const int64_t* n, const int64_t* left_cell, const float* left,
                                    const int64_t* right_cell, const float* right, float* r, void* params,
                                    void* reserved);

/* Integrals between n pairs of limits, ordered or not. Result hints: DfResultsByFunction (function, pair) and
   DfResultsByOrder (pair, function; also 0). Site and data hints tell of each side's limits as for interpolation.
   Ranges over many intervals cost little; in floats, those over 4,096 and more. */
int32_t qor_df_kernel_dDFIntegrate1D(DfTask* task, int64_t method, int64_t nlim, const double* left, int64_t left_hint,
                                     const double* right, int64_t right_hint, const double* left_data_hint,
                                     const double* right_data_hint, double* r, int64_t result_hint,
                                     dDfIntegCallBack left_cb, void* left_params, dDfIntegCallBack right_cb,
                                     void* right_params, dDfIntegCallBack inside_cb, void* inside_params,
                                     dDfSearchCallback search_cb, void* search_params, const ThreaderTable* threading);
int32_t qor_df_kernel_sDFIntegrate1D(DfTask* task, int64_t method, int64_t nlim, const float* left, int64_t left_hint,
                                     const float* right, int64_t right_hint, const float* left_data_hint,
                                     const float* right_data_hint, float* r, int64_t result_hint,
                                     sDfIntegCallBack left_cb, void* left_params, sDfIntegCallBack right_cb,
                                     void* right_params, sDfIntegCallBack inside_cb, void* inside_params,
                                     sDfSearchCallback search_cb, void* search_params, const ThreaderTable* threading);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
