#pragma once

#include <sys/resource.h>

#include <csignal>
#include <string>

#include "krOS/File.h"
#include "krOS/descriptor.h"

namespace krOS {

// For tests: a folder of their own, which goes with its contents.
class TestFolder {
 public:
  TestFolder() : m_folder(createTmpFilename(u"folder", u"test")) { m_folder.makeDir(); }
  ~TestFolder() { File(m_folder).deleteSelf(File::kWithContents); }
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;

  krString::IString path() const { return m_folder.getPath(); }
  krString::IString path(const krString::IString& name) const {
    return Filename::join(path(), name);
  }

 private:
  const Filename m_folder;
};

class ResourceLimit {
 public:
  ResourceLimit(int resource, rlim_t most) : m_resource(resource) {
    getrlimit(resource, &m_old);
    const rlimit limit{most, m_old.rlim_max};
    setrlimit(resource, &limit);
  }
  ~ResourceLimit() { setrlimit(m_resource, &m_old); }
  ResourceLimit(const ResourceLimit&) = delete;
  ResourceLimit& operator=(const ResourceLimit&) = delete;

 private:
  const int m_resource;
  rlimit m_old;
};

// The process may write files of that size only, as if the disk were full.
class SizeLimit : ResourceLimit {
 public:
  explicit SizeLimit(rlim_t size) : ResourceLimit(RLIMIT_FSIZE, size) {
    std::signal(SIGXFSZ, SIG_IGN);
  }
};

class OpenFileLimit : ResourceLimit {
 public:
  explicit OpenFileLimit(rlim_t most) : ResourceLimit(RLIMIT_NOFILE, most) {}
};

inline void writeFile(const krString::IString& path, const std::string& text) {
  fileDelete(path);  // overwriting a file makes some systems wait for the disk
  File file(path);
  file.open(File::kWrite);
  file.write(text.data(), text.size(), nullptr);
}

inline std::string readFile(const krString::IString& path) {
  FileStatus status;
  File::query(path, status);
  std::string text(status.getSize(), 0);
  File file(path);
  file.open(File::kRead);
  file.read(text.data(), text.size(), nullptr);
  return text;
}

}  // namespace krOS
