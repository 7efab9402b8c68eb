/*
 * Runs a spline through a stretch of cross-sections. The entry function refuses unsound requests
 * and hands the rest to a Fitter made for that one call. Starting knots are taken from a matched
 * side, else from an iso-line, else from the request; then solving, aligning and splitting
 * alternate until no span is split or the passes run out. Parameters and normals in the caller's
 * sections are changed in place along the way, so set-up that moves parameters has to come before
 * the steps that read them.
 */
#include "modeldefn/fillet/fit/SectionFit.h"

#include "modeldefn/fillet/fit/BezierSpans.h"
#include "modeldefn/fillet/fit/EndTangents.h"
#include "modeldefn/fillet/fit/FitEstimates.h"
#include "modeldefn/fillet/fit/JointRepair.h"
#include "modeldefn/fillet/fit/SectionSolve.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/Settings.h"
#include "nq/nq_curve.h"

// Least squares with adaptive knot insertion. Each pass solves the control points for the present
// knots, measures every span against the sections in it, and splits those that fail. A pass takes
// time linear in the sections.

namespace msf {
namespace {

constexpr int kEarlyPasses = 5;      // Bezier spans have their shape tested this long
constexpr double kLeastStep = 1e-4;  // between knots, as a share of the whole interval

class Fitter {
 public:
  // A spline of degree d with s spans has s + d control points, and there may not be more of them
  // than sections. Nine sections at degree 3 thus allow 6 spans. As the degree is at most the
  // number of sections less one, at least one span is left. Members are initialised in their
  // declared order, which puts the degree before the limit made from it.
  Fitter(const zs_msf_header* header, FitSections& sections, const FitRequest& request)
      : m_header(header),
        m_sections(sections),
        m_request(request),
        m_range{sections.u[request.first], sections.u[request.last]},
        m_degree(std::min(request.degree, request.last - request.first)),
        m_spanLimit(request.last - request.first + 1 - m_degree),
        m_check(sections, request.first, request.last, request.dist_tol, request.angle_tol) {
    if (request.u_max > 0) m_spanLimit = std::min(m_spanLimit, request.u_max);
  }

  FitResult run() {
    FitResult::Status status = FitResult::kDone;
    if (m_request.last == m_request.first + 1)
      m_spline.reset(
          nq_bs_line_t2pt(m_range.t0, m_range.t1, section(0), section(1), m_sections.nd));
    else if (startSpline())
      status = makePasses();
    if (!m_spline) status = FitResult::kNoSpline;
    m_result.status = zs_msf_check_abort() ? FitResult::kAborted : status;
    if (m_result.status == FitResult::kDone) {
      nq_set_form_bs_invalid(m_spline);
      m_result.spline = std::move(m_spline);
    }
    return std::move(m_result);
  }

 private:
  int indexOf(int end) const { return end ? m_request.last : m_request.first; }
  const double* section(int end) const { return m_sections.vectors[indexOf(end)]; }
  const double* tangent(int end) const {
    return m_result.tangents[end].empty() ? nullptr : m_result.tangents[end].data();
  }

  // ---- Set-up

  bool startSpline() {
    std::vector<double> knots = firstKnots();
    if (!takeSideKnots()) {
      // The new spacing has to be in place before buildOn() snaps knots to sections and
      // estimateTangents() takes derivatives over the parameters.
      if (m_degree > 5 && zs_msf_q_ff_freeRail(m_header)) spaceByChordLength();
      if (m_request.iso_srf) followIsoLine(knots);
    }
    if (!m_spline) buildOn(knots);
    if (!m_spline) return false;
    m_degree = m_spline->deg;
    estimateTangents();
    return true;
  }

  bool takeSideKnots() {
    if (m_request.bez_mode || m_degree < m_request.degree) return false;
    SideMatch match = matchSideKnots(m_header, m_request.first, m_request.last, m_sections.nd,
                                     m_degree, m_request.knot_mode, m_spanLimit);
    std::ranges::copy(match.sides, m_matched);
    start(std::move(match.spline));
    return m_spline;
  }

  // A line whose knots are of the wrong kind is fitted like any other; Bezier spans then end where
  // its spans do.
  void followIsoLine(std::vector<double>& knots) {
    krNQ::OwnedSpline line(zs_msf_fit_iso_init(m_header, m_request.first, m_request.last,
                                               m_spanLimit, m_degree, m_sections, m_request.iso_v,
                                               m_request.iso_srf));
    if (!line) return;
    const int spans = nq_n_sp_in_bs(line);
    // `n` counts repeated knots as well, so it tells the kind of knots. Four cubic spans have n =
    // 3 * 3 + 1 = 10 with inner knots of full multiplicity, and n = 4 with simple ones.
    m_given = m_request.bez_mode ? line->deg == m_degree && line->n == (spans - 1) * m_degree + 1
                                 : line->n == spans;
    if (m_given) return start(std::move(line));
    if (!m_request.bez_mode) return;
    // The loop takes along the line's start and any repeated knots; buildOn() drops them again.
    knots.clear();
    for (const nq_cnd* node = line->first; node != line->end; node = node->next)
      knots.push_back(*node->kn);
  }

  // A spline that comes with its knots is one piece.
  void start(krNQ::OwnedSpline spline) {
    m_spline = std::move(spline);
    if (m_spline) m_pieceSpans = {nq_n_sp_in_bs(m_spline)};
  }

  void buildOn(const std::vector<double>& knots) {
    for (double t : knots) {
      if (m_request.bez_mode)
        t = m_sections
                .u[zs_msf_fit_nearest_xse(t, m_request.first, m_request.last, m_sections.u.data())];
      // Knots must rise and keep clear of both ends. After snapping, 3.9 and 4.2 may both stand at
      // a section at 4, and the second is then dropped, so there can be fewer spans than asked
      // for.
      if (t > (m_pieceKnots.empty() ? m_range.t0 : m_pieceKnots.back()) + NQ_tol_knot &&
          t < m_range.t1 - NQ_tol_knot)
        m_pieceKnots.push_back(t);
    }
    m_pieceSpans.assign(m_pieceKnots.size() + 1, 1);
    m_spline.reset(nq_bld_bs_kn(m_sections.nd, nullptr, nullptr, 0, m_degree,
                                int(m_pieceSpans.size()), 0, 0, 0));
    if (!m_spline) return;
    nq_cnd* node = m_spline->first;
    *node->kn = m_range.t0;
    for (double knot : m_pieceKnots) *(node = node->next)->kn = knot;
    *m_spline->end->kn = m_range.t1;
    // Has to follow the loop, which relies on one node for each knot.
    if (m_request.bez_mode) nq_bs_Bez_spans(m_spline);
  }

  // High degrees swing when the parameter is uneven.
  void spaceByChordLength() {
    std::vector<double> lengths{0};
    for (int i = m_request.first; i < m_request.last; ++i)
      lengths.push_back(lengths.back() + zs_msf_fit_xse_dist(m_sections.vectors[i],
                                                             m_sections.vectors[i + 1],
                                                             m_sections.nd));
    if (!(lengths.back() > NQ_tol_mach10)) return;
    // Both ends stay, so m_range holds. Chord sums 0, 1, 3, 4 over the range 0 to 8 put the inner
    // sections at 2 and 6.
    for (size_t i = 1; i + 1 < lengths.size(); ++i)
      m_sections.u[m_request.first + i] = m_range.at(lengths[i] / lengths.back());
  }

  std::vector<double> firstKnots() const {
    const int spans =
        m_request.piece_cap ? m_request.spans : std::min(m_request.spans, m_spanLimit);
    std::vector<double> knots;
    for (int i = 1; i < spans; ++i)
      knots.push_back(m_request.knots.empty() ? m_range.at(double(i) / spans)
                                              : m_request.knots[i - 1]);
    return knots;
  }

  void estimateTangents() {
    const int nd = m_sections.nd;
    for (int end : {0, 1}) {
      std::vector<double> T = m_request.tangents[end];
      if (T.empty()) {
        T.resize(nd);
        // An end without an estimate keeps an empty tangent and is fitted freely.
        if (zs_msf_fit_end_deriv(nd, 0, m_sections.size(), indexOf(end),
                                 end ? m_request.end_sel : m_request.start_sel,
                                 m_request.deriv_step, m_sections.vectors.data(),
                                 m_sections.u.data(), T.data(), nullptr) != 0)
          continue;
      }
      // A tube's first point need not be its contact, and then has no reason to follow the side.
      for (int side : {0, 1})
        if (m_sections.slidesOn(indexOf(end), side, side ? nd / 3 - 1 : 0))
          zs_msf_fit_tan_to_side_plane(1, T.data(), side, nd,
                                       Triple(m_sections.normals[side][indexOf(end)]));
      m_result.tangents[end] = std::move(T);
    }
    // Less than a hundredth of a degree is no crease, and more than one is meant.
    std::vector<double> previous = m_request.previousTangent;
    if (zs_msf_q_ff_or_profile(m_header) && m_request.first > 0 && tangent(0) && !previous.empty())
      zs_msf_fit_match_prev_tan(nd, 1, section(0), previous.data(), m_result.tangents[0].data(),
                                1.0, 0.01);
  }

  // ---- Passes

  FitResult::Status makePasses() {
    for (int pass = 1; !zs_msf_check_abort(); ++pass) {
      if (!solve(pass)) return FitResult::kNotSolved;
      alignSides();
      // The last pass leaves out the check, so when pass_max ends the loop the deviations returned
      // belong to the spline before its final solve; with pass_max at 1 they are never measured.
      if (pass >= m_request.pass_max || !refine(pass)) break;
    }
    return FitResult::kDone;
  }

  // From pass 3 on, a spline of degree 2 or more is solved twice: with pass 0, which leaves the
  // parameters alone, and then with the true number, at which zs_msf_fit_solve() may move them
  // first.
  bool solve(int pass) {
    if (m_given) return solveOnce(pass);
    if (m_request.bez_mode) return solveSpans(pass);
    // Parameters are corrected against a spline that has been solved for its new knots.
    return solveOnce(0) && (pass <= 2 || m_degree < 2 || solveOnce(pass));
  }

  bool solveSpans(int pass) {
    if (zs_msf_fit_bez_spans(m_sections, m_request.first, m_request.last, m_spline)) return false;
    if (m_request.bez_mode != kBezierSpansUnrepaired && pass <= kEarlyPasses)
      zs_msf_fit_repair_joints(2, m_request.g2_tol, m_header, m_spline);
    return true;
  }

  bool solveOnce(int pass) {
    SolveRequest request{.first = m_request.first,
                         .last = m_request.last,
                         .fairing = {0.1 * m_request.fair, 0},
                         .pass = pass,
                         .given = m_given,
                         .held = {m_matched[0].has_value(), m_matched[1].has_value()}};
    // A single quadratic span has three control points. The end sections take two, and the third
    // cannot serve two tangents; a cubic span has four.
    const bool roomForTangents = m_spline->n > 1 || m_degree > 2;
    for (int end : {0, 1}) request.tangents[end] = roomForTangents ? tangent(end) : nullptr;
    if (zs_msf_fit_solve(request, m_sections, m_spline) != 0) return false;
    if (m_given || m_matched[0] || m_matched[1]) return true;  // a side's own points must not move
    // An arm pointing against its tangent is moved halfway towards the next control point. If that
    // lies behind the end too, the answer is -1 and the whole fit ends as kNotSolved.
    return zs_msf_fit_fix_end_tan(m_sections.nd, m_spline, 0, tangent(0)) >= 0 &&
           zs_msf_fit_fix_end_tan(m_sections.nd, m_spline, 1, tangent(1)) >= 0;
  }

  // Matching the sides settles all rows but the contacts of a side that is only touched, so the
  // direction in which the sections leave it is no longer theirs.
  void alignSides() {
    for (int side : {0, 1}) {
      const auto& match = m_matched[side];
      if (match && match->edge >= 0 &&
          zs_msf_fit_align_side(m_header, side, match->edge, match->p_first, match->p_last,
                                m_spline) == 0 &&
          zs_msf_q_G0_freeform_xsectType_side(!side, m_header->xsectType))
        std::ranges::fill(m_sections.normals[!side], Vector());
    }
  }

  bool testsShape(int pass) const {
    const bool followsRail = m_header->rail_mode == kFreeRails &&
                             (singleSided(m_header) || m_header->fillet_kind == kProfile);
    // From pass 6 on deviations alone decide, so a span that fails only by its shape stops being
    // split.
    return m_request.bez_mode && m_request.degree > 2 && !followsRail && pass <= kEarlyPasses;
  }

  // Measures all spans and splits those that fail. False when none was split.
  bool refine(int pass) {
    m_check.load(m_spline);
    std::ranges::fill(m_result.sides, Deviation());
    m_result.at_u_max = false;
    // `spans` runs ahead with each new knot, while m_check keeps to the spans it loaded. The loop
    // thus goes over the old spans, and splitting one does not shift the others' numbers.
    int spans = m_check.spans();
    for (int span = 0; span < m_check.spans() && !zs_msf_check_abort(); ++span) {
      const SpanVerdict verdict = m_check.zs_msf_fit_span_check(span, testsShape(pass));
      for (int side : {0, 1}) m_result.sides[side].raiseTo(verdict.sides[side]);
      // Spans are still measured once the limit is reached, as their deviations go into the
      // result. atLimit() is asked only for spans that failed, because it sets at_u_max.
      if (verdict.good || (!m_request.piece_cap && atLimit(spans))) continue;
      const auto knot = splitPlace(span, pass, verdict.sections);
      if (!knot) continue;
      int& spansOfPiece = m_pieceSpans[zs_msf_fit_ref_span(*knot, m_pieceKnots)];
      if (m_request.piece_cap && atLimit(spansOfPiece)) continue;
      // Counted only once the knot is really in; otherwise a refused knot would use up the limit
      // and call for another pass.
      if (nq_bs_add_knot(*knot, m_request.bez_mode ? m_degree : 1, m_spline, NQ_tol_knot) <= 0)
        continue;
      ++spansOfPiece;
      ++spans;
    }
    return spans > m_check.spans();
  }

  // The flag tells a limit asked for from one set by the sections: with u_max at 8 and room for 6
  // spans, splitting stops at 6 and the flag stays off.
  bool atLimit(int spans) {
    if (m_request.u_max > 0 && spans >= m_request.u_max) m_result.at_u_max = true;
    return spans >= m_spanLimit;
  }

  std::optional<double> splitPlace(int span, int pass, int sectionsInside) const {
    // A cubic Bezier span needs at least 9 sections to be split, other spans need 3.
    if (sectionsInside <= (m_request.bez_mode ? 2 * m_request.degree + 2 : 2)) return std::nullopt;
    // The first spans of a closed rail end where they start, however long they are.
    const bool mayBeClosed =
        (m_check.spans() == 1 && pass == 1) || (m_check.spans() == 2 && m_degree == 2 && pass < 3);
    if (!mayBeClosed && !(m_check.travel(span) > m_request.min_span_len)) return std::nullopt;
    const Interval range = m_check.range(span);
    double knot = range.middle();
    if (m_request.bez_mode) {
      const int i = zs_msf_fit_split_xse(range.t0, range.t1, m_request.first, m_request.last,
                                         m_sections.u.data(), m_sections.nd,
                                         m_sections.vectors.data(), m_degree);
      if (i < 0) return std::nullopt;
      knot = m_sections.u[i];
    }
    // Keeps knots from crowding. Over an interval of 100 the knot must be more than 0.01 from the
    // start of its span, so halving ends at spans of 0.02.
    return knot - range.t0 > kLeastStep * m_range.length() ? std::optional(knot) : std::nullopt;
  }

  const zs_msf_header* m_header;
  FitSections& m_sections;
  const FitRequest& m_request;
  Interval m_range;
  int m_degree, m_spanLimit;
  SpanCheck m_check;
  krNQ::OwnedSpline m_spline;
  bool m_given = false;  // side 0 is an iso-line, and in the spline already
  std::optional<SideEdge> m_matched[2];
  // Fixed after set-up, so that a later knot can still be assigned to the piece it falls in.
  std::vector<double> m_pieceKnots;  // between the first spans
  std::vector<int> m_pieceSpans;     // what each of those has been split into
  FitResult m_result;
};

// The indices are tested before they are used on `u`, so the order matters. Rising knots are not
// asked for, as buildOn() skips any that do not rise.
bool isSound(const FitSections& sections, const FitRequest& r) {
  return sections.nd >= 3 && r.degree >= 1 && r.spans >= 1 &&
         (r.knots.empty() || int(r.knots.size()) == r.spans - 1) && 0 <= r.first &&
         r.first < r.last && r.last < sections.size() &&
         sections.u[r.last] - sections.u[r.first] > NQ_tol_knot;
}

}  // namespace
}  // namespace msf

msf::FitResult zs_msf_fit_xses_bs(const zs_msf_header* header, msf::FitSections& sections,
                                  const msf::FitRequest& request) {
  if (msf::isSound(sections, request)) return msf::Fitter(header, sections, request).run();
  msf::FitResult refused;
  refused.status = msf::FitResult::kBadInput;
  return refused;
}
