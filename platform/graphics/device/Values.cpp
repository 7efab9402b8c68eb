// ParameterValues of QVR/Effects.h: from parameters to the uniforms of a program.
#include "platform/graphics/fragments/Program.h"

namespace QVR::Devices {

struct ParameterValues::Entry {
  AParameter::EType type;
  int slot, slots;
  bool isObjectID;
  bool isSet = false;
  AutoPtr<ARefCounted> object{};  // a texture or a sampler
  std::unique_ptr<KString> text{};
  std::unique_ptr<InstanceList> instances{};
};

ParameterValues::ParameterValues(const AParameterSet& parameters) {
  static UString* const objectID = Intern(u"objectID");
  int slot = 0;
  for (int i = 0; i < parameters.Count(); ++i) {
    const AParameter& parameter = *parameters.At(i);
    Entry& entry = mEntries.emplace_back(Entry{.type = parameter.Type(),
                                               .slot = slot,
                                               .slots = slotCount(parameter),
                                               .isObjectID = parameter.Name() == objectID});
    if (entry.type == AParameter::kEffectInstances)
      entry.instances = std::make_unique<InstanceList>();
    slot += entry.slots;
  }
  mBlock.resize(4 * std::size_t(slot));
  for (int i = 0; i < parameters.Count(); ++i) Assign(i, *parameters.At(i));
}

ParameterValues::~ParameterValues() = default;

void ParameterValues::Change() {
  if (ValueObserver* observer = std::exchange(mObserver, nullptr)) observer->ValuesAboutToChange();
  mDirty = true;
  ++mVersion;
}

int ParameterValues::Count() const { return int(mEntries.size()); }

void ParameterValues::Assign(int i, const AParameter& parameter) {
  Change();
  Entry& entry = mEntries[i];
  if (entry.slots == slotCount(parameter)) writeSlots(parameter, mBlock.data() + 4 * entry.slot);
  if (!parameter.IsSet()) return;
  if (AParameter::IsTextureType(entry.type)) entry.object = parameter.AsTexture();
  if (entry.type == AParameter::kSampler) entry.object = parameter.AsSampler();
  if (parameter.AsString()) entry.text = std::make_unique<KString>(*parameter.AsString());
  entry.isSet = true;
}

const float* ParameterValues::Numbers(int i) const {
  static const float none[4] = {};
  return mEntries[i].slots ? &mBlock[4 * std::size_t(mEntries[i].slot)] : none;
}

void ParameterValues::SetNumbers(int i, const float* values, int n) {
  Entry& entry = mEntries[i];
  if (!entry.isObjectID) Change();  // programs take that from the item that is drawn
  entry.isSet = true;
  std::copy_n(values, std::min(n, 4 * entry.slots), mBlock.data() + 4 * entry.slot);
}

vec4<float> ParameterValues::AsFloat4(int i) const {
  const float* n = Numbers(i);
  return {n[0], n[1], n[2], n[3]};
}

mat4<float> ParameterValues::AsMatrix(int i) const {
  mat4<float> matrix;
  if (mEntries[i].slots >= 4) std::copy_n(Numbers(i), 16, matrix.m);
  return matrix;
}

TextureInstance* ParameterValues::AsTexture(int i) const {
  const Entry& entry = mEntries[i];
  return AParameter::IsTextureType(entry.type) ? static_cast<TextureInstance*>(entry.object.Get())
                                               : nullptr;
}
void ParameterValues::AsTexture(int i, TextureInstance* texture) {
  Entry& entry = mEntries[i];
  if (!AParameter::IsTextureType(entry.type)) return;
  Change();
  entry.object = texture;
  entry.isSet = texture;
}

ASamplerState* ParameterValues::AsSampler(int i) const {
  const Entry& entry = mEntries[i];
  return entry.type == AParameter::kSampler ? static_cast<ASamplerState*>(entry.object.Get())
                                            : nullptr;
}
void ParameterValues::AsSampler(int i, ASamplerState* sampler) {
  Entry& entry = mEntries[i];
  if (entry.type != AParameter::kSampler) return;
  Change();
  entry.object = sampler;
  entry.isSet = sampler;
}

KString* ParameterValues::AsString(int i) const { return mEntries[i].text.get(); }
void ParameterValues::AsString(int i, const KString& text) {
  Change();
  mEntries[i].text = std::make_unique<KString>(text);
  mEntries[i].isSet = true;
}

bool ParameterValues::HasValue(int i) const {
  return mEntries[i].isSet || (mEntries[i].instances && mEntries[i].instances->Count() > 0);
}

void ParameterValues::Copy(int i, const ParameterValues& from, int fromIndex) {
  Entry& to = mEntries[i];
  const Entry& source = from.mEntries[fromIndex];
  if (AParameter::msRealType[to.type] != AParameter::msRealType[source.type]) return;
  Change();
  std::copy_n(from.mBlock.data() + 4 * source.slot, 4 * std::min(to.slots, source.slots),
              mBlock.data() + 4 * to.slot);
  to.object = source.object;
  to.text = source.text ? std::make_unique<KString>(*source.text) : nullptr;
  if (to.instances && source.instances) *to.instances = *source.instances;
  to.isSet = source.isSet;
}

ParameterValues::InstanceList& ParameterValues::Instances(int i) {
  Change();
  return *mEntries[i].instances;
}
const ParameterValues::InstanceList& ParameterValues::Instances(int i) const {
  return *mEntries[i].instances;
}

std::size_t ParameterValues::SizeInMemory() const {
  return mEntries.size() * sizeof(Entry) + mBlock.size() * sizeof(float);
}

}  // namespace QVR::Devices
