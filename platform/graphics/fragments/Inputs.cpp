#include "platform/graphics/fragments/Inputs.h"

#include <unordered_map>

#include "QVR/Devices.h"

namespace QVR::Devices {
namespace {

// A pixel that a triangle covers only in part may have its middle beside it: there lie Pw and U0,
// but PwInside and U0Inside within the triangle. The former is counted from the eye: far from the
// origin, software drivers would put it pixels away. The last component of both is 1, but these
// drivers divide by the depth at the middle of the pixel: what they make of the 1 takes that back.
const VertexValue kVertexValues[] = {
    {"Pm", AParameter::kFloat3, "vertex_Pm", "aPosition"},
    {"Nm", AParameter::kFloat3, "vertex_Nm", "aNormal"},
    {"U0", AParameter::kFloat3, "vec3(vertex_U0, 0.0)", "vec3(aU0, 0.0)"},
    {"U0Inside", AParameter::kFloat3, "vec3(insideU0.xy / insideU0.z, 0.0)", "vec3(aU0, 0.0)"},
    {"U1", AParameter::kFloat3, "vec3(vertex_U1, 0.0)", "vec3(aU1, 0.0)"},
    {"C_4F", AParameter::kFloat4, "vertex_C", "aColor"},
    {"Pw", AParameter::kFloat3, "vertex_Pw", "world.xyz"},
    {"PwInside", AParameter::kFloat3, "uEye.xyz + insideFromEye.xyz / insideFromEye.w",
     "world.xyz"},
    {"Nw", AParameter::kFloat3, "unit(vertex_Nw)", "unit(worldNormal())"},
    {"Vw", AParameter::kFloat3, "toEye(vertex_Pw)", "toEye(world.xyz)"},
    {"Tw", AParameter::kFloat3, "alongU(vertex_Pw, vertex_U0)", "vec3(0.0)"},
    {"Bw", AParameter::kFloat3, "alongV(vertex_Pw, vertex_U0)", "vec3(0.0)"},
    {"Tm", AParameter::kFloat3, "alongU(vertex_Pm, vertex_U0)", "vec3(0.0)"},
    {"Bm", AParameter::kFloat3, "alongV(vertex_Pm, vertex_U0)", "vec3(0.0)"},
    {"PosC", AParameter::kFloat4, "vertex_PosC", "gl_Position"},
    {"facingFactor", AParameter::kFloat, "(gl_FrontFacing ? 1.0 : -1.0)", "1.0"},
    {"Lw", AParameter::kFloat3, "vec3(0.0, 0.0, 1.0)", "vec3(0.0, 0.0, 1.0)"},
    {"Hw", AParameter::kFloat3, "vec3(0.0, 0.0, 1.0)", "vec3(0.0, 0.0, 1.0)"},
};

// Matrices reach the shader transposed: what stands on the left here is applied last.
const SystemValue kSystemValues[] = {
    {"world", AParameter::kMatrix, "uWorld"},
    {"worldinverse", AParameter::kMatrix, "uWorldInverse"},
    {"worldtranspose", AParameter::kMatrix, "transpose(uWorld)"},
    {"worldinversetranspose", AParameter::kMatrix, "transpose(uWorldInverse)"},
    {"worldview", AParameter::kMatrix, "(uView * uWorld)"},
    {"worldviewinversetranspose", AParameter::kMatrix, "transpose(uWorldInverse * uViewInverse)"},
    {"worldviewprojection", AParameter::kMatrix, "(uProjection * (uView * uWorld))"},
    {"view", AParameter::kMatrix, "uView"},
    {"viewinverse", AParameter::kMatrix, "uViewInverse"},
    {"viewdirection", AParameter::kFloat3, "uViewDirection.xyz"},
    {"projection", AParameter::kMatrix, "uProjection"},
    {"projectionzsense", AParameter::kFloat, "1.0"},
    {"worldcameraposition", AParameter::kFloat3, "uEye.xyz"},
};

template <class T, std::size_t n>
const T* find(const T (&table)[n], const char* const T::*name, UString* wanted) {
  static const auto* const places = [&] {
    auto* made = new std::unordered_map<UString*, const T*>;
    for (const T& entry : table) made->emplace(Intern(entry.*name), &entry);
    return made;
  }();
  const auto found = places->find(wanted);
  return found == places->end() ? nullptr : found->second;
}

}  // namespace

const VertexValue* vertexValue(UString* name) {
  return find(kVertexValues, &VertexValue::name, name);
}

const SystemValue* systemValue(UString* semantic) {
  return semantic ? find(kSystemValues, &SystemValue::semantic, semantic) : nullptr;
}

int environmentValue(const AParameter& input) {
  static UString* const names[] = {Intern(u"AmbientEnv"), Intern(u"SharpEnv"), Intern(u"GlossyEnv"),
                                   Intern(u"SpecularEnv")};
  if (input.Type() != AParameter::kFloat3) return -1;
  for (int i = 0; i < 4; ++i)
    if (input.Name() == names[i]) return std::min(i, 2);
  return -1;
}

Origin originOf(const AParameter& input) {
  if (input.Type() == AParameter::kStruct) return Origin::kElement;
  if (vertexValue(input.Name())) return Origin::kVertex;
  if (environmentValue(input) >= 0) return Origin::kEnvironment;
  if (input.Semantic() &&
      (systemValue(input.Semantic()) || Sys::ShaderParameters().contains(input.Semantic())))
    return Origin::kSystem;
  const auto* fragment = dynamic_cast<AFragment*>(ObjModel::Factory().Find(input.Name()));
  if (fragment && fragment->FragmentType() == kVertexFragment) return Origin::kVertexFragment;
  return Origin::kParameter;
}

void FragmentInputs::CreateDefaultPixelInputs() {
  static std::vector<AutoPtr<AParameter>> sOwned;  // the list only borrows
  for (const VertexValue& value : kVertexValues)
    mPixelInputs.Add(sOwned.emplace_back(
        new AParameter(Intern(value.name), Intern(u"TEXTURE"), value.type, false, 0)));
}

}  // namespace QVR::Devices
