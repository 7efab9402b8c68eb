#pragma once

#include "QVR/BrixtelShaderInterface.h"
#include "qvr/Parameters.h"

// What the system's ray-traced materials, lights and environments are built from.
namespace krQVR {

namespace ShaderInterface = QVR::BrixtelShaderInterface;
using ShaderInterface::AShader;
using ShaderInterface::ParameterTexture;
using ShaderInterface::TextureInfo;
using ShaderInterface::TextureRef;
template <class T>
using ShaderParameter = ShaderInterface::Parameter<T>;

inline constexpr char kShaderModule[] = "brixShaders64";

// A shader that creates its native one, from the system's module, at the first update. When that
// fails, the next update tries again.
template <class T>
class CreateShaderExtension : public T {
 protected:
  virtual const IString& defaultShaderName() const = 0;

  bool updateHandle() override {
    return this->hasValidHandle() ||
           this->createNewBrixShader(defaultShaderName().asWChar(), kShaderModule);
  }
};

// All of these are true when the shader has such a parameter and it held something else: the
// shader then needs an update.
template <class T>
bool setShaderParameterIfChanged(AShader* shader, const IString& name,
                                 const ShaderParameter<T>& wanted) {
  const ShaderInterface::UnicodeString key(name.asWChar());
  ShaderParameter<T> held;
  return shader->getParameter(key, held) && held.value != wanted.value &&
         shader->setParameter(key, wanted);
}
bool setShaderParameterIfChanged(AShader* shader, const IString& name,
                                 const ParameterTexture& wanted);

// From the group's value of that name, else from `otherwise`. A null group does nothing.
template <class T>
bool setShaderParameterFromGroup(AShader* shader, const IString& name, const GroupRef& group,
                                 const IString& valueName, const T& otherwise) {
  return group &&
         setShaderParameterIfChanged<T>(shader, name, groupValueOr(group, valueName, otherwise));
}

// Into the parameter of the value's own name.
template <class T>
bool setShaderParameterFromValue(AShader* shader, const ValueRef& parameter) {
  T value{};
  GetParameterValue(parameter, value);
  return setShaderParameterIfChanged<T>(shader, parameter->getName(), value);
}

struct TextureSettings {
  static constexpr int kRepeat = 0, kEdge = 1, kBorder = 2;
  int wrapU = kRepeat, wrapV = kRepeat;
  const float* borderColor = nullptr;  // red, green, blue, alpha; read only for kBorder
  int filter = 3;
  bool linearize = true;  // the picture holds display colours
  // It shows all directions in the layout that its shape tells. The shader looks it up by latitude
  // and longitude.
  bool isPanorama = false;
};

// The path of what is linked to a parameter, or nothing unless that is a bitmap.
IString linkedFile(const TextureInfo* linked);

// The ray tracer's texture for what is linked to a parameter. It is empty unless that is a bitmap
// whose file can be read.
TextureRef createLinkedTexture(const TextureInfo* linked, const TextureSettings& settings = {});

// Binds it as the first kind that the shader takes: flat, cube, 1D or 3D. An empty texture removes
// the one before. False when the shader takes none.
bool bindTexture(const zbq::ShaderHandle& shader, const char* uniform, const TextureRef& texture);

}  // namespace krQVR
