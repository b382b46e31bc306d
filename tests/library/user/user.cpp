#include <qor/summary_statistics.h>
#include <qor/vector_math.h>

#include <cstdio>

int main() {
  const double x = 0;
  double r;
  _zemdExp(1, &x, &r);
  std::printf("%g %d\n", r, qor_serv_threader_table()->threader_get_num_threads_limit() > 0);
}
