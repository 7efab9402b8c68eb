#include "modeldefn/curvenet/surfacing/QuinticPatch.h"

#include "modeldefn/curvenet/surfacing/CNetFace.h"

// The 3 x 3 control points at each corner of a biquintic patch are fixed by the partial derivatives
// there up to second order in u and in v. They are taken from the Coons patch of the face's sides.

namespace krModeling {

using namespace nqv;
using namespace surfacing;

namespace {

constexpr int kDegree = 5;
// What a second derivative adds to the control point two steps from a corner.
constexpr double kSecondStep = 1.0 / (kDegree * (kDegree - 1));

// The corners of the side along u (0 or 2) and along v (3 or 1) on which a corner lies.
std::array<int, 2> cornersAlongU(int corner) {
  return kCornerV[corner] ? std::array{3, 2} : std::array{0, 1};
}
std::array<int, 2> cornersAlongV(int corner) {
  return kCornerU[corner] ? std::array{1, 2} : std::array{0, 3};
}

double* pointInside(const ControlNet& net, int corner, int i, int j) {
  return net.at(inwardIndex(kCornerU[corner], i, kDegree),
                inwardIndex(kCornerV[corner], j, kDegree));
}
double stepU(int corner, int i) { return inwardSign(kCornerU[corner]) * i / kDegree; }
double stepV(int corner, int j) { return inwardSign(kCornerV[corner]) * j / kDegree; }

std::array<SurfacePoint, 4> cornersOf(const CNetFace& face) {
  std::array<SurfacePoint, 4> corners;
  const bool collapsed = face.Edge(3)->IsDegenerate();
  for (int c = 0; c < 4; ++c) {
    const double u = kCornerU[c], v = kCornerV[c];
    const CNetCurvePoint alongU = face.Edge(v ? 2 : 0)->Eval(u);
    const CNetCurvePoint alongV =
        !u && collapsed ? CNetCurvePoint() : face.Edge(u ? 1 : 3)->Eval(v);
    corners[c] = {alongU.point, alongU.first, alongV.first, alongU.second, {}, alongV.second};
  }
  for (int c = 0; c < 4; ++c)
    corners[c].Suv =
        collapsed && !kCornerU[c] ? corners[3].Su - corners[0].Su : coonsTwist(corners, c);
  return corners;
}

}  // namespace

Vec surfacing::coonsTwist(const std::array<SurfacePoint, 4>& corners, int corner) {
  const auto [left, right] = cornersAlongU(corner);
  const auto [bottom, top] = cornersAlongV(corner);
  const Vec warp = (corners[2].P - corners[3].P) - (corners[1].P - corners[0].P);
  return (corners[top].Su - corners[bottom].Su) + (corners[right].Sv - corners[left].Sv) - warp;
}

// Only the point next to the corner decides the twist; the three behind it keep the patch fair.
void surfacing::addTwist(nq_surface* quintic, int corner, const Vec& change) {
  const ControlNet net(quintic);
  for (int i : {1, 2})
    for (int j : {1, 2}) {
      double* point = pointInside(net, corner, i, j);
      store(Vec(point) + stepU(corner, i) * stepV(corner, j) * change, point);
    }
  nq_boxdel(quintic);
}

void CNetFace::ComputeQuinticBezier() {
  const std::array<SurfacePoint, 4> corners = cornersOf(*this);
  m_quintic.reset(nq_get_bi_Bez(kDegree, kDegree, 0, 0, 3));
  const ControlNet net(m_quintic);
  for (int c = 0; c < 4; ++c) {
    const SurfacePoint& at = corners[c];
    const auto [left, right] = cornersAlongU(c);
    const auto [bottom, top] = cornersAlongV(c);
    const Vec uuv = corners[top].Suu - corners[bottom].Suu,
              uvv = corners[right].Svv - corners[left].Svv;
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 3; ++j) {
        const double du = stepU(c, i), dv = stepV(c, j);
        Vec offset = du * at.Su + dv * at.Sv + du * dv * at.Suv;
        if (i == 2) offset += kSecondStep * (at.Suu + dv * uuv);
        if (j == 2) offset += kSecondStep * (at.Svv + du * uvv);
        store(at.P + offset, pointInside(net, c, i, j));
      }
  }
  nq_boxdel(m_quintic);
}

nq_surface* CNetFace::QuinticToCubicBezier() const {
  return m_quintic ? cornerHermitePatch(m_quintic).release() : nullptr;
}

void CNetFace::Adjust_QuinticBezier_crn_P2(int side, int corner,
                                           CNetNetworkSegment::Flattening mode, const Vec& normal) {
  if (!m_quintic || (kCornerSides[corner][0].side != side && kCornerSides[corner][1].side != side))
    return;
  const bool alongU = directionOf(side) == 0;
  const SurfacePoint at = evaluate(m_quintic, kCornerU[corner], kCornerV[corner], 2);
  const Vec second = alongU ? at.Suu : at.Svv;
  const Vec unwanted = mode == CNetNetworkSegment::kWholly ? second : (second * normal) * normal;
  double* point = pointInside(ControlNet(m_quintic), corner, alongU ? 2 : 0, alongU ? 0 : 2);
  store(Vec(point) - kSecondStep * unwanted, point);
  nq_boxdel(m_quintic);
}

}  // namespace krModeling
