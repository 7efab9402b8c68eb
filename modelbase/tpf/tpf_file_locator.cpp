#include "modelbase/tpf/tpf_file_locator.h"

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

// The names come from models, so nothing but a plain last step is taken from them.
IString lastStep(const tpf_original_file& file) {
  const Filename name(file.name);
  const IString& step = name.basename();
  if (step.isEmpty() || step == u"." || step == u"..") return u"file";
  if (file.kind == tpf_file_kind::kExternalModel && step != name.baseTrunk())
    return name.baseTrunk() + u".tpf";
  return step;
}

}  // namespace

tpf_original_file::tpf_original_file(tpf_file_kind kind, const model& owner, const IString& name)
    : kind(kind), owner(owner) {
  owner.file.expandFilename(name, this->name);
}

IString tpf_original_file::sourcePath() const {
  if (!model_file::isFilenameInPackage(name)) return absolutePath(name);
  const ioPackageFile* const package = owner.file.getPackageFile();
  IString entry = model_file::entryName(name);
  model_file::forwardSlashes(entry);
  return (package ? absolutePath(package->getPackageFileName()) : IString()) + u"//" + entry;
}

tpf_logical_file tpf_file_locator::placeMaster(const IString& fileName) {
  return claim(m_baseFolder, fileName);
}

tpf_logical_file tpf_file_locator::place(const tpf_original_file& file) {
  IString folder = m_baseFolder;
  if (m_strategy == kPackage) {
    folder = Filename::join(folder, file.kind == tpf_file_kind::kTexture ? u"textures" : u"models");
    tpf_file_operations().createDirectory(folder);  // without it, writing the file fails
  } else if (m_strategy == kInPlace && !model_file::isFilenameInPackage(file.name)) {
    folder = Filename(absolutePath(file.name)).dirname().getPath();
  }
  return claim(folder, lastStep(file));
}

tpf_logical_file tpf_file_locator::claim(const IString& folder, const IString& fileName) {
  IString name = fileName;
  for (int n = 2; m_takenPaths.contains(Filename::join(folder, name)); ++n)
    name = numbered(fileName, n);
  const IString path = Filename::join(folder, name);
  m_takenPaths.insert(path);

  if (m_strategy == kPackage)
    return {IString(model_file::kPackagePrefix) + path.substr(m_baseFolder.length() + 1), path};
  return {m_strategy == kInPlace ? path : name, path};
}

}  // namespace krModelDefn
