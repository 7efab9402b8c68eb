#include "modeldefn/fillet/fit/SurfaceFit.h"

#include "modeldefn/fillet/fit/EndTangents.h"
#include "modeldefn/fillet/fit/FitEstimates.h"
#include "modeldefn/fillet/fit/JoinPieces.h"
#include "modeldefn/fillet/fit/SectionFit.h"
#include "modeldefn/fillet/fit/SectionSpline.h"
#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/split/SurfaceChanges.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// The split mode chooses the knots that the fit starts from. Left to itself, it takes the corners
// of a coarse polygon through the sections, which gather where the fillet bends. One mode fits
// the pieces between changes of surface apart, each from a single span.

namespace msf {
namespace {

constexpr int kMostPasses = 10;        // a span becomes 512 at most
constexpr int kPolygonPasses = 7;      // up to 64 legs
constexpr int kPolygonSections = 256;  // four to a leg show where it has to bend
// As a share of the shorter contact curve. With ten times as much, the test
// ARailMayPassBelowTheOtherByAHair fails; with a tenth, AClipGoesRoundAClosedEdge does.
constexpr double kShortestSpan = 0.002;
constexpr double kShortestPiece = 10;  // in tolerances
constexpr double kFairing = 0.2;  // decides what sections leave open; none or 1 does for the tests
// A piece may start with a section very near the next, so its end tangents take every other one.
constexpr int kPieceDerivStep = 2;
constexpr double kClearMiss = 2;     // in tolerances
constexpr double kMostSlack = 1024;  // walls over corners need more than 2 to keep to their spans
// Of half the angle that is rounded off, 11 degrees. A larger one is no crease but a leap: over
// sides that begin to bend, none of 150 random fillets has more than 2.6.
constexpr double kLeastJointCosine = 0.98;

// The knots that a fit starts from; without them the spans are equal.
struct Division {
  int spans = 1;
  std::vector<double> knots = {};
};

// The worst of the deviations of a header, in tolerances.
double worstDeviation(const zs_msf_header* header, const double* deviations) {
  const auto worst = [&](int place) { return std::max(deviations[place], deviations[place + 1]); };
  return std::max(worst(kPositionDeviation) / header->dist_tol,
                  worst(kAngleDeviation) / header->angle_tol);
}

// What one way to fit gives.
struct Fitted {
  krNQ::Owned<nq_srfl> surfaces = {};  // null when it fails
  bool at_u_max = false;               // the span limit was met
  double deviations[6] = {-1, -1, -1, -1, -1, -1};

  void raise(int place, double value) { deviations[place] = std::max(deviations[place], value); }
};

void zs_msf_fit_update_devs(const zs_msf_header* header, const FitSections& sections,
                            const FitResult& fit, Fitted& result) {
  for (int side = 0; side < (sections.profile_mode ? 1 : 2); ++side) {
    result.raise(kPositionDeviation + side, fit.sides[side].position);
    if (meetsNormals(header)) result.raise(kAngleDeviation + side, fit.sides[side].normal);
    if (!sections.curvatures[side].empty())
      result.raise(kCurvatureDeviation + side, fit.sides[side].curvature);
  }
}

class SurfaceFit {
 public:
  SurfaceFit(zs_msf_header* header, const FitOptions& options, bool end_derivs)
      : m_header(header), m_options(options), m_endDerivs(end_derivs) {}

  // The best of the ways that suit the header.
  Fitted run() {
    settleOptions();
    if (!singleSided(m_header) && railHasCorner()) return fitBetweenCorners();
    if (m_options.split_mode == kSplitIntoPieces) {
      const SplitSections split(m_header, m_options.split_side, m_options.split_dist);
      if (split.pieceEnds().size() > 1) return fitPieces(split.pieceEnds());
      m_options.u_degree = degreeOfPiece(0, m_header->xsections->count - 1);
      m_options.split_mode = kSplitAutomatic;
    } else if (m_options.split_mode == kSplitAtSurfaceChanges) {
      m_changes = surfaceChanges(m_header, m_options.split_side, m_options.split_dist);
      if (m_changes.empty()) m_options.split_mode = kSplitAutomatic;
    }
    readSections();
    const Division division = divide();
    if (zs_msf_check_abort()) return {};
    FitResult fit = fitWhole(division);
    // A wall is measured along its rail only, and no smooth tube is near one with a corner, even
    // if it fits at the sections before and behind that.
    const int corner = railHasCorner() ? m_header->fillet_kind : kPlain;
    const double worst = fit.spline ? worstOf(fit) : INFINITY;
    if (worst > kClearMiss || corner != kPlain) {
      Fitted joined = fitJoinedPieces(corner == kTube ? 0 : worst);
      if (joined.surfaces || corner == kTube) return joined;
    }
    Fitted whole{.at_u_max = fit.at_u_max};
    if (!fit.spline || (isClosed() && !closeRing(fit.spline))) return whole;
    zs_msf_fit_update_devs(m_header, m_sections, fit, whole);
    if (nq_surface* srf = zs_msf_fit_bs_to_srf(m_header, fit.spline))
      whole.surfaces.reset(nq_bld_srfl(srf));
    return whole;
  }

 private:
  void settleOptions() {
    FitOptions& o = m_options;
    o.pass_max = std::clamp(o.pass_max, 1, kMostPasses);
    o.u_degree = std::min(o.u_degree, kHighestDegree);
    if (singleSided(m_header) && splitsAtSurfaces(o.split_mode) && !sideCanChange())
      o.split_mode = kSplitAutomatic;
    m_knotMode = o.u_degree == -1 ? kSideKnotsAndDegree : kSideKnots;
    m_followsIsoLine =
        o.u_degree == 0 && m_header->fillet_kind == kRailWall && o.split_mode == kSplitIntoPieces;
    if (o.u_degree == 0) o.u_degree = -1;
    if (o.split_mode < kSplitAtSurfaceChanges && o.u_max == 1) {
      o.split_mode = kSplitEvenly;
      o.split_side = 1;
    }
  }

  void readSections() {
    m_sections = gatherSections(m_header, m_options.split_mode < kSplitIntoPieces);
    m_turningSpans = zs_msf_fit_turning_spans(m_header, &m_lengths[0], &m_lengths[1]);
  }

  // Whether a single-sided fillet may come to other surfaces of its side, where it could be split.
  bool sideCanChange() const {
    const zs_msf_multiSrf* side = m_header->multiSrf[0];
    return m_options.split_side != 1 && (m_options.split_side == 3 || !side || side->count != 1);
  }

  int degree() const { return std::max(m_options.u_degree, 2); }
  int degreeOfPiece(int first, int last) const {
    return m_options.u_degree == -1
               ? zs_msf_fit_deg_from_side_srfs(m_header, m_followsIsoLine, first, last)
               : degree();
  }
  double shortestSpan() const { return kShortestSpan * std::min(m_lengths[0], m_lengths[1]); }

  // ---- The first knots

  Division divide() {
    switch (m_options.split_mode) {
      case kSplitAutomatic:
        return m_options.bez_spans ? Division{} : divisionAt(polygonCorners());
      case kSplitEvenly:
        return {m_options.u_max >= 1 ? std::min(m_options.split_side, m_options.u_max)
                                     : m_options.split_side};
      case kSplitAtSurfaceChanges:
        return divisionAt(m_changes);
      case kSplitAtSideKnots:
        return divisionAt(sideKnots());
    }
    return {m_options.bez_spans ? 1 : m_turningSpans};
  }

  // Knots at the rising breaks that lie strictly inside, each once.
  Division divisionAt(const std::vector<double>& breaks) const {
    std::vector<double> knots;
    for (double t : breaks)
      if (t > (knots.empty() ? m_sections.u.front() : knots.back()) + NQ_tol_knot &&
          t < m_sections.u.back() - NQ_tol_knot)
        knots.push_back(t);
    return {int(knots.size()) + 1, knots};
  }

  // Where the contacts cross the knots in u of the side's first surface. Sections that all lie on
  // other surfaces have that one's parameters, and break at the knots themselves.
  std::vector<double> sideKnots() const {
    std::vector<double> breaks;
    const zs_msf_multiSrf_srf* entry =
        m_header->multiSrf[0] ? m_header->multiSrf[0]->first : nullptr;
    const nq_surface* srf = surfaceOf(entry);
    if (!srf) return breaks;
    const double longest = surfaceDomainOf(srf).u.length() / 2;  // more is a leap across the seam
    bool lendsParameters = true;
    for (const zs_msf_xsection* x : *m_header->xsections) lendsParameters &= x->srf0 != entry;
    const nq_snd* node = srf->first->nu;
    for (int i = 1; i < srf->nsu; ++i, node = node->nu) {
      const bool simple = node->ku != node->pu->ku && node->ku != node->nu->ku;
      if (m_options.split_side != 2 && !(m_options.split_side == 1 && simple)) continue;
      if (lendsParameters) breaks.push_back(*node->ku);
      for (const zs_msf_xsection* x : *m_header->xsections) {
        const Interval step{x->uv0[0], x->next->uv0[0]};
        const double f = step.fractionOf(*node->ku);
        if (f > 0 && f <= 1 && std::abs(step.length()) < longest && x->srf0 == entry &&
            x->next->srf0 == entry && x->next->u > x->u)
          breaks.push_back(Interval{x->u, x->next->u}.at(f));
      }
    }
    std::ranges::sort(breaks);
    return breaks;
  }

  // The higher the degree, the more of a bend one span can take; but the polygon stays within a
  // quarter of the radius and a hundredth of the length.
  double polygonTolerance() const {
    double tol = degree() * std::max(m_header->dist_tol, 0.01 * (m_lengths[0] + m_lengths[1]) / 2);
    if (m_header->rail_mode == kCentreRail) tol = std::min(tol, meanRadius() / 4);
    return std::max(std::min(tol, 5 * shortestSpan()), m_header->dist_tol);
  }

  double meanRadius() const {
    if (m_header->chordType != kSymmetricRail && m_header->radius > 0) return m_header->radius;
    double sum = 0;
    for (const zs_msf_xsection* x : *m_header->xsections) sum += x->r;
    return sum / m_header->xsections->count;
  }

  std::vector<double> polygonCorners() {
    FitSections few = sketchOf(m_sections, std::max(1, m_sections.size() / kPolygonSections));
    FitRequest request = requestForAll();
    request.last = few.size() - 1;
    request.degree = 1;
    request.dist_tol = polygonTolerance();
    request.angle_tol = kAnyAngle;
    request.pass_max = kPolygonPasses;
    const FitResult polygon = zs_msf_fit_xses_bs(m_header, few, request);
    std::vector<double> corners;
    if (!polygon.spline) return corners;
    const double* u = m_sections.u.data();
    for (const nq_cnd* node = polygon.spline->first; node; node = node->next)
      corners.push_back(u[zs_msf_fit_nearest_xse(*node->kn, 0, m_sections.size() - 1, u)]);
    return corners;
  }

  // ---- The fit

  FitRequest requestForAll() const {
    FitRequest request;
    request.last = m_sections.size() - 1;
    request.min_span_len = shortestSpan();
    request.u_max = m_options.u_max;
    return request;
  }

  FitRequest finalFit(int first, int last) const {
    FitRequest request = requestForAll();
    request.first = first;
    request.last = last;
    request.dist_tol = m_slack * m_header->dist_tol;
    request.angle_tol = meetsNormals(m_header) ? m_slack * m_header->angle_tol : kAnyAngle;
    request.fair = kFairing;
    request.pass_max = m_options.pass_max;
    request.bez_mode = m_options.bez_spans;
    request.knot_mode = m_knotMode;
    nq_surface* isoSurface;
    zs_msf_fit_q_iso_side_srf(m_followsIsoLine, m_header, first, last, &request.iso_v, &isoSurface);
    request.iso_srf = isoSurface;
    return request;
  }

  FitResult fitWhole(const Division& division) {
    FitRequest request = finalFit(0, m_sections.size() - 1);
    request.degree = degree();
    request.start_sel = m_endDerivs ? kFromBehind : kNoTangent;
    request.end_sel = m_endDerivs ? kFromBefore : kNoTangent;
    request.spans = division.spans;
    request.knots = division.knots;
    request.piece_cap = m_options.split_mode == kSplitAtSurfaceChanges && m_options.u_max >= 1;
    const std::vector<double> u = m_sections.u;  // the fit corrects them
    FitResult fit = zs_msf_fit_xses_bs(m_header, m_sections, request);

    // When the polygon's knots were enough, fewer may be. When they were no good start, so that no
    // refining helped, equal spans may be a better one. A single pass measures nothing.
    const double worst = worstOf(fit);
    const bool enough = fit.spline && nq_n_sp_in_bs(fit.spline) == division.spans;
    if (m_options.split_mode != kSplitAutomatic || division.spans == 1 || request.pass_max == 1 ||
        !fit.spline || (!enough && worst < 1))
      return fit;
    request.spans = 1;
    request.knots.clear();
    if (worst < 1) request.u_max = division.spans;
    m_sections.u = u;
    FitResult other = zs_msf_fit_xses_bs(m_header, m_sections, request);
    const bool better =
        other.spline &&
        (worst < 1 ? worstOf(other) < 1 && nq_n_sp_in_bs(other.spline) < division.spans
                   : worstOf(other) < worst);
    return std::move(better ? other : fit);
  }

  // The largest deviation of a fit, in tolerances.
  double worstOf(const FitResult& fit) const {
    double worst = 0;
    for (const Deviation& side : fit.sides)
      worst = std::max({worst, side.position / m_header->dist_tol,
                        meetsNormals(m_header) ? side.normal / m_header->angle_tol : 0});
    return worst;
  }

  // ---- Pieces

  // Whether the four sections from i on, in steps of `step`, show the direction at i. Their gaps
  // count as shares of their way, whatever its unit.
  bool showDirection(int i, int step) const {
    const std::vector<double>& u = m_sections.u;
    const double way = u[i + 3 * step] - u[i];
    double spread = 1;
    for (int a = 0; a < 4; ++a)
      for (int b = 0; b < a; ++b) spread *= (u[i + a * step] - u[i + b * step]) / way;
    const bool chordal =
        m_header->rail_mode == kCentreRail && zs_msf_is_chordType_chordal(m_header->chordType) == 1;
    return spread > NQ_tol_mach10 &&
           (!chordal ||
            zs_msf_verify_xses_for_deriv_est(m_header, i, i + step, i + 2 * step, i + 3 * step));
  }

  FitRequest pieceRequest(int first, int last) const {
    FitRequest request = finalFit(first, last);
    request.degree = degreeOfPiece(first, last);
    request.deriv_step = kPieceDerivStep;
    if (m_endDerivs && last - first >= 4 * kPieceDerivStep) {
      if (showDirection(first, kPieceDerivStep)) request.start_sel = kFromBehind;
      if (showDirection(last, -kPieceDerivStep)) request.end_sel = kFromBefore;
    }
    const std::vector<double>& u = m_sections.u;
    const double share = (u[last] - u[first]) / (u.back() - u.front());
    request.min_span_len =
        std::min(std::max(share * shortestSpan(), m_header->dist_tol), shortestSpan());
    return request;
  }

  // A chord or setback depends on the sides' curvature, so where that jumps the fillet has a
  // crease, however smooth the sides are. The pieces round it off: each control point passes the
  // joint in the mean direction. It keeps its speeds, which tell how far it lags behind others.
  void levelJoint(FitRequest& before, FitRequest& behind) const {
    if (m_options.join_mode != 1 || m_header->rail_mode != kCentreRail ||
        !zs_msf_is_chordType_chordal(m_header->chordType) || before.end_sel == kNoTangent ||
        behind.start_sel == kNoTangent || !sidesAreSmooth(m_header, behind.first))
      return;
    std::vector<double> T[] = {directionAt(before.last, before.end_sel),
                               directionAt(behind.first, behind.start_sel)};
    if (T[0].empty() || T[1].empty()) return;
    for (int k = 0; k < m_sections.nd; k += 3) {
      Vector own[] = {Vector(&T[0][k]), Vector(&T[1][k])};
      const double speeds[] = {own[0].length(), own[1].length()};
      const Vector mean = unit(unit(own[0]) + unit(own[1]));
      if (mean * own[0] < kLeastJointCosine * speeds[0]) return;
      for (int i : {0, 1}) store(speeds[i] * mean, &T[i][k]);
    }
    before.tangents[1] = std::move(T[0]);
    behind.tangents[0] = std::move(T[1]);
  }

  std::vector<double> directionAt(int i, int selection) const {
    std::vector<double> T(m_sections.nd);
    if (zs_msf_fit_end_deriv(m_sections.nd, 0, m_sections.size(), i, selection, kPieceDerivStep,
                             m_sections.vectors.data(), m_sections.u.data(), T.data(),
                             nullptr) != 0)
      T.clear();
    return T;
  }

  std::vector<FitRequest> pieceRequests(const std::vector<int>& ends) const {
    std::vector<FitRequest> requests;
    for (int last : ends)
      requests.push_back(pieceRequest(requests.empty() ? 0 : requests.back().last + 1, last));
    for (size_t k = 1; k < requests.size(); ++k) levelJoint(requests[k - 1], requests[k]);
    if (isClosed()) levelJoint(requests.back(), requests.front());
    return requests;
  }

  // The sections before and behind a change of surface nearly coincide, unless one of them has
  // found its contacts elsewhere. No piece shows that.
  void reportLeap(int i, Fitted& result) const {
    const auto& x = m_sections.vectors;
    const double leap = zs_msf_fit_xse_dist(x[i - 1], x[i], m_sections.nd);
    if (m_header->rail_mode == kCentreRail && leap > kClosedGap * m_header->dist_tol)
      for (int side : {0, 1}) result.raise(kPositionDeviation + side, leap / 2);
  }

  // The edges of a panel gap go straight on to their mitre, wherever the panel goes.
  void reportCorner(const nq_spline* piece, Fitted& result) const {
    if (m_header->fillet_kind != kPanelGap) return;
    const double* contact = piece->first->crd;
    const double radius = m_header->xsections->first->r;
    zs_msf_multiSrf_srf* entry;
    double uv[2], dev = radius;
    if (zs_msf_pt_to_multiSrf(m_header, 0, contact, NQ_tol_dist, radius, 0, &entry, uv))
      dev = distance(evalSurface(surfaceOf(entry), uv, 0)->P, Vector(contact));
    result.raise(kPositionDeviation, dev);
  }

  // Fits the stretches between the rail's corners. Where that misses, the rail's pace or curvature
  // leaps between two corners, and each of its pieces is fitted by itself.
  Fitted fitBetweenCorners() {
    Fitted fit = fitPieces(SplitSections(m_header, cornersOfRail()).pieceEnds());
    if (m_options.pass_max < kMostPasses || worstDeviation(m_header, fit.deviations) <= kClearMiss)
      return fit;
    return fitPieces(SplitSections(m_header, jointsOfRail(false)).pieceEnds());
  }

  // Fits the sections up to each of `ends` by themselves, and joins these pieces. One that fails
  // would leave a hole, so there are all or none.
  Fitted fitPieces(const std::vector<int>& ends) {
    readSections();
    std::vector<krNQ::OwnedSpline> pieces;
    std::vector<double> tangent;
    Fitted result;
    for (FitRequest& request : pieceRequests(ends)) {
      const int first = request.first;
      request.previousTangent = std::move(tangent);
      FitResult fit = zs_msf_fit_xses_bs(m_header, m_sections, request);
      result.at_u_max |= fit.at_u_max;
      if (!fit.spline) return result;
      zs_msf_fit_update_devs(m_header, m_sections, fit, result);
      raiseDegree(fit.spline, request.degree);
      if (first > 0) {
        reportLeap(first, result);
        if (!joinPieces(m_options.join_mode, m_header, first, pieces.back(), fit.spline, m_slack))
          return result;
        reportCorner(fit.spline, result);
      }
      pieces.push_back(std::move(fit.spline));
      tangent = std::move(fit.tangents[1]);
    }
    if (isClosed() &&
        !(pieces.size() > 1 ? join(pieces.back(), pieces.front()) : closeRing(pieces.front())))
      return result;
    reportCorner(pieces.front(), result);
    while (m_makesOneSurface && pieces.size() > 1 &&
           nq_bs_tmerge(pieces[0], pieces[1].address()) == 0)
      pieces.erase(pieces.begin() + 1);
    result.surfaces = surfacesOf(pieces);
    return result;
  }

  // The rail of a fillet along one rail, or the tube's that a panel gap follows; null for others.
  const zs_msf_freeRail* singleRail() const {
    const zs_msf_header* header = m_header;
    while (header->fillet_kind == kPanelGap) header = header->panelGap_data->primary;
    return followsOneRail(header) ? header->freeRail : nullptr;
  }

  // Where a piece of the rail ends and the next one, or after the last the first, starts.
  static std::optional<std::array<RailPoint, 2>> jointBehind(const zs_msf_freeRail* rail,
                                                             const zs_msf_freeRail_piece* piece) {
    const auto end = piecePointAt(piece, rail->u1), start = piecePointAt(piece->next, rail->u0);
    if (!end || !start) return std::nullopt;
    return std::array{*end, *start};
  }
  static bool isCorner(const std::array<RailPoint, 2>& joint) {
    return unit(joint[0].dP) * unit(joint[1].dP) < std::cos(kDegree);
  }

  // The parameters of the joints between the rail's pieces, as far as the fillet covers them.
  std::vector<double> jointsOfRail(bool cornersOnly) const {
    std::vector<double> joints;
    const zs_msf_freeRail* rail = singleRail();
    if (!rail) return joints;
    const Interval covered{m_header->xsections->first->u, m_header->xsections->last()->u};
    for (const zs_msf_freeRail_piece* piece : rail->pieces(0)) {
      const double u = domainOf(piece->uv_crv).t1;
      const auto joint = jointBehind(rail, piece);
      if (u > covered.t0 + NQ_tol_knot && u < covered.t1 - NQ_tol_knot && joint &&
          (!cornersOnly || isCorner(*joint)))
        joints.push_back(u);
    }
    return joints;
  }
  std::vector<double> cornersOfRail() const { return jointsOfRail(true); }
  bool railHasCorner() const { return !cornersOfRail().empty(); }

  // Where the rail of a fillet along one rail comes back to its start. Nothing does that covers
  // only a part of its rail.
  std::optional<std::array<RailPoint, 2>> jointOfRing() const {
    const zs_msf_freeRail* rail = singleRail();
    const zs_msf_xsection *first = m_header->xsections->first, *last = m_header->xsections->last();
    if (!rail || std::abs(first->r - last->r) > m_header->dist_tol ||
        last->u - first->u < (1 - NQ_tol_knot) * railDomain(m_header).length())
      return std::nullopt;
    const auto joint = jointBehind(rail, rail->first(0)->prev);
    const bool meets =
        joint && distance((*joint)[0].P, (*joint)[1].P) <= kClosedGap * m_header->dist_tol;
    return meets ? joint : std::nullopt;
  }

  // Whether the fillet is a ring. At a corner of its rail one closes in a mitre. A lesser kink
  // parts the sections by as much as they turn in it.
  bool isClosed() const {
    const double* ends[] = {m_sections.vectors.front(), m_sections.vectors.back()};
    const double gap = zs_msf_fit_xse_dist(ends[0], ends[1], m_sections.nd);
    const auto joint = jointOfRing();
    if (!joint) return zs_msf_q_closed(m_header) == 3 && gap <= closedGap(m_header);
    double reach = 0;
    for (int k = 0; k < m_sections.nd / 3; ++k)
      reach = std::max(reach, distance(pointOf(ends[0], k), (*joint)[1].P));
    return isCorner(*joint) || gap <= closedGap(m_header) + kGreatestKink * reach;
  }

  // Where a rolling fillet turns a corner, one contact suddenly falls behind the other, and the
  // rail of a tube or wall may have a corner or a leap in its pace itself. A spline that is smooth
  // in its parameter spends all its spans there, and still misses. So the stretches between changes
  // of surface are fitted apart and make one surface, which is tangent at their joints. There are
  // none when they miss by more tolerances than the whole fit did.
  Fitted fitJoinedPieces(double worstOfWhole) const {
    const bool oneRail = singleSided(m_header), profile = !oneRail && singleRail();
    const bool hasMitres = m_header->fillet_kind == kTube && railHasCorner();
    if ((!hasMitres && (m_options.pass_max < kMostPasses || m_options.bez_spans)) ||
        !(railHasCorner() || (m_options.split_mode == kSplitAutomatic &&
                              (oneRail || profile || m_header->rail_mode == kCentreRail))))
      return {};
    const SplitSections split =
        profile ? SplitSections(m_header, jointsOfRail(false))
                : SplitSections(m_header, oneRail ? 3 : 2, kShortestPiece * m_header->dist_tol);
    const std::vector<int>& ends = split.pieceEnds();
    if (ends.size() < 2 || (!hasMitres && !std::all_of(ends.begin(), ends.end() - 1, [&](int end) {
          return sidesAreSmooth(m_header, end + 1);
        })))
      return {};
    SurfaceFit pieces = *this;
    pieces.m_options.split_mode = kSplitIntoPieces;
    pieces.m_options.join_mode = 1;
    pieces.m_makesOneSurface = true;
    Fitted fit = pieces.fitPieces(ends);
    const auto hasTooManySpans = [&] {
      return fit.surfaces && m_options.u_max >= 1 &&
             nq_n_spu_in_srf(fit.surfaces->first->srf) > m_options.u_max;
    };
    while (hasTooManySpans() && pieces.m_slack < kMostSlack) {
      pieces.m_slack *= 2;  // saves about a sixth of the spans
      fit = pieces.fitPieces(ends);
    }
    const bool fits =
        fit.surfaces && !fit.at_u_max && fit.surfaces->n == 1 && !hasTooManySpans() &&
        worstDeviation(m_header, fit.deviations) <= std::max(kClearMiss, worstOfWhole);
    return fits ? std::move(fit) : Fitted();
  }

  // Makes the ends of a ring of one piece meet. False when a tube is too short for its mitre.
  bool closeRing(krNQ::OwnedSpline& ring) const {
    const auto joint = jointOfRing();
    if (joint && isCorner(*joint)) {
      if (m_options.join_mode == -1) return true;
      krNQ::OwnedSpline half(nq_bs_div(domainOf(ring).middle(), ring));
      nq_bs_unlink(half);
      const bool met = join(ring, half) && nq_bs_tmerge(half, ring.address()) == 0;
      ring = std::move(half);
      return met;
    }
    // Where a side has a slight crease at its seam, the ball touches it a little apart before and
    // behind that. Half way between, the contact is still on the side.
    nq_cnd *first = ring->first, *last = nq_cnd_bs_right(ring);
    nq_V_mid(first->crd, last->crd, first->crd, ring->dim);
    nq_V_copy(first->crd, last->crd, ring->dim);
    nq_boxdel(ring);
    return true;
  }

  // Joins the end of a ring with its start; false as closeRing() is.
  bool join(nq_spline* last, nq_spline* first) const {
    const Interval own = domainOf(first);
    nq_bs_re_par(first, domainOf(last).t1);
    const bool met = joinPieces(m_options.join_mode, m_header, 0, last, first, m_slack);
    nq_bs_chv_ln(first, own.t0, own.t1);
    return met;
  }

  // The surfaces of the pieces, all or none.
  krNQ::Owned<nq_srfl> surfacesOf(const std::vector<krNQ::OwnedSpline>& pieces) const {
    krNQ::Owned<nq_srfl> surfaces;
    for (const nq_spline* piece : pieces) {
      nq_surface* srf = zs_msf_fit_bs_to_srf(m_header, piece);
      if (!srf) return {};
      if (surfaces)
        nq_srfl_app_srf(surfaces, srf);
      else
        surfaces.reset(nq_bld_srfl(srf));
    }
    return surfaces;
  }

  zs_msf_header* m_header;
  FitOptions m_options;
  bool m_endDerivs;
  int m_knotMode = kSideKnots;
  bool m_followsIsoLine = false;
  bool m_makesOneSurface = false;  // of the pieces
  double m_slack = 1;              // by which the tolerances are widened
  std::vector<double> m_changes;   // of surface
  FitSections m_sections;
  double m_lengths[2] = {};  // of the contact curves
  int m_turningSpans = 1;
};

bool canBeFitted(const zs_msf_header* header) {
  const int degree = zs_msf_deg_from_xsectType(header);
  if (degree < 1 || degree >= kMostSectionPoints || !header->xsections ||
      header->xsections->count < 2 ||
      (header->fillet_kind == kTube && !header->tube_data->tube_crv))
    return false;
  for (const zs_msf_xsection* x : *header->xsections)
    if (!std::isfinite(x->u + nq_v_len(x->ctl, 3 * (degree + 1)))) return false;
  return true;
}

}  // namespace

bool missesClearly(const zs_msf_header* header) {
  return worstDeviation(header, header->max_dev) > kClearMiss;
}

int fitSurfaces(zs_msf_header* header, const FitOptions& options, bool end_derivs, int* fit_flag) {
  if (fit_flag) *fit_flag = 0;
  if (header && header->filSrf) return 0;
  if (!header || !canBeFitted(header)) return -1;
  Fitted fit = SurfaceFit(header, options, end_derivs).run();
  header->filSrf = fit.surfaces.release();
  std::ranges::copy(fit.deviations, header->max_dev);
  if (fit_flag) *fit_flag = fit.at_u_max;
  if (zs_msf_check_abort()) dropSurfaces(header);
  return header->filSrf ? 1 : -1;
}

}  // namespace msf

int zs_msf_fit_srf(zs_msf_header* header, int split_mode, int split_side, double split_dist,
                   int pass_max, int u_max, int u_degree, int end_derivs, int join_mode,
                   int bez_spans, int* fit_flag) {
  return msf::fitSurfaces(
      header, {split_mode, split_side, split_dist, pass_max, u_max, u_degree, join_mode, bez_spans},
      end_derivs, fit_flag);
}
