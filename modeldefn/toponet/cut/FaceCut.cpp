#include "modeldefn/toponet/cut/FaceCut.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/convert/FaceRegion.h"
#include "modeldefn/toponet/core/AnnotationKinds.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/curves/SplitEdge.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point2, krLinear::Vector;

Point2 startOf(const SplineRef& uv) { return uvAt(*uv, domainOf(*uv).min); }
Point2 endOf(const SplineRef& uv) { return uvAt(*uv, domainOf(*uv).max); }

double sizeOf(const SplineRef& uv) {
  krLinear::Range3d box;
  uv->getBoundingBox(&box.min.x, &box.max.x);
  return distance(Point2(&box.min.x), Point2(&box.max.x));
}

// The chord from the start to where the curve first gets that far away.
Vector startChord(const SplineRef& uv, double length) {
  constexpr double kFirstShare = 1e-6;
  constexpr int kHalvings = 30;
  const krLinear::Range1d domain = domainOf(*uv);
  const Point2 start = startOf(uv);
  const auto chordTo = [&](double share) {
    return uvAt(*uv, std::lerp(domain.min, domain.max, share)) - start;
  };
  double high = kFirstShare;
  while (high < 1 && chordTo(high).length() < length) high = std::min(2 * high, 1.0);
  double low = high / 2;
  for (int i = 0; i < kHalvings; ++i) {
    const double middle = (low + high) / 2;
    (chordTo(middle).length() < length ? low : high) = middle;
  }
  const krLinear::Vector2 chord = chordTo(high);
  return {chord.x, chord.y, 0};
}

// Where a loop passes a vertex. At a pole or a seam it leaves elsewhere than it arrives.
struct Corner {
  Point2 nearestTo(const Point2& uv) const {
    if (seamJumpAfter(arriving) != krLinear::Vector2::zero)
      return distance(uv, arrival) < distance(uv, departure) ? arrival : departure;
    const krLinear::Point foot = krLinear::ParamLine(arrival, departure).projectBounded(uv, 0, 1);
    return {foot.x, foot.y};
  }

  // The angle from the way the loop leaves, through the face, to that of the curve; from 0 to 2 pi.
  // Where the two touch, it shows a little further on which lies inside. A curve may pass the
  // vertex at the tolerance, and must have left that behind.
  double angleTo(const SplineRef& uv) const {
    constexpr double kReach = 0.05, kMost = 0.5;  // of the smaller one
    const SplineRef leaving = arriving.nextLoopCoedge().paramCurve();
    if (!leaving) return 0;
    const double size = std::min(sizeOf(leaving), sizeOf(uv));
    const double beyondGap = 10 * distance(startOf(uv), departure);  // far more at a pole
    const double reach = std::max(kReach * size, beyondGap < kMost * size ? beyondGap : 0);
    const Vector along = startChord(leaving, reach);
    const Vector inwards = cross(Vector(0, 0, faceOf(arriving).reversed() ? -1 : 1), along);
    return unitCircleRotation(startChord(uv, reach).normalized(), along, inwards, true);
  }

  Coedge arriving;
  Point2 arrival, departure;
};

std::vector<Corner> cornersAt(Face face, Vertex vertex) {
  std::vector<Corner> corners;
  for (Coedge coedge : coedgesOf(face)) {
    const Coedge next = coedge.nextLoopCoedge();
    if (coedge.v2() != vertex && next.v1() != vertex) continue;
    Point2 foot;
    if (face.surface() && !(coedge.paramCurve() && next.paramCurve()))
      krNQ::closestPoint(*face.surface(), vertex.position(), foot);
    corners.push_back({coedge, coedge.paramCurve() ? endOf(coedge.paramCurve()) : foot,
                       next.paramCurve() ? startOf(next.paramCurve()) : foot});
  }
  return corners;
}

// The coedge before the corner that the parameter curve starts in: the nearest, and of several in
// one place that which the curve leaves into.
Coedge cornerFor(Face face, Vertex vertex, const SplineRef& uv) {
  constexpr double kSamePlace = 0.01;  // of the domain; the sides of a seam are all of it apart
  const std::vector<Corner> corners = cornersAt(face, vertex);
  if (corners.empty()) return {};
  if (corners.size() == 1 || !uv || !face.surface()) return corners[0].arriving;
  const Point2 start = startOf(uv), size = domainOf(*face.surface()).size();
  const auto rank = [&](const Corner& corner) {
    const krLinear::Vector2 gap = corner.nearestTo(start) - start;
    return std::pair(std::max(kSamePlace, std::hypot(gap.x / size.x, gap.y / size.y)),
                     corner.angleTo(uv));
  };
  return std::ranges::min(corners, {}, rank).arriving;
}

void makeFirst(Topology& topology, Loop loop) {
  const Face face = loop.face();
  while (face.firstLoop() != loop) topology.moveLoop(face.firstLoop(), face);
}

bool enclosesItsFace(Loop loop) {
  return !leadsAroundSurface(loop) &&
         computeFaceReversed(unrolledParamCurves(loop)) == loop.face().reversed();
}

kr::vector<Loop> holesOf(Face face) {
  kr::vector<Loop> loops = loopsOf(face);
  loops.erase(loops.begin());
  return loops;
}

// Moves the holes that lie in the new face to it.
void moveHoles(Topology& topology, const kr::vector<Loop>& holes, Face newFace) {
  const FaceRegion region(newFace);
  for (Loop loop : holes) {
    const SplineRef uv = loop.firstCoedge() ? loop.firstCoedge().paramCurve() : nullptr;
    if (uv && region.locate(uvAt(*uv, domainOf(*uv).mid()), 0) == Place::kInside)
      topology.moveLoop(loop, newFace);
  }
}

// Both faces' first loops are the halves of the one that was cut. When that was a hole or led
// around the surface, only one half encloses anything, and that is to be the new face's.
void shareOutLoops(Topology& topology, Face face, Face newFace) {
  const Loop staying = face.firstLoop();
  if (const Loop parted = newFace.firstLoop(); !enclosesItsFace(parted)) {
    topology.moveLoop(staying, newFace);
    topology.moveLoop(parted, face);
    makeFirst(topology, parted);
  }
  moveHoles(topology, holesOf(face), newFace);
}

// A parameter curve between the ends of two coedges, moved by whole periods to where these are. At
// a pole they may be anywhere.
SplineRef besideLoops(const SplineRef& uv, Coedge from, Coedge to) {
  const SurfaceRef surface = faceOf(from).surface();
  if (!uv || !surface) return uv;
  const krNQ::OwnedSurface kernel = kernelSurface(surface);
  for (const auto& [arriving, end] : {std::pair(to, endOf(uv)), {from, startOf(uv)}}) {
    const SplineRef before = arriving.paramCurve(), after = arriving.nextLoopCoedge().paramCurve();
    if (!before || !after || nq_q_srf_at_pole(&end.x, kernel)) continue;
    const Corner corner{arriving, endOf(before), startOf(after)};
    return translatedCopy(uv, periodsBetween(end, corner.nearestTo(end), *surface));
  }
  return uv;
}

void setCurves(Topology& topology, Edge edge, const FaceCut& cut, bool reversed) {
  SplineRef curve = cut.curve;
  if (curve && !edge.periodic()) curve = withEndsAt(curve, cut.from.position(), cut.to.position());
  setCurveWithEndPoints(topology, edge, curve, reversed);
  for (Coedge coedge : coedgesOf(edge))
    topology.setParamCurve(coedge, coedge.curveReversed() ? reversedCopy(cut.uv) : cut.uv);
}

// Where a parameter curve passes a value of u (dir 0) or v (1).
std::optional<double> crossingWith(double value, int dir, const krNQ::nqCompactSpline& uv) {
  constexpr int kHalvings = 50;
  krLinear::Range1d range = domainOf(uv);
  const auto isBeyond = [&](double t) { return uvAt(uv, t)[dir] > value; };
  const bool first = isBeyond(range.min);
  if (first == isBeyond(range.max)) return std::nullopt;
  for (int i = 0; i < kHalvings; ++i)
    (isBeyond(range.mid()) == first ? range.min : range.max) = range.mid();
  return range.mid();
}

// Of a loop around a closed surface, an edge that passes the seam gets a vertex there, and all
// parameter curves move into the domain.
void splitAtSeam(Topology& topology, Loop loop, double tolerance) {
  const SurfaceRef surface = loop.face().surface();
  const int dir = seamJumpAfter(findSeamJump(loop)).x == 0;
  const double low = domainOf(*surface).min[dir], high = domainOf(*surface).max[dir];
  for (Coedge coedge : coedgesOf(loop)) {
    const SplineRef uv = coedge.paramCurve();
    auto t = crossingWith(low, dir, *uv);
    if (!t) t = crossingWith(high, dir, *uv);
    if (!t) continue;
    const krLinear::Point seam = pointAt(*surface, uvAt(*uv, *t));
    Edge newEdge;
    if (std::min(distance(seam, coedge.v1().position()), distance(seam, coedge.v2().position())) >
        tolerance)
      splitEdge(topology, coedge.edge(), newEdge, seam);
  }
  for (Coedge coedge : coedgesOf(loop)) {
    const SplineRef uv = coedge.paramCurve();
    const double periods = std::floor((uvAt(*uv, domainOf(*uv).mid())[dir] - low) / (high - low));
    Vector into;
    into[dir] = -periods * (high - low);
    if (periods != 0) topology.setParamCurve(coedge, translatedCopy(uv, into));
  }
}

// A curve around the surface ends far from its start, and one through a pole doesn't.
bool isClosedOn(const SurfaceRef& surface, const SplineRef& uv) {
  constexpr double kGap = 1e-3;  // of its size
  const Point2 start = startOf(uv), end = endOf(uv);
  if (distance(start, end) <= kGap * sizeOf(uv)) return true;
  const Point2 halfWay((start.x + end.x) / 2, (start.y + end.y) / 2);
  return surface &&
         distance(pointAt(*surface, start), pointAt(*surface, halfWay)) < poleSizeOn(*surface);
}

}  // namespace

Edge cutFace(Topology& topology, Face face, const FaceCut& wanted, Face& newFace) {
  newFace = {};
  FaceCut cut = wanted;
  Coedge a = cornerFor(face, cut.from, cut.uv), b = cornerFor(face, cut.to, reversedCopy(cut.uv));
  if (!a || !b || a == b) return {};
  cut.uv = besideLoops(cut.uv, a, b);
  const bool reversed = cut.from == cut.to;
  if (reversed) std::swap(a, b);
  const bool hadHoles = !face.hasSingleLoop();
  Loop outer = face.firstLoop();

  Edge edge;
  if (a.loop() != b.loop()) {
    if (b.loop() == outer) outer = a.loop();
    edge = topology.connectLoops(a, b);
  } else {
    makeFirst(topology, a.loop());
    edge = topology.splitFace(face, a, b, newFace);
  }
  setCurves(topology, edge, cut, reversed);
  if (newFace && hadHoles && cut.uv) shareOutLoops(topology, face, newFace);
  if (outer.face() == face) makeFirst(topology, outer);
  return edge;
}

Edge cutLoop(Topology& topology, Face face, const FaceCut& cut, Face& newFace) {
  newFace = {};
  const bool isFree = cut.from && !cut.from.firstEdge();
  if (cut.from != cut.to || (!isFree && cornersAt(face, cut.from).empty()) || !cut.curve ||
      !cut.uv || !isClosedOn(face.surface(), cut.uv))
    return {};
  Annotator annotator(topology);
  const kr::vector<Loop> holes = holesOf(face);
  newFace = topology.allocFace(face.surface());
  topology.setFaceOrientation(newFace, face.reversed());
  const Edge edge = topology.allocEdge(cut.from, cut.to);
  const bool against = computeFaceReversed({cut.uv}) != face.reversed();
  topology.allocLoop(newFace, edge, against);
  topology.allocLoop(face, edge, !against);
  setCurves(topology, edge, cut, false);
  moveHoles(topology, holes, newFace);
  annotator.add(new SplitFaceAnnotation(face, newFace, edge, cut.from, cut.to));
  return edge;
}

Vertex openAtPole(Topology& topology, Loop loop, const FaceCut& cut) {
  const kr::vector<Coedge> round = coedgesOf(loop);
  const auto first = std::ranges::find(round, cut.from, &Coedge::v1);
  if (first == round.end()) return {};
  const Face face = loop.face();
  const auto startingAt = [&](const SplineRef& uv, const Point2& start) {
    return translatedCopy(uv, periodsBetween(startOf(uv), start, *face.surface()));
  };
  kr::vector<Edge> edges;
  kr::vector<bool> reversed;
  ParamCurves uvs;
  Point2 end = startOf(first->paramCurve());
  for (int i = 0; i < round.size(); ++i) {
    const Coedge coedge = round[(first - round.begin() + i) % round.size()];
    edges.append(coedge.edge());
    reversed.append(coedge.reversed());
    uvs.append(startingAt(coedge.paramCurve(), end));
    end = endOf(uvs.back());
  }
  const Point2 begin = startOf(uvs.front());
  const Vertex pole = topology.allocVertex(pointAt(*cut.curve, domainOf(*cut.curve).max));
  const Edge way = topology.allocEdge(cut.from, pole);
  setCurveWithEndPoints(topology, way, cut.curve, false);
  for (const bool back : {false, true}) {
    edges.append(way);
    reversed.append(back);
    const SplineRef uv = startingAt(cut.uv, back ? begin : end);
    uvs.append(back ? reversedCopy(uv) : uv);
  }
  const bool wasFirst = face.firstLoop() == loop;
  topology.deleteLoop(loop);
  const Loop opened = topology.allocLoop(face, edges, reversed);
  if (wasFirst) makeFirst(topology, opened);
  for (int i = 0; Coedge coedge : coedgesOf(opened)) topology.setParamCurve(coedge, uvs[i++]);
  return pole;
}

SplineRef paramLineBetween(Face face, Vertex from, Vertex to) {
  std::vector<std::pair<Point2, Point2>> ways;
  for (const Corner& a : cornersAt(face, from))
    for (const Corner& b : cornersAt(face, to)) {
      const Point2 start = a.nearestTo(b.arrival);
      ways.emplace_back(start, b.nearestTo(start));
    }
  if (ways.empty()) return {};
  const auto [start, end] =
      std::ranges::min(ways, {}, [](const auto& way) { return distance(way.first, way.second); });
  return paramLine(start, end);
}

bool isBand(Face face) {
  const kr::vector<Loop> loops = loopsOf(face);
  return loops.size() >= 2 && leadsAroundSurface(loops[0]) && leadsAroundSurface(loops[1]);
}

void closeSeam(Topology& topology, Face band, double tolerance) {
  if (!isBand(band)) return;
  for (Loop loop : {band.firstLoop(), band.firstLoop().next()})
    splitAtSeam(topology, loop, tolerance);
  const Coedge a = findSeamJump(band.firstLoop()), b = findSeamJump(band.firstLoop().next());
  const auto across = [](Coedge from, Coedge to) {
    return paramLine(endOf(from.paramCurve()), startOf(to.nextLoopCoedge().paramCurve()));
  };
  const SplineRef there = across(a, b), back = across(b, a);
  const SplineRef curve = imageOnSurface(there, band.surface(), tolerance);
  if (!curve) return;
  setCurveWithEndPoints(topology, topology.connectLoops(a, b), curve, false);
  topology.setParamCurve(a.nextLoopCoedge(), there);
  topology.setParamCurve(b.nextLoopCoedge(), back);
}

}  // namespace krModeling::CNetTopo
