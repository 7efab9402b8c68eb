// The sampler states of QVR/Textures.h.
#include "QVR/Devices.h"

namespace QVR::Devices {

ASamplerState::ASamplerState(AVirtualDevice*, ETextureFilter filter, ETextureAddress address) {
  mSettings.filter = filter;
  for (int& axis : mSettings.address) axis = address;
}
ASamplerState::~ASamplerState() = default;

SamplerStateCache::SamplerStateCache() {
  const struct {
    const char16_t* name;
    ETextureFilter filter;
    ETextureAddress address;
    float border;
  } named[] = {
      {u"PointClamp", kFilterNearest, kAddressClamp, 0},
      {u"PointWrap", kFilterNearest, kAddressRepeat, 0},
      {u"LinearClamp", kFilterLinear, kAddressClamp, 0},
      {u"LinearWrap", kFilterLinear, kAddressRepeat, 0},
      {u"PointBorderWhite", kFilterNearest, kAddressBorder, 1},
      {u"LinearBorderWhite", kFilterLinear, kAddressBorder, 1},
  };
  for (const auto& entry : named) {
    auto* state = new ASamplerState(nullptr, entry.filter, entry.address);
    state->BorderColor({entry.border, entry.border, entry.border, entry.border});
    state->Name(Intern(entry.name));
    mStates.emplace_back(state);
  }
}

ASamplerState* SamplerStateCache::Acquire(UString* name) const {
  for (const auto& state : mStates)
    if (name && state->Name() == name) return state;
  return nullptr;
}

ASamplerState* SamplerStateCache::Acquire(ASamplerState* state) {
  if (!state) return nullptr;
  for (const auto& known : mStates)
    if (known->TheSettings() == state->TheSettings()) return known;
  auto* shared = new ASamplerState;  // the caller may go on changing his own
  *shared = *state;
  return mStates.emplace_back(shared);
}

ASamplerState* AcquireSamplerState(AVirtualDevice* device, UString* name) {
  return device ? device->Caches()->SamplerStates()->Acquire(name) : nullptr;
}

ASamplerState* AcquireSamplerState(AVirtualDevice* device, ASamplerState* state) {
  return device ? device->Caches()->SamplerStates()->Acquire(state) : nullptr;
}

ASamplerState* AcquireSamplerState(AVirtualDevice* device, ETextureFilter filter,
                                   ETextureAddress address) {
  const AutoPtr<ASamplerState> state(new ASamplerState(device, filter, address));
  return AcquireSamplerState(device, state);
}

}  // namespace QVR::Devices
