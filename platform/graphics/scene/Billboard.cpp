// Billboard of QVR/Scene.h.
#include "QVR/Scene.h"
#include "platform/graphics/device/DeviceData.h"

namespace QVR::Graphics {

UString* Billboard::InterfaceID() {
  static UString* const id = Intern(u"QVR.Graphics.Billboard");
  return id;
}

namespace {

vec3<float> row(const mat4<float>& m, int i) {
  return {m.m[4 * i], m.m[4 * i + 1], m.m[4 * i + 2]};
}

vec3<float> rotate(const vec3<float>& v, const vec3<float>& axis, float angle) {
  return v * std::cos(angle) + cross(axis, v) * std::sin(angle) +
         axis * (dot(axis, v) * (1 - std::cos(angle)));
}

}  // namespace

float pixelSize(const ADrawContext& context, const vec3<float>& point) {
  if (!context.ViewMatrix() || !context.ProjMatrix()) return 1;
  const mat4<float>& projection = context.ProjMatrix()->mMatrix.mMatrix;
  const float depth = transformPoint(point, context.ViewMatrix()->mMatrix.mMatrix).z;
  const float height = context.VirtualDevice() && context.VirtualDevice()->IsOpen()
                           ? context.VirtualDevice()->Data().ViewportHeight()
                           : 1000;
  const float w = projection.m[11] != 0 ? std::max(std::abs(depth), 1e-6f) : 1;
  return 2 * w / std::max(std::abs(projection.m[5]) * height, 1e-12f);
}

mat4<float> Billboard::Apply(const mat4<float>& world, const ADrawContext& context) const {
  const mat4<float> camera =
      context.ViewMatrix() ? inverse(context.ViewMatrix()->mMatrix.mMatrix) : mat4<float>();
  vec3<float> place = transformPoint(mAnchor, world);
  vec3<float> axes[3] = {row(world, 0), row(world, 1), row(world, 2)};
  const float sizes[3] = {length(axes[0]), length(axes[1]), length(axes[2])};
  // Right, up and towards the viewer, whichever way the view's own z runs.
  const vec3<float> right = normalize(row(camera, 0)), up = normalize(row(camera, 1));
  const vec3<float> screen[3] = {right, up, cross(right, up)};
  if (mMode == 2) {
    for (int i = 0; i < 3; ++i) axes[i] = screen[i] * sizes[i];
  } else if (mMode == 3) {
    // Turns what the node shows to the viewer; if that lies along the axis, turns it upright.
    const vec3<float> axis = normalize(axes[0] * mAxis.x + axes[1] * mAxis.y + axes[2] * mAxis.z);
    const auto across = [&](const vec3<float>& v) { return v - axis * dot(axis, v); };
    vec3<float> from = across(normalize(axes[2])), to = across(screen[2]);
    if (length(from) < 1e-3f) from = across(normalize(axes[1])), to = across(up);
    const float angle = std::atan2(dot(axis, cross(from, to)), dot(from, to));
    for (vec3<float>& v : axes) v = rotate(v, axis, angle);
  }
  if (mLift > 0 && context.ViewMatrix() && context.ProjMatrix()) {
    const float* const projection = context.ProjMatrix()->mMatrix.mMatrix.m;
    const bool isPerspective = projection[11] != 0;
    const vec3<float> toEye = isPerspective ? normalize(row(camera, 3) - place) : screen[2];
    // It must not leave the view, which begins where projected depths are 0.
    const float depth = transformPoint(place, context.ViewMatrix()->mMatrix.mMatrix).z;
    const float room = std::abs(depth + projection[14] / projection[10]);
    place = place + toEye * std::min(mLift * pixelSize(context, place), 0.9f * room);
  }
  if (mScale > 0) {
    const float size = mScale * pixelSize(context, place);
    for (vec3<float>& v : axes) v = normalize(v) * size;
  }
  mat4<float> result;
  for (int i = 0; i < 3; ++i) std::copy_n(&axes[i].x, 3, &result.m[4 * i]);
  const vec3<float> shift = place - transformVector(mAnchor, result);
  std::copy_n(&shift.x, 3, &result.m[12]);
  return result;
}

}  // namespace QVR::Graphics
