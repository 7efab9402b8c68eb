#pragma once

#include "QVR/Scripts.h"

namespace QVR::Graphics {

// A rectangle in the pixels of a target, from its top left. It may reach beyond the target.
struct PixelRect {
  int x = 0, y = 0, width = 0, height = 0;

  bool IsEmpty() const { return width <= 0 || height <= 0; }
  PixelRect Grown(int by) const { return {x - by, y - by, width + 2 * by, height + 2 * by}; }
  PixelRect Within(const PixelRect& other) const;
  PixelRect From(const PixelRect& origin) const {
    return {x - origin.x, y - origin.y, width, height};
  }
  vec4<float> AsFloat4() const { return {float(x), float(y), float(width), float(height)}; }
  vec4<float> AsViewport(int targetWidth, int targetHeight) const;
};

// Where a pass draws. A view may fill just a viewport of its target, and a target may hold just a
// tile of a view. Effects that place patterns in the whole view, and read nothing outside it, give
// the same picture in each case.
struct ViewArea {
  ViewArea(const ADrawContext& context, const ATarget& target, const vec4<float>& viewport);

  PixelRect Shown() const { return drawn.Within(whole); }
  // The camera for another rectangle, given that for the drawn one.
  AutoPtr<ARenderCamera> CameraFor(const PixelRect& rect, const IRenderCamera& camera) const;

  PixelRect drawn;  // the viewport
  PixelRect whole;  // the view
};

}  // namespace QVR::Graphics
