#include "qvr/LightColor.h"

#include "qvr/Textures.h"
#include "support/parameters/ParameterConstants.h"

namespace krQVR {

// The fourth number is the intensity by which the other three were multiplied.
vec3<float> lightColor(const GroupRef& attributes) {
  using Word = krSupport::ParameterConstants;
  const IString& name = Word::instance()[Word::kLightColor];
  const auto given = groupValueOr(attributes, name, vec4<float>{1, 1, 1, 1});
  if (!isLinearizingInput()) return {given.x, given.y, given.z};
  const float intensity = given.w == 0 ? 1 : given.w;
  const auto linear = [&](float value) { return SRGBToLinear(value / intensity) * intensity; };
  return {linear(given.x), linear(given.y), linear(given.z)};
}

}  // namespace krQVR
