#include "modeldefn/curvenet/surfacing/CNetFace.h"

namespace krModeling {

using namespace nqv;
using namespace surfacing;

namespace {

// Looks among the sides, in their order, for an edge that ends at a point. That edge is made to
// start there and takes the place of the first. True when something changed.
bool placeEdge(CNetFace& face, const Vec& point, std::initializer_list<int> sides) {
  const int place = *sides.begin();
  for (int side : sides)
    for (CNetEnd end : kBothEnds) {
      if (!((face.Edge(side)->Eval(end).point - point).length() < NQ_tol_dist)) continue;
      if (end == CNetEnd::kEnd) face.Edge(side)->ReverseFlow();
      face.SwapEdges(side, place);
      return side != place || end == CNetEnd::kEnd;
    }
  return false;
}

}  // namespace

int CNetFace::ForceConsistentEdgeFlow() {
  for (CNetEdge* edge : m_edges) edge->ForceConsistentFlow();
  bool changed = placeEdge(*this, Edge(0)->Eval(CNetEnd::kStart).point, {3, 1, 2});
  changed |= placeEdge(*this, Edge(0)->Eval(CNetEnd::kEnd).point, {1, 2});
  changed |= placeEdge(*this, Edge(3)->Eval(CNetEnd::kEnd).point, {2});
  return changed ? -1 : 0;
}

void CNetFace::ReverseUV() {
  if (Edge(3)->IsDegenerate()) {  // it must stay side 3, so v is reversed instead
    SwapEdges(0, 2);
    Edge(1)->ReverseFlow();
    Edge(3)->ReverseFlow();
    return;
  }
  SwapEdges(0, 3);
  SwapEdges(1, 2);
  std::swap(m_fixedSpans[0], m_fixedSpans[1]);
}

bool CNetFace::AdjacentToFace(const CNetFace* face) const {
  for (const CNetEdge* edge : m_edges)
    for (const CNetNetworkSegment* segment : edge->SegmentList())
      if (segment->TwinEdge() && segment->TwinFace() == face) return true;
  return false;
}

// Faces are oriented alike when their loops run through the shared segment in opposite directions.
int CNetFace::CheckFaceOrientation(int side, int index, const std::vector<bool>& visited) const {
  const CNetNetworkSegment* segment = Edge(side)->Segment(index);
  const CNetFace* twin = segment->TwinFace();
  if (!twin || size_t(twin->Order()) >= visited.size() || !visited[twin->Order()]) return 0;
  const auto meeting = segment->CompareEndpoints(static_cast<CNetNetworkSegment*>(segment->Twin()));
  if (meeting == CNetNetworkSegment::kApart) return 1;
  const bool parallel =
      meeting == CNetNetworkSegment::kStartStart || meeting == CNetNetworkSegment::kEndEnd;
  const bool withOwnLoop = side < 2, withTwinLoop = twin->SideOf(segment->TwinEdge()) < 2;
  return parallel == (withOwnLoop != withTwinLoop) ? 1 : -1;
}

}  // namespace krModeling
