#pragma once

#include <cstdint>
#include <memory>

#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krOS/Filename.h"
#include "krOS/MappedFile.h"
#include "krString/CString.h"
#include "krUtil/Error.h"

class ioPackageFile;

namespace io {
class InputLayer;
class OutputLayer;
}  // namespace io

// One file in an archive. It lives until the archive is closed.
class ioPackageFileEntry {
 public:
  krString::IString getName() const { return krString::IString(m_name, krString::kMultibyte); }
  std::int64_t getSize() const { return m_size; }            // as it was added
  std::int64_t getTimeStamp() const { return m_timeStamp; }  // when that file was last changed
  const ioPackageFile* getPackage() const { return m_package; }

 private:
  friend class ioPackageFile;
  friend class ioBufferedStreamInput;

  std::unique_ptr<io::InputLayer> open(int& status) const;

  const ioPackageFile* m_package = nullptr;
  krString::CString m_name;
  std::int64_t m_offset = 0, m_storedSize = 0, m_size = 0, m_timeStamp = 0;
  int m_compressed = 0;
  std::uint32_t m_checksum = 0;
};

// An archive of files. Their names are relative paths without ".." steps, so that whoever unpacks
// an archive by its names stays in the folder. "\" counts as "/".
class ioPackageFile {
 public:
  ioPackageFile();
  ~ioPackageFile();
  ioPackageFile(const ioPackageFile&) = delete;
  ioPackageFile& operator=(const ioPackageFile&) = delete;

  // Makes an archive where nothing exists. Any other file that is no sound archive is refused.
  krUtil::Error open(const krString::IString& path);
  krUtil::Error create(const krString::IString& path,
                       krOS::Descriptor file);  // one just made there
  const ioPackageFileEntry* getEntry(const krString::IString& name) const;
  // For an archive that will only be read: as ioBufferedStreamInput::releaseDescriptor.
  void releaseDescriptor();

  // What is added becomes part of the archive, and takes the place of an entry of the same name,
  // at the next update(). If that breaks off, the archive is as it was.
  krUtil::Error addEntry(const krOS::Filename& file, const krString::IString& name, bool compress);
  krUtil::Error update();
  krUtil::Error close();  // drops what was added since

  const krString::IString& getPackageFileName() const { return m_path; }
  void fileRenamed(const krString::IString& path) { m_path = path; }  // by somebody else

 private:
  friend class ioPackageFileEntry;
  using Entry = ioPackageFileEntry;

  krUtil::Error openExisting();
  std::int64_t directoryPosition() const;
  krUtil::Error readDirectory();
  krUtil::Error startWriting();
  bool writeDirectory();
  krUtil::Error failure(const char* what) const;

  krString::IString m_path;
  krOS::Descriptor m_file;                        // for reading
  std::shared_ptr<const krOS::MappedFile> m_map;  // in its place, once it was released
  std::int64_t m_directory = 0;                   // position of the one that was read
  kr::vector<std::unique_ptr<Entry>> m_entries;   // also replaced ones, to keep their addresses
  kr::unordered_map<krString::CString, const Entry*> m_byName;

  int m_status = 0;                               // of the output
  std::unique_ptr<io::OutputLayer> m_compressor;  // put above the output for compressed entries
  std::unique_ptr<io::OutputLayer> m_output;      // from the first addition on
  kr::vector<std::unique_ptr<Entry>> m_added;
  std::int64_t m_soundSize = 0;  // of the file, without what was added
};
