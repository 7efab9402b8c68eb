#include "support/images/JpegFile.h"

#include <jpeglib.h>

#include <algorithm>

#include "krUtil/Error.h"
#include "support/images/TileRows.h"

namespace krSupport {

using krString::IString;

namespace {

constexpr int kChannels = 3;

UINT16 asDensity(int density) { return std::clamp(density, 0, 0xFFFF); }

}  // namespace

struct JpegFile::Stream {
  ~Stream() { jpeg_destroy_compress(&record); }

  OutputFile file;
  jpeg_error_mgr errors{};
  jpeg_compress_struct record{};
  bool failed = false;  // then the record must not be used any more
};

JpegFile::JpegFile() = default;
JpegFile::~JpegFile() { endOutStream(); }

void JpegFile::JPEGLIB_Error_Handler(jpeg_common_struct* record) {
  char message[JMSG_LENGTH_MAX];
  record->err->format_message(record, message);
  throw krUtil::Error(1, "%s", message);
}

template <class Step>
bool JpegFile::attempt(Step step) {
  if (!m_stream || m_stream->failed) return false;
  try {
    step(m_stream->record);
    return true;
  } catch (const krUtil::Error& error) {
    m_stream->failed = true;
    return fail(u"%s", error.message());
  }
}

void JpegFile::setRes(int width, int height, bool flip) {
  setSize(width, height);
  m_flip = flip;
}

void JpegFile::setRGB(const unsigned char* rgb, int width, int height, bool flip) {
  m_pixels = rgb;
  setRes(width, height, flip);
}

void JpegFile::setDensity(int unit, int x, int y) {
  m_densityUnit = unit;
  m_xDensity = x;
  m_yDensity = y;
  m_errorMessage.erase();
}

bool JpegFile::write(const IString& path, int quality) {
  setQuality(quality);
  if (!m_pixels) return failForInvalidData();
  if (!beginOutStream(path)) return false;
  writeOutStream(m_pixels, m_height);
  return endOutStream();
}

bool JpegFile::write(const IString& path, const TileSet& tiles) {
  TileRows rows(tiles, {m_width, m_height, kChannels}, m_flip);
  if (!rows.fit()) return failForInvalidData();
  if (!beginOutStream(path)) return false;
  for (int i = 0; i < m_height; ++i)
    if (!writeOutStream(rows.row(i), 1)) break;
  return endOutStream();
}

bool JpegFile::encode(std::vector<unsigned char>& file) {
  endOutStream();
  if (!m_pixels || !hasValidSize()) return failForInvalidData();
  char* bytes = nullptr;
  std::size_t size = 0;
  std::FILE* memory = open_memstream(&bytes, &size);
  if (!memory) return false;
  m_stream = std::make_unique<Stream>();
  if (startCompressing(memory)) writeOutStream(m_pixels, m_height);
  const bool finished = endOutStream();
  const bool closed = std::fclose(memory) == 0;
  if (closed) file.assign(bytes, bytes + size);
  std::free(bytes);
  return finished && closed;
}

bool JpegFile::beginOutStream(const IString& path) {
  endOutStream();
  if (!hasValidSize()) return failForInvalidData();
  m_stream = std::make_unique<Stream>();
  if (open(m_stream->file, path) && startCompressing(m_stream->file.stream())) return true;
  m_stream.reset();
  return false;
}

bool JpegFile::hasValidSize() const {
  return hasSize() && std::max(m_width, m_height) <= JPEG_MAX_DIMENSION;
}

bool JpegFile::startCompressing(std::FILE* destination) {
  return attempt([&](jpeg_compress_struct& record) {
    record.err = jpeg_std_error(&m_stream->errors);
    record.err->error_exit = JPEGLIB_Error_Handler;
    jpeg_create_compress(&record);
    jpeg_stdio_dest(&record, destination);
    record.image_width = m_width;
    record.image_height = m_height;
    record.input_components = kChannels;
    record.in_color_space = JCS_RGB;
    jpeg_set_defaults(&record);
    jpeg_set_quality(&record, m_quality, TRUE);
    // At half the resolution the colours of thin lines and letters fade. Films keep it for players.
    if (m_quality == 100 && m_stream->file.isOpen())
      record.comp_info[0].h_samp_factor = record.comp_info[0].v_samp_factor = 1;
    record.density_unit = m_densityUnit;
    record.X_density = asDensity(m_xDensity);
    record.Y_density = asDensity(m_yDensity);
    jpeg_start_compress(&record, TRUE);
  });
}

bool JpegFile::writeOutStream(const unsigned char* rows, int rowCount) {
  if (!m_stream) return false;
  const int rowsLeft = int(m_stream->record.image_height - m_stream->record.next_scanline);
  if (!rows || rowCount > rowsLeft) return failForInvalidData();
  return attempt([&](jpeg_compress_struct& record) {
    const std::size_t rowBytes = std::size_t(record.image_width) * kChannels;
    for (int i = 0; i < rowCount; ++i) {
      JSAMPROW row = const_cast<JSAMPROW>(rows) + (m_flip ? rowCount - 1 - i : i) * rowBytes;
      jpeg_write_scanlines(&record, &row, 1);
    }
  });
}

bool JpegFile::endOutStream() {
  if (!m_stream) return true;
  const bool finished =
      attempt([](jpeg_compress_struct& record) { jpeg_finish_compress(&record); });
  const bool closed = close(m_stream->file, finished);
  m_stream.reset();
  return closed;
}

}  // namespace krSupport
