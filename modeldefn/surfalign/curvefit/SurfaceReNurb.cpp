/*
 * Rebuilds a surface on new knots and degrees, and can shift the parameter along its sides to
 * follow reference curves. The work is done on a copy over the unit square, and the old domain is
 * put back at the end. A target with the wanted layout is built first. If no side is to be
 * shifted, the old surface is carried over exactly where the layout can hold it; otherwise the
 * target's control points are pulled onto points of the old surface, found through the four side
 * maps.
 */
#include "modeldefn/surfalign/curvefit/SurfaceReNurb.h"

#include <map>

#include "modeldefn/surfalign/curvefit/ReNurb.h"
#include "modeldefn/surfalign/fit/PointPulling.h"
#include "modeldefn/surfalign/rows/ArcLengthMap.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"

// Each side maps the new parameter to the old one. Inside, the old parameters are where the lines
// between the mapped points of opposite sides cross; the control points are pulled onto that.

using namespace surfalign;

namespace {

// What is asked for one direction; pairs are the two sides that run in it.
struct Direction {
  // Index 0 is the side at the minimum of the other parameter and index 1 that at its maximum,
  // here and in `reference`.
  int match[2];
  const nq_spline* reference[2];
  int knots, degree, spans;

  bool valid() const {
    for (int side : {0, 1}) {
      // A reference is checked only if something uses it: the side's own match, or the knot
      // source, where 1 names reference[0] and 2 names reference[1]. Others may be null.
      const bool needed =
          match[side] == kSideLikeReference || knots == kKnotsOfFirstReference + side;
      if (match[side] < kSideAsItIs || match[side] > kSideLikeReference ||
          (needed && !isSound(reference[side])))
        return false;
    }
    return knots >= kKnotsOfSurface && knots <= kEqualKnots;
  }
  // Two sides that both point at each other have no reference to follow, so 1 with 1 counts as 0
  // with 0.
  bool asItIs() const {
    return match[0] == match[1] && (match[0] == kSideAsItIs || match[0] == kSideLikeOpposite);
  }
};

// A side that runs in u lies at a fixed v, and the other way round, hence 1 - dir.
OwnedSpline sideOf(const nq_surface* surface, int dir, int side) {
  return OwnedSpline(nq_bs_srf_u_v(1 - dir, side, surface, nullptr));
}

OwnedSpline knotLayout(const nq_surface* surface, int dir, const Direction& request) {
  if (request.knots == kEqualKnots) return uniformSpline(request.degree, request.spans);
  // Side 0 can stand for the whole surface, as all lines of a tensor product surface in one
  // direction share their knots.
  const OwnedSpline source =
      request.knots == kKnotsOfSurface
          ? sideOf(surface, dir, 0)
          : copyOnUnitInterval(request.reference[request.knots - kKnotsOfFirstReference]);
  return OwnedSpline(zs_reNURB_knot_layout(source, false, request.degree, request.spans));
}

// The old parameter along a side by the new one.
class SideMap {
 public:
  SideMap(const nq_surface* surface, int dir, const Direction& request, int side) {
    // A side that follows its opposite takes over that one's curve and reference, so both get the
    // same map. If the opposite has no reference match, no curves are stored and the parameter
    // stays as it is.
    if (request.match[side] == kSideLikeOpposite) side = 1 - side;
    if (request.match[side] != kSideLikeReference) return;
    m_side = sideOf(surface, dir, side);
    m_reference = copyOnUnitInterval(request.reference[side]);
    m_sideLengths.emplace(m_side);
    m_referenceLengths.emplace(m_reference);
  }

  // Goes by the share of the arc length: if the reference has covered 0.28 of its length at s =
  // 0.4, the result is the parameter at which the side has covered 0.28 of its own.
  double operator()(double s) {
    if (!m_side) return s;
    const auto [known, isNew] = m_known.try_emplace(s);
    if (isNew) known->second = m_sideLengths->parameterAt(m_referenceLengths->fractionAt(s));
    return known->second;
  }

 private:
  OwnedSpline m_side, m_reference;
  std::optional<ArcLengthMap> m_sideLengths, m_referenceLengths;
  std::map<double, double> m_known;  // a grid asks for each value many times
};

// A weight common to all control points cancels out of the quotient, so such a surface is
// polynomial even when it is stored as rational.
bool hasEqualWeights(const nq_surface* surface) {
  const ControlNet net(surface);
  for (int i = 0; i < net.count(0); ++i)
    for (int j = 0; j < net.count(1); ++j)
      if (std::abs(net.weight(i, j) - net.weight(0, 0)) > NQ_tol_mach10) return false;
  return true;
}

// Gives an empty result when the target's layout can't hold the surface. Both are brought to
// common knots, and if the copy of the target gained spans by that, the surface has a break that
// the target lacks: one at 0.5 would turn three equal spans into four.
OwnedSurface zs_srf_reNURB_exact(const nq_surface* surface, const nq_surface* target) {
  if (target->degu < surface->degu || target->degv < surface->degv || !nq_q_srf_mek_u(surface) ||
      !nq_q_srf_mek_v(surface) || !hasEqualWeights(surface))
    return {};
  OwnedSurface raised(zs_srf_drop_rational(surface)), layout(nq_srf_copy(target));
  if (nq_srf_compat(raised.address(), layout.address(), nullptr) != 0 ||
      layout->nsu != target->nsu || layout->nsv != target->nsv)
    return {};
  return raised;
}

// The crossing solves x = a + (b - a) * y and y = c + (d - c) * x. With a = 0.28, b = 0.4 and c =
// d = 0.5 the determinant is 1, and the old place is (0.34, 0.5). For mapped values from 0 to 1
// the determinant vanishes only if both differences are 1 or both are -1, when the two lines
// coincide.
void pullThroughSideMaps(const nq_surface* surface, const Direction& inU, const Direction& inV,
                         double tolerance, nq_surface* target) {
  SideMap bottom(surface, 0, inU, 0), top(surface, 0, inU, 1);
  SideMap left(surface, 1, inV, 0), right(surface, 1, inV, 1);
  const auto oldPoint = [&](double u, double v) {
    const double a = bottom(u), b = top(u), c = left(v), d = right(v);
    const double determinant = 1 - (d - c) * (b - a);
    return pointAt(surface, (a + (b - a) * c) / determinant, (c + (d - c) * a) / determinant);
  };
  pullOnto(oldPoint, target, kPullingPasses, tolerance);
}

}  // namespace

int zs_srf_reNURB(const nq_surface* srf, int matchV0, int matchV1, int matchU0, int matchU1,
                  int knotsU, int degreeU, int spansU, int knotsV, int degreeV, int spansV,
                  const nq_spline* refV0, const nq_spline* refV1, const nq_spline* refU0,
                  const nq_spline* refU1, double tol, double, nq_surface** result) {
  if (!result) return -1;
  *result = nullptr;
  // The sides at the smallest and largest v run in u, so their matches and references belong to
  // the direction u.
  const Direction inU{{matchV0, matchV1}, {refV0, refV1}, knotsU, degreeU, spansU};
  const Direction inV{{matchU0, matchU1}, {refU0, refU1}, knotsV, degreeV, spansV};
  if (!isSound(srf) || !inU.valid() || !inV.valid() || std::isnan(tol)) return -1;

  // Side maps, references and knot layouts all count from 0 to 1, so the surface has to as well.
  const OwnedSurface surface = copyOnUnitSquare(srf);
  OwnedSurface target(
      nq_bld_srf_uv_bs(3, knotLayout(surface, 0, inU), knotLayout(surface, 1, inV)));
  if (OwnedSurface exact =
          inU.asItIs() && inV.asItIs() ? zs_srf_reNURB_exact(surface, target) : OwnedSurface())
    target = std::move(exact);
  else
    pullThroughSideMaps(surface, inU, inV, tol, target);
  setDomain(target, domainOf(srf, 0), domainOf(srf, 1));
  *result = target.release();
  return 0;
}
