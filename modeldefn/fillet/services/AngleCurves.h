#pragma once

#include "nq/nq_records.h"

// Where round a tube its outward normal has a given angle. The tube runs along u and round in v,
// whose range includes 0. Angles are in degrees. Mode 0 counts them round the tube from the normal
// at v = 0; other modes from the silhouette seen along a pull direction.

// 0 and the first such v at u. -1 when the tube ends before it; `extra` is then the angle that it
// lacks, else 0. -2 for a u outside the tube and for an angle that no circle there has.
int zs_msf_v_at_angle(const nq_surface* tube, double u, int mode, double a, const double* d,
                      double* v, double* extra);

// For each surface the curve of those places in its (u, v), within tol in space, as a new list with
// null for those that fail; none with `no_curves`. The laws, which may be null, run along the whole
// list. With `reverse_v` angles count from the other edge.
//
// The worst of the results above. After -1, max_extra is the angle to add, with a margin and in
// steps of 5; after -2 it is 0, else -1.
int zs_msf_pcrvs_at_angle(const nq_srfl* tubes, double tol, int mode, double a,
                          const nq_spline* angle_law, const double* pull_vec,
                          const nq_spline* pull_law, int reverse_v, int no_curves,
                          double* max_extra, nq_crvl** curves);
