#pragma once

#include <array>

#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"

// Surfaces that nearly meet, and a measure of their joint that uses points and first derivatives
// only: both are cut by planes across the edge, and a polynomial is laid through each section.

namespace surfalign::test {

// A master whose edge 2 lies near edge 0 of the slave.
inline OwnedSurface hillMaster() { return surfaceLike(hill, 4, 3, 2); }
inline OwnedSurface hillSlave(int degree = 5, int spansU = 6) {
  const auto shape = [](double u, double v) {
    return hill(u, 1 + v / 2) + Vec(6 * v * v + 4 * v * u, 0.4 + 0.3 * u, 0.5 + 3 * v * (u - 0.3));
  };
  return surfaceLike(shape, degree, spansU, 2);
}

// A copy with the same points, and weights that vary in both directions.
inline OwnedSurface withWeights(const nq_surface* surface) {
  const OwnedSpline u(zs_get_CV_row_from_srf(surface, 0, 0)),
      v(zs_get_CV_row_from_srf(surface, 3, 0));
  nq_bs_make_rat(u);
  nq_bs_make_rat(v);
  OwnedSurface rational(nq_bld_srf_uv_bs(3, u, v));
  const ControlNet net(rational);
  net.setPoints(ControlNet(surface).points());
  for (int i = 0; i < net.count(0); ++i)
    for (int j = 0; j < net.count(1); ++j)
      net.at(i, j)[3] = 1 + 0.1 * std::sin(0.5 * i + 0.3 * j) + 0.2 * (j % 2);
  reclassify(rational);
  return rational;
}

inline Vec footOn(const nq_surface* surface, const Vec& point) {
  double P[3], uv[2] = {};
  store(point, P);
  rma_clspt_srf(surface, P, 0, uv);
  return {uv[0], uv[1], 0};
}

// The first three derivatives of the surface's height along z, going from uv along x in steps of h.
inline std::array<double, 3> sectionAt(const nq_surface* surface, Vec uv, const Vec& x,
                                       const Vec& z, double h) {
  const Vec origin = pointAt(surface, uv.x, uv.y), y = cross(z, x);
  double d[6] = {};
  for (int k = 1; k <= 5; ++k)
    for (int step = 0; step < 6; ++step) {
      const SurfacePoint at = evaluate(surface, uv.x, uv.y, 1);
      const Vec miss = origin + k * h * x - at.P;
      double du, dv;
      nq_slv_2x2(at.Su * x, at.Sv * x, at.Su * y, at.Sv * y, miss * x, miss * y, &du, &dv);
      uv += Vec(du, dv, 0);
      d[k] = (at.P - origin) * z;
    }
  for (int order = 1; order <= 5; ++order)  // Newton's forward differences
    for (int k = 5; k >= order; --k) d[k] -= d[k - 1];
  return {(d[1] - d[2] / 2 + d[3] / 3 - d[4] / 4 + d[5] / 5) / h,
          (d[2] - d[3] + 11 * d[4] / 12 - 5 * d[5] / 6) / (h * h),
          (d[3] - 1.5 * d[4] + 1.75 * d[5]) / (h * h * h)};
}

// The largest gap, sine of the normals' angle, and differences of curvature and of its rate.
using Joint = std::array<double, 4>;

inline Joint measureJoint(const nq_surface* master, const nq_surface* slave, int edge = 0,
                          double h = 0.1) {
  const OwnedSurface turned = copyOnUnitSquare(slave);
  zs_srf_map_edgeNo_to_edge0(edge, turned);
  setDomain(turned, {}, {});
  Joint joint{};
  const auto raise = [&](int order, double value) {
    joint[order] = std::isnan(value) ? 1e300 : std::max(joint[order], std::abs(value));
  };
  for (double u : Interval{}.divide(211)) {
    const SurfacePoint own = evaluate(turned, u, 0, 1);
    const Vec uv = footOn(master, own.P), z = normalAt(master, uv.x, uv.y);
    raise(0, distance(own.P, pointAt(master, uv.x, uv.y)));
    raise(1, cross(z, normalAt(turned, u, 0)).length());
    if (u < 0.02 || u > 0.98) continue;  // the section might leave by a side
    const Vec x = unit(across(across(own.Sv, unit(own.Su)), z));
    const auto ahead = sectionAt(turned, {u, 0, 0}, x, z, h),
               behind = sectionAt(master, uv, x, z, -h);
    for (int order : {2, 3}) raise(order, ahead[order - 1] - behind[order - 1]);
  }
  return joint;
}

inline std::vector<Vec> pointsOf(const nq_surface* surface) { return ControlNet(surface).points(); }

}  // namespace surfalign::test
