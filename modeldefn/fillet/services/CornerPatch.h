#pragma once

#include "nq/nq_records.h"

// A new face with three edges that closes the corner between the ends of three fillets. End i is
// the line u[i] of srf[i], reversed with rev[i]; each must start about where the one before ends.
// Null when one starts more than half its chord from there.
//
// The face is tangent to the fillets, and a part of a sphere where these have one radius. It is
// returned whether or not it comes within the tolerances: max_dist and max_sin tell its largest gap
// to the fillets and the sine between their normals. edge_srf gives the fillet at each edge of its
// boundary, else -1. *status becomes 0.
nq_face* zs_msf_sph_tri(const double* u, nq_surface* const* srf, const int* rev, double tol,
                        double ang_tol, double* max_dist, double* max_sin, int* edge_srf,
                        int* status);
