#pragma once

#include "drawbridge/effects/MaterialValues.h"
#include "drawbridge/raytracing/instances/Uniforms.h"

namespace krDrawBridge::RayTracing {

// A parameter of a material, the appearance's that it comes from, and its value without that.
struct FillRow {
  const char16_t *name, *source;
  UniformValue otherwise;
};

// Copies the values of one layer of an appearance into a ray-traced material. Names that the
// material doesn't have are skipped, so one block serves all classes. Texts are compared exactly.
class InstanceFiller {
 public:
  // What fillChannel writes beside the colour.
  enum ChannelFlags : unsigned { kSource = 1, kTexture = 2, kInvert = 4, kInverseMatrix = 8 };
  enum AdjustmentFlags : unsigned { kGain = 1, kContrast = 2, kSaturation = 4 };
  static constexpr unsigned kAllAdjustments = kGain | kContrast | kSaturation;

  InstanceFiller(AShader& instance, EffectCreationData& data)
      : data(data), values(data.getParameters()), m_instance(instance) {}

  template <class T>
  void setIfChanged(const IString& name, const T& value) {
    krQVR::setShaderParameterIfChanged<T>(&m_instance, name, value);
  }
  template <class T>
  void fillParameter(const IString& name, const IString& source, const T& otherwise) {
    krQVR::setShaderParameterFromGroup(&m_instance, name, values, source, otherwise);
  }
  void fillParameters(std::span<const FillRow> rows);
  void fillFlag(const IString& name, const IString& source);  // on for the text "true"
  void fillTexture(const IString& name, const IString& source, bool isCube = false);

  // "<channel>_color" from "<channel>Color", and so on.
  void fillChannel(int channel, unsigned flags, const Vec3f& usualColor);
  // "<prefix>_gain_value" from "<source>GainValue", and so on.
  void fillColorAdjustment(const IString& prefix, const IString& source, unsigned flags);
  void fillAmbientOcclusion();
  void fillReflectOverride(const IString& texture);
  void fillDecal();
  void fillNormalOrientation(const IString& reversed, const IString& automatic);

  ColorSource sourceOf(int channel) const;

  EffectCreationData& data;
  const ParametersRef values;

 private:
  void fillPlacement(int channel, bool withInverse);

  AShader& m_instance;
};

}  // namespace krDrawBridge::RayTracing
