#pragma once

#include "tessellation/boundary/ShellFaceTesselation.h"

namespace krTess {

// Checks the sampled loops of a face. Where chords cross although their curves
// may not, or leave a hole outside, edges are refined. A loop that still crosses itself or another
// one, or has no area, is marked invalid and reported with the face's number, which counts from 1.
void checkBoundaries(const ShellFaceTesselation& face, int faceNumber, int faceCount);

}  // namespace krTess
