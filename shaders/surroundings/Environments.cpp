/*
 * Colours rays that leave the scene, in two variants that write colour and alpha to context.color.
 * Each shade() first sorts the ray by kind: indirect rays may get black, rays that isReflected()
 * accepts look up a latitude-longitude picture, and the rest see the background. The second
 * variant can also put a picture behind camera rays. For that it maps the raster position either
 * straight to the picture or to the direction of a second, virtual camera.
 */
#include "shaders/shared/Parameters.h"

namespace zbq {

using namespace shading;

struct halcyon_Env_Default final : Environment<halcyon_Env_Default> {
  // The weights add up to 1, so a grey colour keeps its value when it is reduced to luminance.
  Vec3f IBLLuminanceFactors{0.2125f, 0.7154f, 0.0721f};
  Mat3f globalIBLMatrix;
  Vec2f reflectIBLContrast{0.5f, 1};  // pivot and factor
  int reflectIBLGainMode = 0;         // 2: grey
  Vec3f reflectIBLGain{1, 1, 1};
  float reflectIBLSaturation = 1;
  Vec3f backgroundColor{0, 0.5f, 0.7f};
  Texture2D reflectionLatlong;
  bool u_hasLightRepresentation = false;
  bool useBackgroundGeometry = false;  // then only the camera sees the plain colour
  ZBQ_PARAMETERS(IBLLuminanceFactors, globalIBLMatrix, reflectIBLContrast, reflectIBLGainMode,
                 reflectIBLGain, reflectIBLSaturation, backgroundColor, reflectionLatlong,
                 u_hasLightRepresentation, useBackgroundGeometry)

  void shade(ShadingServices&, ShadingContext& context) const override;

 private:
  Vec3f adjustReflectionColor(Vec3f color) const;
};

struct halcyon_Env_Backplate final : Environment<halcyon_Env_Backplate> {
  Vec3f IBLLuminanceFactors{0.2125f, 0.7154f, 0.0721f};
  Mat3f globalIBLMatrix;
  float globalIBLGainValue = 1;
  Vec3f backgroundColor{0, 0.5f, 0.7f};
  Texture2D environmentSourceImage;
  int backgroundMode = 0;  // one of Mode
  Texture2D custom2DBackground;
  TextureCube customCubeBackground;
  float backplateCloseUp = 1;
  float backplateHorizon = 0;
  // Width and height of the window one unit in front of the backplate's camera, before
  // backplateCloseUp divides them.
  Vec2f camerawindowsize{1, 1};
  Mat4f backplatetransform;
  Mat3f backplateCubeRotation;
  float backplateGainValue = 1;
  Vec2f uv_scale{1, 1}, uv_offset;  // from the raster position to the backplate
  Vec2f render_size{-1, -1};        // y: height about which a flat backplate is flipped
  Vec2f viewport_size{-1, -1};      // the raster position is scaled to it when positive
  bool u_hasLightRepresentation = false;
  ZBQ_PARAMETERS(IBLLuminanceFactors, globalIBLMatrix, globalIBLGainValue, backgroundColor,
                 environmentSourceImage, backgroundMode, custom2DBackground, customCubeBackground,
                 backplateCloseUp, backplateHorizon, camerawindowsize, backplatetransform,
                 backplateCubeRotation, backplateGainValue, uv_scale, uv_offset, render_size,
                 viewport_size, u_hasLightRepresentation)

  void shade(ShadingServices&, ShadingContext& context) const override;

 private:
  // backgroundMode arrives as a plain number, so the order here is part of the interface: 2 is the
  // fitted picture, 3 the cube.
  enum Mode { kFlatColor, kEnvironmentImage, kFittedImage, kCube, kLatLong };
  Vec4f backplateColor(const ShadingContext& context) const;
  Vec4f backplateImageColor(Vec2f raster) const;
  Vec3f backplateDirection(Vec2f raster) const;
};

namespace {

// Rays that saw a surface which isn't a mere window. Where glass reflects totally it shows what a
// mirror does, but the background if there is no picture of the surroundings: cut stones would be
// black.
bool isReflected(const ShadingContext& context, const Texture2D& picture) {
  if (context.totallyReflected && !picture.texture) return false;
  // A continued ray with cameraPath set has only looked through windows and still gets the
  // background; with it clear the ray counts as a reflection.
  return context.rayKind == kReflection || (context.rayKind == kContinued && !context.cameraPath);
}

Vec3f latLongTexel(const Texture2D& image, const Vec3f& direction) {
  return lookupTexture(image, directionToLatLong(direction)).rgb();
}

}  // namespace

void halcyon_Env_Default::shade(ShadingServices&, ShadingContext& context) const {
  // Tested first, so neither total reflection nor useBackgroundGeometry can bring light to an
  // indirect ray.
  if (context.rayKind == kIndirect) {
    context.color = {0, 0, 0, 1};
  } else if (isReflected(context, reflectionLatlong) ||
             (useBackgroundGeometry && context.rayKind != kCamera)) {
    const Vec3f image = latLongTexel(reflectionLatlong, context.rayDirection * globalIBLMatrix);
    context.color = {adjustReflectionColor(image), 1};
  } else {
    context.color = {backgroundColor, 0};
  }
}

// Contrast scales the distance from the pivot: with pivot 0.5 and factor 2, 0.6 becomes 0.7 and
// 0.4 becomes 0.3. The steps don't commute, so their order must stay.
Vec3f halcyon_Env_Default::adjustReflectionColor(Vec3f color) const {
  color = lerp(Vec3f(reflectIBLContrast.x), color, reflectIBLContrast.y);
  // Grey comes before the gain, so that a coloured gain can still tint it.
  if (reflectIBLGainMode == 2) color = Vec3f(dot(color, IBLLuminanceFactors));
  color *= reflectIBLGain;
  // Luminance is taken after the gain; saturation 0 therefore removes the gain's tint too, 1
  // changes nothing and more exaggerates.
  return lerp(Vec3f(dot(color, IBLLuminanceFactors)), color, reflectIBLSaturation);
}

void halcyon_Env_Backplate::shade(ShadingServices&, ShadingContext& context) const {
  Vec3f color = backgroundColor;
  float alpha = 0;
  if (u_hasLightRepresentation && context.rayKind == kIndirect) {
    color = {};
    alpha = 1;
  } else if (isReflected(context, environmentSourceImage)) {
    // Alpha stays 0 here, whereas halcyon_Env_Default gives its reflections alpha 1.
    color = latLongTexel(environmentSourceImage, context.rayDirection * globalIBLMatrix) *
            globalIBLGainValue;
  } else if (context.rayKind == kCamera || context.rayKind == kContinued) {
    if (backgroundMode != kFlatColor) {
      const Vec4f plate = backplateColor(context);
      color = plate.rgb() * globalIBLGainValue * backplateGainValue;
      alpha = plate.w;
    }
  }
  context.color = {color, alpha};
}

// The picture is opaque, also before a clear background.
Vec4f halcyon_Env_Backplate::backplateColor(const ShadingContext& context) const {
  Vec2f raster = context.raster;
  // Raster (150, 25) in an image of 200 by 100 becomes (300, 50) for a viewport of 400 by 200.
  // uv_scale must then fit viewport units.
  if (viewport_size.x > 0 && viewport_size.y > 0)
    raster = {raster.x * viewport_size.x / context.imageSize[0],
              raster.y * viewport_size.y / context.imageSize[1]};
  if (backgroundMode == kFittedImage) return backplateImageColor(raster);

  // Already turned by backplateCubeRotation; globalIBLMatrix plays no part behind the camera.
  const Vec3f direction = backplateDirection(raster);
  if (backgroundMode == kEnvironmentImage)
    return {latLongTexel(environmentSourceImage, direction), 1};
  if (backgroundMode == kLatLong) return {latLongTexel(custom2DBackground, direction), 1};
  if (backgroundMode != kCube) return {1, 1, 0, 1};  // an unknown mode catches the eye
  // The z axis of the frame becomes the y axis of the cube: (0, 0, 1) looks up (0, 1, 0).
  const Vec3f toward(direction.x, direction.z, -direction.y);
  return {lookupTexture(customCubeBackground, toward).rgb(), 1};
}

Vec4f halcyon_Env_Backplate::backplateImageColor(Vec2f raster) const {
  // With height 100 and uv_scale (1/200, 1/100), raster (150, 25) lands at (0.75, 0.75).
  const float height = render_size.y < 0 ? viewport_size.y : render_size.y;
  const Vec2f at = Vec2f(raster.x, height - raster.y) * uv_scale + uv_offset;
  // Both edges belong to the picture. Beyond them the background shows, whatever the texture would
  // do with such coordinates.
  const bool inside = at.x >= 0 && at.x <= 1 && at.y >= 0 && at.y <= 1;
  return inside ? Vec4f(lookupTexture(custom2DBackground, at).rgb(), 1) : Vec4f(backgroundColor, 0);
}

// The ray of a camera of the backplate's own.
Vec3f halcyon_Env_Backplate::backplateDirection(Vec2f raster) const {
  const Vec2f at = raster * uv_scale + uv_offset;
  // A close-up of 2 halves the window, and 0 counts as 1 to avoid the division.
  const float zoom = backplateCloseUp != 0 ? 1 / backplateCloseUp : 1;
  const float x = zoom * (at.x * 2 - 1) * 0.5f * camerawindowsize.x;
  // The flip happens here, so at.y counts from the top. The horizon is added after the zoom and
  // isn't scaled by it.
  const float y = zoom * ((1 - at.y) * 2 - 1) * 0.5f * camerawindowsize.y + backplateHorizon;
  const float* m = backplatetransform.m;
  // Only the rotational part of the matrix is used; m[3], m[7] and m[11], the translation, can't
  // matter to a direction.
  const Vec3f direction(m[0] * x + m[1] * y + m[2], m[4] * x + m[5] * y + m[6],
                        m[8] * x + m[9] * y + m[10]);
  return normalize(direction) * backplateCubeRotation;
}

}  // namespace zbq

ZBQ_EXPORT_SHADER(halcyon_Env_Default)
ZBQ_EXPORT_SHADER(halcyon_Env_Backplate)
