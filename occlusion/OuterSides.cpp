#include "occlusion/OuterSides.h"

#include <numeric>
#include <vector>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krOcclusion {

using krGeom::CompactMesh;
using krGeom::MeshTriangle;
using krLinear::VectorFlt;

namespace {

constexpr float kNearlyAll = 0.9f;   // vertices without a normal have no side
constexpr float kSmallHole = 0.01f;  // of a piece's area; what lies behind it is dark anyway

// Along the normal, twice as long as the area.
VectorFlt areaOf(const CompactMesh& mesh, const MeshTriangle& t) {
  const auto corner = [&](int i) { return krLinear::PointFlt(mesh.getVertices()[t[i]]); };
  return cross(corner(1) - corner(0), corner(2) - corner(0));
}

kr::Reference<CompactMesh> join(const kr::vector<kr::Reference<CompactMesh>>& patches) {
  kr::list<krGeom::MeshPlacement> placements;
  for (const auto& patch : patches) placements.append({{}, patch.get()});
  const kr::Reference<CompactMesh> joined = new CompactMesh;
  const kr::set<krString::CString> onlyVertices = {CompactMesh::VerticesName};
  meshConcatenate(*joined, placements, &onlyVertices, nullptr);
  krUtil::Progress progress;
  meshCompact(*joined, progress);
  return joined;
}

// Files have cracks and lack triangles. Each hole gets a fan from one of its vertices.
void closeSmallHoles(CompactMesh& mesh) {
  krGeom::MeshAdjTris around;
  krGeom::MeshAdjVertices neighbours;
  krGeom::MeshBoundaries holes;
  krGeom::Array<int> pieces;
  meshAdjTris(mesh, around);
  meshAdjVertices(mesh, around, neighbours);
  meshComputeBoundary(mesh, around, neighbours, holes);
  std::vector<float> areas(meshComponents(mesh, around, &pieces));
  for (const MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles()))
    areas[pieces[t[0]]] += areaOf(mesh, t).length();

  std::vector<MeshTriangle> lids;
  for (int hole = 0; hole < holes.size(); ++hole) {
    const std::span rim(holes.getStart(hole), holes.getLength(hole));
    const std::size_t numLids = lids.size();
    VectorFlt opening(0, 0, 0);
    for (std::size_t i = 2; i < rim.size(); ++i) {
      lids.push_back({{rim[0], rim[i], rim[i - 1]}});
      opening += areaOf(mesh, lids.back());
    }
    if (opening.length() > kSmallHole * areas[pieces[rim[0]]]) lids.resize(numLids);
  }
  const int numTriangles = mesh.getNumTriangles();
  mesh.resizeTriangleArray(numTriangles + int(lids.size()));
  std::ranges::copy(lids, mesh.getTriangles() + numTriangles);
}

// Where all normals of a piece point inwards, but not those of others, it may be a room in them.
void leaveHollows(const kr::vector<kr::Reference<CompactMesh>>& patches, const CompactMesh& joined,
                  const krGeom::MeshAdjTris& around) {
  krGeom::Array<int> pieces;
  std::vector<char> isOutward(meshComponents(joined, around, &pieces));
  const auto forEachCorner = [&](auto visit) {
    int next = 0;
    for (const auto& patch : patches) {
      float* const sides = patch->getAttributes(outerSideAttrName())->asFloat();
      for (const MeshTriangle& t : std::span(patch->getTriangles(), patch->getNumTriangles())) {
        const int piece = pieces[joined.getTriangles()[next++][0]];
        for (const int vertex : t.vertices) visit(sides[vertex], piece);
      }
    }
  };
  forEachCorner([&](float side, int piece) { isOutward[piece] |= side > 0; });
  if (std::ranges::find(isOutward, 1) == isOutward.end()) return;
  forEachCorner([&](float& side, int piece) { side = isOutward[piece] ? side : 0; });
}

}  // namespace

const krString::CString& outerSideAttrName() {
  static const krString::CString kName = "outerSide";
  return kName;
}

void findOuterSides(const kr::vector<kr::Reference<CompactMesh>>& patches) {
  const kr::Reference<CompactMesh> joined = join(patches);
  closeSmallHoles(*joined);
  krGeom::MeshAdjTris around;
  meshAdjTris(*joined, around);
  const krGeom::BitVector closed = meshTurnOutward(*joined, around);

  int next = 0;  // of the joined triangles, which are in the same order
  for (const auto& patch : patches) {
    std::vector<VectorFlt> outward(patch->getNumVertices(), VectorFlt(0, 0, 0));
    for (const MeshTriangle& t : std::span(patch->getTriangles(), patch->getNumTriangles())) {
      const VectorFlt area = areaOf(*joined, joined->getTriangles()[next]);
      if (closed.isBitSet(next++))
        for (const int vertex : t.vertices) outward[vertex] += area;
    }
    float* const sides = patch->allocAttributes(outerSideAttrName(), 1)->asFloat();
    for (int i = 0; i < patch->getNumVertices() && patch->getNormals(); ++i) {
      const float along = VectorFlt(patch->getNormals()[i]) * outward[i];
      sides[i] = float(along > 0) - float(along < 0);
    }
  }
  leaveHollows(patches, *joined, around);
}

float commonOuterSide(const CompactMesh& patch) {
  const krGeom::MeshAttributes& sides = *patch.getAttributes(outerSideAttrName());
  const float* const first = sides.asFloat();
  const float sum = std::accumulate(first, first + sides.getNumElements(), 0.0f);
  if (!(std::abs(sum) > kNearlyAll * sides.getNumElements())) return 0;
  return sum > 0 ? 1 : -1;
}

}  // namespace krOcclusion
