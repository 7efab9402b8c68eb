#include "modeldefn/fillet/tube/TubeFromCurve.h"

#include <vector>

#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/Settings.h"
#include "modeldefn/fillet/stages/SurfaceLists.h"
#include "modeldefn/fillet/tube/ApproxCircle.h"
#include "modeldefn/fillet/tube/TubeSweep.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using namespace msf;
using krNQ::OwnedSpline;
using krNQ::OwnedSurface;

namespace {

constexpr double kCoarse = 0.01;    // an open tube's tolerance, as a share of its radius
constexpr double kCoarsest = 0.05;  // of any tube, whatever dist_tol allows
constexpr double kRound = 0.002;    // what an open one's circle may take of its tolerance
constexpr int kMostFirstSpans = 100;

// From (1, 0) on. It gets more spans than asked for when it would not be round.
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
    double P[3];
    nq_eval1_0(0.5 / spans, circle, P);
    if (spans == kMostSectionPoints || std::abs(nq_v_len(P, 3) - 1) < kRound) return circle;
  }
}

// Where the curve's pieces end, when it starts at 0.
std::vector<double> pieceEnds(const nq_curve* curve) {
  std::vector<double> ends{0};
  for (const nq_spline* piece : nqi::Ring(curve->first))
    ends.push_back(ends.back() + domainOf(piece).length());
  return ends;
}

// Of the interval, between breaks that rise.
std::vector<Interval> partsOf(Interval whole, const std::vector<double>& breaks) {
  std::vector<Interval> parts{whole};
  for (double t : breaks)
    if (t > parts.back().lo + NQ_tol_knot && t < whole.hi - NQ_tol_knot) {
      parts.back().hi = t;
      parts.push_back({t, whole.hi});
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

}  // namespace

nq_srfl* zs_tube_from_crv(const nq_curve* crv, double radius, const nq_spline* radius_law,
                          int fit_u_degree, int split_count, int bezier, int by_pieces, int closed,
                          double dist_tol, int degree, int spans, int carrier_opt0,
                          int carrier_opt1) {
  if (nq_id_object(crv) != NQ_K_CRV) return nullptr;
  const OwnedSpline law(nq_bs_copy(radius_law));
  if (law) nq_bs_chv_ln01(law);
  TubeInput in{radius, law, 0, {carrier_opt0, carrier_opt1}};
  double angle_tol;
  zs_msf_verify_tolerances(dist_tol, 0, &in.dist_tol, &angle_tol);
  const OwnedSpline spine(nq_bs_crv(crv));  // more than one when the pieces don't meet
  if (!spine || spine->next != spine) return nullptr;
  const double length = nq_len_bs(spine, in.dist_tol, nullptr);
  if (!(length > NQ_tol_dist) || !std::isfinite(length)) return nullptr;
  nq_bs_re_par(spine, 0);
  const OwnedSpline circle = unitCircle(closed, degree, spans);
  if (!circle) return nullptr;

  split_count = std::min(split_count, kMostFirstSpans);
  const bool divided = split_count < 1 && (bezier || by_pieces);
  const std::vector<double> breaks = divided ? pieceEnds(crv) : std::vector<double>();
  if (fit_u_degree < 1 && divided) fit_u_degree = spine->deg;
  const double thinnest = law ? std::ranges::min(samplesOf(law)) : radius;
  const double fine = std::min(in.dist_tol, kCoarsest * thinnest);
  const double coarse = std::max(fine, (kCoarse - kRound) * thinnest);
  const OwnedHeader header(new zs_msf_header);
  for (const TubePath& path : tubePathsAlong(spine, in))
    for (Interval part : partsOf(path.domain(), breaks)) {
      const double share = part.length() / domainOf(spine).length();
      const bool mitred = path.leansAt(0) || path.leansAt(1);
      OwnedSurface srf = sweepCircle(path, circle,
                                     {.range = part,
                                      .degree = std::clamp(fit_u_degree, 2, kHighestDegree),
                                      .spans = std::max(int(std::lround(split_count * share)), 1),
                                      .tolerance = closed && !mitred ? fine : coarse});
      if (!srf) return nullptr;
      const bool startsPiece = std::ranges::any_of(
          breaks, [&](double t) { return std::abs(t - part.lo) <= NQ_tol_knot; });
      append(header->filSrf, std::move(srf), !startsPiece && !path.leansAt(0));
    }
  header->bez_spans = bezier && divided;
  zs_msf_rev_filSrf_in_u(header.get());
  zs_msf_filSrf_to_bezSrfsU(header.get());
  return std::exchange(header->filSrf, nullptr);
}
