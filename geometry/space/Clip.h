#pragma once

#include "geometry/space/ClipTriangle.h"
#include "kr/vector.h"
#include "krGeom/CompactMesh.h"

// What a projective matrix shows of points, lines and triangles. Points become row vectors with w,
// and those with -w <= x, y, z <= w are seen.
namespace krGeom::Clip {

struct Vertex {
  float x, y, z, w;
  int code;  // bits 0 to 5: below in x, above in x, below in y ... Without any it is seen
};

enum Result {
  kHidden,     // all beyond one side
  kUndecided,  // none is seen, but something between them may be
  kVisible,    // at least one is seen
};

// With stopWhenVisible, `out` is left empty when a point is seen.
Result projectVertices(const float* xyz, int n, const krLinear::ProjMatrixFlt& matrix,
                       kr::vector<Vertex>& out, bool stopWhenVisible);
Result projectVertices(const PointMesh& mesh, const krLinear::ProjMatrixFlt& matrix,
                       kr::vector<Vertex>& out, bool stopWhenVisible);
Result clipVertices(const float* xyz, int n, const krLinear::ProjMatrixFlt& matrix);
Result clipVertices(const PointMesh& mesh, const krLinear::ProjMatrixFlt& matrix);
bool evaluatePoint(const float* xyz, const krLinear::ProjMatrixFlt& matrix);

// Finds the segments that are seen at least in part, and hands out their whole ends, projected.
// Without a function the first one ends the search.
class LineAlgorithm {
 public:
  using LineFunc = bool (*)(void* user, const krLinear::HPoint& a, const krLinear::HPoint& b);

  void setLineFunc(LineFunc function, void* user) {
    m_function = function;
    m_user = user;
    m_segment = -1;
  }
  int getLineSegmentNum() const { return m_segment; }  // within a strip

  // Whether any segment is seen.
  bool evaluateStrip(const float* xyz, int n, const krLinear::ProjMatrixFlt& matrix);
  bool evaluateSegments(const float* xyz, int n, const krLinear::ProjMatrixFlt& matrix);
  // The edges of the triangles, one at most for each.
  bool evaluateMesh(const CompactMesh& mesh, const krLinear::ProjMatrixFlt& matrix);

 private:
  bool evaluate(int a, int b);
  template <class Evaluate>
  bool run(const float* xyz, int n, const krLinear::ProjMatrixFlt& matrix, Evaluate evaluate);

  kr::vector<Vertex> m_vertices;
  LineFunc m_function = nullptr;
  void* m_user = nullptr;
  int m_segment = 0;
};

// Finds the triangles that are seen at least in part, and hands out that part as a fan of
// triangles. Without a function the first one ends the search.
class TriangleAlgorithm {
 public:
  using TriangleFunc = bool (*)(void* user, const krLinear::HPoint& a, const krLinear::HPoint& b,
                                const krLinear::HPoint& c);

  void setTriangleFunc(TriangleFunc function, void* user) {  // which ends the search with false
    m_function = function;
    m_user = user;
  }
  void setSelectedTrianglesOnly(bool only) { m_selectedOnly = only; }
  void setCullFaces(bool front, bool back) {
    m_cullFront = front;
    m_cullBack = back;
  }
  void setClockwiseFront(bool clockwise) { m_clockwiseFront = clockwise; }

  // Whether any triangle is seen. One that the function has culled does not count.
  bool evaluateMesh(const CompactMesh& mesh, const krLinear::ProjMatrixFlt& matrix);

  // For use by the function. cullFace takes a triangle on the screen.
  bool cullFace(const krLinear::PointFlt& a, const krLinear::PointFlt& b,
                const krLinear::PointFlt& c);
  bool isFrontFacing() const { return m_frontFacing; }
  int getTriangleNum() const { return m_triangle; }
  void getUVs(MeshUV& a, MeshUV& b, MeshUV& c) const { a = m_uvs[0], b = m_uvs[1], c = m_uvs[2]; }

 private:
  bool evaluate(const MeshTriangle& triangle, const MeshUV* uvs);

  kr::vector<Vertex> m_vertices;
  TriangleFunc m_function = nullptr;
  void* m_user = nullptr;
  MeshUV m_uvs[3] = {};
  int m_triangle = 0;
  bool m_selectedOnly = false;
  bool m_clockwiseFront = false, m_cullFront = false, m_cullBack = false;
  bool m_frontFacing = false, m_culled = false;
  bool m_continue = true;
};

}  // namespace krGeom::Clip
