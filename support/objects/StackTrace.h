#pragma once

#include <cstdio>

#include "kr/vector.h"
#include "krString/CString.h"

namespace krSupport {

// A call stack as text, one entry for each frame, with its own line end.
class StackTrace {
 public:
  // Running stacks are not captured: always false. Whoever knows the frames fills them in.
  bool capture(int /*skip*/, int /*depth*/) { return false; }

  // Prints nothing, not even the header, when there are no frames. The header may be null.
  void output(std::FILE* stream, const char* header) const {
    if (header && !frames.isEmpty()) std::fprintf(stream, "%s\n", header);
    for (const krString::CString& frame : frames) std::fprintf(stream, "  %s", frame.asChar());
  }

  kr::vector<krString::CString> frames;
};

}  // namespace krSupport
