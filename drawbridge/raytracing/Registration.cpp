/*
 * Binds each material name to a function that makes one kind of shader and to destroyInstance,
 * which takes it away again. registerMICInterfaces starts by running registerAssetInterfaces, so a
 * caller needs just one of the two. The factory is looked up afresh for each name, and a null one
 * merely skips that name.
 */
#include "drawbridge/raytracing/Registration.h"

#include "drawbridge/raytracing/instances/AssetMICs.h"
#include "drawbridge/raytracing/instances/BackgroundGeometryMIC.h"
#include "drawbridge/raytracing/instances/BackplateMIC.h"
#include "drawbridge/raytracing/instances/LumivistLegacyMIC.h"
#include "drawbridge/raytracing/instances/PlainMICs.h"
#include "drawbridge/raytracing/instances/XRiteMIC.h"

namespace krDrawBridge::RayTracing {
namespace {

// The lambda captures nothing, so it can serve as a plain function pointer; the class it makes is
// fixed by the template argument.
template <class Instance>
void add(const char* name) {
  if (auto* const factory = krQVR::ShaderInterface::InterfaceFactory::getRef())
    factory->registerInterface(
        name, []() -> AShader* { return new Instance; }, destroyInstance, krQVR::kShaderModule);
}

}  // namespace

void registerAssetInterfaces() {
  using namespace Assets;
  add<HalcyonAOExtension<HardwoodWardMaterial>>("Hardwood");
  add<HalcyonAOExtension<MetalWardMaterial>>("Metal");
  add<HalcyonAOExtension<CeramicWardMaterial>>("Ceramic");
  add<HalcyonAOExtension<ConcreteWardMaterial>>("Concrete");
  // This class brings its own occlusion stack, so wrapping it here would add the layers' varyings
  // and parameters twice.
  add<HalcyonGenericMIC>("Generic");
  add<HalcyonAOExtension<PlasticVinylWardMaterial>>("PlasticVinyl");
  add<HalcyonAOExtension<StoneWardMaterial>>("Stone");
  add<HalcyonAOExtension<WallPaintWardMaterial>>("WallPaint");
  add<HalcyonAOExtension<MasonryCMUWardMaterial>>("MasonryCMU");
  add<HalcyonMaskingExtension<Glazing2Material>>("Glazing");
  // The normal layer is outermost: it sets its two switches, then passes the update down to
  // occlusion and masking.
  add<NormalExtension<HalcyonAOExtension<MetallicPaint2Material>>>("MetallicPaint");
  add<HalcyonMaskingExtension<Mirror2Material>>("Mirror");
  add<HalcyonMaskingExtension<DielectricGlassMaterial>>("SolidGlass");
  add<HalcyonMaskingExtension<DielectricWaterMaterial>>("Water");
}

void registerMICInterfaces() {
  registerAssetInterfaces();
  add<BackgroundGeometryMIC>("BackgroundGeometryMIC");
  add<LumivistLegacyMIC>("LumivistLegacyMIC");
  add<HalcyonAOExtension<BaseAmbientOnlyMIC>>("AmbientOnlyMIC");
  add<NormalsOnlyMIC>("NormalsOnlyMIC");
  add<SolidMIC>("SolidMIC");
  add<BackplateMIC>("BackplateMIC");
  add<ShadowPlaneMIC>("ShadowPlaneMIC");
  add<XRiteMIC>("XRiteMIC");
  add<UnlitMIC>("UnlitMIC");
}

// Counterpart of the new in add: the instance must have come from there.
void destroyInstance(AShader* instance) { delete instance; }

}  // namespace krDrawBridge::RayTracing
