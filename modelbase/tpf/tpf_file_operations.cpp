#include "modelbase/tpf/tpf_file_operations.h"

#include <fcntl.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "krOS/ProtectedWrite.h"

namespace krModelDefn {

using krOS::Filename;
using krString::IString;

namespace {

std::filesystem::path systemPathOf(const IString& path) {
  return krOS::systemPath(Filename(path).getPath()).asChar();
}

struct FolderEntry {
  IString path;
  bool isFolder;
};

// `isComplete` becomes false if something is left out.
kr::vector<FolderEntry> contentsOf(const IString& folder, bool& isComplete) {
  kr::vector<FolderEntry> entries;
  krOS::DirectoryIterator at(folder);
  for (at.next(); at.valid(); at.next()) {
    entries.append({at.getName(), at.onDirectory()});
    at.prune();
  }
  isComplete &= at.isComplete();
  return entries;
}

std::string readBlock(const krOS::Descriptor& file, std::int64_t position, std::size_t size) {
  std::string block(size, 0);
  block.resize(std::max<std::int64_t>(file.readAt(position, block.data(), size), 0));
  return block;
}

// In which a partition's header tells its time.
constexpr std::string_view kDateLine = "written 1234567890   ; Sun Dec 27 12:00:00 2026\n";

std::size_t findDateLine(const std::string& text, std::size_t from) {
  std::size_t at = text.find("written ", from);
  for (; at != std::string::npos; at = text.find("written ", at + 1)) {
    const std::size_t end = at + kDateLine.size() - 1;
    if (end < text.size() && text[end] == '\n' && text.compare(at + 18, 5, "   ; ") == 0) break;
  }
  return at;
}

// Where such a line ends, if the position lies in one; else -1.
std::int64_t endOfDate(const krOS::Descriptor& file, std::int64_t position) {
  const std::int64_t begin = std::max<std::int64_t>(position - kDateLine.size(), 0);
  const std::size_t line = findDateLine(readBlock(file, begin, 2 * kDateLine.size()), 0);
  if (line == std::string::npos || begin + std::int64_t(line) > position) return -1;
  const std::int64_t end = begin + line + kDateLine.size() - 1;
  return end > position ? end : -1;
}

}  // namespace

copy_result copyStreamToFile(ioBufferedStreamInput& input, krOS::Descriptor to) {
  ioBufferedStreamOutput output;
  output.openFile(std::move(to));
  if (output.getStatus() != ioBufferedStream::kGood) return copy_result::kCannotOpenTarget;
  char block[1 << 16];
  while (output.getStatus() == ioBufferedStream::kGood) {
    const int count = input.readData(block, sizeof block);
    if (count <= 0) break;
    output.writeData(block, count);
  }
  output.close();
  if (output.getStatus() != ioBufferedStream::kGood) return copy_result::kWriteFailed;
  return input.getStatus() == ioBufferedStream::kEndOfData ? copy_result::kCopied
                                                           : copy_result::kReadFailed;
}

IString absolutePath(const IString& path) {
  const Filename name(path);
  if (name.isAbsolute()) return name.getPath();
  Filename current;
  current.getCwd();
  return Filename(current.getPath(), path).getPath();
}

IString directPath(const IString& path) {
  if (path.find(u"..") == IString::npos) return path;
  const std::filesystem::path opened = krOS::systemPath(path).asChar(), text = systemPathOf(path);
  std::error_code error;
  if (std::filesystem::equivalent(opened.parent_path(), text.parent_path(), error)) return path;
  const std::filesystem::path folder =
      std::filesystem::weakly_canonical(opened.parent_path(), error);
  return error ? path : IString((folder / opened.filename()).c_str(), krString::kMultibyte);
}

IString withoutLinks(const IString& path) {
  constexpr int kMostLinks = 40;  // as many as the system follows
  std::error_code error, noLink;
  std::filesystem::path file =
      std::filesystem::weakly_canonical(krOS::systemPath(path).asChar(), error);
  for (int i = 0; i < kMostLinks && !error; ++i) {  // left are links to what doesn't exist
    const std::filesystem::path target = std::filesystem::read_symlink(file, noLink);
    if (noLink) break;
    file = std::filesystem::weakly_canonical(file.parent_path() / target, error);
  }
  return error ? absolutePath(path) : IString(file.c_str(), krString::kMultibyte);
}

IString plainFileName(const IString& name) {
  IString step = Filename(name).basename();
  step.strip(u'.');
  return step.isEmpty() ? IString(u"file") : step;
}

bool isAnythingAt(const IString& path) {
  std::error_code error;
  return std::filesystem::exists(std::filesystem::symlink_status(systemPathOf(path), error));
}

bool isSameFile(const IString& a, const IString& b) {
  std::error_code error;
  return std::filesystem::equivalent(krOS::systemPath(a).asChar(), krOS::systemPath(b).asChar(),
                                     error);
}

bool isEqual(ioBufferedStreamInput& a, ioBufferedStreamInput& b) {
  char blockOfA[1 << 16], blockOfB[1 << 16];
  for (int count = sizeof blockOfA; count == sizeof blockOfA;) {
    count = a.readData(blockOfA, sizeof blockOfA);
    if (b.readData(blockOfB, sizeof blockOfB) != count || std::memcmp(blockOfA, blockOfB, count))
      return false;
  }
  return a.getStatus() == ioBufferedStream::kEndOfData &&
         b.getStatus() == ioBufferedStream::kEndOfData;
}

bool holdSamePartitions(const IString& a, const IString& b) {
  const krOS::FileStatus status = tpf_file_operations().getStatus(a);
  const std::int64_t size = status.getSize();
  if (!status.isFile() || tpf_file_operations().getStatus(b).getSize() != size) return false;
  const krOS::Descriptor first(a, O_RDONLY), second(b, O_RDONLY);
  for (std::int64_t position = 0; position < size;) {
    const std::string ours = readBlock(first, position, 1 << 16),
                      theirs = readBlock(second, position, 1 << 16);
    if (ours.empty() || ours.size() != theirs.size()) return false;
    position += std::ranges::mismatch(ours, theirs).in1 - ours.begin();
    if (ours == theirs) continue;
    const std::int64_t end = endOfDate(first, position);
    if (end < 0 || endOfDate(second, position) != end) return false;
    position = end;
  }
  return true;
}

std::size_t contentHash(const IString& path) {
  constexpr std::size_t kBlock = 1 << 16;
  const krOS::Descriptor file(path, O_RDONLY);
  std::size_t hash = 0;
  for (std::int64_t position = 0;;) {
    const std::string block = readBlock(file, position, kBlock);
    const bool isLast = block.size() < kBlock;
    const std::size_t end = isLast ? block.size() : kBlock - kDateLine.size();
    std::size_t at = 0;
    while (at < end) {
      const std::size_t date = std::min(findDateLine(block, at), end);
      hash = hash * 31 + std::hash<std::string_view>()({block.data() + at, date - at});
      at = date == end ? end : date + kDateLine.size();
    }
    if (isLast) return hash;
    position += at;
  }
}

krOS::FileStatus tpf_file_operations::getStatus(const IString& path) const {
  krOS::FileStatus status;
  krOS::File::query(path, status);
  return status;
}

bool tpf_file_operations::deleteFile(const IString& path) const {
  if (krOS::fileDelete(path).num() == 0) return true;
  m_output.error("Error: failed to delete file: %S\n", path);
  return false;
}

bool tpf_file_operations::deleteDirectory(const IString& path) const {
  const krUtil::Error error = krOS::File(path).deleteSelf(krOS::File::kWithContents);
  if (error.num() == 0) return true;
  m_output.error("Error: failed to delete directory: %s\n", error.message());
  return false;
}

bool tpf_file_operations::deleteTarget(const IString& path) const {
  if (!isAnythingAt(path)) return true;
  return getStatus(path).isDirectory() ? deleteDirectory(path) : deleteFile(path);
}

bool tpf_file_operations::createDirectory(const IString& path) const {
  const krOS::FileStatus status = getStatus(path);
  if (status.isDirectory()) return true;
  if (status.exists()) {
    m_output.error("  Attempt to create directory failed as it is a file: %S\n", path);
    return false;
  }
  if (Filename(path).makeDir()) return true;
  m_output.error("  Error creating directory: %S\n", path);
  return false;
}

bool tpf_file_operations::copyFile(const IString& from, const IString& to) const {
  if (from == to || isSameFile(from, to)) {
    m_output.error("  Error: can't copy file to itself: %S\n", from);
    return false;
  }
  const krUtil::Error error = krOS::fileCopy(from, to, true);
  if (error.num() == 0) return true;
  m_output.error("  Error copying file: %S -> %S\n    Reason: %s\n", from, to, error.message());
  return false;
}

bool tpf_file_operations::copyPackageEntry(const ioPackageFile* package, const IString& entry,
                                           const IString& to) const {
  if (!package) {
    m_output.error("  Error: In file copy, the package provided is NULL.\n");
    return false;
  }
  const ioPackageFileEntry* const source = package->getEntry(entry);
  if (!source) {
    m_output.error("  Error: the entry name does not exist in package: %S\n", entry);
    return false;
  }
  ioBufferedStreamInput input;
  input.openPackageFileEntry(source);
  krOS::ProtectedWrite target(to);
  target.skipDiskWait();
  target.init();
  copy_result result = copyStreamToFile(input, target.create());
  if (result == copy_result::kCopied && !target.finalize()) result = copy_result::kWriteFailed;
  if (result == copy_result::kCannotOpenTarget)
    m_output.error("  Error: could not open output file during copy: %S\n", to);
  if (result == copy_result::kReadFailed)
    m_output.error("  Error while reading input in copy to: %S\n", to);
  else if (result != copy_result::kCopied)
    m_output.error("  Error during file copy: %S\n", to);
  return result == copy_result::kCopied;
}

bool tpf_file_operations::copyDirectory(const IString& from, const IString& to) const {
  if (!getStatus(from).isDirectory()) {
    m_output.error("  Error: in copy directory, original directory missing:\n     %S\n", from);
    return false;
  }
  if (getStatus(to).exists()) {
    m_output.error("  Error: in copy directory, target directory exists:\n     %S\n", to);
    return false;
  }
  if (absolutePath(to).find(absolutePath(from) + u'/') == 0) {  // it would go on without end
    m_output.error("  Error: can't copy file to itself: %S\n", from);
    return false;
  }
  if (!createDirectory(to)) return false;
  bool well = true;
  const auto entries = contentsOf(from, well);
  if (!well) m_output.error("  Error: not all of the directory can be copied:\n     %S\n", from);
  for (const FolderEntry& entry : entries) {
    const IString target = Filename::join(to, Filename(entry.path).basename());
    well &= entry.isFolder ? copyDirectory(entry.path, target) : copyFile(entry.path, target);
  }
  return well;
}

}  // namespace krModelDefn
