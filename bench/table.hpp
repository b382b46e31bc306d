// Shows benchmarks named ROW/COLUMN as a table of nanoseconds an item, with how many times as fast one column is as
// another. A row is printed when the next one begins, so register the benchmarks row by row.
#pragma once
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <string>
#include <utility>
#include <vector>

class Table : public benchmark::BenchmarkReporter {
 public:
  Table(std::string corner, std::vector<std::string> columns, std::vector<std::pair<std::string, std::string>> ratios)
      : corner_(std::move(corner)), columns_(std::move(columns)), ratios_(std::move(ratios)) {}

  bool ReportContext(const Context&) override {
    std::printf("%-*s", row_width, corner_.c_str());
    for (const std::string& column : columns_) std::printf("%*s", width(column), column.c_str());
    for (const auto& ratio : ratios_) std::printf("%*s", width(heading(ratio)), heading(ratio).c_str());
    std::puts("");
    return true;
  }
  void ReportRuns(const std::vector<Run>& runs) override {
    for (const Run& run : runs) {
      if (run.run_type == Run::RT_Aggregate && run.aggregate_name != "median") continue;
      const std::string name = run.run_name.function_name;
      const auto slash = name.find('/');
      if (name.substr(0, slash) != row_) print_row();
      row_ = name.substr(0, slash);
      times_[name.substr(slash + 1)] = 1e9 / run.counters.at("items_per_second");
    }
  }
  void Finalize() override { print_row(); }

 private:
  static constexpr int row_width = 32;
  static int width(const std::string& heading) { return std::max(12, int(heading.size()) + 2); }
  static std::string heading(const std::pair<std::string, std::string>& ratio) {
    return ratio.first + ":" + ratio.second;
  }

  void print_row() {
    if (times_.empty()) return;
    std::printf("%-*s", row_width, row_.c_str());
    const auto time = [&](const std::string& column) {
      const auto found = times_.find(column);
      return found == times_.end() ? 0 : found->second;
    };
    const auto print = [](double value, int width) {
      value > 0 ? std::printf("%*.2f", width, value) : std::printf("%*s", width, "-");
    };
    for (const std::string& column : columns_) print(time(column), width(column));
    for (const auto& ratio : ratios_) {
      const double one = time(ratio.first), other = time(ratio.second);
      print(one > 0 ? other / one : 0, width(heading(ratio)));
    }
    std::puts("");
    std::fflush(stdout);
    times_.clear();
  }

  std::string corner_;
  std::vector<std::string> columns_;
  std::vector<std::pair<std::string, std::string>> ratios_;
  std::string row_;                      // the row that is being measured
  std::map<std::string, double> times_;  // its columns so far
};

// Registers a benchmark that handles `items` items a call.
template <class Call>
void add_benchmark(const std::string& name, double items, Call call) {
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) mutable {
    for (auto _ : state) {
      call();
      benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(static_cast<std::int64_t>(double(state.iterations()) * items));
  })->UseRealTime();  // threads may do most of the work
}
