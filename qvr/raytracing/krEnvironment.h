#pragma once

#include "qvr/raytracing/ShaderExtensions.h"

// The accessors of a parameter's linked texture, and with them those of its value. They only read
// and write the member: nothing reaches the native shader.
#define KR_LINKED_TEXTURE_ACCESSORS(name)                                                      \
  void set_linked_texture_##name(const TextureInfo* t) { m_##name.setLinkedTexture(t); }       \
  void clear_linked_texture_##name() { m_##name.clearLinkedTexture(); }                        \
  const TextureInfo* get_linked_texture_##name() const { return m_##name.getLinkedTexture(); } \
  bool has_linked_texture_##name() const { return m_##name.getLinkedTexture(); }               \
  void clear_##name() { m_##name = {}; }
#define KR_VALUE_ACCESSORS(Type, name)                           \
  void set_##name(const Type& value) { m_##name.value = value; } \
  const Type& get_##name() const { return m_##name.value; }      \
  KR_LINKED_TEXTURE_ACCESSORS(name)

namespace krQVR {

// What rays see where they hit nothing: a colour, and a picture of the surroundings that also
// lights the scene. The first update creates its native shader; the "apply" functions fill it.
class krEnvironment : public ShaderInterface::AEnvironment {
 public:
  krEnvironment();

  KR_VALUE_ACCESSORS(zbq::Vec3f, background_color)
  KR_VALUE_ACCESSORS(zbq::Vec2f, reflectIBLContrast)
  KR_VALUE_ACCESSORS(int, reflectIBLGainMode)
  KR_VALUE_ACCESSORS(zbq::Vec3f, reflectIBLGain)
  KR_VALUE_ACCESSORS(float, reflectIBLSaturation)
  KR_LINKED_TEXTURE_ACCESSORS(reflectLatlong)
  KR_VALUE_ACCESSORS(zbq::Mat3f, global_ibl_matrix)
  KR_VALUE_ACCESSORS(bool, use_background_geometry)

  // Reads the picture and its settings from the group of an environment; null takes them away.
  void setEnvironmentLight(const GroupRef& group);
  void applyEnvironmentLight();
  bool hasPictureChanged() const;  // its file was written since the light was applied
  void applyClearColor(const zbq::Vec3f& color);
  void setUseBackgroundGeometry(bool use);  // and applies it

 protected:
  bool updateHandle() override;

 private:
  void applyIBLChannel(const GroupRef& group, const IString& channel);

  ShaderParameter<zbq::Vec3f> m_background_color;
  ShaderParameter<zbq::Vec2f> m_reflectIBLContrast;
  ShaderParameter<int> m_reflectIBLGainMode;
  ShaderParameter<zbq::Vec3f> m_reflectIBLGain;
  ShaderParameter<float> m_reflectIBLSaturation;
  ParameterTexture m_reflectLatlong;
  ShaderParameter<zbq::Mat3f> m_global_ibl_matrix;
  ShaderParameter<bool> m_use_background_geometry;
  TextureRef m_reflectionMap;
  IString m_pictureFile;
  std::int64_t m_pictureTime = 0;
};

}  // namespace krQVR

#undef KR_VALUE_ACCESSORS
#undef KR_LINKED_TEXTURE_ACCESSORS
