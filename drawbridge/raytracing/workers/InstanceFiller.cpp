/*
 * Turns the values of one appearance layer into the parameters of a ray-traced material. Workers
 * call the fill methods, which read a setting or a fallback, translate texts and codes into the
 * numbers that the shaders expect, and store the result in the instance under the material's own
 * name for it. The picture of a channel goes through fillChannel, which decides from the channel's
 * source whether fillPlacement has to read it at all.
 */
#include "drawbridge/raytracing/workers/InstanceFiller.h"

#include <algorithm>

namespace krDrawBridge::RayTracing {
namespace {

// The shaders' code for how a channel's picture is laid on.
int projectionOf(ColorSource source, int projection) {
  enum { kNoMap = -1, kConstant, kByCoordinates, kPlanar, kBox, kCylindrical, kSpherical };
  // Without a picture the shader only has to know whether there is a colour: 0 if so, -1 if not.
  if (!isTextured(source)) return source == ColorSource::kColor ? kConstant : kNoMap;
  switch (projection) {
    case code::kPlanar:
      return kPlanar;
    case code::kTriplanar:
      return kBox;
    case code::kCylinder:
      return kCylindrical;
    case code::kEquirectangular:
      return kSpherical;
    // Any code not listed above counts as laid on by the surface's own coordinates.
    default:
      return kByCoordinates;
  }
}

// Leaves out the third axis.
Mat3f inPlane(const Mat4f& matrix) {
  // Elements 12 and 13 hold the shift, so a shift of (0.5, 0.25) ends up in the last three places
  // as 0.5, 0.25, 1.
  const float* const m = matrix.m;
  return {{m[0], m[1], 0, m[4], m[5], 0, m[12], m[13], 1}};
}

// All zeros for a matrix without an inverse. In double, since the determinant of a wide projection
// is tiny.
Mat4f inverseOf(const Mat4f& matrix) {
  mat4<double> exact;
  std::ranges::copy(matrix.m, exact.m);
  exact = QVR::inverse(exact);
  Mat4f result;
  std::ranges::transform(exact.m, result.m, [](double value) { return float(value); });
  return result;
}

}  // namespace

void InstanceFiller::fillParameters(std::span<const FillRow> rows) {
  for (const FillRow& row : rows)
    std::visit([&](const auto& otherwise) { fillParameter(row.name, row.source, otherwise); },
               row.otherwise);
}

void InstanceFiller::fillFlag(const IString& name, const IString& source) {
  setIfChanged(name, textOf(values, source) == u"true");
}

void InstanceFiller::fillTexture(const IString& name, const IString& source, bool isCube) {
  krQVR::TextureInfo_UnifiedBitmap picture;
  picture.set_isCube(isCube);
  krQVR::getGroupValue(values, source, picture);
  ParameterTexture texture;
  // Without a file name the empty texture is still written below, so a picture that was taken away
  // also leaves the material.
  if (picture.get_fileName() != "") texture.setLinkedTexture(&picture);
  krQVR::setShaderParameterIfChanged(&m_instance, name, texture);
}

ColorSource InstanceFiller::sourceOf(int channel) const {
  switch (data.getChannelValue(channel, property::kSource)) {
    case code::kColor:
      return ColorSource::kColor;
    case code::kAlpha:
      return ColorSource::kAlpha;
    case code::kTexture:
      return ColorSource::kTexture;
    default:
      return ColorSource::kNone;
  }
}

// The colour is written whatever the flags are. kInverseMatrix has an effect only together with
// kTexture and a textured source.
void InstanceFiller::fillChannel(int channel, unsigned flags, const Vec3f& usualColor) {
  const IString& name = getChannelName(channel);
  fillParameter(name + u"_color", name + u"Color", usualColor);
  if (flags & kSource) setIfChanged(name + u"_source", sourceOf(channel));
  if (flags & kTexture) {
    // Written even without a picture: 0 or -1 then keeps one from being used that an earlier fill
    // left behind.
    setIfChanged(
        name + u"_projection",
        projectionOf(sourceOf(channel), data.getChannelValue(channel, property::kProjection)));
    // Materials often keep the name of a picture that they no longer show: it isn't read.
    if (isTextured(sourceOf(channel))) fillPlacement(channel, flags & kInverseMatrix);
  }
  if (flags & kInvert) fillFlag(name + u"_invert_texture", name + u"InvertTexture");
}

void InstanceFiller::fillPlacement(int channel, bool withInverse) {
  const IString& name = getChannelName(channel);
  const auto clamps = [&](const IString& setting) { return textOf(values, setting) == u"Clamp"; };
  const auto repeat = [&](const char16_t* axis) {
    // Clamp on the axis itself wins over wrapMode. If RepeatU and wrapMode are both Clamp and
    // RepeatV is not, U gets kClamp and so ends in the border, while V gets kEdge.
    return clamps(name + axis)   ? TextureRepeat::kClamp
           : clamps(u"wrapMode") ? TextureRepeat::kEdge
                                 : TextureRepeat::kRepeat;
  };
  const Mat4f projection = groupValueOr(values, name + u"ProjMatrixMod", Mat4f());
  fillTexture(name + u"_texture", name + u"Texture");
  setIfChanged(name + u"_uv_matrix", inPlane(groupValueOr(values, name + u"UVMatrix", Mat4f())));
  setIfChanged(name + u"_proj_matrix", projection);
  fillParameter(name + u"_angular_repeat", name + u"AngularRepeat", 1.f);
  setIfChanged(name + u"_repeat_u", repeat(u"RepeatU"));
  setIfChanged(name + u"_repeat_v", repeat(u"RepeatV"));
  if (withInverse) setIfChanged(name + u"_proj_matrix_inverse", inverseOf(projection));
}

void InstanceFiller::fillColorAdjustment(const IString& prefix, const IString& source,
                                         unsigned flags) {
  if (flags & kGain) {
    const IString gain = groupValueOr(values, source + u"GainSource", IString(u"none"));
    // 1 stands for a gain source other than a fixed value; none, value and a missing setting give
    // 0.
    setIfChanged(prefix + u"_gain_source", int(gain != u"value" && gain != u"none"));
    fillParameter(prefix + u"_gain_color", source + u"GainColor", Vec3f(1));
    fillParameter(prefix + u"_gain_value", source + u"GainValue", 1.f);
  }
  if (flags & kContrast) {
    const IString pivotName = source + u"ContrastPivot";
    const auto given = values ? values->getParameterByName(pivotName) : nullptr;
    const Vec3f pivot = groupValueOr(values, pivotName, Vec3f(1));
    // For a pivot stored as a single number, x is used for all three channels: 0.5 becomes (0.5,
    // 0.5, 0.5).
    const bool isGrey = given && given->getType() == krSupport::Parameter::kDouble;
    setIfChanged(prefix + u"_contrast_pivot", isGrey ? Vec3f(pivot.x) : pivot);
    fillParameter(prefix + u"_contrast_value", source + u"ContrastValue", 1.f);
  }
  if (flags & kSaturation) fillParameter(prefix + u"_sat_value", source + u"SatValue", 1.f);
}

void InstanceFiller::fillAmbientOcclusion() {
  const IString source = textOf(values, u"occlusionSource");
  setIfChanged(u"showAmbientOnly",
               data.getAppearance()->getDrawState(krScene::Appearance::kDrawOcclusionOnly));
  // Any text but texture and color gives 0. The picture, factor and colour are filled in whatever
  // the mode is.
  setIfChanged(u"ambientOcclusionMode", source == u"texture" ? 1 : source == u"color" ? 2 : 0);
  fillTexture(u"ambientOcclusionTexture", u"occlusionTexture");
  fillParameter(u"ambientOcclusionFactor", u"occlusionFactor", 1.f);
  fillParameter(u"ambientOcclusionColor", u"occlusionColor", Vec3f(0));
}

void InstanceFiller::fillReflectOverride(const IString& texture) {
  fillTexture(u"reflect_override", texture);
  fillColorAdjustment(u"global_ibl", u"globalIBL", kAllAdjustments);
  fillParameter(u"global_ibl_matrix", u"globalIBLMatrix", Mat3f());
}

// A base material may still have such settings from a former use as a layer.
void InstanceFiller::fillDecal() {
  if (data.isLayer()) fillChannel(channel::kDecal, kSource | kTexture | kInvert, Vec3f(0));
}

// At most one of the two is on. Any other text clears both, so a former orientation doesn't
// linger.
void InstanceFiller::fillNormalOrientation(const IString& reversed, const IString& automatic) {
  const IString mode = textOf(values, u"normal");
  setIfChanged(reversed, mode == u"reverse");
  setIfChanged(automatic, mode == u"automatic" || mode == u"automaticReversed");
}

}  // namespace krDrawBridge::RayTracing
