// Faces that hang together look the same way. If they close a body, its volume tells which way, and
// holds even where walls run through each other, as those swept round a tight bend do. For all else
// it takes rays, which end inside when they cross an odd number of faces.
//
// Each ray is tested against the boxes of all faces, which lie in one array, and only then against
// surfaces, whose search trees are kept. A ray that grazes a face or comes near an edge may count a
// crossing twice or not at all, so another is tried.
#include "modeldefn/toponet/repair/Orientation.h"

#include <map>
#include <memory>
#include <optional>

#include "kr/map.h"
#include "krLinear/operations.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/toponet/convert/FaceRegion.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/repair/FaceEdits.h"
#include "nq/Ring.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "nqInternal/faces/AreaAndVolume.h"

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

// A hole that a host has wound the wrong way makes no difference to the mesh, but its edges don't
// tell how the neighbours look.
bool liesLeftOfLoops(const nq_face* face) {
  if (!face) return false;
  for (const nq_boundary* loop : nqi::Ring(face->bnd))
    if (nq_get_bnd_dir(loop) == (loop->hole ? 1 : -1)) return false;
  return true;
}

struct Target {
  explicit Target(Face face) : face(face), region(face), isWound(liesLeftOfLoops(kernelFace())) {}
  Target(const Target&) = delete;
  ~Target() { nq_spa_tr_del(tree); }
  const nq_face* kernelFace() const { return region.kernelFace(); }  // null without a surface

  Face face;
  FaceRegion region;
  bool isWound;  // so that its edges tell how it looks
  nq_spa_tr* tree = nullptr;
  int sheet = 0;  // its number; 0 while it isn't known
  int sense = 1;  // -1 when it looks the other way than the first of its sheet
};
// Faces that hang together by edges that no other face has.
using Sheet = std::vector<Target*>;

// The way through the face that holds the point, along u (dir 0) or v.
krLinear::Range1d wayAcross(const nq_face* face, const Point2& uv, int dir) {
  int n = 0;
  double* crossings = nullptr;
  (dir == 0 ? nq_x_bnd_rayv : nq_x_bnd_rayu)(uv[1 - dir], face, 0, &n, &crossings);
  krLinear::Range1d domain[2];
  krNQ::domain(face->srf, domain[0], domain[1]);
  krLinear::Range1d way = domain[dir];
  const double* const next = std::upper_bound(crossings, crossings + n, uv[dir]);
  if (next != crossings) way.min = next[-1];
  if (next != crossings + n) way.max = *next;
  nq_dal_dbl(&crossings, n);
  return way;
}

// The rays of one face start at places all over it, and lean a little, since in a symmetric part
// all normals along a line may meet an edge or a tip. Later ones lean more, since all normals may
// leave an open bowl by its opening. None starts in the middle, where a corner may run through the
// face.
std::optional<Line> rayFromFace(const Target& target, int place, const Margins& margins) {
  constexpr double kShareSteps[] = {0.7549, 0.5698};  // they spread evenly over a square
  constexpr double kRim = 0.1;                        // a share of the way that is left out
  constexpr double kLean = 0.1, kGoldenAngle = 2.4;
  const nq_face* face = target.kernelFace();
  Point2 uv;
  int error = 0;
  if (!nq_uv_f_act(face, 0, &uv.x, &error)) return {};
  for (int dir : {1, 0}) {
    const krLinear::Range1d way = wayAcross(face, uv, dir);
    const double share = std::fmod((place + 1) * kShareSteps[dir], 1);
    uv[dir] = std::lerp(way.min, way.max, std::lerp(kRim, 1 - kRim, share));
  }
  // The normal of a face without width is only rounding.
  if (target.region.locateOnKernelFace(uv, margins.start) != Place::kInside) return {};
  Point start;
  Normal normal;
  krNQ::evaluate(face, uv, start, normal);
  if (!normal.isValid()) return {};
  const Vector aside = rotate(Normal(normal.orthogonalVector()), normal, kGoldenAngle * place);
  return Line(start, normal + aside * (kLean * (1 + place % 10)));
}

// Nothing when the count is in doubt. Faces that lie on the one where the ray starts, or make a
// sharp edge with it, may be on either side of the start.
std::optional<int> rayFaceIntersection(const Line& ray, Target& target, bool startsHere,
                                       const Margins& margins) {
  constexpr double kGrazing = 1e-3;  // cosine between ray and normal
  const nq_face* face = target.kernelFace();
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

// Where the line passes through the box; empty if it doesn't.
krLinear::Range1d wayThrough(const nq_mmbox& box, const Point& origin,
                             const Vector& inverseDirection, double margin) {
  krLinear::Range1d way(-HUGE_VAL, HUGE_VAL);
  for (int k = 0; k < 3; ++k) {
    const double a = (box.min[k] - margin - origin[k]) * inverseDirection[k];
    const double b = (box.max[k] + margin - origin[k]) * inverseDirection[k];
    way = {std::max(way.min, std::min(a, b)), std::min(way.max, std::max(a, b))};
  }
  return way;
}

// All faces that have a surface.
class Faces {
 public:
  explicit Faces(const Topology& topology) {
    krLinear::Range3d all;
    for (Face face = topology.firstFace(); face; face = topology.next(face)) {
      auto target = std::make_unique<Target>(face);
      const nq_face* converted = target->kernelFace();
      const nq_mmbox* box = converted ? nq_box(converted->srf) : nullptr;
      if (!box) continue;
      m_boxes.push_back(*box);
      m_targetOf[face] = target.get();
      m_targets.push_back(std::move(target));
      all.unite({Point(box->min), Point(box->max)});
    }
    m_margins = Margins(distance(all.min, all.max));
  }

  std::vector<Sheet> findSheets() {
    std::vector<Sheet> sheets;
    for (const auto& target : m_targets)
      if (!target->sheet) sheets.push_back(sheetFrom(*target, int(sheets.size()) + 1));
    return sheets;
  }

  // Whether rays from the face end inside, along its normal and against it. Nothing if none gives a
  // clear count. The faces of the sheet `passed` don't count.
  struct Ends {
    bool ahead, behind;
  };
  std::optional<Ends> endsOfRays(const Target& target, int place, int passed) {
    for (int attempt = 0; attempt < kAttempts; ++attempt)
      if (const auto ray = rayFromFace(target, place * kAttempts + attempt, m_margins))
        if (const auto ends = endsOf(*ray, target, passed)) return ends;
    return {};
  }

 private:
  // Faces that look the same way run along their common edges in opposite directions.
  Sheet sheetFrom(Target& first, int number) const {
    Sheet sheet{&first};
    first.sheet = number;
    if (!first.isWound) return sheet;
    for (size_t i = 0; i < sheet.size(); ++i)
      for (Coedge own : coedgesOf(sheet[i]->face)) {
        if (own.edge().numCoedges() != 2) continue;
        for (Coedge other : coedgesOf(own.edge())) {
          const auto found = m_targetOf.find(faceOf(other));
          if (found == m_targetOf.end()) continue;
          Target& next = *found.value();
          if (next.sheet || !next.isWound) continue;
          next.sheet = number;
          next.sense = own.reversed() == other.reversed() ? -sheet[i]->sense : sheet[i]->sense;
          sheet.push_back(&next);
        }
      }
    return sheet;
  }

  std::optional<Ends> endsOf(const Line& ahead, const Target& start, int passed) {
    const Line behind(ahead.origin, -ahead.direction);
    const Vector inverse(1 / ahead.direction.x, 1 / ahead.direction.y, 1 / ahead.direction.z);
    int crossings[2] = {};
    for (size_t i = 0; i < m_boxes.size(); ++i) {
      const auto way = wayThrough(m_boxes[i], ahead.origin, inverse, m_margins.edge);
      Target& target = *m_targets[i];
      if (!(way.min <= way.max) || target.sheet == passed) continue;
      for (const bool isAhead : {true, false}) {
        if (isAhead ? way.max < 0 : way.min > 0) continue;
        const std::optional<int> count =
            rayFaceIntersection(isAhead ? ahead : behind, target, &target == &start, m_margins);
        if (!count) return {};
        crossings[isAhead] += *count;
      }
    }
    return Ends{crossings[true] % 2 == 1, crossings[false] % 2 == 1};
  }

  std::vector<std::unique_ptr<Target>> m_targets;
  std::vector<nq_mmbox> m_boxes;
  kr::map<Face, Target*> m_targetOf;
  Margins m_margins;
};

// Whether two opposite sides of a whole surface are one, or points, and the other two as well.
bool isClosed(const nq_surface* surface) {
  const auto arePoles = [&](int edge) {
    return nq_q_srf_sing(surface, edge) && nq_q_srf_sing(surface, edge + 2);
  };
  return (nq_q_srf_clsd_u(surface) || arePoles(1)) && (nq_q_srf_clsd_v(surface) || arePoles(0));
}

// Along each edge of a closed sheet its sides cancel. A pole has no curve, and a single side.
bool isClosed(const Sheet& sheet) {
  kr::map<Edge, int> sides;
  for (const Target* target : sheet) {
    if (!target->face.firstLoop() && !isClosed(target->kernelFace()->srf)) return false;
    for (Coedge coedge : coedgesOf(target->face))
      if (coedge.edge().curve())
        sides[coedge.edge()] += coedge.reversed() ? -target->sense : target->sense;
  }
  return std::ranges::all_of(sides, [](const auto& side) { return side.second == 0; });
}

// 1 when the first face looks out of what a closed sheet encloses, -1 when it looks inside.
int volumeSign(const Sheet& sheet) {
  const krNQ::NQSharedHandle<nq_shell> shell = nq_bld_sh(nullptr, nullptr, nullptr, 0, nullptr);
  for (const Target* target : sheet) {
    nq_face* face = nq_copy(target->kernelFace());
    face->sh = shell.get();
    face->rev = face->rev != (target->sense < 0);
    nqi::append(shell->face, face);
  }
  return nqi::volumeSign(shell.get());
}

// The area vector of the triangles from the point to short steps along the curve.
Vector areaSeenFrom(const Point& point, const SplineRef& curve) {
  constexpr int kSteps = 16;
  const krLinear::Range1d domain = domainOf(*curve);
  Vector area, last = pointAt(*curve, domain.min) - point;
  for (int i = 1; i <= kSteps; ++i) {
    const Vector next =
        pointAt(*curve, std::lerp(domain.min, domain.max, double(i) / kSteps)) - point;
    area += cross(last, next) / 2;
    last = next;
  }
  return area;
}

// What an open sheet encloses when each opening gets a lid, which runs from one point of its rim to
// all others; positive when the first face looks out of that.
double volumeWithLids(const Sheet& sheet) {
  struct Side {
    SplineRef curve;
    Vertex end;
    int sense;
  };
  std::multimap<Vertex, Side> sides;  // of all openings, by where they begin
  for (const Target* target : sheet)
    for (Coedge coedge : coedgesOf(target->face)) {
      if (coedge.edge().numCoedges() == 2 || !coedge.edge().curve()) continue;
      Vertex start = coedge.v1(), end = coedge.v2();
      if (target->sense < 0) std::swap(start, end);
      sides.emplace(start, Side{coedge.computeTrimmedCurve(), end, target->sense});
    }
  if (sides.empty()) return 0;
  const auto firstPoint = [&] {
    const SplineRef& curve = sides.begin()->second.curve;
    return pointAt(*curve, domainOf(*curve).min);
  };
  const Point origin = firstPoint();
  double volume = 0;
  for (const Target* target : sheet)
    volume += target->sense * nqi::faceFlux(target->kernelFace(), coordinates(origin));
  while (!sides.empty()) {
    const Vector tip = firstPoint() - origin;
    for (auto at = sides.begin(); at != sides.end();) {
      const Side side = at->second;
      sides.erase(at);
      volume -= side.sense * (tip * areaSeenFrom(origin, side.curve)) / 3;
      at = sides.find(side.end);
    }
  }
  return volume;
}

// Of very large sheets, about a thousand faces cast rays.
size_t stepOver(const Sheet& sheet) { return 1 + sheet.size() / 1000; }

// Whether all of it lies inside others. Nothing where others lie on all of it, as a filling does.
std::optional<bool> isCavity(const Sheet& sheet, Faces& all) {
  constexpr size_t kLeastPlaces = 24;
  std::optional<bool> isInside;
  for (size_t i = 0; i < std::max(sheet.size(), kLeastPlaces); i += stepOver(sheet)) {
    const Target& target = *sheet[i % sheet.size()];
    const auto ends = all.endsOfRays(target, int(i / sheet.size()), target.sheet);
    if (ends && !(ends->ahead && ends->behind)) return false;
    if (ends) isInside = true;
  }
  return isInside;
}

// Whether the first face looks inwards.
bool looksInwards(const Sheet& sheet, Faces& all) {
  // The two sides of a card lie on each other: they enclose only rounding, and rays are in doubt.
  const bool isCard = sheet.size() == 2 && !all.endsOfRays(*sheet[0], 0, 0);
  if (!isCard && isClosed(sheet))
    if (const auto isInside = isCavity(sheet, all)) return (volumeSign(sheet) < 0) != *isInside;
  constexpr size_t kMoreRays = 4;  // while none has told
  int votes = 0, senses = 0;
  double votesByArea = 0;
  for (size_t i = 0; i < sheet.size() + (votesByArea ? 0 : kMoreRays); i += stepOver(sheet)) {
    const Target& target = *sheet[i % sheet.size()];
    const auto ends = all.endsOfRays(target, int(i / sheet.size()), 0);
    const int vote = ends ? target.sense * (ends->behind - ends->ahead) : 0;
    votes += vote;
    if (vote) votesByArea += vote * std::abs(nqi::faceArea(target.kernelFace()));
  }
  // The flanges of a duct see each other across its outside. They have more faces than a plain
  // wall, and more area than a short one.
  if (votesByArea != 0 && votes * votesByArea <= 0)
    if (const double volume = volumeWithLids(sheet)) return volume < 0;
  for (const Target* target : sheet) senses += target->sense;
  return (votesByArea ? votesByArea : senses) < 0;
}

}  // namespace

void orientOutwards(Topology& topology) {
  Faces all(topology);
  for (const Sheet& sheet : all.findSheets()) {
    const int inwards = looksInwards(sheet, all) ? 1 : -1;
    for (const Target* target : sheet)
      if (target->sense == inwards) reverseFace(topology, target->face);
  }
}

}  // namespace krModeling::CNetTopo
