#include "krOS/pictureFile.h"

#include <fcntl.h>

#include <algorithm>
#include <cstdlib>
#include <string>

#include "krOS/File.h"

namespace krOS {

using namespace std::string_view_literals;
using krString::IString;

namespace {

constexpr std::string_view kMarks[] = {
    "\x89PNG\r\n"sv,       // PNG
    "\xFF\xD8\xFF"sv,      // JPEG
    "II*\0"sv,             // TIFF, little-endian
    "MM\0*"sv,             // TIFF, big-endian
    "II+\0"sv,             // the same two for large files
    "MM\0+"sv,             //
    "#?"sv,                // Radiance HDR
    "v/1\x01"sv,           // OpenEXR
    "GIF8"sv,              // GIF
    "DDS |\0\0\0"sv,       // DDS
    "8BPS"sv,              // PSD
    "\x01\xDA"sv,          // SGI
    "FOR4"sv,              // IFF
    "FOR8"sv,              // IFF
    "\x53\x80\xF6\x34"sv,  // PIC
    "\0\0\0\x0CjP  "sv,    // JPEG 2000
    "\xABKTX "sv,          // KTX
    "\0\0\1\0"sv,          // ICO
};
constexpr const char16_t* kUnmarkedSuffixes[] = {u"tga", u"icb",  u"vda", u"vst",
                                                 u"pct", u"pict", u"pcx"};

bool isPortableMap(std::string_view bytes) {  // PBM, PGM, PPM
  return bytes.size() > 2 && bytes[0] == 'P' && bytes[1] >= '1' && bytes[1] <= '6' &&
         (bytes[2] == '\n' || bytes[2] == ' ');
}

IString withoutLinks(const IString& path) {
  char* const real = realpath(systemPath(path).asChar(), nullptr);
  const IString result(real ? real : "", krString::kMultibyte);
  std::free(real);
  return result;
}

}  // namespace

bool beginsLikePicture(std::string_view bytes) {
  // Any text may begin with "BM", so the reserved bytes of that header count too.
  if (bytes.starts_with("BM") && bytes.size() >= 10) return bytes.substr(6, 4) == "\0\0\0\0"sv;
  if (bytes.starts_with("RIFF")) return bytes.size() >= 12 && bytes.substr(8, 4) == "WEBP";
  return isPortableMap(bytes) ||
         std::ranges::any_of(kMarks, [&](auto mark) { return bytes.starts_with(mark); });
}

bool isPictureFile(const IString& path) {
  FileStatus status;
  File::query(path, status);
  if (!status.isFile()) return false;  // a pipe would wait for ever
  char start[kPictureMarkSize];
  const std::int64_t count = Descriptor(path, O_RDONLY).read(start, sizeof start);
  if (count < 0) return false;
  if (beginsLikePicture({start, std::size_t(count)})) return true;
  const IString suffix = Filename(withoutLinks(path)).baseSuffix();
  return std::ranges::any_of(kUnmarkedSuffixes,
                             [&](auto s) { return suffix.compareNoCase(s) == 0; });
}

}  // namespace krOS
