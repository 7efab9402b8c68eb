/*
 * Estimates how sections change along the rail and adjusts such tangents to their surroundings. An
 * end derivative takes four sections, gets weights from their parameters and applies these to the
 * differences from the first section. The tangents can then be pressed into a side's tangent
 * plane, or turned to continue a neighbouring piece. Section vectors are rows of 3D points, with
 * the contacts in the first and last three numbers.
 */
#include "modeldefn/fillet/fit/EndTangents.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "nq/nq_fit.h"

using nqv::Vector;

int zs_msf_cubic_deriv_coeffs(double t0, double t1, double t2, double t3, double* a1, double* a2,
                              double* a3, double* b1, double* b2, double* b3) {
  const double h[] = {t1 - t0, t2 - t0, t3 - t0};
  // The divisors are products of three of these, in whatever unit.
  const double reach = std::max({std::abs(h[0]), std::abs(h[1]), std::abs(h[2])});
  double *const a[] = {a1, a2, a3}, *const b[] = {b1, b2, b3};
  for (int i = 0; i < 3; ++i) {  // Lagrange's polynomial t (t - p) (t - q) / divisor
    // At the parameters 0, 1, 2, 3 this gives a = 3, -1.5, 1/3 and b = -5, 4, -1. P0 needs no
    // weight of its own, because the weights of a derivative sum to zero and the differences carry
    // it.
    const double p = h[(i + 1) % 3], q = h[(i + 2) % 3], divisor = h[i] * (h[i] - p) * (h[i] - q);
    // The cube of the reach makes the test independent of the parameter's scale. Written as a
    // negation, it also refuses NaN and four equal parameters. Weights from earlier rounds are
    // already stored by then.
    if (!(std::abs(divisor) > NQ_tol_mach10 * reach * reach * reach)) return -1;
    *a[i] = p * q / divisor;
    *b[i] = -2 * (p + q) / divisor;
  }
  return 0;
}

void zs_msf_cubic_deriv_estimate(int dim, double w1, double w2, double w3, const double* P0,
                                 const double* P1, const double* P2, const double* P3,
                                 double* out) {
  for (int c = 0; c < dim; ++c)
    out[c] = w1 * (P1[c] - P0[c]) + w2 * (P2[c] - P0[c]) + w3 * (P3[c] - P0[c]);
}

int zs_msf_verify_xses_for_deriv_est(const zs_msf_header* header, int i0, int i1, int i2, int i3) {
  if (!header->xsections) return 0;
  const int places[] = {i0, i1, i2, i3};
  const zs_msf_xsection* picked[4] = {};
  int place = 0;
  // A place that is given twice fills only its first slot; the other stays null, and the answer is
  // 0.
  for (const zs_msf_xsection* x : *header->xsections)
    if (const int* match = std::ranges::find(places, place++); match != std::end(places))
      picked[match - places] = x;
  if (std::ranges::count(picked, nullptr) > 0) return 0;
  for (int side : {0, 1}) {
    Vector before;
    for (int k = 0; k < 3; ++k) {
      Vector step = Vector(picked[k + 1]->point(side)) - Vector(picked[k]->point(side));
      if (!nqv::makeUnit(step, NQ_tol_dist)) return 0;
      if (k > 0 && nqv::radiansBetween(before, step) > 10 * msf::kDegree) return 0;
      before = step;
    }
  }
  return 1;
}

int zs_msf_fit_end_deriv(int d, int o, int n, int i, int dir, int s, const double* const* sections,
                         const double* u, double* D1, double* D2) {
  if (dir != 0 && dir != 1) return -1;
  // With n = 10, section 9 has nothing behind it, so dir 1 reads 0, 1, 2, 3 instead; section 0
  // with dir 0 reads 9, 8, 7, 6.
  if (i == (dir ? n - 1 : 0)) i = dir ? 0 : n - 1;
  const int step = dir ? s : -s;
  if (std::min(i, i + 3 * step) < 0 || std::max(i, i + 3 * step) >= n) return -1;
  double a[3], b[3];
  if (zs_msf_cubic_deriv_coeffs(u[i], u[i + step], u[i + 2 * step], u[i + 3 * step], &a[0], &a[1],
                                &a[2], &b[0], &b[1], &b[2]) != 0)
    return -2;
  const auto X = [&](int k) { return sections[i + k * step] + o; };
  zs_msf_cubic_deriv_estimate(d, a[0], a[1], a[2], X(0), X(1), X(2), X(3), D1);
  if (D2)
    zs_msf_cubic_deriv_estimate(d, b[0], b[1], b[2], X(0), X(1), X(2), X(3), D2);
  else if (!nq_V_unit(D1, D1, d))
    return -3;
  // D1 points towards rising u, while X(1) - X(0) follows the step, so a negative step flips the
  // sign back. D1 is filled in even when the answer is -4.
  return nq_v_difdot(X(1), X(0), D1, d) * step < 0 ? -4 : 0;
}

void zs_msf_fit_tan_to_side_plane(int renorm, double* T, int side, int d, const double* N) {
  double* contact = side ? T + d - 3 : T;
  nqv::store(nqv::across(Vector(contact), Vector(N)), contact);
  // The whole row is scaled, not just the contact, so the points keep their speeds relative to
  // each other.
  if (renorm) nq_V_unit(T, T, d);
}

void zs_msf_fit_match_prev_tan(int nd, int mode, const double* X, double* T_prev, double* T_cur,
                               double a_max, double a_min) {
  const int degree = nd / 3 - 1;
  if (degree < 1) return;
  double* const changed = mode ? T_cur : T_prev;
  const double* const kept = mode ? T_prev : T_cur;
  double corrections[msf::kMostSectionPoints][3], s[msf::kMostSectionPoints];
  double* rows[msf::kMostSectionPoints];
  double sine = 0;
  // One sample per control point: degree 3 is sampled at 0, 1/3, 2/3 and 1. The correction takes
  // away what sticks out of the kept tangent plane there.
  for (int j = 0; j <= degree; ++j) {
    s[j] = double(j) / degree;
    const Vector acrossRail = msf::bezierAt(degree, X, s[j], 1);
    const Vector along = msf::bezierAt(degree, changed, s[j]);
    const Vector normal = nqv::unit(cross(msf::bezierAt(degree, kept, s[j]), acrossRail));
    sine = std::max(sine, nqv::sineBetween(normal, nqv::unit(cross(along, acrossRail))));
    nqv::store(-(along * normal) * normal, rows[j] = corrections[j]);
  }
  // The largest sine decides for the whole section, before anything is changed, so a section is
  // turned completely or not at all.
  if (sine / msf::kDegree < a_min || sine / msf::kDegree > a_max) return;
  const krNQ::OwnedSpline through(nq_Bez_get(degree, 0, 0, 3));
  if (nq_bs_lsq_fit_1(through, degree + 1, rows, s, rows[0], nullptr, rows[degree], nullptr, 0, 0))
    return;
  double* point = changed;
  // The corrections' curve has the same degree as the tangents' own, so adding control points adds
  // the curves.
  for (const nq_cnd* node = through->first; node; node = node->next, point += 3)
    nq_V_ApB(point, node->crd, point, 3);
}
