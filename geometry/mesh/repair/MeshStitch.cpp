#include "geometry/mesh/repair/MeshStitch.h"

#include <algorithm>
#include <memory>
#include <tuple>

#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/mesh/repair/BoundarySeams.h"
#include "geometry/topo/MeshModifyRep.h"
#include "geometry/topo/MeshStitchSeam.h"

namespace krGeom {
namespace {

// The mesh's selections stay.
void turn(CompactMesh& mesh, BitVector& triangles) {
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

// Stitches seams in a half-edge mesh of the surroundings.
class Stitcher {
 public:
  Stitcher(CompactMesh& mesh, const MeshAdjTris& adjacency, const MeshBoundaries& boundaries)
      : m_boundaries(boundaries) {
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

  bool stitch(const std::vector<BoundarySeam>& seams, double matchTolerance, double seamTolerance) {
    placeEnds(seams);
    // Where several seams meet, their ends lie up to a tolerance beyond what was matched.
    MeshStitchSeam stitcher(*m_topoMesh, 2 * matchTolerance);
    stitcher.addCallback(new krRTB::FunctionArgMember<TopoMeshVertex, MeshModifyRep>(
                             m_editor.get(), &MeshModifyRep::removeVertex),
                         m_editor->signalClient());
    std::vector<const BoundarySeam*> waiting;  // until others have closed both sides
    for (const BoundarySeam& seam : seams) {
      if (seam.isAround || isClosed(stitcher, seam.from, seam.to) !=
                               isClosed(stitcher, seam.otherFrom, seam.otherTo))
        waiting.push_back(&seam);
      else
        stitch(stitcher, seam, seamTolerance);
    }
    for (const BoundarySeam* seam : waiting) stitch(stitcher, *seam, seamTolerance);
    if (stitcher.getNumMergedEdges() == 0) return false;
    m_editor->merge();
    return true;
  }

 private:
  TopoMeshVertex vertexAt(const BoundaryPlace& place) const {
    return m_vertexAt.find(&place).value();
  }

  // Whether a stretch of a boundary has become a whole one, as other seams have joined its ends.
  bool isClosed(const MeshStitchSeam& stitcher, const BoundaryPlace& from,
                const BoundaryPlace& to) const {
    const TopoMeshVertex a = vertexAt(from), b = vertexAt(to);
    return a != b && stitcher.survivorOf(a) == stitcher.survivorOf(b);
  }

  void stitch(MeshStitchSeam& stitcher, const BoundarySeam& seam, double tolerance) const {
    const auto at = [&](const BoundaryPlace& place) {
      return stitcher.survivorOf(vertexAt(place));
    };
    const bool isA = isClosed(stitcher, seam.from, seam.to);
    const bool isB = isClosed(stitcher, seam.otherFrom, seam.otherTo);
    if (seam.isRing || (isA && isB) || (seam.isAround && (isA || isB)))
      stitcher.stitchCircular(at(seam.from), at(seam.otherFrom), tolerance, true);
    else
      stitcher.stitch(at(seam.from), at(seam.to), at(seam.otherFrom), at(seam.otherTo), tolerance,
                      true);
  }

  // The start of the place's edge, or its end.
  TopoMeshVertex endOfEdge(const BoundaryPlace& place, int end) const {
    const int length = m_boundaries.getLength(place.boundary);
    return m_editor->getTopoMeshVertex(
        m_boundaries.getStart(place.boundary)[(place.k + end) % length]);
  }

  // Makes vertices where the seams end, from the start of each edge on.
  void placeEnds(const std::vector<BoundarySeam>& seams) {
    std::vector<const BoundaryPlace*> ends;
    for (const BoundarySeam& seam : seams) {
      for (const auto* place : {&seam.from, &seam.to, &seam.otherFrom, &seam.otherTo}) {
        if (seam.isRing || place->t == 0 || place->t == 1)
          m_vertexAt.insert(place, endOfEdge(*place, place->t > 0.5));
        else
          ends.push_back(place);
      }
    }
    std::ranges::stable_sort(ends, {}, [](const BoundaryPlace* place) {
      return std::tuple(place->boundary, place->k, place->t);
    });
    BoundaryPlace last{-1, -1, 0};
    TopoMeshVertex vertex;
    for (const BoundaryPlace* place : ends) {
      if (place->boundary != last.boundary || place->k != last.k) {
        last = {place->boundary, place->k, 0};
        vertex = endOfEdge(*place, 0);
      }
      if (place->t > last.t) {
        vertex = splitAfter(vertex, endOfEdge(*place, 1), (place->t - last.t) / (1 - last.t));
        last.t = place->t;
      }
      m_vertexAt.insert(place, vertex);
    }
  }

  TopoMeshVertex splitAfter(TopoMeshVertex from, TopoMeshVertex to, double t) {
    const TopoMeshEdge e = TopoMesh::findEdge(from, to);
    if (!e) return from;
    return splitBoundaryEdge(*m_topoMesh, e, from.point() + (to.point() - from.point()) * t);
  }

  const MeshBoundaries& m_boundaries;
  std::unique_ptr<MeshModifyRep> m_editor;
  TopoMesh* m_topoMesh;
  kr::unordered_map<const BoundaryPlace*, TopoMeshVertex> m_vertexAt;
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
  BoundarySeams found = findBoundarySeams(mesh, *adjacency, *boundaries, ordered, matchTolerance);
  if (found.trianglesToTurn.numSet() > 0) {
    turn(mesh, found.trianglesToTurn);
    // Pieces that touch can have fewer boundaries now, or more.
    const BitVector vertices = verticesOf(mesh, *boundaries, ordered);
    adjacency = cache.getAdjTris(mesh);
    boundaries = cache.getBoundaries(mesh);
    ordered = boundariesOf(*boundaries, vertices);
    found = findBoundarySeams(mesh, *adjacency, *boundaries, ordered, matchTolerance);
  }
  return !found.seams.empty() &&
         Stitcher(mesh, *adjacency, *boundaries).stitch(found.seams, matchTolerance, seamTolerance);
}

bool meshStitch(CompactMesh& mesh, kr::Reference<MeshAdjTris> adjacency,
                kr::Reference<MeshBoundaries> boundaries, double matchTolerance,
                double seamTolerance) {
  kr::vector<int> all;
  for (int b = 0; b < boundaries->size(); ++b) all.append(b);
  return meshStitch(mesh, adjacency, boundaries, all, matchTolerance, seamTolerance);
}

}  // namespace krGeom
