#include "platform/graphics/library/Builder.h"

#include <algorithm>
#include <string>

namespace QVR::Devices {
namespace {

using EType = AParameter::EType;

EType typeOf(std::string_view word) {
  static const std::pair<std::string_view, EType> types[] = {
      {"bool", AParameter::kBool},           {"int", AParameter::kInt},
      {"float", AParameter::kFloat},         {"float2", AParameter::kFloat2},
      {"float3", AParameter::kFloat3},       {"float4", AParameter::kFloat4},
      {"float4x4", AParameter::kMatrix},     {"texture2D", AParameter::kTexture2D},
      {"texture3D", AParameter::kTexture3D}, {"textureCUBE", AParameter::kTextureCube},
      {"sampler2D", AParameter::kSampler},   {"sampler3D", AParameter::kSampler},
      {"samplerCUBE", AParameter::kSampler}};
  for (const auto& [name, type] : types)
    if (name == word) return type;
  return AParameter::kStruct;
}

std::string_view nextWord(std::string_view& text) {
  const auto isPart = [](char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_';
  };
  const auto begin = std::find_if(text.begin(), text.end(), isPart);
  const auto end = std::find_if_not(begin, text.end(), isPart);
  const std::string_view word(begin, end);
  text = std::string_view(end, text.end());
  return word;
}

}  // namespace

FragmentBuilder::FragmentBuilder(const char16_t* name, const char* text, EFragmentType type)
    : mFragment(new ShadeFragment) {
  mFragment->Name(Intern(name));
  mFragment->FragmentType(type);
  std::string_view rest = text;
  const std::string result(nextWord(rest)), function(nextWord(rest));
  const std::size_t open = rest.find('('), close = rest.find(')');
  std::string_view parameters = rest.substr(open + 1, close - open - 1);
  for (std::string_view word = nextWord(parameters); !word.empty(); word = nextWord(parameters)) {
    const std::string inputType(word), inputName(nextWord(parameters));
    unsigned count = 0;
    if (parameters.starts_with('[')) count = std::stoi(std::string(nextWord(parameters)));
    auto* input = new InParameter(mFragment, Intern(inputName.c_str()), typeOf(inputType), count);
    if (input->Type() == AParameter::kStruct) input->StructName(inputType.c_str());
    mFragment->AddInput(input);
  }
  auto* output = new OutParameter(mFragment, mFragment->Name(), typeOf(result), 0);
  if (output->Type() == AParameter::kStruct) output->StructName(result.c_str());
  mFragment->AddOutput(output);
  auto* implementation = new SourceImplementation(Intern(u"QVRRenderer"), Intern(u"Cg"), 2.1f, 0);
  implementation->FunctionName(function.c_str());
  implementation->Source(0, text);
  mFragment->AddImplementation(implementation);
}

InParameter& FragmentBuilder::Find(const char* input) const {
  return *mFragment->Input(Intern(input));
}

FragmentBuilder& FragmentBuilder::Default(const char* input, std::initializer_list<float> value) {
  const float* v = value.begin();
  InParameter& parameter = Find(input);
  if (value.size() == 1) parameter.AsFloat(v[0]);
  if (value.size() == 2) parameter.AsFloat2({v[0], v[1]});
  if (value.size() == 3) parameter.AsFloat3({v[0], v[1], v[2]});
  if (value.size() == 4) parameter.AsFloat4({v[0], v[1], v[2], v[3]});
  return *this;
}

FragmentBuilder& FragmentBuilder::NotSharable(std::initializer_list<const char*> inputs) {
  for (const char* input : inputs) Find(input).IsNotSharableParam(true);
  return *this;
}

FragmentBuilder& FragmentBuilder::Semantic(const char* input) {
  Find(input).Semantic(Intern(input));
  return *this;
}

void FragmentBuilder::Register() const { ObjModel::Factory().AddObject(mFragment.Get()); }

}  // namespace QVR::Devices
