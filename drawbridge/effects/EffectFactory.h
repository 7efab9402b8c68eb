#pragma once

#include <unordered_map>

#include "drawbridge/effects/GraphicSchemes.h"
#include "drawbridge/effects/workers/EFWorker.h"
#include "drawbridge/mirror/EffectSource.h"
#include "drawbridge/raytracing/workers/MICWorker.h"
#include "scene/geometry/TextGeometry.h"

namespace krDrawBridge {

// Turns appearances into effect instances and graphic schemes, for one device. Each material goes
// to the first worker that accepts its type. Materials of one structure share an effect, which the
// device keeps; equal appearances share an instance, which the factory keeps. On request each
// instance also gets a material for the ray tracer, which must be initialized before the factory is
// made. For the thread that draws.
class EffectFactory : public EffectSource {
 public:
  explicit EffectFactory(AVirtualDevice& device);

  AVirtualDevice& getVirtualDevice() const override { return m_device; }

  EffectInstance* create(AppearanceRef appearance, bool layersOnly) override;
  EffectInstance* createLayer(AppearanceRef appearance, int layer) override;
  // Draws the text into a texture and gives the node its transform. False, and null, on failure.
  bool createText(krScene::TextGeometry* text, EffectInstance*& instance);
  // Textures that stay without a value get a chequerboard. False when a parameter found no place.
  bool applyParameters(ParametersRef parameters, bool onlyModified, EffectInstance* instance);

  GraphicScheme* createGraphicScheme(AppearanceRef appearance) override;
  void updateLightInstances(krScene::Light& light) override {
    m_schemes.updateLightInstances(light);
  }

  bool createsRayTracingMaterial() const { return m_rayTracing; }
  void createsRayTracingMaterial(bool on) override { m_rayTracing = on; }
  void updateRTMaxAODistance(ARenderNode* node, kr::Reference<UpdateObjectManager> manager,
                             AppearanceRef appearance) override;

  void cacheEffectInstance(const IString& key, EffectInstance* instance);
  // Null too when the file of a texture has changed, or a ray-traced material is wanted and
  // missing.
  EffectInstance* retrieveEffectInstance(const IString& key);
  void cacheGraphicScheme(const IString& key, GraphicScheme* scheme) {
    m_schemes.cache(key, scheme);
  }
  GraphicScheme* retrieveGraphicScheme(const IString& key) const { return m_schemes.retrieve(key); }
  void clearGraphicEffectCache(bool all) override;
  int getEffectInstanceCount() const override { return int(m_instances.size()); }
  int getGraphicSchemeCount() const override { return m_schemes.count(); }

 private:
  struct EffectCacheEntry {
    AutoPtr<EffectInstance> instance;
    bool rayTracing;
    std::vector<std::int64_t> fileTimes;
    int comparedIn;  // the update in which the times were last compared
  };
  struct Recipe {
    EFWorker* worker = nullptr;
    DataRef data;
    IString key;  // the record's, before building a graph enters what it reads
  };
  enum class Pass { kMain, kTransparency };

  void addRayTracingWorker(kr::Reference<RayTracing::MICWorker> worker);
  void createRayTracingMaterial(const DataRef& data, EffectInstance* instance);
  Recipe getCreationData(const AppearanceRef& appearance, int layer);
  EffectInstance* createPass(const Recipe& recipe, Pass pass);
  EffectInstance* createMainPass(const Recipe& recipe);  // with its ray-traced material
  EffectInstance* createWholeLayer(const AppearanceRef& appearance, int layer);
  ARenderEffect* createFragmentEffect(OutParameter* output, UString* name, AFragment* bump);
  SchemeDataRef getGraphicSchemeData(const AppearanceRef& appearance);
  IBaseRaster* createDefaultTexture();  // unless the device has it

  AVirtualDevice& m_device;
  std::vector<kr::Reference<EFWorker>> m_workers;
  std::vector<kr::Reference<RayTracing::MICWorker>> m_rayTracingWorkers;
  std::unordered_map<IString, EffectCacheEntry, kr::hash<IString>> m_instances;
  GraphicSchemes m_schemes;
  bool m_rayTracing = false;
};

}  // namespace krDrawBridge
