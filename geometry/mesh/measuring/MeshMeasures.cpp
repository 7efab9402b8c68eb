// Sums over all triangles, in blocks for the threads. The blocks' results are added in order, so
// that the number of threads changes no bit.

#include "geometry/mesh/measuring/MeshMeasures.h"

#include <numeric>

#include "krLinear/operations.h"
#include "krOS/StopWatch.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

using krLinear::AffineMatrix;
using krLinear::Vector;

// Adds up what `measure` says of each triangle, in an order that does not depend on the threads.
template <class Measure>
double sumTriangles(const CompactMesh& mesh, const Measure& measure) {
  // Must not depend on the number of threads: other block borders would group the additions
  // differently and change the last bits.
  constexpr int kBlock = 10000;
  const MeshTriangle* triangles = mesh.getTriangles();
  kr::vector<double> sums(krUtil::numBlocks(mesh.getNumTriangles(), kBlock));
  krUtil::forEachBlock(mesh.getNumTriangles(), kBlock, [&](int block, int begin, int end) {
    double sum = 0;
    for (int t = begin; t < end; ++t) sum += measure(triangles[t]);
    // Each block writes only its own element, so the threads need no lock.
    sums[block] = sum;
  });
  // The 0.0 makes the sum a double; with an integer 0 every step would be cut to a whole number.
  return std::accumulate(sums.begin(), sums.end(), 0.0);
}

// Transforms the edges rather than the corners, so a far translation takes no digits away, and
// uneven scaling still counts for each triangle by its direction. Edges (1, 0, 0) and (0, 1, 0)
// under a scale of 2 have a cross product of length 4, so the area is 2 instead of 0.5.
double spaceArea(const CompactMesh& mesh, const AffineMatrix& matrix) {
  const MeshVertex* vertices = mesh.getVertices();
  return sumTriangles(mesh, [&](const MeshTriangle& t) {
    const krLinear::Point a = vertices[t[0]].asPoint();
    const Vector u = (vertices[t[1]].asPoint() - a) * matrix;
    const Vector v = (vertices[t[2]].asPoint() - a) * matrix;
    return cross(u, v).length() / 2;
  });
}

double planeArea(const CompactMesh& mesh, const MeshUV* uvs) {
  return sumTriangles(mesh, [&](const MeshTriangle& t) {
    const MeshUV a = uvs[t[0]], b = uvs[t[1]], c = uvs[t[2]];
    // The absolute value is taken for each triangle, so mirrored pieces of a layout add to the
    // area instead of cancelling others.
    return std::abs((c.v - a.v) * (b.u - a.u) - (b.v - a.v) * (c.u - a.u)) / 2.0;
  });
}

// Compares squares and takes a single root at the end. An edge between two triangles is measured
// twice, which does not change a maximum. Without triangles the result is 0.
template <class Distance2>
double longestEdge(const CompactMesh& mesh, const Distance2& distance2) {
  double longest2 = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    // The list needs elements of one type, so `distance2` has to return a double.
    longest2 = std::max({longest2, distance2(a, b), distance2(b, c), distance2(c, a)});
  }
  return std::sqrt(longest2);
}

void getCorners(const BoundingBox& box, double* min, double* max) {
  std::copy_n(box.min, 3, min);
  std::copy_n(box.max, 3, max);
}

}  // namespace

// The placement's matrix matters only for the area in space; texture areas are the same wherever
// the mesh stands. A null mesh or a channel that the mesh lacks has area 0.
float meshArea(const MeshPlacement& placement, MeshChannel channel) {
  const CompactMesh* mesh = placement.mesh;
  if (!mesh) return 0;
  if (channel == MeshChannel::kVertices) {
    return float(spaceArea(*mesh, AffineMatrix(placement.matrix)));
  }
  const MeshUV* uvs = channel == MeshChannel::kUVs   ? mesh->getUVs()
                      : channel == MeshChannel::kSTs ? mesh->getSTs()
                                                     : nullptr;
  return uvs ? float(planeArea(*mesh, uvs)) : 0;
}

float meshArea(const CompactMesh& mesh, MeshChannel channel) {
  // The placement wants a mesh that may be changed, but the area calculation only reads it.
  return meshArea(MeshPlacement{{}, const_cast<CompactMesh*>(&mesh)}, channel);
}

// Gives one fraction for each placement, in their order, also for those without a mesh. Areas 1
// and 3 become 0.25 and 0.75, and 4 is returned.
float meshArea(const kr::list<MeshPlacement>& placements, MeshChannel channel,
               kr::vector<float>& fractions) {
  fractions.clear();
  float total = 0;
  for (const MeshPlacement& placement : placements) {
    fractions.append(meshArea(placement, channel));
    total += fractions.back();
  }
  // Avoids dividing by almost nothing. `fractions` then keeps the plain areas, and the total
  // counts as 0.
  if (std::abs(total) < krLinear::epsilonTolFlt) return 0;
  for (float& fraction : fractions) fraction /= total;
  return total;
}

void meshBoundingBox(const PointMesh& mesh, BoundingBox& box) {
  meshBoundingBox(mesh, nullptr, box);
}

void meshBoundingBox(const PointMesh& mesh, const BitVector* selection, BoundingBox& box) {
  krOS::StopWatch watch;
  watch.start();
  if (selection) {
    box.setInvalid();
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      if (!selection->isBitSet(v)) continue;
      const krLinear::PointFlt p(mesh.getVertices()[v]);
      for (int i = 0; i < 3; ++i) {  // in this order, what is no number leaves the box alone
        box.min[i] = std::min(box.min[i], p[i]);
        box.max[i] = std::max(box.max[i], p[i]);
      }
    }
    // Coordinates that are no numbers can leave one axis untouched while the others are filled;
    // this makes the whole box empty again.
    if (!box.isValid()) box.setInvalid();
  } else {
    krLinear::Range3d range;
    mesh.getBoundingBox(range);
    box = range;
  }
  debugChannel().print("meshBoundingBox: %d vertices  %f s\n", mesh.getNumVertices(),
                       watch.clear());
}

void meshBoundingBox(const PointMesh& mesh, double* min, double* max) {
  BoundingBox box;
  meshBoundingBox(mesh, box);
  getCorners(box, min, max);
}

// Works in doubles throughout instead of passing through a float box. A mesh without vertices gets
// the corners of a default box.
void meshBoundingBox(const TopoMesh& mesh, double* min, double* max) {
  getCorners(BoundingBox(), min, max);
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    const krLinear::Point p = v.point();
    for (int i = 0; i < 3; ++i) {
      min[i] = std::min(min[i], p[i]);
      max[i] = std::max(max[i], p[i]);
    }
  }
}

void arrangementBoundingBox(const kr::list<MeshPlacement>& placements, BoundingBox& box) {
  krOS::StopWatch watch;
  watch.start();
  box.setInvalid();
  for (const MeshPlacement& placement : placements) {
    if (!placement.mesh) continue;
    BoundingBox meshBox;
    meshBoundingBox(*placement.mesh, meshBox);
    // Transforms the mesh's box, not its vertices. That is quick, but the result can be larger
    // than needed: a disc 1 wide, turned by 45 degrees in its plane, gets a box about 1.41 wide.
    meshBox.transform(placement.matrix);
    box.extend(meshBox);
  }
  debugChannel().print("arrangementBoundingBox: %d meshes  %f s\n", placements.size(),
                       watch.clear());
}

// Measured in the mesh's own frame; a placement's scale is not included.
double meshLongestEdge(const CompactMesh& mesh) {
  const MeshVertex* vertices = mesh.getVertices();
  return longestEdge(mesh, [=](int a, int b) {
    return krLinear::distance2(vertices[a].asPoint(), vertices[b].asPoint());
  });
}

// Expects two floats for each vertex, one after the other, so vertex 3 is read from elements 6 and
// 7.
double meshLongestEdge2D(const CompactMesh& mesh, const float* coords) {
  return longestEdge(mesh, [=](int a, int b) {
    // One operand is made a double so that the subtraction is not rounded to a float.
    const double x = double(coords[2 * a]) - coords[2 * b];
    const double y = double(coords[2 * a + 1]) - coords[2 * b + 1];
    return x * x + y * y;
  });
}

}  // namespace krGeom
