#pragma once

#include <functional>

#include "modeldefn/surfaces/patches.h"

// The geometry of a ball that rolls between two sides, and the patch of what it sweeps.
namespace krModelDefn {

// The ball at one place of its spine.
struct ball_position {
  krLinear::Point centre;
  krLinear::Normal tangent;
  krLinear::Vector toSide0, toSide1;  // from the centre to the nearest points
};

// The arc from the first contact to the second.
struct ball_arc {
  explicit ball_arc(const ball_position& ball);

  krLinear::Vector directionAt(double radians) const {
    return x * std::cos(radians) + y * std::sin(radians);
  }

  krLinear::Point centre;
  krLinear::Normal x, y;  // toward side 0, and at right angles to that and the spine
  double angle;           // radians
};

// Cubic along the fitter's u range of the spine; quadratic across, with v as the share of each
// arc. At the spine's ends, where the ball has left a side, the last good arc is carried on. Null
// if the tolerance can't be held.
krNQ::OwnedSurface fitBallBlend(const surface_fitter& fitter, curve* spine, double radius,
                                const std::function<ball_position(double u)>& ballAt);

}  // namespace krModelDefn
