/*
 * Converts between a CompactMesh and the plain records: both ways for curves, and from mesh to
 * FaceData to CompactFaceData for faces. appendRuns copies the indexed strips and fans of a mesh
 * into lists that hold their vertices by value, so a vertex used by two runs is stored twice.
 * appendPrimitive goes on from there and lays each run end to end in parallel arrays. A result is
 * held by a unique_ptr until it is complete and then handed to the caller.
 */
#include "tessellation/ResultRecords.h"

#include <span>

#include "krGeom/CompactMesh.h"
#include "tessellation/curve/SplineSampling.h"

namespace krTess {

using krGeom::CompactMesh;

namespace {

SurfaceVertex surfaceVertex(const CompactMesh& mesh, int i) {
  SurfaceVertex vertex;
  vertex.point = mesh.getVertices()[i];
  if (const krGeom::MeshNormal* normals = mesh.getNormals()) vertex.normal = normals[i];
  if (const krGeom::MeshUV* uvs = mesh.getUVs()) vertex.uv.set(uvs[i].u, uvs[i].v);
  return vertex;
}

CurveVertex curveVertex(const CompactMesh& mesh, int i) {
  return {mesh.getVertices()[i], mesh.getUVs() ? mesh.getUVs()[i].u : 0};
}

template <class Run, class MakeVertex>
void appendRuns(const CompactMesh& mesh, const krGeom::MeshSequence& runs, MakeVertex makeVertex,
                OwningList<Run>& out) {
  // The indices of all runs lie end to end, so this pointer is not reset between them: lengths 3
  // and 4 take indices 0 to 2 and then 3 to 6.
  const int* index = runs.indices();
  for (int length : std::span(runs.lengths(), runs.size())) {
    out.append(new Run);
    out.back()->reserve(length);
    for (int i = 0; i < length; ++i) out.back()->append(makeVertex(mesh, *index++));
  }
}

void appendPrimitive(CompactFaceData& data, SurfaceStripInfo::Kind kind,
                     std::span<const SurfaceVertex> vertices) {
  // Must come before the points are appended, as their number so far is where this primitive
  // starts. After a triangle and a strip of four, the next one starts at 7.
  data.infos.append({kind, data.points.size(), int(vertices.size())});
  for (const SurfaceVertex& vertex : vertices) {
    data.points.append(vertex.point);
    data.normals.append(vertex.normal);
    data.uvs.append(vertex.uv);
  }
}

}  // namespace

CompactMesh* createMesh(const CurveData* data) {
  if (!data) return nullptr;
  auto mesh = std::make_unique<CompactMesh>();
  for (const CurveLineStrip* strip : *data) {
    kr::vector<krLinear::Point> points;
    kr::vector<double> parameters;
    for (const CurveVertex& vertex : *strip) {
      points.append(vertex.point);
      parameters.append(vertex.parameter);
    }
    appendCurveStrip(*mesh, points, parameters);
  }
  // Fewer than two vertices in all make no line; the mesh is then deleted by its unique_ptr.
  return mesh->getNumVertices() < 2 ? nullptr : mesh.release();
}

CurveData* createCurveData(const CompactMesh* mesh) {
  if (!mesh) return nullptr;
  auto data = std::make_unique<CurveData>();
  appendRuns(*mesh, mesh->getLineStrips(), curveVertex, *data);
  return data.release();
}

FaceData* createFaceData(const CompactMesh* mesh) {
  if (!mesh) return nullptr;
  auto data = std::make_unique<FaceData>();
  appendRuns(*mesh, mesh->getTriStrips(), surfaceVertex, data->triStrips);
  appendRuns(*mesh, mesh->getTriFans(), surfaceVertex, data->triFans);
  // Triangles share nothing here: two with a common side become six vertex records, though the
  // mesh has four vertices.
  if (data->triStrips.isEmpty() && data->triFans.isEmpty()) {
    data->triangles.setSize(mesh->getNumTriangles());
    for (int t = 0; t < mesh->getNumTriangles(); ++t)
      for (int corner = 0; corner < 3; ++corner)
        data->triangles[t].vertices[corner] = surfaceVertex(*mesh, mesh->getTriangles()[t][corner]);
  }
  return data.release();
}

CompactFaceData* createCompactFaceData(const FaceData* data) {
  if (!data) return nullptr;
  auto compact = std::make_unique<CompactFaceData>();
  for (const SurfaceTriangle& triangle : data->triangles)
    appendPrimitive(*compact, SurfaceStripInfo::kTriangle, triangle.vertices);
  for (const auto* strip : data->triStrips)
    appendPrimitive(*compact, SurfaceStripInfo::kTriStrip, *strip);
  for (const auto* fan : data->triFans) appendPrimitive(*compact, SurfaceStripInfo::kTriFan, *fan);
  for (const auto* strip : data->quadStrips)
    appendPrimitive(*compact, SurfaceStripInfo::kQuadStrip, *strip);
  return compact.release();
}

}  // namespace krTess
