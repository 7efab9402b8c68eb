// Walks down the tree with ever shorter lists of the boundary segments nearby. The side of a leaf
// is cut where segments cross it, and the pieces inside the face become lines, unless they would
// make slivers.
#include "tessellation/shell/tessImprintQuads.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "tessellation/boundary/ShellTesselation.h"
#include "tessellation/shell/TesselationMetrics.h"

namespace krTess {

using krLinear::epsilonTol;
using krLinear::Point2;
using krLinear::Range2d;
using krLinear::Vector2;

namespace {

// Of the side of a leaf: a shorter overlap with the boundary is a touch, a shorter piece no line.
constexpr double kShortestOverlap = 1e-4, kShortestPiece = 0.1;
// An end may move this share of the way to the next row, so that the lines of two rows never meet.
constexpr double kSnapShare = 0.45;
// Flatter meetings with the boundary, and lines that lean more, would make thin triangles.
const double kFlattestCrossingCosine = std::cos(krLinear::toRadians(20));
const double kGreatestTiltTangent = std::tan(krLinear::toRadians(30));

// A place on the side of a leaf: one of its two samples, or where a segment meets it.
struct PieceEnd {
  double t;  // from 0 to 1 along the side
  Point2 uv;
  int segment = -1;
  const SurfaceSample* sample = nullptr;
};

// A segment that runs along the side has two different ends.
struct EdgeCrossing {
  PieceEnd first, last;

  bool isOverlap() const { return last.t > first.t; }
};

struct ResolvedEnd {
  LinePoint point;
  bool exact = false;
  double snapDistance = 0;
};

double parameterOn(const Point2& a, const Point2& b, const Point2& p) {
  return (p - a) * (b - a) / (b - a).length2();
}

class Imprinter {
 public:
  Imprinter(ShellFaceTesselation& face, kr::vector<ImprintedLine>& lines)
      : m_face(face), m_levels(face.getShell().getOverlappingBoundaries()), m_lines(lines) {
    krNQ::findGoodSurfaceUVParamScale(face.getSurface(), m_scale.x, m_scale.y);
    m_levels.reset();
  }

  void walk(const SurfaceQuad* quad, OverlappingBoundary* parent) {
    if (!quad || quad->getClassification() == kBoxOutside) return;
    OverlappingBoundary& level = m_levels.push();
    parent ? level.fillFromParent(*quad, *parent) : level.fillFromFace(m_face);
    for (const SurfaceQuad* subQuad : quad->getSubQuads()) walk(subQuad, &level);
    if (quad->isLeafQuad()) imprintLeaf(*quad, level);
    m_levels.pop();
  }

 private:
  void imprintLeaf(const SurfaceQuad& leaf, OverlappingBoundary& level) {
    m_level = &level;
    const auto [c0, c1, c2, c3] = leaf.getSamples();
    const bool inside = leaf.getClassification() == kBoxInside &&
                        std::ranges::all_of(leaf.getSamples(), &SurfaceSample::isInside);
    const Side sides[] = {{c2, c3, 0}, {c0, c1, 0}, {c0, c2, 1}, {c1, c3, 1}};
    for (const Side& side : sides) {
      if (!claim(side)) continue;
      m_side = side;
      m_leafSize = leaf.getUVBBox().size().asVector();
      inside ? m_lines.append({side.from, side.to}) : imprintSide();
    }
    if (inside && leaf.isGridCell()) m_lines.append({c0, c3});
  }

  struct Side {
    SurfaceSample *from, *to;
    int axis;
  };

  // Each side is handled once; one with samples in between by the finer leaves.
  static bool claim(const Side& side) {
    SurfaceSample& from = *side.from;
    if (side.axis == 0 ? from.right != side.to || from.isImprintedRight()
                       : from.above != side.to || from.isImprintedTop())
      return false;
    side.axis == 0 ? from.setImprintedRight() : from.setImprintedTop();
    return true;
  }

  void imprintSide() {
    findCrossings();
    const SurfaceSample *from = m_side.from, *to = m_side.to;
    if (m_crossings.empty()) {
      if (from->isInside() && to->isInside()) m_lines.append({from, to});
      return;
    }
    PieceEnd start{0, from->uv, -1, from};
    for (const EdgeCrossing& crossing : m_crossings) {
      imprintPiece(start, crossing.first);
      start = crossing.last;
    }
    imprintPiece(start, {1, to->uv, -1, to});
  }

  void findCrossings() {
    m_crossings.clear();
    const Point2 &a = m_side.from->uv, &b = m_side.to->uv;
    const Range2d box(a, b);
    for (int k = 0; k < int(segments().size()); ++k) {
      const BoundarySegment& segment = segments()[k];
      if (!boxesMeet(segment.box, box, kSameUVTol)) continue;
      const Point2 &start = segment.start->uv(), &end = segment.end->uv();
      PieceEnd hit{0, {}, k};
      bool single;
      if (!doLineSegmentsIntersect(a, b, start, end, hit.t, hit.uv, single, kSameUVTol)) continue;
      const double tEnd = std::min(1.0, std::max(parameterOn(a, b, start), parameterOn(a, b, end)));
      if (single)
        m_crossings.push_back({hit, hit});
      else if (tEnd - hit.t > kShortestOverlap)
        m_crossings.push_back({hit, {tEnd, interpolate(a, b, tEnd), k}});
    }
    // Where a crossing and an overlap begin together, the overlap has to come last.
    std::ranges::sort(m_crossings, {}, [](const EdgeCrossing& crossing) {
      return std::pair(crossing.first.t + (crossing.isOverlap() ? kSameUVTol : 0),
                       crossing.first.segment);
    });
  }

  void imprintPiece(PieceEnd a, PieceEnd b) {
    if (b.t - a.t < kShortestPiece) return;
    for (const PieceEnd* end : {&a, &b})
      if (end->sample ? !end->sample->isInside() : crossesFlatly(*end)) return;
    if (!a.sample && !b.sample &&
        m_face.classifyPoint(combine(a.uv, b.uv)) != SurfaceSample::kInside)
      return;

    // Ends that have been moved are put back, the one that moved more first, until the line fits.
    PieceEnd* ends[] = {&a, &b};
    ResolvedEnd resolved[2];
    if (!resolve(a, true, resolved[0]) || !resolve(b, true, resolved[1])) return;
    const auto addIfAcceptable = [&] {
      const ImprintedLine line{resolved[0].point, resolved[1].point};
      if (!isAcceptable(line, a.segment, b.segment)) return false;
      m_lines.append(line);
      return true;
    };
    if (addIfAcceptable()) return;
    const int worse = resolved[0].snapDistance > resolved[1].snapDistance ? 0 : 1;
    for (int i : {worse, 1 - worse})
      if (!resolved[i].exact && resolve(*ends[i], false, resolved[i]) && addIfAcceptable()) return;
  }

  // The angle is taken where lengths in u and v are about those in space. A leaf that is so long
  // and narrow that the boundary passes it from side to side has thin triangles anyway; without its
  // lines they would lead across many leaves.
  bool crossesFlatly(const PieceEnd& end) const {
    const BoundarySegment& segment = segments()[end.segment];
    const Vector2 step = segment.end->uv() - segment.start->uv();
    const Vector2 scaled(step.x * m_scale.x, step.y * m_scale.y);
    const int along = m_side.axis, across = 1 - along;
    return std::abs(scaled[along]) > kFlattestCrossingCosine * scaled.length() &&
           std::abs(step[along]) * m_leafSize[across] > std::abs(step[across]) * m_leafSize[along];
  }

  Range2d snapWindow() const {
    const SampleChain& across = m_side.axis == 0 ? kSampleColumns : kSampleRows;
    const double own = m_side.from->uv[across.axis];
    const auto reach = [&](SurfaceSample* SurfaceSample::*neighbour) {
      double nearest = 0;
      for (const SurfaceSample* s : {m_side.from->*neighbour, m_side.to->*neighbour})
        if (s && (nearest == 0 || std::abs(s->uv[across.axis] - own) < std::abs(nearest)))
          nearest = s->uv[across.axis] - own;
      return own + kSnapShare * nearest;
    };
    Range2d window(m_side.from->uv, m_side.to->uv);
    window.min[across.axis] = reach(across.previous);
    window.max[across.axis] = reach(across.next);
    return window;
  }

  bool resolve(PieceEnd& end, bool snap, ResolvedEnd& resolved) {
    if (end.sample) return resolved = {end.sample, true}, true;
    followSplits(end);
    const BoundarySegment segment = segments()[end.segment];
    for (const BoundaryUVPoint* sample : {segment.start, segment.end})
      if (krLinear::equivalent(end.uv, sample->uv(), kSameUVTol))
        return resolved = {sample, true}, true;
    if (const BoundaryUVPoint* sample = snap ? snapTarget(segment, end.uv) : nullptr)
      return resolved = {sample, false, distance(end.uv, sample->uv())}, true;
    const BoundaryUVPoint* inserted = insertSample(segment, end.uv);
    if (inserted) resolved = {inserted, true};
    return inserted;
  }

  // The segment may have been divided since the crossing was found.
  void followSplits(PieceEnd& end) const {
    for (const BoundarySegment* s = &segments()[end.segment];
         s->rest >= 0 && parameterOn(s->start->uv(), s->end->uv(), end.uv) > 1;
         s = &segments()[end.segment])
      end.segment = s->rest;
  }

  // The nearer end of the segment among those in the window.
  const BoundaryUVPoint* snapTarget(const BoundarySegment& segment, const Point2& uv) const {
    const Range2d window = snapWindow();
    const BoundaryUVPoint* target = nullptr;
    for (const BoundaryUVPoint* sample : {segment.start, segment.end})
      if (window.contains(sample->uv(), epsilonTol) &&
          (!target || distance2(uv, sample->uv()) <= distance2(uv, target->uv())))
        target = sample;
    return target;
  }

  const BoundaryUVPoint* insertSample(const BoundarySegment& segment, const Point2& uv) {
    BoundaryUVPoint* sample =
        segment.start->getOwner()->getBoundary().insertSampleAtUV(uv, segment.end);
    if (!sample || sample == segment.start || sample == segment.end) return sample;
    TesselationMetrics::getInstance().imprintPoint();
    m_level->splitSegment(segment.start, sample);
    if (BoundaryUVPoint* twin = sample->getTwin();
        twin && &twin->getOwner()->getFace() == &m_face) {
      const ShellEdgeTesselation& seam = *twin->getOwner();
      m_level->splitSegment(seam.getSample(seam.indexOfSample(twin) - 1), twin);
    }
    return sample;
  }

  // It leans little and meets no segments but those of its ends.
  bool isAcceptable(const ImprintedLine& line, int startSegment, int endSegment) const {
    constexpr double kNearTol = 10 * kSameUVTol;
    const Point2 &a = line.start.uv(), &b = line.end.uv();
    const double along = (b - a)[m_side.axis], across = (b - a)[1 - m_side.axis];
    if (!(along > 0 && std::abs(across) <= kGreatestTiltTangent * along)) return false;
    const Range2d box = boxAround(a, b);
    for (int k = 0; k < int(segments().size()); ++k) {
      const BoundarySegment& segment = segments()[k];
      if (k == startSegment || k == endSegment || !boxesMeet(segment.box, box, kNearTol)) continue;
      const Point2 &start = segment.start->uv(), &end = segment.end->uv();
      double t;
      Point2 hit;
      bool single;
      if (doLineSegmentsIntersect(a, b, start, end, t, hit, single, kNearTol) &&
          !(single && (a == start || a == end || b == start || b == end)))
        return false;
    }
    return true;
  }

  const std::vector<BoundarySegment>& segments() const { return m_level->segments(); }

  ShellFaceTesselation& m_face;
  OverlappingBoundaries& m_levels;
  kr::vector<ImprintedLine>& m_lines;
  Vector2 m_scale;

  // Of the side that is being imprinted.
  OverlappingBoundary* m_level = nullptr;
  Side m_side = {};
  Vector2 m_leafSize;
  std::vector<EdgeCrossing> m_crossings;
};

}  // namespace

void tessImprintQuads::init(SurfaceQuad* root, ShellFaceTesselation* face) {
  m_root = root;
  m_face = face;
  m_lines.freeStorage();
}

int tessImprintQuads::compute(int faceIndex) {
  if (m_root && m_face) {
    setQuadSampleNeighbours(m_root);
    Imprinter(*m_face, m_lines).walk(m_root, nullptr);
  }
  return faceIndex;
}

}  // namespace krTess
