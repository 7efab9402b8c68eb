#pragma once

#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/Records.h"

namespace msf {

// Aligns a fitted profile fillet along its length with the code `alignMode`, and takes a profile
// wherever the result is divided and at its ends: the fillet's own section, turned into the aligned
// directions. None when the result is one surface. False when the alignment fails.
//
// With one rail, the aligned surfaces are written to "msf_profile_1rail_aligned.nq".
bool sampleAlignedProfiles(zs_msf_header* header, int alignMode, OwnedCurveList& profiles);

}  // namespace msf
