/*
 * Moves rows 1 and 2 of a slave until its cross curves touch the master and share its curvature.
 * Both entry points check their input and then run the same rounds, in which misses are measured
 * at the modes and handed to ModalColumns as pulls. They differ in the restriction they pass: one
 * holds the end columns, the other lets points move only along the normals of a third surface.
 */
#include "modeldefn/surfalign/columns/MasterPull.h"

#include "modeldefn/surfalign/columns/ModalColumns.h"
#include "modeldefn/surfalign/rows/MasterPoint.h"

// Progressive iterative approximation. The edge stays, so the master is searched once for each
// column, and a round costs O(columns x degree).

using namespace surfalign;

namespace {

// Turns the miss of a column's point at some depth into what it is pulled by.
template <class Restriction>
void pullRows(nq_surface* slave, const nq_surface* master, int depth, int rounds,
              double curvatureFactor, Restriction restricted) {
  ModalColumns columns(slave);
  std::vector<MasterPoint> feet(columns.size());  // without a foot there is no normal, so no pull
  std::vector<EndFactors> factors;
  for (int k = 0; k < columns.size(); ++k) {
    if (const auto place = closestPlace(master, columns.point(k, 0))) feet[k] = {master, *place};
    factors.push_back(columns.factors(k));
  }

  std::vector<Vec> tangentMisses(columns.size()), curvatureMisses(columns.size());
  for (int round = 0; round < rounds; ++round) {
    for (int k = 0; k < columns.size(); ++k) {
      const Vec &N = feet[k].N, edge = columns.point(k, 0), arm = columns.point(k, 1) - edge;
      // Only the part along the normal is a miss. For N = (0, 0, 1) and an arm (4, 0, 0.5) it is
      // (0, 0, -0.5), so the arm keeps its reach within the tangent plane.
      tangentMisses[k] = restricted(k, 1, -(arm * N) * N);
      if (depth < 2) continue;
      const double curvature = curvatureFactor * feet[k].curvatureAlong(arm);
      // The height is worked out for the arm without its normal part, as it will be once row 1 has
      // been pulled.
      const double height = factors[k].heightFor(curvature, across(arm, N));
      curvatureMisses[k] = restricted(k, 2, (height - (columns.point(k, 2) - edge) * N) * N);
    }
    // Both sets of misses were taken before either row moves. What the pull of row 1 changes for
    // row 2 is seen in the next round.
    columns.pull(1, tangentMisses);
    if (depth == 2) columns.pull(2, curvatureMisses);
  }
}

int usableDepth(const nq_surface* slave, int depth) { return std::min({depth, 2, slave->degv}); }

}  // namespace

void zs_align_pull_CVs_to_masterSrf(nq_surface* slave, const nq_ob* master, int depth, int rounds,
                                    const zs_alignSlider* options) {
  if (!isSound(slave) || !surfaceOf(master) || !options || depth < 1) return;
  // Degree 3 with one span has four columns, so `last` is 3, the least that is accepted. Smaller
  // slaves stay as they are.
  const int last = slave->degu + slave->nsu - 1;
  if (last < 3) return;
  pullRows(slave, surfaceOf(master), usableDepth(slave, depth), rounds, options->kNFactor,
           [&](int k, int, const Vec& miss) { return k == 0 || k == last ? Vec() : miss; });
}

int zs_align_pull_CVs_along_srf_normals(nq_surface* slave, const nq_ob* master, int depth,
                                        int rounds, const zs_alignSlider* options) {
  if (!isSound(slave) || !surfaceOf(master) || !options || !options->preAlignSrf) return -1;
  const ControlNet net(slave);
  if (net.count(0) > kMostPulledColumns) return -1;
  depth = usableDepth(slave, depth);
  if (depth < 1) return 0;

  std::vector<Vec> normals[3];  // by depth
  for (int j = 1; j <= depth; ++j)
    for (int k = 0; k < net.count(0); ++k) {
      // Looked up once, at the control points' starting places, so the directions stay fixed while
      // the points move. A point without a place gets a zero normal and no pull.
      const auto place = closestPlace(options->preAlignSrf, net.point(k, j));
      normals[j].push_back(place ? normalAt(options->preAlignSrf, place->x, place->y) : Vec());
    }
  // The miss is projected onto the point's direction. At 60 degrees to the master's normal, a miss
  // of 1 becomes a move of 0.5, of which 0.25 counts towards contact, so tilted directions need
  // more rounds.
  pullRows(slave, surfaceOf(master), depth, rounds, options->kNFactor,
           [&](int k, int j, const Vec& miss) { return (miss * normals[j][k]) * normals[j][k]; });
  return 0;
}
