#pragma once

#include <functional>

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/Values.h"

// Where each control point of a spline counts most, which points count at a parameter, and pulling
// a spline towards targets point by point.

// For each control point the parameter at which its basis function is largest, to a hundredth of
// its support, and the value there.
void zs_get_basis_fn_modes(const nq_spline* bs, double* params, double* values);
// The modes of one direction of a surface, as for the curve through the middle of the other
// direction.
void zs_get_srf_u_basis_fn_modes(const nq_surface* srf, double* params, double* values);
void zs_get_srf_v_basis_fn_modes(const nq_surface* srf, double* params, double* values);

// The first and last control point whose basis function is not 0 at t, or at the nearer end of the
// domain. 0 found; else -1, and so are both indices.
int nq_bs_CV_range_for_t(double t, const nq_spline* bs, int* first, int* last);
int nq_srf_CV_range_for_u(double u, const nq_surface* srf, int* first, int* last);
int nq_srf_CV_range_for_v(double v, const nq_surface* srf, int* first, int* last);

namespace surfalign {

// The modes of a spline's basis functions. They serve every control polygon on the same knots and
// weights, and the spline itself is not needed any more.
class BasisModes {
 public:
  explicit BasisModes(const nq_spline* spline);

  int size() const { return int(m_parameters.size()); }
  const std::vector<double>& parameters() const { return m_parameters; }
  double parameter(int k) const { return m_parameters[k]; }
  double value(int k) const { return m_values[k]; }
  Vec pointAt(int k, std::span<const Vec> polygon) const;  // of the curve at mode k

  // How far the curve's point at mode k is from where it should be.
  using Miss = std::function<Vec(int k, const Vec& point)>;
  // One round of progressive iterative approximation: all inner points move at once, each by half
  // of what would make up for its miss if it moved alone.
  void pull(std::vector<Vec>& polygon, const Miss& miss) const;

 private:
  int m_width;
  std::vector<double> m_parameters, m_values;
  std::vector<int> m_first;         // at each mode: the first function that counts,
  std::vector<double> m_functions;  // and m_width values
};

}  // namespace surfalign
