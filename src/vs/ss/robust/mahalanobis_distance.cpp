// Mahalanobis distances are a step of outlier detection and of the robust estimate. A task has no place for what this
// entry would need, a centre and an inverse covariance, so it says that they are missing.
#include "vs/ss/task.hpp"

int32_t _kaddSSMahDistance(SSTask* task, uint64_t, uint64_t, const ThreaderTable*) {
  return task ? SSErrorParameter : SSErrorTask;
}
int32_t _kadsSSMahDistance(SSTask* task, uint64_t, uint64_t, const ThreaderTable*) {
  return task ? SSErrorParameter : SSErrorTask;
}
