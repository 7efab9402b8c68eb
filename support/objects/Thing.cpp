/*
 * Counts live objects through the constructors and the destructor, and works out an object's class
 * name from its run-time type. The tracker settings are only stored.
 */
#include "support/objects/Thing.h"

#include <cxxabi.h>

#include <atomic>
#include <cstdlib>
#include <memory>
#include <typeinfo>

#include "krOS/typeName.h"

namespace kr {
namespace {

// A plain int because the atomic helpers take its address; reads go through atomic_ref.
int sActiveThings = 0;
std::atomic<bool> sCaptureStackTraces = false;
std::atomic<void (*)(const Thing*)> sInfoCallback = nullptr;

}  // namespace

Thing::Thing() { atomic_increment(&sActiveThings); }
Thing::Thing(const Thing& other) : ReferenceCount(other) { atomic_increment(&sActiveThings); }
Thing::~Thing() { atomic_decrement(&sActiveThings); }

void Thing::getTypeName(krString::CString& out) const {
  // The demangler allocates with malloc, so the name is released with free; null means that it
  // failed.
  const std::unique_ptr<char, decltype(&std::free)> name(
      abi::__cxa_demangle(typeid(*this).name(), nullptr, nullptr, nullptr), std::free);
  if (name)
    krOS::cleanupTypeIdName(name.get(), out);
  else
    out = "Unknown type (corrupted object?)";
}

int Thing::getNumberOfActiveThings() { return std::atomic_ref(sActiveThings).load(); }

void Thing::decrementNumberOfActiveThings() {
  if (getNumberOfActiveThings() > 0) atomic_decrement(&sActiveThings);
}

bool Thing::captureStackTraces(bool on) { return sCaptureStackTraces.exchange(on); }
void Thing::registerInfoCallback(void (*callback)(const Thing*)) { sInfoCallback = callback; }

}  // namespace kr
