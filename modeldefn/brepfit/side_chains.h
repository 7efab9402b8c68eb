#pragma once

#include <deque>
#include <optional>

#include "modeldefn/brepfit/tedges.h"

namespace krModelDefn::impl {

struct domainSide;

// An end of an open bound on a side of the domain, or a corner.
struct pointOnEdge {
  const face_bound_info* bound = nullptr;  // null for a corner
  pointOnEdge* partner = nullptr;          // the bound's other end
  bool isCurveStart = false;
  double param = 0;  // along the side
  domainSide* side = nullptr;
  int index = -1;  // among the side's points
  bool visited = false;
};

// A bound, a stretch of a side, or the step around a corner.
struct boundarySegment {
  const pointOnEdge *start, *end;
  nq_tedge* tedge = nullptr;  // of a stretch, once it is built

  bool isCurveSegment() const { return start->isCurveStart; }
  bool isSideSegment() const { return !isCurveSegment() && start->side == end->side; }
};

using segmentChain = std::vector<boundarySegment*>;

// The sides count counter-clockwise from that of the least u.
struct domainSide {
  int sideIndex;
  double fixedParam, lower, upper;
  bool fixesU;
  bool ascending;  // the counter-clockwise walk goes from `lower` to `upper`
  bool singular, closed;
  std::vector<pointOnEdge*> points;  // in walking order
  std::vector<boundarySegment*> segments;

  krLinear::Point uvAt(double param) const {
    return fixesU ? krLinear::Point(fixedParam, param, 0) : krLinear::Point(param, fixedParam, 0);
  }
};

// Closes the open bounds of a face into outer boundaries: from the end of one the walk goes
// counter-clockwise along the sides of the domain until another starts. For one use.
class side_chains {
 public:
  explicit side_chains(const face_ground& ground);

  // Marks as consumed the open bounds that it takes.
  void addBoundEndPoints();
  // With `wholeDomain` one chain starts at a corner. False if the bounds contradict each other.
  bool buildSegmentChains(bool wholeDomain);
  int getNumChains() const { return int(m_chains.size()); }

  // One boundary for each chain. Stretches on the two sides of a seam become twins.
  std::vector<owned_boundary> buildBoundariesFromChains();
  int getNumUntwinned() const { return m_untwinned; }  // stretches that are no poles

 private:
  void addPointToSide(pointOnEdge& point, int sides, const krLinear::Point& uv);
  bool resolveCoincidentPoints(domainSide& side) const;
  std::optional<bool> orderCoincidentPoints(const pointOnEdge& a, const pointOnEdge& b) const;
  void addSideCornerPoints(domainSide& side);
  pointOnEdge* nextBoundaryPoint(const pointOnEdge& point) const;
  bool walkChain(pointOnEdge* start);
  const boundarySegment* findOppositeSideSegment(const boundarySegment& segment) const;
  void buildSideTEdge(boundarySegment& segment, nq_boundary* boundary);

  const face_ground& m_ground;
  const b_spline_surface& m_patch;
  domainSide m_sides[4];
  std::deque<pointOnEdge> m_points;
  std::deque<boundarySegment> m_segments;
  std::vector<segmentChain> m_chains;
  int m_untwinned = 0;
};

// The outer boundaries that the face's open bounds make, if it has any. If they contradict each
// other, that is counted and reported, and the result is that of the whole domain or none.
std::vector<owned_boundary> orientOuterBoundaries(brep_fitter_impl& fitter,
                                                  const face_ground& ground);
// The boundary of the whole domain.
owned_boundary createDomainBoundary(brep_fitter_impl& fitter, const face_ground& ground);

}  // namespace krModelDefn::impl
