#pragma once

#include "modeldefn/fillet/records/Records.h"

// The surface that continues a fitted fillet beyond an end.

// A new piece before (side 0) or behind (1) the header's surface S, with about its speed in u; null
// when there is none. It runs straight on, but follows the sides as far as one of them goes. A
// tube's ends where it last crosses the boundary of its surfaces. Of the fillets on free rails only
// tubes and panel gaps have one.
//
// xtype 0: `ext` long, with or without sides. 1: as far as the sides go, up to about half the
// fillet's length. 2: the same with `ext` as the measure.
nq_surface* zs_msf_xtd_endSrf(const zs_msf_header* header, const nq_surface* S, int side, int xtype,
                              double ext);

namespace msf {

enum : int { kExactLength = 0, kAsFarAsSides = 1, kUpToLength = 2 };  // values of xtype

}  // namespace msf
