// Streams whose numbers come from a buffer of the caller, a ring that a callback refills.
#include "vs/rng/generator.hpp"

namespace {

using namespace qor::vs;

// Hands out numbers that the caller supplies in a ring buffer of its own. new_stream checks the
// arguments, allocates a stream and passes the addresses of size, buffer, interval ends and
// callback as seed words, which seed takes apart again. From then on fill copies or rescales
// numbers out of the ring through deliver, which calls the callback whenever the unread ones run
// out. The buffer stays the caller's and must live as long as numbers are drawn from it.
template <class T>
using Refill = std::int32_t (*)(StreamState* stream, std::int32_t* n, T* buffer, std::int32_t* least,
                                std::int32_t* most, std::int32_t* first);

// The interval on which the caller's numbers lie. Integers have none.
template <class T>
struct Interval {
  T a, b;
};
template <>
struct Interval<std::uint32_t> {};

template <class T>
struct AbstractState : Generator {
  std::int32_t size;
  std::int32_t position;  // of the next number to hand out
  std::int32_t free;      // places that hold no number to hand out
  [[no_unique_address]] Interval<T> interval;
  T* buffer;
  Refill<T> refill;

  static constexpr bool holds_addresses = true;

  // The words are addresses: of the size, the buffer, of the interval's ends if there are any, of the callback.
  std::int32_t seed(Seeds words) {
    void* address[std::is_empty_v<Interval<T>> ? 3 : 5];
    std::memcpy(address, words.data(), sizeof address);
    // All places count as free at first, so the first request for numbers calls the callback
    // before it reads the buffer.
    size = free = *static_cast<std::int32_t*>(address[0]);
    position = 0;
    buffer = static_cast<T*>(address[1]);
    if constexpr (!std::is_empty_v<Interval<T>>) {
      // The ends are copied here, because the addresses are those of parameters that are gone once
      // the stream has been made.
      interval = {*static_cast<T*>(address[2]), *static_cast<T*>(address[3])};
    }
    refill = reinterpret_cast<Refill<T>>(*std::rbegin(address));
    return RngOk;
  }

  std::int32_t fill(std::int32_t n, T* r) requires std::is_integral_v<T> {
    return deliver(n, r, [](T x) { return x; });
  }
  // Maps the caller's interval linearly onto a to b: with an interval from 0 to 1, a = 2 and b =
  // 4, scale is 2 and 0.25 becomes 2.5.
  std::int32_t fill(std::int32_t n, T* r, T a, T b) requires std::is_floating_point_v<T> {
    const T from = interval.a, scale = (b - a) / (interval.b - interval.a);
    return deliver(n, r, [=](T x) { return (x - from) * scale + a; });
  }
  std::int32_t fill(std::int32_t, const void*, auto...) { return RngErrorElementType; }

  bool is_sound() const { return false; }

 private:
  // The state changes only when all numbers have been had.
  template <class Convert>
  std::int32_t deliver(std::int32_t n, T* r, Convert convert) {
    if (!buffer) return RngErrorNull;
    if (n <= 0) return RngOk;
    std::int32_t next = position, unread = size - free;
    while (true) {
      const std::int32_t count = std::min(n, unread);
      for (std::int32_t i = 0; i < count; ++i) {
        *r++ = convert(buffer[next]);
        if (++next == size) next = 0;
      }
      n -= count;
      unread -= count;
      if (n == 0) break;
      // The callback gets addresses of local copies, so it can't change the stream's size or
      // position through them. On a fresh stream of size 4, a request for 6 calls it with least =
      // 4 and first = 0 and, if 4 numbers come, again with least = 2 and first = 0.
      std::int32_t all = size, least = std::min(n, size), most = size, first = next;
      unread = refill(this, &all, buffer, &least, &most, &first);
      if (unread < 0 || unread > size) return RngErrorRefill;
      if (unread == 0) return RngErrorRefillEmpty;
    }
    position = next;
    free = size - unread;
    return RngOk;
  }
};

template <class T, class... Address>
std::int32_t new_stream(StreamState** stream, std::uint32_t id, std::int32_t n, T* buffer, Refill<T> refill,
                        Address... interval) {
  if (n <= 0 || !buffer || !refill) return RngErrorArgument;
  const GeneratorPlace place(id);
  const std::int32_t status = __kadAllocateStream(stream, place.table, id, place.index, place.member);
  if (status != RngOk) return status;
  // Each address fills two seed words, so 3 addresses make 6 words and 5 make 10. Their order is
  // the one that seed reads.
  const void* address[] = {&n, buffer, interval..., reinterpret_cast<void*>(refill)};
  return place->InitStream(BrngSeed, *stream, std::int32_t(2 * std::size(address)),
                           reinterpret_cast<const std::uint32_t*>(address));
}

}  // namespace

QOR_DEFINE_GENERATOR(iAbstract, AbstractState<std::uint32_t>)
QOR_DEFINE_GENERATOR(dAbstract, AbstractState<double>)
QOR_DEFINE_GENERATOR(sAbstract, AbstractState<float>)

int32_t __kadiNewAbstractStream(StreamState** stream, int32_t n, uint32_t* ibuf, iAbstractRefillFn callback) {
  return new_stream(stream, BrngiAbstract, n, ibuf, callback);
}
int32_t __kaddNewAbstractStream(StreamState** stream, int32_t n, double* dbuf, double a, double b,
                                dAbstractRefillFn callback) {
  // With a < b the divisor in fill can't be zero.
  return a >= b ? RngErrorArgument : new_stream(stream, BrngdAbstract, n, dbuf, callback, &a, &b);
}
int32_t __kadsNewAbstractStream(StreamState** stream, int32_t n, float* sbuf, float a, float b,
                                sAbstractRefillFn callback) {
  return a >= b ? RngErrorArgument : new_stream(stream, BrngsAbstract, n, sbuf, callback, &a, &b);
}
