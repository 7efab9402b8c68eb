/*
 * Keeps the owner lists of shared groups in step with the places that hold them, and turns changes
 * into dirty flags and notices. Single places are filled through replace; lists and maps are
 * edited first and then put right with letGo or holdAll. markGroupsChanged reports that what is
 * held has changed, while a change inside a held group arrives through onOwnedObjectDirty. Base
 * associations, base style and the links are made on first need, so links are read through
 * readLinks, which makes none, and written through links.
 */
#include "scene/appearance/Appearance.h"

#include "scene/appearance/AppearanceLinks.h"
#include "scene/node/keepAlive.h"

namespace krScene {

using krString::IString;
using krSupport::OwnedObject;
using krSupport::Parameter;
using krSupport::ParameterGroup;

namespace {

Appearance::Values makeStyle() { return new krSupport::ValueParameterGroup(u"", u"", u"Style"); }

// Two null groups are equal; a null and a real one are not, even if the real one is empty.
bool sameValues(const Appearance::Material& a, const Appearance::Material& b) {
  return a == b || (a && b && *a == *b);
}

template <class T>
kr::Reference<T> lookUp(const kr::map<IString, kr::Reference<T>>& map, const IString& id) {
  const auto entry = map.find(id);
  return entry == map.end() ? nullptr : entry->second;
}

}  // namespace

// Ownership. One group may be held in several places, so a place is emptied first, and letGo
// looks whether it was the last.

template <class Visit>
void Appearance::forEachHeld(Visit visitHeld) const {
  const auto visit = [&](const auto&... groups) { ((groups ? visitHeld(*groups) : void()), ...); };
  // A copy with null for groups not made yet, so a visit neither makes them nor reports them.
  const Layer base = baseLayer();
  visit(base.material, base.associations, base.style);
  visit(m_objectProperties, m_lighting, m_environmentLighting);
  for (const Layer& layer : m_layers) visit(layer.material, layer.associations, layer.style);
  if (!m_links) return;
  for (const auto& entry : m_links->lights) visit(entry.second);
  for (const auto& entry : m_links->clipLights) visit(entry.second);
  for (const auto& entry : m_links->shadowing) visit(entry.second);
}

// Const because the getters that make groups on demand are const and must register this as the
// owner.
void Appearance::hold(OwnedObject* group) const {
  if (group) group->addOwner(const_cast<Appearance*>(this));
}

// The place must be emptied or refilled before the call, as this searches what is held now. Say G
// is both the base material and a layer: after setMaterial(H) the layer still holds G, so this
// stays its owner until that layer goes too.
void Appearance::letGo(OwnedObject* group) {
  if (!group) return;
  bool stillHeld = false;
  forEachHeld([&](OwnedObject& held) { stillHeld |= &held == group; });
  if (!stillHeld) group->removeOwner(this);
}

// Also adds this to groups that have it already, so addOwner has to take a repeated owner as one.
// letGoOfAll likewise removes once for each place.
void Appearance::holdAll() {
  forEachHeld([&](OwnedObject& group) { group.addOwner(this); });
}

void Appearance::letGoOfAll() {
  forEachHeld([&](OwnedObject& group) { group.removeOwner(this); });
}

template <class T>
bool Appearance::replace(kr::Reference<T>& held, const kr::Reference<T>& group) {
  if (held == group) return false;
  // `before` keeps the old group alive until letGo is done with it, even if this place had the
  // last reference.
  const kr::Reference<T> before = std::exchange(held, group);
  letGo(before.get());
  hold(held.get());
  return true;
}

Appearance::Appearance() = default;

// takeGroups registers nothing, so holdAll must follow. The shadows are then added one by one,
// which leaves out receivers without a caster.
Appearance::Appearance(const Appearance& other) : Appearance() {
  takeGroups(other);
  holdAll();
  for (const auto& entry : other.readLinks().shadowing) addShadowing(entry.second);
}

Appearance& Appearance::operator=(const Appearance& other) {
  if (this == &other) return *this;
  // Must come before takeGroups, while the old groups can still be found. It lets go of the shadow
  // receivers too; takeGroups leaves them in place, and holdAll takes them on again.
  letGoOfAll();
  takeGroups(other);
  holdAll();
  m_dirtyFlags = ~0u;
  dirtyOwners();
  return *this;
}

void Appearance::takeGroups(const Appearance& other) {
  m_material = other.m_material;
  m_objectProperties = other.m_objectProperties;
  m_lighting = other.m_lighting;
  m_environmentLighting = other.m_environmentLighting;
  // The getters make the other's groups if it has none yet, so that both appearances share them
  // from now on instead of each making its own later.
  m_objectAssociations = other.getObjectAssociations();
  m_styleProperties = other.getStyleProperties();
  m_layers = other.m_layers;
  // If only the other lacks links, its maps read as empty and clear the ones here. If both lack
  // them, nothing is allocated.
  if (m_links || other.m_links) {
    links().lights = other.getLightMap();
    links().clipLights = other.getClipLightMap();
  }
  m_drawStates = other.m_drawStates;
  m_styleType = other.m_styleType;
}

Appearance::~Appearance() { letGoOfAll(); }

bool Appearance::operator==(const Appearance& other) const {
  // Cheap tests come first. The getters in the last two make missing groups on both sides, so one
  // not asked for yet equals an untouched one.
  return this == &other ||
         (m_drawStates == other.m_drawStates && m_styleType == other.m_styleType &&
          m_layers == other.m_layers && readLinks() == other.readLinks() &&
          sameValues(m_material, other.m_material) &&
          sameValues(m_objectProperties, other.m_objectProperties) &&
          sameValues(m_lighting, other.m_lighting) &&
          sameValues(m_environmentLighting, other.m_environmentLighting) &&
          sameValues(getObjectAssociations(), other.getObjectAssociations()) &&
          sameValues(getStyleProperties(), other.getStyleProperties()));
}

// Telling the nodes

const IString& Appearance::getOwnerType() const {
  static const IString kType = u"Appearance";
  return kType;
}

const IString& Appearance::getOwnedObjectType() const { return getOwnerType(); }

void Appearance::dirtyOwners() {
  const auto self = keepAlive(this);  // a handler may end the last node that holds this
  OwnedObject::dirtyOwners();
}

void Appearance::touch(bool notify) {
  if (notify) dirtyOwners();
}

void Appearance::onOwnedObjectDirty(OwnedObject*) {
  m_dirtyFlags |= 1 << kDirtyParameters;
  dirtyOwners();
}

void Appearance::markGroupsChanged() {
  m_dirtyFlags |= 1 << kDirtyGroups;
  dirtyOwners();
}

// Base layer

Appearance::Layer Appearance::baseLayer() const {
  return {m_material, m_objectAssociations.value_or(nullptr), m_styleProperties.value_or(nullptr)};
}

Appearance::Material Appearance::getTopMaterial() const {
  return m_layers.isEmpty() ? m_material : m_layers.back().material;
}

void Appearance::setMaterial(const Material& material) {
  if (replace(m_material, material)) markGroupsChanged();
}

void Appearance::setObjectProperties(const kr::Reference<ObjectProperties>& properties) {
  if (replace(m_objectProperties, properties)) markGroupsChanged();
}

void Appearance::setLighting(const Values& lighting) {
  if (replace(m_lighting, lighting)) markGroupsChanged();
}

void Appearance::setEnvironmentLighting(const Values& lighting) {
  if (replace(m_environmentLighting, lighting)) markGroupsChanged();
}

// An empty optional means not asked for or set so far, and is filled here. One that holds null was
// set to null, and null is what callers then get.
kr::Reference<ObjectAssociations> Appearance::getObjectAssociations() const {
  if (!m_objectAssociations)
    hold(m_objectAssociations.emplace(new ObjectAssociations(u"-1")).get());
  return *m_objectAssociations;
}

void Appearance::setObjectAssociations(const kr::Reference<ObjectAssociations>& associations) {
  // Fills the optional with null so that replace has a place to work on. Setting null therefore
  // lasts: the getter won't make a group afterwards.
  if (!m_objectAssociations) m_objectAssociations.emplace();
  replace(*m_objectAssociations, associations);
}

Appearance::Values Appearance::getStyleProperties() const {
  if (!m_styleProperties) hold(m_styleProperties.emplace(makeStyle()).get());
  return *m_styleProperties;
}

void Appearance::setStyleProperties(const Values& style) {
  if (!m_styleProperties) m_styleProperties.emplace();
  replace(*m_styleProperties, style);
}

void Appearance::setDrawState(int bits, bool on) {
  const int states = on ? m_drawStates | bits : m_drawStates & ~bits;
  if (getDrawState(bits) == on) return;
  m_drawStates = states;
  dirtyOwners();
}

bool Appearance::isOnlyStylistic() const {
  // The last test wants both bits: with 0x02 alone, 0x02 & 0x22 is 0x02 and not 0x22, so it fails.
  return getDrawState(kDrawShowNormals) || getDrawState(kDrawSolid) ||
         getDrawState(kDrawOcclusionOnly | kDrawScreenSpaceOcclusion);
}

void Appearance::setStyleType(StyleType type, bool notify) {
  m_styleType = type;
  touch(notify);
}

// Layers

int Appearance::insertLayerMaterial(Material material, int index) {
  if (!material || index < 0 || index > m_layers.size()) return -1;
  // Deleting below tells the owners midway, and a handler may drop the last reference to this.
  const auto self = keepAlive(this);
  if (material->hasOwner(this)) {
    if (m_layers.size() == 1) return -1;
    deleteLayerMaterial(material);
  }
  // After a move the list is one shorter, hence the min. With layers A, B, C, inserting A at 3
  // first leaves B, C; A then goes in at 2, on top, and 3 is returned.
  m_layers.insert(m_layers.begin() + std::min(index, m_layers.size()),
                  {material, new ObjectAssociations(material->getName()), makeStyle()});
  holdAll();
  markGroupsChanged();
  return index;
}

int Appearance::deleteLayerMaterial(Material material) {
  const int index = getLayerIndex(material);
  if (index < 0) return -1;
  // The copy keeps the groups alive, and the layer has to be out of the list before letGo searches
  // it.
  const Layer layer = m_layers[index];
  m_layers.erase(m_layers.begin() + index);
  letGo(layer.material.get());
  letGo(layer.associations.get());
  letGo(layer.style.get());
  markGroupsChanged();
  return index;
}

int Appearance::clearLayerMaterials() {
  // Moved out as a whole, so that letGo finds a group only if some other place still holds it. The
  // owners hear once, or not at all if there were no layers.
  const kr::vector<Layer> layers = std::move(m_layers);
  for (const Layer& layer : layers) {
    letGo(layer.material.get());
    letGo(layer.associations.get());
    letGo(layer.style.get());
  }
  if (!layers.isEmpty()) markGroupsChanged();
  return layers.size();
}

Appearance::Material Appearance::getLayerMaterial(int index) const {
  return hasLayer(index) ? m_layers[index].material : nullptr;
}

int Appearance::getLayerIndex(const Material& material) const {
  for (int i = 0; i < m_layers.size(); ++i)
    if (m_layers[i].material == material) return i;
  return -1;
}

void Appearance::setLayerVisible(int index, bool visible) {
  if (!hasLayer(index)) return;
  m_layers[index].visible = visible;
  markGroupsChanged();
}

kr::Reference<ObjectAssociations> Appearance::getLayerAssociations(int index) const {
  return hasLayer(index) ? m_layers[index].associations : nullptr;
}

int Appearance::getLayerAssociationsIndex(
    const kr::Reference<ObjectAssociations>& associations) const {
  for (int i = 0; i < m_layers.size(); ++i)
    if (m_layers[i].associations == associations) return i;
  return -1;
}

int Appearance::setLayerAssociations(const kr::Reference<ObjectAssociations>& associations,
                                     int index) {
  if (!associations || !hasLayer(index)) return -1;
  replace(m_layers[index].associations, associations);
  // Unlike the setter for the base layer, this one tells the owners.
  dirtyOwners();
  return index;
}

Appearance::Values Appearance::getLayerStyleProperties(int index) const {
  return hasLayer(index) ? m_layers[index].style : nullptr;
}

int Appearance::setLayerStyleProperties(const Values& style, int index) {
  if (!style || !hasLayer(index)) return -1;
  replace(m_layers[index].style, style);
  dirtyOwners();
  return index;
}

// Single parameters

kr::Reference<ObjectProperties> Appearance::createObjectProperties(const IString& name,
                                                                   const IString& type) {
  // Name and type count only if the group is made here; existing properties keep theirs. The
  // owners aren't told yet: the force methods do that afterwards through
  // markObjectPropertiesChanged.
  if (!m_objectProperties) {
    replace(m_objectProperties, kr::Reference(new ObjectProperties(name, type)));
    m_dirtyFlags |= 1 << kDirtyGroups;
  }
  return m_objectProperties;
}

void Appearance::markObjectPropertiesChanged() {
  m_dirtyFlags |= 1 << kDirtyParameters;
  getObjectProperties()->dirtyOwners();  // other appearances may share them
}

bool Appearance::forceDrawPropertyD(const IString& name, double value) {
  const bool created = !m_objectProperties;
  createObjectProperties(u"", ObjectProperties::getDrawType())->forceParameterDouble(name, value);
  markObjectPropertiesChanged();
  return created;
}

bool Appearance::forceDrawPropertyS(const IString& name, const IString& value) {
  return forceObjectProperty(u"", ObjectProperties::getDrawType(), name, Parameter::kString, value);
}

bool Appearance::forceObjectProperty(const IString& groupName, const IString& groupType,
                                     const IString& name, Parameter::Type type,
                                     const IString& value) {
  const bool created = !m_objectProperties;
  createObjectProperties(groupName, groupType)->forceParameter(name, type, value);
  markObjectPropertiesChanged();
  return created;
}

// A negative layer makes the base group if needed. A layer above the top gives null, which the
// callers test for.
kr::Reference<ObjectAssociations> Appearance::associationsOf(int layer) const {
  return layer < 0 ? getObjectAssociations() : getLayerAssociations(layer);
}

bool Appearance::forceAssociationProperty(int layer, const IString& name, Parameter::Type type,
                                          const IString& value) {
  const auto associations = associationsOf(layer);
  if (!associations) return false;
  if (value.isEmpty())
    associations->removeParameterByName(name);
  else
    associations->forceParameter(name, type, value);
  return true;
}

bool Appearance::forceAssociationMatrixProperty(int layer, const IString& name,
                                                const IString& value) {
  const auto associations = associationsOf(layer);
  // Here an empty value is stored and does not remove the parameter.
  if (associations) associations->forceParameter(name, Parameter::kAffineMatrix, value);
  return associations != nullptr;
}

void Appearance::clearAssociationProperties(int layer) {
  if (const auto associations = associationsOf(layer)) associations->removeAllParameters();
}

// Lights and shadows

Appearance::Links& Appearance::links() {
  if (!m_links) m_links = std::make_unique<Links>();
  return *m_links;
}

const Appearance::Links& Appearance::readLinks() const {
  static const Links& kNone = *new Links;  // appearances may outlive static objects
  return m_links ? *m_links : kNone;
}

bool Appearance::putLight(LightMap& lights, const IString& id, const Values& attributes) {
  // Null is turned away before lights[id], which would leave an empty entry behind. The same group
  // again changes nothing and gives false.
  if (!attributes || !replace(lights[id], attributes)) return false;
  markGroupsChanged();
  return true;
}

void Appearance::eraseLight(LightMap& lights, const IString& id) {
  const Values attributes = lookUp(lights, id);
  if (!lights.eraseMatching(id)) return;
  letGo(attributes.get());
  markGroupsChanged();
}

bool Appearance::addLight(const IString& id, const Values& attributes) {
  return putLight(links().lights, id, attributes);
}

void Appearance::removeLight(const IString& id) {
  if (m_links) eraseLight(m_links->lights, id);
}

Appearance::Values Appearance::getLight(const IString& id) const {
  return lookUp(getLightMap(), id);
}

const Appearance::LightMap& Appearance::getLightMap() const { return readLinks().lights; }

bool Appearance::addClipLight(const IString& id, const Values& attributes) {
  return putLight(links().clipLights, id, attributes);
}

void Appearance::removeClipLight(const IString& id) {
  if (m_links) eraseLight(m_links->clipLights, id);
}

Appearance::Values Appearance::getClipLight(const IString& id) const {
  return lookUp(getClipLightMap(), id);
}

const Appearance::LightMap& Appearance::getClipLightMap() const { return readLinks().clipLights; }

void Appearance::setClipLightMap(const LightMap& lights) {
  if (!m_links && lights.isEmpty()) return;
  // A copy first, since `lights` may be this appearance's own map. After the swap `before` has the
  // old entries: if {a: G, b: H} becomes {a: G}, letGo still finds G and keeps it, but gives up H.
  LightMap before = lights;
  before.swap(links().clipLights);
  for (const auto& entry : before) letGo(entry.second.get());
  holdAll();
}

void Appearance::addShadowing(const kr::Reference<ShadowReceiver>& receiver) {
  if (!receiver || !receiver->getShadowCaster()) return;
  // The light's id is the key, so a receiver already there for that light is replaced and let go.
  replace(links().shadowing[receiver->getShadowCaster()->getLightId()], receiver);
  markGroupsChanged();
}

void Appearance::removeShadowing(const kr::Reference<ShadowReceiver>& receiver) {
  if (!receiver || !receiver->getShadowCaster()) return;
  const IString& lightId = receiver->getShadowCaster()->getLightId();
  const kr::Reference<ShadowReceiver> held = getShadowing(lightId);
  // Another receiver may have taken this light's place; that one stays. Past this test m_links
  // can't be null, as the receiver was found in it.
  if (held != receiver) return;
  m_links->shadowing.eraseMatching(lightId);
  letGo(held.get());
  markGroupsChanged();
}

void Appearance::resetShadowing() {
  if (!hasShadowing()) return;
  // All receivers go at once, so there is no need for letGo to look for other places.
  for (const auto& entry : m_links->shadowing) entry.second->removeOwner(this);
  m_links->shadowing.clear();
  markGroupsChanged();
}

bool Appearance::hasShadowing() const { return !readLinks().shadowing.isEmpty(); }

kr::Reference<ShadowReceiver> Appearance::getShadowing(const IString& lightId) const {
  return lookUp(readLinks().shadowing, lightId);
}

kr::Reference<ShadowReceiver> Appearance::getEnvShadowing() const {
  // Gives the first match in map order. The caster is tested again in case a receiver has lost it
  // since it was added.
  for (const auto& [lightId, receiver] : readLinks().shadowing)
    if (receiver->getShadowCaster() && receiver->getShadowCaster()->isEnvLight()) return receiver;
  return nullptr;
}

}  // namespace krScene
