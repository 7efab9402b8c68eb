#include <algorithm>

#include "QVR/BrixtelShaderInterface.h"
#include "zbq/texture.h"

namespace QVR::BrixtelShaderInterface {
namespace {

bool sLinearize = false;
std::unique_ptr<InterfaceFactory> sFactory;

}  // namespace

void AShader::setLinearization(bool on) { sLinearize = on; }

zbq::Vec3f AShader::linearizeColor(const zbq::Vec3f& c) {
  using zbq::displayToLight;
  return sLinearize ? zbq::Vec3f(displayToLight(c.x), displayToLight(c.y), displayToLight(c.z)) : c;
}

bool AShader::createNewBrixShader(const UnicodeString& shader, const UnicodeString& module) {
  zbq::ShaderHandle created = zbq::Device().createShader(shader.c_str(), module.c_str());
  if (!created.valid()) return false;
  m_shader = std::move(created);
  return true;
}

bool AEnvironment::updateHandle() {
  zbq::Edit(getActiveShader())->setUniform1b("u_hasLightRepresentation", m_hasLightRepresentation);
  return hasValidHandle();
}

TextureRef::TextureRef(std::shared_ptr<const zbq::Texture> texture)
    : m_texture(std::move(texture)) {
  if (m_texture) m_handle = m_texture->handle();
}

void TextureParameters::borderColor(const float* rgba) {
  if (rgba) std::copy_n(rgba, 4, m_border);
}

int InterfaceUtil::createTexture(TextureRef& texture, const TextureParameters& parameters, bool) {
  zbq::TextureSettings settings;
  settings.file = parameters.m_file;
  settings.invert = parameters.m_invert;
  settings.cube = parameters.m_cube;
  settings.linearize = parameters.m_linearize;
  settings.panorama = parameters.m_panorama;
  settings.wrapU = parameters.m_wrapU;
  settings.wrapV = parameters.m_wrapV;
  std::copy_n(parameters.m_border, 4, settings.border);
  texture = TextureRef(zbq::Texture::open(settings));
  return texture.valid() ? 0 : 1;
}

InterfaceFactory* InterfaceFactory::getRef() { return sFactory.get(); }

void InterfaceFactory::initialize() {
  if (!sFactory) sFactory = std::make_unique<InterfaceFactory>();
}

void InterfaceFactory::shutdown() { sFactory.reset(); }

bool InterfaceFactory::registerInterface(const UnicodeString& name, AShader* (*create)(),
                                         void (*destroy)(AShader*), const UnicodeString& module) {
  if (!create || !destroy) return false;
  m_registrations[name.c_str()] = {create, destroy, module};
  return true;
}

AShader* InterfaceFactory::createInterface(const UnicodeString& name) {
  const auto found = m_registrations.find(name.c_str());
  AShader* shader = found == m_registrations.end() ? nullptr : found->second.create();
  if (!shader) return nullptr;
  shader->m_module = found->second.module;
  shader->m_destroy = found->second.destroy;
  return shader;
}

void InterfaceFactory::destroyInterface(AShader* shader) {
  if (shader && shader->m_destroy)
    shader->m_destroy(shader);
  else
    delete shader;
}

void AssetMaterial::set(zbq::Shader& shader, const char* name, const TextureRef& texture) {
  const zbq::TextureHandle& handle = texture.handle();
  for (auto setter : {&zbq::Shader::setUniformTexture2D, &zbq::Shader::setUniformTextureCube,
                      &zbq::Shader::setUniformTexture1D})
    if ((shader.*setter)(name, handle) == 0) return;
}

bool AssetMaterial::updateHandle() {
  UnicodeString proposed = m_kind;
  generateProceduralShader(proposed);
  const UnicodeString wanted = shaderNameFilter(proposed);
  if (!hasValidHandle() || !(wanted == m_created)) {
    if (!createNewBrixShader(wanted, module()) && !hasValidHandle()) return false;
    m_created = wanted;
  }
  zbq::Edit edit(getActiveShader());
  for (const Uniform& uniform : m_uniforms)
    uniform.upload(*edit.operator->(), uniform.name.c_str(), *uniform.parameter);
  return true;
}

// The nodes that feed a channel, as text: Noise(UnifiedBitmap, UnifiedBitmap). A node shows by the
// name of its placement.
std::string AWardMaterial::graph(const std::string& channel) const {
  const auto has = [&](const char* node) { return find(channel + node + "_xform") != nullptr; };
  const auto withInputs = [&](const std::string& node, const char* first, const char* second) {
    const std::string prefix = channel + "_" + node + "_";
    const std::string a = graph(prefix + first), b = graph(prefix + second);
    return a.empty() && b.empty() ? node : node + "(" + a + ", " + b + ")";
  };
  if (has("_Noise")) return withInputs("Noise", "color1", "color2");
  if (has("_Tile")) return withInputs("Tile", "brickColor", "mortarColor");
  return has("_UnifiedBitmap") ? "UnifiedBitmap" : "";
}

// Materials with one of these graphs have shaders of their own.
bool AWardMaterial::generateProceduralShader(UnicodeString& name) {
#define BITMAPS "(UnifiedBitmap, UnifiedBitmap)"
  static constexpr struct {
    const char *hash, *diffuse, *normal, *cutout;
  } kVariants[] = {
      {"5ba0bfff", "", "Noise", ""},
      {"120b7820", "Noise", "", ""},
      {"5592d496", "Noise" BITMAPS, "UnifiedBitmap", ""},
      {"ccb3a2e6", "Noise" BITMAPS, "", ""},
      {"82261344", "Noise" BITMAPS, "", "UnifiedBitmap"},
      {"aa598cb4", "Noise" BITMAPS, "Noise" BITMAPS, ""},
      {"33632204", "Noise(Noise" BITMAPS ", Noise" BITMAPS ")",
       "Noise(Noise" BITMAPS ", Noise" BITMAPS ")", ""},
      {"b9aac246", "Noise(Tile" BITMAPS ", Tile" BITMAPS ")", "UnifiedBitmap", ""},
      {"f05db29e", "Tile" BITMAPS, "UnifiedBitmap", ""},
  };
#undef BITMAPS
  const std::string diffuse = graph("_ward_diffuse_color"), normal = graph("_ward_normal0_map"),
                    cutout = graph("_ward_cutout_map");
  for (const auto& variant : kVariants)
    if (variant.diffuse == diffuse && variant.normal == normal && variant.cutout == cutout) {
      name = (std::string("trvl_bxnc_Mtl_Ward_") + variant.hash).c_str();
      return true;
    }
  return false;
}

}  // namespace QVR::BrixtelShaderInterface
