#pragma once

#include "krLinear/Point.h"
#include "viewing/orbitor/values/Vector3.h"

// Navigation works in the viewer's own axes and units.
namespace krViewing {

template <class PointOrVector>
Orbitor::Vector3 toOrbitor(const PointOrVector& v) {
  return {v.x, v.y, v.z};
}
inline krLinear::Point toPoint(const Orbitor::Vector3& v) { return {v.x, v.y, v.z}; }
inline krLinear::Vector toVector(const Orbitor::Vector3& v) { return {v.x, v.y, v.z}; }

}  // namespace krViewing
