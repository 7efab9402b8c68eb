/*
 * Lengthens a fitted fillet at the ends asked for and removes the joints that this leaves in its
 * surfaces. extendAndRefit() works out which ends are still to do and hands them to an Extender,
 * which notes the u range first, since later steps find the joints from it. Its run() cuts off
 * outer spans if only those may change, extends both ends, smooths the end surfaces and puts the
 * cut spans back. A smoothed surface replaces the old one in the header's list only if it passes
 * the checks on distance, angle and span count, otherwise the joint stays.
 */
#include "modeldefn/fillet/extend/Refit.h"

#include "modeldefn/fillet/extend/Combine.h"
#include "modeldefn/fillet/extend/EndSurface.h"
#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/tube/TubeProfile.h"
#include "nq/nq_surface.h"
#include "nq/nq_vector.h"

// A merged piece meets its surface at a knot of full multiplicity. That joint is either blended
// away (Combine.h), or the whole surface is sampled and fitted anew.

namespace msf {
namespace {

using krNQ::OwnedSurface;

// The length of a span in u: the mean of both edges.
double lengthOfSpan(const nq_surface* srf, Interval span) {
  // The points alternate between P[0] and P[1], so each step measures from the one before. Halving
  // each chord makes the sum over both edges their mean.
  constexpr int kSteps = 10;
  const Interval v = surfaceDomainOf(srf).v;
  double length = 0;
  for (double edge : {v.t0, v.t1}) {
    Triple P[2];
    for (int i = 0; i <= kSteps; ++i) {
      nq_eval2_0(span.at(double(i) / kSteps), edge, srf, P[i % 2]);
      if (i > 0) length += nq_v_dist(P[0], P[1], 3) / 2;
    }
  }
  return length;
}

// Gives the outermost span a place of its own in the list; false when it has that.
bool zs_msf_split_end_span(int end, nq_srfl* list) {
  // With knots 0, 1, 2, 3 the cut is at 2 for the end and at 1 for the start. A surface with fewer
  // than 3 distinct knots is a single span already and is left whole.
  nq_surface*& srf = endMember(list, end)->srf;
  const std::vector<double> knots = distinctKnotsInU(srf);
  nq_surface* upper = nullptr;
  if (knots.size() < 3 || nq_srf_div(knots[end ? knots.size() - 2 : 1], 1, &srf, &upper) != 0 ||
      !upper)
    return false;
  // After the cut srf is the lower part. At the end the upper part is added as a new member; at
  // the start the upper part stays in the old member and the lower one goes in front.
  addAtEnd(end, list, end ? upper : std::exchange(srf, upper));
  return true;
}

// Undoes zs_msf_split_end_span(). The surface is taken out of the outer member before that member
// is freed, and at the start the list must first be made to begin at the inner one.
void zs_msf_merge_end_span(int end, nq_srfl* list) {
  nq_srfs* outer = endMember(list, end);
  nq_srfs* inner = end ? outer->prev : outer->next;
  mergeAtEnd(end, &inner->srf, std::exchange(outer->srf, nullptr));
  if (!end) list->first = inner;
  nq_db_srfs(outer);
  --list->n;
}

// Serves one call: m_before is read in the constructor, so it has to be built before anything is
// extended.
class Extender {
 public:
  Extender(zs_msf_header* header, const EndRequest& request)
      : m_header(header), m_request(request), m_list(header->filSrf), m_before(uRangeOf(m_list)) {
    // Without a centre rail all three flags stay false, and smooth() then refits any surface with
    // a multiple knot.
    if (header->rail_mode != kCentreRail || !header->cenRail) return;
    const int kind = header->cenRail->kind, split = request.fit.split_mode;
    const bool ownKnots = split == kSplitAutomatic || split == kSplitIntoPieces;
    m_isolate = request.mode == kRefitEndSpans && header->bez_spans && split == kSplitIntoPieces &&
                kind == kPlainRail;
    m_combine = ownKnots && (kind == kRoundEdge || kind == kRoundEdgeReversed);
    m_bezier = ownKnots && !m_combine && header->bez_spans;
  }

  bool metSpanLimit() const { return m_metLimit; }

  int run(const bool (&wanted)[2]) {
    bool split[2];
    for (int end : {0, 1})
      split[end] = m_isolate && wanted[end] && zs_msf_split_end_span(end, m_list);
    // Mode 3 extends like mode 0, by merging; it differs only in the spans split off above.
    const int storeMode = m_request.mode == kRefitEndSpans ? 0 : m_request.mode;
    for (int end : {0, 1})
      m_extended[end] = wanted[end] && !zs_msf_check_abort() &&
                        zs_msf_xtd_filSrf(m_header, end, storeMode, m_request.types[end],
                                          m_request.lengths[end]) == 1;
    // If one surface holds both ends, smoothing it for the start has dealt with the joint at the
    // end too, so it isn't done twice.
    for (int end : {0, 1}) {
      const bool doneAlready = end == 1 && m_list->n == 1 && m_extended[0];
      if (storeMode == 0 && m_extended[end] && !doneAlready) smooth(endMember(m_list, end)->srf);
    }
    // This also runs after an abort or a failed extension, or the list would keep the pieces it
    // was cut into.
    for (int end : {1, 0})
      if (split[end]) zs_msf_merge_end_span(end, m_list);
    return zs_msf_check_abort() ? -1 : endsCode(m_extended[0], m_extended[1]);
  }

 private:
  void smooth(nq_surface*& S) {
    // The two counts agree when every inner knot is simple, so there is no joint. With 4 spans of
    // degree 3, one joint of multiplicity 3 makes nsu 6. Bezier spans have such knots everywhere,
    // so the test can't tell there.
    if (zs_msf_check_abort() || (!m_bezier && nq_n_spu_in_srf(S) == S->nsu)) return;
    int tooMany = 0;
    bool missed = false;
    OwnedSurface smoothed;
    if (m_combine)
      smoothed.reset(zs_msf_xtd_combine_joints(S, m_request.dist_tol, m_before.t0, m_before.t1,
                                               m_request.fit.u_max, &tooMany));
    if (!smoothed || tooMany || !staysNear(smoothed, S))
      smoothed = zs_msf_refit_srf_by_xses(S, &tooMany, &missed);
    // Without a fit S keeps its joint. A poor fit is dropped as well, but only while S has no more
    // than u_max spans; beyond that limit even a poor one is taken.
    if (!smoothed) return;
    // A joint is better than a surface that swings.
    if ((missed || !staysNear(smoothed, S)) && nq_n_spu_in_srf(S) <= m_request.fit.u_max) return;
    if (m_isolate && zs_msf_q_refit_not_better(S, smoothed)) {
      m_metLimit |= nq_n_spu_in_srf(S) > m_request.fit.u_max;
      return;
    }
    // S refers to the pointer in the list member, so the list has the new surface at once.
    nq_delete(&S);
    S = smoothed.release();
    m_metLimit |= tooMany != 0;
  }

  // A wide blend between two different curvatures lifts the edges off their sides. Where the fillet
  // is not much longer than its tolerance, edges that are near enough may still swing.
  bool staysNear(const nq_surface* smoothed, const nq_surface* S) const {
    // Both surfaces are evaluated at the same u, at 4 or more steps per span. The distance counts
    // only along the normal of S, so points that slide within the surface do no harm.
    const Interval v = surfaceDomainOf(S).v;
    for (double u : samplesInU(smoothed, 1, 4))
      for (double edge : {v.t0, v.t1}) {
        Triple P, Q, M, N;
        nq_eval2_0normal(u, edge, smoothed, 1, P, M);
        nq_eval2_0normal(u, edge, S, 1, Q, N);
        if (std::abs(nq_v_difdot(P, Q, N, 3)) > m_request.dist_tol ||
            sineBetween(Vector(M.xyz), Vector(N.xyz)) > m_request.angle_tol)
          return false;
      }
    return true;
  }

  // A refit has to save a span, unless an extension is too short to be a span of its own.
  bool zs_msf_q_refit_not_better(const nq_surface* S, const nq_surface* refit) const {
    // Sorts the spans by the old range. If that was 0 to 10, the knots -0.5, 0, 5, 10, 10.2 give
    // one span added at each end and two inner ones.
    const std::vector<double> knots = distinctKnotsInU(S);
    double inner = 0, added[2] = {};
    for (size_t i = 1; i < knots.size(); ++i) {
      double& sum = knots[i] < m_before.t0 + NQ_tol_knot       ? added[0]
                    : knots[i - 1] > m_before.t1 - NQ_tol_knot ? added[1]
                                                               : inner;
      sum += lengthOfSpan(S, {knots[i - 1], knots[i]});
    }
    // An inner length of 400 makes any extension below 0.4 too short. Such a one in S makes the
    // refit worth taking whatever its span count.
    const double least = std::max({m_header->fit_split_dist, NQ_tol_dist, 0.001 * inner});
    for (int end : {0, 1})
      if (m_extended[end] && endMember(m_list, end)->srf == S && added[end] < least) return false;
    return nq_n_spu_in_srf(S) <= nq_n_spu_in_srf(refit);
  }

  // The changes of surface are known by now, as knots.
  FitOptions refitOptions(const nq_surface* S) const {
    // Pieces become the automatic mode, while even spans and side knots are kept. Side 2 is what
    // makes zs_msf_refit_srf_by_xses() supply the knots of S.
    FitOptions options = m_request.fit;
    if (options.split_mode == kSplitAtSurfaceChanges) {
      options.split_mode = kSplitAtSideKnots;
      options.split_side = 2;
    } else if (options.split_mode != kSplitEvenly && options.split_mode != kSplitAtSideKnots) {
      options.split_mode = kSplitAutomatic;
    }
    options.u_degree = options.u_degree < 1 ? S->degu : std::min(options.u_degree, kHighestDegree);
    options.bez_spans = m_bezier;
    return options;
  }

  // A copy of S whose knots the refit is to have: without the joint of an extension that is too
  // short to be a span, or too much for the limit.
  nq_surface* knotsToKeep(const nq_surface* S) const {
    const auto [u, v] = surfaceDomainOf(S);
    const bool crowded = nq_n_spu_in_srf(S) > m_request.fit.u_max;
    const auto bound = [&](int end) {
      // If the old range ended at 10 and S now ends at 10.05, the copy stops at 10, so the joint
      // is no inner knot. If S ends at 12, the copy does too and keeps the knot. The clamp matters
      // when S is only one of several surfaces.
      const double joint = u.clamp(m_before.at(end));
      return crowded || std::abs(joint - u.at(end)) < 0.01 * u.length() ? joint : u.at(end);
    };
    const double lo[] = {bound(0), v.t0}, hi[] = {bound(1), v.t1};
    return nq_srf_sub_uvbox(lo, hi, S);
  }

  OwnedSurface zs_msf_refit_srf_by_xses(nq_surface* S, int* tooMany, bool* missed) const {
    const FitOptions options = refitOptions(S);
    const OwnedHeader scratch =
        headerForSections(S->degv, S, m_request.dist_tol, m_request.angle_tol);
    if (const zs_msf_tube_data* tube = m_header->tube_data; m_header->fillet_kind == kTube) {
      scratch->fillet_kind = kTube;
      zs_msf_update_tube_data(scratch.get(), tube->w0, tube->w1, tube->tube_n0, tube->tube_n1,
                              tube->start_angle, tube->end_angle);
    }
    const Interval v = surfaceDomainOf(S).v;
    const int perSpan =
        2 * options.u_degree + 3;  // what it takes to see that a span has to be split
    for (double u : samplesInU(S, zs_msf_refit_n_xses(S, options.u_degree), perSpan)) {
      double cvs[3 * kMostSectionPoints] = {};
      if (!zs_msf_srf_iso_u_cvs(S, u, cvs)) return {};
      addSectionOn(scratch.get(), u, v.t0, v.t1, cvs);
    }
    // This has to come after the sections, because addSectionOn() takes the first entry of each
    // side, which must still be S. The scratch header owns the copy.
    if (options.split_mode == kSplitAtSideKnots && options.split_side == 2) {
      zs_msf_add_srf_to_multiSrf(scratch.get(), knotsToKeep(S), 0, kOwned, 0);
      scratch->multiSrf[0]->first = scratch->multiSrf[0]->last();
    }
    OwnedSurface refit = fitAndTake(scratch.get(), options, tooMany);
    *missed = missesClearly(scratch.get());
    return refit;
  }

  zs_msf_header* m_header;
  const EndRequest& m_request;
  // Has to stay declared before m_before, which is initialised from it.
  nq_srfl* m_list;
  Interval m_before;  // the range in u without the extensions
  bool m_isolate = false, m_combine = false, m_bezier = false;
  bool m_extended[2] = {}, m_metLimit = false;
};

}  // namespace

int extendAndRefit(zs_msf_header* header, const EndRequest& request, int* changed) {
  if (changed) *changed = 0;
  if (!header || !header->filSrf) return -1;
  if (!hasOpenEnds(header)) return 0;
  const int asked = header->extended_ends, done = request.doneEnds;
  // An end can't be done without being asked for. If both are asked for (1) and one is done (2),
  // only the other is extended and the result is 3.
  if ((includesStart(done) && !includesStart(asked)) || (includesEnd(done) && !includesEnd(asked)))
    return -1;
  Extender extender(header, request);
  const int result = extender.run(
      {includesStart(asked) && !includesStart(done), includesEnd(asked) && !includesEnd(done)});
  if (changed) *changed = extender.metSpanLimit();
  return result;
}

}  // namespace msf

int zs_msf_extend_and_refit(zs_msf_header* header, int doneEnds, int mode, int xtype0, int xtype1,
                            double ext0, double ext1, int fitDegU, double tolDist, double tolAng,
                            int fitMode, int fitSubMode, double fitTol, int fitCount,
                            int fitMaxSpans, int* changed) {
  // The braces fill EndRequest and FitOptions in the order of their fields, so a reordering there
  // has to be followed here. The temporary lives until the call returns, which the Extender's
  // reference to it needs.
  return msf::extendAndRefit(header,
                             {doneEnds,
                              mode,
                              {xtype0, xtype1},
                              {ext0, ext1},
                              tolDist,
                              tolAng,
                              {fitMode, fitSubMode, fitTol, fitCount, fitMaxSpans, fitDegU}},
                             changed);
}
