#include "modeldefn/toponet/convert/FlatLayout.h"

#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {
namespace {

constexpr int kMostRounds = 64;  // enough for a thread; a bound for senseless curves

// How far curves may lie beyond a seam, as a share of a period: what fitting them leaves there. The
// kernel takes the seam for all that lies beyond, so on a large surface that is a small share.
krLinear::Point2 overshootOn(const krNQ::nqCompactSurface& surface) {
  static constexpr double kLargestShare = 1e-3;
  const double fitGap = 2 * nqv::usualTolerance();  // in space
  krLinear::Point2 lengths;
  krNQ::findApproximateSurfaceUVLength(surface, lengths.x, lengths.y);
  const auto share = [fitGap](double length) {
    return length > 0 ? std::min(kLargestShare, fitGap / length) : kLargestShare;
  };
  return {share(lengths.x), share(lengths.y)};
}

SurfaceRef repeated(const SurfaceRef& surface, int dir, int rounds) {
  const krNQ::OwnedSurface one = kernelSurface(surface);
  if (dir == 1) nq_srf_trns(one);
  krNQ::OwnedSurface all(nq_srf_copy(one));
  for (int round = 1; round < rounds; ++round) {
    krNQ::OwnedSurface next(nq_srf_copy(one));
    if (nq_srf_mrg_u(all.address(), next.address()) != 0) return surface;
  }
  if (dir == 1) nq_srf_trns(all);
  return compactSurface(all);
}

// The range that the curves cover, by samples, since control points overshoot. Unbounded without
// curves.
krLinear::Range1d extentOf(const ParamCurves& curves, int dir) {
  krLinear::Range1d extent;
  for (const SplineRef& uv : curves) {
    if (!uv) continue;
    const auto [first, last] = domainOf(*uv);
    const int steps = uv->n * uv->deg * uv->deg;
    for (int i = 0; i <= steps; ++i)
      extent.unite(krLinear::Range1d(uvAt(*uv, std::lerp(first, last, double(i) / steps))[dir]));
  }
  return extent;
}

// Spares most faces the samples: curves never leave the box of their control points.
bool areBoxesWithin(const krLinear::Range1d& range, const ParamCurves& curves, int dir) {
  return std::ranges::all_of(curves, [&](const SplineRef& uv) {
    krLinear::Point low, high;
    if (uv) uv->getBoundingBox(&low.x, &high.x);
    return !uv || (low[dir] >= range.min && high[dir] <= range.max);
  });
}

// Moves curves by whole periods, so that they begin in the one from `start` on.
void moveBehind(ParamCurves& curves, int dir, double start, double period, double overshoot) {
  krLinear::Vector shift;
  shift[dir] = -period * std::floor((extentOf(curves, dir).min - start) / period + overshoot);
  for (SplineRef& uv : curves) uv = translatedCopy(uv, shift);
}

}  // namespace

FlatLayout::FlatLayout(Face face)
    : surface(face.surface()), period(domainOf(*face.surface()).size()) {
  const bool isOpen = surface->formU == kOpen && surface->formV == kOpen;
  const bool isBand = !isOpen && leadsAroundSurface(face.firstLoop());
  for (Loop loop : loopsOf(face))
    loops.push_back(isOpen || isBand ? collectParamCurves(loop) : unrolledParamCurves(loop));
  if (isOpen || loops.empty()) return;
  const krLinear::Point2 overshoot = overshootOn(*surface);
  for (int dir : {0, 1}) isBand ? unrollBand(dir, overshoot[dir]) : unroll(dir, overshoot[dir]);
  if (!isBand) period = domainOf(*surface).size();
}

// The loops of a band begin where their edges do. They go side by side, half a period apart at
// most.
void FlatLayout::unrollBand(int dir, double overshoot) {
  const krLinear::Range2d domain = domainOf(*surface);
  const double start = domain.min[dir], size = period[dir];
  const krLinear::Range1d round(start - overshoot * size, domain.max[dir] + overshoot * size);
  const auto fits = [&](const ParamCurves& curves) {
    if (areBoxesWithin(round, curves, dir)) return true;
    const krLinear::Range1d extent = extentOf(curves, dir);
    return extent.isUnbounded() || (extent.min >= round.min && extent.max <= round.max);
  };
  if (std::ranges::all_of(loops, fits)) return;
  if (const auto s = kernelSurface(surface); !(dir ? nq_q_srf_clsd_v(s) : nq_q_srf_clsd_u(s)))
    return;
  moveBehind(loops[0], dir, start + size, size, overshoot);
  const double middle = extentOf(loops[0], dir).min - size / 2;
  krLinear::Range1d extent;
  for (ParamCurves& curves : loops) {
    if (&curves != &loops[0]) moveBehind(curves, dir, middle, size, overshoot);
    extent.unite(extentOf(curves, dir));
  }
  krLinear::Vector unused;  // whole periods before all of them
  unused[dir] = size * std::floor((extent.min - start) / size + overshoot);
  for (ParamCurves& curves : loops)
    for (SplineRef& uv : curves) uv = translatedCopy(uv, -unused);
  surface =
      repeated(surface, dir, int(std::ceil((extent.max - unused[dir] - start) / size - overshoot)));
}

void FlatLayout::unroll(int dir, double overshoot) {
  const double start = domainOf(*surface).min[dir], period = domainOf(*surface).size()[dir];
  if (areBoxesWithin({start - overshoot * period, start + (1 + overshoot) * period}, loops[0], dir))
    return;
  const krLinear::Range1d extent = extentOf(loops[0], dir);
  const double first = std::floor((extent.min - start) / period + overshoot);
  const double end = std::ceil((extent.max - start) / period - overshoot);
  if (extent.isUnbounded() || (first >= 0 && end <= 1) || !(end - first <= kMostRounds)) return;
  if (const auto s = kernelSurface(surface); !(dir ? nq_q_srf_clsd_v(s) : nq_q_srf_clsd_u(s)))
    return;
  surface = repeated(surface, dir, int(end - first));
  moveBehind(loops[0], dir, start, period, overshoot);
  for (size_t i = 1; i < loops.size(); ++i)
    moveBehind(loops[i], dir, extent.min - first * period, period, overshoot);
}

}  // namespace krModeling::CNetTopo
