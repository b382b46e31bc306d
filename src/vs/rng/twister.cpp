// MT19937 and the family MT2203.
#include "vs/rng/twister.hpp"

#include <tables/twister_polynomials.hpp>

namespace qor::vs {

namespace {

struct MT2203Params {
  std::uint32_t TwistMatrix, TemperingMaskB, TemperingMaskC;
};
constexpr MT2203Params mt2203_params[] = {
#include "vs/rng/mt2203_members.def"
};

std::int32_t prepare_jump(StreamState* stream, std::uint64_t* count, std::uint32_t*) {
  auto& state = static_cast<MT19937State&>(*stream);
  const auto left = std::uint64_t(state.size - state.index);
  if (*count <= left) {
    state.index += std::int32_t(*count);
    return 0;
  }
  *count -= left;
  state.index = state.size;
  return 1;
}

void finish_jump(StreamState* stream, const StreamState* result, std::uint32_t) {
  static_cast<MT19937State&>(*stream).unroll(MT19937State::of(result));
}

}  // namespace

std::int32_t MT19937State::seed(Seeds seeds) {
  seed_by_array(seeds);
  return RngOk;
}

std::int32_t MT19937State::skip(std::uint64_t count) {
  // Up to here it is faster to make the words and drop them.
  if (count <= 0x1FFFFF) {
    std::uint32_t dropped[2048];
    while (count > 0) {
      const auto n = std::min<std::uint64_t>(count, std::size(dropped));
      take(dropped, std::int32_t(n));
      count -= n;
    }
    return RngOk;
  }
  const MT19937State before = *this;
  const std::int32_t status =
      __kad_SkipAheadSWin(this, nullptr, add, copy, step, finish_jump, prepare_jump, count, size,
                          std::int32_t(tables::MT19937CharPoly[std::size(tables::MT19937CharPoly) - 1]), sizeof *this,
                          std::size(tables::MT19937CharPoly), tables::MT19937CharPoly);
  if (status != RngOk) *this = before;
  return status;
}

std::int32_t MT2203State::seed(Seeds seeds) {
  const MT2203Params& params = mt2203_params[GeneratorPlace(BrngId).member];
  seed_by_array(seeds);
  TwistMatrix = params.TwistMatrix;
  TemperingMaskB = params.TemperingMaskB;
  TemperingMaskC = params.TemperingMaskC;
  return RngOk;
}

bool MT2203State::is_sound() const {
  return Twister::is_sound() &&
         std::any_of(std::begin(mt2203_params), std::end(mt2203_params), [this](const MT2203Params& params) {
           return TwistMatrix == params.TwistMatrix && TemperingMaskB == params.TemperingMaskB &&
                  TemperingMaskC == params.TemperingMaskC;
         });
}

}  // namespace qor::vs

QOR_DEFINE_GENERATOR(MT19937, qor::vs::MT19937State)
QOR_DEFINE_GENERATOR(MT2203, qor::vs::MT2203State)
