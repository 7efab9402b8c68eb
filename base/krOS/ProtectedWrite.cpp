#include "krOS/ProtectedWrite.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>

#include "krOS/AppOutput.h"
#include "krOS/BrokenPipe.h"
#include "krOS/Environment.h"
#include "krOS/File.h"
#include "krOS/fileRights.h"
#include "krOS/lockFile.h"
#include "krOS/waitForDisk.h"

namespace krOS {

using krString::CString;
using krString::IString;

namespace {

// The suffix is left out of a name that gets too long.
IString temporaryName(const Filename& main) {
  const IString name = randomName(main.baseTrunk(), u"tmp"),
                whole = name + u'.' + main.baseSuffix();
  return main.baseSuffix().isEmpty() || systemPath(whole).length() > NAME_MAX ? name : whole;
}

// Whether another file may take the place of this one. A folder may take no new files; one with the
// sticky bit leaves that to the owners of the file and of the folder; and a file may be mounted
// there by itself.
bool isReplaceable(const Filename& file, const Filename& folder) {
  const CString path = systemPath(file.getPath()), around = systemPath(folder.getPath());
  struct statx own, outer;
  if (eaccess(around.asChar(), W_OK) != 0 ||
      statx(AT_FDCWD, path.asChar(), 0, STATX_BASIC_STATS, &own) != 0 ||
      statx(AT_FDCWD, around.asChar(), 0, STATX_BASIC_STATS, &outer) != 0)
    return false;
  const uid_t user = geteuid();
  const bool isOwner = user == 0 || user == own.stx_uid || user == outer.stx_uid;
  return !(own.stx_attributes & STATX_ATTR_MOUNT_ROOT) && (isOwner || !(outer.stx_mode & S_ISVTX));
}

// Makes sure that the disk has room for that many bytes of the file, or leaves it as it was. Shares
// tell only after a wait that they are full.
bool reserve(const Descriptor& file, off_t size) {
  struct stat old;
  if (fstat(file.get(), &old) != 0) return false;
  if (size <= old.st_size) return true;
  int reason = posix_fallocate(file.get(), old.st_size, size - old.st_size);
  if (reason == 0 && !waitForDisk(file)) reason = errno;
  if (reason == 0) return true;
  if (ftruncate(file.get(), old.st_size) != 0) return false;
  errno = reason;
  return false;
}

}  // namespace

// What create() made. Some file systems give a file another number once nobody uses it, so it stays
// mapped, which takes no descriptor: an assembly may have more files than a process may open. It
// may also have more than the 65530 maps of a process, without which there is no memory, so only
// the first ones get theirs.
struct ProtectedWrite::MadeFile {
  explicit MadeFile(const Descriptor& file) {
    constexpr int kMostMaps = 4096;
    if (++sCount <= kMostMaps) map = mmap(nullptr, 1, PROT_NONE, MAP_PRIVATE, file.get(), 0);
    fstat(file.get(), &info);
  }
  ~MadeFile() {
    if (map != MAP_FAILED) munmap(map, 1);
    --sCount;
  }
  MadeFile(const MadeFile&) = delete;

  bool is(const struct stat& other) const {
    return info.st_dev == other.st_dev && info.st_ino == other.st_ino;
  }

  static inline std::atomic<int> sCount = 0;
  void* map = MAP_FAILED;
  struct stat info {};
};

ProtectedWrite::ProtectedWrite(const Filename& main)
    : m_main(main), m_copies(GetEnvExists(u"VINDO_PROTECTED_WRITE_USE_COPY")) {}

ProtectedWrite::~ProtectedWrite() { deleteTemporary(); }

void ProtectedWrite::acceptOtherFile() { m_made.reset(); }

void ProtectedWrite::deleteTemporary() {
  m_made.reset();  // some shares keep what is in use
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

  deleteTemporary();  // of an earlier attempt
  // Nothing can take the place of a device, a pipe or an open file without a name, which
  // /dev/stdout or /proc/self/fd may lead to. Some other files can only be written over, too.
  const bool isFixed =
      info.exists() && (!info.isFile() || !real || !isReplaceable(m_target, folder));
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
  if (file)
    m_made = std::make_unique<MadeFile>(file);
  else
    fail(errno == EEXIST ? kOldFileInTheWay : kNotWritable, errno);
  return file;
}

bool ProtectedWrite::flush() {
  if (!m_waits || m_copies) return true;  // copying waits for the file that it writes over
  const Descriptor file(m_temporary.getPath(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  if (!file || !waitForDisk(file)) return fail(kNothingWritten, errno);
  m_waits = false;
  return true;
}

bool ProtectedWrite::finalize() {
  // A neighbour may have put a link, a pipe or a private file of ours in its place.
  const Descriptor file(m_temporary.getPath(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  struct stat info;
  if (!file || fstat(file.get(), &info) != 0 || !S_ISREG(info.st_mode) ||
      (m_made && !m_made->is(info)))
    return fail(kNothingWritten, errno);
  if (!(m_copies && doesFileExist(m_target) ? copyOver(file) : replace(file)))
    return fail(kNotReplaced, errno);
  m_temporary = Filename();
  return true;
}

// Only what has reached the disk may take the place of the old file.
bool ProtectedWrite::replace(const Descriptor& from) {
  if (!takeOverRights(from, m_target.getPath()) || (m_waits && !waitForDisk(from))) return false;
  m_hasReachedMain = rename(systemPath(m_temporary.getPath()).asChar(),
                            systemPath(m_target.getPath()).asChar()) == 0;
  return m_hasReachedMain;
}

bool ProtectedWrite::copyOver(const Descriptor& from) {
  const BrokenPipeIgnored guard;
  struct stat info, old;
  if (fstat(from.get(), &info) != 0 || stat(systemPath(m_target.getPath()).asChar(), &old) != 0)
    return false;
  // A pipe that nobody reads is refused; opened in the plain way it would wait for ever.
  const int pipeFlag = S_ISFIFO(old.st_mode) ? O_NONBLOCK : 0;
  Descriptor to(m_target.getPath(), O_WRONLY | O_NOCTTY | pipeFlag);
  if (!to || (pipeFlag && fcntl(to.get(), F_SETFL, 0) != 0)) return false;
  if (!S_ISREG(old.st_mode)) {  // it has no length, and no contents to lose
    if (!from.copyTo(to)) return false;
    deleteTemporary();
    return true;
  }

  constexpr std::chrono::seconds kLongestWait(60);  // for another who writes over it
  if (!lockFile(to, kLongestWait)) return false;
  m_hasReachedMain = true;  // a reservation that fails may change its time, too
  if (!reserve(to, info.st_size)) return false;
  // Nothing has changed up to here.
  if (from.copyTo(to) && ftruncate(to.get(), info.st_size) == 0 && (!m_waits || waitForDisk(to)) &&
      to.close()) {
    deleteTemporary();
    return true;
  }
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
