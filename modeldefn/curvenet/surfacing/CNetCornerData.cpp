#include "modeldefn/curvenet/surfacing/CNetCornerData.h"

#include <cstdio>

#include "modeldefn/curvenet/surfacing/CNetVertex.h"
#include "modeldefn/curvenet/surfacing/QuinticPatch.h"

namespace krModeling {

using namespace nqv;
using namespace surfacing;

int CNetCornerData::DetermineCorner() {
  return m_corner = m_face->WhichCorner(m_vertex->Position());
}

int CNetCornerData::EvaluateCorner() {
  m_edges = m_face->EvalCornerEdges(m_corner);
  m_patch = evaluate(m_face->QuinticBezier(), kCornerU[m_corner], kCornerV[m_corner], 2);
  return 0;
}

int CNetCornerData::Adjacency(const CNetCornerData* other) const {
  constexpr double kSameEdge = 0.999;  // cosine of 2.6 degrees
  for (int i = 0; other && i < 2; ++i)
    if (DU(i) * other->DU(1 - i) > kSameEdge)
      return m_face->CornerAdjacencyAllowed(m_corner, i) ? i + 1 : 0;
  return 0;
}

CNetNetworkSegment* CNetCornerData::getEdgeSegment(int i) const {
  const auto [side, end] = kCornerSides[m_corner][i];
  const CNetEdge* edge = m_face->Edge(side);
  return edge->FinalContinuity() != 0 ? edge->FindSegment(end) : nullptr;
}

nq_surface* CNetCornerData::getContactSrf(int i) const {
  return CNetFace::GetTwinContactSurface(getEdgeSegment(i));
}

nq_surface* CNetCornerData::BuildRibbonSrf_at_Tvert(int i) const {
  const CNetNetworkSegment* segment = getEdgeSegment(i);
  const CNetFace* twin = segment ? segment->TwinFace() : nullptr;
  if (!twin) return nullptr;
  return twin->EdgeToRibbonSrf(twin->SideOf(segment->TwinEdge()), true, m_vertex->Position(),
                               unit(cross(DU(0), DU(1))));
}

void CNetCornerData::PrintDU() const {
  for (int i : {0, 1}) std::printf("DU[%d]=(%.4f,%.4f,%.4f)\n", i, DU(i).x, DU(i).y, DU(i).z);
}

int CNetCornerData::AlignScaleTwist() {
  for (const Vec& direction : {m_patch.Su, m_patch.Sv, DU(0), DU(1)})
    if (!(direction.length() >= NQ_tol_dist)) return -1;
  m_twistScale = inwardSign(kCornerU[m_corner]) * m_patch.Su.length() *
                 inwardSign(kCornerV[m_corner]) * m_patch.Sv.length();
  m_twist = m_patch.Suv / m_twistScale;
  return 0;
}

void CNetCornerData::FlattenEdge(int i, const Vec& normal) {
  constexpr double kSize = 1000;  // so large that the bend spreads over all of an ordinary segment
  constexpr auto kMode = CNetNetworkSegment::kAlongDirection;
  CNetNetworkSegment* segment = getEdgeSegment(i);
  if (!segment) return;
  const auto [side, end] = kCornerSides[m_corner][i];
  segment->Owner()->ContinuityAlert(CNetEdge::kVertexFlattened);
  segment->AdjustSegmentEnd(end, kMode, kSize, normal);
  m_face->Adjust_QuinticBezier_crn_P2(side, m_corner, kMode, normal);
  m_edges[i].second = across(m_edges[i].second, normal);
}

// Tangency needs only the part of the twist along the normal. The rest evens out the parameters,
// and is held back where curves that run unevenly would have it fold the face.
void CNetCornerData::AssignTwist() {
  // In widths of the face. The cross derivative changes by at most a quarter of the twist. With no
  // limit, the test ACurveThatRunsUnevenlyDoesNotFoldItsFaces finds a fold.
  constexpr double kMostSideways = 2;
  if (m_twistScale == 0) return;
  Vec change = m_twistScale * m_twist - m_patch.Suv;
  const Vec perpendicular = cross(m_patch.Su, m_patch.Sv);
  const Vec sideways = across(change, unit(perpendicular));
  const double width = perpendicular.length() / std::max(m_patch.Su.length(), m_patch.Sv.length());
  change -= std::max(sideways.length() - kMostSideways * width, 0.0) * unit(sideways);
  addTwist(m_face->QuinticBezier(), m_corner, change);
  m_patch.Suv += change;
}

}  // namespace krModeling
