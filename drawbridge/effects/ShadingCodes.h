#pragma once

// The numbers by which an EffectCreationData describes the structure of a material.
namespace krDrawBridge {

namespace channel {
constexpr int kMaxClips = 64;
enum : int {
  kDiffuse,
  kSpecular,
  kSpecular2,
  kReflect,
  kTransparency,
  kBump,
  kOcclusion,
  kDecal,
  kExplicitLight,
  kFirstClip,
  kXRite = kFirstClip + kMaxClips,
  kDiffuseTone
};
}  // namespace channel

// What each channel has a code for.
namespace property {
enum : int {
  kSource,
  kTintSource,
  kRepeatU,
  kRepeatV,
  kProjection,
  kHasFactor,
  kHasColor,
  kLightType,
  kClipKind,
  kLight = 12,
  kEnvironment,
  kShadowReceive,
  kHasGain,
  kColorize,
  kHasContrast,
  kHasSaturation,
  kInvert,
  kIsSolid,
  kAllFlakes,
  kEnvironmentSource,
  kReflectType
};
}  // namespace property

// What the whole material has a code for.
namespace setting {
enum : int {
  kUnlit,
  kNormalMode,
  kImageColor,
  kMapping,
  kExtraLights,
  kNoHighlights,
  kReflectLight,
  kEnvironmentTone,
  kTwoSided,
  kClipCount,
  kPatchState,
  kTriplanarY,
  kGloss,
  kNormalsOnly,
  kLinearized,
  kSun = 39,
  kSky
};
}  // namespace setting

namespace code {
enum : int {
  kNone,
  kColor,
  kAlpha,
  kTexture,
  kValue,
  kFalse,
  kTrue,
  kClamp,
  kRepeat,
  kNearest,
  kLinear,
  kNearestMipMapLinear,
  kLinearMipMapNearest,
  kLinearMipMapLinear,
  kPlanar = 15,
  kTriplanar,
  kCylinder,
  kEquirectangular,
  kNormal,
  kReverse,
  kAutomatic,
  kFlatMapping,
  kCubeMapping,
  kLatLongMapping,
  kDirectional,
  kPoint,
  kSpot,
  kClipPlane,
  kClipBox,
  kLight,
  kImageLight,
  kFresnel,
  kEnvironmentMap,
  kMetallic,
  kNormalReflection,
  kCustomReflection,
  kReceiveEnvironment,
  kReceiveObject,
  kPatchNotUsed = 188,
  kPatchSource,
  kPatchDestination
};
constexpr int of(bool on) { return on ? kTrue : kFalse; }
}  // namespace code

// Bits for what all workers can classify and add to a graph.
namespace feature {
enum : unsigned {
  kEnvironment = 1,
  kNormalSource = 2,
  kProjections = 4,
  kFacing = 8,
  kOcclusion = 16,
  kLightType = 32,
  kClips = 64,
  kShadows = 128,
  kAll = 255
};
}  // namespace feature

}  // namespace krDrawBridge
