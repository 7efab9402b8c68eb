#pragma once

#include "modeldefn/toponet/build/Copy.h"

// The topology that extruding, revolving and offsetting share: a copy, and walls that lead to it.
namespace krModeling::CNetTopo {

// Adds an edge from each vertex to its copy and a face from each edge to its copy, without
// geometry. The face's loop runs along the edge, whichever way other faces use that. The seams and
// poles of the copied faces get none.
kr::Reference<JoinAnnotation> join(Topology& topology, CopyAnnotation& copies);

// Copies and joins; for the mode see copyEntitiesWithGeometry. In place, each entity is joined to
// itself. Below the result stand the annotations "copy" and "join".
kr::Reference<ExtendAnnotation> extend(Topology& topology, Expansion& expansion,
                                       const krLinear::AffineMatrix& matrix, int mode,
                                       bool withGeometry, bool inPlace,
                                       const Tolerances& tolerances);

// The first annotation of this kind right below the given one, or null.
template <class Kind>
Kind* findSubAnnotation(const Annotation* parent) {
  if (!parent) return nullptr;
  for (const auto& sub : parent->getSubAnnotations())
    if (Kind* found = dynamic_cast<Kind*>(sub.get())) return found;
  return nullptr;
}

// A four-sided face between an edge and its counterpart.
struct Wall {
  // Finds the other edges. They stay as they are when the face doesn't use the edge.
  void find(Edge edge, Face wallFace);
  bool isValid() const;

  Edge input;
  Edge atV1, atV2;  // the sides that leave the input's ends
  Edge opposite;
  Face face;
};

// Gives `target` the place and curve of `source`, mapped by the matrix.
void followEdge(const Tolerances& tolerances, Topology& topology, Edge target, Edge source,
                const krLinear::AffineMatrix& matrix);
// Whether that has been done, for a vertex and for a curve.
bool isImage(const Tolerances& tolerances, Vertex target, Vertex source,
             const krLinear::AffineMatrix& matrix);
bool hasImageCurve(Edge target, Edge source, const krLinear::AffineMatrix& matrix);

}  // namespace krModeling::CNetTopo
