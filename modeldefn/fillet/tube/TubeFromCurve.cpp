// The curve is cut at its corners, and a circle is swept along each part up to the mitres, the
// slanting planes in which neighbours meet. If one part fails, all are made again with twice as
// many spans in the circle.

#include "modeldefn/fillet/tube/TubeFromCurve.h"

#include <vector>

#include "modeldefn/fillet/rails/EndPace.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/Settings.h"
#include "modeldefn/fillet/stages/SurfaceLists.h"
#include "modeldefn/fillet/tube/ApproxCircle.h"
#include "modeldefn/fillet/tube/TubeJoints.h"
#include "modeldefn/fillet/tube/TubeSweep.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using namespace msf;
using krNQ::Owned;
using krNQ::OwnedCurve;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;

namespace {

// How coarse an open tube may be, as a share of its radius; 1 % with a reserve for what lies
// between samples.
constexpr double kCoarse = 0.0095;
constexpr double kCoarsest = 0.05;  // of any tube, whatever dist_tol allows
constexpr double kRound = 0.002;    // what a periodic circle may be off
constexpr double kStraight = 0.1;   // of the tolerance, which a mitre may miss by
constexpr int kMostFirstSpans = 100, kMostCircleSpans = 16;

double errorOf(const nq_spline* unitCircle) {
  constexpr int kSteps = 50;
  double error = 0;
  for (int i = 0; i <= kSteps; ++i) {
    double P[3];
    nq_eval1_0(domainOf(unitCircle).at(double(i) / kSteps), unitCircle, P);
    error = std::max(error, std::abs(nq_v_len(P, 3) - 1));
  }
  return error;
}

// The unit circle from (1, 0) on. It gets more spans than asked for when it would not be round.
OwnedSpline unitCircle(bool closed, int degree, int spans) {
  if (!closed) {
    degree = degree <= 3 ? 3 : degree < 7 ? 5 : 7;
    const int most = kMostSectionPoints - degree;
    return OwnedSpline(zs_msf_approx_circle(
        3, degree, std::clamp(spans, degree == 3 ? most : 1, most), 0, 360, 1));
  }
  degree = std::clamp(degree, 2, kMostSectionPoints);
  for (spans = std::clamp(spans, 3, kMostSectionPoints);; ++spans) {
    OwnedSpline circle(zs_approx_circle_periodic(3, degree, spans, 1));
    if (spans == kMostSectionPoints || errorOf(circle) < kRound) return circle;
  }
}

// A copy of the circle with each span in two halves.
OwnedSpline refined(const nq_spline* circle) {
  OwnedSpline finer(nq_bs_copy(circle));
  for (const nq_cnd* node = circle->first; node != circle->end; node = node->next)
    nq_bs_add_knot((*node->kn + *node->next->kn) / 2, 1, finer, NQ_tol_knot);
  return finer;
}

// One spline of all pieces, whose clamped ends are moved together where they don't meet quite. Null
// when they lie further apart.
OwnedSpline spineOf(const nq_curve* curve, double tol) {
  const OwnedCurve copy(nq_crv_copy(curve));
  for (nq_spline* piece : nqi::Ring(copy->first)) {
    double *end = nq_cnd_bs_right(piece)->crd, *start = piece->next->first->crd;
    const double gap = nq_v_dist(end, start, copy->dim);
    if (piece->next == copy->first || gap <= NQ_tol_dist || gap > tol) continue;
    nq_V_mid(end, start, end, copy->dim);
    nq_V_copy(end, start, copy->dim);
  }
  const OwnedCurve joined(nq_crv_bs(nq_bs_crv(copy)));
  return OwnedSpline(joined && joined->n == 1 ? nq_bs_copy(joined->first) : nullptr);
}

// Where the curve's pieces end, when it starts at 0.
std::vector<double> pieceEnds(const nq_curve* curve) {
  std::vector<double> ends{0};
  for (const nq_spline* piece : nqi::Ring(curve->first))
    ends.push_back(ends.back() + domainOf(piece).length());
  return ends;
}

// The parts of the interval between breaks, which rise.
std::vector<Interval> partsOf(Interval whole, const std::vector<double>& breaks) {
  std::vector<Interval> parts{whole};
  for (double t : breaks)
    if (t > parts.back().t0 + NQ_tol_knot && t < whole.t1 - NQ_tol_knot) {
      parts.back().t1 = t;
      parts.push_back({t, whole.t1});
    }
  return parts;
}

// `goesOn`: from the last surface of the list, as a part of it.
void append(nq_srfl*& list, OwnedSurface srf, bool goesOn) {
  if (!list)
    list = nq_bld_srfl(srf.release());
  else if (!goesOn || nq_srf_mrg_u(&list->first->prev->srf, srf.address()) != 0)
    nq_srfl_app_srf(list, srf.release());
}

// How a tube is made along its curve.
struct Plan {
  std::vector<double> breaks;  // where surfaces begin, besides corners
  int degree, spans;           // these to begin with, of the whole curve
  double tol, mitred_tol;      // the latter next to corners
};

// Null when one of the surfaces fails.
Owned<nq_srfl> surfacesAlong(const std::vector<TubePath>& paths, const nq_spline* circle,
                             const Plan& plan) {
  double whole = 0;
  for (const TubePath& path : paths) whole += path.domain().length();
  Owned<nq_srfl> tube;
  for (const TubePath& path : paths)
    for (Interval part : partsOf(path.domain(), plan.breaks)) {
      const bool mitred = path.leansAt(0) || path.leansAt(1);
      const long spans = std::lround(plan.spans * part.length() / whole);
      OwnedSurface srf = sweepCircle(path, circle,
                                     {.range = part,
                                      .degree = plan.degree,
                                      .spans = std::max(int(spans), 1),
                                      .tolerance = mitred ? plan.mitred_tol : plan.tol});
      if (!srf) return {};
      const bool startsPiece = std::ranges::any_of(
          plan.breaks, [&](double t) { return std::abs(t - part.t0) <= NQ_tol_knot; });
      append(*tube.address(), std::move(srf), !startsPiece && !path.leansAt(0));
    }
  return tube;
}

}  // namespace

nq_srfl* zs_tube_from_crv(const nq_curve* crv, double radius, const nq_spline* radius_law,
                          int fit_u_degree, int split_count, int bezier, int by_pieces, int closed,
                          double dist_tol, int degree, int spans, int carrier_opt0,
                          int carrier_opt1) {
  if (nq_id_object(crv) != NQ_K_CRV) return nullptr;
  TubeInput in{radius, radius_law, 0, 0, {carrier_opt0, carrier_opt1}};
  double angle_tol;
  zs_msf_verify_tolerances(dist_tol, 0, &in.dist_tol, &angle_tol);
  const OwnedCurve curve = leavingItsEnds(crv, in.dist_tol);
  const OwnedSpline spine = curve ? spineOf(curve, in.dist_tol) : OwnedSpline();
  const double length = nq_len_bs(spine, in.dist_tol, nullptr);
  if (!spine || !(length > NQ_tol_dist) || !std::isfinite(length)) return nullptr;
  nq_bs_re_par(spine, 0);
  OwnedSpline circle = unitCircle(closed, degree, spans);
  if (!circle) return nullptr;

  const bool divided = split_count < 1 && (bezier || by_pieces);
  if (fit_u_degree < 1 && divided) fit_u_degree = spine->deg;
  const double thinnest = radius_law ? std::ranges::min(samplesOf(radius_law)) : radius;
  const double fine = std::min(in.dist_tol, kCoarsest * thinnest);
  const double coarse = std::max(fine, (kCoarse - errorOf(circle)) * thinnest);
  in.mitre_tol = kStraight * coarse;
  const Plan plan{divided ? pieceEnds(curve) : std::vector<double>(),
                  std::clamp(fit_u_degree, 2, kHighestDegree),
                  std::min(split_count, kMostFirstSpans), closed ? fine : coarse, coarse};

  const OwnedHeader header(new zs_msf_header);
  for (;; circle = refined(circle)) {  // a mitre beside a bend may need more than a circle does
    const RoundFit round(circle);
    header->filSrf = surfacesAlong(tubePathsAlong(spine, round, in), circle, plan).release();
    if (header->filSrf) break;
    if (2 * circle->n > kMostCircleSpans) return nullptr;
  }
  header->bez_spans = bezier && divided;
  zs_msf_rev_filSrf_in_u(header.get());
  zs_msf_filSrf_to_bezSrfsU(header.get());
  return std::exchange(header->filSrf, nullptr);
}
