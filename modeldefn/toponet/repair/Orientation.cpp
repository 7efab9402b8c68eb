// Ray parity. Each ray is tested against the boxes of all faces, which lie in one array, and only
// then against surfaces, whose search trees are kept. A ray that grazes a face or comes near an
// edge may count a crossing twice or not at all, so another is tried.
#include "modeldefn/toponet/repair/Orientation.h"

#include <memory>
#include <optional>

#include "krLinear/operations.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/toponet/convert/FaceRegion.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/repair/FaceEdits.h"
#include "nq/Ring.h"
#include "nq/nq_intersect.h"
#include "nq/nq_topo.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Line, krLinear::Normal, krLinear::Point, krLinear::Point2, krLinear::Vector;

constexpr int kAttempts = 8;

// Both are the usual tolerance of modelling, or less where that is much for the model's size.
struct Margins {
  explicit Margins(double size = HUGE_VAL)
      : start(std::min(nqv::usualTolerance(), 1e-5 * size)),
        edge(std::min(nqv::usualTolerance(), 1e-4 * size)) {}

  double start;  // nearer hits are the ray's start itself or, on other faces, leave it in doubt
  double edge;   // so near an edge, faces may overlap or leave a gap
};

struct Target {
  explicit Target(Face face) : face(face), region(face) {}
  Target(const Target&) = delete;
  ~Target() { nq_spa_tr_del(tree); }

  Face face;
  FaceRegion region;
  nq_spa_tr* tree = nullptr;
};

// Where the line of the point's u leaves the face above it.
double endOfWidth(const nq_face* face, const Point2& uv) {
  int n = 0;
  double* crossings = nullptr;
  nq_x_bnd_rayu(uv.x, face, 0, &n, &crossings);
  const double* next = std::upper_bound(crossings, crossings + n, uv.y);
  krLinear::Range1d u, v;
  krNQ::domain(face->srf, u, v);
  const double end = next == crossings + n ? v.max : *next;
  nq_dal_dbl(&crossings, n);
  return end;
}

// The rays of one face start at different places and lean a little, since in a symmetric part all
// normals along a line may meet an edge or a tip. None starts in the middle, where a corner may run
// through the face.
std::optional<Line> rayFromFace(const Target& target, int attempt, const Margins& margins) {
  constexpr double kFirstStep = 0.1, kStepGrowth = 0.037;  // between the lines that are searched
  constexpr double kLean = 0.1, kGoldenAngle = 2.4;
  constexpr double kShareStep = 0.31, kMostShare = 0.8;  // of the way from the middle to the end
  const nq_face* face = target.region.kernelFace();
  Point2 uv;
  int error = 0;
  if (!nq_uv_f_act(face, kFirstStep + kStepGrowth * attempt, &uv.x, &error)) return {};
  uv.y = std::lerp(uv.y, endOfWidth(face, uv), std::fmod((attempt + 1) * kShareStep, kMostShare));
  // The normal of a face without width is only rounding.
  if (target.region.locateOnKernelFace(uv, margins.start) != Place::kInside) return {};
  Point start;
  Normal normal;
  krNQ::evaluate(face, uv, start, normal);
  if (!normal.isValid()) return {};
  const Vector aside = rotate(Normal(normal.orthogonalVector()), normal, kGoldenAngle * attempt);
  return Line(start, normal + aside * kLean);
}

// Nothing when the count is in doubt. Faces that lie on the one where the ray starts, or make a
// sharp edge with it, may be on either side of the start.
std::optional<int> rayFaceIntersection(const Line& ray, Target& target, bool startsHere,
                                       const Margins& margins) {
  constexpr double kGrazing = 1e-3;  // cosine between ray and normal
  const nq_face* face = target.region.kernelFace();
  nq_csx* hits = nullptr;
  if (nq_x_ray_srf_eps(coordinates(ray.origin), coordinates(ray.direction), face->srf, 0,
                       margins.start, &target.tree, nullptr, &hits) != 0)
    return 0;
  int count = 0;
  bool isClear = true;
  for (const nq_csx* hit : nqi::Ring(hits)) {
    const bool isAtStart = hit->t <= margins.start;
    if (isAtStart && startsHere) continue;
    const Place place = target.region.locateOnKernelFace(Point2(hit->uv), margins.edge);
    if (place == Place::kOutside) continue;
    isClear = isClear && !isAtStart;
    Point point;
    Normal normal;
    krNQ::evaluate(face, Point2(hit->uv), point, normal);
    isClear = isClear && place == Place::kInside && std::abs(normal * ray.direction) > kGrazing;
    ++count;
  }
  nq_db_csxdl_eps(&hits);
  return isClear ? std::optional(count) : std::nullopt;
}

bool meetsBox(const Point& origin, const Vector& inverseDirection, const nq_mmbox& box,
              double margin) {
  double enter = 0, leave = HUGE_VAL;
  for (int k = 0; k < 3; ++k) {
    const double a = (box.min[k] - margin - origin[k]) * inverseDirection[k];
    const double b = (box.max[k] + margin - origin[k]) * inverseDirection[k];
    enter = std::max(enter, std::min(a, b));
    leave = std::min(leave, std::max(a, b));
  }
  return enter <= leave;
}

class RayCounter {
 public:
  explicit RayCounter(const Topology& topology) {
    krLinear::Range3d all;
    for (Face face = topology.firstFace(); face; face = topology.next(face)) {
      auto target = std::make_unique<Target>(face);
      const nq_face* converted = target->region.kernelFace();
      const nq_mmbox* box = converted ? nq_box(converted->srf) : nullptr;
      if (!box) continue;
      m_boxes.push_back(*box);
      m_targets.push_back(std::move(target));
      all.unite({Point(box->min), Point(box->max)});
    }
    m_margins = Margins(distance(all.min, all.max));
  }

  // Faces that face inwards, and those that are in doubt, since no ray from them gives a clear
  // count.
  struct Suspects {
    kr::vector<Face> inwards, inDoubt;
  };
  Suspects findSuspects() {
    Suspects faces;
    for (const auto& target : m_targets) {
      std::optional<int> count;
      for (int attempt = 0; attempt < kAttempts && !count; ++attempt)
        if (const std::optional<Line> ray = rayFromFace(*target, attempt, m_margins))
          count = crossingsOf(*ray, *target);
      if (!count)
        faces.inDoubt.append(target->face);
      else if (*count % 2)
        faces.inwards.append(target->face);
    }
    return faces;
  }

 private:
  std::optional<int> crossingsOf(const Line& ray, const Target& start) {
    const Vector inverse(1 / ray.direction.x, 1 / ray.direction.y, 1 / ray.direction.z);
    int total = 0;
    for (size_t i = 0; i < m_boxes.size(); ++i) {
      if (!meetsBox(ray.origin, inverse, m_boxes[i], m_margins.edge)) continue;
      const std::optional<int> count =
          rayFaceIntersection(ray, *m_targets[i], m_targets[i].get() == &start, m_margins);
      if (!count) return {};
      total += *count;
    }
    return total;
  }

  std::vector<std::unique_ptr<Target>> m_targets;
  std::vector<nq_mmbox> m_boxes;
  Margins m_margins;
};

// Faces that look the same way run along their common edges in opposite directions.
bool contradictsNeighbours(Face face) {
  int votes = 0;
  for (Coedge own : coedgesOf(face))
    for (Coedge other : coedgesOf(own.edge()))
      if (faceOf(other) && faceOf(other) != face)
        votes += own.reversed() == other.reversed() ? 1 : -1;
  return votes > 0;
}

}  // namespace

void orientOutwards(Topology& topology) {
  const RayCounter::Suspects faces = RayCounter(topology).findSuspects();
  for (Face face : faces.inwards) reverseFace(topology, face);
  for (Face face : faces.inDoubt)
    if (contradictsNeighbours(face)) reverseFace(topology, face);
}

}  // namespace krModeling::CNetTopo
