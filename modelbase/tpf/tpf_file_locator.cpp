#include "modelbase/tpf/tpf_file_locator.h"

#include <fcntl.h>

#include <algorithm>
#include <filesystem>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf_file_operations.h"

namespace krModelDefn {

using krOS::Filename;
using krString::IString;

namespace {

// "wood.png" and "wood,dup_2.png" both give "wood,dup_<n>.png".
IString numbered(const IString& fileName, int n) {
  const unsigned dot = fileName.rfind(u'.');
  const IString stem = fileName.substr(0, dot);
  IString result;
  result.format("%S,dup_%d%S", stem.substr(0, stem.rfind(u",dup_")), n, fileName.substr(dot));
  return result;
}

IString newFileName(const IString& path, tpf_file_kind kind, bool staysInItsFolder) {
  const Filename name(staysInItsFolder ? Filename(path).basename() : plainFileName(path));
  const bool isModel = kind == tpf_file_kind::kExternalModel;
  return isModel && !name.baseSuffix().isEmpty() ? name.baseTrunk() + u".tpf" : name.basename();
}

}  // namespace

tpf_original_file::tpf_original_file(tpf_file_kind kind, const model& owner, const IString& name)
    : kind(kind), owner(owner) {
  owner.file.expandFilename(name, this->name);
}

IString tpf_original_file::sourcePath() const {
  if (!model_file::isFilenameInPackage(name)) return withoutLinks(name);
  const ioPackageFile* const package = owner.file.getPackageFile();
  IString entry = model_file::entryName(name);
  model_file::forwardSlashes(entry);
  return (package ? absolutePath(package->getPackageFileName()) : IString()) + u"//" + entry;
}

bool tpf_original_file::isEqualTo(const IString& path) const {
  std::int64_t size = 0;
  ioBufferedStreamInput original, present;
  owner.file.openInputStream(original, name, &size);
  const krOS::FileStatus status = tpf_file_operations().getStatus(path);
  if (!status.isFile() || status.getSize() != size) return false;
  present.openFile(path);
  return isEqual(original, present);
}

tpf_logical_file tpf_file_locator::placeMaster(const IString& fileName) {
  return claim(Filename::join(m_baseFolder, fileName), false);
}

tpf_logical_file tpf_file_locator::place(const tpf_original_file& file, bool mayStay) {
  const bool inPackage = model_file::isFilenameInPackage(file.name);
  const bool staysInItsFolder = mayStay && m_strategy == kInPlace && !inPackage;
  // A file that was lost comes back to where its links lead.
  const bool isLost = staysInItsFolder && !tpf_file_operations().getStatus(file.name).exists();
  const IString name = isLost ? withoutLinks(file.name) : file.name;
  IString folder = m_baseFolder;
  if (m_strategy == kPackage) {
    folder = Filename::join(folder, file.kind == tpf_file_kind::kTexture ? u"textures" : u"models");
    tpf_file_operations().createDirectory(folder);  // without it, writing the file fails
  } else if (staysInItsFolder) {
    folder = Filename(absolutePath(name)).dirname().getPath();
  }

  const bool isTexture = file.kind == tpf_file_kind::kTexture;
  const IString fileName = newFileName(name, file.kind, staysInItsFolder);
  kr::vector<IString> namesakes;
  int& numTaken = m_numTaken[Filename::join(folder, fileName)];
  for (int n = numTaken + 1;; ++n) {
    const IString path = Filename::join(folder, n == 1 ? fileName : numbered(fileName, n));
    const bool isNew = reserve(path);
    if (isTaken(path)) {
      if (n == numTaken + 1) numTaken = n;
      continue;
    }
    if (isNew) {
      tpf_logical_file target = claim(path, false);
      if (!isTexture) target.namesakes = std::move(namesakes);
      return target;
    }
    if (!inPackage && isSameFile(file.name, path)) return claim(path, isTexture);
    if (isTexture && file.isEqualTo(path)) return claim(path, true);
    namesakes.append(path);
  }
}

bool tpf_file_locator::isTaken(const IString& path) const {
  const auto alike = m_takenPaths.find(IString(path).toLowerCase());
  return alike != m_takenPaths.end() &&
         std::ranges::any_of(alike.value(), [&](const IString& taken) {
           return taken == path || isSameFile(taken, path);
         });
}

// Whether nothing was there.
bool tpf_file_locator::reserve(const IString& path) {
  if (m_strategy == kPackage) return !isAnythingAt(path);  // a folder of our own
  if (!krOS::Descriptor(path, O_WRONLY | O_CREAT | O_EXCL))
    return !isAnythingAt(path);  // writing will fail too, and say so
  m_reservedPaths.append(path);
  return true;
}

tpf_file_locator::~tpf_file_locator() {
  std::error_code error;  // with one, the size isn't 0
  for (const IString& path : m_reservedPaths)
    if (std::filesystem::file_size(krOS::systemPath(path).asChar(), error) == 0)
      krOS::fileDelete(path);
}

tpf_logical_file tpf_file_locator::claim(const IString& path, bool isThere) {
  m_takenPaths[IString(path).toLowerCase()].append(path);
  if (m_strategy == kPackage) {
    const IString entry = path.substr(m_baseFolder.length() + 1);
    return {IString(model_file::kPackagePrefix) + entry, path, isThere};
  }
  return {m_strategy == kInPlace ? path : Filename(path).basename(), path, isThere};
}

}  // namespace krModelDefn
