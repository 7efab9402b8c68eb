// The walk is that of Weiler and Atherton's polygon clipping, with the domain as the window. It
// takes n log n for n open bounds, and n^2 comparisons at most to find the twins on a seam.
#include "modeldefn/brepfit/side_chains.h"

#include <ranges>

#include "krLinear/operations.h"
#include "modeldefn/brepfit/geometry.h"
#include "nq/nq_curve.h"
#include "nq/nq_topo.h"

namespace krModelDefn::impl {
namespace {

using krLinear::epsilonTol;
using krLinear::Point;

constexpr char kFaceId[] = "    Face ID: #%d\n";
constexpr double kSameShare = 1e-6;  // of a side: what projections leave uncertain
constexpr int kSideBits[4] = {b_spline_surface::kLeastU, b_spline_surface::kLeastV,
                              b_spline_surface::kGreatestU, b_spline_surface::kGreatestV};

// A corner counts to the side that leaves it for a start, and to the one that arrives for an end.
int sideOfDomainEdge(int sides, bool isStart) {
  for (int i = 0; i < 4; ++i) {
    const int next = (i + 1) % 4;
    if (sides == kSideBits[i]) return i;
    if (sides == (kSideBits[i] | kSideBits[next])) return isStart ? next : i;
  }
  return -1;
}

double boundUVArea(const face_bound_info& bound) {
  constexpr int kGaussPoints = 5;
  double area = 0;
  for (const auto& uv : bound.uvCurves)
    area += nq_get_te_delta_area(krNQ::OwnedCurve(nq_crv_bs(uv->getSpline().toNQ())), kGaussPoints);
  return area;
}

// Whether two bounds pass the same edges, as the two rims of a whole torus do. The face lies on
// both sides of them, not between.
bool runOverSameEdges(const face_bound_info& a, const face_bound_info& b) {
  constexpr auto edgeOf = &oriented_edge_info::edgeInfo;
  return std::ranges::equal(a.orientedEdges, b.orientedEdges | std::views::reverse, {}, edgeOf,
                            edgeOf);
}

// Which of two bounds with the same two ends the walk meets first; nothing if both run one way.
std::optional<bool> orderByArea(const pointOnEdge& a, const pointOnEdge& b) {
  if (a.isCurveStart == b.isCurveStart) return {};
  const bool isFaceBetween =
      !runOverSameEdges(*a.bound, *b.bound) && boundUVArea(*a.bound) + boundUVArea(*b.bound) > 0;
  return isFaceBetween ? b.isCurveStart : a.isCurveStart;
}

// Says whether the stretches without a twin have left a closed shell open.
bool checkTwins(brep_fitter_impl& fitter, const side_chains& chains) {
  if (!fitter.isShellMeantClosed() || chains.getNumUntwinned() == 0) return false;
  report(1,
         "Error: an edge in a face in a closed shell is not twinned.  This is likely\n"
         "   the result of either bad input geometry or a problem in projecting the\n"
         "   3d edges into 2d.\n");
  return fitter.closedShellMarkedOpen = true;
}

bool findChains(side_chains& chains, const b_spline_surface& patch) {
  chains.addBoundEndPoints();
  if (!chains.buildSegmentChains(false)) return false;
  if (chains.getNumChains() <= 1 || patch.isUClosed() || patch.isVClosed()) return true;
  report(
      "Error: A face has topology which caused more than one counter-clockwise\n"
      "    outer boundary to be created, however the surface is not closed in U\n"
      "    or V.  This is an error, perhaps in the orientation of the original\n"
      "    geometry.  This face has failed.\n");
  return false;
}

}  // namespace

side_chains::side_chains(const face_ground& ground)
    : m_ground(ground), m_patch(*ground.info.surface) {
  for (int i = 0; i < 4; ++i) {
    domainSide& side = m_sides[i];
    side.sideIndex = i;
    side.fixesU = i % 2 == 0;
    side.ascending = i == 1 || i == 2;
    const parametric_domain fixed = domainOf(m_patch, !side.fixesU),
                            running = domainOf(m_patch, side.fixesU);
    side.fixedParam = i < 2 ? fixed.min() : fixed.max();
    running.get(side.lower, side.upper);
    side.closed = fixed.isClosed();
    side.singular = polesAt(m_patch, side.uvAt(running.mid()));
  }
}

void side_chains::addPointToSide(pointOnEdge& point, int sides, const Point& uv) {
  point.side = &m_sides[sideOfDomainEdge(sides, point.isCurveStart)];
  point.param = std::clamp(point.side->fixesU ? uv.y : uv.x, point.side->lower, point.side->upper);
  point.side->points.push_back(&point);
}

void side_chains::addBoundEndPoints() {
  for (face_bound_info& bound : m_ground.info.bounds) {
    if (!bound.isOpen()) continue;
    const Point from = startOf(*bound.uvCurves.front()), to = endOf(*bound.uvCurves.back());
    const int fromSides = sidesAt(m_patch, from), toSides = sidesAt(m_patch, to);
    if (!fromSides || !toSides) continue;
    pointOnEdge &start = m_points.emplace_back(), &end = m_points.emplace_back();
    start = {&bound, &end, true};
    end = {&bound, &start, false};
    addPointToSide(start, fromSides, from);
    addPointToSide(end, toSides, to);
    bound.consumed = true;
  }
}

// Whether a stays before b, which lies at the same place; nothing if that can't be told. Bounds
// don't cross, so it is so if a walk from b's other end meets a's other end before a itself.
std::optional<bool> side_chains::orderCoincidentPoints(const pointOnEdge& a,
                                                       const pointOnEdge& b) const {
  const pointOnEdge &pa = *a.partner, &pb = *b.partner;
  for (int step = 0; step < 5; ++step) {  // the first side is met twice
    const domainSide& side = m_sides[(pb.side->sideIndex + step) % 4];
    const auto along = [&](const pointOnEdge& p) { return side.ascending ? p.param : -p.param; };
    const auto isHere = [&](const pointOnEdge& p) {
      return p.side == &side && (step > 0 || along(p) >= along(pb) - epsilonTol);
    };
    if (!isHere(pa)) {
      if (isHere(a)) return false;
      continue;
    }
    const bool endsMeet =
        step == 0 && std::abs(pb.param - pa.param) < kSameShare * (side.upper - side.lower);
    if (endsMeet) return orderByArea(a, b);
    return !isHere(a) || along(pa) <= along(a);
  }
  return {};
}

bool side_chains::resolveCoincidentPoints(domainSide& side) const {
  for (std::size_t i = 1; i < side.points.size(); ++i) {
    pointOnEdge *&a = side.points[i - 1], *&b = side.points[i];
    if (!(std::abs(a->param - b->param) < kSameShare * (side.upper - side.lower))) continue;
    const std::optional<bool> stays =
        a->bound == b->bound ? !a->isCurveStart : orderCoincidentPoints(*a, *b);
    if (!stays) return false;
    if (!*stays) std::swap(a, b);
  }
  return true;
}

void side_chains::addSideCornerPoints(domainSide& side) {
  const auto cornerAt = [&](double param) {
    return &m_points.emplace_back(pointOnEdge{.param = param, .side = &side});
  };
  const double first = side.ascending ? side.lower : side.upper,
               last = side.ascending ? side.upper : side.lower;
  std::vector<pointOnEdge*>& points = side.points;
  if (points.empty() || std::abs(points.front()->param - first) >= epsilonTol)
    points.insert(points.begin(), cornerAt(first));
  if (std::abs(points.back()->param - last) >= epsilonTol) points.push_back(cornerAt(last));
  for (int i = 0; i < int(points.size()); ++i) points[i]->index = i;
}

pointOnEdge* side_chains::nextBoundaryPoint(const pointOnEdge& point) const {
  if (point.isCurveStart) return point.partner;
  const domainSide& side = *point.side;
  if (point.index + 1 < int(side.points.size())) return side.points[point.index + 1];
  return m_sides[(side.sideIndex + 1) % 4].points.front();
}

bool side_chains::walkChain(pointOnEdge* start) {
  segmentChain& chain = m_chains.emplace_back();
  pointOnEdge* point = start;
  do {
    if (std::exchange(point->visited, true)) return false;
    pointOnEdge* next = nextBoundaryPoint(*point);
    boundarySegment& segment = m_segments.emplace_back(boundarySegment{point, next});
    chain.push_back(&segment);
    if (segment.isSideSegment()) point->side->segments.push_back(&segment);
    point = next;
  } while (point != start);
  return true;
}

bool side_chains::buildSegmentChains(bool wholeDomain) {
  for (domainSide& side : m_sides) {
    std::ranges::stable_sort(side.points, {}, [&](const pointOnEdge* p) {
      return side.ascending ? p->param : -p->param;
    });
    if (!resolveCoincidentPoints(side)) return false;
    addSideCornerPoints(side);
  }
  for (const domainSide& side : m_sides)
    for (pointOnEdge* point : side.points)
      if (point->isCurveStart && !point->visited && !walkChain(point)) return false;
  pointOnEdge* corner = m_sides[0].points.front();
  return !wholeDomain || corner->visited || walkChain(corner);
}

// The one that is the same stretch in space, walked the other way.
const boundarySegment* side_chains::findOppositeSideSegment(const boundarySegment& segment) const {
  const domainSide& side = *segment.start->side;
  if (!side.closed) return nullptr;
  const double length = std::abs(segment.end->param - segment.start->param);
  const auto agree = [&](const pointOnEdge* own, const pointOnEdge* other) {
    if (std::abs(own->param - other->param) > length / 10) return false;
    const Point a = side.uvAt(own->param), b = side.uvAt(other->param);
    return distance(m_patch.evalPoint(a.x, a.y), m_patch.evalPoint(b.x, b.y)) <= m_ground.tolerance;
  };
  for (const boundarySegment* other : m_sides[(side.sideIndex + 2) % 4].segments)
    if (agree(segment.start, other->end) && agree(segment.end, other->start)) return other;
  return nullptr;
}

void side_chains::buildSideTEdge(boundarySegment& segment, nq_boundary* boundary) {
  const domainSide& side = *segment.start->side;
  const auto [low, high] = std::minmax(segment.start->param, segment.end->param);
  if (high - low < std::max(kSameShare * (side.upper - side.lower), NQ_tol_knot)) return;
  const Point from = side.uvAt(segment.start->param), to = side.uvAt(segment.end->param);

  nq_curve* inSpace = nullptr;
  nq_tedge* twin = nullptr;
  double range[] = {low, high};  // of the curve in space
  if (!side.singular) {
    const boundarySegment* opposite = findOppositeSideSegment(segment);
    m_untwinned += !opposite;
    m_ground.info.endless |=
        domainOf(*m_ground.info.face->getFaceGeometry(), !side.fixesU).isUnbounded();
    twin = opposite ? opposite->tedge : nullptr;
    if (twin) {
      nq_domain(nq_edge_of_te(twin), range);
    } else {
      const krNQ::OwnedSpline whole(
          nq_bs_srf_u_v(!side.fixesU, side.fixedParam, m_ground.kernelSurface, nullptr));
      nq_spline* part = nq_bs_trim(low, high, whole);
      nq_set_form_bs(part);
      inSpace = nq_crv_bs(part);
    }
  }
  const bool reversed = !side.singular && !side.ascending;
  nq_spline* uv = nq_bs_line_t2pt(reversed ? -range[1] : range[0], reversed ? -range[0] : range[1],
                                  &from.x, &to.x, 2);
  segment.tedge = appendTEdge(boundary, inSpace, uv, reversed, twin, m_ground.tolerance);
}

std::vector<owned_boundary> side_chains::buildBoundariesFromChains() {
  std::vector<owned_boundary> boundaries;
  for (const segmentChain& chain : m_chains) {
    const owned_boundary& boundary =
        boundaries.emplace_back(nq_bld_bnd(nullptr, nullptr, nullptr, 0, nullptr));
    for (boundarySegment* segment : chain) {
      if (segment->isCurveSegment()) addBoundTEdges(m_ground, *segment->start->bound, boundary);
      if (segment->isSideSegment()) buildSideTEdge(*segment, boundary);
    }
  }
  return boundaries;
}

std::vector<owned_boundary> orientOuterBoundaries(brep_fitter_impl& fitter,
                                                  const face_ground& ground) {
  const face* input = ground.info.face;
  std::vector<owned_boundary> boundaries;
  side_chains chains(ground);
  if (!findChains(chains, *ground.info.surface)) {
    ++fitter.badOuterBoundaryFaces, ++fitter.badFaces;
    report(
        "Error: A face has an outer boundary with invalid topology.  A\n"
        "    counter-clockwise boundary can not be created from it.\n"
        "    Using the entire surface domain as an outer boundary.\n");
    reportId(0, kFaceId, input);
    boundaries.push_back(createDomainBoundary(fitter, ground));
    return boundaries;
  }

  boundaries = chains.buildBoundariesFromChains();
  const bool isOriented = std::ranges::all_of(
      boundaries, [](const owned_boundary& boundary) { return nq_get_bnd_dir(boundary) == 1; });
  if (!isOriented) {
    report(1,
           "Error: the orientation of one of the outer boundaries can not be\n"
           "   determined.  This is probably an error in the input.\n");
    releaseBoundTwins(ground.info, boundaries);
    ++fitter.badOuterBoundaryFaces, ++fitter.badFaces;
  }
  if (checkTwins(fitter, chains) || !isOriented) reportId(0, kFaceId, input);
  return boundaries;
}

owned_boundary createDomainBoundary(brep_fitter_impl& fitter, const face_ground& ground) {
  side_chains chains(ground);
  chains.buildSegmentChains(true);
  owned_boundary boundary = std::move(chains.buildBoundariesFromChains().front());
  if (checkTwins(fitter, chains)) reportId(0, kFaceId, ground.info.face);
  return boundary;
}

}  // namespace krModelDefn::impl
