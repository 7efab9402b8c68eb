#pragma once

#include "krOS/AppOutput.h"
#include "krOS/File.h"

class ioBufferedStreamInput;
class ioPackageFile;

namespace krModelDefn {

enum class copy_result { kCopied, kCannotOpenTarget, kReadFailed, kWriteFailed };

// Writes the rest of an open stream to an open file. Nothing is reported.
copy_result copyStreamToFile(ioBufferedStreamInput& input, krOS::Descriptor to);

// The path from the root, in normal form.
krString::IString absolutePath(const krString::IString& path);

// The same file by a path that holds for a Filename too. That takes a ".." from the text, where
// opening goes up from where a linked folder lies.
krString::IString directPath(const krString::IString& path);

// The same for all names of a file or folder, which needn't exist.
krString::IString withoutLinks(const krString::IString& path);

// The last step of a name that comes from a model, without the dots at its start: a hidden file
// could be one that a shell runs. "file" for nothing.
krString::IString plainFileName(const krString::IString& name);

bool isAnythingAt(const krString::IString& path);  // also a link that leads nowhere

// Whether both lead to one file that exists, also by way of links.
bool isSameFile(const krString::IString& a, const krString::IString& b);

// Whether what is left of two open streams is the same, and all of it could be read.
bool isEqual(ioBufferedStreamInput& a, ioBufferedStreamInput& b);

// Whether two model files are the same but for the times at which they were written.
bool holdSamePartitions(const krString::IString& a, const krString::IString& b);

// The same for all files between which the above finds no difference. 0 for one that can't be read.
std::size_t contentHash(const krString::IString& path);

// Steps on the file system that saving needs. Each reports its own failure on the application
// output; what works on a whole folder goes on after one.
class tpf_file_operations {
 public:
  using IString = krString::IString;

  virtual ~tpf_file_operations() = default;

  krOS::FileStatus getStatus(const IString& path) const;

  // Links are deleted, not what they lead to.
  bool deleteFile(const IString& path) const;
  bool deleteDirectory(const IString& path) const;
  bool deleteTarget(const IString& path) const;  // whichever it is; true for nothing

  bool createDirectory(const IString& path) const;  // true if it exists
  bool copyFile(const IString& from, const IString& to) const;
  bool copyPackageEntry(const ioPackageFile* package, const IString& entry,
                        const IString& to) const;
  bool copyDirectory(const IString& from, const IString& to) const;  // `to` must be new

 private:
  const krOS::AppOutput& m_output = krOS::AppOutput::getInstance();
};

}  // namespace krModelDefn
