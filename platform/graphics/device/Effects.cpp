// The effects of QVR/Effects.h: what is compiled once and shared by all instances.
#include "platform/graphics/device/SchemeData.h"
#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/library/Library.h"

namespace QVR::Devices {

ARenderEffect::ARenderEffect(AVirtualDevice* device) : mDevice(device) {
  static std::atomic<unsigned> sCount{0};
  mOrdinal = sCount++;
}
ARenderEffect::~ARenderEffect() = default;

int ARenderEffect::TextureCount() {
  int count = 0;
  for (int i = 0; i < mParameters.Count(); ++i)
    count += AParameter::IsTextureType(mParameters.At(i)->Type());
  return count;
}

int ARenderEffect::TextureIndex(int i) {
  for (int k = 0; k < mParameters.Count(); ++k)
    if (AParameter::IsTextureType(mParameters.At(k)->Type()) && i-- == 0) return k;
  return -1;
}

AVertexFormat* ARenderEffect::RequiredVertexFormat(const EffectInstance*) {
  return mDevice ? mDevice->Caches()->Formats()->Acquire(kVertexPosition) : nullptr;
}

EffectInstance* ARenderEffect::NewInstance() {
  return new EffectInstance(this, NextInstanceNumber());
}

// The programs of an effect, one for each kind of scheme, and others for clear things.
class FragmentEffectData {
 public:
  EffectShape shape;
  struct Variant {
    std::uint64_t scheme;
    bool isCollecting;
    GlProgram* program;
  };
  std::vector<Variant> variants;
  int generation = 0;  // of the device that linked them
};

AFragmentEffect::AFragmentEffect(AVirtualDevice* device)
    : ARenderEffect(device), mData(std::make_unique<FragmentEffectData>()) {}
AFragmentEffect::~AFragmentEffect() = default;

bool AFragmentEffect::Initialize(AFragment* pixel, AFragment* normal, AFragment*, AFragment*,
                                 AFragment* gloss) {
  if (!pixel) return false;
  mPixel = pixel;
  if (pixel->FragmentType() != kGraphFragment && !pixel->Graph()) {  // holds on to what feeds it
    auto* graph = new FragmentGraph;
    graph->AddGraph(pixel->Output(0), false);
    mPixel = graph;
  }
  mNormal = normal;
  mGloss = gloss;
  mData->shape = EffectShape::of(mPixel, mNormal, mGloss);
  for (const auto& parameter : mData->shape.parameters)
    Parameters().Add(new AParameter(*parameter.input));
  for (UString* name : mData->shape.vertexValues)
    Parameters().Add(new AParameter(name, nullptr, AParameter::kNone, false, 0));
  return true;
}

AVertexFormat* AFragmentEffect::RequiredVertexFormat(const EffectInstance*) {
  static const struct {
    UString* name;
    unsigned bit;
  } needs[] = {{Intern(u"Nm"), kVertexNormal},      {Intern(u"Nw"), kVertexNormal},
               {Intern(u"U0"), kVertexCoordinates}, {Intern(u"Tw"), kVertexCoordinates},
               {Intern(u"Bw"), kVertexCoordinates}, {Intern(u"Tm"), kVertexCoordinates},
               {Intern(u"Bm"), kVertexCoordinates}, {Intern(u"U1"), kVertexCoordinates2},
               {Intern(u"C_4F"), kVertexColor}};
  unsigned bits = kVertexPosition;
  for (UString* name : mData->shape.vertexValues)
    for (const auto& need : needs)
      if (need.name == name) bits |= need.bit;
  return mDevice ? mDevice->Caches()->Formats()->Acquire(bits) : nullptr;
}

void AFragmentEffect::Update(ADrawContext&, const EffectInstance& instance) {
  mInstance = &instance;
}

namespace {

// Hands a system value to its uniform.
class UniformTarget : public IParameterActivationTarget {
 public:
  void SetNumbers(AParameter* parameter, const float* values, int n) override {
    float all[16] = {};
    std::copy_n(values, std::min(n, 16), all);
    switch (parameter->Type()) {
      case AParameter::kFloat:
        glUniform1fv(mLocation, 1, all);
        break;
      case AParameter::kFloat2:
        glUniform2fv(mLocation, 1, all);
        break;
      case AParameter::kFloat3:
        glUniform3fv(mLocation, 1, all);
        break;
      case AParameter::kFloat4:
        glUniform4fv(mLocation, 1, all);
        break;
      case AParameter::kMatrix:
      case AParameter::kAffineMatrix:
        glUniformMatrix4fv(mLocation, 1, GL_FALSE, all);
        break;
      default:
        break;
    }
  }
  void SetSampler(AParameter*, ASamplerState* sampler) override { mSampler = sampler; }
  void SetTexture(AParameter*, IBaseRaster* raster, bool linearize) override {
    mRaster = raster;
    mLinearize = linearize;
  }

  int mLocation = -1;
  AutoPtr<ASamplerState> mSampler;
  AutoPtr<IBaseRaster> mRaster;
  bool mLinearize = false;
};

void ask(ADrawContext& context, AParameter& parameter, UniformTarget& target,
         EParameterActivationGroup group) {
  const auto found = Sys::ShaderParameters().find(parameter.Semantic());
  if (found == Sys::ShaderParameters().end() || !found->second.mFunction) return;
  if (found->second.mGroup == group || group == 0)
    found->second.mFunction(&context, &parameter, nullptr, 0, &target);
}

GLenum samplingTarget(AParameter::EType type) {
  return type == AParameter::kTextureCube ? GL_TEXTURE_CUBE_MAP
         : type == AParameter::kTexture3D ? GL_TEXTURE_3D
                                          : GL_TEXTURE_2D;
}

void bindTexture(DeviceData& data, int unit, AParameter::EType type, IBaseRaster* raster,
                 ASamplerState* sampler, bool linearize) {
  static const ASamplerState::Settings standard;
  GlTexture* texture = raster ? raster->SamplingTexture(data.mDevice) : nullptr;
  if (texture && texture->Target() != samplingTarget(type)) texture = nullptr;
  if (!texture) texture = &data.BlackTexture(samplingTarget(type));
  data.BindTexture(unit, texture,
                   data.Sampler(sampler ? sampler->TheSettings() : standard, linearize));
}

void bindTextures(ADrawContext& context, DeviceData& data, const Program& program,
                  const ParameterValues& values, const SchemeData* scheme) {
  for (int unit = 0; unit < int(program.textures.size()); ++unit) {
    const auto& [origin, texture, sampler, type] = program.textures[unit];
    if (origin == Program::kOfSystem) {
      UniformTarget target;
      ask(context, *program.systemTextures[texture], target, EParameterActivationGroup(0));
      bindTexture(data, unit, type, target.mRaster, target.mSampler, target.mLinearize);
      continue;
    }
    const bool ofScheme = origin == Program::kOfScheme;
    TextureInstance* instance = texture < 0 ? nullptr
                                : ofScheme  ? scheme->Texture(texture)
                                            : values.AsTexture(texture);
    ASamplerState* state = sampler < 0 ? nullptr
                           : ofScheme  ? scheme->Sampler(sampler)
                                       : values.AsSampler(sampler);
    if (!state && instance) state = instance->Sampler();
    bindTexture(data, unit, type, instance ? instance->TheTexture() : nullptr, state,
                instance && instance->LinearizeSRGB());
  }
}

void writeObjectValues(ADrawContext& context, DeviceData& data, GlProgram& program) {
  static const mat4<float> identity;
  const mat4<float>& world =
      context.WorldMatrix() ? context.WorldMatrix()->mMatrix.mMatrix : identity;
  glUniformMatrix4fv(Program::kWorldLocation, 1, GL_FALSE, world.m);
  if (program.usesInverse) {
    const mat4<float> back = inverse(world);
    glUniformMatrix4fv(Program::kWorldInverseLocation, 1, GL_FALSE, back.m);
  }
  if (program.usesObjectID) {
    const unsigned id = context.ActiveItem() ? unsigned(context.ActiveItem()->ObjectID()) : 0;
    glUniform4f(Program::kObjectIDLocation, (id & 255) / 255.0f, (id >> 8 & 255) / 255.0f,
                (id >> 16 & 255) / 255.0f, (id >> 24) / 255.0f);
  }
  UniformTarget target;
  const auto& values = program.program.systemValues;
  const bool isNewPass = std::exchange(program.systemPass, data.mPass) != data.mPass;
  for (int i = 0; i < int(values.size()); ++i) {
    target.mLocation = Program::kFirstSystemLocation + i;
    if (isNewPass) ask(context, *values[i], target, kEachPass);
    ask(context, *values[i], target, kEachObject);
  }
}

}  // namespace

void AFragmentEffect::ActivatePass(ADrawContext& context, unsigned) {
  if (!mInstance || !mDevice || !mDevice->IsOpen()) return;
  DeviceData& data = mDevice->Data();
  data.Use();
  static const SchemeShape noScheme = [] {
    SchemeShape shape;
    shape.finish();
    return shape;
  }();
  GraphicScheme* scheme =
      context.LocalGraphicScheme() ? context.LocalGraphicScheme() : context.GlobalGraphicScheme();
  SchemeData* lights = scheme ? &scheme->Data(*mDevice) : nullptr;
  const SchemeShape& shape = lights ? lights->Shape() : noScheme;
  if (mData->generation != mDevice->StateGeneration()) mData->variants.clear();
  mData->generation = mDevice->StateGeneration();
  const bool isCollecting = data.mClearSurfaces.IsCollecting();
  auto variant = std::ranges::find_if(mData->variants, [&](const auto& known) {
    return known.scheme == shape.key && known.isCollecting == isCollecting;
  });
  if (variant == mData->variants.end()) {
    const Program program = compile(mData->shape, shape);
    GlProgram* const linked =
        data.Link(isCollecting ? ClearSurfaces::Collecting(program) : program);
    if (isCollecting && !linked && data.Link(program)) data.mClearSurfaces.GiveUp();
    variant = mData->variants.insert(variant, {shape.key, isCollecting, linked});
  }
  data.mActiveProgram = variant->program;
  if (!variant->program) return;  // reported when it was linked
  GlProgram& program = *variant->program;
  data.UseProgram(program);
  data.UpdatePass(context);
  data.BindValues(*mInstance);
  if (program.program.usesScheme && lights) data.BindBlock(1, lights->Block());
  bindTextures(context, data, program.program, mInstance->Values(), lights);
  writeObjectValues(context, data, program);
}

LayeredEffect::LayeredEffect(AVirtualDevice* device) : ARenderEffect(device) {
  Parameters().Add(
      new AParameter(Intern(u"Layers"), nullptr, AParameter::kEffectInstances, false, 0));
}

EffectInstance* LayeredEffect::NewInstance() {
  return new LayeredEffectInstance(this, NextInstanceNumber());
}

AVertexFormat* LayeredEffect::RequiredVertexFormat(const EffectInstance* instance) {
  const AutoPtr<AVertexFormat> all(
      mDevice ? mDevice->Caches()->Formats()->Acquire(kVertexPosition)->Clone() : nullptr);
  if (!all) return nullptr;
  if (instance)
    for (const auto& layer : instance->Values().Instances(0)) {
      const AVertexFormat* needed = layer->Effect()->RequiredVertexFormat(layer);
      for (int i = 0; needed && i < needed->Count(); ++i)
        if (all->Find(needed->At(i).key) < 0) all->Add(needed->At(i));
    }
  return mDevice->Caches()->Formats()->Acquire(all);
}

void LayeredEffect::Switch(ADrawContext& context, EffectInstance* layer) {
  if (!mActive || mActive->Effect() != layer->Effect()) {
    if (mActive) mActive->Effect()->Terminate();
    layer->Effect()->Activate(context, true);
  }
  mActive = layer;
  layer->Apply(context);
}

void LayeredEffect::Update(ADrawContext& context, const EffectInstance& instance) {
  mLayerCount = 0;
  mPasses.clear();
  AddPasses(context, instance);
}

// The layers of a layer that has this effect too count as layers of the whole.
void LayeredEffect::AddPasses(ADrawContext& context, const EffectInstance& instance) {
  for (EffectInstance* layer : instance.Values().Instances(0)) {
    if (layer->Effect() == this) {
      AddPasses(context, *layer);
      continue;
    }
    Switch(context, layer);
    const unsigned passes = layer->Effect()->GetPassCount(context);
    for (unsigned pass = 0; pass < passes; ++pass) mPasses.push_back({layer, mLayerCount, pass});
    ++mLayerCount;
  }
}

unsigned LayeredEffect::GetPassCount(ADrawContext&) { return unsigned(mPasses.size()); }

// The second layer and those above it lie over what is there already.
void LayeredEffect::ActivatePass(ADrawContext& context, unsigned pass) {
  if (pass >= mPasses.size()) return;
  const auto [layer, place, layerPass] = mPasses[pass];
  if (place != mActiveLayer && mActiveLayer >= 0) mActive->Effect()->PassesFinished(context);
  mActiveLayer = place;
  if (place > 0 && !mStatesPushed) {
    static UString* const over = Intern(u"BlendMultOver");
    mStatesPushed = true;
    mDevice->PushBlendState();
    mDevice->PushDepthStencilState();
    RenderStateCache& states = *mDevice->Caches()->RenderStates();
    mDevice->BlendState(static_cast<ABlendState*>(states.Acquire(over)));
    DepthStencilValues depth = mDevice->DepthStencilState()->Values();
    depth.depthWriteEnable = false;
    mDevice->DepthStencilState(states.Acquire(depth));
  }
  Switch(context, layer);
  mActive->Effect()->ActivatePass(context, layerPass);
}

void LayeredEffect::RestoreStates(ADrawContext&) {
  if (!std::exchange(mStatesPushed, false)) return;
  mDevice->PopBlendState();
  mDevice->PopDepthStencilState();
}

void LayeredEffect::PassesFinished(ADrawContext& context) {
  if (mActive) mActive->Effect()->PassesFinished(context);
  mActiveLayer = -1;
  RestoreStates(context);
}

void LayeredEffect::Terminate() {
  if (mActive) mActive->Effect()->Terminate();
  mActive = nullptr;
  mPasses.clear();
  mActiveLayer = -1;
}

ARenderEffect* EffectCache::Acquire(UString* name) {
  if (const auto found = mEffects.find(name); found != mEffects.end()) return found->second;
  ARenderEffect* made = mDevice.IsOpen() ? makeEffect(mDevice, name) : nullptr;
  if (!made) return nullptr;
  made->Name(name);
  return mEffects[name] = made;
}

void EffectCache::Add(ARenderEffect* effect, bool) {
  if (effect) Add({effect->Name(), 0}, effect);
}

void EffectCache::Add(const EffectHashKey& key, ARenderEffect* effect) {
  if (effect && key.Name() && mDevice.IsOpen()) mEffects[key.Name()] = effect;
}

ARenderEffect* AcquireEffect(AVirtualDevice* device, UString* name) {
  return device ? device->Caches()->Effects()->Acquire(name) : nullptr;
}

}  // namespace QVR::Devices
