#include "drawbridge/effects/Clips.h"

#include "drawbridge/effects/MaterialValues.h"
#include "drawbridge/effects/TwoPassTransparencyEffect.h"

namespace krDrawBridge {
namespace {

bool has(const EffectInstance& effect, UString* name) {
  return effect.Effect()->Parameters().Find(name) >= 0;
}

vec3<double> valueOf(const EffectInstance& layer, UString* name) {
  const vec3<float> value = layer.Values().AsFloat3(layer.Effect()->Parameters().Find(name));
  return {value.x, value.y, value.z};
}

}  // namespace

const ClipNames& clipNames(int number) {
  static const std::vector<ClipNames> sNames = [] {
    std::vector<ClipNames> names;
    for (int i = 0; i < channel::kMaxClips; ++i) {
      const auto name = [&](const char16_t* text) { return intern(withTwoDigits(text, i)); };
      names.push_back({name(u"clipPosition"), name(u"clipDirection"), name(u"clipAxisMajor"),
                       name(u"clipAxisMinor")});
    }
    return names;
  }();
  return sNames[number];
}

EffectInstance* clippedLayer(EffectInstance* effect) {
  if (const auto* layers = queryAs<LayeredEffectInstance>(effect))
    return layers->LayerCount() > 0 ? clippedLayer(layers->Layer(0)) : nullptr;
  if (const auto* passes = queryAs<TwoPassTransparencyEffectInstance>(effect))
    return passes->LayerCount() > 0 ? clippedLayer(passes->Layer(passes->LayerCount() - 1))
                                    : nullptr;
  return effect;
}

int countClips(const EffectInstance& layer) {
  int count = 0;
  while (count < channel::kMaxClips && has(layer, clipNames(count).position)) ++count;
  return count;
}

bool isClipBox(const EffectInstance& layer, int number) {
  return has(layer, clipNames(number).axisMajor);
}

std::vector<QVR::Devices::Cut> ClipCuts::Of(const IRenderItem& item) const {
  std::vector<QVR::Devices::Cut> cuts;
  const EffectInstance* const layer = clippedLayer(item.EffectInst());
  for (int i = 0, count = layer ? countClips(*layer) : 0; i < count; ++i) {
    const ClipNames& names = clipNames(i);
    const vec3<double> position = valueOf(*layer, names.position);
    QVR::Devices::Cut& cut = cuts.emplace_back();
    const auto addPlane = [&](UString* normalName) {
      const vec3<double> normal = normalize(valueOf(*layer, normalName));
      cut.push_back({normal.x, normal.y, normal.z, -dot(normal, position)});
    };
    addPlane(names.direction);
    if (!isClipBox(*layer, i)) continue;
    addPlane(names.axisMajor);
    addPlane(names.axisMinor);
  }
  return cuts;
}

}  // namespace krDrawBridge
