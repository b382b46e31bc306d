/*
 * Takes one exponential, then prints it with the thread limit check and the processor's
 * flush-to-zero state.
 */
#include <qor/summary_statistics.h>
#include <qor/vector_math.h>
#include <xmmintrin.h>

#include <cstdio>

int main() {
  const double x = 0;
  double r;
  _zemdExp(1, &x, &r);
  std::printf("%g %d %d\n", r, qor_serv_threader_table()->threader_get_num_threads_limit() > 0,
              _MM_GET_FLUSH_ZERO_MODE() != 0);  // loading the library leaves it off
}
