// The light sets of QVR/Brixtel.h.
#include <cmath>
#include <cstring>

#include "QVR/SchemeLights.h"

namespace QVR::Brixtel {
namespace {

using Devices::BasicLightProperties;
using Devices::LightInstance;

zbq::Vec3f toVec3f(const vec3<float>& v) { return {v.x, v.y, v.z}; }

// Sets added through LightMap hang under this name, and those that translate makes under the next
// one. With two names an instance can carry both, and removing the added set brings the standard
// one back into use.
Objects::UString* setName() {
  static Objects::UString* const name = Objects::Intern(u"QVR.Brixtel.LightSet");
  return name;
}
Objects::UString* standardSetName() {
  static Objects::UString* const name = Objects::Intern(u"QVR.Brixtel.StandardLightSet");
  return name;
}
Objects::UString* attributesName() {
  static Objects::UString* const name = Objects::Intern(u"QVR.Brixtel.LightAttributes");
  return name;
}

// A light whose shader takes the standard properties of an instance.
class StandardLight : public BrixtelShaderInterface::ALight {
 public:
  // The kind is fixed for life, because the shader is chosen by it just once. A light that changes
  // its kind gets a new set from translate.
  explicit StandardLight(int kind) : m_kind(kind) {}
  BasicLightProperties properties;

 protected:
  // Creates the shader when there is no valid handle yet and writes all values from properties
  // each time. The owner has to fill in properties beforehand, as DoUpdate does. False means that
  // the shader couldn't be created and nothing was written.
  bool updateHandle() override {
    const bool directional = m_kind == Devices::kDirectionalLightKind;
    const bool spot = m_kind == Devices::kSpotLightKind;
    if (!hasValidHandle() &&
        !(directional ? createNewBrixShader("DirectionalLight", "QVRBrixtelShaders-3_0")
                      : createNewBrixShader(spot ? "krSpotLight" : "krPointLight", module())))
      return false;
    const vec2<float> cone = properties.SpotlightCone();  // full angles; the outer one first
    zbq::Edit shader(getActiveShader());
    shader->setUniform3f("color", toVec3f(properties.Color()));
    shader->setUniform3f("attenuationFactors", toVec3f(properties.Attenuation()));
    shader->setUniform1f("range", properties.Range());
    shader->setUniform1f("cosUmbra", std::cos(cone.x / 2));
    shader->setUniform1f("cosPenumbra", std::cos(cone.y / 2));
    zbq::Edit light(getLightHandle());
    light->setShader(getActiveShader());
    // A spot light goes in as a point light too; the shader and the cone parameter are what set it
    // apart.
    light->setType(directional ? zbq::Light::kDirectional : zbq::Light::kPoint);
    light->setParameter(zbq::Light::kRange, properties.Range());
    if (spot) light->setParameter(zbq::Light::kConeAngle, cone.y / 2);
    return true;
  }

 private:
  int m_kind;
};

// Turned so that -z looks along the direction.
zbq::Mat4f placement(const BasicLightProperties& properties) {
  const zbq::Vec3f forward = zbq::normalize(toVec3f(properties.Direction()));
  // The helper axis must not run along forward, or the cross product would be zero and could not
  // be normalized. For forward (0, 0, -1) it is (0, 1, 0), which gives x = (1, 0, 0) and y = (0,
  // 1, 0), so the light isn't turned at all.
  const zbq::Vec3f up = std::fabs(forward.z) > 0.9f ? zbq::Vec3f(0, 1, 0) : zbq::Vec3f(0, 0, 1);
  // The second product needs no normalizing, since x and forward are unit vectors at right angles.
  const zbq::Vec3f x = zbq::normalize(zbq::cross(forward, up)), y = zbq::cross(x, forward);
  const vec3<float> p = properties.Position();
  // The rows are the three axes and then the position, as row vectors need it.
  return {{x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, -forward.x, -forward.y, -forward.z, 0, p.x, p.y, p.z,
           1}};
}

class StandardLightSet : public ALightSet {
 public:
  StandardLightSet(zbq::Device* device, int kind)
      : ALightSet(device), kind(kind), m_light(new StandardLight(kind)) {
    // From here on the set's list owns the light, and m_light is only a shortcut to it.
    Add(m_light);
  }
  const int kind;

 protected:
  bool DoUpdate(Devices::EnvironmentInstance& instance, const LightTranslationOptions&,
                const LightAttributes*) override {
    // The cast needs a LightInstance, which is what lightsOf passes on. The properties are only
    // copied here; the upload follows when ALightSet::Update updates its lights.
    m_light->properties = *static_cast<LightInstance&>(instance).LightProperties();
    zbq::Edit(Root())->setTransform(placement(m_light->properties));
    return true;  // uploading what is there already changes nothing
  }
  void DoUpdateAttributes(const LightAttributes* attributes) override {
    if (attributes) attributes->ApplyAttributes(m_light->getLightHandle());
  }

 private:
  StandardLight* m_light;  // the set's
};

// The set that was added for the instance, else one after its kind, else null.
ALightSet* translate(LightInstance& instance) {
  if (ALightSet* set = BrixtelToolkit::GetLightMap().Find(&instance)) return set;
  const int kind = instance.LightProperties()->Kind();
  // Lights of other kinds give null, and lightsOf leaves them out.
  if (kind != Devices::kPointLightKind && kind != Devices::kSpotLightKind &&
      kind != Devices::kDirectionalLightKind)
    return nullptr;
  auto* set = static_cast<StandardLightSet*>(instance.GetAttachmentVoidData(standardSetName()));
  // The set is used again while the kind stays the same, so its root stays the same too and
  // lightsOf finds the list of groups unchanged.
  if (!set || set->kind != kind) {
    zbq::Device device;
    set = new StandardLightSet(&device, kind);
    // The attachment keeps the set alive, so the plain pointer returned is good for as long as it
    // stays on the instance.
    instance.AddRefCountedAttachment(standardSetName(), set);
  }
  return set;
}

// What was last read from a scheme, and the round in which that happened.
struct SchemeEntry {
  std::shared_ptr<const zbq::LightGroups> groups;
  unsigned update = 0;
};
// The keys serve only for finding entries and are never followed, so an entry may outlast its
// scheme.
std::unordered_map<const Devices::GraphicScheme*, SchemeEntry> sSchemes;
unsigned sUpdate = 0;

}  // namespace

// Lights that a picture still holds stay: other ones, though equal, would start it anew.
void startLightUpdate() {
  // An entry goes when the round now ending didn't ask for it and nobody but this map holds its
  // groups. This has to run before the number goes up, as sUpdate still names the round that ends.
  std::erase_if(sSchemes, [](const auto& entry) {
    return entry.second.update != sUpdate && entry.second.groups.use_count() <= 1;
  });
  ++sUpdate;
}

// The reference points into the map. Adding other schemes doesn't move it, but the next
// startLightUpdate may remove the entry, so copy the pointer to keep it longer.
const std::shared_ptr<const zbq::LightGroups>& lightsOf(Devices::GraphicScheme* scheme) {
  static const std::shared_ptr<const zbq::LightGroups> none;
  if (!scheme) return none;
  SchemeEntry& entry = sSchemes[scheme];
  // Many nodes can share a scheme, and its lights are read just once a round. The groups are
  // checked as well because a fresh entry starts at 0, which is also the number before the first
  // round.
  if (entry.groups && entry.update == sUpdate) return entry.groups;
  entry.update = sUpdate;
  zbq::LightGroups groups;
  for (int i = 0; i < scheme->InstanceCount(); ++i) {
    auto* instance = dynamic_cast<LightInstance*>(scheme->Instance(i));
    ALightSet* set = instance ? translate(*instance) : nullptr;
    if (!set) continue;
    set->Update(
        *instance, {},
        static_cast<const LightAttributes*>(instance->GetAttachmentVoidData(attributesName())));
    groups.push_back(set->Root());
  }
  // The pointer changes only when the list of groups does, since UpdateLooks compares pointers to
  // find changes. The old list isn't altered, so whoever holds it can go on reading it.
  if (!entry.groups || groups != *entry.groups)
    entry.groups = std::make_shared<const zbq::LightGroups>(std::move(groups));
  return entry.groups;
}

void LightAttributes::ApplyAttributes(const zbq::LightHandle& light) const {
  zbq::Edit edit(light);
  edit->setParameter(zbq::Light::kSize, Radius);
  edit->setParameter(zbq::Light::kSunAngle, SunAngle);
  // A float holds whole numbers exactly up to 16777216; larger tags may be rounded.
  edit->setParameter(zbq::Light::kTag, static_cast<float>(Tag));
  edit->setParameter(zbq::Light::kCastShadows, CastsShadows);
}

ALightSet::ALightSet(zbq::Device* device)
    : m_root(device ? device->createGroup() : zbq::GroupHandle()) {}

ALightSet::ALightSet(const ALightSet& other) : ARefCounted(other) { *this = other; }

ALightSet& ALightSet::operator=(const ALightSet& other) {
  // Without this, assigning a set to itself would replace its group with an empty one before the
  // transform is read.
  if (this == &other) return *this;
  m_lights = other.m_lights;
  // The lights are shared with the other set, but the group is a new one, so that moving one set
  // doesn't move the other.
  m_root = other.m_root.valid() ? zbq::Device().createGroup() : zbq::GroupHandle();
  zbq::Edit root(m_root);
  if (other.m_root.valid()) root->setTransform(other.m_root->transform());
  for (const auto& light : m_lights) root->add(light->getLightHandle());
  return *this;
}

void ALightSet::Add(BrixtelShaderInterface::ALight* light) {
  if (!light) return;
  // The list takes over the plain pointer, so the caller must not delete the light.
  m_lights.emplace_back(light);
  zbq::Edit(m_root)->add(light->getLightHandle());
}

// The attributes come second: the first update creates the light, and sets skip attributes that
// they have seen.
bool ALightSet::Update(Devices::EnvironmentInstance& instance,
                       const LightTranslationOptions& options, const LightAttributes* attributes) {
  const bool changed = DoUpdate(instance, options, attributes);
  DoUpdateAttributes(attributes);
  // A light without a valid handle is updated even when nothing has changed, so one that couldn't
  // be created is tried again in each update.
  for (const auto& light : m_lights)
    if (changed || !light->hasValidHandle()) light->update();
  return changed;
}

void LightMap::Add(LightInstance* instance, ALightSet* set) {
  // The map keeps no table of its own: the set hangs on the instance and is released along with
  // it. Adding another set replaces the first.
  if (instance && set) instance->AddRefCountedAttachment(setName(), set);
}
void LightMap::Remove(LightInstance* instance) {
  if (instance) instance->RemoveAttachment(setName());
}
ALightSet* LightMap::Find(LightInstance* instance) const {
  return instance ? static_cast<ALightSet*>(instance->GetAttachmentVoidData(setName())) : nullptr;
}

void Attributes::SetLightAttributes(Devices::EnvironmentInstance* instance,
                                    const LightAttributes* attributes) {
  if (!instance) return;
  // The instance gets a copy, so later changes to the caller's object have no effect until this is
  // called again.
  if (attributes)
    instance->AddRefCountedAttachment(attributesName(), new LightAttributes(*attributes));
  else
    instance->RemoveAttachment(attributesName());
}

}  // namespace QVR::Brixtel
