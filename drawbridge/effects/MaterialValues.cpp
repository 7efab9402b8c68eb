#include "drawbridge/effects/MaterialValues.h"

#include <cmath>
#include <numbers>

#include "base/krLinear/operations.h"
#include "base/krLinear/tolerances.h"
#include "qvr/Textures.h"

namespace krDrawBridge {
using krSupport::Parameter;
namespace {

constexpr NamedCode kFilters[] = {{u"nearest", code::kNearest},
                                  {u"linear", code::kLinear},
                                  {u"nearestmipmaplinear", code::kNearestMipMapLinear},
                                  {u"linearmipmapnearest", code::kLinearMipMapNearest},
                                  {u"linearmipmaplinear", code::kLinearMipMapLinear}};

ETextureFilter filterOf(int reduced, int enlarged, bool mipMaps) {
  if (mipMaps && reduced == code::kNearestMipMapLinear) return kFilterBetweenLevels;
  if (mipMaps && reduced == code::kLinearMipMapNearest) return kFilterLinear;
  if (mipMaps && reduced == code::kLinearMipMapLinear) return kFilterOnParts;
  if (enlarged == code::kLinear && reduced == code::kNearest) return kFilterEnlarged;
  if (enlarged == code::kLinear && reduced == code::kLinear) return kFilterLinear;
  if (enlarged == code::kNearest && reduced == code::kLinear) return kFilterReduced;
  return kFilterNearest;
}

struct Gain {
  vec3<float> factor;
  bool isColor;
};

Gain operator*(const Gain& a, const Gain& b) {
  return {{a.factor.x * b.factor.x, a.factor.y * b.factor.y, a.factor.z * b.factor.z},
          a.isColor || b.isColor};
}

Gain readGain(const ParametersRef& group, const IString& prefix) {
  const float value = groupValueOr(group, prefix + u"GainValue", 1.f);
  const vec3<float> grey{value, value, value};
  if (lookupCode(group, prefix + u"GainSource", kSources, code::kNone) != code::kColor)
    return {grey, false};
  return {groupValueOr(group, prefix + u"GainColor", grey), true};
}

void setTone(const ParametersRef& group, const IString& name, float pivot, float contrast,
             const Gain& gain, float saturation) {
  setDerived(group, name + u"IBLContrast", {pivot, contrast});
  setDerived(group, name + u"IBLGain", {gain.factor.x, gain.factor.y, gain.factor.z});
  setDerived(group, name + u"IBLSaturation", {saturation});
  if (gain.isColor) setDerived(group, name + u"IBLColorize", {1.0});
}

kr::Reference<Parameter> replace(const ParametersRef& group, const IString& name,
                                 Parameter::Type type, const IString& value) {
  group->removeParameterByName(name);
  return group->createParameter(name, type, value);
}

}  // namespace

IString withTwoDigits(const IString& text, int number) {
  IString digits;
  digits.format("%02d", number);
  return text + digits;
}

int lookupCode(const ParametersRef& group, const IString& name, CodeTable table, int otherwise) {
  IString text = textOf(group, name);
  text.toLowerCase();
  for (const NamedCode& entry : table)
    if (viewOf(text) == entry.name) return entry.code;
  return otherwise;
}

int shadowReceiveCode(const ParametersRef& group) {
  static constexpr NamedCode kKinds[] = {{u"none", code::kNone},
                                         {u"shadowreceiveenv", code::kReceiveEnvironment}};
  return lookupCode(group, u"shadowReceiveType", kKinds, code::kReceiveObject);
}

void setDerived(const ParametersRef& group, const IString& name, Parameter::Type type,
                const IString& value) {
  replace(group, name, type, value);
}

void setDerived(const ParametersRef& group, const IString& name,
                std::initializer_list<double> numbers) {
  const auto parameter =
      replace(group, name, Parameter::Type(Parameter::kDouble + numbers.size() - 1), {});
  int index = 0;
  for (const double number : numbers) parameter->setValueAsDouble(index++, number);
}

void setDerived(const ParametersRef& group, const IString& name,
                const krLinear::AffineMatrix& matrix) {
  replace(group, name, Parameter::kAffineMatrix, {})->setValueAsAffineMatrix(matrix);
}

void setDerivedSampler(const ParametersRef& group, const IString& name, UString* sampler) {
  replace(group, name, Parameter::kString, sampler->String());
}

krLinear::AffineMatrix matrixOf(const ParametersRef& group, const IString& name) {
  krLinear::AffineMatrix matrix;
  if (const auto parameter = group->getParameterByName(name))
    parameter->getValueAsAffineMatrix(matrix);
  return matrix;
}

// A texture that ends at its edges must not be mixed there with its other side.
UString* samplerOf(AVirtualDevice& device, const ParametersRef& group, bool mipMaps, bool linearize,
                   const IString& channel) {
  const int reduced = lookupCode(group, u"minFilter", kFilters,
                                 mipMaps ? code::kLinearMipMapLinear : code::kLinear);
  const int enlarged = lookupCode(group, u"magFilter", kFilters, code::kLinear);
  const auto clamps = [&](const IString& setting) {
    return lookupCode(group, setting, kWraps, code::kRepeat) == code::kClamp;
  };
  const auto address = [&](const char16_t* setting) {
    return clamps(u"wrapMode") || clamps(channel + setting) ? kAddressClamp : kAddressRepeat;
  };
  const AutoPtr<ASamplerState> wanted(
      new ASamplerState(&device, filterOf(reduced, enlarged, mipMaps), address(u"RepeatU")));
  wanted->AddressV(address(u"RepeatV"));
  return krQVR::CreateTextureSampler(&device, wanted.Get(), linearize);
}

UString* clampedSampler(AVirtualDevice& device, ETextureFilter filter) {
  return krQVR::CreateTextureSampler(&device, filter, kAddressClamp, true);
}

void setCubeSamplers(AVirtualDevice& device, const ParametersRef& group) {
  for (const char16_t* name :
       {u"diffuseCubeSampler", u"specularCubeSampler", u"reflectCubeSampler"})
    setDerivedSampler(group, name, clampedSampler(device, kFilterLinear));
}

ASamplerState* latLongSampler(AVirtualDevice& device) {
  const AutoPtr<ASamplerState> wanted(new ASamplerState(&device, kFilterTrilinear, kAddressClamp));
  wanted->AddressU(kAddressRepeat);
  return AcquireSamplerState(&device, wanted.Get());
}

void prepareImageLighting(const ParametersRef& group) {
  const float pivot = groupValueOr(group, u"globalIBLContrastPivot", 0.5f);
  const float contrast = groupValueOr(group, u"globalIBLContrastValue", 1.f);
  const float saturation = groupValueOr(group, u"globalIBLSatValue", 1.f);
  const Gain gain = readGain(group, u"globalIBL");
  if (group->hasParameter(u"diffuseToneMap"))
    setTone(group, u"diffuseTone", pivot, contrast, gain * readGain(group, u"diffuseTexture"),
            saturation * groupValueOr(group, u"diffuseTextureSatValue", 1.f));

  for (const int index : {channel::kDiffuse, channel::kSpecular, channel::kReflect}) {
    const IString& name = getChannelName(index);
    // Two steps of the form (x - pivot) * contrast + pivot make one of that form.
    const float ownPivot = groupValueOr(group, name + u"IBLContrastPivot", 1.f);
    const float own = groupValueOr(group, name + u"IBLContrastValue", 1.f);
    const float both = own * contrast;
    const float offset = own * pivot * (1 - contrast) + (1 - own) * ownPivot;
    const bool changes = std::abs(both - 1) >= krLinear::epsilonTolFlt;
    setTone(group, name, changes ? offset / (1 - both) : 0, both,
            readGain(group, name + u"IBL") * readGain(group, name + u"IBLChannel") * gain,
            saturation * groupValueOr(group, name + u"IBLChannelSatValue", 1.f));
  }
}

void prepareEnvironmentTransform(const ParametersRef& group) {
  setDerived(group, u"IBLInstTransform", Parameter::kAffineMatrix, u"-1 0 0 0 0 -1 0 1 0 0 0 0");
  setDerived(group, u"IBLInstTransform",
             matrixOf(group, u"globalIBLMatrix") * matrixOf(group, u"IBLInstTransform"));
}

krLinear::AffineMatrix backplateRotation(const ParametersRef& values) {
  constexpr double kDegree = std::numbers::pi / 180;
  const auto angles = groupValueOr(values, u"backplateRotation", vec3<float>{0, 0, 0});
  krLinear::AffineMatrix matrix;
  matrix.rotateZ(groupValueOr(values, u"backplateHorizontalOffset", 0.f) * std::numbers::pi);
  return matrix.rotateX(angles.x * kDegree).rotateY(angles.y * kDegree).rotateZ(angles.z * kDegree);
}

void prepareTexturePlacement(const ParametersRef& group, int index) {
  const IString& name = getChannelName(index);
  if (group->hasParameter(name + u"ProjMatrix") ||
      groupValueOr(group, name + u"Projection", IString(u"none")) != u"none") {
    const auto matrix =
        matrixOf(group, name + u"ProjMatrixWE") * matrixOf(group, name + u"ProjMatrix");
    setDerived(group, name + u"ProjMatrixMod", matrix);
    if (index == channel::kBump) setDerived(group, u"bumpMatrixInv", matrix.inverse());
  }
  if (!group->hasParameter(name + u"UVMatrix")) return;
  const krLinear::AffineMatrix matrix = matrixOf(group, name + u"UVMatrix");
  setDerived(group, name + u"TexTransfU", {matrix(0, 0), matrix(1, 0), matrix(3, 0)});
  setDerived(group, name + u"TexTransfV", {matrix(0, 1), matrix(1, 1), matrix(3, 1)});
}

}  // namespace krDrawBridge
