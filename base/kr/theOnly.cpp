#include "kr/theOnly.h"

#include <dlfcn.h>

#include <cstring>
#include <map>
#include <mutex>
#include <typeindex>
#include <utility>

namespace kr {
namespace {

using Key = std::pair<std::type_index, const std::type_info*>;

// Types in unnamed namespaces are their file's own. Clang gives those of one name equal type_infos,
// which only their addresses tell apart.
Key keyOf(const std::type_info& type) {
  return {type, std::strstr(type.name(), "_GLOBAL__N_") ? &type : nullptr};
}

// The object's code and type lie in the library that makes it. A plug-in may be closed before.
void keepLoaded(const void* code) {
  Dl_info library;
  if (dladdr(code, &library)) dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}

}  // namespace

// An object is made while nothing is locked, since its constructor may ask for others.
void* findOrMakeTheOnly(const std::type_info& type, std::shared_ptr<void> (*make)()) {
  static std::mutex sMutex;
  static auto& sObjects = *new std::map<Key, std::shared_ptr<void>>;
  {
    const std::lock_guard lock(sMutex);
    if (const auto found = sObjects.find(keyOf(type)); found != sObjects.end())
      return found->second.get();
  }
  keepLoaded(reinterpret_cast<const void*>(make));
  std::shared_ptr<void> made = make();
  const std::lock_guard lock(sMutex);
  return sObjects.emplace(keyOf(type), std::move(made)).first->second.get();
}

}  // namespace kr
