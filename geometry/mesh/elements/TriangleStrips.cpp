#include "geometry/mesh/elements/TriangleStrips.h"

#include <algorithm>

namespace krGeom {

// Read backwards, a strip of odd length begins with a triangle that was odd before. In one of even
// length the first triangle becomes a strip of its own, and the others shift by one.
void reverseStrips(MeshSequence& strips) {
  const auto mustBeCut = [](int length) { return length > 4 && length % 2 == 0; };
  const int cuts =
      int(std::count_if(strips.lengths(), strips.lengths() + strips.size(), mustBeCut));
  MeshSequence reversed;
  reversed.resize(strips.numIndices() + 2 * cuts, strips.size() + cuts);
  const int* s = strips.indices();
  int* out = reversed.indices();
  int* outLength = reversed.lengths();
  for (int i = 0; i < strips.size(); ++i) {
    int length = strips.lengths()[i];
    const int* next = s + length;
    if (mustBeCut(length)) {
      out = std::reverse_copy(s, s + 3, out);
      *outLength++ = 3;
      out = std::copy(s + 1, next, out);
      --length;
    } else if (length == 4) {
      for (const int k : {0, 2, 1, 3}) *out++ = s[k];
    } else {
      out = std::reverse_copy(s, next, out);
    }
    *outLength++ = length;
    s = next;
  }
  strips.swap(reversed);
}

void reverseFans(MeshSequence& fans) {
  int* f = fans.indices();
  for (int i = 0; i < fans.size(); f += fans.lengths()[i++]) {
    if (fans.lengths()[i] > 1) std::reverse(f + 1, f + fans.lengths()[i]);
  }
}

}  // namespace krGeom
