#pragma once

#include "krLinear/Matrix.h"
#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

// Surfaces that don't come from a face's boundary, and the parameter curves on them, which are
// pulled back from the edges' curves. A null handle, a missing surface or a failure of the kernel
// changes nothing. The coedges of edges without a curve keep their parameter curves.
namespace krModeling::CNetTopo {

SurfaceRef transformedSurface(Face face, const krLinear::AffineMatrix& matrix);  // a copy, or null

// Leaves the orientation alone. For a new face call Topology::setSurface() and then
// recomputeParamCurves(), which finds it.
bool setSurfaceAndPullBack(Topology& topology, const Tolerances& tolerances, Face face,
                           SurfaceRef surface, ModType type);
// Makes parameter curves on the surface that the face has. The first loop tells the orientation.
void recomputeParamCurves(Topology& topology, const Tolerances& tolerances, Face face);
// Mode 0 ignores the matrix, 1 announces a move, any other a transformation. The largest loop tells
// the orientation.
void setSurfaceOnFaceAsCopyFromFace(Topology& topology, Face target, Face source,
                                    const Tolerances& tolerances,
                                    const krLinear::AffineMatrix& matrix, int mode);

// translateSurface and transformSurface leave parameter curves and orientation alone.
void translateSurface(Topology& topology, Face face, const krLinear::Vector& vector);
void transformSurface(Topology& topology, Face face, const krLinear::AffineMatrix& matrix);

}  // namespace krModeling::CNetTopo
