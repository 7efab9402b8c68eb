// The instances of QVR/Effects.h: an effect or a light with values of its own.
#include "platform/graphics/device/SchemeData.h"

namespace QVR::Devices {

// The number comes from an atomic counter, since instances may be made on several threads, and
// starts at 1. A clone goes through here too and gets a number of its own.
EffectInstance::EffectInstance(ARenderEffect* effect, int number)
    : mEffect(effect), mValues(effect->Parameters()), mNumber(number) {
  static std::atomic<std::uint64_t> sLast{0};
  mInstanceValue = ++sLast;
}
EffectInstance::~EffectInstance() = default;

void EffectInstance::CopyTo(EffectInstance& copy) const {
  // Values are matched by position, and only as many as both have, in case the two instances
  // differ in their parameters.
  for (int i = 0; i < std::min(mValues.Count(), copy.mValues.Count()); ++i)
    copy.mValues.Copy(i, mValues, i);
  copy.mName = mName;
  copy.mTransparent = mTransparent;
  // The copy gets its own effect data. If there is none here, the copy keeps what it was made
  // with.
  if (mEffectData) copy.mEffectData.reset(mEffectData->Clone());
}

IClone* EffectInstance::Clone() {
  // The effect makes the copy, so it has the class that belongs to the effect. If it makes none,
  // null is passed on.
  EffectInstance* copy = mEffect->NewInstance();
  if (copy) CopyTo(*copy);
  return copy;
}

int EffectInstance::TextureCount() { return mEffect->TextureCount(); }

TextureInstance* EffectInstance::Texture(int i) {
  const int parameter = mEffect->TextureIndex(i);
  return parameter < 0 ? nullptr : mValues.AsTexture(parameter);
}

std::size_t EffectInstance::SizeInMemory(EMemoryScope scope) {
  return scope == kAllMemory || scope == kOwnMemory ? sizeof *this + mValues.SizeInMemory() : 0;
}

// Keeps one buffer for the values. It is made anew for another device, and otherwise written only
// when the version of the values has moved, so each change of a value must move it. The size is
// that of the first filling, since Write can't enlarge it.
GlBuffer& EffectInstance::Block(AVirtualDevice& device) const {
  const std::vector<float>& values = mValues.Block();
  const std::size_t size = values.size() * sizeof(float);
  if (!mBlock || !mBlock->BelongsTo(device))
    mBlock = std::make_unique<GlBuffer>(device, size, values.data(), true);
  else if (mBlockVersion != mValues.Version())
    mBlock->Write(values.data(), size);
  mBlockVersion = mValues.Version();
  return *mBlock;
}

namespace {
// Equal for the same texture, and in each run of a program, unlike its address: where surfaces
// touch, the order of drawing shows. Folders may be temporary ones with other names each time.
std::uint64_t looseNumberOf(const IBaseRaster& raster) {
  std::u16string_view name = raster.Name() ? raster.Name()->String() : u"";
  // Without a slash, find_last_of gives npos, and npos + 1 wraps to 0, so the whole name stays.
  name.remove_prefix(name.find_last_of(u'/') + 1);
  // Size and format tell apart textures with the same name or none. Two may still get the same
  // number, which only affects the order of drawing.
  return std::hash<std::u16string_view>()(name) + raster.Width() * 31 + raster.Height() * 17 +
         raster.Format();
}
}  // namespace

// Sorting by this key puts instances of one effect together, and within them those with the same
// first texture. Bits 32 to 44 hold the effect, 20 to 31 the texture and 0 to 19 the instance:
// effect 3, texture 0xABC and instance 5 give 0x3ABC00005. The key is kept until the version of
// the values changes. Parts are cut to their bits, so equal keys don't mean equal instances.
std::uint64_t EffectInstance::SortKey() {
  if (mSortVersion == mValues.Version()) return mSortKey;
  TextureInstance* texture = TextureCount() > 0 ? Texture(0) : nullptr;
  const IBaseRaster* const raster = texture ? texture->TheTexture() : nullptr;
  const std::uint64_t textures = raster ? looseNumberOf(*raster) & 0xFFF : 0;
  mSortKey = (mEffect->Ordinal() & 0x1FFFull) << 32 | textures << 20 | (mInstanceValue & 0xFFFFF);
  mSortVersion = mValues.Version();
  return mSortKey;
}

IClone* LayeredEffectInstance::Clone() { return EffectInstance::Clone(); }

void LayeredEffectInstance::InsertLayer(int position, EffectInstance* layer) {
  // Layers are kept as instances in value 0, so CopyTo takes them along. A position outside the
  // range goes to the nearer end: -1 to the bottom, 99 to the top.
  if (layer) Values().Instances(0).Insert(std::clamp(position, 0, LayerCount()), layer);
}

int LayeredEffectInstance::TextureCount() {
  int count = 0;
  for (int i = 0; i < LayerCount(); ++i) count += Layer(i)->TextureCount();
  return count;
}

// Numbers the textures through all layers from the bottom up. With two in the first layer and
// three in the second, 3 is the second layer's texture 1. Negative numbers and those past the end
// give null.
TextureInstance* LayeredEffectInstance::Texture(int i) {
  for (int k = 0; k < LayerCount() && i >= 0; ++k) {
    const int count = Layer(k)->TextureCount();
    if (i < count) return Layer(k)->Texture(i);
    i -= count;
  }
  return nullptr;
}

// The bottom layer decides, since the others are drawn over what it leaves. Without layers the
// effect counts as opaque.
bool LayeredEffectInstance::IsTransparent(const ADrawContext& context,
                                          const vec4<float>* data) const {
  return LayerCount() > 0 && Layer(0)->IsTransparent(context, data);
}

ECullMode LayeredEffectInstance::HiddenSide() const {
  return LayerCount() > 0 ? Layer(0)->HiddenSide() : kCullNone;
}

// The places are looked up once by name. An effect that lacks one of these parameters gives a
// negative place, which the setters check before they write.
SolidEffectInstance::SolidEffectInstance(ARenderEffect* effect, int number)
    : EffectInstance(effect, number),
      mColor(effect->Parameters().Find(Intern(u"color"))),
      mTexture(effect->Parameters().Find(Intern(u"map"))),
      mUseAlpha(effect->Parameters().Find(Intern(u"useAlpha"))) {}

IClone* SolidEffectInstance::Clone() { return EffectInstance::Clone(); }

void SolidEffectInstance::Color(float red, float green, float blue) {
  // Alpha is read back and kept, as only Opacity changes it.
  if (mColor >= 0) Values().AsFloat4(mColor, {red, green, blue, Values().AsFloat4(mColor).w});
}

void SolidEffectInstance::Opacity(float opacity) {
  if (mColor < 0) return;
  vec4<float> color = Values().AsFloat4(mColor);
  color.w = opacity;
  Values().AsFloat4(mColor, color);
  // Must follow the write, because it reads the colour from the values. An opacity of 1 makes the
  // instance opaque again unless the alpha of the texture is in use.
  SetTransparent();
}

void SolidEffectInstance::Texture(TextureInstance* texture) {
  if (mTexture >= 0) Values().AsTexture(mTexture, texture);
}

void SolidEffectInstance::TextureAlphaFlag(bool on) {
  if (mUseAlpha >= 0) Values().AsBool(mUseAlpha, on);
  SetTransparent();
}

void SolidEffectInstance::SetTransparent() {
  EffectInstance::IsTransparent(Values().AsFloat4(mColor).w < 1 ||
                                (mUseAlpha >= 0 && Values().AsBool(mUseAlpha)));
}

namespace {
// One parameter for each input, in the same place.
void copyInputs(AFragment* fragment, AParameterSet& set) {
  // The parameters are copies, so setting a value here leaves the fragment and its other users as
  // they were. A null fragment leaves the set empty.
  set = {};
  for (int i = 0; fragment && i < fragment->InputCount(); ++i)
    set.Add(new AParameter(*fragment->Input(i)));
}

AParameterSet copyOf(const AParameterSet& set) {
  AParameterSet copy;
  // Copies each parameter, so that a clone's values can change apart from the original's.
  for (int i = 0; i < set.Count(); ++i) copy.Add(new AParameter(*set.At(i)));
  return copy;
}
}  // namespace

void AShadower::ShaderFragment(AFragment* fragment) {
  // Setting the same fragment again must not reset the values, which copyInputs would do.
  if (fragment == mFragment) return;
  mFragment = fragment;
  copyInputs(fragment, mParameters);
}

// The copy starts with a reference count of its own and is not tied to the light of the original,
// as mParentLight is left out.
AShadower::AShadower(const AShadower& other)
    : ARefCounted(),
      IClone(),
      mFragment(other.mFragment),
      mParameters(copyOf(other.mParameters)),
      mStamp(other.mStamp) {}

EnvironmentInstance::EnvironmentInstance(const EnvironmentInstance& other)
    : ARefCounted(),
      IClone(),
      IBaseInterface(),
      AAttachable(other),
      mParameters(copyOf(other.mParameters)),
      mName(other.mName),
      mStamp(other.mStamp) {}

LightInstance::LightInstance(int kind, bool) {
  mProperties.Kind(kind);
  if (AFragment* fragment = CreateStandardLightFragment(kind)) ShaderFragment(fragment);
}

// The fragment is taken over directly: ShaderFragment would replace the copied parameters with the
// fragment's defaults. The shadower stays with the original.
LightInstance::LightInstance(const LightInstance& other)
    : EnvironmentInstance(other), mFragment(other.mFragment), mProperties(other.mProperties) {}

LightInstance::~LightInstance() {
  // The shadower can outlive the light, so its pointer back is cleared, but only if it hasn't
  // passed to another light since.
  if (mShadower && mShadower->mParentLight == this) mShadower->mParentLight = nullptr;
}

void LightInstance::ShaderFragment(AFragment* fragment) {
  if (fragment == mFragment) return;
  mFragment = fragment;
  copyInputs(fragment, mParameters);
}

void LightInstance::Shadower(AShadower* shadower) {
  // The old shadower is let go first. In this order, setting the same one again ends with the link
  // in place.
  if (mShadower && mShadower->mParentLight == this) mShadower->mParentLight = nullptr;
  mShadower = shadower;
  if (shadower) shadower->mParentLight = this;
}

AFragment* LightInstance::CreateStandardLightFragment(int kind) {
  const char16_t* name = kind == kDirectionalLightKind ? u"standardDirectionalLight"
                         : kind == kPointLightKind     ? u"standardPointLight"
                         : kind == kSpotLightKind      ? u"standardSpotLight"
                                                       : nullptr;
  return name ? ObjModel::Factory().CreateAs<AFragment>(Intern(name)) : nullptr;
}

AParameterSet& IBLInstance::Parameters() {
  // Built anew on each call from the shaders that are set. Unlike copyInputs, this adds the inputs
  // themselves, so a value set here reaches the fragment.
  mParameters = {};
  for (const auto& shader : mShaders)
    for (int i = 0; shader && i < shader->InputCount(); ++i) mParameters.Add(shader->Input(i));
  return mParameters;
}

GraphicScheme::GraphicScheme() = default;
GraphicScheme::~GraphicScheme() = default;

SchemeData& GraphicScheme::Data(AVirtualDevice& device) {
  if (!mData) mData = std::make_unique<SchemeData>();
  const DeviceData& state = device.Data();
  // Outside a frame the lights are gathered on every call. Within one, they are gathered again
  // only when the device's stamp has moved, so a change of the scheme shows only after that.
  if (state.mFrameDepth == 0 || mData->mStamp != state.mSchemeStamp) mData->Gather(*this, device);
  mData->mStamp = state.mSchemeStamp;
  return *mData;
}

}  // namespace QVR::Devices
