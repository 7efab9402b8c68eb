#pragma once

#include <memory>

#include "geometry/mesh/connectivity/MeshPlaces.h"

namespace krGeom {

// A mesh that is being decimated, without the seams of its pictures. Its places are named by the
// first vertices there.
class ReduceSeams {
 public:
  explicit ReduceSeams(CompactMesh& mesh);

  const CompactMesh& mesh() const { return m_mesh; }
  // The triangles lead from place to place. It is the mesh itself if that has no seams.
  const CompactMesh& surface() const { return m_joined ? *m_joined : m_mesh; }
  bool areThere() const { return m_joined != nullptr; }

  bool isShared(int place) const { return m_isShared.isBitSet(place); }  // by several vertices
  // By more than two, at a pole or where seams meet. Such places stay.
  bool isHeld(int place) const { return m_isHeld.isBitSet(place); }
  int numHeld() const { return m_numHeld; }  // vertices there

  // Triangles with two corners at one place have no area, but nothing around them could go. So on
  // the surface they lead to a vertex that names no place, and they are left out with the first
  // vertices that go. Empty without seams.
  const BitVector& collapsed() const { return m_collapsed; }
  // Where the vertices that a collapsed triangle has at one place are alike, the surface is closed
  // only by that triangle. So before it goes they become one.
  void uniteAcrossCollapsed();

  // Once vertices went, and the collapsed triangles with them.
  void renew(const Remap& vertexMap);

 private:
  void join();

  CompactMesh& m_mesh;
  MeshPlaces m_places;
  std::unique_ptr<CompactMesh> m_joined;  // null without seams
  BitVector m_isShared, m_isHeld, m_collapsed;
  int m_numHeld = 0;
};

}  // namespace krGeom
