#pragma once

#include <span>
#include <vector>

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "krGeom/CompactMesh.h"

namespace krGeom {

// Which triangles bound the same body or sheet. At each edge they are joined in pairs, also over
// seams and if wanted over cuts, so that each piece is a surface with two sides and never more than
// two triangles at an edge. Triangles with the same corners are no neighbours, and one whose
// corners are at one place is a piece of its own.
//
// Side 3 t + i of triangle t runs from its corner i to the next one.
class MeshPieces {
 public:
  explicit MeshPieces(const CompactMesh& mesh, MeshSeams::Kind kind = MeshSeams::kSeamsAndCuts);
  // Joins only what belongs to one run of triangles: the shortest that are closed, as those of each
  // mesh in meshConcatenate, and what is left between them. So bodies may have all in common.
  static MeshPieces ofRuns(const CompactMesh& mesh);

  int size() const { return m_size; }
  int operator()(int triangle) const { return m_pieceOf[triangle]; }  // in the order of the lowest
  // Whether two triangles of a piece would both face outwards.
  bool areWoundAlike(int t, int u) const { return m_isTurned[t] == m_isTurned[u]; }
  bool isCollapsed(int triangle) const { return m_isCollapsed[triangle]; }
  bool isOpen(int side) const { return m_isOpen[side]; }
  // The same for corners that hang together around a vertex, as the sides are joined there.
  int fanOf(int corner) const { return m_fanOf[corner]; }
  // The sides at one place of an edge, whatever pieces they belong to.
  int numEdges() const { return int(m_firstSide.size()) - 1; }
  std::span<const int> sidesAt(int edge) const {
    return {m_sides.data() + m_firstSide[edge], m_sides.data() + m_firstSide[edge + 1]};
  }

 private:
  MeshPieces(const CompactMesh& mesh, MeshSeams::Kind kind, bool isByRuns);
  void gatherSides(const CompactMesh& surface);
  std::vector<int> findRuns(const CompactMesh& surface) const;
  void separateRuns(const std::vector<int>& runOf);

  int m_size = 0;
  std::vector<int> m_pieceOf, m_fanOf, m_sides, m_firstSide;
  std::vector<bool> m_isTurned, m_isCollapsed, m_isOpen;
};

}  // namespace krGeom
