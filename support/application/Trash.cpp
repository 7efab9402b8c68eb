// The desktop's convention (XDG): the file goes to Trash/files, and a note of the same name in
// Trash/info tells where it came from. Whoever makes the note first has the name.

#include "support/application/Trash.h"

#include <fcntl.h>

#include <cerrno>
#include <ctime>
#include <filesystem>

#include "krOS/Filename.h"
#include "krOS/descriptor.h"
#include "support/application/PercentEncoding.h"
#include "support/application/ShellHelper.h"

namespace krSupport {
namespace {

namespace fs = std::filesystem;

// Empty if it can't be made.
fs::path trashFolder() {
  const krString::IString path =
      ShellHelper::GetFolderPathAndSubDir(ShellHelper::kLocalAppData, u"Trash", true);
  if (path.isEmpty()) return {};
  const fs::path trash = krOS::systemPath(path).asChar();
  std::error_code ignored;
  fs::permissions(trash, fs::perms::owner_all, ignored);
  // Errors are passed over, as a folder that is missing shows when the note can't be created.
  for (const char* name : {"files", "info"}) fs::create_directory(trash / name, ignored);
  return trash;
}

std::string noteFor(const fs::path& file) {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  char date[32] = "";
  std::strftime(date, sizeof date, "%Y-%m-%dT%H:%M:%S", localtime_r(&now, &local));
  return "[Trash Info]\nPath=" + percentEncoded(file.string(), "/") + "\nDeletionDate=" + date +
         "\n";
}

bool moveFile(const fs::path& from, const fs::path& to) {
  std::error_code error;
  // This would replace an existing file, so the caller looks for a free name first.
  fs::rename(from, to, error);
  // A rename can't reach another file system. Only that error leads on to copying; success and
  // other errors end here.
  if (error != std::errc::cross_device_link) return !error;
  if (fs::copy_file(from, to, error) && fs::remove(from, error)) return true;
  // Either the copy or the removal of the source failed, so the copy goes and the file stays where
  // it was.
  fs::remove(to, error);
  return false;
}

}  // namespace

bool moveToTrash(const krString::IString& path) {
  std::error_code error;
  const fs::path file = fs::absolute(krOS::systemPath(path).asChar(), error).lexically_normal();
  const fs::path trash = trashFolder();
  if (error || trash.empty()) return false;

  for (int copy = 1;; ++copy) {
    // The number goes before the extension: "a.txt", then "a.2.txt", then "a.3.txt".
    const std::string name =
        copy == 1 ? file.filename().string()
                  : file.stem().string() + '.' + std::to_string(copy) + file.extension().string();
    const fs::path target = trash / "files" / name,
                   notePath = trash / "info" / (name + ".trashinfo");
    // A trashed file without a note holds its name, too.
    if (fs::exists(target, error)) continue;
    // O_EXCL makes the check and the creation one step, so two processes can't both get the name.
    krOS::Descriptor noteFile(
        open(notePath.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!noteFile && errno == EEXIST) continue;
    if (!noteFile) return false;

    const std::string note = noteFor(file);
    // The note is written and closed before the file moves, so a failed write leaves the file
    // untouched.
    const bool noted = noteFile.write(note.data(), note.size()) == note.size() && noteFile.close();
    if (noted && moveFile(file, target)) return true;
    // A note left behind would keep the name taken for a file that isn't there.
    fs::remove(notePath, error);
    return false;
  }
}

}  // namespace krSupport
