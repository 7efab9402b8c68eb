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

struct Sums {
  Vector moments[3] = {}, opening{};  // places times areas, and the areas alone
  double area = 0;
};

// Places times areas add up to the volume along each axis if a body is closed, and to nothing along
// the axis of a sleeve. The areas alone add up to that of an opening.
Sums sumsOf(const SimpleMesh& mesh, const Vector& middle) {
  Sums sums;
  forEachTriangle(mesh, [&](const unsigned*, const Vector* p, const Vector& area) {
    const Vector place = (p[0] + p[1] + p[2]) * (1 / 3.) - middle;
    for (int k = 0; k < 3; ++k) sums.moments[k] = sums.moments[k] + area * place[k];
    sums.opening = sums.opening + area;
    sums.area += length(area);
  });
  return sums;
}

double allMoments(const Sums& sums) {
  return sums.moments[0].x + sums.moments[1].y + sums.moments[2].z;
}

// Towards the opening. There has to be one.
double momentAlong(const Sums& sums) {
  const Vector along = sums.opening * (1 / length(sums.opening));
  double moment = 0;
  for (int k = 0; k < 3; ++k) moment += along[k] * dot(sums.moments[k], along);
  return moment;
}

// The volume is at most a third of all moments. Where these cancel out, as on a pane that is drawn
// from both sides, only rounding is left of it.
double fullnessOf(const Sums& sums) {
  const auto& [x, y, z] = sums.moments;
  const double all = std::abs(allMoments(sums));
  const double volume = std::min(all / 3, std::abs(9 * dot(x, cross(y, z)) / (all * all)));
  const double fullness = 6 * std::sqrt(std::numbers::pi) * volume / std::pow(sums.area, 1.5);
  return std::min(fullness * (1 - length(sums.opening) / sums.area), 1.);
}

// From the middle, in the direction of the normal.
vec2<double> extentOf(const SimpleMesh& mesh, const Vector& middle, const Vector& normal) {
  vec2<double> extent{HUGE_VAL, -HUGE_VAL};
  forEachTriangle(mesh, [&](const unsigned*, const Vector* p, const Vector&) {
    for (int k = 0; k < 3; ++k) {
      const double place = dot(p[k] - middle, normal);
      extent = {std::min(extent.x, place), std::max(extent.y, place)};
    }
  });
  return extent;
}

// A lid on the only opening of a body lies at its rim. One that stands for two lids of different
// sizes, as on a sleeve over a bottle's shoulder, would lie beyond the larger opening: by as much
// of the length as the smaller one has of their difference. If that is little, it is just a hole.
// A face that is wound the wrong way looks like an opening of twice its size, for which the box has
// no room: even a round one would need half as much again.
bool hasTwoOpenings(const SimpleMesh& mesh, const SBox3& box, const Sums& sums) {
  constexpr double kLeastOther = 0.05, kMostRoom = 1.2;  // of the difference and the box
  const double size = length(sums.opening);
  const Vector along = sums.opening * (1 / size), middle = box.Center();
  const auto side = [&](int k) { return box.mMax[k % 3] - box.mMin[k % 3]; };
  double room = 0;
  for (int k = 0; k < 3; ++k) room += std::abs(along[k]) * side(k + 1) * side(k + 2);
  const auto [least, most] = extentOf(mesh, middle, along);
  const double lid = (3 * momentAlong(sums) - allMoments(sums)) / (2 * size);
  const double other = std::max(least - lid, lid - most) / (most - least);
  return other > kLeastOther && size * (1 + other) < kMostRoom * room;
}

// A label that doesn't go all the way round is open on a side, not at an end.
bool isOpenOnSide(const Sums& sums) {
  return std::abs(momentAlong(sums)) > 0.25 * std::abs(allMoments(sums));
}

// A quarter of the bend is one layer more.
int layerOfCover(double bend) {
  constexpr double kMost = 0.5, kLeast = 1 / 1024.;
  const double quarters = std::log2(kMost / std::clamp(bend, kLeast, kMost)) / 2;
  return MeshForm::kCover + int(std::lround(quarters));
}

// How far what looks outwards lies from the middle, without the ends of a sleeve whose openings
// differ. Its triangles lie below the surface: of the sag, a quarter is there for uneven bends.
float girthOf(const Sums& sums, bool hasEnds, double sag) {
  const double around = allMoments(sums) - (hasEnds ? momentAlong(sums) : 0);
  const double girth = std::abs(around) / sums.area + 0.75 * sag;
  return girth > 0 ? float(girth) : 0;  // also at infinity
}

// Also a closed sheet is a sleeve, as of thin glass. A mesh of many things is less full than each
// of them, so that limit is low. Openings below a hundredth of the area are slits or rounding.
MeshForm formOf(const SimpleMesh& mesh, const SBox3& box) {
  constexpr double kLeastFullness = 0.015, kLeastOpening = 0.01, kMostlyOneWay = 0.5;
  MeshForm form{.sag = float(sagOf(mesh))};
  const Sums sums = sumsOf(mesh, box.Center());
  if (sums.area == 0) return form;
  const double opening = length(sums.opening) / sums.area, fullness = fullnessOf(sums);
  const bool isFull = fullness >= kLeastFullness, isOpen = opening > kLeastOpening;
  const bool hasEnds = isOpen && hasTwoOpenings(mesh, box, sums);
  if (isFull && !hasEnds) {
    form.layer = opening < kMostlyOneWay ? MeshForm::kBody : MeshForm::kLid;
    form.fullness = float(fullness);
  } else if (opening >= kMostlyOneWay || (isOpen && !isFull && isOpenOnSide(sums))) {
    form.layer = layerOfCover(1 - opening);
  } else {
    form.layer = MeshForm::kSleeve;
    form.girth = girthOf(sums, hasEnds, form.sag);
  }
  return form;
}

}  // namespace

const MeshForm& SimpleMesh::Form() {
  if (Version() == mFormVersion) return mForm;
  mFormVersion = Version();
  const bool hasTriangles = mType == kTriangleList || mType == kTriangleStrip;
  mForm = hasTriangles ? formOf(*this, ModelBox()) : MeshForm();
  return mForm;
}

}  // namespace QVR::Devices
