#pragma once

#include <array>

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "tessellation/surface/SurfaceQuad.h"

namespace krTess {

// The growing lists that become a mesh.
struct compactMeshWorkSpace {
  kr::vector<krLinear::Point> points;
  kr::vector<krLinear::Point2> uvs;
  kr::vector<krLinear::Vector> normals;
  kr::vector<int> triangles;  // three vertices each

  void init();
  // Return the new vertex.
  int load(const krLinear::Point& point, const krLinear::Point2& uv,
           const krLinear::Vector& normal);
  int load(const SurfaceSample& sample) { return load(sample.point, sample.uv, sample.normal); }
  // Leaves it out when two corners lie on the same pole.
  void addTriangle(const SurfaceSample& a, const SurfaceSample& b, const SurfaceSample& c);
  // Does the triangle run counter-clockwise in (u, v)? Those that join loops which touch or overlap
  // don't, or have no width.
  bool hasWidth(const std::array<int, 3>& triangle) const;
  void toCompactMesh(krGeom::CompactMesh& mesh) const;
};

// Makes vertices of the samples of a tree that are not classified, or else of those inside the
// face. It skips samples that are marked as visited, and marks those that it takes.
class TessQuadTreeSampleCollector {
 public:
  explicit TessQuadTreeSampleCollector(bool collectUnclassified)
      : m_wanted(collectUnclassified ? SurfaceSample::kUnclassified : SurfaceSample::kInside) {}

  // `count` is the number of the next vertex. Returns how many were added.
  int collectSamples(const SurfaceQuad* root, compactMeshWorkSpace& workSpace, int& count) const;
  void getSamples(const SurfaceQuad* quad, compactMeshWorkSpace& workSpace, int& count) const;
  void addSample(SurfaceSample* sample, compactMeshWorkSpace& workSpace, int& count) const;

 private:
  SurfaceSample::State m_wanted;
};

}  // namespace krTess
