// Complex vector math beside loops over std::complex. All rows take ten seconds; --benchmark_filter='zExp ' picks a
// function. A dash stands for a level that shares the kernel of the column before it.
#include "functions.hpp"

namespace {

#define COMPLEX(F, ...) ROW(z, F, __VA_ARGS__) ROW(c, F, __VA_ARGS__)

void add_rows() {
  COMPLEX(Add, on(-3, 3), LOOP(x + y))
  COMPLEX(Sub, on(-3, 3), LOOP(x - y))
  COMPLEX(Mul, on(-3, 3), LOOP(x * y))
  COMPLEX(MulByConj, on(-3, 3), LOOP(x * std::conj(y)))
  COMPLEX(Div, on(-3, 3), LOOP(x / y))
  COMPLEX(Conj, on(-3, 3), LOOP(std::conj(x)))
  COMPLEX(Abs, on(-3, 3), LOOP(std::abs(x)))
  COMPLEX(Arg, on(-3, 3), LOOP(std::arg(x)))
  COMPLEX(CIS, on(-3, 3), LOOP(std::polar(T(1), x)))
  COMPLEX(Sqrt, on(-3, 3), LOOP(std::sqrt(x)))
  COMPLEX(Exp, on(-3, 3), LOOP(std::exp(x)))
  COMPLEX(Ln, on(-3, 3), LOOP(std::log(x)))
  COMPLEX(Log10, on(-3, 3), LOOP(std::log10(x)))
  COMPLEX(Pow, on(-3, 3), LOOP(std::pow(x, y)))
  COMPLEX(Powx, on(-3, 3), LOOP(std::pow(x, y)))
  COMPLEX(Sin, on(-3, 3), LOOP(std::sin(x)))
  COMPLEX(Cos, on(-3, 3), LOOP(std::cos(x)))
  COMPLEX(Tan, on(-3, 3), LOOP(std::tan(x)))
  COMPLEX(Sinh, on(-3, 3), LOOP(std::sinh(x)))
  COMPLEX(Cosh, on(-3, 3), LOOP(std::cosh(x)))
  COMPLEX(Tanh, on(-3, 3), LOOP(std::tanh(x)))
  COMPLEX(Asin, on(-3, 3), LOOP(std::asin(x)))
  COMPLEX(Acos, on(-3, 3), LOOP(std::acos(x)))
  COMPLEX(Atan, on(-3, 3), LOOP(std::atan(x)))
  COMPLEX(Asinh, on(-3, 3), LOOP(std::asinh(x)))
  COMPLEX(Acosh, on(-3, 3), LOOP(std::acosh(x)))
  COMPLEX(Atanh, on(-3, 3), LOOP(std::atanh(x)))

  // Arrays that hold real numbers.
  COMPLEX(Div, on(0.1, 3, 0), LOOP(x / y))
  COMPLEX(Sqrt, on(0.1, 3, 0), LOOP(std::sqrt(x)))
  COMPLEX(Exp, on(-3, 3, 0), LOOP(std::exp(x)))
  COMPLEX(Ln, on(0.1, 3, 0), LOOP(std::log(x)))

  // Large angles, and imaginary parts near the overflow of exp.
  ROW(z, Sin, on(7e4, 1e6, {-3, 3}), LOOP(std::sin(x)))
  ROW(z, Cos, on(7e4, 1e6, {-3, 3}), LOOP(std::cos(x)))
  ROW(z, Tan, on(7e4, 1e6, {-3, 3}), LOOP(std::tan(x)))
  ROW(z, Sin, on(-3, 3, {710, 712}), LOOP(std::sin(x)))
  ROW(z, Cos, on(-3, 3, {710, 712}), LOOP(std::cos(x)))
  ROW(z, Tan, on(-3, 3, {710, 712}), LOOP(std::tan(x)))
  COMPLEX(Atan, on(10, 100), LOOP(std::atan(x)))
  COMPLEX(Atanh, on(10, 100), LOOP(std::atanh(x)))
}

}  // namespace

int main(int argc, char** argv) { return run(argc, argv, add_rows); }
