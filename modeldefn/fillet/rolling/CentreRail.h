#pragma once

#include "modeldefn/fillet/records/Records.h"

// The path of a ball that rolls between the two sides: where their offsets by `radius` meet. A
// chordal fillet takes a quarter of its mean chord for that, or less if a far shorter one has to
// lie there, too, and stores it there.

// Builds the rail, unless the header has one for this distance, and frees the later stages. The
// number of pieces; 0, and no rail, unless there is exactly one smooth path. Setbacks (chord types
// 2 and 5) follow the sides' common edge where that is not much shorter.
int zs_msf_cenRail_bld(zs_msf_header* header);

// The two candidates, for a header without rail. Outputs may be null; `closed` as zs_msf_q_closed.
int zs_msf_cenRail_from_offsets(zs_msf_header* header, int wantLength, double* length, int* closed);
int zs_msf_cenRail_from_common_edges(zs_msf_header* header, int wantLength, double* length);

namespace msf {

// Frees a centre rail that was built for another size, with the later stages.
void dropOutdatedRail(zs_msf_header* header);
// Notes in the header's rail which size it is for.
void stampRail(zs_msf_header* header);

// Of two candidates, one in the header and one taken out of it, keeps the first or the second.
void keepOneRail(zs_msf_header* header, zs_msf_cenRail* takenOut, bool keepTakenOut);

}  // namespace msf
