#pragma once

#include "modeldefn/fillet/records/Records.h"

// Toggles flips so that the oriented normals agree along a rail of n curves in (u, v), of which the
// k-th lies on the surface or face order[k]; the first keeps its flip. 0, or -1 from the first
// joint on that cannot be evaluated. The indices must lie within the arrays.
int zs_msf_flip_array_1rail(nq_ob* const* srfs, int* flips, int n, const int* order,
                            const nq_curve* const* pcrvs);

// The parts of a rail in space, with the fillet's u, along which a side's contact lies on the
// object; each goes on by up to a twentieth of the rail. A chain of new splines that ends in null
// both ways, or null.
nq_spline* zs_msf_trim_rail3d_to_obj(const zs_msf_header* header, const nq_ob* object, int side,
                                     const nq_spline* rail);
