/*
 * Times ten million point-by-matrix products in krLinear against as many in Eigen. The points are
 * filled in and both matrices built before bench::compare gets the two loops, so that this setup
 * stays out of them.
 */
#include <Eigen/Geometry>
#include <vector>

#include "krLinear/operations.h"
#include "tools/Compare.h"

// Ten million points through one matrix.
int main() {
  constexpr int n = 10'000'000;
  // A point is three doubles, so each vector takes 240 MB and the four together about 960 MB.
  std::vector<krLinear::Point> points(n), moved(n);
  std::vector<Eigen::Vector3d> peerPoints(n), peerMoved(n);
  for (int i = 0; i < n; ++i) {
    points[i].set(i, i + 1, i + 2);
    peerPoints[i] = Eigen::Vector3d(i, i + 1, i + 2);
  }
  krLinear::AffineMatrix m;
  m.rotateX(1).rotateY(2).translate(1, 2, 3);
  const Eigen::Affine3d peer = Eigen::Translation3d(1, 2, 3) *
                               Eigen::AngleAxisd(2, Eigen::Vector3d::UnitY()) *
                               Eigen::AngleAxisd(1, Eigen::Vector3d::UnitX());
  bench::compare(
      "10 million points times AffineMatrix / Eigen", 1.1,
      [&] {
        for (int i = 0; i < n; ++i) moved[i] = points[i] * m;
        bench::keep(moved[n / 2]);
      },
      [&] {
        for (int i = 0; i < n; ++i) peerMoved[i] = peer * peerPoints[i];
        bench::keep(peerMoved[n / 2]);
      });
}
