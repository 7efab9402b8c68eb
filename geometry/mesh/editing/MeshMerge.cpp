#include "geometry/mesh/editing/MeshMerge.h"

#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "krGeom/KDTree.h"
#include "krOS/StopWatch.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// The vertices that stay. Those at one place follow each other; a vertex joins one that is like it,
// or else any that no unlike vertex of its own mesh has joined.
class Corners {
 public:
  explicit Corners(const CompactMesh& mesh) : m_channels(mesh) {}

  const Array<int>& getVertices() const { return m_vertices; }

  // The number that a vertex of the given mesh gets at a place whose first one is `first`, -1 for a
  // new place.
  int add(int first, int vertex, int mesh) {
    int found = -1, last = -1;
    for (int c = first; c >= 0; last = c, c = m_corners[c].next) {
      const Corner& corner = m_corners[c];
      if (corner.mesh == mesh && !m_channels.agree(corner.newest, vertex)) continue;
      if (found < 0 || m_channels.agree(m_vertices[c], vertex)) found = c;
    }
    if (found < 0) {
      found = m_vertices.size();
      m_vertices.append(vertex);
      m_corners.append({});
      if (last >= 0) m_corners[last].next = found;
    }
    m_corners[found].mesh = mesh;
    m_corners[found].newest = vertex;
    return found;
  }

 private:
  struct Corner {
    int mesh = -1, newest = -1;  // that joined it
    int next = -1;               // at the same place
  };
  VertexChannels m_channels;
  Array<int> m_vertices;
  Array<Corner> m_corners;
};

// Visits the vertices of each mesh in a hundred passes, so that the tree grows evenly. Returns
// those that stay, in the order they are met; the remap leads from all to them.
Array<int> weld(CompactMesh& mesh, const kr::vector<int>& meshSizes, float tolerance,
                krUtil::Progress& progress, Remap& remap) {
  constexpr int kPasses = 100;
  const int n = mesh.getNumVertices();
  remap.resize(n, 0);
  Corners corners(mesh);
  Array<int> firstCorners;  // of each place
  Array<MeshVertex> points;
  KDTree tree(n);
  krOS::StopWatch watch;
  int first = 0, number = 0;
  for (const int size : meshSizes) {
    ++number;
    if (size == 0) continue;
    watch.start();
    for (int pass = 0; pass < kPasses; ++pass) {
      for (int i = pass; i < size; i += kPasses) {
        const int v = first + i;
        const BoundingBox box(krLinear::PointFlt(mesh.getVertices()[v]), tolerance);
        const int place = points.size() ? tree.search(box, &points[0].x) : -1;
        const int corner = corners.add(place < 0 ? -1 : firstCorners[place], v, number);
        remap.set(v, corner);
        if (place < 0) {
          firstCorners.append(corner);
          points.append(mesh.getVertices()[v]);
          tree.insert(points.size() - 1, &points[0].x);
        } else {
          mesh.getVertices()[v] = points[place];
        }
      }
      progress.set((first + double(size) * (pass + 1) / kPasses) / n);
    }
    debugChannel().print("    mergeVertices:  insert a src: %g s\n", watch.clear());
    first += size;
  }
  remap.setRangeSize(corners.getVertices().size());
  return corners.getVertices();
}

}  // namespace

void MeshMerge::merge(krUtil::Progress& progress) {
  debugChannel().print("MeshMerge:  %d source meshes\n", m_sources.size());
  krOS::StopWatch watch;
  watch.start();
  const int numOwnTriangles = m_destination.getNumTriangles();
  const bool isEmpty = m_destination.getNumVertices() == 0;
  kr::list<MeshPlacement> placements = m_sources;
  if (!isEmpty) placements.insert(placements.begin(), MeshPlacement{{}, &m_destination});
  kr::vector<int> sizes;
  for (const MeshPlacement& placement : placements) {
    if (placement.mesh) sizes.append(placement.mesh->getNumVertices());
  }
  kr::set<krString::CString> channels;
  m_destination.getAttributeNames(channels);
  kr::vector<bool> flips;
  testDeterminants(placements, flips);
  CompactMesh all;
  meshConcatenate(all, placements, isEmpty ? nullptr : &channels, &flips);

  Remap remap;
  const Array<int> kept = weld(all, sizes, m_tolerance, progress, remap);
  debugChannel().print("  mergeVertices: %f s\n", watch.clear());
  watch.start();

  // What the destination had comes first in the joined mesh and so keeps its numbers until now.
  BitVector& selected = all.getSelectedVertices();
  selected = m_destination.getSelectedVertices();
  if (selected.size() > 0) selected.resize(all.getNumVertices());
  gatherVertices(m_destination, all, kept.size(), kept.data());
  renumberVertices(m_destination, remap);
  const int numNew = all.getNumTriangles() - numOwnTriangles;
  MeshTriangle* added = all.getTriangles() + numOwnTriangles;
  remap(all.getTrianglesRaw() + 3L * numOwnTriangles, 3 * numNew);
  appendTriangles(m_destination, numNew, added);
  debugChannel().print("  mergeTriangles: %f s\n", watch.clear());
  MeshModification modification(&m_destination, MeshModification::kContentChanged, nullptr);
  m_destination.modified(modification);
}

}  // namespace krGeom
