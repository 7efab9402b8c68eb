#pragma once

#include "modeldefn/fillet/align/RailPairing.h"

// The laws that steer the sections of an aligned fillet: straight between its targets.

namespace msf {

// Gives a record with paired rails its laws of angle and, where the codes ask for it and the
// source's sections can follow, of curvature. False when a side has fewer than two targets.
bool zs_msf_eAlign_final_laws(zs_msf_header* record, const zs_msf_header* source,
                              const AlignPlan& plan, const SectionPairs& pairs);

}  // namespace msf
