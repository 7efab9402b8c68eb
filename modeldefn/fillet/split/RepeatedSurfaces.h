#pragma once

#include "modeldefn/fillet/records/Records.h"

// A joint between two pieces of a rail on one surface, made to look like a change of surface.

// On a tube, wall or panel gap, a piece on the same entry as the piece before gets a duplicate of
// it, and so do its sections. The number of duplicates.
int zs_msf_dup_repeated_rail_srfs(zs_msf_header* header);
void zs_msf_undup_rail_srfs(zs_msf_header* header);  // all is as before
