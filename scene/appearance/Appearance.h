#pragma once

#include <memory>
#include <optional>

#include "kr/map.h"
#include "kr/vector.h"
#include "scene/appearance/ObjectAssociations.h"
#include "scene/appearance/ObjectProperties.h"
#include "support/objects/OwnedObject.h"
#include "support/objects/Thing.h"

namespace krScene {

class ShadowReceiver;

// All that decides how a node is drawn but its geometry: a base material, layers of materials
// above it, settings, and the lights and shadows that are linked to it.
//
// It is an owner of every group it holds and passes their changes on to its own owners, the nodes.
// Groups are shared, never copied. Getters give null, false or -1 for what is not there. One
// thread at a time.
class Appearance : public kr::Thing, public krSupport::Owner, public krSupport::OwnedObject {
 public:
  using IString = krString::IString;
  using Material = kr::Reference<krSupport::ParameterGroup>;
  using Values = kr::Reference<krSupport::ValueParameterGroup>;
  using LightMap = kr::map<IString, Values>;  // the attributes of lights, by their nodes' ids

  enum DrawProperty : int {
    kDrawShowNormals = 0x01,
    kDrawOcclusionOnly = 0x02,
    kDrawHostFlag4 = 0x04,  // only stored
    kDrawHostFlag8 = 0x08,
    kDrawSolid = 0x10,
    kDrawScreenSpaceOcclusion = 0x20,
    kDrawObjectId = 0x40,
  };
  using StyleType = int;  // a code of the renderer, 0 to 7

  enum DirtyFlag {
    kDirtyGroups,      // what is held has changed
    kDirtyParameters,  // something in it has
  };

  // New ones, copies and assigned ones are all dirty. Owners are never taken over, and assignment
  // also leaves the shadows as they are.
  Appearance();
  Appearance(const Appearance& other);
  Appearance& operator=(const Appearance& other);
  ~Appearance() override;

  // Base groups are compared by value, layers, lights and shadows by identity.
  bool operator==(const Appearance& other) const;

  const IString& getOwnerType() const override;
  const IString& getOwnedObjectType() const override;
  void dirtyOwners() override;
  void touch(bool notify);
  bool isFlagDirty(DirtyFlag flag) const { return m_dirtyFlags >> flag & 1; }
  void clearDirtyFlags() { m_dirtyFlags = 0; }

  // What a material may hold stands atop drawbridge/effects/workers/EFWorkerLumiVist.h.
  bool isValid() const { return m_material != nullptr; }
  Material getMaterial() const { return m_material; }
  Material getTopMaterial() const;
  void setMaterial(const Material& material);

  // With "normal" = "automatic" both sides of a mesh are lit, whichever way its faces are wound.
  kr::Reference<ObjectProperties> getObjectProperties() const { return m_objectProperties; }
  void setObjectProperties(const kr::Reference<ObjectProperties>& properties);
  // The sun: the attributes of a light, which must bear its id as their name (see Light.h).
  Values getLighting() const { return m_lighting; }
  void setLighting(const Values& lighting);
  // The sky: a group with its picture in "sourceImage". It lights what is drawn; the ray tracer
  // gets the same group by Display::setEnvironmentLight.
  Values getEnvironmentLighting() const { return m_environmentLighting; }
  void setEnvironmentLighting(const Values& lighting);

  // Of the base layer; empty groups at first. Setting them tells nobody.
  kr::Reference<ObjectAssociations> getObjectAssociations() const;
  void setObjectAssociations(const kr::Reference<ObjectAssociations>& associations);
  Values getStyleProperties() const;
  void setStyleProperties(const Values& style);

  bool getDrawState(int bits) const { return (m_drawStates & bits) == bits; }  // of DrawProperty
  void setDrawState(int bits, bool on);
  int getDrawStates() const { return m_drawStates; }
  void setDrawStates(int states) { m_drawStates = states; }  // tells nobody
  bool isOnlyStylistic() const;                              // drawn without its materials
  StyleType getStyleType() const { return m_styleType; }
  void setStyleType(StyleType type, bool notify);

  // Layers, bottom first. Inserting a material that is a layer already moves it, with fresh
  // associations and style, and is refused while there is only one layer.
  int getLayerMaterialCount() const { return m_layers.size(); }
  int insertLayerMaterial(Material material, int index);  // returns the index as asked for
  int deleteLayerMaterial(Material material);             // where it stood
  int clearLayerMaterials();                              // how many there were
  Material getLayerMaterial(int index) const;
  int getLayerIndex(const Material& material) const;
  bool isLayerVisible(int index) const { return hasLayer(index) && m_layers[index].visible; }
  void setLayerVisible(int index, bool visible);
  kr::Reference<ObjectAssociations> getLayerAssociations(int index) const;
  int getLayerAssociationsIndex(const kr::Reference<ObjectAssociations>& associations) const;
  int setLayerAssociations(const kr::Reference<ObjectAssociations>& associations, int index);
  Values getLayerStyleProperties(int index) const;
  int setLayerStyleProperties(const Values& style, int index);

  // Makes the object properties unless there are some. The three below tell whether they had to.
  kr::Reference<ObjectProperties> createObjectProperties(const IString& name, const IString& type);
  bool forceDrawPropertyD(const IString& name, double value);
  bool forceDrawPropertyS(const IString& name, const IString& value);
  bool forceObjectProperty(const IString& groupName, const IString& groupType, const IString& name,
                           krSupport::Parameter::Type type, const IString& value);

  // A negative layer is the base layer; false for one above the top. These tell nobody.
  bool forceAssociationProperty(int layer, const IString& name, krSupport::Parameter::Type type,
                                const IString& value);  // an empty value removes it
  bool forceAssociationMatrixProperty(int layer, const IString& name, const IString& value);
  void clearAssociationProperties(int layer);

  // Adding tells whether anything changed. The maps are good until the next change.
  bool addLight(const IString& id, const Values& attributes);
  void removeLight(const IString& id);
  Values getLight(const IString& id) const;
  const LightMap& getLightMap() const;
  int getNumLights() const { return getLightMap().size(); }
  bool addClipLight(const IString& id, const Values& attributes);
  void removeClipLight(const IString& id);
  Values getClipLight(const IString& id) const;
  const LightMap& getClipLightMap() const;
  int getNumClipLights() const { return getClipLightMap().size(); }
  void setClipLightMap(const LightMap& lights);  // tells nobody

  // One receiver for each light. One without a caster can be neither added nor removed.
  void addShadowing(const kr::Reference<ShadowReceiver>& receiver);
  void removeShadowing(const kr::Reference<ShadowReceiver>& receiver);
  void resetShadowing();
  bool hasShadowing() const;
  kr::Reference<ShadowReceiver> getShadowing(const IString& lightId) const;
  kr::Reference<ShadowReceiver> getEnvShadowing() const;

  // A new flat group of all that the renderer needs for one layer. It shares the parameters of the
  // held groups; of two with one name the first wins: style, object properties, associations,
  // material, lighting, environment lighting.
  Values getParameters() const;
  Values getLayerParameters(int index) const;
  // A text of draw states, style type and all parameter values; the types of the materials are
  // not in it.
  IString getEffectKey(bool allLayers) const;
  // Whether the renderer gets the same from both: much quicker to tell than by their keys, but also
  // false where different groups hide parameters from it.
  bool looksLike(const Appearance& other) const;

 protected:
  void onOwnedObjectDirty(krSupport::OwnedObject* object) override;
  IString getLayerKey(int keyLayer) const;  // 0 is the base layer

 private:
  struct Layer {
    Material material;
    kr::Reference<ObjectAssociations> associations;
    Values style;
    bool visible = true;

    bool operator==(const Layer&) const = default;
  };
  struct Links;

  bool hasLayer(int index) const { return index >= 0 && index < m_layers.size(); }
  Layer baseLayer() const;
  kr::Reference<ObjectAssociations> associationsOf(int layer) const;
  Links& links();
  const Links& readLinks() const;
  void takeGroups(const Appearance& other);
  bool putLight(LightMap& lights, const IString& id, const Values& attributes);
  void eraseLight(LightMap& lights, const IString& id);
  void markGroupsChanged();
  void markObjectPropertiesChanged();

  template <class Visit>
  void forEachHeld(Visit visit) const;
  template <class T>
  bool replace(kr::Reference<T>& held, const kr::Reference<T>& group);
  void hold(krSupport::OwnedObject* group) const;
  void letGo(krSupport::OwnedObject* group);
  void holdAll();
  void letGoOfAll();

  Values combineParameters(const Layer& layer) const;
  void addShadowParameters(krSupport::ValueParameterGroup& view) const;

  Material m_material;
  kr::Reference<ObjectProperties> m_objectProperties;
  Values m_lighting;
  Values m_environmentLighting;
  // Made on first use, as most objects never have anything in them.
  mutable std::optional<kr::Reference<ObjectAssociations>> m_objectAssociations;
  mutable std::optional<Values> m_styleProperties;
  kr::vector<Layer> m_layers;
  std::unique_ptr<Links> m_links;
  int m_drawStates = 0;
  StyleType m_styleType = 0;
  unsigned m_dirtyFlags = ~0u;
};

}  // namespace krScene
