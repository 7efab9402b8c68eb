// Ends that lie together share one point first, which compares each curve with each. Then the
// curves' segments are sorted by the triangle in which they lie, and only those in one triangle, or
// beside an edge of it, are tested for crossings.

#include "geometry/topo/MeshCurveTopology.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <vector>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

using Point = MeshCurveTopology::Point;
using Curve = MeshCurveTopology::Curve;
using Curves = MeshCurveTopology::Curves;

// Places are rounded by less than this, and crossings are looked for as far beyond the ends of
// segments. With a smaller tolerance they would be found beside themselves again and again.
double leastTolerance(const krLinear::Point& place) {
  return krLinear::epsilonTol * place.asVector().length();
}

double leastTolerance(const Curves& curves) {
  double least = 0;
  for (const Curve& curve : curves) {
    for (const Point& p : curve) least = std::max(least, leastTolerance(p->position()));
  }
  return least;
}

bool isClose(const Point& a, const Point& b, double tolerance) {
  return krLinear::equivalent(a->position(), b->position(), tolerance);
}

bool haveCommonFace(const TopoMeshPoint& a, const TopoMeshPoint& b) {
  return a.adjacent(b) || a.equivalent(b);
}

// Close to each other also on the mesh.
bool equivalent(const Point& a, const Point& b, double tolerance) {
  return isClose(a, b, tolerance) && haveCommonFace(*a, *b);
}

// Whether a has all its points in common with b.
bool isPartOf(const Curve& a, const Curve& b, double tolerance) {
  return std::all_of(a.begin(), a.end(), [&](const Point& p) {
    return std::any_of(b.begin(), b.end(),
                       [&](const Point& q) { return equivalent(p, q, tolerance); });
  });
}

// Whether the curves begin or end with the same segment. Where a closed curve begins means nothing:
// it must be the same all around.
bool curvesOverlap(const Curve& a, const Curve& b, double tolerance) {
  if (a.size() < 2 || b.size() < 2) return false;
  const Curve::const_iterator endsOfA[] = {a.begin(), --a.end()},
                              endsOfB[] = {b.begin(), --b.end()};
  const auto neighbour = [](const Curve& curve, Curve::const_iterator end) {
    return end == curve.begin() ? ++end : --end;
  };
  for (const auto& i : endsOfA) {
    for (const auto& j : endsOfB) {
      if (equivalent(*i, *j, tolerance) &&
          equivalent(*neighbour(a, i), *neighbour(b, j), tolerance)) {
        const bool isClosed = a.size() > 2 && equivalent(a.front(), a.back(), tolerance);
        return !isClosed || isPartOf(a, b, tolerance);
      }
    }
  }
  return false;
}

// Whether the boxes of two segments lie apart by more than the tolerance.
bool areApart(const krLinear::Point& a0, const krLinear::Point& a1, const krLinear::Point& b0,
              const krLinear::Point& b1, double tolerance) {
  for (int i = 0; i < 3; ++i) {
    if (std::min(a0[i], a1[i]) > std::max(b0[i], b1[i]) + tolerance ||
        std::min(b0[i], b1[i]) > std::max(a0[i], a1[i]) + tolerance) {
      return true;
    }
  }
  return false;
}

// Where two segments cross. They are made of unit size first and a hair longer at both ends.
std::optional<krLinear::Point> crossing(const krLinear::Point& a0, const krLinear::Point& a1,
                                        const krLinear::Point& b0, const krLinear::Point& b1) {
  krLinear::Range3d range(a0);
  for (const krLinear::Point& p : {a1, b0, b1}) range.include(p);
  const krLinear::Point middle = range.mid();
  const double size = distance(range.min, range.max) / 2;
  if (!(size > 0)) return {};

  const auto lengthened = [&](const krLinear::Point& from, const krLinear::Point& to) {
    const krLinear::Vector d = (to - from) / size;
    const krLinear::Vector hair = d.normalized() * krLinear::epsilonTol;
    return krLinear::ParamLine(krLinear::Point() + (from - middle) / size - hair, d + 2 * hair);
  };
  const krLinear::ParamLine a = lengthened(a0, a1), b = lengthened(b0, b1);
  bool ok;
  const krLinear::Point p =
      krLinear::intersect(krLinear::Line(a), krLinear::Line(b), ok, krLinear::perpendicular2Tol);
  const auto isInside = [&](const krLinear::ParamLine& line) {
    const double t = projectParam(p, line);
    return 0 < t && t < 1;
  };
  if (!ok || !isInside(a) || !isInside(b)) return {};
  return middle + p.asVector() * size;
}

Point pointOnFace(TopoMeshFace face, const krLinear::Point& position, double tolerance) {
  TopoMeshCoord coord;
  return coord.setFromPoint(face, position) ? new TopoMeshPoint(coord, tolerance) : nullptr;
}

// Moves the free end b on in its direction to where that leaves the triangle, or by a given way if
// that is shorter.
void extendSegment(const Point& a, const Point& b, double farthest, double tolerance) {
  const krLinear::ParamLine line(a->position(), b->position());
  double best = std::numeric_limits<double>::max();
  TopoMeshEdge e = b->face().edge();
  for (int i = 0; i < 3; ++i, e = e.next()) {
    const krLinear::Line side(e.firstVertex().point(), e.secondVertex().point());
    bool ok;
    const krLinear::Point p =
        krLinear::intersect(krLinear::Line(line), side, ok, krLinear::perpendicular2Tol);
    const double t = projectParam(p, line);
    if (ok && t > 1 && t < best) best = t;
  }
  if (best == std::numeric_limits<double>::max()) return;
  best = std::min(best, 1 + farthest / distance(a->position(), b->position()));
  if (const Point end = pointOnFace(b->face(), line.eval(best), tolerance)) *b = *end;
}

// The segments in each face that don't run along edges, each with its curve and start.
using SegmentsOfFaces = kr::map<TopoMeshFace, std::vector<std::pair<Curve*, Curve::iterator>>>;

SegmentsOfFaces findSegments(Curves& curves) {
  SegmentsOfFaces segmentsIn;
  for (MeshCurveTopologyIterator it(curves); it.valid(); it.next()) {
    const Curve::iterator next = ++it.getIterator();
    if (next == it.getCurve().end() || findEdgeAlong(**it.getIterator(), **next)) continue;
    const TopoMeshFace face = (*it.getIterator())->adjacent(**next);
    if (face) segmentsIn[face].emplace_back(&it.getCurve(), it.getIterator());
  }
  return segmentsIn;
}

// An end on an edge may have been moved there, off the curve that passes beside it at a small angle
// to the edge. That one is led through it, or they would not meet.
void leadThroughEnds(Curves& curves, double tolerance) {
  SegmentsOfFaces segmentsIn = findSegments(curves);
  for (Curve& curve : curves) {
    if (curve.size() < 2) continue;
    for (const Point& end : {curve.front(), curve.back()}) {
      if (end->type() != 1) continue;
      forEachFace(*end, [&](TopoMeshFace face) {
        for (const auto& [other, start] : segmentsIn[face]) {
          const Curve::iterator next = ++Curve::iterator(start);
          if (other == &curve || isClose(*start, end, tolerance) || isClose(*next, end, tolerance))
            continue;
          const krLinear::ParamLine line((*start)->position(), (*next)->position());
          const double t = projectParam(end->position(), line);
          if (0 < t && t < 1 && distance(line.eval(t), end->position()) <= tolerance)
            other->insert(next, new TopoMeshPoint(*end));
        }
      });
    }
  }
}

// In triangles thinner than the tolerance, neighbours in a chain may have moved onto corners or
// edges without a face in common, or lie on the wrong side of the triangle. Then this is a point
// between them, at the place of one of them; null if they lie apart.
Point findBridge(const TopoMeshPoint& last, const TopoMeshCoord& from, const TopoMeshPoint& p,
                 const TopoMeshCoord& to, double tolerance) {
  for (const TopoMeshCoord& coord : {from, to}) {
    const krLinear::Point place = coord.evaluate();
    TopoMeshEdge e = coord.face.edge();
    for (int i = 0; i < 3; ++i, e = e.next()) {
      const krLinear::ParamLine side(e.firstVertex().point(), e.secondVertex().point());
      const double t = std::clamp(projectParam(place, side), 0.0, 1.0);
      const Point bridge = new TopoMeshPoint(e, coord.face, 1 - t, t);
      if (krLinear::equivalent(bridge->position(), place, tolerance) &&
          haveCommonFace(last, *bridge) && haveCommonFace(*bridge, p)) {
        return bridge;
      }
    }
  }
  return nullptr;
}

// Where the way between two points in neighbouring faces crosses the edge of these, or the corner
// there within the tolerance. Null if they have none.
Point findCrossing(const TopoMeshPoint& from, const TopoMeshPoint& to, double tolerance) {
  Point best;
  double shortest = std::numeric_limits<double>::max();
  const auto tryEdge = [&](TopoMeshEdge e) {
    const krLinear::ParamLine side(e.firstVertex().point(), e.secondVertex().point());
    bool ok;
    const krLinear::Point meeting =
        krLinear::intersect(krLinear::Line(from.position(), to.position()), krLinear::Line(side),
                            ok, krLinear::perpendicular2Tol);
    const double t = std::clamp(projectParam(ok ? meeting : to.position(), side), 0.0, 1.0);
    const krLinear::Point p = side.eval(t);
    const double way = distance(from.position(), p) + distance(p, to.position());
    if (!(way < shortest)) return;
    Point crossing = new TopoMeshPoint(e, e.face(), 1 - t, t);
    for (const TopoMeshVertex v : {e.firstVertex(), e.secondVertex()}) {
      if (distance(p, v.point()) < tolerance) crossing = new TopoMeshPoint(v, e.face());
    }
    if (!haveCommonFace(*crossing, to)) return;
    best = crossing;
    shortest = way;
  };
  forEachFace(from, [&](TopoMeshFace face) {
    TopoMeshEdge e = face.edge();
    for (int i = face.numVertices(); i > 0; --i, e = e.next()) tryEdge(e);
  });
  return best;
}

// Whether p, which follows `last` in a chain, is the same place again.
bool repeats(const TopoMeshPoint& last, const TopoMeshPoint& p, double tolerance) {
  if (p.type() != last.type()) return false;
  if (p.type() == 0) return p.vertex() == last.vertex();
  if (!krLinear::equivalent(p.position(), last.position(), tolerance)) return false;
  return p.type() == 1 ? p.edge() == last.edge() || p.edge().twin() == last.edge()
                       : p.face() == last.face();
}

}  // namespace

TopoMeshEdge findEdgeAlong(const TopoMeshPoint& p, const TopoMeshPoint& q) {
  if (p.type() == 0 && q.type() == 0) return TopoMesh::findEdge(p.vertex(), q.vertex());
  if (p.type() == 1 && q.type() == 1) {
    return p.edge() == q.edge() || p.edge() == q.edge().twin() ? p.edge() : TopoMeshEdge();
  }
  if (p.type() + q.type() != 1) return {};
  const TopoMeshEdge e = p.type() == 1 ? p.edge() : q.edge();
  const TopoMeshVertex v = p.type() == 1 ? q.vertex() : p.vertex();
  return e.firstVertex() == v || e.secondVertex() == v ? e : TopoMeshEdge();
}

MeshCurveTopology::MeshCurveTopology(TopoMesh& mesh, Curves& curves, double tolerance)
    : MeshCurveTopology(mesh, std::max(leastTolerance(curves), tolerance), curves) {
  validateCurves();
  createIPoints();
  linkCurves();
  closeGaps();
  intersect();
  closeGaps();
}

MeshCurveTopology MeshCurveTopology::makeLinked(TopoMesh& mesh, Curves& curves, double tolerance) {
  MeshCurveTopology topology(mesh, tolerance, curves);
  kr::map<Point, int> numPlaces;
  for (MeshCurveTopologyIterator it(curves); it.valid(); it.next()) {
    ++numPlaces[*it.getIterator()];
  }
  for (MeshCurveTopologyIterator it(curves); it.valid(); it.next()) {
    const Position place = it.getIterator();
    const bool isEnd = place == it.getCurve().begin() || ++Position(place) == it.getCurve().end();
    if (isEnd || numPlaces[*place] > 1) {
      topology.ensureIPoint(*place).addCurve(it.getCurve(), place);
    }
  }
  return topology;
}

MeshCurveTopology::IPoint* MeshCurveTopology::getIPoint(const Point& point) {
  const IPoints::iterator found = m_iPoints.find(point);
  return found == m_iPoints.end() ? nullptr : &found.value();
}

MeshCurveTopology::IPoint& MeshCurveTopology::ensureIPoint(const Point& point) {
  return m_iPoints.insert(point, IPoint(point)).first.value();
}

// ---- Linking the ends

void MeshCurveTopology::validateCurves() {
  for (Curves::iterator a = m_curves.begin(); a != m_curves.end();) {
    bool isUseless = a->isEmpty();
    for (Curves::iterator b = a; ++b != m_curves.end() && !isUseless;) {
      isUseless = curvesOverlap(*a, *b, m_tolerance);
    }
    a = isUseless ? m_curves.erase(a) : ++a;
  }
}

void MeshCurveTopology::createIPoints() {
  for (Curve& curve : m_curves) {
    ensureIPoint(curve.front()).addCurve(curve, true);
    ensureIPoint(curve.back()).addCurve(curve, false);
  }
}

void MeshCurveTopology::closeCurves() {
  for (Curves::iterator curve = m_curves.begin(); curve != m_curves.end();) {
    if (!equivalent(curve->front(), curve->back(), m_tolerance)) {
      ++curve;
    } else if (curve->size() > 2) {
      mergeIPoints(curve->front(), curve->back());
      ++curve;
    } else {
      m_iPoints.eraseMatching(curve->front());
      m_iPoints.eraseMatching(curve->back());
      curve = m_curves.erase(curve);
    }
  }
}

// Where several ends meet, each curve hands the shared point on to the next.
void MeshCurveTopology::linkCurves() {
  closeCurves();
  for (Curves::iterator a = m_curves.begin(); a != m_curves.end(); ++a) {
    if (a->front() == a->back()) continue;
    Point endsOfA[] = {a->front(), a->back()};
    for (Curves::iterator b = a; ++b != m_curves.end();) {
      if (b->front() == b->back()) continue;
      Point endsOfB[] = {b->front(), b->back()};
      for (Point& i : endsOfA) {
        for (Point& j : endsOfB) {
          if (!i || !j || !equivalent(i, j, m_tolerance)) continue;
          mergeIPoints(i, j);
          i.reset();
          j.reset();
        }
      }
    }
  }
}

// The places of the second point get the first one. It moves onto the vertex or edge of the other,
// so that curves which pass there still join neighbouring faces.
void MeshCurveTopology::mergeIPoints(const Point& keptPoint, const Point& mergedPoint) {
  if (keptPoint == mergedPoint) return;
  const Point kept = keptPoint, merged = mergedPoint;  // they may be references into the curves
  const IPoints::iterator found = m_iPoints.find(merged);
  if (found == m_iPoints.end()) return;
  if (merged->type() < kept->type()) *kept = *merged;
  for (const IPoint::Incidence& place : found.value().getIncidences()) *place.second = kept;
  ensureIPoint(kept).append(found.value());
  m_iPoints.erase(found);
}

// A point that was merged into another one may have come to lie beyond an edge of its neighbour's
// face.
void MeshCurveTopology::closeGaps() {
  for (MeshCurveTopologyIterator it(m_curves); it.valid(); it.next()) {
    const Position next = ++it.getIterator();
    if (next == it.getCurve().end() || haveCommonFace(**it.getIterator(), **next)) continue;
    const Point crossing = findCrossing(**it.getIterator(), **next, m_tolerance);
    if (crossing) it.getCurve().insert(next, crossing);
  }
}

// ---- Crossings

void MeshCurveTopology::intersect() {
  for (MeshCurveTopologyIterator it(m_curves); it.valid(); it.next()) {
    const Segment segment = {&it.getCurve(), it.getIterator()};
    if (++it.getIterator() == it.getCurve().end()) continue;
    const TopoMeshPoint &p = *segment.start(), &q = *segment.end();
    if (!findEdgeAlong(p, q)) m_segmentsOfFace[p.adjacent(q)].append(segment);
  }
  for (auto& [face, segments] : m_segmentsOfFace) {
    while (intersect(segments)) {
    }
  }
  findEdgeIntersections();
  findCommonPoints();
  m_segmentsOfFace.clear();
}

// Whether a segment was split. Its second part then stands at the end of the list.
bool MeshCurveTopology::intersect(Segments& segments) {
  bool changed = false;
  for (Segments::iterator a = segments.begin(); a != segments.end(); ++a) {
    for (Segments::iterator b = a; ++b != segments.end();) {
      const Point point = intersect(*a, *b);
      if (!point) continue;
      ensureIPoint(point);
      if (splitSegment(*a, &segments, point)) changed = true;
      if (splitSegment(*b, &segments, point)) changed = true;
    }
  }
  return changed;
}

MeshCurveTopology::Point MeshCurveTopology::intersect(const Segment& a, const Segment& b) const {
  const Point &a0 = a.start(), &a1 = a.end(), &b0 = b.start(), &b1 = b.end();
  if (a0 == b0 || a0 == b1 || a1 == b0 || a1 == b1) return {};
  if (areApart(a0->position(), a1->position(), b0->position(), b1->position(), m_tolerance)) {
    return {};  // as most are
  }
  const std::optional<krLinear::Point> position =
      crossing(a0->position(), a1->position(), b0->position(), b1->position());
  return position ? pointOnFace(a0->adjacent(*a1), *position, m_tolerance) : Point();
}

// Finds where curves that run along a mesh edge meet those in the faces beside it.
void MeshCurveTopology::findEdgeIntersections() {
  for (MeshCurveTopologyIterator it(m_curves); it.valid(); it.next()) {
    const Segment segment = {&it.getCurve(), it.getIterator()};
    if (++it.getIterator() == it.getCurve().end()) continue;
    const TopoMeshEdge e = findEdgeAlong(*segment.start(), *segment.end());
    if (!e) continue;
    findEdgeIsectsOnFace(segment, e.face());
    if (e.twin()) findEdgeIsectsOnFace(segment, e.twin().face());
  }
}

void MeshCurveTopology::findEdgeIsectsOnFace(const Segment& segment, TopoMeshFace face) {
  const auto found = m_segmentsOfFace.find(face);
  if (found == m_segmentsOfFace.end()) return;
  for (const Segment& other : found.value()) {
    const Point point = intersect(segment, other);
    if (!point) continue;
    ensureIPoint(point);
    splitSegment(segment, nullptr, point);
    splitSegment(other, &found.value(), point);
  }
}

// Joins curves that have points at one vertex, or close to each other on an edge between two faces.
void MeshCurveTopology::findCommonPoints() {
  kr::map<TopoMeshVertex, Segment> firstAt;
  kr::map<TopoMeshEdge, std::vector<std::pair<double, Segment>>> placesOn;  // and the way to them
  for (MeshCurveTopologyIterator it(m_curves); it.valid(); it.next()) {
    const Segment here = {&it.getCurve(), it.getIterator()};
    const TopoMeshPoint& point = *here.start();
    if (point.type() == 0) {
      const auto [found, isNew] = firstAt.insert(point.vertex(), here);
      if (!isNew) joinPlaces(found.value(), here);
    } else if (point.type() == 1) {
      const TopoMeshEdge twin = point.edge().twin();
      const TopoMeshEdge e = twin && twin < point.edge() ? twin : point.edge();
      placesOn[e].emplace_back(distance(e.firstVertex().point(), point.position()), here);
    }
  }
  for (auto& [e, places] : placesOn) {
    std::ranges::stable_sort(places, {}, &std::pair<double, Segment>::first);
    for (std::size_t i = 1; i < places.size(); ++i) {
      const Segment &last = places[i - 1].second, &here = places[i].second;
      if (isClose(last.start(), here.start(), m_tolerance)) joinPlaces(last, here);
    }
  }
}

void MeshCurveTopology::joinPlaces(const Segment& kept, const Segment& merged) {
  if (kept.start() == merged.start()) return;
  for (const Segment& place : {kept, merged}) {
    if (!getIPoint(place.start())) {
      ensureIPoint(place.start()).addCurve(*place.curve, place.position);
    }
  }
  mergeIPoints(kept.start(), merged.start());
}

// The place of the point in the segment: an end that is close to it, else a new one.
MeshCurveTopology::Position MeshCurveTopology::splitSegment(const Segment& segment, bool& inserted,
                                                            const Point& point) {
  const Position next = ++Position(segment.position);
  inserted = false;
  if (isClose(*segment.position, point, m_tolerance)) return segment.position;
  if (isClose(*next, point, m_tolerance)) return next;
  inserted = true;
  return segment.curve->insert(next, point);
}

bool MeshCurveTopology::splitSegment(const Segment& segment, Segments* segments,
                                     const Point& point) {
  bool inserted;
  const Position position = splitSegment(segment, inserted, point);
  makeIntersectionIPoint(*segment.curve, position, point);
  if (inserted && segments) segments->append({segment.curve, position});
  return inserted;
}

void MeshCurveTopology::makeIntersectionIPoint(Curve& curve, Position position,
                                               const Point& point) {
  IPoint& there = ensureIPoint(*position);
  const IPoint::Incidence place(&curve, position);
  if (there.getIncidences().find(place) == there.getIncidences().end()) {
    there.addCurve(curve, position);
  }
  mergeIPoints(point, *position);
}

// ---- Trimming

void MeshCurveTopology::deleteICurve(Curve& curve, Position position) {
  const IPoints::iterator found = m_iPoints.find(*position);
  if (found == m_iPoints.end()) return;
  found.value().removeCurve(curve, position);
  if (found.value().getDegree() == 0) m_iPoints.erase(found);
}

void MeshCurveTopology::deleteCurveIfDegenerate(Curves::iterator curve) {
  if (curve->size() == 1) {
    deleteICurve(*curve, curve->begin());
    curve->eraseFront();
  }
  if (curve->isEmpty()) m_curves.erase(curve);
}

bool MeshCurveTopology::isFreeEnd(const Point& point) {
  const IPoint* iPoint = getIPoint(point);
  return iPoint && iPoint->getDegree() == 1 && !point->onBoundary();
}

void MeshCurveTopology::trimCurveForward(Curves::iterator curve) {
  deleteICurve(*curve, curve->begin());
  do curve->eraseFront();
  while (!curve->isEmpty() && !getIPoint(curve->front()));
  deleteCurveIfDegenerate(curve);
}

void MeshCurveTopology::trimCurveBackward(Curves::iterator curve) {
  deleteICurve(*curve, --curve->end());
  do curve->eraseBack();
  while (!curve->isEmpty() && !getIPoint(curve->back()));
  deleteCurveIfDegenerate(curve);
}

void MeshCurveTopology::trimInteriorEndPoints() {
  bool changed = true;
  while (changed) {  // what goes may free the ends of others
    changed = false;
    for (Curves::iterator next = m_curves.begin(); next != m_curves.end();) {
      const Curves::iterator curve = next++;
      if (isFreeEnd(curve->front()))
        trimCurveForward(curve);
      else if (isFreeEnd(curve->back()))
        trimCurveBackward(curve);
      else
        continue;
      changed = true;
    }
  }
}

// ---- Preparing curves

void MeshCurveTopology::convert(Curves& curves, const std::deque<TopoMeshCoord>& chain,
                                double tolerance) {
  for (const TopoMeshCoord& coord : chain)
    tolerance = std::max(leastTolerance(coord.evaluate()), tolerance);
  curves.append(Curve());
  Point last;
  TopoMeshCoord lastCoord;
  for (const TopoMeshCoord& coord : chain) {
    const Point p = new TopoMeshPoint(coord, tolerance);
    const bool isApart = last && !haveCommonFace(*last, *p);
    if (isApart) {
      if (const Point bridge = findBridge(*last, lastCoord, *p, coord, tolerance))
        curves.back().append(bridge);
      else
        curves.append(Curve());
    }
    if (!last || isApart || !repeats(*last, *p, tolerance)) curves.back().append(p);
    last = p;
    lastCoord = coord;
  }
}

void MeshCurveTopology::extend(Curves& curves, double tolerance) {
  tolerance = std::max(leastTolerance(curves), tolerance);
  kr::map<TopoMeshFace, std::vector<Point>> pointsOf;
  for (MeshCurveTopologyIterator it(curves); it.valid(); it.next()) {
    const Point& p = *it.getIterator();
    forEachFace(*p, [&](TopoMeshFace face) { pointsOf[face].push_back(p); });
  }
  const auto meetsAnother = [&](const Point& end) {
    return std::ranges::any_of(pointsOf[end->face()], [&](const Point& p) {
      return p != end && isClose(p, end, tolerance);
    });
  };
  SegmentsOfFaces segmentsIn = findSegments(curves);
  const double kHair = 3 * tolerance;  // beyond a curve on which an end lies, so that they cross
  const auto reachesAnother = [&](const Point& before, const Point& end) {
    const krLinear::Point from = before->position(), to = end->position();
    const krLinear::Point beyond = to + (to - from) * (kHair / distance(from, to));
    return std::ranges::any_of(segmentsIn[end->face()], [&](const auto& segment) {
      const Point &start = *segment.second, &next = *++Curve::iterator(segment.second);
      if (start == end || next == end) return false;
      const auto meeting = crossing(from, beyond, start->position(), next->position());
      return meeting && distance(*meeting, from) > tolerance;
    });
  };
  const auto extendEnd = [&](const Point& before, const Point& end) {
    if (end->type() != 2 || meetsAnother(end)) return;
    const double farthest =
        reachesAnother(before, end) ? kHair : std::numeric_limits<double>::max();
    extendSegment(before, end, farthest, tolerance);
  };
  for (Curve& curve : curves) {
    if (curve.size() < 2) continue;
    extendEnd(*++curve.begin(), curve.front());
    extendEnd(*-- --curve.end(), curve.back());
  }
  leadThroughEnds(curves, tolerance);
}

}  // namespace krGeom
