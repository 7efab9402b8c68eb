#include "support/paging/LODStrategy.h"

#include <algorithm>
#include <cmath>

namespace krSupport {

std::atomic<bool> LODStrategy::theEnabledFlag = true;

void LODStrategy::transformToScreenSpace(const BoundingBox& box,
                                         const krLinear::ProjMatrix& projection,
                                         BoundingBox& screen) {
  for (int i = 0; i < 8; ++i) {
    krLinear::HPoint p;
    projection.preMult(p, box.getCorner(i));
    const krLinear::Point corner((p.x / p.w + 1) * 0.5, (p.y / p.w + 1) * 0.5, 0);
    screen.unite(krLinear::Range3d(corner));
  }
}

void LODStrategy::calculateNormalizedScreenData(const BoundingBox& screen, float& size,
                                                float& distance) {
  if (screen.isUnbounded()) {
    size = 0;
    distance = 1;
    return;
  }
  // With 1 in front, a corner in the plane of the eye, which gives no number, gives 1 as well.
  size = std::min(1.0f, float(screen.size().x) * float(screen.size().y));
  distance = std::min(1.0f, std::hypot(float(screen.mid().x) - 0.5f, float(screen.mid().y) - 0.5f));
}

}  // namespace krSupport
