/*
 * Turns the names that a model mentions into disk paths or package entries, and reads, copies and
 * dates what they lead to. setFilename stores the folder that relative names start from. A name is
 * first expanded against it; the result, not the name, then decides between disk and package,
 * because a relative name in a package model becomes a package name. Package entries come from the
 * nearest reader up the parent chain. Expanding a name without the package prefix dereferences
 * m_owner, so the object must belong to a model by then.
 */
#include "modelbase/model/model_file.h"

#include <algorithm>
#include <climits>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "krOS/AppOutput.h"
#include "krOS/File.h"
#include "krOS/ProtectedWrite.h"
#include "krUtil/text.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model.h"
#include "modelbase/model/references.h"
#include "modelbase/tpf/tpf_file_operations.h"
#include "modelbase/tpf/tpf_read_model.h"

namespace krModelDefn {

using krOS::Filename;
using krString::IString;

namespace {

// std::size counts the terminating null, so this is 10.
constexpr unsigned kPrefixLength = std::size(model_file::kPackagePrefix) - 1;

bool isSeparator(char16_t c) { return c == u'/' || c == u'\\'; }

// Filename normalizes the path first. A plain "." has no steps, so a name below it needs no "../".
kr::vector<IString> stepsOf(const IString& path) {
  const Filename normal(path);
  if (normal.getPath() == u".") return {};
  return krUtil::split(normal.getPath(), u'/', true, false);
}

bool reportUnlessOpen(const ioBufferedStreamInput& input, const IString& name) {
  if (input.getStatus() == ioBufferedStream::kGood) return true;
  krOS::AppOutput::getInstance().error("Error: the model could not open the file: %S\n", name);
  return false;
}

void reportReadError(const IString& name) {
  krOS::AppOutput::getInstance().error("Error: an error occurred while reading file: %S\n", name);
}

}  // namespace

model_file::model_file() = default;
model_file::~model_file() = default;

void model_file::setFilename(const IString& path) {
  if (isFilenameInPackage(path)) return setFilename(kPackagePrefix, entryName(path));
  const Filename name(directPath(path));
  setFilename(name.dirname().getPath(), name.basename());
}

void model_file::setFilename(const IString& base, const IString& relative) {
  IString folder = base, name = relative;
  // The prefix keeps its forward slashes, or isFilenameInPackage would no longer recognize names
  // that are joined to it.
  if (folder != kPackagePrefix) {
    nativeSlashes(folder);
    // Stripping turns "\" into nothing, which would make names below the root relative. An empty
    // base stays empty.
    if (folder.rstrip(u'\\').isEmpty() && !base.isEmpty()) folder = u'\\';  // the root
  }
  nativeSlashes(name);
  // Compared before m_base is overwritten. Relative names lead elsewhere from a new folder, so
  // what was remembered about them has to go; a new file name in the same folder changes none of
  // that.
  if (m_owner && folder != m_base) m_owner->assembly.forgetFiles();
  if (folder != m_base) m_brought.forget();
  m_base = std::move(folder);
  m_relative = std::move(name);
}

IString model_file::getModelLocation() const { return Filename::join(m_base, m_relative); }

void model_file::forwardSlashes(IString& name) { name.replace(u"\\", u"/"); }

void model_file::backwardSlashes(IString& name) { name.replace(u"/", u"\\"); }

bool model_file::isFilenameInPackage(const IString& name) {
  return name.length() > kPrefixLength &&
         krString::View<char16_t>(name).starts_with(kPackagePrefix);
}

IString model_file::entryName(const IString& name) { return name.substr(kPrefixLength); }

bool model_file::isAbsolutePath(const IString& name) {
  return isSeparator(name[0]) || (name.length() >= 4 && name[1] == u':' && isSeparator(name[2]));
}

// The return value tells about the name, not the result: a relative name in a package model gives
// true and a path with the prefix. With the folder "\a\b", "c/d.png" becomes "c\d.png" and then
// "\a\b/c\d.png".
bool model_file::expandFilename(const IString& name, IString& expanded) const {
  expanded = name;
  if (isFilenameInPackage(name)) return false;
  expanded = chosenReference(*m_owner, name, m_brought);
  nativeSlashes(expanded);
  if (!isAbsolutePath(expanded)) expanded = Filename::join(m_base, expanded);
  expanded = directPath(expanded);
  return true;
}

IString model_file::pathOf(const IString& name) const {
  IString path;
  expandFilename(name, path);
  return path;
}

bool model_file::expandPackageEntry(const IString& name, IString& location, IString& entry) const {
  const bool inPackage = isFilenameInPackage(name);
  entry = inPackage ? entryName(name) : IString();
  location = inPackage ? getModelLocation() : IString();
  nativeSlashes(location);
  return inPackage;
}

void model_file::modelRelativeFilename(const IString& name, IString& relative) const {
  if (isAbsolutePath(name) || isAbsolutePath(m_base) || m_base.isEmpty()) {
    relative = name;
    return;
  }
  // From "a\b" to "a\c\d.png" the steps part after "a": one is left to climb and two to descend,
  // which gives "../c/d.png". Equal paths give an empty text.
  const kr::vector<IString> from = stepsOf(m_base), to = stepsOf(name);
  const auto [restOfFrom, restOfTo] = std::ranges::mismatch(from, to);
  relative = IString();
  for (const IString* step = restOfFrom; step != from.end(); ++step) relative += u"../";
  for (const IString* step = restOfTo; step != to.end(); ++step)
    relative = Filename::join(relative, *step);
}

IString model_file::searchForFile(const IString& name) const {
  const Filename wanted(name);
  // Folders are tried in the order they were added, so a file in an earlier one hides its
  // namesakes in later ones.
  for (const IString& folder : m_searchFolders) {
    const IString candidate = Filename::join(folder, wanted.basename());
    if (krOS::doesFileExist(candidate)) return candidate;
  }
  krOS::AppOutput::getInstance().error(
      "Error: The file \"%S\" could not be found.  If you can locate the directory\n"
      " where it exists, then add the directory to those that are searched by using\n"
      " the 'addsearchpath' command.\n",
      name);
  return {};
}

void model_file::setTPFReader(tpf_read_model* reader, bool isOwn) {
  m_reader = reader;
  m_isReaderOwn = isOwn;
}

// A reader that isn't the model's own counts here too. Without an owner there is no chain to walk,
// so the result is null even if m_reader is set.
tpf_read_model* model_file::getTPFReader() const {
  for (const model* m = m_owner; m; m = m->getModelParent())
    if (m->file.m_reader) return m->file.m_reader.get();
  return nullptr;
}

bool model_file::isTPFPackageFile() const {
  return getOwnTPFReader() && m_reader->isTPFPackageFile();
}

bool model_file::getTPFPackageMasterFileName(IString& name) const {
  name = isTPFPackageFile() ? m_reader->getMasterEntryName() : IString();
  return !name.isEmpty();
}

// Only the nearest reader is asked: if it isn't a package's, one further up isn't tried.
const ioPackageFile* model_file::getPackageFile() const {
  tpf_read_model* const reader = getTPFReader();
  return reader && reader->isTPFPackageFile() ? reader->getPackageFile() : nullptr;
}

const ioPackageFileEntry* model_file::getPackageEntry(const IString& name) const {
  const ioPackageFile* const package = isFilenameInPackage(name) ? getPackageFile() : nullptr;
  return package ? package->getEntry(entryName(name)) : nullptr;
}

std::int64_t model_file::getModifiedDate(const IString& name) const {
  return getVersion(name).seconds;
}

krOS::FileVersion model_file::getVersion(const IString& name) const {
  const IString path = pathOf(name);
  if (!isFilenameInPackage(path)) return tpf_file_operations().getStatus(path).getVersion();
  const ioPackageFileEntry* const entry = getPackageEntry(path);
  return entry ? krOS::FileVersion{entry->getSize(), entry->getTimeStamp()} : krOS::FileVersion();
}

void model_file::openInputStream(ioBufferedStreamInput& stream, const IString& name,
                                 std::int64_t* size) const {
  const IString path = pathOf(name);
  if (isFilenameInPackage(path)) {
    const ioPackageFileEntry* const entry = getPackageEntry(path);
    stream.openPackageFileEntry(entry);
    // For a missing entry the size stays as it was, so the caller has to initialize it, as
    // readFile does with 0.
    if (size && entry) *size = entry->getSize();
    return;
  }
  const krOS::FileStatus status = tpf_file_operations().getStatus(path);
  stream.openFile(status.isFile() ? path : IString());  // a device or pipe might never end
  if (size) *size = status.getSize();
}

bool model_file::readFile(const IString& name, kr::vector<char>& bytes) const {
  bytes.clear();
  ioBufferedStreamInput input;
  std::int64_t size = 0;
  openInputStream(input, name, &size);
  if (!reportUnlessOpen(input, name)) return false;
  // setSize gets an int, so a larger file is reported as a read error. A short read fails too and
  // leaves no bytes, while an empty file succeeds with 0 == 0.
  if (size <= INT_MAX) {
    bytes.setSize(static_cast<int>(size));
    if (input.readData(bytes.data(), bytes.size()) == size) return true;
    bytes.clear();
  }
  reportReadError(name);
  return false;
}

bool model_file::copyFile(const IString& from, const IString& to) const {
  // `from` is expanded for this, but `to` isn't. Below, the source is opened before the target is
  // set up, so a missing source fails without touching `to`.
  if (isSameFile(pathOf(from), to)) return true;
  ioBufferedStreamInput input;
  openInputStream(input, from, nullptr);
  if (!reportUnlessOpen(input, from)) return false;
  krOS::ProtectedWrite target(to);
  target.skipDiskWait();
  target.init();
  if (!copyStream(input, from, target)) return false;
  // Reached only after the whole stream was copied. copyStream has reported its own failures by
  // then.
  if (target.finalize()) return true;
  krOS::AppOutput::getInstance().error("Error: an error occurred while writing file: %S\n", to);
  return false;
}

bool model_file::copyStream(ioBufferedStreamInput& from, const IString& name,
                            krOS::ProtectedWrite& to) {
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  const IString& path = to.getMainFilename().getPath();
  const copy_result result = copyStreamToFile(from, to.create());
  if (result == copy_result::kCannotOpenTarget)
    output.error("Error: the model could not open the output file: %S\n", path);
  else if (result == copy_result::kWriteFailed)
    output.error("Error: an error occurred while writing file: %S\n", path);
  else if (result == copy_result::kReadFailed)
    reportReadError(name);
  return result == copy_result::kCopied;
}

void model_file::dump(dump_file& out, int level) const {
  if (!isFilenameSet()) return;
  out.printf("%s  base filename = \"%s\"\n", out.spaces(level + 1), m_base.asMultibyte());
  out.printf("%s  filename = \"%s\"\n", out.spaces(level + 1), m_relative.asMultibyte());
  out.printf("%s  is TPF file: %s\n", out.spaces(level + 1), out.dump_bool(m_isTPF));
}

// Made at the first call. destruct() only assigns a fresh object, so the instance stays usable
// afterwards.
model_temp_directory& model_temp_directory::instance() {
  static model_temp_directory sInstance;
  return sInstance;
}

}  // namespace krModelDefn
