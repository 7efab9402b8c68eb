#pragma once

#include <deque>
#include <memory>

#include "kr/ReferenceCount.h"
#include "krGeom/ArrayOfSets.h"
#include "krGeom/MeshCoord.h"
#include "krGeom/MeshSequence.h"
#include "krGeom/records.h"

// What mesh algorithms find out once and others read. Constructors that take an ArrayOfSets by
// reference take its content.
namespace krGeom {

// The triangles of each vertex, ascending; one that names the vertex twice is listed twice.
class MeshAdjTris : public kr::ReferenceCount {
 public:
  MeshAdjTris() = default;
  explicit MeshAdjTris(ArrayOfSets& sets) { m_sets.swap(sets); }
  void swap(MeshAdjTris& other) noexcept { m_sets.swap(other.m_sets); }

  int numTris(int vertex) const { return m_sets.getSetSize(vertex); }
  const int* triIndices(int vertex) const { return m_sets.getSet(vertex); }
  // The vertex's triangles themselves, in set order.
  void copyTriangles(int vertex, const MeshTriangle* all, MeshTriangle* out) const {
    const int* triangles = triIndices(vertex);
    for (int i = 0; i < numTris(vertex); ++i) out[i] = all[triangles[i]];
  }

 private:
  ArrayOfSets m_sets;
};

// The triangles across the edges of each triangle.
class MeshTriAdjTris : public kr::ReferenceCount {
 public:
  MeshTriAdjTris() = default;
  explicit MeshTriAdjTris(ArrayOfSets& sets) { m_sets.swap(sets); }
  void swap(MeshTriAdjTris& other) noexcept { m_sets.swap(other.m_sets); }

  int numTris(int triangle) const { return m_sets.getSetSize(triangle); }
  const int* triIndices(int triangle) const { return m_sets.getSet(triangle); }

 private:
  ArrayOfSets m_sets;
};

// The neighbours of each vertex. In the data a run of them follows its own length.
class MeshAdjVertices : public kr::ReferenceCount {
 public:
  MeshAdjVertices() = default;
  // Takes both arrays, made by new int[].
  MeshAdjVertices(int numVertices, int maxValence, int* offsets, int* data)
      : m_numVertices(numVertices), m_maxValence(maxValence), m_offsets(offsets), m_data(data) {}
  MeshAdjVertices(const MeshAdjVertices& other);
  MeshAdjVertices& operator=(MeshAdjVertices other) { return swap(other), *this; }
  void swap(MeshAdjVertices& other) noexcept {
    std::swap(m_numVertices, other.m_numVertices);
    std::swap(m_maxValence, other.m_maxValence);
    m_offsets.swap(other.m_offsets);
    m_data.swap(other.m_data);
  }

  int numVertices(int vertex) const { return m_data[m_offsets[vertex]]; }
  const int* vertexIndices(int vertex) const { return &m_data[m_offsets[vertex] + 1]; }
  int maxValence() const { return m_maxValence; }

 private:
  int m_numVertices = 0;
  int m_maxValence = 0;
  std::unique_ptr<int[]> m_offsets;
  std::unique_ptr<int[]> m_data;
};

// Boundary loops, each listing its vertices.
class MeshBoundaries : public kr::ReferenceCount {
 public:
  void swap(MeshBoundaries& other) noexcept { m_loops.swap(other.m_loops); }

  int size() const { return m_loops.size(); }
  int getLength(int loop) const { return m_loops.lengths()[loop]; }
  const int* getStart(int loop) const { return m_loops.start(loop); }
  const int* getEnd(int loop) const { return getStart(loop) + getLength(loop); }  // one past it
  MeshSequence& getSequence() { return m_loops; }
  const MeshSequence& getSequence() const { return m_loops; }

 private:
  MeshSequence m_loops;
};

// The triangles that meet each leaf of an octree.
class OctreeTris : public kr::ReferenceCount {
 public:
  OctreeTris() = default;
  explicit OctreeTris(ArrayOfSets& sets) { m_sets.swap(sets); }
  void swap(OctreeTris& other) noexcept { m_sets.swap(other.m_sets); }

  int numVoxels() const { return m_sets.size(); }
  int numTris(int voxel) const { return m_sets.getSetSize(voxel); }
  const int* firstTri(int voxel) const { return m_sets.getSet(voxel); }
  int numBytesUsed() const { return m_sets.numBytesUsed(); }

 private:
  ArrayOfSets m_sets;
};

// The lines that meet each leaf of an octree.
class OctreeLines : public kr::ReferenceCount {
 public:
  OctreeLines() = default;
  explicit OctreeLines(ArrayOfSets& sets) { m_sets.swap(sets); }
  void swap(OctreeLines& other) noexcept { m_sets.swap(other.m_sets); }

  int numVoxels() const { return m_sets.size(); }
  int numLines(int voxel) const { return m_sets.getSetSize(voxel); }
  const int* firstLine(int voxel) const { return m_sets.getSet(voxel); }
  int numBytesUsed() const { return m_sets.numBytesUsed(); }

 private:
  ArrayOfSets m_sets;
};

// A piece of a mesh: copies of the lists of its vertices and triangles.
class MeshSubset : public kr::ReferenceCount {
 public:
  MeshSubset() = default;
  MeshSubset(int numVertices, const int* vertices, int numTriangles, const int* triangles) {
    m_vertices.assign(vertices, numVertices);
    m_triangles.assign(triangles, numTriangles);
  }
  void swap(MeshSubset& other) noexcept {
    m_vertices.swap(other.m_vertices);
    m_triangles.swap(other.m_triangles);
  }

  int getNumVertices() const { return m_vertices.size(); }
  const int* getVertices() const { return m_vertices.data(); }
  int getNumTriangles() const { return m_triangles.size(); }
  const int* getTriangles() const { return m_triangles.data(); }

 private:
  Array<int> m_vertices;
  Array<int> m_triangles;
};

// A curve on a mesh.
class MeshCurve : public kr::ReferenceCount {
 public:
  MeshCurve() = default;
  MeshCurve(const std::deque<MeshCoord>& points, bool closed)
      : m_points(int(points.size())), m_closed(closed) {
    std::copy(points.begin(), points.end(), m_points.begin());
  }
  void swap(MeshCurve& other) noexcept {
    m_points.swap(other.m_points);
    std::swap(m_closed, other.m_closed);
  }

  int size() const { return m_points.size(); }
  const MeshCoord& operator[](int i) const { return m_points[i]; }
  bool isClosed() const { return m_closed; }

 private:
  Array<MeshCoord> m_points;
  bool m_closed = false;
};

}  // namespace krGeom
