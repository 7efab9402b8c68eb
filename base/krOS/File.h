#pragma once

#include <cstddef>
#include <cstdint>

#include "kr/vector.h"
#include "krOS/Filename.h"
#include "krOS/descriptor.h"
#include "krUtil/Error.h"

namespace krOS {

// Tells the states of a file apart: whatever is saved gives another one, also within a second. The
// inode stays out, as network drives and memory sticks may number a file anew at any time.
struct FileVersion {
  std::int64_t size = 0, seconds = 0;  // of the last change, since 1970
  std::int64_t nanoseconds = 0;
  bool operator==(const FileVersion&) const = default;
};

// What a path leads to, links followed.
class FileStatus {
 public:
  bool exists() const { return m_exists; }
  bool readable() const { return m_readable; }  // by this process
  bool writable() const { return m_writable; }
  bool isDirectory() const { return m_directory; }
  bool isFile() const { return m_file; }  // a regular one

  std::int64_t getSize() const { return m_version.size; }
  std::int64_t getCreationDate() const { return m_created; }  // seconds since 1970, 0 if unknown
  std::int64_t getLastModifiedDate() const { return m_version.seconds; }
  const FileVersion& getVersion() const { return m_version; }

  void reset() { *this = FileStatus(); }

 private:
  friend class File;

  bool m_exists = false, m_readable = false, m_writable = false;
  bool m_directory = false, m_file = false;
  std::int64_t m_created = 0;
  FileVersion m_version;
};

// Errors of reading, writing and opening carry the system's error number and text.
class File {
 public:
  enum Mode { kText = 1, kBinary = 2, kRead = 4, kWrite = 8, kAppend = 16 };
  enum DeleteFlags { kOnlyIfEmpty = 64, kWithContents = 128 };

  explicit File(const krString::IString& path) : m_path(path) {}
  explicit File(const Filename& name) : m_path(name.getPath()) {}

  // A missing file is no error. Code 15: an empty path; code 4: the system can't tell.
  static krUtil::Error query(const krString::IString& path, FileStatus& status);
  static krUtil::Error query(const Filename& name, FileStatus& status) {
    return query(name.getPath(), status);
  }
  krUtil::Error query(FileStatus& status, bool = false) const { return query(m_path, status); }

  krUtil::Error open(int mode);  // kWrite makes or empties the file
  krUtil::Error read(void* data, std::size_t size, std::size_t* got);  // less only at the end
  krUtil::Error write(const void* data, std::size_t size, std::size_t* written);
  krUtil::Error close();

  bool isValid() const;  // open or, before any open(), there
  bool isDirectory() const;

  // A folder goes with its contents unless it must be empty. Links go, not what they lead to.
  krUtil::Error deleteSelf(int flags);

 private:
  krString::IString m_path;
  Descriptor m_file;
  bool m_wasOpened = false;
};

krUtil::Error fileDelete(const Filename& path);
krUtil::Error fileCopy(const Filename& from, const Filename& to, bool overwrite);
krUtil::Error fileRename(const Filename& from, const Filename& to);  // fails if `to` exists
bool doesFileExist(const Filename& path);                            // or a folder

// Visits a folder and then all below it, each folder before its contents, sorted by name. The
// folder may be reached by a link; links below it count as files. Names with a backslash are left
// out: as paths they would lead elsewhere.
class DirectoryIterator {
 public:
  explicit DirectoryIterator(const krString::IString& folder);

  bool valid() const { return !m_waiting.isEmpty(); }
  // False once something was left out: a folder that can't be read, or such a name.
  bool isComplete() const { return m_isComplete; }
  void next();
  void prune() { m_pruned = true; }  // next() leaves out what the current folder holds

  bool onFile() const { return valid() && !m_waiting.back().isFolder; }
  bool onDirectory() const { return valid() && m_waiting.back().isFolder; }
  const krString::IString& getName() const { return m_waiting.back().path; }  // the whole path

 private:
  struct Entry {
    krString::IString path;
    bool isFolder;
  };

  kr::vector<Entry> m_waiting;  // the current one is the last
  bool m_pruned = false, m_isComplete = true;
};

}  // namespace krOS
