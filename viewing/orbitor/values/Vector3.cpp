/*
 * Measures the signed angle between two vectors, with atan2 giving its size and the reference its
 * sign.
 */
#include "viewing/orbitor/values/Vector3.h"

namespace Orbitor {

double Vector3::FindAngleWith(Vector3 other, Vector3 reference) {
  // Both arguments are copies, so normalising them leaves the caller's vectors alone.
  const double cosine = Normalize().Dot(other.Normalize());
  const Vector3 axis = Cross(other);
  const double sine = axis.Length();
  if (sine <= kEpsilon) return cosine > 0 ? 0 : kPi;
  const double angle = std::atan2(sine, cosine);
  // A reference square to the axis gives a positive angle.
  return axis.Dot(reference.Normalize()) > 0 ? -angle : angle;
}

}  // namespace Orbitor
