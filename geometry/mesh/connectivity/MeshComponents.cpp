/*
 * Counts the connected pieces of a mesh by flooding from each element not reached so far, with an
 * explicit stack instead of recursion. The two versions for indexed meshes share countPieces,
 * which passes their expand functions a triangle, the number of the current piece and a callback
 * for neighbours. The TopoMesh version calls flood itself, since its faces are handles kept in a
 * hash set and not indices into a bit vector. Elements are marked when they go on the stack, so
 * none is stacked twice.
 */
#include "geometry/mesh/connectivity/MeshComponents.h"

#include <algorithm>

#include "kr/unordered_map.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// Reaches all that hangs together with the start. `enter` marks an element and tells whether
// that is new; `expand` calls visit for its neighbours.
template <class Element, class Enter, class Expand>
void flood(const Element& start, kr::vector<Element>& stack, const Enter& enter,
           const Expand& expand) {
  // The caller must have marked the start already. The stack comes back empty and can serve the
  // next flood.
  stack.append(start);
  while (!stack.isEmpty()) {
    const Element element = stack.back();
    stack.eraseBack();
    expand(element, [&](const Element& neighbour) {
      if (enter(neighbour)) stack.append(neighbour);
    });
  }
}

// The number of pieces; expand(triangle, piece, visit) calls visit for its neighbours.
template <class Expand>
int countPieces(int numTriangles, const Expand& expand) {
  BitVector visited(numTriangles);
  kr::vector<int> stack;
  int count = 0;
  const auto enter = [&](int t) {
    if (visited.isBitSet(t)) return false;
    visited.setBit(t);
    return true;
  };
  for (int t = 0; t < numTriangles; ++t) {
    if (!enter(t)) continue;
    // During the flood, count is still the number of finished pieces, which makes it the label of
    // this one, from 0.
    flood(t, stack, enter, [&](int i, const auto& visit) { expand(i, count, visit); });
    ++count;
  }
  return count;
}

}  // namespace

int meshComponents(const CompactMesh& mesh, const MeshAdjTris& adjacency, Array<int>* labels) {
  debugChannel().print("meshComponents(): %d triangles\n", mesh.getNumTriangles());
  krOS::StopWatch watch;
  watch.start();
  if (labels) {
    labels->resize(mesh.getNumVertices());
    std::fill(labels->begin(), labels->end(), -1);
  }
  BitVector passed(mesh.getNumVertices());
  const auto expand = [&](int t, int piece, const auto& visit) {
    for (const int v : mesh.getTriangles()[t].vertices) {
      // The first triangle at a vertex has already visited all the others there. Skipping it later
      // loses nothing and keeps the time linear, even around vertices with very many triangles.
      if (passed.isBitSet(v)) continue;
      passed.setBit(v);
      if (labels) (*labels)[v] = piece;
      std::for_each_n(adjacency.triIndices(v), adjacency.numTris(v), visit);
    }
  };
  const int count = countPieces(mesh.getNumTriangles(), expand);
  debugChannel().print("   %d components: %f s\n", count, watch.clear());
  return count;
}

int meshComponents(const CompactMesh& mesh, const MeshTriAdjTris& adjacency, Array<int>* labels) {
  if (labels) labels->resize(mesh.getNumTriangles());
  return countPieces(mesh.getNumTriangles(), [&](int t, int piece, const auto& visit) {
    // Each triangle is expanded exactly once, so the labels need no initial value here.
    if (labels) (*labels)[t] = piece;
    std::for_each_n(adjacency.triIndices(t), adjacency.numTris(t), visit);
  });
}

int meshComponents(TopoMesh& mesh) {
  kr::unordered_set<TopoMeshFace> visited;
  kr::vector<TopoMeshFace> stack;
  int count = 0;
  const auto enter = [&](TopoMeshFace face) { return visited.insert(face).second; };
  const auto expand = [](TopoMeshFace face, const auto& visit) {
    TopoMeshEdge edge = face.edge();
    do {
      // An edge on the border has no twin and leads nowhere.
      if (edge.twin()) visit(edge.twin().face());
    } while ((edge = edge.next()) != face.edge());
  };
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next()) {
    if (!enter(face)) continue;
    flood(face, stack, enter, expand);
    ++count;
  }
  return count;
}

}  // namespace krGeom
