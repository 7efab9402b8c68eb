#pragma once

#include "QVR/AssetValues.h"
#include "QVR/Devices.h"

namespace QVR::QMX {

// Turns material assets into effects for one device, and on request into ray-traced materials too.
// It only reads the assets. For the thread that draws, outside the passes of a frame.
//
// The effect's pixel shader is one flat graph, lit by the environment and by the first light of
// the scheme. Who wants more lights puts another selector in front of the fragment "irradiance"
// and names it in the graph's one accumulator. Drawn glass neither bends light nor darkens with its
// thickness.
class QMXAssetTranslator {
 public:
  explicit QMXAssetTranslator(Devices::AVirtualDevice* device) : mDevice(*device) {}

  void LinearizeInput(bool on) { mSettings.linearize = on; }
  void GlobalPhysicalScale(float scale) { mSettings.physicalScale = scale; }
  int Unit() const { return mSettings.textureUnit; }
  void Unit(int unit) { mSettings.textureUnit = unit; }
  // The material is made by the shader interface's factory under the name of the asset's kind, and
  // lies in the palette under the effect instance. Its first update is the caller's. There the
  // solid maps (wood, marble, speckle, waves, most noises) are a repeated cut that follows the
  // texture coordinates. Where the shader takes no map for a property, one of colour, roughness or
  // reflectance counts by its mean, and others are left out.
  void RayTracing(bool on) { mRayTracing = on; }

  // A new instance of a new effect; effects of equal name differ only in their values. Null for
  // an asset that is no material of a known kind. The flags simplify the look for drawing styles:
  // without maps, without any light, without highlights and reflections.
  Devices::EffectInstance* translate(const assets::IAssetInstance* asset, bool plainColors,
                                     bool lit, bool reflects);
  // For a transparent asset, whose own colour comes multiplied by its alpha: an effect of the light
  // that passes through it, by which what lies behind is to be multiplied first. Null for others.
  Devices::EffectInstance* translatePassing(const assets::IAssetInstance* asset, bool plainColors);
  // Whether that light keeps its hue, everywhere.
  bool isColorless(const assets::IAssetInstance* asset, bool plainColors) const;

 private:
  Devices::AVirtualDevice& mDevice;
  TranslationSettings mSettings;
  bool mRayTracing = false;
};

}  // namespace QVR::QMX
