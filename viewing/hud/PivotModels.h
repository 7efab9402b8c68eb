#pragma once

#include "viewing/render/Types.h"

// The two meshes of the pivot ball, about the origin, counter-clockwise as seen from outside.
namespace krViewing {

AutoPtr<SimpleMesh> makePivotSphere(AVirtualDevice& device);  // of radius 0.4
AutoPtr<SimpleMesh> makePivotRings(AVirtualDevice& device);   // round it, one about each axis

}  // namespace krViewing
