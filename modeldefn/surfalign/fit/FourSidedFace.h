#pragma once

#include "nq/nq_records.h"

// An untrimmed surface that covers a face with one loop of four edges. Its parameter lines follow
// the old ones when two opposite edges are such lines; else the edges are run through by length.
//
// Degrees, spans, passes, tolerances and outputs are those of zs_fit_black_box_srf, and so is the
// result, but for -1 when the face is of another kind. *rotation, which may be null, tells by how
// many degrees the surface's first edge is turned from the loop's.
int zs_4sided_face_to_srf(const nq_face* face, int degreeU, int degreeV, int spansU, int spansV,
                          int edgePasses, double distTol, double angleTol, int status[5],
                          double deviation[5], double normalDeviation[4], int* rotation,
                          nq_surface** result);
