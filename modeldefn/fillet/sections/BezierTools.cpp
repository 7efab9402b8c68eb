#include "modeldefn/fillet/sections/BezierTools.h"

#include <utility>

#include "kr/core.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using nqv::across;
using nqv::makeUnit;
using nqv::store;
using nqv::Vector;

namespace {

// The offset of the third control point from the tangent that gives the curvature 1.
double offsetPerCurvature(int n, const Vector& arm) { return arm.length2() * n / (n - 1); }

// The plane that a section lies in or near, and its two arms.
struct SectionPlane {
  Vector normal;
  Vector arms[2];  // unit, from each end inwards

  Vector flatten(const double* P) const { return across(Vector(P), normal); }
};

std::optional<SectionPlane> zs_msf_Bez_frame_normal(const double* N0, const double* N1,
                                                    Vector startArm, Vector endArm) {
  if (!makeUnit(startArm) || !makeUnit(endArm)) return std::nullopt;
  // Sums and differences both lie in the plane, but either may vanish. In a twisted section they
  // span several planes; the normals' principal axis, found by power iteration, never leaps from
  // one to the next.
  constexpr int kRounds = 20;
  Vector normals[4], normal;
  int i = 0;
  for (const Vector& a : {Vector(N0) + Vector(N1), Vector(N0) - Vector(N1)})
    for (const Vector& b : {startArm + endArm, startArm - endArm}) {
      normals[i] = cross(a, b);
      if (normals[i].length2() > normal.length2()) normal = normals[i];
      ++i;
    }
  for (int round = 0; round < kRounds && makeUnit(normal); ++round) {
    const Vector axis = std::exchange(normal, Vector());
    for (const Vector& n : normals) normal += (n * axis) * n;
  }
  if (!makeUnit(normal)) return std::nullopt;
  return SectionPlane{normal, {startArm, endArm}};
}

// The first three derivatives of a curve.
struct Jet {
  Vector D1, D2, D3;
};

// The jet of the curve in which the plane with the normal B, along the step a, cuts the surface. In
// (u, v) it is a t + b t^2 / 2 + ..., with b such that it stays in the plane.
Jet normalSection(const nq_ob* srf, const double* uv, const double* a, const Vector& B) {
  double d[10][3] = {}, b[2];
  nq_eval2_3(uv[0], uv[1], srf, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7], d[8], d[9]);
  const nqv::SurfacePoint S{Vector(d[0]), Vector(d[1]), Vector(d[2]),
                            Vector(d[3]), Vector(d[4]), Vector(d[5])};
  const Vector second = S.bend(a, a);
  S.stepFor(-(second * B) * B, b);
  const Vector third = a[0] * a[0] * (a[0] * Vector(d[6]) + 3 * a[1] * Vector(d[7])) +
                       a[1] * a[1] * (3 * a[0] * Vector(d[8]) + a[1] * Vector(d[9]));
  return {S.along(a[0], a[1]), across(second, B), across(third + 3 * S.bend(a, b), B)};
}

}  // namespace

namespace msf {

// De Casteljau's algorithm on the differences of the points.
Vector bezierAt(int n, const double* cvs, double t, int derivative) {
  KR_CHECK(n >= 0 && n < kMostSectionPoints);
  if (derivative > n) return {};
  Vector Q[kMostSectionPoints];
  for (int i = 0; i <= n; ++i) Q[i] = pointOf(cvs, i);
  for (; derivative > 0; --derivative, --n)
    for (int i = 0; i < n; ++i) Q[i] = n * (Q[i + 1] - Q[i]);
  for (; n > 0; --n)
    for (int i = 0; i < n; ++i) Q[i] = (1 - t) * Q[i] + t * Q[i + 1];
  return Q[0];
}

Vector curvatureVector(const zs_msf_xsection* x, double t) {
  const Vector D1 = bezierAt(x->deg, x->ctl, t, 1);
  if (!(D1.length() > NQ_tol_mach10)) return {};
  return across(bezierAt(x->deg, x->ctl, t, 2), unit(D1)) / D1.length2();
}

void zs_msf_xse_Bez_raise_deg(zs_msf_xsection* x, int degree) {
  for (int& n = x->deg; n < degree; ++n) {
    store(pointOf(x->ctl, n), x->ctl + 3 * (n + 1));
    for (int i = n; i > 0; --i) {
      const double f = double(i) / (n + 1);
      store(f * pointOf(x->ctl, i - 1) + (1 - f) * pointOf(x->ctl, i), x->ctl + 3 * i);
    }
  }
}

void loadPoints(nq_spline* bs, const double* cvs) {
  for (nq_cnd* node = bs->first; node; node = node->next, cvs += 3) nq_V_copy(cvs, node->crd, 3);
  nq_set_form_bs_invalid(bs);
  nq_boxdel(bs);
}

const nq_spline* sectionTemplate(const zs_msf_header* header) {
  if (header->fillet_kind == kTube && header->tube_data) return header->tube_data->tube_crv;
  if (header->fillet_kind == kProfile && header->profile_data)
    return header->profile_data->firstPrepared();
  return nullptr;
}

}  // namespace msf

void zs_msf_eval_Bez_at_t(int n, int k, double t, const double* cvs, double* out) {
  store(msf::bezierAt(n, cvs, t, k), out);
}

int zs_msf_xse_eval_with_bs(double t, nq_spline* bs, const double* cvs, double* P, double* T) {
  msf::loadPoints(bs, cvs);
  nq_eval1_1(t, bs, P, T);
  if (T) nq_V_unit(T, T, 3);
  return 0;
}

nq_spline* zs_msf_bs_from_xse(const zs_msf_header* header, const zs_msf_xsection* x) {
  const nq_spline* like = msf::sectionTemplate(header);
  if (like && (like->dim != 3 || like->n + like->deg > msf::kMostSectionPoints)) return nullptr;
  nq_spline* bs = like ? nq_bs_copy(like) : nq_Bez_get(x->deg, 0, 0, 3);
  if (bs) msf::loadPoints(bs, x->ctl);
  return bs;
}

void zs_msf_xse_to_bez_crv(const zs_msf_xsection* x, nq_curve** crv) {
  if (*crv && (*crv)->first->deg != x->deg) nq_delete(crv);
  if (!*crv) *crv = nq_crv_bs(nq_Bez_get(x->deg, 0, 0, 3));
  if (!*crv) return;
  msf::loadPoints((*crv)->first, x->ctl);
  nq_set_form_crv_invalid(*crv);
  nq_boxdel(*crv);
}

int zs_msf_set_Bez_P2(int n, const double* N, const double* CV0, const double* CV1, double* CV2,
                      double k) {
  const Vector start(CV0), arm = Vector(CV1) - start, T = nqv::unit(arm);
  store(start + ((Vector(CV2) - start) * T) * T + offsetPerCurvature(n, arm) * k * Vector(N), CV2);
  return 1;
}

int zs_msf_set_Bez_P2_kN_kR(int n, const double* N, const double* CV0, const double* CV1,
                            double* CV2, const double* R, double kN, double kR) {
  const Vector arm = Vector(CV1) - Vector(CV0), offset = Vector(CV2) - Vector(CV0);
  Vector sideways = across(Vector(R), nqv::unit(arm));
  if (!makeUnit(sideways)) return 0;
  const double c = offsetPerCurvature(n, arm);
  store(Vector(CV2) + (c * kN - offset * Vector(N)) * Vector(N) +
            (c * kR - offset * sideways) / (Vector(R) * sideways) * Vector(R),
        CV2);
  return 1;
}

// Contact of third order leaves the normal section's parameter free: its three derivatives alpha,
// beta and gamma are chosen so that each point stays where it is along the tangent.
int zs_msf_set_Bez_G3(int n, double* CV0, double* CV1, double* CV2, double* CV3,
                      const nq_ob* srfObj, const double* uv, int replace, int flat) {
  const auto S = nqv::evalSurface(srfObj, uv, 1);
  if (!S || n < 3) return -1;
  double step[2];
  if (!S->stepFor(nqv::unit(Vector(CV1) - Vector(CV0)), step)) return 0;
  const Vector C1 = S->along(step[0], step[1]);
  Vector B = cross(C1, nqv::unit(cross(nqv::unit(S->Su), nqv::unit(S->Sv))));
  const double w = C1 * C1, c1 = 1.0 / n, c2 = c1 / (n - 1), c3 = c2 / (n - 2);
  if (!makeUnit(B) || !(w * c3 >= NQ_tol_mach10)) return -1;
  const Jet C = flat ? Jet{C1, {}, {}} : normalSection(srfObj, uv, step, B);

  double* const points[] = {CV1, CV2, CV3};
  const auto shortfall = [&](int i, const Vector& reached) {
    return (Vector(points[i]) - S->P - reached) * C1 / w;
  };
  const double alpha = shortfall(0, {}) / c1;
  const Vector D1 = alpha * C1;
  Vector D2 = alpha * alpha * C.D2;
  const double beta = shortfall(1, 2 * c1 * D1 + c2 * D2) / c2;
  D2 += beta * C1;
  Vector D3 = 3 * alpha * beta * C.D2 + alpha * alpha * alpha * C.D3;
  const double gamma = shortfall(2, 3 * c1 * D1 + 3 * c2 * D2 + c3 * D3) / c3;
  D3 += gamma * C1;

  const Vector offsets[] = {c1 * D1, 2 * c1 * D1 + c2 * D2, 3 * c1 * D1 + 3 * c2 * D2 + c3 * D3};
  for (int i = 0; i < 3; ++i) {
    const double kept = replace ? 0 : (Vector(points[i]) - S->P) * B;
    store(S->P + offsets[i] + kept * B, points[i]);
  }
  store(S->P, CV0);
  return 1;
}

int zs_msf_Bez_cubic_to_shoulder(const double* N0, const double* N1, const double* CV0, double* CV1,
                                 double* CV2, const double* CV3) {
  const auto plane =
      zs_msf_Bez_frame_normal(N0, N1, Vector(CV1) - Vector(CV0), Vector(CV2) - Vector(CV3));
  if (!plane) return -1;
  Vector T0 = plane->flatten(CV1) - plane->flatten(CV0);
  Vector T1 = plane->flatten(CV2) - plane->flatten(CV3);
  const Vector chord = plane->flatten(CV3) - plane->flatten(CV0);
  Vector H = chord;
  double s, t;  // from the ends to where their tangents meet
  if (!makeUnit(T0) || !makeUnit(T1) || !makeUnit(H) ||
      !nq_slv_2x2(1, -(T0 * T1), T0 * T1, -1, chord * T0, chord * T1, &s, &t))
    return -1;
  const double D = chord.length();
  if (std::min(s, t) < 0.2 * D || std::max(s, t) > 2 * D) return -1;
  // The arms' parts along the chord and a middle leg of their mean length make up the chord.
  const double q = (T0 * H + 0.5) * s + (0.5 - T1 * H) * t;
  if (std::abs(q) < NQ_tol_mach10) return -1;
  store(Vector(CV0) + D / q * s * plane->arms[0], CV1);
  store(Vector(CV3) + D / q * t * plane->arms[1], CV2);
  return 0;
}

int zs_msf_Bez_smooth_inner_CV_pair(int /*n*/, const double* N0, const double* A0, const double* A1,
                                    const double* N1, const double* B0, const double* B1,
                                    const double* C0, double* C1, double* C2, const double* C3) {
  const auto plane =
      zs_msf_Bez_frame_normal(N0, N1, Vector(A1) - Vector(A0), Vector(B1) - Vector(B0));
  if (!plane) return -1;
  Vector T0 = plane->flatten(A1) - plane->flatten(A0), T1 = plane->flatten(B1) - plane->flatten(B0);
  Vector H = plane->flatten(B0) - plane->flatten(A0);
  if (!makeUnit(T0) || !makeUnit(T1) || !makeUnit(H)) return -1;
  const Vector before = plane->flatten(C0), behind = plane->flatten(C3);
  const auto zs_msf_smooth_pair_residual = [&](double shift) {
    const Vector X = plane->flatten(C1) + shift * T0, Y = plane->flatten(C2) + shift * T1;
    return (nqv::distance(X, before) + nqv::distance(Y, behind)) / 2 - (Y - X) * H;
  };
  // One secant step between no shift and the longest.
  const double longest = nqv::distance(before, behind);
  const double g0 = zs_msf_smooth_pair_residual(0), g1 = zs_msf_smooth_pair_residual(longest);
  if (std::abs(g0) < NQ_tol_dist) return 0;
  double shift = std::abs(g1) < std::abs(g0) ? longest : 0;
  if (std::abs(g1) >= NQ_tol_dist && g0 * g1 <= 0) shift = longest * g0 / (g0 - g1);
  store(Vector(C1) + shift * plane->arms[0], C1);
  store(Vector(C2) + shift * plane->arms[1], C2);
  return 0;
}
