#pragma once

#include "krGeom/MeshSequence.h"
#include "krGeom/PointMesh.h"

namespace krGeom {

// A PointMesh with triangles, lines, strips, fans, polygons and line strips over its vertices.
// Pointers are null when there is nothing. No member checks indices against the vertices.
//
// Where there are triangles, the strips, fans and polygons show the same surface once more, so
// whoever adds up both gets twice the area. After fullyPopulateTriangleArray() triangles are
// enough.
//
// Triangle k of a strip s is (s[k], s[k+1], s[k+2]), with the first two exchanged for odd k. Fans f
// give (f[0], f[k], f[k+1]), and so do polygons unless that folds (see PolygonTriangles.h).
class CompactMesh : public PointMesh {
 public:
  CompactMesh() = default;
  CompactMesh(int n, const MeshVertex* vertices, const MeshNormal* normals, const MeshUV* uvs,
              const MeshColour* colours)
      : PointMesh(n, vertices, normals, uvs, colours) {}
  void swap(CompactMesh& other) noexcept;

  int getNumTriangles() const { return m_triangles.size(); }
  MeshTriangle* getTriangles() { return m_triangles.data(); }
  const MeshTriangle* getTriangles() const { return m_triangles.data(); }
  int* getTrianglesRaw() { return flat(m_triangles); }
  const int* getTrianglesRaw() const { return flat(m_triangles); }
  // Keeps the first ones; triangle normals and a selection that is not empty follow.
  void resizeTriangleArray(int n);
  void copyTriangles(int n, const int* corners) {  // may lie in the mesh itself
    copyTriangles(n, reinterpret_cast<const MeshTriangle*>(corners));
  }
  void copyTriangles(int n, const MeshTriangle* triangles);
  void deleteTriangles();  // and their normals; strips, fans and polygons stay

  void allocTriangleNormalArray();  // one per triangle, zero; an existing one stays
  MeshNormal* getTriangleNormals() { return m_triangleNormals.data(); }
  const MeshNormal* getTriangleNormals() const { return m_triangleNormals.data(); }
  float* getTriangleNormalsRaw() { return reinterpret_cast<float*>(getTriangleNormals()); }
  const float* getTriangleNormalsRaw() const {
    return reinterpret_cast<const float*>(getTriangleNormals());
  }

  int getNumLines() const { return m_lines.size(); }
  MeshLine* getLines() { return m_lines.data(); }
  const MeshLine* getLines() const { return m_lines.data(); }
  int* getLinesRaw() { return flat(m_lines); }
  const int* getLinesRaw() const { return flat(m_lines); }
  void resizeLineArray(int n) { m_lines.resize(n); }
  void deleteLines() { m_lines.clear(); }

  // Runs of vertices. The arrays take the number of all points first, then the number of runs, and
  // keep what they hold, so that runs can be appended.
  MeshSequence& getTriStrips() { return m_triStrips; }
  const MeshSequence& getTriStrips() const { return m_triStrips; }
  int getNumTriStrips() const { return m_triStrips.size(); }
  int getNumTriStripPoints() const { return m_triStrips.numIndices(); }
  int* getTriStripPoints() { return m_triStrips.indices(); }
  const int* getTriStripPoints() const { return m_triStrips.indices(); }
  int* getTriStripLengths() { return m_triStrips.lengths(); }
  const int* getTriStripLengths() const { return m_triStrips.lengths(); }
  void resizeTriStripArrays(int points, int strips) { m_triStrips.resize(points, strips); }
  void deleteTriStrips() { m_triStrips.resize(0, 0); }

  MeshSequence& getTriFans() { return m_triFans; }
  const MeshSequence& getTriFans() const { return m_triFans; }
  int getNumTriFans() const { return m_triFans.size(); }
  int getNumTriFanPoints() const { return m_triFans.numIndices(); }
  int* getTriFanPoints() { return m_triFans.indices(); }
  const int* getTriFanPoints() const { return m_triFans.indices(); }
  int* getTriFanLengths() { return m_triFans.lengths(); }
  const int* getTriFanLengths() const { return m_triFans.lengths(); }
  void resizeTriFanArrays(int points, int fans) { m_triFans.resize(points, fans); }
  void deleteTriFans() { m_triFans.resize(0, 0); }

  MeshSequence& getPolys() { return m_polys; }
  const MeshSequence& getPolys() const { return m_polys; }
  int getNumPolys() const { return m_polys.size(); }
  int getNumPolyPoints() const { return m_polys.numIndices(); }
  int* getPolyPoints() { return m_polys.indices(); }
  const int* getPolyPoints() const { return m_polys.indices(); }
  int* getPolyLengths() { return m_polys.lengths(); }
  const int* getPolyLengths() const { return m_polys.lengths(); }
  void resizePolyArrays(int points, int polys) { m_polys.resize(points, polys); }
  void deletePolys() { m_polys.resize(0, 0); }

  MeshSequence& getLineStrips() { return m_lineStrips; }
  const MeshSequence& getLineStrips() const { return m_lineStrips; }
  int getNumLineStrips() const { return m_lineStrips.size(); }
  int getNumLineStripPoints() const { return m_lineStrips.numIndices(); }
  int* getLineStripPoints() { return m_lineStrips.indices(); }
  const int* getLineStripPoints() const { return m_lineStrips.indices(); }
  int* getLineStripLengths() { return m_lineStrips.lengths(); }
  const int* getLineStripLengths() const { return m_lineStrips.lengths(); }
  void resizeLineStripArrays(int points, int strips) { m_lineStrips.resize(points, strips); }
  void deleteLineStrips() { m_lineStrips.resize(0, 0); }

  // Triangles when there are any, else polygons.
  int getNumPrimitives() const { return getNumTriangles() ? getNumTriangles() : getNumPolys(); }
  bool hasSurfaceData() const;
  bool hasCurveData() const;

  // Fill an empty array from the strips, then the fans, then the polygons; from the line strips.
  // An array that is not empty stays: after an edit the strips may be out of date.
  void fullyPopulateTriangleArray();
  void fullyPopulateLineArray();

  // The caller sizes it; an empty one means that nothing was selected.
  BitVector& getSelectedTriangles() { return m_selectedTriangles; }
  const BitVector& getSelectedTriangles() const { return m_selectedTriangles; }

 private:
  template <class Record>
  static int* flat(Array<Record>& records) {
    return reinterpret_cast<int*>(records.data());
  }
  template <class Record>
  static const int* flat(const Array<Record>& records) {
    return reinterpret_cast<const int*>(records.data());
  }

  Array<MeshTriangle> m_triangles;
  Array<MeshNormal> m_triangleNormals;
  Array<MeshLine> m_lines;
  MeshSequence m_triStrips;
  MeshSequence m_triFans;
  MeshSequence m_polys;
  MeshSequence m_lineStrips;
  BitVector m_selectedTriangles;
  bool m_hasTriangleNormals = false;
};

}  // namespace krGeom
