/*
 * Recognises CAD files by suffix, by text at the start of the file, or by both, as a table lays
 * down. A FileType copies its name and suffixes from its row, and matchesRow applies that row's
 * rule to a file name and the header bytes the caller has read. STL adds a test of the file size
 * for its binary form. The free functions query one shared catalogue of all types, made on first
 * use.
 */
#include "cadclient/FileType.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "krOS/File.h"
#include "krOS/bytes.h"

namespace tovraAPI {
namespace {

struct HeaderText {
  int offset = 0;
  std::string_view text;
  // With 13 for the 12 characters of "ISO-10303-21", at least one more byte must follow.
  int leastLength = 0;  // of the header, when it must be longer than the text needs
};

enum class Needs { Suffix, Header, Both, Either };

// Unused suffix places are null and unused header places have an empty text; the code that reads
// them skips both.
struct Row {
  const char* name;
  std::array<const char16_t*, 7> suffixes;
  Needs needs = Needs::Suffix;
  std::array<HeaderText, 2> headers{};  // one of them is enough
};

// FileType and matchesRow address rows by number, so inserting or moving one shifts the meaning of
// the numbers after it. Suffixes must be in lower case, because hasSuffix lowers the file's suffix
// before comparing.
constexpr Row kRows[] = {
    {"TPF", {u"tpf"}, Needs::Header, {{{1, "TovraPacketFile\neliFtekcaParvoT\n"}}}},
    {"CAI", {u"cai"}, Needs::Both, {{{0, "ISO-10303-21", 13}}}},
    {"JT", {u"jt"}},
    {"PTC",
     {u"prt.*", u"asm.*", u"g"},
     Needs::Header,
     {{{0, "#UGC:2 PART"}, {0, "#UGC:2 ASSEMBLY"}}}},
    {"KPF", {u"wire"}, Needs::Header, {{{1, "KanvasPacketFile\neliFtekcaPsavnaK\n"}}}},
    {"STEP", {u"stp", u"step"}, Needs::Both, {{{0, "ISO-10303-21"}}}},
    {"STL", {u"stl", u"stla", u"stlb"}, Needs::Either, {{{0, "solid"}, {0, "SOLID"}}}},
    {"SW", {u"sldprt", u"sldasm"}},
    {"UG", {u"prt"}, Needs::Either, {{{2, "UGII"}}}},
    {"IV", {u"iv"}, Needs::Both, {{{0, "#Fabrikon V"}}}},
    {"CSB", {u"csb"}},
    {"IGES", {u"iges", u"igs"}},
    {"DWG", {u"dwg"}},
    {"DXF", {u"dxf"}},
    {"CATIAV4", {u"model", u"mdl", u"session", u"exp", u"dlv", u"dlv3", u"dlv4"}},
    {"CATIAV5", {u"catproduct", u"catpart", u"cgr"}},
    {"FKP", {u"fkp", u"fka"}},
};

bool hasText(std::string_view header, const HeaderText& wanted) {
  // An empty text would match every header, so unused places are refused first. The offset is
  // checked because substr throws when it lies beyond the end.
  return !wanted.text.empty() && std::ssize(header) >= wanted.leastLength &&
         std::ssize(header) >= wanted.offset &&
         header.substr(wanted.offset).starts_with(wanted.text);
}

// No header or a negative length gives an empty view, which matches no header text.
std::string_view viewOf(const void* header, int length) {
  if (!header || length < 0) return {};
  return {static_cast<const char*>(header), static_cast<std::size_t>(length)};
}

// A binary file has 80 bytes of comment, the number of its triangles and 50 bytes for each.
bool isBinaryStl(const krOS::Filename& file, std::string_view header) {
  // 80 bytes of comment and 4 of count must be there before the count is read.
  if (header.size() < 84) return false;
  krOS::FileStatus status;
  if (krOS::File::query(file, status).num() != 0) return false;
  int count = 0;
  std::memcpy(&count, header.data() + 80, sizeof count);
  // Taken as unsigned and widened to 64 bits, so that neither a count above 2^31 nor the product
  // overflows. Two triangles need a file of exactly 184 bytes.
  const std::int64_t triangles = static_cast<std::uint32_t>(krOS::swapLittle(count));
  return 84 + 50 * triangles == status.getSize();
}

// Made on first use and never destroyed, so that its texts outlast every caller.
const kr::vector<FileType*>& catalogue() {
  static const auto& types = *new kr::vector<FileType*>(getFileTypes());
  return types;
}

}  // namespace

FileType::FileType(int row) : m_name(kRows[row].name) {
  for (const char16_t* suffix : kRows[row].suffixes)
    if (suffix) m_suffixes.append(suffix);
}

bool FileType::hasSuffix(const krOS::Filename& file) const {
  krString::IString suffix = file.baseSuffix();
  suffix.toLowerCase();
  // Compares whole suffixes, so a star in the table is no wildcard here.
  return !suffix.isEmpty() && std::ranges::find(m_suffixes, suffix) != m_suffixes.end();
}

bool FileType::matchesRow(int row, const krOS::Filename& file, const void* header,
                          int length) const {
  const auto hasHeader = [&] {
    return std::ranges::any_of(kRows[row].headers, [&](const HeaderText& wanted) {
      return hasText(viewOf(header, length), wanted);
    });
  };
  switch (kRows[row].needs) {
    case Needs::Suffix:
      return hasSuffix(file);
    case Needs::Header:
      return hasHeader();
    case Needs::Both:
      return hasSuffix(file) && hasHeader();
    case Needs::Either:
      return hasHeader() || hasSuffix(file);
  }
  return false;
}

bool STLFileType::testFile(const krOS::Filename& file, const void* header, int length) const {
  // The file's size is queried only when the row's own test has failed.
  return FileTypeOfRow::testFile(file, header, length) || isBinaryStl(file, viewOf(header, length));
}

// Each call creates a new set of objects that is not kept here; the catalogue holds a set of its
// own.
kr::vector<FileType*> getFileTypes() {
  return {new TPFFileType, new CAIFileType,      new JTFileType,      new PTCFileType,
          new KPFFileType, new STEPFileType,     new STLFileType,     new SWFileType,
          new UGFileType,  new FabrikonFileType, new CSBFileType,     new IGESFileType,
          new DWGFileType, new DXFFileType,      new CatiaV4FileType, new CatiaV5FileType,
          new FKPFileType};
}

bool testFile(const krOS::Filename& file, const void* header, int length) {
  return std::ranges::any_of(
      catalogue(), [&](const FileType* type) { return type->testFile(file, header, length); });
}

kr::vector<krString::CString>& getFileTypeNames() {
  // The same vector is refilled on each call, so changes made by a caller are lost and iterators
  // from an earlier call become invalid.
  static auto& names = *new kr::vector<krString::CString>;
  names.clear();
  for (FileType* type : catalogue()) names.append(type->name());
  return names;
}

const kr::vector<krString::IString>& getFileTypeSuffixes(const krString::CString& name) {
  // An unknown name gets this shared empty list, so the returned reference is valid in either
  // case.
  static const auto& none = *new kr::vector<krString::IString>;
  for (FileType* type : catalogue())
    if (type->name() == name) return type->suffixes();
  return none;
}

}  // namespace tovraAPI
