#pragma once

#include <memory>

#include "krOS/Filename.h"
#include "krOS/descriptor.h"

namespace krOS {

// Replaces a file safely: fill and close the temporary file that create() makes, then finalize().
// Whatever breaks off before leaves the main file as it was. A program that is killed leaves the
// temporary file, too, "tmp-door-<16 digits>.tpf" beside door.tpf, and nothing removes it later.
//
// A link stays, and the file that it leads to is replaced. A device or a pipe gets the finished
// file's bytes in the end, so that formats may go back in what they write.
//
// The folder may be open to others. So nobody can foresee the temporary file's name, it is never
// opened but made, only this user can read it before the end, unless everybody could read the old
// file, and nothing else that was put under its name gets into the main file's place.
class ProtectedWrite {
 public:
  enum Status {
    kGood = 0,
    kNotWritable = 1,
    kFolderMissing = 2,
    kNotAFolder = 3,
    kOldFileInTheWay = 4,
    kNothingWritten = 5,
    kNotReplaced = 6
  };

  explicit ProtectedWrite(const Filename& main);
  ~ProtectedWrite();  // removes what was not put in place
  ProtectedWrite(const ProtectedWrite&) = delete;
  ProtectedWrite& operator=(const ProtectedWrite&) = delete;

  // Overwrites the main file's contents instead of replacing the file. When that breaks off, the
  // temporary file is the only good copy: it stays and is named on output channel 0. Also chosen
  // by the environment variable VINDO_PROTECTED_WRITE_USE_COPY, and by init() where the file can't
  // be replaced.
  void useCopyStrategy() { m_copies = true; }
  bool usesCopyStrategy() const { return m_copies; }

  // Doesn't wait for the disk, for files that can be made again: the old one is still safe from a
  // failure or the end of the process, but not from a loss of power.
  void skipDiskWait() { m_waits = false; }

  // Failures leave their reason in errno too.
  bool init();
  // The temporary file, for reading and writing. A file that is new gets the mode, as open(2) does
  // it; any other keeps its group and mode.
  Descriptor create(int mode = 0666);
  // Waits for the disk already now, so that finalize() takes no time: of several files, none gets
  // into its place then before all are safe.
  bool flush();
  bool finalize();
  // Whether finalize() got as far as the main file. Also if it failed then, nobody else has changed
  // that one.
  bool hasReachedMain() const { return m_hasReachedMain; }
  // All three steps, for a whole file.
  bool write(const void* data, std::size_t size, int mode = 0666);

  // For plug-ins, which can only write to a name. Its suffix is that of the main file.
  const Filename& getTempFilename() const { return m_temporary; }
  // They may also put another file in the place of the one that create() made.
  void acceptOtherFile();
  const Filename& getMainFilename() const { return m_main; }
  int getStatus() const { return m_status; }

 private:
  struct MadeFile;

  bool fail(Status status, int reason);
  void deleteTemporary();
  bool replace(const Descriptor& from);
  bool copyOver(const Descriptor& from);

  const Filename m_main;
  Filename m_target;  // the main file, links followed
  Filename m_temporary;
  std::unique_ptr<const MadeFile> m_made;
  int m_status = kGood;
  bool m_copies;
  bool m_waits = true;
  bool m_keeps = false;
  bool m_hasReachedMain = false;
};

}  // namespace krOS
