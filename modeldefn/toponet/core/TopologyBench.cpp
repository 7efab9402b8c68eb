// Building a large network, and undo and redo, against a half-edge mesh and a document framework.
#include <sys/resource.h>

#include <OpenMesh/Core/Mesh/PolyMesh_ArrayKernelT.hh>
#include <TDataStd_Real.hxx>
#include <TDocStd_Document.hxx>

#include "modeldefn/toponet/core/Topology.h"
#include "tools/Compare.h"

namespace {

using namespace krModeling::CNetTopo;

// A side of 1000 quads has 1001 vertices, so kRow is the length of a vertex row and kSide that of
// a row of edges.
constexpr int kSide = 1000, kRow = kSide + 1;

// Goes up row by row and keeps the handles of two rows, so that a quad takes its lower edge from
// the row before and its left one from its neighbour, and no edge is made twice.
void buildNetwork() {
  Topology t;
  std::vector<Vertex> below(kRow), above(kRow);
  std::vector<Edge> lower(kSide), upper(kSide);
  for (int j = 0; j < kRow; ++j) {
    for (int i = 0; i < kRow; ++i) above[i] = t.allocVertex({double(i), double(j), 0});
    for (int i = 0; i < kSide; ++i) upper[i] = t.allocEdge(above[i], above[i + 1]);
    // The first row has nothing below it, so it makes no upright edges and no quads.
    Edge left = j ? t.allocEdge(below[0], above[0]) : Edge();
    for (int i = 0; j && i < kSide; ++i) {
      const Edge right = t.allocEdge(below[i + 1], above[i + 1]);
      // Runs counterclockwise. Edges point towards growing i and j, so the upper and left ones are
      // passed backwards.
      t.allocLoop(t.allocFace(nullptr), lower[i], false, right, false, upper[i], true, left, true);
      left = right;
    }
    below.swap(above), lower.swap(upper);
  }
  bench::keep(t.createState());
}

void buildPeerMesh() {
  OpenMesh::PolyMesh_ArrayKernelT<OpenMesh::DefaultTraitsDouble> mesh;
  for (int j = 0; j < kRow; ++j)
    for (int i = 0; i < kRow; ++i) mesh.add_vertex({double(i), double(j), 0.0});
  // Vertices were added row by row, so the index follows from the place: (2, 1) is 1003.
  const auto at = [](int i, int j) { return OpenMesh::VertexHandle(j * kRow + i); };
  for (int j = 0; j < kSide; ++j)
    for (int i = 0; i < kSide; ++i)
      mesh.add_face(at(i, j), at(i + 1, j), at(i + 1, j + 1), at(i, j + 1));
  bench::keep(mesh);
}

void compareUndo() {
  constexpr int kEdits = 200000;
  Topology t;
  // 100,000 vertices with two fields each make the 200,000 edits.
  for (int i = 0; i < kEdits / 2; ++i) t.allocVertex();
  const auto before = t.createState();
  for (Vertex v = t.firstVertex(); v; v = t.next(v)) t.setPosition(v, {1, 2, 3});  // two fields
  const auto after = t.createState();

  const opencascade::handle<TDocStd_Document> document = new TDocStd_Document("bench");
  document->SetUndoLimit(2);
  // The second command changes what the first one set, so that Undo has an earlier value to bring
  // back.
  for (double value : {0, 1}) {
    document->OpenCommand();
    for (int i = 1; i <= kEdits; ++i) TDataStd_Real::Set(document->Main().FindChild(i), value);
    document->CommitCommand();
  }
  bench::compare(
      "undo and redo of 200,000 edits", 0.05, [&] { t.setState(before), t.setState(after); },
      [&] { document->Undo(), document->Redo(); }, 3);
}

}  // namespace

int main() {
  buildNetwork();
  rusage usage;
  // The figure is the peak of the whole process, so it has to be read before the peer mesh is
  // built.
  getrusage(RUSAGE_SELF, &usage);
  std::printf("1000 x 1000 quads take %ld MB, at most 1000\n", usage.ru_maxrss * 1024 / 1000000);
  bench::compare("1000 x 1000 quads, built and freed", 3, buildNetwork, buildPeerMesh, 3);
  compareUndo();
}
