// The kernel has no vertices. Each of its edges starts at a corner of its own at first; twins join
// their corners by union-find, and each set becomes a vertex at the mean of the curves' ends.
#include "modeldefn/toponet/convert/FromKernel.h"

#include <unordered_map>

#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/Ring.h"
#include "nq/nq_topo.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point;

// An end of the edge's curve in space or in the parameter plane, in the curve's own direction.
Point endOf(const nq_curve* curve, bool last) {
  krLinear::Range1d domain;
  krNQ::domain(curve, domain);
  Point point;
  krNQ::evaluate(curve, last ? domain.max : domain.min, point);
  return point;
}

// The steps build on each other: addCorners for each face, joinTwins where faces share corners,
// makeVertices, makeEdges, then makeFace. Vertices sit on the roots of the sets, so corners must
// not be joined after makeVertices.
class Importer {
 public:
  explicit Importer(Topology& topology) : m_topology(topology) {}

  void addCorners(const nq_face* face);
  void joinTwins();
  void makeVertices();
  void makeEdges();
  Face makeFace(const nq_face* face);

 private:
  // Where a side starts. Only a root, which is its own parent, has a sum, numEnds and vertex that
  // count, so go through rootOf or cornerAt.
  struct Corner {
    const nq_tedge* outgoing;
    int parent;
    krLinear::Vector sum{};
    int numEnds = 0;
    Vertex vertex{};
  };
  int rootOf(const nq_tedge* outgoing);
  // The root corner at the start or end of the edge's curve. A side with rev set starts at its
  // curve's end, so curveEnd true gives the side's own corner and false that of the next side.
  // Without rev it is the other way round.
  int cornerAt(const nq_tedge* edge, bool curveEnd) {
    return rootOf(curveEnd == bool(edge->rev) || !edge->next ? edge : edge->next);
  }
  void makeLoop(const nq_boundary* boundary, Face face);

  Topology& m_topology;
  std::vector<Corner> m_corners;
  std::unordered_map<const nq_tedge*, int> m_indices;
  std::unordered_map<const nq_curve*, Edge> m_edges;
};

void Importer::addCorners(const nq_face* face) {
  for (const nq_boundary* boundary : nqi::Ring(face->bnd))
    for (const nq_tedge* edge : nqi::Ring(boundary->te)) {
      m_indices[edge] = int(m_corners.size());
      m_corners.push_back({edge, int(m_corners.size())});
    }
}

// Each step links a corner to its grandparent, which shortens the way for later calls. The side
// must have been through addCorners: a missing one would be entered with index 0.
int Importer::rootOf(const nq_tedge* outgoing) {
  int i = m_indices[outgoing];
  while (m_corners[i].parent != i) i = m_corners[i].parent = m_corners[m_corners[i].parent].parent;
  return i;
}

void Importer::joinTwins() {
  for (const Corner& corner : m_corners) {
    const nq_tedge *edge = corner.outgoing, *twin = edge->twin;
    // Twins on faces that weren't added have no corner to join, and poles have no curve. Both
    // sides must have the same curve, or curveEnd would not mean the same place on them.
    if (!m_indices.contains(twin) || !nq_edge_of_te(edge) ||
        nq_edge_of_te(edge) != nq_edge_of_te(twin))
      continue;
    for (bool curveEnd : {false, true})
      m_corners[cornerAt(twin, curveEnd)].parent = cornerAt(edge, curveEnd);
  }
}

void Importer::makeVertices() {
  for (const Corner& corner : m_corners)
    if (const nq_curve* curve = nq_edge_of_te(corner.outgoing))
      for (bool curveEnd : {false, true}) {
        Corner& root = m_corners[cornerAt(corner.outgoing, curveEnd)];
        // Both sides of a shared curve add its ends: at the corner of a cube with joined twins,
        // three curves meet in three faces, so numEnds is 6.
        root.sum += endOf(curve, curveEnd).asVector();
        ++root.numEnds;
      }
  for (const Corner& corner : m_corners) {
    Corner& root = m_corners[rootOf(corner.outgoing)];
    if (root.vertex) continue;
    Point position;
    if (root.numEnds) {
      position += root.sum / root.numEnds;
    } else {
      // No curve in space ends here, so the start of the side's parameter curve is put on the
      // surface instead.
      const Point uv = endOf(root.outgoing->pcrv, false);
      krNQ::evaluate(nq_srf_of_face(nq_face_of_te(root.outgoing)), uv.x, uv.y, position);
    }
    root.vertex = m_topology.allocVertex(position);
  }
}

void Importer::makeEdges() {
  for (const Corner& corner : m_corners) {
    const nq_curve* curve = nq_edge_of_te(corner.outgoing);
    // The first side with a curve makes the edge and its twin finds it here. The edge runs as the
    // curve does, whatever the side's direction.
    if (!curve || m_edges.contains(curve)) continue;
    const Edge edge = m_topology.allocEdge(m_corners[cornerAt(corner.outgoing, false)].vertex,
                                           m_corners[cornerAt(corner.outgoing, true)].vertex);
    if (edge.periodic())
      setCurveProjectVertices(m_topology, edge, compactSpline(curve), false);
    else
      setCurveWithEndPoints(m_topology, edge, compactSpline(curve), false);
    m_edges[curve] = edge;
  }
}

void Importer::makeLoop(const nq_boundary* boundary, Face face) {
  std::vector<const nq_tedge*> sides;
  for (const nq_tedge* side : nqi::Ring(boundary->te))
    if (nq_edge_of_te(side)) sides.push_back(side);
  if (face.reversed()) std::ranges::reverse(sides);
  kr::vector<Edge> edges;
  kr::vector<bool> reversed;
  for (const nq_tedge* side : sides) {
    edges.append(m_edges[nq_edge_of_te(side)]);
    // On a reversed face the loop is turned, and each side with it: one without rev then runs
    // against its edge, one with rev along it.
    reversed.append(bool(side->rev) != face.reversed());
  }
  Coedge coedge = m_topology.allocLoop(face, edges, reversed).firstCoedge();
  for (const nq_tedge* side : sides) {
    const SplineRef uv = compactSpline(side->pcrv);
    if (uv && face.reversed()) krNQ::reverse(*uv);
    m_topology.setParamCurve(coedge, uv);
    coedge = coedge.nextLoopCoedge();
  }
}

Face Importer::makeFace(const nq_face* source) {
  const Face face = m_topology.allocFace(compactSurface(source->srf));
  // This comes before the loops, since makeLoop asks the face whether it is reversed.
  m_topology.setFaceOrientation(face, source->rev);
  for (const nq_boundary* boundary : nqi::Ring(source->bnd)) makeLoop(boundary, face);
  return face;
}

}  // namespace

bool convertFromNQ(krNQ::NQSharedHandle<nq_face> face, Topology& topology) {
  if (!face) return false;
  Importer importer(topology);
  importer.addCorners(face.get());
  importer.makeVertices();
  importer.makeEdges();
  importer.makeFace(face.get());
  return true;
}

bool convertFromNQ(krNQ::NQSharedHandle<nq_shell> shell, Topology& topology,
                   kr::map<nq_face*, Face>& faces) {
  faces.clear();
  if (!shell) return false;
  Importer importer(topology);
  for (const nq_face* face : nqi::Ring(shell->face)) importer.addCorners(face);
  // The corners of all faces must exist by now, as twins without one are skipped.
  importer.joinTwins();
  importer.makeVertices();
  importer.makeEdges();
  for (nq_face* face : nqi::Ring(shell->face)) faces[face] = importer.makeFace(face);
  // Turned over last, since makeFace reads each face's rev.
  nq_sh_flipnrm(shell.get());
  return topology.numFaces() != 0;
}

bool convertFromNQ(krNQ::NQSharedHandle<nq_shell> shell, Topology& topology) {
  kr::map<nq_face*, Face> faces;
  return convertFromNQ(shell, topology, faces);
}

}  // namespace krModeling::CNetTopo
