#include "kr/theOnly.h"

#include <dlfcn.h>

#include <map>
#include <mutex>
#include <typeindex>

namespace kr {
namespace {

// The object's code and type lie in the library that makes it. A plug-in may be closed before.
void keepLoaded(const void* code) {
  Dl_info library;
  if (dladdr(code, &library)) dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}

}  // namespace

// An object is made while nothing is locked, since its constructor may ask for others.
void* findOrMakeTheOnly(const std::type_info& type, std::shared_ptr<void> (*make)()) {
  static std::mutex sMutex;
  static auto& sObjects = *new std::map<std::type_index, std::shared_ptr<void>>;
  {
    const std::lock_guard lock(sMutex);
    if (const auto found = sObjects.find(type); found != sObjects.end()) return found->second.get();
  }
  keepLoaded(reinterpret_cast<const void*>(make));
  std::shared_ptr<void> made = make();
  const std::lock_guard lock(sMutex);
  return sObjects.emplace(type, std::move(made)).first->second.get();
}

}  // namespace kr
