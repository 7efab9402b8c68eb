#pragma once

#include "krOS/Filename.h"

namespace krOS {

// Replaces a file safely: write the temporary file, close it, then finalize(). Whatever breaks off
// before leaves the main file as it was. A link stays, and the file that it leads to is replaced.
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
  // by the environment variable VINDO_PROTECTED_WRITE_USE_COPY.
  void useCopyStrategy() { m_copies = true; }
  bool usesCopyStrategy() const { return m_copies; }

  bool init();
  bool finalize();

  const Filename& getTempFilename() const { return m_temporary; }
  const Filename& getMainFilename() const { return m_main; }
  int getStatus() const { return m_status; }

 private:
  bool fail(Status status);
  bool replace();
  bool copyOver();

  const Filename m_main;
  Filename m_target;  // the main file, links followed
  Filename m_temporary;
  int m_status = kGood;
  bool m_copies;
  bool m_keeps = false;
};

}  // namespace krOS
