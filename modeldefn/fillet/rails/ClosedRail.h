#pragma once

#include <vector>

#include "modeldefn/fillet/records/Records.h"

// 0 unless the fillet's rail ends where it starts, in the same direction, and the clip leaves it
// whole. Then 1 when the radius differs at the two ends, 2 when only its slope does, else 3. Two
// free rails must both be closed.
int zs_msf_q_closed(const zs_msf_header* header);

namespace msf {

// The widest gap, in tolerances, between the ends of what is closed: each piece of a rail may miss
// the next by some.
constexpr double kClosedGap = 10;

constexpr double kGreatestKink = 0.0175;  // the sine of one degree

// How far apart the ends of a ring may lie: kClosedGap, and as far as the ball's centre leaps when
// it rolls over a crease with that sine.
double closedGap(const zs_msf_header* header, double sine = kGreatestKink);

// Whether the centre rail comes back to its start, whatever the clip and the radius.
bool isRing(const zs_msf_header* header);

// Round a ring, u goes on beyond both ends of the rail. There these give the u within the rail for
// the same place, and for the radius, which goes on straight if it ends otherwise than it starts.
double placeOnRail(const zs_msf_header* header, double u);
double placeOnLaw(const zs_msf_header* header, double u);

// How far from the rail's own u a place on it may recur: 0, and round a ring a turn either way.
std::vector<double> turnsRoundRail(const zs_msf_header* header);

}  // namespace msf
