#pragma once

#include "nq/nq_records.h"

// Whether rails run along the boundaries of their surfaces, and which way. Rails are curves in
// (u, v); each names its surface or face by an index, and one that names none lies on no boundary.
// Edges: 0 v = vmin, 1 u = umax, 2 v = vmax, 3 u = umin. A plain edge has simple knots and equal
// weights.

// The plain edge that the only rail follows at an even pace, else -1.
int zs_msf_is_rail_along_srf_edge(int nSrfs, nq_ob* const* srfObjs, int nRails,
                                  const int* railSrfIdx, const nq_curve* const* rails);
// 1 when each surface has one such rail, along which its degree is above 1.
int zs_msf_is_rail_along_srf_edges(int nSrfs, nq_ob* const* srfObjs, int nRails,
                                   const int* railSrfIdx, const nq_curve* const* rails);
// 1 when any rail lies on an edge of its surface or on a trimming edge of its face.
int zs_msf_pcrv_on_srfobj_edge(int nSrfs, nq_ob* const* srfObjs, int nRails, const int* railSrfIdx,
                               const nq_curve* const* rails);

// The flow of the first rail on a boundary, 0 without one: 1 when it runs with the boundary,
// inverted by a reversed face and by the flag of its surface. A wall's is inverted again by the
// first flag that is not 2. A tube's is inverted by the cosine c = -1 of its angle, and is 0
// unless that angle is 0 or 180 degrees.
int zs_msf_railWall_rail_flow(int nSrfs, nq_ob* const* srfObjs, const int* srfFlags, int nRails,
                              const int* railSrfIdx, const nq_curve* const* rails);
int zs_msf_tan_tube_rail_flow(int nSrfs, nq_ob* const* srfObjs, const int* srfFlags, int nRails,
                              const int* railSrfIdx, const nq_curve* const* rails, double c,
                              double s);
