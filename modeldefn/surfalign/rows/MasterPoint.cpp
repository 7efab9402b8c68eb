/*
 * Evaluates a surface around one place and carries motions in its parameter plane over to space,
 * and back through stepFor(). Higher derivatives of a path follow from the chain rule, which adds
 * the surface's own bending to what the first partials give.
 */
#include "modeldefn/surfalign/rows/MasterPoint.h"

#include "modeldefn/surfalign/rows/ControlPointRows.h"

namespace surfalign {

MasterPoint::MasterPoint(const nq_surface* surface, const Vec& place, int sign)
    : SurfacePoint(evaluate(surface, place.x, place.y, 2)),
      uv(place),
      N((sign < 0 ? -1.0 : 1.0) * normalAt(surface, place.x, place.y)) {
  // Beside a pole the partials come from a neighbouring place, while uv, N and P stay those of the
  // place asked for. The assignment below overwrites the whole base part, so P is saved and put
  // back.
  const Vec inside = besidePole(surface, place, Su, Sv);
  if (inside == place) return;
  const Vec pole = P;
  static_cast<SurfacePoint&>(*this) = evaluate(surface, inside.x, inside.y, 2);
  P = pole;
}

Vec MasterPoint::accelerationFor(const Vec& step, const Vec& step2) const {
  return tangentFor(step2) + bend(Triple(step), Triple(step));
}

std::optional<Vec> MasterPoint::stepFor(const Vec& V) const {
  Triple step;
  if (!SurfacePoint::stepFor(V, step)) return std::nullopt;
  return Vec(step.xyz);
}

const nq_surface* surfaceOf(const nq_ob* surfaceOrFace) {
  nq_face* face;
  nq_surface* surface;
  zs_srfobj_face_and_srf(surfaceOrFace, &face, &surface);
  return surface;
}

std::optional<Vec> closestPlace(const nq_surface* surface, const Vec& point) {
  Triple uv;
  if (rma_clspt_srf(surface, Triple(point), 0, uv) != 0) return std::nullopt;
  return Vec(uv.xyz);
}

Derivatives pathOn(const nq_surface* surface, const Derivatives& path) {
  double d[10][3] = {};
  const Vec place = withinSeams(surface, path[0]);
  nq_eval2_3(place.x, place.y, surface, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7], d[8], d[9]);
  const SurfacePoint S{Vec(d[0]), Vec(d[1]), Vec(d[2]), Vec(d[3]), Vec(d[4]), Vec(d[5])};
  const double a = path[1].x, b = path[1].y;
  // The mixed partials count three times. The path (t, t²) at t = 0 has path[1] = (1, 0) and
  // path[2] = (0, 2), so its third derivative is Suuu + 6 Suv.
  const Vec cubic = a * a * a * Vec(d[6]) + 3 * a * a * b * Vec(d[7]) + 3 * a * b * b * Vec(d[8]) +
                    b * b * b * Vec(d[9]);
  Triple first(path[1]), second(path[2]);
  return {S.P, S.along(a, b), S.along(path[2].x, path[2].y) + S.bend(first, first),
          S.along(path[3].x, path[3].y) + 3.0 * S.bend(first, second) + cubic};
}

}  // namespace surfalign
