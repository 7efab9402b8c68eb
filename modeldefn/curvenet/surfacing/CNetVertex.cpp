/*
 * Finds twists at a vertex with which the quintic patches round it can be tangent to each other.
 * The corners of the faces are collected, linked into chains across tangent edges, solved as an
 * open or closed fan and written back to the patches. The chains point into the list of corners,
 * and a mark on each corner keeps it from being taken twice. The patches must exist before this
 * runs, since a face without one is passed over.
 */
#include "modeldefn/curvenet/surfacing/CNetVertex.h"

#include "modeldefn/curvenet/surfacing/CNetCornerData.h"
#include "modeldefn/curvenet/surfacing/TwinSurfaces.h"
#include "modeldefn/curvenet/surfacing/VertexTwists.h"

namespace krModeling {

using namespace nqv;
using namespace surfacing;

namespace {

using Chain = kr::vector<CNetCornerData*>;

// The corners that lie at the vertex and have a twist, by the order of their faces.
std::vector<CNetCornerData> cornersAt(const CNetVertex& vertex, kr::vector<CNetFace*> faces) {
  // Sorting by Order makes the result independent of the sequence in which the faces were added to
  // the vertex.
  std::ranges::stable_sort(faces, {}, [](const CNetFace* face) { return face->Order(); });
  std::vector<CNetCornerData> corners;
  for (CNetFace* face : faces) {
    if (!face->QuinticBezier()) continue;
    CNetCornerData corner(face, &vertex);
    const Vec point = face->EvalCornerPoint(corner.DetermineCorner());
    // A face that touches the vertex only in mid-side has its corner elsewhere and takes no part
    // in the fan.
    if ((point - vertex.Position()).length() > 10 * NQ_tol_dist) continue;
    corner.EvaluateCorner();
    if (corner.AlignScaleTwist() == 0) corners.push_back(corner);
  }
  return corners;
}

// The corners not yet taken that hang together with the first one across tangent edges.
Chain chainFrom(CNetCornerData& first, std::vector<CNetCornerData>& corners) {
  Chain chain{&first};
  first.Ordered(true);
  // Passes over the corners go on until one adds nothing, since a corner may fit only after
  // another was linked. If sizes go 1, 3, 3, the second pass finds no more and the loop ends.
  for (int before = 0; std::exchange(before, chain.size()) < chain.size();)
    for (CNetCornerData& corner : corners) {
      if (corner.Ordered()) continue;
      if (chain.back()->Adjacency(&corner) == 2)
        chain.append(&corner);
      else if (chain.front()->Adjacency(&corner) == 1)
        chain.insert(chain.begin(), &corner);
      else
        continue;
      corner.Ordered(true);
    }
  return chain;
}

TwistFan fanOf(const Chain& chain, bool closed) {
  TwistFan fan;
  for (CNetCornerData* corner : chain) {
    fan.edges.push_back({corner->DU(0), corner->DDU(0)});
    fan.twists.push_back(corner->Twist());
    fan.weights.push_back(corner->cornerDerivsSize());
  }
  // An open fan of three corners has four edges, so the last corner also gives its edge 1. In a
  // closed fan that edge is the first corner's edge 0.
  if (!closed) fan.edges.push_back({chain.back()->DU(1), chain.back()->DDU(1)});
  const auto order = [](const CNetCornerData* corner) { return corner->Face()->Order(); };
  fan.reference = int(std::ranges::min_element(chain, {}, order) - chain.begin());
  return fan;
}

void storeTwists(const TwistFan& fan, const Chain& chain) {
  for (int k = 0; k < chain.size(); ++k) chain[k]->Twist() = fan.twists[k];
}

// The twist with which a corner's normal turns along its edge i as that of the contact surface.
std::optional<Vec> contactTwist(const CNetCornerData& corner, int i) {
  const nq_surface* surface = corner.getContactSrf(i);
  if (!surface) return {};
  const auto [u, v] = footOn(surface, corner.Vertex()->Position());
  const SurfacePoint at = evaluate(surface, u, v, 2);
  const Vec along = corner.DU(i), other = corner.DU(1 - i);
  const auto partials = CNetFace::calcSrfN_Nu_Nv(at);
  const auto velocity = decompose(at.Su, at.Sv, along);
  if (!partials || partials->atPole || !velocity) return {};

  const Vec normal = unit(cross(corner.DU(0), corner.DU(1)));
  Vec turning = velocity->a * partials->u + velocity->b * partials->v;
  // The contact surface may face the other way; its turning must refer to the corner's own normal.
  if (partials->normal * normal < 0) turning.reverse();
  // Where the edge lies in the contact surface, the bracket is 0, because the normal stays
  // perpendicular to the edge all along it. What remains is -turning * other, the twist's part
  // along the normal.
  return ((turning * along + normal * corner.DDU(i)) * (along * other) - turning * other) * normal;
}

}  // namespace

void CNetVertex::AddFace(CNetFace* face) {
  if (std::ranges::find(m_faces, face) == m_faces.end()) m_faces.append(face);
}

int CNetVertex::AssignTwist() {
  if (Faces() == 1 && m_isDegenerate) return 0;
  std::vector<CNetCornerData> corners = cornersAt(*this, m_faces);
  int result = 0;
  for (CNetCornerData& first : corners) {
    if (first.Ordered()) continue;
    Chain chain = chainFrom(first, corners);
    const bool closed = chain.front()->Adjacency(chain.back()) == 1;
    if ((closed ? CalculateLoopTwists(chain) : CalculateTwists(chain)) == -1) result = -1;
    // The twists are written back even if a chain failed; the failure only shows in the result,
    // and the other chains are still solved.
    for (CNetCornerData* corner : chain) corner->AssignTwist();
  }
  return result;
}

int CNetVertex::CalculateTwists(Chain& chain) {
  if (chain.isEmpty()) return -1;
  TwistFan fan = fanOf(chain, false);
  const bool solved =
      solveOpenFan(fan, contactTwist(*chain.front(), 0), contactTwist(*chain.back(), 1));
  storeTwists(fan, chain);
  return solved ? chain.size() : -1;
}

int CNetVertex::CalculateLoopTwists(Chain& chain) {
  if (chain.isEmpty()) return -1;
  TwistFan fan = fanOf(chain, true);
  const LoopResult result = solveClosedFan(fan);
  storeTwists(fan, chain);
  // Flattening follows storeTwists and still counts as success. It uses one normal for the whole
  // loop, so both faces at an edge are treated alike.
  if (result == LoopResult::kNeedsFlatEdges) {
    const Vec normal = unit(cross(chain[0]->DU(0), chain[0]->DU(1)));
    for (CNetCornerData* corner : chain)
      for (int i : {0, 1}) corner->FlattenEdge(i, normal);
  }
  return result == LoopResult::kFailed ? -1 : chain.size();
}

}  // namespace krModeling
