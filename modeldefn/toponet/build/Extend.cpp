/*
 * Builds the topology between a selection and its counterpart: extend() copies the selection, or
 * declares it its own copy, and join() spans side edges and four-sided faces across. Their
 * annotations end up below one result, where callers look them up. Wall finds its way around such
 * a face from the input edge, and the remaining functions put the mapped shape of one edge on
 * another or test whether it is there.
 */
#include "modeldefn/toponet/build/Extend.h"

#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/curves/SplitEdge.h"

namespace krModeling::CNetTopo {

using krLinear::AffineMatrix;

namespace {

kr::Reference<CopyAnnotation> declareOwnCopies(Topology& topology, Expansion& expansion) {
  const kr::Reference<CopyAnnotation> copies = new CopyAnnotation;
  for (Vertex vertex : expansion.vertices()) copies->declareCopy(vertex, vertex);
  for (Edge edge : expansion.edges()) copies->declareCopy(edge, edge);
  for (Face face : expansion.faces()) copies->declareCopy(face, face);
  for (Loop loop : expansion.loops()) copies->declareCopy(loop, loop);
  Annotator(topology).add(copies);
  return copies;
}

// The copied edges on which a copied face only meets itself: its seams and its poles. What becomes
// of the face goes on there, and a wall would stand inside.
kr::set<Edge> innerEdges(const CopyAnnotation& copies) {
  kr::set<Edge> seen, inner;
  for (const auto& [face, copy] : copies.faces) {
    // Starts afresh for each face, so an edge between two copied faces counts once in either and
    // still gets its wall. Only a second use within the same face makes it a seam.
    seen.clear();
    for (Coedge coedge : coedgesOf(face)) {
      const Edge edge = coedge.edge();
      // A pole is a single point in space but has a stretch in the parameter plane. A full circle
      // also starts and ends at one vertex, but it has a curve and isn't taken for a pole.
      const bool isPole = !edge.curve() && edge.v1() == edge.v2() && coedge.paramCurve();
      if (isPole || seen.contains(edge)) inner.insert(edge);
      seen.insert(edge);
    }
  }
  return inner;
}

}  // namespace

kr::Reference<JoinAnnotation> join(Topology& topology, CopyAnnotation& copies) {
  Annotator annotator(topology);
  const kr::Reference<JoinAnnotation> walls = new JoinAnnotation;
  kr::map<Vertex, Edge>& sides = walls->edges;
  const kr::set<Edge> inner = innerEdges(copies);
  kr::set<Vertex> innerEnds, outerEnds;
  for (const auto& [edge, copy] : copies.edges) {
    kr::set<Vertex>& ends = inner.contains(edge) ? innerEnds : outerEnds;
    if (edge) ends.insert(edge.v1()), ends.insert(edge.v2());
  }
  // Only vertices that touch nothing but inner edges go without a side. On a cylinder's side face
  // the seam ends on the two circles, so both ends get one. On a sphere with one seam and two
  // poles none does. A vertex without edges is in neither set and gets one too.
  for (const auto& [vertex, copy] : copies.vertices)
    if (vertex && copy && (outerEnds.contains(vertex) || !innerEnds.contains(vertex)))
      sides[vertex] = topology.allocEdge(vertex, copy);
  for (const auto& [edge, copy] : copies.edges) {
    if (!edge || !copy || inner.contains(edge)) continue;
    // Asked with contains() because sides[] would add an empty edge to the annotation's own map.
    if (!sides.contains(edge.v1()) || !sides.contains(edge.v2())) continue;
    const Face face = walls->faces[edge] = topology.allocFace(nullptr);
    // For an edge from a to b with the copy a' to b' the loop runs a, b, b', a' and back to a.
    // Wall::find() counts on this order.
    topology.allocLoop(face, edge, false, sides[edge.v2()], false, copy, true, sides[edge.v1()],
                       true);
  }
  annotator.add(walls);
  return walls;
}

kr::Reference<ExtendAnnotation> extend(Topology& topology, Expansion& expansion,
                                       const AffineMatrix& matrix, int mode, bool withGeometry,
                                       bool inPlace, const Tolerances& tolerances) {
  // Has to exist before the copy and the join are announced, so that these come to stand below the
  // extension.
  Annotator annotator(topology);
  // Comes before the copy, which reads each edge's curve and range as they are at that moment.
  for (Edge edge : expansion.edges()) restartAtVertex(tolerances, topology, edge);
  kr::Reference<CopyAnnotation> copies;
  // In place takes precedence over geometry, and the matrix and the mode then go unused.
  if (inPlace)
    copies = declareOwnCopies(topology, expansion);
  else if (withGeometry)
    copies = copyEntitiesWithGeometry(topology, expansion, matrix, mode, tolerances);
  else
    copies = copyEntities(topology, expansion);
  join(topology, *copies);
  const kr::Reference<ExtendAnnotation> extension = new ExtendAnnotation;
  annotator.add(extension);
  return extension;
}

void Wall::find(Edge edge, Face wallFace) {
  input = edge;
  face = wallFace;
  for (Coedge coedge : coedgesOf(face)) {
    if (coedge.edge() != edge) continue;
    const Coedge second = coedge.nextLoopCoedge(), third = second.nextLoopCoedge();
    // Going forward along the input, the loop reaches v2 and continues with the side there. A
    // reversed coedge arrives at v1 instead, hence the swap below.
    atV2 = second.edge();
    opposite = third.edge();
    atV1 = third.nextLoopCoedge().edge();
    if (coedge.reversed()) std::swap(atV1, atV2);
    return;
  }
}

// The corners alone don't suffice: in a three-sided loop find() comes back round to the input and
// takes it for atV1, and the corners still meet. The count of four rules that out.
bool Wall::isValid() const {
  return commonVertex(input, atV1) && commonVertex(input, atV2) && commonVertex(opposite, atV1) &&
         commonVertex(opposite, atV2) && face && face.firstLoop().size() == 4;
}

void followEdge(const Tolerances& tolerances, Topology& topology, Edge target, Edge source,
                const AffineMatrix& matrix) {
  if (!target || !source) return;
  for (const auto& [to, from] : {std::pair(target.v1(), source.v1()), {target.v2(), source.v2()}})
    if (from.positionValid())
      setPositionTolerance(tolerances, topology, to, from.position() * matrix);
  setCurveCopyAnotherEdge(topology, target, source, matrix, source.reversed());
}

bool isImage(const Tolerances& tolerances, Vertex target, Vertex source,
             const AffineMatrix& matrix) {
  return tolerances.isG0(target.position(), source.position() * matrix);
}

bool hasImageCurve(Edge target, Edge source, const AffineMatrix& matrix) {
  // The curves are compared as a whole; the edges' ranges and vertices play no part.
  if (!target || !source || !target.curve() || !source.curve()) return false;
  return nq_compare(kernelSpline(transformedCopy(source.curve(), matrix)),
                    kernelSpline(target.curve())) == 0;
}

}  // namespace krModeling::CNetTopo
