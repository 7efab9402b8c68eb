// Walks all chunks instead of trusting the index, which may be missing and of which long movies
// have another kind. That takes one small read for each.

#include "support/images/AviContents.h"

#include "support/images/AviFormat.h"

namespace krSupport {
namespace {

using avi::fourCC;

class Scanner {
 public:
  explicit Scanner(const InputFile& file) : m_file(file) {}

  // A long movie goes on in further RIFF chunks. Anything else after the first is ignored.
  std::optional<AviContents> scanFile() {
    std::uint64_t position = 0;
    for (std::uint32_t form = fourCC("AVI "); isRiff(position, form); form = fourCC("AVIX"))
      if (!scanChunk(position, m_file.size(), 0)) return std::nullopt;
    if (position == 0) return std::nullopt;
    return std::move(m_contents);
  }

 private:
  bool isRiff(std::uint64_t position, std::uint32_t form) const {
    std::uint8_t start[12];
    return m_file.read(position, start, sizeof start) && avi::u32(start) == fourCC("RIFF") &&
           avi::u32(start + 8) == form;
  }

  // Moves `position` past the chunk, which must not reach beyond `end`.
  bool scanChunk(std::uint64_t& position, std::uint64_t end, int depth) {
    constexpr int kDeepest = 4;  // the file, its frames, a group of them, and one to spare
    std::uint8_t header[avi::kChunkHeaderSize];
    if (depth > kDeepest || !m_file.read(position, header, sizeof header)) return false;
    const std::uint32_t code = avi::u32(header);
    const AviContents::Extent data{position + sizeof header, avi::u32(header + 4)};
    const std::uint64_t dataEnd = data.position + data.size;
    if (dataEnd > end) return false;
    position = dataEnd + data.size % 2;

    if (code != fourCC("RIFF") && code != fourCC("LIST")) return takeChunk(code, data);
    for (std::uint64_t inner = data.position + 4; inner + sizeof header <= dataEnd;)
      if (!scanChunk(inner, dataEnd, depth + 1)) return false;
    return true;
  }

  bool takeChunk(std::uint32_t code, AviContents::Extent data) {
    if (code == fourCC("strh")) return takeStreamHeader(data);
    if (m_contents.stream < 0) return true;
    if (code == fourCC("strf") && m_contents.stream == m_streamCount - 1) m_contents.format = data;
    if (isFrame(code)) {
      const bool dropped = data.size == 0 && !m_contents.frames.empty();
      m_contents.frames.push_back(dropped ? m_contents.frames.back() : data);
    }
    return true;
  }

  bool takeStreamHeader(AviContents::Extent data) {
    constexpr int kRateOffset = 24, kLengthOffset = 32;
    std::uint8_t fields[kLengthOffset + 4];
    if (data.size < sizeof fields || !m_file.read(data.position, fields, sizeof fields))
      return false;
    if (m_contents.stream < 0 && avi::u32(fields) == fourCC("vids")) {
      m_contents.stream = m_streamCount;
      m_contents.rate = avi::u32(fields + kRateOffset);
      m_contents.length = avi::u32(fields + kLengthOffset);
    }
    ++m_streamCount;
    return true;
  }

  bool isFrame(std::uint32_t code) const {
    const std::uint32_t ofStreamZero =
        code - (m_contents.stream / 10 + (m_contents.stream % 10 << 8));
    return ofStreamZero == fourCC("00db") || ofStreamZero == fourCC("00dc");
  }

  const InputFile& m_file;
  AviContents m_contents;
  int m_streamCount = 0;
};

}  // namespace

std::optional<AviContents> AviContents::read(const InputFile& file) {
  return Scanner(file).scanFile();
}

}  // namespace krSupport
