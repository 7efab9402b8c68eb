#pragma once

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Records.h"

// Whether surfaces and faces hang together, and how. The objects stay as they are.

// Joins copies of the objects along their edges. flags[i] becomes 0 or 1 for the orientation, with
// `want` (0 or 1; 10: as found) for the first, or 2 for an object without a neighbour.
//
// Mode 0 gives null. Mode 1 gives a new list, null when empty, of the sharpest place of each edge
// whose sine is above angle_tol, or of all samples when `want` is 10. Its 14 numbers: the point on
// both faces, both normals, both indices + 0.001.
nq_cpl* zs_msf_validate_multisrf(int n, nq_ob* const* objects, int want, int mode, double dist_tol,
                                 double angle_tol, int* flags);

namespace msf {

// A face of its own for a surface or face; null for anything else.
krNQ::Owned<nq_face> faceCopyOf(const nq_ob* object);

// The edges of all loops, as they are now.
std::vector<nq_tedge*> edgesOf(const nq_face* face);

}  // namespace msf
