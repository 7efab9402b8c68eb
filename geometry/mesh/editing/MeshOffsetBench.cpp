// How good layers are as a whole: for how many of each kind of part their volume is over 1 % off.
#include <cstdio>
#include <set>
#include <span>
#include <sstream>

#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/editing/MeshOffset.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/repair/MeshUnite.h"
#include "geometry/mesh/repair/TestBodies.h"

using namespace krGeom;
using krLinear::Vector;

namespace {

// The boxes are given by two corners, with a digit for x, y and z each; after 9 come a to z. What
// comes after a ! is taken away from those before. With a number of sides they are prisms round the
// z axis instead, and x is their radius. Grooves run lengthwise on the first prism.
const struct {
  const char *name, *boxes;
  int sides = 0, grooves = 0;
} kKinds[] = {
    {"blade with a groove", "111-l47 !022-m54"},
    {"blade with a rebate", "111-l47 !030-m53"},
    {"shaft with a groove", "000-61u", 24, 1},
    {"shaft with four grooves", "000-81u", 40, 4},
    {"toothed ring", "001-c17 !000-618", 48, 12},
    {"shaft with rings", "000-51a 00a-71c 00c-51k 00k-71m 00m-51u", 32},
    {"stepped shaft", "000-41a 00a-71e 00e-31u", 32},
    {"flanged pipe", "001-51k 00k-81m !000-41n", 32},
    {"round vessel", "000-a1f !001-91g", 32},
    {"trough", "000-k96 !111-j87"},
    {"bracket", "110-l92 112-39e !840-b63"},
    {"clamp", "111-d7b !404-e88"},
    {"pallet", "000-2k3 900-bk3 i00-kk3 003-k44 083-kc4 0g3-kk4"},
    {"rack", "111-o64 !403-675 !903-b75 !e03-g75 !j03-l75"},
    {"heat sink", "000-da2 002-1a8 402-5a8 802-9a8 c02-da8"},
    {"shelf", "010-k7l !101-j6a !10b-j6k"},
    {"beams, one on the other", "050-e93 503-9e6"},
    {"beams through each other", "050-e94 502-9e6"},
};

struct Box {
  Vector low, high;
  bool isTool;
};
struct Part {
  std::vector<Box> boxes;
  int sides;
  double width, floor;         // of the grooves; the floor's distance from the axis
  std::vector<double> angles;  // where they are
};

// Each time in other proportions.
Part makePart(const char* boxes, int sides, int grooves, std::mt19937& random) {
  const auto between = [&](double a, double b) { return a + (b - a) * (random() / 4294967296.0); };
  double places[3][36] = {};
  for (auto& axis : places)
    for (int i = 1; i < 36; ++i) axis[i] = axis[i - 1] + between(0.7, 1.4);
  Part part{{}, sides, between(1, 2), 0, {}};
  std::istringstream words(boxes);
  for (std::string word; words >> word;) {
    const bool isTool = word[0] == '!';
    const auto at = [&](int i) {
      const char digit = word[isTool + i];
      return places[i % 4][digit <= '9' ? digit - '0' : digit - 'a' + 10];
    };
    part.boxes.push_back({{at(0), at(1), at(2)}, {at(4), at(5), at(6)}, isTool});
  }
  part.floor = part.boxes[0].high.x - between(1, 2);
  for (int i = 0; i < grooves; ++i)
    part.angles.push_back(2 * std::numbers::pi * (i + 0.1 * between(0, 1)) / grooves);
  return part;
}

CompactMesh makePrism(const Box& box, int sides) {
  CompactMesh mesh;
  mesh.resizeVertexArray(2 * sides);
  const double radius = box.high.x / std::cos(std::numbers::pi / sides);
  for (int i = 0; i < sides; ++i) {
    const double angle = 2 * std::numbers::pi * i / sides;
    const int a = 2 * i, b = 2 * ((i + 1) % sides);
    for (int k : {0, 1})
      mesh.getVertices()[a + k].set(radius * std::cos(angle), radius * std::sin(angle),
                                    k ? box.high.z : box.low.z);
    test::addTriangles(mesh, {{{a, b, b + 1}}, {{a, b + 1, a + 1}}});
    if (b > 2) test::addTriangles(mesh, {{{0, b, a}}, {{1, a + 1, b + 1}}});
  }
  return mesh;
}

CompactMesh makeMesh(const Part& part) {
  std::vector<CompactMesh> meshes;
  const auto add = [&](const CompactMesh& mesh, bool isTool) {
    meshes.push_back(mesh);
    if (isTool) meshReverseWinding(meshes.back(), true);
  };
  for (const Box& box : part.boxes)
    add(part.sides ? makePrism(box, part.sides) : test::makeBoxes({{box.high - box.low, box.low}}),
        box.isTool);
  for (double angle : part.angles)
    add(test::makeBoxes({{{9, part.width, 99}, {part.floor, -part.width / 2, -9}, angle}}), true);
  kr::list<MeshPlacement> placements;
  for (CompactMesh& mesh : meshes) placements.append({{}, &mesh});
  CompactMesh result;
  meshConcatenate(result, placements, nullptr, nullptr);
  if (!meshUniteBodies(result)) std::puts("A part can't be made.");
  krUtil::Progress progress;
  meshCompact(result, progress);
  return result;
}

// The area between the floor of a groove and the outside, in thin strips.
double grooveArea(const Part& part, double angle, double moved) {
  constexpr int kStrips = 1000;
  const double strip = std::max(0.0, part.width - 2 * moved) / kStrips;
  double area = 0;
  for (int i = 0; i < kStrips; ++i) {
    const double y = (i + 0.5 - kStrips / 2) * strip;
    double depth = HUGE_VAL;
    for (int side = 0; side < part.sides; ++side) {
      const double turn = std::numbers::pi * (2 * side + 1) / part.sides - angle;
      const double x = (part.boxes[0].high.x + moved - y * std::sin(turn)) / std::cos(turn);
      if (std::cos(turn) > 0.1) depth = std::min(depth, x - part.floor - moved);
    }
    area += depth * strip;
  }
  return area;
}

// The exact volume after all sides moved outwards. Space is divided into cells wherever a side can
// lie; those near a filled one are filled, or those near an empty one emptied, axis by axis.
double volumeOf(const Part& part, double moved) {
  const double reach[] = {std::abs(moved), part.sides ? 0 : std::abs(moved), std::abs(moved)};
  std::vector<double> lines[3];
  int count[3], steps[3], size = 1;
  for (int axis : {0, 1, 2}) {
    std::set<double> all;
    for (const Box& box : part.boxes)
      for (double place : {box.low[axis], box.high[axis]})
        for (double move : {-reach[axis], 0.0, reach[axis]})
          if (!part.sides || axis > 0 || place + move >= 0) all.insert(place + move);
    lines[axis].assign(all.begin(), all.end());
    count[axis] = int(all.size()) - 1;
    steps[axis] = std::exchange(size, size * count[axis]);
  }
  const auto cellOf = [&](int i, int axis) { return i / steps[axis] % count[axis]; };
  const auto isBetween = [&](int i, int axis, double low, double high) {
    const double* line = &lines[axis][cellOf(i, axis)];
    const double middle = (line[0] + line[1]) / 2;
    return low < middle && middle < high;
  };

  std::vector<char> isFilled(size);
  for (int i = 0; i < size; ++i)
    for (const auto& [low, high, isTool] : part.boxes)
      if (isBetween(i, 0, low.x, high.x) && isBetween(i, 1, low.y, high.y) &&
          isBetween(i, 2, low.z, high.z))
        isFilled[i] = !isTool;
  for (int axis : {0, 1, 2}) {
    const std::vector<char> before = isFilled;
    for (int i = 0; i < size; ++i)
      for (int k = 0; k < count[axis]; ++k)
        if (before[i + (k - cellOf(i, axis)) * steps[axis]] == (moved > 0) &&
            isBetween(i, axis, lines[axis][k] - reach[axis], lines[axis][k + 1] + reach[axis]))
          isFilled[i] = moved > 0;
  }

  double volume = 0;
  const double round = part.sides * std::tan(std::numbers::pi / part.sides);
  for (int i = 0; i < size; ++i) {
    const double* x = &lines[0][cellOf(i, 0)];
    const double* y = &lines[1][cellOf(i, 1)];
    const double* z = &lines[2][cellOf(i, 2)];
    const double across = part.sides ? round * (x[1] + x[0]) : y[1] - y[0];
    if (isFilled[i]) volume += (x[1] - x[0]) * across * (z[1] - z[0]);
  }
  const double length = part.boxes[0].high.z - part.boxes[0].low.z + 2 * moved;
  for (double angle : part.angles) volume -= length * grooveArea(part, angle, moved);
  return volume;
}

double layerOf(const CompactMesh& mesh, double distance) {
  SimpleMeshCache cache;
  MeshOffset offset(mesh, *cache.getOctree(mesh, 0), *cache.getBoundaries(mesh),
                    *cache.getAdjTris(mesh), distance);
  return test::volumeOf(*std::unique_ptr<CompactMesh>(offset.calculate(true)));
}

}  // namespace

int main() {
  constexpr int kParts = 40;
  constexpr double kThicknesses[] = {0.05, 0.1, 0.2, 0.6};
  std::printf("%-30s inside  outside\n", "layers that are over 1 % off");
  for (const auto& [name, boxes, sides, grooves] : kKinds) {
    int wrong[2] = {};
    std::mt19937 random(1);
    for (int i = 0; i < kParts; ++i) {
      const Part part = makePart(boxes, sides, grooves, random);
      CompactMesh mesh = makeMesh(part);
      const auto matrix = krLinear::AffineMatrix().rotateX(random() % 7).rotateZ(random() % 7);
      for (MeshVertex& p : std::span(mesh.getVertices(), mesh.getNumVertices())) {
        const krLinear::Point turned = p.asPoint() * matrix;
        p.set(turned.x, turned.y, turned.z);
      }
      for (double thickness : kThicknesses)
        for (bool isOutside : {false, true}) {
          const double moved = isOutside ? thickness : -thickness;
          const double layer = volumeOf(part, moved) - volumeOf(part, 0);
          wrong[isOutside] += std::abs(layerOf(mesh, -moved) + layer) > 0.01 * std::abs(layer);
        }
    }
    std::printf("%-30s %6d %8d  of %zu\n", name, wrong[0], wrong[1],
                kParts * std::size(kThicknesses));
  }
}
