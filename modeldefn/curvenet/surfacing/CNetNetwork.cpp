// What the curves leave open at a patch's corners are its twists, the mixed derivatives there.
// Faces can be tangent to each other round a vertex only if their twists there fit together. So all
// faces get a first patch, then each vertex settles its twists, and only then the final surfaces
// are made, one after the other.

#include "modeldefn/curvenet/surfacing/CNetNetwork.h"

namespace krModeling {

using namespace nqv;

namespace {

using FaceList = kr::vector<CNetFace*>;

// The verdict of the first visited neighbour, 0 when there is none.
int orientationOf(const CNetFace& face, const std::vector<bool>& visited) {
  for (int side = 0; side < 4; ++side)
    for (int i = 0; i < face.Edge(side)->Segments(); ++i)
      if (const int verdict = face.CheckFaceOrientation(side, i, visited)) return verdict;
  return 0;
}

// Withdraws tangency from the edges for which a test holds; true when there were any.
template <class Test>
bool withdrawTangency(const FaceList& faces, CNetEdge::Alert alert, Test test) {
  bool any = false;
  for (CNetFace* face : faces)
    for (int side = 0; side < 4; ++side) {
      CNetEdge* edge = face->Edge(side);
      if (edge->FinalContinuity() == 0 || !test(*face, side)) continue;
      edge->FinalContinuity(0);
      edge->ContinuityAlert(alert);
      // The edge's curves need not be bent any more, and the new alert would not tell that they
      // are.
      for (CNetNetworkSegment* segment : edge->SegmentList()) segment->CancelAdjustedEnd();
      any = true;
    }
  return any;
}

// A test of segments as a test of sides.
auto forAnySegment(bool (CNetFace::*test)(int side, int segment) const) {
  return [test](const CNetFace& face, int side) {
    for (int i = 0; i < face.Edge(side)->Segments(); ++i)
      if ((face.*test)(side, i)) return true;
    return false;
  };
}

bool hasNoNeighbour(const CNetFace& face, int side) {
  return std::ranges::none_of(face.Edge(side)->SegmentList(), [](const CNetEdgeSegment* segment) {
    return CNetFace::TwinContactSurfaceExists(segment) ||
           CNetFace::TwinQuinticBezierExists(segment);
  });
}

// Withdraws the tangency of edges until no tangent edge has a twin that is not.
bool withdrawFromTwins(const FaceList& faces, CNetEdge::Alert alert) {
  bool any = false;
  while (withdrawTangency(faces, alert, forAnySegment(&CNetFace::Detect_segG1_twinSegG0)))
    any = true;
  return any;
}

}  // namespace

void CNetNetwork::SwapFaces(int i, int j) {
  const int orderI = m_faces[i]->Order(), orderJ = m_faces[j]->Order();
  std::swap(m_faces[i], m_faces[j]);
  m_faces[i]->Order(orderI);
  m_faces[j]->Order(orderJ);
}

double CNetNetwork::diagonal() const {
  if (m_vertices.isEmpty()) return 1;
  Vec low = m_vertices[0]->Position(), high = low;
  for (const CNetVertex* vertex : m_vertices)
    for (int c = 0; c < 3; ++c) {
      low[c] = std::min(low[c], vertex->Position()[c]);
      high[c] = std::max(high[c], vertex->Position()[c]);
    }
  return (high - low).length();
}

void CNetNetwork::SortFacesByComplexity() {
  constexpr double kLastClass = 1e9;
  const int count = Faces();
  // Complexities count as equal within a fifth of the curvature of a face's share of the diagonal.
  const double classesPerCurvature = 5 * diagonal() / std::max(count, 1);
  std::vector<int> classes;
  for (const CNetFace* face : m_faces) {
    if (face->Quadrified()) {
      classes.push_back(int(kLastClass) + 1);
      continue;
    }
    const double rank = face->AssignComplexityNum() * classesPerCurvature + 0.5;
    classes.push_back(int(std::fmin(rank, kLastClass)));
  }
  for (int i = 0; i < count; ++i)
    for (int j = i + 1; j < count; ++j)
      if (classes[i] > classes[j]) {
        SwapFaces(i, j);
        std::swap(classes[i], classes[j]);
      }
  for (int first = 0, end; first < count; first = end) {
    end = int(std::ranges::upper_bound(classes, classes[first]) - classes.begin());
    spreadRun(first, end);
  }
}

// Among faces of one class, three or two that are no neighbours go to the front.
void CNetNetwork::spreadRun(int first, int end) {
  const auto apart = [&](int a, int b) { return !m_faces[a]->AdjacentToFace(m_faces[b]); };
  const auto bringForward = [&](std::initializer_list<int> places) {
    for (int place : places) SwapFaces(place, first++);
  };
  for (int a = first; end - first > 4 && a < end; ++a)
    for (int b = a + 1; b < end; ++b)
      for (int c = b + 1; c < end && apart(a, b); ++c)
        if (apart(a, c) && apart(b, c)) return bringForward({a, b, c});
  for (int a = first; end - first > 2 && a < end; ++a)
    for (int b = a + 1; b < end; ++b)
      if (apart(a, b)) return bringForward({a, b});
}

// Each part that hangs together follows its first face. True when faces were turned round.
bool CNetNetwork::orientFaces() {
  std::vector<bool> visited(Faces());
  bool turned = false;
  for (CNetFace* seed : m_faces) {
    if (visited[seed->Order()]) continue;
    visited[seed->Order()] = true;
    std::vector<const CNetFace*> reached{seed};
    for (size_t i = 0; i < reached.size(); ++i)
      for (const CNetEdge* edge : reached[i]->EdgeList())
        for (const CNetNetworkSegment* segment : edge->SegmentList()) {
          CNetFace* face = segment->TwinFace();
          if (!face || size_t(face->Order()) >= visited.size() || visited[face->Order()]) continue;
          if (orientationOf(*face, visited) == -1) {
            face->ReverseUV();
            turned = true;
          }
          visited[face->Order()] = true;
          reached.push_back(face);
        }
  }
  return turned;
}

int CNetNetwork::VerifyConsistentFaces() {
  bool disordered = false;
  for (int i = 0; i < Faces(); ++i) {
    m_faces[i]->Order(i);
    for (CNetEdge* edge : m_faces[i]->EdgeList()) disordered |= edge->ForceConsistentFlow() != 0;
    disordered |= m_faces[i]->ForceConsistentEdgeFlow() != 0;
  }
  return (disordered ? -1 : 0) + (orientFaces() ? -2 : 0);
}

void CNetNetwork::ComputeQuinticBeziers() {
  for (CNetFace* face : m_faces) face->ComputeQuinticBezier();
}

void CNetNetwork::AssignTwists() {
  for (CNetVertex* vertex : m_vertices) vertex->AssignTwist();
}

int CNetNetwork::VerifyNetworkContinuity() {
  bool any = withdrawTangency(m_faces, CNetEdge::kNoNeighbour, hasNoNeighbour);
  any |= withdrawFromTwins(m_faces, CNetEdge::kTwinNotTangent);
  any |= withdrawTangency(m_faces, CNetEdge::kNormalsDisagree,
                          forAnySegment(&CNetFace::Detect_vertex_N_error));
  withdrawFromTwins(m_faces, CNetEdge::kNormalsDisagree);
  return any ? -1 : 0;
}

void CNetNetwork::ComputeFinalSurfaces() {
  for (CNetFace* face : m_faces) face->ComputeFinalSurface();
  for (const CNetFace* face : m_faces)
    for (const CNetEdge* edge : face->EdgeList())
      for (CNetNetworkSegment* segment : edge->SegmentList()) segment->CancelAdjustedEnd();
}

void CNetNetworkDeleter::operator()(CNetNetwork* network) const {
  std::vector<const CNetEdgeSegment*> segments;  // they are asked for their twins before any goes
  for (const CNetFace* face : network->FaceList())
    for (const CNetEdge* edge : face->EdgeList())
      for (const CNetNetworkSegment* segment : edge->SegmentList()) {
        segments.push_back(segment);
        if (segment->Twin() && !segment->TwinEdge()) segments.push_back(segment->Twin());
      }
  for (const CNetEdgeSegment* segment : segments) delete segment;
  for (const CNetFace* face : network->FaceList()) {
    for (const CNetEdge* edge : face->EdgeList()) delete edge;
    delete face;
  }
  for (int i = 0; i < network->Vertices(); ++i) delete network->Vertex(i);
  delete network;
}

}  // namespace krModeling
