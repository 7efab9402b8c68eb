/*
 * Settles what stands behind the scene and uploads it. The mode asked for falls back to the plain
 * colour when its picture can't be set, while the panorama is tried in every mode, since it also
 * lights the scene. Placement, plain values and the light flag follow, and the environment's own
 * update closes the sequence.
 */
#include "drawbridge/raytracing/instances/BackplateMIC.h"

namespace krDrawBridge::RayTracing {
namespace {

constexpr UniformRow kRows[] = {
    {"background_color", Vec3f(0.7f), "backgroundColor"},  // the view has made it linear
    {"uv_scale", Vec2f(1, 1), nullptr},  // the uniforms of these names are worked out
    {"uv_offset", Vec2f(0, 0), nullptr},
    {"render_size", Vec2f(-1, -1)},
    {"viewport_size", Vec2f(-1, -1)},
    {"reflectIBLContrast", Vec2f(0.5f, 1)},
    {"reflectIBLGainMode", 0},
    {"reflectIBLGain", Vec3f(1)},
    {"reflectIBLSaturation", 1.f},
    {"backplate_close_up", 1.f, "backplateCloseUp"},
    {"backplate_horizon", 0.f, "backplateHorizon"},
    {"backplate_cube_rotation", Mat3f(), "backplateCubeRotation"},
    {"backplate_gain_value", 1.f, "backplateGainValue"},
    {"camerawindowsize", Vec2f(1, 1)},
    {"backplatetransform", Mat4f()},
    {"global_ibl_matrix", Mat3f(), "globalIBLMatrix"},
    {"global_ibl_gain_value", 1.f, "globalIBLGainValue"}};

}  // namespace

BackplateMIC::BackplateMIC() : HalcyonExtension(true), m_plain(this, kRows) {}

void BackplateMIC::updateUniforms(UniformWriter& shader) {
  // A hidden backplate starts as the plain colour, so its plate isn't even uploaded.
  int mode = *m_isShown ? *m_mode : kPlainColor;
  if (mode == kFlatImage || mode == kCubeImage || mode == kLatLongImage) {
    const char* const uniform = mode == kCubeImage ? "customCubeBackground" : "custom2DBackground";
    // The left and right edges of a panorama meet, so it repeats sideways but not from top to
    // bottom.
    const int around = mode == kLatLongImage ? TextureSettings::kRepeat : TextureSettings::kEdge;
    if (!shader.setTexture(uniform, m_plate, {.wrapU = around, .wrapV = TextureSettings::kEdge}))
      mode = kPlainColor;
  }
  const bool hasPanorama =
      shader.setTexture("environmentSourceImage", m_panorama, {.isPanorama = true});
  if (mode == kEnvironmentImage && !hasPanorama) mode = kPlainColor;
  shader.set("backgroundMode", mode);
  uploadPlacement(shader);
  m_plain.upload(shader);
  set_hasLightRepresentation(hasPanorama);
  // The qualified name bypasses the override in HalcyonExtension, which would call updateUniforms
  // again without end. It has to follow the light flag that the environment is to take up.
  AEnvironment::updateHandle();
}

// Tells the shader the way from pixels to the plate. The rows of a flat one count upwards, the
// others' downwards.
void BackplateMIC::uploadPlacement(UniformWriter& shader) const {
  const Vec2f scale = *m_quadScale * *m_cameraScale;
  const Vec2f camera(m_cameraOffset->x,
                     *m_mode == kFlatImage ? -m_cameraOffset->y : m_cameraOffset->y);
  shader.set("uv_scale", scale);
  // The camera's shift is scaled, the quad's isn't. With scale 0.5, quad offset (0.25, 0.25), no
  // curtain offset and camera offset (0.1, 0.2), a flat image gets (0.3, 0.15).
  shader.set("uv_offset", *m_quadOffset + (*m_curtainOffset + camera) * scale);
}

}  // namespace krDrawBridge::RayTracing
