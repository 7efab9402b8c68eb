/*
 * Computes curvatures of a surface at a point and turns directions in space into steps in u and v.
 * The curvature functions fill a Forms from one evaluation and work on its coefficients; the
 * direction functions share inTangentPlane. The working records tie a surface, its domain and a
 * point together: nq_set_srfdat fills them, nq_tanpl_duv finds the step towards a point in space,
 * and nq_set_duv takes it. Success is reported in two ways, as nonzero by the nq_srf_dV_map
 * functions and as 0 by the others that return a status.
 */
#include <algorithm>
#include <cmath>

#include "nq/nq_surface.h"
#include "nq/nq_vector.h"

// Curvature, and steps in the parameter plane that follow a direction in space.

namespace {

// First and second fundamental form with the unit normal along Su x Sv.
struct Forms {
  double E, F, G, L, M, N;
  double normal[3], Su[3], Sv[3];

  // False without a normal.
  bool compute(double u, double v, const nq_ob* s) {
    double Suu[3], Suv[3], Svv[3];
    if (nq_id_object(s) != NQ_K_SRF && nq_id_object(s) != NQ_K_FACE) return false;
    if (s->kind == NQ_K_FACE) s = static_cast<const nq_face*>(s)->srf;
    if (!s || static_cast<const nq_surface*>(s)->dim != 3) return false;
    nq_eval2_2(u, v, s, nullptr, Su, Sv, Suu, Suv, Svv);
    nq_V_AxB(Su, Sv, normal);
    const double length = nq_v_len(normal, 3);
    // The cross product is |Su| |Sv| times the sine of their angle, so the test does not depend on
    // the scale of the surface. Vanishing derivatives, as at a pole, fail it too.
    if (!(length > NQ_tol_mach10 * nq_v_len(Su, 3) * nq_v_len(Sv, 3))) return false;
    nq_V_aA(1 / length, normal, normal, 3);
    E = nq_v_dot(Su, Su, 3), F = nq_v_dot(Su, Sv, 3), G = nq_v_dot(Sv, Sv, 3);
    L = nq_v_dot(Suu, normal, 3), M = nq_v_dot(Suv, normal, 3), N = nq_v_dot(Svv, normal, 3);
    return true;
  }
};

// a Su + b Sv = the part of V in the tangent plane.
bool inTangentPlane(const double* V, const double* Su, const double* Sv, double* a, double* b) {
  // Taking the dot product with Su and with Sv gives two equations for a and b, in which the part
  // of V along the normal drops out.
  const double F = nq_v_dot(Su, Sv, 3);
  return nq_slv_2x2(nq_v_dot(Su, Su, 3), F, F, nq_v_dot(Sv, Sv, 3), nq_v_dot(V, Su, 3),
                    nq_v_dot(V, Sv, 3), a, b);
}

bool makeUnit(double* a, double* b) {
  // This is the length in the parameter plane, not that of the step in space.
  const double length = std::hypot(*a, *b);
  if (!(length > 0)) return false;
  *a /= length;
  *b /= length;
  return true;
}

}  // namespace

int nq_curva_srf(double u, double v, const nq_surface* s, double* k1, double* k2) {
  Forms f;
  *k1 = *k2 = 0;
  if (!f.compute(u, v, s)) return -1;
  const double area = f.E * f.G - f.F * f.F;
  const double gauss = (f.L * f.N - f.M * f.M) / area;
  const double mean = (f.E * f.N - 2 * f.F * f.M + f.G * f.L) / (2 * area);
  // Rounding can make the difference slightly negative where both curvatures are equal, as on a
  // sphere.
  const double spread = std::sqrt(std::max(mean * mean - gauss, 0.0));
  // The larger one first; the smaller from the product, which keeps its digits.
  const double large = mean >= 0 ? mean + spread : mean - spread;
  // With mean = 1 and gauss = 0.75, spread is 0.5, large is 1.5 and small is 0.5. If large is 0,
  // both are 0.
  const double small = large != 0 ? gauss / large : 0;
  *k1 = std::max(large, small);
  *k2 = std::min(large, small);
  return 0;
}

int nq_curva_srf_ns(const double* uv, const double* B, int, int flip, const nq_ob* s, double* k,
                    int* status) {
  Forms f;
  double T[3], a, b;
  *k = 0;
  int result = -1;
  if (f.compute(uv[0], uv[1], s)) {
    // T is the direction in which the plane with normal B cuts the tangent plane; it vanishes when
    // B is parallel to the surface normal, and the call then fails.
    nq_V_AxB(f.normal, B, T);
    if (nq_V_unit(T, T, 3) && inTangentPlane(T, f.Su, f.Sv, &a, &b)) {
      *k = f.L * a * a + 2 * f.M * a * b + f.N * b * b;  // T is a unit vector
      if (flip) *k = -*k;
      result = 0;
    }
  }
  if (status) *status = result;
  return result;
}

int nq_srf_dV_map_duv_not_unitized(const nq_surface* s, const double* V, double u, double v,
                                   double* a, double* b) {
  double Su[3], Sv[3];
  *a = *b = 0;
  if (!s || !s->first || s->dim != 3) return 0;
  nq_eval2_1(u, v, s, nullptr, Su, Sv);
  return inTangentPlane(V, Su, Sv, a, b);
}
int nq_srf_dV_map_duv(const nq_surface* s, const double* V, double u, double v, double* a,
                      double* b) {
  return nq_srf_dV_map_duv_not_unitized(s, V, u, v, a, b) && makeUnit(a, b);
}
int nq_set_ssx_pdir(const double* W, const double* Su, const double* Sv, double* du, double* dv) {
  return inTangentPlane(W, Su, Sv, du, dv) && makeUnit(du, dv) ? 0 : -1;
}

// ---- Working records

void nq_set_sp1(nq_sp1* point, double* uv) {
  *point = {};
  // Only the pointer is kept, so nq_set_duv later moves the caller's own uv, which must outlive
  // the record.
  point->uv = uv;
}

void nq_set_srfdat(nq_srfdat* data, const nq_surface* s, int sign, nq_sp1* point) {
  *data = {s, sign, point, 0, 0, 0, 0};
  if (!s || !s->first) return;
  data->u0 = *s->first->ku, data->u1 = *s->end->ku;
  data->v0 = *s->first->kv, data->v1 = *s->end->kv;
}

int nq_tanpl_duv(const nq_srfdat* data, const double* Q, double* duv) {
  double V[3];
  // P, Pu and Pv must already hold the point and derivatives at the current uv.
  nq_V_AmB(Q, data->sp->P, V, 3);
  return inTangentPlane(V, data->sp->Pu, data->sp->Pv, &duv[0], &duv[1]) ? 0 : -1;
}

namespace {

double step(double t, double by, double t0, double t1, int form) {
  t += by;
  if (t >= t0 && t <= t1) return t;
  if (form != 1 && form != 2) return std::clamp(t, t0, t1);
  // Forms 1 and 2 go round: on 0 to 10, 12 becomes 2 and -3 becomes 7. fmod keeps the sign, hence
  // the correction below.
  t = t0 + std::fmod(t - t0, t1 - t0);
  return t < t0 ? t + (t1 - t0) : t;
}

}  // namespace

void nq_set_duv(nq_srfdat* data, const double* duv) {
  double* uv = data->sp->uv;
  uv[0] = step(uv[0], duv[0], data->u0, data->u1, data->srf->formu);
  uv[1] = step(uv[1], duv[1], data->v0, data->v1, data->srf->formv);
}
