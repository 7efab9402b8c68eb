#pragma once

#include <memory>
#include <vector>

#include "krString/IString.h"
#include "support/objects/VoidPointer.h"

namespace krSupport {

// Decodes any frame of the first video stream of an AVI file: Motion JPEG, or plain bitmaps of 8,
// 16, 24 or 32 bits. The file stays open. One thread at a time.
class AviFrames {
 public:
  AviFrames();
  ~AviFrames();

  // A failure leaves no movie, and most say why on the standard error stream. A stream whose rate
  // field is above 1000 is refused.
  bool load(const krString::IString& path);

  // The frame gets pixels of blue, green, red and alpha, the bottom row first or, with `flip`, the
  // top row. It stays at its address until the next `load`.
  bool set(unsigned index, bool flip);
  VoidPointer frame() { return m_frame.empty() ? nullptr : m_frame.data(); }

  int width() const;
  int height() const;
  unsigned getFrameCount() const;

 private:
  class Movie;

  std::unique_ptr<Movie> m_movie;
  std::vector<unsigned char> m_frame;
};

}  // namespace krSupport
