// From an OBJ or STL file to a scene of one grey part. Only corners and faces are read.
#include "examples/show/show.h"
#include "geometry/files/MeshObjFile.h"
#include "geometry/files/MeshStlFile.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshDuplicates.h"
#include "geometry/mesh/repair/MeshOrient.h"

namespace show {
namespace {

using krGeom::CompactMesh;

constexpr double kCentimetresPerUnit = 0.1;
constexpr float kLeastSmoothCosine = 0.8f;  // faces that meet at more than 37 degrees keep an edge

// Files list corners anew for each face, and faces twice, to be seen from both sides. Joined, each
// face is there once, and knows its neighbours.
void clean(CompactMesh& mesh) {
  krUtil::Progress progress;
  krGeom::meshTriangulate(mesh);
  krGeom::meshCompact(mesh, progress);
  krGeom::MeshAdjTris around;
  krGeom::meshAdjTris(mesh, around);
  krGeom::meshRemoveDuplicateTris(mesh, around);
  krGeom::meshAdjTris(mesh, around);
  krGeom::meshTurnOutward(mesh, around);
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

// Many files don't care which way their faces are wound, so both sides are lit.
Reference<krScene::Group> makeProduct(const IString& file, CompactMesh& mesh,
                                      const krLinear::AffineMatrix& place) {
  clean(mesh);
  if (mesh.getNumTriangles() == 0) throw Failure(file.asUTF8() + std::string(" has no faces."));
  const auto product = makeNode<krScene::Group>();
  const auto part = addPart(*product, krOS::Filename(file).basename(),
                            place * krLinear::AffineMatrix(kCentimetresPerUnit),
                            makePlainMaterial(0.6f, 0.6f, 0.62f));
  part->getAppearance()->forceDrawPropertyS(u"normal", u"automatic");
  part->insertChild(makeMeshNode({withSharpEdges(mesh)}));
  return product;
}

Failure unreadable(const IString& file, const krUtil::Error& reason) {
  return Failure(file.asUTF8() + std::string(": ") + reason.message() + ".");
}

}  // namespace

Reference<krScene::Group> readObjFile(const IString& file) {
  CompactMesh mesh;
  krUtil::Error reason;
  if (!krGeom::meshReadObj(mesh, file, &reason)) throw unreadable(file, reason);
  krLinear::AffineMatrix place;
  place.setFrame({}, {-1, 0, 0}, {0, 0, 1}, {0, 1, 0});  // there y is up, z the front
  const auto product = makeProduct(file, mesh, place);
  say(u"Leaving out the colours and pictures that OBJ files may name");
  return product;
}

Reference<krScene::Group> readStlFile(const IString& file) {
  CompactMesh mesh;
  krUtil::Error reason;
  if (!krGeom::meshReadSTL(mesh, file, &reason)) throw unreadable(file, reason);
  return makeProduct(file, mesh, {});
}

}  // namespace show
