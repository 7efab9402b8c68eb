#pragma once

#include <vector>

#include "modeldefn/toponet/surfaces/ParamBoundary.h"

namespace krModeling::CNetTopo {

// A face's surface and the parameter curves of its loops, so that the face is one piece in the
// parameter plane. One that spans the seam of a closed surface is not; it gets a surface that goes
// round twice, and what lies behind the seam moves into the second round.
struct FlatLayout {
  explicit FlatLayout(Face face);  // one with a surface

  SurfaceRef surface;
  std::vector<ParamCurves> loops;
};

}  // namespace krModeling::CNetTopo
