#include "modeldefn/toponet/repair/FaceEdits.h"

#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/core/AnnotationKinds.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/Ring.h"
#include "nq/nq_topo.h"

namespace krModeling::CNetTopo {

bool isFaceClosed(Face face) {
  kr::set<Edge> edges;
  adjacentEdges(face, edges);
  return edges.size() < coedgesOf(face).size();
}

bool isFaceSingular(Face face) {
  const krNQ::NQSharedHandle<nq_face> converted = convertToNQFace(face);
  if (!converted) return false;
  for (const nq_boundary* boundary : nqi::Ring(converted->bnd))
    for (const nq_tedge* edge : nqi::Ring(boundary->te))
      if (nq_q_te_sing(edge, 0, 0)) return true;
  return false;
}

void reverseFace(Topology& topology, Face face) {
  if (!face) return;
  Annotator annotator(topology);
  annotator.add(new ReverseEntityAnnotation(face));
  for (Loop loop : loopsOf(face)) topology.reverseLoop(loop);
  for (Coedge coedge : coedgesOf(face))
    if (coedge.paramCurve()) topology.setParamCurve(coedge, reversedCopy(coedge.paramCurve()));
  topology.setFaceOrientation(face, !face.reversed());
}

void detachEdgesAtVertex(Topology& topology, const kr::set<Edge>& edges, Vertex vertex) {
  Vertex newVertex;
  for (Edge edge : edges) topology.detachEdgeAtVertex(edge, vertex, newVertex);
}

void detachFaces(Topology& topology, const kr::set<Face>& faces, Vertex vertex) {
  kr::set<Edge> edges;
  for (Coedge coedge : coedgesOf(vertex))
    if (faces.contains(faceOf(coedge))) edges.insert(coedge.edge());
  detachEdgesAtVertex(topology, edges, vertex);
}

void detachFace(Topology& topology, Face face) {
  kr::vector<Coedge> shared;
  kr::set<Vertex> vertices;
  kr::set<Face> users;
  for (Coedge coedge : coedgesOf(face)) {
    adjacentFaces(coedge.edge(), users);
    if (users.size() == 1) continue;
    if (!coedge.edge().curve()) return;
    shared.append(coedge);
    vertices.insert(coedge.v1());
    vertices.insert(coedge.v2());
  }
  for (Coedge coedge : shared) topology.detachCoedge(coedge);
  for (Vertex vertex : vertices) detachFaces(topology, {face}, vertex);
}

}  // namespace krModeling::CNetTopo
