#pragma once

#include <span>

#include "modelbase/tpf/tpf_interface.h"

// Enumerations that count from 0, in dumps and packets. `names` has an entry for each value.
namespace krModelDefn {

using enumerator_names = std::span<const char* const>;

template <class Enum>
bool isEnumerator(Enum value, enumerator_names names) {
  return static_cast<unsigned>(value) < names.size();
}

template <class Enum>
const char* enumeratorName(Enum value, enumerator_names names) {
  return isEnumerator(value, names) ? names[static_cast<int>(value)] : "unknown";
}

// The code in a packet is the value plus 1, and 0 for what is no enumerator.
template <class Enum>
int enumerationCode(Enum value, enumerator_names names) {
  return isEnumerator(value, names) ? static_cast<int>(value) + 1 : 0;
}

// An unknown code leaves the value as it is.
template <class Enum>
void decodeEnumeration(int code, Enum& value, enumerator_names names) {
  if (code >= 1 && code <= std::ssize(names)) value = static_cast<Enum>(code - 1);
}

template <class Enum>
void writeEnumeration(tpf_write_interface& out, Enum value, enumerator_names names) {
  const sub_packet group(out);
  out.context().writeInt(enumerationCode(value, names));
}

template <class Enum>
void readEnumeration(tpf_read_interface& in, Enum& value, enumerator_names names) {
  const sub_packet group(in);
  decodeEnumeration(in.context().readInt(), value, names);
}

}  // namespace krModelDefn
