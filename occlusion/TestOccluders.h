#pragma once

// For tests: scenes whose occlusion is known, and threads to bake them with.

#include <optional>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/editing/MeshTransform.h"
#include "krNQ/nqCompactSurface.h"
#include "krThread/Pool.h"
#include "krThread/TaskQueue.h"

namespace krOcclusion::test {

using Mesh = kr::Reference<krGeom::CompactMesh>;

// n by n vertices from a corner along two edges, with uvs from 0 to 1; it looks along u x v.
inline Mesh makeQuad(krLinear::Point corner, krLinear::Vector u, krLinear::Vector v, int n = 2) {
  const Mesh mesh = new krGeom::CompactMesh(krGeom::test::makeSheet(n));
  mesh->allocUVArray();
  for (int i = 0; i < n * n; ++i) mesh->getUVs()[i].set(i % n / (n - 1.0), i / n / (n - 1.0));
  krLinear::AffineMatrix place;
  place.setFrame(corner, u / (n - 1), v / (n - 1), cross(u, v));
  meshTransform(*mesh, krLinear::AffineMatrixFlt(place));
  return mesh;
}

enum Wall { kFloor = 1, kCeiling = 2, kLeft = 4, kRight = 8, kFront = 16, kBack = 32, kAll = 63 };

// Looks outwards. Its walls join at their corners.
inline kr::vector<Mesh> makeBox(const krLinear::Point& low, const krLinear::Vector& size,
                                int walls = kAll) {
  const krLinear::Vector x(size.x, 0, 0), y(0, size.y, 0), z(0, 0, size.z);
  const krLinear::Point high = low + size;
  kr::vector<Mesh> box;
  for (const auto& [wall, corner, u, v] : {std::tuple(kFloor, low, y, x),
                                           {kCeiling, high, -x, -y},
                                           {kLeft, low, z, y},
                                           {kRight, high, -y, -z},
                                           {kFront, low, x, z},
                                           {kBack, high, -z, -x}})
    if (walls & wall) box.append(makeQuad(corner, u, v));
  return box;
}

// A quad as a surface.
inline krNQ::nqCompactSurface* makePlane(krLinear::Point corner, krLinear::Vector u,
                                         krLinear::Vector v) {
  auto* plane = new krNQ::nqCompactSurface(1, 1, 1, 1, 0, 0, 3, false);
  for (int i = -1; i <= 2; ++i) plane->knotsU[i] = plane->knotsV[i] = i > 0;
  for (int i : {0, 1})
    for (int j : {0, 1})
      for (int axis : {0, 1, 2})
        plane->cvs[i * plane->strideU + j * plane->strideV + axis] = (corner + u * i + v * j)[axis];
  return plane;
}

inline Mesh join(const kr::vector<Mesh>& parts) {
  kr::list<krGeom::MeshPlacement> placements;
  for (const Mesh& part : parts) placements.append({{}, part.get()});
  const Mesh all = new krGeom::CompactMesh;
  meshConcatenate(*all, placements, nullptr, nullptr);
  return all;
}

// A floor around the origin, and what stands on it. All is so large that it seems endless from the
// unit square in front of the wall, which is the plane x = 0.
enum Setting { kOpenPlane, kWall, kClosedBox };

inline Mesh makeOccluders(Setting setting, double unit = 1) {
  const double r = 200 * unit;
  kr::vector<Mesh> parts = {makeQuad({-r, -r, 0}, {2 * r, 0, 0}, {0, 2 * r, 0})};
  if (setting == kWall) parts.append(makeQuad({0, -r, 0}, {0, 2 * r, 0}, {0, 0, r}));
  if (setting == kClosedBox) {
    parts.append(makeQuad({-r, -r, r}, {2 * r, 0, 0}, {0, 2 * r, 0}));
    for (double side : {-r, r}) {
      parts.append(makeQuad({side, -r, 0}, {0, 2 * r, 0}, {0, 0, r}));
      parts.append(makeQuad({-r, side, 0}, {2 * r, 0, 0}, {0, 0, r}));
    }
  }
  return join(parts);
}

inline constexpr struct {
  Setting setting;
  double open;
} kClosedForms[] = {{kOpenPlane, 1}, {kWall, 0.5}, {kClosedBox, 0}};

// Installed while it lives.
class Threads {
 public:
  explicit Threads(int count) : m_pool(count) {
    krUtil::ThreadPool::install(&m_pool);
    krUtil::ThreadedTaskQueue::install(&m_queue.emplace());
  }
  ~Threads() { krUtil::ThreadedTaskQueue::install(nullptr); }

 private:
  krThread::Pool m_pool;
  std::optional<krThread::TaskQueue> m_queue;
};

}  // namespace krOcclusion::test
