/*
 * Maps the unit square onto a region of the parameter plane and carries points and derivatives on
 * to the surface above it. The constructor turns the four sides until the map lies upright; after
 * that nothing changes, and each evaluation blends one point from every side.
 */
#include "modeldefn/surfalign/fit/FourSidedMap.h"

#include "modeldefn/surfalign/fit/UvFlow.h"

namespace surfalign {
namespace {

std::optional<CurvePoint> zs_bsuv_eval_linear_coord(const MapSide& side, double t) {
  const nq_spline* curve = side.curve;
  if (side.mode == MapSide::kPlain || (pointCount(curve) == 2 && !curve->rat))
    return evaluate(curve, t);
  const int k = side.mode;
  const Interval values{pointAt(curve, 0)[k], pointAt(curve, 1)[k]};
  CurvePoint at = evaluate(curve, parameterOfCoordinate(curve, k, values.at(t)));
  // Written as a negation so that a NaN ends here too.
  if (!(std::abs(at.derivative[k]) >= NQ_tol_mach10)) return std::nullopt;
  // Chain rule: coordinate k has to advance at the constant rate of its whole range. From 0.1 to
  // 0.9 with a derivative of 0.4, the factor is 2 and the rate 0.8.
  at.derivative *= values.length() / at.derivative[k];
  return at;
}

// How many right angles the corner (0, 0) has moved on from the lower left; 0 when it is unclear.
int quarterTurns(const Vec (&corner)[2][2]) {
  Vec alongS = corner[1][0] - corner[0][0], alongT = corner[0][1] - corner[0][0];
  Vec diagonal = corner[1][1] - corner[0][0];
  for (int turns = 0; turns < 4; ++turns) {
    if (alongS.x > 0 && alongT.y > 0 && diagonal.x > 0 && diagonal.y > 0) return turns;
    // A quarter turn clockwise: (-0.1, 0.8) becomes (0.8, 0.1).
    for (Vec* v : {&alongS, &alongT, &diagonal}) *v = Vec(v->y, -v->x, 0);
  }
  return 0;
}

}  // namespace

zs_4sided_map::zs_4sided_map(std::array<MapSide, 4> sides) : m_sides(std::move(sides)) {
  readCorners();
  // The count is taken once, before turnLeft reads the corners anew.
  for (int turns = quarterTurns(m_corner); turns > 0; --turns) turnLeft();
}

void zs_4sided_map::readCorners() {
  // Sides 1 and 3 have to end in these corners as well, since their bulges are measured from the
  // chords between them.
  for (int s : {0, 1})
    for (int t : {0, 1}) m_corner[s][t] = pointAt(m_sides[2 * t].curve, s);
}

void zs_4sided_map::turnLeft() {
  // Side 3 comes first, and the old corner (0, 1) becomes (0, 0). Only the new sides 0 and 2 then
  // run backwards. A mode names u or v, so it stays with its curve.
  std::rotate(m_sides.begin(), m_sides.begin() + 3, m_sides.end());
  for (int k : {0, 2}) {
    nq_bs_rev_dir(m_sides[k].curve);
    nq_bs_chv_ln01(m_sides[k].curve);
  }
  m_rotation += 90;
  readCorners();
}

std::optional<SurfacePoint> zs_4sided_map::evaluate(double s, double t) const {
  const auto bottom = zs_bsuv_eval_linear_coord(m_sides[0], s);
  const auto right = zs_bsuv_eval_linear_coord(m_sides[1], t);
  const auto top = zs_bsuv_eval_linear_coord(m_sides[2], s);
  const auto left = zs_bsuv_eval_linear_coord(m_sides[3], t);
  if (!bottom || !right || !top || !left) return std::nullopt;

  // Ruled from bottom to top, plus a blend of how far the other two sides bulge from their chords.
  const auto bulge = [&](const CurvePoint& side, const Vec(&ends)[2]) {
    // Zero at both ends of the side, so that the bottom and top are met exactly; at s = 0 and 1
    // the chord cancels and leaves the side itself.
    return CurvePoint{side.point - mix(ends[0], ends[1], t), side.derivative - (ends[1] - ends[0])};
  };
  const CurvePoint a = bulge(*left, m_corner[0]), b = bulge(*right, m_corner[1]);
  SurfacePoint uv;
  uv.P = mix(bottom->point, top->point, t) + mix(a.point, b.point, s);
  uv.Su = mix(bottom->derivative, top->derivative, t) + (b.point - a.point);
  uv.Sv = (top->point - bottom->point) + mix(a.derivative, b.derivative, s);
  uv.Suv = (top->derivative - bottom->derivative) + (b.derivative - a.derivative);
  return uv;
}

int zs_4sided_face_eval(void* data, double s, double t, double* P, double* Ps, double* Pt,
                        double* Pst) {
  const auto& [surface, map] = *static_cast<const zs_4sided_eval_data*>(data);
  const std::optional<SurfacePoint> uv = map->evaluate(s, t);
  // Nothing has been written to the outputs yet.
  if (!uv) return -1;
  const SurfacePoint S = evaluate(surface, uv->P.x, uv->P.y, Pst ? 2 : 1);
  const auto image = [&](const Vec& step) { return step.x * S.Su + step.y * S.Sv; };
  const Vec &a = uv->Su, &b = uv->Sv;
  store(S.P, P);
  store(image(a), Ps);
  store(image(b), Pt);
  // The mixed derivative by the chain rule, the last term coming from the map's own twist. For u =
  // 0.8 s and v = 0.5 t only 0.4 Suv remains.
  store(a.x * b.x * S.Suu + (a.x * b.y + b.x * a.y) * S.Suv + a.y * b.y * S.Svv + image(uv->Suv),
        Pst);
  return 0;
}

}  // namespace surfalign
