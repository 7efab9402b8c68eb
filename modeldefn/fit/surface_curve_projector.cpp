// The patch must be placed before any edge can go into its (u, v). So a few points of each edge are
// projected onto the surface itself first. They tell how much of an endless surface is needed, and
// where a closed one can be cut open without crossing an edge.

#include "modeldefn/fit/surface_curve_projector.h"

#include <span>

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "modeldefn/curves/knots.h"
#include "modeldefn/curves/parameters.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Point2;
using krNQ::nqCompactSpline;
using krNQ::nqCompactSurface;

using krLinear::Range1d;

namespace {

// Evenly spaced parameters that keep a share of the domain away from the ends, where edges tend to
// meet seams and poles.
template <class Visit>
void forInnerSamples(const parametric_domain& domain, int count, double margin, Visit visit) {
  for (int i = 0; i < count; ++i)
    visit(domain.min() + domain.size() * (margin + (1 - 2 * margin) * i / (count - 1)));
}

// Marks directions as closed whose edges meet up to rounding; true for a change.
bool markClosedDirections(nq_surface& patch, const nqCompactSurface& compact) {
  double uLength, vLength;
  krNQ::findApproximateSurfaceUVLength(compact, uLength, vLength);
  const auto gap = [](double length) { return std::clamp(1e-8 * length, 1e-13, 1e-6); };
  const bool closesU = patch.formu <= 0 && nq_q_srf_clsd_u_eps(&patch, gap(uLength)) != 0;
  const bool closesV = patch.formv <= 0 && nq_q_srf_clsd_v_eps(&patch, gap(vLength)) != 0;
  if (closesU) patch.formu = 1;
  if (closesV) patch.formv = 1;
  return closesU || closesV;
}

// Tolerances in (u, v) are absolute. A direction that packs its length into next to no parameter,
// as the height of an almost flat cone does, gets [0, 1] instead.
void widenCrampedDomains(b_spline_surface& patch) {
  constexpr double kSmallDomain = 1e-2, kFastestSpeed = 1e3;
  Range1d ranges[] = {patch.uDomain(), patch.vDomain()};
  if (ranges[0].size() >= kSmallDomain && ranges[1].size() >= kSmallDomain) return;
  double speeds[2];
  krNQ::findGoodSurfaceUVParamScale(patch.getSurface(), speeds[0], speeds[1]);
  for (int i : {0, 1})
    if (ranges[i].size() < kSmallDomain && speeds[i] > kFastestSpeed) ranges[i] = {0, 1};
  reparameterise(&patch, ranges[0].min, ranges[0].max, ranges[1].min, ranges[1].max);
}

// The kernel follows the curve from foot to foot by itself. For the first foot it gets our
// projector, whose search tree serves all edges.
struct pull_back : nq_pullback {
  pull_back(const nq_surface* patch, surface_point_projector& projector) : projector(projector) {
    rma_pullback_record_init(this, patch);
    guess = [](const double* p, double* uv, nq_pullback* record) -> int {
      return static_cast<pull_back*>(record)->projector.project(Point(p), uv[0], uv[1]);
    };
  }

  surface_point_projector& projector;
};

// Where one parameter says nothing. All heights of an almost flat cone are near that of its tip, so
// the distance in space counts too.
bool isAtPole(const surface& target, double u, double v) {
  constexpr double kNear = 1e-8;
  if (!target.isSingular(u, v, kNear)) return false;
  Point p;
  krLinear::Vector su, sv;
  target.eval(u, v, p, su, sv);
  return target.isSingular(u, v, kNear / std::max({1.0, su.length(), sv.length()}));
}

constexpr double kSameShare = 1e-6;  // of a period: what files keep of a parameter

bool isFixed(const parametric_domain& domain) { return domain.isBounded() && !domain.isClosed(); }

}  // namespace

surface_curve_projector::surface_curve_projector(const surface* target,
                                                 const surface_fitter& fitter)
    : m_surface(target),
      m_fitter(fitter),
      m_pointProjector(createSurfacePointProjector(target)),
      m_uDomain(target->uDomain()),
      m_vDomain(target->vDomain()),
      m_needsPreProjection(!isFixed(m_uDomain) || !isFixed(m_vDomain)) {}

double surface_curve_projector::getFitTolerance() const {
  const tolerance_table* table = m_fitter.getToleranceTable();
  return m_fitTolerance.value_or((table ? *table : defaultToleranceTable()).getTrimFit());
}

void surface_curve_projector::land(const Point& p, preimage& landed) {
  double u, v;
  if (!m_pointProjector->project(p, u, v)) return;
  // A cone projects at the same height, which is far away if it is almost flat.
  if (distance(p, m_surface->evalPoint(u, v)) > getFitTolerance())
    refine_surface_projection(*m_surface, p, u, v);
  if (!isAtPole(*m_surface, u, v)) landed.emplace_back(u, v);
}

// Projecting all knots takes too long: those count that lie farthest along the directions that the
// surface has at a foot of the edge.
void surface_curve_projector::landFarthestKnots(const b_spline_curve& edge, const Point2& foot) {
  Point p;
  krLinear::Vector along[2];
  m_surface->eval(foot.x, foot.y, p, along[0], along[1]);
  const std::span knots(edge.getSpline().knots, edge.getSpans() + 1);
  for (int c : {0, 1}) {
    if ((c ? m_vDomain : m_uDomain).isBounded()) continue;
    const auto [low, high] = std::ranges::minmax_element(
        knots, {}, [&](double t) { return (edge.evalPoint(t) - p) * along[c]; });
    for (double t : {*low, *high}) land(edge.evalPoint(t), m_vertices);
  }
}

void surface_curve_projector::preProject(const bounded_curve* edge) {
  if (!m_needsPreProjection || !edge) return;
  preimage& landed = m_preimages.emplace_back();
  m_pointProjector->setMaxDistance(calcMaxDistance());
  constexpr int kSamples = 10;
  forInnerSamples(edge->domain(), kSamples, 0.01,
                  [&](double t) { land(edge->evalPoint(t), landed); });
  // Of many spans one may reach farther than all samples.
  const auto* spline = dynamic_cast<const b_spline_curve*>(edge);
  if (spline && spline->getSpans() >= kSamples && !landed.empty())
    landFarthestKnots(*spline, landed[0]);
}

void surface_curve_projector::preProjectSeam(const bounded_curve* edge) {
  if (!m_needsPreProjection || !edge) return;
  preProject(edge);
  const preimage& landed = m_preimages.back();
  for (int coordinate : {0, 1}) {
    const parametric_domain& whole = coordinate ? m_vDomain : m_uDomain;
    if (landed.empty() || !whole.isClosed()) continue;
    const auto allAt = [&](double value) {
      return std::ranges::all_of(landed, [&](const Point2& uv) {
        return std::abs(std::remainder(uv[coordinate] - value, whole.size())) <=
               kSameShare * whole.size();
      });
    };
    for (double value : {landed[landed.size() / 2][coordinate], whole.min()})
      if (allAt(value)) m_seams[coordinate] = value;
  }
}

void surface_curve_projector::preProject2d(const bounded_curve* uvCurve) {
  if (!m_needsPreProjection || !uvCurve) return;
  preimage& landed = m_preimages.emplace_back();
  forInnerSamples(uvCurve->domain(), 5, 0.02, [&](double t) {
    const Point uv = uvCurve->evalPoint(t);
    landed.emplace_back(uv.x, uv.y);
  });
}

void surface_curve_projector::preProjectVertexLoop(const Point& vertex) {
  double u, v;
  if (m_needsPreProjection && m_pointProjector->project(vertex, u, v))
    m_vertices.emplace_back(u, v);
}

// A unit, but no more than the edges reach in space: on an almost flat cone, where a whole face has
// next to no height, a unit would be miles away.
double surface_curve_projector::leastReach(int coordinate) const {
  std::optional<krLinear::Range3d> box;
  double speed = 0;
  for (const preimage& landed : m_preimages)
    for (const Point2& uv : landed) {
      Point p;
      krLinear::Vector derivatives[2];
      m_surface->eval(uv.x, uv.y, p, derivatives[0], derivatives[1]);
      if (!box) box.emplace(p, p);
      box->include(p);
      speed = std::max(speed, derivatives[coordinate].length());
    }
  const double length = box ? distance(box->min, box->max) / speed : 0;
  return length > 0 ? std::min(length, 1.0) : 1;
}

parametric_domain surface_curve_projector::domainAround(const parametric_domain& whole,
                                                        int coordinate) const {
  if (!m_needsPreProjection || m_preimages.empty() || isFixed(whole)) return whole;
  // The range of all samples, each in the period nearest to `centre`.
  const auto rangeAbout = [&](double centre) {
    Range1d range;
    for (const preimage& landed : m_preimages)
      for (const Point2& uv : landed)
        range.unite(Range1d(adjust_projection_in_closed_domain(uv[coordinate], whole, centre)));
    return range;
  };

  if (whole.isClosed()) {
    // Edges that go more than three quarters round leave no safe place for a seam.
    const double period = whole.size();
    Range1d narrowest(0, period);
    for (const preimage& landed : m_preimages) {
      if (landed.empty()) continue;
      const Range1d range = rangeAbout(landed[landed.size() / 2][coordinate]);
      if (range.size() < narrowest.size()) narrowest = range;
    }
    const bool goesRound = narrowest.size() >= 0.75 * period;
    const std::optional<double>& seam = m_seams[coordinate];
    if (seam && (goesRound || narrowest.size() <= 2 * kSameShare * period))
      return {*seam, *seam + period, true};
    if (goesRound) return whole;
    return {narrowest.mid() - period / 2, narrowest.mid() + period / 2, true};
  }

  Range1d range = rangeAbout(0);
  for (const Point2& uv : m_vertices) range.unite(Range1d(uv[coordinate]));
  if (range.isUnbounded()) return whole;
  // Room for what the edges do between the samples.
  double reach = 2 * range.size();
  if (range.size() <= 1e-9 * std::max(1.0, std::abs(range.mid())))
    reach = std::max(reach, leastReach(coordinate));
  return {whole.clamp(range.mid() - reach), whole.clamp(range.mid() + reach), false};
}

void surface_curve_projector::prepareProjection() {
  if (std::exchange(m_hasPatchDomains, true)) return;
  m_patchU = domainAround(m_uDomain, 0);
  m_patchV = domainAround(m_vDomain, 1);
}

void surface_curve_projector::getSurfaceDomain(parametric_domain& u, parametric_domain& v) {
  if (m_needsPreProjection) prepareProjection();
  u = m_needsPreProjection ? m_patchU : m_uDomain;
  v = m_needsPreProjection ? m_patchV : m_vDomain;
}

// A point farther away than a tenth of the patch's size doesn't belong to it.
double surface_curve_projector::calcMaxDistance() {
  const auto* patch =
      m_patch ? m_patch.get() : dynamic_cast<const b_spline_surface*>(m_surface.get());
  if (!patch) return -1;
  if (!m_maxDistance)
    m_maxDistance = std::max(0.1 * box_diagonal(patch->getSurface()), 100 * getFitTolerance());
  return *m_maxDistance;
}

void surface_curve_projector::createNQSurface() {
  if (std::exchange(m_triedFit, true)) return;
  parametric_domain u, v;
  getSurfaceDomain(u, v);
  surface_fitter fitter(m_fitter);
  fitter.setUDomain(u);
  fitter.setVDomain(v);
  if (!fitter.fitSurface(m_surface.get()) || !fitter.getNumSurfaces()) return;

  widenCrampedDomains(*fitter.getSurface(0));
  nqCompactSurface compact = fitter.getSurface(0)->getSurface();
  // Small against both the patch and the tolerance.
  const double poleTolerance = std::min(1e-5 * box_diagonal(compact), getFitTolerance() / 100);
  const bool gotPoles =
      krNQ::adjustSrfEdgeAlmostPoles(compact, std::max(poleTolerance, m_poleRadius));
  m_kernelPatch = compact.toNQ();
  if (!m_kernelPatch) return;
  const bool gotSeams = markClosedDirections(*m_kernelPatch.get(), compact);
  nq_set_poleuv(m_kernelPatch.get());
  m_patch = fitter.getSurface(0);
  if (gotPoles || gotSeams) m_patch->replaceSurface(nqCompactSurface(m_kernelPatch.get()));
  m_pointProjector = createSurfacePointProjector(m_patch.get());
  m_maxDistance.reset();
}

b_spline_surface* surface_curve_projector::getSurface() {
  createNQSurface();
  return m_patch.get();
}

// Moves uv onto a knot line close by, so that an edge that ends on a side or a crease of the patch
// does so exactly.
void surface_curve_projector::snapToKnots(double* uv) const {
  const auto snap = [](double& t, const double* knots, int spans) {
    t = adjust_param_if_close_to_knot(knots, spans + 1, t, 1e-6 * (knots[spans] - knots[0]));
  };
  const nqCompactSurface& patch = m_patch->getSurface();
  snap(uv[0], patch.knotsU, patch.nU);
  snap(uv[1], patch.knotsV, patch.nV);
}

kr::Reference<b_spline_curve> surface_curve_projector::project(const b_spline_curve* edge,
                                                               const double* startUV,
                                                               const double* endUV, bool kernelFlag,
                                                               bool& missed) {
  missed = false;
  createNQSurface();
  if (!m_patch || !edge) return nullptr;
  m_pointProjector->setMaxDistance(calcMaxDistance());
  const krNQ::OwnedSpline inSpace(edge->getSpline().toNQ());
  pull_back work(m_kernelPatch.get(), *m_pointProjector);
  work.crv = inSpace.get();
  work.tol = getFitTolerance() / 2;

  constexpr int kMostHalvings = 10;  // a bound; the solids of the tests hold with five, too
  constexpr int kToleranceMissed = 2;
  const parametric_domain interval = edge->domain();
  nq_spline* uv = nullptr;
  int status = 0;
  rma_pullback_guts(&work, interval.min(), startUV, nullptr, interval.max(), endUV, nullptr,
                    kMostHalvings, &uv, kernelFlag, &status);
  const krNQ::OwnedSpline owner(uv);
  missed = status == kToleranceMissed;
  if (!uv) return nullptr;

  if (!startUV) snapToKnots(uv->first->crd);
  if (!endUV) snapToKnots(nq_cnd_bs_right(uv)->crd);
  rma_improve_bs(uv, 0, 0, 1, 10 * NQ_tol_knot);
  nq_bs_chv_ln(uv, interval.min(), interval.max());
  nq_set_form_bs(uv);
  return create_b_spline_curve(nqCompactSpline(uv), UnspecifiedSplineForm, false);
}

}  // namespace krModelDefn
