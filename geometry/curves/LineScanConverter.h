#pragma once

#include "krGeom/records.h"
#include "krLinear/Line.h"

namespace krGeom {

// Finds the cells of a grid over the unit square that a segment passes. Cell (x, y) has its sample
// at ((x + border) / (width - 1 + 2 border), (y + border) / (height - 1 + 2 border)).
class LineScanConverter {
 public:
  // t: where on the segment the cell's sample projects to, from 0 to 1. `reversed`: the cells come
  // from the segment's end to its start.
  using Callback = void (*)(void* user, int column, int row, double t, bool reversed);

  LineScanConverter(int width, int height, float border, Callback callback, void* user);

  // Only x and y count. Returns the number of cells, each of which has been reported.
  int scanLine(const MeshVertex& a, const MeshVertex& b);

 private:
  int bresenhams(int x0, int y0, int x1, int y1);

  int m_maxX, m_maxY;
  float m_scaleX, m_scaleY;
  float m_offsetX, m_offsetY;
  krLinear::ParamLine m_line;
  Callback m_callback;
  void* m_user;
};

}  // namespace krGeom
