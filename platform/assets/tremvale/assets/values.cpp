/*
 * Keeps pictures beside the addresses they belong to. An entry owns its picture only while both
 * addresses agree, which embedded checks.
 */
#include "tremvale/assets/values.h"

namespace tremvale::platform::assets {

bool IUriValue::get(UTF8String& address, int i) const {
  WideString wide;
  if (!get(wide, i)) return false;
  address = core::string::toUTF8(wide);
  return true;
}

bool IUriValue::set(const WideString& address, int i) {
  if (!IStringValue::set(address, i)) return false;
  if (i < std::ssize(m_pictures) && !embedded(i)) m_pictures[i] = {};
  return true;
}

std::shared_ptr<const Picture> IUriValue::embedded(int i) const {
  if (i < 0 || i >= count() || i >= std::ssize(m_pictures)) return nullptr;
  return m_pictures[i].address == entries()[i] ? m_pictures[i].picture : nullptr;
}

void IUriValue::setEmbedded(std::shared_ptr<const Picture> picture, int i) {
  // Copied first, as the pointer could be moved from before its address is read.
  const WideString address = picture->address;
  keep(address, std::move(picture), i);
}

// embedded(i) is evaluated before keep changes the entry; afterwards it would be null.
void IUriValue::setExtracted(const WideString& path, int i) { keep(path, embedded(i), i); }

void IUriValue::keep(const WideString& address, std::shared_ptr<const Picture> picture, int i) {
  if (!set(address, i)) return;
  m_pictures.resize(count());
  m_pictures[i] = {address, std::move(picture)};
}

}  // namespace tremvale::platform::assets
