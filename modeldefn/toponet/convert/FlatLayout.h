#pragma once

#include <vector>

#include "modeldefn/toponet/surfaces/ParamBoundary.h"

namespace krModeling::CNetTopo {

// A face's surface and the parameter curves of its loops, so that the face is one piece inside the
// domain. One that spans the seam of a closed surface is not: it gets a surface that goes round as
// often as needed, and its curves move by whole periods.
struct FlatLayout {
  explicit FlatLayout(Face face);  // one with a surface

  SurfaceRef surface;
  std::vector<ParamCurves> loops;
  krLinear::Point2 period;  // a step of this size leads once around the surface

 private:
  // The overshoot is how much of a period curves may lie beyond a seam.
  void unroll(int dir, double overshoot);
  void unrollBand(int dir, double overshoot);
};

}  // namespace krModeling::CNetTopo
