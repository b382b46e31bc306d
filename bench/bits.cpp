// A line for each function: its name and a hash of what it gives for fixed arguments. Run with two builds on one
// machine, it tells which results differ:
//
//   diff <(old/build/bin/bench_bits) <(new/build/bin/bench_bits)
//
// bench_bits 1000000 dExp tries a million arguments, and only functions whose names begin so.
#include <qor/data_fitting.h>
#include <qor/random.h>
#include <qor/summary_statistics.h>
#include <qor/vector_math.h>

#include <bit>
#include <cmath>
#include <complex>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <random>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

namespace {

// How many arguments each function gets. Buffer sizes below follow from it, so main sets it before
// the first function runs and nothing may change it afterwards.
int n = 20000;
// Left empty it selects everything, since any name starts with the empty string.
std::string wanted;

// The match is by prefix and by case: dExp also takes the strided dExpI. Names reach this test
// before the level (HA, LA, EP) is appended, so a filter cannot pick a level.
bool is_wanted(const std::string& name) { return name.starts_with(wanted); }

// Which of its operands' NaNs an operation gives is the compiler's choice, so all count as one.
std::uint64_t bits(auto x) {
  // A NaN is the one value that differs from itself. Signed zeros pass on to the copy below, so a
  // result that turns from 0 to -0 does change the hash.
  if (x != x) return 1;
  // Cleared first because a float or an int fills just four of the eight bytes; the other four
  // would otherwise be indeterminate and the hash would vary from run to run.
  std::uint64_t bits = 0;
  std::memcpy(&bits, &x, sizeof x);
  return bits;
}

// Folds the results into one number in their order, so two results that change places are seen as
// well as one that changes its value.
template <class T>
void show(const std::string& name, const std::vector<T>& results) {
  std::uint64_t hash = 14695981039346656037u;
  // Takes a whole word at a time. Multiplication carries only upwards, so the top bits of a word
  // would touch nothing but the top bits of the hash; the shift brings the upper half down before
  // the next word comes.
  const auto add = [&](auto x) { hash = (hash ^ bits(x)) * 1099511628211u, hash ^= hash >> 32; };
  for (const T& r : results) {
    // Complex results go in as two words, real part first. A float, a double or an integer has no
    // imag() and takes the other branch.
    if constexpr (requires { r.imag(); })
      add(r.real()), add(r.imag());
    else
      add(r);
  }
  // The cast fits the argument to %llx, as std::uint64_t is unsigned long on some platforms.
  std::printf("%-48s %016llx\n", name.c_str(), static_cast<unsigned long long>(hash));
}

// Ordinary arguments are numbers of all sizes, half of them near 1. In the corners, huge numbers meet tiny ones: there
// each part of each argument has an exponent of its own, half of them from the whole range and half from -12 to 12.
enum class Arguments { ordinary, corners };

// The same seed and kind give the same numbers again, which lets two builds be compared. The
// standard fixes the output of the engine but not that of uniform_real_distribution, so both
// builds need the same standard library.
template <class T>
std::vector<T> arguments(unsigned seed, Arguments kind) {
  std::mt19937_64 random(seed);
  std::uniform_real_distribution<double> unit(-1, 1);
  // The argument serves only to name the type R; its value is ignored. Complex arguments call this
  // once for each part, so the parts are drawn independently.
  const auto number = [&]<class R>(R) {
    if (kind == Arguments::corners) {
      using Limits = std::numeric_limits<R>;
      const bool any = random() % 2;
      // The fraction below lies between 0.5 and 1, which matches the exponents of numeric_limits.
      // For double the whole range runs from -1021 - 53 = -1074, at the smallest subnormal, up to
      // 1024, just under overflow; for float from -125 - 24 = -149 to 128.
      const int first = any ? Limits::min_exponent - Limits::digits : -12, last = any ? Limits::max_exponent : 12;
      // The modulus includes both ends: from -12 to 12 there are 12 + 12 + 1 = 25 exponents, and
      // the remainder 0 to 24 is added to first.
      const R fraction = R(0.75 + unit(random) / 4),
              size = std::ldexp(fraction, first + int(random() % (last - first + 1)));
      return random() % 2 ? size : -size;
    }
    // Four equally likely kinds: within 1, within 40, spread over about 30 powers of two either
    // way from 1, and plain random bits.
    switch (random() % 4) {
      case 0:
        return R(unit(random));
      case 1:
        return R(40 * unit(random));
      case 2:
        return R(unit(random) * std::exp2(30 * unit(random)));
      default:
        using Word = std::conditional_t<sizeof(R) == 4, std::uint32_t, std::uint64_t>;
        // Random bits give each exponent the same chance, so infinities, NaNs and subnormals turn
        // up too. Of 20000 floats about 5000 come from here, and one in 256 of those, about 20,
        // has the exponent of infinities and NaNs. For float the conversion to Word keeps the low
        // 32 bits.
        return std::bit_cast<R>(Word(random()));
    }
  };
  std::vector<T> a(n);
  for (T& x : a) {
    // Elements of a braced list are evaluated from left to right, so the real part is drawn first.
    // Arguments of an ordinary call have no fixed order, and the numbers could then depend on the
    // compiler.
    if constexpr (std::is_floating_point_v<T>)
      x = number(T());
    else
      x = {number(typename T::value_type()), number(typename T::value_type())};
  }
  return a;
}

// call(slot, a, b, r) for each level; r has room for two results.
template <class In, class Out>
void vector_math(const std::string& name, auto call) {
  // Leaves before any argument is drawn, so an unwanted function costs next to nothing.
  if (!is_wanted(name)) return;
  const auto show_all = [&](Arguments kind, const std::string& more) {
    // Two seeds keep a and b unrelated. Functions of one argument get b as well and ignore it. The
    // three levels below share these arrays, so their hashes belong to the same arguments.
    std::vector<In> a = arguments<In>(1, kind), b = arguments<In>(2, kind);
    if constexpr (std::is_floating_point_v<In>) {
      // The time of Bessel functions grows with the order.
      if (name.substr(1, 2) == "Jn" || name.substr(1, 2) == "Yn") {
        // Skips the type letter of the name, so dJn, sJn and their strided forms match alike. The
        // remainder and trunc leave whole orders from -99 to 99, for example 1234.5 becomes 34;
        // infinities turn into NaN, and NaN stays.
        for (In& order : b) order = std::trunc(std::fmod(order, In(100)));
      }
    }
    // The slot indexes the kernel table: 0 is LA, 1 is HA and 2 is EP. The order here decides just
    // the order of the printed lines.
    for (const int slot : {1, 0, 2}) {
      // New and zeroed for each level, so nothing is left over from the level before. A function
      // with one result fills n elements and a strided one n / 2; the untouched zeros enter the
      // hash too, and a write that strays into them would show.
      std::vector<Out> r(2 * n);
      call(slot, a.data(), b.data(), r.data());
      show(name + (slot == 1 ? " HA" : slot == 0 ? " LA" : " EP") + more, r);
    }
  };
  show_all(Arguments::ordinary, "");
  show_all(Arguments::corners, ", corners");
  // Runs the corners again because they hold subnormal numbers, which this mode treats as zero.
  // The mode outlasts the call, so it has to be switched off before the next function.
  _zemSetMode(ZEM_FTZDAZ_ON);
  show_all(Arguments::corners, ", corners, flushed");
  _zemSetMode(ZEM_FTZDAZ_OFF);
}

void vector_math() {
  // Random bits and huge numbers fall outside the domain of many functions, so errors are ignored
  // for the whole list. The default mode comes back at the end.
  _zemSetMode(ZEM_ERRMODE_IGNORE);
  // Strided forms take every second element.
#define QOR_HASH(In, Out, unit, strided)                                                                      \
  vector_math<In, Out>(name, [](int slot, const In* a, [[maybe_unused]] const In* b, Out* r) { UNIT unit; }); \
  vector_math<In, Out>(name + "I",                                                                            \
                       [](int slot, const In* a, [[maybe_unused]] const In* b, Out* r) { STRIDED strided; });
// Each form names its argument types, then the argument list of the unit call and that of the
// strided call. With n = 20000 the strided call handles 10000 elements, reads a[0], a[2] up to
// a[19998], and packs its results without gaps.
#define QOR_HASH_unary(T, R) QOR_HASH(T, T, (n, a, r), (n / 2, a, 2, r, 1))
// For functions that take complex numbers and give real ones: T is the type of the arguments and R
// that of the results.
#define QOR_HASH_to_real(T, R) QOR_HASH(T, R, (n, a, r), (n / 2, a, 2, r, 1))
// The reverse of the form above: real arguments in, complex results out.
#define QOR_HASH_from_real(T, R) QOR_HASH(R, T, (n, a, r), (n / 2, a, 2, r, 1))
#define QOR_HASH_binary(T, R) QOR_HASH(T, T, (n, a, b, r), (n / 2, a, 2, b, 2, r, 1))
// The unit and the strided call get different scalars, a negative one that is no whole number and
// a positive one.
#define QOR_HASH_scalar(T, R) QOR_HASH(T, T, (n, a, T(-1.37), r), (n / 2, a, 2, T(2.5), r, 1))
// The second result starts at r + n in both calls. This is why the buffer holds 2 * n.
#define QOR_HASH_two_results(T, R) QOR_HASH(T, T, (n, a, r, r + n), (n / 2, a, 2, r, 1, r + n, 1))
// The four constants differ from each other, so a kernel that mixes them up gives another hash.
#define QOR_HASH_linear_fraction(T, R) \
  QOR_HASH(T, T, (n, a, b, T(2), T(1), T(3), T(-1), r), (n / 2, a, 2, b, 2, T(2), T(1), T(3), T(-1), r, 1))
// UNIT and STRIDED stand for references that exist only inside the block QOR_FUNCTION opens. In
// QOR_HASH a parenthesized argument list follows them, which makes the two together a call such as
// table[slot](n, a, r).
#define UNIT table[slot]
#define STRIDED strided_table[slot]
// Expanded once for each function entry of the list. For d, Exp and unary it makes the name dExp,
// binds the tables of dExp and dExpI, and expands QOR_HASH_unary. The references are static
// constexpr so that the lambdas, which capture nothing, can use them.
#define QOR_FUNCTION(t, F, form, ...)                                     \
  {                                                                       \
    const std::string name = #t #F;                                       \
    static constexpr auto& table = qor_zem_kernel_##t##F##_ttab;          \
    static constexpr auto& strided_table = qor_zem_kernel_##t##F##I_ttab; \
    QOR_HASH_##form(QOR_TYPE_##t, QOR_REAL_##t)                           \
  }
// Defined as nothing, so entries of this kind in the list print no line. It has to be defined
// before the include.
#define QOR_PACK(...)
#include <qor/vector_math_functions.def>
  _zemSetMode(ZEM_ERRMODE_DEFAULT);
}

// draw(stream, n, r) on a new stream.
template <class T>
void draw(const std::string& name, auto draw, std::uint32_t id = BrngMT19937) {
  // Each name gets a stream of its own with the same seeds. Its hash therefore does not depend on
  // which other names are selected or on how many numbers they use up.
  if (!is_wanted(name)) return;
  const std::uint32_t seeds[] = {7, 1, 2, 3};
  // Room for the largest case: iMultinomial writes 4 counts for each of n draws. The others fill
  // less, and the zeros behind their results are hashed along.
  std::vector<T> r(4 * n);
  StreamState* stream;
  __kadNewStreamEx(&stream, id, 4, seeds);
  // The parameter draw hides the function of the same name, so this calls the lambda and does not
  // recurse.
  draw(stream, n, r.data());
  __kadDeleteStream(&stream);
  show(name, r);
}

void generators() {
// Leaves out the ids from BrngiAbstract to BrngsAbstract, and BrngTRNG: a true random source gives
// new numbers in each run, so its hash would differ even between two runs of one build. The
// remaining generators are tried for words, doubles and floats.
#define QOR_GENERATOR(name, id, ...)                                                                \
  if (id < BrngiAbstract || (id > BrngsAbstract && id != BrngTRNG)) {                               \
    draw<std::uint32_t>(                                                                            \
        #name " words", [](auto* s, int n, auto* r) { __kadiBRng##name(s, n, r); }, id);            \
    draw<double>(                                                                                   \
        #name " doubles", [](auto* s, int n, double* r) { __kaddBRng##name(s, n, r, -1, 3); }, id); \
    draw<float>(                                                                                    \
        #name " floats", [](auto* s, int n, float* r) { __kadsBRng##name(s, n, r, -1, 3); }, id);   \
  }
#include <qor/random_generators.def>
}

// All of these draw from the default generator of draw, with equal seeds. The method and the
// parameters are part of the name, so several parameter sets of one distribution stay apart.
void distributions() {
// Makes a double and a float line. REAL(Gamma, 0, 0.3, 1, 2) becomes "dGamma 0 0.3, 1, 2" and
// "sGamma 0 0.3, 1, 2". The parameters are pasted into the lambda as constants, so it needs no
// capture.
#define REAL(Name, method, ...)                                                                  \
  draw<double>("d" #Name " " #method " " #__VA_ARGS__,                                           \
               [](auto* s, int n, double* r) { _kaddRng##Name(method, s, n, r, __VA_ARGS__); }); \
  draw<float>("s" #Name " " #method " " #__VA_ARGS__,                                            \
              [](auto* s, int n, float* r) { _kadsRng##Name(method, s, n, r, __VA_ARGS__); })
#define COUNT(Name, method, ...)                    \
  draw<int>("i" #Name " " #method " " #__VA_ARGS__, \
            [](auto* s, int n, int* r) { _kadiRng##Name(method, s, n, r, __VA_ARGS__); })
  REAL(Uniform, 0, -1, 3);
  REAL(Gaussian, 0, 1, 2);
  REAL(Gaussian, 1, 1, 2);
  REAL(Gaussian, 2, 1, 2);
  REAL(Exponential, 0, 1, 2);
  REAL(Gumbel, 0, 1, 2);
  REAL(Laplace, 0, 1, 2);
  REAL(Rayleigh, 0, 1, 2);
  REAL(Weibull, 0, 0.7, 1, 2);
  REAL(Cauchy, 0, 1, 2);
  REAL(Lognormal, 0, 0.5, 0.25, 2, 3);
  REAL(Gamma, 0, 0.3, 1, 2);
  REAL(Gamma, 0, 0.8, 0, 1);
  REAL(Gamma, 0, 50, 0, 1);
  REAL(ChiSquare, 0, 3);
  REAL(ChiSquare, 0, 8);
  // The first two parameters are taken both below 1, twice, then one on each side of 1, then both
  // above it.
  REAL(Beta, 0, 0.5, 0.4, 1, 2);
  REAL(Beta, 0, 0.9, 0.8, 0, 1);
  REAL(Beta, 0, 0.5, 3, 0, 1);
  REAL(Beta, 0, 2.5, 4, 0, 1);
  COUNT(Uniform, 0, -3, 4);
  COUNT(Bernoulli, 0, 0.3);
  COUNT(Geometric, 0, 0.05);
  // With so small a probability the mean is about ten million, against 19 for 0.05, so this line
  // covers large integers.
  COUNT(Geometric, 0, 1e-7);
  // Small and large means: 40 * 0.2 = 8 here and 1000 * 0.3 = 300 in the next line.
  COUNT(Binomial, 0, 40, 0.2);
  COUNT(Binomial, 0, 1000, 0.3);
  COUNT(Hypergeometric, 0, 100, 40, 30);
  COUNT(Hypergeometric, 0, 1000, 600, 700);
  COUNT(Hypergeometric, 0, 100000, 30000, 40000);
  COUNT(Poisson, 0, 3.3);
  COUNT(Poisson, 0, 70);
  COUNT(Poisson, 0, 3e4);
  COUNT(Poisson, 1, 0.5);
  COUNT(Poisson, 1, 3.3);
  COUNT(Poisson, 1, 70);
  COUNT(Negbinomial, 0, 2.5, 0.05);
  COUNT(Negbinomial, 0, 200, 0.5);
  COUNT(Negbinomial, 0, 1e6, 0.1);
  draw<int>("iPoissonV 0", [](auto* s, int n, int* r) {
    std::vector<double> means(n);
    // Means go from 2^-6 to 2^13.5, about 11585, by a factor of sqrt(2), and start over after 40
    // draws. For i = 41 the exponent is 1 / 2. - 6 = -5.5. Small and large means are thus mixed
    // within one call.
    for (int i = 0; i < n; ++i) means[i] = std::exp2(i % 40 / 2. - 6);
    _kadiRngPoissonV(0, s, n, r, means.data());
  });
  draw<int>("iMultinomial 0", [](auto* s, int n, int* r) {
    // The probabilities add up to 1. Each draw spreads 100 trials over 4 counts, so the n draws
    // fill the whole buffer.
    const double p[] = {0.1, 0.2, 0.4, 0.3};
    _kadiRngMultinomial(0, s, n, r, 100, 4, p);
  });
  draw<double>("dGaussianMV 1", [](auto* s, int n, double* r) {
    // The factor is a lower triangle by rows, {2, 0} and {1, 3}. Multiplied by its transpose it
    // gives the covariance {4, 2}, {2, 10}. Each draw writes 2 numbers.
    const double mean[] = {1, 2}, factor[] = {2, 0, 1, 3};
    _kaddRngGaussianMV(1, s, n, r, 2, 0, mean, factor);
  });
  draw<float>("sGaussianMV 1", [](auto* s, int n, float* r) {
    const float mean[] = {1, 2}, factor[] = {2, 0, 1, 3};
    _kadsRngGaussianMV(1, s, n, r, 2, 0, mean, factor);
  });
}

// Every estimate of the Basic computation, in two batches.
#define BASIC(t, T)                                                                                              \
  void basic(const std::string& method_name, std::uint64_t method, bool weighted, T) {                           \
    const std::string name = #t "SSBasic, " + method_name + (weighted ? ", weighted" : "");                      \
    if (!is_wanted(name)) return;                                                                                \
    const int p = 7, half = n / 2, storage = SSColumns, full = SSFull;                                           \
    std::vector<T> x(p*n), w(n), r((SSParCount + 1) * p * p);                                                    \
    for (int i = 0; i < p * n; ++i) x[i] = T(i * 2654435761u >> 8) * T(0x1p-24) + T(i % p);                      \
    for (int i = 0; i < n; ++i) w[i] = T(i % 5) / 4;                                                             \
    SSTask* task;                                                                                                \
    __kad##t##SSNewTask(&task, &p, &half, &storage, x.data(), weighted ? w.data() : nullptr, nullptr, 0);        \
    const auto place = [&](int k) { return r.data() + k * p * p; };                                              \
    for (int k = SSParMeans; k <= SSParCrossProduct; ++k) __kad##t##SSEditTask(task, k, place(k));               \
    for (int k : {SSParCovStorage, SSParCorStorage, SSParCrossProductStorage}) __kadiSSEditTask(task, k, &full); \
    for (int j = 0; j < p; ++j) place(SSParMeans)[j] = T(0.5) + T(j);                                            \
    for (int batch : {0, 1}) {                                                                                   \
      __kad##t##SSEditTask(task, SSParObservations, x.data() + batch * half * p);                                \
      if (weighted) __kad##t##SSEditTask(task, SSParWeights, w.data() + batch * half);                           \
      if (_kad##t##SSBasic(task, ~std::uint64_t(0), method, nullptr)) std::puts("failed");                       \
    }                                                                                                            \
    __kadSSDeleteTask(&task);                                                                                    \
    show(name, r);                                                                                               \
  }
// Defines two overloads of basic, told apart by the type of the unnamed last argument. Parameter
// number k gets the slot of p * p = 49 numbers at k * 49 in r, so one hash covers all estimates.
// The slots start at zero, and the second batch goes on with what the first left there. Variable j
// holds a fraction of 24 bits plus j, so its mean is near j + 0.5, the value stored as the mean
// beforehand. Some weights are 0.
BASIC(d, double)
BASIC(s, float)

// The other methods, each with all parameters and results that it can use.
template <class T>
void other_statistics() {
  constexpr int p = 7;
  constexpr bool wide = sizeof(T) == 8;
  // Chooses the double or the float entry at compile time. The two have different types, so a
  // conditional operator could not return either.
  const auto of = [](auto of_double, auto of_float) {
    if constexpr (wide)
      return of_double;
    else
      return of_float;
  };
  const auto new_task = of(__kaddSSNewTask, __kadsSSNewTask);
  const auto edit = of(__kaddSSEditTask, __kadsSSEditTask);
  std::vector<T> x(p * n), weights(n);
  std::mt19937 random(1);
  for (int i = 0; i < p * n; ++i) {
    // Half of the first variable is added to the others, which makes them correlated; it is itself
    // still zero when read for i % p == 0, so the loop must run upwards. Every fiftieth
    // observation is an outlier, 30 higher. For i = 352, variable 2 of observation 50, x[350] lies
    // between 30 and 31, so the sum is between 47 and 48.5.
    x[i] = T(random() >> 8) * T(0x1p-24) + x[i / p * p] / 2 + T(i % p) + (i / p % 50 == 0 ? 30 : 0);
  }
  // Weights run from 0.25 to 1.25 and are never zero.
  for (int i = 0; i < n; ++i) weights[i] = T(i % 5 + 1) / 4;

  // Runs one method on a new task: inputs and result places are registered, the entry is called,
  // and the results are hashed as one vector. In results each parameter comes with the number of
  // values it needs; a count that is too small would let the library write past its part.
  const auto compute = [&](const char* name, auto entry, std::uint64_t estimates, std::uint64_t method, bool weighted,
                           const std::vector<std::pair<SSParameter, std::vector<T>>>& given,
                           const std::vector<std::pair<SSParameter, std::vector<int>>>& integers,
                           const std::vector<std::pair<SSParameter, int>>& results) {
    const std::string title = std::string(wide ? "dSS" : "sSS") + name + (weighted ? ", weighted" : "");
    if (!is_wanted(title)) return;
    const int dimension = p, columns = SSColumns;
    SSTask* task;
    // A copy, so that the NaNs below stay out of the data of the other methods.
    std::vector<T> data = x;
    if (method == SSMethodMissing) {
      // One value is missing in each observation: variable 0 in observation 0, variable 1 in
      // observation 8. That makes n in all, the count handed over with SSParMvParams. The minus
      // sets the sign bit of the NaN.
      for (int i = 0; i < n; ++i) data[i * p + i % p] = -std::numeric_limits<T>::quiet_NaN();
    }
    new_task(&task, &dimension, &n, &columns, data.data(), weighted ? weights.data() : nullptr, nullptr, 0);
    // The task gets pointers into the lists. Vectors written in the braces of a call to compute
    // live until it returns, and thus longer than the task.
    for (const auto& [parameter, values] : given) edit(task, parameter, values.data());
    for (const auto& [parameter, values] : integers) __kadiSSEditTask(task, parameter, values.data());
    int size = 0;
    for (const auto& result : results) size += result.second;
    // Sized once before any pointer is handed out, since growing the vector later would move it.
    std::vector<T> r(size);
    int next = 0;
    // exchange gives the old offset and stores the next: counts of 7 and 49 start at 0 and 7.
    for (const auto& [parameter, count] : results) edit(task, parameter, r.data() + std::exchange(next, next + count));
    int status;
    // Some entries take no table of threads. A function pointer has no default arguments, so the
    // call with three arguments compiles for those alone.
    if constexpr (requires { entry(task, estimates, method); })
      status = entry(task, estimates, method);
    else
      status = entry(task, estimates, method, nullptr);
    // Only negative values count as failures. The hash is printed in either case.
    if (status < 0) std::printf("%s failed: %d\n", title.c_str(), status);
    __kadSSDeleteTask(&task);
    show(title, r);
  };

  const std::vector<T> orders = {T(0.1), T(0.5), T(0.99)};
  std::vector<int> groups(n);
  // 7919 leaves 3 when divided by 4, so the groups go 0, 3, 2, 1 and repeat. The L keeps the
  // product out of int, which a million observations would overflow.
  for (int i = 0; i < n; ++i) groups[i] = i * 7919L % 4;
  std::vector<T> covariance(p * p, T(0.25));
  // Ones on the diagonal, at every eighth element, and 0.25 elsewhere: a valid correlation matrix.
  for (int j = 0; j < p; ++j) covariance[j * (p + 1)] = 1;
  std::vector<T> unsound = covariance;
  // The first variable now goes strongly against the second and with the third, while these two
  // still correlate at 0.25. The determinant of that corner is 1 - 2 * 0.81 * 0.25 - 0.81 - 0.81 -
  // 0.0625 = -1.0875, so no data can have this matrix.
  unsound[1] = unsound[p] = T(-0.9);
  unsound[2] = unsound[2 * p] = T(0.9);

  compute("Quantiles", of(_kaddSSQuantiles, _kadsSSQuantiles), SSEstQuantiles, SSMethodFast, false,
          {{SSParQuantileOrders, orders}}, {{SSParQuantileOrderCount, {3}}}, {{SSParQuantiles, 3 * p}});
  compute("Quantiles, all ranks", of(_kaddSSQuantiles, _kadsSSQuantiles), SSEstOrderStats, SSMethodFast, false, {},
          {{SSParOrderStatsStorage, {SSRows}}}, {{SSParOrderStats, n * p}});
  compute("Sort", of(_kaddSSSort, _kadsSSSort), 0, SSMethodSort, false, {}, {{SSParSortedObsStorage, {SSColumns}}},
          {{SSParSortedObs, n * p}});
  compute("StreamQuantiles", of(_kaddSSStreamQuantiles, _kadsSSStreamQuantiles), 0, SSMethodStreamAnswer, false,
          {{SSParStreamQuantileOrders, orders}, {SSParStreamParams, {T(0.01)}}},
          {{SSParStreamQuantileOrderCount, {3}}, {SSParStreamParamCount, {1}}}, {{SSParStreamQuantiles, 3 * p}});
  compute("Minmax", of(_kaddSSMinmax, _kadsSSMinmax), SSEstMinimum | SSEstMaximum, SSMethodFast, false, {}, {},
          {{SSParMinimum, p}, {SSParMaximum, p}});
  for (const bool weighted : {false, true}) {
    compute("MAD", of(_kaddSSMAD, _kadsSSMAD), SSEstMedianAbsDev | SSEstMeanAbsDev, SSMethodFast, weighted, {}, {},
            {{SSParMedianAbsDev, p}, {SSParMeanAbsDev, p}});
    // Three of the four groups are selected, hence room for 3 means and 3 matrices beside the
    // pooled ones.
    compute("PooledCovariance", of(_kaddSSPooledCovariance, _kadsSSPooledCovariance), SSEstPooledCov | SSEstGroupCov,
            SSMethodOnePass, weighted, {},
            {{SSParGroupIndices, groups},
             {SSParGroupSelection, {1, 0, 1, 1}},
             {SSParPooledCovStorage, {SSFull}},
             {SSParGroupCovStorage, {SSUpper}}},
            {{SSParPooledMean, p}, {SSParPooledCov, p * p}, {SSParGroupMeans, 3 * p}, {SSParGroupCov, 3 * p * p}});
    compute("OutliersDetection", of(_kaddSSOutliersDetection, _kadsSSOutliersDetection), 0, SSMethodOutliers, weighted,
            {}, {}, {{SSParOutlierWeights, n}});
  }
  compute("WMedian", of(_kaddSSWMedian, _kadsSSWMedian), 0, 0, true, {{SSParQuantileOrders, {T(0.5)}}}, {},
          {{SSParQuantiles, p}});
  // Works from the given matrix and not from estimates of the data.
  compute("PartialCovariance", of(_kaddSSPartialCovariance, _kadsSSPartialCovariance),
          SSEstPartialCov | SSEstPartialCor, SSMethodFast, false, {{SSParCov, covariance}},
          {{SSParCovStorage, {SSFull}},
           {SSParPartialIndices, {1, -1, 1, 0, -1, 1, 0}},
           {SSParPartialCovStorage, {SSFull}},
           {SSParPartialCorStorage, {SSLower}}},
          {{SSParPartialCov, p * p}, {SSParPartialCor, p * p}});
  compute("CorParametrization", of(_kaddSSCorParametrization, _kadsSSCorParametrization), 0, SSMethodRepair, false,
          {{SSParCor, unsound}}, {{SSParCorStorage, {SSFull}}, {SSParParamCorStorage, {SSFull}}},
          {{SSParParamCor, p * p}});
  compute("RobustCovariance", of(_kaddSSRobustCovariance, _kadsSSRobustCovariance), 0, SSMethodRobust, false, {},
          {{SSParRobustCovStorage, {SSFull}}}, {{SSParRobustMean, p}, {SSParRobustCov, p * p}});
  // A record is p numbers and a triangle of p * (p + 1) / 2: for p = 7 that is 7 + 28 = 35.
  const int draws = 5, record = p * (p + 3) / 2;
  // The sizes depend on the parameters and must change with them: 2 times the n missing values for
  // the first array, 2 * 5 * 35 = 350 for the second.
  compute("MissingValues", of(_kaddSSMissingValues, _kadsSSMissingValues), 0, SSMethodMissing, false,
          {{SSParMvParams, {20, T(draws), T(0.001), 2, T(n)}}},
          {{SSParMvParamCount, {5}}, {SSParMvCountC, {2 * n}}, {SSParMvCountD, {2 * draws * record}}},
          {{SSParMvArrayC, 2 * n}, {SSParMvArrayD, 2 * draws * record}});
}

void summary_statistics() {
  other_statistics<double>();
  other_statistics<float>();
  for (const bool weighted : {false, true}) {
    // With given means, basic uses the j + 0.5 it has stored; the other two methods get the same
    // preset.
    for (const auto& [name, method] :
         {std::pair{"fast", SSMethodFast}, {"one pass", SSMethodOnePass}, {"given means", SSMethodUserMean}}) {
      basic(name, method, weighted, 0.0);
      basic(name, method, weighted, 0.0f);
    }
  }
}

// Builds one spline for two functions on 400 points, then evaluates and integrates it. Steps
// between points vary but stay positive; the shortest is 1 - 6 / 9 = 1 / 3. Sites run from -1 to
// almost 401 in scattered order while the points end at 399, so both sides outside are covered.
// The limits are the sites reversed, so integrals go in both directions. Values fill the first 2 *
// n elements of r, integrals the rest.
#define SPLINE(t, T, Name, order, type, ends)                                                                       \
  if (is_wanted(#t #Name)) {                                                                                        \
    const int nx = 400;                                                                                             \
    std::vector<T> x(nx), y(2 * nx), c(2 * nx * 4), ic(nx, T(0.25)), sites(n), limits(n), r(4 * n);                 \
    for (int i = 0; i < nx; ++i) x[i] = T(i) + T(i % 7) / 9, y[i] = T(i * 37 % 101) / 7, y[nx + i] = T(i * i % 13); \
    for (int i = 0; i < n; ++i) sites[i] = T(i * 7919L % n) / T(n) * T(nx + 2) - 1, limits[n - 1 - i] = sites[i];   \
    const T bc[] = {T(0.75), T(-1.5)};                                                                              \
    DfTask* task;                                                                                                   \
    qor_df_kernel_##t##NewTask1D(&task, nx, x.data(), 0, 2, y.data(), 0, 0);                                        \
    qor_df_kernel_##t##EditPPSpline1D(task, order, type, ends, bc, 1, ic.data(), c.data(), 0);                      \
    qor_df_kernel_##t##DF##Name##Spline1D(task, 0, 0, nullptr);                                                     \
    qor_df_kernel_##t##DFInterpolate1D(task, 1, 0, n, sites.data(), 0, 0, nullptr, nullptr, r.data(), 16, nullptr,  \
                                       nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,      \
                                       nullptr);                                                                    \
    qor_df_kernel_##t##DFIntegrate1D(task, 0, n, sites.data(), 0, limits.data(), 0, nullptr, nullptr,               \
                                     r.data() + 2 * n, 16, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,    \
                                     nullptr, nullptr, nullptr);                                                    \
    qor_df_kernel_DeleteTask(&task);                                                                                \
    show(#t #Name " coefficients, ends " #ends, c);                                                                 \
    show(#t #Name " values and integrals, ends " #ends, r);                                                         \
  }

void data_fitting() {
// The numbers are order, type and ends. NaturalCubic comes twice, and ends in the title keeps its
// lines apart; the filter sees just the name, such as dNaturalCubic.
#define SPLINES(t, T)                  \
  SPLINE(t, T, Linear, 2, 0, 0)        \
  SPLINE(t, T, Quadratic, 3, 0, 128)   \
  SPLINE(t, T, DefaultCubic, 4, 0, 36) \
  SPLINE(t, T, NaturalCubic, 4, 2, 1)  \
  SPLINE(t, T, NaturalCubic, 4, 2, 36) \
  SPLINE(t, T, AkimaCubic, 4, 2, 24)   \
  SPLINE(t, T, BesselCubic, 4, 2, 2)   \
  SPLINE(t, T, HymanCubic, 4, 2, 12)   \
  SPLINE(t, T, HermiteCubic, 4, 2, 48)
  SPLINES(d, double)
  SPLINES(s, float)
}

}  // namespace

int main(int argc, char** argv) {
  // Both must be set before the calls below, which read them as globals. A filter can be given
  // only after a count.
  if (argc > 1) n = std::atoi(argv[1]);
  if (argc > 2) wanted = argv[2];
  vector_math();
  generators();
  distributions();
  summary_statistics();
  data_fitting();
}
