#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"

namespace krTess {

class tessMeshEdge;
class tessMeshRegion;

// Collects triangles, strips and fans of a region and writes them into a compact mesh. A vertex is
// named by a half-edge that ends at it; half-edges with the same (u, v) record share one.
//
// From `init` to `generate` the region, which is borrowed like the mesh, must not change or be
// converted by another: its (u, v) records hold the vertex numbers.
class TessToCompactConverter {
 public:
  virtual ~TessToCompactConverter() = default;

  void useUV(bool on) { m_useUV = on; }  // positions become (u, v, 0)
  void init(const tessMeshRegion* region, krGeom::CompactMesh* mesh);

  void newTriangle(const tessMeshEdge* a, const tessMeshEdge* b, const tessMeshEdge* c);
  void newTriStrip(const kr::vector<const tessMeshEdge*>& edges) { add(m_strips, edges); }
  void newTriFan(const kr::vector<const tessMeshEdge*>& edges) { add(m_fans, edges); }

  // Single triangles become strips after the others. A missing normal is zero.
  void generate();

 private:
  struct Sequences {
    kr::vector<int> vertices, lengths;
  };

  int enterVertex(const tessMeshEdge* edge);
  void add(Sequences& sequences, const kr::vector<const tessMeshEdge*>& edges);
  void generateVertices();

  bool m_useUV = false;
  krGeom::CompactMesh* m_mesh = nullptr;
  kr::vector<const tessMeshEdge*> m_vertices;
  kr::vector<int> m_triangles;
  Sequences m_strips, m_fans;
};

}  // namespace krTess
