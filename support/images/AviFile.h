#pragma once

#include <vector>

#include "support/images/ByteWriter.h"
#include "support/images/OutputFile.h"

namespace krSupport {

// Writes an AVI movie of up to 4 GB, frame by frame. The compressors are "Full Frames
// (Uncompressed)" and "Motion JPEG". The one chosen last, and its quality, hold for all later
// movies of the process and have no lock: make movies on one thread. Until `close` nothing lies at
// the path but what was there before, and a movie that is never closed leaves no trace.
class AviFile {
 public:
  using IString = krString::IString;

  static constexpr unsigned long kBestQuality = 10000;  // 0 leaves it to the compressor

  // An empty description keeps compressor and quality; an unknown one means no compression. The
  // frames are counted as they come, whatever `frameCount` says.
  bool create(const IString& path, int width, int height, int framesPerSecond, int frameCount,
              const IString& compressor, unsigned long quality);
  // Pixels of red, green and blue without padding, the bottom row first. After one failure all
  // later frames are refused.
  bool addFrame(const unsigned char* rgb);
  // False if a frame or the file could not be written. A movie that grew too large is sound up to
  // the frame that was refused.
  bool close();
  // Whether the movie that was created lies at its path by now.
  bool isInPlace() const { return !m_file.isOpen() && !m_file.hasFailed(); }

  // There is no dialog for choosing: this takes the values as they are and answers "cancelled".
  static bool selectCompressionOption(unsigned long window, unsigned long handler,
                                      unsigned long quality, int width, int height);
  // A handler is a compressor's four-character code. Unknown ones give empty text or 0.
  static IString getDescriptionByHandler(unsigned long handler);
  static unsigned long getHandlerByDescription(const IString& description);  // in any case
  static unsigned long getCompressorHandler();
  static unsigned long getCompressorQuality();

 private:
  using Record = ByteWriter<std::endian::little>;

  Record header() const;
  Record streamList(std::uint32_t largestFrame) const;
  void makeDib(const unsigned char* rgb);
  bool encodeFrame(const unsigned char* rgb);
  bool writeFrame();
  void writeIndex();
  std::uint64_t bitmapSize() const;
  const char* frameCode() const { return m_jpegQuality ? "00dc" : "00db"; }

  OutputFile m_file;
  int m_width = 0, m_height = 0, m_framesPerSecond = 0;
  int m_jpegQuality = 0;  // 0 without compression
  bool m_failed = false;
  std::vector<std::uint32_t> m_frameSizes;
  std::vector<unsigned char> m_frame;  // as it goes into the file
};

}  // namespace krSupport
