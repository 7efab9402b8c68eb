// Vertices are sorted by their place, first by x in three passes over its bits, which takes linear
// time, and then among equal x alone. Equal ones then follow each other.

#include "geometry/mesh/repair/MeshCompact.h"

#include <algorithm>

#include "geometry/mesh/elements/MeshChannels.h"
#include "krOS/StopWatch.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// Compares floats exactly: 0 and -0 are equal, while NaN equals nothing, itself included, so a
// vertex with a NaN in it is not merged.
class DefaultMeshVertexEqualityChecker : public IMeshVertexEqualityChecker {
 public:
  bool equal(const float* a, const float* b) override {
    return a[0] == b[0] && a[1] == b[1] && a[2] == b[2];
  }
};

// The coordinates are kept as the unsigned numbers from orderOf. Integers give NaN a place in the
// order too, whereas < on floats would then be no ordering that std::sort may be given.
struct Place {
  unsigned x, y, z;
  int vertex;
};

// Sorts by x, eleven bits at a time.
void sortByX(Array<Place>& places) {
  // Three passes with shifts 0, 11 and 22 cover all 32 bits; the last one sees only ten. The low
  // bits have to go first, as each later pass outranks the earlier ones.
  constexpr int kBits = 11, kBuckets = 1 << kBits;
  Array<Place> sorted(places.size());
  for (int shift = 0; shift < 32; shift += kBits) {
    const auto bucketOf = [&](const Place& p) { return int(p.x >> shift & (kBuckets - 1)); };
    // Counts are stored one bucket further on, so that their sums are the starts: 2, 0 and 3
    // places give 0, 2, 2, 5.
    Array<int> starts(kBuckets + 1);
    for (const Place& p : places) ++starts[bucketOf(p) + 1];
    for (int i = 0; i < kBuckets; ++i) starts[i + 1] += starts[i];
    // Going forward keeps places with equal bits in the order of the pass before, without which
    // the passes would undo each other.
    for (const Place& p : places) sorted[starts[bucketOf(p)]++] = p;
    places.swap(sorted);
  }
}

// Few vertices have the same x, or at least far from all.
Array<Place> sortVertices(const CompactMesh& mesh, const VertexChannels& channels) {
  Array<Place> places(mesh.getNumVertices());
  for (int v = 0; v < places.size(); ++v) {
    const MeshVertex& p = mesh.getVertices()[v];
    places[v] = {orderOf(p.x), orderOf(p.y), orderOf(p.z), v};
  }
  sortByX(places);
  const auto less = [&](const Place& a, const Place& b) {
    if (a.y != b.y) return a.y < b.y;
    if (a.z != b.z) return a.z < b.z;
    // Channels come before the vertex number, so that those that agree also follow each other at
    // one place. The number makes the order total and the result repeatable.
    const int difference = channels.compare(a.vertex, b.vertex);
    return difference ? difference < 0 : a.vertex < b.vertex;
  };
  for (Place *begin = places.begin(), *end; begin != places.end(); begin = end) {
    end = std::find_if(begin, places.end(), [&](const Place& p) { return p.x != begin->x; });
    std::sort(begin, end, less);
  }
  return places;
}

}  // namespace

// Up to the early return the mesh is only read. Sorting counts for 0.8 of the progress, the rest
// for 0.2.
void meshCompact(CompactMesh& mesh, krUtil::Progress& progress, Remap& remap,
                 IMeshVertexEqualityChecker& checker) {
  const int n = mesh.getNumVertices();
  debugChannel().print("meshCompact: %d vertices, %d triangles\n", n, mesh.getNumTriangles());
  krOS::StopWatch watch;
  watch.start();
  remap.resize(n, n);
  const auto printTime = [&](const char* message) {
    debugChannel().print(message, watch.clear());
    watch.start();
  };

  krUtil::Progress phase;
  progress.subPhase(0.8, phase);
  const VertexChannels channels(mesh);
  const Array<Place> order = sortVertices(mesh, channels);
  printTime("  sorted vertices: %f s\n");

  progress.subPhase(0.2, phase);
  const float* vertices = mesh.getVerticesRaw();
  int numDistinct = 0;
  // `first` is the vertex that opened the current group, or -1 before there is one. Later ones are
  // compared with it and not with their predecessor, so a checker with a tolerance can't creep
  // along a chain.
  for (int first = -1; const Place& place : order) {  // of those that are equal
    const int v = place.vertex;
    const bool isNew = first < 0 || !checker.equal(vertices + 3L * first, vertices + 3L * v) ||
                       !channels.agree(first, v);
    if (isNew) {
      first = v;
      ++numDistinct;
    }
    // Groups are numbered as they come in the sorted order, which is why the merged vertices
    // ascend.
    remap.set(v, numDistinct - 1);
  }
  printTime("  initialized remap: %f s\n");
  // Without this return a mesh with nothing to merge would still be put in sorted order. Its
  // vertices stay where they are, and no message is sent.
  if (numDistinct == n) return remap.setSequential();
  remap.setRangeSize(numDistinct);

  moveVertices(mesh, remap);
  printTime("  remapped vertices: %f s\n");
  renumberVertices(mesh, remap);
  const MeshRemap meshRemap(&remap, nullptr);
  MeshModification modification(&mesh, MeshModification::kContentChanged, &meshRemap);
  for (int i = 1; const MeshAttributes* channel = mesh.getAttributes(i); ++i) {
    modification.vertexAttribsModified(channel->getName());
  }
  if (mesh.getNumTriStrips() || mesh.getNumTriFans()) modification.stripsAndFansModified();
  modification.triangleNormalsValid();
  // Sent last, when vertices and triangles fit together again; the message carries the remap from
  // old to new numbers.
  mesh.modified(modification);
  printTime("  remapped triangles: %f s\n");
}

void meshCompact(CompactMesh& mesh, krUtil::Progress& progress, Remap& remap) {
  DefaultMeshVertexEqualityChecker checker;
  meshCompact(mesh, progress, remap, checker);
}

void meshCompact(CompactMesh& mesh, krUtil::Progress& progress) {
  Remap remap;
  meshCompact(mesh, progress, remap);
}

}  // namespace krGeom
