/*
 * Compares the speed of the mesh readers with that of tinyobjloader and Assimp on one ball. Both
 * files are written from the same mesh before anything is timed. The timed reads replace that very
 * mesh, so the writing has to stay in front of them.
 */
#include <assimp/postprocess.h>
#include <tiny_obj_loader.h>

#include <assimp/Importer.hpp>
#include <cstring>

#include "geometry/files/MeshObjFile.h"
#include "geometry/files/MeshStlFile.h"
#include "geometry/mesh/TestMeshes.h"
#include "krOS/TestFolder.h"
#include "tools/Compare.h"

// Reading a million triangles.
namespace {

using namespace krGeom;

void writeBinaryStl(const CompactMesh& mesh, const krOS::Filename& file) {
  // All bytes start as zero, and those of the normals and the two at the end of each facet stay
  // so.
  std::string data(84 + 50L * mesh.getNumTriangles(), 0);
  const int n = mesh.getNumTriangles();
  std::memcpy(&data[80], &n, sizeof n);
  for (int i = 0; i < 3 * n; ++i) {
    // Corner i belongs to facet i / 3, behind its normal of 12 bytes: corner 4 goes to 84 + 50 +
    // 12 + 12 = 158.
    std::memcpy(&data[84 + 50L * (i / 3) + 12 + 12 * (i % 3)],
                &mesh.getVertices()[mesh.getTrianglesRaw()[i]], sizeof(MeshVertex));
  }
  krOS::writeFile(file.getPath(), data);
}

}  // namespace

int main() {
  const krOS::TestFolder folder;
  const krOS::Filename obj(folder.path(u"ball.obj")), stl(folder.path(u"ball.stl"));
  CompactMesh mesh = test::makeBall(500);
  meshWriteObj(mesh, obj);
  writeBinaryStl(mesh, stl);

  bench::compare(
      "OBJ, tinyobjloader", 0.5, [&] { meshReadObj(mesh, obj); },
      [&] {
        tinyobj::ObjReader reader;
        reader.ParseFromFile(obj.getPath().asMultibyte());
        bench::keep(reader.GetShapes());
      });
  bench::compare(
      "binary STL with merging, Assimp", 0.5, [&] { meshReadSTL(mesh, stl); },
      [&] {
        Assimp::Importer importer;
        bench::keep(
            importer.ReadFile(stl.getPath().asMultibyte(), aiProcess_JoinIdenticalVertices));
      });
}
