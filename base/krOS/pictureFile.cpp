#include "krOS/pictureFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <string>
#include <utility>

#include "krOS/Filename.h"

namespace krOS {

using namespace std::string_view_literals;
using krString::CString;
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
    "\xFF\x4F\xFF\x51"sv,  // its plain codestream
    "II\xBC\1"sv,          // JPEG XR
    "\0\0\0\x0CJXL "sv,    // JPEG XL
    "\xFF\x0A"sv,          // its plain codestream
    "\xABKTX "sv,          // KTX
    "\0\0\1\0"sv,          // ICO
    "\x59\xA6\x6A\x95"sv,  // Sun raster
    "SDPX"sv,              // DPX
    "XPDS"sv,              // DPX, little-endian
    "\x80\x2A\x5F\xD7"sv,  // Cineon
    "\x52\xCC"sv,          // Utah RLE
    "qoif"sv,              // QOI
    "/* XPM"sv,            // XPM
};
constexpr std::pair<std::size_t, std::string_view> kLaterMarks[] = {
    {8, "WEBP"},     {8, "ILBM"},     {8, "PBM "},  // IFF
    {4, "ftypavif"}, {4, "ftypheic"}, {4, "ftypheix"}, {4, "ftypmif1"},
};
constexpr const char16_t* kUnmarkedSuffixes[] = {u"tga", u"targa", u"icb", u"vda", u"vst",
                                                 u"pct", u"pict",  u"pcx", u"pix", u"als",
                                                 u"rla", u"rpf",   u"svg", u"xbm", u"xwd"};

bool isPortableMap(std::string_view bytes) {  // PBM, PGM, PPM, PAM, PFM
  const auto isOneOf = [](char c, std::string_view some) { return some.find(c) < some.size(); };
  return bytes.size() > 2 && bytes[0] == 'P' && isOneOf(bytes[1], "1234567Ff") &&
         isOneOf(bytes[2], " \t\r\n");
}

// Where the system has found it, with links followed.
IString nameOf(const Descriptor& file) {
  CString link;
  link.format("/proc/self/fd/%d", file.get());
  std::error_code error;
  return IString(std::filesystem::read_symlink(link.asChar(), error).c_str(), krString::kMultibyte);
}

bool isPicture(const Descriptor& file) {
  char start[kPictureMarkSize];
  const std::int64_t count = file.readAt(0, start, sizeof start);
  if (count < 0) return false;
  if (beginsLikePicture({start, std::size_t(count)})) return true;
  const IString suffix = Filename(nameOf(file)).baseSuffix();
  return std::ranges::any_of(kUnmarkedSuffixes,
                             [&](auto s) { return suffix.compareNoCase(s) == 0; });
}

}  // namespace

bool beginsLikePicture(std::string_view bytes) {
  // Any text may begin with "BM", so the reserved bytes of that header count too.
  if (bytes.starts_with("BM") && bytes.size() >= 10) return bytes.substr(6, 4) == "\0\0\0\0"sv;
  const auto has = [&](const auto& mark) {
    return bytes.size() > mark.first && bytes.substr(mark.first).starts_with(mark.second);
  };
  return isPortableMap(bytes) || std::ranges::any_of(kLaterMarks, has) ||
         std::ranges::any_of(kMarks, [&](auto mark) { return bytes.starts_with(mark); });
}

Descriptor openPicture(const IString& path) {
  Descriptor file(path, O_RDONLY | O_NONBLOCK);  // a pipe would wait for ever
  // A file server has lent the file to somebody, and gets it back in a moment.
  if (!file && errno == EWOULDBLOCK) file = Descriptor(path, O_RDONLY);
  struct stat info;
  if (!file || (fstat(file.get(), &info) == 0 && S_ISREG(info.st_mode) && isPicture(file)))
    return file;
  errno = EINVAL;
  return Descriptor();
}

}  // namespace krOS
