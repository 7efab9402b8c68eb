#pragma once

#include <optional>
#include <vector>

#include "support/images/InputFile.h"

namespace krSupport {

// Where an AVI file keeps its first video stream. All of it lies within the file.
struct AviContents {
  struct Extent {
    std::uint64_t position = 0;
    std::uint32_t size = 0;
  };

  int stream = -1;  // its number; -1 if there is none
  std::uint32_t rate = 0, length = 0;
  Extent format;               // a bitmap header, and the palette if there is one
  std::vector<Extent> frames;  // one that was dropped repeats the one before

  // Nothing for a file of another kind, or one that is cut or damaged.
  static std::optional<AviContents> read(const InputFile& file);
};

}  // namespace krSupport
