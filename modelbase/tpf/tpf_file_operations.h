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

// A full name that also tells the relative one from which it was made: "wood.png" in "/car" gives
// "/car/./wood.png". Models that were saved away from their files name these so. As soon as a file
// lies there under the relative name, that one counts.
krString::IString fullNameOf(const krString::IString& folder, const krString::IString& name);
// The other way; any other name stays as it is.
krString::IString relativeNameOf(const krString::IString& fullName);

// For a picture that came with a library's material and stays there: "/car/././mat/wood.png". Here
// the full name counts, and the relative one only once nothing lies there any more: the library may
// have been moved together with the model. Just the full path if the way goes up from a linked
// folder.
krString::IString importedNameOf(const krString::IString& folder, const krString::IString& path);
bool isNameOfImported(const krString::IString& name);

// The same file by a path that holds for a Filename too. That takes a ".." from the text, where
// opening goes up from where a linked folder lies.
krString::IString directPath(const krString::IString& path);

// The last step of a name that comes from a model, without the dots at its start: a hidden file
// could be one that a shell runs. "file" for nothing.
krString::IString plainFileName(const krString::IString& name);

bool isAnythingAt(const krString::IString& path);  // also a link that leads nowhere

// Whether both lead to one file that exists, also by way of links.
bool isSameFile(const krString::IString& a, const krString::IString& b);

// Whether what is left of two open streams is the same, and all of it could be read.
bool isEqual(ioBufferedStreamInput& a, ioBufferedStreamInput& b);

// Whether one picture is a copy of the other, by its size and the bytes in its middle: saving isn't
// to read all pictures of a project.
bool isCopy(const krString::IString& a, const krString::IString& b);

// Whether two model files are the same but for the times at which they were written.
bool holdSamePartitions(const krString::IString& a, const krString::IString& b);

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
