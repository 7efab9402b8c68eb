/*
 * Keeps many files in one archive file. A fixed header holds the position of a directory, which
 * lists where the contents of each entry lie. Opening follows that position and checks the whole
 * directory before anything can be looked up. Additions are written behind the existing bytes,
 * then comes a new directory, and last the header is turned to it, so until then the old directory
 * counts. An entry is read through stacked layers: a section of the file, decompression if needed,
 * and a checksum test. The writer's lock lasts from the first addition to close().
 */
#include "io/PackageFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "io/layers.h"
#include "krOS/File.h"
#include "krOS/errors.h"
#include "krOS/waitForDisk.h"

using krString::CString;
using krString::IString;
using krUtil::Error;

namespace {

constexpr char kMagic[] = "ioPackageFile\neliFegakcaPoi\n";
// The text before it has 28 bytes, so the digits fill bytes 28 to 47 and a newline is byte 48. The
// header thus takes 49 bytes, and the first directory of a new archive starts at 49.
constexpr int kPointerPosition = sizeof kMagic - 1;  // of the directory's position, 20 digits
constexpr int kHeaderSize = kPointerPosition + 21;
constexpr int kLongestName = 1 << 16;
constexpr int kBestRatio = 1032;  // of deflate: larger sizes are false

// The result of one call is the start value of the next, beginning with 0, so pieces give the same
// checksum as the whole.
std::uint32_t addToChecksum(std::uint32_t checksum, const void* data, std::size_t count) {
  return static_cast<std::uint32_t>(crc32_z(checksum, static_cast<const Bytef*>(data), count));
}

// Whether the name stays below the folder that it is joined to. Names are stored with "/" only.
bool isSafe(const CString& name) {
  if (name.isEmpty() || name.length() > kLongestName || name[0] == '/' || name[1] == ':')
    return false;
  const std::string_view text = krString::View<char>(name);
  // A backslash can only come from a stored name that normalized() didn't make. It is refused
  // because it may separate folders too.
  if (text.find('\\') != text.npos) return false;
  // Tests one step between slashes at a time. "a/../../b" fails at its second step, while
  // "..a/b.." passes because only a whole step of ".." counts.
  for (std::size_t start = 0; start <= text.size();) {
    const std::size_t end = std::min(text.find('/', start), text.size());
    if (text.substr(start, end - start) == "..") return false;
    start = end + 1;
  }
  return true;
}

// Takes away one leading slash only: "/a/b" becomes "a/b", but "//etc/x" becomes "/etc/x", which
// isSafe() then refuses. Additions and lookups both pass through here, so that they agree on the
// name.
CString normalized(const IString& name) {
  CString result = krOS::systemPath(name);
  if (result[0] == '/') result.erase(0, 1);
  return result;
}

// Compares device and inode, so it sees the same file through another path or link, and a
// different one that has taken over a path.
bool isSameFile(const krOS::Descriptor& a, const krOS::Descriptor& b) {
  struct stat x, y;
  return fstat(a.get(), &x) == 0 && fstat(b.get(), &y) == 0 && x.st_dev == y.st_dev &&
         x.st_ino == y.st_ino;
}

// The width is fixed so that update() can overwrite the old position in place. 49 becomes 18
// zeros, "49" and a newline; with the final zero that fills the 22 bytes.
void makePointer(char (&text)[22], std::int64_t position) {
  std::snprintf(text, sizeof text, "%020lld\n", static_cast<long long>(position));
}

// Reads and writes the numbers of a directory, little-endian, and adds up its checksum.
class DirectoryReader {
 public:
  explicit DirectoryReader(io::InputLayer& input) : m_input(input) {}

  bool read(void* data, int count) {
    if (m_input.read(static_cast<char*>(data), count) != count) return false;
    m_checksum = addToChecksum(m_checksum, data, count);
    return true;
  }
  // The last byte is the highest, so the loop runs from the end: 39 1 0 0 gives 256 + 39 = 295,
  // whatever the byte order of the machine.
  template <class T>
  bool read(T& number) {
    unsigned char bytes[sizeof number];
    if (!read(bytes, sizeof bytes)) return false;
    std::uint64_t value = 0;
    for (int i = sizeof bytes; i-- > 0;) value = value << 8 | bytes[i];
    number = static_cast<T>(value);
    return true;
  }
  // The length is tested before memory is taken for it, so a damaged one can't ask for gigabytes.
  bool read(CString& text) {
    int length;
    if (!read(length) || length < 0 || length > kLongestName) return false;
    kr::vector<char> bytes(length);
    if (!read(bytes.data(), length)) return false;
    text.assign(krString::View<char>(bytes.data(), length));
    return true;
  }
  std::uint32_t checksum() const { return m_checksum; }

 private:
  io::InputLayer& m_input;
  std::uint32_t m_checksum = 0;
};

class DirectoryWriter {
 public:
  explicit DirectoryWriter(io::OutputLayer& output) : m_output(output) {}

  void write(const void* data, int count) {
    m_output.write(static_cast<const char*>(data), count);
    m_checksum = addToChecksum(m_checksum, data, count);
  }
  // The type of the argument decides how many bytes are written. It has to match the type that
  // readDirectory() reads in the same place.
  template <class T>
  void write(T number) {
    unsigned char bytes[sizeof number];
    for (unsigned i = 0; i < sizeof bytes; ++i)
      bytes[i] = static_cast<unsigned char>(static_cast<std::uint64_t>(number) >> 8 * i);
    write(bytes, sizeof bytes);
  }
  void write(const CString& text) {
    write(static_cast<int>(text.length()));
    write(text.asChar(), text.length());
  }
  std::uint32_t checksum() const { return m_checksum; }

 private:
  io::OutputLayer& m_output;
  std::uint32_t m_checksum = 0;
};

}  // namespace

namespace io {

// The original bytes of an entry. A read from the start to the end also tests their checksum: the
// last piece is only handed out if all of them were right.
class EntryInput : public InputLayer {
 public:
  EntryInput(int& status, std::unique_ptr<InputLayer> data, std::int64_t size,
             std::uint32_t checksum)
      : InputLayer(status, std::move(data)), m_size(size), m_expected(checksum) {}

  // The position belongs to the end of the buffered piece, so what is still unread is taken off:
  // 1000 with 100 bytes unread means 900.
  std::int64_t tell() const override { return m_position - (m_end - m_next); }

  // A negative position means the end. Bytes already buffered are dropped, even if the target lies
  // among them.
  bool seek(std::int64_t position) override {
    if (position < 0) position = m_size;
    if (position == tell()) return true;
    m_next = m_end = nullptr;
    if (!below->seek(position)) {  // compressed
      // Decompression only runs forward. To go back, the file layer is rewound and moved into a
      // new decompressor, and the bytes before the target are skipped. Going from 600000 to 3
      // skips 3 bytes from the start.
      if (position < m_position) {
        below->below->seek(0);
        below = std::make_unique<CompressionInput>(m_status, std::move(below->below));
        m_position = 0;
      }
      below->skip(position - m_position);
    }
    m_position = position;
    // The checksum covers the entry from its first byte, so after a jump into the middle it can't
    // be compared. Going back to 0 starts a new complete test.
    m_checksum = 0;
    m_isWhole = position == 0;
    return true;
  }

  void releaseDescriptor() override {
    // Without buffered bytes tell() equals m_position. Otherwise seek(0) could return early at a
    // position of 0 while the layer below is already further on.
    m_next = m_end = nullptr;  // they may lie in the buffer of a layer below
    seek(0);
    below->releaseDescriptor();
  }

 private:
  // Lends out the buffer of the layer below instead of copying it, and marks it as used there. If
  // that layer ends before m_size is reached, the empty piece counts as damage.
  bool fill() override {
    if (m_position >= m_size) return false;
    if (below->m_next == below->m_end && !below->fill()) return accept(nullptr, 0);
    m_next = below->m_next;
    m_end = below->m_next = below->m_end;
    if (accept(m_next, m_end - m_next)) return true;
    m_next = m_end = nullptr;
    return false;
  }

  // Large reads go past the buffer into the caller's memory, but not beyond the entry's size. If
  // the last piece fails the test, its bytes are already there, and the 0 says that they don't
  // count.
  std::int64_t readDirectly(char* data, std::int64_t count) override {
    if (count < kBufferSize || m_position >= m_size) return 0;
    const std::int64_t n = below->read(data, std::min(count, m_size - m_position));
    return accept(data, n) ? n : 0;
  }

  // Refuses an empty piece, one that passes the expected size, and a last one with which the
  // checksum turns out wrong. An entry of size 0 never gets here, since fill() stops before.
  bool accept(const char* data, std::int64_t count) {
    m_position += count;
    if (m_isWhole) m_checksum = addToChecksum(m_checksum, data, count);
    const bool complete = m_position == m_size;
    if (count > 0 && m_position <= m_size && !(complete && m_isWhole && m_checksum != m_expected))
      return true;
    fail(Status::kBadChecksum);
    return false;
  }

  const std::int64_t m_size;
  const std::uint32_t m_expected;
  std::int64_t m_position = 0;  // of m_end
  std::uint32_t m_checksum = 0;
  bool m_isWhole = true;  // nothing was left out so far
};

}  // namespace io

// The stream gets its own duplicate of the descriptor, or a share of the map, so it doesn't depend
// on m_file staying open. Null means that no descriptor could be duplicated.
std::unique_ptr<io::InputLayer> ioPackageFileEntry::open(int& status) const {
  const auto& map = m_package->m_map;
  krOS::Descriptor file(map ? -1 : fcntl(m_package->m_file.get(), F_DUPFD_CLOEXEC, 0));
  if (!file && !map) return nullptr;
  std::unique_ptr<io::InputLayer> data =
      std::make_unique<io::FileInput>(status, std::move(file), m_offset, m_storedSize, map);
  if (m_compressed) data = std::make_unique<io::CompressionInput>(status, std::move(data));
  // This layer must be on top: the checksum is of the uncompressed bytes, and its seek() expects
  // the file layer right below the decompressor.
  return std::make_unique<io::EntryInput>(status, std::move(data), m_size, m_checksum);
}

ioPackageFile::ioPackageFile() = default;
ioPackageFile::~ioPackageFile() { close(); }

Error ioPackageFile::failure(const char* what) const { return Error(1, "%s: %S", what, m_path); }

Error ioPackageFile::open(const IString& path) {
  close();
  m_path = path;
  m_file = krOS::Descriptor(path, O_RDONLY);
  // O_EXCL makes creation fail if somebody else has made the file since the first attempt, instead
  // of writing over it.
  return !m_file && errno == ENOENT
             ? create(path, krOS::Descriptor(path, O_WRONLY | O_CREAT | O_EXCL))
             : openExisting();
}

// An empty archive has 57 bytes: the header, a count of 0 and a checksum, each of the last two
// with 4 bytes. It is then opened like any other.
Error ioPackageFile::create(const IString& path, krOS::Descriptor file) {
  close();
  m_path = path;
  if (!file)
    return Error(1, "cannot create the package file %S: %S", m_path,
                 krOS::getLastWin32ErrorMessage());
  int status = 0;
  io::FileOutput output(status, std::move(file));
  char pointer[22];
  makePointer(pointer, kHeaderSize);
  output.write(kMagic, kPointerPosition);
  output.write(pointer, 21);
  DirectoryWriter directory(output);
  directory.write(0);
  // The checksum is taken before write() adds these four bytes to it, so it covers only what
  // precedes it.
  directory.write(directory.checksum());
  output.finish();
  if (status != 0) {
    // A half-written file would be refused by the next open(), while a missing one is made anew.
    krOS::fileDelete(m_path);
    return failure("cannot write the package file");
  }
  m_file = krOS::Descriptor(path, O_RDONLY);
  return openExisting();
}

// Needs errno as the failed opening left it. After a bad directory close() also drops the entries
// that were read before the damage showed.
Error ioPackageFile::openExisting() {
  if (!m_file)
    return Error(1, "cannot open the package file %S: %S", m_path,
                 krOS::getLastWin32ErrorMessage());
  const Error error = readDirectory();
  if (error.num() != 0) close();
  return error;
}

// What the header says, 0 for nonsense; -1 without a header.
std::int64_t ioPackageFile::directoryPosition() const {
  // The extra byte stays zero and ends the text for strtoll.
  char header[kHeaderSize + 1] = "";
  if (m_file.readAt(0, header, kHeaderSize) != kHeaderSize ||
      std::memcmp(header, kMagic, kPointerPosition) != 0)
    return -1;
  char* end;
  errno = 0;
  const std::int64_t position = std::strtoll(header + kPointerPosition, &end, 10);
  // Twenty digits can exceed 64 bits, which sets errno. The number must also end exactly at the
  // newline.
  const bool sound = errno == 0 && end == header + kHeaderSize - 1 && *end == '\n';
  return sound && position >= kHeaderSize ? position : 0;
}

// Trusts nothing: every number is tested before it is used. The size is asked for after the
// position, since another program may be adding something.
Error ioPackageFile::readDirectory() {
  m_directory = directoryPosition();
  if (m_directory < 0) return failure("not a package file");
  struct stat info;
  const std::int64_t fileSize = fstat(m_file.get(), &info) == 0 ? info.st_size : 0;
  if (m_directory == 0 || m_directory > fileSize)
    return failure("the directory of the package file is missing");

  int status = 0;
  io::FileInput input(status, krOS::Descriptor(fcntl(m_file.get(), F_DUPFD_CLOEXEC, 0)),
                      m_directory);
  DirectoryReader directory(input);
  int count = 0;
  // No memory is reserved by this count, so a false large one just ends at the first entry that
  // can't be read.
  bool sound = directory.read(count) && count >= 0;
  for (int i = 0; i < count && sound; ++i) {
    auto entry = std::make_unique<Entry>();
    Entry& e = *entry;
    sound = directory.read(e.m_name) && directory.read(e.m_offset) &&
            directory.read(e.m_storedSize) && directory.read(e.m_size) &&
            directory.read(e.m_timeStamp) && directory.read(e.m_compressed) &&
            directory.read(e.m_checksum);
    // Subtracting and dividing avoid the overflow that sums and products of false numbers could
    // cause. With 10 stored bytes a compressed entry may claim up to 11351, since 11351 / 1032 is
    // still 10.
    sound = sound && isSafe(e.m_name) && e.m_offset >= kHeaderSize && e.m_offset <= fileSize &&
            e.m_storedSize >= 0 && e.m_storedSize <= fileSize - e.m_offset && e.m_size >= 0 &&
            (e.m_compressed == 1 ? e.m_size / kBestRatio <= e.m_storedSize
                                 : e.m_compressed == 0 && e.m_size == e.m_storedSize);
    if (!sound) break;
    e.m_package = this;
    // If a name occurs twice, the later entry wins. The pointer stays right when the entry moves
    // into the list, as only its owner changes.
    m_byName[e.m_name] = entry.get();
    m_entries.append(std::move(entry));
  }
  // Taken before the stored checksum is read, because reading adds those bytes too.
  const std::uint32_t actual = directory.checksum();
  std::uint32_t expected = 0;
  if (!sound || !directory.read(expected) || expected != actual)
    return failure("the directory of the package file is damaged");
  return Error();
}

void ioPackageFile::releaseDescriptor() {
  struct stat info;
  if (fstat(m_file.get(), &info) != 0) return;
  // If no map comes back, open() goes on duplicating m_file.
  krOS::MappedFile map = krOS::mapIfManyAreOpen(m_file, 0, info.st_size);
  if (map) m_map = std::make_shared<krOS::MappedFile>(std::move(map));
}

const ioPackageFileEntry* ioPackageFile::getEntry(const IString& name) const {
  const auto place = m_byName.find(normalized(name));
  return place == m_byName.end() ? nullptr : place.value();
}

// New contents go behind everything that exists. One writer at a time, and only one that knows all
// entries, or some would get lost.
Error ioPackageFile::startWriting() {
  if (!m_file) return Error(1, "no package file is open");
  if (!m_output) {
    krOS::Descriptor file(m_path, O_WRONLY);
    if (!file)
      return Error(1, "cannot write the package file %S: %S", m_path,
                   krOS::getLastWin32ErrorMessage());
    if (flock(file.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
      return failure("another program is writing the package file");
    // Tested under the lock, since another writer may have finished just before. Each update()
    // puts its directory further back, so an equal position means that no entries were added.
    if (!isSameFile(file, m_file) || directoryPosition() != m_directory)
      return failure("another program has changed the package file");
    m_status = 0;
    m_output = std::make_unique<io::FileOutput>(m_status, std::move(file));
    m_output->seek(-1);
    // close() cuts the file back to this size unless an update() succeeds.
    m_soundSize = m_output->tell();
  }
  return m_status == 0 ? Error() : failure("cannot write the package file");
}

Error ioPackageFile::addEntry(const krOS::Filename& file, const IString& name, bool compress) {
  const Error startError = startWriting();
  if (startError.num() != 0) return startError;
  auto entry = std::make_unique<Entry>();
  entry->m_name = normalized(name);
  if (!isSafe(entry->m_name)) return Error(1, "not a name for a package entry: %S", name);

  const auto readError = [&] {
    return Error(1, "cannot read %S: %S", file.getPath(), krOS::getLastWin32ErrorMessage());
  };
  const krOS::Descriptor source(file.getPath(), O_RDONLY);
  struct stat info;
  if (!source || fstat(source.get(), &info) != 0) return readError();
  // Its end would move away with each piece that is copied.
  if (isSameFile(source, m_file)) return failure("a package file can't hold itself");
  entry->m_timeStamp = info.st_mtime;
  entry->m_compressed = compress;
  entry->m_offset = m_output->tell();

  if (compress) {
    if (!m_compressor) m_compressor = std::make_unique<io::CompressionOutput>(m_status, nullptr);
    // The compressor takes over the file output and then takes its place in m_output, so the loop
    // below writes the same way in both cases.
    m_compressor->below = std::move(m_output);
    m_output.swap(m_compressor);
  }
  char buffer[1 << 16];
  std::int64_t n = sizeof buffer;
  // A short read is the end. A file of exactly 65536 bytes needs a second read, which returns 0.
  while (n == sizeof buffer && m_status == 0) {
    n = source.read(buffer, sizeof buffer);
    if (n < 0) break;
    m_output->write(buffer, n);
    entry->m_checksum = addToChecksum(entry->m_checksum, buffer, n);
    entry->m_size += n;
  }
  const Error error = n < 0 ? readError() : Error();
  // Also needed after a read error, or the compressor would stay in m_output. finish() comes first
  // because the stored size is measured from the position afterwards.
  if (compress) {
    m_output->finish();
    m_output.swap(m_compressor);
    m_output = std::move(m_compressor->below);
  }
  // What was already written stays behind in the file, but no entry refers to it.
  if (error.num() != 0) return error;
  if (m_status != 0) return failure("cannot write the package file");
  entry->m_storedSize = m_output->tell() - entry->m_offset;
  entry->m_package = this;
  m_added.append(std::move(entry));
  return Error();
}

bool ioPackageFile::writeDirectory() {
  // Finds the one entry that counts for each name, with additions going before older ones and
  // later additions before earlier ones. Its size is therefore the number of entries written
  // below.
  auto latest = m_byName;
  for (const auto& entry : m_added) latest[entry->m_name] = entry.get();
  DirectoryWriter directory(*m_output);
  directory.write(latest.size());
  for (const auto* entries : {&m_entries, &m_added}) {
    for (const auto& entry : *entries) {
      if (latest[entry->m_name] != entry.get()) continue;
      directory.write(entry->m_name);
      directory.write(entry->m_offset);
      directory.write(entry->m_storedSize);
      directory.write(entry->m_size);
      directory.write(entry->m_timeStamp);
      directory.write(entry->m_compressed);
      directory.write(entry->m_checksum);
    }
  }
  directory.write(directory.checksum());
  m_output->flush();
  return m_status == 0 && krOS::waitForDisk(m_file);
}

// The header points to the new directory only when everything has reached the disk.
Error ioPackageFile::update() {
  if (m_added.isEmpty()) return m_file ? Error() : Error(1, "no package file is open");
  // The new directory begins here, behind the added contents.
  const std::int64_t start = m_output->tell();
  if (!writeDirectory()) return failure("cannot write the package file");
  const std::int64_t end = m_output->tell();
  char pointer[22];
  makePointer(pointer, start);
  m_output->seek(kPointerPosition);
  m_output->write(pointer, 21);
  // Back to the end, so that the next addition doesn't overwrite what follows the header.
  m_output->seek(end);
  if (m_status != 0) return failure("cannot write the package file");

  m_directory = start;
  m_soundSize = end;
  for (auto& entry : m_added) {
    m_byName[entry->m_name] = entry.get();
    m_entries.append(std::move(entry));
  }
  m_added.clear();
  return Error();
}

// Cuts off what no update() has confirmed, and only then lets go of the output and its lock.
// Pointers from getEntry() end here. Without an open archive it does nothing and succeeds.
Error ioPackageFile::close() {
  bool well = true;
  if (m_output) {
    well = m_output->truncate(m_soundSize);
    m_output->finish();
    well = well && m_status == 0;
  }
  m_output.reset();
  m_added.clear();
  m_byName.clear();
  m_entries.clear();
  m_file.close();
  m_map.reset();
  return well ? Error() : failure("cannot write the package file");
}
