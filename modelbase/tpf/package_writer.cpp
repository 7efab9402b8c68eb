/*
 * Turns a folder of gathered files into one package that replaces the target only when it is
 * complete. write() picks the way by what the target is, and both ways go through writeTo(). There
 * pack() fills a temporary file, which is opened as a read model before it is moved into its
 * place. The open model is the result, so the caller goes on reading from the new package.
 * Failures are reported where they occur and come back as null or false.
 */
#include "modelbase/tpf/package_writer.h"

#include <sys/stat.h>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "krOS/ProtectedWrite.h"
#include "modelbase/tpf/tpf_file_operations.h"
#include "modelbase/tpf/tpf_read_model.h"
#include "modelbase/tpf/tpf_registry.h"

namespace krModelDefn {

using krOS::Filename;
using krString::CString;
using krString::IString;

namespace {

// Both entries must be there. A folder that lacks either of them is refused in replaceFolder() and
// never deleted.
bool isUnpackedPackage(const IString& folder) {
  return krOS::doesFileExist(Filename(folder, kPackageMarkEntry)) &&
         krOS::doesFileExist(Filename(folder, kPackageMasterEntry));
}

}  // namespace

bool package_writer::addText(const IString& name, const CString& content) const {
  const IString path = Filename::join(m_folder, name);
  ioBufferedStreamOutput file;
  file.openFile(path);
  file.writeData(content.asChar(), content.length());
  file.close();
  // Asked only after close(), because the last buffered bytes may fail to reach the disk just
  // then.
  if (file.getStatus() == ioBufferedStream::kGood) return true;
  m_output.error("Error writing to package master file: %S\n", path);
  return false;
}

kr::Reference<tpf_read_model> package_writer::write() const {
  const bool isFolder = tpf_file_operations().getStatus(m_target).isDirectory();
  return isFolder ? replaceFolder() : writeTo(m_target, 0666);
}

kr::Reference<tpf_read_model> package_writer::writeTo(const IString& path, int mode) const {
  krOS::ProtectedWrite file(path);
  if (!file.init()) {
    m_output.error("Attempt to overwrite the final file failed: %S\n", path);
    return nullptr;
  }
  if (!pack(file, mode)) return nullptr;
  // Opened before it gets into its place: a model that can't read its package would lose all that
  // lies there with the next saving.
  const kr::Reference package = new tpf_read_model(file.getTempFilename().getPath());
  // Unloaded data outlives the renaming of its file, which stays open, but not an overwriting.
  const bool isSafe =
      package->isTPFPackageFile() &&
      (!file.usesCopyStrategy() || tpf_registry::getInstance().preserveUnloadedData(path));
  // finalize() runs only if the checks above have passed, since it is the step that changes the
  // target.
  if (isSafe && file.finalize()) return package;
  m_output.error("Error finishing the write to the package: %S\n", path);
  return nullptr;
}

// The folder goes only if it is a package that was unpacked, and only when the new one is in its
// place. Who could not look into it may not read that either.
kr::Reference<tpf_read_model> package_writer::replaceFolder() const {
  const Filename folder(absolutePath(m_target));
  const auto newNameBeside = [&](const IString& base) {
    return Filename(folder.dirname().getPath(), krOS::randomName(base, u"tovratmp"));
  };
  const Filename path = newNameBeside(u"package"), away = newNameBeside(folder.basename());
  const bool mayGo = isUnpackedPackage(m_target);
  // Stays zero if stat() fails, which leaves the package readable for its owner alone.
  struct stat info {};
  stat(krOS::systemPath(m_target).asChar(), &info);
  kr::Reference<tpf_read_model> package;
  // The read and write bits for group and others come from the folder: 0755 gives 0644, and 0700
  // gives 0600.
  if (mayGo) {
    package = writeTo(path.getPath(), (info.st_mode & 0066) | 0600);
    if (!package) return nullptr;
  }
  // Two renames, so that the old folder still exists under its other name until the package has
  // taken its place.
  if (mayGo && krOS::fileRename(folder, away).num() == 0) {
    if (krOS::fileRename(path, folder).num() == 0) {
      tpf_file_operations().deleteDirectory(away.getPath());
      return package;
    }
    krOS::fileRename(away, folder);
  }
  m_output.error("Error deleting the target, which is a directory: %S\n", m_target);
  if (mayGo) m_output.error("The package was written to: %S\n", path.getPath());
  return nullptr;
}

bool package_writer::pack(krOS::ProtectedWrite& target, int mode) const {
  const IString& path = target.getTempFilename().getPath();
  ioPackageFile package;
  if (package.create(path, target.create(mode)).num() != 0) {
    m_output.error("Error writing to final package: %S\n", path);
    return false;
  }
  krOS::DirectoryIterator at(m_folder);
  for (; at.valid(); at.next()) {
    // Entries are named relative to the folder, and the 1 skips the separator: with "/tmp/a", the
    // file "/tmp/a/b.txt" becomes "b.txt".
    if (!at.onFile()) continue;
    const krUtil::Error error =
        package.addEntry(at.getName(), at.getName().substr(m_folder.length() + 1), false);
    if (error.num() == 0) continue;
    m_output.error("Error adding entry to package: %s\n", error.message());
    return false;
  }
  // A listing that broke off counts as a failure, or the package would lack files without notice.
  krUtil::Error error =
      at.isComplete() ? package.update() : krUtil::Error(1, "cannot read %S", m_folder);
  if (error.num() == 0) error = package.close();
  if (error.num() != 0) m_output.error("Error writing the package: %s\n", error.message());
  return error.num() == 0;
}

}  // namespace krModelDefn
