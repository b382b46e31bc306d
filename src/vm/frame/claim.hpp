// The accuracy that a kernel claims, for the tests.
#pragma once

namespace qor::vm {

struct Claim {
  float ulp = 0.5f;  // largest error in units of the last place
  // Arguments that attain it; not a number if none are known.
  double at[2] = {__builtin_nan(""), __builtin_nan("")};
};

}  // namespace qor::vm
