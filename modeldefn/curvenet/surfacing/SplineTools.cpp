/*
 * Wraps kernel calls into the small curve and surface steps that triangle patches and split curves
 * are built from. Results come back as owning handles, and nothing is kept between calls. Sampled
 * points become cubics in hermiteSpline, while rowSpacing, cornerHermitePatch and booleanSum
 * together turn a patch's borders and cross derivatives into a Coons patch. Failure mostly shows
 * as a null handle or an empty optional, so callers test the result.
 */
#include "modeldefn/curvenet/surfacing/SplineTools.h"

#include "krNQ/SplineBasis.h"
#include "modeldefn/curvenet/surfacing/FaceSides.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "nq/nq_fit.h"

namespace krModeling::surfacing {

using namespace nqv;

namespace {

std::vector<double> weightsOf(const nq_spline* spline) {
  std::vector<double> weights;
  for (const nq_cnd* node = spline->first; node; node = node->next)
    weights.push_back(spline->rat ? node->crd[spline->dim] : 1);
  return weights;
}

}  // namespace

double lengthOf(const nq_spline* spline) {
  int status = 0;
  return std::max(0.0, nq_len_bs(spline, 0, &status));
}

OwnedSpline bezierOf(std::initializer_list<Vec> points) {
  OwnedSpline bezier = uniformSpline(int(points.size()) - 1, 1);
  setControlPoints(bezier, points);
  return bezier;
}

OwnedSpline hermiteSpline(std::span<const double> parameters, std::span<const CurvePoint> samples) {
  const int count = int(samples.size());
  // Sample i owns six numbers, its point at 6i and its derivative at 6i + 3. The arrays get their
  // full size first, because the kernel's triple pointers lead into them.
  std::vector<double> numbers(6 * count);
  std::vector<double*> vectors(2 * count);
  std::vector<double**> entries(count);
  for (int i = 0; i < count; ++i) {
    entries[i] = &vectors[2 * i];
    store(samples[i].point, entries[i][0] = &numbers[6 * i]);
    store(samples[i].derivative, entries[i][1] = &numbers[6 * i + 3]);
  }
  return OwnedSpline(nq_bs_hrm_intp(count, 1, 3, parameters.data(), entries.data()));
}

OwnedSpline copyOnto(const nq_spline* spline, const Interval& domain, bool reversed) {
  OwnedSpline copy(nq_bs_copy(spline));
  if (reversed) nq_bs_dir_rev(copy);
  nq_bs_chv_ln(copy, domain.t0, domain.t1);
  return copy;
}

OwnedSpline joinSplines(std::vector<OwnedSpline> pieces) {
  OwnedSpline whole;
  for (OwnedSpline& piece : pieces) {
    nq_bs_mek(piece, 0);
    if (!whole) {
      whole = std::move(piece);
      continue;
    }
    nq_V_copy(nq_cnd_bs_right(whole)->crd, piece->first->crd, 3);
    // The piece is shifted to start where the whole ends: domains of length 2 and 3 meet at 2 of
    // 5, which the last step maps to 0.4.
    nq_bs_re_par(piece, domainOf(whole).t1);
    if (nq_bs_merge(whole, piece.address()) != 0) return {};
  }
  nq_bs_chv_ln01(whole);
  return whole;
}

void addCorrection(nq_spline* spline, OwnedSpline correction, double at) {
  nq_bs_mek(spline, 0);
  if (nq_bs_compat(spline, correction) != 0) return;
  // Weights and basis are read only now, since making the two compatible can add knots or raise
  // the degree.
  const std::vector<double> weights = weightsOf(spline);
  std::vector<double> basis(spline->deg + 1);
  const int first = krNQ::SplineBasis(spline).evaluate(at, 0, basis.data());
  const double weightThere = nq_v_dot(basis.data(), &weights[first], int(basis.size()));

  std::vector<Vec> points = controlPoints(spline);
  const std::vector<Vec> shifts = controlPoints(correction);
  // Dividing by the weight cancels the rational basis, leaving the correction times weightThere
  // over the weight at t, which is 1 at `at`. Weights 1, 2, 1 of a parabola give 1.5 at the
  // middle, so the shifts scale by 1.5, 0.75, 1.5.
  for (size_t i = 0; i < points.size(); ++i) points[i] += weightThere / weights[i] * shifts[i];
  setControlPoints(spline, points);
}

std::optional<Combination> decompose(const Vec& first, const Vec& second, const Vec& target) {
  Combination result;
  const double mixed = first * second;
  // These are the normal equations; parallel vectors make them singular.
  if (!nq_slv_2x2(first * first, mixed, mixed, second * second, target * first, target * second,
                  &result.a, &result.b))
    return {};
  return result;
}

OwnedSurface cornerHermitePatch(const nq_surface* patch) {
  OwnedSurface cubic(nq_get_bi_Bez(3, 3, 0, 0, 3));
  const ControlNet net(cubic);
  for (int u : {0, 1})
    for (int v : {0, 1}) {
      const SurfacePoint corner = evaluate(patch, u, v, 2);
      for (int i : {0, 1})
        for (int j : {0, 1}) {
          // A cubic's second control point lies a third of the derivative inwards, so the inner
          // point takes a ninth of the twist.
          const double du = inwardSign(u) * i / 3, dv = inwardSign(v) * j / 3;
          store(corner.P + du * corner.Su + dv * corner.Sv + du * dv * corner.Suv,
                net.at(inwardIndex(u, i, 3), inwardIndex(v, j, 3)));
        }
    }
  nq_boxdel(cubic);
  return cubic;
}

OwnedSurface booleanSum(OwnedSurface a, OwnedSurface b, OwnedSurface common) {
  int status = 0;
  // The second call must not refine a beyond b, so common should add no knots or degree, like a
  // one-span bicubic.
  if (nq_srf_compat(a.address(), b.address(), &status) != 0 ||
      nq_srf_compat(a.address(), common.address(), &status) != 0)
    return {};
  zs_srf_add_or_sub_srf(a, b, 1);
  zs_srf_add_or_sub_srf(a, common, -1);
  reclassify(a);
  return a;
}

double rowSpacing(const nq_surface* surface, int side) {
  const krNQ::SplineBasis basis(surface, 1 - directionOf(side));
  // For a cubic with end spans of 0.25 this gives 0.25 / 3, and the negative of that at the far
  // side.
  const double span =
      levelOf(side) ? basis.knot(basis.spans() - 1) - basis.end() : basis.knot(1) - basis.start();
  return span / basis.degree();
}

}  // namespace krModeling::surfacing
