/*
 * Rebuilds a spline on another degree and other knots. The curve and the reference are first
 * brought onto [0, 1], and a start spline supplies the new layout. If that layout can hold the
 * curve, the exact form is taken; otherwise fits alternate with splitting the spans that miss the
 * tolerances. Source decides which point of the old curve belongs to a parameter of the new one.
 * The old domain is put back at the end, even after a failed fit.
 */
#include "modeldefn/surfalign/curvefit/ReNurb.h"

#include "modeldefn/surfalign/curvefit/SpanCheck.h"
#include "modeldefn/surfalign/rows/ArcLengthMap.h"
#include "modeldefn/surfalign/rows/BasisModes.h"
#include "modeldefn/surfalign/rows/PointFit.h"

// Collocation: the new curve passes through points of the old one where its own basis functions
// peak. That is one banded system, so a pass is linear in the control points. All work is on [0,
// 1].

using namespace surfalign;

namespace {

// The old curve by the parameter of the new one.
class Source {
 public:
  // Keeps a bare pointer, so the curve must outlive it. The length maps are built just for the
  // matches that use them; without them a parameter goes to the curve unchanged.
  Source(const nq_spline* curve, const nq_spline* reference, int match)
      : m_curve(curve), m_match(match) {
    if (match == kMatchLength || match == kMatchReferenceLength) m_lengths.emplace(curve);
    if (match == kMatchReferenceLength) m_referenceLengths.emplace(reference);
  }

  const nq_spline* curve() const { return m_curve; }
  int match() const { return m_match; }
  Vec at(double t) const {
    // From here t is a fraction of length. If 0.153 of the reference's length lies before t = 0.3,
    // the result is the point at 0.153 of the curve's length.
    if (m_referenceLengths) t = m_referenceLengths->fractionAt(t);
    return pointAt(m_curve, m_lengths ? m_lengths->parameterAt(t) : t);
  }

 private:
  const nq_spline* m_curve;
  int m_match;
  std::optional<ArcLengthMap> m_lengths, m_referenceLengths;
};

// The curve on the knots of `target`, if that takes no more than raising its degree and adding
// knots.
OwnedSpline zs_bs_reNURB_exact(const nq_spline* curve, const nq_spline* target) {
  if (curve->dim != target->dim || target->deg < curve->deg || target->n < curve->n ||
      target->rat || !nq_q_bs_mek(curve) || !nq_q_bs_mek(target))
    return {};
  OwnedSpline raised(nq_bs_copy(curve));
  nq_bs_dim_down(raised, raised->dim);  // drops weights that are all equal
  const OwnedSpline layout(nq_bs_copy(target));
  // If the layout grew, it took in a knot that only the curve has, so the target's knots cannot
  // hold the curve.
  if (raised->rat || nq_bs_compat_eps(raised, layout, NQ_tol_knot, NQ_tol_knot) != 0 ||
      layout->n != target->n)
    return {};
  return raised;
}

// False when the solve fails.
bool zs_bs_reNURB_collocate(nq_spline* target, const Source& source) {
  std::vector<double> modes = BasisModes(target).parameters();
  std::vector<Vec> points = controlPoints(target);
  if (source.match() >= kMatchParameter && source.match() <= kMatchFromReference)
    std::ranges::transform(modes, points.begin(), [&](double t) { return source.at(t); });
  // The fit holds the end points it finds in the target, so the curve's must be put there first.
  // With kMatchFromReference the target keeps the reference's.
  if (source.match() != kMatchFromReference) setControlPoints(target, points);
  return fitToPoints(target, points, modes, {.hold = kHoldEnds});
}

int fitAndRefine(OwnedSpline& target, const Source& source, int passes, double distTol,
                 double angleTol, double* maxDist, double* maxAngle) {
  const zs_crvEntity entity = entityOf(source.curve());
  for (int pass = 1; pass <= passes; ++pass) {
    nq_bs_mek(target, 0);
    // Two points leave nothing to solve between the ends, so the chord is final whatever its
    // deviation.
    const bool line = pointCount(target) == 2;
    if (line)
      setControlPoints(target, std::array{pointAt(source.curve(), 0), pointAt(source.curve(), 1)});
    else if (!zs_bs_reNURB_collocate(target, source))
      return -1;
    OwnedSpline refined;
    const bool within =
        zs_bs_span_refine(target, &entity, distTol, angleTol, maxDist, maxAngle, refined.address());
    // Leaving before the split spline is taken over keeps the outputs true of the target that is
    // returned. The size is looked at only when a tolerance was missed and another pass would
    // follow.
    if (within || line || pass == passes || refined->n > kMostSpans) break;
    target = std::move(refined);
  }
  return 0;
}

// The result is a new spline that the caller must own. For kEqualSpans the source passed on is not
// read.
nq_spline* startShape(int start, const nq_spline* curve, const nq_spline* reference, int degree,
                      int spans) {
  if (start == kLikeCurve) return nq_bs_copy(curve);
  if (start == kLikeReference) return nq_bs_copy(reference);
  return zs_reNURB_knot_layout(start == kSpacedLikeReference ? reference : curve,
                               start == kEqualSpans, degree, spans);
}

}  // namespace

int zs_bs_reNURB(const nq_spline* bs, int match, int start, int degree, int spans,
                 const nq_spline* ref, int passes, double distTol, double angleTol,
                 nq_spline** result, double* maxDist, double* maxAngle) {
  if (!result || !maxDist || !maxAngle) return -1;
  *maxDist = *maxAngle = 0;
  // The given start is overridden here, before it is used to tell whether a reference or a spline
  // in *result is needed.
  if (match == kMatchFromReference) start = kLikeReference;
  const bool needsReference =
      match > kMatchLength || start == kLikeReference || start == kSpacedLikeReference;
  const bool startGiven = start < kLikeCurve || start > kSpacedLikeCurve;
  if (!isSound(bs) || (needsReference && !isSound(ref)) || (startGiven && !isSound(*result)) ||
      std::isnan(distTol + angleTol))
    return -1;

  const Interval domain = domainOf(bs);
  const OwnedSpline curve = copyOnUnitInterval(bs), reference = copyOnUnitInterval(ref);
  // A given start spline is taken over from *result here and released with the target, so all
  // refusals must come before this line.
  OwnedSpline target(startGiven ? *result : startShape(start, curve, reference, degree, spans));
  nq_bs_chv_ln01(target);
  int code = 0;
  if (OwnedSpline exact =
          match == kMatchParameter ? zs_bs_reNURB_exact(curve, target) : OwnedSpline())
    target = std::move(exact);
  else
    code = fitAndRefine(target, Source(curve, reference, match), passes, distTol, angleTol, maxDist,
                        maxAngle);
  nq_bs_chv_ln(target, domain.t0, domain.t1);
  *result = target.release();
  return code;
}

nq_spline* zs_reNURB_knot_layout(const nq_spline* source, int uniform, int degree, int spans) {
  OwnedSpline layout = uniformSpline(degree, spans);
  if (uniform) return layout.release();
  const std::vector<double> breaks = breaksOf(source);
  const size_t segments = breaks.size() - 1;
  // The first node holds the start of the domain, so the inner knots begin at the next one.
  nq_cnd* node = layout->first->next;
  for (int i = 1; i < spans; ++i, node = node->next) {
    // Breaks 0, 0.1, 0.5, 1 are 3 segments; for 6 spans, i = 3 gives k = 1 and a remainder of 3 in
    // 6, halfway from 0.1 to 0.5, which is 0.3. As i stays below spans, k + 1 is at most segments.
    const size_t k = i * segments / spans;
    *node->kn = Interval{breaks[k], breaks[k + 1]}.at(int(i * segments % spans), spans);
  }
  return layout.release();
}
