/*
 * Finds control points by least squares for functions sampled around a circle. The constructor
 * does the costly part once for a circle, and fit then needs only matrix products for each set of
 * samples, which must be taken at angles() and in that order.
 */
#include "modeldefn/fillet/tube/RoundFit.h"

#include "krNQ/SplineBasis.h"
#include "nq/nq_curve.h"

namespace msf {

constexpr int kSamples = 48;  // from the seam on, where an open circle ends

RoundFit::RoundFit(const nq_spline* circle) {
  const krNQ::SplineBasis basis(circle);
  m_count = basis.count();
  // With form 2 the points repeat after n of them, otherwise only the last repeats the first.
  // Repeated points share one unknown, so the result closes exactly.
  const int different = circle->form == 2 ? circle->n : m_count - 1;
  m_basis = Eigen::MatrixXd::Zero(kSamples, different);
  std::vector<double> values(basis.degree() + 1);
  for (int k = 0; k < kSamples; ++k) {
    // Stops one step short of the end, which is the seam again.
    const double v = Interval{basis.start(), basis.end()}.at(double(k) / kSamples);
    int i = basis.evaluate(v, 0, values.data());
    for (double value : values) m_basis(k, i++ % different) += value;
    double P[3];
    nq_eval1_0(v, circle, P);
    m_angles.push_back(std::atan2(P[1], P[0]));
  }
  m_inverse = m_basis.completeOrthogonalDecomposition().pseudoInverse();
}

RoundFit::Result RoundFit::fit(const std::vector<Vector>& samples) const {
  Eigen::MatrixXd wanted(kSamples, 3);
  for (int k = 0; k < kSamples; ++k) wanted.row(k) << samples[k].x, samples[k].y, samples[k].z;
  const Eigen::MatrixXd points = m_inverse * wanted, misses = m_basis * points - wanted;
  const auto vectorOf = [](const auto& row) { return Vector(row[0], row[1], row[2]); };
  Result result;
  for (int i = 0; i < m_count; ++i)
    result.points.push_back(vectorOf(points.row(i % points.rows())));
  for (int k = 0; k < kSamples; ++k) result.misses.push_back(vectorOf(misses.row(k)));
  return result;
}

}  // namespace msf
