#pragma once

#include "modeldefn/fillet/rolling/RollingFillet.h"

// A rolling fillet whose contact on side 0 is given instead of its radius.

// The rail is crvCount curves in the (u, v) of the surfaces idx of side 0, which follow each other.
// Side 1 is turned over when only its back can be touched. The other arguments and the results are
// those of zs_msf, but for -1, after which the header is freed, and -5: the fillet's edges cross.
int zs_msf_symm_rail(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                     nq_ob* const* srfs1, const int* flips1, int crvCount, const int* idx,
                     const nq_curve* const* crvs, int rebuild, double distTol, double angleTol,
                     int xsectType, const double* centralK, int xsectMode, int splitMode,
                     int splitSide, double splitDist, int passMax, int uMax, int uDegree,
                     int joinMode, int bezSpans, int clip, const double* clipRange,
                     zs_msf_header** header);

// The set-up alone, with the rail: 0 for a new header, 1 for one that existed, -1 without a rail.
int zs_msf_init_symm_rail(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                          nq_ob* const* srfs1, const int* flips1, int crvCount, const int* idx,
                          const nq_curve* const* crvs, int rebuild, double distTol, double angleTol,
                          int xsectType, const double* centralK, int xsectMode, int splitMode,
                          int splitSide, double splitDist, int passMax, int uMax, int uDegree,
                          int joinMode, int bezSpans, int clip, const double* clipRange,
                          zs_msf_header** header);

// Gives a header without rail that one, by its arc length, with `kind` 3 when N1 x N0 runs with it
// and else 4. The number of pieces; 0 when no ball touches side 1 from it.
int zs_msf_symm_cenRail_bld(zs_msf_header* header, nq_ob* const* srfs0, int crvCount,
                            const int* idx, const nq_curve* const* crvs);

namespace msf {

// As zs_msf_symm_rail; the rail is that of sides[0], and the size is not read.
int symmetricFillet(const RollingInput& input, zs_msf_header** header);

}  // namespace msf
