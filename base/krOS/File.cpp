/*
 * Does the work of File, the free file functions and DirectoryIterator with plain Linux calls,
 * whose errno becomes an Error. Copying has two ways: a target that isn't there yet is written
 * directly and deleted again on failure, while an existing one is replaced through ProtectedWrite.
 * DirectoryIterator keeps the paths still to be visited on a stack with the current one at its
 * end, and reads a folder only when next() leaves it.
 */
#include "krOS/File.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "krOS/ProtectedWrite.h"
#include "krOS/errors.h"
#include "krOS/fileRights.h"

namespace krOS {

using krString::CString;
using krString::IString;
using krUtil::Error;

namespace {

Error lastError() { return Error(errno, getLastWin32ErrorMessage()); }
Error errorUnless(bool well) { return well ? Error() : lastError(); }

bool isFolder(const char* path) {
  struct stat info;
  return lstat(path, &info) == 0 && S_ISDIR(info.st_mode);
}

// Goes on after a failure, and leaves its reason in errno. It finds a folder's contents by its
// descriptor: a neighbour may put a link in its place at any moment.
bool deleteWithContents(int parent, const char* name) {
  if (unlinkat(parent, name, 0) == 0) return true;
  // Linux answers EISDIR for a folder. Any other failure is final.
  if (errno != EISDIR) return false;
  int reason = 0;
  // O_NOFOLLOW makes this fail if a link has taken the folder's place since. release() gives the
  // descriptor up because closedir() will close it.
  Descriptor folder(openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (DIR* const entries = folder ? fdopendir(folder.release()) : nullptr) {
    while (const dirent* const entry = readdir(entries)) {
      const krString::View<char> step = entry->d_name;
      if (step != "." && step != ".." && !deleteWithContents(dirfd(entries), entry->d_name))
        reason = errno;
    }
    closedir(entries);
  }
  if (unlinkat(parent, name, AT_REMOVEDIR) == 0) return true;
  // What kept an entry inside from going says more than the ENOTEMPTY that follows from it.
  if (reason != 0) errno = reason;
  return false;
}

// Nothing stays of a copy that breaks off, and nobody else can read it before it is whole.
Error copyToNewFile(const Descriptor& source, const Filename& from, const Filename& to, int flags) {
  Descriptor target(to.getPath(), O_WRONLY | O_CREAT | flags, 0600);
  if (!target) return lastError();
  bool well = source.copyTo(target);
  if (well) copyPermissions(target, from.getPath());
  // close() stands first so that it also runs after a failed copy. It can itself report that
  // writing failed.
  well = target.close() && well;
  if (well) return Error();
  // Taken before fileDelete(), which may change errno.
  const Error error = lastError();
  fileDelete(to);
  return error;
}

}  // namespace

Error File::query(const IString& path, FileStatus& status) {
  status.reset();
  CString name = systemPath(path);
  // For a file "a", the path "a/" would fail with ENOTDIR. "/" alone keeps its slash.
  if (name.length() > 1 && name[name.length() - 1] == '/') name.erase(name.length() - 1);
  if (name.isEmpty()) return Error(15, "Invalid Path");
  struct statx info;
  // ENOTDIR means that a file stands where the path needs a folder, so nothing can be there. The
  // status then stays as reset() left it.
  if (statx(AT_FDCWD, name.asChar(), 0, STATX_BASIC_STATS | STATX_BTIME, &info) != 0)
    return errno == ENOENT || errno == ENOTDIR ? Error() : Error(4, getLastWin32ErrorMessage());
  status.m_exists = true;
  status.m_readable = access(name.asChar(), R_OK) == 0;
  status.m_writable = access(name.asChar(), W_OK) == 0;
  status.m_directory = S_ISDIR(info.stx_mode);
  status.m_file = S_ISREG(info.stx_mode);
  status.m_created = info.stx_btime.tv_sec;
  status.m_version = {static_cast<std::int64_t>(info.stx_size), info.stx_mtime.tv_sec,
                      info.stx_mtime.tv_nsec};
  return Error();
}

Error File::open(int mode) {
  // kRead | kWrite gives O_RDWR | O_CREAT | O_TRUNC, and kAppend alone O_WRONLY | O_CREAT |
  // O_APPEND. kText and kBinary change nothing.
  int flags = mode & kRead ? O_RDONLY : O_WRONLY;
  if (mode & (kWrite | kAppend)) flags = (mode & kRead ? O_RDWR : O_WRONLY) | O_CREAT;
  if (mode & kWrite) flags |= O_TRUNC;
  if (mode & kAppend) flags |= O_APPEND;
  m_wasOpened = true;
  m_file = Descriptor(m_path, flags);
  return errorUnless(bool(m_file));
}

Error File::read(void* data, std::size_t size, std::size_t* got) {
  const std::int64_t n = m_file.read(data, size);
  // The -1 of a failure would become a huge number as size_t.
  if (got) *got = std::max<std::int64_t>(n, 0);
  return errorUnless(n >= 0);
}

Error File::write(const void* data, std::size_t size, std::size_t* written) {
  const std::size_t n = m_file.write(data, size);
  if (written) *written = n;
  return errorUnless(n == size);
}

Error File::close() { return errorUnless(m_file.close()); }

bool File::isValid() const { return m_wasOpened ? bool(m_file) : doesFileExist(m_path); }

bool File::isDirectory() const {
  FileStatus status;
  return query(status).num() == 0 && status.isDirectory();
}

Error File::deleteSelf(int flags) {
  const CString path = systemPath(Filename(m_path).getPath());  // "link/" would be what it leads to
  // isFolder() doesn't follow links, so a link to a folder is unlinked here and the folder stays.
  if (!isFolder(path.asChar())) return fileDelete(m_path);
  return errorUnless(flags & kOnlyIfEmpty ? rmdir(path.asChar()) == 0
                                          : deleteWithContents(AT_FDCWD, path.asChar()));
}

Error fileDelete(const Filename& path) {
  return errorUnless(unlink(systemPath(path.getPath()).asChar()) == 0);
}

Error fileCopy(const Filename& from, const Filename& to, bool overwrite) {
  const Descriptor source(from.getPath(), O_RDONLY | O_NONBLOCK);  // a pipe would wait for ever
  struct stat info, old;
  if (!source || fstat(source.get(), &info) != 0) return lastError();
  if (!S_ISREG(info.st_mode)) return Error(EINVAL, "not a file: %S", from.getPath());
  // stat() also fails for a link that leads nowhere. O_EXCL refuses such a link, and whatever has
  // appeared at the target by now.
  if (!overwrite || stat(systemPath(to.getPath()).asChar(), &old) != 0)
    return copyToNewFile(source, from, to, overwrite ? 0 : O_EXCL);  // 0 follows a link

  if (!S_ISREG(old.st_mode)) return Error(EINVAL, "not a file: %S", to.getPath());
  // Two different paths may lead to one file, through symbolic or hard links. Device and inode
  // together tell.
  if (info.st_dev == old.st_dev && info.st_ino == old.st_ino)
    return Error(EEXIST, "source and target are the same file: %S", to.getPath());
  ProtectedWrite replacement(to);  // the old file is lost only when the copy is there
  if (!replacement.init()) return Error(EACCES, "cannot be written: %S", to.getPath());
  const Descriptor target = replacement.create();
  if (!target || !source.copyTo(target) || !replacement.finalize()) return lastError();
  copyPermissions(target, from.getPath());
  return Error();
}

Error fileRename(const Filename& from, const Filename& to) {
  const CString source = systemPath(from.getPath()), target = systemPath(to.getPath());
  int result = renameat2(AT_FDCWD, source.asChar(), AT_FDCWD, target.asChar(), RENAME_NOREPLACE);
  if (result != 0 && errno == EINVAL) {  // a file system that can't do both in one step
    // link() fails if the target exists, so nothing is overwritten. Between the two calls the file
    // has both names, but at no time none.
    if (link(source.asChar(), target.asChar()) == 0)
      return errorUnless(unlink(source.asChar()) == 0);
    if (access(target.asChar(), F_OK) == 0)
      errno = EEXIST;
    else
      result = rename(source.asChar(), target.asChar());
  }
  return errorUnless(result == 0);
}

bool doesFileExist(const Filename& path) {
  FileStatus status;
  return File::query(path, status).num() == 0 && status.exists();
}

DirectoryIterator::DirectoryIterator(const IString& folder) {
  FileStatus status;
  File::query(folder, status);
  if (status.isDirectory()) m_waiting.append({folder, true});
}

void DirectoryIterator::next() {
  if (!valid()) return;
  const Entry current = m_waiting.back();
  m_waiting.eraseBack();
  // The exchange takes prune() back, so that it counts for one step only.
  if (std::exchange(m_pruned, false) || !current.isFolder) return;

  DIR* const folder = opendir(systemPath(current.path).asChar());
  if (!folder) {
    m_isComplete = false;
    return;
  }
  const int first = m_waiting.size();
  // readdir() returns null at the end and on failure alike, and only errno tells them apart. It is
  // cleared again after each entry, as the calls in between may set it.
  errno = 0;
  while (const dirent* const entry = readdir(folder)) {
    const krString::View<char> name = entry->d_name;
    if (name == "." || name == "..") continue;
    if (name.find('\\') != name.npos) {
      m_isComplete = false;
      continue;
    }
    const IString path = Filename::join(current.path, IString(entry->d_name, krString::kMultibyte));
    // Some file systems don't tell the type, and lstat() has to. A link counts as a file either
    // way.
    m_waiting.append({path, entry->d_type == DT_UNKNOWN ? isFolder(systemPath(path).asChar())
                                                        : entry->d_type == DT_DIR});
    errno = 0;
  }
  if (errno != 0) m_isComplete = false;
  closedir(folder);
  // Sorted backwards, as the last is visited next: z, m, a makes "a" the current one. What stands
  // before `first` belongs to folders further up and must keep its place.
  std::sort(m_waiting.begin() + first, m_waiting.end(),
            [](const Entry& a, const Entry& b) { return b.path < a.path; });
}

}  // namespace krOS
