#pragma once

#include "kr/vector.h"
#include "krString/IString.h"

namespace krOS {

// Folders in which files are looked for, in order.
class SearchPath {
 public:
  using IString = krString::IString;

  void initialize();  // empties the list
  void reset();       // also searches like a shell again
  bool isInitialized() const { return m_initialized; }
  void actLikeShell(bool on) { m_shellLike = on; }  // then "a/b" is not looked for in the folders

  // Only existing folders are taken. The answers tell whether the list has changed.
  bool addDirectoryToPath(const IString& folder);
  bool insertDirectoryInPath(const IString& folder);
  bool removeDirectoryFromPath(const IString& folder);
  bool hasDirectory(const IString& folder) const;
  void clear() { m_folders.clear(); }
  IString getDirectories() const;  // joined by ";"

  bool findFile(IString& result, const IString& name) const;  // empty when there is none

 private:
  int find(const IString& folder) const;

  kr::vector<IString> m_folders;
  bool m_shellLike = true;
  bool m_initialized = false;
};

}  // namespace krOS
