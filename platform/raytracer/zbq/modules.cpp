#include <dlfcn.h>

#include <algorithm>
#include <cctype>
#include <map>
#include <string>

#include "krOS/AppOutput.h"
#include "zbq/device.h"

namespace zbq {

// The light that comes with the ray tracer.
class DirectionalLight final : public LightShader {
 public:
  int declareParameters(ParameterDeclarator& declarator) override {
    declarator.beginDeclarations(this, kLight);
    declarator.declareFloat3(this, "color", &m_color);
    return declarator.declareBool(this, "castShadows", &m_castShadows);
  }
  void updateParameters(const void* block) override {
    updateFrom(block, *this, m_color);
    updateFrom(block, *this, m_castShadows);
  }
  void shade(ShadingServices& services, ShadingContext& context) const override {
    context.lightColor = m_color;
    if (m_castShadows)
      context.lightTransmission =
          services.shadowTransmission(context.position, context.lightPosition);
  }

 private:
  Vec3f m_color{1, 1, 1};
  bool m_castShadows = true;
};

namespace {

// A name that can't leave the folder or reach another symbol than a shader's.
bool isIdentifier(const std::string& name) {
  return !name.empty() && !std::isdigit(static_cast<unsigned char>(name[0])) &&
         std::ranges::all_of(name, [](unsigned char c) { return c == '_' || std::isalnum(c); });
}

void* openModule(const std::string& name) {
  static std::map<std::string, void*> open;  // modules stay loaded, since shaders may live on
  const auto [entry, isFirstTry] = open.try_emplace(name);
  void*& module = entry->second;
  const std::string file = "lib" + name + ".so";
  Dl_info own;
  if (!module && dladdr(reinterpret_cast<const void*>(&openModule), &own)) {
    const std::string path = own.dli_fname;
    module = dlopen((path.substr(0, path.rfind('/') + 1) + file).c_str(), RTLD_NOW | RTLD_LOCAL);
  }
  if (!module) module = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!module && isFirstTry)
    krOS::AppOutput::getInstance().error("Shaders can't be loaded: %s\n", dlerror());
  return module;
}

std::unique_ptr<IShaderBase> createNative(const std::string& shader, const std::string& module) {
  if (module == "QVRBrixtelShaders-3_0")
    return shader == "DirectionalLight" ? std::make_unique<DirectionalLight>() : nullptr;
  if (!isIdentifier(shader) || !isIdentifier(module)) return nullptr;
  void* library = openModule(module);
  if (!library) return nullptr;
  const auto version =
      reinterpret_cast<int (*)()>(dlsym(library, (shader + "_getAPIVersion").c_str()));
  const auto create =
      reinterpret_cast<IShaderBase* (*)()>(dlsym(library, (shader + "_create").c_str()));
  if (!version || !create || version() != kInterfaceVersion) return nullptr;
  return std::unique_ptr<IShaderBase>(create());
}

}  // namespace

ShaderHandle Device::createShader(const char* shader, const char* module) {
  auto native = createNative(shader ? shader : "", module ? module : "");
  return native ? ShaderHandle(std::make_shared<Shader>(std::move(native))) : ShaderHandle();
}

}  // namespace zbq
