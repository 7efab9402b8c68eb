// Triangles are dealt out by their lowest vertex and compared only within such a group, so all of
// this takes linear time.

#include "geometry/mesh/repair/MeshDuplicates.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <vector>

#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

// Compares places, not vertex numbers, so it also finds triangles whose corners are different
// vertices on one spot.
bool hasCoincidentCorners(const CompactMesh& mesh, const MeshTriangle& t) {
  const MeshVertex* v = mesh.getVertices();
  return v[t[0]] == v[t[1]] || v[t[1]] == v[t[2]] || v[t[2]] == v[t[0]];
}

// Sorting the corners makes the key independent of winding and starting corner: 7, 2, 5 and 5, 2,
// 7 both give 2, 5, 7. The triangle is compared last, so alike ones follow each other by ascending
// number.
struct Key {
  int corners[3];  // ascending
  int triangle;

  friend auto operator<=>(const Key&, const Key&) = default;
};

Array<Key> keysOf(const CompactMesh& mesh) {
  Array<Key> keys(mesh.getNumTriangles());
  for (int t = 0; t < keys.size(); ++t) {
    Key& key = keys[t];
    std::copy_n(mesh.getTriangles()[t].vertices, 3, key.corners);
    std::sort(key.corners, key.corners + 3);
    key.triangle = t;
  }
  return keys;
}

// The triangles beside one whose corners are at one place hang together by these. Before it goes,
// they become one vertex; if they differ in a channel they are a seam and stay. Two triangles that
// come to lie on each other, back to back, are a fold that has closed, and both go as well.
void joinCorners(CompactMesh& mesh, const kr::vector<int>& coincident, BitVector& gone) {
  const VertexChannels channels(mesh);
  // Serves as a forest: each vertex leads to a lower one it was joined to, or to itself if it is
  // the one that stays.
  Remap joined(mesh.getNumVertices(), mesh.getNumVertices());
  joined.setSequential();
  const auto find = [&](int v) {
    while (joined(v) != v) v = joined(v);
    return v;
  };
  BitVector isJoined(mesh.getNumVertices());
  for (const int t : coincident) {
    const MeshTriangle& triangle = mesh.getTriangles()[t];
    for (int i = 0; i < 3; ++i) {
      // The braces matter: that form of std::minmax returns values, while the one with two
      // arguments would return references to temporaries. Linking the higher to the lower keeps
      // `find` from running in circles.
      const auto [a, b] = std::minmax({find(triangle[i]), find(triangle[nextCorner(i)])});
      if (a == b || mesh.getVertices()[a] != mesh.getVertices()[b] || !channels.agree(a, b))
        continue;
      joined.set(b, a);
      // If `a` is itself joined to a lower one later, that one is marked in turn, so the vertex
      // that stays in the end has its bit set.
      isJoined.setBit(a);
    }
  }
  // Shortens the chains, as renumbering takes a single step: with 5 to 3 and 3 to 1, vertex 5 now
  // leads to 1.
  for (int v = 0; v < mesh.getNumVertices(); ++v) joined.set(v, find(v));
  // Taken before renumbering, to tell triangles that come to lie on each other from those that
  // already did.
  const Array<Key> before = keysOf(mesh);
  renumberVertices(mesh, joined);

  std::vector<Key> beside;
  for (const Key& key : keysOf(mesh)) {
    const auto isAtJoined = [&](int v) { return isJoined.isBitSet(v); };
    if (!gone.isBitSet(key.triangle) && std::ranges::any_of(key.corners, isAtJoined))
      beside.push_back(key);
  }
  std::ranges::sort(beside);
  // With the corners in ascending order there are just two ways to be wound: from the first to the
  // second, or back. Two that differ in this lie back to back.
  const auto runsForward = [&](const Key& key) {
    return findDirectedEdge(mesh.getTriangles()[key.triangle], key.corners[0], key.corners[1]) >= 0;
  };
  for (std::size_t i = 1; i < beside.size(); ++i) {
    const Key &a = beside[i - 1], &b = beside[i];
    // A pair that had the same corners before the join is not a fold that has closed, and is left
    // alone here.
    if (std::ranges::equal(a.corners, b.corners) && runsForward(a) != runsForward(b) &&
        !std::ranges::equal(before[a.triangle].corners, before[b.triangle].corners)) {
      gone.setBit(a.triangle);
      gone.setBit(b.triangle);
    }
  }
}

}  // namespace

// Triangles with the same lowest vertex are few: only they have to be compared.
Array<int> meshNextAlike(const CompactMesh& mesh) {
  // The result holds rings: following `next` from a triangle leads through all with the same
  // corners and back to it. One without a double leads to itself.
  const Array<Key> keys = keysOf(mesh);
  Array<Key> sorted(keys.size());
  Array<int> ends(mesh.getNumVertices() + 1), next(keys.size());
  for (const Key& key : keys) ++ends[key.corners[0] + 1];
  // The sums are first the starts of the groups; dealing out moves each to its end. Groups of 2, 0
  // and 3 give 0, 2, 2, 5 before and 2, 2, 5, 5 after, so a group begins where the one before it
  // ends.
  for (int v = 0; v + 1 < ends.size(); ++v) ends[v + 1] += ends[v];
  for (const Key& key : keys) sorted[ends[key.corners[0]]++] = key;

  std::iota(next.begin(), next.end(), 0);
  for (int v = 0, begin = 0; v < mesh.getNumVertices(); begin = ends[v++]) {
    std::sort(sorted.begin() + begin, sorted.begin() + ends[v]);
    for (int i = begin + 1; i < ends[v]; ++i) {
      if (std::equal(sorted[i].corners, sorted[i].corners + 3, sorted[i - 1].corners))
        std::swap(next[sorted[i].triangle], next[sorted[i - 1].triangle]);
    }
  }
  return next;
}

void MeshDuplicateTrisResult::getBadTriangles(const CompactMesh&, kr::vector<int>& out) const {
  out = duplicates;
  out.append(repeatedVertices);
  out.append(coincidentCorners);
  // A triangle can be a duplicate and degenerate as well, so it may be there twice. std::unique
  // only drops equal neighbours, hence the sorting.
  std::sort(out.begin(), out.end());
  out.erase(std::unique(out.begin(), out.end()), out.end());
}

bool meshDuplicateTris(const CompactMesh& mesh, MeshDuplicateTrisResult& result) {
  krOS::StopWatch watch;
  watch.start();
  result = {};
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& triangle = mesh.getTriangles()[t];
    // Asked first, because a repeated vertex also has coincident corners. Such a triangle has its
    // corners joined already.
    if (repeatsVertex(triangle))
      result.repeatedVertices.append(t);
    else if (hasCoincidentCorners(mesh, triangle))
      result.coincidentCorners.append(t);
  }
  const Array<int> next = meshNextAlike(mesh);
  for (int t = 0; t < next.size(); ++t) {
    // Lists all of a ring but its lowest: of 3, 5 and 8, triangle 3 gives 5, 5 gives 8, and 8
    // leads back to 3 and gives nothing. So the lowest remains.
    if (next[t] > t) result.duplicates.append(next[t]);
  }
  debugChannel().print("meshDuplicateTris:  verts(%d) tris(%d) dup(%d) degenerate(%d) %f s\n",
                       mesh.getNumVertices(), mesh.getNumTriangles(), result.duplicates.size(),
                       result.repeatedVertices.size() + result.coincidentCorners.size(),
                       watch.stop());
  return bool(result);
}

void meshRemoveDuplicateTris(CompactMesh& mesh, const MeshAdjTris&,
                             const MeshDuplicateTrisResult& result) {
  if (!result) return;
  debugChannel().print("krGeom::meshRemoveDuplicateTris\n");
  debugChannel().print("           vertices(%d) triangles(%d)\n", mesh.getNumVertices(),
                       mesh.getNumTriangles());
  krOS::StopWatch watch;
  watch.start();
  kr::vector<int> bad;
  result.getBadTriangles(mesh, bad);
  debugChannel().print("  selected %d duplicate/degenerate tris: %f s\n", bad.size(),
                       watch.clear());
  // No triangle is removed before the last step, so these numbers hold while further bits are set.
  BitVector triangles(mesh.getNumTriangles()), vertices(mesh.getNumVertices());
  for (const int t : bad) triangles.setBit(t);
  const auto markCorners = [&] {
    for (int t = 0; t < triangles.size(); ++t) {
      if (!triangles.isBitSet(t)) continue;
      for (const int v : mesh.getTriangles()[t].vertices) vertices.setBit(v);
    }
  };
  // Has to come before the join: after it, no triangle names the vertices that were joined to
  // others, and they would go unmarked.
  markCorners();
  if (!result.coincidentCorners.isEmpty()) {
    joinCorners(mesh, result.coincidentCorners, triangles);
    // Once more, for the triangles of closed folds and for corners that have new numbers.
    markCorners();
  }
  MeshDeleteSelected{mesh}(triangles, vertices);
}

void meshRemoveDuplicateTris(CompactMesh& mesh, const MeshAdjTris& adjacency) {
  MeshDuplicateTrisResult result;
  if (meshDuplicateTris(mesh, result)) meshRemoveDuplicateTris(mesh, adjacency, result);
}

// Numbers vertices in the order in which strips, then fans, use them, and copies one again when
// its newest copy lies more than `n` back. Indices thus stay close to the newest vertex, at the
// price of more vertices. Those that nothing uses are left out.
void meshRemapStripsAndFans(CompactMesh& mesh, int n) {
  if (mesh.getNumTriStripPoints() == 0 && mesh.getNumTriFanPoints() == 0) return;
  krOS::StopWatch watch;
  watch.start();
  const int numOld = mesh.getNumVertices();
  Array<int> used;        // old numbers of the new vertices
  Remap last(numOld, 0);  // the newest copy of each old one
  const auto renumber = [&](MeshSequence& runs) {
    for (int i = 0; i < runs.numIndices(); ++i) {
      int& vertex = runs.indices()[i];
      // With n = 4 and ten vertices so far, copies 6 to 9 are still taken, while copy 5 is too far
      // back and the vertex is added again as 10.
      if (last(vertex) < 0 || last(vertex) < used.size() - n) {
        last.set(vertex, used.size());
        used.append(vertex);
      }
      vertex = last(vertex);
    }
  };
  renumber(mesh.getTriStrips());
  renumber(mesh.getTriFans());
  // Lines and polygons take the newest copy, whatever its distance, and add a vertex only if it
  // has none yet.
  const auto keep = [&](const int* vertices, int count) {
    for (const int vertex : std::span(vertices, count)) {
      if (last(vertex) >= 0) continue;
      last.set(vertex, used.size());
      used.append(vertex);
    }
  };
  keep(mesh.getLinesRaw(), 2 * mesh.getNumLines());
  keep(mesh.getLineStripPoints(), mesh.getNumLineStripPoints());
  keep(mesh.getPolyPoints(), mesh.getNumPolyPoints());
  // Strips and fans have their new numbers already. They are set aside so that renumberVertices
  // doesn't map them a second time.
  MeshSequence strips, fans;
  strips.swap(mesh.getTriStrips());
  fans.swap(mesh.getTriFans());
  mesh.deleteTriangles();
  renumberVertices(mesh, last);
  // Comes after renumbering, and puts the old vertex used[i] at place i, as often as it was
  // copied.
  gatherVertices(mesh, mesh, used.size(), used.data());
  strips.swap(mesh.getTriStrips());
  fans.swap(mesh.getTriFans());
  MeshSequence polygons;  // which show the same surface once more
  polygons.swap(mesh.getPolys());
  mesh.fullyPopulateTriangleArray();
  polygons.swap(mesh.getPolys());

  // No remap is passed on here, as one old vertex may have become several.
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  modification.stripsAndFansModified();
  for (int i = 1; const MeshAttributes* channel = mesh.getAttributes(i); ++i) {
    modification.vertexAttribsModified(channel->getName());
  }
  mesh.modified(modification);
  debugChannel().print("meshRemapStripsAndFans: vertex increased %f, %f s\n",
                       double(mesh.getNumVertices()) / numOld, watch.stop());
}

}  // namespace krGeom
