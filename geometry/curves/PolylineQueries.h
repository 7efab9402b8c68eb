#pragma once

#include "kr/vector.h"
#include "krGeom/Polyline.h"
#include "krLinear/Line.h"

// Questions about polylines, which must outlive the objects that refer to them.
namespace krGeom {

// The boxes of a polyline's segments, made at the first question.
class PolylineBBoxCache {
 public:
  PolylineBBoxCache() = default;
  explicit PolylineBBoxCache(const Polyline& polyline) { initialize(polyline); }
  void initialize(const Polyline& polyline);  // also when the polyline has changed

  const krLinear::Range3d& getSegmentBBox(int segment);
  // Calls visit(segment) for those whose box comes closer to the other one than tol, in order.
  template <class Visit>
  void forEachNear(const krLinear::Range3d& box, double tol, const Visit& visit);

 private:
  static constexpr int kGroup = 16;
  void build();

  const Polyline* m_polyline = nullptr;
  kr::vector<krLinear::Range3d> m_boxes;
  kr::vector<krLinear::Range3d> m_groups;  // of kGroup segments each
};

// Finds the longest stretch, measured on b, along which b stays within tol of a. It gives the
// stretch on both, the area between them, their largest distance there, the length on b and
// whether b runs the other way. Ends of the stretch that are closer than endTol to an end of their
// polyline are put there. With sameDirection the stretch ends where b turns round. False, and
// nothing written, when there is none.
//
// It also ends where a closed polyline begins. Of two equal outlines that begin at opposite places
// it is only half, so let both begin at the same one.
bool overlap(const Polyline& a, const Polyline& b, PolylineBBoxCache& cacheB, double tol,
             double endTol, bool sameDirection, krLinear::Range1d& rangeA,
             krLinear::Range1d& rangeB, double& area, double& maxDistance, double& length,
             bool& reversed);
bool overlap(const Polyline& a, const Polyline& b, double tol, double endTol, bool sameDirection,
             krLinear::Range1d& rangeA, krLinear::Range1d& rangeB, double& area,
             double& maxDistance, double& length, bool& reversed);

class PolylineProjectPt {
 public:
  PolylineProjectPt() = default;
  explicit PolylineProjectPt(const Polyline& polyline) : m_polyline(&polyline) {}
  void initialize(const Polyline& polyline) { m_polyline = &polyline; }

  // The parameter of the nearest point; -1 for a polyline without segments.
  double project(const krLinear::Point& p, krLinear::Point& foot, double& distance) const;
  double project(const krLinear::Point& p, krLinear::Point& foot) const;
  double project(const krLinear::Point& p) const;

  // Where a closed polyline begins and ends, a point has two parameters. If one of the two given is
  // such, it becomes the one nearer to the other, and the result is true.
  bool adjust(double& t0, double& t1) const;

 private:
  const Polyline* m_polyline = nullptr;
};

class PolylineIntersectPt {
 public:
  PolylineIntersectPt() = default;
  explicit PolylineIntersectPt(const Polyline& polyline) : m_polyline(&polyline) {}
  void initialize(const Polyline& polyline) { m_polyline = &polyline; }

  // Where the ray's line and the polyline come nearest to each other: the parameters on both. Only
  // places in front of the ray's origin count if asked for, or only what the matrix brings into
  // view. Of equally near ones the one nearer to the origin wins.
  bool intersect(const krLinear::ParamLine& ray, double& s, double& t);
  bool intersect(const krLinear::ParamLine& ray, bool frontOnly, double& s, double& t);
  bool intersect(const krLinear::ParamLine& ray, const krLinear::ProjMatrix& matrix, double& s,
                 double& t);

  // Where the polyline passes through the plane; if it does so more than once, the place nearest to
  // the line or, when that is null, to the plane's point.
  bool intersect(const krLinear::Plane& plane, double& t, krLinear::Point& point,
                 const krLinear::Line* line);

 private:
  using Test = bool (*)(PolylineIntersectPt& self, double s, const krLinear::Point& onRay);

  bool intersect(const krLinear::ParamLine& ray, double& s, double& t, Test test);
  static bool inFrontTest(PolylineIntersectPt& self, double s, const krLinear::Point& onRay);
  static bool inViewTest(PolylineIntersectPt& self, double s, const krLinear::Point& onRay);

  const Polyline* m_polyline = nullptr;
  krLinear::ProjMatrix m_matrix;
};

template <class Visit>
void PolylineBBoxCache::forEachNear(const krLinear::Range3d& box, double tol, const Visit& visit) {
  if (m_boxes.isEmpty()) build();
  for (int group = 0; group < m_groups.size(); ++group) {
    if (!m_groups[group].intersects(box, tol)) continue;
    const int end = std::min((group + 1) * kGroup, m_boxes.size());
    for (int i = group * kGroup; i < end; ++i) {
      if (m_boxes[i].intersects(box, tol)) visit(i);
    }
  }
}

}  // namespace krGeom
