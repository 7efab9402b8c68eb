#include "modeldefn/curvenet/surfacing/FaceSet.h"

namespace krModeling::surfacing {

void FaceSet::use(int face) {
  const GraphLoop& loop = loops[face];
  for (size_t i = 0; i < loop.size(); ++i) uses[loop[i]] = {face, loop[(i + 1) % loop.size()]};
}

void FaceSet::add(const GraphLoop& loop) {
  loops.push_back(loop);
  use(int(loops.size()) - 1);
}

void FaceSet::replace(const std::vector<int>& faces, const std::vector<GraphLoop>& by) {
  for (int face : faces)
    for (int edge : loops[face]) uses[edge] = {};
  for (size_t i = 0; i < faces.size(); ++i) {
    loops[faces[i]] = by[i];
    use(faces[i]);
  }
}

void FaceSet::turn() {
  std::ranges::fill(uses, Use());
  for (int face = 0; face < int(loops.size()); ++face) {
    loops[face] = reversed(loops[face]);
    use(face);
  }
}

}  // namespace krModeling::surfacing
