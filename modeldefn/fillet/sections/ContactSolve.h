#pragma once

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_surface.h"

// Where a ball touches two surfaces. A sign o is 1 when it lies on the side of the surface's
// normal, else -1.

// The ball of radius r with its centre in the plane through `rail_point` across `rail_tangent`,
// from the (u, v) in x. Sets these, the centre and the contacts, and returns the number of steps.
// 0 when there is none or it rolls against the tangent, else as the iteration.
int zs_msf_osrf_osrf_pl(double r, const double* rail_point, const double* rail_tangent,
                        const nq_surface* srf0, int o0, const nq_surface* srf1, int o1,
                        zs_msf_xsection* x);

// Newton's method for the point common to both offsets and a plane with a unit normal. It moves
// the sides' (u, v). The number of steps; 0 not converged, -1 parallel sides, -2 they meet along
// the plane, -3 a side has no tangent plane.
int zs_msf_x_sspl_off_it(nq_srfdat* side0, nq_srfdat* side1, int o0, int o1, double r,
                         const double* plane_point, const double* plane_normal, double* centre,
                         double tol);

namespace msf {

inline double contactTolerance() { return 0.1 * NQ_tol_dist; }
// A ball's axis may lean by 45 degrees against the rail.
constexpr double kLeastAxisCosine = 0.707;

// A point that moves on a surface, within its domain or round its seam. Borrows surface and uv.
class Walker {
 public:
  Walker(const nq_surface* srf, int sign, double* uv);
  Walker(const Walker&) = delete;

  nq_srfdat* data() { return &m_data; }
  bool evaluate();  // the surface itself, with its normal
  Vector point() const { return Vector(m_point.P); }
  Vector normal() const { return m_data.sign * Vector(m_point.N); }

 private:
  nq_sp1 m_point;
  nq_srfdat m_data;
};

// Puts the point and partials of the offset by d along the surface's own normal into the record.
bool zs_msf_osrf_eval(nq_srfdat* side, double d);
// One step from the point last evaluated, to the foot of `target` in its tangent plane.
bool stepTowards(nq_srfdat* side, const Vector& target);
// `tol`, or more where the point last evaluated cannot be placed that finely.
double finest(const nq_srfdat* side, double tol);

}  // namespace msf
