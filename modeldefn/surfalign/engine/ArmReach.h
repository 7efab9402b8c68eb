#pragma once

#include "modeldefn/surfalign/engine/AlignJob.h"

// How long the arms of an aligned edge may be: each ends before it meets its neighbours, and is at
// most as long as the master's radius across the edge. Longer ones would fold the slave, or bend it
// far out, since the third point rises with the square of the arm.

namespace surfalign {

// Shortens what is too long, as a change of the slave's parameter would. Nothing happens for G0,
// along a direction, or where the caller gives the arms.
void limitArms(const AlignJob& job, const nq_surface* slave, std::span<Station> stations);

// The fourth row of other slaves is drawn in for the third order; a far edge stays in place.
inline bool hasFarEdgeInFourthRow(const nq_surface* slave) { return slave->degv + slave->nsv == 4; }
// Whether such an edge is near enough. The stations are those of the aligned slave.
bool hasRoomForThirdOrder(const AlignJob& job, std::span<const Station> stations);

}  // namespace surfalign
