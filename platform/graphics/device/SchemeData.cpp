#include "platform/graphics/device/SchemeData.h"

#include <cstring>

#include "platform/graphics/fragments/Inputs.h"

namespace QVR::Devices {
namespace {

// In the block, the groups follow the lights, and the values the groups.
int groupsStart(const SchemeShape& shape) { return 4 * SchemeShape::kLightSlots * shape.room; }
int valuesStart(const SchemeShape& shape) { return groupsStart(shape) + 4 * shape.room; }

// A light whose fragment reads more than every light has can't share a loop with others.
bool hasOwnValues(AFragment& fragment) {
  for (int i = 0; i < fragment.InputCount(); ++i) {
    const InParameter& input = *fragment.Input(i);
    if (!input.Connection() && originOf(input) == Origin::kParameter && lightSlotOf(input) < 0)
      return true;
  }
  return false;
}

AParameter* at(AParameterSet& set, int i, UString* name) {
  return i < set.Count() && set.At(i)->Name() == name ? set.At(i) : set.Get(name);
}

}  // namespace

void SchemeData::Gather(const GraphicScheme& scheme, AVirtualDevice& device) {
  if (Changed(scheme)) Rebuild();
  WriteLights();
  WriteValues();
  const std::size_t size = mBlock.size() * sizeof(float);
  if (!mBuffer || mBuffer->Size() != size || !mBuffer->BelongsTo(device))
    mBuffer = std::make_unique<GlBuffer>(device, size, mBlock.data(), true);
  else
    mBuffer->Write(mBlock.data(), size);
}

bool SchemeData::Changed(const GraphicScheme& scheme) {
  thread_local std::vector<Light> sLights;
  sLights.clear();
  AFragment* environment[3] = {};
  for (int i = 0; i < scheme.InstanceCount(); ++i) {
    if (auto* light = dynamic_cast<LightInstance*>(scheme.Instance(i))) {
      // Each shadow takes a texture, of which drivers have few, so further lamps throw none.
      const bool throwsShadow = light->Shadower() && i < SchemeShape::kLights;
      if (i >= SchemeShape::kManyLights)
        Objects::reportErrorOnce(u"Of the lights on an object only the first 256 are drawn");
      else if (light->ShaderFragment())
        sLights.push_back({light, i, light->ShaderFragment(),
                           throwsShadow ? light->Shadower()->ShaderFragment() : nullptr});
    } else if (auto* ibl = dynamic_cast<IBLInstance*>(scheme.Instance(i))) {
      environment[0] = ibl->AmbientShader();
      environment[1] = ibl->SharpShader();
      environment[2] = ibl->SpecularShader();
    }
  }
  if (mEdits == graphEdits() && sLights == mFound &&
      std::equal(environment, environment + 3, mEnvironment))
    return false;
  mFound = sLights;
  std::copy_n(environment, 3, mEnvironment);
  return true;
}

// Lights of one kind lie together: first the kinds of one light, then the others, both in the order
// of their names. So equal schemes give equal texts whatever the order of their lights.
void SchemeData::Rebuild() {
  mShape = {};
  if (mFound.size() > SchemeShape::kLights) mShape.room = SchemeShape::kManyLights;
  mLights.clear();
  mGroups.clear();
  for (int i = 0; i < 3; ++i) mShape.environment[i] = mEnvironment[i];
  struct Kind {
    std::u16string name;
    std::uint64_t key;
    bool sharable;
    std::vector<Light> lights;
  };
  std::vector<Kind> kinds;
  for (const Light& light : mFound) {
    const bool isFirst = light.number == 0;
    const bool sharable = !isFirst && !light.shadower && !hasOwnValues(*light.fragment);
    const std::uint64_t key = structureKey(light.fragment);
    auto same = kinds.end();
    if (sharable)
      same = std::find_if(kinds.begin(), kinds.end(),
                          [&](const Kind& kind) { return kind.sharable && kind.key == key; });
    if (same != kinds.end()) {
      same->lights.push_back(light);
      continue;
    }
    KString name = isFirst ? KString(u"") : KString(light.fragment->Name());
    if (light.shadower) name = name + u"|" + light.shadower->Name();
    kinds.push_back({name.String(), key, sharable, {light}});
  }
  std::stable_sort(kinds.begin(), kinds.end(), [](const Kind& a, const Kind& b) {
    const auto place = [](const Kind& kind) {
      return std::tuple(kind.lights[0].number != 0, kind.lights.size() > 1,
                        std::u16string_view(kind.name));
    };
    return place(a) < place(b);
  });
  mShape.hasFirst = !kinds.empty() && kinds[0].lights[0].number == 0;
  for (const Kind& kind : kinds) {
    mShape.kinds.push_back(
        {kind.lights[0].fragment, kind.lights[0].shadower, kind.lights.size() == 1});
    mGroups.push_back({int(mLights.size()), int(kind.lights.size()), 0, 0});
    mLights.insert(mLights.end(), kind.lights.begin(), kind.lights.end());
  }
  mShape.finish();
  mTextures.assign(mShape.values.size(), nullptr);
  mSamplers.assign(mShape.values.size(), nullptr);
  mBlock.assign(valuesStart(mShape) + 4 * std::max(mShape.slots, 1), 0);
  if (!mGroups.empty())
    std::memcpy(&mBlock[groupsStart(mShape)], mGroups.data(), mGroups.size() * sizeof mGroups[0]);
  mEdits = graphEdits();
}

void SchemeData::WriteLights() {
  float* slots = mBlock.data();
  for (const Light& entry : mLights) {
    const BasicLightProperties& light = *entry.light->LightProperties();
    const auto put = [&](int slot, const vec3<float>& value) {
      std::copy_n(&value.x, 3, slots + 4 * slot);
    };
    put(SchemeShape::kColor, light.Color());
    put(SchemeShape::kSpecularColor, light.SpecularColor());
    put(SchemeShape::kPosition, light.Position());
    put(SchemeShape::kDirection, light.Direction());
    put(SchemeShape::kAttenuation, light.Attenuation());
    const vec2<float> cone = light.SpotlightCone();
    put(SchemeShape::kCone, {std::cos(cone.x / 2), std::cos(cone.y / 2), 0});
    const mat4<float> shadow = light.ShadowMapTransform();
    std::copy_n(shadow.m, 16, slots + 4 * SchemeShape::kShadowMatrix);
    slots[4 * SchemeShape::kNumber] = float(entry.number);
    slots += 4 * SchemeShape::kLightSlots;
  }
}

AParameter* SchemeData::ValueOf(const SchemeShape::Value& value) const {
  if (value.owner < 3) return value.parameter;
  LightInstance& light = *mLights[mGroups[(value.owner - 3) / 2].x].light;
  const bool isLight = (value.owner - 3) % 2 == 0;
  AParameterSet& set = isLight ? light.Parameters() : light.Shadower()->Parameters(0);
  return at(set, value.input, value.parameter->Name());
}

void SchemeData::WriteValues() {
  float* const slots = mBlock.data() + valuesStart(mShape);
  for (std::size_t i = 0; i < mShape.values.size(); ++i) {
    const SchemeShape::Value& value = mShape.values[i];
    if (value.input < 0) {
      mTextures[i] =
          mLights[mGroups[(value.owner - 3) / 2].x].light->LightProperties()->ShadowMap();
      continue;
    }
    const AParameter* parameter = ValueOf(value);
    if (!parameter) parameter = value.parameter;
    mTextures[i] = parameter->AsTexture();
    mSamplers[i] = parameter->AsSampler();
    writeSlots(*parameter, slots + 4 * value.slot);
  }
}

}  // namespace QVR::Devices
