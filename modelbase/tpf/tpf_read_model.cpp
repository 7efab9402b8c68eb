/*
 * Decides whether a file is a single TPF file, a package or neither, and reads models from it. The
 * first query for the type runs the checks and stores their outcome: the type, an error or, for a
 * package, the opened archive and the name of its top entry. The reading methods ask for the type
 * themselves, so any of them may be called first. Both ways of reading end in readFrom, and the
 * resulting model gets this reader attached.
 */
#include "modelbase/tpf/tpf_read_model.h"

#include <optional>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "krOS/AppOutput.h"
#include "krOS/File.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf.h"

namespace krModelDefn {

using krString::CString;
using krString::IString;

namespace {

// Nothing when the entry ends before its line does, or the line is longer than any entry's name.
std::optional<CString> firstLine(const ioPackageFileEntry* entry) {
  constexpr unsigned kLongest = 1 << 17;
  ioBufferedStreamInput input;
  input.openPackageFileEntry(entry);
  CString line;
  // The length is tested after a character is taken, so with kLongest at 131072 the longest line
  // accepted has 131071 characters before its end.
  for (int c; (c = input.readChar()) >= 0 && line.length() < kLongest;) {
    // A carriage return ends the line too, so "top.tpf\r\n" gives "top.tpf". An empty line is a
    // result, not a failure.
    if (c == '\n' || c == '\r' || c == 0) return line;
    line += static_cast<char>(c);
  }
  return std::nullopt;
}

kr::Reference<model> readFrom(const kr::Reference<tpf>& file, const model* parent) {
  if (!file->open()) return nullptr;
  kr::Reference<model> result = file->readModel();
  // Closed before the result is looked at, so a failed reading closes the file as well.
  file->close();
  if (result) result->setModelParent(parent);
  return result;
}

}  // namespace

tpf_read_model::tpf_read_model(const IString& filename) : m_filename(filename) {}

tpf_read_model::~tpf_read_model() = default;

void tpf_read_model::fileRenamed(const IString& filename) {
  // After a reset the package is another file.
  if (m_package && m_package->getPackageFileName() == m_filename) m_package->fileRenamed(filename);
  // Assigned last, because the comparison above needs the old name.
  m_filename = filename;
}

tpf_read_model::tpf_type tpf_read_model::typeOfFile() {
  if (!m_classified) classifyInputFile();
  return m_type;
}

void tpf_read_model::classifyInputFile() {
  // Set before the checks, so a failure is final too: this reader won't notice a file that appears
  // later.
  m_classified = true;
  krOS::FileStatus status;
  krOS::File::query(m_filename, status);
  // isPackageFile may have left a more exact message, so the general one is set only while the
  // error number is still 0.
  if (!status.exists())
    m_error = krUtil::Error(1, "the file does not exist.");
  else if (status.isFile() && isFileTPF(m_filename))
    m_type = kFile;
  else if (status.isFile() && isPackageFile())
    m_type = kPackage;
  else if (m_error.num() == 0)
    m_error = krUtil::Error(1, "the file is not an TPF file.");
}

bool tpf_read_model::isPackageFile() {
  // Kept local until every check has passed, so m_package stays null for a file that is refused.
  auto package = std::make_unique<ioPackageFile>();
  if (package->open(m_filename).num() != 0 || !package->getEntry(kPackageMarkEntry)) return false;
  const ioPackageFileEntry* const pointer = package->getEntry(kPackageMasterEntry);
  const std::optional<CString> line = pointer ? firstLine(pointer) : std::nullopt;
  if (!line) return false;

  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  bool converted = true;
  IString name(*line, krString::kUTF8, &converted);
  if (!converted) {
    output.error(1, "Warning: conversion of master name from UTF8 failed.\n   filename: %S\n",
                 m_filename);
  }
  // The line may name the entry with the package prefix, but entries are looked up without it.
  if (model_file::isFilenameInPackage(name)) name = model_file::entryName(name);

  const ioPackageFileEntry* const master = package->getEntry(name);
  if (!master) {
    output.error(1, "Missing package entry: %S\n", name);
    m_error = krUtil::Error(1, "malformed package: the master file referenced does not exist.");
    return false;
  }
  if (!isFileTPF(master)) {
    m_error =
        krUtil::Error(1, "malformed package: the master file referenced is not a valid TPF file.");
    return false;
  }
  package->releaseDescriptor();  // an assembly may have any number of packages
  m_package = std::move(package);
  m_master = name;
  return true;
}

kr::Reference<model> tpf_read_model::readModel(const model* parent) {
  if (!isValidTPF()) return nullptr;
  // m_type can be read directly here, since isValidTPF has just classified the file.
  kr::Reference<model> result = m_type == kPackage
                                    ? readModelFromPackage(parent, m_master)
                                    : readFrom(new tpf(m_filename, tpfReadMode), parent);
  if (result) result->file.setTPFReader(this);
  return result;
}

kr::Reference<model> tpf_read_model::readModelFromPackage(const model* parent,
                                                          const IString& entry) {
  // Takes any entry, not just the master. A plain TPF file or an unknown entry gives null and
  // leaves m_error as it was.
  const ioPackageFileEntry* const found = isTPFPackageFile() ? m_package->getEntry(entry) : nullptr;
  const kr::Reference<model> result =
      found ? readFrom(new tpf(*found, tpfReadMode), parent) : nullptr;
  if (result) result->file.setTPFReader(this, false);
  return result;
}

}  // namespace krModelDefn
