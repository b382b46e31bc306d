// Shows benchmarks named ROW/COLUMN as a table of nanoseconds an item, with how many times as fast one column is as
// another.
#pragma once
#include <benchmark/benchmark.h>

#include <cstdio>
#include <map>
#include <string>
#include <utility>
#include <vector>

class Table : public benchmark::BenchmarkReporter {
 public:
  Table(std::string corner, std::vector<std::string> columns, std::vector<std::pair<std::string, std::string>> ratios)
      : corner_(std::move(corner)), columns_(std::move(columns)), ratios_(std::move(ratios)) {}

  bool ReportContext(const Context&) override { return true; }
  void ReportRuns(const std::vector<Run>& runs) override {
    for (const Run& run : runs) {
      if (run.run_type == Run::RT_Aggregate && run.aggregate_name != "median") continue;
      const std::string name = run.run_name.function_name;
      const auto slash = name.find('/');
      auto [place, added] = places_.try_emplace(name.substr(0, slash), rows_.size());
      if (added) rows_.push_back({name.substr(0, slash), {}});
      rows_[place->second].second[name.substr(slash + 1)] = 1e9 / run.counters.at("items_per_second");
    }
  }
  void Finalize() override {
    std::printf("%-24s", corner_.c_str());
    for (const std::string& column : columns_) std::printf("%12s", column.c_str());
    for (const auto& [one, other] : ratios_) std::printf("%20s", (one + ":" + other).c_str());
    std::puts("");
    for (auto& [name, time] : rows_) {
      std::printf("%-24s", name.c_str());
      const auto known = [&](const std::string& column) { return time.count(column) > 0; };
      for (const std::string& column : columns_) print(known(column), known(column) ? time[column] : 0, 12);
      for (const auto& [one, other] : ratios_) {
        const bool both = known(one) && known(other);
        print(both, both ? time[other] / time[one] : 0, 20);
      }
      std::puts("");
    }
  }

 private:
  static void print(bool known, double value, int width) {
    if (known) {
      std::printf("%*.2f", width, value);
    } else {
      std::printf("%*s", width, "-");
    }
  }
  std::string corner_;
  std::vector<std::string> columns_;
  std::vector<std::pair<std::string, std::string>> ratios_;
  std::map<std::string, std::size_t> places_;
  std::vector<std::pair<std::string, std::map<std::string, double>>> rows_;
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
  });
}
