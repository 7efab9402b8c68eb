#include "geometry/mesh/repair/MeshStitch.h"

#include <cmath>

#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/mesh/repair/MeshLineTopology.h"
#include "geometry/topo/MeshModifyRep.h"
#include "geometry/topo/MeshStitchSeam.h"

namespace krGeom {
namespace {

using krLinear::Point;
using Edge = kr::Reference<MeshLineTopology::Edge>;

// The point weight * P(edge) + (1 - weight) * P(edge + 1) of a boundary.
struct Sample {
  int boundary, edge;
  double weight;
};

int vertexAt(const MeshBoundaries& boundaries, int boundary, int k) {
  return boundaries.getStart(boundary)[k % boundaries.getLength(boundary)];
}

// Boundaries as closed lines with points five times as close as the tolerance.
class SampledBoundaries {
 public:
  SampledBoundaries(const CompactMesh& mesh, const MeshBoundaries& boundaries)
      : m_mesh(mesh), m_boundaries(boundaries) {}

  // False when there is nothing to compare, or far too much.
  bool sample(const Array<int>& selected, double tolerance) {
    constexpr int kFewest = 10, kMost = 10'000'000;
    for (const int b : selected) {
      const int first = m_samples.size();
      for (int k = 0; k < m_boundaries.getLength(b); ++k) {
        const double count =
            std::floor((end(b, k + 1) - end(b, k)).length() / (tolerance / 5) + 0.5);
        if (!(m_samples.size() + count <= kMost)) return false;
        const int n = std::max(int(count), 2);
        for (int j = 0; j < n; ++j) m_samples.append({b, k, 1 - double(j) / n});
      }
      if (m_samples.size() - first < kFewest)
        m_samples.resize(first);
      else
        m_starts.append(first);
    }
    return m_starts.size() >= 2;
  }

  CompactMesh makeLines() const {
    CompactMesh lines;
    const int n = m_samples.size();
    lines.resizeVertexArray(n);
    lines.resizeLineArray(n);
    lines.resizeLineStripArrays(n, m_starts.size());
    for (int line = 0; line < m_starts.size(); ++line) {
      const int first = m_starts[line], next = line + 1 < m_starts.size() ? m_starts[line + 1] : n;
      lines.getLineStripLengths()[line] = next - first;
      for (int i = first; i < next; ++i) {
        const Point p = pointOf(m_samples[i]);
        lines.getVertices()[i].set(p.x, p.y, p.z);
        lines.getLines()[i] = {{i, i + 1 < next ? i + 1 : first}};
        lines.getLineStripPoints()[i] = i;
      }
    }
    return lines;
  }

  const Sample& at(const MeshLineTopology::Point& p) const {
    return m_samples[m_starts[p.boundary] + p.index];
  }
  int numLines() const { return m_starts.size(); }
  int boundaryOf(int line) const { return m_samples[m_starts[line]].boundary; }

 private:
  Point end(int boundary, int k) const {
    return m_mesh.getVertices()[vertexAt(m_boundaries, boundary, k)].asPoint();
  }
  Point pointOf(const Sample& s) const {
    const Point a = end(s.boundary, s.edge), b = end(s.boundary, s.edge + 1);
    return b + (a - b) * s.weight;
  }

  const CompactMesh& m_mesh;
  const MeshBoundaries& m_boundaries;
  Array<Sample> m_samples;
  Array<int> m_starts;  // of each line
};

void tieLinesOfEachPiece(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                         const MeshBoundaries& boundaries, const SampledBoundaries& samples,
                         MeshLineTopology::TopologyAlg& topology) {
  Array<int> pieceOfVertex;
  kr::vector<int> firstLines(meshComponents(mesh, adjacency, &pieceOfVertex), -1);
  for (int line = 0; line < samples.numLines(); ++line) {
    int& first = firstLines[pieceOfVertex[vertexAt(boundaries, samples.boundaryOf(line), 0)]];
    if (first < 0)
      first = line;
    else
      topology.tieTogether(first, line);
  }
}

// Turns the pieces with these boundaries. The mesh's selections stay.
void reversePieces(CompactMesh& mesh, const MeshAdjTris& adjacency,
                   const MeshBoundaries& boundaries, const SampledBoundaries& samples,
                   const BitVector& lines) {
  BitVector triangles, vertices;
  MeshSelect select(mesh, adjacency, triangles, vertices);
  for (int line = 0; line < lines.size(); ++line) {
    if (!lines.isBitSet(line)) continue;
    select.getSelectedTriangles().setBit(
        *adjacency.triIndices(vertexAt(boundaries, samples.boundaryOf(line), 0)));
  }
  select.selectTrianglesRecursive(false);
  triangles.swap(mesh.getSelectedTriangles());
  meshReverseSelectedWinding(mesh);
  triangles.swap(mesh.getSelectedTriangles());
}

BitVector verticesOf(const CompactMesh& mesh, const MeshBoundaries& boundaries,
                     const Array<int>& selected) {
  BitVector vertices(mesh.getNumVertices());
  for (const int b : selected) {
    std::for_each(boundaries.getStart(b), boundaries.getEnd(b), [&](int v) { vertices.setBit(v); });
  }
  return vertices;
}

Array<int> boundariesOf(const MeshBoundaries& boundaries, const BitVector& vertices) {
  Array<int> selected;
  for (int b = 0; b < boundaries.size(); ++b) {
    const auto isSelected = [&](int v) { return vertices.isBitSet(v); };
    if (std::all_of(boundaries.getStart(b), boundaries.getEnd(b), isSelected)) selected.append(b);
  }
  return selected;
}

// Stitches the edges of a line topology in a half-edge mesh of the surroundings.
class Stitcher {
 public:
  Stitcher(CompactMesh& mesh, const MeshAdjTris& adjacency, const MeshBoundaries& boundaries,
           const SampledBoundaries& samples)
      : m_mesh(mesh), m_boundaries(boundaries), m_samples(samples) {
    BitVector triangles, vertices(mesh.getNumVertices());
    for (int b = 0; b < boundaries.size(); ++b) {
      for (const int* v = boundaries.getStart(b); v != boundaries.getEnd(b); ++v) {
        vertices.setBit(*v);
      }
    }
    MeshSelect select(mesh, adjacency, triangles, vertices);
    for (int ring = 0; ring < 2; ++ring) {
      select.selectAllTrianglesFromVertices();
      select.selectVerticesFromTriangles();
    }
    m_editor = std::make_unique<MeshModifyRep>(mesh, triangles, vertices, adjacency);
    m_topoMesh = &m_editor->extract();
  }

  bool stitch(MeshLineTopology::TopologyAlg& topology, double matchTolerance,
              double seamTolerance) {
    kr::vector<Edge> edges;
    for (MeshLineTopology::EdgeIterator it(topology); it.valid(); it.next()) {
      edges.append(it.getEdge());
    }
    if (edges.isEmpty()) return false;
    placeEnds(edges);
    // Where several seams meet, their ends lie up to a tolerance beyond what was matched.
    MeshStitchSeam seam(*m_topoMesh, 2 * matchTolerance);
    seam.addCallback(new krRTB::FunctionArgMember<TopoMeshVertex, MeshModifyRep>(
                         m_editor.get(), &MeshModifyRep::removeVertex),
                     m_editor->signalClient());
    kr::unordered_set<const MeshLineTopology::Edge*> isDone;
    for (const Edge& edge : edges) {
      if (isDone.contains(edge.get())) continue;
      isDone.insert(edge->getTwin().get());
      join(*edge, *edge->getTwin(), seam, seamTolerance);
    }
    if (seam.getNumMergedEdges() == 0) return false;
    m_editor->merge();
    return true;
  }

 private:
  using Place = const MeshLineTopology::Point*;

  TopoMeshVertex topoVertex(const Sample& s, int k) const {
    return m_editor->getTopoMeshVertex(vertexAt(m_boundaries, s.boundary, s.edge + k));
  }

  // Makes vertices where the edges end, from the start of each half-edge on.
  void placeEnds(const kr::vector<Edge>& edges) {
    struct End {
      Sample sample;
      Place place;
      bool operator<(const End& other) const {
        const Sample &a = sample, &b = other.sample;
        return std::tuple(a.boundary, a.edge, -a.weight) <
               std::tuple(b.boundary, b.edge, -b.weight);
      }
    };
    kr::vector<End> ends;
    for (const Edge& edge : edges) {
      for (const Place place : {edge->getFirstPoint().get(), edge->getSecondPoint().get()}) {
        const Sample& s = m_samples.at(*place);
        if (edge->isCircular())
          m_vertexOf.insert(place, topoVertex(s, s.weight > 0.5 ? 0 : 1));
        else
          ends.append({s, place});
      }
    }
    std::stable_sort(ends.begin(), ends.end());
    Sample last{-1, -1, 1};
    TopoMeshVertex vertex;
    for (const auto& [sample, place] : ends) {
      if (sample.boundary != last.boundary || sample.edge != last.edge) {
        last = {sample.boundary, sample.edge, 1};
        vertex = topoVertex(sample, 0);
      }
      if (sample.weight < last.weight) {
        vertex = splitAfter(vertex, topoVertex(sample, 1), sample.weight / last.weight);
        last.weight = sample.weight;
      }
      m_vertexOf.insert(place, vertex);
    }
  }

  TopoMeshVertex splitAfter(TopoMeshVertex from, TopoMeshVertex to, double weight) {
    const TopoMeshEdge e = TopoMesh::findEdge(from, to);
    if (!e) return from;
    return splitBoundaryEdge(*m_topoMesh, e, to.point() + (from.point() - to.point()) * weight);
  }

  void join(const MeshLineTopology::Edge& edge, const MeshLineTopology::Edge& twin,
            MeshStitchSeam& seam, double tolerance) {
    if (edge.isLinear() && edge.isTwinReversed()) return;
    const auto vertexOf = [&](const kr::Reference<MeshLineTopology::Point>& place) {
      return seam.survivorOf(m_vertexOf.find(place.get()).value());
    };
    const TopoMeshVertex a0 = vertexOf(edge.getFirstPoint()), a1 = vertexOf(edge.getSecondPoint());
    const TopoMeshVertex b0 = vertexOf(twin.getSecondPoint()), b1 = vertexOf(twin.getFirstPoint());
    if (edge.isCircular()) return seam.stitchCircular(a0, b0, tolerance, true);
    seam.stitch(a0, a1, b0, b1, tolerance, true);
  }

  CompactMesh& m_mesh;
  const MeshBoundaries& m_boundaries;
  const SampledBoundaries& m_samples;
  std::unique_ptr<MeshModifyRep> m_editor;
  TopoMesh* m_topoMesh;
  kr::unordered_map<Place, TopoMeshVertex> m_vertexOf;
};

}  // namespace

bool meshStitch(CompactMesh& mesh, kr::Reference<MeshAdjTris> adjacency,
                kr::Reference<MeshBoundaries> boundaries, const kr::vector<int>& selected,
                double matchTolerance, double seamTolerance) {
  if (!(matchTolerance > 0)) return false;
  Array<int> ordered;
  ordered.assign(selected.data(), selected.size());
  std::sort(ordered.begin(), ordered.end());
  SimpleMeshCache cache;
  for (int attempt = 0; attempt < 2; ++attempt) {
    SampledBoundaries samples(mesh, *boundaries);
    if (!samples.sample(ordered, matchTolerance)) return false;
    const CompactMesh lines = samples.makeLines();
    MeshLineTopology::TopologyAlg topology(lines);
    tieLinesOfEachPiece(mesh, *adjacency, *boundaries, samples, topology);
    if (!topology.compute(matchTolerance)) return false;
    if (topology.getOrientation().numSet() == 0)
      return Stitcher(mesh, *adjacency, *boundaries, samples)
          .stitch(topology, matchTolerance, seamTolerance);
    reversePieces(mesh, *adjacency, *boundaries, samples, topology.getOrientation());
    // Pieces that touch can have fewer boundaries now, or more.
    const BitVector vertices = verticesOf(mesh, *boundaries, ordered);
    adjacency = cache.getAdjTris(mesh);
    boundaries = cache.getBoundaries(mesh);
    ordered = boundariesOf(*boundaries, vertices);
  }
  return false;
}

bool meshStitch(CompactMesh& mesh, kr::Reference<MeshAdjTris> adjacency,
                kr::Reference<MeshBoundaries> boundaries, double matchTolerance,
                double seamTolerance) {
  kr::vector<int> all;
  for (int b = 0; b < boundaries->size(); ++b) all.append(b);
  return meshStitch(mesh, adjacency, boundaries, all, matchTolerance, seamTolerance);
}

}  // namespace krGeom
