#include "krOS/ProtectedWrite.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>

#include "krOS/AppOutput.h"
#include "krOS/BrokenPipe.h"
#include "krOS/Environment.h"
#include "krOS/File.h"

namespace krOS {

using krString::IString;

namespace {

// The suffix is left out of a name that gets too long.
IString temporaryName(const Filename& main) {
  const IString name = randomName(main.baseTrunk(), u"tmp"),
                whole = name + u'.' + main.baseSuffix();
  return main.baseSuffix().isEmpty() || systemPath(whole).length() > NAME_MAX ? name : whole;
}

// Gives a new file group and mode of the old one, the group first, since its change may cost parts
// of the mode. Where that is refused, the old group's rights must not go to another one, whose
// members may still do what everybody may. A file system that shows all files alike refuses any
// mode, and this one is as good as the old one's.
bool takeOverRights(const Descriptor& file, const struct stat& old) {
  struct stat own;
  if (fstat(file.get(), &own) != 0) return false;
  mode_t mode = old.st_mode & 07777;
  // Only the administrator can keep the owner.
  if (own.st_uid != old.st_uid && fchown(file.get(), old.st_uid, -1) != 0) mode &= ~S_ISUID;
  if (own.st_gid != old.st_gid && fchown(file.get(), -1, old.st_gid) != 0)
    mode = (mode & ~(S_ISGID | S_IRWXG)) | ((mode & S_IRWXO) << 3);
  return fchmod(file.get(), mode) == 0 || own.st_mode == old.st_mode;
}

}  // namespace

ProtectedWrite::ProtectedWrite(const Filename& main)
    : m_main(main), m_copies(GetEnvExists(u"VINDO_PROTECTED_WRITE_USE_COPY")) {}

ProtectedWrite::~ProtectedWrite() {
  if (!m_keeps && !m_temporary.isEmpty()) fileDelete(m_temporary);
}

bool ProtectedWrite::fail(Status status, int reason) {
  m_status = status;
  errno = reason;
  return false;
}

bool ProtectedWrite::init() {
  m_status = kGood;
  m_target = m_main;
  char* const real = realpath(systemPath(m_main.getPath()).asChar(), nullptr);
  if (real) m_target = IString(real, krString::kMultibyte);
  std::free(real);
  const Filename folder = m_target.dirname();
  FileStatus info;
  File::query(folder, info);
  if (!info.exists()) return fail(kFolderMissing, ENOENT);
  if (!info.isDirectory()) return fail(kNotAFolder, ENOTDIR);
  File::query(m_target, info);
  if (info.exists() && (!info.writable() || info.isDirectory())) return fail(kNotWritable, EACCES);

  if (!m_keeps && !m_temporary.isEmpty()) fileDelete(m_temporary);  // of an earlier attempt
  // Nothing can take the place of a device, a pipe or an open file without a name, which
  // /dev/stdout or /proc/self/fd may lead to. And a folder may take no new file, though one in it
  // may be written over.
  const bool isFixed = info.exists() && (!info.isFile() || !real ||
                                         eaccess(systemPath(folder.getPath()).asChar(), W_OK) != 0);
  if (isFixed) m_copies = true;
  m_temporary =
      Filename((isFixed ? createTmpFilename(u"copy", u"tmp").dirname() : folder).getPath(),
               temporaryName(m_main));
  return true;
}

// What everybody may read begins so, since a mounted folder may refuse to change a mode later.
Descriptor ProtectedWrite::create(int mode) {
  struct stat old;
  if (stat(systemPath(m_target.getPath()).asChar(), &old) == 0)
    mode &= old.st_mode & S_IROTH ? 0644 : 0600;
  Descriptor file(m_temporary.getPath(), O_RDWR | O_CREAT | O_EXCL, mode);
  if (!file) fail(errno == EEXIST ? kOldFileInTheWay : kNotWritable, errno);
  return file;
}

bool ProtectedWrite::finalize() {
  // A neighbour may have put a link or a pipe in its place.
  const Descriptor file(m_temporary.getPath(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  struct stat info;
  if (!file || fstat(file.get(), &info) != 0 || !S_ISREG(info.st_mode))
    return fail(kNothingWritten, errno);
  if (!(m_copies && doesFileExist(m_target) ? copyOver(file) : replace(file)))
    return fail(kNotReplaced, errno);
  m_temporary = Filename();
  return true;
}

// Only what has reached the disk may take the place of the old file.
bool ProtectedWrite::replace(const Descriptor& from) {
  const krString::CString main = systemPath(m_target.getPath());
  struct stat old;
  if (stat(main.asChar(), &old) == 0 && !takeOverRights(from, old)) return false;
  if (m_waits && fsync(from.get()) != 0) return false;
  return rename(systemPath(m_temporary.getPath()).asChar(), main.asChar()) == 0;
}

bool ProtectedWrite::copyOver(const Descriptor& from) {
  const BrokenPipeIgnored guard;
  const Descriptor to(m_target.getPath(), O_WRONLY | O_NOCTTY);
  struct stat info, old;
  if (!to || fstat(from.get(), &info) != 0 || fstat(to.get(), &old) != 0)
    return false;                            // nothing has changed yet
  const bool isFile = S_ISREG(old.st_mode);  // others have no length, and no contents to lose
  if (from.copyTo(to) &&
      (!isFile || (ftruncate(to.get(), info.st_size) == 0 && (!m_waits || fsync(to.get()) == 0)))) {
    fileDelete(m_temporary);
    return true;
  }
  if (!isFile) return false;
  m_keeps = true;
  AppOutput::getInstance()("%S was only written in part. All of it is in %S\n", m_target.getPath(),
                           m_temporary.getPath());
  return false;
}

bool ProtectedWrite::write(const void* data, std::size_t size, int mode) {
  if (!init()) return false;
  Descriptor file = create(mode);
  return file && file.write(data, size) == size && file.close() && finalize();
}

}  // namespace krOS
