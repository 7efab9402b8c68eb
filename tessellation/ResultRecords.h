#pragma once

#include <cstdint>

#include "kr/vector.h"
#include "krLinear/Point.h"

namespace krGeom {
class CompactMesh;
}

// Plain records in which a tessellation is handed out besides its CompactMesh.
namespace krTess {

// A list that owns what its entries point to; they must have been made with new. Copies are deep.
template <class T>
class OwningList : public kr::vector<T*> {
 public:
  OwningList() = default;
  OwningList(const OwningList& other) : OwningList() {
    for (const T* entry : other) this->append(new T(*entry));
  }
  OwningList& operator=(OwningList other) {
    this->swap(other);
    return *this;
  }
  ~OwningList() {
    for (T* entry : *this) delete entry;
  }
};

struct CurveVertex {
  krLinear::PointFlt point;
  double parameter = 0;

  void set(const krLinear::PointFlt& p, double t) { *this = {p, t}; }
};

struct CurveLineStrip : kr::vector<CurveVertex> {};

struct CurveData : OwningList<CurveLineStrip> {
  CurveData* clone() const { return new CurveData(*this); }
};

struct SurfaceVertex {
  krLinear::PointFlt point;
  krLinear::VectorFlt normal;
  krLinear::Point2 uv;

  void set(const krLinear::PointFlt& p, const krLinear::VectorFlt& n, const krLinear::Point2& at) {
    *this = {p, n, at};
  }
};

struct SurfaceTriangle {
  SurfaceVertex vertices[3];
};
struct SurfaceTriStrip : kr::vector<SurfaceVertex> {};
struct SurfaceTriFan : kr::vector<SurfaceVertex> {};
struct SurfaceQuadStrip : kr::vector<SurfaceVertex> {};

struct FaceData {
  kr::vector<SurfaceTriangle> triangles;
  OwningList<SurfaceTriStrip> triStrips;
  OwningList<SurfaceTriFan> triFans;
  OwningList<SurfaceQuadStrip> quadStrips;
};

// One primitive of a CompactFaceData: a run of its vertices.
struct SurfaceStripInfo {
  enum Kind : std::int32_t { kTriangle, kTriStrip, kTriFan, kQuadStrip };

  Kind kind = kTriangle;
  int firstVertex = 0;
  int numVertices = 0;

  friend bool operator==(const SurfaceStripInfo&, const SurfaceStripInfo&) = default;
};

struct CompactFaceData {
  kr::vector<SurfaceStripInfo> infos;
  kr::vector<krLinear::PointFlt> points;  // these three run in parallel
  kr::vector<krLinear::VectorFlt> normals;
  kr::vector<krLinear::Point2> uvs;

  void set(int i, const SurfaceVertex& vertex) {
    points[i] = vertex.point, normals[i] = vertex.normal, uvs[i] = vertex.uv;
  }
  void get(int i, SurfaceVertex& vertex) const { vertex.set(points[i], normals[i], uvs[i]); }
};

// Each returns a new object that the caller owns, and null for null. What a mesh lacks is zero.

// Line strips whose uvs are (parameter, 0); null for fewer than two vertices.
krGeom::CompactMesh* createMesh(const CurveData* data);
CurveData* createCurveData(const krGeom::CompactMesh* mesh);
// The strips and fans of the mesh, or its triangles when it has neither.
FaceData* createFaceData(const krGeom::CompactMesh* mesh);
CompactFaceData* createCompactFaceData(const FaceData* data);

}  // namespace krTess
