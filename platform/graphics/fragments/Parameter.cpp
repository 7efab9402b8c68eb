// AParameter and AParameterSet of QVR/Fragments.h.
#include "QVR/Devices.h"
#include "QVR/Scene.h"
#include "platform/graphics/fragments/Edits.h"

namespace QVR::Devices {

class ParameterValue : public ARefCounted {
 public:
  ParameterValue() = default;
  ParameterValue(const ParameterValue& other)
      : ARefCounted(),
        isSet(other.isSet),
        elements(other.elements),
        object(other.object),
        pointer(other.pointer),
        text(other.ownText ? nullptr : other.text),
        texts(other.texts),
        cameras(other.cameras) {
    std::copy_n(other.numbers, 16, numbers);
    if (other.ownText) text = (ownText = std::make_unique<KString>(*other.ownText)).get();
  }

  bool isSet = false;
  float numbers[16] = {};
  std::vector<float> elements;  // of an array
  AutoPtr<ARefCounted> object;  // what keeps `pointer` alive
  void* pointer = nullptr;      // as the class that the parameter's type stands for
  KString* text = nullptr;
  std::unique_ptr<KString> ownText;
  StringList texts;
  std::vector<AutoPtr<IRenderCamera>> cameras;
};

const int AParameter::msRealType[34] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  9,  11,
                                        12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23,
                                        24, 25, 26, 27, 28, 29, 30, 31, 32, 33};

AParameter::AParameter(UString* name, UString* semantic, EType type, bool notSharable,
                       unsigned count)
    : mName(name),
      mFirstName(name),
      mSemantic(semantic),
      mType(type),
      mCount(count),
      mNotSharable(notSharable),
      mValue(new ParameterValue) {}

AParameter::AParameter(const AParameter& other)
    : ARefCounted(),
      AAttachable(other),
      mName(other.mName),
      mFirstName(other.mFirstName),
      mSemantic(other.mSemantic),
      mType(other.mType),
      mCount(other.mCount),
      mNotSharable(other.mNotSharable),
      mVarying(other.mVarying),
      mStructName(other.mStructName),
      mValue(new ParameterValue(*other.mValue)) {}

AParameter::~AParameter() = default;

// An input that gets another name no longer is the one that it shared its value with.
void AParameter::Name(UString* name) {
  if (name == mName) return;
  if (mValue->RefCount() > 1) mValue = new ParameterValue(*mValue);
  if (!mFirstName) mFirstName = name;
  mName = name;
  countEdit();
}

void AParameter::Semantic(UString* semantic) {
  if (semantic == mSemantic) return;
  mSemantic = semantic;
  countEdit();
}

void AParameter::StructName(const char* name) { mStructName = name ? name : ""; }

void AParameter::IsNotSharableParam(bool notSharable) {
  if (notSharable == mNotSharable) return;
  if (mValue->RefCount() > 1) mValue = new ParameterValue(*mValue);
  mNotSharable = notSharable;
  countEdit();
}

bool AParameter::IsSet() const { return mValue->isSet; }

void AParameter::Unset() {
  ParameterValue& value = *mValue;
  value.isSet = false;
  std::fill_n(value.numbers, 16, 0.0f);
  value.elements.clear();
  value.object = nullptr;
  value.pointer = nullptr;
  value.text = nullptr;
  value.ownText.reset();
  value.texts.Clear();
  value.cameras.clear();
}

ParameterValue& AParameter::Change() {
  mValue->isSet = true;
  return *mValue;
}

void AParameter::SetNumbers(const float* values, int n) {
  ParameterValue& value = Change();
  std::copy_n(values, n, value.numbers);
  std::fill(value.numbers + n, value.numbers + 16, 0.0f);
}

void AParameter::SetElements(const float* values, int width, int n) {
  Change().elements.assign(values, values + std::size_t(width) * std::max(n, 0));
}

const float* AParameter::Numbers() const {
  return mValue->elements.empty() ? mValue->numbers : mValue->elements.data();
}

int AParameter::NumberCount() const {
  return mValue->elements.empty() ? 16 : int(mValue->elements.size());
}

mat4<float> AParameter::AsMatrix() const {
  mat4<float> matrix;
  if (IsSet()) std::copy_n(Numbers(), 16, matrix.m);
  return matrix;
}

namespace {
template <class T>
void setObject(ParameterValue& value, T* object) {
  value.object = object;
  value.pointer = object;
}
}  // namespace

TextureInstance* AParameter::AsTexture() const {
  return static_cast<TextureInstance*>(IsTextureType(mType) ? mValue->pointer : nullptr);
}
void AParameter::AsTexture(TextureInstance* value) {
  if (IsTextureType(mType)) setObject(Change(), value);
}

ASamplerState* AParameter::AsSampler() const {
  return static_cast<ASamplerState*>(mType == kSampler ? mValue->pointer : nullptr);
}
void AParameter::AsSampler(ASamplerState* value) {
  if (mType == kSampler) setObject(Change(), value);
}

ATarget* AParameter::AsTarget() const {
  return static_cast<ATarget*>(mType == kTarget ? mValue->pointer : nullptr);
}
void AParameter::AsTarget(IBaseRaster* value) {
  if (mType == kTarget) setObject(Change(), dynamic_cast<ATarget*>(value));
}

IRenderCamera* AParameter::AsCamera() const {
  return static_cast<IRenderCamera*>(mType == kCamera ? mValue->pointer : nullptr);
}
void AParameter::AsCamera(IRenderCamera* value) {
  if (mType == kCamera) setObject(Change(), value);
}

IWorld* AParameter::AsWorld() const {
  return static_cast<IWorld*>(mType == kWorld ? mValue->pointer : nullptr);
}
void AParameter::AsWorld(IWorld* value) {
  if (mType == kWorld) setObject(Change(), value);
}

ARenderer* AParameter::AsRenderer() const {
  return static_cast<ARenderer*>(mType == kRenderer ? mValue->pointer : nullptr);
}
void AParameter::AsRenderer(ARenderer* value) {
  if (mType == kRenderer) setObject(Change(), value);
}

AFragment* AParameter::AsFragment() const {
  return static_cast<AFragment*>(mType == kFragment ? mValue->pointer : nullptr);
}
void AParameter::AsFragment(AFragment* value) {
  if (mType == kFragment) setObject(Change(), value);
}

void* AParameter::AsPointer() const { return mType == kPointer ? mValue->pointer : nullptr; }
void AParameter::AsPointer(void* value) {
  if (mType != kPointer) return;
  Change().object = nullptr;
  mValue->pointer = value;
}

ARefCounted* AParameter::AsObject() const { return mValue->object; }
void AParameter::AsObject(ARefCounted* value) {
  if (mType == kPointer) setObject(Change(), value);
}

KString* AParameter::AsString() const { return mValue->text; }
void AParameter::AsString(KString* value) {
  ParameterValue& own = Change();
  if (own.ownText.get() != value) own.ownText.reset();
  own.text = value;
}
void AParameter::AsString(const KString& text) {
  ParameterValue& value = Change();
  value.ownText = std::make_unique<KString>(text);
  value.text = value.ownText.get();
}

const StringList& AParameter::AsStringArray() const { return mValue->texts; }
void AParameter::AsStringArray(const StringList& value) { Change().texts = value; }

void AParameter::SetAt(int i, IRenderCamera* camera) {
  if (i < 0 || i >= 1024) return;
  auto& cameras = Change().cameras;
  if (i >= int(cameras.size())) cameras.resize(i + 1);
  cameras[i] = camera;
}
IRenderCamera* AParameter::CameraAt(int i) const {
  return i >= 0 && i < int(mValue->cameras.size()) ? mValue->cameras[i].Get() : nullptr;
}

void AParameter::ShareValue(ParameterValue* value) { mValue = value; }

int AParameterSet::Find(UString* name) const {
  for (int i = 0; i < Count(); ++i)
    if (mParameters[i]->Name() == name) return i;
  return -1;
}

AParameter* AParameterSet::Get(UString* name) const {
  const int i = Find(name);
  return i < 0 ? nullptr : mParameters[i].Get();
}

void AParameterSet::Reset() {
  for (const auto& parameter : mParameters) parameter->Unset();
}

}  // namespace QVR::Devices
