#pragma once

#include <optional>
#include <span>

#include "geometry/mesh/editing/ReduceSeams.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

// The triangles around a vertex that is to go from a mesh, and what takes their place. They are
// edited as a half-edge mesh: edges are swapped away from the vertex until three are left, then it
// is deleted, and the edges in the gap are swapped until the triangles are good.
class ReduceStar {
 public:
  // With a tolerance no triangle may move farther from its plane.
  ReduceStar(const ReduceSeams& seams, double tolerance) : m_seams(seams), m_tolerance(tolerance) {}

  // At the beginning of an iteration, in which the mesh stays as it is until its end.
  void begin(const kr::Reference<MeshAdjTris>& adjacency);

  // What the shape loses without a vertex; DBL_MAX for one that does not lie within the surface.
  double findLoss(int vertex);

  // Takes a vertex out of its star. False if it has to stay.
  bool removeVertex(int vertex);
  // To be called if the filled star is to take its place: then its edges are there from now on.
  void keepEdges();

  // ---- Of the vertex that was removed last

  int vertex() const { return m_corners[0]; }
  // The mesh's vertex there, on either side of a seam that runs through it; -1 without one beyond.
  int vertexOn(bool isBeyond) const { return m_sides[isBeyond][0]; }
  int numVertices() const { return 1 + isOnSeam() + m_isBesidePole; }  // that go with it
  const kr::vector<int>& corners() const { return m_corners; }  // of the star, the vertex first
  bool isSmooth() const { return m_isSmooth; }                  // without a sharp edge
  std::span<const int> triangles() const;                       // of the mesh, that were there
  double area() const;                                          // twice that of these triangles

  const TopoMesh& filling() const { return *m_star; }
  const kr::vector<TopoMeshEdge>& newEdges() const { return m_freed; }
  MeshTriangle verticesOf(TopoMeshFace face) const;  // of the mesh

 private:
  struct SizedNormal {
    explicit SizedNormal(const krLinear::Vector& normal) : vector(normal), size(normal.length()) {}
    krLinear::Vector vector;
    double size;  // its length, twice the triangle's area
  };
  struct Target {
    bool coversVertex;
    double loss;
    int spoke;
    auto operator<=>(const Target&) const = default;
  };
  struct NewEdge {
    int end, next;  // of those from the same vertex
  };

  void extract(int vertex);
  bool findSides();
  bool isOnSeam() const { return m_sides[1][0] >= 0; }
  bool isSeamEnd(int corner) const { return m_sides[0][corner] >= 0 && m_sides[1][corner] >= 0; }
  bool isSeamEnd(TopoMeshVertex v) const { return isSeamEnd(int(v.hash())); }
  double bendOfSeam() const;
  int vertexNear(const krLinear::Point& middle, int corner, bool isBeyond) const;

  double lossOf(const krLinear::Vector& way) const;
  void computeNormals(const krLinear::Point& vertex);
  bool isUpright(const SizedNormal& normal) const;
  bool isUprightSwapped(TopoMeshEdge edge) const;
  bool staysUpright(int spoke) const;

  bool areJoined(int a, int b) const;
  bool swapEdge(TopoMeshEdge edge);
  void swapBack();
  void collectSpokes(TopoMeshVertex vertex);
  bool isolateVertex(TopoMeshVertex vertex);
  bool giveToNeighbour();
  bool cutAround(TopoMeshVertex vertex);
  Target cutOff(const krLinear::Point& vertex, int spoke) const;

  const ReduceSeams& m_seams;
  const double m_tolerance;
  kr::Reference<MeshAdjTris> m_adjacency;  // of the surface

  std::optional<TopoMesh> m_star;
  kr::vector<int> m_corners;          // which places the star has, the vertex first
  Array<int> m_cornerPlaces;          // where each of them stands in the star
  kr::vector<int> m_sides[2];         // the vertices there on either side of a seam, or -1
  bool m_isBesidePole = false;        // where a place has several vertices on one side
  kr::vector<SizedNormal> m_normals;  // of the old triangles
  krLinear::Vector m_side;            // to which all of them together face
  bool m_isSmooth = false;
  kr::vector<TopoMeshEdge> m_spokes;  // from the vertex; each begins the triangle of its normal
  kr::vector<Target> m_targets;
  kr::vector<TopoMeshEdge> m_freed;  // the edges in the gap

  VisitMarks m_marks;
  kr::vector<int> m_neighbours;

  // The edges that this iteration has made. Those from a vertex to later ones are a chain, in which
  // places are counted from 1, as 0 is its end.
  kr::vector<NewEdge> m_newEdges;
  Array<int> m_firstNewEdges;
};

}  // namespace krGeom
