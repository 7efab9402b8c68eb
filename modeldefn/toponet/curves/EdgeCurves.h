#pragma once

#include "krLinear/Matrix.h"
#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

// Ways to give an edge its curve, range and direction. A curve that is handed in becomes the edge's
// without being copied. None moves a vertex. A null handle or a missing curve changes nothing.
namespace krModeling::CNetTopo {

void setCurveWithEndPoints(Topology& topology, Edge edge, SplineRef curve, bool reversed);  // whole
void setCurveKeepParams(Topology& topology, Edge edge, SplineRef curve, bool reversed);
void setLineCurve(Topology& topology, Edge edge);  // over [0, 1]

// The part between the points closest to the vertices. `reversed` counts for a closed edge, and
// tells which end of a closed curve a vertex on its seam means.
void setCurveProjectVertices(Topology& topology, Edge edge, SplineRef curve, bool reversed);

// Fits a copy of the edge's curve between its vertices, which have moved: turned, and scaled or
// only stretched along the chord. That of a closed edge is only moved.
void setCurveScaleRotate(const Tolerances& tolerances, Topology& topology, Edge edge,
                         bool stretchOnly);

void setCurveCopyAnotherEdge(Topology& topology, Edge target, Edge source,
                             const krLinear::AffineMatrix& matrix, bool reversed);

// The image of the coedge's parameter curve on its face becomes the curve of its edge.
bool setCurveFromParamCurve(const Tolerances& tolerances, Topology& topology, Coedge coedge);

// A vertex that is near enough already is only declared consistent.
void setPositionTolerance(const Tolerances& tolerances, Topology& topology, Vertex vertex,
                          const krLinear::Point& point);

}  // namespace krModeling::CNetTopo
