#include <algorithm>
#include <cmath>
#include <optional>

#include "geometry/space/TouchingBoxes.h"
#include "krLinear/operations.h"
#include "nq/nq_curve.h"
#include "nq/nq_topo.h"
#include "tessellation/PhaseTimer.h"
#include "tessellation/curve/SplineSampling.h"
#include "tessellation/stitch/AutoStitchImpl.h"

// Finds the open edges that run along each other. Each becomes a polyline; two whose boxes are near
// are projected onto each other, and match when both projections find a stretch. O(n log n).

namespace krTess {
namespace {

using krLinear::Range1d;

// Shares of a box's diagonal, so that small edges and faces are not swallowed by the tolerance. The
// first is what the polyline of a circle misses at the angle below. A strip between two faces that
// is wider than an eighth of its length stays open, and no face is drawn over a gap of a fifth of
// its own size.
constexpr double kFineShare = 1 / 500.0, kGapShare = 0.125, kFaceShare = 0.2;
constexpr double kNormalToleranceDegrees = 10;
// A stretch that covers less of an edge may be two edges that merely cross at a corner. It counts
// only when it is slender: no wider than kSlender times its length.
constexpr double kLeastFraction = 0.02, kSlender = 0.25;
constexpr double kIsoTolerance = 1e-8;

void setTolerances(AutoStitchImpl& stitcher) {
  double sum = 0;
  for (AutoStitchEdge& edge : stitcher.edges) {
    const double diagonal = boxDiagonal(edge.tedge);
    edge.fineTolerance = std::min(stitcher.tolerance, kFineShare * diagonal);
    edge.gapTolerance = kGapShare * diagonal;
    sum += edge.fineTolerance;
  }
  const double averageFineTolerance = sum / stitcher.edges.size();
  for (AutoStitchEdge& edge : stitcher.edges) {
    edge.chordalTolerance = std::min(edge.fineTolerance, averageFineTolerance);
    const bool small = edge.chordalTolerance < averageFineTolerance;
    edge.matchTolerance = (small ? 4 : 1) * edge.chordalTolerance;
  }
}

// Piece by piece: those of merged edges need not meet exactly, and then make no single spline.
void tessellate(AutoStitchEdge& edge) {
  TessellationProperties properties(TessellationProperties::kTessellationOn);
  properties.setIsAdaptive(true);
  properties.setChordalDeviation(edge.chordalTolerance);
  properties.setNormalTolerance(kNormalToleranceDegrees);

  std::vector<krGeom::Polyline::vertex> vertices;
  kr::vector<krLinear::Point> points;
  kr::vector<double> parameters, knots;
  kr::vector<int> multiplicities;
  for (const nq_spline* piece : nqi::Ring(edge.tedge->crv->first)) {
    if (!tesselate_spline_adaptive(krNQ::nqCompactSpline(piece), properties, points, parameters,
                                   knots, multiplicities))
      continue;
    for (int i = vertices.empty() ? 0 : 1; i < points.size(); ++i)
      vertices.push_back({points[i], parameters[i]});
  }
  edge.polyline.initialize(int(vertices.size()), vertices.data());
  edge.boxCache.initialize(edge.polyline);
  edge.length = edge.polyline.getLength();
}

// An edge, or a part of it.
struct Track {
  AutoStitchEdge& edge;
  const krGeom::Polyline& polyline;
  krGeom::PolylineBBoxCache& boxCache;
};

double widestGap(const AutoStitchEdge& a, const AutoStitchEdge& b, double tolerance) {
  return std::min(tolerance, std::max(a.gapTolerance, b.gapTolerance));
}

std::optional<AutoStitchProjection> project(const Track& from, const Track& onto,
                                            double tolerance) {
  AutoStitchEdge &a = from.edge, &b = onto.edge;
  AutoStitchProjection p;
  p.first = &a;
  p.second = &b;
  p.distanceTolerance = widestGap(a, b, tolerance);
  const double endTolerance = std::min({a.matchTolerance, b.matchTolerance, tolerance / 10});
  if (!krGeom::overlap(from.polyline, onto.polyline, onto.boxCache, p.distanceTolerance,
                       endTolerance, true, p.firstRange, p.secondRange, p.area, p.maxDistance,
                       p.length, p.reversed))
    return std::nullopt;
  if (p.length < std::min(a.chordalTolerance, b.chordalTolerance)) return std::nullopt;
  if (!std::isfinite(p.area / p.length)) return std::nullopt;  // it would spoil the order of scores
  const bool substantial = std::min(p.firstFraction(), p.secondFraction()) >= kLeastFraction;
  if (!substantial && p.maxDistance > kSlender * p.length) return std::nullopt;
  return p;
}

// The constant u (direction 0) or v (1) of an edge that runs along the other direction.
std::optional<double> isoValue(const nq_tedge* edge, int direction) {
  const nq_mmbox* box = nq_box(edge->pcrv);
  if (!box) return std::nullopt;
  const Range1d across(box->min[direction], box->max[direction]);
  const Range1d along(box->min[1 - direction], box->max[1 - direction]);
  if (across.size() < kIsoTolerance && kIsoTolerance <= along.size()) return across.mid();
  return std::nullopt;
}

// Do two edges of a face lie on opposite borders of its surface?
bool isSeam(const nq_tedge* a, const nq_tedge* b) {
  double domain[4];
  if (nq_domain(nq_face_of_te(a)->srf, domain) != 0) return false;
  for (const int direction : {0, 1}) {
    const std::optional<double> atA = isoValue(a, direction), atB = isoValue(b, direction);
    if (atA && atB && std::abs(std::min(*atA, *atB) - domain[direction]) < kIsoTolerance &&
        std::abs(std::max(*atA, *atB) - domain[direction + 2]) < kIsoTolerance)
      return true;
  }
  return false;
}

// Returns how many of the two projections exist.
int matchTracks(AutoStitchImpl& stitcher, const Track& a, const Track& b) {
  std::optional<AutoStitchProjection> there = project(a, b, stitcher.tolerance);
  const std::optional<AutoStitchProjection> back = project(b, a, stitcher.tolerance);
  if (there && back && (a.edge.face != b.edge.face || isSeam(a.edge.tedge, b.edge.tedge))) {
    there->firstRange.include(back->secondRange);
    there->secondRange.include(back->firstRange);
    there->score = there->area / there->length + back->area / back->length;
    stitcher.matches.push_back(*there);
  }
  return there.has_value() + back.has_value();
}

bool isClosed(const AutoStitchEdge& edge) {
  const krGeom::Polyline& line = edge.polyline;
  const int last = line.getNumVertices() - 1;
  return last > 1 &&
         distance(line.getVertex(0).point, line.getVertex(last).point) < edge.matchTolerance;
}

// Where a point lies on an edge, if it lies there and not at an end.
std::optional<double> placeInside(const AutoStitchEdge& edge, const krLinear::Point& point,
                                  double widest) {
  krLinear::Point foot;
  double gap;
  const double t = krGeom::PolylineProjectPt(edge.polyline).project(point, foot, gap);
  if (!(gap < widest)) return std::nullopt;
  const double before = edge.polyline.getLength(edge.polyline.getDomain().min, t);
  if (std::min(before, edge.length - before) < edge.matchTolerance) return std::nullopt;
  return t;
}

// Where an edge runs past both ends of another one, in rising order; none if it doesn't.
std::vector<double> passesEnds(const AutoStitchEdge& edge, const AutoStitchEdge& other,
                               double tolerance) {
  std::vector<double> places;
  const int last = other.polyline.getNumVertices() - 1;
  if (last < 1) return places;
  for (const int end : {0, last}) {
    const std::optional<double> place =
        placeInside(edge, other.polyline.getVertex(end).point, widestGap(edge, other, tolerance));
    if (!place) return {};
    places.push_back(*place);
    if (isClosed(other)) break;
  }
  std::ranges::sort(places);
  return places;
}

// Two edges share two stretches when one runs past the start of the other, which is closed, or when
// both are open and each runs past both ends of the other.
std::vector<double> cutsBetweenStretches(const AutoStitchEdge& edge, const AutoStitchEdge& other,
                                         double tolerance) {
  const std::vector<double> places = passesEnds(edge, other, tolerance);
  if (places.empty() || isClosed(other)) return places;
  if (isClosed(edge) || passesEnds(other, edge, tolerance).empty()) return {};
  return places;
}

krGeom::Polyline partOf(const krGeom::Polyline& whole, double from, double to) {
  std::vector<krGeom::Polyline::vertex> vertices{{whole.eval(from), from}};
  for (int i = 0; i < whole.getNumVertices(); ++i)
    if (const auto& vertex = whole.getVertex(i); from < vertex.t && vertex.t < to)
      vertices.push_back(vertex);
  vertices.push_back({whole.eval(to), to});
  return {int(vertices.size()), vertices.data()};
}

// A projection finds one stretch, so an edge that shares two with the other is matched in parts.
template <class Visit>
void forEachTrack(AutoStitchEdge& edge, const AutoStitchEdge& other, double tolerance,
                  const Visit& visit) {
  std::vector<double> cuts = cutsBetweenStretches(edge, other, tolerance);
  if (cuts.empty()) return visit(Track{edge, edge.polyline, edge.boxCache});
  const Range1d domain = edge.polyline.getDomain();
  cuts.push_back(domain.max);
  double start = domain.min;
  for (const double end : cuts) {
    const krGeom::Polyline part = partOf(edge.polyline, std::exchange(start, end), end);
    krGeom::PolylineBBoxCache boxCache(part);
    visit(Track{edge, part, boxCache});
  }
}

int matchPair(AutoStitchImpl& stitcher, AutoStitchEdge& a, AutoStitchEdge& b) {
  int numProjections = 0;
  forEachTrack(a, b, stitcher.tolerance, [&](const Track& onA) {
    forEachTrack(b, a, stitcher.tolerance,
                 [&](const Track& onB) { numProjections += matchTracks(stitcher, onA, onB); });
  });
  return numProjections;
}

// Edges whose boxes are within the tolerances of both their faces, in rising order.
std::vector<std::pair<int, int>> nearPairs(const AutoStitchImpl& stitcher) {
  std::vector<double> reach;
  std::vector<krLinear::Range3d> boxes;
  for (const AutoStitchEdge& edge : stitcher.edges) {
    reach.push_back(std::min(stitcher.tolerance, kFaceShare * boxDiagonal(edge.face->nqFace)));
    boxes.push_back(krGeom::grown(edge.polyline.getBoundingBox(), reach.back() / 2));
  }
  const auto boxOf = [&](int edge) { return stitcher.edges[edge].polyline.getBoundingBox(); };
  std::vector<std::pair<int, int>> pairs;
  krGeom::forEachTouchingPair(boxes, [&](int a, int b) {
    if (boxOf(a).intersects(boxOf(b), std::min(reach[a], reach[b]))) pairs.emplace_back(a, b);
  });
  std::ranges::sort(pairs);
  return pairs;
}

}  // namespace

void tessellateEdges(AutoStitchImpl& stitcher, krUtil::Progress& progress) {
  setTolerances(stitcher);
  for (AutoStitchEdge& edge : stitcher.edges) {
    tessellate(edge);
    progress.set(double(edge.index) / stitcher.edges.size());
  }
}

void buildEdgeMatrix(AutoStitchImpl& stitcher, krUtil::Progress& progress) {
  PhaseTimer timer(2);
  const std::vector<std::pair<int, int>> pairs = nearPairs(stitcher);
  const AutoStitchFace* face = nullptr;
  int matrixSize = 0;
  for (const auto& [a, b] : pairs) {
    if (stitcher.edges[a].face != face) progress.set(double(a) / stitcher.edges.size());
    face = stitcher.edges[a].face;
    matrixSize += matchPair(stitcher, stitcher.edges[a], stitcher.edges[b]);
  }
  timer.report("build edge/edge matrix with %d elements (%d tested): %s\n", matrixSize,
               2 * int(pairs.size()));
}

}  // namespace krTess
