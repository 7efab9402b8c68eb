#include "modeldefn/curvenet/surfacing/SideFit.h"

#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/PointFit.h"

// Both rows are one spline of six coordinates, so that one banded least-squares system serves them.
// After each fit the spans with failing samples are split. An attempt costs O(samples degree²).
// Joints that don't quite face each other leave short spans, which then get samples of their own.

namespace krModeling::surfacing {

using namespace nqv;

namespace {

// At first. With half as many, the test SurfacesMeetTheirCurvesAndAreTangent finds sides that miss
// their curves.
constexpr int kSamples = 101;
// With more spans than this the rows may stray between the samples, as in the test
// AFineSurfaceIsMeasuredBetweenItsSamplesToo, and are checked there too. Checking rows of half as
// many spans changes no surface of the tests.
constexpr int kFewSpans = 8;
// Halves of a shorter span would have no sample to fit, unless each span gets its own. Then it is
// the distance of the closest joints that are told apart; finer spans follow nothing.
constexpr double kShortestSplit = 2.0 / (kSamples - 1), kShortestSampled = kShortestSplit / 20;
// A jump may lie close beside the knot of one on the opposite side. It needs a knot of its own all
// the same, but for the ends, where control points are held. At 1e-2 jumps stay unmet; still nearer
// to a knot than this, it is the same one.
constexpr double kShortestAtJump = 1e-5;

OwnedSpline rowsOf(const nq_surface* surface, int side) {
  const OwnedSpline boundary(zs_get_CV_row_from_srf(surface, side, 0));
  OwnedSpline rows(nq_bld_bskn(boundary, 6, NQ_tol_knot));
  const ControlNet net(surface);
  int k = 0;
  for (nq_cnd* node = rows->first; node; node = node->next, ++k)
    for (int depth : {0, 1}) nq_V_copy(net.inRow(side, depth, k), node->crd + 3 * depth, 3);
  return rows;
}

void setRows(nq_surface* surface, int side, const nq_spline* rows) {
  nq_srf_crv_knots(surface, rows, directionOf(side));
  const ControlNet net(surface);
  int k = 0;
  for (const nq_cnd* node = rows->first; node; node = node->next, ++k)
    for (int depth : {0, 1}) nq_V_copy(node->crd + 3 * depth, net.inRow(side, depth, k), 3);
  nq_boxdel(surface);
}

struct RowPoint {
  Vec point, tangent, second;  // the last is of the second row

  // The Gauss-Newton step of the parameter towards a point's foot.
  double stepTowards(const Vec& target) const {
    const double speed2 = tangent.length2();
    return speed2 > NQ_tol_mach10 ? (target - point) * tangent / speed2 : 0;
  }
};

RowPoint evaluateRows(const nq_spline* rows, double t) {
  double point[6] = {}, derivative[6] = {};
  nq_eval1_1(t, rows, point, derivative);
  return {Vec(point), Vec(derivative), Vec(point + 3)};
}

// The rows next to a point that was fitted at t. A search that goes astray can only make the
// distance seem larger.
RowPoint footOnRows(const nq_spline* rows, const Vec& target, double t) {
  constexpr int kMostSteps = 8;  // one or two are usual
  RowPoint at = evaluateRows(rows, t);
  for (int i = 0; i < kMostSteps; ++i) {
    const double next = std::clamp(t + at.stepTowards(target), 0.0, 1.0);
    if (!(std::abs(next - t) * at.tangent.length() > 0.01 * CNetFace::smTolG0)) break;
    at = evaluateRows(rows, t = next);
  }
  return at;
}

// What is not a number counts as infinite.
void raise(double& largest, double value) {
  largest = std::isnan(value) ? HUGE_VAL : std::max(largest, value);
}

// Where an edge's speed may jump: between segments, and where a curve is merely continuous. Its
// ends are listed too.
std::vector<double> jumpsOf(const CNetEdge& edge) {
  std::vector<double> jumps{0};
  for (const CNetNetworkSegment* segment : edge.SegmentList()) {
    const nq_spline* spline = segment->Spline();
    int multiplicity = 1;
    for (const nq_cnd* node = spline->first->next; node != spline->end; node = node->next) {
      multiplicity = node->kn == node->prev->kn ? multiplicity + 1 : 1;
      if (multiplicity == spline->deg) jumps.push_back(*node->kn);
    }
    jumps.push_back(segment->Parameter(CNetEnd::kEnd));
  }
  return jumps;
}

// Evenly spread, and where segments meet: a slight corner there would be cut off unseen.
std::vector<double> firstSamples(const CNetEdge& edge) {
  std::vector<double> samples = Interval().divide(kSamples - 1);
  for (const CNetNetworkSegment* segment : edge.SegmentList()) {
    const double joint = segment->Parameter(CNetEnd::kEnd);
    const auto isSame = [&](double t) { return std::abs(t - joint) < kShortestAtJump; };
    if (std::ranges::none_of(samples, isSame)) samples.push_back(joint);
  }
  std::ranges::sort(samples);
  return samples;
}

// How far beside a jump the speeds are read. Within 1e-9 the kernel takes a parameter for the knot,
// and the test ASharpCreaseIsNoFold finds folds; from 1e-3 on, a curve's own change of speed would
// count too.
constexpr double kNear = 1e-7;

// Slight corners may lie within a side.
bool hasCornerAt(const CNetEdge& edge, double t) {
  const Vec before = unit(edge.Eval(t - kNear).first), behind = unit(edge.Eval(t + kNear).first);
  return cross(before, behind).length() > CNetFace::smTolG1;
}

// Five leave five times as many sides off their curves as ten do, and twenty win hardly any. Where
// normals had to be corrected, or sides end in a point, most of what is left can't be met.
int attemptsFor(const CNetFace& face, int side, bool normalsAgree) {
  const bool alongU = directionOf(side) == 0;
  if ((alongU ? face.NUfixed() : face.NVfixed()) > 0) return 1;
  if (alongU && face.Edge(3)->IsDegenerate()) return 3;
  return normalsAgree ? 10 : 6;
}

}  // namespace

SideFit::SideFit(CNetFace& face, int side)
    : m_face(&face), m_edge(face.Edge(side)), m_side(side), m_jumps(jumpsOf(*m_edge)) {
  const double maxCorrection = sample(firstSamples(*m_edge));
  if (maxCorrection != 0) m_edge->ContinuityAlert(CNetEdge::kNormalsCorrected);

  // A side that comes first is free in its normals: the neighbour will follow them.
  const bool normalsAgree = maxCorrection < CNetFace::smTolG1 / 10;
  const CNetNetworkSegment* first = m_edge->FindSegment(CNetEnd::kStart);
  const bool leads = normalsAgree && m_edge->Segments() == 1 &&
                     !CNetFace::TwinFinalSurfaceExists(first) &&
                     !CNetFace::TwinContactSurfaceExists(first);
  m_checksNormals = m_edge->FinalContinuity() > 0 && !leads;
  m_attempts = attemptsFor(face, side, normalsAgree);
}

void SideFit::fitRows(nq_surface* surface) {
  if (m_edge->IsDegenerate()) return;
  const double spacing = rowSpacing(surface, m_side);
  const OwnedSpline rows = rowsOf(surface, m_side);
  for (int attempt = 1; refit(rows, spacing) && attempt < m_attempts; ++attempt) {
    const std::vector<double> failures = measure(rows, spacing).failures;
    if (failures.empty()) break;
    if (!m_samplesSpans && refine(rows, failures)) continue;
    // What fails here and there lacks samples between close knots. The rest can't be met, and would
    // only take spans. Counted from less than a quarter on, sides with many joints stay unmet too.
    if (4 * failures.size() > m_targets.size() + m_between.size()) break;
    m_samplesSpans = true;
    refine(rows, failures);
    sampleSpansOf(rows);
  }
  setRows(surface, m_side, rows);
}

// The change of the rows is fitted, not the rows themselves. So the smoothing does not pull them
// off their targets, which on a large face would take up all of the tolerance.
bool SideFit::refit(nq_spline* rows, double spacing) {
  const int count = int(m_targets.size());
  std::vector<std::array<double, 6>> misses(count);
  std::vector<const double*> missRows(count);
  for (int k = 0; k < count; ++k) {
    const SideTarget& target = m_targets[k];
    const RowPoint at = evaluateRows(rows, m_parameters[k]);
    store(target.point - at.point, misses[k].data());
    store(target.point - at.second + spacing * target.crossDerivative, misses[k].data() + 3);
    missRows[k] = misses[k].data();
  }
  const OwnedSpline change(nq_bld_bskn(rows, 6, NQ_tol_knot));
  if (zs_bs_lsq_fit_to_pts(change, count, 6, 0, missRows.data(), nullptr, m_parameters.data(),
                           surfalign::kHoldEndsAndArms, nullptr, nullptr, nullptr, nullptr,
                           surfalign::kLightSmoothing, 0, surfalign::kKeepParameters) != 0)
    return false;
  zs_bs_add_or_sub_bs(rows, change, 1);
  return true;
}

SideFit::Deviations SideFit::measure(const nq_spline* rows, double spacing) {
  if (rows->n > kFewSpans && m_between.empty()) {
    std::vector<double> between;
    for (size_t k = 1; k < m_edgeParameters.size(); ++k)
      between.push_back((m_edgeParameters[k - 1] + m_edgeParameters[k]) / 2);
    m_between = P_dP_N(*m_face, m_side, between).samples;
  }
  Deviations found;
  for (size_t k = 0; k < m_targets.size(); ++k) {
    measureAt(rows, spacing, m_targets[k], m_parameters[k], found);
    if (k < m_between.size())
      measureAt(rows, spacing, m_between[k], (m_parameters[k] + m_parameters[k + 1]) / 2, found);
  }
  return found;
}

void SideFit::measureAt(const nq_spline* rows, double spacing, const SideTarget& target, double t,
                        Deviations& found) const {
  const RowPoint at = footOnRows(rows, target.point, t);
  const double distance = (at.point - target.point).length();
  const Vec crossDerivative = (at.second - at.point) / spacing;
  double sine = 0;
  if (m_checksNormals && !(crossDerivative.length() <= NQ_tol_dist)) {
    const double turn = directionOf(m_side) == 0 ? 1 : -1;  // to the surface's own normal
    const Vec normal = turn * unit(cross(at.tangent, crossDerivative));
    sine = normal * target.normal < 0 ? 1 : cross(normal, target.normal).length();  // 1: a cusp
  }

  raise(target.fromEdge ? found.toEdge : found.toTwin, distance);
  raise(found.sine, sine);
  const double tolerance = target.fromEdge ? CNetFace::smTolEd : CNetFace::smTolG0;
  if (!(distance < tolerance && sine < CNetFace::smTolG1)) found.failures.push_back(t);
}

// Samples the side at the given parameters of the edge; returns the largest correction of a normal.
double SideFit::sample(std::vector<double> edgeParameters) {
  m_edgeParameters = std::move(edgeParameters);
  m_parameters.clear();
  for (double t : m_edgeParameters) m_parameters.push_back(evened(t));
  m_between.clear();
  SideTargets targets = P_dP_N(*m_face, m_side, m_edgeParameters);
  m_targets = std::move(targets.samples);
  return targets.maxCorrection;
}

// Gives every span of the rows as many samples as it may have control points of its own.
void SideFit::sampleSpansOf(const nq_spline* rows) {
  std::vector<double> parameters = m_edgeParameters;
  const std::vector<double> breaks = breaksOf(rows);
  for (size_t j = 0; j + 1 < breaks.size(); ++j) {
    const Interval span{edgeParameter(breaks[j]), edgeParameter(breaks[j + 1])};
    const auto first = std::ranges::upper_bound(m_edgeParameters, span.t0);
    const auto behind = std::ranges::lower_bound(m_edgeParameters, span.t1);
    if (behind - first >= rows->deg) continue;
    const std::vector<double> inside = span.divide(rows->deg + 1);
    parameters.insert(parameters.end(), inside.begin() + (j == 0), inside.end() - 1);
  }
  std::ranges::sort(parameters);
  if (parameters.size() > m_edgeParameters.size()) sample(std::move(parameters));
}

// The edge's parameter with the jumps of its speed taken out, which no smooth spline could follow.
double SideFit::evened(double t) const {
  constexpr double kMostStretch = 3;  // a cubic with steeper ends would turn back
  if (m_jumps.size() == 2) return t;
  const auto end = std::upper_bound(m_jumps.begin() + 1, m_jumps.end() - 1, t);
  const auto slopeAt = [&](double jump, double inside) {
    if (jump == m_jumps.front() || jump == m_jumps.back()) return 1.0;
    const double stretch = std::sqrt(m_edge->Eval(jump + inside).first.length() /
                                     m_edge->Eval(jump - inside).first.length());
    return std::fmax(std::fmin(stretch, kMostStretch), 1 / kMostStretch);
  };
  const Interval piece{end[-1], end[0]};
  const double x = (t - piece.t0) / piece.length();
  return piece.at(
      x + x * (1 - x) *
              ((slopeAt(piece.t0, kNear) - 1) * (1 - x) - (slopeAt(piece.t1, -kNear) - 1) * x));
}

// The inverse of evened, between the samples by interpolation.
double SideFit::edgeParameter(double t) const {
  const auto above = std::upper_bound(m_parameters.begin() + 1, m_parameters.end() - 1, t);
  const double share = (t - above[-1]) / (above[0] - above[-1]);
  const double* edge = &m_edgeParameters[above - m_parameters.begin()];
  return std::lerp(edge[-1], edge[0], share);
}

// Splits the spans that hold failures, at a knot of the curves if one is near the middle. There the
// rows need be no smoother than the curves. False when there was nothing to split.
bool SideFit::refine(nq_spline* rows, std::span<const double> failures) const {
  const std::vector<double> breaks = breaksOf(rows);
  const double shortest = m_samplesSpans ? kShortestSampled : kShortestSplit;
  // With more control points than this the samples would no longer hold multiple knots in place;
  // with half as many, the last jumps of a side with many joints get knots that are too smooth.
  const int mostForKnots = int(m_targets.size()) * 3 / 4;
  auto failure = failures.begin();
  bool refined = false;
  for (size_t j = 0; j + 1 < breaks.size(); ++j) {
    const double a = breaks[j], b = breaks[j + 1];
    const auto behind = std::lower_bound(failure, failures.end(), b + NQ_tol_knot);
    if (std::exchange(failure, behind) == behind || b - a < shortest) continue;
    // Jumps come first: a curve mostly bends otherwise behind them.
    const double from = a + (j == 0 ? shortest : kShortestAtJump);
    const double to = b - (j + 2 == breaks.size() ? shortest : kShortestAtJump);
    const auto jump = std::ranges::find_if(m_jumps, [&](double t) { return from < t && t < to; });
    const std::optional<double> knot =
        jump != m_jumps.end() ? *jump : m_edge->FindMidKnot(edgeParameter(a), edgeParameter(b));
    int multiplicity = 1;
    if (knot && pointCount(rows) < mostForKnots)
      multiplicity = hasCornerAt(*m_edge, *knot)
                         ? rows->deg
                         : std::clamp(rows->deg - m_edge->SmoothnessAt(*knot), 1, rows->deg - 1);
    const double split = knot ? evened(*knot) : (a + b) / 2;
    refined |= nq_bs_add_knot(split, multiplicity, rows, NQ_tol_knot) > 0;
  }
  return refined;
}

bool SideFit::judge(const nq_surface* surface) {
  const Deviations found = m_edge->IsDegenerate()
                               ? Deviations()
                               : measure(rowsOf(surface, m_side), rowSpacing(surface, m_side));
  m_edge->FitEd(found.toEdge);
  m_edge->FitG0(found.toTwin);
  m_edge->FitG1(found.sine);
  return found.failures.empty();
}

}  // namespace krModeling::surfacing
