#pragma once

#include "krGeom/PointMesh.h"

namespace krGeom {

// Spreads texture coordinates evenly over a surface that a grid samples. The chord length at a
// sample is the part of its row, or column, that lies before it, from 0 to 1.
class ChordLengthParameterization {
 public:
  static const krString::CString attrName;  // of the channel for such coordinates

  // The grid's samples are even in the parameters of the range. One with fewer than 2 by 2 is not
  // measured; the mappings then do nothing.
  void measureChordLengths(const GridMesh& grid, const krLinear::Range2d& range);

  // The chord lengths at each of the parameters. Both are channels of two components; those of
  // `out` beyond the number of `uvs` stay.
  void createChordLengthMapping(const MeshAttributes& uvs, MeshAttributes& out) const;

  // The parameters at the chord lengths of each texel, row by row, where the grid covers it. The
  // texels lie as MeshScanConverter's samples do. `out` must have room for all.
  void invertChordLengthMapping(int width, int height, float offset, MeshAttributes& out);

 private:
  static void pointSamplerCB(void* self, int i, int j, float s, float t);
  void pointSampler(int i, int j, float s, float t);

  MeshUV parametersAt(int row, int column) const;
  // The chord length along the row and along the column.
  MeshUV chordAt(int row, int column) const { return m_chords[row * m_columns + column]; }

  int m_columns = 0, m_rows = 0;
  float m_uMin = 0, m_uMax = 0, m_vMin = 0, m_vMax = 0;
  Array<MeshUV> m_chords;

  struct Sampler {
    MeshAttributes* target;
    int width;
    MeshUV corners[3];
  };
  Sampler* m_sampler = nullptr;  // only while texels are sampled
};

// The lengths of the longest row and the longest column.
void measureMaximumChordLengths(const GridMesh& grid, float& row, float& column);

}  // namespace krGeom
