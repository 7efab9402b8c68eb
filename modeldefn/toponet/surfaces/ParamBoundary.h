#pragma once

#include "modeldefn/toponet/core/Navigation.h"

// Boundaries in the parameter plane of a surface.
namespace krModeling::CNetTopo {

// New straight lines along the rim of the domain, each in the direction of its rising parameter.
SplineRef isoLineAtUMin(const krNQ::nqCompactSurface& surface);
SplineRef isoLineAtUMax(const krNQ::nqCompactSurface& surface);
SplineRef isoLineAtVMin(const krNQ::nqCompactSurface& surface);
SplineRef isoLineAtVMax(const krNQ::nqCompactSurface& surface);

// The curves of one boundary in their order. Null ones are passed over; gaps count as straight.
using ParamCurves = kr::vector<SplineRef>;

ParamCurves collectParamCurves(Loop loop);
bool signedParamArea(const ParamCurves& curves, double& area);  // positive counter-clockwise
// Whether a face with this outer boundary is reversed; false without curves.
bool computeFaceReversed(const ParamCurves& curves);
Loop largestParamLoop(Face face);  // by the diagonal of its box; of equal ones the first

}  // namespace krModeling::CNetTopo
