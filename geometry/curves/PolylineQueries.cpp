// An overlap is found segment by segment: the part of one that lies in the other's tube, cut to
// where its feet fall on it. Such pieces are joined to runs as long as they follow each other on
// both polylines, and the longest run wins. Boxes over groups of segments keep far ones out; a
// projection and a ray try every segment.

#include "geometry/curves/PolylineQueries.h"

#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::epsilonTol;
using krLinear::Line;
using krLinear::ParamLine;
using krLinear::Point;
using krLinear::Range1d;
using krLinear::Range3d;

// A parameter a quarter of the way from 10 to 20 comes out as 12.5. At t = 0 the result is exactly
// a.
double mix(double a, double b, double t) { return a + (b - a) * t; }

Range1d spanOf(double a, double b) { return {std::min(a, b), std::max(a, b)}; }

// A stretch of both polylines: a0 lies beside b0, a1 beside b1, and a0 <= a1. The way is the length
// on b that it goes forward, less what it goes back.
struct Piece {
  // From SegmentPair the four parameters are fractions of the two segments; overlapSegment turns
  // them into polyline parameters before it joins anything. When b runs against a, b0 is greater
  // than b1 and wayOnB is negative.
  double a0 = 0, a1 = 0, b0 = 0, b1 = 0, area = 0, maxDistance = 0, wayOnB = 0;
};

// Pieces that follow each other on both polylines.
class OverlapRun {
 public:
  // The gap limit counts parameters, not length: on a b with parameters from 0 to 300, a piece may
  // lie up to 30 away from the run and still join it.
  OverlapRun(const Polyline& b, bool sameDirection, bool requireExtent)
      : m_b(&b),
        m_sameDirection(sameDirection),
        m_requireExtent(requireExtent),
        m_gapLimit(0.1 * b.getDomain().size()) {}

  // A range that has not been given bounds yet marks a run without pieces, so copying an empty run
  // over a used one resets it.
  bool isEmpty() const { return m_rangeA.isUnbounded(); }

  bool add(const Piece& piece) {
    const Range1d rangeB = spanOf(piece.b0, piece.b1);
    if (isEmpty()) {
      m_rangeA = {piece.a0, piece.a1};
      m_rangeB = rangeB;
    } else {
      // The sign of the net way so far is the run's direction, and the first piece sets it. Both
      // tests come before any change, so a refused piece leaves the run as it was.
      if (m_sameDirection && (piece.wayOnB > 0) != (m_wayOnB > 0)) return false;
      if (krLinear::distance(m_rangeB, rangeB) > m_gapLimit) return false;
      m_rangeA.include(Range1d(piece.a0, piece.a1));
      m_rangeB.include(rangeB);
    }
    m_area += piece.area;
    m_wayOnB += piece.wayOnB;
    m_maxDistance = std::max(m_maxDistance, piece.maxDistance);
    return true;
  }

  // Measures b over the whole range, gaps included, rather than adding up the pieces. With
  // m_requireExtent a range below 1e-6 counts as no length, which makes the search over all
  // segments report no overlap.
  double length() const {
    if (isEmpty() || (m_requireExtent && m_rangeB.size() < 1e-6)) return 0;
    return m_b->getLength(m_rangeB.min, m_rangeB.max);
  }

  // The ranges are sorted and no longer tell the direction, so the net way decides which end of b
  // lies beside the start of a. A net way of zero counts as backwards.
  Piece get() const {
    const auto [b0, b1] = m_wayOnB > 0 ? std::pair(m_rangeB.min, m_rangeB.max)
                                       : std::pair(m_rangeB.max, m_rangeB.min);
    return {m_rangeA.min, m_rangeA.max, b0, b1, m_area, m_maxDistance, m_wayOnB};
  }

 private:
  const Polyline* m_b;
  bool m_sameDirection, m_requireExtent;
  double m_gapLimit;  // of parameters on b
  Range1d m_rangeA, m_rangeB;
  double m_area = 0, m_maxDistance = 0, m_wayOnB = 0;
};

// Joins pieces to runs and keeps the longest.
class LongestRun {
 public:
  explicit LongestRun(const OverlapRun& empty) : m_empty(empty), m_best(empty), m_current(empty) {}

  // A refused piece closes the current run and begins the next one. The second add cannot fail,
  // since an empty run takes any piece.
  void add(const Piece& piece) {
    if (m_current.add(piece)) return;
    endRun();
    m_current.add(piece);
  }
  void endRun() {
    const double length = m_current.isEmpty() ? 0 : m_current.length();
    // Only a strictly longer run replaces the best, so the first of equal ones stays. The second
    // condition lets a run of length zero win while there is no other; without it a tiny piece on
    // one segment would be lost before it could be joined to those on the next.
    if (length > m_length || (m_best.isEmpty() && !m_current.isEmpty())) {
      m_best = m_current;
      m_length = length;
    }
    m_current = m_empty;
  }

  const OverlapRun& best() const { return m_best; }
  double length() const { return m_length; }

 private:
  OverlapRun m_empty, m_best, m_current;
  double m_length = 0;
};

// Whether two segments run side by side, and where: parameters from 0 to 1 on both.
class SegmentPair {
 public:
  // The caller must rule out a lengthA of zero, because the roots in findInCylinder are divided by
  // it.
  SegmentPair(const Point& p0, const Point& p1, double lengthA, const Point& q0, const Point& q1,
              double r)
      : m_a(p0, p1), m_b(q0, q1), m_lengthA(lengthA), m_r(r) {}

  // At the polylines' ends the stretch may reach out to the ends of the segments.
  bool find(bool atEnd, Piece& piece) {
    // The order matters: the cylinder limits a by its distance from b's endless line, and only
    // then does clampToB cut off what lies beyond b's ends.
    if (!findInCylinder() || !clampToB()) return false;
    Point a0 = m_a.eval(m_a0), a1 = m_a.eval(m_a1), b0 = m_b.eval(m_b0), b1 = m_b.eval(m_b1);
    const double d0 = distance(a0, b0), d1 = distance(a1, b1);
    if (atEnd) {
      // Both lengths are taken before either end moves, so the second snap is judged by the same
      // stretch as the first.
      const double lengthA = distance(a0, a1), lengthB = distance(b0, b1);
      const bool forward = m_b1 > m_b0;
      snap(0, forward ? 0 : 1, d0, lengthA, lengthB, m_a0, m_b0);
      snap(1, forward ? 1 : 0, d1, lengthA, lengthB, m_a1, m_b1);
      // Only the points on b are needed again, since length and area are measured on b. The
      // distances d0 and d1 stay those from before the snap.
      b0 = m_b.eval(m_b0), b1 = m_b.eval(m_b1);
    }
    const double maxDistance = std::max(d0, d1);
    // The area is that of a trapezoid: a stretch of length 10 with distance 0.5 at both ends gives
    // 5.
    const double lengthB = distance(b0, b1), area = lengthB * (d0 + d1) / 2;
    piece = {m_a0, m_a1, m_b0, m_b1, area, maxDistance, m_b1 > m_b0 ? lengthB : -lengthB};
    return maxDistance < 1.1 * m_r;
  }

 private:
  static double distance(const Point& p, const Point& q) { return krLinear::distance(p, q); }

  // The part of a within the distance r of b's line.
  bool findInCylinder() {
    const Line axis(m_b);
    if (!axis.direction.isValid()) return false;
    Range1d inside;
    double roots[2];
    // With a direction of unit length the roots are distances from a's origin, which the division
    // by m_lengthA below turns into fractions of the segment.
    const ParamLine unitA(m_a.origin, krLinear::Normal(m_a.vector));
    switch (krLinear::intersectCylinder(unitA, axis, m_r, roots)) {
      case 0: {  // parallel, or nowhere near
        // Parallel lines keep the same distance everywhere, so one foot is enough to judge them. A
        // line that misses the cylinder is farther than r from every point of b's line, so the
        // same test turns it away.
        const double u = krLinear::projectParam(m_b.origin, m_a);
        if (distance(m_a.eval(u), m_b.origin) > m_r) return false;
        inside = spanOf(u, krLinear::projectParam(m_b.eval(1), m_a));
        break;
      }
      case 2:
        inside = {roots[0] / m_lengthA, roots[1] / m_lengthA};
        break;
      default:
        return false;
    }
    inside = krLinear::intersect(Range1d(0, 1), inside, epsilonTol);
    m_a0 = inside.min, m_a1 = inside.max;
    // What is left of a must have some extent, or there is no stretch to speak of.
    return inside.size() >= epsilonTol;
  }

  // Brings the part of a down to where its feet lie on b.
  bool clampToB() {
    // Keeps the values from before the cut, because onA needs both old ends while m_a0 and m_a1
    // are being replaced.
    const double a0 = m_a0, a1 = m_a1;
    const double b0 = krLinear::projectParam(m_a.eval(a0), m_b);
    const double b1 = krLinear::projectParam(m_a.eval(a1), m_b);
    const Range1d onB = spanOf(b0, b1);
    // Feet that all fall on nearly one place mean that a runs across b. This also keeps the
    // division in onA away from zero.
    if (!onB.intersects(Range1d(0, 1)) || onB.size() < epsilonTol) return false;
    m_b0 = std::clamp(b0, 0.0, 1.0), m_b1 = std::clamp(b1, 0.0, 1.0);
    // Feet move evenly along b as the point moves along a, so a cut on b carries over in
    // proportion. With a from 0 to 1 and feet from -0.5 to 1.5, b is cut to 0 and 1, and a to 0.25
    // and 0.75.
    const auto onA = [&](double b) { return a0 + (b - b0) / (b1 - b0) * (a1 - a0); };
    if (m_b0 != b0) m_a0 = onA(m_b0);
    if (m_b1 != b1) m_a1 = onA(m_b1);
    // If a only touches an end of b, the cut leaves nothing of it, and the pair is rejected here.
    return (m_b0 == b0 && m_b1 == b1) || std::abs(m_a1 - m_a0) >= epsilonTol;
  }

  // When one segment ends here and the other runs on to an end nearby, takes that end.
  void snap(double endA, double endB, double d, double lengthA, double lengthB, double& a,
            double& b) const {
    if (!(d < m_r)) return;
    // Exactly one of the two must have reached its end. If both have, nothing is left to move; if
    // neither has, the stretch stops for another reason.
    const bool atA = std::abs(a - endA) < epsilonTol, atB = std::abs(b - endB) < epsilonTol;
    if (atA == atB) return;
    const Point onA = m_a.eval(a), onB = m_b.eval(b);
    const Point end = atA ? m_b.eval(endB) : m_a.eval(endA);
    // The move has to be short: the end reached lies within r of the other segment's end, and the
    // way there is less than both the stretch on that segment and the present distance d.
    const double across = distance(atA ? onA : onB, end), along = distance(atA ? onB : onA, end);
    if (across <= m_r && along < (atA ? lengthB : lengthA) && along < d) {
      (atA ? b : a) = atA ? endB : endA;
    }
  }

  ParamLine m_a, m_b;
  double m_lengthA, m_r;
  double m_a0 = 0, m_a1 = 0, m_b0 = 0, m_b1 = 0;
};

// The longest stretch of b along one segment of a.
bool overlapSegment(const Polyline::vertex& from, const Polyline::vertex& to, bool atEnd,
                    const Polyline& b, PolylineBBoxCache& cacheB, double tol, bool sameDirection,
                    Piece& result) {
  // The box test against the whole of b comes first, so a segment far from b costs no look at b's
  // own segments.
  Range3d box(from.point);
  box.include(to.point);
  if (!box.intersects(b.getBoundingBox(), tol)) return false;
  const double length = krLinear::distance(from.point, to.point);
  if (length < epsilonTol) return false;

  // Short pieces are allowed here, as they may still grow into a real stretch together with those
  // on a's next segments.
  LongestRun runs(OverlapRun(b, sameDirection, false));
  const int numSegments = b.getNumVertices() - 1;
  // Segments come in ascending order, which joining needs. One that is visited but does not fit
  // ends the run; one that its box keeps out is not seen here, and then the gap limit decides.
  cacheB.forEachNear(box, tol, [&](int j) {
    const Polyline::vertex &q0 = b.getVertex(j), &q1 = b.getVertex(j + 1);
    SegmentPair pair(from.point, to.point, length, q0.point, q1.point, tol - epsilonTol);
    Piece piece;
    if (!pair.find(atEnd || j == 0 || j == numSegments - 1, piece)) return runs.endRun();
    // From here on the piece speaks of the polylines' parameters, so that pieces from different
    // segments can be compared.
    piece.a0 = mix(from.t, to.t, piece.a0), piece.a1 = mix(from.t, to.t, piece.a1);
    piece.b0 = mix(q0.t, q1.t, piece.b0), piece.b1 = mix(q0.t, q1.t, piece.b1);
    runs.add(piece);
  });
  runs.endRun();
  // Written even when there is no run, so the result means something only after true.
  result = runs.best().get();
  return !runs.best().isEmpty();
}

// Compares places in space, not parameters. t0 is tried against the start alone and t1 against the
// end alone, so they must come in ascending order.
void snapToEnds(const Polyline& polyline, double tol, double& t0, double& t1) {
  const Range1d domain = polyline.getDomain();
  const auto isNear = [&](double t, double end) {
    return krLinear::distance(polyline.eval(t), polyline.eval(end)) < tol;
  };
  if (isNear(t0, domain.min)) t0 = domain.min;
  if (isNear(t1, domain.max)) t1 = domain.max;
}

// The point of a segment nearest to the parameter u of its line.
struct SegmentPoint {
  // Beyond an end the vertex's own values are taken instead of computed ones, so the parameter
  // equals the domain's end exactly. PolylineProjectPt::adjust compares with == and relies on
  // that.
  SegmentPoint(const Polyline& polyline, int segment, double u) {
    const Polyline::vertex& from = polyline.getVertex(segment);
    const Polyline::vertex& to = polyline.getVertex(segment + 1);
    if (u < 0) {
      point = from.point, t = from.t;
    } else if (u > 1) {
      point = to.point, t = to.t;
    } else {
      point = ParamLine(from.point, to.point).eval(u), t = mix(from.t, to.t, u);
    }
  }
  Point point;
  double t;
};

ParamLine segmentLine(const Polyline& polyline, int segment) {
  return {polyline.getVertex(segment).point, polyline.getVertex(segment + 1).point};
}

}  // namespace

// Keeps only the address and drops the old boxes; their absence makes the next question build them
// anew.
void PolylineBBoxCache::initialize(const Polyline& polyline) {
  m_polyline = &polyline;
  m_boxes.clear();
  m_groups.clear();
}

void PolylineBBoxCache::build() {
  for (int i = 1; i < m_polyline->getNumVertices(); ++i) {
    Range3d box(m_polyline->getVertex(i - 1).point);
    box.include(m_polyline->getVertex(i).point);
    m_boxes.append(box);
    // Segments 0 to 15 share the first group and segment 16 opens the second. forEachNear computes
    // a group's segments from its index and depends on this layout.
    if ((i - 1) % kGroup == 0)
      m_groups.append(box);
    else
      m_groups.back().include(box);
  }
}

const Range3d& PolylineBBoxCache::getSegmentBBox(int segment) {
  if (m_boxes.isEmpty()) build();
  return m_boxes[segment];
}

bool overlap(const Polyline& a, const Polyline& b, PolylineBBoxCache& cacheB, double tol,
             double endTol, bool sameDirection, Range1d& rangeA, Range1d& rangeB, double& area,
             double& maxDistance, double& length, bool& reversed) {
  const int numSegments = a.getNumVertices() - 1;
  if (numSegments < 1 || b.getNumVertices() < 2) return false;
  if (!a.getBoundingBox().intersects(b.getBoundingBox(), tol)) return false;

  // Here each piece is already the best stretch on one segment of a, and a segment without any
  // ends the run.
  LongestRun runs(OverlapRun(b, sameDirection, true));
  for (int i = 0; i < numSegments; ++i) {
    Piece piece;
    if (overlapSegment(a.getVertex(i), a.getVertex(i + 1), i == 0 || i == numSegments - 1, b,
                       cacheB, tol, sameDirection, piece))
      runs.add(piece);
    else
      runs.endRun();
  }
  runs.endRun();
  // Nothing has been written to the results up to this point, so they keep their values on
  // failure.
  if (!(runs.length() > 0)) return false;

  const Piece best = runs.best().get();
  rangeA = {best.a0, best.a1};
  rangeB = spanOf(best.b0, best.b1);
  // Only the ranges move to the ends; area, distance and length remain those of the run as found.
  snapToEnds(a, endTol, rangeA.min, rangeA.max);
  snapToEnds(b, endTol, rangeB.min, rangeB.max);
  area = best.area;
  maxDistance = best.maxDistance;
  length = runs.length();
  reversed = best.b0 > best.b1;
  return true;
}

bool overlap(const Polyline& a, const Polyline& b, double tol, double endTol, bool sameDirection,
             Range1d& rangeA, Range1d& rangeB, double& area, double& maxDistance, double& length,
             bool& reversed) {
  // The boxes last for this one call. To compare many polylines with the same b, keep a cache and
  // use the other form.
  PolylineBBoxCache cache(b);
  return overlap(a, b, cache, tol, endTol, sameDirection, rangeA, rangeB, area, maxDistance, length,
                 reversed);
}

double PolylineProjectPt::project(const Point& p, Point& foot, double& distance) const {
  double nearest2 = 1e300, t = -1;
  for (int i = 0; i + 1 < m_polyline->getNumVertices(); ++i) {
    const double u = krLinear::projectParam(p, segmentLine(*m_polyline, i));
    const SegmentPoint candidate(*m_polyline, i, u);
    const double d2 = krLinear::distance2(p, candidate.point);
    // The first of equally near places stays, so at the seam of a closed polyline the start wins
    // over the end. Without segments foot is left alone and distance becomes 1e150.
    if (!(d2 < nearest2)) continue;
    nearest2 = d2;
    foot = candidate.point;
    t = candidate.t;
  }
  distance = std::sqrt(nearest2);
  return t;
}

double PolylineProjectPt::project(const Point& p, Point& foot) const {
  double distance;
  return project(p, foot, distance);
}

double PolylineProjectPt::project(const Point& p) const {
  Point foot;
  return project(p, foot);
}

bool PolylineProjectPt::adjust(double& t0, double& t1) const {
  if (!m_polyline->getClosed()) return false;
  const Range1d domain = m_polyline->getDomain();
  const auto atSeam = [&](double t) { return t == domain.min || t == domain.max; };
  // Nothing to choose when both parameters lie at the seam or neither does.
  if (atSeam(t0) == atSeam(t1)) return false;
  const double other = atSeam(t0) ? t1 : t0;
  (atSeam(t0) ? t0 : t1) =
      std::abs(other - domain.max) > std::abs(other - domain.min) ? domain.min : domain.max;
  return true;
}

bool PolylineIntersectPt::intersect(const ParamLine& ray, double& s, double& t) {
  return intersect(ray, s, t, nullptr);
}

bool PolylineIntersectPt::intersect(const ParamLine& ray, bool frontOnly, double& s, double& t) {
  return intersect(ray, s, t, frontOnly ? inFrontTest : nullptr);
}

bool PolylineIntersectPt::intersect(const ParamLine& ray, const krLinear::ProjMatrix& matrix,
                                    double& s, double& t) {
  // A test is a plain function pointer and cannot carry the matrix along, so it travels in the
  // object.
  m_matrix = matrix;
  return intersect(ray, s, t, inViewTest);
}

bool PolylineIntersectPt::intersect(const ParamLine& ray, double& s, double& t, Test test) {
  double nearest2 = 1e300;
  bool found = false;
  for (int i = 0; i + 1 < m_polyline->getNumVertices(); ++i) {
    const ParamLine segment = segmentLine(*m_polyline, i);
    bool ok;
    // Takes the place where the two endless lines come nearest, brings it onto the segment, and
    // projects that point back onto the ray, since being held at a vertex changes the nearest
    // place there too.
    const Point nearRay =
        krLinear::intersect(Line(ray), Line(segment), ok, krLinear::perpendicular2Tol);
    const SegmentPoint candidate(*m_polyline, i, krLinear::projectParam(nearRay, segment));
    double sHere;
    const Point onRay = krLinear::project(candidate.point, ray, sHere);
    if (test && !test(*this, sHere, onRay)) continue;
    const double d2 = krLinear::distance2(onRay, candidate.point);
    // The first accepted candidate passes by the left condition, so s is not read before it has
    // been written.
    const bool nearer =
        d2 < nearest2 || (std::abs(d2 - nearest2) < epsilonTol && std::abs(sHere) < std::abs(s));
    if (!nearer) continue;
    nearest2 = d2;
    s = sHere;
    t = candidate.t;
    found = true;
  }
  return found;
}

bool PolylineIntersectPt::inFrontTest(PolylineIntersectPt&, double s, const Point&) {
  return s > 0;
}

bool PolylineIntersectPt::inViewTest(PolylineIntersectPt& self, double, const Point& onRay) {
  // Tests the point on the ray, not the one on the polyline, which may lie some way off.
  return (krLinear::HPoint(onRay) * self.m_matrix).insideView(true);
}

bool PolylineIntersectPt::intersect(const krLinear::Plane& plane, double& t, Point& point,
                                    const Line* line) {
  double nearest = 1e300;
  bool found = false;
  for (int i = 0; i + 1 < m_polyline->getNumVertices(); ++i) {
    const ParamLine segment = segmentLine(*m_polyline, i);
    bool ok;
    const Point p = krLinear::intersect(Line(segment), plane, ok, krLinear::perpendicular2Tol);
    const double u = krLinear::projectParam(p, segment);
    // The plane meets the segment's endless line, so places outside the segment are dropped here.
    if (!ok || !(u >= 0 && u <= 1)) continue;
    const double d = line ? krLinear::distance(p, *line) : krLinear::distance(p, plane.point);
    if (!(d < nearest)) continue;
    nearest = d;
    point = p;
    t = SegmentPoint(*m_polyline, i, u).t;
    found = true;
  }
  return found;
}

}  // namespace krGeom
