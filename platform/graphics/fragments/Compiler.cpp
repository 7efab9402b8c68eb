// FragmentCompiler of QVR/Fragments.h.
#include <charconv>
#include <set>
#include <unordered_map>

#include "QVR/Devices.h"
#include "krPicture/Text.h"
#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/fragments/Prelude.h"
#include "platform/graphics/fragments/Program.h"

// Turns a graph of fragments into the text of a pixel and a vertex shader, by a depth-first walk
// from the effect's output: each fragment becomes a function, each output that is needed a call of
// it and a variable. Outputs are remembered by block, so the walk is linear in the connections for
// each kind of light. An accumulator opens a block for each element of its selector; what doesn't
// depend on the element is written outside of it (loop-invariant code motion).
//
// No value of a parameter enters the text, so that one program serves all materials of a structure.
// Names in the text: m[] holds the effect's parameters, s[] the scheme's, l[] the lights' and g[]
// where each kind of light begins and how many there are; tN are textures, yN values of the system,
// wN what vertices hand to pixels, oN the results and vN everything in between.

namespace QVR::Devices {

namespace {

using EType = AParameter::EType;

std::string number(int value) { return std::to_string(value); }

std::string number(float value) {
  char text[32];
  std::string out(text, std::to_chars(text, text + sizeof text, value).ptr);
  if (!std::isfinite(value)) return "0.0";
  if (out.find_first_of(".e") == std::string::npos) out += ".0";
  return out;
}

struct Value {
  std::string text;
  EType type = AParameter::kNone;
  std::string structName;
};

std::string typeName(EType type, const std::string& structName = {}) {
  switch (type) {
    case AParameter::kBool:
      return "bool";
    case AParameter::kInt:
      return "int";
    case AParameter::kFloat:
      return "float";
    case AParameter::kFloat2:
      return "vec2";
    case AParameter::kFloat3:
      return "vec3";
    case AParameter::kFloat4:
      return "vec4";
    case AParameter::kMatrix:
    case AParameter::kAffineMatrix:
      return "mat4";
    case AParameter::kStruct:
      return structName;
    default:
      return "int";
  }
}

bool isFloat(EType type) { return type >= AParameter::kFloat && type <= AParameter::kFloat4; }

std::string zero(EType type) {
  if (type == AParameter::kBool) return "false";
  if (type == AParameter::kInt || AParameter::IsTextureType(type)) return "0";
  if (type == AParameter::kFloat) return "0.0";
  return typeName(type) + "(0.0)";
}

// A value as one of another type: components that are too many are cut, a single one is repeated,
// and a missing fourth is 1.
std::string convert(const Value& value, EType to) {
  EType from = value.type;
  if (AParameter::msRealType[from] == AParameter::msRealType[to]) return value.text;
  std::string text = value.text;
  if (from == AParameter::kBool || from == AParameter::kInt) {
    text = "float(" + text + ")";
    from = AParameter::kFloat;
  }
  if (!isFloat(from)) return zero(to);
  if (!isFloat(to)) {
    if (from != AParameter::kFloat) text = "(" + text + ").x";
    if (to == AParameter::kBool) return "(" + text + " != 0.0)";
    return to == AParameter::kInt ? "int(" + text + ")" : zero(to);
  }
  if (from == to) return text;
  if (from == AParameter::kFloat)
    return to == AParameter::kFloat4 ? "vec4(vec3(" + text + "), 1.0)"
                                     : typeName(to) + "(" + text + ")";
  if (from > to) {
    static const char* const parts[] = {".x", ".xy", ".xyz"};
    return "(" + text + ")" + parts[to - AParameter::kFloat];
  }
  return typeName(to) + "(" + text + (to == AParameter::kFloat4 ? "" : ", 0.0)") +
         (to != AParameter::kFloat4     ? ""
          : from == AParameter::kFloat3 ? ", 1.0)"
                                        : ", 0.0, 1.0)");
}

// A value as a constant, for inputs that nobody can reach from outside.
std::string literal(const AParameter& parameter) {
  const float* n = parameter.Numbers();
  switch (parameter.Type()) {
    case AParameter::kBool:
      return n[0] != 0 ? "true" : "false";
    case AParameter::kInt:
      return number(int(n[0]));
    case AParameter::kFloat:
      return number(n[0]);
    default:
      break;
  }
  const int width = isFloat(parameter.Type())   ? parameter.Type() - AParameter::kFloat + 1
                    : slotCount(parameter) == 4 ? 16
                                                : 0;
  if (!width) return zero(parameter.Type());
  std::string text = typeName(parameter.Type()) + "(";
  for (int i = 0; i < width; ++i) text += (i ? ", " : "") + number(n[i]);
  return text + ")";
}

// The text for this language, else the first.
const SourceImplementation* implementationOf(AFragment& fragment) {
  static UString* const cg = Intern(u"Cg");
  auto* shade = dynamic_cast<ShadeFragment*>(&fragment);
  if (!shade || !shade->ImplementationCount()) return nullptr;
  for (int i = 0; i < shade->ImplementationCount(); ++i)
    if (shade->Implementation(i)->Language() == cg) return shade->Implementation(i);
  return shade->Implementation(0);
}

// Reads a parameter from slots of four floats.
Value fromBlock(const char* block, int slot, const AParameter& parameter) {
  const EType type = parameter.Type();
  const auto element = [&](int i) -> std::string {
    const std::string at = std::string(block) + "[" + number(slot + i) + "]";
    switch (type) {
      case AParameter::kBool:
        return "(" + at + ".x != 0.0)";
      case AParameter::kInt:
        return "int(" + at + ".x)";
      case AParameter::kFloat:
        return at + ".x";
      case AParameter::kFloat2:
        return at + ".xy";
      case AParameter::kFloat3:
        return at + ".xyz";
      case AParameter::kFloat4:
        return at;
      default:
        break;
    }
    std::string text = "mat4(";
    for (int k = 0; k < 4; ++k)
      text += (k ? ", " : "") + (std::string(block) + "[" + number(slot + i + k) + "]");
    return text + ")";
  };
  if (!parameter.Count()) return {element(0), type, {}};
  const int step = slotCount(parameter) / int(parameter.Count());
  std::string text = typeName(type) + "[" + number(int(parameter.Count())) + "](";
  for (int i = 0; i < int(parameter.Count()); ++i) text += (i ? ", " : "") + element(i * step);
  return {text + ")", type, {}};
}

// The code of one block. Its text comes behind everything that its parent held when it ended.
struct Scope {
  Scope* parent = nullptr;
  int depth = 1;
  std::string text;
  std::unordered_map<const OutParameter*, Value> values;
  // Inside an accumulator's block: the selector, and which of its elements the block stands for.
  UString* selector = nullptr;
  InParameter* element = nullptr;  // a connected input, or null for a light
  int kind = 0;                    // of the light
  std::string light;               // its place in the scheme's block

  void Line(const std::string& line) { text += std::string(2 * depth, ' ') + line + "\n"; }
};

// What the open inputs of a tree of fragments mean.
struct Source {
  int owner = -1;  // -1: the effect; 0 to 2: the environment; then light and shadower of each kind
  std::string light;       // the light's place in the scheme's block
  Scope* scope = nullptr;  // where its code goes; for the effect as far out as it can
};

class Compiler;

// One shader stage: functions and code.
class Stage {
 public:
  Stage(Compiler& compiler, bool isVertex) : mCompiler(compiler), mIsVertex(isVertex) {}

  Value Output(OutParameter* output, const Source& source, Scope& scope);
  Value Input(InParameter* input, const Source& source, Scope& scope);

  std::string mFunctions;
  Scope mMain;

 private:
  Value Found(OutParameter* output, const Source& source, Scope& scope);
  Value Open(InParameter* top, InParameter* input, const Source& source, Scope& scope);
  Value Call(AFragment& fragment, OutParameter& output, const Source& source, Scope& scope,
             Scope& home);
  Value VertexFragment(AFragment& fragment, OutParameter& output, const Source& source);
  Value Element(AFragment& selector, OutParameter& output, const Source& source, Scope& scope);
  Value Light(int kind, const std::string& light, Scope& scope);
  Value Accumulated(AFragment& accumulator, InParameter* value, const Source& source, Scope& scope);
  void Accumulate(AFragment& accumulator, AFragment& selector, const Source& source, Scope& home);
  template <class Body>
  void ForEachElement(AFragment& selector, Scope& home, Body body);
  Scope& Home(AFragment& fragment, const Source& source, Scope& scope);
  std::string Arguments(AFragment& fragment, const Source& source, Scope& scope);
  std::string Function(const SourceImplementation& implementation, bool alternate);

  Compiler& mCompiler;
  const bool mIsVertex;
  std::unordered_map<std::string, std::string> mFunctionNames;  // by text
  std::set<UString*> mDeclared;
  std::vector<std::pair<OutParameter*, int>> mOpen;  // being written, by what owner
};

class Compiler {
 public:
  Compiler(const EffectShape& effect, const SchemeShape& scheme)
      : mEffect(effect), mScheme(scheme), mPixel(*this, false), mVertex(*this, true) {
    for (std::size_t i = 0; i < effect.parameters.size(); ++i) {
      mParameters[effect.parameters[i].input] = int(i);
      for (InParameter* same : effect.parameters[i].sameAs) mParameters[same] = int(i);
    }
    for (std::size_t i = 0; i < scheme.values.size(); ++i)
      mSchemeValues[scheme.values[i].parameter] = int(i);
  }
  Program Run();

  bool DependsOn(AFragment& fragment, UString* selector);
  AFragment* SelectorOf(AFragment& accumulator);
  std::string NewName() { return "v" + number(mNames++); }
  std::string Sampler(InParameter* texture, InParameter* sampler, const Source& source);
  std::string SystemValue(const InParameter& input);
  // The value of an open input of the effect or the scheme; without text if it has none.
  Value Parameter(InParameter* top, const Source& source);

  const EffectShape& mEffect;
  const SchemeShape& mScheme;
  Program mProgram;
  Stage mPixel, mVertex;
  std::string mVaryings, mVaryingsOut;  // of fragments that run for each vertex
  int mVaryingCount = 0;
  std::unordered_map<OutParameter*, Value> mVertexOutputs;

 private:
  int TextureParameter(InParameter* input, const Source& source, Program::Origin& origin);
  AFragment* FindSelector(AFragment* fragment, UString* name, std::set<AFragment*>& visited);
  void Results(std::string& text);
  std::string PixelText();
  std::string VertexText() const;

  std::unordered_map<const InParameter*, int> mParameters, mSchemeValues;
  std::map<std::pair<AFragment*, UString*>, bool> mDependencies;
  int mNames = 0;
  std::string mOutputs;
};

// An accumulator sums over its selector, so its results no longer depend on it.
bool Compiler::DependsOn(AFragment& fragment, UString* selector) {
  if (fragment.FragmentType() == kSelectorFragment && fragment.Name() == selector) return true;
  const auto [place, isNew] = mDependencies.emplace(std::pair(&fragment, selector), false);
  if (!isNew) return place->second;
  if (fragment.FragmentType() == kAccumulatorFragment) {
    AFragment* own = SelectorOf(fragment);
    if (own && own->Name() == selector) return false;
  }
  bool depends = false;
  for (int i = 0; i < fragment.InputCount() && !depends; ++i) {
    InParameter* top;
    OutParameter* source = sourceOf(fragment.Input(i), top);
    depends = source && source->ParentFragment() && DependsOn(*source->ParentFragment(), selector);
  }
  return mDependencies[{&fragment, selector}] = depends;
}

AFragment* Compiler::FindSelector(AFragment* fragment, UString* name,
                                  std::set<AFragment*>& visited) {
  if (!fragment || !visited.insert(fragment).second) return nullptr;
  if (fragment->FragmentType() == kSelectorFragment && (!name || fragment->Name() == name))
    return fragment;
  for (int i = 0; i < fragment->InputCount(); ++i) {
    InParameter* top;
    OutParameter* source = sourceOf(fragment->Input(i), top);
    if (!source) continue;
    if (AFragment* found = FindSelector(source->ParentFragment(), name, visited)) return found;
  }
  return nullptr;
}

AFragment* Compiler::SelectorOf(AFragment& accumulator) {
  UString* name = nullptr;
  for (int i = 0; i < accumulator.InputCount(); ++i) {
    const InParameter& input = *accumulator.Input(i);
    if (input.Type() == AParameter::kString && input.AsString() && !input.AsString()->IsEmpty())
      name = Intern(input.AsString()->String());
  }
  std::set<AFragment*> visited;
  return FindSelector(&accumulator, name, visited);
}

int Compiler::TextureParameter(InParameter* input, const Source& source, Program::Origin& origin) {
  const auto* top = dynamic_cast<InParameter*>(&valueOf(*input));
  if (!top) return -1;
  if (originOf(*top) == Origin::kSystem) {
    auto& all = mProgram.systemTextures;
    origin = Program::kOfSystem;
    all.push_back(new AParameter(top->Name(), top->Semantic(), top->Type(), false, 0));
    return int(all.size()) - 1;
  }
  if (source.owner >= 0) origin = Program::kOfScheme;
  const auto& table = source.owner >= 0 ? mSchemeValues : mParameters;
  const auto found = table.find(top);
  return found == table.end() ? -1 : found->second;
}

// One uniform for each pair of texture and sampler.
std::string Compiler::Sampler(InParameter* texture, InParameter* sampler, const Source& source) {
  Program::Texture entry{Program::kOfEffect, -1, -1,
                         texture ? texture->Type() : AParameter::kTexture2D};
  if (texture) entry.texture = TextureParameter(texture, source, entry.origin);
  if (entry.origin != Program::kOfSystem)
    entry.sampler = TextureParameter(sampler, source, entry.origin);
  auto& all = mProgram.textures;
  const auto found = std::find(all.begin(), all.end(), entry);
  const int i = int(found - all.begin());
  if (found == all.end()) all.push_back(entry);
  mProgram.usesScheme |= entry.origin == Program::kOfScheme;
  return "t" + number(i);
}

std::string Compiler::SystemValue(const InParameter& input) {
  if (const auto* known = systemValue(input.Semantic()))
    return convert({known->text, known->type, {}}, input.Type());
  const bool isWhole = input.Type() == AParameter::kBool || input.Type() == AParameter::kInt;
  const EType type = isWhole ? AParameter::kFloat : input.Type();
  auto& all = mProgram.systemValues;
  const auto found = std::find_if(all.begin(), all.end(), [&](const auto& value) {
    return value->Semantic() == input.Semantic() && value->Type() == type;
  });
  const int i = int(found - all.begin());
  if (found == all.end())
    all.push_back(new AParameter(input.Name(), input.Semantic(), type, false, 0));
  return convert({"y" + number(i), type, {}}, input.Type());
}

Value Compiler::Parameter(InParameter* top, const Source& source) {
  if (source.owner < 0) {
    const auto found = mParameters.find(top);
    if (found == mParameters.end()) return {};
    return fromBlock("m", mEffect.parameters[found->second].slot, *top);
  }
  mProgram.usesScheme = true;
  if (const int slot = lightSlotOf(*top, source.owner); slot >= 0) {
    const auto at = [&](int k) { return "lightValue(" + source.light + ", " + number(k) + ")"; };
    if (slot == SchemeShape::kShadowMatrix)
      return {"mat4(" + at(6) + ", " + at(7) + ", " + at(8) + ", " + at(9) + ")",
              AParameter::kMatrix,
              {}};
    return {slot == SchemeShape::kCone ? at(slot) + ".xy" : at(slot) + ".xyz",
            slot == SchemeShape::kCone ? AParameter::kFloat2 : AParameter::kFloat3,
            {}};
  }
  const auto found = mSchemeValues.find(top);
  if (found == mSchemeValues.end()) return {};
  return fromBlock("s", mScheme.values[found->second].slot, *top);
}

Value Stage::Input(InParameter* input, const Source& source, Scope& scope) {
  InParameter* top = nullptr;
  if (OutParameter* output = sourceOf(input, top)) return Output(output, source, scope);
  return Open(top, input, source, scope);
}

// Each draw has another one. Pixels get it from the vertices, as a uniform of theirs that changes
// costs software drivers a copy of 33 kB.
bool isObjectID(const InParameter& input) {
  static UString* const name = Intern(u"objectID");
  return input.Name() == name && input.Type() == AParameter::kFloat4;
}

Value Stage::Open(InParameter* top, InParameter* input, const Source& source, Scope& scope) {
  static UString* const normalName = Intern(u"Nw");
  static UString* const glossName = Intern(u"gloss");
  const EffectShape& effect = mCompiler.mEffect;
  if (source.owner >= 0 && !mIsVertex) {  // lights and environment see the surface of the effect
    if (top->Name() == normalName && effect.normal && effect.normal->Output(0))
      return Output(innerOutput(effect.normal->Output(0)), {}, scope);
    if (top->Name() == glossName)
      return effect.gloss && effect.gloss->Output(0)
                 ? Output(innerOutput(effect.gloss->Output(0)), {}, scope)
                 : Value{"1.0", AParameter::kFloat, {}};
  }
  switch (originOf(*top)) {
    case Origin::kVertex: {
      const VertexValue& value = *vertexValue(top->Name());
      return {mIsVertex ? value.vertexText : value.pixelText, value.type, {}};
    }
    case Origin::kEnvironment: {
      const int k = environmentValue(*top);
      AFragment* shader = mCompiler.mScheme.environment[k];
      if (source.owner >= 0 || mIsVertex || !shader || !shader->Output(0))
        return {"vec3(0.0)", AParameter::kFloat3, {}};
      return Output(innerOutput(shader->Output(0)), {k, {}, &mMain}, mMain);
    }
    case Origin::kSystem:
      return {mCompiler.SystemValue(*top), top->Type(), {}};
    case Origin::kVertexFragment: {
      auto* fragment = dynamic_cast<AFragment*>(ObjModel::Factory().Find(top->Name()));
      if (!mIsVertex && fragment->Output(0)) return Output(fragment->Output(0), source, scope);
      break;
    }
    default: {
      if (AParameter::IsTextureType(top->Type())) return {"0", top->Type(), {}};
      if (source.owner < 0 && isObjectID(*top))
        return {mIsVertex ? "uObjectID" : "vertex_ObjectID", top->Type(), {}};
      Value value = mCompiler.Parameter(top, source);
      if (!value.text.empty()) return value;
    }
  }
  if (input->Type() != AParameter::kStruct) return {literal(*input), input->Type(), {}};
  const std::string name = mCompiler.NewName();  // a structure that nobody fills
  scope.Line(std::string(input->StructName()) + " " + name + ";");
  return {name, input->Type(), input->StructName()};
}

// The outermost block in which everything that the fragment reads is known.
Scope& Stage::Home(AFragment& fragment, const Source& source, Scope& scope) {
  if (source.scope) return *source.scope;
  Scope* home = &scope;
  while (home->parent && !(home->selector && mCompiler.DependsOn(fragment, home->selector)))
    home = home->parent;
  return *home;
}

// An output that needs itself counts as 0.
Value Stage::Output(OutParameter* output, const Source& source, Scope& scope) {
  const std::pair<OutParameter*, int> entry(output, source.owner);
  if (std::find(mOpen.begin(), mOpen.end(), entry) != mOpen.end())
    return {zero(output->Type()), output->Type(), {}};
  mOpen.push_back(entry);
  Value value = Found(output, source, scope);
  mOpen.pop_back();
  return value;
}

Value Stage::Found(OutParameter* output, const Source& source, Scope& scope) {
  AFragment* fragment = output->ParentFragment();
  if (!fragment) return {zero(output->Type()), output->Type(), {}};
  if (auto* alias = dynamic_cast<AliasParameter*>(output))
    return fragment->FragmentType() == kAccumulatorFragment
               ? Accumulated(*fragment, alias->Input(), source, scope)
               : Input(alias->Input(), source, scope);
  if (fragment->FragmentType() == kSelectorFragment)
    return Element(*fragment, *output, source, scope);
  if (fragment->FragmentType() == kStructureFragment) {  // a field of the structure
    const Value whole = Input(fragment->Input(0), source, scope);
    return {whole.text + "." + krPicture::toUtf8(output->Name()->String()), output->Type(), {}};
  }
  Scope& home = Home(*fragment, source, scope);
  if (const auto known = home.values.find(output); known != home.values.end()) return known->second;
  const Value value = fragment->FragmentType() == kVertexFragment && !mIsVertex
                          ? VertexFragment(*fragment, *output, source)
                          : Call(*fragment, *output, source, scope, home);
  return home.values[output] = value;
}

Value Stage::Call(AFragment& fragment, OutParameter& output, const Source& source, Scope& scope,
                  Scope& home) {
  const SourceImplementation* implementation = implementationOf(fragment);
  if (!implementation) return {zero(output.Type()), output.Type(), {}};
  const std::string arguments = Arguments(fragment, source, scope);
  const std::string name = mCompiler.NewName();
  home.Line(typeName(output.Type(), output.StructName()) + " " + name + " = " +
            Function(*implementation, fragment.FragmentType() == kVertexFragment) + "(" +
            arguments + ");");
  return {name, output.Type(), output.StructName()};
}

std::string Stage::Arguments(AFragment& fragment, const Source& source, Scope& scope) {
  std::string arguments;
  InParameter* texture = nullptr;
  for (int i = 0; i < fragment.InputCount(); ++i) {
    InParameter* input = fragment.Input(i);
    if (i) arguments += ", ";
    if (AParameter::IsTextureType(input->Type())) {
      texture = input;
      arguments += "0";
    } else if (input->Type() == AParameter::kSampler) {
      arguments += mCompiler.Sampler(texture, input, source);
    } else {
      arguments += convert(Input(input, source, scope), input->Type());
    }
  }
  return arguments;
}

// Each text stands once, under a name of its own: two fragments may define the same function.
std::string Stage::Function(const SourceImplementation& implementation, bool alternate) {
  for (const auto& [name, text] : implementation.Declarations())
    if (mDeclared.insert(name).second) mFunctions += text + "\n";
  const std::string text = alternate ? implementation.AlternateSource(0) : implementation.Source(0);
  const std::string name = std::string(alternate ? "i" : "") + implementation.FunctionName();
  const auto [place, isNew] =
      mFunctionNames.emplace(text, name + "_" + number(int(mFunctionNames.size())));
  if (isNew)
    mFunctions += "#define " + name + " " + place->second + "\n" + text + "\n#undef " + name + "\n";
  return place->second;
}

// The output of a fragment whose function runs for each vertex: its result is handed on to the
// pixels and passed through the fragment's main function.
Value Stage::VertexFragment(AFragment& fragment, OutParameter& output, const Source& source) {
  if (const auto known = mCompiler.mVertexOutputs.find(&output);
      known != mCompiler.mVertexOutputs.end())
    return known->second;
  auto& vertex = mCompiler.mVertex;
  const Value value =
      vertex.Output(&output, {source.owner, source.light, &vertex.mMain}, vertex.mMain);
  const std::string type = typeName(output.Type());
  const std::string varying = "w" + number(mCompiler.mVaryingCount++);
  mCompiler.mVaryings += "in " + type + " " + varying + ";\n";
  mCompiler.mVaryingsOut += "out " + type + " " + varying + ";\n";
  vertex.mMain.Line(varying + " = " + value.text + ";");
  const SourceImplementation* implementation = implementationOf(fragment);
  if (!implementation) return {zero(output.Type()), output.Type(), {}};
  const std::string name = mCompiler.NewName();
  mMain.Line(type + " " + name + " = " + Function(*implementation, false) + "(" + varying + ");");
  return mCompiler.mVertexOutputs[&output] = {name, output.Type(), {}};
}

// The irradiance that a light of the scheme sends, as `scope` sees it.
Value Stage::Light(int kind, const std::string& light, Scope& scope) {
  const SchemeShape::Kind& shape = mCompiler.mScheme.kinds[kind];
  mCompiler.mProgram.usesScheme = true;
  const std::string name = mCompiler.NewName();
  Value value{"irradiance(vec3(0.0), vec3(0.0), vec3(0.0, 0.0, 1.0))", AParameter::kStruct,
              "irradiance"};
  if (shape.light && shape.light->Output(0))
    value = Output(innerOutput(shape.light->Output(0)), {3 + 2 * kind, light, &scope}, scope);
  scope.Line("irradiance " + name + " = " + value.text + ";");
  if (shape.shadower && shape.shadower->Output(0)) {
    const Value shadow =
        Output(innerOutput(shape.shadower->Output(0)), {4 + 2 * kind, light, &scope}, scope);
    const std::string factor = convert(shadow, AParameter::kFloat3);
    scope.Line(name + ".diffuseI *= " + factor + ";");
    scope.Line(name + ".specularI *= " + factor + ";");
  }
  return {name, AParameter::kStruct, "irradiance"};
}

// The number behind a name, as in "light12"; -1 without one.
int trailingNumber(UString* name) {
  const std::u16string_view text = name ? name->String() : u"";
  std::size_t begin = text.size();
  while (begin > 0 && text[begin - 1] >= u'0' && text[begin - 1] <= u'9') --begin;
  // Six digits can't overflow.
  int value = begin == text.size() || text.size() - begin > 6 ? -1 : 0;
  for (std::size_t i = begin; value >= 0 && i < text.size(); ++i)
    value = value * 10 + text[i] - u'0';
  return value;
}

// Runs `body(block)` for each connected element, and for each kind of light that the open elements
// stand for. Several lights of one kind share a loop, so that a further one needs no new program.
// One alone needs none, and its values lie at a known place, which software drivers read much
// faster.
template <class Body>
void Stage::ForEachElement(AFragment& selector, Scope& home, Body body) {
  int first = 1 << 30, last = -1;  // of the lights
  const auto block = [&](const std::string& head, InParameter* element, int kind,
                         const std::string& light) {
    Scope inner;
    inner.parent = &home;
    inner.depth = home.depth + 1;
    inner.selector = selector.Name();
    inner.element = element;
    inner.kind = kind;
    inner.light = light;
    body(inner);
    if (inner.text.empty()) return;
    home.Line(head + "{");
    home.text += inner.text;
    home.Line("}");
  };
  for (int i = 0; i < selector.InputCount(); ++i) {
    InParameter* input = selector.Input(i);
    InParameter* top;
    if (input->Type() == AParameter::kInt) continue;  // the index
    if (sourceOf(input, top)) {
      block("", input, 0, "");
    } else if (input->Type() == AParameter::kStruct) {
      const int n = trailingNumber(input->Name());
      if (n < 0) continue;
      first = std::min(first, n);
      last = std::max(last, n);
    }
  }
  const SchemeShape& scheme = mCompiler.mScheme;
  for (int k = 0; k < int(scheme.kinds.size()) && last >= 0; ++k) {
    if (scheme.hasFirst && k == 0) {  // light 0, the environment's, stands by itself
      if (first == 0) block("", nullptr, k, "0");
      continue;
    }
    if (last == 0) break;
    mCompiler.mProgram.usesScheme = true;
    const std::string group = "g[" + number(k) + "]";
    const std::string light = scheme.kinds[k].single ? number(k) : "i" + number(home.depth);
    std::string head;
    if (!scheme.kinds[k].single)
      head = "for (int " + light + " = " + group + ".x; " + light + " < " + group + ".x + " +
             group + ".y; ++" + light + ") ";
    // Slot 11 holds a light's number. A selector that takes all 32 needs no test.
    if (last < 31) head += "if (lightValue(" + light + ", 11).x <= " + number(float(last)) + ") ";
    block(head, nullptr, k, light);
  }
}

Value Stage::Element(AFragment& selector, OutParameter& output, const Source& source,
                     Scope& scope) {
  Scope* block = &scope;
  while (block && block->selector != selector.Name()) block = block->parent;
  if (block) {
    if (const auto known = block->values.find(&output); known != block->values.end())
      return known->second;
    const Value value = block->element
                            ? Value{convert(Input(block->element, source, *block), output.Type()),
                                    output.Type(), output.StructName()}
                            : Light(block->kind, block->light, *block);
    return block->values[&output] = value;
  }
  // Outside of an accumulator: the element of the index input, known when the text is written.
  if (const auto known = mMain.values.find(&output); known != mMain.values.end())
    return known->second;
  int index = 0;
  for (int i = 0; i < selector.InputCount(); ++i)
    if (selector.Input(i)->Type() == AParameter::kInt) index = selector.Input(i)->AsInt();
  const std::string name = mCompiler.NewName();
  const std::string type = typeName(output.Type(), output.StructName());
  const bool isLight = output.Type() == AParameter::kStruct;
  mMain.Line(
      type + " " + name + " = " +
      (isLight ? "irradiance(vec3(0.0), vec3(0.0), vec3(0.0, 0.0, 1.0))" : zero(output.Type())) +
      ";");
  ForEachElement(selector, mMain, [&](Scope& inner) {
    if (inner.element) {
      if (trailingNumber(inner.element->Name()) != index) return;
      inner.Line(name + " = " + convert(Input(inner.element, source, inner), output.Type()) + ";");
    } else if (isLight && (inner.kind == 0 && mCompiler.mScheme.hasFirst) == (index == 0)) {
      inner.Line("if (lightValue(" + inner.light + ", 11).x == " + number(float(index)) + ") {");
      Scope chosen;
      chosen.parent = &inner;
      chosen.depth = inner.depth + 1;
      const Value light = Light(inner.kind, inner.light, chosen);
      chosen.Line(name + " = " + light.text + ";");
      inner.text += chosen.text;
      inner.Line("}");
    }
  });
  return mMain.values[&output] = {name, output.Type(), output.StructName()};
}

// Each output of an accumulator is the sum of its input over all elements of the selector.
Value Stage::Accumulated(AFragment& accumulator, InParameter* value, const Source& source,
                         Scope& scope) {
  AFragment* selector = mCompiler.SelectorOf(accumulator);
  if (!selector) return Input(value, source, scope);
  Scope& home = Home(accumulator, source, scope);
  OutParameter* output = nullptr;
  for (int i = 0; i < accumulator.OutputCount(); ++i)
    if (auto* alias = dynamic_cast<AliasParameter*>(accumulator.Output(i));
        alias && alias->Input() == value)
      output = accumulator.Output(i);
  if (!home.values.contains(output)) Accumulate(accumulator, *selector, source, home);
  return home.values[output];
}

void Stage::Accumulate(AFragment& accumulator, AFragment& selector, const Source& source,
                       Scope& home) {
  struct Sum {
    InParameter* input;
    std::string name;
  };
  std::vector<Sum> sums;
  for (int i = 0; i < accumulator.OutputCount(); ++i) {
    auto* alias = dynamic_cast<AliasParameter*>(accumulator.Output(i));
    if (!alias) continue;
    InParameter* top;
    const EType type = alias->Input()->Type();
    if (!sourceOf(alias->Input(), top)) {
      home.values[alias] = {zero(type), type, {}};
      continue;
    }
    const std::string name = mCompiler.NewName();
    home.Line(typeName(type) + " " + name + " = " + zero(type) + ";");
    home.values[alias] = {name, type, {}};
    sums.push_back({alias->Input(), name});
  }
  ForEachElement(selector, home, [&](Scope& inner) {
    for (const Sum& sum : sums)
      inner.Line(sum.name + " += " + convert(Input(sum.input, source, inner), sum.input->Type()) +
                 ";");
  });
}

void Compiler::Results(std::string& text) {
  OutParameter* root = mEffect.root ? innerOutput(mEffect.root) : nullptr;
  AFragment* fragment = root ? root->ParentFragment() : nullptr;
  const auto write = [&](int i, const Value& value) {
    mOutputs += "layout(location = " + number(i) + ") out vec4 o" + number(i) + ";\n";
    text += "  o" + number(i) + " = " + convert(value, AParameter::kFloat4) + ";\n";
  };
  if (!fragment) {
    write(0, {"vec4(0.0)", AParameter::kFloat4, {}});
  } else if (fragment->FragmentType() != kOutputsFragment) {
    write(0, mPixel.Output(root, {}, mPixel.mMain));
  } else {
    for (int i = 0; i < std::min(fragment->InputCount(), 4); ++i)
      write(i, mPixel.Input(fragment->Input(i), {}, mPixel.mMain));
  }
}

struct Varying {
  const char *type, *name, *value;
};
constexpr Varying kVaryings[] = {
    {"vec3", "vertex_Pm", "aPosition"},
    {"vec3", "vertex_Nm", "aNormal"},
    {"vec2", "vertex_U0", "aU0"},
    {"vec2", "vertex_U1", "aU1"},
    {"vec4", "vertex_C", "aColor"},
    {"vec3", "vertex_Pw", "world.xyz"},
    {"vec3", "vertex_Nw", "worldNormal()"},
    {"vec4", "vertex_PosC", "gl_Position"},
    {"flat vec4", "vertex_ObjectID", "uObjectID"},
    {"centroid vec4", "insideFromEye", "vec4(world.xyz - uEye.xyz, world.w)"},
    {"centroid vec3", "insideU0", "vec3(aU0, 1.0)"},
};

std::string blocks(const EffectShape& effect, const SchemeShape& scheme, const Program& program) {
  std::string text = kUniforms;
  int slots = 0;
  for (const auto& parameter : effect.parameters)
    slots = parameter.slot + slotCount(*parameter.input);
  if (slots)
    text += "layout(std140, binding = 2) uniform Effect { vec4 m[" + number(slots) + "]; };\n";
  if (program.usesScheme)
    text += "layout(std140, binding = 1) uniform Scheme {\n  vec4 l[" +
            number(scheme.room * SchemeShape::kLightSlots) + "];\n  ivec4 g[" +
            number(scheme.room) + "];\n  vec4 s[" + number(std::max(scheme.slots, 1)) +
            "];\n};\n#define lightValue(i, k) l[" + number(SchemeShape::kLightSlots) +
            " * (i) + (k)]\n";
  for (std::size_t i = 0; i < program.systemValues.size(); ++i)
    text += "layout(location = " + number(Program::kFirstSystemLocation + int(i)) + ") uniform " +
            typeName(program.systemValues[i]->Type()) + " y" + number(int(i)) + ";\n";
  return text;
}

std::string Compiler::PixelText() {
  std::string results;
  Results(results);
  std::string text = blocks(mEffect, mScheme, mProgram);
  for (std::size_t i = 0; i < mProgram.textures.size(); ++i) {
    const EType type = mProgram.textures[i].type;
    const char* sampler = type == AParameter::kTextureCube ? "samplerCube"
                          : type == AParameter::kTexture3D ? "sampler3D"
                                                           : "sampler2D";
    text += "layout(binding = " + number(int(i)) + ") uniform " + sampler + " t" + number(int(i)) +
            ";\n";
  }
  const std::string code = mPixel.mMain.text + results;
  for (const Varying& varying : kVaryings)
    if (code.find(varying.name) != std::string::npos)
      text += std::string("in ") + varying.type + " " + varying.name + ";\n";
  return std::string(kCommonPrelude) + kPixelPrelude + text + mVaryings + kPixelFunctions +
         mPixel.mFunctions + mOutputs + "void main() {\n" + code + "}\n";
}

std::string Compiler::VertexText() const {
  std::string out, assign;
  for (const Varying& varying : kVaryings)
    if (mProgram.fragment.find("in " + std::string(varying.type) + " " + varying.name + ";") !=
        std::string::npos) {
      out += std::string("out ") + varying.type + " " + varying.name + ";\n";
      assign += std::string("  ") + varying.name + " = " + varying.value + ";\n";
    }
  return std::string(kCommonPrelude) + kVertexPrelude + blocks(mEffect, mScheme, mProgram) +
         kVertexFunctions + out + mVaryingsOut + mVertex.mFunctions + "void main() {\n" +
         kVertexPosition + assign + mVertex.mMain.text + "}\n";
}

Program Compiler::Run() {
  mProgram.fragment = PixelText();
  mProgram.vertex = VertexText();
  if (mProgram.fragment.find("strokeColor(") != std::string::npos)
    mProgram.geometry = kStrokeShader;
  return std::move(mProgram);
}

}  // namespace

Program compile(const EffectShape& effect, const SchemeShape& scheme) {
  return Compiler(effect, scheme).Run();
}

bool FragmentCompiler::CompileShader(int, bool, UStringA*, OutParameter* root) {
  mText.clear();
  if (!root || !root->ParentFragment()) return false;
  EffectShape shape = EffectShape::of(root->ParentFragment(), nullptr, nullptr);
  shape.root = root;
  mText = compile(shape, {}).fragment;
  return true;
}

const char* FragmentCompiler::FxFullSource(int* length) const {
  if (length) *length = int(mText.size());
  return mText.c_str();
}

}  // namespace QVR::Devices
