// From an OBJ or STL file to a scene of one grey part. Such files give only corners and faces.
#include "examples/show/show.h"
#include "geometry/files/MeshObjFile.h"
#include "geometry/files/MeshStlFile.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshOrient.h"

namespace show {
namespace {

using krGeom::CompactMesh;

constexpr double kCentimetresPerUnit = 0.1;
constexpr float kLeastSmoothCosine = 0.8f;  // faces that meet at more than 37 degrees keep an edge

// Outward is where the enclosed volume is positive.
void turnOutward(CompactMesh& mesh) {
  krGeom::MeshAdjTris around;
  krGeom::meshAdjTris(mesh, around);
  krGeom::meshMakeOriented(mesh, around);
  krLinear::Range3d box;
  mesh.getBoundingBox(box);
  double volume = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto corner = [&](int i) {
      return mesh.getVertices()[mesh.getTriangles()[t][i]].asPoint() - box.mid();
    };
    volume += cross(corner(0), corner(1)) * corner(2);
  }
  if (volume < 0) krGeom::meshReverseWinding(mesh, false);
}

// Each corner of each triangle gets the mean normal of the neighbours that face nearly the same
// way. Corners that come out equal are joined again.
Reference<CompactMesh> withSharpEdges(CompactMesh& mesh) {
  krGeom::MeshAdjTris around;
  krGeom::meshAdjTris(mesh, around);
  krGeom::meshComputeTriangleNormals(mesh);
  const Reference<CompactMesh> result = new CompactMesh;
  result->resizeVertexArray(3 * mesh.getNumTriangles());
  result->resizeTriangleArray(mesh.getNumTriangles());
  result->allocNormalArray();
  for (int corner = 0; corner < result->getNumVertices(); ++corner) {
    const int vertex = mesh.getTrianglesRaw()[corner];
    const krLinear::VectorFlt own = mesh.getTriangleNormals()[corner / 3];
    krLinear::VectorFlt sum;
    for (int i = 0; i < around.numTris(vertex); ++i) {
      const krLinear::VectorFlt other = mesh.getTriangleNormals()[around.triIndices(vertex)[i]];
      if (own * other > kLeastSmoothCosine) sum += other;
    }
    if (sum.length() > 0) sum = sum / sum.length();
    result->getVertices()[corner] = mesh.getVertices()[vertex];
    result->getNormals()[corner].set(sum.x, sum.y, sum.z);
    result->getTrianglesRaw()[corner] = corner;
  }
  krUtil::Progress progress;
  krGeom::Remap remap;
  krGeom::meshCompact(*result, progress, remap);
  return result;
}

}  // namespace

Reference<krScene::Group> readMeshFile(const IString& file, bool isObj) {
  CompactMesh mesh;
  krUtil::Error reason;
  if (!(isObj ? krGeom::meshReadObj(mesh, file, &reason) : meshReadSTL(mesh, file, &reason)))
    throw Failure(file.asUTF8() + std::string(": ") + reason.message() + ".");
  krGeom::meshTriangulate(mesh);
  if (mesh.getNumTriangles() == 0) throw Failure(file.asUTF8() + std::string(" has no faces."));
  turnOutward(mesh);

  krLinear::AffineMatrix place;
  if (isObj) place.setFrame({}, {-1, 0, 0}, {0, 0, 1}, {0, 1, 0});  // there y is up, z the front
  const auto product = makeNode<krScene::Group>();
  addPart(*product, krOS::Filename(file).basename(),
          place * krLinear::AffineMatrix(kCentimetresPerUnit), makePlainMaterial(0.6f, 0.6f, 0.62f))
      ->insertChild(makeMeshNode({withSharpEdges(mesh)}));
  return product;
}

}  // namespace show
