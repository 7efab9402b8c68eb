#pragma once

#include "modeldefn/fillet/align/RailTargets.h"

// One parameter for the two rails of an aligned fillet, so that the sections through its targets
// are not twisted.

namespace msf {

using SectionPair = std::array<Target, 2>;  // both ends of a section
using SectionPairs = std::vector<SectionPair>;

// Maps side 1 of the record. Returns the sections that it went by, from end to end, with their
// parameters from before; none on failure.
SectionPairs zs_msf_eAlign_sync_rails(zs_msf_header* record, const zs_msf_header* source,
                                      const AlignPlan& plan);

}  // namespace msf
