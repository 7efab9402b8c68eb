#pragma once

#include "viewing/orbitor/camera/frames.h"
#include "viewing/orbitor/values/Box3.h"

// Placing a camera so that something just fills its view, seen along `frame.forward`. The view
// angles may be unequal. The orthographic window is fitted for a perspective camera too; up stays.
namespace Orbitor {

void fitSphere(CameraParameters& camera, const ViewFrame& frame, bool orthographic,
               const Vector3& center, double radius);
void fitBox(CameraParameters& camera, const ViewFrame& frame, bool orthographic, const Box3& box);

}  // namespace Orbitor
