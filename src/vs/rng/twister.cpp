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

}  // namespace

std::int32_t MT19937State::seed(Seeds seeds) {
  seed_by_array(seeds);
  return RngOk;
}

std::int32_t MT19937State::skip(std::uint64_t count) { return skip_words(count, tables::MT19937CharPoly); }

// The unused words of the block count as skipped: with index 600, 24 are taken off the count. That
// can't wrap, as skip_words jumps only from 2^21 words on.
std::int32_t MT19937State::prepare_jump(StreamState* stream, std::uint64_t* count, std::uint32_t*) {
  *count -= std::uint64_t(size - of(stream).index);
  of(stream).index = size;
  return 1;
}

// The result may begin anywhere in its ring; unrolled, it counts as used up, so the next take
// regenerates first.
void MT19937State::finish_jump(StreamState* stream, const StreamState* result, std::uint32_t) {
  of(stream).unroll(of(result));
}

std::int32_t MT2203State::seed(Seeds seeds) {
  // BrngId must be set before seeding, as __kadAllocateStream does.
  const MT2203Params& params = mt2203_params[GeneratorPlace(BrngId).member];
  seed_by_array(seeds);
  TwistMatrix = params.TwistMatrix;
  TemperingMaskB = params.TemperingMaskB;
  TemperingMaskC = params.TemperingMaskC;
  return RngOk;
}

bool MT2203State::is_sound() const {
  // The three constants must come from one row, though not necessarily that of BrngId: a copy
  // between members keeps the target's BrngId but brings the source's constants.
  return Twister::is_sound() &&
         std::any_of(std::begin(mt2203_params), std::end(mt2203_params), [this](const MT2203Params& params) {
           return TwistMatrix == params.TwistMatrix && TemperingMaskB == params.TemperingMaskB &&
                  TemperingMaskC == params.TemperingMaskC;
         });
}

}  // namespace qor::vs

QOR_DEFINE_GENERATOR(MT19937, qor::vs::MT19937State)
QOR_DEFINE_GENERATOR(MT2203, qor::vs::MT2203State)
