// Data fitting beside what a user would write otherwise. Takes Google Benchmark's options.
#include <qor/data_fitting.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <random>

#include "table.hpp"

namespace {

using Numbers = std::vector<double>;
using Construction = decltype(qor_df_kernel_dDFLinearSpline1D)*;

// A partition of points at random distances, or near the places where those of a uniform one are; functions with random
// values; sites; and room for cubic pieces and results.
struct Data {
  // Members are initialized in the order of declaration: y has to stand before c, whose size is
  // taken from it. The constructor's parameters hide members of the same name, so sites(sites)
  // makes a vector of that many elements.
  int nx, ny;
  // c has 4 coefficients for each point of each function, a little more than the nx - 1 pieces
  // need. They start at 0.5, so a spline can be evaluated without being constructed first.
  Numbers x, y, sites, c, r, conditions;
  std::vector<std::int64_t> cells;
  // Owned: made in the constructor and deleted in the destructor.
  DfTask* task = nullptr;

  Data(int nx, int sites, int partition = DfPartitionAny, int ny = 1, int storage = 0)
      : nx(nx),
        ny(ny),
        x(nx),
        y(std::size_t(nx) * ny),
        sites(sites),
        c(4 * y.size(), 0.5),
        r(sites),
        conditions(nx),
        cells(sites) {
    // The fixed seed gives equal points and sites to two objects made with the same arguments, so
    // the columns of a row work on the same data.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> any(0, 1);
    double at = 0;
    for (int i = 0; i < nx; ++i) {
      at += any(random);
      // Quasi-uniform points lie within a quarter above i, so neighbours are 0.75 to 1.25 apart.
      // Otherwise the points are the running sum of random steps.
      x[i] = partition == DfPartitionQuasiUniform ? i + any(random) / 4 : at;
    }
    for (double& value : y) value = any(random);
    // Sites stay between the first and the last point, so no search ends outside. this-> is needed
    // since the parameter sites is a number.
    for (double& site : this->sites) site = x.front() + any(random) * (x.back() - x.front());
    // A uniform partition is given by its two ends alone, so x[1] becomes the right end. The
    // points behind it keep their random values and mean nothing then; code for uniform data may
    // read x[0] and x[1] only.
    if (partition == DfPartitionUniform) x[1] = x.back();
    qor_df_kernel_dNewTask1D(&task, nx, x.data(), partition, ny, y.data(), storage, 1);
    // Names c as the place of the coefficients: constructions write there and evaluations read
    // from there.
    qor_df_kernel_dEditPPSpline1D(task, 4, 2, DfBcFreeEnd, nullptr, 1, conditions.data(), c.data(), 0);
  }
  ~Data() { qor_df_kernel_DeleteTask(&task); }
  // A copy would hold the same task and delete it a second time.
  Data(const Data&) = delete;

  // Covers all sites at once; the hint tells the library whether they are sorted.
  void find_cells(int site_hint = 0, const ThreaderTable* threads = nullptr) {
    qor_df_kernel_dDFSearch1D(task, 0, std::int64_t(sites.size()), sites.data(), site_hint, nullptr, cells.data(),
                              nullptr, nullptr, threads);
  }
  // Results go to the same places as the sites, from first on. One call for all sites and a call
  // for each site thus fill r alike.
  void interpolate(int first, int count, int site_hint = 0, const ThreaderTable* threads = nullptr) {
    qor_df_kernel_dDFInterpolate1D(task, DfRequestValues, 0, count, sites.data() + first, site_hint, 0, nullptr,
                                   nullptr, r.data() + first, DfResultsByFunction, nullptr, nullptr, nullptr, nullptr,
                                   nullptr, nullptr, nullptr, nullptr, nullptr, threads);
  }
  // From each site to the one behind it.
  void integrate(int first, int count, const ThreaderTable* threads = nullptr) {
    // Both limits come from one array, shifted by one: integral i goes from sites[i] to sites[i +
    // 1]. For count integrals there must be count + 1 sites, so callers make one more.
    qor_df_kernel_dDFIntegrate1D(task, 0, count, &sites[first], 0, &sites[first + 1], 0, nullptr, nullptr, &r[first],
                                 DfResultsByFunction, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, threads);
  }
  std::int64_t piece(double site) const {
    // upper_bound finds the first point greater than the site, and the piece starts one before it.
    // For 10 points and a site on the last one this gives 10 - 1 = 9, which the clamp turns into
    // 8, the last piece.
    return std::clamp<std::int64_t>(std::upper_bound(x.begin(), x.end(), site) - x.begin() - 1, 0, nx - 2);
  }
  // The polynomial of a piece is in the distance from its left point, not in the site itself.
  double plain_value(double site) const { return polynomial(&c[4 * piece(site)], site - x[piece(site)]); }
  static double polynomial(const double* c, double t) { return ((c[3] * t + c[2]) * t + c[1]) * t + c[0]; }
};

// Calls that get this table may use threads; those that get nullptr are the columns for one
// thread.
const ThreaderTable* const pool = qor_serv_threader_table();

void add_searches() {
  constexpr int count = 100000;
  for (const int nx : {100, 1000, 10000, 100000, 1000000}) {
    const std::string row = "cells in " + std::to_string(nx);
    for (const auto& [name, partition] :
         {std::pair{"uniform", DfPartitionUniform}, {"quasi", DfPartitionQuasiUniform}, {"hybrid", DfPartitionAny}}) {
      // The benchmarks run after this function has returned. The lambda therefore holds a shared
      // pointer by value, which keeps the data alive. The part of the name behind the slash is one
      // of the columns listed in main.
      const auto data = std::make_shared<Data>(nx, count, partition);
      add_benchmark(row + "/" + name, count, [=] { data->find_cells(); });
    }
    const auto data = std::make_shared<Data>(nx, count);
    add_benchmark(row + "/upper_bound", count, [=] {
      for (int i = 0; i < count; ++i) {
        // Keeps the index as upper_bound gives it, one past the start of the piece, without a
        // clamp.
        data->cells[i] = std::upper_bound(data->x.begin(), data->x.end(), data->sites[i]) - data->x.begin();
      }
    });
  }
}

// Ascending sites, where a plain loop walks along.
void add_sorted() {
  // Sites much sparser than points, as many as points, and much denser: 1000 points for a site, 1,
  // and 1000 sites for a point.
  for (const auto& [count, nx] : {std::pair{1000, 1000000}, {100000, 100000}, {1000000, 1000}}) {
    const auto data = std::make_shared<Data>(nx, count);
    // The loop below depends on this order, and DfSitesSorted promises it to the library.
    std::sort(data->sites.begin(), data->sites.end());
    const std::string sizes = std::to_string(count) + " in " + std::to_string(nx);
    add_benchmark("sorted cells, " + sizes + "/hint", count, [=] { data->find_cells(DfSitesSorted); });
    add_benchmark("sorted cells, " + sizes + "/no hint", count, [=] { data->find_cells(); });
    // at counts the points not greater than the site, as upper_bound would, but goes on from the
    // last site and never back. The whole walk takes at most nx + count steps; unsorted sites
    // would get wrong counts.
    const auto walk = [=](auto use) {
      int at = 0;
      for (int i = 0; i < count; ++i) {
        while (at < nx && data->x[at] <= data->sites[i]) ++at;
        use(i, at);
      }
    };
    add_benchmark("sorted cells, " + sizes + "/plain loop", count,
                  [=] { walk([&](int i, int at) { data->cells[i] = at; }); });
    add_benchmark("sorted values, " + sizes + "/hint", count, [=] { data->interpolate(0, count, DfSitesSorted); });
    add_benchmark("sorted values, " + sizes + "/no hint", count, [=] { data->interpolate(0, count); });
    add_benchmark("sorted values, " + sizes + "/plain loop", count, [=] {
      walk([&](int i, int at) {
        // at may be anything from 0 to nx. The clamp gives the same piece as Data::piece: for at =
        // nx it is nx - 2.
        const int piece = std::clamp(at, 1, nx - 1) - 1;
        data->r[i] = Data::polynomial(&data->c[4 * piece], data->sites[i] - data->x[piece]);
      });
    });
  }
}

// Values of a cubic spline at random sites, together and one site a call, beside a search and Horner's rule.
void add_interpolation() {
  constexpr int count = 100000;
  for (const int nx : {10, 1000, 100000, 1000000}) {
    const std::string row = "cubic, " + std::to_string(nx) + " points";
    for (const auto& [name, partition] : {std::pair{"uniform", DfPartitionUniform}, {"any", DfPartitionAny}}) {
      const auto data = std::make_shared<Data>(nx, count, partition);
      add_benchmark(row + "/" + name, count, [=] { data->interpolate(0, count); });
    }
    const auto uniform = std::make_shared<Data>(nx, count, DfPartitionUniform);
    add_benchmark(row + "/plain uniform", count, [=] {
      // x[1] is the right end here, so the difference is the whole span, and nx points divide it
      // into nx - 1 steps.
      const double first = uniform->x[0], step = (uniform->x[1] - first) / (nx - 1), scale = 1 / step;
      for (int i = 0; i < count; ++i) {
        // A multiplication takes the place of the search. A site on the right end gives about nx -
        // 1, beyond the last piece, hence the clamp.
        const int piece = std::clamp(int((uniform->sites[i] - first) * scale), 0, nx - 2);
        // The left point is computed, since x holds none between the ends.
        uniform->r[i] = Data::polynomial(&uniform->c[4 * piece], uniform->sites[i] - (piece * step + first));
      }
    });
    const auto data = std::make_shared<Data>(nx, count);
    add_benchmark(row + "/plain any", count, [=] {
      for (int i = 0; i < count; ++i) data->r[i] = data->plain_value(data->sites[i]);
    });
    // The same work as in one call, so the difference between the columns is the cost of a call.
    add_benchmark(row + "/one a call", count, [=] {
      for (int i = 0; i < count; ++i) data->interpolate(i, 1);
    });
  }
}

// Values and slopes of several functions, nested by function and by site.
void add_several_functions() {
  constexpr int nx = 100, count = 10000;
  for (const int ny : {3, 20}) {
    // A value and a slope for each function at each site; times are divided by this number.
    const int results = 2 * ny * count;
    const auto data = std::make_shared<Data>(nx, count, DfPartitionAny, ny);
    // The constructor makes room for one result a site, so r has to grow before the library writes
    // to it.
    data->r.resize(results);
    const std::string row = "values and slopes of " + std::to_string(ny);
    for (const auto& [name, layout] : {std::pair{"by function", DfResultsByFunction}, {"by site", DfResultsBySite}}) {
      add_benchmark(row + "/" + name, results, [=] {
        // Asks for the value and the first derivative. Data::interpolate asks for values alone,
        // hence the direct call.
        const std::int64_t orders[] = {1, 1};
        qor_df_kernel_dDFInterpolate1D(data->task, DfRequestValues, 0, count, data->sites.data(), 0, 2, orders, nullptr,
                                       data->r.data(), layout, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr, nullptr, nullptr);
      });
    }
    add_benchmark(row + "/plain loop", results, [=] {
      double* r = data->r.data();
      for (const double site : data->sites) {
        // One search serves all functions at this site, as they share the points.
        const std::int64_t piece = data->piece(site);
        const double t = site - data->x[piece];
        for (int j = 0; j < ny; ++j) {
          // The pieces of one function lie together, nx - 1 of them with 4 coefficients each. For
          // nx = 100, function 2 and piece 5 start at 4 * (2 * 99 + 5) = 812.
          const double* c = &data->c[4 * (j * (nx - 1) + piece)];
          *r++ = Data::polynomial(c, t);
          *r++ = (3 * c[3] * t + 2 * c[2]) * t + c[1];
        }
      }
    });
  }
}

// The same integrals in floats.
struct FloatIntegrals {
  // sites must be declared before r, which takes its size from it.
  std::vector<float> x, c, sites, r;
  DfTask* task = nullptr;

  explicit FloatIntegrals(const Data& data)
      : x(data.x.begin(), data.x.end()),
        c(data.c.begin(), data.c.end()),
        sites(data.sites.begin(), data.sites.end()),
        r(sites.size()) {
    qor_df_kernel_sNewTask1D(&task, data.nx, x.data(), 0, 0, nullptr, 0, 1);
    // The task was made without function values and so without a number of functions. Integrals
    // need just the coefficients, but the count has to be set to 1 by hand.
    qor_df_kernel_iEditVal(task, DfFieldFunctionCount, 1);
    qor_df_kernel_sEditPPSpline1D(task, 4, 2, DfBcFreeEnd, nullptr, 0, nullptr, c.data(), 0);
  }
  ~FloatIntegrals() { qor_df_kernel_DeleteTask(&task); }
  FloatIntegrals(const FloatIntegrals&) = delete;

  // As with doubles, count integrals read count + 1 sites.
  void integrate(int count) {
    qor_df_kernel_sDFIntegrate1D(task, 0, count, sites.data(), 0, &sites[1], 0, nullptr, nullptr, r.data(),
                                 DfResultsByFunction, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, nullptr);
  }
};

// Integrals between random limits, together and one a call, beside a loop over the pieces between them.
void add_integrals() {
  for (const int nx : {10, 1000, 50000, 1000000}) {
    // Two random limits are a third of the range apart on average. Over 1000000 points the plain
    // loop passes some 333000 pieces for each integral, so 1000 of them are enough.
    const int count = nx > 1000 ? 1000 : 100000;
    const auto data = std::make_shared<Data>(nx, count + 1);
    const std::string row = "integrals over " + std::to_string(nx);
    add_benchmark(row + "/library", count, [=] { data->integrate(0, count); });
    const auto floats = std::make_shared<FloatIntegrals>(*data);
    add_benchmark(row + "/floats", count, [=] { floats->integrate(count); });
    // The number of items is cut in the same way as the loop; otherwise the time for each would
    // come out too small.
    add_benchmark(row + "/one a call", std::min(count, 10000), [=] {
      for (int i = 0; i < std::min(count, 10000); ++i) data->integrate(i, 1);
    });
    add_benchmark(row + "/plain loop", count, [=] {
      const double* x = data->x.data();
      // The integral of a piece from its left point to the distance t. Dividing the coefficients
      // by 4, 3, 2 and 1 and multiplying by t once more gives the antiderivative, which is 0 at t
      // = 0.
      const auto part = [&](std::int64_t piece, double t) {
        const double* c = &data->c[4 * piece];
        return (((c[3] / 4 * t + c[2] / 3) * t + c[1] / 2) * t + c[0]) * t;
      };
      for (int i = 0; i < count; ++i) {
        // minmax returns references. They stay valid because both arguments are elements of the
        // vector and not temporaries.
        const auto [from, to] = std::minmax(data->sites[i], data->sites[i + 1]);
        std::int64_t piece = std::upper_bound(x, x + nx, from) - x - 1;
        // Starts with minus the part before the lower limit, adds whole pieces, then the part up
        // to the upper limit. If both limits lie in one piece, the loop does not run and the
        // difference of two parts remains.
        double sum = -part(piece, from - x[piece]);
        for (; piece < nx - 2 && x[piece + 1] <= to; ++piece) sum += part(piece, x[piece + 1] - x[piece]);
        sum += part(piece, to - x[piece]);
        // The sum was taken from the smaller limit to the larger, so descending limits turn the
        // sign.
        data->r[i] = data->sites[i] <= data->sites[i + 1] ? sum : -sum;
      }
    });
  }
  // All of a uniform partition, there and back.
  for (const int nx : {5, 20}) {
    constexpr int count = 10000;
    const auto data = std::make_shared<Data>(nx, count + 1, DfPartitionUniform);
    // x[0] and x[1] are the two ends, so even i integrates from left to right and odd i back.
    for (int i = 0; i <= count; ++i) data->sites[i] = data->x[i % 2];
    const std::string row = "integrals of all " + std::to_string(nx);
    add_benchmark(row + "/library", count, [=] { data->integrate(0, count); });
    add_benchmark(row + "/plain loop", count, [=] {
      for (int i = 0; i < count; ++i) {
        // Both limits are ends, so all nx - 1 pieces have this width and no search is needed.
        const double h = std::abs(data->sites[i + 1] - data->sites[i]) / (nx - 1);
        double sum = 0;
        for (const double* c = data->c.data(); c < &data->c[4 * (nx - 1)]; c += 4) {
          sum += (((c[3] / 4 * h + c[2] / 3) * h + c[1] / 2) * h + c[0]) * h;
        }
        data->r[i] = data->sites[i] <= data->sites[i + 1] ? sum : -sum;
      }
    });
  }
}

// Two coefficients a piece: the value at its left point and the slope.
void plain_linear(const double* x, const double* y, int nx, double* c) {
  for (int i = 0; i < nx - 1; ++i) c[2 * i] = y[i], c[2 * i + 1] = (y[i + 1] - y[i]) / (x[i + 1] - x[i]);
}

// Turns values and slopes d at the points into cubic pieces. h is one over the width and m the
// mean slope. For x = 0, 2, y = 0, 4 and d = 1, 5, h is 0.5 and m is 2, so c is 0, 1, -0.5, 0.5;
// at t = 2 that gives 0 + 2 - 2 + 4 = 4, with slope 1 - 2 + 6 = 5.
void plain_pieces(const double* x, const double* y, const double* d, int nx, double* c) {
  for (int i = 0; i < nx - 1; ++i, c += 4) {
    const double h = 1 / (x[i + 1] - x[i]), m = (y[i + 1] - y[i]) * h;
    c[0] = y[i];
    c[1] = d[i];
    c[2] = (3 * m - 2 * d[i] - d[i + 1]) * h;
    c[3] = (d[i] + d[i + 1] - 2 * m) * h * h;
  }
}

// Finds the slopes at which second derivatives agree at inner points and vanish at the ends. This
// is a tridiagonal system, solved by one elimination forwards and one substitution backwards. For
// x = 0, 1, 2 and y = 0, 1, 0 the slopes become 1.5, 0 and -1.5.
void plain_natural(const double* x, const double* y, int nx, double* c) {
  Numbers above(nx), d(nx);
  double pivot = 2;
  // The first row says 2 * d[0] + d[1] = 3 * slope; divided by 2 it leaves 0.5 and 1.5.
  above[0] = 0.5;
  d[0] = 1.5 * (y[1] - y[0]) / (x[1] - x[0]);
  for (int i = 1; i < nx; ++i) {
    const bool last = i == nx - 1;
    // The last point has no right neighbour. h = 0 removes its terms from the row, and the test
    // keeps x[i + 1] from being read past the end.
    const double h = last ? 0 : 1 / (x[i + 1] - x[i]), g = 1 / (x[i] - x[i - 1]);
    pivot = 2 * (g + h) - g * above[i - 1];
    above[i] = h / pivot;
    // Uses d[i - 1] as already eliminated, so the loop must go upwards.
    d[i] = (3 * ((last ? 0 : (y[i + 1] - y[i]) * h * h) + (y[i] - y[i - 1]) * g * g) - g * d[i - 1]) / pivot;
  }
  // Goes down from the last slope, which is final after the elimination; each step needs the final
  // d[i + 1].
  for (int i = nx - 2; i >= 0; --i) d[i] -= above[i] * d[i + 1];
  plain_pieces(x, y, d.data(), nx, c);
}

void add_constructions() {
  struct {
    const char* name;
    Construction construct;
    int order;
    std::function<void(Data&)> plain;
  } kinds[] = {
      {"linear", qor_df_kernel_dDFLinearSpline1D, 2,
       [](Data& d) { plain_linear(d.x.data(), d.y.data(), d.nx, d.c.data()); }},
      {"Hermite", qor_df_kernel_dDFHermiteCubicSpline1D, 4,
       [](Data& d) { plain_pieces(d.x.data(), d.y.data(), d.conditions.data(), d.nx, d.c.data()); }},
      {"natural", qor_df_kernel_dDFNaturalCubicSpline1D, 4,
       [](Data& d) { plain_natural(d.x.data(), d.y.data(), d.nx, d.c.data()); }},
      {"Akima", qor_df_kernel_dDFAkimaCubicSpline1D, 4, {}},
      {"between knots", qor_df_kernel_dDFQuadraticSpline1D, 3, {}},
  };
  for (const auto& kind : kinds) {
    for (const int nx : {10, 1000, 10000, 100000}) {
      const std::string row = std::string(kind.name) + ", " + std::to_string(nx) + " points";
      const auto add = [&](const char* column, int ny, int storage, const ThreaderTable* threads) {
        const auto data = std::make_shared<Data>(nx, 0, 0, ny, storage);
        // The constructor of Data sets a cubic, order 4, so linear and quadratic splines need
        // their own order here.
        qor_df_kernel_iEditVal(data->task, DfFieldSplineOrder, kind.order);
        if (kind.order == 3) {
          qor_df_kernel_dEditPPSpline1D(data->task, 3, DfTypeKnots, DfBcLeftSecond | DfBcRightSecond,
                                        data->conditions.data(), DfIcNone, nullptr, data->c.data(), 0);
          // The edit before passes no internal conditions, so their type is set separately,
          // without an array.
          qor_df_kernel_iEditVal(data->task, DfFieldInternalType, DfIcKnots);
        }
        // kinds ends with this function, before the benchmark runs, so the lambda keeps its own
        // copy of the function pointer.
        add_benchmark(row + "/" + column, nx * ny,
                      [=, construct = kind.construct] { construct(data->task, 0, 0, threads); });
      };
      add("one", 1, 0, nullptr);
      add("on threads", 1, 0, pool);
      // With 512 functions the coefficients of 1000 points take 1000 * 512 * 4 * 8 bytes, about 16
      // MB; for 100000 points it would be 1.6 GB.
      if (nx <= 1000) {
        add("512 by rows", 512, DfStorageRows, nullptr);
        add("512 by columns", 512, DfStorageColumns, nullptr);
      }
      // An empty std::function counts as false: Akima and "between knots" have no plain loop, and
      // their rows go without that column.
      if (!kind.plain) continue;
      const auto data = std::make_shared<Data>(nx, 0);
      add_benchmark(row + "/plain loop", nx, [=, plain = kind.plain] { plain(*data); });
    }
  }
}

// What is worth no thread, and what is: with the ready-made pool a call should never take longer.
void add_threads() {
  for (const int count : {100, 1000, 3000, 10000, 100000, 1000000}) {
    const auto data = std::make_shared<Data>(1000, count + 1);
    // The cast gives both elements one type; a braced list of nullptr and pool would not compile.
    for (const ThreaderTable* threads : {static_cast<const ThreaderTable*>(nullptr), pool}) {
      const std::string number = std::to_string(count), column = threads ? "/pool" : "/one";
      add_benchmark("cells of " + number + " sites" + column, count, [=] { data->find_cells(0, threads); });
    }
    for (const ThreaderTable* threads : {static_cast<const ThreaderTable*>(nullptr), pool}) {
      const std::string number = std::to_string(count), column = threads ? "/pool" : "/one";
      add_benchmark(number + " values" + column, count, [=] { data->interpolate(0, count, 0, threads); });
    }
    for (const ThreaderTable* threads : {static_cast<const ThreaderTable*>(nullptr), pool}) {
      const std::string number = std::to_string(count), column = threads ? "/pool" : "/one";
      add_benchmark(number + " integrals" + column, count, [=] { data->integrate(0, count, threads); });
    }
  }
}

// A natural spline of 10 points from task to value.
void add_small() {
  const auto data = std::make_shared<Data>(10, 1);
  add_benchmark("10 points, task to value/library", 1, [=] {
    DfTask* task;
    qor_df_kernel_dNewTask1D(&task, 10, data->x.data(), 0, 1, data->y.data(), 0, 1);
    qor_df_kernel_dEditPPSpline1D(task, 4, 2, DfBcFreeEnd, nullptr, 0, nullptr, data->c.data(), 0);
    qor_df_kernel_dDFNaturalCubicSpline1D(task, 0, 0, nullptr);
    // interpolate works on the task in data, so the new one takes its place for a moment. The
    // second swap puts the old one back, and the task deleted below is the one made in this round.
    std::swap(task, data->task);
    data->interpolate(0, 1);
    std::swap(task, data->task);
    qor_df_kernel_DeleteTask(&task);
  });
  add_benchmark("10 points, task to value/plain loop", 1, [=] {
    plain_natural(data->x.data(), data->y.data(), 10, data->c.data());
    // Evaluates the coefficients that plain_natural has just written to c.
    data->r[0] = data->plain_value(data->sites[0]);
  });
}

}  // namespace

int main(int argc, char** argv) {
  const struct {
    void (*add)();
    Table table;
  } tables[] = {
      // First, since malloc keeps more memory for the next call once large arrays have been freed.
      {add_constructions,
       {"ns/point",
        {"one", "plain loop", "512 by rows", "512 by columns", "on threads"},
        {{"one", "plain loop"}, {"512 by columns", "512 by rows"}}}},
      {add_searches, {"ns/site", {"uniform", "quasi", "hybrid", "upper_bound"}, {{"hybrid", "upper_bound"}}}},
      {add_sorted, {"ns/site", {"hint", "no hint", "plain loop"}, {{"hint", "no hint"}, {"hint", "plain loop"}}}},
      {add_interpolation,
       {"ns/site",
        {"uniform", "plain uniform", "any", "plain any", "one a call"},
        {{"uniform", "plain uniform"}, {"any", "plain any"}}}},
      {add_several_functions,
       {"ns/result",
        {"by function", "by site", "plain loop"},
        {{"by function", "plain loop"}, {"by site", "plain loop"}}}},
      {add_integrals, {"ns/pair", {"library", "plain loop", "floats", "one a call"}, {{"library", "plain loop"}}}},
      {add_small, {"ns", {"library", "plain loop"}, {{"library", "plain loop"}}}},
      {add_threads, {"ns/item", {"one", "pool"}, {{"pool", "one"}}}},
  };
  // Has to come before the first run, as it reads the options and takes them out of argv.
  benchmark::Initialize(&argc, argv);
  // Each table is registered, run and cleared before the next. Without the clearing, the
  // benchmarks of earlier tables would run again under the wrong columns. The loop copies each
  // entry because tables is const while the reporter is passed as a pointer that allows changes.
  for (auto [add, table] : tables) {
    add();
    benchmark::RunSpecifiedBenchmarks(&table);
    benchmark::ClearRegisteredBenchmarks();
    std::puts("");
  }
}
