#include "krOS/ProtectedWrite.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <cstdlib>

#include "krOS/AppOutput.h"
#include "krOS/Environment.h"
#include "krOS/File.h"

namespace krOS {

using krString::IString;

namespace {

// "trunk.process.count.tmp.suffix". Trunk, then suffix are left out of a name that gets too long.
IString temporaryName(const Filename& main) {
  static std::atomic<unsigned> sCount = 0;
  const auto fits = [](const IString& name) { return systemPath(name).length() <= NAME_MAX; };
  IString middle;
  middle.format(".%d.%u.tmp.", getpid(), sCount++);
  const IString whole = main.baseTrunk() + middle + main.baseSuffix();
  const IString bare = u"long" + middle;
  return fits(whole) ? whole : fits(bare + main.baseSuffix()) ? bare + main.baseSuffix() : bare;
}

}  // namespace

ProtectedWrite::ProtectedWrite(const Filename& main)
    : m_main(main), m_copies(GetEnvExists(u"VINDO_PROTECTED_WRITE_USE_COPY")) {}

ProtectedWrite::~ProtectedWrite() {
  if (!m_keeps && !m_temporary.isEmpty()) fileDelete(m_temporary);
}

bool ProtectedWrite::fail(Status status) {
  m_status = status;
  return false;
}

bool ProtectedWrite::init() {
  m_status = kGood;
  m_target = m_main;
  if (char* const real = realpath(systemPath(m_main.getPath()).asChar(), nullptr)) {
    m_target = IString(real, krString::kMultibyte);
    std::free(real);
  }
  const Filename folder = m_target.dirname();
  FileStatus info;
  File::query(folder, info);
  if (!info.exists()) return fail(kFolderMissing);
  if (!info.isDirectory()) return fail(kNotAFolder);
  File::query(m_target, info);
  if (info.exists() && (!info.writable() || !info.isFile())) return fail(kNotWritable);

  if (!m_keeps && !m_temporary.isEmpty()) fileDelete(m_temporary);  // of an earlier attempt
  const Filename temporary(folder.getPath(), temporaryName(m_main));
  fileDelete(temporary);
  if (doesFileExist(temporary)) return fail(kOldFileInTheWay);
  m_temporary = temporary;
  return true;
}

bool ProtectedWrite::finalize() {
  if (m_temporary.isEmpty() || !doesFileExist(m_temporary)) return fail(kNothingWritten);
  if (!(m_copies && doesFileExist(m_target) ? copyOver() : replace())) return fail(kNotReplaced);
  m_temporary = Filename();
  return true;
}

// Only what has reached the disk may take the place of the old file.
bool ProtectedWrite::replace() {
  const krString::CString main = systemPath(m_target.getPath());
  const Descriptor file(m_temporary.getPath(), O_RDONLY);
  struct stat info;
  if (!file || (stat(main.asChar(), &info) == 0 && fchmod(file.get(), info.st_mode & 07777) != 0))
    return false;
  if (fsync(file.get()) != 0) return false;
  return rename(systemPath(m_temporary.getPath()).asChar(), main.asChar()) == 0;
}

bool ProtectedWrite::copyOver() {
  const Descriptor from(m_temporary.getPath(), O_RDONLY);
  const Descriptor to(m_target.getPath(), O_WRONLY);
  struct stat info;
  if (!from || !to || fstat(from.get(), &info) != 0) return false;  // nothing has changed yet
  if (from.copyTo(to) && ftruncate(to.get(), info.st_size) == 0 && fsync(to.get()) == 0) {
    fileDelete(m_temporary);
    return true;
  }
  m_keeps = true;
  AppOutput::getInstance()("%S was only written in part. All of it is in %S\n", m_target.getPath(),
                           m_temporary.getPath());
  return false;
}

}  // namespace krOS
