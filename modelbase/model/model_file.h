#pragma once

#include <cstdint>

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krString/IString.h"
#include "modelbase/model/model_aspect.h"
#include "modelbase/model/references.h"

class ioBufferedStreamInput;
class ioPackageFile;
class ioPackageFileEntry;

namespace krOS {
class ProtectedWrite;
struct FileVersion;
}  // namespace krOS

namespace krModelDefn {

class tpf_read_model;

// Where a model came from, and the way to the files that it names. A name is a path, which may be
// relative to the model's folder, or "package://" and an entry of the model's package.
//
// Paths are kept with backslashes, which krOS takes for separators too. Compare them as
// krOS::Filename; names in a package must stay texts, as a Filename would merge their slashes.
class model_file : public model_aspect {
 public:
  using IString = krString::IString;

  static constexpr char16_t kPackagePrefix[] = u"package://";

  model_file();
  ~model_file();

  void setFilename(const IString& path);
  void setFilename(const IString& base, const IString& relative);
  bool isFilenameSet() const { return !m_relative.isEmpty(); }
  const IString& getFilenameBase() const { return m_base; }
  const IString& getRelativeFilename() const { return m_relative; }
  IString getModelLocation() const;  // both together

  bool isTPFFile() const { return m_isTPF; }
  void setIsTPF(bool isTPF) { m_isTPF = isTPF; }

  static void forwardSlashes(IString& name);
  static void backwardSlashes(IString& name);
  static void nativeSlashes(IString& name) { backwardSlashes(name); }

  static bool isFilenameInPackage(const IString& name);
  static IString entryName(const IString& name);  // of such a name: what follows the prefix
  // False for a name in a package, which stays as it is.
  bool expandFilename(const IString& name, IString& expanded) const;
  // False, and both empty, for any other name.
  bool expandPackageEntry(const IString& name, IString& location, IString& entry) const;
  // The way from the model's folder to `name`, if both are relative; else `name` itself.
  void modelRelativeFilename(const IString& name, IString& relative) const;

  void addSearchPath(const IString& folder) { m_searchFolders.append(folder); }
  void addSearchPathsOf(const model_file& other) { m_searchFolders.append(other.m_searchFolders); }
  // The first file with the same last step in a search folder. Empty, with a message, for none.
  IString searchForFile(const IString& name) const;

  // That of its package, if the model is one of several there, isn't its own.
  void setTPFReader(tpf_read_model* reader, bool isOwn = true);
  tpf_read_model* getOwnTPFReader() const { return m_isReaderOwn ? m_reader.get() : nullptr; }
  tpf_read_model* getTPFReader() const;  // the model's, else that of the nearest parent with one
  bool isTPFPackageFile() const;         // by its own reader
  bool getTPFPackageMasterFileName(IString& name) const;
  const ioPackageFile* getPackageFile() const;                           // of getTPFReader()
  const ioPackageFileEntry* getPackageEntry(const IString& name) const;  // null for none

  std::int64_t getModifiedDate(const IString& name) const;  // 0 for a missing file
  krOS::FileVersion getVersion(const IString& name) const;  // to be compared with a later one
  void openInputStream(ioBufferedStreamInput& stream, const IString& name,
                       std::int64_t* size) const;
  // These report what fails. `to` is taken as it stands.
  bool readFile(const IString& name, kr::vector<char>& bytes) const;
  bool copyFile(const IString& from, const IString& to) const;
  // The rest of an open stream. The name is for messages, and the caller finalizes the target.
  static bool copyStream(ioBufferedStreamInput& from, const IString& name,
                         krOS::ProtectedWrite& to);

  void dump(dump_file& out, int level) const;

 private:
  static bool isAbsolutePath(const IString& name);
  IString pathOf(const IString& name) const;

  IString m_base, m_relative;
  bool m_isTPF = false;
  kr::vector<IString> m_searchFolders;
  mutable brought_files m_brought;
  kr::Reference<tpf_read_model> m_reader;
  bool m_isReaderOwn = true;
};

// The host's folder for the pictures that are unpacked from material assets. Until it sets one,
// they go to a private folder that is removed when the process ends.
class model_temp_directory {
 public:
  static model_temp_directory& instance();
  static void destruct() { instance() = model_temp_directory(); }

  const krString::IString& getProductTempDirectory() const { return m_folder; }
  void setProductTempDirectory(const krString::IString& folder) { m_folder = folder; }

 private:
  model_temp_directory() = default;

  krString::IString m_folder;
};

}  // namespace krModelDefn
