/*
 * Duplicates a selection inside its own topology in two stages: first the bare structure, then, if
 * asked for, curves and surfaces mapped by a matrix. The structure grows from vertices to edges to
 * faces with their loops, because each step looks up the copies made by the one before in a shared
 * CopyAnnotation. The geometry stage uses the same record to find where a source's curve or
 * surface belongs. The record is announced once the copy is complete.
 */
#include "modeldefn/toponet/build/Copy.h"

#include "modeldefn/toponet/repair/FaceEdits.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "modeldefn/toponet/surfaces/PullBack.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::AffineMatrix;

// The face and the edges of the loop must have declared copies by now. Edges and flags are handed
// over in the loop's order, and copyParamCurves() relies on that when it pairs the coedges by
// index.
Loop copyLoop(Topology& topology, Loop loop, CopyAnnotation& copies) {
  kr::vector<Edge> edges;
  kr::vector<bool> reversed;
  for (Coedge coedge : coedgesOf(loop)) {
    edges.append(copies.getCopy(coedge.edge()));
    reversed.append(coedge.reversed());
  }
  return topology.allocLoop(copies.getCopy(loop.face()), edges, reversed);
}

// The set has them as they lie in memory, but cleaning tells pins from pockets by the faces' order,
// also in a copy. One face alone needs no walk through the network.
std::vector<Face> inOrderOfCreation(const Topology& topology, const kr::set<Face>& faces) {
  if (faces.size() < 2) return {faces.begin(), faces.end()};
  std::vector<Face> ordered;
  for (Face face = topology.firstFace(); face; face = topology.next(face))
    if (faces.contains(face)) ordered.push_back(face);
  return ordered;
}

kr::Reference<CopyAnnotation> copyStructure(Topology& topology, Expansion& expansion,
                                            const AffineMatrix& matrix) {
  const kr::Reference<CopyAnnotation> copies = new CopyAnnotation;
  // A vertex without a valid position gets a copy without one, so no meaningless point goes
  // through the matrix.
  for (Vertex v : expansion.vertices())
    copies->declareCopy(v, v.positionValid() ? topology.allocVertex(v.position() * matrix)
                                             : topology.allocVertex());
  // The copy keeps the order of v1 and v2. The source's range and reversal can therefore be put on
  // it unchanged, and followEdge() can pair the ends by name.
  for (Edge e : expansion.edges())
    copies->declareCopy(e, topology.allocEdge(copies->getCopy(e.v1()), copies->getCopy(e.v2())));
  for (Face face : inOrderOfCreation(topology, expansion.faces())) {
    // Declared before its loops are copied, since copyLoop() asks for the copy of the loop's face.
    copies->declareCopy(face, topology.allocFace(nullptr));
    for (Loop loop : loopsOf(face))  // in the face's order, where the outer one is first
      if (expansion.loops().contains(loop))
        copies->declareCopy(loop, copyLoop(topology, loop, *copies));
  }
  return copies;
}

// Parameter curves and orientation hold on the moved surface as they are.
void copyParamCurves(Topology& topology, Face source, CopyAnnotation& copies) {
  topology.setFaceOrientation(copies.getCopy(source), source.reversed());
  for (Loop loop : loopsOf(source)) {
    // Coedge i of the copy answers to coedge i of the source.
    const kr::vector<Coedge> from = coedgesOf(loop), to = coedgesOf(copies.getCopy(loop));
    for (int i = 0; i < to.size(); ++i) topology.setParamCurve(to[i], from[i].paramCurve());
  }
}

}  // namespace

kr::Reference<CopyAnnotation> copyEntities(Topology& topology, Expansion& expansion) {
  Annotator annotator(topology);
  const kr::Reference<CopyAnnotation> copies = copyStructure(topology, expansion, AffineMatrix());
  annotator.add(copies);
  return copies;
}

kr::Reference<CopyAnnotation> copyEntitiesWithGeometry(Topology& topology, Expansion& expansion,
                                                       const AffineMatrix& matrix, int mode,
                                                       const Tolerances& tolerances) {
  Annotator annotator(topology);
  const AffineMatrix& map = mode == 0 ? AffineMatrix::Identity : matrix;
  const kr::Reference<CopyAnnotation> copies = copyStructure(topology, expansion, map);
  // Range and direction come from the source edge, not from the curve. Two edges that use 0 to 0.4
  // and 0.4 to 1 of one curve thus keep their own parts of the shared copy. Edges without a curve
  // aren't in this map, and their copies stay without one.
  for (const auto& [edge, curve] : transformedCurves(expansion, map))
    topology.setCurve(copies->getCopy(edge), curve, edge.t0(), edge.t1(), edge.reversed(),
                      mode == 1 ? kModMoved : kModTransformed);
  for (Face face : expansion.faces()) {
    if (!face.surface()) continue;
    const Face copy = copies->getCopy(face);
    if (hasParamCurves(face)) {
      topology.setSurface(copy, transformedSurface(face, map),
                          mode == 0 || mode == 1 ? kModMoved : kModTransformed);
      copyParamCurves(topology, face, *copies);
    } else {
      setSurfaceOnFaceAsCopyFromFace(topology, copy, face, tolerances, matrix, mode);
    }
    // A mirror in x has determinant -1 and gets here, while a rotation or a shift has 1 and
    // doesn't. This must follow copyParamCurves(), which sets the orientation to that of the
    // source and would undo an earlier change to it.
    if (map.det3x3() < 0) reverseFace(topology, copy);  // a mirror turns normals over
  }
  annotator.add(copies);
  return copies;
}

kr::Reference<CopyAnnotation> copyEntities(Topology& topology, const kr::set<Entity>& entities) {
  Expansion expansion(entities);
  return copyEntities(topology, expansion);
}

kr::Reference<CopyAnnotation> copyEntitiesWithGeometry(Topology& topology,
                                                       const kr::set<Entity>& entities,
                                                       const AffineMatrix& matrix, int mode,
                                                       const Tolerances& tolerances) {
  Expansion expansion(entities);
  return copyEntitiesWithGeometry(topology, expansion, matrix, mode, tolerances);
}

}  // namespace krModeling::CNetTopo
