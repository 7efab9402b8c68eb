#include "tessellation/surface/TessQuadTreeSampleCollector.h"

#include "krLinear/operations.h"
#include "tessellation/boundary/BoundaryUVPoint.h"
#include "tessellation/plane/Predicates.h"

namespace krTess {

namespace {

bool shareAPole(const SurfaceSample& a, const SurfaceSample& b) {
  return (a.isUPole() && a.uv.x == b.uv.x) || (a.isVPole() && a.uv.y == b.uv.y);
}

}  // namespace

void compactMeshWorkSpace::init() {
  points.clear();
  uvs.clear();
  normals.clear();
  triangles.clear();
}

int compactMeshWorkSpace::load(const krLinear::Point& point, const krLinear::Point2& uv,
                               const krLinear::Vector& normal) {
  points.append(point);
  uvs.append(uv);
  normals.append(normal);
  return points.size() - 1;
}

void compactMeshWorkSpace::addTriangle(const SurfaceSample& a, const SurfaceSample& b,
                                       const SurfaceSample& c) {
  if (shareAPole(a, b) || shareAPole(b, c) || shareAPole(c, a)) return;
  for (int vertex : {a.index, b.index, c.index}) triangles.append(vertex);
}

bool compactMeshWorkSpace::hasWidth(const std::array<int, 3>& triangle) const {
  const auto &a = uvs[triangle[0]], &b = uvs[triangle[1]], &c = uvs[triangle[2]];
  return 2 * area2d(a, b, c) > kSameUVTol * (distance(a, b) + distance(a, c));
}

void compactMeshWorkSpace::toCompactMesh(krGeom::CompactMesh& mesh) const {
  mesh.resizeVertexArray(points.size());
  mesh.allocUVArray();
  mesh.allocNormalArray();
  krGeom::MeshVertex* meshVertices = mesh.getVertices();
  krGeom::MeshUV* meshUVs = mesh.getUVs();
  krGeom::MeshNormal* meshNormals = mesh.getNormals();
  for (int i = 0; i < points.size(); ++i) {
    meshVertices[i].set(&points[i].x);
    meshUVs[i].set(uvs[i].x, uvs[i].y);
    meshNormals[i].set(&normals[i].x);
  }
  mesh.copyTriangles(triangles.size() / 3, triangles.data());
}

int TessQuadTreeSampleCollector::collectSamples(const SurfaceQuad* root,
                                                compactMeshWorkSpace& workSpace, int& count) const {
  const int before = count;
  getSamples(root, workSpace, count);
  return count - before;
}

// Coarse samples come before fine ones, the middles of a split before its corners.
void TessQuadTreeSampleCollector::getSamples(const SurfaceQuad* quad,
                                             compactMeshWorkSpace& workSpace, int& count) const {
  if (!quad) return;
  const auto add = [&](const SurfaceQuad* of, std::initializer_list<int> corners) {
    for (int corner : corners) addSample(of->getSample(corner), workSpace, count);
  };
  const auto [a, b, c, d] = quad->getSubQuads();
  if (d) {
    add(a, {3, 1}), add(b, {3}), add(c, {3}), add(a, {2});
    add(quad, {0, 1, 3, 2});
  } else if (b) {
    add(a, {3, 1});
    add(quad, {1, 3, 2, 0});
  } else if (c) {
    add(a, {2, 3});
    add(quad, {1, 0, 2, 3});
  } else if (!a) {
    add(quad, {0, 1, 3, 2});
  }
  for (const SurfaceQuad* subQuad : quad->getSubQuads()) getSamples(subQuad, workSpace, count);
}

void TessQuadTreeSampleCollector::addSample(SurfaceSample* sample, compactMeshWorkSpace& workSpace,
                                            int& count) const {
  if (sample->visited || sample->state != m_wanted) return;
  sample->visited = true;
  sample->index = count++;
  workSpace.load(*sample);
}

}  // namespace krTess
