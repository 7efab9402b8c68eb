#pragma once

#include <cstddef>

#include "krUtil/Error.h"

namespace krOS {

// A stream of bytes. Both operations move everything or fail; the count, if one is asked for,
// tells how far they came. Reading fails with code 4 where the data ends in good order.
class IOStream {
 public:
  virtual ~IOStream() = default;
  virtual krUtil::Error read(void* buffer, std::size_t size, std::size_t* got) = 0;
  virtual krUtil::Error write(const void* buffer, std::size_t size, std::size_t* sent) = 0;
};

}  // namespace krOS
