/*
 * Copies parts of a mesh into new meshes: a subset of vertices and triangles with their channels,
 * or line strips and curves as positions and lines. Subsets and strips are renumbered by a table
 * from old to new vertices, in which -1 stands for one that isn't taken. Points of a curve lie
 * anywhere on triangles, so each becomes a vertex of its own. A strip can be turned into such a
 * curve, too.
 */
#include "geometry/mesh/editing/MeshExtract.h"

#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// Needs the strips in the numbers of `mesh` already. A strip of n points gives n - 1 lines, and
// one more back to its start if closed: 3 points make 2 or 3.
void makeLines(CompactMesh& mesh, bool closed) {
  const MeshSequence& strips = mesh.getLineStrips();
  Array<MeshLine> lines;
  for (int i = 0; i < strips.size(); ++i) {
    const int* s = strips.start(i);
    const int length = strips.lengths()[i];
    for (int k = 1; k < length; ++k) lines.append({{s[k - 1], s[k]}});
    if (closed && length > 0) lines.append({{s[length - 1], s[0]}});
  }
  mesh.resizeLineArray(lines.size());
  std::copy(lines.begin(), lines.end(), mesh.getLines());
}

// The strips without numbers that are no vertex's.
MeshSequence dropUnknown(MeshSequence strips, int numVertices) {
  const int* from = strips.indices();
  int* to = strips.indices();
  for (int i = 0; i < strips.size(); ++i) {
    // Read before the length is overwritten, as the next strip starts here. With 6 vertices, {-1,
    // 2, 6}, {99}, {4, 5} get the lengths 1, 0, 2; emptied strips stay, so strip numbers still
    // fit.
    const int* end = from + strips.lengths()[i];
    int* first = to;
    to = std::copy_if(from, end, to, [=](int v) { return v >= 0 && v < numVertices; });
    strips.lengths()[i] = int(to - first);
    from = end;
  }
  strips.resize(int(to - strips.indices()), strips.size());
  return strips;
}

}  // namespace

void meshExtract(CompactMesh& out, const CompactMesh& mesh, const MeshSubset& subset) {
  Remap places(mesh.getNumVertices(), subset.getNumVertices());
  meshExtract(out, mesh, subset, places);
}

// `places` must send every vertex to -1 at the start and does so again at the end, so a caller can
// use one table for many subsets. Only the entries of the subset are set and reset.
void meshExtract(CompactMesh& out, const CompactMesh& mesh, const MeshSubset& subset,
                 Remap& places) {
  debugChannel().print("MeshExtract:  extracting %d(%d) vertices, %d(%d) triangles\n",
                       subset.getNumVertices(), mesh.getNumVertices(), subset.getNumTriangles(),
                       mesh.getNumTriangles());
  krOS::StopWatch watch;
  watch.start();
  // Built aside and swapped in at the end, so `out` may be `mesh` itself.
  CompactMesh result;
  gatherVertices(result, mesh, subset.getNumVertices(), subset.getVertices());
  BitVector().swap(result.getSelectedVertices());
  for (int k = 0; k < subset.getNumVertices(); ++k) places.set(subset.getVertices()[k], k);

  const MeshNormal* normals = mesh.getTriangleNormals();
  if (normals) result.allocTriangleNormalArray();
  result.resizeTriangleArray(subset.getNumTriangles());
  int kept = 0;
  for (int k = 0; k < subset.getNumTriangles(); ++k) {
    const int t = subset.getTriangles()[k];
    MeshTriangle triangle = mesh.getTriangles()[t];
    places(triangle.vertices, 3);
    // A corner outside the subset has become -1; such a triangle is left out, and later ones close
    // up together with their normals.
    if (cornerOf(triangle, -1) >= 0) continue;
    if (normals) result.getTriangleNormals()[kept] = normals[t];
    result.getTriangles()[kept++] = triangle;
  }
  result.resizeTriangleArray(kept);
  for (int k = 0; k < subset.getNumVertices(); ++k) places.set(subset.getVertices()[k], -1);
  out.swap(result);

  MeshModification modification(&out, MeshModification::kContentChanged, nullptr);
  for (int i = 1; const MeshAttributes* channel = out.getAttributes(i); ++i) {
    modification.vertexAttribsModified(channel->getName());
  }
  out.modified(modification);
  debugChannel().print("  copied triangles: %f s\n", watch.clear());
}

void meshExtract(CompactMesh& out, const CompactMesh& mesh) {
  meshExtract(out, mesh, *meshSelectedSubset(mesh));
}

kr::Reference<CompactMesh> meshExtractLine(const CompactMesh& mesh, const MeshSequence& strips,
                                           int strip, bool closed) {
  // Stays empty for a strip number out of range, which then gives a mesh without vertices.
  MeshSequence one;
  if (strip >= 0 && strip < strips.size()) {
    one.resize(strips.lengths()[strip], 1);
    one.lengths()[0] = strips.lengths()[strip];
    std::copy_n(strips.start(strip), one.numIndices(), one.indices());
  }
  return meshExtractLines(mesh, one, closed);
}

// The vertices come in the order in which the strips name them.
kr::Reference<CompactMesh> meshExtractLines(const CompactMesh& mesh, const MeshSequence& allStrips,
                                            bool closed) {
  const MeshSequence strips = dropUnknown(allStrips, mesh.getNumVertices());
  Remap vertices(mesh.getNumVertices(), 0);
  Array<MeshVertex> used;
  for (int i = 0; i < strips.numIndices(); ++i) {
    const int v = strips.indices()[i];
    // A vertex named again keeps its first place, so strips that meet share it: {5, 3, 1}, {1, 0}
    // gives 4 vertices, not 5.
    if (vertices(v) >= 0) continue;
    vertices.set(v, used.size());
    used.append(mesh.getVertices()[v]);
  }
  kr::Reference<CompactMesh> result(
      new CompactMesh(used.size(), used.data(), nullptr, nullptr, nullptr));
  result->getLineStrips() = strips;
  // The copied strips still hold old numbers, and makeLines needs the new ones.
  vertices(result->getLineStripPoints(), result->getNumLineStripPoints());
  makeLines(*result, closed);
  return result;
}

kr::Reference<CompactMesh> meshExtractLine(const CompactMesh& mesh, const MeshCurve& curve) {
  kr::Reference<CompactMesh> result(new CompactMesh);
  const int n = curve.size();
  if (n == 0) return result;
  result->resizeVertexArray(n);
  result->resizeLineStripArrays(n, 1);
  result->getLineStripLengths()[0] = n;
  for (int k = 0; k < n; ++k) {
    // A point may lie inside a triangle, so its position is computed rather than copied from a
    // vertex.
    const krLinear::Point p = curve[k].evaluate(mesh.getVertices(), mesh.getTriangles());
    result->getVertices()[k].set(p.x, p.y, p.z);
    result->getLineStripPoints()[k] = k;
  }
  makeLines(*result, curve.isClosed());
  return result;
}

kr::Reference<MeshCurve> meshConvertLine(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                         const MeshSequence& strips, int strip) {
  std::deque<MeshCoord> points;
  const int length = strip >= 0 && strip < strips.size() ? strips.lengths()[strip] : 0;
  for (int k = 0; k < length; ++k) {
    const int v = strips.start(strip)[k];
    // A curve point needs a triangle to lie in, so vertices without one are skipped like unknown
    // numbers.
    if (v < 0 || v >= mesh.getNumVertices() || adjacency.numTris(v) == 0) continue;
    MeshCoord coord;
    coord.triangle = adjacency.triIndices(v)[0];
    // Weight 1 on this corner puts the point on the vertex itself, so any of its triangles will
    // do.
    coord.w[cornerOf(mesh.getTriangles()[coord.triangle], v)] = 1;
    points.push_back(coord);
  }
  // The curve is closed in any case: its last point connects to its first.
  return new MeshCurve(points, true);
}

}  // namespace krGeom
