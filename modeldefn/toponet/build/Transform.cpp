/*
 * Maps parts of a network by an affine matrix, or makes one vertex or edge the mirror image of
 * another. The calls that take a single entity, a set or the whole network gather their entities,
 * expand them and end in the one transformEntities that does the work. That one and both
 * makeSymmetric functions open an Annotator before their first change and add the annotation, with
 * its matrix or plane, after the last. Points are row vectors, so the matrix stands on their
 * right.
 */
#include "modeldefn/toponet/build/Transform.h"

#include "modeldefn/toponet/core/AnnotationKinds.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/repair/FaceEdits.h"
#include "modeldefn/toponet/surfaces/PullBack.h"

namespace krModeling::CNetTopo {

using krLinear::AffineMatrix;

namespace {

void transformVertex(Topology& topology, Vertex vertex, const AffineMatrix& matrix) {
  if (!vertex.positionValid()) return;
  const krLinear::Point moved = vertex.position() * matrix;
  // A vertex that the matrix leaves in place, such as one on the mirror plane, is only declared
  // consistent.
  if (moved == vertex.position())
    topology.declareEntityConsistent(vertex);
  else
    topology.setPosition(vertex, moved);
}

}  // namespace

void makeSymmetric(Topology& topology, Vertex source, Vertex target, const krLinear::Plane& plane) {
  if (!source || !target || !source.positionValid()) return;
  Annotator annotator(topology);
  topology.setPosition(target, source.position() * AffineMatrix().mirror(plane));
  annotator.add(new SymmetryAnnotation(plane));
}

void makeSymmetric(Topology& topology, Edge source, Edge target, const krLinear::Plane& plane,
                   bool reversed) {
  // Returns before the annotator exists, so a source without a curve leaves neither a change nor
  // an annotation.
  if (!source || !target || !source.curve()) return;
  Annotator annotator(topology);
  setCurveCopyAnotherEdge(topology, target, source, AffineMatrix().mirror(plane), reversed);
  annotator.add(new SymmetryAnnotation(plane));
}

void transformEntities(const Tolerances& /*tolerances*/, Topology& topology, Expansion& expansion,
                       const AffineMatrix& matrix, int description) {
  Annotator annotator(topology);
  for (Vertex vertex : expansion.vertices()) transformVertex(topology, vertex, matrix);
  for (Face face : expansion.faces()) transformSurface(topology, face, matrix);
  // The end parameters and the flag carry over, since an affine map moves a spline's points but
  // not its parameters.
  for (const auto& [edge, curve] : transformedCurves(expansion, matrix))
    topology.setCurve(edge, curve, edge.t0(), edge.t1(), edge.reversed(),
                      description == 1 ? kModMoved : kModTransformed);
  // The mirror in z = 0 has the diagonal 1, 1, -1 and so the determinant -1; turns and shifts have
  // 1.
  if (matrix.det3x3() < 0)  // a mirror turns normals over
    for (Face face : expansion.faces()) reverseFace(topology, face);
  annotator.add(new TransformAnnotation(matrix, description));
}

void transformEntities(const Tolerances& tolerances, Topology& topology,
                       const kr::set<Entity>& entities, const AffineMatrix& matrix,
                       int description) {
  Expansion expansion(entities);
  transformEntities(tolerances, topology, expansion, matrix, description);
}

void transformEntity(const Tolerances& tolerances, Topology& topology, Entity entity,
                     const AffineMatrix& matrix, int description) {
  transformEntities(tolerances, topology, kr::set<Entity>{entity}, matrix, description);
}

void transform(const Tolerances& tolerances, Topology& topology, const AffineMatrix& matrix,
               int description) {
  // Faces suffice here, since the expansion adds the edges and vertices they are made of.
  kr::set<Entity> faces;
  for (Face face = topology.firstFace(); face; face = topology.next(face)) faces.insert(face);
  transformEntities(tolerances, topology, faces, matrix, description);
}

}  // namespace krModeling::CNetTopo
