#include "modelbase/tpf/tpf_file_header.h"

#include <cstdlib>
#include <cstring>
#include <ctime>

#include "io/BufferedStream.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

constexpr char kFirstByte = '\x8F';  // or "."
constexpr char kMagic[] = "TovraPacketFile\neliFtekcaParvoT\n";
constexpr int kLineSize = 1024;
constexpr long kKnownExperiment = 18;

bool readMagic(ioBufferedStreamInput& in) {
  constexpr int kLength = sizeof kMagic - 1;
  char bytes[1 + kLength];
  return in.readData(bytes, sizeof bytes) == sizeof bytes &&
         (bytes[0] == kFirstByte || bytes[0] == '.') &&
         std::memcmp(bytes + 1, kMagic, kLength) == 0;
}

// Without its end; false if it has none.
bool readWholeLine(ioBufferedStreamInput& in, krString::CString& text) {
  char line[kLineSize];
  in.readLine(line, kLineSize);
  const char* const end = std::strchr(line, '\n');
  if (end) text.assign(krString::View<char>(line, end - line));
  return end;
}

long leadingInteger(const char* text) { return std::strtol(text, nullptr, 10); }

bool beginsWithHeader(ioBufferedStreamInput& in) {
  return in.getStatus() == ioBufferedStream::kGood && tpf_file_header().read(in);
}

}  // namespace

void tpf_file_header::write(ioBufferedStreamOutput& out) const {
  const std::time_t now = std::time(nullptr);
  char date[26];
  out.writeChar(kFirstByte);
  out.writeString(kMagic);
  out.printf("3\n%s\n@\n", get_tpf_file_type_name(m_type));
  out.printf("product %s\n", m_productName.asChar());
  out.printf("release %s\n", m_releaseVersion.asChar());
  out.printf("version %s\n", m_partitionVersion.asChar());
  out.printf("cut %s\n", m_cutIdentifier.asChar());
  out.printf("written %d   ; %s", static_cast<int>(now), ctime_r(&now, date));
  out.printf("checksummed %d\n", m_checksummed ? 1 : 0);
  out.printf("compressed %d\n@\n", m_compressed ? 1 : 0);
}

bool tpf_file_header::read(ioBufferedStreamInput& in) {
  CString version, typeName;
  if (!readMagic(in) || !readWholeLine(in, version) || !readWholeLine(in, typeName)) return false;
  m_type = get_tpf_file_type_from_name(typeName.asChar());
  for (int c = 0; c != '@' && c >= 0;) c = in.readChar();
  in.readChar();

  if (!readKeys(in) || m_productName.isEmpty() || m_releaseVersion.isEmpty() ||
      m_cutIdentifier.isEmpty() || version.isEmpty())
    return false;
  // All three are read alike: what came later lies in further chunks.
  m_incompatibleVersion = version != "1" && version != "2" && version != "3";
  if (!m_incompatibleVersion) m_fileVersion = version;
  return !m_incompatibleVersion;
}

bool tpf_file_header::readKeys(ioBufferedStreamInput& in) {
  for (;;) {
    char line[kLineSize];
    in.readLine(line, kLineSize);
    const char* const blank = std::strchr(line, ' ');
    if (line[0] == '@' || !blank) return true;
    if (!takeKey(krString::View<char>(line, blank - line), blank + 1)) return false;
  }
}

// The value still has its line end.
bool tpf_file_header::takeKey(const CString& key, const char* value) {
  if (key == "product") {
    m_productName = value;
  } else if (key == "release") {
    m_releaseVersion = value;
  } else if (key == "cut") {
    m_cutIdentifier = value;
  } else if (key == "version") {
    const char* const end = std::strchr(value, '\n');
    if (!end || (end != value && leadingInteger(value) != 1)) return false;
    m_partitionVersion.assign(end == value ? "1" : krString::View<char>(value, end - value));
  } else if (key == "written") {
    m_timeStamp = static_cast<int>(leadingInteger(value));
  } else if (key == "checksummed") {
    m_checksummed = leadingInteger(value) > 0;
  } else if (key == "compressed") {
    m_compressed = leadingInteger(value) > 0;
  } else if (key == "experiment") {
    return leadingInteger(value) == kKnownExperiment;
  }
  return true;
}

bool isFileTPF(const krString::IString& path) {
  ioBufferedStreamInput in;
  in.openFile(path);
  return beginsWithHeader(in);
}

bool isFileTPF(const ioPackageFileEntry* entry) {
  ioBufferedStreamInput in;
  in.openPackageFileEntry(entry);
  return beginsWithHeader(in);
}

void tpf_dynamic_header::writeTPF(tpf_write_interface& out) const {
  out.startPacket(typeid(tpf_dynamic_header), nullptr);
  for (const std::int64_t value : {modelBaseOffset, modelBaseSize, modelDefnOffset, modelDefnSize})
    out.context().writeInt64(value);
  out.endPacket();
}

void tpf_dynamic_header::readTPF(tpf_read_interface& in) {
  const kr::Reference<tpf_dynamic_header> header = new tpf_dynamic_header;
  header->modelBaseOffset = in.context().readInt64();
  header->modelBaseSize = in.context().readInt64();
  header->modelDefnOffset = in.context().readInt64();
  header->modelDefnSize = in.context().readInt64();
  in.setTPFDynamicHeader(header);
}

}  // namespace krModelDefn
