#pragma once

#include "modeldefn/fillet/records/Records.h"

namespace msf {

// Whether surfaces that follow each other in u pass through themselves or each other, as where the
// sections meet inside a sharp bend or run back across their own rail. A grid of points stands for
// them, so loops smaller than its cells are overlooked.
bool crossThemselves(const nq_srfl* surfaces);

}  // namespace msf
