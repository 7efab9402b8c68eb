/*
 * Builds small curves and surfaces with known domains and shapes, so that tests can state expected
 * values by hand. The spline helpers go through the same creation functions as other callers,
 * while the surfaces are first made by the nq kernel and then copied into compact form.
 * TestCylinder instead computes everything from its formula and turns into a spline only when a
 * fitter asks for a bounded piece.
 */
#pragma once

#include <numbers>

#include "krNQ/Owned.h"
#include "modeldefn/curves/create_b_spline_curve.h"
#include "modeldefn/curves/line.h"
#include "modeldefn/fit/surface_fitter.h"
#include "modeldefn/items/placement.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// Curves and surfaces for tests.
namespace krModelDefn {

inline kr::Reference<tolerance_table> tableWithTolerance(double tolerance) {
  const kr::Reference table = new tolerance_table;
  table->setFitTolerance(tolerance);
  return table;
}

// Neither at the origin nor along an axis.
inline kr::Reference<axis2_placement_3d> slantedPlacement() {
  return create_axis2_placement_3d(3, -4, 5, 1, 2, 2, 1, 0, 0);
}

inline kr::Reference<line> lineThrough(const krLinear::Point& origin,
                                       const krLinear::Vector& along) {
  return new line(new cartesian_point(origin), new vector(along));
}

// With any other dim than 3 the points are made from x and y alone, and z is dropped.
inline control_points controlPointsOf(const std::vector<krLinear::Point>& positions, int dim = 3) {
  control_points points;
  for (const krLinear::Point& p : positions)
    points.append(dim == 3 ? new cartesian_point(p) : new cartesian_point(p.x, p.y));
  return points;
}

// A rational cubic on [0, 3].
inline kr::Reference<b_spline_curve> openSpline() {
  return create_quasi_uniform_b_spline_curve(
      controlPointsOf({{0, 0, 0}, {2, 3, 0}, {5, 4, 1}, {8, 1, 2}, {11, -1, 0}, {14, 2, -1}}),
      {1, 2, 1, 0.7, 1.5, 1}, 3, false, false);
}

// A periodic cubic on [3, 8].
inline kr::Reference<b_spline_curve> periodicSpline() {
  // The last three control points repeat the first three, as many as the degree, which closes the
  // curve smoothly. Eight points leave 8 - 3 = 5 spans, hence the domain from 3 to 8.
  return create_uniform_b_spline_curve(controlPointsOf({{9, 0, 0},
                                                        {3, 8, 1},
                                                        {-7, 5, 0},
                                                        {-6, -6, 2},
                                                        {4, -8, 0},
                                                        {9, 0, 0},
                                                        {3, 8, 1},
                                                        {-7, 5, 0}}),
                                       3, true, false);
}

// About the z axis, from the radius `bottom` at z = 0 to `top` at z = 10. u is closed and runs from
// 0 to 4, v from 0 to 1.
inline kr::Reference<b_spline_surface> conePatch(double bottom, double top) {
  const auto ring = [](double radius, double z) {
    const double centre[] = {0, 0, z}, x[] = {radius, 0, 0}, y[] = {0, radius, 0};
    int status = 0;
    return krNQ::OwnedSpline(nq_bs_ell(centre, x, y, 0, 2 * std::numbers::pi, 3, &status));
  };
  // Ruled linearly in v, so z is 10 v: with radii 4 and 8, v = 0.25 lies at z = 2.5 on a circle of
  // radius 5. The rings are temporaries and are freed once this statement ends.
  const krNQ::OwnedSurface ruled(nq_srf_rule(ring(bottom, 0), ring(top, 10), 0, 1, 1));
  // The circles are made over 0 to 2 pi; this maps u linearly to 0 to 4 without moving the
  // surface.
  nq_srf_chv_lnu(ruled, 0, 4);
  nq_set_formuv(ruled);
  return create_b_spline_surface(krNQ::nqCompactSurface(ruled), ConicalSurf, false);
}

// A cylinder about the z axis that leaves all that it can to the base class: u in degrees, v = z.
class TestCylinder : public surface {
 public:
  explicit TestCylinder(double radius) : m_radius(radius) {}

  bool isUDomainClosed() const override { return true; }
  bool isVDomainClosed() const override { return false; }
  // The v domain has no bounds, so a caller must choose a range of v before it can ask for a fit.
  void getUDomain(parametric_domain& domain) const override { domain.set(0, 360, true); }
  void getVDomain(parametric_domain& domain) const override { domain.setUnbounded(); }
  using surface::eval;
  void eval(double u, double v, krLinear::Point& p) const override {
    p = krLinear::Point(0, 0, v) + outward(u) * m_radius;
  }
  void eval(double u, double v, krLinear::Point& p, krLinear::Normal& n) const override {
    eval(u, v, p), n = outward(u);
  }
  void eval(double u, double v, krLinear::Point& p, krLinear::Vector& su,
            krLinear::Vector& sv) const override {
    eval(u, v, p);
    // The derivative is per degree, hence the factor: for a radius of 10 its length is about
    // 0.175, not 10.
    su = outward(u + 90) * (m_radius * kRadians);
    sv = krLinear::Vector::zAxis;
  }
  bool project(const krLinear::Point& p, double& u, double& v) const override {
    // Negating both arguments and adding 180 moves the jump of atan2 to the positive x axis, where
    // u has its seam. The result lies in [0, 360] without a further wrap: (0, 1) gives -90 + 180 =
    // 90. The distance from the axis plays no part.
    u = std::atan2(-p.y, -p.x) / kRadians + 180;
    v = p.z;
    return true;
  }
  int isSingular(double, double, double) const override { return 0; }

 private:
  static constexpr double kRadians = std::numbers::pi / 180;
  static krLinear::Vector outward(double u) {
    return {std::cos(u * kRadians), std::sin(u * kRadians), 0};
  }

  bool fitSurface(surface_fitter& fitter) const override {
    const parametric_domain &u = fitter.uDomain(), &v = fitter.vDomain();
    // An endless wall cannot be extruded, so the fit is refused.
    if (!v.isBounded()) return false;
    const double centre[] = {0, 0, v.min()}, x[] = {m_radius, 0, 0}, y[] = {0, m_radius, 0},
                 z[] = {0, 0, 1};
    int status = 0;
    // The arc is made in radians and swept along z from v.min(); afterwards u is mapped back to
    // degrees, so that the spline shares the parameters of this surface at its edges.
    const krNQ::OwnedSpline arc(
        nq_bs_ell(centre, x, y, u.min() * kRadians, u.max() * kRadians, 3, &status));
    const krNQ::OwnedSurface wall(nq_srf_extr_bs(arc, z, v.size(), v.min(), v.max()));
    nq_srf_chv_lnu(wall, u.min(), u.max());
    nq_set_formuv(wall);
    fitter.addSurface(create_b_spline_surface(krNQ::nqCompactSurface(wall), CylindricalSurf, false),
                      true);
    return true;
  }

  double m_radius;
};

}  // namespace krModelDefn
