// Data fitting beside what a user would write otherwise. Takes Google Benchmark's options.
#include <qor/data_fitting.h>

#include <algorithm>
#include <memory>
#include <random>

#include "table.hpp"

namespace {

struct Data {
  std::vector<double> x, sites;
  std::vector<std::int64_t> cells;
  DfTask* task = nullptr;

  // Points at random distances, or near the places where those of a uniform partition are.
  Data(int nx, int count, int partition) : x(nx), sites(count), cells(count) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> any(0, 1);
    double at = 0;
    for (int i = 0; i < nx; ++i) {
      at += any(random);
      x[i] = partition == DfPartitionQuasiUniform ? i + any(random) / 4 : at;
    }
    for (double& site : sites) site = x.front() + any(random) * (x.back() - x.front());
    if (partition == DfPartitionUniform) x[1] = x.back();
    qor_df_kernel_dNewTask1D(&task, nx, x.data(), partition, 0, nullptr, 0, 1);
  }
  ~Data() { qor_df_kernel_DeleteTask(&task); }
  Data(const Data&) = delete;
};

void add_searches() {
  constexpr int count = 100000;
  for (const int nx : {100, 1000, 10000, 100000, 1000000}) {
    const std::string row = "cells in " + std::to_string(nx);
    for (const auto& [name, partition] :
         {std::pair{"uniform", DfPartitionUniform}, {"quasi", DfPartitionQuasiUniform}, {"hybrid", DfPartitionAny}}) {
      const auto data = std::make_shared<Data>(nx, count, partition);
      add_benchmark(row + "/" + name, count, [=] {
        qor_df_kernel_dDFSearch1D(data->task, 0, count, data->sites.data(), 0, nullptr, data->cells.data(), nullptr,
                                  nullptr, nullptr);
      });
    }
    const auto data = std::make_shared<Data>(nx, count, DfPartitionAny);
    add_benchmark(row + "/upper_bound", count, [=] {
      for (int i = 0; i < count; ++i) {
        data->cells[i] = std::upper_bound(data->x.begin(), data->x.end(), data->sites[i]) - data->x.begin();
      }
    });
  }
}

// A cubic spline at 1,000,000 random sites beside a search and Horner's rule in a plain loop.
void add_interpolation() {
  constexpr int count = 1000000;
  for (const int nx : {100, 10000, 1000000}) {
    const std::string row = "cubic, " + std::to_string(nx) + " points";
    const auto r = std::make_shared<std::vector<double>>(count), c = std::make_shared<std::vector<double>>(4 * nx, 0.5);
    for (const auto& [name, partition] : {std::pair{"uniform", DfPartitionUniform}, {"any", DfPartitionAny}}) {
      const auto data = std::make_shared<Data>(nx, count, partition);
      qor_df_kernel_iEditVal(data->task, DfFieldFunctionCount, 1);
      qor_df_kernel_dEditPPSpline1D(data->task, 4, 0, 0, nullptr, 0, nullptr, c->data(), 0);
      add_benchmark(row + "/" + name, count, [=] {
        qor_df_kernel_dDFInterpolate1D(data->task, DfRequestValues, 0, count, data->sites.data(), 0, 0, nullptr,
                                       nullptr, r->data(), DfResultsByFunction, nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
      });
    }
    const auto data = std::make_shared<Data>(nx, count, DfPartitionAny);
    add_benchmark(row + "/plain loop", count, [=] {
      const double *x = data->x.data(), *sites = data->sites.data();
      for (int i = 0; i < count; ++i) {
        const auto piece = std::clamp<std::int64_t>(std::upper_bound(x, x + nx, sites[i]) - x - 1, 0, nx - 2);
        const double t = sites[i] - x[piece], *k = c->data() + 4 * piece;
        (*r)[i] = ((k[3] * t + k[2]) * t + k[1]) * t + k[0];
      }
    });
  }
}

// Natural splines of 100 functions, together and one after the other.
void add_natural() {
  constexpr int nx = 10000, ny = 100;
  const auto y = std::make_shared<std::vector<double>>(nx * ny), c = std::make_shared<std::vector<double>>(4 * nx * ny);
  std::mt19937 random(2);
  for (double& value : *y) value = double(random()) / 1e9;
  const auto data = std::make_shared<Data>(nx, 1, DfPartitionAny);
  for (const int together : {ny, 1}) {
    add_benchmark(std::string("natural, 100 functions/") + (together == 1 ? "one by one" : "together"), nx * ny, [=] {
      for (int j = 0; j < ny; j += together) {
        qor_df_kernel_iEditVal(data->task, DfFieldFunctionCount, together);
        qor_df_kernel_dEditPtr(data->task, DfFieldFunctions, y->data() + j * nx);
        qor_df_kernel_dEditPPSpline1D(data->task, 4, 0, DfBcFreeEnd, nullptr, 0, nullptr, c->data() + 4 * j * (nx - 1),
                                      0);
        qor_df_kernel_dDFNaturalCubicSpline1D(data->task, 0, 0, nullptr);
      }
    });
  }
}

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  add_searches();
  add_interpolation();
  add_natural();
  Table cells("ns/site, 1 thread", {"uniform", "quasi", "hybrid", "upper_bound"}, {{"hybrid", "upper_bound"}});
  benchmark::RunSpecifiedBenchmarks(&cells, "^cells");
  Table values("", {"uniform", "any", "plain loop"}, {{"any", "plain loop"}});
  benchmark::RunSpecifiedBenchmarks(&values, "^cubic");
  Table splines("ns/point", {"together", "one by one"}, {{"together", "one by one"}});
  benchmark::RunSpecifiedBenchmarks(&splines, "^natural");
}
