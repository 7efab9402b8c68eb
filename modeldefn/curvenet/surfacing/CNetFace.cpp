/*
 * Gives a face its tolerances, edges and corner values, and tells what lies across its sides. All
 * four edges must be added before the sides and corners are asked about. Corner normals come from
 * the quintic patch, and the answers about twins change as the neighbours get their patches and
 * final surfaces. CNetNetwork uses the Detect tests to decide which edges lose their tangency.
 */
#include "modeldefn/curvenet/surfacing/CNetFace.h"

#include "modeldefn/curvenet/surfacing/NormalCurves.h"
#include "modeldefn/curvenet/surfacing/TwinSurfaces.h"

namespace krModeling {

using namespace nqv;
using namespace surfacing;

double CNetFace::smTolEd = 0.01;
double CNetFace::smTolG0 = 0.001;
double CNetFace::smTolG1 = 0.001745;  // 0.1 degree
double CNetFace::smTolG2 = 0.001;

void CNetFace::SetTolerances(double dist, double ang) {
  smTolEd = smTolG0 = dist;
  smTolG1 = smTolG2 = ang;
}

void CNetFace::GetTolerances(double* ed, double* g0, double* g1, double* g2) {
  *ed = smTolEd;
  *g0 = smTolG0;
  *g1 = smTolG1;
  *g2 = smTolG2;
}

int CNetFace::SideOf(const CNetEdge* edge) const {
  const auto found = std::ranges::find(m_edges, edge);
  return found == m_edges.end() ? 0 : int(found - m_edges.begin());
}

// The order of the calls numbers the sides, because Edge indexes this list.
void CNetFace::AddEdge(CNetEdge* edge) {
  m_edges.append(edge);
  edge->Owner(this);
}

int CNetFace::WhichCorner(const Vec& point) const {
  return std::ranges::min({0, 1, 2, 3}, {}, [&](int corner) {
    return (pointAt(m_quintic, kCornerU[corner], kCornerV[corner]) - point).length2();
  });
}

Vec CNetFace::EvalCornerPoint(int corner) const {
  const auto [side, end] = kCornerSides[corner][corner == 1 || corner == 2];
  return Edge(side)->Eval(end).point;
}

std::array<CNetCurvePoint, 2> CNetFace::EvalCornerEdges(int corner) const {
  std::array<CNetCurvePoint, 2> edges;
  for (int which : {0, 1}) {
    const auto [side, end] = kCornerSides[corner][which];
    const auto [point, first, second] = Edge(side)->Eval(end);
    edges[which].point = point;
    // Going to unit speed divides the first derivative by the speed and the second by its square:
    // at speed 2, a first of (2, 0, 0) becomes (1, 0, 0) and a second of (0, 8, 0) becomes (0, 2,
    // 0). A side without speed here, such as a tip, yields its point only.
    if (const double speed = first.length(); speed > NQ_tol_mach10)
      edges[which] = {point, first / speed, second / (speed * speed)};
  }
  return edges;
}

bool CNetFace::CornerAdjacencyAllowed(int corner, int which) const {
  if (corner < 0 || corner > 3 || which < 0 || which > 1) return false;
  const auto [side, end] = kCornerSides[corner][which];
  return Edge(side)->FinalContinuity() > 0 && TwinQuinticBezierExists(Edge(side)->FindSegment(end));
}

std::optional<CNetFace::NormalPartials> CNetFace::SrfCornerNorm(int corner) const {
  if (!m_quintic) return {};
  return calcSrfN_Nu_Nv(evaluate(m_quintic, kCornerU[corner], kCornerV[corner], 2));
}

// What rounding leaves of a derivative at a pole is no direction.
std::optional<CNetFace::NormalPartials> CNetFace::calcSrfN_Nu_Nv(const SurfacePoint& at) {
  const double speedU = at.Su.length(), speedV = at.Sv.length();
  if (std::min(speedU, speedV) < NQ_tol_dist) {
    // Where Sv vanishes, a small step in u makes it grow along Suv, so the normal tends to Su x
    // Suv; where Su vanishes it is Suv x Sv in the same way. With Su = (1, 0, 0) and Suv = (0, 1,
    // 0) the limit is (0, 0, 1).
    const Vec limit = unit(speedV <= speedU ? cross(at.Su, at.Suv) : cross(at.Suv, at.Sv));
    if (limit == Vec()) return {};
    return NormalPartials{limit, {}, {}, true};
  }
  const Vec perpendicular = cross(at.Su, at.Sv);
  const double area = perpendicular.length();
  // Su and Sv can be long and still parallel, which leaves no normal. The negated test also turns
  // away a NaN.
  if (!(area >= NQ_tol_mach10)) return {};
  const Vec normal = perpendicular / area;
  return NormalPartials{normal, across(cross(at.Suu, at.Sv) + cross(at.Su, at.Suv), normal) / area,
                        across(cross(at.Suv, at.Sv) + cross(at.Su, at.Svv), normal) / area};
}

bool CNetFace::TwinQuinticBezierExists(const CNetEdgeSegment* segment) {
  return segment && segment->TwinFace() && segment->TwinFace()->QuinticBezier();
}

bool CNetFace::TwinFinalSurfaceExists(const CNetEdgeSegment* segment) {
  return segment && segment->TwinFace() && segment->TwinFace()->FinalSurface();
}

bool CNetFace::TwinContactSurfaceExists(const CNetEdgeSegment* segment) {
  return GetTwinContactSurface(segment);
}

nq_surface* CNetFace::GetTwinContactSurface(const CNetEdgeSegment* segment) {
  return segment && segment->Twin() ? segment->Twin()->Surface() : nullptr;
}

bool CNetFace::Detect_segG1_twinSegG0(int side, int segment) const {
  const CNetEdge* edge = Edge(side);
  if (edge->FinalContinuity() == 0 || segment >= edge->Segments()) return false;
  // Null across a contact surface, which has no edge, so tangency to one is not reported.
  // Withdrawing tangency from one edge can make this true for its neighbours, hence the loop in
  // withdrawFromTwins.
  const CNetEdge* twin = edge->Segment(segment)->TwinEdge();
  return twin && twin->FinalContinuity() == 0;
}

bool CNetFace::EdgeEnd_is_TVertex(int side, CNetEnd end) const {
  const CNetNetworkSegment* segment = Edge(side)->FindSegment(end);
  // No value from the neighbour's quintic patch is taken to mean that this end is none of its
  // corners. Before the neighbour has its final surface the answer is false.
  return TwinFinalSurfaceExists(segment) && !EvalTwinQuinticBezier(*segment, end);
}

bool CNetFace::Detect_vertex_N_error(int side, int segment) const {
  if (Edge(side)->FinalContinuity() == 0) return false;
  return std::ranges::any_of(kBothEnds, [&](CNetEnd end) {
    const auto own = EdgeSegmentEndNorm(*this, side, segment, end);
    if (!own) return false;
    const auto twin = EdgeSegmentEndTwinNorm(*this, side, segment, end);
    // The sine is as small at 179.5 degrees as at 0.5, so opposed normals are caught by the sign
    // of the product. An end where either normal is undefined counts as no error.
    return twin && (own->normal * twin->normal < 0 ||
                    sineOrUpright(own->normal, twin->normal) > kOneDegree);
  });
}

}  // namespace krModeling
