#pragma once

#include <vector>

#include "nqInternal/records/Allocation.h"

namespace nqi {

// Gives the nodes of a line, whose knot pointers are `kn`, the values t, so that neighbours share a
// cell exactly when their knots are equal. Cells are reused where they can be; new nodes come with
// null.
inline void assignCells(const std::vector<double**>& kn, const std::vector<double>& t,
                        void** store) {
  const double* taken = nullptr;  // the last of the old cells that is in use again
  for (size_t i = 0; i < kn.size(); ++i) {
    if (i && t[i] - t[i - 1] <= NQ_tol_knot) {
      *kn[i] = *kn[i - 1];
      continue;
    }
    if (!*kn[i] || *kn[i] == taken)
      *kn[i] = storeAllocate<double>(store, 1);
    else
      taken = *kn[i];
    **kn[i] = t[i];
  }
}

}  // namespace nqi
