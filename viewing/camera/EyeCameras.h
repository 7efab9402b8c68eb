#pragma once

#include "krLinear/Tuple.h"
#include "viewing/camera/Camera.h"

// These turn a copy of a view's camera into that of one eye, or of one screen of a wall.
namespace krViewing {

struct CameraAdjustment {
  krLinear::Range2d region = krLinear::Range2d::unitSquare;
  krLinear::Point2 offset;
  krLinear::Tuple3 rotation;  // pitch, yaw and roll, in this order
  krLinear::Vector move;      // to the right, up and back, after the rotation
};

// Both leave the centre of interest behind when they move the eye, so that eyes converge on it.
void moveToStereoEye(Camera& camera, bool leftEye, double eyeDistance);
void adjust(Camera& camera, const CameraAdjustment& adjustment);

}  // namespace krViewing
