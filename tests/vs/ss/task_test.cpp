// Tasks: creation, editing and deletion.
#include "vs/ss/task.hpp"

#include <gtest/gtest.h>

#include <tuple>

namespace {

struct Parameter {
  SSParameter number;
  bool integer;
  int missing;
};
constexpr bool integer = true, array = false;
constexpr Parameter parameters[] = {
#define QOR_PARAMETER(number, name, kind, status) {SSPar##name, kind, status},
#include <qor/summary_statistics_parameters.def>
};

TEST(Task, ChecksInOrder) {
  const std::int32_t two = 2, zero = 0, rows = SSRows, both = SSRows | SSColumns;
  const double x[4] = {};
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
    SSTask* task = nullptr;
    EXPECT_EQ(__kaddSSNewTask(&task, c.p, c.n, c.storage, c.x, nullptr, nullptr, 0), c.status);
    EXPECT_EQ(task != nullptr, c.status == SSOk);
    EXPECT_EQ(__kadSSDeleteTask(&task), c.status == SSOk ? SSOk : SSErrorTask);
    EXPECT_EQ(task, nullptr);
  }
  EXPECT_EQ(__kaddSSNewTask(nullptr, &two, &two, &rows, x, nullptr, nullptr, 0), SSErrorTask);
  EXPECT_EQ(__kadSSDeleteTask(nullptr), SSErrorTask);
}

TEST(Task, ReadsWideIntegers) {
  const std::int64_t large = std::int64_t(1) << 32;  // 0 to those who read 32 bits
  SSTask* task;
  EXPECT_EQ(__kadsSSNewTask(&task, &large, nullptr, nullptr, nullptr, nullptr, nullptr, 0), SSErrorDimension);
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
    EXPECT_EQ(__kadiSSEditTask(task, n, &p), parameter.integer ? SSOk : SSErrorParameter);
    EXPECT_EQ(__kaddSSEditTask(task, n, &value), parameter.integer ? SSErrorParameter : SSOk);
    const void* const set = parameter.integer ? static_cast<const void*>(&p) : &value;
    EXPECT_EQ(task->parameter[n], set);
    EXPECT_EQ(parameter.integer ? __kadiSSEditTask(task, n, nullptr) : __kadsSSEditTask(task, n, nullptr),
              parameter.missing);
    EXPECT_EQ(task->parameter[n], set);
  }
  for (std::int64_t n :
       {std::int64_t(0), std::int64_t(80), std::int64_t(-1), std::int64_t(7) + (std::int64_t(1) << 32)}) {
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
  float a[10];
  const auto check = [&](auto editor, auto... numbers) {
    const int number[] = {numbers...};
    const auto call = [&]<class... A>(std::int32_t (*f)(SSTask*, A...), bool null) {
      float* next = a;
      const auto address = [&]() -> void* { return null ? nullptr : next++; };
      std::tuple<A...> arguments{static_cast<A>(address())...};
      return std::apply([&](auto... each) { return f(task, each...); }, arguments);
    };
    EXPECT_EQ(call(editor, false), SSOk);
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
  check(__kadsSSEditMtxParametrz, SSParCor, SSParCorStorage, SSParParamCor, SSParParamCorStorage);
  EXPECT_EQ(__kadsSSEditOutDetect(nullptr, a, a, a), SSErrorTask);
  __kadSSDeleteTask(&task);
}

}  // namespace
