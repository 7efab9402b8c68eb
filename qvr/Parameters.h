#pragma once

#include "QVR/BrixtelShaderInterface.h"
#include "qvr/Convert.h"
#include "support/parameters/ValueParameterGroup.h"

// The values of materials, environments and settings on their way into fragments, effects and
// shaders. Nothing is reported: what cannot be transferred leaves its destination as it was.
namespace krQVR {

using QVR::BrixtelShaderInterface::TextureInfo_UnifiedBitmap;

// Numbers that the parameter lacks read as 0. Whole numbers and flags are cut towards zero.
void GetParameterValue(const ValueRef& parameter, bool& value);
void GetParameterValue(const ValueRef& parameter, int& value);
void GetParameterValue(const ValueRef& parameter, float& value);
void GetParameterValue(const ValueRef& parameter, vec2<float>& value);
void GetParameterValue(const ValueRef& parameter, vec3<float>& value);
void GetParameterValue(const ValueRef& parameter, vec4<float>& value);
void GetParameterValue(const ValueRef& parameter, krLinear::Tuple2& value);
void GetParameterValue(const ValueRef& parameter, krLinear::Tuple3& value);
void GetParameterValue(const ValueRef& parameter, krLinear::Tuple4& value);
void GetParameterValue(const ValueRef& parameter, zbq::Vec2f& value);
void GetParameterValue(const ValueRef& parameter, zbq::Vec3f& value);
void GetParameterValue(const ValueRef& parameter, zbq::Vec4f& value);
// A parameter that is no matrix leaves these as they are.
void GetParameterValue(const ValueRef& parameter, mat4<float>& value);
void GetParameterValue(const ValueRef& parameter, zbq::Mat3f& value);
void GetParameterValue(const ValueRef& parameter, zbq::Mat4f& value);
// By the parameter's text. Samplers and rasters belong to the device's caches; null for none.
void GetParameterValue(const ValueRef& parameter, IString& value);
void GetParameterValue(const ValueRef& parameter, TextureInfo_UnifiedBitmap& texture);
void GetParameterValue(const ValueRef& parameter, ASamplerState*& sampler, AVirtualDevice* device);
void GetParameterValue(const ValueRef& parameter, IBaseRaster*& raster, bool isEnvironmentMap,
                       AVirtualDevice* device, bool mipMaps, bool environmentMipMaps);

// Numbers and matrices for which the parameter has no place are skipped.
void SetParameterValue(const ValueRef& parameter, const bool& value);
void SetParameterValue(const ValueRef& parameter, const int& value);
void SetParameterValue(const ValueRef& parameter, const float& value);
void SetParameterValue(const ValueRef& parameter, const vec2<float>& value);
void SetParameterValue(const ValueRef& parameter, const vec3<float>& value);
void SetParameterValue(const ValueRef& parameter, const vec4<float>& value);
void SetParameterValue(const ValueRef& parameter, const krLinear::Tuple2& value);
void SetParameterValue(const ValueRef& parameter, const krLinear::Tuple3& value);
void SetParameterValue(const ValueRef& parameter, const krLinear::Tuple4& value);
void SetParameterValue(const ValueRef& parameter, const zbq::Vec2f& value);
void SetParameterValue(const ValueRef& parameter, const zbq::Vec3f& value);
void SetParameterValue(const ValueRef& parameter, const zbq::Vec4f& value);
void SetParameterValue(const ValueRef& parameter, const mat4<float>& value);
void SetParameterValue(const ValueRef& parameter, const zbq::Mat3f& value);
void SetParameterValue(const ValueRef& parameter, const zbq::Mat4f& value);
void SetParameterValue(const ValueRef& parameter, const IString& value);
void SetParameterValue(const ValueRef& parameter, const char16_t* value);
void SetParameterValue(const ValueRef& parameter, const ASamplerState* sampler);   // its name
void SetParameterValue(const ValueRef& parameter, const ASimpleTexture* texture);  // its name
void SetParameterValue(const ValueRef& parameter, const TextureInfo_UnifiedBitmap& texture);

// The same by name. False, and no change, when the group is null or has no such parameter.
template <class T>
bool getGroupValue(const GroupRef& group, const IString& name, T& value) {
  const ValueRef parameter = group ? group->getNativeParameterByName(name) : nullptr;
  if (parameter) GetParameterValue(parameter, value);
  return bool(parameter);
}
template <class T>
bool setGroupValue(const GroupRef& group, const IString& name, const T& value) {
  const ValueRef parameter = group ? group->getNativeParameterByName(name) : nullptr;
  if (parameter) SetParameterValue(parameter, value);
  return bool(parameter);
}
template <class T>
T groupValueOr(const GroupRef& group, const IString& name, T otherwise) {
  getGroupValue(group, name, otherwise);
  return otherwise;
}

// Calls `visit` with each parameter, in the group's order. A null group has none.
template <class Visit>
void forEachParameter(const GroupRef& group, Visit visit) {
  if (!group) return;
  const auto parameters = group->getNativeIterator();
  while (const ValueRef parameter = parameters->next()) visit(parameter);
}

// A texture gets mip maps when its name asks for them and the group's "minFilter" would use them.
// Environment maps never do.
void GenerateMipMapFlag(const GroupRef& group, const ValueRef& parameter, bool& mipMaps,
                        bool& environmentMipMaps);

// Writes the value as the type of `target` asks: through `activation` if there is one, else into
// `values` at the index, else into the target itself. Colours become linear while
// isLinearizingInput(). False when the types don't fit, or a texture or sampler is not found.
bool AssignParameter(const ValueRef& parameter, AVirtualDevice* device, AParameter* target,
                     ParameterValues* values, int index, IParameterActivationTarget* activation,
                     const GroupRef& group);
// The same for the input or the effect parameter of the same name; false when there is none.
bool ApplyParameter(const GroupRef& group, const ValueRef& parameter, AFragment* fragment,
                    AVirtualDevice* device);
bool ApplyParameter(const GroupRef& group, const ValueRef& parameter, EffectInstance* instance,
                    AVirtualDevice* device);

// System shader parameters reach every shader that has an input with their name, in lower case, as
// its semantic. They are created once for the process and attached to each draw context. The
// context doesn't keep an attached parameter alive: its group must.
using ActivationFunction = decltype(SystemShaderParameter::mFunction);
void CreateSystemShaderParameter(const ValueRef& parameter);  // read for each pass
void CreateSystemShaderParameter(UString* name, EParameterActivationGroup group);
void CreateSystemShaderParameter(UString* name, ActivationFunction function);  // for each object
void CreateSystemShaderParameters(const GroupRef& group);
void AttachSystemShaderParameter(ADrawContext* context, const ValueRef& parameter);
void AttachSystemShaderParameters(ADrawContext* context, const GroupRef& group);

}  // namespace krQVR
