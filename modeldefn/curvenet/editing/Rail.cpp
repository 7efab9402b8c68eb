/*
 * Sweeps a surface with the kernel's rib and rail function and cuts the boundaries across from the
 * given curves out of the result. computeRail() does the sweep for one rail or two, turning a copy
 * of the rib if it runs towards the first rail. Since the surface's parameters start at the rib
 * and the first rail whatever way the curves ran, the callers then work out which boundaries to
 * reverse. Directions are judged by distances between curve ends, not by tangents.
 */
#include "modeldefn/curvenet/editing/Rail.h"

#include <cstdio>

#include "krNQ/functions.h"
#include "modeldefn/nqvalues/Geometry.h"
#include "nq/nq_topo.h"

namespace krModeling {
namespace {

using nqv::domainOf;
using nqv::pointAt;
using nqv::Vec;

// The values number the boundaries in the order of cornerOf(): odd ones have a fixed u, even ones
// a fixed v.
enum IsoLineType { kVMin = 0, kUMax = 1, kVMax = 2, kUMin = 3 };

// The corners in (u, v), counter-clockwise from the least on: boundary k joins corner k to the
// next.
std::array<double, 2> cornerOf(const nq_surface* surface, int k) {
  // The comparisons give 0 or 1, the start or end of the domain: k = 2 gives the greatest u and v,
  // k = 3 the least u and the greatest v.
  return {domainOf(surface, 0).at(k == 1 || k == 2), domainOf(surface, 1).at(k >= 2)};
}

// Boundaries run with their parameter unless reversed.
Rail::Curve extractIso(const nq_surface* surface, IsoLineType type, bool reverse) {
  // Corner k lies on boundary k, so it has the fixed u or v that is needed.
  const auto [u, v] = cornerOf(surface, type);
  Rail::Curve iso = type % 2 ? nq_bs_srf_u(u, surface, nullptr) : nq_bs_srf_v(v, surface, nullptr);
  if (reverse) nq_bs_rev_dir(iso.get());
  return iso;
}

Rail::Curve extractParamCurve(const nq_surface* surface, IsoLineType type, bool reverse) {
  auto from = cornerOf(surface, type), to = cornerOf(surface, (type + 1) % 4);
  // From corner to corner, the last two boundaries run against their parameter. kVMax goes from
  // corner 2 to corner 3 with u falling, so it is swapped when not reversed and left alone when
  // reversed.
  if (reverse != (type >= kVMax)) std::swap(from, to);
  return nq_bs_line_2pt(from.data(), to.data(), 2);
}

Vec endOf(const Rail::Curve& curve, int end) {
  // A missing curve gives the origin, which lets print() run before all four curves are there.
  return curve ? pointAt(curve.get(), domainOf(curve.get()).at(end)) : Vec();
}

// Told by the ends, since tangents say nothing where a rail starts at rest.
bool endsAtRib(const Rail::Curve& rail, const Vec& ribEnd) {
  return (endOf(rail, 1) - ribEnd).length() < (endOf(rail, 0) - ribEnd).length();
}

double gapBetween(const Vec& point, const Rail::Curve& rail) {
  return std::min((endOf(rail, 0) - point).length(), (endOf(rail, 1) - point).length());
}

// Whether the rib ends at the first rail; the second may be missing.
bool runsBack(const Rail::Curve& rib, const Rail::Curve& rail1, const Rail::Curve& rail2) {
  const Vec start = endOf(rib, 0), end = endOf(rib, 1);
  // Compares the two ways to pair rib ends with rails. For a rib from y = 2 to y = 0, rail 1 at y
  // = 0 and rail 2 at y = 2, this is 0 - 2 = -2, and 0 - 2 < 2 says that the rib runs back. A tie
  // counts as running forwards.
  const double atSecond = rail2 ? gapBetween(start, rail2) - gapBetween(end, rail2) : 0;
  return gapBetween(end, rail1) + atSecond < gapBetween(start, rail1);
}

krNQ::OwnedCurve kernelCurve(const Rail::Curve& spline) {
  // The kernel curve gets a copy, so the shared spline isn't given away. A missing second rail
  // stays null.
  return krNQ::OwnedCurve(spline ? nq_crv_bs(nq_bs_copy(spline.get())) : nullptr);
}

}  // namespace

// The kernel starts u at the rib and keeps the rib's direction, which has to be away from the first
// rail; it turns rails round that end there.
Rail::Surface Rail::computeRail(Curve rib, Curve rail1, Curve rail2) {
  // Stored before the rib may be turned, so the getters return the curves in the directions given.
  m_rib1 = rib, m_rail1 = rail1, m_rail2 = rail2;
  if (rib && rail1 && runsBack(rib, rail1, rail2)) {
    // The handle shares its spline with the caller and m_rib1, and reversing it in place would
    // turn theirs as well.
    rib = krNQ::copySpline(rib);
    nq_bs_rev_dir(rib.get());
  }
  const krNQ::Owned<nq_shell> shell(nq_sh_ribs_2rail(kernelCurve(rail1), kernelCurve(rail2), 1,
                                                     kernelCurve(rib).address(), nullptr));
  // The surface is taken out of the face, as the shell is freed on return and would take it along.
  return shell && shell->face ? std::exchange(shell->face->srf, nullptr) : nullptr;
}

Rail::Surface Rail::computeMonoRail(Curve rib, Curve rail) {
  kr::vector<Curve> unused;
  return computeMonoRail(rib, rail, unused);
}

Rail::Surface Rail::computeMonoRail(Curve rib, Curve rail, kr::vector<Curve>& param_curves) {
  param_curves.clear();
  const Surface swept = computeRail(rib, rail, nullptr);
  const nq_surface* surface = swept.get();
  if (!surface) return nullptr;
  // computeRail() turned only its own copy, so the rib here still has its given direction and the
  // test gives the same answer as there.
  const bool ribReversed = runsBack(rib, rail, nullptr);
  // The rib meets the rail at its end 1 if it runs back, otherwise at its end 0.
  const bool railReversed = endsAtRib(rail, endOf(rib, ribReversed));
  m_rib2 = extractIso(surface, kUMax, ribReversed);
  m_rail2 = extractIso(surface, kVMax, railReversed);
  param_curves = {extractParamCurve(surface, kUMin, ribReversed),
                  extractParamCurve(surface, kVMin, railReversed),
                  extractParamCurve(surface, kUMax, ribReversed),
                  extractParamCurve(surface, kVMax, railReversed)};
  return swept;
}

Rail::Surface Rail::computeBiRail(Curve rib, Curve rail1, Curve rail2) {
  const Surface swept = computeRail(rib, rail1, rail2);
  // Left in the direction of v, from the first rail to the second, even when the given rib runs
  // the other way.
  if (swept) m_rib2 = extractIso(swept.get(), kUMax, false);
  return swept;
}

bool Rail::areCurvesParallel(Curve a, Curve b) {
  if (!a || !b) return false;
  const auto [start, tangent] = nqv::evaluate(a.get(), domainOf(a.get()).t0);
  const double nearest = nqv::closestParameter(b.get(), start);
  // Only the sign of the product matters, so lengths play no part; a right angle or a zero
  // derivative gives false.
  return tangent * nqv::evaluate(b.get(), nearest).derivative > 0;
}

void Rail::print() const {
  const auto printEnds = [](const char* label, const Curve& curve) {
    const Vec a = endOf(curve, 0), b = endOf(curve, 1);
    std::printf("%s (%f,%f,%f)-(%f,%f,%f)\n", label, a.x, a.y, a.z, b.x, b.y, b.z);
  };
  printEnds("rail: rib1", m_rib1);
  printEnds("     rail1:", m_rail1);
  printEnds("     rail2:", m_rail2);
  printEnds("      rib2:", m_rib2);
}

}  // namespace krModeling
