#include "krRegistry/RegistryFile.h"

#include "krRegistry/Hive.h"
#include "krUtil/Error.h"
#include "krUtil/text.h"

using krRegistryStore::Hive;
using krRegistryStore::Key;
using krString::IString;
using krUtil::Error;

namespace {

// A path in its parts.
struct Place {
  IString hive, key;
  int depth;  // 1 for a hive
};

IString cleaned(const kr::vector<IString>& steps, int first, int end) {
  IString path;
  for (int i = first; i < end; ++i) {
    if (i > first) path += u'\\';
    path += steps[i];
  }
  return path;
}

kr::vector<IString> split(const IString& path) { return krUtil::split(path, u'\\', true, false); }

Place parse(const IString& path) {
  const auto steps = split(path);
  if (steps.isEmpty()) throw Error(1, "Key path is empty");
  for (const char16_t* hive : {u"HKEY_CLASSES_ROOT", u"HKEY_CURRENT_CONFIG", u"HKEY_CURRENT_USER",
                               u"HKEY_LOCAL_MACHINE", u"HKEY_USERS", u"HKEY_PERFORMANCE_DATA"})
    if (steps[0] == hive) return {hive, cleaned(steps, 1, steps.size()), steps.size()};
  throw Error(1, "Hive name in key path is invalid");
}

// The key below `key` that a relative path names.
IString below(const IString& key, const IString& path) {
  const auto steps = split(path);
  const IString rest = cleaned(steps, 0, steps.size());
  return key.isEmpty() || rest.isEmpty() ? key + rest : key + u'\\' + rest;
}

// 0 when the key exists.
int lookFor(const IString& hiveName, const IString& key) {
  Hive hive(hiveName);
  const int result = hive.load();
  return result != 0 || hive.find(key) ? result : krRegistryStore::kNotFound;
}

// A key that is there can be opened also where nothing can be written.
int make(const IString& hiveName, const IString& key, const IString& className) {
  if (lookFor(hiveName, key) == 0) return 0;
  Hive hive(hiveName);
  return hive.change([&] {
    if (hive.find(key)) return krRegistryStore::kDone;
    Key* const made = hive.create(key);
    if (!made) return krRegistryStore::kRefused;
    made->className = className;
    return krRegistryStore::kDone;
  });
}

// Calls edit(hive, key) and stores the result.
template <class Edit>
int changeKey(const IString& hiveName, const IString& key, const Edit& edit) {
  Hive hive(hiveName);
  return hive.change([&] {
    Key* const found = hive.find(key);
    return found ? edit(hive, *found) : krRegistryStore::kNotFound;
  });
}

}  // namespace

void krRegistryFileImpl::requireKey(const char* message) const {
  if (m_hive.isEmpty()) throw Error(4, message);
}

void krRegistryFileImpl::enter(const IString& hive, const IString& key, const IString& path) {
  m_hive = hive;
  m_key = key;
  m_path = path;
  refresh();
}

void krRegistryFileImpl::refresh() {
  Hive hive(m_hive);
  int result = hive.load();
  const Key* const key = result == 0 ? hive.find(m_key) : nullptr;
  if (result == 0 && !key) result = krRegistryStore::kNotFound;
  if (result != 0) throw Error(1, "Error fetching key information due to Windows error %d", result);
  m_className = key->className;
  m_subkeyCount = hive.subkeys(m_key).size();
  m_valueCount = key->values.size();
}

void krRegistryFileImpl::openAbsoluteKey(const IString& path) {
  const Place place = parse(path);
  if (const int error = lookFor(place.hive, place.key))
    throw Error(1, "Error opening absolute key path %S due to Windows error %d", path, error);
  enter(place.hive, place.key, path);
}

void krRegistryFileImpl::openRelativeKey(const IString& subkey) {
  requireKey("No current key on which to base a relative key");
  const IString key = below(m_key, subkey);
  if (const int error = lookFor(m_hive, key))
    throw Error(1, "Error opening key path %S relative to %S due to Windows error %d", subkey,
                m_path, error);
  enter(m_hive, key, m_path + u'\\' + subkey);
}

void krRegistryFileImpl::createAbsoluteKey(const IString& path, IString className) {
  const Place place = parse(path);
  if (const int error = make(place.hive, place.key, className))
    throw Error(1, "Error creating absolute key %S due to Windows error %d", path, error);
  enter(place.hive, place.key, path);
}

void krRegistryFileImpl::createRelativeKey(const IString& subkey, IString className) {
  requireKey("No current key on which to base a relative key");
  const IString key = below(m_key, subkey);
  if (const int error = make(m_hive, key, className))
    throw Error(1, "Error creating key %S relative to %S due to Windows error %d", subkey, m_path,
                error);
  enter(m_hive, key, m_path + u'\\' + subkey);
}

void krRegistryFileImpl::openParentKey() {
  requireKey("Cannot go up one level without a current open key");
  const unsigned last = m_key.rfind(u'\\');
  if (m_key.isEmpty()) throw Error(3, "Already at the hive level, cannot go up a level");
  if (last == IString::npos) {
    if (const int error = lookFor(m_hive, IString()))
      throw Error(1, "Error opening hive %s due to Windows error %d", m_hive.asUTF8(), error);
    enter(m_hive, IString(), m_hive);
    return;
  }
  const IString parent = m_key.substr(0, last);
  if (const int error = lookFor(m_hive, parent))
    throw Error(1, "Error opening parent key of %S due to Windows error %d", m_path, error);
  enter(m_hive, parent, m_hive + u'\\' + parent);
}

void krRegistryFileImpl::getSubkeys(kr::vector<IString>& names) {
  requireKey("Cannot get list of subkeys without a current open key");
  names.clear();
  Hive hive(m_hive);
  int error = hive.load();
  if (error == 0 && !hive.find(m_key)) error = krRegistryStore::kNotFound;
  if (error != 0)
    throw Error(1, "Error enumerating the %d'th subkey of %S due to Windows error %d", 0, m_path,
                error);
  names = hive.subkeys(m_key);
}

// The platform has one type for both kinds of little-endian number. A list of values reports the
// first of them, a single value the second.
void krRegistryFileImpl::getValues(kr::vector<krRegistryValue>& values) {
  requireKey("Cannot get list of values without a current open key");
  values.clear();
  Hive hive(m_hive);
  int error = hive.load();
  const Key* const key = error == 0 ? hive.find(m_key) : nullptr;
  if (error == 0 && !key) error = krRegistryStore::kNotFound;
  if (error != 0)
    throw Error(2, "Error enumerating the %d'th value of %S due to Windows error %d", 1, m_path,
                error);
  for (const auto& entry : key->values) {
    values.append(entry.second);
    values.back().setName(entry.first);
    if (values.back().getType() == krRegistryValue::kDWordLittleEndian)
      values.back().setType(krRegistryValue::kDWord);
  }
}

void krRegistryFileImpl::getValue(krRegistryValue& value) {
  requireKey("Cannot get value without a current open key");
  Hive hive(m_hive);
  int error = hive.load();
  const Key* const key = error == 0 ? hive.find(m_key) : nullptr;
  const krRegistryValue* found = nullptr;
  if (key) {
    const auto place = key->values.find(value.getName());
    if (place != key->values.end()) found = &place.value();
  }
  if (error == 0 && !found) error = krRegistryStore::kNotFound;
  if (error != 0)
    throw Error(2, "Cannot get value %S under key %S due to Windows error %d", value.getName(),
                m_path, error);
  value.setType(found->getType() == krRegistryValue::kDWord ? krRegistryValue::kDWordLittleEndian
                                                            : found->getType());
  value.setData(found->getDataPtr(), found->getDataSize());
}

void krRegistryFileImpl::setValue(krRegistryValue& value) {
  requireKey("Cannot set value without a current open key");
  const int error = changeKey(m_hive, m_key, [&](Hive&, Key& key) {
    if (value.isNumber() && value.getDataSize() != 4) return krRegistryStore::kDamaged;
    key.values[value.getName()] = value;
    return krRegistryStore::kDone;
  });
  if (error != 0)
    throw Error(2, "Cannot set value %S under key %S due to Windows error %d", value.getName(),
                m_path, error);
  refresh();
}

void krRegistryFileImpl::deleteKey(const IString& subkey) {
  requireKey("Cannot delete subkey without a current open key");
  const int error =
      changeKey(m_hive, m_key, [&](Hive& hive, Key&) { return hive.erase(below(m_key, subkey)); });
  if (error != 0)
    throw Error(1, "Error deleting subkey %S of parent key %S due to Windows error %d", subkey,
                m_path, error);
  refresh();
}

void krRegistryFileImpl::deleteValue(const IString& name) {
  requireKey("Cannot delete value without a current open key");
  const int error = changeKey(m_hive, m_key, [&](Hive&, Key& key) {
    return key.values.eraseMatching(name) ? krRegistryStore::kDone : krRegistryStore::kNotFound;
  });
  if (error != 0)
    throw Error(2, "Cannot delete value %S under key %S due to Windows error %d", name, m_path,
                error);
  refresh();
}

namespace {
constexpr char kNoKey[] = "Cannot return property of key without an open key";
}

unsigned int krRegistryFileImpl::getSubkeyCount() {
  requireKey(kNoKey);
  return m_subkeyCount;
}

unsigned int krRegistryFileImpl::getValueCount() {
  requireKey(kNoKey);
  return m_valueCount;
}

IString krRegistryFileImpl::getClassName() {
  requireKey(kNoKey);
  return m_className;
}

std::unique_ptr<krRegistryImpl> krRegistryFileImpl::clone() const {
  return std::make_unique<krRegistryFileImpl>(*this);
}
