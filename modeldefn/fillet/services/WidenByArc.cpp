#include "modeldefn/fillet/services/WidenByArc.h"

#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/tube/ApproxCircle.h"
#include "modeldefn/fillet/tube/TubeProfile.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// Each section is cut from the full circle that is tangent to the old one at its start and has its
// centre on the normal at its end. The sections are then fitted as a tube, on the old knots.

using namespace msf;
using krNQ::OwnedSpline;

namespace {

// Gives an arc of degree 7 the surface's curvature at its start; its point and derivative at t
// stay. The third point's move is made up for by the next two, so that the change as a whole is
// t^2 (1 - t)^3 times a square with its root there.
void bendStart(double* cvs, const SurfacePoint& S, double t) {
  const Vector before = pointOf(cvs, 2);
  Vector N = unit(cross(unit(S.Su), unit(S.Sv)));
  if ((before - S.P) * N < 0) N = -N;
  const double curvature = cross(S.Sv, S.Svv).length() / std::pow(S.Sv.length(), 3);
  zs_msf_set_Bez_P2(7, Triple(N), cvs, cvs + 3, cvs + 6, S.Svv * N < 0 ? -curvature : curvature);
  const Vector move = pointOf(cvs, 2) - before;
  const double ratio = (1 - t) / t;
  store(pointOf(cvs, 3) - 1.2 * ratio * move, cvs + 9);
  store(pointOf(cvs, 4) + 0.6 * ratio * ratio * move, cvs + 12);
}

bool zs_msf_xse_arc_extended(const nq_surface* srf, double u, double degrees, int degree,
                             double* cvs) {
  const Interval v = surfaceDomainOf(srf).v;
  const double uv[2][2] = {{u, v.t0}, {u, v.t1}};
  const auto start = evalSurface(srf, uv[0], 2), end = evalSurface(srf, uv[1], 1);
  if (!start || !end) return false;
  const Vector N = unit(cross(unit(start->Su), unit(start->Sv))), Y = unit(start->Sv),
               T = unit(end->Sv);
  // The normals of a half circle are one line, and its centre is their middle.
  const bool isHalf = std::abs(N * T) < NQ_tol_machsqrt && Y * T < 0;
  const Vector chord = end->P - start->P;
  const double toCentre = isHalf ? chord * N / 2 : chord * T / (N * T), r = std::abs(toCentre);
  if (!(r > NQ_tol_mach10) || std::abs(N * T) < (isHalf ? 0 : NQ_tol_mach10)) return false;
  const Vector centre = start->P + toCentre * N, X = (start->P - centre) / r;
  const Vector spoke = end->P - centre;
  const double turn = std::atan2(-(spoke * Y), -(spoke * X)) + std::numbers::pi + degrees * kDegree;
  if (!(turn > 0 && turn < 360 * kDegree)) return false;

  OwnedSpline circle;
  zs_msf_bs_1span_full_circ(degree, Triple(centre), Triple(X), Triple(Y), r, circle.address());
  double t = 0, oldEnd = 0;
  rma_clspt_crv(circle, Triple(centre + r * (std::cos(turn) * X + std::sin(turn) * Y)), 0, &t);
  if (!(t > NQ_tol_knot) || nq_Bez01_spl_l(t, circle) != 0) return false;
  nq_boxdel(circle);
  double* point = cvs;
  for (const nq_cnd* node = circle->first; node; node = node->next, point += 3)
    nq_V_copy(node->crd, point, 3);
  if (degree == 5) return true;
  if (rma_clspt_crv(circle, Triple(end->P), 0, &oldEnd) != 0 || !(oldEnd > NQ_tol_knot))
    return false;
  bendStart(cvs, *start, oldEnd);
  return true;
}

krNQ::OwnedSurface zs_msf_xtd_srf_v_by_arc(nq_surface* srf, double degrees, double tolDist,
                                           double tolAng, FitOptions options) {
  const int degree = srf->degv == 3 ? 5 : 7;
  const OwnedHeader scratch = headerForSections(degree, srf, tolDist, tolAng);
  scratch->fillet_kind = kTube;
  zs_msf_update_tube_data(scratch.get(), 0, 0, degree, 1, 0, 90);  // only its knots count
  const double v = surfaceDomainOf(srf).v.t0;
  const int perSpan = options.bez_spans ? std::max(srf->degu, 2) : 2;
  for (double u : samplesInU(srf, zs_msf_refit_n_xses(srf, srf->degu), perSpan)) {
    double cvs[3 * kMostSectionPoints];
    if (zs_msf_check_abort() || !zs_msf_xse_arc_extended(srf, u, degrees, degree, cvs)) return {};
    addSectionOn(scratch.get(), u, v, -1, cvs);
  }
  options.u_degree = srf->degu;
  return fitAndTake(scratch.get(), options);
}

}  // namespace

int zs_msf_xtd_fil_rail_by_arc(nq_srfl* surfaces, int bezSpans, double angle, double tolDist,
                               double tolAng, int fitCount, int fitMaxSpans) {
  if (!surfaces || surfaces->n < 1) return -1;
  zs_msf_check_abort_set_false();
  const FitOptions options{kSplitAtSideKnots, 2, 0, fitCount, fitMaxSpans, 0, 1, bezSpans};
  for (nq_srfs* member : members(surfaces)) {
    if (!member->srf) return -1;
    krNQ::OwnedSurface wider =
        zs_msf_xtd_srf_v_by_arc(member->srf, angle, tolDist, tolAng, options);
    if (!wider) return zs_msf_check_abort() ? kAborted : -1;
    nq_delete(&member->srf);
    member->srf = wider.release();
  }
  return 0;
}
