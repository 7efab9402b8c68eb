#pragma once

#include "modeldefn/fillet/records/Records.h"

// Edge alignment: a fillet is fitted anew so that its ends, and the sections where it passes from
// face to face, continue the edges of those faces. For its ends to get there, the fillet must reach
// beyond both sides.

// The header holds a rolling, free-form or profile fillet; see AlignData.h for the three codes.
// The fit options replace the header's; 4 added to joinMode lets the fit match a side that the
// fillet follows along an edge. *result is new, and `max_dev` tells of it. Where there is nothing
// to align, or that fails or folds the surface, it is the plain fillet, for which the header takes
// these options over.
//
// 0 done, 2 not within the tolerance. -1 no such fillet, -3 or -4 it could not be fitted or
// extended again, -10 aborted. A rolling fillet in several surfaces changes only in the first and
// the last, unless edges are followed all along; when neither can be aligned the result is -1 to -3
// too.
int zs_msf_eAlign(zs_msf_header* header, const int* code, int uDegree, int joinMode, int bezSpans,
                  nq_srfl** result);
