#include "qvr/raytracing/ShaderExtensions.h"

#include "support/application/ApplicationSettings.h"

namespace krQVR {
namespace {

bool areEqual(const TextureInfo* first, const TextureInfo* second) {
  const auto* const a = dynamic_cast<const TextureInfo_UnifiedBitmap*>(first);
  const auto* const b = dynamic_cast<const TextureInfo_UnifiedBitmap*>(second);
  if (!a || !b) return !first && !second;
  return a->get_fileName() == b->get_fileName() && a->get_invert() == b->get_invert() &&
         a->get_amount() == b->get_amount() && a->get_scale() == b->get_scale() &&
         a->get_offset() == b->get_offset() && a->get_angle() == b->get_angle() &&
         a->get_isCube() == b->get_isCube();
}

}  // namespace

bool setShaderParameterIfChanged(AShader* shader, const IString& name,
                                 const ParameterTexture& wanted) {
  const ShaderInterface::UnicodeString key(name.asWChar());
  ParameterTexture held;
  return shader->getParameter(key, held) &&
         !areEqual(held.getLinkedTexture(), wanted.getLinkedTexture()) &&
         shader->setParameter(key, wanted);
}

IString linkedFile(const TextureInfo* linked) {
  const auto* const bitmap = dynamic_cast<const TextureInfo_UnifiedBitmap*>(linked);
  return bitmap ? krSupport::ApplicationSettings::instance().qualifyTextureFilename(
                      bitmap->get_fileName().w_str())
                : IString();
}

TextureRef createLinkedTexture(const TextureInfo* linked, const TextureSettings& settings) {
  const auto* const bitmap = dynamic_cast<const TextureInfo_UnifiedBitmap*>(linked);
  if (!bitmap) return {};
  ShaderInterface::TextureParameters parameters(linkedFile(linked).asWChar(), bitmap->get_invert(),
                                                bitmap->get_isCube());
  parameters.wrapU(settings.wrapU);
  parameters.wrapV(settings.wrapV);
  parameters.filter(settings.filter);
  parameters.linearize(settings.linearize);
  parameters.panorama(settings.isPanorama);
  if (settings.borderColor &&
      (settings.wrapU == TextureSettings::kBorder || settings.wrapV == TextureSettings::kBorder))
    parameters.borderColor(settings.borderColor);
  TextureRef texture;
  ShaderInterface::InterfaceUtil::createTexture(texture, parameters, false);
  return texture;
}

bool bindTexture(const zbq::ShaderHandle& shader, const char* uniform, const TextureRef& texture) {
  zbq::Edit edit(shader);
  return edit->setUniformTexture2D(uniform, texture.handle()) == 0 ||
         edit->setUniformTextureCube(uniform, texture.handle()) == 0 ||
         edit->setUniformTexture1D(uniform, texture.handle()) == 0 ||
         edit->setUniformTexture3D(uniform, texture.handle()) == 0;
}

}  // namespace krQVR
