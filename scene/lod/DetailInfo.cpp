/*
 * Reports how big a level of detail is and whether it is compiled, through one of two adapters:
 * one asks a mesh geometry, the other answers zero and "not compiled" for the remaining nodes.
 */
#include "scene/lod/DetailInfo.h"

#include <cstdio>

#include "scene/geometry/MeshGeometry.h"

namespace krScene {
namespace {

template <class... Arguments>
void print(const char* format, const Arguments&... arguments) {
  // The finished text goes to fputs, so a percent sign in it isn't read as a format again.
  krString::CString text;
  text.format(format, arguments...);
  std::fputs(text.asChar(), stdout);
  std::fflush(stdout);
}

class UnimplementedDetailInfo : public DetailInfo {
 public:
  int getPolygonCount() const override { return 0; }
  int getVertexCount() const override { return 0; }
  bool isCompiled() const override { return false; }
  void dump() const override { print("UnimplementedDetailInfo = 0x%p\n", this); }
};

class MeshGeometryDetailInfo : public DetailInfo {
 public:
  explicit MeshGeometryDetailInfo(const MeshGeometry& mesh) : m_mesh(mesh) {}

  int getPolygonCount() const override {
    // Asked anew at each call, so the count follows the mesh; without geometry data it is 0.
    const auto data = m_mesh.getGeometryData();
    return data ? data->getPolygonCount() : 0;
  }
  int getVertexCount() const override {
    const auto data = m_mesh.getGeometryData();
    return data ? data->getVertexCount() : 0;
  }
  bool isCompiled() const override { return m_mesh.getState() == MeshGeometry::kCompiled; }
  void dump() const override {
    print("MeshGeometryDetailInfo = 0x%p\nCompiled = %s\nVertex Count = %d\nPolygon Count = %d\n",
          this, isCompiled() ? "Yes" : "No", getVertexCount(), getPolygonCount());
  }

 private:
  // A plain reference that keeps nothing alive.
  const MeshGeometry& m_mesh;
};

}  // namespace

kr::Reference<DetailInfo> makeDetailInfo(const Node& level) {
  // Decided by the dynamic type, so classes derived from MeshGeometry count too.
  if (const auto* mesh = dynamic_cast<const MeshGeometry*>(&level))
    return new MeshGeometryDetailInfo(*mesh);
  return new UnimplementedDetailInfo;
}

}  // namespace krScene
