/*
 * Collects vertex and face infos, cuts curves where a vertex is put in, and turns the four-sided
 * faces into a network of faces, edges and segments. Splitting and cutting must come before
 * BuildNetwork, because the network gets copies of the curves and later cuts do not reach it.
 * Segments find their twins by sharing one spline pointer, so a cut has to give the same pieces to
 * every face that uses the curve.
 */
#include "modeldefn/curvenet/surfacing/CNetInterface.h"

#include <unordered_set>

#include "modeldefn/curvenet/surfacing/CNetNetwork.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

namespace krModeling {

using namespace nqv;

namespace {

// Other faces are not checked, as no network face is made of them. An unlisted vertex must be
// refused here, because addSegment would look it up and call AddFace on a null pointer.
bool isComplete(const CNetInterface& infos) {
  const std::unordered_set<const CNetVertexInfo*> listed(infos.VertexList().begin(),
                                                         infos.VertexList().end());
  const auto isUsable = [&](const CNetSegmentInfo* segment) {
    return segment->Spline() && segment->Spline()->dim == 3 && listed.contains(segment->V1()) &&
           listed.contains(segment->V2());
  };
  return std::ranges::all_of(infos.FaceList(), [&](const CNetFaceInfo* face) {
    return face->Edges() != 4 || std::ranges::all_of(face->SegmentList(), isUsable);
  });
}

class NetworkMaker {
 public:
  NetworkMaker(CNetInterface& infos, const CNetInfoStore* store) : m_infos(infos), m_store(store) {}

  CNetNetwork* make() {
    for (const CNetVertexInfo* info : m_infos.VertexList())
      m_network->AddVertex(m_vertices[info] = new CNetVertex(info->Position()));
    for (CNetFaceInfo* info : m_infos.FaceList())
      if (info->Edges() == 4) addFace(info);
    return m_network.release();
  }

 private:
  void addFace(CNetFaceInfo* info) {
    auto* face = new CNetFace(info, m_store);
    m_network->AddFace(face);
    face->Quadrified(info->Quadrified());
    for (int side = 0; side < 4; ++side) {
      auto* edge = new CNetEdge;
      face->AddEdge(edge);
      // Opposite sides run the same way across the face, so sides 2 and 3 go against the loop:
      // segments a, b of side 2 are added as b, a.
      const bool againstLoop = side >= 2;
      CNetSegmentInfoList segments = info->Edge(side);
      if (againstLoop) std::ranges::reverse(segments);
      // The tip lies at the first vertex of side 0, which must therefore have a segment itself.
      if (segments.isEmpty()) addTip(*edge, info->Edge(0).front()->V1()->Position());
      for (const CNetSegmentInfo* segment : segments) addSegment(*edge, *segment, againstLoop);
      edge->Reparameterise01();
    }
  }

  // A side without length is fitted as any other, so that the lines of a cone start there straight.
  static void addTip(CNetEdge& edge, const Vec& point) {
    edge.AddSegment(new CNetNetworkSegment(surfacing::bezierOf({point, point}).release()));
  }

  void addSegment(CNetEdge& edge, const CNetSegmentInfo& info, bool againstLoop) {
    auto* segment = new CNetNetworkSegment(nq_copy(info.Spline()));
    edge.AddSegment(segment);
    // Two turns cancel out: a curve that already runs against the loop stays as it is on sides 2
    // and 3. Only the copy is turned, so the info's curve keeps its direction.
    if (info.RevSpline() != againstLoop) segment->ReverseFlow();
    m_vertices[info.V1()]->AddFace(edge.Owner());
    m_vertices[info.V2()]->AddFace(edge.Owner());
    // A second build from the same infos replaces these entries, so a lookup then gives the newer
    // network's segment.
    m_infos.MapPointer(&info, segment);

    if (CNetEdgeSegment* twin = twinFor(info, segment)) {
      segment->Twin(twin);
      twin->Twin(segment);
    }
    // Continuity belongs to the whole edge. One segment that asks for tangency sets it for all
    // others on its side and on the twin's, and a segment with 0 does not take it back.
    if (info.Continuity() == 0) return;
    edge.FinalContinuity(info.Continuity());
    if (CNetEdge* other = segment->TwinEdge()) other->FinalContinuity(info.Continuity());
  }

  // Null when the segment is the first on its curve, or a third one.
  CNetEdgeSegment* twinFor(const CNetSegmentInfo& info, CNetNetworkSegment* segment) {
    if (info.ContactSurface()) return new CNetContactSegment(info.ContactSurface());
    // If three faces share a spline, the first one's segment is entered, the second's gets it as
    // twin, and the third's finds it taken.
    CNetNetworkSegment* first = m_firstOnCurve.emplace(info.Spline(), segment).first->second;
    return first != segment && !first->Twin() ? first : nullptr;
  }

  CNetInterface& m_infos;
  const CNetInfoStore* m_store;
  OwnedNetwork m_network{new CNetNetwork};
  std::unordered_map<const CNetVertexInfo*, CNetVertex*> m_vertices;
  std::unordered_map<const nq_spline*, CNetNetworkSegment*> m_firstOnCurve;
};

}  // namespace

void CNetInterface::AddVertex(CNetVertexInfo* vertex) {
  m_vertices.append(vertex);
  for (nq_spline* spline : vertex->SplineList()) ReferenceSpline(spline);
}

CNetVertexInfo* CNetInterface::AddVertex(CNetVertexInfo vertex) {
  // A deque does not move its elements as it grows, so the pointers handed out stay valid.
  AddVertex(&m_store->vertices.emplace_back(std::move(vertex)));
  return m_vertices.back();
}

CNetFaceInfo* CNetInterface::AddFace(CNetFaceInfo face) {
  AddFace(&m_store->faces.emplace_back(std::move(face)));
  return m_faces.back();
}

nq_spline* CNetInterface::KeepSpline(krNQ::NQSharedHandle<nq_spline> spline) {
  return m_store->splines.emplace_back(std::move(spline)).get();
}

void* CNetInterface::PointerLookup(const void* key) const {
  const auto found = m_pointers.find(key);
  return found == m_pointers.end() ? nullptr : found->second;
}

void CNetInterface::MakeG1Edges() {
  for (CNetFaceInfo* face : m_faces) face->MakeG1Edges(m_distTolerance, m_angTolerance);
}

void CNetInterface::FindAndSplitNSidedFaces() {
  // The count is taken beforehand, so that faces appended while splitting are not split in their
  // turn.
  for (int i = 0, count = m_faces.size(); i < count; ++i) m_faces[i]->Quadrify(this);
}

bool CNetInterface::InsertVertex(CNetSegmentInfo* segment, CNetVertexInfo* vertex) {
  nq_spline* whole = segment->Spline();
  const Interval domain = domainOf(whole);
  constexpr double kShortestSpan = 1e-7;  // of the domain; a shorter one has no shape but rounding
  double t = closestParameter(whole, vertex->Position());
  // Moves the cut onto a knot that is very near: on a domain from 0 to 2, one closer than
  // 0.0000002.
  for (double knot : breaksOf(whole))
    if (std::abs(knot - t) < kShortestSpan * domain.length()) t = knot;
  OwnedSpline first(nq_bs_trim(domain.t0, t, whole)), second(nq_bs_trim(t, domain.t1, whole));
  // Both pieces must exist before anything is changed, so a failed cut leaves all infos as they
  // were.
  if (!first || !second) return false;

  CNetVertexInfo *a = segment->V1(), *b = segment->V2();
  const Vec start = pointAt(whole, domain.t0);
  // The curve may run from b to a; the swap makes the first piece the one that touches a.
  if ((start - b->Position()).length2() < (start - a->Position()).length2())
    std::swap(first, second);
  const CNetFaceInfo::Cut cut{
      whole, a, vertex, b, KeepSpline(first.release()), KeepSpline(second.release())};
  a->ReplaceSpline(whole, cut.splineA);
  b->ReplaceSpline(whole, cut.splineB);
  for (nq_spline* piece : {cut.splineA, cut.splineB}) {
    // This does not list the vertex. Unless AddVertex is called for it too, BuildNetwork returns
    // null once a four-sided face uses it.
    vertex->AddSpline(piece);
    ReferenceSpline(piece);
  }
  for (CNetFaceInfo* face : m_faces) face->ReplaceSegment(cut);
  return true;
}

CNetNetwork* CNetInterface::BuildNetwork() {
  if (!isComplete(*this)) return nullptr;
  CNetFace::SetTolerances(m_distTolerance, m_angTolerance);
  return NetworkMaker(*this, m_store.get()).make();
}

}  // namespace krModeling
