#include "krRegistry/Registry.h"

#include <algorithm>
#include <cstring>

#include "krRegistry/RegistryFile.h"
#include "krUtil/Error.h"

using krString::IString;
using krUtil::Error;

krRegistryValue::krRegistryValue(const IString& name, ValueType type, const unsigned char* data,
                                 unsigned long size)
    : krRegistryValue(name, type) {
  setData(data, size);
}

krRegistryValue::krRegistryValue(const IString& name, ValueType type, unsigned int number)
    : krRegistryValue(name, type) {
  setData(number);
}

krRegistryValue::krRegistryValue(const IString& name, ValueType type, const IString& text)
    : krRegistryValue(name, type) {
  setData(text);
}

void krRegistryValue::getData(unsigned char* out) const {
  std::copy(m_data.begin(), m_data.end(), out);
}

void krRegistryValue::getData(unsigned int& out) const {
  if (!isNumber()) throw Error(1, "Data of type %d cannot be converted to unsigned int", m_type);
  out = 0;
  std::memcpy(&out, m_data.data(), std::min<std::size_t>(m_data.size(), sizeof out));
}

void krRegistryValue::getData(IString& out) const {
  if (!isText()) throw Error(1, "Data of type %d cannot be converted to krString::IString", m_type);
  const auto end = std::find(m_data.begin(), m_data.end(), 0);
  const auto* const text = reinterpret_cast<const char*>(m_data.data());
  out.assign(krString::CString(krString::View<char>(text, end - m_data.begin())), krString::kUTF8);
}

void krRegistryValue::setData(const unsigned char* data, unsigned long size) {
  kr::vector<unsigned char> copy;
  copy.insert(copy.end(), data, data + size);
  m_data.swap(copy);
}

void krRegistryValue::setData(unsigned int number) {
  if (!isNumber()) throw Error(1, "Unsigned int cannot be converted to data of type %d", m_type);
  setData(reinterpret_cast<const unsigned char*>(&number), sizeof number);
}

void krRegistryValue::setData(const IString& text) {
  if (!isText()) throw Error(1, "krString::IString cannot be converted to data of type %d", m_type);
  const char* const utf8 = text.asUTF8();
  setData(reinterpret_cast<const unsigned char*>(utf8), std::strlen(utf8) + 1);
}

krRegistry::krRegistry(const IString& path, bool readOnly)
    : m_impl(new krRegistryFileImpl), m_readOnly(readOnly) {
  m_impl->openAbsoluteKey(path);
}

krRegistry::krRegistry(const krRegistry& other)
    : m_impl(other.m_impl->clone()), m_readOnly(other.m_readOnly) {}

krRegistry& krRegistry::operator=(const krRegistry& other) {
  m_impl = other.m_impl->clone();
  m_readOnly = other.m_readOnly;
  return *this;
}

void krRegistry::openKey(const IString& path, bool absolute) {
  absolute ? m_impl->openAbsoluteKey(path) : m_impl->openRelativeKey(path);
}

void krRegistry::openParentKey() { m_impl->openParentKey(); }

void krRegistry::createKey(const IString& path, bool absolute, const IString& className) {
  absolute ? m_impl->createAbsoluteKey(path, className)
           : m_impl->createRelativeKey(path, className);
}

void krRegistry::deleteKey(const IString& subkey) const {
  if (!m_readOnly) m_impl->deleteKey(subkey);
}

void krRegistry::getSubkeys(kr::vector<IString>& names) const { m_impl->getSubkeys(names); }
unsigned int krRegistry::getSubkeyCount() const { return m_impl->getSubkeyCount(); }
unsigned int krRegistry::getValueCount() const { return m_impl->getValueCount(); }
IString krRegistry::getClassName() { return m_impl->getClassName(); }
IString krRegistry::getKeyPath() { return m_impl->getKeyPath(); }

void krRegistry::getValue(const IString& name, krRegistryValue& value) const {
  value.setName(name);
  m_impl->getValue(value);
}

void krRegistry::getValues(kr::vector<krRegistryValue>& values) const { m_impl->getValues(values); }

void krRegistry::setValue(IString name, krRegistryValue& value) const {
  if (m_readOnly) return;
  value.setName(name);
  m_impl->setValue(value);
}

void krRegistry::deleteValue(const IString& name) const {
  if (!m_readOnly) m_impl->deleteValue(name);
}
