#pragma once

#include "modeldefn/fillet/records/Records.h"

namespace msf {

// Gives a panel gap that turns up to its parting line, and has no sections yet, the function of
// how far that is. False when an end of the rail, or half of it, has no such line.
bool zs_msf_panelGap_partingLineFun_bld(zs_msf_header* header);

}  // namespace msf
