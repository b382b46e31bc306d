// Vectors for the formulas of the kernels. A Vec<T, N> is N registers side by side, so that a long formula keeps N
// independent chains in flight; it is written once and reads like arithmetic:
//
//   auto r = x - n * ln2_high - n * ln2_low;
//   return select(x < 0, -r, r);
//
// Each operator is one IEEE operation a lane. Comparisons give integer lanes, all ones where they hold; what takes a
// mask looks at the top bit of each lane only.
#pragma once
#include <immintrin.h>

#include <array>
#include <bit>
#include <complex>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <utility>

#include "vm/frame/processor.hpp"

namespace qor::vm {

namespace detail {
template <class T>
struct RegisterOf {
  using type = typename Processor<T>::Register;
};
#define QOR_INTEGER_REGISTER(T)                                  \
  template <>                                                    \
  struct RegisterOf<T> {                                         \
    typedef T type __attribute__((vector_size(register_bytes))); \
  };
QOR_INTEGER_REGISTER(std::int32_t)
QOR_INTEGER_REGISTER(std::uint32_t)
QOR_INTEGER_REGISTER(std::int64_t)
QOR_INTEGER_REGISTER(std::uint64_t)
#undef QOR_INTEGER_REGISTER

template <std::size_t size>
struct IntegerOf;
template <>
struct IntegerOf<4> {
  using type = std::int32_t;
};
template <>
struct IntegerOf<8> {
  using type = std::int64_t;
};
}  // namespace detail

// The signed integer as wide as T.
template <class T>
using IntegerOf = typename detail::IntegerOf<sizeof(T)>::type;
namespace detail {
// The numbers as wide as T, whose instructions serve masks too.
template <class T>
using ProcessorOf = Processor<std::conditional_t<sizeof(T) == 4, float, double>>;
}  // namespace detail

// Calls f with std::integral_constant 0 .. count-1.
template <int count, class F>
QOR_INLINE constexpr void repeat(F&& f) {
  [&]<int... i>(std::integer_sequence<int, i...>) QOR_INLINE_LAMBDA { (f(std::integral_constant<int, i>{}), ...); }
  (std::make_integer_sequence<int, count>{});
}

template <class T, int N = 1>
struct Vec {
  using Element = T;
  using Register = typename detail::RegisterOf<T>::type;
  using Mask = Vec<IntegerOf<T>, N>;
  static constexpr int registers = N;
  static constexpr int lanes = N * int(register_bytes / sizeof(T));

  Register v[N];

  Vec() = default;
  // The same number in every lane.
  QOR_INLINE Vec(T x) : Vec(broadcast(x), std::make_integer_sequence<int, N>{}) {}
  template <class... R>
  requires(sizeof...(R) == N && (std::is_same_v<R, Register> && ...)) QOR_INLINE explicit Vec(R... r) : v{r...} {}

  // Applies f to each register of the vectors given.
  template <class F, class... A>
  QOR_INLINE static Vec map(F f, const A&... a) {
    return [&]<int... i>(std::integer_sequence<int, i...>) QOR_INLINE_LAMBDA {
      return Vec(Register(apply<i>(f, a...))...);
    }
    (std::make_integer_sequence<int, N>{});
  }

 private:
  QOR_INLINE static Register broadcast(T x) {
    if constexpr (sizeof(T) == 4)
      return Register{x, x, x, x};
    else
      return Register{x, x};
  }
  template <int... i>
  QOR_INLINE Vec(Register r, std::integer_sequence<int, i...>) : v{(void(i), r)...} {}
  template <int i, class F, class... A>
  QOR_INLINE static auto apply(F f, const A&... a) {
    return f(a.v[i]...);
  }

  // Integer lanes wrap around.
  static auto wrapping() {
    if constexpr (std::is_integral_v<T>)
      return typename detail::RegisterOf<std::make_unsigned_t<T>>::type{};
    else
      return Register{};
  }
  using Wrapping = decltype(wrapping());
#define QOR_OPERATOR(sign)                                                                           \
  QOR_INLINE friend Vec operator sign(Vec a, Vec b) {                                                \
    return map([](Register x, Register y) { return Register(Wrapping(x) sign Wrapping(y)); }, a, b); \
  }                                                                                                  \
  QOR_INLINE Vec& operator sign##=(Vec b) { return *this = *this sign b; }

 public:
  QOR_OPERATOR(+)
  QOR_OPERATOR(-)
  QOR_OPERATOR(*)
#undef QOR_OPERATOR
  QOR_INLINE friend Vec operator/(Vec a, Vec b) requires std::is_floating_point_v<T> {
    return map([](Register x, Register y) { return x / y; }, a, b);
  }
  QOR_INLINE Vec& operator/=(Vec b) { return *this = *this / b; }
#define QOR_BIT_OPERATOR(sign, of_numbers)            \
  QOR_INLINE friend Vec operator sign(Vec a, Vec b) { \
    return map(                                       \
        [](Register x, Register y) {                  \
          if constexpr (std::is_floating_point_v<T>)  \
            return Processor<T>::of_numbers(x, y);    \
          else                                        \
            return x sign y;                          \
        },                                            \
        a, b);                                        \
  }                                                   \
  QOR_INLINE Vec& operator sign##=(Vec b) { return *this = *this sign b; }
  QOR_BIT_OPERATOR(&, bit_and)
  QOR_BIT_OPERATOR(|, bit_or)
  QOR_BIT_OPERATOR(^, bit_xor)
#undef QOR_BIT_OPERATOR
#define QOR_COMPARISON(sign)                                                                          \
  QOR_INLINE friend Mask operator sign(Vec a, Vec b) {                                                \
    return Mask::map([](Register x, Register y) { return typename Mask::Register(x sign y); }, a, b); \
  }
  QOR_COMPARISON(<)
  QOR_COMPARISON(<=)
  QOR_COMPARISON(>)
  QOR_COMPARISON(>=)
  QOR_COMPARISON(==)
  QOR_COMPARISON(!=)
#undef QOR_COMPARISON

  QOR_INLINE friend Vec operator-(Vec a) {
    if constexpr (std::is_floating_point_v<T>)
      return a ^ Vec(T(-0.0));
    else
      return Vec(T(0)) - a;
  }
  QOR_INLINE friend Vec operator~(Vec a) requires std::is_integral_v<T> {
    return map([](Register x) { return ~x; }, a);
  }
  // Shifts by the same count in every lane; to the right with the sign for signed lanes.
  QOR_INLINE friend Vec operator<<(Vec a, int count) requires std::is_integral_v<T> {
    return map([=](Register x) { return x << count; }, a);
  }
  QOR_INLINE friend Vec operator>>(Vec a, int count) requires std::is_integral_v<T> {
    return map([=](Register x) { return x >> count; }, a);
  }
};

// Products of the lower halves of the lanes.
template <int N>
QOR_INLINE Vec<std::uint64_t, N> multiply_halves(Vec<std::uint64_t, N> a,
                                                 std::type_identity_t<Vec<std::uint64_t, N>> b) {
  return Vec<std::uint64_t, N>::map(
      [](auto x, auto y) { return typename Vec<std::uint64_t>::Register(_mm_mul_epu32(__m128i(x), __m128i(y))); }, a,
      b);
}

// Complex lanes: real and imaginary parts in vectors of their own.
template <class T, int N>
struct Vec<std::complex<T>, N> {
  using Element = std::complex<T>;
  static constexpr int registers = N;
  static constexpr int lanes = Vec<T, N>::lanes;
  Vec<T, N> re, im;
};

// One register from memory and back, at any address.
template <class T>
QOR_INLINE auto load(const T* from) {
  return Processor<T>::load(from);
}
template <class T>
QOR_INLINE void store(T* to, typename Processor<T>::Register x) {
  Processor<T>::store(to, x);
}

// Sorts two registers of pairs, as complex numbers lie in memory, into one of the first numbers and one of the second;
// and back.
QOR_INLINE void separate(__m128& a, __m128& b) {
  const __m128 first = _mm_shuffle_ps(a, b, _MM_SHUFFLE(2, 0, 2, 0));
  b = _mm_shuffle_ps(a, b, _MM_SHUFFLE(3, 1, 3, 1)), a = first;
}
QOR_INLINE void separate(__m128d& a, __m128d& b) {
  const __m128d first = _mm_unpacklo_pd(a, b);
  b = _mm_unpackhi_pd(a, b), a = first;
}
QOR_INLINE void interleave(__m128& a, __m128& b) {
  const __m128 low = _mm_unpacklo_ps(a, b);
  b = _mm_unpackhi_ps(a, b), a = low;
}
QOR_INLINE void interleave(__m128d& a, __m128d& b) { separate(a, b); }

// The bits of a vector seen as lanes of another type: as<std::int32_t>(x).
template <class U, class T, int N>
QOR_INLINE Vec<U, N> as(Vec<T, N> a) {
  return Vec<U, N>::map([](auto x) { return typename Vec<U, N>::Register(x); }, a);
}

// a where the mask holds, else b.
template <class M, class T, int N>
QOR_INLINE Vec<T, N> select(Vec<M, N> mask, Vec<T, N> a, std::type_identity_t<Vec<T, N>> b) {
  static_assert(sizeof(M) == sizeof(T));
  return Vec<T, N>::map(
      [](auto m, auto x, auto y) {
        using P = detail::ProcessorOf<T>;
        return typename Vec<T, N>::Register(
            P::select(typename P::Register(m), typename P::Register(x), typename P::Register(y)));
      },
      mask, a, b);
}

// x, but +0 where a comparison holds (this one looks at all bits of the mask).
template <class M, class T, int N>
QOR_INLINE Vec<T, N> zero_where(Vec<M, N> comparison, Vec<T, N> x) {
  static_assert(sizeof(M) == sizeof(T));
  return Vec<T, N>::map([](auto m, auto y) { return Processor<T>::and_not(typename Processor<T>::Register(m), y); },
                        comparison, x);
}

// Whether the mask holds in any lane.
template <class M, int N>
QOR_INLINE bool any(Vec<M, N> mask) {
  auto all = mask.v[0];
  repeat<N - 1>([&](auto i) { all = all | mask.v[i + 1]; });
  using P = detail::ProcessorOf<M>;
  return P::signs(typename P::Register(all)) != 0;
}

// Whether it holds in all of them.
template <class M, int N>
QOR_INLINE bool all(Vec<M, N> mask) {
  return !any(~mask);
}

// One bit a lane.
template <class M, int N>
QOR_INLINE unsigned lane_bits(Vec<M, N> mask) {
  unsigned bits = 0;
  repeat<N>([&](auto i) {
    using P = detail::ProcessorOf<M>;
    bits |= unsigned(P::signs(typename P::Register(mask.v[i]))) << Vec<M>::lanes * i;
  });
  return bits;
}

// Lanes of T whose top 32 bits lie outside [from, below). A double's are the odd ones, where its mask is looked at.
template <class T, int N>
QOR_INLINE Vec<IntegerOf<T>, N> word_outside(Vec<std::uint32_t, N> top, std::uint32_t from, std::uint32_t below) {
  // The compiler makes two operations of a comparison with a number that it knows.
  Vec<std::int32_t> last(std::int32_t(below - from - 0x80000001));
  asm("" : "+x"(last.v[0]));
  return Vec<IntegerOf<T>, N>::map(
      [&](auto a) { return typename Vec<IntegerOf<T>>::Register(Vec<std::int32_t>::Register(a) > last.v[0]); },
      top - Vec<std::uint32_t, N>(from + 0x80000000));
}

// One end of a range, by its top 32 bits. A double that has other digits too doesn't compile.
template <class T>
struct Bound {
  std::uint32_t top;

  consteval Bound(T x) : top(std::uint32_t(std::bit_cast<IntegerOf<T>>(x) >> low_bits)) {
    if (std::bit_cast<IntegerOf<T>>(x) & ((IntegerOf<T>(1) << low_bits) - 1))
      throw "more than 20 digits behind the point";
  }

 private:
  static constexpr int low_bits = 8 * sizeof(T) - 32;
};

// Lanes outside [from, below), two numbers that aren't negative. Negative numbers and NaNs lie outside; flushing to
// zero has no say. For the size of x write outside(abs(x), ...).
template <class T, int N>
QOR_INLINE Vec<IntegerOf<T>, N> outside(Vec<T, N> x, std::type_identity_t<Bound<T>> from,
                                        std::type_identity_t<Bound<T>> below) {
  return word_outside<T>(as<std::uint32_t>(x), from.top, below.top);
}

// Lanes where a <= b doesn't hold: those with a NaN too.
template <class T, int N>
QOR_INLINE Vec<IntegerOf<T>, N> above(Vec<T, N> a, std::type_identity_t<Vec<T, N>> b) {
  return Vec<IntegerOf<T>, N>::map(
      [](auto x, auto y) { return typename Vec<IntegerOf<T>>::Register(Processor<T>::above(x, y)); }, a, b);
}

// Lanes where a or b is a NaN.
template <class T, int N>
QOR_INLINE Vec<IntegerOf<T>, N> unordered(Vec<T, N> a, Vec<T, N> b) {
  return Vec<IntegerOf<T>, N>::map(
      [](auto x, auto y) { return typename Vec<IntegerOf<T>>::Register(Processor<T>::unordered(x, y)); }, a, b);
}

template <class T, int N>
QOR_INLINE Vec<T, N> abs(Vec<T, N> a) requires std::is_floating_point_v<T> {
  return a & as<T>(Vec<IntegerOf<T>, N>(~(IntegerOf<T>(1) << (8 * sizeof(T) - 1))));
}
// The sign bit alone.
template <class T, int N>
QOR_INLINE Vec<T, N> sign_of(Vec<T, N> a) requires std::is_floating_point_v<T> {
  return a & Vec<T, N>(T(-0.0));
}
template <class T, int N>
QOR_INLINE Vec<T, N> copysign(Vec<T, N> a, std::type_identity_t<Vec<T, N>> sign) {
  return abs(a) | sign_of(sign);
}
// The first half of the digits (12 or 26), cut off: products of two such numbers are exact.
template <class T, int N>
QOR_INLINE Vec<T, N> head(Vec<T, N> a) requires std::is_floating_point_v<T> {
  return a & as<T>(Vec<IntegerOf<T>, N>(sizeof(T) == 4 ? -0x1000 : -0x8000000));
}
// a with its last bits cleared.
template <int bits, class T, int N>
QOR_INLINE Vec<T, N> without_last(Vec<T, N> a) requires std::is_floating_point_v<T> {
  return a & as<T>(Vec<IntegerOf<T>, N>(IntegerOf<T>(-1) << bits));
}
template <class T, int N>
QOR_INLINE Vec<IntegerOf<T>, N> not_finite(Vec<T, N> x) {
  return outside(abs(x), 0, std::numeric_limits<T>::infinity());
}
// Zero, subnormal, infinite or no number.
template <class T, int N>
QOR_INLINE Vec<IntegerOf<T>, N> not_normal(Vec<T, N> x) {
  return outside(abs(x), std::numeric_limits<T>::min(), std::numeric_limits<T>::infinity());
}

template <class T, int N>
QOR_INLINE Vec<T, N> sqrt(Vec<T, N> a) {
  return Vec<T, N>::map([](auto x) { return Processor<T>::sqrt(x); }, a);
}

// The processor's larger and smaller of two: b when they are equal or one is a NaN.
template <class T, int N>
QOR_INLINE Vec<T, N> max(Vec<T, N> a, std::type_identity_t<Vec<T, N>> b) requires std::is_floating_point_v<T> {
  return Vec<T, N>::map([](auto x, auto y) { return Processor<T>::max(x, y); }, a, b);
}
template <class T, int N>
QOR_INLINE Vec<T, N> min(Vec<T, N> a, std::type_identity_t<Vec<T, N>> b) requires std::is_floating_point_v<T> {
  return Vec<T, N>::map([](auto x, auto y) { return Processor<T>::min(x, y); }, a, b);
}

// The larger and smaller of two in 32-bit lanes.
template <int N>
QOR_INLINE Vec<std::int32_t, N> max(Vec<std::int32_t, N> a, std::type_identity_t<Vec<std::int32_t, N>> b) {
  using V = Vec<std::int32_t, N>;
  return V::map([](auto x, auto y) { return typename V::Register(_mm_max_epi32(__m128i(x), __m128i(y))); }, a, b);
}
template <int N>
QOR_INLINE Vec<std::int32_t, N> min(Vec<std::int32_t, N> a, std::type_identity_t<Vec<std::int32_t, N>> b) {
  using V = Vec<std::int32_t, N>;
  return V::map([](auto x, auto y) { return typename V::Register(_mm_min_epi32(__m128i(x), __m128i(y))); }, a, b);
}

// Rounds to an integral value; the control is that of the processor's rounding instruction (_MM_FROUND_...).
template <int control, class T, int N>
QOR_INLINE Vec<T, N> round_to_integral(Vec<T, N> a) {
  return Vec<T, N>::map([](auto x) { return Processor<T>::template round<control>(x); }, a);
}

// The processor's estimates of 1/x and 1/sqrt(x), of relative error at most 1.5 * 2^-12; they differ between makers.
template <int N>
QOR_INLINE Vec<float, N> reciprocal_estimate(Vec<float, N> a) {
  return Vec<float, N>::map([](auto x) { return _mm_rcp_ps(x); }, a);
}
template <int N>
QOR_INLINE Vec<double, N> reciprocal_estimate(Vec<double, N> a) {
  return Vec<double, N>::map([](auto x) { return _mm_cvtps_pd(_mm_rcp_ps(_mm_cvtpd_ps(x))); }, a);
}
// The same of any normal double below 2^1022 in size, where the conversion above leaves the range of a float.
template <int N>
QOR_INLINE Vec<double, N> wide_reciprocal_estimate(Vec<double, N> a) {
  // The estimate of the fraction as a float in each low half; the exponent is negated beside it.
  const Vec<std::uint64_t, N> bits = as<std::uint64_t>(a);
  const Vec<std::uint64_t, N> fraction = (bits >> 29 & 0x007FFFF8) | 0x3F800000;
  const Vec<std::uint64_t, N> estimate = as<std::uint64_t>(reciprocal_estimate(as<float>(fraction)));
  return as<double>((estimate << 29) + ((std::uint64_t(2 * 1023 - 127) << 52) - (bits & 0xFFF0000000000000)));
}
template <int N>
QOR_INLINE Vec<float, N> rsqrt_estimate(Vec<float, N> a) {
  return Vec<float, N>::map([](auto x) { return _mm_rsqrt_ps(x); }, a);
}
template <int N>
QOR_INLINE Vec<double, N> rsqrt_estimate(Vec<double, N> a) {
  return Vec<double, N>::map([](auto x) { return _mm_cvtps_pd(_mm_rsqrt_ps(_mm_cvtpd_ps(x))); }, a);
}

// Floats as doubles in twice as many registers, and back.
template <int N>
QOR_INLINE Vec<double, 2 * N> widen(Vec<float, N> a) {
  Vec<double, 2 * N> r;
  repeat<N>([&](auto i) {
    r.v[2 * i] = _mm_cvtps_pd(a.v[i]);
    r.v[2 * i + 1] = _mm_cvtps_pd(_mm_movehl_ps(a.v[i], a.v[i]));
  });
  return r;
}
// The same for masks.
template <int N>
QOR_INLINE Vec<std::int64_t, 2 * N> widen(Vec<std::int32_t, N> a) {
  Vec<std::int64_t, 2 * N> r;
  repeat<N>([&](auto i) {
    const __m128i x = __m128i(a.v[i]);
    r.v[2 * i] = Vec<std::int64_t>::Register(_mm_unpacklo_epi32(x, x));
    r.v[2 * i + 1] = Vec<std::int64_t>::Register(_mm_unpackhi_epi32(x, x));
  });
  return r;
}
template <int N>
QOR_INLINE Vec<float, N / 2> narrow(Vec<double, N> a) {
  Vec<float, N / 2> r;
  repeat<N / 2>([&](auto i) { r.v[i] = _mm_movelh_ps(_mm_cvtpd_ps(a.v[2 * i]), _mm_cvtpd_ps(a.v[2 * i + 1])); });
  return r;
}

// What is computed in double for either type: the argument as doubles, the result as T, and f(x) for an f of doubles.
template <int N>
QOR_INLINE Vec<double, 2 * N> as_doubles(Vec<float, N> a) {
  return widen(a);
}
template <int N>
QOR_INLINE Vec<double, N> as_doubles(Vec<double, N> a) {
  return a;
}
template <class T, int N>
QOR_INLINE auto from_doubles(Vec<double, N> a) {
  if constexpr (sizeof(T) == 4)
    return narrow(a);
  else
    return a;
}
template <class T, int N, class F>
QOR_INLINE Vec<T, N> in_double(Vec<T, N> x, F f) {
  return from_doubles<T>(f(as_doubles(x)));
}

// The upper words of doubles or of their masks, side by side.
template <class T, int N>
QOR_INLINE Vec<std::int32_t, N / 2> upper_words(Vec<T, N> a) requires(sizeof(T) == 8) {
  Vec<std::int32_t, N / 2> r;
  repeat<N / 2>([&](auto i) {
    r.v[i] = typename Vec<std::int32_t>::Register(
        _mm_shuffle_ps(__m128(a.v[2 * i]), __m128(a.v[2 * i + 1]), _MM_SHUFFLE(3, 1, 3, 1)));
  });
  return r;
}
// The mask of doubles for the floats that they came from.
template <int N>
QOR_INLINE Vec<std::int32_t, N / 2> narrow_mask(Vec<std::int64_t, N> mask) {
  return upper_words(mask);
}

// Nearest 32-bit integers by the current rounding, and integers as floating-point numbers.
template <int N>
QOR_INLINE Vec<std::int32_t, N> to_int(Vec<float, N> a) {
  return Vec<std::int32_t, N>::map([](auto x) { return typename Vec<std::int32_t>::Register(_mm_cvtps_epi32(x)); }, a);
}
template <int N>
QOR_INLINE Vec<float, N> to_float(Vec<std::int32_t, N> a) {
  return Vec<float, N>::map([](auto x) { return _mm_cvtepi32_ps(__m128i(x)); }, a);
}

template <int N>
QOR_INLINE Vec<double, 2 * N> to_double(Vec<std::int32_t, N> a) {
  Vec<double, 2 * N> r;
  repeat<N>([&](auto i) {
    const __m128i x = __m128i(a.v[i]);
    r.v[2 * i] = _mm_cvtepi32_pd(x);
    r.v[2 * i + 1] = _mm_cvtepi32_pd(_mm_unpackhi_epi64(x, x));
  });
  return r;
}

// table[index] for each lane; the index lanes are as wide as the elements.
template <class T, class I, int N>
QOR_INLINE Vec<T, N> gather(const T* table, Vec<I, N> index) {
  static_assert(sizeof(I) == sizeof(T));
  return Vec<T, N>::map(
      [=](auto j) {
        if constexpr (sizeof(T) == 4)
          return typename Vec<T>::Register{table[j[0]], table[j[1]], table[j[2]], table[j[3]]};
        else
          return typename Vec<T>::Register{table[j[0]], table[j[1]]};
      },
      index);
}

// The same of doubles, by index lanes half as wide.
template <int N>
QOR_INLINE Vec<double, 2 * N> gather(const double* table, Vec<std::uint32_t, N> index) {
  Vec<double, 2 * N> r;
  repeat<2 * N>([&](auto i) {
    const auto at = [&](int lane) { return table[index.v[i / 2][i % 2 * 2 + lane]]; };
    r.v[i] = Vec<double>::Register{at(0), at(1)};
  });
  return r;
}

// The same of a table of rows: one of its columns.
template <class T, int width, class I, int N>
QOR_INLINE Vec<T, N> gather(const T (*table)[width], Vec<I, N> index, int column) {
  return Vec<T, N>::map(
      [=](auto j) {
        const auto at = [&](int lane) { return table[j[lane]][column]; };
        if constexpr (sizeof(T) == 4)
          return typename Vec<T>::Register{at(0), at(1), at(2), at(3)};
        else
          return typename Vec<T>::Register{at(0), at(1)};
      },
      index);
}

// numbers[index] for an index of 0 to 3 in each lane; floats come by a shuffle of their bytes.
template <class I, int N>
QOR_INLINE Vec<float, N> one_of_four(const float (&numbers)[4], Vec<I, N> index) {
  return Vec<float, N>::map(
      [&](auto i) {
        const __m128i first = _mm_shuffle_epi8(__m128i(i << 2), _mm_set_epi32(0x0C0C0C0C, 0x08080808, 0x04040404, 0));
        const __m128i bytes = _mm_add_epi32(first, _mm_set1_epi32(0x03020100));
        return __m128(_mm_shuffle_epi8(__m128i(_mm_loadu_ps(numbers)), bytes));
      },
      index);
}
template <class I, int N>
QOR_INLINE Vec<double, N> one_of_four(const double (&numbers)[4], Vec<I, N> index) {
  return gather(numbers, index);
}

// Two neighbouring columns of table[index]: one load a row.
template <class T, int width, class I, int N>
QOR_INLINE std::pair<Vec<T, N>, Vec<T, N>> gather_pairs(const T (*table)[width], Vec<I, N> index, int column = 0) {
  Vec<T, N> first, second;
  repeat<N>([&](auto i) {
    const auto row = [&](int lane) { return &table[index.v[i][lane]][column]; };
    if constexpr (sizeof(T) == 4) {
      const auto two_rows = [&](int lane) {
        const auto at = [&](int l) { return reinterpret_cast<const __m64*>(row(l)); };
        return _mm_loadh_pi(_mm_castsi128_ps(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(at(lane)))),
                            at(lane + 1));
      };
      first.v[i] = two_rows(0), second.v[i] = two_rows(2);
    } else {
      first.v[i] = _mm_loadu_pd(row(0)), second.v[i] = _mm_loadu_pd(row(1));
    }
    separate(first.v[i], second.v[i]);
  });
  return {first, second};
}

// The same of doubles, by index lanes half as wide.
template <int N>
QOR_INLINE std::pair<Vec<double, 2 * N>, Vec<double, 2 * N>> gather_pairs(const double (*table)[2],
                                                                          Vec<std::uint32_t, N> index) {
  Vec<double, 2 * N> first, second;
  repeat<2 * N>([&](auto i) {
    const auto row = [&](int lane) { return load(table[index.v[i / 2][i % 2 * 2 + lane]]); };
    first.v[i] = row(0), second.v[i] = row(1);
    separate(first.v[i], second.v[i]);
  });
  return {first, second};
}

// The columns of table[index], from whole registers of its rows, which are aligned.
template <class T, std::size_t width, class I, int N>
QOR_INLINE std::array<Vec<T, N>, width> gather_rows(const T (*table)[width], Vec<I, N> index) {
  constexpr int per = Vec<T>::lanes;
  static_assert(width % per == 0);
  std::array<Vec<T, N>, width> column;
  repeat<N>([&](auto i) {
    repeat<int(width) / per>([&](auto group) {
      const auto row = [&](int lane) {
        const T* from = table[index.v[i][lane]] + group * per;
        return Processor<T>::aligned(from);
      };
      auto* c = &column[group * per];
      if constexpr (per == 4) {
        auto a0 = row(0), a1 = row(1), a2 = row(2), a3 = row(3);
        _MM_TRANSPOSE4_PS(a0, a1, a2, a3);
        c[0].v[i] = a0, c[1].v[i] = a1, c[2].v[i] = a2, c[3].v[i] = a3;
      } else {
        const auto a0 = row(0), a1 = row(1);
        c[0].v[i] = _mm_unpacklo_pd(a0, a1), c[1].v[i] = _mm_unpackhi_pd(a0, a1);
      }
    });
  });
  return column;
}

// Makes the chains of side-by-side registers advance in step. Left alone, the compiler writes one chain down after the
// other, and a long one then fills the processor's window without leaving room for the next.
template <class V>
QOR_INLINE V in_step(V a) {
  if constexpr (requires { V::registers; }) {
    if constexpr (V::registers == 2) asm("" : "+x"(a.v[0]), "+x"(a.v[1]));
    if constexpr (V::registers == 3) asm("" : "+x"(a.v[0]), "+x"(a.v[1]), "+x"(a.v[2]));
    if constexpr (V::registers == 4) asm("" : "+x"(a.v[0]), "+x"(a.v[1]), "+x"(a.v[2]), "+x"(a.v[3]));
  }
  return a;
}

template <class T>
inline constexpr T infinity = std::numeric_limits<T>::infinity();

// 2^exponent, where that is a normal number.
template <class T = double>
constexpr T power_of_two(int exponent) {
  using Bits = IntegerOf<T>;
  return std::bit_cast<T>(Bits(exponent + std::numeric_limits<T>::max_exponent - 1)
                          << (std::numeric_limits<T>::digits - 1));
}

// Added to a number that is not too large, this leaves the nearest integer in the low bits of the sum.
template <class T>
inline constexpr T integer_shifter = sizeof(T) == 4 ? T(0x1.8p23) : T(0x1.8p52);

// Changes the sign of x where that of `sign` is set.
template <class T, int N>
QOR_INLINE Vec<T, N> change_sign(Vec<T, N> x, std::type_identity_t<Vec<T, N>> sign) {
  return x ^ sign_of(sign);
}

// c0 + x (c1 + x (c2 + ...)), each step a product and a sum.
template <class V, class C, class... More>
QOR_INLINE V polynomial(V x, C c, More... more) {
  if constexpr (sizeof...(More) == 0)
    return V(c);
  else
    return in_step(polynomial(x, more...) * x + V(c));
}

}  // namespace qor::vm
