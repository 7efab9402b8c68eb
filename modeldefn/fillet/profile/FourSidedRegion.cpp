/*
 * Makes one surface from two rails and two profiles and bends its profile edges towards the
 * tangent planes of the neighbours. The curves are copied to [0, 1], a fillet is built from them,
 * and its surface is brought to [0, 1] in both directions, which the edge code relies on. Each
 * edge is then visited twice: first to find out how many spans it needs, then to apply the larger
 * of the two counts. EdgeLegs holds the state of one visit, and its sample() has to run before
 * anything is fitted or measured.
 */
#include "modeldefn/fillet/profile/FourSidedRegion.h"

#include "modeldefn/fillet/profile/ProfileFillet.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/surfalign/rows/PointFit.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// The surface is a profile fillet between A and B. At its two other edges, the legs of the control
// net that leave the edge form a spline, which is fitted to its own projection into the
// neighbour's tangent planes.

using namespace msf;
using krNQ::OwnedSpline;

namespace {

// ---- An edge

class EdgeLegs {
 public:
  // The edge line is copied only for its knots and number of points; its control points are then
  // overwritten with the legs, inner point minus edge point.
  EdgeLegs(nq_surface* surface, bool atEnd)
      : m_surface(surface), m_atEnd(atEnd), m_legs(nq_bs_srf_u(atEnd, surface, nullptr)) {
    forEachLeg(m_legs, [](const double* edge, const double* inner, double* leg) {
      store(Vector(inner) - Vector(edge), leg);
    });
  }

  int spans() const { return m_legs->n; }

  void sample(const nq_surface* target, double seedU) {
    constexpr int kSamples = 100, kSeededSteps = 10;
    double uv[2] = {};
    for (int i = 0; i < kSamples; ++i) {
      const double v = i / (kSamples - 1.0);
      Triple P, N, leg;
      nq_eval2_0(m_atEnd, v, m_surface, P);
      // u starts from the seed at each sample, while uv[1] still holds the foot of the one before.
      // The first sample has no such foot and uses the call without seeded steps, as does a sample
      // whose seeded search fails.
      uv[0] = seedU;
      if (i == 0 || rma_clspt_srf(target, P, kSeededSteps, uv) != 0)
        rma_clspt_srf(target, P, 0, uv);
      nq_eval2_0normal(uv[0], uv[1], target, 1, nullptr, N);
      nq_eval1_0(v, m_legs, leg);
      m_parameters.push_back(v);
      m_normals.emplace_back(N.xyz);
      // The leg without its part along the normal: with N = (0, 0, 1), the leg (3, 1, 0.2) gives
      // (3, 1, 0).
      m_wanted.push_back(across(Vector(leg.xyz), m_normals.back()));
    }
  }

  // Null on failure.
  OwnedSpline fitted(int spans) {
    // Works on a copy, so one try leaves no knots behind for the next. For 4 spans, knots are
    // asked for at 0.25, 0.5 and 0.75; for 1 span, none.
    OwnedSpline legs(nq_bs_copy(m_legs));
    for (int k = 1; k < spans; ++k) nq_bs_add_knot(double(k) / spans, 1, legs, NQ_tol_knot);
    const surfalign::PointFitOptions options{.hold = surfalign::kHoldEndsAndArms, .smoothing = 0.1};
    return surfalign::fitToPoints(legs, m_wanted, m_parameters, options) ? std::move(legs)
                                                                         : OwnedSpline();
  }

  // The product of the unit leg and the unit normal is the sine of the angle between the leg and
  // the tangent plane: about 0.01 for the leg (1, 0, 0.01) over a level plane. For small angles
  // that is the angle in radians, so it can be compared with an angle tolerance.
  double largestSine(const nq_spline* legs) const {
    double largest = 0;
    for (size_t i = 0; i < m_parameters.size(); ++i) {
      Triple leg;
      nq_eval1_0(m_parameters[i], legs, leg);
      largest = std::max(largest, std::abs(unit(Vector(leg.xyz)) * m_normals[i]));
    }
    return largest;
  }

  void apply(int spans) {
    const OwnedSpline legs = fitted(spans);
    if (!legs) return;
    // The surface needs the same knots as the fitted legs, or the legs would be paired with the
    // wrong rows of the net. When the fit fails, the surface has not been touched.
    for (int k = 1; k < spans; ++k) nq_srf_add_knv(double(k) / spans, 1, m_surface, NQ_tol_knot);
    forEachLeg(legs, [](const double* edge, double* inner, const double* leg) {
      store(Vector(edge) + Vector(leg), inner);
    });
    // The inner points have moved, so the stored box no longer fits.
    nq_boxdel(m_surface);
  }

 private:
  template <class Work>
  void forEachLeg(const nq_spline* legs, Work work) const {
    // nu and pu lead across the edge, nv along it. At the far end the walk first goes to the last
    // row, and the inner neighbour is then the one before it.
    const nq_snd* edge = m_surface->first;
    while (m_atEnd && edge->nu) edge = edge->nu;
    for (const nq_cnd* leg = legs->first; leg && edge; leg = leg->next, edge = edge->nv)
      work(edge->crd, (m_atEnd ? edge->pu : edge->nu)->crd, leg->crd);
  }

  nq_surface* m_surface;
  bool m_atEnd;
  OwnedSpline m_legs;
  std::vector<double> m_parameters;
  std::vector<Vector> m_normals, m_wanted;
};

// ---- The region

struct GivenCurve {
  const nq_spline* spline;
  int reversed;

  // A copy of the curve over [0, 1], with at least that degree.
  nq_curve* copy(int degree = 1) const {
    // The caller's spline stays as it is; the copy belongs to the curve returned.
    nq_spline* own = nq_bs_copy(spline);
    if (own->deg < degree) nq_set_deg_bs(own, degree);
    if (reversed) nq_bs_rev_dir(own);
    nq_bs_chv_ln01(own);
    return nq_crv_bs(own);
  }
};

// A fillet over [0, 1] in both directions; null on failure.
nq_surface* filletBetween(nq_ob* const (&srfs)[2], const GivenCurve (&rails)[2],
                          const GivenCurve (&profiles)[2], ProfileInput in) {
  const krNQ::OwnedCurve ownRails[] = {krNQ::OwnedCurve(rails[0].copy()),
                                       krNQ::OwnedCurve(rails[1].copy())};
  Triple P[2], N[2];
  for (int side : {0, 1}) {
    double uv[3];
    nq_set_pt_soe_crv(ownRails[side], 0, uv);
    nq_eval2_0normal(uv[0], uv[1], srfs[side], 1, P[side], N[side]);
  }
  // Both profiles are raised to one degree, at least 5: degrees 3 and 7 both become 7.
  const int index = 0, degree = std::max({5, profiles[0].spline->deg, profiles[1].spline->deg});
  const nq_curve* const curves[] = {ownRails[0], ownRails[1]};
  int flips[2];
  OwnedCurveList list;
  for (int i : {0, 1}) {
    // Flips a side whose normal, at the start of its rail, points away from the start of the other
    // rail. With P = (0, 0, 0), the other at (0, 1, 1) and N = (0, 0, -1), the product is -1 and
    // the side is flipped.
    flips[i] = (Vector(P[!i].xyz) - Vector(P[i].xyz)) * Vector(N[i].xyz) < 0;
    // These are pointers to locals, good only until profileFillet has returned.
    in.sides[i] = {1, &srfs[i], &flips[i], 1, &index, &curves[i]};
    zs_msf_crvl_add(list.address(), profiles[i].copy(degree));
  }
  in.profiles = list;
  zs_msf_header* built = nullptr;
  profileFillet(in, 0, &built);
  const OwnedHeader header(built);
  if (!header || !header->filSrf) return nullptr;
  // The header frees its surfaces at the end of this function, so the caller gets a copy.
  nq_surface* srf = nq_srf_copy(header->filSrf->first->srf);
  nq_srf_chv_lnu(srf, 0, 1);
  nq_srf_chv_lnv(srf, 0, 1);
  return srf;
}

}  // namespace

// With `apply` it changes the surface and returns its span count in v. Without, it leaves the
// surface alone and returns the span count that the edge needs.
int zs_msf_srf_edge_G1_align(int apply, int spans, int maxSpans, nq_surface* surface, int boundary,
                             const nq_surface* target, double seedU, double tol) {
  if (!surface || !target) return 0;
  EdgeLegs edge(surface, boundary == 1);
  edge.sample(target, seedU);
  if (apply) {
    edge.apply(spans);
    return surface->nsv;
  }
  // Tries counts upwards and takes the first that is within tol. An edge with 2 spans and a limit
  // of 4 tries 2, 3 and 4, and 4 is taken even if it misses tol. If a fit fails, or the limit is
  // below the present count, the present count is returned.
  for (int n = edge.spans(); n <= maxSpans; ++n) {
    const OwnedSpline legs = edge.fitted(n);
    if (!legs) break;
    if (n == maxSpans || edge.largestSine(legs) <= tol) return legs->n;
  }
  return edge.spans();
}

nq_surface* zs_msf_profile_4_sided_region(int uMax, int maxSpans, double distTol, double angleTol,
                                          int revA, const nq_spline* railA, nq_ob* srfA, int revB,
                                          const nq_spline* railB, nq_ob* srfB, int rev1,
                                          const nq_spline* profile1, const nq_surface* target1,
                                          double seed1, int rev2, const nq_spline* profile2,
                                          const nq_surface* target2, double seed2) {
  for (const nq_spline* curve : {railA, railB, profile1, profile2})
    if (!curve || !curve->first || curve->dim > 3) return nullptr;
  if (!srfA || !srfB || !target1 || !target2) return nullptr;
  zs_msf_verify_tolerances(distTol, angleTol, &distTol, &angleTol);
  nq_surface* srf = filletBetween(
      {srfA, srfB}, {{railA, revA}, {railB, revB}}, {{profile1, rev1}, {profile2, rev2}},
      {.sides = {},
       .dist_tol = distTol,
       .angle_tol = angleTol,
       .meets = {{1}, {1}},
       .fit = {
           .split_dist = 100 * usualTolerance(), .u_max = uMax, .u_degree = 5, .join_mode = 0}});
  if (!srf) return nullptr;
  // A knot in v runs across the whole surface and so reaches both edges. Needs of 3 and 5 spans
  // make it 5 for both.
  const int spans =
      std::max(zs_msf_srf_edge_G1_align(0, 0, maxSpans, srf, 1, target1, seed1, angleTol),
               zs_msf_srf_edge_G1_align(0, 0, maxSpans, srf, 3, target2, seed2, angleTol));
  zs_msf_srf_edge_G1_align(1, spans, maxSpans, srf, 1, target1, seed1, angleTol);
  zs_msf_srf_edge_G1_align(1, spans, maxSpans, srf, 3, target2, seed2, angleTol);
  return srf;
}
