#pragma once

#include "modeldefn/fillet/records/Records.h"

// Questions about the shape of a fitted header's surfaces, whatever they miss of the sections.

namespace msf {

// Whether one turns over somewhere: lines along the rail run back for more than the tolerance.
bool surfacesTurnOver(const zs_msf_header* header);

// Whether the surfaces turn over or, on free rails, run back along these, lie on a side now with
// their front, now with their back, or cross themselves.
bool liesUpsideDown(const zs_msf_header* header);

}  // namespace msf
