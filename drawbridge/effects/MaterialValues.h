#pragma once

#include <span>
#include <string_view>

#include "drawbridge/effects/EffectCreationData.h"
#include "qvr/Parameters.h"

// Reading a layer's parameters, and adding those that its effect needs in another form.
namespace krDrawBridge {

using krQVR::groupValueOr;

inline std::u16string_view viewOf(const IString& text) { return text.asWChar(); }
inline UString* intern(const IString& text) { return Intern(text.asWChar()); }
inline IString textOf(const ParametersRef& group, const IString& name) {
  return groupValueOr(group, name, IString());
}
IString withTwoDigits(const IString& text, int number);

struct NamedCode {
  const char16_t* name;  // in lower case
  int code;
};
using CodeTable = std::span<const NamedCode>;
inline constexpr NamedCode kBooleans[] = {{u"true", code::kTrue}, {u"false", code::kFalse}};
inline constexpr NamedCode kSources[] = {
    {u"none", code::kNone}, {u"color", code::kColor}, {u"texture", code::kTexture}};
inline constexpr NamedCode kWraps[] = {{u"clamp", code::kClamp}, {u"repeat", code::kRepeat}};

// The code of the parameter's text, in any case of letters.
int lookupCode(const ParametersRef& group, const IString& name, CodeTable table, int otherwise);
int shadowReceiveCode(const ParametersRef& group);

// The group of a layer shares its parameters with the scene. These put a new parameter in the
// place of a shared one, so that drawing never changes the user's materials.
void setDerived(const ParametersRef& group, const IString& name, krSupport::Parameter::Type type,
                const IString& value);
void setDerived(const ParametersRef& group, const IString& name,
                std::initializer_list<double> numbers);
void setDerived(const ParametersRef& group, const IString& name,
                const krLinear::AffineMatrix& matrix);
void setDerivedSampler(const ParametersRef& group, const IString& name, UString* sampler);

krLinear::AffineMatrix matrixOf(const ParametersRef& group,
                                const IString& name);  // or the identity

// The sampler that "wrapMode", "minFilter" and "magFilter" ask for, and for a channel's texture
// also where that ends. Without mip maps their filters count as nearest.
UString* samplerOf(AVirtualDevice& device, const ParametersRef& group, bool mipMaps, bool linearize,
                   const IString& channel = {});
UString* clampedSampler(AVirtualDevice& device, ETextureFilter filter);
void setCubeSamplers(AVirtualDevice& device, const ParametersRef& group);
ASamplerState* latLongSampler(AVirtualDevice& device);  // repeats around, ends at the poles

// Folds the environment's and each channel's contrast, gain and saturation into one set of values.
void prepareImageLighting(const ParametersRef& group);
// Derives "IBLInstTransform": from the scene, which has z up, to the turned panorama, which has y.
void prepareEnvironmentTransform(const ParametersRef& group);
// How a cube or panorama behind the scene is turned.
krLinear::AffineMatrix backplateRotation(const ParametersRef& values);
// Derives a channel's projection matrix and the rows of its texture transform.
void prepareTexturePlacement(const ParametersRef& group, int channel);

}  // namespace krDrawBridge
