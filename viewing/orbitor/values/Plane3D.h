#pragma once

#include "viewing/orbitor/values/Vector3.h"

namespace Orbitor {

class Plane3D {
 public:
  Vector3 normal, point;
  double normalLength = 0;  // 1, or 0 for a degenerate plane

  Plane3D() = default;
  Plane3D(const Vector3& a, const Vector3& b, const Vector3& c) { Set3Points(a, b, c); }

  // The normal points to the side from which a, b, c run clockwise.
  void Set3Points(const Vector3& a, const Vector3& b, const Vector3& c) {
    SetNormalAndPoint((a - b).Cross(c - b), b);
    normalLength = 1;
  }
  void SetNormalAndPoint(const Vector3& direction, const Vector3& through) {
    normal = direction.Normalized();
    normalLength = normal.Length();
    point = through;
  }
  // Positive on the side that the normal points to.
  double Distance(const Vector3& q) const { return (q - point).Dot(normal); }
};

}  // namespace Orbitor
