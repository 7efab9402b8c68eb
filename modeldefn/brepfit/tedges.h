#pragma once

#include "krNQ/Owned.h"
#include "modeldefn/brepfit/records.h"

// The kernel's trimming edges for the bounds of a face.
namespace krModelDefn::impl {

using owned_boundary = krNQ::Owned<nq_boundary>;

// What the boundaries of one face are built on.
struct face_ground {
  face_info& info;
  const nq_surface* kernelSurface;  // the patch
  double tolerance;
};

// Appends a tedge, which takes over both curves. `twin` may be null, and so may the curve in space
// beside a twin and at a pole.
nq_tedge* appendTEdge(nq_boundary* boundary, nq_curve* inSpace, nq_spline* uv, bool reversed,
                      nq_tedge* twin, double tolerance);

// Appends one for each curve in (u, v). The first of an edge holds its curve in space, the second
// is that one's twin, and any further one stands alone with a copy.
void addBoundTEdges(const face_ground& ground, const face_bound_info& bound, nq_boundary* boundary);

// To be called before boundaries are thrown away: the face's edges and the neighbours forget their
// tedges.
void releaseBoundTwins(const face_info& info, std::vector<owned_boundary>& boundaries);

// Divides a spline into a ring of pieces wherever it may have a corner. Gives the first piece.
nq_spline* splitAtFullMultiplicityKnots(nq_spline* spline);

}  // namespace krModelDefn::impl
