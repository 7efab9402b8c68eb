#pragma once

#include <list>
#include <unordered_map>

#include "krString/IString.h"
#include "krThread/Mutex.h"

namespace krModelDefn {

class tpf;

// All `tpf` objects of the process, the last opened first and closed ones at the end. Any thread
// may call it. It never closes a file, since delegates rely on theirs staying open.
class tpf_registry {
 public:
  static tpf_registry& getInstance();

  int getNumFiles() const;
  int getNumOpenFiles() const;

  // To be called before a file is overwritten in place, and not replaced by renaming: whoever has
  // unloaded data in it goes over to a private copy. Those must not be in use on other threads.
  bool preserveUnloadedData(const krString::IString& path);

 private:
  friend tpf;

  struct entry {
    tpf* file;
    bool isOpen;
  };

  tpf_registry() = default;
  void registerTPF(tpf* file);
  void deregisterTPF(tpf* file);
  void tpfOpened(tpf* file);  // or reopened
  void tpfClosed(tpf* file);

  mutable krThread::Mutex m_mutex;
  std::list<entry> m_files;
  std::unordered_map<const tpf*, std::list<entry>::iterator> m_places;
};

}  // namespace krModelDefn
