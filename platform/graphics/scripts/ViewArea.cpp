#include "platform/graphics/scripts/ViewArea.h"

#include <algorithm>
#include <cmath>

namespace QVR::Graphics {
namespace {

int nearest(float pixels) { return int(std::lround(std::clamp(pixels, -1e8f, 1e8f))); }

}  // namespace

PixelRect PixelRect::Within(const PixelRect& other) const {
  const int left = std::max(x, other.x), top = std::max(y, other.y);
  return {left, top, std::min(x + width, other.x + other.width) - left,
          std::min(y + height, other.y + other.height) - top};
}

// Viewports are shares of the target, from its bottom left.
vec4<float> PixelRect::AsViewport(int targetWidth, int targetHeight) const {
  const float w = float(targetWidth), h = float(targetHeight);
  return {float(x) / w, 1 - float(y + height) / h, float(width) / w, float(height) / h};
}

ViewArea::ViewArea(const ADrawContext& context, const ATarget& target,
                   const vec4<float>& viewport) {
  const float width = float(target.Width()), height = float(target.Height());
  drawn.x = nearest(viewport.x * width);
  drawn.y = nearest((1 - viewport.y - viewport.w) * height);
  drawn.width = nearest((viewport.x + viewport.z) * width) - drawn.x;
  drawn.height = nearest((1 - viewport.y) * height) - drawn.y;
  const vec2<float> scale = context.TileScale(), offset = context.TileOffset();
  whole.width = nearest(float(drawn.width) / scale.x);
  whole.height = nearest(float(drawn.height) / scale.y);
  whole.x = drawn.x - nearest(offset.x * float(whole.width));
  whole.y = drawn.y - nearest(offset.y * float(whole.height));
}

AutoPtr<ARenderCamera> ViewArea::CameraFor(const PixelRect& rect,
                                           const IRenderCamera& camera) const {
  const vec4<float> area = drawn.From(rect).AsViewport(rect.width, rect.height);
  const ADevMatrix place(mat4<float>{{area.z, 0, 0, 0, 0, area.w, 0, 0, 0, 0, 1, 0,
                                      2 * area.x + area.z - 1, 2 * area.y + area.w - 1, 0, 1}});
  return AutoPtr<ARenderCamera>(new ARenderCamera(
      new SharedMatrix(camera.ViewMatrix()->mMatrix),
      new SharedMatrix(ADevMatrix::Multiply(camera.ProjMatrix()->mMatrix, place))));
}

}  // namespace QVR::Graphics
