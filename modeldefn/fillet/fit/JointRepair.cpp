/*
 * Cuts out the Bezier spans on either side of each joint of a section spline and turns them into
 * surfaces, to measure how far normals and curvatures disagree there. Where they disagree too
 * much, the two copies get averaged derivatives and are measured again, and only a pair that
 * passes is copied back into the spline. Later joints therefore see the spans as earlier repairs
 * left them.
 */
#include "modeldefn/fillet/fit/JointRepair.h"

#include <cstdlib>

#include "krNQ/Owned.h"
#include "krString/format.h"
#include "modeldefn/fillet/fit/SectionSpline.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using namespace msf;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;

namespace {

constexpr double kRepairedSine = 0.001745;  // a tenth of a degree
constexpr double kNoCurvature = 1e-9;

double flatRadius() {
  const char* text = std::getenv("VINDO_G2_INFINITY_TOL");
  return text ? krString::toDouble(text) : 100000;
}

nq_spline* spanFrom(nq_spline* S, nq_cnd* node) {
  S->cur = node;
  return nq_bs_sp_to_Bez(S, nullptr);
}

bool isSmooth(const zs_msf_header* header, const nq_spline* left, const nq_spline* right, int cont,
              double angle_tol, double g2_tol) {
  const OwnedSurface s1(zs_msf_fit_bs_to_srf(header, left)),
      s2(zs_msf_fit_bs_to_srf(header, right));
  double sine, g2;
  return s1 && s2 && zs_msf_srf_joint_dev(s1, s2, cont, angle_tol, g2_tol, &sine, &g2);
}

// Both spans get the mean of their derivatives up to the order `cont`.
void zs_msf_srf_joint_average(nq_spline* left, nq_spline* right, int cont) {
  const double h1 = domainOf(left).length(), h2 = domainOf(right).length();
  const nq_cnd *before = nq_cnd_bs_right(left)->prev, *behind = right->first->next;
  for (int c = 0; c < left->dim; ++c) {
    const double P = right->first->crd[c];
    double &L1 = before->crd[c], &R1 = behind->crd[c];
    // The factor for the degree is left out, as it is the same for both spans and cancels. With P
    // = 0, L1 = -1, h1 = 1, R1 = 4 and h2 = 2, the slopes 1 and 2 have the mean 1.5, so L1 becomes
    // -1.5 and R1 becomes 3. P itself stays.
    const double slope = ((P - L1) / h1 + (R1 - P) / h2) / 2;
    L1 = P - h1 * slope;
    R1 = P + h2 * slope;
    if (cont < 2) continue;
    double &L2 = before->prev->crd[c], &R2 = behind->next->crd[c];
    // Needs L1 and R1 as just moved, so that the new L2 and R2 give both spans the same second
    // derivative.
    const double bend = ((L2 + P - 2 * L1) / (h1 * h1) + (R2 + P - 2 * R1) / (h2 * h2)) / 2;
    L2 = 2 * L1 - P + h1 * h1 * bend;
    R2 = 2 * R1 - P + h2 * h2 * bend;
  }
}

void zs_msf_fit_joint_write_back(const nq_spline* span, nq_cnd* start) {
  for (const nq_cnd* node = span->first; node; node = node->next, start = start->next)
    nq_V_copy(node->crd, start->crd, span->dim);
}

}  // namespace

int zs_msf_srf_joint_dev(const nq_surface* s1, const nq_surface* s2, int cont, double angle_tol,
                         double g2_tol, double* sine, double* g2) {
  constexpr int kSteps = 10;
  const double flat = flatRadius(), u2 = surfaceDomainOf(s2).u.t0;
  const SurfaceDomain domain = surfaceDomainOf(s1);
  *sine = *g2 = 0;
  for (int i = 0; i <= kSteps; ++i) {
    const double u1 = domain.u.t1, v = domain.v.clamp(domain.v.at(double(i) / kSteps));
    Triple Su, Sv, N1, N2;
    if (nq_eval2_1normal(u1, v, s1, 1, nullptr, Su, Sv, N1) != 0 ||
        nq_eval2_0normal(u2, v, s2, 1, nullptr, N2) != 0)
      continue;
    *sine = std::max(*sine, sineBetween(Vector(N1.xyz), Vector(N2.xyz)));
    // Lies in the tangent plane of s1, square to the joint. Both curvatures are taken in this one
    // direction, or they could not be compared.
    const Triple overJoint(cross(Vector(N1.xyz), Vector(Sv.xyz)));
    if (double k1, k2; cont == 2 && zs_msf_srf_kN_ortho_rail(s1, u1, v, N1, overJoint, &k1) == 0 &&
                       zs_msf_srf_kN_ortho_rail(s2, u2, v, N2, overJoint, &k2) == 0)
      *g2 = std::max(*g2, nq_q_vda_G2_deviation(k1, k2, kNoCurvature, flat, 1, nullptr));
  }
  return *sine <= angle_tol && (cont != 2 || *g2 <= g2_tol);
}

int zs_msf_fit_repair_joints(int mode, double g2_tol, const zs_msf_header* header, nq_spline* S) {
  if ((mode != 1 && mode != 2) || S->deg < 3) return 0;
  // A repair of second order moves two points on each side of a joint. Degree 5 has six, so the
  // joints at both ends of a span move different ones; in degree 4 they would share the middle
  // one.
  const int cont = S->deg >= 5 ? mode : 1;
  bool repaired = false, failed = false;
  nq_cnd* start = S->first;
  for (nq_cnd* joint = start->next; joint != S->end; joint = joint->next) {
    if (joint->kn == joint->next->kn) continue;
    const OwnedSpline left(spanFrom(S, start)), right(spanFrom(S, joint));
    if (!isSmooth(header, left, right, cont, header->angle_tol, g2_tol)) {
      zs_msf_srf_joint_average(left, right, cont);
      // Judged by kRepairedSine, not by the angle_tol of the header that called for the repair.
      const bool smooth = isSmooth(header, left, right, cont, kRepairedSine, g2_tol);
      (smooth ? repaired : failed) = true;
      if (smooth) {
        zs_msf_fit_joint_write_back(left, start);
        zs_msf_fit_joint_write_back(right, joint);
      }
    }
    start = joint;
  }
  return repaired ? 1 : failed ? 2 : 0;
}
