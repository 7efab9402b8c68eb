/*
 * Times generate() against a plain sequence of Recast calls on two randomly furnished halls. Each
 * scene is built and turned into Recast's arrays before the clock starts, so only the two ways to
 * a mesh are measured.
 */
#include <Recast.h>

#include <cmath>
#include <random>

#include "Navo/Generator.h"
#include "Navo/TestScene.h"
#include "tools/Compare.h"

// Against bare Recast with the same raster: the whole scene as one tile, from arrays that are
// ready.
namespace {

using krLinear::PointFlt;

// A hall of two floors with furniture.
Navo::TestScene hall(float side, int boxes) {
  Navo::TestScene scene;
  // The fixed seed gives the same furniture in each run.
  std::mt19937 random(1);
  std::uniform_real_distribution<float> place(1, side - 1), size(0.01, 0.1);
  for (const float level : {0, 4}) {
    scene.addRectangle({0, 0, level}, {side, 0, 0}, {0, side, 0});
    // One piece for every 40 square metres, cut to a whole number: 250 on a floor of 100 m, 62 on
    // one of 50 m.
    const int pieces = side * side / 40;
    for (int i = 0; i < pieces; ++i) {
      const PointFlt at(place(random), place(random), level);
      scene.addBox(at, {1.2, 0.8, 0.9});
      // Clutter with sides of 1 to 10 cm, shifted from the piece by 9 to 90 cm along each axis.
      for (int k = 0; k < boxes; ++k)
        scene.addBox(at + krLinear::VectorFlt(size(random), size(random), size(random)) * 9,
                     {size(random), size(random), size(random)});
    }
  }
  return scene;
}

int bareRecast(const std::vector<PointFlt>& points, const std::vector<int>& indices) {
  rcContext log(false);
  const int count = indices.size() / 3;
  float low[3], high[3];
  int width, depth;
  rcCalcBounds(&points[0].x, points.size(), low, high);
  rcCalcGridSize(low, high, 0.2f, &width, &depth);
  rcHeightfield solid;
  rcCreateHeightfield(&log, solid, width, depth, low, high, 0.2f, 0.1f);
  // Must start as zeros, since the next call only marks the walkable triangles.
  std::vector<unsigned char> areas(count);
  rcMarkWalkableTriangles(&log, 46, &points[0].x, points.size(), indices.data(), count,
                          areas.data());
  rcRasterizeTriangles(&log, &points[0].x, areas.data(), count, solid, 4);
  rcFilterLowHangingWalkableObstacles(&log, 4, solid);
  rcFilterLedgeSpans(&log, 17, 4, solid);
  rcFilterWalkableLowHeightSpans(&log, 17, solid);
  rcCompactHeightfield floors;
  // In cells of 0.1 m, 17 is a head room of 1.7 m and 4 a step of 0.4 m.
  rcBuildCompactHeightfield(&log, 17, 4, solid, floors);
  rcErodeWalkableArea(&log, 1, floors);
  rcBuildDistanceField(&log, floors);
  // A single tile needs no border. Cells of 0.04 square metres make 250 of them 10 square metres
  // and 400 of them 16.
  rcBuildRegions(&log, floors, 0, 250, 400);
  rcContourSet outlines;
  rcBuildContours(&log, floors, 0.9f, 0, outlines);
  rcPolyMesh mesh;
  rcBuildPolyMesh(&log, outlines, 6, mesh);
  rcPolyMeshDetail* detail = rcAllocPolyMeshDetail();
  rcBuildPolyMeshDetail(&log, mesh, floors, 0.3f, 0.5f, *detail);
  rcFreePolyMeshDetail(detail);
  return mesh.npolys;
}

void compare(const char* name, Navo::TestScene scene) {
  std::vector<PointFlt> points;
  std::vector<int> indices;
  for (const PointFlt& p : scene.corners) {
    indices.push_back(points.size());
    // Turns z-up into y-up: (1, 2, 3) becomes (1, 3, -2). This is a rotation, not a mirroring, so
    // floors still face up.
    points.emplace_back(p.x, p.z, -p.y);
  }
  Navo::PathData data;
  bench::compare(
      name, 1.2,
      [&] {
        // Stops at a failure, which would otherwise be timed as a quick success.
        if (Navo::generate(scene, {}, {}, data) != Navo::kSuccess) std::abort();
      },
      [&] { bench::keep(bareRecast(points, indices)); }, 5);
}

}  // namespace

int main() {
  compare("navigation mesh, 100 m, 6,000 triangles", hall(100, 0));
  compare("navigation mesh, 50 m, 1.5 million triangles", hall(50, 1000));
}
