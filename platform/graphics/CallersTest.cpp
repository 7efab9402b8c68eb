/*
 * Drives the graphics layer the way its callers do, from fragments and textures up to devices,
 * frames and picking. Functions get their device, context or graph from outside, change it and
 * hand the result back; the derived classes override the layer's virtual methods and pass on to
 * the base what they don't treat themselves. What the functions share lies in the layer: the
 * object factory, the caches, the interned names and the statics of Sys and ObjModel. Objects are
 * often found there by name, so one has to be registered before another function asks for it.
 */
#include <unordered_set>

#include "QVR/Scripts.h"
#include "QVR/Text.h"

// What the libraries above call, class by class as they write it. This only has to compile and
// link: whoever changes a header leaves this file as it is.
namespace QVR::Callers {

using namespace Graphics;

// Values of the system into values of this layer, and back.
void convertValues(const double (&affine)[12], SharedMatrix& shared, ADevMatrix& device,
                   mat4<float>& matrix, SBox3& box, vec3<float>& point) {
  // Widens rows of three to rows of four. Element 4 comes from affine[3] and element 14 from
  // affine[11], while 3, 7 and 11 become 0 and 15 becomes 1. The last three numbers of affine thus
  // land in elements 12 to 14.
  for (int i = 0; i < 16; ++i) {
    matrix.m[i] = i % 4 == 3 ? float(i == 15) : float(affine[i / 4 * 3 + i % 4]);
    device.mMatrix.m[i] = shared.mMatrix.mMatrix.m[i] = matrix.m[i];
  }
  // The same bounds go to all three axes: a point of {1, 2, 3} gives a box from 1 to 5 on each.
  box.mMin[0] = box.mMin[1] = box.mMin[2] = point.x;
  box.mMax[0] = box.mMax[1] = box.mMax[2] = point.y + point.z;
  box.mRadius = -1;
  const KString text(u"text");
  UString* const interned = Intern(text.String());
  KString copy(interned);
  copy = interned->String();
}

// Fragments by name, selectors, splicing and printing.
AFragment* createSelector(UString* name, AParameter::EType type, const char* structName,
                          const KString& prefix, int count, UString* keyword) {
  ClassFactory& factory = ObjModel::Factory();
  // The prototype is built on the first call for a name. Later calls go straight to Create, so
  // their type, prefix, count and keyword have no effect; another layout needs another name.
  if (!factory.Find(name)) {
    auto* made = new ShadeFragment(0);
    made->Name(name);
    made->KindNumber(20);
    made->AddKeyword(keyword);
    made->Description(u"passes one of its inputs through");
    made->FragmentType(EFragmentType(2));
    auto* output = new OutParameter(made, name, type, 0);
    // structName is read for type 1 alone, so it doesn't matter for the others.
    if (type == 1) output->StructName(structName);
    made->AddOutput(output);
    // The index is added ahead of the choices. A count of 3 makes four inputs: the index, called
    // by the prefix and "8selectionIndex", then three that share the output's name and type.
    auto* index = new InParameter(made, Intern((prefix + u"8selectionIndex").String()),
                                  AParameter::EType(3), 0);
    index->AsInt(0);
    made->AddInput(index);
    for (int i = 0; i < count; ++i) made->AddInput(new InParameter(made, name, type, 0));
    factory.AddObject(made);
  }
  // The factory also holds objects that aren't fragments, such as agents. For one of those the
  // cast gives null, which the caller has to expect.
  return dynamic_cast<AFragment*>(factory.Create(name));
}

// Puts a fragment in front of an input: what fed the input now feeds newInput, and newOutput feeds
// the input. The source is fetched before Disconnect, since the input no longer knows it
// afterwards.
void interceptInput(InParameter* input, InParameter* newInput, OutParameter* newOutput) {
  if (OutParameter* source = input->Connection()) {
    FragmentGraph::Disconnect(input);
    FragmentGraph::Connect(source, newInput);
  } else {
    // Without a connection there is no source to pass on, so newInput takes over the input's name
    // instead.
    newInput->Name(input->Name());
  }
  FragmentGraph::Connect(newOutput, input);
}

// The counterpart for an output: everything it fed is fed by newOutput afterwards. The inputs are
// listed before Disconnect, because the connections are the only way to find them. The list isn't
// emptied first, so inputs that the caller left in it are connected too.
void interceptOutput(OutParameter* output, OutParameter* newOutput, ParameterList& inputs) {
  for (int i = 0; i < output->ConnectionCount(); ++i) inputs.Add(output->Connection(i));
  FragmentGraph::Disconnect(output);
  for (AParameter* input : inputs)
    FragmentGraph::Connect(newOutput, static_cast<InParameter*>(input));
}

// Appends the fragments of one type, also those in graphs within the graph. The order is depth
// first: what a nested graph holds comes before the fragment that follows it.
void collectFragments(FragmentGraph* graph, EFragmentType type, ListOfRawFragments& list) {
  for (int i = 0; i < graph->FragmentCount(); ++i) {
    AFragment* fragment = graph->Fragment(i);
    if (fragment->FragmentType() == type) list.Add(fragment);
    // Type 6 marks a fragment that is itself a graph. The test comes after the one above and
    // doesn't exclude it, so a search for type 6 lists a graph and then the graphs inside it.
    if (fragment->FragmentType() == 6)
      collectFragments(
          static_cast<FragmentGraph*>(fragment->GetInterface(FragmentGraph::InterfaceID())), type,
          list);
  }
}

void addRenderParameter(AFragment* fragment, InParameter* parameter) {
  auto* script =
      static_cast<ScriptFragment*>(fragment->GetInterface(ScriptFragment::InterfaceID()));
  // Fragments that aren't scripts are passed over, and so is a script that already has an input of
  // this name, which then keeps its own.
  if (!script || script->Input(parameter->Name())) return;
  // The script gets a clone, as the original stays with the fragment it belongs to. The clone is
  // told its new parent before it is added.
  auto* clone = static_cast<InParameter*>(parameter->Clone());
  clone->ParentFragment(script);
  script->AddRenderParameter(clone);
}

bool validateShader(AVirtualDevice& device, OutParameter* output, UString* name) {
  // Two compilations follow each other: the graph behind the output becomes source text, then the
  // device compiles that text. If the first fails the second isn't tried, and the caller sees
  // false for either.
  FragmentCompiler compiler(&device);
  if (!compiler.CompileShader(3, true, InternA(OS::wcstombs(name->String()).c_str()), output))
    return false;
  int length = 0;
  const char* source = compiler.FxFullSource(&length);
  return device.CompileEffect(source, length, 0, 0);
}

// Compares by name, so the order of the inputs doesn't matter. Only the inputs of a are looked up:
// if b has one more, a matches b, but b doesn't match a.
bool signaturesMatch(AFragment& a, AFragment& b) {
  // Types below 34 are translated by the table, so two of them count as equal if they share a real
  // type. From 34 on a type stands for itself and the table isn't touched.
  const auto real = [](AParameter::EType type) {
    return type < 34 ? AParameter::msRealType[type] : int(type);
  };
  for (int i = 0; i < a.InputCount(); ++i) {
    const InParameter* other = b.Input(a.Input(i)->Name());
    if (!other || real(other->Type()) != real(a.Input(i)->Type())) return false;
  }
  // Outputs are counted, not compared: each side must have exactly one, whatever its type.
  return a.OutputCount() == 1 && b.OutputCount() == 1;
}

// Textures for parameters.
bool assignTexture(AVirtualDevice* device, UString* name, AParameter* target,
                   ParameterValues* values, int index, IParameterActivationTarget* activation,
                   bool isEnvironment, bool mipMaps) {
  IBaseRaster* raster = nullptr;
  // The two sources report differently. The environment map comes through a reference with a
  // status, where 0 is success; the plain texture is the return value. Both are told to leave mip
  // maps out, hence the negated flag.
  if (isEnvironment) {
    if (device->Caches()->Textures()->AcquireEnvironmentMap(raster, name, 4, 0, !mipMaps) != 0)
      return false;
  } else {
    raster = AcquireTexture(device, name, 0, -1, 0, !mipMaps);
  }
  const AutoPtr<TextureInstance> texture(new TextureInstance(raster));
  // The raster's format decides on linearizing. An activation target gets the bare raster with
  // that answer beside it; the other two destinations get the instance, which carries the answer
  // itself.
  const bool linearize = device->IsLinearizable(raster->Format());
  texture->LinearizeSRGB(linearize);
  if (activation)
    activation->SetTexture(target, raster, linearize);
  else if (values)
    values->AsTexture(index, texture);
  else
    target->AsTexture(texture);
  return true;
}

// Values of the system's parameters, into any of three places.
void assignParameter(AVirtualDevice* device, AParameter* target, ParameterValues* values, int index,
                     IParameterActivationTarget* activation) {
  // Calls the conversion for a scalar, for four components and for three. The green of color goes
  // in twice, once alone and once within the vector.
  const vec4<float> color = SRGBToLinear(vec4<float>{0.5f, SRGBToLinear(0.5f), 0, 1});
  const vec3<float> opaque = SRGBToLinear(vec3<float>{1, 0.5f, 0});
  ASamplerState* sampler = AcquireSamplerState(device, Intern(u"LinearClamp"));
  // Textures have their own way in, assignTexture, so nothing is set for them here.
  if (AParameter::IsTextureType(target->Type())) return;
  // An activation target comes before a value list, and the parameter itself is changed only when
  // both are null. The index matters for the list alone.
  if (activation) {
    activation->Set(target, true);
    activation->Set(target, 3);
    // The argument's type picks the overload of Set, which is why the f is there: a double would
    // match neither bool, int nor float exactly.
    activation->Set(target, 1.5f);
    activation->Set(target, vec2<float>{1, 2});
    activation->Set(target, opaque);
    activation->Set(target, color);
    activation->Set(target, mat4<float>());
    activation->SetSampler(target, sampler);
  } else if (values) {
    values->AsBool(index, true);
    values->AsInt(index, 3);
    values->AsFloat(index, 1.5f);
    values->AsFloat2(index, {1, 2});
    values->AsFloat3(index, opaque);
    values->AsFloat4(index, color);
    values->AsMatrix(index, mat4<float>());
    values->AsSampler(index, sampler);
    values->AsString(index, KString(u"text"));
  } else {
    target->AsBool(true);
    target->AsInt(3);
    target->AsFloat(1.5f);
    target->AsFloat2({1, 2});
    target->AsFloat3(opaque);
    target->AsFloat4(color);
    target->AsMatrix(mat4<float>());
    target->AsSampler(sampler);
    target->AsString(KString(u"text"));
  }
}

void activate(ADrawContext* context, AParameter* parameter, ParameterValues*, int,
              IParameterActivationTarget* target) {
  // The attachment works as a switch: if nothing is attached under the parameter's semantic,
  // assignParameter is left out. The pointer is tested but not followed.
  if (void* value = context->GetAttachmentVoidData(parameter->Semantic()))
    assignParameter(context->VirtualDevice(), parameter, nullptr, 0, target), (void)value;
  const mat4<float>& world = context->WorldMatrix()->mMatrix.mMatrix;
  // Elements 0 and 5 are the first two on the diagonal. If their signs differ, as with -2 and 3,
  // the result is -1; two negative ones give 1, and so does a zero.
  target->Set(parameter, world[0] * world[5] < 0 ? -1.0f : 1.0f);
}

void createSystemShaderParameter(UString* name, EParameterActivationGroup group,
                                 ADrawContext* context, void* valueParameter) {
  SystemShaderParameter& entry = Sys::ShaderParameters()[name];
  entry.mName = name;
  entry.mFunction = activate;
  entry.mGroup = group;
  // The attachment goes under the name of the entry. activate looks it up by the parameter's
  // semantic, so it is found for parameters whose semantic is this same name.
  context->AddVoidAttachment(name, valueParameter);
  // The getter returns a reference, so both lines change the setting in place: the two lowest bits
  // are set, the third is cleared and the rest stay as they were.
  Text::TextGlobalSetting::GetFontSubstitutionSetting() |= 3;
  Text::TextGlobalSetting::GetFontSubstitutionSetting() &= ~4u;
}

// A world made of worlds.
class MultiWorld : public AWorld {
 public:
  // The members are managed through mWorlds directly. Add and Remove therefore refuse, whereas
  // AddNode and RemoveNode accept a node and do nothing with it.
  bool Add(ISpatialNode*) override { return false; }
  bool Remove(ISpatialNode*) override { return false; }
  int Count() override {
    int count = 0;
    // A node that is in two of the worlds counts twice.
    for (IWorld* world : mWorlds) count += world->Count();
    return count;
  }
  IWorldIterator* GetIterator(ESceneFilter filter) override;
  SBox3 WorldBox(double time) override {
    // Grows from a default box, which is also the answer when there are no worlds.
    SBox3 box;
    for (IWorld* world : mWorlds) box.IncludeBox(world->WorldBox(time));
    return box;
  }
  void Clear() override {
    // Empties the worlds but leaves them in the list.
    for (IWorld* world : mWorlds) world->Clear();
  }
  bool AddNode(ARenderNode*) override { return true; }
  bool RemoveNode(ARenderNode*) override { return true; }
  _ArrayList<IWorld*> mWorlds;
};

class MultiWorldIterator : public IWorldIterator {
 public:
  // Keeps a reference to the world, which therefore has to outlive the iterator.
  MultiWorldIterator(MultiWorld& world, ESceneFilter filter) : mWorld(world), mFilter(filter) {}
  ~MultiWorldIterator() override {
    if (mCurrent) mCurrent->Delete();
  }
  void MoveFirst(vec3<float> position) override { mPosition = position; }
  ISpatialNode* MoveNext() override {
    if (!mCurrent && mWorld.mWorlds.Count()) mCurrent = mWorld.mWorlds[0]->GetIterator(mFilter);
    if (!mCurrent) return nullptr;
    mCurrent->MoveFirst(mPosition);
    return mCurrent->MoveNext();
  }
  // Works only for iterators made with new, as GetIterator makes them. The destructor passes the
  // call on to the inner iterator.
  void Delete() override { delete this; }

 private:
  MultiWorld& mWorld;
  ESceneFilter mFilter;
  IWorldIterator* mCurrent = nullptr;
  vec3<float> mPosition;
};
// Defined down here because it needs the complete iterator class, which in turn needs mWorlds. The
// caller owns the result and ends it with Delete.
IWorldIterator* MultiWorld::GetIterator(ESceneFilter filter) {
  return new MultiWorldIterator(*this, filter);
}

// Fragments from function texts and scripts.
void buildFragments(UString* name, const char* text, const char* function) {
  auto* shade = new ShadeFragment(0);
  shade->Name(name);
  shade->FragmentType(EFragmentType(13));
  auto* input = new InParameter(shade, Intern(u"transform"), AParameter::EType(9), 0);
  input->IsNotSharableParam(true);
  input->IsVaryingInput(true);
  input->AsMatrix(ADevMatrix::Identity());
  shade->AddInput(input);
  // One implementation carries the text twice, as the main source and as the alternative. The
  // function name has to be that of a function within the text.
  auto* implementation =
      new SourceImplementation(Intern(u"QVRRenderer"), Intern(u"Cg"), 2.1f, 0.0f);
  implementation->FunctionName(function);
  implementation->Source(0, text);
  implementation->AlternateSource(0, text);
  implementation->AddDeclaration(Intern(u"irradiance"), "struct irradiance {};");
  shade->AddImplementation(implementation);
  // Registered last, when the input and the implementation are in place, so that whoever creates
  // the fragment by name gets it complete.
  ObjModel::Factory().AddObject(shade);

  // The defaults are made only while the list is empty, and before the line below adds to it. The
  // other way round, NvScaled alone would make the list look filled and the defaults would be
  // missing.
  if (FragmentInputs::mPixelInputs.Count() == 0) FragmentInputs::CreateDefaultPixelInputs();
  FragmentInputs::mPixelInputs.Add(
      new AParameter(Intern(u"NvScaled"), Intern(u"TEXTURE"), AParameter::EType(7), false, 0));

  auto* script = new ScriptFragment(0);
  script->AddStdPipelineParameters();
  script->AddCommand(u"SetTexture", u"X", u"map", u"PointClamp", u"''", nullptr, nullptr);
  script->AddOutput(new OutParameter(script, Intern(u"output"), AParameter::EType(32), 0));
  // No line here adds an input called "final". The look-up relies on AddStdPipelineParameters,
  // which is why that call comes first.
  auto* alias = new AliasParameter(script, script->Input(Intern(u"final")));
  script->AddOutput(alias);
  ObjModel::Factory().AddObject(script);
}

// A scene script between two others, with a renderer as a value.
FragmentGraph* buildSceneGraph(UString* sceneScript, UString* final, UString* renderer) {
  const AutoPtr<AFragment> opaque(
      dynamic_cast<AFragment*>(ObjModel::Factory().Create(sceneScript)));
  AFragment* clear = Utilities::ScriptFragmentHelper::AcquireFragment(Intern(u"VE_ClearFragment"));
  // Joined before AddGraph is given the output of opaque, so the graph is built from a chain that
  // already begins with the clear.
  FragmentGraph::Connect(clear->Output(0), opaque->Input(final));
  auto* graph = new FragmentGraph;
  graph->AddGraph(opaque->Output(0), false);
  graph->Name(Intern(u"scene"));
  auto* pipe = new ScriptPipeRenderer(u"DrawFilterAgent,RealizeBoxAgent,DrawAgent");
  pipe->Parameters().Get(Intern(u"MultiThreaded"))->AsBool(true);
  // The input is found under the caller's name and gets a fixed one further down. Whoever looks
  // for it in this graph later has to use the new name.
  InParameter* input = graph->Input(renderer);
  // IsSet is asked first, so the current renderer is read only from an input that has one.
  if (!input->IsSet() || input->AsRenderer() != pipe) input->AsRenderer(pipe);
  input->Name(Intern(u"NormalDepth32Renderer"));
  Utilities::ScriptFragmentHelper::SetFinalToNULL(graph);
  return Utilities::ScriptFragmentHelper::FragmentToFragmentGraph(graph, Intern(u"outer"));
}

// The effect itself says how much margin it needs. Interpret has to run before the output is read,
// as it works out the value; the fraction is then cut off, so 8.9 gives 8. Without such an output,
// or if it can't be worked out, the margin is 0.
int tileMargin(FragmentGraph* graph, AFragment* effect, ScriptInterpreter* interpreter) {
  OutParameter* margin = effect->Output(Intern(u"TileMargin"));
  return margin && graph->Interpret(*interpreter, margin) ? int(margin->AsFloat2().x) : 0;
}

vec3<double> whitePoint(double kelvin) { return LightUtil::ConvertKelvinToRGB(kelvin, 1.0); }

// Textures from memory, and pixels back.
ASimpleTexture* createTexture(AVirtualDevice& device, const KString& name, int width, int height,
                              EFormat format, const void* pixels, EResourceUsage usage) {
  // The values go by position. Fields that change places in TextureAttribute could change meaning
  // here without an error, as many of them are plain integers.
  const TextureAttribute attribute{width, height, 1, 0, 0, format, 1, 1, usage, 3, 3, 0};
  TextureCache* cache = device.Caches()->Textures();
  ASimpleTexture* texture = nullptr;
  // Acquire answers 0 for success. On failure the caller gets null, whatever was left in the
  // pointer.
  if (cache->Acquire(texture, Intern(name.String()), attribute, pixels, 0, nullptr) != 0)
    return nullptr;
  return texture;
}

UString* samplerName(AVirtualDevice& device, ETextureFilter filter, ETextureAddress address) {
  const AutoPtr<ASamplerState> state(new ASamplerState(&device));
  state->Filter(filter);
  state->AddressU(address);
  state->AddressV(address);
  state->AddressW(address);
  state->LinearizeInput(true);
  // The state made above only describes what is wanted. The shared one returned here may be
  // another object, so the name is read from it and, if need be, given to it.
  ASamplerState* shared = AcquireSamplerState(&device, state);
  // A name is made up once. A shared state that already has one keeps it, so callers that stored
  // the name can go on using it.
  if (!shared->Name()) shared->Name(UniqueStringTable::CreateUniqueName(u"Sampler"));
  return shared->Name();
}

bool copyRaster(IBaseRaster* raster, unsigned char* out) {
  ISurface* surface = nullptr;
  // Tries the raster as a target and then as a simple texture. If it is neither, surface stays
  // null and the result is false.
  if (void* target = raster->GetInterface(ATarget::InterfaceID()))
    surface = static_cast<ATarget*>(target)->Surface(0);
  else if (void* texture = raster->GetInterface(ASimpleTexture::InterfaceID()))
    surface = static_cast<ASimpleTexture*>(texture)->Surface(0);
  int pitch = 0;
  // One byte is copied, so out needs room for just that. When Lock gives nothing the function
  // leaves without Unlock, since nothing is held.
  const void* pixels = surface ? surface->Lock(1, &pitch) : nullptr;
  if (!pixels) return false;
  *out = *static_cast<const unsigned char*>(pixels);
  surface->Unlock();
  return true;
}

class ErrorHandler : public IErrorHandler {
 public:
  void LogError(KString* severity, KString*, KString* message, KString*, const char16_t*,
                int) override {
    // The pointer is tested before anything is asked of the message. What passes replaces the text
    // kept before, so mText holds the latest one; severity must be there in that case.
    if (message && message->IsOK() && message->IsEnglishString() && !message->IsEmpty())
      mText = *severity + *message;
    // std::min wants both arguments of one type, so the shift is made on a 64-bit number like the
    // limit. The limit counts for at most 1048576 here.
    mFree = std::min(ObjModel::mDeviceMemoryLimit, std::uint64_t(1) << 20) -
            ObjModel::mMemoryMonitor->GetUsedDeviceMemory();
  }
  KString mText;
  std::uint64_t mFree = 0;
};

// Light from an environment picture.
bool filterEnvironment(AVirtualDevice& device, UString* file, AutoPtr<TextureInstance>& glossy) {
  ImageInfo info;
  // A picture that can't be described ends this before the error handler or the device has been
  // touched.
  if (!Sys::ImageHandler()->Describe(file, info)) return false;
  ErrorHandler handler;
  // The handler lives on this function's stack, so the previous one has to be back before the
  // function returns. It is swapped in for the one Acquire, and the warning flag is kept and
  // restored with it.
  IErrorHandler* const before = ObjModel::ErrorHandler();
  const bool warnings = ObjModel::WarningLogEnabled();
  ObjModel::ErrorHandler(&handler);
  ObjModel::WarningLogEnabled(true);
  IBaseRaster* raster = nullptr;
  TextureCache* cache = device.Caches()->Textures();
  // A picture twice as wide as high, such as 2048 by 1024, is loaded as kind 3, any other as kind
  // 7.
  cache->AcquireEnvironmentMap(raster, file, info.width == 2 * info.height ? 3 : 7, 1, 0);
  ObjModel::ErrorHandler(before);
  ObjModel::WarningLogEnabled(warnings);

  const AutoPtr<AFragment> generator(
      Utilities::ScriptFragmentHelper::AcquireFragment(Intern(u"IBLImageGeneratorFragment")));
  generator->Input(Intern(u"latLong"))->AsTexture(new TextureInstance(raster));
  generator->Input(Intern(u"ShininessCount"))->AsInt(8);
  generator->Input(Intern(u"UseMRT"))->AsBool(true);
  const AutoPtr<ADrawContext> context(new ADrawContext(&device));
  ScriptInterpreter interpreter(context);
  device.OpenStates();
  device.PushRasterizerState();
  device.RasterizerState(
      static_cast<ARasterizerState*>(device.Caches()
                                         ->RenderStates()
                                         ->Acquire(Intern(u"FillNoCull"))
                                         ->GetInterface(ARasterizerState::InterfaceID())));
  device.BeginDraw();
  if (!interpreter.RenderFragment(generator)) return false;
  device.EndDraw();
  device.PopRasterizerState();
  device.CloseStates();
  // The output is filled by rendering, so it can be read only after RenderFragment has succeeded.
  glossy = generator->Output(Intern(u"GlossyVolumeMap"))->AsTexture();
  // Locked from the look-up to the Add, because the index is good only as long as nobody else adds
  // or removes a texture.
  cache->Lock();
  const int index = cache->IndexOf(glossy->TheTexture());
  const bool isThere = index >= 0 && cache->RemoveAt(index);
  // The name changes while the texture is out of the cache, so it is added under its new name. It
  // stays as it is if the cache has a "GlossyIBL" or didn't hold this texture.
  if (isThere && !cache->Find(KString(u"GlossyIBL"))) glossy->TheTexture()->Name(file);
  cache->Add(glossy->TheTexture());
  cache->Unlock();
  // Tells whether the cache held the texture before. Even when this is false, the texture is in
  // the cache now and glossy is set.
  return isThere;
}

// A list that is sorted by height when it is drawn.
class SortedRenderList : public ARenderList {
 public:
  QVR_INTERFACE(SortedRenderList, ARenderList, u"krDrawBridge.SortedRenderList")
  SortedRenderList() : mSorted(new ARenderList(0, 0)) {}
  // mSorted is filled from this list, so a new node makes its content outdated. AWorld::Add is
  // named outright, which passes over an Add of ARenderList.
  bool Add(ISpatialNode* node) override {
    mSorted->Clear();
    return AWorld::Add(node);
  }
  bool Remove(ISpatialNode* node) override { return AWorld::Remove(node); }
  IWorldIterator* GetIterator(ESceneFilter filter) override {
    // Filter 0 shows the list itself. For the others mSorted is filled from what filter 3 yields:
    // nodes with a world matrix whose M43 is below 1. A node at 0.5 gets in; one at exactly 1 or
    // without a matrix doesn't.
    if (filter == 0) return ARenderList::GetIterator(filter);
    IWorldIterator* all = ARenderList::GetIterator(ESceneFilter(3));
    while (ISpatialNode* node = all->MoveNext())
      if (void* found = node->GetInterface(ARenderNode::InterfaceID())) {
        const SharedMatrix* matrix = static_cast<ARenderNode*>(found)->WorldMatrix();
        if (matrix && matrix->M43() < 1) mSorted->Add(static_cast<ARenderNode*>(found));
      }
    // This iterator was needed just for filling. The one returned below belongs to the caller, who
    // has to delete it.
    all->Delete();
    return mSorted->GetIterator(ESceneFilter(3));
  }
  void NodeChanged(ISpatialNode* node, unsigned changes) override {
    // Any of the bits 0x2, 0x10, 0x20, 0x4000 and 0x8000 empties mSorted. Other changes, such as
    // 0x1, leave it and go to the base alone.
    if (changes & 0xC032) mSorted->Clear();
    ARenderList::NodeChanged(node, changes);
  }
  void Clear() override { ARenderList::Clear(); }

 private:
  AutoPtr<ARenderList> mSorted;
};

class SimpleRenderList : public ARenderList {
 public:
  QVR_INTERFACE(SimpleRenderList, ARenderList, u"krDrawBridge.SimpleRenderList")
  bool AddNode(ARenderNode* node) override { return mNodes.Add(node); }
  bool RemoveNode(ARenderNode* node) override { return mNodes.SoftRemove(node); }
  void NodeAboutToChange(ISpatialNode*, unsigned) override {}
  // The base isn't called, so a change does nothing but mark the world box as outdated, and that
  // only if it affects the box.
  void NodeChanged(ISpatialNode*, unsigned changes) override {
    if (IChangePacket::AffectsWorldBox(changes)) mWorldBoxValid = false;
  }
};

class SharedGeomList : public GeomList {};

// Counts the nodes of a world as they are drawn.
class NodeCountAgent : public AAgent, public HeapOperators {
 public:
  // A clone starts counting at zero instead of taking over the totals.
  IClone* Clone() override { return new NodeCountAgent; }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** iterator) override {
    // A state without a render node has nothing to count, so the agent answers as for a finished
    // node.
    ARenderNode* node = state->RenderNode();
    if (!node) return EAgentControl(1);
    // The levels are set before RealizeNode, as it is given the same state. This happens before
    // the tests below, so they see the node after it was realized.
    if (!node->IsOriginal()) {
      state->Level(0, 14);
      state->Level(1, 15);
      node->RealizeNode(context, *state, iterator);
    }
    // Names are interned, so comparing pointers is enough. The two counts are independent: a
    // consolidated node that is also a geometry node adds to both.
    if (node->ClassName() == Intern(u"ConsolidatedNode")) ++mConsolidated;
    if (node->GetInterface(GeometryNode::InterfaceID())) ++mTotal;
    return EAgentControl(1);
  }
  int mTotal = 0, mConsolidated = 0;
};

int countNodes(ADrawContext* context, IWorld* world) {
  // The agent has to be known to the factory before AddAgent asks for it by name.
  ObjModel::Factory().AddObject(Intern(u"NodeCountAgent"), new NodeCountAgent);
  ListOfAgents agents;
  agents.AddAgent(Intern(u"DrawFilterAgent"));
  // The totals are read from the agent that the list returns, not from the one registered above,
  // as that one needn't be the one that runs.
  auto* counter = static_cast<NodeCountAgent*>(agents.AddAgent(Intern(u"NodeCountAgent")));
  APipeline pipeline;
  pipeline.Agents(agents);
  pipeline.Run(*context, TraversalState::NewTraversalState(), world);
  // A static member: the value holds for the cells of every world and stays after this function.
  BSPCell::msMeanWidthMinCellCapacity = 96.0f;
  return counter->mTotal;
}

// Lets go of targets between frames.
class ScriptsInterpreter : public ScriptInterpreter {
 public:
  explicit ScriptsInterpreter(ADrawContext* context) : ScriptInterpreter(context) {}
  static void releaseTarget(AParameter* parameter) {
    // Null and parameters of other types are ignored, so the overload for fragments can pass on
    // whatever it finds.
    if (!parameter || parameter->Type() != 32) return;
    parameter->AsTarget(nullptr);
    parameter->ClearAttachments();
  }
  // Lets go of the interpreter's own target. EndUse needs the pointer, so it comes before the
  // null. The parameter is cleared even if there was no target, and has to exist.
  void releaseTarget() {
    if (mTarget) {
      mTarget->EndUse();
      mTarget = nullptr;
    }
    mTargetParameter->AsTarget(nullptr);
  }
  static void releaseTarget(AFragment* fragment) {
    for (int i = 0; i < fragment->InputCount(); ++i) releaseTarget(fragment->Input(i));
    for (int i = 0; i < fragment->OutputCount(); ++i) releaseTarget(fragment->Output(i));
    // A script has a parameter set besides its inputs and outputs, and targets can be held there
    // as well. They are released one by one before Reset.
    if (void* found = fragment->GetInterface(ScriptFragment::InterfaceID())) {
      AParameterSet& set = static_cast<ScriptFragment*>(found)->ParameterSet();
      for (int i = 0; i < set.Count(); ++i) releaseTarget(set.At(i));
      set.Reset();
    }
  }
};

bool setParameterIfChanged(AFragment* fragment, UString* name, KString* text, bool on) {
  AParameter* parameter = fragment->Input(name);
  // An unset parameter counts as changed, whatever it would read as. If just one of the two values
  // differs both are written, and the answer true tells the caller that something has to be
  // redone.
  if (parameter->IsSet() && parameter->AsString() == text && parameter->AsBool() == on)
    return false;
  parameter->AsString(text);
  parameter->AsBool(on);
  return true;
}

// The common base of the nodes that show a scene.
class Bridge : public IBaseInterface {};

// Holds the effect, the matrix and the box that its nodes share. The box is worked out on demand
// by ComputeWorldBox, and flag 0x100 says whether the stored one still holds.
class RenderNode : public ARenderNode {
 public:
  QVR_INTERFACE(RenderNode, ARenderNode, u"krDrawBridge.RenderNode")
  RenderNode() { Attributes(new AttributeCache); }
  // The copy shares the effect. The matrix, the box and the ids aren't named here, so they begin
  // with their defaults.
  RenderNode(const RenderNode& other) : ARenderNode(other), mEffect(other.mEffect) {}
  virtual RenderNode* Clone() = 0;
  virtual SBox3 ComputeWorldBox() = 0;
  // A new matrix moves the node, so the flag is cleared and the next call of WorldBox computes the
  // box again.
  void WorldMatrix(SharedMatrix* matrix, bool) override {
    mMatrix = matrix;
    ClearFlag(0x100);
  }
  SharedMatrix* WorldMatrix() override { return mMatrix; }
  SBox3 WorldBox() override {
    // Stored through the setter below, which also sets the flag. Calls that follow return mBox
    // directly until the matrix is set again.
    if (!(Flags() & 0x100)) WorldBox(ComputeWorldBox());
    return mBox;
  }
  void WorldBox(const SBox3& box) override {
    mBox = box;
    // The sphere is brought in line with the new box before the flag declares both usable.
    mBox.ValidateSphere();
    SetFlag(0x100);
  }
  void EffectInst(EffectInstance* effect) {
    mEffect = effect;
    // Clears one of the two bits that MeshNode sets at the end of RealizeNode, whose items still
    // hold the old effect.
    Flags(Flags() & ~0x2000u);
  }
  // True for layered and for transparent effects. A node without an effect doesn't block, and a
  // layered one is recognized first, so its transparency isn't asked for. The context is made just
  // for that question.
  bool BlocksConsolidation() const {
    const AutoPtr<ADrawContext> context(new ADrawContext);
    return mEffect && (mEffect->ClassName() == LayeredEffectInstance::InterfaceID() ||
                       mEffect->IsTransparent(*context, nullptr));
  }
  // Tells a mesh which vertex format its effect needs. The item must have its geometry by then,
  // and without an effect nothing is required, so both are set before this is called.
  void Validate(IRenderItem& item) const {
    void* mesh = item.RenderGeometry()->GetInterface(SimpleMesh::InterfaceID());
    if (mesh && item.EffectInst())
      static_cast<SimpleMesh*>(mesh)->RequiredFormat(
          item.EffectInst()->Effect()->RequiredVertexFormat(item.EffectInst()));
  }

 protected:
  AutoPtr<EffectInstance> mEffect;
  AutoPtr<SharedMatrix> mMatrix;
  SBox3 mBox;
  std::unordered_set<UString*> mShadowIds;
};

// An item whose storage comes from a pool.
class PooledRenderItem : public RenderItem {
 public:
  // The allocator is made on the first call, for the size asked then, and serves all later ones. A
  // derived class with more fields would get blocks of the wrong size, so it needs an operator of
  // its own.
  static void* operator new(std::size_t size) {
    static IFixedBlockAllocator* const allocator =
        ObjModel::CreateFixedBlockAllocator(nullptr, size, 32, ~0u);
    return allocator->Allocate();
  }
  static void operator delete(void* block) { QVRDelete(block); }
};

class NodeChangePacket : public ChangePacket {
 public:
  QVR_INTERFACE(NodeChangePacket, ChangePacket, u"krDrawBridge.NodeChangePacket")
  explicit NodeChangePacket(ARenderNode* node, unsigned changes = 0)
      : ChangePacket(node, changes) {}
  bool UpdateNode() override {
    // The effect is handed over only if bit 4 is among the changes. With that bit a null mEffect
    // takes the node's effect away; without it mEffect is ignored.
    if (void* node = Node()->GetInterface(RenderNode::InterfaceID()); node && (Changes() & 4))
      static_cast<RenderNode*>(node)->EffectInst(mEffect);
    return ChangePacket::UpdateNode();
  }
  IChangePacket& MergeChanges(IChangePacket& later) override {
    // The later packet has the last word: its effect replaces this one. A packet of another kind
    // carries no effect and leaves it alone.
    if (void* other = later.GetInterface(InterfaceID()))
      mEffect = static_cast<NodeChangePacket*>(other)->mEffect;
    return ChangePacket::MergeChanges(later);
  }
  AutoPtr<EffectInstance> mEffect;
};

// A transparent item shows its back faces first.
class BackFrontRenderItem : public RenderItem {
 public:
  void Draw(ADrawContext& context, bool flag) override {
    EffectInstance* effect = context.ActiveEffectInstance();
    // Without an effect, or with one that isn't transparent, a single draw will do and the
    // device's state isn't touched.
    if (!effect || !effect->IsTransparent(context, context.PassData())) {
      RenderItem::Draw(context, flag);
      return;
    }
    AVirtualDevice* device = context.VirtualDevice();
    const int generation = device->StateGeneration();
    device->PushRasterizerState();
    // Draws once with cull mode 2 and once with 3. Each time a clone is changed, since the
    // device's current state may be in use elsewhere; the second clone starts from the first and
    // differs in the cull mode.
    for (const int mode : {2, 3}) {
      const AutoPtr<ARasterizerState> state(device->RasterizerState()->Clone());
      state->CullMode(ECullMode(mode));
      // The clone is set only while the generation is the one noted before the push. Otherwise the
      // item is drawn with the state that the device has.
      if (generation == device->StateGeneration()) device->RasterizerState(state);
      RenderItem::Draw(context, flag);
    }
    device->PopRasterizerState(0);
  }
};

class MeshNode : public RenderNode {
 public:
  QVR_INTERFACE(MeshNode, RenderNode, u"krDrawBridge.MeshNode")
  RenderNode* Clone() override { return new MeshNode(*this); }
  IChangePacket* NewChangePacket() override { return new NodeChangePacket(this); }
  void RealizeNode(ADrawContext&, TraversalState&, IWorldIterator**) override {
    UString* const data = AttributeLODList::BaseDataID();
    UString* const style = AttributeLODList::UnstylizedID();
    // What was cached for these ids goes first, so that realizing the node again doesn't leave old
    // items beside the new ones.
    Attributes()->InvalidateInputData(data, nullptr, 15);
    for (int i = 0; mList && i < mList->Count(); ++i) {
      auto* item = new BackFrontRenderItem;
      item->RenderGeometry(mList->At(i));
      item->EffectInst(mEffect);
      // Comes after the geometry and the effect are set, as Validate reads both from the item.
      Validate(*item);
      Attributes()->AddCache(data, style, item, 15, 0);
    }
    // There may be no container when the list was null or empty, hence the test in the loop. The
    // id is set on the cached items themselves.
    const CacheContainer* items = Attributes()->GetCacheContainer(data, style, 15);
    for (int i = 0; items && i < items->Count(); ++i) items->At(i)->ObjectID(7);
    SetFlag(0x3000);
  }
  SBox3 ComputeWorldBox() override {
    SBox3 box;
    for (int i = 0; mList && i < mList->Count(); ++i) box.IncludeBox(mList->At(i)->ModelBox());
    // A box still at its starting values encloses nothing. It is returned as it is, because
    // transforming such bounds would give numbers that look like a real box.
    if (box.mMin[0] == SBox3::mInfinity && box.mMax[0] == -SBox3::mInfinity) return box;
    // Without a matrix the model's box already is the world's.
    if (WorldMatrix()) box.TransformAndRebox(*WorldMatrix());
    return box;
  }
  bool IsTooLarge() const {
    const int limit = *reinterpret_cast<const int*>(LODConsolidationOption::Instance());
    // The first geometry stands for the whole list, and it must exceed the limit: with a limit of
    // 100, 100 primitives pass and 101 are too many. A missing or empty list isn't too large.
    return mList && mList->Count() && mList->At(0)->PrimitiveCount() > limit;
  }
  SharedGeomList* mList = nullptr;
};

class GroupNode : public Graphics::GroupNode {
 public:
  QVR_INTERFACE(GroupNode, Graphics::GroupNode, u"krDrawBridge.GroupNode")
  GroupNode() {
    // The children go into a SimpleRenderList, where a change does no more than mark the world
    // box, instead of the world that the base would use.
    Attributes(new AttributeCache);
    World(new SimpleRenderList);
  }
  IChangePacket* NewChangePacket() override { return new GroupChangePacket(this); }
  void RealizeNode(ADrawContext& context, TraversalState& state,
                   IWorldIterator** children) override {
    // Names BaseGroupNode outright, so a version in Graphics::GroupNode is passed over.
    BaseGroupNode::RealizeNode(context, state, children);
  }
  void WorldBox(const SBox3& box) override { Graphics::GroupNode::WorldBox(box); }
  SBox3 WorldBox() override {
    // Gathered from the children at every call, unlike the box of a RenderNode, so a child that
    // moved needs no flag here. The result goes through the base and is read back from there.
    SBox3 all;
    IWorldIterator* children = World()->GetIterator();
    while (ISpatialNode* child = children->MoveNext()) all.IncludeBox(child->WorldBox());
    children->Delete();
    Graphics::GroupNode::WorldBox(all);
    return Graphics::GroupNode::WorldBox();
  }
};

// Posts the changes of a frame.
class UpdateObjectManager : public StandardObjectManager {
 public:
  explicit UpdateObjectManager(IWorld* world) : StandardObjectManager(world) {}
  void SyncChanges() override {
    // Each waiting packet is marked with 0x2000, even if the base then isn't called because the
    // world is consolidated.
    ForEachPacket([](IChangePacket& packet) { packet.Changes(packet.Changes() | 0x2000); });
    if (!World()->IsConsolidated()) StandardObjectManager::SyncChanges();
  }
  // Keeps a change of device from the base, which would otherwise act on it.
  void VirtualDevice(AVirtualDevice*) override {}
  void ChangeNode(IChangePacket* packet) override {
    IChangePacket* second = packet->Node()->NewChangePacket();
    second->MergeChanges(*packet);
    AddChangePacket(packet);
  }
};

void postChanges(UpdateObjectManager& manager, ARenderNode* node, GraphicScheme* scheme,
                 ARenderNode* child) {
  auto* packet = static_cast<ChangePacket*>(
      node->NewChangePacket()->GetInterface(ChangePacket::InterfaceID()));
  // The three bits make 0x40022. They are set before the packet is handed over, together with the
  // matrix and scheme it carries.
  packet->Changes(2 | 32 | 0x40000);
  packet->NewMatrix(new SharedMatrix);
  packet->NewLocalGraphicScheme(scheme);
  manager.ChangeNode(packet);
  // The child travels in a packet of its own. Both are queued first, and one SyncChanges then
  // deals with them together.
  auto* group = new GroupChangePacket(node);
  group->ChildToAdd(child);
  manager.ChangeNode(group);
  manager.SyncChanges();
}

void installStroke(ARenderNode* node) {
  auto* style = dynamic_cast<StyleGraph*>(ObjModel::Factory().Create(StyleGraphs::Symbolize()));
  style->Input(StyleParameters::LineStroke())->AsObject(new LineStroke(1.0f, 0xffffffff));
  style->Input(StyleParameters::GetEffectInstFromStroke())->AsBool(true);
  node->Style(style);
  // Fetched through the node's style, so weight and colour reach the stroke the node really uses,
  // whether or not it kept the graph given above.
  auto* stroke =
      static_cast<LineStroke*>(node->Style()->Input(StyleParameters::LineStroke())->AsObject());
  stroke->LineWeight(2);
  stroke->LineColor(0xFF00FF00);
  // What was cached for the line weight was made from the old stroke, so it is dropped after the
  // stroke has changed.
  node->Attributes()->InvalidateInputData(AttributeLODList::BaseDataID(),
                                          Intern(u"LineWeightFragment"), 15);
}

// Text nodes and what their packets do.
void updateText(Text::SimpleTextNode& node, double width, SharedMatrix& matrix) {
  // A copy: the changes below reach the node only when the style is set again further down.
  Text::TextStyle style = node.DefaultTextStyle();
  style.FontName(u"Arial");
  style.Color({1, 0, 0, 1});
  style.CharacterHeight(12);
  node.InternalRepresentation(nullptr);
  Text::BlockStyle block;
  block.Alignment(3);
  node.DefaultBlockStyle(block);
  node.Envelop(width, 0);
  node.DefaultTextStyle(style);
  node.TextData(u"text");
  const KString text = node.TextData();
  // There may be no metrics, and then the matrix stays as it is. Otherwise they are released after
  // the last question to them.
  if (Text::TextMetrics* metrics = node.Metrics()) {
    Text::Box2 line, all;
    if (metrics->LineCount() == 1) metrics->LineExtent(0, line);
    metrics->BlockBox(0, all);
    // Moves up by the height of the whole block, so a box from -2 to 10 gives 12, and in depth by
    // the number of characters, 4 for "text".
    matrix.Offset(0, float(all.mMax.y - all.mMin.y), float(text.Length()));
    metrics->Release();
  }
}

class PointNode : public DiskNode<double> {
 public:
  PointNode(const vec3<double>& position, double radius) {
    Disk<double> disk;
    disk.mCenter = position;
    disk.mRadius = radius;
    disk.mNormal = {0, 0, 1};
    Model(disk);
    auto* billboard = new Billboard;
    billboard->Mode(2);
    billboard->FixedScaleFactor(1.0f);
    // The anchor is in floats, so a large coordinate is rounded: 16777217 becomes 16777216. The
    // disk keeps the double.
    billboard->AnchorPosition({float(position.x), float(position.y), float(position.z)});
    billboard->RotationAxis({0, 0, 1});
    // Makes room for the new billboard, so that there aren't two under the same id.
    RemoveAttachment(Billboard::InterfaceID());
    AddRefCountedAttachment(Billboard::InterfaceID(), billboard);
    Flags(Flags() | 0x10000);
  }
  void RealizeNode(ADrawContext& context, TraversalState& state,
                   IWorldIterator** children) override {
    ARenderEffect* effect =
        context.VirtualDevice()->Caches()->Effects()->Acquire(Intern(u"Stock_Solid"));
    // The colour is set on a new instance, as the effect itself comes from the cache and is
    // shared. It is in place before the base realizes the node with it.
    mEffectInst = effect->NewInstance();
    static_cast<SolidEffectInstance*>(mEffectInst->GetInterface(SolidEffectInstance::InterfaceID()))
        ->Color(1, 1, 1);
    ASurfaceNode::RealizeNode(context, state, children);
  }
};

class CircleNode : public Graphics::CircleNode<double> {
 public:
  CircleNode(const vec3<double>& a, const vec3<double>& b, const vec3<double>& c)
      : Graphics::CircleNode<double>(Circle<double>(a, b, c)) {}
  void RealizeNode(ADrawContext& context, TraversalState& state,
                   IWorldIterator** children) override {
    ALineNode::RealizeNode(context, state, children);
  }
};

// Buckets by what the scene adds to a node.
class BucketKey : public BaseBucketKey {
 public:
  QVR_INTERFACE(BucketKey, BaseBucketKey, u"krDrawBridge.BucketKey")
  BucketKey() = default;
  BucketKey(ARenderNode* node, IRenderItem* item) : BaseBucketKey(node, item) {}
  BaseBucketKey* NewKey() override { return new BucketKey; }
  // Reads nothing from this key, which serves as a pattern: ConsolidatedWorld gives one to its
  // base, which can get further keys of the same class from it.
  BaseBucketKey* GenerateKey(ARenderNode* node, IRenderItem* item) override {
    return new BucketKey(node, item);
  }
  bool MatchKey(const BaseBucketKey* other) const override {
    return BaseBucketKey::MatchKey(other) && BaseBucketKey::Compare(mSelection, nullptr);
  }
  std::uint64_t HashCode() const override {
    // Without a selection the hash is xored with 0 and stays that of the base.
    return BaseBucketKey::HashCode() ^ (mSelection ? mSelection->InstanceValue() : 0);
  }
  AutoPtr<EffectInstance> mSelection;
};

class ConsolidatedWorld : public LODConsolidatedWorld {
 public:
  QVR_INTERFACE(ConsolidatedWorld, LODConsolidatedWorld, u"krDrawBridge.ConsolidatedWorld")
  ConsolidatedWorld() : LODConsolidatedWorld(new BucketKey) {
    // Swaps each agent that answers to "LODAgent" for one created under "LodAgent"; the names
    // differ in case alone. Replace works at the same index, so the agents keep their order, and
    // empty places are skipped.
    for (int i = 0; i < mAgents.Count(); ++i)
      if (mAgents.At(i) && mAgents.At(i)->GetInterface(Intern(u"LODAgent")))
        mAgents.Replace(i, dynamic_cast<AAgent*>(ObjModel::Factory().Create(Intern(u"LodAgent"))));
  }
  bool AddNode(ARenderNode* node) override {
    // Flagged before the base takes the node, so the base already sees the flag.
    node->SetFlag(0x400);
    return LODConsolidatedWorld::AddNode(node);
  }
  bool RemoveNode(ARenderNode* node) override {
    // A node can be in one of several places. The list is tried first, then the cell of the static
    // scene, if it has one, and finally the base; the first that removes it ends the search.
    if (mNodes.Contains(node)) return mNodes.SoftRemove(node);
    if (void* cell = StaticScene()->GetInterface(BSPCell::InterfaceID());
        cell && static_cast<BSPCell*>(cell)->Remove(node))
      return true;
    return LODConsolidatedWorld::RemoveNode(node);
  }
  void NodeChanged(ISpatialNode* node, unsigned changes) override {
    LODConsolidatedWorld::NodeChanged(node, changes);
  }
  // Appends to what the caller already has in the list. Spatial nodes that aren't render nodes are
  // left out.
  void collect(ListOfNodes& nodes) {
    IWorldIterator* all = StaticScene()->GetIterator(ESceneFilter(3));
    while (ISpatialNode* node = all->MoveNext())
      if (void* found = node->GetInterface(ARenderNode::InterfaceID()))
        nodes.Add(static_cast<ARenderNode*>(found));
    all->Delete();
  }
};

// Meshes of the scene as buffers.
SimpleMesh* convertMesh(AVirtualDevice& device, const float* positions, const float* coordinates,
                        int count) {
  VertexBufferBuilder vertices(&device);
  vertices.VertexFormat(device.Caches()->Formats()->Acquire(1 | 0x10000));
  vertices.SetVertices(count, positions, nullptr, nullptr, coordinates);
  IndexBufferBuilder indices(64);
  indices.Reserve(count);
  // Vertices aren't shared here: index i simply names vertex i, so 6 vertices get the indices 0 to
  // 5.
  for (int i = 0; i < count; ++i) indices.Add(unsigned(i));
  AutoPtr<AVertexBuffer> vertexBuffer(vertices.ToVertexBuffer(0, 1, 4));
  AutoPtr<AIndexBuffer> indexBuffer(indices.ToIndexBuffer(true, 0, 1, 4));
  AVertexFormat* format = vertexBuffer->Format();
  // If the format lacks element 3 a clone is extended, as the format comes from the cache and may
  // serve other buffers. The missing data is then computed into a new vertex buffer.
  if (format->Find(3) < 0) {
    AVertexFormat* withNormals = format->Clone();
    withNormals->Add({3, 2, 0});
    vertexBuffer =
        MeshSupplement::ComputeMissingData(vertexBuffer, indexBuffer, EPrimitiveType(4),
                                           device.Caches()->Formats()->Acquire(withNormals));
  }
  MeshTextureCylinder texturer;
  texturer.Wrap(true);
  texturer.Initialize(vertexBuffer, indexBuffer, EPrimitiveType(4));
  texturer.MappingTransform(mat4<float>());
  texturer.ApplyTexture();
  // Both outputs are taken, and only after ApplyTexture. They belong together: the old indices
  // needn't fit the new vertices.
  vertexBuffer = texturer.VertexOutput();
  indexBuffer = texturer.IndexOutput();
  return new SimpleMesh(EPrimitiveType(4), vertexBuffer, indexBuffer, nullptr);
}

// Levels of detail over a whole scene.
class GlobalLODStrategy : public ALODStrategy {
 public:
  void ComputeLOD(TraversalState* state, int) override {
    // Comparing and storing must not be interrupted, or another thread's larger value could be
    // overwritten by a smaller one.
    mMutex.Lock();
    // The divisor is at least 1, which rules out a division by zero: 6 over 3 gives 2, but 6 over
    // 0.5 stays 6.
    mMost = std::max(mMost, state->Measure(0) / std::max(state->Measure(1), 1.0f));
    mMutex.Unlock();
    state->RenderNode()->NewChangePacket()->Changes(0x10000);
    mStamp = Sys::FrameStamp();
  }
  Threads::Mutex mMutex;
  float mMost = 0;
  int mStamp = 0;
};

// Effects from appearances.
EffectInstance* createEffect(AVirtualDevice* device, OutParameter* output, UString* name,
                             AFragment* bump, AFragment* gloss) {
  ARenderEffect* known = AcquireEffect(device, name);
  // Built only when the name isn't known yet. For a known one output, bump and gloss are ignored,
  // so different graphs need different names.
  if (!known) {
    auto* graph = new FragmentGraph;
    graph->AddGraph(output, false);
    graph->Name(name);
    auto* effect = new AFragmentEffect(device);
    effect->Name(name);
    effect->Initialize(graph, bump, nullptr, nullptr, gloss);
    // Filed under the name and the device's feature level, so effects for different levels can
    // share a name.
    device->Caches()->Effects()->Add(EffectHashKey(name, device->FeatureLevel()), effect);
    known = effect;
  }
  EffectInstance* base = known->NewInstance();
  const int sampler = known->Parameters().Find(Intern(u"SwatchSampler"));
  // A negative index means that the effect has no such parameter. If it has one, the instance must
  // have a texture 0, whose sampler is used.
  if (sampler >= 0) base->Values().AsSampler(sampler, base->Texture(0)->Sampler());
  base->IsTransparent(true);
  for (int i = 0; i < base->TextureCount(); ++i)
    if (void* simple =
            base->Texture(i)->TheTexture()->GetInterface(ASimpleTexture::InterfaceID())) {
      // The word struct is needed because stat is also the name of a function.
      struct ::stat status;
      // A time of this kind takes 24 characters, a line feed and the closing null. It is written
      // only if the file was found.
      char16_t time[26];
      if (OS::wstat(static_cast<ASimpleTexture*>(simple)->FilePath()->String(), &status) == 0)
        OS::wctime(time, 26, &status.st_mtime);
    }
  auto* layered =
      static_cast<LayeredEffectInstance*>(AcquireEffect(device, Intern(u"Stock_Layered"))
                                              ->NewInstance()
                                              ->GetInterface(LayeredEffectInstance::InterfaceID()));
  // The same instance becomes both layers, so a change to its values shows in both.
  layered->AddLayer(base);
  layered->InsertLayer(0, base);
  return layered;
}

// Lights, shadows and schemes.
GraphicScheme* createScheme(AVirtualDevice* device, AFragment* fragment, AFragment* shadow) {
  auto* light = new LightInstance(3, false);
  light->ShaderFragment(LightInstance::CreateStandardLightFragment(3));
  // Replaces the standard fragment that was set just before.
  light->ShaderFragment(fragment);
  BasicLightProperties* properties = light->LightProperties();
  properties->Kind(10);
  properties->Color({1, 1, 1});
  properties->SpecularColor({1, 1, 1});
  properties->Position({0, 0, 1}, nullptr);
  properties->Direction({0, 0, 1});
  properties->Attenuation({0.1f, 2, 1});
  properties->SpotlightCone({1, 2});
  auto* shadower = new ShadowMapShadower;
  shadower->ShaderFragment(shadow);
  // The light gets a clone, which is why the fragment is given to the original first: the clone
  // takes it along.
  AutoPtr<AShadower> clone(dynamic_cast<AShadower*>(shadower->Clone()));
  light->Shadower(clone);
  // This AutoPtr alone makes a count of 1, so a higher one shows that somebody else holds the
  // clone. The parent is tested as well, since the lines below go through it.
  if (clone->RefCount() > 1 && clone->ParentLight()) {
    clone->ParentLight()->LightProperties()->ShadowMapTransform(mat4<float>());
    clone->ParentLight()->LightProperties()->ShadowMap(new TextureInstance);
    clone->ParentLight()->Stamp(device->UpdateStamp());
  }
  AParameterSet& values = clone->Parameters(0);
  // A shadower may have no "splits", and then nothing is set.
  if (AParameter* splits = values.Get(Intern(u"splits"))) splits->AsFloat4({1, 2, 3, 4});

  auto* environment = new IBLInstance;
  environment->AmbientShader(fragment);
  environment->SharpShader(fragment);
  environment->SpecularShader(fragment);
  environment->Parameters().Get(Intern(u"Glossy_tex"))->AsTexture(new TextureInstance);
  environment->AddVoidAttachment(Intern(u"attributes"), nullptr);

  auto* scheme = new GraphicScheme;
  scheme->AddInstance(light);
  scheme->AddInstance(environment);
  scheme->EnvironmentShadow(true);
  // Stamps the scheme's instances except the one that serves as its ambient shader.
  for (int i = 0; i < scheme->InstanceCount(); ++i)
    if (scheme->Instance(i) != scheme->AmbientShader()) scheme->Instance(i)->Stamp(1);
  return scheme;
}

// Two passes for transparent materials.
class TwoPassEffect : public LayeredEffect, public NetObjectCountImpl<TwoPassEffect> {
 public:
  explicit TwoPassEffect(AVirtualDevice* device) : LayeredEffect(device), mFirst(device) {
    mFormat = device->Caches()->Formats()->Acquire(1u);
    Parameters().Add(
        new AParameter(Intern(u"Two Pass Array"), nullptr, AParameter::EType(31), false, 0));
  }
  // Reports no textures of its own, so the index is -1 whichever is asked for.
  int TextureCount() override { return 0; }
  int TextureIndex(int) override { return -1; }
  AVertexFormat* RequiredVertexFormat(const EffectInstance*) override { return mFormat; }
  EffectInstance* NewInstance() override {
    return new LayeredEffectInstance(this, NextInstanceNumber());
  }
  void Activate(ADrawContext& context, bool flag) override {
    // While mKeepActive is set the effect counts as active already, and activating it again is
    // skipped.
    if (!mKeepActive) LayeredEffect::Activate(context, flag);
  }
  void Terminate() override { LayeredEffect::Terminate(); }
  void Update(ADrawContext& context, const EffectInstance& instance) override {
    LayeredEffect::Update(context, instance);
    // The first layer is applied after the base has updated. Without layers the base's work is all
    // there is.
    const auto& layers = instance.Values().Instances(1);
    if (layers.Count()) layers[0]->Apply(context);
  }
  unsigned GetPassCount(ADrawContext& context) override {
    return LayeredEffect::GetPassCount(context);
  }
  void ActivatePass(ADrawContext& context, unsigned pass) override {
    LayeredEffect::ActivatePass(context, pass);
    // If the setter can put its earlier settings back, nothing below runs. Otherwise they are made
    // one by one and take effect with Commit.
    if (mFirst.Reapply(false)) return;
    // Read from the device before the setter changes anything. A depth function of 2 becomes 4,
    // and others stay as they are.
    const int function = mDevice->DepthStencilState()->DepthFunction();
    mFirst.DepthWriteEnable(false);
    if (function == 2) mFirst.DepthFunction(ECompare(4));
    mFirst.Operation(EBlendOperation(1), 0);
    mFirst.SourceBlend(EBlend(1), 0);
    mFirst.DestinationBlend(EBlend(3), 0);
    mFirst.AlphaSourceBlend(EBlend(1), 0);
    mFirst.AlphaDestinationBlend(EBlend(2), 0);
    mFirst.BlendEnable(true, 0);
    mFirst.Commit();
  }
  // Undoes what ActivatePass set, once for all passes. Without it the blending and depth settings
  // would last into the next draw.
  void PassesFinished(ADrawContext&) override { mFirst.Restore(); }

 private:
  AutoPtr<AVertexFormat> mFormat;
  StateSetter mFirst;
};

// A caster's map and the camera that looks from the light.
bool updateShadow(AVirtualDevice* device, ARenderCamera* lightView, IRenderCamera* sceneCamera,
                  SBox3 casters, SBox3 receivers, AFragment* pass, ScriptInterpreter* interpreter) {
  ATarget* target = Utilities::ShadowHelper::CreateShadowMap(device, 2, 3, 1024);
  if (!target) return false;
  target->Name(UniqueStringTable::CreateUniqueName(u"ShadowMap"));
  // The fitting below changes the camera, so it works on a copy and leaves lightView alone. The
  // boxes are parameters by value for the same reason.
  const AutoPtr<ARenderCamera> camera(new ARenderCamera(*lightView));
  CameraList cascades(4);
  // Four cascades have five borders, counting both ends.
  float splits[5];
  Utilities::ShadowHelper::FitLight(*lightView, *sceneCamera, casters, receivers, cascades, splits,
                                    vec2<float>{0, 0});
  // FitLight was given the boxes as they came. From here on they are in the camera's view space,
  // so this can't move above it.
  casters.TransformAndRebox(*camera->ViewMatrix());
  receivers.TransformAndRebox(*camera->ViewMatrix());
  Utilities::ViewHelper::FitToBox(*camera, casters, false);
  // The first fit goes by the casters. This one follows it so that the receivers decide on near
  // and far.
  Utilities::ViewHelper::FitNearFarToBox(*camera, receivers, false);
  camera->TargetDistance(3);
  for (int i = 0; i < cascades.Count(); ++i)
    pass->Input(Intern(u"lightCameras"))->SetAt(i, cascades[i]);
  const vec2<float> kernel[9] = {};
  pass->Input(Intern(u"kernel9sArray"))->SetArray(kernel, 9);
  // Read after both fits, as they move the clips. With near at 1 and far at 11 this gives {10, 1,
  // 1, 0}.
  pass->Input(Intern(u"depthRangeInfo"))
      ->AsFloat4({camera->FarClip() - camera->NearClip(), 1, camera->NearClip(), 0});
  return interpreter->RenderFragment(pass, camera, nullptr, target);
}

// The graph of a rendering style, and the strokes that some have.
FragmentGraph* buildStyle(AFragment* scene, FragmentGraph* strokes) {
  using Helper = Utilities::ScriptFragmentHelper;
  Utilities::GraphBuildState state;
  state.mVisualEffects.mSSAO = true;
  state.mVisualEffects.mMode = 0;
  state.mImage.mPencilBlur = 1;
  state.mImage.mPencil = true;
  state.mImage.mMode = 1;
  state.mFill.mPastelBlur = 1;
  state.mFill.mToon = true;
  state.mEdges.mDilate = state.mEdges.mSilhouetteDilate = 1;
  state.mEdges.mMLAA = true;
  state.mEdges.mStrokeGraph = strokes;
  state.mCurrent.mValue = 0;
  // Each step takes the graph so far and returns the one to go on with, so its result has to
  // replace the old pointer.
  FragmentGraph* graph = Helper::CreateBackgroundGraph(state);
  if (state.mFill.mBeauty) graph = Helper::AppendBeautyGraph(state, graph);
  // There may be no graph up to here. Then this is skipped and the next step starts from the scene
  // instead.
  if (graph) graph = Helper::FragmentToFragmentGraph(graph, Intern(u"QVR_SFH_Beauty"));
  graph = Helper::AppendSSAOGraph(state, graph ? graph : scene);
  graph = state.mVisualEffects.mSSAO ? Helper::MakeImageLineAndMergeGraph(state, graph)
                                     : Helper::AppendNPRGraph(state, graph);
  ListOfRawFragments passes;
  // Nested graphs are searched too. The style has to yield at least one pass of type 16, as the
  // first one is used without a test.
  collectFragments(graph, EFragmentType(16), passes);
  auto* strokePass = static_cast<ScriptFragment*>(passes[0]);
  // RemoveCommand goes by name and couldn't tell the old command from the new one, so it comes
  // first. The new one goes to the front, ahead of the commands that need the renderer.
  strokePass->RemoveCommand(u"SetRenderer");
  strokePass->InsertCommand(0, u"SetRenderer", u"ScriptPipeRenderer", u"DrawAgent", nullptr,
                            nullptr, nullptr, nullptr);
  return graph;
}

void prepareStrokes(AVirtualDevice* device, ScriptInterpreter* interpreter, IWorld* world,
                    ATarget* color, ATarget* depth, IRenderCamera* camera) {
  AFragment* buffer = FragmentManager::Default().LoadFragment(Intern(u"VE_ItemBufferRender"));
  // From now on the factory answers this name with a clone, and the loaded fragment stays
  // untouched.
  ObjModel::Factory().ReplaceObject(buffer->Name(), dynamic_cast<IClone*>(buffer->Clone()));
  interpreter->SetArgument(Intern(u"::StdDrawAgents"), u"ConsolidationFilterAgent,DrawAgent");
  const AutoPtr<ItemBufferStage> stage(new ItemBufferStage(device, interpreter));
  stage->Initialize(true);
  camera->Prepare(*interpreter->DrawContext(), color, depth);
  // The stage gets what it needs by argument name, after Initialize and before Run.
  stage->Arguments().Get(Intern(u"DepthStencil"))->AsTarget(depth);
  stage->Arguments().Get(Intern(u"World"))->AsWorld(world);
  stage->Run(0.0, nullptr);
  KString file = ObjModel::FileHandler()->BaseFolder() + u"Textures/Scan03-512x256.tif";
  ASimpleTexture* texture = nullptr;
  // The texture is acquired only if the file is found, so a missing file isn't an error here.
  if (ObjModel::FileHandler()->FindFile(file, 3))
    device->Caches()->Textures()->Acquire(texture, Intern(file.String()), 1, -1, 0, 1);
}

// What starts the graphics of a viewer.
AVirtualDevice* startDevice(void* window, int width, int height) {
  // Comes before anything else of the layer is used, including the factory in the next line.
  Toolkit::Initialize();
  ObjModel::Factory().AddObject(Intern(u"NodeCountAgent"), new NodeCountAgent);
  FragmentManager fragments(0, u"Shaders/library");
  ACreationParameters parameters;
  parameters.mDeviceName = Intern(u"VirtualDeviceGL");
  parameters.mWidth = width;
  parameters.mHeight = height;
  parameters.mWindow = window;
  parameters.mWindowed = 1;
  parameters.mFormat = EFormat(52);
  AVirtualDevice* device = Sys::CreateVirtualDevice(parameters);
  // A level of 50 is enough, 49 isn't. The caller gets null in both cases and can't tell a missing
  // device from a weak one.
  if (!device || device->FeatureLevel() < 50) return nullptr;
  Text::TextSystem::Initialize(device);
  Sys::mDrawManager->VirtualDevice(device);
  Sys::mDrawManager->AddDynamicBufferSet(4, 100, 8, false);
  device->Restored().Add([](void*, AVirtualDevice*) {}, nullptr);
  ASwapChain* chain = device->Caches()->Targets()->AcquirePresentableTarget(device->Parameters(),
                                                                            false, false, true);
  // Takes the multisample type from the swap chain, as colour and depth targets that are drawn to
  // together must agree in it.
  ATarget* depth = device->Caches()->Targets()->AcquireTarget(
      width, height, device->Description().mDepthFormat, chain->MultiSampleType(), 0, 1, false, 0,
      false, false, false);
  device->SynchronizedSwap(true);
  chain->StereoActiveBuffer(1);
  chain->Present();
  // Given up before the purge below, so that the cache may let go of it.
  depth->EndUse();
  Sys::NextFrameStamp();
  ObjModel::mThresholdForGPUMemoryPaging = 0;
  device->Caches()->Targets()->Purge(device->Caches()->Targets()->Stamp());
  return device;
}

// A frame by scripts.
void drawFrame(ScriptsInterpreter& interpreter, AFragment* clear, AFragment* scene, IWorld* world,
               ARenderCamera* camera, ATarget* target, ALODStrategy* strategy, KString* agents) {
  ADrawContext& context = *interpreter.DrawContext();
  interpreter.SetArgument(Intern(u"::gLODStrategy"), strategy);
  context.Perspective(camera->IsPerspective());
  context.GlobalGraphicScheme(nullptr);
  context.Invalidate(2);
  context.BackgroundColor({0, 0, 0, 1});
  context.TileScale({1, 1});
  context.TileOffset({0, 0});
  clear->Input(Intern(u"clearFlag"))->AsInt(3);
  clear->Input(Intern(u"clearColor"))->AsFloat4({0, 0, 0, 1});
  // The same target is cleared here and drawn to by the scene, which therefore has to be rendered
  // second.
  clear->Input(Intern(u"final"))->AsTarget(target);
  interpreter.RenderFragment(clear);
  scene->Input(Intern(u"drawAgents"))->AsString(agents);
  scene->Input(Intern(u"camera"))->AsCamera(camera);
  // Activated after the clear, so that the scene is drawn with this camera's matrices.
  camera->Activate(context);
  interpreter.RenderFragment(scene, camera, world, target);
  // Two holders let go here: the interpreter and the parameters of the scene. The target can then
  // be resized or dropped before the next frame.
  interpreter.releaseTarget();
  ScriptsInterpreter::releaseTarget(scene);
}

// A renderer that is driven pass by pass.
class NativeRenderer : public FragmentRenderer {
 public:
  bool RenderFrame() override { return FragmentRenderer::RenderFrame(); }
  // Has to run before draw, which uses the three objects made here without testing them.
  void initialize(ADrawContext* context, AFragment* effect, ScriptInterpreter* interpreter);
  void draw(IRenderCamera* camera, ATarget* target, const vec2<float>* offsets);

 private:
  // Destroyed from the last to the first, so the passes go before the iterator they use, and that
  // goes before the accumulator.
  AutoPtr<GeneralAccumulator> mAccumulator;
  AutoPtr<MPAAIterator> mIterator;
  AutoPtr<MPAARenderer> mPasses;
};

class FrameAccumulator : public GeneralAccumulator {
 public:
  using GeneralAccumulator::GeneralAccumulator;
  void releaseTarget(AVirtualDevice* device) {
    // The texture gives up the target's raster before the target returns to the cache. With the
    // pointer null, a second call releases nothing twice.
    if (mTexture) mTexture->TheTexture(nullptr);
    if (mTarget) device->Caches()->Targets()->ReleaseTarget(mTarget);
    mTarget = nullptr;
  }
};

class MultiPassAAIterator : public MPAAIterator {
 public:
  using MPAAIterator::MPAAIterator;
  void releaseTarget(AVirtualDevice* device) {
    // Safe to repeat: once the pointer is null nothing more is released.
    if (mPassTarget) device->Caches()->Targets()->ReleaseTarget(mPassTarget);
    mPassTarget = nullptr;
  }
};

void NativeRenderer::initialize(ADrawContext* context, AFragment* effect,
                                ScriptInterpreter* interpreter) {
  // The device comes first, as all three objects take it. Each is then passed to the one that
  // builds on it: accumulator to iterator, iterator to passes.
  mDevice = context->VirtualDevice();
  mAccumulator = new FrameAccumulator(mDevice);
  mAccumulator->Format(mDevice->Parameters().mFormat);
  mIterator = new MultiPassAAIterator(mDevice, mAccumulator);
  mPasses = new MPAARenderer(mDevice, mIterator, this);
  mInterpreter = interpreter;
  Effect(effect);
}

void NativeRenderer::draw(IRenderCamera* camera, ATarget* target, const vec2<float>* offsets) {
  mPasses->SetJitterMode(3, 16, offsets);
  Box2<float> area;
  area.mMin = {0, 0};
  area.mMax = {1, 1};
  mAccumulator->TargetArea(area);
  // Size and sample type are taken from the target at every draw, before the passes run, so the
  // caller may use another target each time.
  mAccumulator->TargetSize(target->Width(), target->Height());
  mAccumulator->MultiSampleType(target->MultiSampleType());
  mPasses->RenderPasses(camera, nullptr, target);
  if (mIterator->IsFirstPass()) GetParameter(Intern(u"camera"))->AsCamera();
}

// A snapshot in tiles.
bool snapTiles(AVirtualDevice* device, ARenderCamera* camera, ScriptInterpreter& interpreter) {
  const vec2<float> most = TileIterator::RecommendedTileSize(device);
  UniformTileIterator tiles(device);
  tiles.Initialize(camera, {1500, 1000}, EFormat(52), EMultiSampleType(1), 0, 8, {512, 512});
  // The number of columns times the number of rows: 3 by 2 means 6 calls of Next. It is Next that
  // moves CurrentTile on, so the loop depends on it.
  const int count = tiles.GetTileNumber().x * tiles.GetTileNumber().y;
  while (tiles.CurrentTile() < count) {
    TileContext* tile = tiles.Next();
    // Ends the whole snapshot, even if earlier tiles succeeded.
    if (!tile->ColorTarget() || !tile->DepthTarget()) return false;
    int x0, y0, x1, y1;
    tile->Rect(x0, y0, x1, y1);
    // A recommended width of 1024 gives a scale of 0.5.
    interpreter.DrawContext()->TileScale({512 / most.x, 512 / most.y});
    // Takes off the same 8 that Initialize was given, then divides by the full picture's size: x0
    // at 8 gives 0, and 520 gives 512 / 1500, about 0.34.
    interpreter.DrawContext()->TileOffset({float(x0 - 8) / 1500, float(y0 - 8) / 1000});
    // A fresh copy for each tile, so that changes to the projection don't add up or reach the
    // caller's camera.
    const AutoPtr<ARenderCamera> overlay(new ARenderCamera(*camera));
    overlay->ProjMatrix()->M41(-(overlay->ProjMatrix()->M11() + float(x1 - y1)));
    // The matrix was changed in place, which the camera can't notice. Setting it again tells it.
    overlay->ProjMatrix(overlay->ProjMatrix());
  }
  return true;
}

// What a viewer picks.
void pick(ARenderCamera* camera, IWorld* world, float x, float y) {
  const AutoPtr<SelectionStage> stage(new SelectionStage(nullptr));
  stage->Initialize(true);
  SelectionContext context;
  context.Kind(3);
  context.Level(1);
  context.Hint(0);
  context.OutputType(0);
  context.Perspective(camera->IsPerspective());
  context.Flags(false, false);
  context.NearFarClips(0, 1);
  PointRegion region;
  region.Point({x, y});
  region.Tolerance(3);
  region.WindowSize({800, 600});
  IIntersectionList hits;
  AParameterSet& arguments = stage->Arguments();
  arguments.Get(Intern(u"Camera"))->AsCamera(camera);
  // The context, the region and the hits are locals passed as bare addresses, so they are good
  // only until this function returns. Run is called before that.
  arguments.Get(Intern(u"Selection Context"))->AsPointer(&context);
  // AsPointer loses the type, so the address must already be that of the base. It can differ from
  // the address of the whole object if there are several bases.
  arguments.Get(Intern(u"Selection Region"))->AsPointer(static_cast<ISelectionRegion2D*>(&region));
  arguments.Get(Intern(u"Intersection List"))->AsPointer(&hits);
  StringList agents;
  agents.Add(Intern(u"SWPickAgent"));
  arguments.Get(Intern(u"List of Agent Strings"))->AsStringArray(agents);
  arguments.Get(Intern(u"World"))->AsWorld(world);
  // Called through the interface, where a Run with other parameters in SelectionStage couldn't
  // hide it.
  IStage* const base = stage;
  base->Run(0, nullptr);
  for (int i = 0; i < hits.Count(); ++i)
    if (hits.At(i).Flags & 16) hits.At(i).RenderNode->Owner();
}

// Agents of the viewer.
class SelectionSwapAgent : public AAgent, public HeapOperators {
 public:
  IClone* Clone() override { return new SelectionSwapAgent; }
  bool BeginPass(ADrawContext& context, IWorld*, bool) override {
    // Takes the override out for the length of the pass and keeps it for the items made in Visit.
    // EndPass puts it back, so the two have to come in pairs.
    mOverride = context.OverrideEffectInstance();
    context.Invalidate(2);
    context.OverrideEffectInstance(nullptr);
    return true;
  }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override {
    ARenderNode* node = state->RenderNode();
    if (!node->IsOriginal()) node->RealizeNode(context, *state, children);
    if (node->Flags() & 32) node->GetAttachmentVoidData(BaseBucketKey::InterfaceID());
    CacheContainer items;
    // Without cached items for this level there is nothing to swap, and the answer differs from
    // that of a finished node.
    if (!AttributeLODList::GetClosestCacheContainer(
            node->Attributes(), items, AttributeLODList::BaseDataID(),
            AttributeLODList::UnstylizedID(), state->Level(1)))
      return EAgentControl(4);
    // New items share the cached geometry but get the kept effect. The cached ones aren't changed,
    // as the normal drawing uses them.
    for (int i = 0; i < items.Count(); ++i) {
      auto* item = new PooledRenderItem;
      item->RenderGeometry(items.At(i)->RenderGeometry());
      item->EffectInst(mOverride);
      state->AddItem(item);
    }
    for (int i = 0; i < state->ItemCount(); ++i)
      if (state->Item(i)->ObjectID() == -1) state->ExtractItem(i);
    return EAgentControl(1);
  }
  void EndPass(ADrawContext& context, IWorld*) override {
    context.Invalidate(2);
    context.OverrideEffectInstance(mOverride);
    mOverride = nullptr;
  }

 private:
  AutoPtr<EffectInstance> mOverride;
};

class LodAgent : public AAgent {
 public:
  // The real agent has to be registered before the first of these is made, as the passes go
  // straight to it.
  LodAgent() : mInner(dynamic_cast<AAgent*>(ObjModel::Factory().Create(Intern(u"LODAgent")))) {}
  ~LodAgent() override {
    if (mInner) mInner->Delete();
  }
  // Goes through the constructor, so the clone has an inner agent of its own. A shared one would
  // be deleted twice.
  IClone* Clone() override { return new LodAgent; }
  bool BeginPass(ADrawContext& context, IWorld* world, bool flag) override {
    // Clears the strategy before each pass, so one left there earlier has no effect.
    mInner->Inputs().Get(Intern(u"LOD Strategy"))->AsPointer(nullptr);
    return mInner->BeginPass(context, world, flag);
  }
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override {
    return mInner->Visit(context, state, children);
  }
  void EndPass(ADrawContext& context, IWorld* world) override { mInner->EndPass(context, world); }

 private:
  AAgent* mInner;
};

// Widgets that are drawn without a scene.
void drawWidget(ADrawContext* context, SimpleMesh* mesh, TextureInstance* texture,
                const float* positions, const float* coordinates) {
  AVirtualDevice* device = context->VirtualDevice();
  DrawManager* manager = Sys::mDrawManager;
  manager->Viewport({0, 0, 100, 100});
  manager->ViewportSet(true);
  auto* view = new SharedMatrix;
  view->mMatrix = ADevMatrix::ComputeViewMatrix({0, 0, 1}, {0, 0, -1}, {0, 1, 0});
  context->ViewMatrix(view);
  ADevMatrix mirror = ADevMatrix::Identity();
  // Turns x around: 0.25 becomes -0.25. The mirror is the last factor below, and matrices can't
  // change places without changing the result.
  mirror.M11(-1);
  auto* projection = new SharedMatrix;
  projection->mMatrix = ADevMatrix::Multiply(
      ADevMatrix::Multiply(ADevMatrix::ComputeFOVProjection(1, 1.5f, 0.001f, 2, true),
                           ADevMatrix::Translation(0.1f, 0, 0)),
      mirror);
  context->ProjMatrix(projection, nullptr);
  // Used only if the state found under this name really is a blend state.
  if (void* state = device->Caches()
                        ->RenderStates()
                        ->Acquire(Intern(u"BlendOver"))
                        ->GetInterface(ABlendState::InterfaceID()))
    device->BlendState(static_cast<ABlendState*>(state));
  EffectInstance* effect =
      device->Caches()->Effects()->Acquire(Intern(u"Stock_SolidT"))->NewInstance();
  auto* solid =
      static_cast<SolidEffectInstance*>(effect->GetInterface(SolidEffectInstance::InterfaceID()));
  solid->Texture(texture);
  solid->TextureAlphaFlag(true);
  solid->Color(1, 1, 1);
  solid->Opacity(0.5f);
  context->TextureLOD(ADrawContext::SizeToLOD(64));
  const unsigned indices[] = {0, 1, 2};
  // One set of two coordinates per vertex. The call takes arrays of sets and widths, and with a
  // single set the address of one variable serves for each.
  const int width = 2;
  manager->DrawIndexedPrimitive(*context, EPrimitiveType(4), 3, positions, effect, false, indices,
                                3, nullptr, nullptr, 1, &coordinates, &width);
  // The second way to draw: matrix, geometry, effect and flags are put into the context first, and
  // StdDraw takes them from there.
  context->WorldMatrix(new SharedMatrix);
  context->ActiveGeometry(mesh);
  context->ActiveEffectInstance(effect);
  context->Flags(context->Flags() | 2);
  manager->StdDraw(*context);

  ASimpleTexture* picture = nullptr;
  device->Caches()->Textures()->Acquire(picture, Intern(u"icon.png"), 64, 64, 1, EFormat(52), 0, 1,
                                        EResourceUsage(0), 0);
  TextureInstance icon(picture);
  icon.Sampler(AcquireSamplerState(device, ETextureFilter(21), ETextureAddress(1)));
}

}  // namespace QVR::Callers
