/*
 * Keeps an ordered list of folders and looks names up in it, where the first folder that has the
 * file wins. Folders are checked when they are added and not again by a search, so one that
 * vanishes later stays listed. The same folder may be listed more than once.
 */
#include "krOS/SearchPath.h"

#include <algorithm>

#include "krOS/File.h"

namespace krOS {

using krString::IString;

namespace {

bool isFolder(const IString& path) {
  FileStatus status;
  return File::query(path, status).num() == 0 && status.isDirectory();
}

}  // namespace

void SearchPath::initialize() {
  clear();
  m_initialized = true;
}

// Takes over a new object's state, so isInitialized() turns false as well.
void SearchPath::reset() { *this = SearchPath(); }

int SearchPath::find(const IString& folder) const {
  const auto place = std::find(m_folders.begin(), m_folders.end(), folder);
  return place == m_folders.end() ? -1 : static_cast<int>(place - m_folders.begin());
}

bool SearchPath::addDirectoryToPath(const IString& folder) {
  if (!isFolder(folder)) return false;
  m_folders.append(folder);
  return true;
}

bool SearchPath::insertDirectoryInPath(const IString& folder) {
  if (!isFolder(folder)) return false;
  m_folders.insert(m_folders.begin(), folder);
  return true;
}

// Only the first entry goes. If the folder was added twice, hasDirectory() is still true
// afterwards.
bool SearchPath::removeDirectoryFromPath(const IString& folder) {
  const int i = find(folder);
  if (i >= 0) m_folders.erase(m_folders.begin() + i);
  return i >= 0;
}

bool SearchPath::hasDirectory(const IString& folder) const { return find(folder) >= 0; }

IString SearchPath::getDirectories() const {
  IString all;
  for (const IString& folder : m_folders) {
    if (!all.isEmpty()) all += u';';
    all += folder;
  }
  return all;
}

bool SearchPath::findFile(IString& result, const IString& name) const {
  const IString wanted = name;  // may be the result itself
  result.erase();
  const bool hasFolder = wanted.find(u'/') != IString::npos || wanted.find(u'\\') != IString::npos;
  // In shell-like mode "a/b" is tested just as it stands. Otherwise, with the folders "/x" and
  // "/y", "/x/a/b" is tried first and then "/y/a/b".
  if (Filename(wanted).isAbsolute() || (m_shellLike && hasFolder)) {
    if (doesFileExist(wanted)) result = wanted;
  } else if (!wanted.isEmpty()) {
    for (const IString& folder : m_folders) {
      const IString path = Filename::join(folder, wanted);
      if (!doesFileExist(path)) continue;
      result = path;
      break;
    }
  }
  return !result.isEmpty();
}

}  // namespace krOS
