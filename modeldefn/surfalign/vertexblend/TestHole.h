/*
 * Builds a hole whose right filling is known: its six sides lie exactly on one quadratic surface,
 * which is also the neighbour of each side. The blend borrows the curves and the surface from this
 * object, and a test may change it before the hole is filled.
 */
#pragma once

#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/vertexblend/VertexBlend.h"

namespace surfalign::test {

// An uneven hexagon, some 60 across, on the surface z = kx x² + ky y².
class Hole {
 public:
  Hole(double kx, double ky) : m_kx(kx), m_ky(ky) {
    m_surface.reset(nq_get_bi_Bez(2, 2, false, false, 3));
    const ControlNet net(m_surface);
    // Bezier ordinates of x² on [-50, 50]: the squares of the ends, and between them -50 · 50 =
    // -2500.
    const double place[3] = {-50, 0, 50}, square[3] = {2500, -2500, 2500};
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 3; ++j)
        store({place[i], place[j], kx * square[i] + ky * square[j]}, net.at(i, j));
    for (int i = 0; i < 6; ++i) {
      const Vec a = corner(i), b = corner(i + 1), middle = lifted(mix(a, b, 0.5));
      m_curves[i] = uniformSpline(2, 1);
      // This middle control point takes the parabola through the lifted middle at 0.5, which puts
      // all of it on the surface.
      setControlPoints(m_curves[i], std::array{a, 2 * middle - mix(a, b, 0.5), b});
      blend.bndCrv[i] = m_curves[i];
      blend.adjSrf[i] = m_surface;
      blend.splitT[i] = 0.5;
    }
  }

  int fill() {
    const int code = zs_srf_6Sided_vertex_blend(&blend);
    // After a failure the entries are null, so this also drops the patches of an earlier fill.
    for (int i = 0; i < 6; ++i) patches[i].reset(blend.patch[i]);
    return code;
  }
  Vec normalAbove(const Vec& p) const { return unit({-2 * m_kx * p.x, -2 * m_ky * p.y, 1}); }

  zs_6Sided_blend blend;
  OwnedSurface patches[6];

 private:
  Vec lifted(const Vec& p) const { return {p.x, p.y, m_kx * p.x * p.x + m_ky * p.y * p.y}; }
  Vec corner(int i) const {
    const double radius = 30 + 2 * (i % 3), angle = (i % 6) * kPi / 3;
    return lifted({radius * std::cos(angle), radius * std::sin(angle), 0});
  }

  double m_kx, m_ky;
  OwnedSurface m_surface;
  OwnedSpline m_curves[6];
};

}  // namespace surfalign::test
