#pragma once

#include "modeldefn/fillet/TestRails.h"
#include "modeldefn/fillet/tube/Tube.h"

namespace msf::test {

// Surfaces with a rail on them, and the header of a tube of radius 2 along it.
struct TubeJob : RailedCorner {
  OneRailInput in{.side = {}, .dist_tol = kTol, .angle_tol = kAngleTol, .radius = 2, .fit = {}};

  int build(const TubeShape& shape) {
    in.side = side(0);
    return run([&](const auto& input, auto** address) { return tube(input, shape, address); }, in);
  }
};

// The plane z = 0 from x0 to x1 on the x axis and from -10 to 10 in y, with the axis as a rail.
// Its ends slant: x grows by `slant` with y.
inline void addFloor(TubeJob& job, double x0, double x1, double slant = 0) {
  nq_surface* floor =
      parallelogram({x0 - 10 * slant, -10, 0}, {x1 - x0, 0, 0}, {20 * slant, 20, 0});
  nq_srf_chv_lnu(floor, x0, x1);
  nq_srf_chv_lnv(floor, -10, 10);
  job.addRail(0, int(job.srfs[0].size()), uvLine(x0, 0, x1, 0));
  job.add(0, floor);
}

inline std::vector<const nq_surface*> surfacesOf(const nq_srfl* list) {
  std::vector<const nq_surface*> all;
  for (const nq_srfs* member : members(list)) all.push_back(member->srf);
  return all;
}

// At these shares of its ranges.
inline SurfacePoint pointOn(const nq_surface* srf, double along, double across) {
  const SurfaceDomain domain = surfaceDomainOf(srf);
  const double uv[] = {domain.u.clamp(domain.u.at(along)), domain.v.clamp(domain.v.at(across))};
  return *evalSurface(srf, uv, 2);
}

inline Vector normalOn(const nq_surface* srf, double along, double across) {
  return normalOf(pointOn(srf, along, across));
}

}  // namespace msf::test
