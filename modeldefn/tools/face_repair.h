#pragma once

#include "nq/nq_records.h"

// Repairs of the kernel's trimmed faces, in place. Null is ignored.

namespace krModelDefn {

// Removes the pieces of edge curves that are smaller than the tolerance, straightens those that are
// smaller than three times that, and counts both. An edge of which nothing is left goes with its
// twin; so does a boundary without edges, and a face without boundaries. Then `*face` becomes null,
// and `*list`, the head of its ring, moves on.
void md_fixBadFaceInList(nq_face** face, nq_face** list, double tolerance, int& numChanged);

// Cuts a face along the inner multiple knots of its surface. The number of new faces, which follow
// it in its ring. Ends of (u, v) curves near such a knot are moved onto it, in the whole ring.
int mo_face_split_at_multi_knots(nq_face* face, double tolerance);

// Makes the 3-D curves of all edges in the face's ring anew from their (u, v) curves. An edge for
// which that fails keeps its curve.
void mo_trim_face_refit_edges(nq_face* face, double tolerance);

}  // namespace krModelDefn
