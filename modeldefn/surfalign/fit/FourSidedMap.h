#pragma once

#include <array>
#include <optional>

#include "modeldefn/surfalign/Values.h"

namespace surfalign {

// A boundary in the parameter plane of a surface, on [0, 1].
struct MapSide {
  enum Mode : int { kLinearInU = 0, kLinearInV = 1, kPlain = 3 };

  OwnedSpline curve;
  Mode mode = kPlain;  // which coordinate is made to advance as the parameter does
};

// The bilinearly blended Coons map from the unit square onto the region between four boundaries.
class zs_4sided_map {
 public:
  // The sides t = 0, s = 1, t = 1 and s = 0, each running as its parameter rises. The map is turned
  // so that s follows u and t follows v, where the corners tell.
  explicit zs_4sided_map(std::array<MapSide, 4> sides);

  int rotation() const { return m_rotation; }  // of that turn: 0, 90, 180 or 270
  // (u, v) with its derivatives by s (in `u`), by t (in `v`) and by both. Nothing where a linear
  // coordinate stands still.
  std::optional<SurfacePoint> evaluate(double s, double t) const;

 private:
  void readCorners();
  void turnLeft();

  std::array<MapSide, 4> m_sides;
  Vec m_corner[2][2];  // by s, then t
  int m_rotation = 0;
};

struct zs_4sided_eval_data {
  const nq_surface* surface;
  const zs_4sided_map* map;
};
// The surface seen through the map, as a black box over a zs_4sided_eval_data.
int zs_4sided_face_eval(void* data, double s, double t, double* P, double* Ps, double* Pt,
                        double* Pst);

}  // namespace surfalign
