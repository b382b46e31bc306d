// Tasks: creation, editing and deletion, and what the entries need of them.
#include "vs/ss/task.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <tuple>
#include <utility>
#include <vector>

#include "vs/ss/fixture.hpp"

namespace {

// Takes summary statistics tasks through creation, editing, use and deletion, and checks the
// returned statuses, the stored addresses and some results. A table expanded from the parameter
// definitions gives a number, a kind and the status for a missing value; the single-parameter edit
// test and the typed entry test take their expectations from it. A New call fills a task handle,
// edits store addresses in the task's parameter array, an entry then works from those addresses,
// and deletion goes through the handle and nulls it. The entry test runs in double and in float,
// with a new fixture task for every run.
struct Parameter {
  SSParameter number;
  bool integer;
  // Expected in two places: when an editor is handed a null address for this parameter, and,
  // unless a row says otherwise, when an entry runs without it.
  int missing;
};
// Names for the kind column of the definitions, so that it expands to the bool in Parameter.
constexpr bool integer = true, array = false;
// Must stay in numeric order from 1 without gaps, because the entry test finds a parameter's row
// at its number minus one.
constexpr Parameter parameters[] = {
#define QOR_PARAMETER(number, name, kind, status) {SSPar##name, kind, status},
#include <qor/summary_statistics_parameters.def>
};

TEST(Task, ChecksInOrder) {
  // The two storage codes combined make a value that creation refuses, which gives the cases below
  // a bad code to pass.
  const std::int32_t two = 2, zero = 0, rows = SSRows, both = SSRows | SSColumns;
  const double x[4] = {};
  // Rows with two faults fix the order of the checks. A null count together with the bad code
  // reports the code, so storage is checked before the count. With null observations neither is
  // checked: a zero count and the bad code still give SSOk.
  const struct {
    const void *p, *n, *storage;
    const double* x;
    int status;
  } cases[] = {
      {nullptr, &two, &rows, x, SSErrorDimension},
      {&zero, &two, &rows, x, SSErrorDimension},
      {&two, &two, nullptr, x, SSErrorObsStorage},
      {&two, nullptr, &both, x, SSErrorStorageCode},
      {&two, nullptr, &rows, x, SSErrorObsCount},
      {&two, &zero, &rows, x, SSErrorObsCount},
      {&two, nullptr, nullptr, nullptr, SSOk},
      {&two, &zero, &both, nullptr, SSOk},
      {&two, &two, &rows, x, SSOk},
  };
  for (const auto& c : cases) {
    // Starts as null so that the checks below can tell a refused creation, which must leave no
    // task behind.
    SSTask* task = nullptr;
    EXPECT_EQ(__kaddSSNewTask(&task, c.p, c.n, c.storage, c.x, nullptr, nullptr, 0), c.status);
    EXPECT_EQ(task != nullptr, c.status == SSOk);
    // After a refused creation the handle is null, and deleting through it reports SSErrorTask.
    // After a good one deletion succeeds, and the next check wants the handle nulled.
    EXPECT_EQ(__kadSSDeleteTask(&task), c.status == SSOk ? SSOk : SSErrorTask);
    EXPECT_EQ(task, nullptr);
  }
  EXPECT_EQ(__kaddSSNewTask(nullptr, &two, &two, &rows, x, nullptr, nullptr, 0), SSErrorTask);
  EXPECT_EQ(__kadSSDeleteTask(nullptr), SSErrorTask);
}

TEST(Task, ReadsWideIntegers) {
  const std::int64_t large = std::int64_t(1) << 32;  // 0 to those who read 32 bits
  SSTask* task;
  // With 0 as the last argument the dimension is read as 32 bits, and the low half of 2^32 is 0,
  // so it is refused. Nothing was made, so the same handle can be used again without a deletion.
  EXPECT_EQ(__kadsSSNewTask(&task, &large, nullptr, nullptr, nullptr, nullptr, nullptr, 0), SSErrorDimension);
  // The same address with 7 as the last argument is read as 64 bits. It has to be an ASSERT, since
  // the next line goes through the pointer.
  ASSERT_EQ(__kadsSSNewTask(&task, &large, nullptr, nullptr, nullptr, nullptr, nullptr, 7), SSOk);
  EXPECT_EQ(task->integer(SSParDimension), large);
  __kadSSDeleteTask(&task);
}

TEST(Task, EditsEveryParameterByItsKind) {
  const std::int32_t p = 1;
  const double value = 0;
  SSTask* task;
  ASSERT_EQ(__kaddSSNewTask(&task, &p, nullptr, nullptr, nullptr, nullptr, nullptr, 0), SSOk);
  for (const Parameter& parameter : parameters) {
    const int n = parameter.number;
    SCOPED_TRACE(n);
    // Just one of these two edits may succeed, the one whose type fits the parameter's kind. The
    // refused one must leave the stored address alone, which the comparison with set shows.
    EXPECT_EQ(__kadiSSEditTask(task, n, &p), parameter.integer ? SSOk : SSErrorParameter);
    EXPECT_EQ(__kaddSSEditTask(task, n, &value), parameter.integer ? SSErrorParameter : SSOk);
    // The cast gives both branches of the conditional a common type, as a pointer to an integer
    // and one to a double have none.
    const void* const set = parameter.integer ? static_cast<const void*>(&p) : &value;
    EXPECT_EQ(task->parameter[n], set);
    // A null address gets the parameter's own status and, as the next check shows, doesn't clear
    // what was stored. Arrays go through the single precision editor here, though the address came
    // from the double one.
    EXPECT_EQ(parameter.integer ? __kadiSSEditTask(task, n, nullptr) : __kadsSSEditTask(task, n, nullptr),
              parameter.missing);
    EXPECT_EQ(task->parameter[n], set);
  }
  // Numbers just outside both ends, a negative one, and 7 + 2^32, which would pass for parameter 7
  // if it were cut to 32 bits.
  for (std::int64_t n :
       {std::int64_t(0), std::int64_t(SSParCount + 1), std::int64_t(-1), std::int64_t(7) + (std::int64_t(1) << 32)}) {
    EXPECT_EQ(__kadiSSEditTask(task, n, &p), SSErrorParameter);
    EXPECT_EQ(__kaddSSEditTask(task, n, &value), SSErrorParameter);
  }
  EXPECT_EQ(__kadiSSEditTask(nullptr, 1, &p), SSErrorTask);
  __kadSSDeleteTask(&task);
}

// Each editor of several parameters gets distinct addresses, which must arrive in order; null ones change nothing.
TEST(Task, EditsSeveralParameters) {
  const std::int32_t p = 1;
  SSTask* task;
  ASSERT_EQ(__kadsSSNewTask(&task, &p, nullptr, nullptr, nullptr, nullptr, nullptr, 0), SSOk);
  // Ten is the length of the longest list below, that of the missing values editor. A longer
  // editor needs a larger array, or next runs past its end.
  float a[10];
  // The numbers must be listed in the order of the editor's arguments, since the i-th one is
  // expected to hold &a[i].
  const auto check = [&](auto editor, auto... numbers) {
    const int number[] = {numbers...};
    // A is deduced from the editor's own signature, so each call makes as many addresses as that
    // editor takes after the task.
    const auto call = [&]<class... A>(std::int32_t (*f)(SSTask*, A...), bool null) {
      float* next = a;
      // Returning void* lets the cast below turn one address into whatever pointer type the
      // argument has, integer or floating. Only addresses are compared, so the float storage
      // behind them doesn't matter.
      const auto address = [&]() -> void* { return null ? nullptr : next++; };
      // The braces matter: they guarantee evaluation from left to right, so the first argument
      // gets &a[0], the second &a[1]. In a plain function call the order would be unspecified and
      // the addresses could be swapped.
      std::tuple<A...> arguments{static_cast<A>(address())...};
      return std::apply([&](auto... each) { return f(task, each...); }, arguments);
    };
    EXPECT_EQ(call(editor, false), SSOk);
    // Comes after the call with real addresses and before the comparison, so that the loop below
    // also proves that nulls left them in place.
    EXPECT_EQ(call(editor, true), SSOk);
    for (std::size_t i = 0; i < std::size(number); ++i) EXPECT_EQ(task->parameter[number[i]], &a[i]) << number[i];
  };
  check(__kadsSSEditMoments, SSParMeans, SSParRawMoment2, SSParRawMoment3, SSParRawMoment4, SSParCentralMoment2,
        SSParCentralMoment3, SSParCentralMoment4);
  check(__kadsSSEditSums, SSParSums, SSParRawSum2, SSParRawSum3, SSParRawSum4, SSParCentralSum2, SSParCentralSum3,
        SSParCentralSum4);
  check(__kadsSSEditCovCor, SSParMeans, SSParCov, SSParCovStorage, SSParCor, SSParCorStorage);
  check(__kadsSSEditCP, SSParMeans, SSParSums, SSParCrossProduct, SSParCrossProductStorage);
  check(__kadsSSEditPartialCovCor, SSParPartialIndices, SSParCov, SSParCovStorage, SSParCor, SSParCorStorage,
        SSParPartialCov, SSParPartialCovStorage, SSParPartialCor, SSParPartialCorStorage);
  check(__kadsSSEditQuantiles, SSParQuantileOrderCount, SSParQuantileOrders, SSParQuantiles, SSParOrderStats,
        SSParOrderStatsStorage);
  check(__kadsSSEditStreamQuantiles, SSParStreamQuantileOrderCount, SSParStreamQuantileOrders, SSParStreamQuantiles,
        SSParStreamParamCount, SSParStreamParams);
  check(__kadsSSEditPooledCovariance, SSParGroupIndices, SSParPooledMean, SSParPooledCov, SSParGroupSelection,
        SSParGroupMeans, SSParGroupCov);
  check(__kadsSSEditRCov, SSParRobustCovStorage, SSParRobustParamCount, SSParRobustParams, SSParRobustMean,
        SSParRobustCov);
  check(__kadsSSEditOutDetect, SSParOutlierParamCount, SSParOutlierParams, SSParOutlierWeights);
  check(__kadsSSEditMissingVals, SSParMvParamCount, SSParMvParams, SSParMvCountA, SSParMvArrayA, SSParMvCountB,
        SSParMvArrayB, SSParMvCountC, SSParMvArrayC, SSParMvCountD, SSParMvArrayD);
  // Editors share parameters, and the last edit wins: SSParCor held &a[3] after the covariance
  // editors and must now hold &a[0].
  check(__kadsSSEditMtxParametrz, SSParCor, SSParCorStorage, SSParParamCor, SSParParamCorStorage);
  EXPECT_EQ(__kadsSSEditOutDetect(nullptr, a, a, a), SSErrorTask);
  __kadSSDeleteTask(&task);
}

template <class T>
class Entries : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Entries, Precisions);

// With all that an entry needs it succeeds; without a task, or without any one parameter, it says what is missing.
TYPED_TEST(Entries, TellWhatIsMissing) {
  using T = TypeParam;
  constexpr int p = 2, n = 30;
  const struct {
    // Entries without a threader table are wrapped in lambdas that drop the last argument. Those
    // must stay without captures, or they no longer convert to this pointer type.
    std::int32_t (*call)(SSTask*, std::uint64_t, std::uint64_t, const ThreaderTable*);
    std::uint64_t estimates, method;
    std::vector<SSParameter> results;
    std::vector<std::pair<SSParameter, int>> unlike = {};  // statuses other than the parameter's own
    // What the fixture's task already holds, so these are cleared in turn but not set by the loop.
    // Rows that work from a matrix replace the list with the dimension alone.
    std::vector<SSParameter> data = {SSParDimension, SSParObsCount, SSParObservations, SSParObsStorage};
  } entries[] = {
#define ENTRY(name) test::entry<T>(_kadd##name, _kads##name)
#define SHORT_ENTRY(name)                                                                 \
  [](SSTask* task, std::uint64_t estimates, std::uint64_t method, const ThreaderTable*) { \
    return ENTRY(name)(task, estimates, method);                                          \
  }
      {ENTRY(SSBasic), SSEstCov, SSMethodOnePass, {SSParMeans, SSParCov, SSParCovStorage}},
      {ENTRY(SSBasic), SSEstSum, SSMethodUserMean, {SSParMeans, SSParSums}},
      {ENTRY(SSQuantiles),
       SSEstQuantiles | SSEstOrderStats,
       SSMethodFast,
       {SSParQuantiles, SSParQuantileOrders, SSParQuantileOrderCount, SSParOrderStats, SSParOrderStatsStorage}},
      {ENTRY(SSSort), 0, SSMethodSort, {SSParSortedObs, SSParSortedObsStorage}},
      {ENTRY(SSStreamQuantiles),
       0,
       SSMethodStreamAnswer,
       {SSParStreamQuantiles, SSParStreamQuantileOrders, SSParStreamQuantileOrderCount, SSParStreamParams,
        SSParStreamParamCount},
       {{SSParStreamParamCount, SSErrorNoStreamParamCount}}},
      {ENTRY(SSMinmax), SSEstMinimum | SSEstMaximum, SSMethodFast, {SSParMinimum, SSParMaximum}},
      {ENTRY(SSMAD), SSEstMedianAbsDev | SSEstMeanAbsDev, SSMethodFast, {SSParMedianAbsDev, SSParMeanAbsDev}},
      {ENTRY(SSMAD), SSEstMeanAbsDev, SSMethodUserMean, {SSParMeanAbsDev, SSParMeans}},
      {ENTRY(SSWMedian), 0, 0, {SSParWeights, SSParQuantileOrders, SSParQuantiles}},
      {ENTRY(SSPooledCovariance),
       SSEstPooledCov | SSEstGroupCov,
       SSMethodOnePass,
       {SSParGroupIndices, SSParPooledMean, SSParPooledCov, SSParPooledCovStorage, SSParGroupSelection, SSParGroupMeans,
        SSParGroupCov, SSParGroupCovStorage},
       {{SSParGroupIndices, SSErrorNoGroups}, {SSParGroupSelection, SSErrorNoGroups}}},
      {ENTRY(SSPartialCovariance),
       SSEstPartialCov | SSEstPartialCor,
       SSMethodFast,
       {SSParCov, SSParCovStorage, SSParPartialIndices, SSParPartialCov, SSParPartialCovStorage, SSParPartialCor,
        SSParPartialCorStorage},
       {{SSParDimension, SSErrorPartialSets}},
       {SSParDimension}},
      {SHORT_ENTRY(SSCorParametrization),
       0,
       SSMethodRepair,
       {SSParCor, SSParCorStorage, SSParParamCor, SSParParamCorStorage},
       {},
       {SSParDimension}},
      {ENTRY(SSOutliersDetection), 0, SSMethodOutliers, {SSParOutlierWeights}, {{SSParObsStorage, SSErrorStorageCode}}},
      {ENTRY(SSRobustCovariance), 0, SSMethodRobust, {SSParRobustMean, SSParRobustCov, SSParRobustCovStorage}},
      {SHORT_ENTRY(SSMissingValues),
       0,
       SSMethodMissing,
       {SSParMvParams, SSParMvParamCount, SSParMvArrayC, SSParMvCountC},
       {{SSParObsStorage, SSErrorStorageCode}, {SSParObsCount, SSErrorMvMissingCount}}},
#undef SHORT_ENTRY
#undef ENTRY
  };

  // What parameters hold; else arrays are filled with zeros, and integers are 0, the code of a full matrix.
  const std::map<SSParameter, std::vector<T>> arrays = {
      {SSParWeights, std::vector<T>(n, 1)},     {SSParQuantileOrders, {T(0.5)}},
      {SSParStreamQuantileOrders, {T(0.5)}},    {SSParStreamParams, {T(0.1)}},
      {SSParCov, {1, T(0.5), T(0.5), 1}},       {SSParCor, {1, 2, 2, 1}},
      {SSParMvParams, {50, 30, T(0.001), 1, 1}}};
  // Counts have to agree with the arrays above: SSParMvParamCount is 5 for the five values of
  // SSParMvParams, and the order counts are 1 for a single 0.5.
  const std::map<SSParameter, std::vector<std::int32_t>> integers = {{SSParQuantileOrderCount, {1}},
                                                                     {SSParStreamQuantileOrderCount, {1}},
                                                                     {SSParStreamParamCount, {1}},
                                                                     {SSParOrderStatsStorage, {SSRows}},
                                                                     {SSParSortedObsStorage, {SSRows}},
                                                                     {SSParGroupSelection, {1, 1}},
                                                                     {SSParPartialIndices, {1, -1}},
                                                                     {SSParMvParamCount, {5}},
                                                                     {SSParMvCountC, {1}}};
  for (const auto& entry : entries) {
    EXPECT_EQ(entry.call(nullptr, entry.estimates, entry.method, nullptr), SSErrorTask);
    std::vector<T> x(n * p);
    // Gives varied values that are the same on every run.
    for (int i = 0; i < n * p; ++i) x[i] = T(std::sin(i * i));
    // Plants one missing value, the number that SSParMvCountC holds.
    if (entry.method == SSMethodMissing) x[5] = -std::numeric_limits<T>::quiet_NaN();
    // Builds a whole new task on each call, so that neither a cleared address nor results from an
    // earlier run can affect the next.
    const auto status_without = [&](SSParameter out) {
      test::Task<T> task(p, x);
      for (SSParameter needed : entry.results) {
        if (parameters[needed - 1].integer) {
          task.set_integers(needed, integers.contains(needed) ? integers.at(needed) : std::vector<std::int32_t>(n));
        } else {
          // Every array gets 60 elements, whatever it needs. The given values go to its start and
          // must not outnumber that; the longest, the weights, are 30.
          std::vector<T>& array = task.array(needed, n * p);
          if (arrays.contains(needed)) std::copy(arrays.at(needed).begin(), arrays.at(needed).end(), array.begin());
        }
      }
      // Written directly because the editors refuse null. This array is indexed by the number
      // itself, unlike parameters, which is offset by one.
      task.get()->parameter[out] = nullptr;
      return entry.call(task.get(), entry.estimates, entry.method, nullptr);
    };
    SCOPED_TRACE(testing::Message() << "entry " << &entry - entries);
    // The baseline: with everything supplied the entry succeeds, so an error below comes from the
    // one address cleared.
    EXPECT_EQ(status_without(SSParVarSelection), SSOk);  // which isn't there
    std::vector<SSParameter> needed = entry.results;
    needed.insert(needed.end(), entry.data.begin(), entry.data.end());
    for (SSParameter out : needed) {
      // A row's own exceptions come before the table. Without SSParStreamParamCount the stream
      // entry must return SSErrorNoStreamParamCount, while its other parameters give the status in
      // their table rows.
      const auto unlike =
          std::find_if(entry.unlike.begin(), entry.unlike.end(), [&](auto u) { return u.first == out; });
      EXPECT_EQ(status_without(out), unlike == entry.unlike.end() ? parameters[out - 1].missing : unlike->second)
          << out;
    }
  }
}

// The variables chosen when a task is made are those that get results.
TEST(Task, KeepsTheSelectionItIsMadeWith) {
  const std::int32_t p = 3, n = 2, columns = SSColumns, chosen[] = {1, 0, 1};
  // Stored by columns, these are the observations (1, 2, 3) and (5, 6, 7), with sums 6, 8 and 10.
  // Read by rows, the sums would be 3, 8 and 13, so the expected values also tell the two layouts
  // apart.
  const double x[] = {1, 2, 3, 5, 6, 7};
  // The -1 marks places that nothing has written to; the middle variable isn't chosen and must
  // keep it instead of getting 8.
  std::vector<double> sums(p, -1);
  SSTask* task;
  ASSERT_EQ(__kaddSSNewTask(&task, &p, &n, &columns, x, nullptr, chosen, 0), SSOk);
  // Only the address is handed over, so sums must not be resized or destroyed before the entry has
  // run.
  __kaddSSEditTask(task, SSParSums, sums.data());
  EXPECT_EQ(_kaddSSBasic(task, SSEstSum, SSMethodFast, nullptr), SSOk);
  EXPECT_EQ(sums, (std::vector<double>{6, -1, 10}));
  __kadSSDeleteTask(&task);
}

}  // namespace
