#pragma once

#include <span>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// Closing the joint between two stretches of a fillet that were fitted apart.

// Continues the section splines A and B until they meet half way, or walls and tubes at a corner of
// their rail in a mitre. With join_mode 1 a kink is smoothed too, unless the rail or the sides have
// one between the section i, which starts B, and the one before it. Nothing happens with join_mode
// -1, and to a spline of two control points.
void zs_msf_join_fit_pieces(int join_mode, const zs_msf_header* header, int i, nq_spline* A,
                            nq_spline* B);

namespace msf {

// Joins two pieces as zs_msf_join_fit_pieces does, with mitres within `slack` tolerances. False
// when a tube is too short for its mitre.
bool joinPieces(int join_mode, const zs_msf_header* header, int i, nq_spline* A, nq_spline* B,
                double slack = 1);

// Whether neither side has a kink between section i and the one before it.
bool sidesAreSmooth(const zs_msf_header* header, int i);

// A control point of a joint with its neighbours along the rail.
struct JointPoint {
  Vector before, at, behind;
  double reach;  // how far it may move
};

// Moves each point onto the chord of its neighbours, all at the same ratio, which makes the joint
// tangent.
void zs_msf_move_to_chord(std::span<JointPoint> joint);

}  // namespace msf
