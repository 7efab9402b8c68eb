#pragma once

namespace krViewing {

struct ViewportColumn {
  int left, width;  // in pixels
};

// Viewports share a width evenly; the pixels that are left over go to the last ones.
inline ViewportColumn viewportColumn(int totalWidth, int count, int index) {
  ViewportColumn column{0, 0};
  for (int i = 0; i <= index; ++i) {
    column.left += column.width;
    column.width = (totalWidth - column.left) / (count - i);
  }
  return column;
}

}  // namespace krViewing
