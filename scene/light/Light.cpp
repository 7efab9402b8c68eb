#include "scene/light/Light.h"

#include <mutex>
#include <unordered_map>
#include <vector>

#include "krLinear/operations.h"
#include "scene/node/NodeVisitor.h"
#include "scene/node/keepAlive.h"

namespace krScene {

using krLinear::AffineMatrix;
using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;
using krString::IString;
using krSupport::Parameter;
using krSupport::ValueParameterGroup;

const IString& Light::thePointGripId = *new IString(u"__kPointLight__");
const IString& Light::theDirectGripId = *new IString(u"__kDirectionalLight__");
const IString& Light::theSpotGripId = *new IString(u"__kSpotLight__");
const IString& Light::theLinearGripId = *new IString(u"__kLinearLight__");
const IString& Light::theClipPlaneGridId = *new IString(u"__kClipPlaneLight__");
const IString& Light::theClipBoxGridId = *new IString(u"__kClipBoxLight__");

namespace {

constexpr const char16_t* kType = u"explicitLightType";
constexpr const char16_t* kPosition = u"lightPosition";
constexpr const char16_t* kDirection = u"lightDirection";
constexpr const char16_t* kAxisMajor = u"lightAxisMajor";
constexpr const char16_t* kAxisMinor = u"lightAxisMinor";
constexpr const char16_t* kShown = u"lightVisible";

// In the order of LightType.
constexpr const char16_t* kTypeNames[] = {u"point",  u"directional", u"spot",
                                          u"linear", u"clipplane",   u"clipbox"};

// The parameter property that hosts find set on "lightVisible".
constexpr int kShownProperty = 1;

// Manipulators send a direction again and again; a turn below this (a third of a minute of arc)
// is rounding and marks nothing.
constexpr double kSameFrameTolerance = 1e-4;

int knownOrPoint(Light::LightType type) {
  return type >= 0 && type < std::ssize(kTypeNames) ? type : Light::kPointLight;
}

Light::Values makeLightingGroup(const IString& name) {
  return new ValueParameterGroup(name, u"lighting", u"lighting");
}

// Notes that one light more or less has the attributes, and tells how many have them: a light may
// take them over from one that goes.
int countUsers(const Light::Values& attributes, int change) {
  static auto& lock = *new std::mutex;  // lights may outlive static objects
  static auto& counts = *new std::unordered_map<const void*, int>;
  const std::lock_guard guard(lock);
  const auto [found, isNew] = counts.try_emplace(attributes.get(), 0);
  const int users = found->second += change;
  if (users == 0) counts.erase(found);
  return users;
}

Vector vectorOf(const Parameter& parameter) {
  return {parameter.getValueAsDoubleWithDefault(0, 0), parameter.getValueAsDoubleWithDefault(1, 0),
          parameter.getValueAsDoubleWithDefault(2, 0)};
}

Vector parseVector(const IString& text) {
  const kr::Reference<Parameter> numbers =
      new krSupport::ValueParameter(u"", Parameter::kDouble4, text);
  return vectorOf(*numbers);
}

}  // namespace

Light::Light()
    : m_attributes(makeLightingGroup(u"LightAttributes")),
      m_overriddenAttributes(makeLightingGroup(u"OverriddenLightAttributes")) {
  m_attributes->createParameter(kType, Parameter::kString, getLightTypeName());
  m_attributes->createParameter(u"castsShadows", Parameter::kString, u"true");
  m_attributes->createParameter(kPosition, Parameter::kDouble4, u"");
  m_attributes->createParameter(kDirection, Parameter::kDouble4, u"");
  m_attributes->setDirtyOwners(isClipping());
  countUsers(m_attributes, 1);
  writePlace();
  setUseNodePivot(true);
  followParents();
}

Light::Light(const Light& other)
    : Locator(other),
      m_type(other.m_type),
      m_attributes(new ValueParameterGroup(*other.m_attributes)),
      m_overriddenAttributes(new ValueParameterGroup(*other.m_overriddenAttributes)),
      m_on(other.m_on),
      m_areParentsShown(other.m_areParentsShown),
      m_isWorking(other.m_isWorking) {
  m_attributes->setDirtyOwners(isClipping());
  countUsers(m_attributes, 1);
  if (const auto material = other.getBaseMaterial()) setMaterial(material);
  followParents();
}

// The node's part comes last, so that the new attributes get the place this light then has.
Light& Light::operator=(const Light& other) {
  if (this == &other) return *this;
  m_type = other.m_type;
  m_on = other.m_on;
  m_overriddenAttributes = new ValueParameterGroup(*other.m_overriddenAttributes);
  replaceAttributes(new ValueParameterGroup(*other.m_attributes));
  Locator::operator=(other);
  return *this;
}

Light::~Light() {
  sendDeletionSignal();
  resetShadowCasters();
  if (m_isWorking) tellLinkedNodesOfHiding();
  if (countUsers(m_attributes, -1) == 0) unlink();
}

// Ids are handed out again, so another light with this one's would shine where this one did.
void Light::unlink() {
  for (const auto& appearance : ownersOf<Appearance>(*m_attributes)) {
    for (const auto& [id, held] : Appearance::LightMap(appearance->getLightMap()))
      if (held == m_attributes) appearance->removeLight(id);
    for (const auto& [id, held] : Appearance::LightMap(appearance->getClipLightMap()))
      if (held == m_attributes) appearance->removeClipLight(id);
    if (appearance->getLighting() == m_attributes) appearance->setLighting(nullptr);
  }
}

void Light::accept(NodeVisitor& visitor) { visitor.apply(*this); }

// Type

IString Light::getLightTypeName() const { return kTypeNames[knownOrPoint(m_type)]; }

const IString& Light::getGripId(LightType type) {
  const IString* const ids[] = {&thePointGripId,  &theDirectGripId,    &theSpotGripId,
                                &theLinearGripId, &theClipPlaneGridId, &theClipBoxGridId};
  return *ids[knownOrPoint(type)];
}

void Light::setLightType(LightType type) {
  const auto self = keepAlive(this);
  if (type != m_type) {
    if (m_type == kClipBoxLight) {
      m_attributes->removeParameterByName(kAxisMajor);
      m_attributes->removeParameterByName(kAxisMinor);
    }
    m_type = type;
    if (type == kClipBoxLight && !m_attributes->hasParameter(kAxisMajor)) {  // given axes stay
      m_attributes->forceParameter(kAxisMajor, Parameter::kDouble4, u"1 0 0 1");
      m_attributes->forceParameter(kAxisMinor, Parameter::kDouble4, u"0 1 0 1");
      writePlace();
    }
    m_attributes->forceParameter(kType, Parameter::kString, getLightTypeName());
    m_attributes->setDirtyOwners(isClipping());
    tellLinkedNodes();
    setDirty(kDirtyAppearance);
  }
  if (const auto grip = getNodeById(getTemplateGeomId()))
    setMaterial(grip->getAppearance()->getMaterial());
}

void Light::setLightTypeByName(const IString& name) {
  const IString lowerCase = IString(name).toLowerCase();
  if (lowerCase == u"none") return;
  const auto known = std::find(std::begin(kTypeNames), std::end(kTypeNames), lowerCase);
  if (known == std::end(kTypeNames)) return setLightType(kPointLight);
  const auto self = keepAlive(this);
  setLightType(static_cast<LightType>(known - kTypeNames));
  setProperty(isClipping() ? kCrossSection : kLocator, true);
}

// Attributes

bool Light::areAttributesValid(const Values& group) {
  return group && group->hasParameter(kPosition) && group->hasParameter(kDirection) &&
         group->hasParameter(kType);
}

bool Light::setAttributes(Values group) {
  if (!areAttributesValid(group)) return false;
  const auto self = keepAlive(this);
  replaceAttributes(group);
  updateMatrixFromAttributes();
  setLightTypeByName(getValueAsString(kType));
  setDirty(kDirtyAppearance);  // also if it stays where it is
  return true;
}

void Light::replaceAttributes(const Values& group) {
  if (isSun()) group->setName(getUniqueId());
  const Values before = std::exchange(m_attributes, group);
  countUsers(before, -1);
  countUsers(group, 1);
  group->setDirtyOwners(isClipping());
  if (group->hasParameter(kShown)) group->forceParameterDouble(kShown, m_isWorking);
  for (const auto& appearance : ownersOf<Appearance>(*before)) {
    for (const auto& [id, held] : Appearance::LightMap(appearance->getLightMap()))
      if (held == before) appearance->addLight(id, group);
    for (const auto& [id, held] : Appearance::LightMap(appearance->getClipLightMap()))
      if (held == before) appearance->addClipLight(id, group);
    if (appearance->getLighting() == before) appearance->setLighting(group);
  }
}

Light::Values Light::effectiveAttributes() const {
  if (m_overriddenAttributes->getParameterCount() == 0) return m_attributes;
  const Values effective = new ValueParameterGroup(*m_attributes);
  for (const auto overrides = m_overriddenAttributes->getIterator(); overrides->hasNext();) {
    const kr::Reference<Parameter> parameter = overrides->next();
    effective->removeParameterByName(parameter->getName());
    effective->addParameter(parameter);
  }
  return effective;
}

Light::Values Light::getDefaultAttributes(bool onlyChanged) const {
  if (!m_defaultAttributes || !onlyChanged) return m_defaultAttributes;
  const Values changed = makeLightingGroup(u"OverriddenLightAttributes");
  for (const auto defaults = m_defaultAttributes->getIterator(); defaults->hasNext();) {
    const kr::Reference<Parameter> parameter = defaults->next();
    const kr::Reference<Parameter> present = getParameterByName(parameter->getName());
    if (!present || *present != *parameter) changed->addParameter(parameter->clone());
  }
  return changed->getParameterCount() > 0 ? changed : nullptr;
}

kr::Reference<Parameter> Light::getParameterByName(const IString& name) const {
  return m_attributes->getParameterByName(name);
}

IString Light::getValueAsString(const IString& name) const {
  IString text;
  if (name == kPosition || name == kDirection) {
    const Vector v = name == kPosition ? readVector(kPosition) : Vector(getLightDirection());
    text.format(u"%g %g %g 1.0", v.x, v.y, v.z);
  } else if (const auto parameter = getParameterByName(name)) {
    text = parameter->getValueAsString();
  }
  return text;
}

bool Light::setValueAsString(const IString& name, Parameter::Type type, const IString& value) {
  bool created = false;
  if (name == kDirection) {
    setLightDirection(Normal(parseVector(value)));
  } else if (name == kPosition) {
    setLightPosition(Point::origin + parseVector(value));
  } else if (name == kType) {
    setLightTypeByName(value);
  } else {
    created = m_attributes->forceParameter(name, type, value);
    tellLinkedNodes();
    setDirty(kDirtyAppearance);  // the renderer reads only lights that are dirty
  }
  return created;
}

void Light::tellLinkedNodes() {
  if (m_isWorking) attributes()->dirtyOwners();
}

// Place

Vector Light::readVector(const IString& name) const {
  const kr::Reference<Parameter> parameter = getParameterByName(name);
  return parameter ? vectorOf(*parameter) : Vector();
}

void Light::writeVector(const IString& name, const Vector& vector) {
  const kr::Reference<Parameter> parameter = getParameterByName(name);
  if (!parameter) return;
  for (int i = 0; i < 3; ++i) parameter->setValueAsDouble(i, vector[i]);
  parameter->setValueAsDouble(3, 1);
}

Point Light::getLightPosition() const { return Point::origin + readVector(kPosition); }
Normal Light::getLightDirection() const { return Normal(readVector(kDirection)); }

// Axes go like normals, by the columns of the inverse. Their lengths tell a clip box its size, and
// unlike normalMatrix this doesn't turn them round in a mirrored frame.
void Light::writePlace() {
  AffineMatrix world;
  getWorldTransform(world, true);
  const AffineMatrix inverse = world.inverse();
  const auto axis = [&](int i) { return Vector(inverse(0, i), inverse(1, i), inverse(2, i)); };
  Vector position;
  world.getTranslate(position);
  writeVector(kPosition, position);
  writeVector(kDirection, axis(2));
  if (m_type == kClipBoxLight) {
    writeVector(kAxisMajor, axis(0));
    writeVector(kAxisMinor, axis(1));
  }
}

void Light::updateAttributesFromMatrix() {
  writePlace();
  tellLinkedNodes();
}

// Leaves the attributes to the caller.
void Light::setPlace(const AffineMatrix& world) {
  m_settingMatrixFromAttributes = true;
  setWorldTransformInclusive(world);
  m_settingMatrixFromAttributes = false;  // also if the matrix stayed as it was
}

void Light::updateMatrixFromAttributes() {
  AffineMatrix world;
  world.translate(getLightPosition()).rotate(Normal::zAxis, getLightDirection());
  const auto self = keepAlive(this);
  setPlace(world);
}

// The attribute takes the value as it was given, which the matrix holds only rounded. All linked
// nodes are told, which may be the whole scene, so that comes once and last.
void Light::moveTo(const AffineMatrix& world, const IString& name, const Vector& given) {
  const auto self = keepAlive(this);
  setPlace(world);
  writePlace();
  writeVector(name, given);
  tellLinkedNodes();
}

void Light::setLightPosition(const Point& position) {
  AffineMatrix world;
  getWorldTransform(world, true);
  Point origin;
  Vector x, y, z;
  world.getFrame(origin, x, y, z);
  if (krLinear::equivalent(origin, position, krLinear::epsilonTol)) return;
  world.setFrame(position, x, y, z);
  moveTo(world, kPosition, position.asVector());
}

void Light::setLightDirection(const Normal& direction) {
  if (!direction.isValid()) return;
  AffineMatrix world, turned;
  getWorldTransform(world, true);
  Point position;
  Vector scale, rotation, shear;
  krLinear::kanvasDecompose(world, position, scale, rotation, shear);
  // A mirrored light stays mirrored, but not along z, which would make it shine backwards.
  if (scale.z < 0) scale.set(scale.x, -scale.y, -scale.z);
  turned.translate(position).rotate(Normal::zAxis, direction).scale(scale.x, scale.y, scale.z);
  if (krLinear::equivalent(turned, world, kSameFrameTolerance)) return;
  moveTo(turned, kDirection, direction);
}

// A group that moves calls parentTransformDirty and also passes the flag down, which then doesn't
// propagate.
void Light::setDirty(int flag, bool on, bool propagate, Node* source) {
  const auto self = keepAlive(this);
  const bool moved = on && propagate && flag == kDirtyMatrix &&
                     !std::exchange(m_settingMatrixFromAttributes, false);
  Locator::setDirty(flag, on, propagate, source);
  if (on && flag == kDirtyMatrix) tellShadowsOfMove();
  if (moved) updateAttributesFromMatrix();
  if (on && flag == kDirtyIsVisible) updateVisibility();
}

void Light::parentTransformDirty() {
  tellShadowsOfMove();
  updateAttributesFromMatrix();
}

// They may miss the signal: a light that the renderer has not visited since its last change, as in
// a scene that isn't shown, sends none.
void Light::tellShadowsOfMove() {
  for (const auto& caster : m_casters) caster->setDirty(ShadowCaster::kDirtyLight, true);
}

// Visibility

void Light::parentVisibilityChanged(bool areShown) {
  m_areParentsShown = areShown;
  updateVisibility();
}

// Hiding the grip alone doesn't switch a light off, so that doesn't count here.
void Light::updateVisibility() {
  const bool isWorking = m_areParentsShown && Node::isDisplayed() && !getIsDeleted();
  if (std::exchange(m_isWorking, isWorking) == isWorking) return;
  const auto self = keepAlive(this);
  if (const auto created = m_attributes->createParameter(kShown, Parameter::kDouble, u"0"))
    created->setProperty(kShownProperty, true);
  m_attributes->forceParameterDouble(kShown, isWorking);
  tellLinkedNodesOfHiding();
  if (isIllumination())
    for (const auto& caster : ShadowCasters(m_casters)) caster->followLight(isWorking);
}

// Also tells them of showing, and of the light's end: these reach them whether or not moves do.
void Light::tellLinkedNodesOfHiding() {
  const Values group = m_attributes;
  group->setDirtyOwners(true);
  group->dirtyOwners();
  group->setDirtyOwners(isClipping());
}

bool linkLightToNode(Light& light, Node& node) {
  if (!light.isClipping() && !light.hasUniqueId()) return false;
  const kr::Reference<Appearance> appearance = node.getAppearance();
  return light.isClipping() ? appearance->addClipLight(light.getUniqueId(), light.attributes())
                            : appearance->addLight(light.getUniqueId(), light.attributes());
}

void getLinkedNodes(const Light& light, kr::list<kr::Reference<Node>>& nodes) {
  nodes.clear();
  for (const auto& node : ownersOf<Node>(*light.attributes())) nodes.append(node);
  for (const auto& appearance : ownersOf<Appearance>(*light.attributes()))
    for (const auto& node : ownersOf<Node>(*appearance)) nodes.append(node);
}

}  // namespace krScene
