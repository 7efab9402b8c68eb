/*
 * Makes attributes by kind, changes their values and turns them into facade attributes. A setter
 * passes its change to `change`, which marks the attribute dirty and alters it under one lock;
 * `reset` undoes both.
 */
#include "support/services/krQTPAttr.h"

namespace krSupport {
namespace {

// Shifting by a negative number or by 32 and more is undefined, so such a bit gets an empty mask,
// with which setting and clearing leave the bits alone. Bit 31 gives 0x80000000, bit 32 gives 0.
unsigned maskOf(int bit) { return bit >= 0 && bit < 32 ? 1u << bit : 0; }

}  // namespace

krQTPAttrBase* krQTPAttrBase::Create(QTPAttrType kind, int index) {
  switch (kind) {
    case kQTPString:
      return new krQTPAttrString(index);
    case kQTPBoolean:
      return new krQTPAttrBoolean(index);
    case kQTPBitfield:
      return new krQTPAttrBitfield(index);
    case kQTPNumber:
      return new krQTPAttrNumber(index);
    case kQTPAccumulatedNumber:
      return new krQTPAttrAccumulatedNumber(index);
    case kQTPAverageNumber:
      return new krQTPAttrAverageNumber(index);
    default:
      return nullptr;
  }
}

// Recursive because `change` and `reset` hold it while `setDirty` takes it again.
std::recursive_mutex& krQTPAttrBase::mutex() {
  static std::recursive_mutex mutex;
  return mutex;
}

void krQTPAttrBase::setDirty(bool dirty) {
  const std::lock_guard lock(mutex());
  m_dirty = dirty;
}

void krQTPAttrBase::reset() {
  const std::lock_guard lock(mutex());
  setDirty(false);
  clearValue();
}

void krQTPAttrString::setString(const krString::IString& text) {
  change([&] { m_value = text; });
}

ZRLAttribute krQTPAttrString::getAttribute(const char16_t* name) const {
  return ZRLAttribute::Create(name, getString());
}

void krQTPAttrBoolean::setValue(bool value) {
  change([&] { m_value = value; });
}

ZRLAttribute krQTPAttrBoolean::getAttribute(const char16_t* name) const {
  return ZRLAttribute::Create(name, getValue());
}

void krQTPAttrBitfield::setBit(int bit) {
  change([&] { m_bits |= maskOf(bit); });
}

void krQTPAttrBitfield::clearBit(int bit) {
  change([&] { m_bits &= ~maskOf(bit); });
}

ZRLAttribute krQTPAttrBitfield::getAttribute(const char16_t* name) const {
  return ZRLAttribute::Create(name, getValue());
}

void krQTPAttrNumber::setValue(double value) {
  change([&] { m_value = value; });
}

ZRLAttribute krQTPAttrNumber::getAttribute(const char16_t* name) const {
  return ZRLAttribute::Create(name, getValue());
}

void krQTPAttrAccumulatedNumber::addValue(double value) {
  change([&] {
    m_sum += value;
    m_count += 1;
  });
}

ZRLAttribute krQTPAttrAccumulatedNumber::getAttribute(const char16_t* name) const {
  return ZRLAttribute::Create(name, getValue());
}

ZRLAttribute krQTPAttrAverageNumber::getAttribute(const char16_t* name) const {
  // Held over the reads together, so that sum and count match. After 2 and 3 the result is 5 / 2 =
  // 2.5; with no values the count is 0, and 0.0 takes the place of a division by zero.
  const std::lock_guard lock(mutex());
  return ZRLAttribute::Create(name, getCount() > 0 ? getValue() / getCount() : 0.0);
}

}  // namespace krSupport
