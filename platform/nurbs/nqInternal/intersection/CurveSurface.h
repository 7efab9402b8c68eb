#pragma once

#include <vector>

#include "nqInternal/search/PatchTree.h"

namespace nqi {

// Where a curve meets a surface.
struct Crossing {
  double t, uv[2];
  double d;  // gap; 0 for a true crossing
};
// Where it runs along the surface, by rising t; the first and the last point are its ends.
using Stretch = std::vector<Crossing>;

struct Crossings {
  std::vector<Crossing> single;  // rising t; none inside a stretch
  std::vector<Stretch> along;
};

// All places where a spline or curve comes within eps of a surface. With an offset the surface
// lies at that distance along the normals of s, and `tree` has been grown by it. The time is
// bounded for any input.
//
// The ends of a `ray` do not count where they come near without reaching the surface. Being exact,
// it also keeps its crossings where it stays within eps, as all across a small face.
Crossings meet(const nq_ob* c, const nq_surface* s, PatchTree& tree, double eps, bool ray = false,
               double offset = 0);

}  // namespace nqi
