#pragma once

#include "QVR/Brixtel.h"
#include "drawbridge/raytracing/instances/MaterialLayers.h"

namespace krDrawBridge::RayTracing {

// An environment that is its own counted handle.
class krARefCountedEnvironment : public krQVR::AEnvironment,
                                 public QVR::Brixtel::ARefCountedEnvironment {
 public:
  krARefCountedEnvironment() { Environment(this); }
  ~krARefCountedEnvironment() override { Environment(nullptr); }
};

struct BaseBackplateMIC : krQVR::CreateShaderExtension<krARefCountedEnvironment> {
  static constexpr char16_t kShaderName[] = u"halcyon_Env_Backplate";
};

// The picture behind all geometry, and the panorama that lights the scene. The newest one is the
// backplate of krQVR::Globals; the ray tracer's proxy tells it about the camera.
class BackplateMIC : public HalcyonExtension<BaseBackplateMIC, true> {
 public:
  enum Mode : int { kPlainColor, kEnvironmentImage, kFlatImage, kCubeImage, kLatLongImage };

  BackplateMIC();

 protected:
  void updateUniforms(UniformWriter& shader) override;

 private:
  void uploadPlacement(UniformWriter& shader) const;

  UniformTable m_plain;
  Named<int> m_mode{this, "backgroundMode", kPlainColor};  // the plain colour without its picture
  Named<bool> m_isShown{this, "is_shown", true};
  NamedTexture m_plate{this, "background_texture"}, m_panorama{this, "sourceImage"};
  Named<Vec2f> m_quadScale{this, "quad_scale", {1, 1}}, m_quadOffset{this, "quad_offset", {}};
  Named<Vec2f> m_cameraScale{this, "camera_scale", {1, 1}};
  Named<Vec2f> m_cameraOffset{this, "camera_offset", {}};
  Named<Vec2f> m_curtainOffset{this, "curtain_offset", {}};
};

}  // namespace krDrawBridge::RayTracing
