#pragma once

#include "modeldefn/surfalign/Values.h"

namespace surfalign {

using Polyline = std::vector<Vec>;

// A point and three unit vectors at right angles; a section is the plane of a and b.
struct SectionFrame {
  Vec origin, a, b, normal;

  Vec coordinatesOf(const Vec& point) const {
    return {(point - origin) * a, (point - origin) * b, (point - origin) * normal};
  }
  Vec pointAt(const Vec& coordinates) const {
    return origin + coordinates.x * a + coordinates.y * b + coordinates.z * normal;
  }
};

// Cuts a set of surfaces and faces, which it borrows, by parallel planes. Other objects are
// ignored.
class SectionProfile {
 public:
  SectionProfile(std::span<const nq_ob* const> objects, const SectionFrame& frame,
                 double tolerance);

  // The section by the plane `offset` along the normal, with the edges that lie in that plane.
  std::vector<Polyline> at(double offset) const;

 private:
  struct Sheet {
    nq_face* face;  // or null
    nq_surface* surface;
    Vec low, high;  // of the control points, in the frame
  };

  OwnedSurface cuttingPlane(const Sheet& sheet, double offset) const;
  void addCrossings(const Sheet& sheet, double offset, std::vector<Polyline>& profile) const;
  void addEdgesInPlane(const Sheet& sheet, double offset, std::vector<Polyline>& profile) const;

  SectionFrame m_frame;
  double m_tolerance;
  std::vector<Sheet> m_sheets;
};

}  // namespace surfalign
