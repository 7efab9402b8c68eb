#pragma once

#include "modeldefn/fillet/profile/ProfileSetUp.h"

// Fillets whose cross-sections the caller draws, at one place or several. See ProfileSetUp.h for
// most arguments. With an alignMode other than 0 the fillet is built twice, and its sections follow
// the faces' edges where the rails pass from face to face (1), also in curvature (3). Along one
// rail it has mitres at corners, between surfaces. Between the drawn profiles its radius or wall
// may be off by up to 0.2 mm, more than distTol: for a horn through drawn circles nq_sh_ribs_2rail
// (nq_topo.h) is the plain way.
//
// 1 built, 2 built, but upside down somewhere, 0 nothing had changed. -1 bad surfaces or rails and
// -4 unusable profiles (the header is freed), -2 no sections, -3 no surface, -5 the alignment
// failed, -10 aborted.

int zs_msf_profile(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                   nq_ob* const* srfs1, const int* flips1, int crvCount0, const int* idx0,
                   const nq_curve* const* crvs0, int crvCount1, const int* idx1,
                   const nq_curve* const* crvs1, int rebuild, double distTol, double angleTol,
                   int crvOpt0, int crvOpt1, int alignMode, int profileKind,
                   const nq_crvl* profiles, int cont0, double angle0, int cont1, double angle1,
                   int extendedEnds, int splitMode, int splitSide, double splitDist, int passMax,
                   int uMax, int uDegree, int joinMode, int bezSpans, zs_msf_header** header);

int zs_msf_profile_1rail(int count0, nq_ob* const* srfs0, const int* flips0, int crvCount0,
                         const int* idx0, const nq_curve* const* crvs0, int rebuild, double distTol,
                         double angleTol, int crvOpt0, int alignMode, const nq_crvl* profiles,
                         int cont0, int splitMode, int splitSide, double splitDist, int passMax,
                         int uMax, int uDegree, int joinMode, int bezSpans, zs_msf_header** header);

namespace msf {

int profileFillet(const ProfileInput& input, int alignMode, zs_msf_header** header);  // both

}  // namespace msf
