#pragma once

#include <memory>
#include <typeinfo>

namespace kr {

// Calls `make` unless the process has an object of that type already; two threads that ask for the
// first time may both make one, and the later is dropped.
void* findOrMakeTheOnly(const std::type_info& type, std::shared_ptr<void> (*make)());

// The one T of the process, made by the first call on any thread and never destroyed. For data of
// templates: a static variable in a header is another one in each program and library that is
// compiled with hidden symbols. All other shared data is defined in a source file.
template <class T>
T& theOnly() {
  static T& object = *static_cast<T*>(findOrMakeTheOnly(
      typeid(T), []() -> std::shared_ptr<void> { return std::make_shared<T>(); }));
  return object;
}

}  // namespace kr
