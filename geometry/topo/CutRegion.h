#pragma once

#include "geometry/solve/SparseFactor.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

// Cuts a mesh of triangles that has several boundary loops into pieces without holes, along edges
// that lead from loop to loop. The mesh must outlive this and not change.
class CutRegion {
 public:
  explicit CutRegion(const TopoMesh& mesh);

  // The faces of each piece. A mesh with fewer than two loops is not cut; what does not hang
  // together comes apart all the same. False, and no pieces, when some loop cannot be reached. A
  // second call starts from the cuts of the first.
  bool cutIt(kr::vector<kr::unordered_set<TopoMeshFace>>& regions);

 private:
  struct CutEnd {
    int vertexIndex;  // in its loop
    int otherVertexIndex;
    int otherLoop;
  };
  struct Loop {
    kr::vector<TopoMeshVertex> vertices;
    kr::vector<CutEnd> cutEnds;
    bool leadsTo(int loop) const;
  };

  double& field(TopoMeshVertex v) { return m_field[int(v.hash())]; }
  double field(TopoMeshVertex v) const { return m_field[int(v.hash())]; }
  bool onBoundary(TopoMeshVertex v) const { return m_boundaryVertices.contains(v); }
  bool onCut(TopoMeshVertex v) const { return m_cutVertices.contains(v); }

  bool preprocess();
  void setupScalarField(int source, const BitVector& goals);
  double distanceBetween(int loop, int other) const;

  TopoMeshVertex findStartVertexOnBoundary(int loop, int& index) const;
  TopoMeshVertex buildGradientLine(TopoMeshVertex start);
  bool doGradientWalk(int source, const BitVector& goals, int index, int& reached);
  bool buildCutSpecificTarget(int from, int to, int index, int& reached);
  bool buildCutAnyTarget(int from, int& reached, bool skipConnected);
  bool buildCutUnvisitedTarget(int from, int& target, BitVector& visited);
  bool finishOff(int root);
  bool connect(int loop, int root, BitVector& open);
  void enumerateSubRegions(kr::vector<kr::unordered_set<TopoMeshFace>>& regions) const;

  const TopoMesh& m_mesh;
  kr::vector<Loop> m_loops;
  kr::unordered_set<TopoMeshVertex> m_boundaryVertices;
  Array<double> m_field;     // of each vertex
  SparseMatrix m_laplacian;  // of all vertices
  SparseFactor m_interior;   // its part for those on no loop that hang together with one
  Remap m_interiorIndex;     // their rows there, -1 for others
  kr::unordered_set<TopoMeshVertex> m_cutVertices;
  kr::unordered_set<TopoMeshEdge> m_cutEdges;  // both halves
};

}  // namespace krGeom
