#include "viewing/hud/PivotModels.h"

#include <numbers>

namespace krViewing {
namespace {

constexpr float kRadius = 0.4f, kTubeRadius = 0.04f, kTurn = 2 * std::numbers::pi_v<float>;

struct Triangles {
  std::vector<vec3<float>> points;
  IndexBufferBuilder indices{0};

  void add(unsigned a, unsigned b, unsigned c) {
    if (a == b || b == c || c == a) return;  // at a pole
    for (const unsigned index : {a, b, c}) indices.Add(index);
  }
  // The quads between the points that `index(row, column)` names.
  template <class Index>
  void addGrid(int rows, int columns, Index index) {
    for (int i = 0; i < rows; ++i)
      for (int j = 0; j < columns; ++j) {
        add(index(i, j), index(i + 1, j), index(i + 1, j + 1));
        add(index(i, j), index(i + 1, j + 1), index(i, j + 1));
      }
  }
  AutoPtr<SimpleMesh> toMesh(AVirtualDevice& device) {
    VertexBufferBuilder vertices(&device);
    vertices.VertexFormat(device.Caches()->Formats()->Acquire(kVertexPosition));
    vertices.SetVertices(int(points.size()), &points[0].x);
    return new SimpleMesh(kTriangleList, vertices.ToVertexBuffer(0, 3, 2),
                          indices.ToIndexBuffer(false, 0, 3, 2), nullptr);
  }
};

}  // namespace

AutoPtr<SimpleMesh> makePivotSphere(AVirtualDevice& device) {
  constexpr int kBands = 10, kAround = 20;
  Triangles sphere;
  sphere.points.push_back({0, kRadius, 0});
  for (int ring = 1; ring < kBands; ++ring)
    for (int j = 0; j < kAround; ++j) {
      const float polar = kTurn / 2 * ring / kBands, longitude = kTurn * j / kAround;
      const float across = kRadius * std::sin(polar);
      sphere.points.push_back({-across * std::sin(longitude), kRadius * std::cos(polar),
                               -across * std::cos(longitude)});
    }
  sphere.points.push_back({0, -kRadius, 0});
  sphere.addGrid(kBands, kAround, [](int ring, int j) {
    return ring == 0 ? 0 : 1 + (ring - 1) * kAround + (ring == kBands ? 0 : j % kAround);
  });
  return sphere.toMesh(device);
}

AutoPtr<SimpleMesh> makePivotRings(AVirtualDevice& device) {
  constexpr int kAlong = 28, kAround = 16;
  Triangles rings;
  for (int axis = 0; axis < 3; ++axis) {
    const int first = int(rings.points.size());
    for (int i = 0; i < kAlong; ++i)
      for (int j = 0; j < kAround; ++j) {
        const float along = kTurn * i / kAlong, around = kTurn * j / kAround;
        const float distance = kRadius + kTubeRadius * std::cos(around);
        vec3<float>& point = rings.points.emplace_back();
        point[axis] = kTubeRadius * std::sin(around);
        point[(axis + 1) % 3] = distance * std::cos(along);
        point[(axis + 2) % 3] = distance * std::sin(along);
      }
    rings.addGrid(kAlong, kAround,
                  [first](int i, int j) { return first + i % kAlong * kAround + j % kAround; });
  }
  return rings.toMesh(device);
}

}  // namespace krViewing
