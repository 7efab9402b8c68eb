#pragma once

#include <map>

#include "kr/unordered_map.h"
#include "krString/IString.h"

namespace krModelDefn {

// The files into which savings had to put what lay in a package, as a plain file has no place for
// it. They go along with the model from folder to folder, since that of an autosave won't stay. So
// one file may lie in several folders, and others may change it there.
class unpacked_files {
 public:
  using IString = krString::IString;

  struct copy {
    int file = 0;             // the same in all folders; 0 for one that needn't be unpacked
    std::size_t content = 0;  // its contentHash when it was put there
  };

  const copy* find(const IString& path) const;            // null for none
  IString nameIn(const IString& folder, int file) const;  // empty if it was never put there
  void set(const IString& path, const copy& put);
  int newNumber() { return ++m_lastNumber; }

 private:
  kr::unordered_map<IString, copy> m_copies;           // by path
  std::map<std::pair<int, IString>, IString> m_names;  // by file and folder
  int m_lastNumber = 0;
};

}  // namespace krModelDefn
