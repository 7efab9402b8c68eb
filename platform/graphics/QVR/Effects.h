#pragma once

#include "QVR/Geometry.h"
#include "QVR/States.h"
#include "QVR/Textures.h"

namespace QVR::Devices {

class ADrawContext;
class AShadower;
class EffectInstance;
class FragmentEffectData;
class GlBuffer;
class LightInstance;
class SchemeData;

enum EMemoryScope : int { kAllMemory = 0, kOwnMemory = 1 };

// Is told before values change that it has yet to use.
class ValueObserver {
 public:
  virtual ~ValueObserver() = default;
  virtual void ValuesAboutToChange() = 0;
};

// The values of an effect's parameters, by the parameter's index. The numbers lie in one array, as
// the device reads them: four floats for each value, sixteen for a matrix.
class ParameterValues {
 public:
  using InstanceList = _ArrayList<AutoPtr<EffectInstance>>;

  explicit ParameterValues(const AParameterSet& parameters);  // starts with their values
  ParameterValues(const ParameterValues&) = delete;
  ~ParameterValues();

  bool AsBool(int i) const { return AsFloat(i) != 0; }
  void AsBool(int i, bool value) { AsFloat(i, value); }
  int AsInt(int i) const { return int(AsFloat(i)); }
  void AsInt(int i, int value) { AsFloat(i, float(value)); }
  float AsFloat(int i) const { return Numbers(i)[0]; }
  void AsFloat(int i, float value) { SetNumbers(i, &value, 1); }
  vec2<float> AsFloat2(int i) const { return {Numbers(i)[0], Numbers(i)[1]}; }
  void AsFloat2(int i, const vec2<float>& value) { SetNumbers(i, &value.x, 2); }
  vec3<float> AsFloat3(int i) const { return {Numbers(i)[0], Numbers(i)[1], Numbers(i)[2]}; }
  void AsFloat3(int i, const vec3<float>& value) { SetNumbers(i, &value.x, 3); }
  vec4<float> AsFloat4(int i) const;
  void AsFloat4(int i, const vec4<float>& value) { SetNumbers(i, &value.x, 4); }
  mat4<float> AsMatrix(int i) const;
  void AsMatrix(int i, const mat4<float>& value) { SetNumbers(i, value.m, 16); }
  TextureInstance* AsTexture(int i) const;
  void AsTexture(int i, TextureInstance* texture);
  ASamplerState* AsSampler(int i) const;
  void AsSampler(int i, ASamplerState* sampler);
  KString* AsString(int i) const;
  void AsString(int i, const KString& text);

  int Count() const;
  bool HasValue(int i) const;
  void Copy(int i, const ParameterValues& from, int fromIndex);
  void Assign(int i, const AParameter& parameter);  // the value of a parameter of the same type
  InstanceList& Instances(int i);                   // of a list parameter; marks it changed
  const InstanceList& Instances(int i) const;
  bool IsDirty() const { return mDirty; }  // set by every change
  void IsDirty(bool dirty) { mDirty = dirty; }

  const std::vector<float>& Block() const { return mBlock; }
  unsigned Version() const { return mVersion; }
  void Observer(ValueObserver* observer) { mObserver = observer; }
  std::size_t SizeInMemory() const;

 private:
  struct Entry;
  const float* Numbers(int i) const;
  void SetNumbers(int i, const float* values, int n);
  void Change();  // to be called before the change

  std::vector<Entry> mEntries;
  std::vector<float> mBlock;
  bool mDirty = true;
  unsigned mVersion = 1;
  ValueObserver* mObserver = nullptr;
};

// How something is drawn. Per item the device calls Activate (when another effect was active),
// Update, GetPassCount, ActivatePass for each pass, PassesFinished, and Terminate when another
// effect follows.
class IRenderEffect : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(IRenderEffect, IBaseInterface, u"QVR.Devices.IRenderEffect")
  virtual int TextureCount() = 0;
  virtual int TextureIndex(int i) = 0;  // the parameter that holds texture i, or -1
  virtual AVertexFormat* RequiredVertexFormat(const EffectInstance* instance) = 0;
  virtual EffectInstance* NewInstance() = 0;
  virtual void Activate(ADrawContext& context, bool) = 0;
  virtual void Terminate() = 0;
  virtual void Update(ADrawContext& context, const EffectInstance& instance) = 0;
  virtual unsigned GetPassCount(ADrawContext& context) = 0;
  virtual void ActivatePass(ADrawContext& context, unsigned pass) = 0;
  virtual void PassesFinished(ADrawContext& context) = 0;
};

class ARenderEffect : public IRenderEffect {
 public:
  QVR_INTERFACE(ARenderEffect, IRenderEffect, u"QVR.Devices.ARenderEffect")
  explicit ARenderEffect(AVirtualDevice* device);
  ~ARenderEffect() override;

  UString* Name() const { return mName; }
  void Name(UString* name) { mName = name; }
  AParameterSet& Parameters() { return mParameters; }
  const AParameterSet& Parameters() const { return mParameters; }
  // The side of triangles that its shader leaves out, so that picking does, too. The front is that
  // of the geometry, also where a matrix mirrors it.
  ECullMode HiddenSide() const { return mHiddenSide; }
  void HiddenSide(ECullMode side) { mHiddenSide = side; }

  int TextureCount() override;
  int TextureIndex(int i) override;
  AVertexFormat* RequiredVertexFormat(const EffectInstance* instance) override;
  EffectInstance* NewInstance() override;
  void Activate(ADrawContext&, bool) override {}
  void Terminate() override {}
  void Update(ADrawContext&, const EffectInstance&) override {}
  unsigned GetPassCount(ADrawContext&) override { return 1; }
  void ActivatePass(ADrawContext&, unsigned) override {}
  void PassesFinished(ADrawContext&) override {}

 protected:
  int NextInstanceNumber() { return mInstances++; }
  AutoPtr<AVirtualDevice> mDevice;

 private:
  UString* mName = nullptr;
  AParameterSet mParameters;
  ECullMode mHiddenSide = kCullNone;
  int mInstances = 0;
  unsigned mOrdinal;  // the effects of the process, counted

 public:
  unsigned Ordinal() const { return mOrdinal; }
};

// An effect made of fragments, with one pass.
class AFragmentEffect : public ARenderEffect {
 public:
  QVR_INTERFACE(AFragmentEffect, ARenderEffect, u"QVR.Devices.AFragmentEffect")
  explicit AFragmentEffect(AVirtualDevice* device);
  ~AFragmentEffect() override;

  // `pixel` is a graph or one fragment, its output 0 the colour. `normal` and `gloss` are what
  // lights and environment take as normal and gloss. False without a pixel fragment.
  bool Initialize(AFragment* pixel, AFragment* normal, AFragment*, AFragment*, AFragment* gloss);
  AFragment* PixelShader() const { return mPixel; }
  AFragment* NormalShader() const { return mNormal; }

  AVertexFormat* RequiredVertexFormat(const EffectInstance* instance) override;
  void Update(ADrawContext& context, const EffectInstance& instance) override;
  void ActivatePass(ADrawContext& context, unsigned pass) override;

 private:
  AutoPtr<AFragment> mPixel, mNormal, mGloss;
  std::unique_ptr<FragmentEffectData> mData;
  const EffectInstance* mInstance = nullptr;  // of the last update
};

// Draws the layers of its instance one over the other.
class LayeredEffect : public ARenderEffect {
 public:
  QVR_INTERFACE(LayeredEffect, ARenderEffect, u"QVR.Devices.LayeredEffect")
  explicit LayeredEffect(AVirtualDevice* device);  // with one parameter: the list of layers

  EffectInstance* NewInstance() override;
  AVertexFormat* RequiredVertexFormat(const EffectInstance* instance) override;
  void Terminate() override;
  void Update(ADrawContext& context, const EffectInstance& instance) override;
  unsigned GetPassCount(ADrawContext& context) override;
  void ActivatePass(ADrawContext& context, unsigned pass) override;
  void PassesFinished(ADrawContext& context) override;

 protected:
  bool mKeepActive = false;

 private:
  struct Pass {
    EffectInstance* layer;
    int place;  // of the layer, from below
    unsigned pass;
  };
  void AddPasses(ADrawContext& context, const EffectInstance& instance);
  void Switch(ADrawContext& context, EffectInstance* layer);
  void RestoreStates(ADrawContext& context);

  EffectInstance* mActive = nullptr;
  int mLayerCount = 0, mActiveLayer = -1;
  bool mStatesPushed = false;
  std::vector<Pass> mPasses;
};

class EffectHashKey {
 public:
  EffectHashKey(UString* name, int) : mName(name) {}
  UString* Name() const { return mName; }

 private:
  UString* mName;
};

class EffectCache {
 public:
  explicit EffectCache(AVirtualDevice& device) : mDevice(device) {}
  ARenderEffect* Acquire(UString* name);  // made now if it is one of the library's; or null
  void Add(ARenderEffect* effect, bool);  // under its own name
  void Add(const EffectHashKey& key, ARenderEffect* effect);
  void Clear() { mEffects.clear(); }

 private:
  AVirtualDevice& mDevice;
  std::map<UString*, AutoPtr<ARenderEffect>> mEffects;
};

ARenderEffect* AcquireEffect(AVirtualDevice* device, UString* name);

// An effect with values.
class EffectInstance : public ARefCounted,
                       public IClone,
                       public IBaseInterface,
                       public AAttachable {
 public:
  QVR_INTERFACE(EffectInstance, IBaseInterface, u"QVR.Devices.EffectInstance")
  EffectInstance(ARenderEffect* effect, int number);
  ~EffectInstance() override;
  IClone* Clone() override;

  ARenderEffect* Effect() const { return mEffect; }
  ParameterValues& Values() { return mValues; }
  const ParameterValues& Values() const { return mValues; }
  UString* Name() const { return mName; }
  void Name(UString* name) { mName = name; }
  int Number() const { return mNumber; }

  // Makes the effect, which must be active, draw with these values.
  void Apply(ADrawContext& context) const { mEffect->Update(context, *this); }
  virtual int TextureCount();
  virtual TextureInstance* Texture(int i);
  virtual bool IsTransparent(const ADrawContext&, const vec4<float>*) const { return mTransparent; }
  void IsTransparent(bool transparent) { mTransparent = transparent; }
  virtual ECullMode HiddenSide() const { return mEffect->HiddenSide(); }
  virtual std::size_t SizeInMemory(EMemoryScope scope);
  std::uint64_t InstanceValue() const { return mInstanceValue; }  // never used twice
  IClone* EffectData() const { return mEffectData.get(); }
  void EffectData(IClone* data) { mEffectData.reset(data); }  // owned from now on

  GlBuffer& Block(AVirtualDevice& device) const;  // the values as the device reads them
  // 45 bits: instances that are best drawn one after the other have near keys.
  std::uint64_t SortKey();

 protected:
  void CopyTo(EffectInstance& copy) const;

 private:
  AutoPtr<ARenderEffect> mEffect;
  ParameterValues mValues;
  UString* mName = nullptr;
  int mNumber;
  bool mTransparent = false;
  std::uint64_t mInstanceValue;
  std::unique_ptr<IClone> mEffectData;
  mutable std::unique_ptr<GlBuffer> mBlock;
  mutable unsigned mBlockVersion = 0;
  std::uint64_t mSortKey = 0;
  unsigned mSortVersion = 0;
};

// Transparent when its first layer is, and hides the same side. Null layers are ignored.
class LayeredEffectInstance : public EffectInstance {
 public:
  QVR_INTERFACE(LayeredEffectInstance, EffectInstance, u"QVR.Devices.LayeredEffectInstance")
  using EffectInstance::EffectInstance;
  IClone* Clone() override;

  void AddLayer(EffectInstance* layer) { InsertLayer(LayerCount(), layer); }
  void InsertLayer(int position, EffectInstance* layer);
  int LayerCount() const { return Values().Instances(0).Count(); }
  EffectInstance* Layer(int i) const { return Values().Instances(0)[i]; }

  int TextureCount() override;
  TextureInstance* Texture(int i) override;
  using EffectInstance::IsTransparent;
  bool IsTransparent(const ADrawContext& context, const vec4<float>* data) const override;
  ECullMode HiddenSide() const override;
};

// One colour, with or without a texture.
class SolidEffectInstance : public EffectInstance {
 public:
  QVR_INTERFACE(SolidEffectInstance, EffectInstance, u"QVR.Devices.SolidEffectInstance")
  SolidEffectInstance(ARenderEffect* effect, int number);
  IClone* Clone() override;

  void Color(float red, float green, float blue);
  void Opacity(float opacity);  // below 1: transparent
  void Texture(TextureInstance* texture);
  void TextureAlphaFlag(bool on);  // the texture's alpha counts, and makes it transparent
  TextureInstance* Texture(int i) override { return EffectInstance::Texture(i); }

 private:
  void SetTransparent();
  int mColor, mTexture, mUseAlpha;  // parameter indices, -1: none
};

class BasicMaterialEffectInstance : public EffectInstance {
 public:
  QVR_INTERFACE(BasicMaterialEffectInstance, EffectInstance,
                u"QVR.Devices.BasicMaterialEffectInstance")
  using EffectInstance::EffectInstance;
  void SpecularColor(float red, float green, float blue) { mSpecularColor = {red, green, blue}; }
  void EnvironmentTexture(TextureInstance* texture) { mEnvironment = texture; }
  void ReflectionBlend(float blend) { mReflectionBlend = blend; }

 private:
  vec3<float> mSpecularColor;
  AutoPtr<TextureInstance> mEnvironment;
  float mReflectionBlend = 0;
};

// What lights a scene: a light or an environment, with its parameters.
class EnvironmentInstance : public ARefCounted,
                            public IClone,
                            public IBaseInterface,
                            public AAttachable {
 public:
  QVR_INTERFACE(EnvironmentInstance, IBaseInterface, u"QVR.Devices.EnvironmentInstance")
  EnvironmentInstance() = default;
  EnvironmentInstance(const EnvironmentInstance& other);  // with values of its own
  IClone* Clone() override { return new EnvironmentInstance(*this); }
  UString* Name() const { return mName; }
  void Name(UString* name) { mName = name; }
  virtual AParameterSet& Parameters() { return mParameters; }
  int Stamp() const { return mStamp; }  // only stored
  void Stamp(int stamp) { mStamp = stamp; }

 protected:
  AParameterSet mParameters;

 private:
  UString* mName = nullptr;
  int mStamp = 0;
};

enum ELightKind : int {
  kPointLightKind = 1,
  kSpotLightKind = 2,
  kDirectionalLightKind = 3,
  kOwnLightKind = 10,
};

class ALocaleStrategy;

class BasicLightProperties {
 public:
  int Kind() const { return mKind; }
  void Kind(int kind) { mKind = kind; }
  vec3<float> Color() const { return mColor; }
  void Color(const vec3<float>& color) { mColor = color; }
  vec3<float> AmbientColor() const { return mAmbientColor; }
  void AmbientColor(const vec3<float>& color) { mAmbientColor = color; }
  vec3<float> SpecularColor() const { return mSpecularColor; }
  void SpecularColor(const vec3<float>& color) { mSpecularColor = color; }
  vec3<float> Position() const { return mPosition; }
  void Position(const vec3<float>& position, ALocaleStrategy* = nullptr) { mPosition = position; }
  vec3<float> Direction() const { return mDirection; }
  void Direction(const vec3<float>& direction) { mDirection = direction; }
  vec3<float> Attenuation() const { return mAttenuation; }
  void Attenuation(const vec3<float>& attenuation) { mAttenuation = attenuation; }
  float Range() const { return mRange; }
  void Range(float range) { mRange = range; }
  vec2<float> SpotlightCone() const { return mCone; }  // full angles, in radians
  void SpotlightCone(const vec2<float>& cone) { mCone = cone; }
  mat4<float> ShadowMapTransform() const { return mShadowMapTransform; }
  void ShadowMapTransform(const mat4<float>& transform) { mShadowMapTransform = transform; }
  TextureInstance* ShadowMap() const { return mShadowMap; }
  void ShadowMap(TextureInstance* map) { mShadowMap = map; }

 private:
  int mKind = kOwnLightKind;
  vec3<float> mColor{1, 1, 1}, mAmbientColor, mSpecularColor{1, 1, 1}, mPosition;
  vec3<float> mDirection{0, 0, 1}, mAttenuation{100, 2, 0};
  float mRange = 1e30f;
  vec2<float> mCone;
  mat4<float> mShadowMapTransform;
  AutoPtr<TextureInstance> mShadowMap;
};

// Darkens a light by a fragment. Clones share the fragment and have values of their own.
class AShadower : public ARefCounted, public IClone {
 public:
  AFragment* ShaderFragment() const { return mFragment; }
  // The parameters start with the fragment's values; those of the same fragment stay.
  void ShaderFragment(AFragment* fragment);
  AParameterSet& Parameters(int) { return mParameters; }
  LightInstance* ParentLight() const { return mParentLight; }
  int Stamp() const { return mStamp; }  // only stored
  void Stamp(int stamp) { mStamp = stamp; }

 protected:
  AShadower() = default;
  AShadower(const AShadower& other);

 private:
  friend class LightInstance;
  AutoPtr<AFragment> mFragment;
  AParameterSet mParameters;
  LightInstance* mParentLight = nullptr;
  int mStamp = 0;
};

class ShadowMapShadower : public AShadower {
 public:
  IClone* Clone() override { return new ShadowMapShadower(*this); }
};

class LightInstance : public EnvironmentInstance {
 public:
  QVR_INTERFACE(LightInstance, EnvironmentInstance, u"QVR.Devices.LightInstance")
  explicit LightInstance(int kind, bool = false);
  LightInstance(const LightInstance& other);
  ~LightInstance() override;
  IClone* Clone() override { return new LightInstance(*this); }

  AFragment* ShaderFragment() const { return mFragment; }
  void ShaderFragment(AFragment* fragment);
  BasicLightProperties* LightProperties() { return &mProperties; }
  AShadower* Shadower() const { return mShadower; }
  void Shadower(AShadower* shadower);

  // The library's fragment for a light kind; null for the caller's own kind.
  static AFragment* CreateStandardLightFragment(int kind);

 private:
  AutoPtr<AFragment> mFragment;
  BasicLightProperties mProperties;
  AutoPtr<AShadower> mShadower;
};

// Light from an environment picture, by up to three shaders: "AmbientEnv", "SharpEnv" and, for
// "GlossyEnv" and "SpecularEnv", the specular one.
class IBLInstance : public EnvironmentInstance {
 public:
  QVR_INTERFACE(IBLInstance, EnvironmentInstance, u"QVR.Devices.IBLInstance")
  IClone* Clone() override { return new IBLInstance(*this); }
  AFragment* AmbientShader() const { return mShaders[0]; }
  void AmbientShader(AFragment* fragment) { mShaders[0] = fragment; }
  AFragment* SharpShader() const { return mShaders[1]; }
  void SharpShader(AFragment* fragment) { mShaders[1] = fragment; }
  AFragment* SpecularShader() const { return mShaders[2]; }
  void SpecularShader(AFragment* fragment) { mShaders[2] = fragment; }
  AParameterSet& Parameters() override;  // the inputs of the shaders

 private:
  AutoPtr<AFragment> mShaders[3];
};

// All that lights an object.
class GraphicScheme : public ARefCounted {
 public:
  GraphicScheme();
  ~GraphicScheme() override;
  void AddInstance(EnvironmentInstance* instance) { mInstances.emplace_back(instance); }
  void RemoveAll() { mInstances.clear(); }
  int InstanceCount() const { return int(mInstances.size()); }
  EnvironmentInstance* Instance(int i) const { return mInstances[i]; }
  bool EnvironmentShadow() const { return mEnvironmentShadow; }
  void EnvironmentShadow(bool on) { mEnvironmentShadow = on; }
  EnvironmentInstance* AmbientShader() const { return nullptr; }  // none of its own

  SchemeData& Data(AVirtualDevice& device);  // gathered for each world that is drawn

 private:
  std::vector<AutoPtr<EnvironmentInstance>> mInstances;
  bool mEnvironmentShadow = false;
  std::unique_ptr<SchemeData> mData;
};

// Something that can be drawn: a geometry and how it looks.
class IRenderItem : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(IRenderItem, IBaseInterface, u"QVR.Devices.IRenderItem")
  IRenderGeom* RenderGeometry() const { return mGeometry; }
  void RenderGeometry(IRenderGeom* geometry) { mGeometry = geometry; }
  EffectInstance* EffectInst() const { return mEffect; }
  void EffectInst(EffectInstance* instance) { mEffect = instance; }
  int ObjectID() const { return mObjectID; }
  void ObjectID(int id) { mObjectID = id; }
  virtual void Draw(ADrawContext& context, bool) = 0;

 private:
  AutoPtr<IRenderGeom> mGeometry;
  AutoPtr<EffectInstance> mEffect;
  int mObjectID = -1000;
};

class RenderItem : public IRenderItem {
 public:
  QVR_INTERFACE(RenderItem, IRenderItem, u"QVR.Devices.RenderItem")
  // Draws the geometry with all passes of the context's active effect instance.
  void Draw(ADrawContext& context, bool) override;
};

}  // namespace QVR::Devices
