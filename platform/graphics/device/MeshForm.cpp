#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <unordered_map>

#include "QVR/Geometry.h"

namespace QVR::Devices {
namespace {

using Vector = vec3<double>;

// With its vertices, their places, and its area as a vector at right angles.
template <class Visit>
void forEachTriangle(const SimpleMesh& mesh, const Visit& visit) {
  for (int i = 0, count = mesh.PrimitiveCount(); i < count; ++i) {
    unsigned corners[3];
    if (!mesh.Triangle(i, corners)) continue;
    Vector p[3];
    for (int k = 0; k < 3; ++k) std::copy_n(mesh.Position(corners[k]), 3, &p[k].x);
    const Vector area = cross(p[1] - p[0], p[2] - p[0]) * 0.5;
    if (length(area) > 0) visit(corners, p, area);
  }
}

struct Bend {
  double sag, weight;
};

// Of the place and the normal, which follows it: facets with normals of their own are meant to be
// flat. -0 counts as 0.
std::uint64_t keyOf(const SimpleMesh& mesh, unsigned vertex) {
  const float* const values = mesh.Position(vertex);
  std::uint64_t key = 0;
  for (int i = 0, count = std::min(mesh.VertexBuffer()->Stride() / 4, 6); i < count; ++i)
    key = (key ^ std::bit_cast<std::uint32_t>(values[i] + 0.f)) * 0x9e3779b97f4a7c15;
  return key ^ key >> 32;
}

// An arc rises above its chord by an eighth of the chord times the angle; a sixth makes up for
// surfaces that are bent unevenly. The chord leads across the edge of two triangles, as far as the
// lower one does. Those that meet at more than 30 degrees aren't for one bent surface.
Bend bendOf(const Vector& a, const Vector& b, double edge) {
  const double x = length(a), y = length(b), sine = length(cross(a, b)) / (x * y);
  const double chord = 2 * std::min(x, y) / edge;
  return dot(a, b) > 0.86 * x * y ? Bend{chord * sine / 6, edge * sine} : Bend{};
}

// Of a large mesh some edges are enough.
std::vector<Bend> bendsOf(const SimpleMesh& mesh) {
  const int step = mesh.PrimitiveCount() / 1000 + 1;
  std::unordered_map<std::uint64_t, Vector> sides;  // edges with a triangle's area
  std::vector<Bend> bends;
  forEachTriangle(mesh, [&](const unsigned* corners, const Vector* p, const Vector& area) {
    std::uint64_t keys[3];
    for (int k = 0; k < 3; ++k) keys[k] = keyOf(mesh, corners[k]);
    for (int k = 0; k < 3; ++k) {
      const int next = (k + 1) % 3;
      const std::uint64_t edge = keys[k] + keys[next];
      if (edge % step != 0) continue;
      const auto [side, isNew] = sides.try_emplace(edge, area);
      if (!isNew) bends.push_back(bendOf(area, side->second, length(p[next] - p[k])));
    }
  });
  return bends;
}

// A quarter of the bends may be coarser, as a bottle's shoulder is. Flat edges weigh nothing.
double sagOf(const SimpleMesh& mesh) {
  std::vector<Bend> bends = bendsOf(mesh);
  std::ranges::sort(bends, std::greater(), &Bend::sag);
  double left = 0;
  for (const Bend& bend : bends) left += bend.weight / 4;
  for (const Bend& bend : bends)
    if ((left -= bend.weight) < 0) return bend.sag;
  return 0;
}

// Places times areas add up to the volume along each axis if a body is closed, and to nothing along
// the axis of a sleeve. The areas alone add up to that of an opening.
double fullnessOf(const SimpleMesh& mesh, const Vector& middle) {
  Vector moments[3] = {}, opening{};
  double all = 0;
  forEachTriangle(mesh, [&](const unsigned*, const Vector* p, const Vector& area) {
    const Vector place = (p[0] + p[1] + p[2]) * (1 / 3.) - middle;
    for (int k = 0; k < 3; ++k) moments[k] = moments[k] + area * place[k];
    opening = opening + area;
    all += length(area);
  });
  const double trace = moments[0].x + moments[1].y + moments[2].z;
  const double volume = 9 * dot(moments[0], cross(moments[1], moments[2])) / (trace * trace);
  const double fullness = 6 * std::sqrt(std::numbers::pi) * std::abs(volume) / std::pow(all, 1.5) *
                          (1 - length(opening) / all);
  return fullness > 0 ? std::min(fullness, 1.) : 0;  // also for nothing at all
}

}  // namespace

const MeshForm& SimpleMesh::Form() {
  if (Version() == mFormVersion) return mForm;
  mFormVersion = Version();
  const bool hasTriangles = mType == kTriangleList || mType == kTriangleStrip;
  mForm = hasTriangles
              ? MeshForm{float(fullnessOf(*this, ModelBox().Center())), float(sagOf(*this))}
              : MeshForm();
  return mForm;
}

}  // namespace QVR::Devices
