#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "QVR/Objects.h"

namespace QVR {

namespace Graphics {
class ScriptInterpreter;
}

namespace Devices {

using namespace Objects;

class AFragment;
class ARenderer;
class ASamplerState;
class ATarget;
class AVirtualDevice;
class FragmentGraph;
class IBaseRaster;
class InParameter;
class IRenderCamera;
class OutParameter;
class TextureInstance;

// What a parameter holds. Inputs that a graph shows as one share it.
class ParameterValue;

class AParameter : public ARefCounted, public AAttachable {
 public:
  enum EType : int {
    kNone = 0,
    kStruct = 1,
    kBool = 2,
    kInt = 3,
    kFloat = 5,
    kFloat2 = 6,
    kFloat3 = 7,
    kFloat4 = 8,
    kMatrix = 9,
    kAffineMatrix = 10,
    kTexture1D = 13,
    kTexture2D = 14,
    kTexture3D = 15,
    kTextureCube = 16,
    kSampler = 17,
    kString = 20,
    kPointer = 21,
    kWorld = 22,
    kRenderer = 23,
    kStringList = 24,
    kCamera = 25,
    kFragment = 26,
    kEffectInstances = 31,
    kTarget = 32,
  };
  static const int msRealType[34];  // each type itself, but the affine matrix is a matrix
  static bool IsTextureType(EType type) { return type >= kTexture1D && type <= kTextureCube; }

  AParameter(UString* name, UString* semantic, EType type, bool notSharable, unsigned count);
  AParameter(const AParameter& other);  // with a value of its own
  AParameter& operator=(const AParameter&) = delete;
  ~AParameter() override;

  UString* Name() const { return mName; }
  virtual void Name(UString* name);
  UString* FirstName() const { return mFirstName; }  // the name under which it was created
  EType Type() const { return mType; }
  unsigned Count() const { return mCount; }  // length of an array, 0 for one value
  UString* Semantic() const { return mSemantic; }
  void Semantic(UString* semantic);
  const char* StructName() const { return mStructName.c_str(); }
  void StructName(const char* name);
  bool IsNotSharableParam() const { return mNotSharable; }
  virtual void IsNotSharableParam(bool notSharable);
  bool IsVaryingInput() const { return mVarying; }
  void IsVaryingInput(bool varying) { mVarying = varying; }

  bool IsSet() const;
  void Unset();

  // A value that was never set reads as 0, an empty text or null. Counted objects are counted.
  bool AsBool() const { return AsFloat() != 0; }
  void AsBool(bool value) { AsFloat(value); }
  int AsInt() const { return int(AsFloat()); }
  void AsInt(int value) { AsFloat(float(value)); }
  float AsFloat() const { return Numbers()[0]; }
  void AsFloat(float value) { SetNumbers(&value, 1); }
  vec2<float> AsFloat2() const { return {Numbers()[0], Numbers()[1]}; }
  void AsFloat2(const vec2<float>& value) { SetNumbers(&value.x, 2); }
  vec3<float> AsFloat3() const { return {Numbers()[0], Numbers()[1], Numbers()[2]}; }
  void AsFloat3(const vec3<float>& value) { SetNumbers(&value.x, 3); }
  vec4<float> AsFloat4() const { return {Numbers()[0], Numbers()[1], Numbers()[2], Numbers()[3]}; }
  void AsFloat4(const vec4<float>& value) { SetNumbers(&value.x, 4); }
  mat4<float> AsMatrix() const;
  void AsMatrix(const mat4<float>& value) { SetNumbers(value.m, 16); }
  void AsMatrix(const ADevMatrix& value) { SetNumbers(value.mMatrix.m, 16); }

  TextureInstance* AsTexture() const;
  void AsTexture(TextureInstance* value);
  ASamplerState* AsSampler() const;
  void AsSampler(ASamplerState* value);
  ATarget* AsTarget() const;
  void AsTarget(IBaseRaster* value);  // a raster that is no target counts as null
  IRenderCamera* AsCamera() const;
  void AsCamera(IRenderCamera* value);
  IWorld* AsWorld() const;
  void AsWorld(IWorld* value);
  ARenderer* AsRenderer() const;
  void AsRenderer(ARenderer* value);
  AFragment* AsFragment() const;
  void AsFragment(AFragment* value);
  void* AsPointer() const;
  void AsPointer(void* value);
  ARefCounted* AsObject() const;  // a pointer that is counted
  void AsObject(ARefCounted* value);
  KString* AsString() const;      // null when never set
  void AsString(KString* value);  // keeps this very pointer; the caller's text must live on
  void AsString(const KString& value);
  void AsString(const char16_t* value) { AsString(KString(value)); }
  const StringList& AsStringArray() const;
  void AsStringArray(const StringList& value);

  // Arrays: all elements at once, read back by Element; cameras one by one.
  void SetArray(const vec2<float>* values, int n) { SetElements(&values->x, 2, n); }
  void SetArray(const vec4<float>* values, int n) { SetElements(&values->x, 4, n); }
  void SetArray(const mat4<float>* values, int n) { SetElements(values->m, 16, n); }
  void SetAt(int i, IRenderCamera* camera);
  IRenderCamera* CameraAt(int i) const;

  // The numbers as they are stored: 16 for one value, else the elements one after the other.
  const float* Numbers() const;
  int NumberCount() const;

  ParameterValue* Value() const { return mValue; }
  void ShareValue(ParameterValue* value);

 protected:
  ParameterValue& Change();
  void SetNumbers(const float* values, int n);
  void SetElements(const float* values, int width, int n);

  UString* mName;
  UString* mFirstName;
  UString* mSemantic;
  EType mType;
  unsigned mCount;
  bool mNotSharable, mVarying = false;
  std::string mStructName;
  AutoPtr<ParameterValue> mValue;
};
using ParameterList = _ArrayList<AParameter*>;

// A parameter of a fragment.
class AFragmentParameter : public AParameter, public IClone {
 public:
  AFragmentParameter(AFragment* parent, UString* name, EType type, unsigned count)
      : AParameter(name, nullptr, type, false, count), mParent(parent) {}
  AFragment* ParentFragment() const { return mParent; }
  void ParentFragment(AFragment* parent) { mParent = parent; }

 protected:
  AFragment* mParent;  // not counted
};

class InParameter : public AFragmentParameter {
 public:
  using AFragmentParameter::AFragmentParameter;
  InParameter(const InParameter& other) : AFragmentParameter(other) {}  // without connection
  ~InParameter() override;
  IClone* Clone() override { return new InParameter(*this); }
  OutParameter* Connection() const { return mConnection; }

 private:
  friend class FragmentGraph;
  OutParameter* mConnection = nullptr;
};

class OutParameter : public AFragmentParameter {
 public:
  using AFragmentParameter::AFragmentParameter;
  OutParameter(const OutParameter& other) : AFragmentParameter(other) {}  // without connections
  ~OutParameter() override;
  IClone* Clone() override { return new OutParameter(*this); }
  int ConnectionCount() const { return int(mConnections.size()); }
  InParameter* Connection(int i) const { return mConnections[i]; }

 private:
  friend class FragmentGraph;
  std::vector<InParameter*> mConnections;
};

// An output that gives the value of an input.
class AliasParameter : public OutParameter {
 public:
  AliasParameter(AFragment* parent, InParameter* input)
      : OutParameter(parent, input->Name(), input->Type(), input->Count()), mInput(input) {
    StructName(input->StructName());
  }
  InParameter* Input() const { return mInput; }

 private:
  InParameter* mInput;
};

class AParameterSet {
 public:
  int Count() const { return int(mParameters.size()); }
  AParameter* At(int i) const { return mParameters[i]; }
  int Find(UString* name) const;  // -1: none
  AParameter* Get(UString* name) const;
  void Add(AParameter* parameter) { mParameters.emplace_back(parameter); }
  void Reset();  // drops all values

 private:
  std::vector<AutoPtr<AParameter>> mParameters;
};

enum EFragmentType : int {
  kFragmentNone = 0,
  kStructureFragment = 1,
  kSelectorFragment = 2,
  kOutputsFragment = 4,
  kAccumulatorFragment = 5,
  kGraphFragment = 6,
  kFunctionFragment = 7,
  kTextureFunctionFragment = 13,
  kVertexFragment = 14,
  kScriptFragmentType = 16,
};

// A named function with typed inputs and outputs, or a graph or script that looks like one.
class AFragment : public ARefCounted, public IClone, public IBaseInterface, public INamed {
 public:
  QVR_INTERFACE(AFragment, IBaseInterface, u"QVR.Devices.AFragment")

  AFragment() = default;
  AFragment(const AFragment& other);  // the parameters' connections are not copied
  ~AFragment() override;

  UString* Name() const override { return mName; }
  void Name(UString* name);
  EFragmentType FragmentType() const { return mType; }
  void FragmentType(EFragmentType type);
  int KindNumber() const { return mKindNumber; }  // only stored
  void KindNumber(int number) { mKindNumber = number; }
  const KString& Description() const { return mDescription; }
  void Description(const char16_t* text) { mDescription = text; }
  void AddKeyword(UString* keyword) { mKeywords.push_back(keyword); }
  int KeywordCount() const { return int(mKeywords.size()); }
  UString* Keyword(int i) const { return mKeywords[i]; }

  int InputCount() { return Refresh(), int(mInputs.size()); }
  InParameter* Input(int i);          // null when out of range, also below
  InParameter* Input(UString* name);  // by its name, else by the name it was created with
  void AddInput(InParameter* input);
  void RemoveInput(int i);
  int OutputCount() const { return int(mOutputs.size()); }
  OutParameter* Output(int i) const;
  OutParameter* Output(UString* name) const;
  void AddOutput(OutParameter* output);

  FragmentGraph* Graph() const { return mGraph; }  // the graph it is a member of

 protected:
  virtual void Refresh() {}
  std::vector<AutoPtr<InParameter>> mInputs;
  std::vector<AutoPtr<OutParameter>> mOutputs;

 private:
  friend class FragmentGraph;
  UString* mName = nullptr;
  EFragmentType mType = kFragmentNone;
  int mKindNumber = 0;
  KString mDescription;
  std::vector<UString*> mKeywords;
  FragmentGraph* mGraph = nullptr;
};
using ListOfRawFragments = _ArrayList<AFragment*>;

// A function's text in one shading language.
class SourceImplementation : public ARefCounted {
 public:
  SourceImplementation(UString* renderer, UString* language, float version, float);

  UString* Language() const { return mLanguage; }
  void Language(UString* language) { mLanguage = language; }
  float Version() const { return mVersion; }
  void Version(float version) { mVersion = version; }
  const char* FunctionName() const { return mFunctionName.c_str(); }
  void FunctionName(const char* name) { mFunctionName = name ? name : ""; }
  const char* Source(int) const { return mSource.c_str(); }
  void Source(int, const char* text) { mSource = text ? text : ""; }
  // The function that runs for each vertex; its name has an "i" before the main function's.
  const char* AlternateSource(int) const { return mAlternateSource.c_str(); }
  void AlternateSource(int, const char* text) { mAlternateSource = text ? text : ""; }
  // Text that stands before all functions, once for each name.
  void AddDeclaration(UString* name, const char* text) { mDeclarations.emplace_back(name, text); }
  const auto& Declarations() const { return mDeclarations; }

 private:
  UString* mLanguage;
  float mVersion;
  std::string mFunctionName, mSource, mAlternateSource;
  std::vector<std::pair<UString*, std::string>> mDeclarations;
};

class ShadeFragment : public AFragment {
 public:
  QVR_INTERFACE(ShadeFragment, AFragment, u"QVR.Devices.ShadeFragment")

  explicit ShadeFragment(int = 0) {}
  IClone* Clone() override { return new ShadeFragment(*this); }

  void AddImplementation(SourceImplementation* implementation);
  int ImplementationCount() const { return int(mImplementations.size()); }
  SourceImplementation* Implementation(int i) const { return mImplementations[i]; }

 private:
  std::vector<AutoPtr<SourceImplementation>> mImplementations;
};

// Connected fragments that act as one. Its inputs are the open inputs of its members, in the order
// in which a walk from the root, depth first, meets them. Sharable inputs of one name and type are
// one input; others are called "member_input".
class FragmentGraph : public AFragment {
 public:
  QVR_INTERFACE(FragmentGraph, AFragment, u"QVR.Devices.FragmentGraph")

  FragmentGraph() { FragmentType(kGraphFragment); }
  FragmentGraph(const FragmentGraph& other);
  ~FragmentGraph() override;
  IClone* Clone() override { return new FragmentGraph(*this); }

  // Takes the fragment of `root` and all that feeds it; the root becomes an output. With plain
  // names, inputs that are not sharable keep their own name.
  void AddGraph(OutParameter* root, bool plainNames);
  int FragmentCount() const { return int(mMembers.size()); }
  AFragment* Fragment(int i) const { return mMembers[i]; }
  void AddFragment(AFragment* fragment);
  void RemoveFragment(AFragment* fragment);  // with its connections
  void RescanInputs();

  static void Connect(OutParameter* from, InParameter* to);  // replaces an earlier source
  static void Disconnect(InParameter* input);
  static void Disconnect(OutParameter* output);  // from all that it feeds

  // Runs the script fragments that `output` needs; true when it has a value.
  bool Interpret(Graphics::ScriptInterpreter& interpreter, OutParameter* output);

  InParameter* ExposedInput(const InParameter* ofMember);  // the graph's input that stands for it

 protected:
  void Refresh() override;

 private:
  class Exposed;
  class Result;
  friend OutParameter* innerOutput(OutParameter* output);

  std::vector<AutoPtr<AFragment>> mMembers;
  bool mPlainNames = false;
  unsigned mScanned = 0;  // the edit count at the last scan
};

// The output that a graph's output stands for, through all nested graphs.
OutParameter* innerOutput(OutParameter* output);

// An accumulator's selector and a selector's index say how a graph is built: they are fixed when it
// is compiled, and no graph shows them as inputs.
bool isStructureInput(const AFragment& fragment, const InParameter& input);

// Counts all changes of names, marks and connections in the process.
unsigned graphEdits();

class FragmentInputs {
 public:
  static ParameterList mPixelInputs;
  static void CreateDefaultPixelInputs();  // the values that come from the vertices
};

class FragmentCompiler {
 public:
  explicit FragmentCompiler(AVirtualDevice* device) : mDevice(device) {}
  // Writes the text for the graph that ends at `root`. False for null.
  bool CompileShader(int shaderType, bool, UStringA* name, OutParameter* root);
  const char* FxFullSource(int* length) const;

 private:
  AVirtualDevice* mDevice;
  std::string mText;
};

}  // namespace Devices

namespace Graphics {

using namespace Devices;

// Finds fragments by name. They are compiled in, so a missing library file is no error.
class FragmentManager {
 public:
  FragmentManager(int mode, const KString& path);
  AFragment* LoadFragment(UString* name) const;  // the prototype, or null
  static FragmentManager& Default();
};

}  // namespace Graphics
}  // namespace QVR
