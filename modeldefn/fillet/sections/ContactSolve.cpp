#include "modeldefn/fillet/sections/ContactSolve.h"

namespace msf {

Walker::Walker(const nq_surface* srf, int sign, double* uv) {
  nq_set_sp1(&m_point, uv);
  nq_set_srfdat(&m_data, srf, sign < 0 ? -1 : 1, &m_point);
  uv[0] = Interval{m_data.u0, m_data.u1}.clamp(uv[0]);
  uv[1] = Interval{m_data.v0, m_data.v1}.clamp(uv[1]);
}

bool Walker::evaluate() {
  nq_sp1& p = m_point;
  return nq_eval2_1normal(p.uv[0], p.uv[1], m_data.srf, 1, p.P, p.Pu, p.Pv, p.N) == 0;
}

bool zs_msf_osrf_eval(nq_srfdat* side, double d) {
  const nq_osrf offset{{NQ_K_OSRF}, const_cast<nq_surface*>(side->srf), d, {}, 0};
  nq_sp1* p = side->sp;
  if (nq_eval2_1(p->uv[0], p->uv[1], &offset, p->P, p->Pu, p->Pv) != 0) return false;
  if (sineBetween(unit(Vector(p->Pu)), unit(Vector(p->Pv))) > NQ_tol_mach10) return true;
  // A pole has no two directions to step in, but a place just beside it has.
  constexpr double kInwards = 1e-5;
  p->uv[0] += kInwards * (side->u0 + side->u1 - 2 * p->uv[0]);
  p->uv[1] += kInwards * (side->v0 + side->v1 - 2 * p->uv[1]);
  return nq_eval2_1(p->uv[0], p->uv[1], &offset, p->P, p->Pu, p->Pv) == 0;
}

bool stepTowards(nq_srfdat* side, const Vector& target) {
  double duv[2];
  if (nq_tanpl_duv(side, Triple(target), duv) != 0 || !std::isfinite(duv[0] + duv[1])) return false;
  nq_set_duv(side, duv);
  return true;
}

double finest(const nq_srfdat* side, double tol) {
  return attainable(tol, Vector(side->sp->Pu), Vector(side->sp->Pv));
}

}  // namespace msf

using namespace msf;

int zs_msf_x_sspl_off_it(nq_srfdat* side0, nq_srfdat* side1, int o0, int o1, double r,
                         const double* plane_point, const double* plane_normal, double* centre,
                         double tol) {
  constexpr int kMostSteps = 17;
  const Vector n(plane_normal);
  for (int step = 1; step <= kMostSteps; ++step) {
    if (!zs_msf_osrf_eval(side0, o0 * r) || !zs_msf_osrf_eval(side1, o1 * r)) return 0;
    const Vector O0(side0->sp->P), O1(side1->sp->P);
    Vector M0 = cross(unit(Vector(side0->sp->Pu)), unit(Vector(side0->sp->Pv)));
    Vector M1 = cross(unit(Vector(side1->sp->Pu)), unit(Vector(side1->sp->Pv)));
    if (!makeUnit(M0) || !makeUnit(M1)) return 0;
    // The tangent planes meet in the line through X along L.
    Vector L = cross(M1, M0);
    if (!makeUnit(L, NQ_tol_machsqrt)) return -1;
    if (std::abs(L * n) < NQ_tol_machsqrt) return -2;
    const Vector w = cross(L, M0), X = O0 + (O1 - O0) * M1 / (w * M1) * w;
    const Vector C = X + (Vector(plane_point) - X) * n / (L * n) * L;
    store(C, centre);
    if (!stepTowards(side0, C) || !stepTowards(side1, C)) return -3;
    if (distance(O0, C) < finest(side0, tol) && distance(O1, C) < finest(side1, tol)) return step;
  }
  return 0;
}

int zs_msf_osrf_osrf_pl(double r, const double* rail_point, const double* rail_tangent,
                        const nq_surface* srf0, int o0, const nq_surface* srf1, int o1,
                        zs_msf_xsection* x) {
  Vector n(rail_tangent);
  if (!makeUnit(n)) return -1;
  Walker sides[] = {{srf0, o0, x->uv0}, {srf1, o1, x->uv1}};
  // Each step doubles the digits, so the one from a thousandth of the radius is the last as a rule.
  // The contacts, which are needed anyway, tell whether it was.
  int steps = 0;
  for (double tol : {1e-3 * std::abs(r), contactTolerance()}) {
    const int more = zs_msf_x_sspl_off_it(sides[0].data(), sides[1].data(), o0, o1, r, rail_point,
                                          Triple(n), x->centre, std::max(tol, contactTolerance()));
    if (more <= 0) return more;
    steps += more;
    double miss = 0;
    for (int side : {0, 1}) {
      if (!sides[side].evaluate()) return -1;
      store(sides[side].point(), x->point(side));
      miss += distance(sides[side].point() + r * sides[side].normal(), Vector(x->centre));
    }
    if (miss < 0.1 * contactTolerance()) break;
  }
  Vector axis = cross(sides[1].normal(), sides[0].normal());
  return makeUnit(axis) && axis * n < kLeastAxisCosine ? 0 : steps;
}
