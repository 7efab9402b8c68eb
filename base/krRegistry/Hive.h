#pragma once

#include "kr/map.h"
#include "krOS/descriptor.h"
#include "krRegistry/Registry.h"

namespace krRegistryStore {

// Codes of the platform that the registry's messages name.
enum Result { kDone = 0, kNotFound = 2, kRefused = 5, kDamaged = 13 };

// Key and value names are one when they differ in ASCII case only.
struct NameLess {
  bool operator()(const krString::IString& a, const krString::IString& b) const;
};

struct Key {
  krString::IString className;
  kr::map<krString::IString, krRegistryValue, NameLess> values;  // by name, in its first spelling
};

// All keys of a hive, by their paths below it. The hive itself is the key with the empty path.
class Hive {
 public:
  explicit Hive(const krString::IString& name);

  Result load();
  // Loads the hive, lets edit() alter it and stores it again, with no other process between.
  template <class Edit>
  Result change(const Edit& edit) {
    const krOS::Descriptor lock = this->lock();
    if (!lock) return kRefused;
    Result result = load();
    if (result == kDone) result = edit();
    return result == kDone ? store() : result;
  }

  Key* find(const krString::IString& path);    // null for none
  Key* create(const krString::IString& path);  // with those above it; null for over 512 steps
  Result erase(const krString::IString& path);
  kr::vector<krString::IString> subkeys(const krString::IString& path) const;

 private:
  krOS::Descriptor lock() const;  // as long as it is open; none if another process keeps it
  Result store() const;

  krString::IString m_file;
  kr::map<krString::IString, Key, NameLess> m_keys;
};

}  // namespace krRegistryStore
