/*
 * Gathers rectangles and boxes as loose triangles, which produce then hands to a consumer one by
 * one with their unit normals.
 */
#pragma once

#include <vector>

#include "Navo/Generator.h"

namespace Navo {

// For tests and benchmarks: a scene of rectangles and boxes.
struct TestScene : PdgInputProducer {
  using PointFlt = krLinear::PointFlt;
  using VectorFlt = krLinear::VectorFlt;

  std::vector<PointFlt> corners;  // three for each triangle

  // Both triangles share the diagonal from p to p + u + v and turn from u to v, so their normals
  // point along u × v.
  void addRectangle(const PointFlt& p, const VectorFlt& u, const VectorFlt& v) {
    corners.insert(corners.end(), {p, p + u, p + u + v, p, p + u + v, p + v});
  }

  // With positive sizes each side faces outwards: the bottom, for one, takes y before x.
  void addBox(const PointFlt& p, const VectorFlt& size) {
    const VectorFlt x(size.x, 0, 0), y(0, size.y, 0), z(0, 0, size.z);
    addRectangle(p, y, x);
    addRectangle(p, x, z);
    addRectangle(p, z, y);
    addRectangle(p + z, x, y);
    addRectangle(p + y, z, x);
    addRectangle(p + x, y, z);
  }

  int produce(ClientInputConsumer& consumer) override {
    for (std::size_t i = 0; i < corners.size(); i += 3) {
      const PointFlt* p = &corners[i];
      VectorFlt normal = cross(p[1] - p[0], p[2] - p[1]);
      normal.normalize();
      consumer.pushTriangle(p[0], p[1], p[2], normal);
    }
    return 0;
  }
};

}  // namespace Navo
