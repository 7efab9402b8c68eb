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
  if (i < std::ssize(m_pictures)) m_pictures[i] = embedded(i);
  return true;
}

std::shared_ptr<const Picture> IUriValue::embedded(int i) const {
  if (i < 0 || i >= count() || i >= std::ssize(m_pictures)) return nullptr;
  return m_pictures[i] && m_pictures[i]->address == entries()[i] ? m_pictures[i] : nullptr;
}

void IUriValue::setEmbedded(std::shared_ptr<const Picture> picture, int i) {
  if (!set(picture->address, i)) return;
  m_pictures.resize(count());
  m_pictures[i] = std::move(picture);
}

}  // namespace tremvale::platform::assets
