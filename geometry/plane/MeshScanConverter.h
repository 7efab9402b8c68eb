#pragma once

#include "krGeom/records.h"

namespace krGeom {

// Finds the samples of a grid that triangles in the unit square cover. Sample (x, y) of w by h
// lies at ((x + border) / (w - 1 + 2 border), (y + border) / (h - 1 + 2 border)): border 0 puts the
// outer ones on the square's edges, 0.5 puts all at the centres of equal cells.
class MeshScanConverter {
 public:
  // The sample is a + w1 (b - a) + w2 (c - a).
  using PointSampleCB = void (*)(void* user, int x, int y, float w1, float w2);
  // Before a triangle: the size of the block of samples that is looked at.
  using TriangleCB = void (*)(void* user, int columns, int rows);

  MeshScanConverter(int w, int h, float border);

  void setPointSampleCB(PointSampleCB callback, void* user) {
    m_sampleCB = callback;
    m_sampleUser = user;
  }
  void setTriangleCB(TriangleCB callback, void* user) {
    m_triangleCB = callback;
    m_triangleUser = user;
  }

  // The number of samples covered, each of which has been reported. Only x and y count. A sample on
  // an edge is covered by both triangles there; a triangle without area covers none.
  int scanTriangle(const MeshVertex& a, const MeshVertex& b, const MeshVertex& c);

 private:
  int m_lastColumn, m_lastRow;
  float m_border;
  float m_offsetX, m_offsetY;
  float m_scaleX, m_scaleY;
  PointSampleCB m_sampleCB = nullptr;
  void* m_sampleUser = nullptr;
  TriangleCB m_triangleCB = nullptr;
  void* m_triangleUser = nullptr;
};

}  // namespace krGeom
