#pragma once

#include <vector>

#include "krLinear/Matrix.h"
#include "occlusion/Options.h"

namespace krOcclusion {

// The directions of the rays from one point after another. They depend on nothing but the point's
// number and normal. For one thread.
class RaySampler {
 public:
  // Ray counts must be positive.
  explicit RaySampler(const Options& options);

  // `period` is the length of the rows if the points form a grid, else 0.
  void setPoint(int index, int period, const krLinear::Normal& normal);
  // Unit vectors for the point's next rays; good until the next call.
  const std::vector<krLinear::VectorFlt>& next(int count);

 private:
  void groupByCell(int firstElement);

  int m_rayCount;
  int m_gridSize = 0;  // 0: the rays keep their order
  float m_capHeight;
  krLinear::AffineMatrixFlt m_frame;  // turns z into the normal
  int m_element = 0;                  // of the sequences, for the next ray

  std::vector<krLinear::VectorFlt> m_directions, m_reordered;
  std::vector<int> m_cells, m_cellStarts;
};

}  // namespace krOcclusion
