#pragma once

#include "krGeom/MeshSequence.h"
#include "krGeom/records.h"

namespace krGeom {

// Triangle k of a strip: the odd ones run the other way.
inline MeshTriangle stripTriangle(const int* strip, int k) {
  return {{strip[k + k % 2], strip[k + 1 - k % 2], strip[k + 2]}};
}

// Turn every triangle of the strips, or fans, over. A strip of even length has to be cut in two for
// that, unless its length is 4.
void reverseStrips(MeshSequence& strips);
void reverseFans(MeshSequence& fans);

}  // namespace krGeom
