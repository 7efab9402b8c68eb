#include "qvr/FragmentBuilders.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qvr/Constants.h"
#include "qvr/Convert.h"

namespace krQVR {
namespace {

constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";
constexpr float kHLSL9Version = 9, kHLSL10Version = 10, kCgVersion = 2.1f;

// The pieces that are not empty.
std::vector<std::string> split(std::string_view text, std::string_view separators) {
  std::vector<std::string> pieces;
  while (!text.empty()) {
    const std::string_view piece = text.substr(0, text.find_first_of(separators));
    if (!piece.empty()) pieces.emplace_back(piece);
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
  }
  return pieces;
}

struct Signature {
  CString resultType, function;
  std::vector<CString> parameterTypes;
};

std::optional<Signature> parseSignature(std::string_view text) {
  const std::size_t open = text.find('('), close = text.find(')', open);
  const std::vector<std::string> head = split(text.substr(0, open), kWhiteSpace);
  if (close == text.npos || head.size() < 2) return std::nullopt;
  Signature signature{head[0].c_str(), head[1].c_str(), {}};
  for (const std::string& parameter : split(text.substr(open + 1, close - open - 1), ","))
    if (const auto words = split(parameter, kWhiteSpace); !words.empty())
      signature.parameterTypes.emplace_back(words[0].c_str());
  return signature;
}

bool fits(const Signature& signature, DeviceTarget targets, AFragment& fragment) {
  const auto hasType = [&](const AParameter* parameter, const CString& type) {
    return parameter && parameter->Type() == ShadeFragmentBuilder::getQVRType(type, targets);
  };
  for (int i = 0; i < int(signature.parameterTypes.size()); ++i)
    if (!hasType(fragment.Input(i), signature.parameterTypes[i])) return false;
  return hasType(fragment.Output(0), signature.resultType);
}

// Takes the next word off the line; nothing when there is none.
std::optional<std::string> takeWord(std::string_view& line) {
  const std::size_t start = line.find_first_not_of(kWhiteSpace);
  if (start == line.npos) return std::nullopt;
  const bool isQuoted = line[start] == '\'';
  line.remove_prefix(start + isQuoted);
  const std::string word(line.substr(0, line.find_first_of(isQuoted ? "'" : kWhiteSpace)));
  line.remove_prefix(std::min(word.size() + 1, line.size()));
  return word;
}

}  // namespace

void FragmentBuilder::start(AFragment* fragment, UString* name, EFragmentType type) {
  m_fragment = fragment;
  fragment->Name(name);
  fragment->FragmentType(type);
}

InParameter* FragmentBuilder::createInParameter(UString* name, AParameter::EType type,
                                                bool notSharable, const CString& structName,
                                                unsigned count) {
  auto* const input = new InParameter(m_fragment, name, type, count);
  input->IsNotSharableParam(notSharable);
  setStructName(input, type, structName);
  m_fragment->AddInput(input);
  return input;
}

OutParameter* FragmentBuilder::createOutParameter(UString* name, AParameter::EType type,
                                                  const CString& structName) {
  auto* const output = new OutParameter(m_fragment, name, type, 0);
  setStructName(output, type, structName);
  m_fragment->AddOutput(output);
  return output;
}

OutParameter* FragmentBuilder::createAliasParameter(UString* name) {
  InParameter* const input = m_fragment->Input(name);
  if (!input) return nullptr;
  auto* const alias = new AliasParameter(m_fragment, input);
  m_fragment->AddOutput(alias);
  return alias;
}

void FragmentBuilder::create() { ObjModel::Factory().AddObject(m_fragment.Get()); }

void FragmentBuilder::copy(UString* newName, UString* sourceName) {
  if (AFragment* const source = getFragment(sourceName))
    ObjModel::Factory().AddObject(newName, source->Clone());
}

void FragmentBuilder::setStructName(AFragmentParameter* parameter, AParameter::EType type,
                                    const CString& structName) {
  if (type == AParameter::kStruct) parameter->StructName(structName.asChar());
}

AFragment* FragmentBuilder::getFragment(UString* name) {
  return dynamic_cast<AFragment*>(ObjModel::Factory().Find(name));
}

const ShadeFragmentBuilder::TypeMap ShadeFragmentBuilder::myTypeMap = [] {
  TypeMap types;
  types["float"] = {AParameter::kFloat, kAllTargets};
  types["float2"] = {AParameter::kFloat2, kAllTargets};
  types["float3"] = {AParameter::kFloat3, kAllTargets};
  types["float4"] = {AParameter::kFloat4, kAllTargets};
  types["float4x4"] = {AParameter::kMatrix, kAllTargets};
  types["bool"] = {AParameter::kBool, kAllTargets};
  types["texture1D"] = {AParameter::kTexture1D, kAllTargets};
  types["texture2D"] = {AParameter::kTexture2D, kAllTargets};
  types["texture3D"] = {AParameter::kTexture3D, kAllTargets};
  types["textureCUBE"] = {AParameter::kTextureCube, kAllTargets};
  types["sampler"] = {AParameter::kSampler, DeviceTarget(kHLSL9Target | kHLSL10Target)};
  for (const char* name : {"sampler1D", "sampler2D", "samplerCUBE"})
    types[name] = {AParameter::kSampler, kCgTarget};
  return types;
}();

AParameter::EType ShadeFragmentBuilder::getQVRType(const CString& typeName, DeviceTarget targets) {
  const auto found = myTypeMap.find(typeName);
  if (found == myTypeMap.end()) return AParameter::kStruct;
  const auto [type, knownTo] = found.value();
  return knownTo & targets ? type : AParameter::kStruct;
}

ShadeFragment* ShadeFragmentBuilder::start(UString* name, EFragmentType type) {
  FragmentBuilder::start(new ShadeFragment(0), name, type);
  myInputIndex = 0;
  return &shadeFragment();
}

bool ShadeFragmentBuilder::implement(DeviceTarget targets, const CString& source,
                                     const CString& alternate) {
  auto signature = parseSignature((alternate.isEmpty() ? source : alternate).asChar());
  if (!signature) return false;
  if (!alternate.isEmpty()) signature->function.erase(0, 1);

  if (m_fragment->InputCount() == 0 && m_fragment->OutputCount() == 0) {
    for (const CString& type : signature->parameterTypes)
      createInParameter(nullptr, getQVRType(type, targets), false, type, 0);
    const CString& type = signature->resultType;
    createOutParameter(m_fragment->Name(), getQVRType(type, targets), type);
  } else if (!fits(*signature, targets, *m_fragment)) {
    return false;
  }
  const CString& function = signature->function;
  if (targets & kHLSL9Target) addSource(function, kHLSL, kHLSL9Version, source, alternate);
  if (targets & kHLSL10Target) addSource(function, kHLSL, kHLSL10Version, source, alternate);
  if (targets & kCgTarget) addSource(function, kCg, kCgVersion, source, alternate);
  return true;
}

void ShadeFragmentBuilder::duplicateImplementation() {
  ShadeFragment& fragment = shadeFragment();
  if (fragment.ImplementationCount() == 0) return;
  auto* const newer = new SourceImplementation(*fragment.Implementation(0));
  newer->Version(kHLSL10Version);
  fragment.AddImplementation(newer);
  auto* const compiled = new SourceImplementation(*fragment.Implementation(0));
  compiled->Language(kCg);
  compiled->Version(kCgVersion);
  fragment.AddImplementation(compiled);
}

void ShadeFragmentBuilder::addSource(const CString& function, UString* language, float version,
                                     const CString& source, const CString& alternate) {
  auto* const implementation = new SourceImplementation(kQVRRenderer, language, version, 0);
  implementation->FunctionName(function.asChar());
  implementation->AlternateSource(0, alternate.asChar());
  implementation->Source(0, source.asChar());
  shadeFragment().AddImplementation(implementation);
}

AParameter* ShadeFragmentBuilder::setInputParameter(UString* name, bool notSharable) {
  InParameter* const input = m_fragment->Input(myInputIndex);
  if (!input) return nullptr;
  input->Name(name);
  input->IsNotSharableParam(notSharable);
  if (mySemantics.contains(name)) input->Semantic(internLowerCase(UStringToIString(name)));
  ++myInputIndex;
  return input;
}

void ScriptFragmentBuilder::start(UString* name) {
  auto* const script = new ScriptFragment(0);
  script->AddStdPipelineParameters();
  FragmentBuilder::start(script, name, kScriptFragmentType);
}

void ScriptFragmentBuilder::addScript(const CString& script) {
  for (const std::string& line : split(script.asChar(), "\n")) {
    std::string_view rest = line;
    std::array<const char16_t*, 7> w{};
    for (const char16_t*& word : w)
      if (const auto text = takeWord(rest)) word = Intern(text->c_str())->String();
    if (w[0]) getScriptFragment()->AddCommand(w[0], w[1], w[2], w[3], w[4], w[5], w[6]);
  }
}

}  // namespace krQVR
