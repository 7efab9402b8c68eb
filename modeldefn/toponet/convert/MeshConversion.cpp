/*
 * Turns a polygon mesh into a topology with straight edges, and the faces of a topology back into
 * a mesh. Towards the topology, both halves of a mesh edge share one edge, and each polygon notes
 * which of its sides run against it. Towards the mesh, faces are added neighbour by neighbour,
 * turned where needed so that no directed side is used twice, and twins are linked once all
 * polygons are there.
 */
#include "modeldefn/toponet/convert/MeshConversion.h"

#include <queue>

#include "geometry/topo/MeshTwin.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"

namespace krModeling::CNetTopo {
namespace {

using krGeom::TopoMesh, krGeom::TopoMeshEdge, krGeom::TopoMeshFace, krGeom::TopoMeshVertex;
using Cycle = kr::vector<TopoMeshVertex>;

bool collides(const Cycle& cycle) {
  for (int i = 0; i < cycle.size(); ++i)
    if (TopoMesh::findEdge(cycle[i], cycle[(i + 1) % cycle.size()])) return true;
  return false;
}

// Neighbours must run through a shared side in opposite directions: next to 1-2-3, a face 1-2-4
// would use 1 to 2 again, so it is added as 4-2-1. A third face at the same side collides both
// ways and fails.
bool addPolygon(TopoMesh& mesh, Face face, kr::map<Vertex, TopoMeshVertex>& vertices) {
  Cycle cycle;
  for (Coedge coedge : coedgesOf(face.firstLoop())) cycle.append(vertices[coedge.v1()]);
  if (collides(cycle)) std::ranges::reverse(cycle);
  if (collides(cycle)) return false;
  mesh.allocFace(cycle);
  return true;
}

}  // namespace

bool CNetFromTopoMesh(const TopoMesh& mesh, Topology& topology) {
  kr::map<TopoMeshVertex, Vertex> vertices;
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next())
    vertices[v] = topology.allocVertex(v.point());

  kr::map<TopoMeshEdge, Edge> edges;
  for (TopoMeshEdge half = mesh.firstEdge(); half; half = half.nextEdge()) {
    if (edges.contains(half)) continue;
    const Edge edge =
        topology.allocEdge(vertices[half.firstVertex()], vertices[half.secondVertex()]);
    setLineCurve(topology, edge);
    // Entered for both halves, so that the twin's polygon finds this edge instead of making a
    // second one.
    edges[half] = edge;
    if (half.twin()) edges[half.twin()] = edge;
  }

  for (TopoMeshFace polygon = mesh.firstFace(); polygon; polygon = polygon.next()) {
    kr::vector<Edge> sides;
    kr::vector<bool> reversed;
    TopoMeshEdge half = polygon.edge();
    for (int left = polygon.numVertices(); left > 0; --left, half = half.next()) {
      sides.append(edges[half]);
      reversed.append(sides.back().v1() != vertices[half.firstVertex()]);  // twins may run alike
    }
    const Face face = topology.allocFace(nullptr);
    topology.allocLoop(face, sides, reversed);
    setBoundarySurface(topology, face);
  }
  return topology.numFaces() != 0;
}

kr::Reference<TopoMesh> CNetToTopoMesh(const Topology& topology) {
  if (!topology.numFaces() || !topology.numEdges()) return {};
  const kr::Reference<TopoMesh> mesh = new TopoMesh;
  kr::map<Vertex, TopoMeshVertex> vertices;
  for (Vertex v = topology.firstVertex(); v; v = topology.next(v))
    vertices[v] = mesh->allocVertex(v.position());

  // Breadth first, so that each face but the first of a piece has a neighbour to agree with.
  kr::set<Face> met, neighbours;
  std::queue<Face> waiting;
  for (Face seed = topology.firstFace(); seed; seed = topology.next(seed)) {
    // A seed that no earlier face led to starts a new piece.
    if (met.insert(seed).second) waiting.push(seed);
    for (; !waiting.empty(); waiting.pop()) {
      if (!addPolygon(*mesh, waiting.front(), vertices)) return {};
      adjacentFaces(waiting.front(), neighbours);
      for (Face face : neighbours)
        if (met.insert(face).second) waiting.push(face);
    }
  }
  krGeom::meshTwin(*mesh);
  return mesh;
}

}  // namespace krModeling::CNetTopo
