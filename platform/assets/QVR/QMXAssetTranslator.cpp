#include "QVR/QMXAssetTranslator.h"

#include "QVR/Brixtel.h"
#include "QVR/DrawnMaterial.h"
#include "QVR/TracedMaterial.h"

namespace QVR::QMX {

Devices::EffectInstance* QMXAssetTranslator::translate(const assets::IAssetInstance* asset,
                                                       bool plainColors, bool lit, bool reflects) {
  if (!asset) return nullptr;
  const AssetValues values(*asset, mSettings);
  const std::optional<Surface> surface = surfaceOf(values);
  if (!surface) return nullptr;
  Devices::EffectInstance* const instance =
      drawnMaterial(mDevice, *surface, {.maps = !plainColors, .lit = lit, .reflects = reflects});
  if (mRayTracing)
    Objects::Singleton<Brixtel::BrixtelPalette>::Instance()->Register(
        instance, tracedMaterial(mDevice, *surface));
  return instance;
}

Devices::EffectInstance* QMXAssetTranslator::translatePassing(const assets::IAssetInstance* asset,
                                                              bool plainColors) {
  if (!asset) return nullptr;
  const AssetValues values(*asset, mSettings);
  const std::optional<Surface> surface = surfaceOf(values);
  if (!surface || !surface->isTransparent()) return nullptr;
  return passingLight(mDevice, *surface, {.maps = !plainColors});
}

bool QMXAssetTranslator::isColorless(const assets::IAssetInstance* asset, bool plainColors) const {
  if (!asset) return false;
  const AssetValues values(*asset, mSettings);
  const std::optional<Surface> surface = surfaceOf(values);
  return surface && passesAllColorsAlike(*surface, {.maps = !plainColors});
}

}  // namespace QVR::QMX
