#include "support/paging/ConversionData.h"

namespace krSupport {

using krString::IString;
using krUtil::BitFieldAuto;

namespace {

constexpr char16_t kSeparator = ConversionData::getSeparator();

// Ends with its last 1, so that the size of the field doesn't matter.
IString bitText(const BitFieldAuto& bits) {
  IString text;
  if (!bits.anySet()) return text;
  for (int i = 0; i < bits.maxAvailableBits(); ++i) text += bits.testBit(i) ? u'1' : u'0';
  return text.rstrip(u'0');
}

IString serialText(const GeometryData& data) {
  IString text;
  text.format(u"#%llu", static_cast<unsigned long long>(data.getSerial()));
  return text;
}

IString addressText(const void* object) {
  IString text;
  text.format(u"%p", object);
  return text;
}

}  // namespace

ConversionData::ConversionData(bool flipNormals, BitFieldAuto deleted, BitFieldAuto reversed)
    : m_flipNormals(flipNormals), m_deleted(std::move(deleted)), m_reversed(std::move(reversed)) {}

bool ConversionData::getCacheKey(IString& key) const {
  key = m_flipNormals ? u"F" : u"U";
  key += kSeparator;
  key += bitText(m_deleted);
  key += kSeparator;
  key += bitText(m_reversed);
  return true;
}

GeometryConversionData::GeometryConversionData(bool merge, bool flipNormals, BitFieldAuto deleted,
                                               BitFieldAuto reversed)
    : ConversionData(flipNormals, std::move(deleted), std::move(reversed)), m_merge(merge) {}

bool GeometryConversionData::getCacheKey(IString& key) const {
  bool persistent = true;
  IString front = IString(m_merge ? u"M" : u"S") + kSeparator;
  for (const auto& data : m_geometry) {
    const IString& id = data->getPersistId();
    front += id.isEmpty() ? serialText(*data) : id;
    front += kSeparator;
    persistent = persistent && !id.isEmpty();
  }
  ConversionData::getCacheKey(key);
  key.prepend(front);
  return persistent;
}

SurfaceConversionData::SurfaceConversionData(SurfaceData& data, bool flipNormals,
                                             BitFieldAuto deleted, BitFieldAuto reversed)
    : ConversionData(flipNormals, std::move(deleted), std::move(reversed)), m_surfaceData(&data) {}

bool SurfaceConversionData::getCacheKey(IString& key) const {
  ConversionData::getCacheKey(key);
  key.prepend(addressText(m_surfaceData.get()) + kSeparator);
  return false;
}

}  // namespace krSupport
