/*
 * Times KDTree against nanoflann at inserting points one by one and at finding nearest points.
 * main() makes a scattered cloud and a curve, and compareOn() gives both sides the same points and
 * queries. Fixed seeds repeat the same input in every run.
 */
#include <nanoflann.hpp>
#include <random>
#include <vector>

#include "krGeom/KDTree.h"
#include "krLinear/operations.h"
#include "tools/Compare.h"

namespace {

using krGeom::KDTree;
using krLinear::PointFlt;

// The interface through which nanoflann reads a point set.
struct PeerPoints {
  std::vector<PointFlt> points;

  std::size_t kdtree_get_point_count() const { return points.size(); }
  float kdtree_get_pt(std::size_t i, std::size_t axis) const { return points[i][int(axis)]; }
  template <class Box>
  bool kdtree_get_bbox(Box&) const {
    // Tells nanoflann to work out the bounding box itself.
    return false;
  }
};
using Metric = nanoflann::L2_Simple_Adaptor<float, PeerPoints>;
using Peer = nanoflann::KDTreeSingleIndexAdaptor<Metric, PeerPoints, 3>;
using GrowingPeer = nanoflann::KDTreeSingleIndexDynamicAdaptor<Metric, PeerPoints, 3>;

// Needs at least one point, and points that are three floats without gaps, as KDTree steps by
// three floats per index.
const float* floatsOf(const PeerPoints& cloud) { return &cloud.points[0].x; }

KDTree build(const PeerPoints& cloud) {
  KDTree tree(int(cloud.points.size()));
  for (int i = 0; i < int(cloud.points.size()); ++i) tree.insert(i, floatsOf(cloud));
  return tree;
}

// The way callers find the nearest point: the best one of a box as wide as their tolerance.
int nearest(const KDTree& tree, const PeerPoints& cloud, const PointFlt& p, float tol,
            kr::vector<int>& hits) {
  hits.clear();
  tree.searchAll(krGeom::BoundingBox(p, tol), floatsOf(cloud), hits);
  int best = -1;
  float bestDistance = HUGE_VALF;
  // Returns -1 if the box is empty. A hit in a corner of the box can be farther away than a point
  // just outside a face, so the result is the best within the box only.
  for (const int i : hits) {
    const float d = distance2(p, cloud.points[i]);
    if (d < bestDistance) bestDistance = d, best = i;
  }
  return best;
}

void compareOn(const char* name, const PeerPoints& cloud, float tol) {
  std::printf("%s\n", name);
  bench::compare(
      "  insert 200,000 points one by one", 1.2, [&] { bench::keep(build(cloud)); },
      [&] {
        // The peer keeps a reference to growing, so growing is declared first and outlives it. It
        // starts empty, and each point is stored before its index is announced; addPoints() takes
        // an inclusive range, here of one.
        PeerPoints growing;
        GrowingPeer peer(3, growing, nanoflann::KDTreeSingleIndexAdaptorParams(16),
                         cloud.points.size());
        for (const PointFlt& p : cloud.points) {
          growing.points.push_back(p);
          peer.addPoints(growing.points.size() - 1, growing.points.size() - 1);
        }
        bench::keep(peer);
      },
      3);

  const KDTree tree = build(cloud);
  // Leaves of 16 points match the bucket size of KDTree.
  Peer peer(3, cloud, nanoflann::KDTreeSingleIndexAdaptorParams(16));
  peer.buildIndex();
  std::mt19937 random(2);
  // Queries lie within half a tolerance of a cloud point along each axis, so there is something
  // near to find.
  std::uniform_real_distribution<float> shift(-tol / 2, tol / 2);
  std::vector<PointFlt> queries;
  for (int i = 0; i < 100000; ++i) {
    const PointFlt& p = cloud.points[random() % cloud.points.size()];
    queries.emplace_back(p.x + shift(random), p.y + shift(random), p.z + shift(random));
  }
  bench::compare(
      "  nearest point, 100,000 times", 1.2,
      [&] {
        kr::vector<int> hits;
        long sum = 0;
        for (const PointFlt& p : queries) sum += nearest(tree, cloud, p, tol, hits);
        bench::keep(sum);
      },
      [&] {
        // The two sums may differ, since this search has no tolerance and nearest() can give -1.
        long sum = 0;
        for (const PointFlt& p : queries) {
          std::uint32_t index;
          float distance;
          peer.knnSearch(&p.x, 1, &index, &distance);
          sum += long(index);
        }
        bench::keep(sum);
      });
}

}  // namespace

int main() {
  // The label in compareOn() states this number as text, so the two must change together.
  constexpr int n = 200000;
  std::mt19937 random(1);
  std::uniform_real_distribution<float> number(0, 1);
  PeerPoints scattered, curve;
  for (int i = 0; i < n; ++i) {
    scattered.points.emplace_back(number(random), number(random), number(random));
    // Neighbours on the curve are 1 / 200,000 = 5e-6 apart in x and up to about 1e-5 in y, which
    // suits the tolerance of 1e-5 below.
    const float t = float(i) / n;
    curve.points.emplace_back(t, t * t, 0.1f * t);
  }
  // Each scattered point has a cube about 0.017 wide to itself, so 0.001 rarely reaches a
  // neighbour while 0.01 often can.
  compareOn("scattered, to be merged", scattered, 0.001f);
  compareOn("scattered, tolerance as wide as the gaps", scattered, 0.01f);
  compareOn("in curve order", curve, 1e-5f);
}
