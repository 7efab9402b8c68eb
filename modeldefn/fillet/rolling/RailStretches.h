#pragma once

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/records/Records.h"

// The stretches of centre rail that one surface of side 0 has with one of side 1. They run in the
// direction N1 x N0 of the oriented normals.

namespace msf {

// The three curves share their parameter.
struct RailStretch {
  krNQ::OwnedCurve crv, uv[2];
};

// A side's surface, offset towards the fillet. Borrows the entry.
struct OffsetSide {
  OffsetSide(zs_msf_multiSrf_srf* entry, double distance);

  zs_msf_multiSrf_srf* entry;
  krNQ::Owned<nq_osrf> offset;
};

// Where the offsets by `radius` meet while the ball rolls forwards within both faces. Surfaces that
// join smoothly have none.
std::vector<RailStretch> stretchesOfOffsets(const zs_msf_header* header, const OffsetSide& side0,
                                            const OffsetSide& side1);

// The edges that the two have in common, when the fillet lies on one side of both.
std::vector<RailStretch> stretchesOfCommonEdges(const zs_msf_header* header,
                                                const zs_msf_multiSrf_srf* side0,
                                                const zs_msf_multiSrf_srf* side1);

// The length of the polygon with that many equal steps; with a surface the curve lies in its (u,
// v).
double polygonLength(const nq_curve* curve, int steps, const nq_ob* srf = nullptr);

}  // namespace msf
