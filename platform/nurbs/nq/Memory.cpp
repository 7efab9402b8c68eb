#include <cmath>
#include <cstdlib>
#include <new>

#include "nq/nq_records.h"

namespace {

void* allocate(size_t bytes) {
  void* block = std::calloc(bytes ? bytes : 1, 1);
  if (!block) throw std::bad_alloc();
  return block;
}

// The pointer may be of any type, so it is read and written as bytes.
void release(void* addressOfPointer, size_t) {
  if (!addressOfPointer) return;
  void* block;
  std::memcpy(&block, addressOfPointer, sizeof block);
  std::free(block);
  block = nullptr;
  std::memcpy(addressOfPointer, &block, sizeof block);
}

}  // namespace

void* (*nq_al_mem)(size_t) = allocate;
void (*nq_dal_mem)(void*, size_t) = release;

double NQ_tol_dist = 1e-5, NQ_tol_dist2 = 1e-10;
double NQ_tol_knot = 1e-9;
double NQ_tol_mach = 1e-15, NQ_tol_machsqrt = 3e-8;
constinit thread_local double NQ_tol_mach10 = 1e-12;
constinit thread_local double NQ_tol_parall = 0.99999847691328769881;  // cos(0.1 degree)

void NQI_getDistanceTolerance(double* tol) { *tol = NQ_tol_dist; }
void NQI_getKnotTolerance(double* tol) { *tol = NQ_tol_knot; }

void nq_init() {
  if (!nq_al_mem) nq_al_mem = allocate;
  if (!nq_dal_mem) nq_dal_mem = release;
}

double* nq_al_dbl(int n) {
  if (n < 0) throw std::bad_alloc();
  return static_cast<double*>(nq_al_mem(sizeof(double) * n));
}
void nq_dal_dbl(double** p, int n) {
  if (p && *p) nq_dal_mem(p, sizeof(double) * n);
}
