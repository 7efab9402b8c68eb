/*
 * Sets up a mirror whose picture depends only on simple squares and their colours. paint() and
 * makeSquare() build the scene side, and SolidEffects turns materials into solid effects when
 * asked. bindRefresh() connects such a source to the Refresh singleton and returns it, so that a
 * test can read its counters.
 */
#pragma once

// For tests and benchmarks: flat shapes in plain colours, mirrored without the effect factory.

#include <map>
#include <string>

#include "drawbridge/mirror/Refresh.h"
#include "scene/TestScene.h"

namespace krDrawBridge::test {

using namespace krScene::test;

// One effect for each "color"; a material without one is white.
class SolidEffects : public EffectSource {
 public:
  explicit SolidEffects(AVirtualDevice& device) : m_device(device) {}

  AVirtualDevice& getVirtualDevice() const override { return m_device; }
  EffectInstance* create(AppearanceRef appearance, bool) override {
    // Counts requests, including those answered from the cache and those through createLayer();
    // getEffectInstanceCount() gives the distinct effects.
    ++creations;
    const auto material = appearance->getMaterial();
    const auto color = material->getParameterByName(u"color");
    // The key is the name followed by the colour text: "paint" and "0 1 0 1" give "paint0 1 0 1".
    // Materials that agree in both share one effect. The reference is to the map's slot, so
    // assigning to it below fills the cache.
    AutoPtr<EffectInstance>& effect =
        m_effects[material->getName() + (color ? color->getValueAsString() : IString())];
    if (!effect) {
      effect = AcquireEffect(&m_device, Intern(u"Stock_Solid"))->NewInstance();
      // A component that the colour lacks counts as 1, as does each one when there is no colour.
      const auto at = [&](int i) { return color ? color->getValueAsDoubleWithDefault(i, 1) : 1; };
      queryAs<SolidEffectInstance>(effect)->Color(at(0), at(1), at(2));
      queryAs<SolidEffectInstance>(effect)->Opacity(at(3));
      effect->Name(Intern(material->getName().asWChar()));
    }
    return effect;
  }
  EffectInstance* createLayer(AppearanceRef appearance, int) override {
    return create(appearance, false);
  }
  GraphicScheme* createGraphicScheme(AppearanceRef) override { return nullptr; }
  void updateLightInstances(krScene::Light&) override {}
  void createsRayTracingMaterial(bool) override {}
  void updateRTMaxAODistance(ARenderNode*, kr::Reference<UpdateObjectManager>,
                             AppearanceRef) override {}
  // Only counts; the effects stay in m_effects and are handed out again.
  void clearGraphicEffectCache(bool) override { ++cacheClearings; }
  int getEffectInstanceCount() const override { return int(m_effects.size()); }
  int getGraphicSchemeCount() const override { return 0; }

  int creations = 0;
  int cacheClearings = 0;  // one for each update that found something to do

 private:
  AVirtualDevice& m_device;
  std::map<IString, AutoPtr<EffectInstance>> m_effects;
};

// Each call makes a new material, even for the same colour; rgba is four numbers separated by
// spaces.
inline krScene::Appearance::Material paint(const IString& rgba) {
  const krScene::Appearance::Values material =
      new krSupport::ValueParameterGroup(u"paint", u"", u"material");
  material->createParameter(u"color", krSupport::Parameter::kDouble4, rgba);
  return material;
}

// From (0, 0) to (size, size), facing up.
inline void addSquare(krSupport::GeometryData& data, double size, double z = 0.5) {
  const double corners[] = {0, 0, z, size, 0, z, size, size, z, 0, size, z};
  // Both triangles run counterclockwise seen from +z, which makes the square face up.
  const int triangles[] = {0, 1, 2, 0, 2, 3};
  data.createMesh(corners, 4);
  // back() is the mesh just created, so a second call on the same data fills its own mesh and
  // leaves the earlier one alone.
  data.compactMeshes().back()->copyTriangles(2, triangles);
  data.setLoadState(krSupport::GeometryData::kLoaded);
}

inline Ref<krScene::MeshGeometry> makeSquare(double size, double z = 0.5) {
  const Ref<krScene::MeshGeometry> mesh = new krScene::MeshGeometry;
  addSquare(*mesh->getGeometryData(), size, z);
  return mesh;
}

// Binds the singleton as a viewer does.
inline SolidEffects& bindRefresh(ADrawContext& context) {
  // The singleton is shared by the whole process, so a further call replaces the source and the
  // geometry cache of the one before.
  AVirtualDevice& device = *context.VirtualDevice();
  auto* effects = new SolidEffects(device);
  Refresh& refresh = Refresh::instance();
  refresh.setVirtualDevice(&device, &context);
  refresh.setEffectSource(effects);
  refresh.getWorldManager().getGeometryConverter()->setGeometryCache(new GeometryCache(device));
  return *effects;
}

}  // namespace krDrawBridge::test
