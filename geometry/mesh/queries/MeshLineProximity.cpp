/*
 * Finds the lines near a vertex by visiting the octree leaves that a box around it meets and
 * measuring each line there at most once. One class does this for every vertex that lines use and
 * stores the outcome as sets, from which it can then compare strips. The other answers single
 * queries and keeps the working memory in a context, so threads with a context each don't disturb
 * one another. Both rely on the same finder and so on the same test.
 */
#include "geometry/mesh/queries/MeshLineProximity.h"

#include "geometry/mesh/elements/VisitMarks.h"
#include "geometry/space/OctreeIterators.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

// Finds the close lines of one vertex after the other.
class LineFinder {
 public:
  LineFinder(const CompactMesh& mesh, const Octree& octree, const OctreeLines& lines)
      : m_mesh(mesh), m_lines(lines), m_leaf(octree), m_seen(mesh.getNumLines()) {}

  // The returned list is overwritten by the next call, so it has to be read before that.
  const Array<int>& find(int vertex, float distance) {
    m_found.resize(0);
    m_seen.clear();
    const krLinear::PointFlt p(m_mesh.getVertices()[vertex]);
    const BoundingBox box(p, distance);
    for (m_leaf.reset(box); m_leaf.valid(); m_leaf.next()) {
      const int voxel = m_leaf.get().voxel();
      const int* lines = m_lines.firstLine(voxel);
      for (int i = 0; i < m_lines.numLines(voxel); ++i) {
        // Marking comes first, so a line that lies in several leaves is measured and reported only
        // once, even if it was rejected.
        if (m_seen.mark(lines[i]) && isClose(vertex, lines[i], box, distance)) {
          m_found.append(lines[i]);
        }
      }
    }
    return m_found;
  }

 private:
  bool isClose(int vertex, int line, const BoundingBox& box, float distance) const {
    const auto [a, b] = m_mesh.getLines()[line].vertices;
    // A line that ends at the vertex has distance zero and would otherwise be found every time.
    if (a == vertex || b == vertex) return false;
    const MeshVertex* vertices = m_mesh.getVertices();
    BoundingBox ends{krLinear::PointFlt(vertices[a])};
    ends.extend(krLinear::PointFlt(vertices[b]));
    if (!ends.intersects(box)) return false;
    const krLinear::Point p = vertices[vertex].asPoint();
    const krLinear::ParamLine segment(vertices[a].asPoint(), vertices[b].asPoint());
    // Bounding the projection to 0 and 1 measures to the segment, not to the endless line. A line
    // at exactly the distance doesn't count.
    return krLinear::distance2(p, segment.projectBounded(p, 0, 1)) < distance * distance;
  }

  const CompactMesh& m_mesh;
  const OctreeLines& m_lines;
  OctreeBBoxIntersectIt m_leaf;
  VisitMarks m_seen;
  Array<int> m_found;
};

}  // namespace

void MeshLineProximity::compute(double distance) {
  LineFinder finder(*m_mesh, *m_octree, *m_lines);
  BitVector done(m_mesh->getNumVertices());
  Array<int> pairs;
  for (int i = 0; i < m_mesh->getNumLines(); ++i) {
    for (const int vertex : m_mesh->getLines()[i].vertices) {
      // Neighbouring lines of a strip share a vertex, whose pairs would otherwise be added twice.
      if (done.isBitSet(vertex)) continue;
      done.setBit(vertex);
      for (const int line : finder.find(vertex, float(distance))) {
        pairs.append(vertex);
        pairs.append(line);
      }
    }
  }
  m_close.assignFromPairs(m_mesh->getNumVertices(), pairs.size() / 2, pairs.data());
}

bool MeshLineProximity::checkLineStripsClose(int a, int b) const {
  // Both directions are needed: a short strip beside a long one is close to it everywhere, but not
  // the other way round.
  return checkClose(a, b) && checkClose(b, a);
}

// Every vertex of b has a close line that begins on a.
bool MeshLineProximity::checkClose(int a, int b) const {
  // Reads the sets that compute() fills, so that has to run before. A strip b without vertices
  // passes.
  const MeshSequence& strips = m_mesh->getLineStrips();
  BitVector onA(m_mesh->getNumVertices());
  for (int k = 0; k < strips.lengths()[a]; ++k) onA.setBit(strips.start(a)[k]);
  const auto hasCloseLine = [&](int vertex) {
    const int* lines = lineIndices(vertex);
    return std::any_of(lines, lines + numLines(vertex),
                       [&](int line) { return onA.isBitSet(m_mesh->getLines()[line][0]); });
  };
  return std::all_of(strips.start(b), strips.start(b) + strips.lengths()[b], hasCloseLine);
}

struct MeshLineProximity2::Context::Impl {
  LineFinder finder;
};

MeshLineProximity2::Context::Context(std::unique_ptr<Impl> impl) : m_impl(std::move(impl)) {}
// Defined here because the unique_ptr can only delete Impl where that type is complete.
MeshLineProximity2::Context::~Context() = default;

// Only stores the distance; the searching happens in each query.
void MeshLineProximity2::Alg::compute(float distance) { m_distance = distance; }

kr::Reference<MeshLineProximity2::Context> MeshLineProximity2::Alg::allocContext() const {
  return new Context(
      std::unique_ptr<Context::Impl>(new Context::Impl{LineFinder(*m_mesh, *m_octree, *m_lines)}));
}

int MeshLineProximity2::Alg::getCloseLines(Context& context, int vertex, const int*& lines) const {
  const Array<int>& found = context.m_impl->finder.find(vertex, m_distance);
  lines = found.data();
  return found.size();
}

}  // namespace krGeom
