#include <algorithm>
#include <cmath>
#include <numbers>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/splines/ConicArc.h"
#include "nqInternal/splines/SurfaceArrays.h"

// Surfaces of revolution, spheres and tori.

using nqi::SplineArrays;
using nqi::SurfaceArrays;
using std::numbers::pi;

namespace {

constexpr double kOrigin[2] = {0, 0}, kX[2] = {1, 0}, kY[2] = {0, 1}, kMinusY[2] = {0, -1};

struct Turn {
  double a0, a1;         // radians, right-handed; may fall
  double tol = 0;        // 0: exact and rational, else a polynomial cubic
  double most = pi / 2;  // per span, when exact
};

// The unit circle from a0 to a1 over [0, |a1 - a0|]; `radius` is what it will be scaled by.
SplineArrays unitArc(const Turn& turn, double radius) {
  const double angle = std::abs(turn.a1 - turn.a0);
  if (!(turn.tol > 0))
    return nqi::conicArc(kOrigin, kX, kY, 2, turn.a0, turn.a1, 0, angle, turn.most);
  const bool back = turn.a1 < turn.a0;
  const bool full = angle > 2 * pi - 1e-12;
  nq_arc_place place;
  nq_arc_prec precision;
  NQI_setArcPlacement(&place, kOrigin, kX, back ? kMinusY : kY, 2);
  NQI_setArcPrecisionByTolerance(&precision, turn.tol / std::max(radius, 1e-300));
  const double from = back ? -turn.a0 : turn.a0;
  nq_spline* arc = NQI_createArc(&place, &precision, 1, from, from + angle, 3, full ? 1 : 0);
  SplineArrays b = nqi::load(arc);
  nq_delete(&arc);
  nqi::mapTo(b, 0, angle);
  return b;
}

// u along the profile, v the angle.
nq_surface* revolve(const SplineArrays& profile, const double* O, const double* D,
                    const Turn& turn) {
  double axis[3];
  if (profile.dim != 3 || !O || !D || !nq_V_unit(D, axis, 3) || !std::isfinite(turn.a0) ||
      !(std::abs(turn.a1 - turn.a0) > NQ_tol_knot) || std::abs(turn.a1 - turn.a0) > 2 * pi + 1e-9)
    return nullptr;
  // Each control point turns about its own foot on the axis.
  struct Arm {
    double foot[3], X[3], Y[3], w;
  };
  std::vector<Arm> arms(profile.points());
  double radius = 0;
  for (int i = 0; i < profile.points(); ++i) {
    Arm& arm = arms[i];
    double P[3];
    arm.w = profile.rat ? profile.point(i)[3] : 1;
    nq_V_aA(1 / arm.w, profile.point(i), P, 3);
    nq_V_ApbB(O, nq_v_difdot(P, O, axis, 3), axis, arm.foot, 3);
    nq_V_AmB(P, arm.foot, arm.X, 3);
    nq_V_AxB(axis, arm.X, arm.Y);
    radius = std::max(radius, nq_v_len(arm.X, 3));
  }
  const SplineArrays arc = unitArc(turn, radius);

  SurfaceArrays s;
  s.dim = 3;
  s.rat = profile.rat || arc.rat;
  s.deg[0] = profile.deg, s.deg[1] = arc.deg;
  s.n[0] = profile.n, s.n[1] = arc.n;
  s.t[0] = profile.t, s.t[1] = arc.t;
  s.P.resize(size_t(s.points(0)) * s.points(1) * s.stride());
  for (int i = 0; i < s.points(0); ++i)
    for (int j = 0; j < s.points(1); ++j) {
      const Arm& arm = arms[i];
      const double* A = arc.point(j);  // homogeneous
      const double w = arc.rat ? A[2] : 1;
      double* P = s.point(i, j);
      for (int c = 0; c < 3; ++c)
        P[c] = arm.w * (w * arm.foot[c] + A[0] * arm.X[c] + A[1] * arm.Y[c]);
      if (s.rat) P[3] = arm.w * w;
    }
  nq_surface* surface = nqi::make(s);
  nq_set_formuv(surface);
  nq_set_poleuv(surface);
  return surface;
}

nq_surface* finish(nq_surface* s, int* err) {
  if (err) *err = s ? 0 : 1;
  return s;
}

SplineArrays profileOf(const nq_spline* c) {
  if (!c || !c->first) return {};
  SplineArrays b = nqi::load(c);
  nqi::clamp(b);
  return b;
}

}  // namespace

// The kernel's angles are left-handed about the axis.
nq_surface* nq_srf_rev_seg_fit(const nq_spline* profile, const double* O, const double* D,
                               double a0, double a1, int, double tol, int* err) {
  return finish(revolve(profileOf(profile), O, D, {-a0, -a1, tol}), err);
}

nq_surface* nq_srf_arclen_rev_fit(const nq_spline* profile, const double* O, const double* D,
                                  double a0, int, int* err) {
  return finish(revolve(profileOf(profile), O, D, {-a0, -a0 + 2 * pi, 0, pi / 12}), err);
}

int NQI_createSurfaceRevolution(const nq_spline* profile, const double* O, const double* D,
                                double a0, double a1, double tol, int, int rat, int,
                                nq_surface** s) {
  *s = revolve(profileOf(profile), O, D, {-a0, -a1, rat ? 0 : tol > 0 ? tol : NQ_tol_dist});
  return *s ? 0 : -1;
}

nq_surface* nq_srf_tor(const double* C, const double* axis, double R, double r, int* err) {
  double Z[3], X[3], Y[3], centre[3], armX[3], armZ[3];
  if (!C || !axis || !(r > 0) || !std::isfinite(R) || !nq_V_unit(axis, Z, 3))
    return finish(nullptr, err);
  nq_V_basis_3d(Z, X, Y);
  nq_V_ApbB(C, R, X, centre, 3);
  nq_V_aA(r, X, armX, 3);
  nq_V_aA(r, Z, armZ, 3);
  const SplineArrays tube = nqi::conicArc(centre, armX, armZ, 3, 0, 2 * pi, 0, 2 * pi, pi / 2);
  nq_surface* s = revolve(tube, C, Z, {0, 2 * pi});
  if (s) nq_srf_trns(s);
  return finish(s, err);
}

nq_surface* nq_srf_sph(const double* C, double R, int* err) {
  if (!C || !(R > 0)) return finish(nullptr, err);
  const double up[3] = {0, 0, R}, X[3] = {R, 0, 0}, Z[3] = {0, 0, 1};
  const SplineArrays meridian = nqi::conicArc(C, up, X, 3, 0, pi, 0, pi, pi / 2);
  return finish(revolve(meridian, C, Z, {0, 2 * pi}), err);
}

nq_surface* nq_srf_sph_seg_fit(const double* C, double R, const double* N, const double* E,
                               double p0, double p1, double a0, double a1, double tol,
                               int* status) {
  double pole[3], X[3];
  if (!C || !N || !E || !(R > 0) || !(p1 - p0 > NQ_tol_knot) || !nq_V_unit(N, pole, 3))
    return finish(nullptr, status);
  nq_V_AmB(E, C, X, 3);
  nq_V_peq(-nq_v_dot(X, pole, 3), pole, X, 3);
  if (!nq_V_unit(X, X, 3)) return finish(nullptr, status);
  const SplineArrays arc = unitArc({p0, p1, tol}, R);
  SplineArrays meridian{3, arc.deg, arc.n, arc.rat, 0, arc.t, {}};
  for (int i = 0; i < arc.points(); ++i) {
    const double* A = arc.point(i);
    const double w = arc.rat ? A[2] : 1;
    for (int c = 0; c < 3; ++c) meridian.P.push_back(w * C[c] + R * (A[0] * pole[c] + A[1] * X[c]));
    if (arc.rat) meridian.P.push_back(w);
  }
  nq_surface* s = revolve(meridian, C, pole, {-a0, -a1, tol});
  if (s) nq_srf_trns(s);
  return finish(s, status);
}
