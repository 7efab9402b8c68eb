#include "nqInternal/fitting/PrincipalAxes.h"

#include <Eigen/Eigenvalues>

#include "nq/nq_vector.h"

// Principal component analysis: the eigenvectors of the second moments, in linear time.

namespace nqi {

PrincipalAxes principalAxes(const std::vector<double>& points) {
  PrincipalAxes s;
  const size_t n = points.size() / 3;
  if (n == 0) return s;
  for (size_t i = 0; i < n; ++i) nq_V_peq(1.0 / n, &points[3 * i], s.middle, 3);
  Eigen::Matrix3d moments = Eigen::Matrix3d::Zero();
  for (size_t i = 0; i < n; ++i) {
    const Eigen::Vector3d d = Eigen::Map<const Eigen::Vector3d>(&points[3 * i]) -
                              Eigen::Map<const Eigen::Vector3d>(s.middle);
    moments += d * d.transpose();
  }
  if (!moments.allFinite()) return s;
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(moments);
  for (int i : {0, 1})
    for (int c = 0; c < 3; ++c) s.axes[i][c] = solver.eigenvectors()(c, 2 - i);
  nq_V_AxB(s.axes[0], s.axes[1], s.axes[2]);
  for (int i = 0; i < 3; ++i)
    for (size_t k = 0; k < n; ++k)
      s.reach[i] =
          std::max(s.reach[i], std::abs(nq_v_difdot(&points[3 * k], s.middle, s.axes[i], 3)));
  return s;
}

}  // namespace nqi
