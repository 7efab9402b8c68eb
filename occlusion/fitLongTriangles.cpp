// A weighted fit by relaxation: all values move at once, each by the mean of the misses around it.
// The weights are positive and the shares of a place add up to 1, so this always converges.
#include "occlusion/fitLongTriangles.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <span>
#include <vector>

#include "geometry/mesh/elements/MeshChannels.h"
#include "krLinear/operations.h"
#include "occlusion/computeAttributes.h"

namespace krOcclusion {
namespace {

using krGeom::CompactMesh;
using krGeom::MeshTriangle;
using krLinear::PointFlt;
using krLinear::VectorFlt;

// Tried on furniture, rooms, cabinets, heaps of boxes and CAD parts.
constexpr float kPartLength = 4;  // of a triangle's longest edge, in long edges
constexpr int kMostParts = 3;     // a side; four take twice the time for the same
// What corners of long triangles see themselves keeps the light strip of a board that is otherwise
// buried, such as the post beside a cupboard's door. It counts little, as from a corner rays see
// past the neighbours: with 0.1, rooms of small triangles are off by a third more.
constexpr float kOwnPull = 0.03f;
constexpr float kOnePlace = 0.001f;     // of a long edge
constexpr float kSmoothCosine = 0.95f;  // of 18 degrees
constexpr int kRounds = 10;             // a hundred give the same

struct Corner {
  PointFlt point;
  VectorFlt normal;
  float* value;
};

using Shares = std::array<float, 3>;  // of a triangle's corners

// What is seen at a place inside a triangle, or at a corner itself, pulls at the corners' values.
struct Place {
  std::array<int, 3> corners;
  Shares shares;
  float area, seen = 0;
  // How strongly the place pulls. What is buried sees nothing, and nobody sees it.
  float pull() const { return area * seen; }
};

VectorFlt areaOf(const std::vector<Corner>& corners, const MeshTriangle& t) {
  return cross(corners[t[1]].point - corners[t[0]].point,
               corners[t[2]].point - corners[t[0]].point);
}

float longestEdge(const std::vector<Corner>& corners, const MeshTriangle& t) {
  float longest = 0;
  for (const int i : {0, 1, 2})
    longest =
        std::max(longest, float(distance(corners[t[i]].point, corners[t[(i + 1) % 3]].point)));
  return longest;
}

// The shares of a triangle's corners in the middles of n x n equal parts of it.
std::vector<Shares> middlesOfParts(int n) {
  std::vector<Shares> middles;
  const auto add = [&](float i, float j) { middles.push_back({i / n, j / n, 1 - (i + j) / n}); };
  for (int i = 0; i < n; ++i)
    for (int j = 0; i + j < n; ++j) {
      add(i + 1 / 3.0f, j + 1 / 3.0f);
      if (i + j + 1 < n) add(i + 2 / 3.0f, j + 2 / 3.0f);
    }
  return middles;
}

// Gives corners at one place whose normals hardly differ the same number. They lie close together
// in their order along a line, which is askew to all that is built upright.
std::vector<int> joinCorners(const std::vector<Corner>& corners, float tolerance) {
  const VectorFlt line(0.62f, 0.55f, 0.56f);
  std::vector<float> along(corners.size());
  for (std::size_t i = 0; i < corners.size(); ++i) along[i] = corners[i].point.asVector() * line;
  std::vector<int> order(corners.size()), numbers(corners.size(), -1);
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int i) { return std::pair(krGeom::orderOf(along[i]), i); });
  for (auto first = order.begin(); first != order.end(); ++first) {
    if (numbers[*first] >= 0) continue;
    numbers[*first] = *first;  // also if its place is no number
    const Corner& leader = corners[*first];
    for (auto i = first + 1; i != order.end() && along[*i] <= along[*first] + tolerance; ++i)
      if (numbers[*i] < 0 && distance(corners[*i].point, leader.point) <= tolerance &&
          corners[*i].normal * leader.normal > kSmoothCosine)
        numbers[*i] = *first;
  }
  return numbers;
}

kr::Reference<CompactMesh> pointsOf(const std::vector<Corner>& corners, std::span<Place> places) {
  const kr::Reference<CompactMesh> points = new CompactMesh;
  points->resizeVertexArray(int(places.size()));
  points->allocNormalArray();
  for (int i = 0; const Place& place : places) {
    VectorFlt point(0, 0, 0), normal(0, 0, 0);
    for (const int k : {0, 1, 2}) {
      point += corners[place.corners[k]].point.asVector() * place.shares[k];
      normal += corners[place.corners[k]].normal * place.shares[k];
    }
    if (const float length = normal.length(); length > 0) normal /= length;
    points->getVertices()[i] = {point.x, point.y, point.z};
    points->getNormals()[i++] = {normal.x, normal.y, normal.z};
  }
  return points;
}

// Values that nothing pulls at are negative.
std::vector<float> fit(const std::vector<Place>& places, std::size_t numValues) {
  std::vector<float> values(numValues), misses(numValues), pulls(numValues);
  for (int round = 0; round < kRounds; ++round) {
    std::ranges::fill(misses, 0.0f);
    std::ranges::fill(pulls, 0.0f);
    for (const Place& place : places) {
      float miss = place.seen;
      for (const int k : {0, 1, 2}) miss -= place.shares[k] * values[place.corners[k]];
      for (const int k : {0, 1, 2}) {
        const float pull = place.pull() * place.shares[k];
        misses[place.corners[k]] += pull * miss;
        pulls[place.corners[k]] += pull;
      }
    }
    for (std::size_t i = 0; i < numValues; ++i)
      values[i] = pulls[i] > 0 ? std::clamp(values[i] + misses[i] / pulls[i], 0.0f, 1.0f) : -1;
  }
  return values;
}

}  // namespace

void fitLongTriangles(const Options& options, const Octree& octree,
                      const kr::vector<kr::Reference<CompactMesh>>& meshes,
                      const kr::vector<krGeom::MeshAttributes*>& values, float longEdge,
                      krUtil::Progress& progress) {
  std::vector<Corner> corners;  // of all meshes
  std::vector<MeshTriangle> triangles;
  for (int i = 0; i < meshes.size(); ++i) {
    const CompactMesh& mesh = *meshes[i];
    if (!values[i] || !mesh.getNormals()) continue;
    const int first = int(corners.size());
    for (int k = 0; k < mesh.getNumVertices(); ++k)
      corners.push_back({mesh.getVertices()[k], mesh.getNormals()[k], values[i]->asFloat() + k});
    for (const MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles()))
      triangles.push_back({{first + t[0], first + t[1], first + t[2]}});
  }

  std::vector<Place> places;
  std::vector<float> ownAreas(corners.size());
  for (const MeshTriangle& t : triangles) {
    const float area = areaOf(corners, t).length(), longest = longestEdge(corners, t);
    const bool isLong = longest > longEdge;
    for (const int corner : t.vertices) ownAreas[corner] += area / 3 * (isLong ? kOwnPull : 1);
    if (!isLong) continue;
    const int n = int(std::min(std::ceil(longest / (kPartLength * longEdge)), float(kMostParts)));
    for (const Shares& middle : middlesOfParts(n))
      places.push_back({{t[0], t[1], t[2]}, middle, area / (n * n)});
  }
  if (places.empty()) return progress.set(1);

  const kr::Reference<CompactMesh> points = pointsOf(corners, places);
  krGeom::MeshAttributes* const seen = points->allocAttributes(valueAttrName(), 1);
  computeAttributes(options, &octree, {points}, {seen}, &progress);
  if (progress.cancelled()) return;

  const std::vector<int> numbers = joinCorners(corners, kOnePlace * longEdge);
  std::vector<bool> isFitted(corners.size());
  for (std::size_t i = 0; i < places.size(); ++i) {
    places[i].seen = seen->asFloat()[i];
    for (int& corner : places[i].corners) corner = numbers[corner], isFitted[corner] = true;
  }
  for (std::size_t i = 0; i < corners.size(); ++i)
    if (const int k = numbers[i]; isFitted[k])
      places.push_back({{k, k, k}, {1, 0, 0}, ownAreas[i], *corners[i].value});
  const std::vector<float> fitted = fit(places, corners.size());
  for (std::size_t i = 0; i < corners.size(); ++i)
    if (isFitted[numbers[i]] && fitted[numbers[i]] >= 0) *corners[i].value = fitted[numbers[i]];
}

}  // namespace krOcclusion
