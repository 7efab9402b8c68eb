#pragma once

#include "modeldefn/brepfit/records.h"

// The stages of a brep_fitter that follow the making of its records, in their order. Each counts
// and reports the problems that it meets, and goes on.
namespace krModelDefn::impl {

// Makes the curves in space of edges whose surface curve has none.
void createEdgeCurvesFromPCurves(brep_fitter_impl& fitter);

// Where the face's surface is a profile that meets the axis about which it turns, finds the part on
// which the face lies.
void chooseTurnedPart(const brep_fitter_impl& fitter, face_info& info);

// Makes every face invalid that an edge without a curve bounds.
void dropFacesOfUnfittedEdges(brep_fitter_impl& fitter);

// Takes the edges out of their bounds that are points for the fit tolerance. A bound that has no
// others becomes a vertex loop at a pole, and makes its face invalid elsewhere.
void dropPointSizedEdges(brep_fitter_impl& fitter);

// Checks the surface and fits its patch. If the patch's normal runs against the surface's, the face
// and its bounds are turned.
void fitFaceSurface(brep_fitter_impl& fitter, face_info& info);

// Both cut an edge in all the bounds that use it.
void splitFaceAtG1Discontinuities(brep_fitter_impl& fitter, face_info& info);
void splitFaceAtSeamsAndPoles(brep_fitter_impl& fitter, face_info& info);

// Afterwards every bound is a vertex loop, closed in (u, v), or runs from side to side of the
// domain; else the face's projection has failed.
void projectBounds(brep_fitter_impl& fitter, face_info& info);

void buildShell(brep_fitter_impl& fitter);

}  // namespace krModelDefn::impl
