#pragma once

#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/split/TubeContacts.h"

// The place between two sections at which a contact passes from one surface to the next.

namespace msf {

// Whose changes of surface count: see `split_side` of FitOptions.
constexpr bool watches(int selector, int side) {
  return selector == 2 || selector == side || (selector == 3 && side == 0);
}

struct Transition {
  double u;
  OwnedSection before, behind;  // next to it; null where the given section is as near
};

// Finds where, between `prev` and the section behind it, the surface changes. The two sections come
// as near each other as tol, or else a thousandth of the way. `contacts` is for a tube that cuts
// its surfaces, else null.
Transition zs_msf_xse_srf_transition(zs_msf_header* header, int selector, double tol,
                                     const zs_msf_xsection* prev, TubeContacts* contacts);

}  // namespace msf
