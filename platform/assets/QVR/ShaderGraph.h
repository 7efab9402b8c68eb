#pragma once

#include <string>
#include <variant>
#include <vector>

#include "QVR/Devices.h"

namespace QVR::QMX {

using namespace Devices;

// What feeds an input of a fragment: an output, or a value that becomes a parameter of the effect.
// Without either the input stays open, and the graphics layer fills it by its name.
struct Operand {
  Operand() = default;
  Operand(AFragment* fragment) : Operand(fragment ? fragment->Output(0) : nullptr) {}
  Operand(OutParameter* output) {
    if (output) source = output;
  }
  Operand(float number) : source(vec4<float>{number, number, number, number}) {}
  Operand(const vec3<float>& v) : source(vec4<float>{v.x, v.y, v.z, 0}) {}
  Operand(const vec4<float>& numbers) : source(numbers) {}
  Operand(TextureInstance* texture) : source(texture) {}
  Operand(ASamplerState* sampler) : source(sampler) {}

  std::variant<std::monostate, OutParameter*, vec4<float>, TextureInstance*, ASamplerState*> source;
};

// Builds the graph of one effect from the texts of shader functions, and names the effect by the
// graph's structure.
class ShaderGraph {
 public:
  // In the order of the fragment's inputs; those at the end may be left out.
  using Operands = std::initializer_list<Operand>;

  // The owner's name begins those of the parameters.
  explicit ShaderGraph(AVirtualDevice& device, const char* owner = "asset")
      : device(device), mOwner(owner) {}

  // The function may call assetHash and assetNoise, which give 0 to 1 for a cell and for a point.
  AFragment* add(const char* function, Operands operands);
  AFragment* add(AFragment* fragment, Operands operands);

  // Normal and gloss are for the environment; they may be null.
  EffectInstance* instantiate(AFragment* color, AFragment* normal, AFragment* gloss) const;

  AVirtualDevice& device;

 private:
  void feed(InParameter& input, const Operand& operand);

  const std::string mOwner;
  std::vector<AutoPtr<AFragment>> mFragments;
  std::string mStructure;
};

}  // namespace QVR::QMX
