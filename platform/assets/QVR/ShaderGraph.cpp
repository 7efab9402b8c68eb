#include "QVR/ShaderGraph.h"

#include <algorithm>

#include "platform/graphics/library/Builder.h"

namespace QVR::QMX {
namespace {

// An integer hash, and value noise between its numbers at the corners of a cell.
constexpr char kNoise[] = R"(
float assetHash(float3 cell) {
  uvec3 c = uvec3(ivec3(clamp(cell, -1e9, 1e9)));
  uint h = c.x * 0x8da6b343u + c.y * 0xd8163841u + c.z * 0xcb1ab31fu + 0x9e3779b9u;
  h = (h ^ h >> 16) * 0x7feb352du;
  h = (h ^ h >> 15) * 0x846ca68bu;
  return float((h ^ h >> 16) >> 8) / 16777216.0;
}
float assetNoise(float3 p) {
  float3 cell = floor(p), f = smoothstep(0.0, 1.0, p - cell);
  float sum = 0.0;
  for (int i = 0; i < 8; ++i) {
    float3 corner = float3(i & 1, i >> 1 & 1, i >> 2), weights = lerp(1.0 - f, f, corner);
    sum += weights.x * weights.y * weights.z * assetHash(cell + corner);
  }
  return sum;
})";

}  // namespace

AFragment* ShaderGraph::add(const char* function, Operands operands) {
  const std::string_view text = function;
  const std::size_t start = text.find(' ') + 1;
  const std::string name(text.substr(start, text.find('(') - start));
  const FragmentBuilder builder(Intern(name.c_str())->String(), function);
  builder.Fragment()->Implementation(0)->AddDeclaration(Intern(u"assetNoise"), kNoise);
  return add(builder.Fragment(), operands);
}

AFragment* ShaderGraph::add(AFragment* fragment, Operands operands) {
  mFragments.emplace_back(fragment);
  mStructure += OS::wcstombs(fragment->Name()->String()) + '(';
  int index = 0;
  for (const Operand& operand : operands) feed(*fragment->Input(index++), operand);
  mStructure += ')';
  return fragment;
}

void ShaderGraph::feed(InParameter& input, const Operand& operand) {
  const auto& source = operand.source;
  mStructure += ',';
  if (std::holds_alternative<std::monostate>(source)) return;
  if (OutParameter* const* output = std::get_if<OutParameter*>(&source)) {
    FragmentGraph::Connect(*output, &input);
    const auto from =
        std::ranges::find(mFragments, (*output)->ParentFragment(), &AutoPtr<AFragment>::Get);
    mStructure += std::to_string(from - mFragments.begin());
    return;
  }
  mStructure += '=';
  const std::string owner = mOwner + std::to_string(mFragments.size()) + '_';
  input.Name(Intern((owner + OS::wcstombs(input.Name()->String())).c_str()));
  if (const auto* numbers = std::get_if<vec4<float>>(&source)) input.AsFloat4(*numbers);
  if (const auto* texture = std::get_if<TextureInstance*>(&source)) input.AsTexture(*texture);
  if (const auto* sampler = std::get_if<ASamplerState*>(&source)) input.AsSampler(*sampler);
}

EffectInstance* ShaderGraph::instantiate(AFragment* color, AFragment* normal,
                                         AFragment* gloss) const {
  const AutoPtr<FragmentGraph> graph(new FragmentGraph);
  graph->AddGraph(color->Output(0), false);
  auto* const effect = new AFragmentEffect(&device);
  effect->Name(Intern(mStructure.c_str()));
  effect->Initialize(graph, normal, nullptr, nullptr, gloss);
  return effect->NewInstance();
}

}  // namespace QVR::QMX
