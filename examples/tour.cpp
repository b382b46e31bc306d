// A tour of the library: the price of an option on a share, with something from every domain. The option pays what the
// share is worth above a strike price in a year. Its price hangs on the share's volatility, for which the market quotes
// a few strikes only.
#include <qor/data_fitting.h>
#include <qor/random.h>
#include <qor/summary_statistics.h>
#include <qor/vector_math.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

namespace {

constexpr int paths = 2'000'000;
constexpr double spot = 100, rate = 0.03, strike = 107;

// Ends the tour when a call fails.
void check(int status) {
  if (status < 0) {
    std::fprintf(stderr, "A call returned status %d.\n", status);
    std::exit(1);
  }
}

// Runs a step and shows how long it took.
template <class Step>
void timed(const char* what, Step step) {
  const auto start = std::chrono::steady_clock::now();
  step();
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  std::printf("   %-52s %7.1f ms\n", what, time.count());
}

std::string bar(double length) { return std::string(std::max(0, int(length + 0.5)), '#'); }

// Data fitting: a cubic spline through the quotes tells the volatility in between.
double volatility_at_strike() {
  const double strikes[] = {80, 90, 95, 100, 105, 110, 120},
               quotes[] = {0.31, 0.262, 0.243, 0.228, 0.217, 0.211, 0.214};
  constexpr int n = std::size(strikes);
  double coefficients[4 * (n - 1)];
  DfTask* task;
  check(qor_df_kernel_dNewTask1D(&task, n, strikes, DfPartitionAny, 1, quotes, DfStorageDefault, 0));
  check(qor_df_kernel_dEditPPSpline1D(task, 4, 0, DfBcFreeEnd, nullptr, 0, nullptr, coefficients, 0));
  check(qor_df_kernel_dDFNaturalCubicSpline1D(task, 0, 0, nullptr));

  const double sites[] = {80, 85, 90, 95, 100, 105, strike, 110, 115, 120};
  double smile[std::size(sites)];
  check(qor_df_kernel_dDFInterpolate1D(task, DfRequestValues, 0, std::size(sites), sites, DfSitesSorted, 0, nullptr,
                                       nullptr, smile, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                       nullptr, nullptr, nullptr));
  check(qor_df_kernel_DeleteTask(&task));

  std::puts("Data fitting: a cubic spline through the quoted volatilities");
  double wanted = 0;
  for (std::size_t i = 0; i < std::size(sites); ++i) {
    const bool is_quoted = std::count(strikes, strikes + n, sites[i]) > 0;
    std::printf("   strike %3.0f  %5.2f %%  %s%s\n", sites[i], 100 * smile[i], bar(150 * smile[i]).c_str(),
                sites[i] == strike ? "  <- wanted"
                : is_quoted        ? "  quoted"
                                   : "");
    if (sites[i] == strike) wanted = smile[i];
  }
  return wanted;
}

// Counts the prices between evenly spread bounds, with the search of a data-fitting task.
void show_histogram(const std::vector<double>& prices) {
  constexpr int bars = 14;
  const double bounds[] = {60, 60 + 10 * (bars - 2)};
  std::vector<int> cell(prices.size());
  DfTask* task;
  check(qor_df_kernel_dNewTask1D(&task, bars - 1, bounds, DfPartitionUniform, 0, nullptr, 0, 0));
  check(qor_df_kernel_dDFSearch1D(task, 0, std::int64_t(prices.size()), prices.data(), DfSitesAny, nullptr, cell.data(),
                                  nullptr, nullptr, qor_serv_threader_table()));
  check(qor_df_kernel_DeleteTask(&task));
  int count[bars] = {};
  for (int c : cell) ++count[c];
  for (int i = 0; i < bars; ++i) {
    std::printf("   %s %3.0f  %s\n", i == 0 ? "below" : " from", i == 0 ? 60. : 50. + 10 * i,
                bar(count[i] * 240. / paths).c_str());
  }
}

}  // namespace

int main() {
  std::printf("What is the right to buy a share for %.0f in a year, when it costs %.0f today?\n\n", strike, spot);
  const double volatility = volatility_at_strike();

  std::printf("\nSimulation: %d possible years\n", paths);
  std::vector<double> price(paths), payoff(paths);
  StreamState* stream;
  const std::uint32_t seed = 2026;
  check(__kadNewStreamEx(&stream, BrngSFMT19937, 1, &seed));
  const double growth = rate - volatility * volatility / 2;
  timed("random numbers: growth rates, normally distributed",
        [&] { check(_kaddRngGaussian(2, stream, paths, price.data(), growth, volatility)); });
  check(__kadDeleteStream(&stream));
  timed("vector math: the exponential of each", [&] { _zemdExp(paths, price.data(), price.data()); });
  for (int i = 0; i < paths; ++i) {
    price[i] *= spot;
    payoff[i] = std::exp(-rate) * std::max(price[i] - strike, 0.0);
  }

  // Summary statistics of the payoffs, and the price below which one year in twenty ends.
  double mean, second_moment, variance, one_in_twenty;
  timed("summary statistics: mean and variance of the payoff", [&] {
    const int variables = 1, storage = SSColumns;
    SSTask* task;
    check(__kaddSSNewTask(&task, &variables, &paths, &storage, payoff.data(), nullptr, nullptr, 0));
    check(__kaddSSEditMoments(task, &mean, &second_moment, nullptr, nullptr, &variance, nullptr, nullptr));
    check(_kaddSSBasic(task, SSEstMean | SSEstCentralMoment2, SSMethodOnePass, qor_serv_threader_table()));
    check(__kadSSDeleteTask(&task));
  });
  timed("summary statistics: the worst of twenty years", [&] {
    const int variables = 1, storage = SSColumns, orders = 1;
    const double order = 0.05;
    SSTask* task;
    check(__kaddSSNewTask(&task, &variables, &paths, &storage, price.data(), nullptr, nullptr, 0));
    check(__kaddSSEditQuantiles(task, &orders, &order, &one_in_twenty, nullptr, nullptr));
    check(_kaddSSQuantiles(task, SSEstQuantiles, SSMethodFast, qor_serv_threader_table()));
    check(__kadSSDeleteTask(&task));
  });
  std::puts("\nWhere the share ends");
  show_histogram(price);
  std::printf("   In one year of twenty it ends below %.2f.\n", one_in_twenty);

  // The same in closed form, from the normal distribution.
  const double d = (std::log(spot / strike) + rate + volatility * volatility / 2) / volatility;
  const double arguments[] = {d, d - volatility};
  double phi[2];
  _zemdCdfNorm(2, arguments, phi);
  const double exact = spot * phi[0] - strike * std::exp(-rate) * phi[1];

  std::printf("\nThe option's price\n   by simulation   %.3f, give or take %.3f\n   by the formula  %.3f\n", mean,
              2 * std::sqrt(variance / paths), exact);
}
