#pragma once

#include <Eigen/Dense>
#include <vector>

#include "modeldefn/fillet/Values.h"

// Functions around a tube, as control points with the knots of its circle.

namespace msf {

class RoundFit {
 public:
  // The spline is a unit circle about the origin in the xy-plane, which starts on the x axis.
  explicit RoundFit(const nq_spline* circle);

  // Where the functions are sampled, in radians.
  const std::vector<double>& angles() const { return m_angles; }
  struct Result {
    std::vector<Vector> points;  // one for each of the circle's
    std::vector<Vector> misses;  // from the samples
  };
  Result fit(const std::vector<Vector>& samples) const;

 private:
  std::vector<double> m_angles;
  Eigen::MatrixXd m_basis, m_inverse;  // samples by different points, and the other way round
  int m_count;                         // of points, the first of which come again at the end
};

}  // namespace msf
