#include "modeldefn/toponet/convert/FlatLayout.h"

#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {
namespace {

constexpr double kOvershoot = 1e-3;  // of a period: what fitting leaves at a seam
constexpr int kMostRounds = 64;      // enough for a thread; a bound for senseless curves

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

// By samples, since control points overshoot. Unbounded without curves.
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

// By whole periods, so that they begin in the one from `start` on.
void moveBehind(ParamCurves& curves, int dir, double start, double period) {
  krLinear::Vector shift;
  shift[dir] = -period * std::floor((extentOf(curves, dir).min - start) / period + kOvershoot);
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
  for (int dir : {0, 1}) isBand ? unrollBand(dir) : unroll(dir);
  if (!isBand) period = domainOf(*surface).size();
}

// The loops of a band begin where their edges do. They go side by side, half a period apart at
// most.
void FlatLayout::unrollBand(int dir) {
  const krLinear::Range2d domain = domainOf(*surface);
  const double start = domain.min[dir], size = period[dir];
  const auto fits = [&](const ParamCurves& curves) {
    const krLinear::Range1d extent = extentOf(curves, dir);
    return extent.isUnbounded() || (extent.min >= start - kOvershoot * size &&
                                    extent.max <= domain.max[dir] + kOvershoot * size);
  };
  if (std::ranges::all_of(loops, fits)) return;
  if (const auto s = kernelSurface(surface); !(dir ? nq_q_srf_clsd_v(s) : nq_q_srf_clsd_u(s)))
    return;
  moveBehind(loops[0], dir, start + size, size);
  const double middle = extentOf(loops[0], dir).min - size / 2;
  double end = start;
  for (ParamCurves& curves : loops) {
    if (&curves != &loops[0]) moveBehind(curves, dir, middle, size);
    end = std::max(end, extentOf(curves, dir).max);
  }
  surface = repeated(surface, dir, int(std::ceil((end - start) / size - kOvershoot)));
}

void FlatLayout::unroll(int dir) {
  const double start = domainOf(*surface).min[dir], period = domainOf(*surface).size()[dir];
  const krLinear::Range1d extent = extentOf(loops[0], dir);
  const double first = std::floor((extent.min - start) / period + kOvershoot);
  const double end = std::ceil((extent.max - start) / period - kOvershoot);
  if (extent.isUnbounded() || (first >= 0 && end <= 1) || !(end - first <= kMostRounds)) return;
  if (const auto s = kernelSurface(surface); !(dir ? nq_q_srf_clsd_v(s) : nq_q_srf_clsd_u(s)))
    return;
  surface = repeated(surface, dir, int(end - first));
  moveBehind(loops[0], dir, start, period);
  for (size_t i = 1; i < loops.size(); ++i)
    moveBehind(loops[i], dir, extent.min - first * period, period);
}

}  // namespace krModeling::CNetTopo
