#include "qvr/Parameters.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "qvr/Constants.h"
#include "qvr/Textures.h"
#include "support/application/ApplicationSettings.h"
#include "support/parameters/ParameterConstants.h"

namespace krQVR {
namespace {

using krSupport::Parameter;
using krSupport::ParameterConstants;

double number(const ValueRef& parameter, int index) {
  return parameter->getValueAsDoubleWithDefault(index, 0);
}
float single(const ValueRef& parameter, int index) { return float(number(parameter, index)); }

void setNumbers(const ValueRef& parameter, std::initializer_list<double> numbers) {
  int index = 0;
  for (const double value : numbers) parameter->setValueAsDouble(index++, value);
}

template <class Matrix>
void getMatrix(const ValueRef& parameter, Matrix& matrix) {
  krLinear::AffineMatrix affine;
  krLinear::ProjMatrix projective;
  if (parameter->getType() == Parameter::kAffineMatrix && parameter->getValueAsAffineMatrix(affine))
    Assign(affine, matrix);
  if (parameter->getType() == Parameter::kProjMatrix && parameter->getValueAsProjMatrix(projective))
    Assign(projective, matrix);
}

template <class Matrix>
void setMatrix(const ValueRef& parameter, const Matrix& matrix) {
  if (parameter->getType() == Parameter::kAffineMatrix) {
    krLinear::AffineMatrix affine;
    Convert(matrix, affine);
    parameter->setValueAsAffineMatrix(affine);
  } else if (parameter->getType() == Parameter::kProjMatrix) {
    krLinear::ProjMatrix projective;
    Convert(matrix, projective);
    parameter->setValueAsProjMatrix(projective);
  }
}

IString fullTexturePath(const IString& name) {
  return krSupport::ApplicationSettings::instance().qualifyTextureFilename(name);
}

template <class T>
T valueOf(const ValueRef& parameter) {
  T value{};
  GetParameterValue(parameter, value);
  return value;
}

bool needsLinearizing(const ValueRef& parameter) {
  return parameter->isColorChannelName() && isLinearizingInput();
}

template <class T>
T lightOf(const ValueRef& parameter) {
  const T value = valueOf<T>(parameter);
  if (!needsLinearizing(parameter)) return value;
  if constexpr (std::is_same_v<T, vec2<float>>)
    return {SRGBToLinear(value.x), SRGBToLinear(value.y)};
  else
    return SRGBToLinear(value);
}

// The first of three places that there is.
struct Destination {
  AParameter* target;
  ParameterValues* values;
  int index;
  IParameterActivationTarget* activation;

  template <class T>
  bool write(const std::remove_cvref_t<T>& value, void (ParameterValues::*toValues)(int, T),
             void (AParameter::*toTarget)(T)) const {
    if (activation)
      activation->Set(target, value);
    else if (values)
      (values->*toValues)(index, value);
    else
      (target->*toTarget)(value);
    return true;
  }
};

bool assignNumbers(const ValueRef& from, const Destination& to) {
  using Values = ParameterValues;
  switch (to.target->Type()) {
    case AParameter::kBool:
      return to.write(valueOf<bool>(from), &Values::AsBool, &AParameter::AsBool);
    case AParameter::kInt:
      return to.write(valueOf<int>(from), &Values::AsInt, &AParameter::AsInt);
    case AParameter::kFloat:
      return to.write(lightOf<float>(from), &Values::AsFloat, &AParameter::AsFloat);
    case AParameter::kFloat2:
      return to.write(lightOf<vec2<float>>(from), &Values::AsFloat2, &AParameter::AsFloat2);
    case AParameter::kFloat3:
      return to.write(lightOf<vec3<float>>(from), &Values::AsFloat3, &AParameter::AsFloat3);
    case AParameter::kFloat4:
      return to.write(lightOf<vec4<float>>(from), &Values::AsFloat4, &AParameter::AsFloat4);
    default:
      return false;
  }
}

bool assignMatrix(const ValueRef& from, const Destination& to) {
  const AParameter::EType type = to.target->Type();
  if (type != AParameter::kMatrix && type != AParameter::kAffineMatrix) return false;
  return to.write<const mat4<float>&>(valueOf<mat4<float>>(from), &ParameterValues::AsMatrix,
                                      &AParameter::AsMatrix);
}

bool assignTexture(const ValueRef& from, const Destination& to, AVirtualDevice* device,
                   const GroupRef& group) {
  bool mipMaps, environmentMipMaps;
  GenerateMipMapFlag(group, from, mipMaps, environmentMipMaps);
  IBaseRaster* raster = nullptr;
  GetParameterValue(from, raster, to.target->Type() == AParameter::kTextureCube, device, mipMaps,
                    environmentMipMaps);
  if (!raster) return false;
  const AutoPtr<TextureInstance> texture(new TextureInstance(raster));
  texture->LinearizeSRGB(needsLinearizing(from) && device->IsLinearizable(raster->Format()));
  if (to.activation)
    to.activation->SetTexture(to.target, raster, texture->LinearizeSRGB());
  else if (to.values)
    to.values->AsTexture(to.index, texture);
  else
    to.target->AsTexture(texture);
  return true;
}

bool assignSampler(const ValueRef& from, const Destination& to, AVirtualDevice* device) {
  ASamplerState* sampler = nullptr;
  GetParameterValue(from, sampler, device);
  if (!sampler) return false;
  if (to.activation)
    to.activation->SetSampler(to.target, sampler);
  else if (to.values)
    to.values->AsSampler(to.index, sampler);
  else
    to.target->AsSampler(sampler);
  return true;
}

bool assignText(const ValueRef& from, const Destination& to, AVirtualDevice* device,
                const GroupRef& group) {
  const AParameter::EType type = to.target->Type();
  if (AParameter::IsTextureType(type)) return assignTexture(from, to, device, group);
  if (type == AParameter::kSampler) return assignSampler(from, to, device);
  if (type != AParameter::kString) return false;
  const KString text = AssignKString(from->getValueAsString());
  if (to.values)
    to.values->AsString(to.index, text);
  else
    to.target->AsString(text);
  return true;
}

void activateAttached(ADrawContext* context, AParameter* target, ParameterValues*, int,
                      IParameterActivationTarget* activation) {
  if (!activation) return;
  if (void* attached = context->GetAttachmentVoidData(target->Semantic()))
    AssignParameter(static_cast<krSupport::ValueParameter*>(attached), context->VirtualDevice(),
                    target, nullptr, 0, activation, nullptr);
}

}  // namespace

void GetParameterValue(const ValueRef& parameter, bool& value) { value = valueOf<int>(parameter); }

void GetParameterValue(const ValueRef& parameter, int& value) {
  const double exact = number(parameter, 0);
  value = std::isnan(exact) ? 0 : int(std::clamp<double>(exact, INT_MIN, INT_MAX));
}

void GetParameterValue(const ValueRef& parameter, float& value) { value = single(parameter, 0); }

void GetParameterValue(const ValueRef& parameter, vec2<float>& value) {
  value = {single(parameter, 0), single(parameter, 1)};
}

void GetParameterValue(const ValueRef& parameter, vec3<float>& value) {
  value = {single(parameter, 0), single(parameter, 1), single(parameter, 2)};
}

void GetParameterValue(const ValueRef& parameter, vec4<float>& value) {
  value = {single(parameter, 0), single(parameter, 1), single(parameter, 2), single(parameter, 3)};
}

void GetParameterValue(const ValueRef& parameter, krLinear::Tuple2& value) {
  value = {number(parameter, 0), number(parameter, 1)};
}

void GetParameterValue(const ValueRef& parameter, krLinear::Tuple3& value) {
  value = {number(parameter, 0), number(parameter, 1), number(parameter, 2)};
}

void GetParameterValue(const ValueRef& parameter, krLinear::Tuple4& value) {
  value = {number(parameter, 0), number(parameter, 1), number(parameter, 2), number(parameter, 3)};
}

void GetParameterValue(const ValueRef& parameter, zbq::Vec2f& value) {
  value = {single(parameter, 0), single(parameter, 1)};
}

void GetParameterValue(const ValueRef& parameter, zbq::Vec3f& value) {
  value = {single(parameter, 0), single(parameter, 1), single(parameter, 2)};
}

void GetParameterValue(const ValueRef& parameter, zbq::Vec4f& value) {
  value = {single(parameter, 0), single(parameter, 1), single(parameter, 2), single(parameter, 3)};
}

void GetParameterValue(const ValueRef& parameter, mat4<float>& value) {
  getMatrix(parameter, value);
}

void GetParameterValue(const ValueRef& parameter, zbq::Mat3f& value) {
  getMatrix(parameter, value);
}

void GetParameterValue(const ValueRef& parameter, zbq::Mat4f& value) {
  getMatrix(parameter, value);
}

void GetParameterValue(const ValueRef& parameter, IString& value) {
  value = parameter->getValueAsString();
}

void GetParameterValue(const ValueRef& parameter, TextureInfo_UnifiedBitmap& texture) {
  texture.set_fileName(fullTexturePath(parameter->getValueAsString()).asWChar());
}

void GetParameterValue(const ValueRef& parameter, ASamplerState*& sampler, AVirtualDevice* device) {
  UString* const name = AssignUString(parameter->getValueAsString());
  sampler = device ? AcquireSamplerState(device, name) : nullptr;
}

void GetParameterValue(const ValueRef& parameter, IBaseRaster*& raster, bool isEnvironmentMap,
                       AVirtualDevice* device, bool mipMaps, bool environmentMipMaps) {
  raster = nullptr;
  const IString& name = parameter->getValueAsString();
  if (!device || name.isEmpty() || isDynamicTextureName(name)) return;  // its manager binds that
  if (name.substr(0, kMemTexPrefix.length()) == kMemTexPrefix) {
    raster = GetDynamicTexture(device, AssignKString(name));
    return;
  }
  const IString path = fullTexturePath(name);
  if (path.isEmpty())
    return reportErrorOnce(KString(u"There is no texture file ") + name.asWChar());
  UString* const file = AssignUString(path);
  if (isEnvironmentMap)
    device->Caches()->Textures()->AcquireEnvironmentMap(raster, file, kUprightCross, 0,
                                                        !environmentMipMaps);
  else
    raster = AcquireTexture(device, file, 0, -1, 0, !mipMaps);
}

void SetParameterValue(const ValueRef& parameter, const bool& value) {
  parameter->setValueAsDouble(0, value);
}

void SetParameterValue(const ValueRef& parameter, const int& value) {
  parameter->setValueAsDouble(0, value);
}

void SetParameterValue(const ValueRef& parameter, const float& value) {
  parameter->setValueAsDouble(0, value);
}

void SetParameterValue(const ValueRef& parameter, const vec2<float>& value) {
  setNumbers(parameter, {value.x, value.y});
}

void SetParameterValue(const ValueRef& parameter, const vec3<float>& value) {
  setNumbers(parameter, {value.x, value.y, value.z});
}

void SetParameterValue(const ValueRef& parameter, const vec4<float>& value) {
  setNumbers(parameter, {value.x, value.y, value.z, value.w});
}

void SetParameterValue(const ValueRef& parameter, const krLinear::Tuple2& value) {
  setNumbers(parameter, {value.x, value.y});
}

void SetParameterValue(const ValueRef& parameter, const krLinear::Tuple3& value) {
  setNumbers(parameter, {value.x, value.y, value.z});
}

void SetParameterValue(const ValueRef& parameter, const krLinear::Tuple4& value) {
  setNumbers(parameter, {value.x, value.y, value.z, value.w});
}

void SetParameterValue(const ValueRef& parameter, const zbq::Vec2f& value) {
  setNumbers(parameter, {value.x, value.y});
}

void SetParameterValue(const ValueRef& parameter, const zbq::Vec3f& value) {
  setNumbers(parameter, {value.x, value.y, value.z});
}

void SetParameterValue(const ValueRef& parameter, const zbq::Vec4f& value) {
  setNumbers(parameter, {value.x, value.y, value.z, value.w});
}

void SetParameterValue(const ValueRef& parameter, const mat4<float>& value) {
  setMatrix(parameter, value);
}

void SetParameterValue(const ValueRef& parameter, const zbq::Mat3f& value) {
  setMatrix(parameter, value);
}

void SetParameterValue(const ValueRef& parameter, const zbq::Mat4f& value) {
  setMatrix(parameter, value);
}

void SetParameterValue(const ValueRef& parameter, const IString& value) {
  parameter->setValueAsString(value);
}

void SetParameterValue(const ValueRef& parameter, const char16_t* value) {
  parameter->setValueAsString(value);
}

void SetParameterValue(const ValueRef& parameter, const ASamplerState* sampler) {
  if (sampler) parameter->setValueAsString(UStringToIString(sampler->Name()));
}

void SetParameterValue(const ValueRef& parameter, const ASimpleTexture* texture) {
  if (texture) parameter->setValueAsString(UStringToIString(texture->Name()));
}

void SetParameterValue(const ValueRef& parameter, const TextureInfo_UnifiedBitmap& texture) {
  parameter->setValueAsString(fullTexturePath(texture.get_fileName().w_str()));
}

void GenerateMipMapFlag(const GroupRef& group, const ValueRef& parameter, bool& mipMaps,
                        bool& environmentMipMaps) {
  environmentMipMaps = false;
  mipMaps = group && parameter->isMipMapName();
  if (!mipMaps) return;
  const auto filter = group->getParameterByConstant(ParameterConstants::kMinFilter);
  if (!filter) return;
  const auto is = [&](int word) {
    return filter->getValueAsString().compareNoCase(ParameterConstants::instance()[word]) == 0;
  };
  mipMaps = !is(ParameterConstants::kNearest) && !is(ParameterConstants::kLinear);
}

bool AssignParameter(const ValueRef& parameter, AVirtualDevice* device, AParameter* target,
                     ParameterValues* values, int index, IParameterActivationTarget* activation,
                     const GroupRef& group) {
  if (!parameter || !target) return false;
  const Destination destination{target, values, index, activation};
  switch (parameter->getType()) {
    case Parameter::kString:
      return assignText(parameter, destination, device, group);
    case Parameter::kDouble:
    case Parameter::kDouble2:
    case Parameter::kDouble3:
    case Parameter::kDouble4:
      return assignNumbers(parameter, destination);
    case Parameter::kAffineMatrix:
    case Parameter::kProjMatrix:
      return assignMatrix(parameter, destination);
    default:
      return false;
  }
}

bool ApplyParameter(const GroupRef& group, const ValueRef& parameter, AFragment* fragment,
                    AVirtualDevice* device) {
  if (!parameter || !fragment) return false;
  InParameter* const input = fragment->Input(AssignUString(parameter->getName()));
  return AssignParameter(parameter, device, input, nullptr, 0, nullptr, group);
}

bool ApplyParameter(const GroupRef& group, const ValueRef& parameter, EffectInstance* instance,
                    AVirtualDevice* device) {
  if (!parameter || !instance) return false;
  const AParameterSet& known = instance->Effect()->Parameters();
  const int index = known.Find(AssignUString(parameter->getName()));
  return index >= 0 && AssignParameter(parameter, device, known.At(index), &instance->Values(),
                                       index, nullptr, group);
}

void CreateSystemShaderParameter(const ValueRef& parameter) {
  CreateSystemShaderParameter(internLowerCase(parameter->getName()), kEachPass);
}

void CreateSystemShaderParameter(UString* name, EParameterActivationGroup group) {
  Sys::ShaderParameters()[name] = {name, activateAttached, group};
}

void CreateSystemShaderParameter(UString* name, ActivationFunction function) {
  Sys::ShaderParameters()[name] = {name, function, kEachObject};
}

void CreateSystemShaderParameters(const GroupRef& group) {
  forEachParameter(group, [](const ValueRef& p) { CreateSystemShaderParameter(p); });
}

void AttachSystemShaderParameter(ADrawContext* context, const ValueRef& parameter) {
  context->AddVoidAttachment(internLowerCase(parameter->getName()), parameter.get());
}

void AttachSystemShaderParameters(ADrawContext* context, const GroupRef& group) {
  forEachParameter(group, [&](const ValueRef& p) { AttachSystemShaderParameter(context, p); });
}

}  // namespace krQVR
