// Saves and reads a model of 10,000 parts with 200 MB of meshes, beside an open kernel's binary
// document with the same meshes.
#include <fcntl.h>
#include <unistd.h>

#include <BRep_Builder.hxx>
#include <BinXCAFDrivers.hxx>
#include <BinXCAFDrivers_DocumentStorageDriver.hxx>
#include <Message.hxx>
#include <Poly_Triangulation.hxx>
#include <TDocStd_Application.hxx>
#include <TDocStd_Document.hxx>
#include <TopoDS_Face.hxx>
#include <XCAFDoc_DocumentTool.hxx>
#include <XCAFDoc_ShapeTool.hxx>
#include <cmath>
#include <filesystem>
#include <thread>

#include "krThread/Pool.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/scene/scene_node_kinds.h"
#include "tools/Compare.h"

using namespace krModelDefn;
using krString::IString;

namespace {

constexpr int kParts = 10'000;
// 21 x 21 makes 441 vertices and 20 x 20 x 2 = 800 triangles; at 12 bytes for each position,
// normal and triangle that is 20,184 bytes.
constexpr int kSide = 21;  // vertices; with normals and triangles a part has 20 kB

// A wavy patch, different for each part, so that no two compress alike.
kr::Reference<krGeom::CompactMesh> patch(int part) {
  std::vector<krGeom::MeshVertex> vertices;
  std::vector<krGeom::MeshNormal> normals;
  std::vector<int> corners;
  for (int i = 0; i < kSide; ++i)
    for (int j = 0; j < kSide; ++j) {
      const float a = 0.07f * i + 0.01f * j + part, b = 0.05f * j + 0.013f * i;
      // By these formulas (x, y, z) has length 1, so it serves as the normal as it is.
      const float x = std::cos(a) * std::cos(b), y = std::sin(a) * std::cos(b), z = std::sin(b);
      // Adding `part` to x sets neighbours one unit apart, and the growing factor on z stretches
      // each a little more: 9 for part 0, 10 for part 1000.
      vertices.push_back({part + 9 * x, 9 * y, (9 + 1e-3f * part) * z});
      normals.push_back({x, y, z});
      const int at = i * kSide + j;
      // The first row and column have no cell behind them. At i = j = 1, `at` is 22 and the
      // triangles are 22, 21, 1 and 21, 0, 1, both turning the same way.
      if (i > 0 && j > 0)
        corners.insert(corners.end(), {at, at - 1, at - kSide, at - 1, at - kSide - 1, at - kSide});
    }
  const kr::Reference mesh(
      new krGeom::CompactMesh(kSide * kSide, vertices.data(), normals.data(), nullptr, nullptr));
  mesh->copyTriangles(int(corners.size() / 3), corners.data());
  return mesh;
}

kr::Reference<model> ourModel() {
  const kr::Reference<model> m = new model;
  tessellation_settings* const level =
      m->tessellationSettings.createTessellationSettings(new label("level"));
  FixedTree::giveTo(*m, [&](FixedTree& tree) {
    scene_node_group* const group = tree->newNodeGroup(tree.thing());
    for (int part = 0; part < kParts; ++part) {
      scene_node* const node = tree->newMesh(tree.thing());
      const kr::Reference data(new mesh_data);
      data->appendMesh(new tovra_mesh(patch(part).get()));
      mesh_levels* const levels = node->getEntity()->createEntityLOD()->createMeshLevels();
      levels->addDetail(new mesh_detail(data, level));
      // No matrix is given, as patch() has moved the part already; the peer's components get an
      // identity location likewise.
      group->addItem(tree->newNodeTransform(tree.thing(), node));
    }
    return group;
  });
  return m;
}

TopoDS_Face peerFace(const krGeom::CompactMesh& mesh) {
  const Handle(Poly_Triangulation) copy = new Poly_Triangulation;
  copy->SetDoublePrecision(false);
  copy->ResizeNodes(mesh.getNumVertices(), false);
  copy->ResizeTriangles(mesh.getNumTriangles(), false);
  // This allocates one normal per node, so the nodes must be sized first.
  copy->AddNormals();
  for (int i = 0; i < mesh.getNumVertices(); ++i) {
    const auto& p = mesh.getVertices()[i];
    const auto& n = mesh.getNormals()[i];
    // Nodes and triangles count from 1 here and ours from 0: the corners 22, 21, 1 become 23, 22,
    // 2.
    copy->SetNode(i + 1, gp_Pnt(p.x, p.y, p.z));
    copy->SetNormal(i + 1, gp_Vec3f(n.x, n.y, n.z));
  }
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const int* const v = mesh.getTrianglesRaw() + 3 * t;
    copy->SetTriangle(t + 1, {v[0] + 1, v[1] + 1, v[2] + 1});
  }
  TopoDS_Face face;
  BRep_Builder().MakeFace(face, copy);
  return face;
}

Handle(TDocStd_Document) peerDocument(const Handle(TDocStd_Application) & application) {
  // The format has to be registered before a writer or a document can be asked for by its name.
  BinXCAFDrivers::DefineFormat(application);
  const auto writer =
      Handle(BinDrivers_DocumentStorageDriver)::DownCast(application->WriterFromFormat("BinXCAF"));
  writer->SetWithTriangles(Message::DefaultMessenger(), true);
  // Normals have to be asked for, or the peer would store less than our meshes hold.
  writer->SetWithNormals(Message::DefaultMessenger(), true);
  Handle(TDocStd_Document) document;
  application->NewDocument("BinXCAF", document);
  const Handle(XCAFDoc_ShapeTool) shapes = XCAFDoc_DocumentTool::ShapeTool(document->Main());
  const TDF_Label assembly = shapes->NewShape();
  for (int part = 0; part < kParts; ++part)
    shapes->AddComponent(assembly, shapes->AddShape(peerFace(*patch(part))), TopLoc_Location());
  return document;
}

void require(bool succeeded) {
  // A plain check and not assert(), which would drop the calls in its argument when NDEBUG is set.
  if (!succeeded) std::abort();
}

// Our saving waits for the disk before it replaces the old file, so the peers do too.
void waitForDisk(const std::string& path) {
  // fsync() works on the file and not on one descriptor's writes, so a new read-only one will do;
  // after a failed open() it fails as well.
  const int file = open(path.c_str(), O_RDONLY);
  require(fsync(file) == 0 && close(file) == 0);
}

}  // namespace

int main() {
  // Declared first, so it is destroyed last, after the models that may use it.
  krThread::Pool pool(int(std::thread::hardware_concurrency()));
  krUtil::ThreadPool::install(&pool);
  const krOS::TestFolder folder;
  const IString ours = folder.path(u"ours.tpf");
  const std::string peer = folder.path(u"peer.xbf").asUTF8();
  const kr::Reference<model> m = ourModel();
  const Handle(TDocStd_Application) application = new TDocStd_Application;
  const Handle(TDocStd_Document) document = peerDocument(application);

  bench::compare(
      "write 10,000 parts, 200 MB / BinXCAF", 0.5, [&] { require(save(*m, ours)); },
      [&] {
        require(application->SaveAs(document, peer.c_str()) == PCDM_SS_OK);
        waitForDisk(peer);
      },
      2);
  // Closed so that Open() below reads the file; a document still in the session would not be read
  // again.
  application->Close(document);
  std::printf("file: %ju MB, the peer's %ju MB\n", std::filesystem::file_size(ours.asUTF8()) >> 20,
              std::filesystem::file_size(peer) >> 20);
  bench::compare(
      "read them / BinXCAF", 0.5,
      [&] { require(readModel(ours)->lod.getNumLODEntities() == kParts); },
      [&] {
        Handle(TDocStd_Document) read;
        require(application->Open(peer.c_str(), read) == PCDM_RS_OK);
        application->Close(read);
      },
      2);

  // From here the meshes are unloaded, so saving has to copy stored pieces, and the peer is a
  // plain file copy.
  require(m->unload.unloadEverything());
  bench::compare(
      "save them unloaded / cp", 1.3, [&] { require(save(*m, ours)); },
      [&] {
        std::filesystem::copy_file(ours.asUTF8(), peer,
                                   std::filesystem::copy_options::overwrite_existing);
        waitForDisk(peer);
      },
      3);
}
