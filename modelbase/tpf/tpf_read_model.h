#pragma once

#include <memory>

#include "kr/ReferenceCount.h"
#include "krString/IString.h"
#include "krUtil/Error.h"
#include "modelbase/tpf/unpacked_files.h"

class ioPackageFile;

namespace krModelDefn {

class model;

// Entries that make an archive a model package: an empty mark, and a line that names the entry with
// the top model.
inline constexpr char16_t kPackageMarkEntry[] = u"TovraPacketFile";
inline constexpr char16_t kPackageMasterEntry[] = u"master";

// Reads a model from a TPF file or a model package. The model holds on to its reader, through which
// it finds the package's other entries, so a reader must be made with new and held by a Reference.
class tpf_read_model : public kr::ReferenceCount {
 public:
  enum tpf_type { kInvalid = 0, kFile = 1, kPackage = 2 };

  explicit tpf_read_model(const krString::IString& filename);
  ~tpf_read_model() override;

  void reset(const krString::IString& filename) { m_filename = filename; }  // the package stays
  void fileRenamed(const krString::IString& filename);
  const krString::IString& getFilename() const { return m_filename; }

  // The file is looked at when one of these is first called.
  tpf_type typeOfFile();
  bool isTPFPackageFile() { return typeOfFile() == kPackage; }
  bool isValidTPF() { return typeOfFile() != kInvalid; }

  const krUtil::Error& getError() const { return m_error; }  // why it is invalid
  const ioPackageFile* getPackageFile() const { return m_package.get(); }
  const krString::IString& getMasterEntryName() const { return m_master; }

  // A model that is packed again gets a new reader, which knows of none.
  unpacked_files& getUnpackedFiles() { return m_unpackedFiles; }

  // Null on failure. Data that was saved unloaded stays in the file, which stays open for it.
  kr::Reference<model> readModel(const model* parent = nullptr);
  kr::Reference<model> readModelFromPackage(const model* parent, const krString::IString& entry);

 private:
  void classifyInputFile();
  bool isPackageFile();

  krString::IString m_filename;
  bool m_classified = false;
  tpf_type m_type = kInvalid;
  krUtil::Error m_error;
  std::unique_ptr<ioPackageFile> m_package;
  krString::IString m_master;
  unpacked_files m_unpackedFiles;
};

}  // namespace krModelDefn
