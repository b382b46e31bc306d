// The complementary error function, 1 - erf x.
#include "vm/kernels/errors/tail.hpp"

namespace qor::vm {
namespace {

// Gives ExactTail the constants for erfc in both precisions, with one kernel for all three
// accuracy levels in each.
struct ErfcFloat : Tail<ErfcFloat, float>, OfErfc {
  static constexpr float ulp = 0.94;
  static constexpr double worst = 0x1.263d8ep+3;
  // Here erfc is just above 2^-150 and rounds to 2^-149, the smallest subnormal; for the next
  // float it rounds to 0.
  static constexpr float end = 10.0541945f;
  static constexpr double area_at_end = 0x1p-149;
  static constexpr auto& exact_table = tables::erfcf_exact_64;
  static constexpr int steps = 64, exact_scale = 64;
};
struct ErfcDouble : Tail<ErfcDouble, double>, OfErfc {
  static constexpr float ulp = 0.84;
  static constexpr double worst = 0x1.a8ceaec408078p+4;
  // Unlike in float, the area at `end` itself is already 0.
  static constexpr double end = 27.226017111108366, area_at_end = 0;
  static constexpr auto& exact_table = tables::erfc_exact_128;
  static constexpr int steps = 128, exact_scale = 128;
};

}  // namespace
}  // namespace qor::vm

using namespace qor::vm;
QOR_UNARY(sErfc, la_ha_ep, ExactTail<ErfcFloat>)
QOR_UNARY(dErfc, la_ha_ep, ExactTail<ErfcDouble>)
