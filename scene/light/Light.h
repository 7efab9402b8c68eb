#pragma once

#include "kr/list.h"
#include "scene/geometry/Locator.h"
#include "scene/light/ShadowCaster.h"

namespace krScene {

// A light, a clip plane or a clip box. Its direction is its z axis: a spot light shines along it,
// and that of a directional light points to where the light comes from.
//
// It stands anywhere in the scene, but shines only on nodes that it is linked to, and the renderer
// finds it by its id, which the host has to set. A node has any number of such lights, of which 256
// are drawn, 32 with their shadows, and one more that belongs to its surroundings, the sun:
//
//   light->setUniqueId(Node::generateUniqueId(u"light"));
//   linkLightToNode(*light, *node);
//
//   sun->setProperty(Node::kEnvironment, true);  // else it throws no drawn shadow
//   sun->attributes()->setName(sun->getUniqueId());
//   node->getAppearance()->setLighting(sun->attributes());
//
// It works while it and all groups above it are shown and not deleted; its grip may be hidden.
// Traced assets get less of the light that falls flatter than 14 degrees on them, and none below 3.
//
// What the renderer needs stands in its attributes. The light keeps "explicitLightType",
// "lightPosition", "lightDirection", the axes of a clip box and, once it was hidden, "lightVisible"
// in step with the node, in world space; the rest is the host's. The renderer sees each change; the
// linked nodes hear only of showing and hiding, and of what clips. While the host holds a light
// that is taken out of the graph, it goes on working in its last place, unless it is hidden. Its
// links end with it.
class Light : public Locator {
 public:
  using IString = krString::IString;
  using Values = kr::Reference<krSupport::ValueParameterGroup>;
  using ShadowCasters = kr::unordered_set<kr::Reference<ShadowCaster>>;

  enum LightType : int {
    kPointLight,
    kDirectionalLight,
    kSpotLight,
    kLinearLight,  // gives no light
    // These cut surfaces, no lines, points or texts. For black insides see AmbientOcclusionAlg.h.
    kClipPlaneLight,  // takes away what lies in its direction
    kClipBoxLight,    // takes away the corner between its three axes
  };

  // Copying and assigning copy attributes and overrides, and leave casters and defaults out.
  Light();
  Light(const Light& other);
  Light& operator=(const Light& other);
  ~Light() override;

  LightType getLightType() const { return m_type; }
  IString getLightTypeName() const;
  bool isIllumination() const { return m_type >= kPointLight && m_type <= kLinearLight; }
  bool isClipping() const { return m_type == kClipPlaneLight || m_type == kClipBoxLight; }
  // Whether it is set up as the light of surroundings, as above: its attributes bear its id.
  bool isSun() const { return hasUniqueId() && m_attributes->getName() == getUniqueId(); }
  void setLightType(LightType type);  // also takes the material of that type's template node
  // In any case of letters; also sets the type's world. "none" does nothing, and an unknown name
  // makes a point light.
  void setLightTypeByName(const IString& name);

  static const IString& getGripId(LightType type);
  IString getTemplateGeomId() const override { return getGripId(m_type); }

  // What hosts usually add with setValueAsString, as Double but for the first:
  //
  //   lightColor           Double4: red, green and blue, as on a screen, times the intensity, and
  //                        the intensity; for half the light halve all four
  //   lightFalloffRange    1 / (reach * reach); else a lamp lights nothing beyond 100 units. At a
  //                        distance d it gives 1 - (d / reach)^2 of its light, not 1 / d^2
  //   coneAngle            how many degrees from its axis a spot light ends, at first 60
  //   penumbraAngle        and where it begins to fade, at first 30: smoothly over the cosine to
  //                        the axis, not over the angle; within it the light goes by that cosine,
  //                        to the power of "radialDropOff", at first 1
  //   RayTracingLightSize  a lamp's radius, or the sun's angle in degrees, for soft shadows
  Values attributes() const { return m_attributes; }
  // Takes the group itself, for the linked nodes too, and moves the light to where it says. False
  // if it lacks type, position or direction. It hides and shows nothing: whoever keeps the
  // attributes of a light has to keep getIsVisible() beside them. A sun's group gets its id as
  // name, so two suns need one each. All linked nodes are told: for a slider, set single values.
  bool setAttributes(Values group);
  Values overriddenAttributes() const { return m_overriddenAttributes; }
  Values effectiveAttributes() const;  // with the overrides in place; only for reading

  void setDefaultAttributes(const Values& defaults) { m_defaultAttributes = defaults; }
  // Null when there are none, or none from which the attributes differ.
  Values getDefaultAttributes(bool onlyChanged) const;

  // Of the attributes. Setting position, direction or type acts on the node; it tells whether a
  // parameter was created.
  kr::Reference<krSupport::Parameter> getParameterByName(const IString& name) const;
  IString getValueAsString(const IString& name) const;
  bool setValueAsString(const IString& name, krSupport::Parameter::Type type, const IString& value);

  // In world space, whatever groups the light stands in.
  krLinear::Point getLightPosition() const;
  void setLightPosition(const krLinear::Point& position);
  krLinear::Normal getLightDirection() const;
  void setLightDirection(const krLinear::Normal& direction);
  void updateMatrixFromAttributes();

  bool isWorking() const { return m_isWorking; }  // lights or clips the linked nodes

  bool isLightOn() const { return m_on; }
  void setIsLightOn(bool on) { m_on = on; }  // tells nobody

  void addShadowCaster(const kr::Reference<ShadowCaster>& caster) { m_casters.insert(caster); }
  void removeShadowCaster(kr::Reference<ShadowCaster> caster) { m_casters.eraseMatching(caster); }
  void resetShadowCasters() { ShadowCasters().swap(m_casters); }
  const ShadowCasters& getShadowCasters() const { return m_casters; }

  void accept(NodeVisitor& visitor) override;
  void setDirty(int flag, bool on = true, bool propagate = true, Node* source = nullptr) override;

 protected:
  static const IString& thePointGripId;
  static const IString& theDirectGripId;
  static const IString& theSpotGripId;
  static const IString& theLinearGripId;
  static const IString& theClipPlaneGridId;
  static const IString& theClipBoxGridId;

  void parentTransformDirty() override;
  void parentVisibilityChanged(bool areShown) override;

 private:
  static bool areAttributesValid(const Values& group);
  void unlink();
  void replaceAttributes(const Values& group);
  void writePlace();
  void updateAttributesFromMatrix();
  void setPlace(const krLinear::AffineMatrix& world);
  void moveTo(const krLinear::AffineMatrix& world, const IString& name,
              const krLinear::Vector& given);
  void tellShadowsOfMove();
  void updateVisibility();
  void tellLinkedNodes();
  void tellLinkedNodesOfHiding();
  krLinear::Vector readVector(const IString& name) const;
  void writeVector(const IString& name, const krLinear::Vector& vector);

  LightType m_type = kPointLight;
  Values m_attributes;
  Values m_overriddenAttributes;
  Values m_defaultAttributes;
  ShadowCasters m_casters;
  bool m_settingMatrixFromAttributes = false;
  bool m_on = true;
  bool m_areParentsShown = true;
  bool m_isWorking = true;
};

// Lets the light shine on the node, or clip it, under the light's present id. False if it does
// already, or if a light that is to shine has no id. A node without a material of its own is drawn
// with the whole appearance of the nearest one above that has one, so link that one instead.
bool linkLightToNode(Light& light, Node& node);
void getLinkedNodes(const Light& light, kr::list<kr::Reference<Node>>& nodes);

}  // namespace krScene
