#pragma once

#include <cmath>
#include <numbers>

#include "modelbase/entity/parametric_domain.h"

// Parameters of trims, and on closed domains.
namespace krModelDefn {

inline constexpr double kRadiansPerDegree = std::numbers::pi / 180;

// The angle of (x, y) from the x axis, in [0, 360); 0 at the origin.
double degrees_of(double x, double y);

inline bool isFullTurn(const parametric_domain& degrees) {
  return std::abs(degrees.size() - 360) <= krLinear::epsilonTolFlt;
}

// An open domain, from bounds in either order.
inline parametric_domain range_between(double one, double other) {
  return one < other ? parametric_domain(one, other, false) : parametric_domain(other, one, false);
}

// Whether the domain has both bounds and something between them.
inline bool is_range(const parametric_domain& domain) {
  return domain.size() > 0 && std::isfinite(domain.size());
}

// Closed domain: moves the trims by whole periods so that they run in the given sense and overlap
// the domain; equal trims become a whole period if `completeDegenerate`.
// Open domain: the sense follows the trims, which are clamped; if nothing is left between them they
// take the whole domain, or one unit at its only bound.
void adjust_trim_parameters(double& t1, double& t2, bool& sense, const parametric_domain& domain,
                            bool completeDegenerate);

// The periodic image of t that is nearest to `reference`; t itself in an open domain.
double adjust_projection_in_closed_domain(double t, const parametric_domain& domain,
                                          double reference);

// Converts between the parameter of a trimmed curve, which is 0 at `origin`, and that of its basis.
inline double convert_trim_param_to_basis(double t, double origin, double /*end*/, bool sense) {
  return sense ? origin + t : origin - t;
}
double convert_basis_param_to_trim(double u, double origin, double end,
                                   const parametric_domain& domain, bool sense);

// Whether the way between two points (u, v) on one side of a surface's domain is counter-clockwise.
// Sides are bits: 1 least u, 2 greatest u, 4 least v, 8 greatest v. False unless just one is
// shared.
bool is_surface_edge_line_ccw(const double* from, int fromSides, const double* to, int toSides);

}  // namespace krModelDefn
