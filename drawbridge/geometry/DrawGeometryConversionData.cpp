/*
 * Turns all that one conversion depends on into a text key under which its result can be found
 * again. The constructor passes the general settings and the data to the base class; getCacheKey
 * writes the occlusion, the transform and the projection, in this order, and puts them before the
 * key of the base. An identity matrix adds nothing to the key.
 */
#include "drawbridge/geometry/DrawGeometryConversionData.h"

#include <cmath>
#include <span>

#include "krLinear/operations.h"
#include "krOS/Filename.h"

namespace krDrawBridge {

namespace {

using krLinear::epsilonTol;

constexpr char16_t kSeparator = krSupport::ConversionData::getSeparator();

// Without leading and trailing zeros: 0.5 is ".5|", and 0 is "|".
void appendNumbers(IString& key, std::span<const double> numbers) {
  for (const double number : numbers) {
    IString text;
    // Tiny values of either sign leave the text empty and so share a key. The nine decimals shield
    // the zeros of whole numbers: 10 is "10.000000000" and becomes "10.|", not "1|".
    if (std::abs(number) >= epsilonTol) text.format(u"%9.9f", number);
    key += text.strip(u'0').rstrip(u'0');
    key += kSeparator;
  }
}

}  // namespace

DrawGeometryConversionData::DrawGeometryConversionData(
    krSupport::GeometryData& data, bool merge, const krUtil::BitFieldAuto& deleted,
    const krUtil::BitFieldAuto& reversed, const krLinear::AffineMatrix& transform,
    const IString& occlusionPath, bool occlusionIsTexture,
    const TextureTransforms& textureTransforms, kr::Reference<krScene::LodGroup> group)
    : GeometryConversionData(merge, false, deleted, reversed),
      m_transform(transform),
      m_occlusionIsTexture(occlusionIsTexture),
      m_occlusionPath(occlusionPath),
      m_textureTransforms(textureTransforms),
      m_group(std::move(group)) {
  addGeometryData(data);
}

bool DrawGeometryConversionData::getCacheKey(IString& key) const {
  IString front;
  if (!m_occlusionPath.isEmpty()) front = krOS::Filename(m_occlusionPath).basename();
  front += kSeparator;
  if (m_occlusionIsTexture) {
    // The same numbers mean another mapping before they are normalized than after, so the two
    // states need different words.
    front += m_group ? u"raw texture|" : u"texture|";
    for (const krUtil::Transform2d& t : m_textureTransforms) {
      const double numbers[] = {t.scaleU, t.scaleV, t.offsetU, t.offsetV, double(t.offsetFirst)};
      appendNumbers(front, numbers);
    }
  }
  if (!krLinear::equivalent(m_transform, krLinear::AffineMatrix::Identity, epsilonTol))
    appendNumbers(front, {m_transform.data(), 12});
  if (m_projectionType) {
    front += *m_projectionType;
    if (!krLinear::equivalent(m_projectionMatrix, krLinear::ProjMatrix::Identity, epsilonTol))
      appendNumbers(front, {m_projectionMatrix.data(), 16});
  }
  const bool persistent = GeometryConversionData::getCacheKey(key);
  key.prepend(front);
  return persistent;
}

}  // namespace krDrawBridge
