// The kernel's boundaries run counter-clockwise in the parameter plane whatever the face's normal,
// so the loops of a reversed face are turned round. They must also close there, which takes edges
// that a topology doesn't have: across poles, and along the seam between two loops.
#include "modeldefn/toponet/convert/ToKernel.h"

#include <unordered_map>

#include "krLinear/operations.h"
#include "modeldefn/nqvalues/UsualTolerance.h"
#include "modeldefn/toponet/convert/FlatLayout.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/Ring.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Point, krLinear::Point2;

constexpr double kEdgeTolerance = 1e-3;  // the usual one of modelling, which edges are made to
constexpr double kOnRim = 1e-6;          // as a share of the domain
constexpr double kLongGap = 1e-2;        // likewise: more than rounding and fitting leave

// A coedge as the kernel runs through it.
struct Side {
  Coedge coedge;
  krNQ::OwnedCurve uv;  // may be null
  bool againstCurve;
  Point2 start, end;
};
using Sides = std::vector<Side>;

Sides sidesOf(Loop loop, const ParamCurves& curves) {
  const bool turned = loop.face().reversed();
  Sides sides;
  for (Coedge coedge : coedgesOf(loop)) {
    const SplineRef& uv = curves[sides.size()];
    Side side{coedge, kernelCurve(uv), coedge.curveReversed() != turned, {}, {}};
    if (side.uv) {
      if (turned) nq_crv_rev_dir(side.uv);
      Point start, end;
      krNQ::evaluateEndPoints(*uv, turned ? end : start, turned ? start : end);
      side.start = {start.x, start.y}, side.end = {end.x, end.y};
    }
    sides.push_back(std::move(side));
  }
  if (turned) std::ranges::reverse(sides);
  return sides;
}

// The straight way from p to q, over the range of the coordinate that changes more.
nq_curve* uvLine(const Point2& p, const Point2& q) {
  const int along = std::abs(q.y - p.y) > std::abs(q.x - p.x);
  return nq_crv_line_t2pt(std::min(p[along], q[along]), std::max(p[along], q[along]),
                          coordinates(p), coordinates(q), 2);
}

// Gives a parameter curve the interval of the edge's curve in space.
void matchInterval(nq_curve* uv, const nq_curve* curve, bool againstCurve) {
  double d[2];
  if (!uv || nq_domain(curve, d) != 0) return;
  nq_crv_chv_ln(uv, againstCurve ? -d[1] : d[0], againstCurve ? -d[0] : d[1]);
}

void chooseOuterBoundary(nq_face* face) {
  nq_boundary* outer = face->bnd;
  for (nq_boundary* other = outer->next; other != face->bnd; other = other->next) {
    if (nq_q_bnd_ins_bnd(face->bnd, other)) outer = other;
    if (outer == other || nq_q_bnd_ins_bnd(other, face->bnd)) break;
  }
  for (nq_boundary* boundary : nqi::Ring(face->bnd)) boundary->hole = boundary != outer;
  face->bnd = outer;
}

// Builds faces whose edges are twinned among them.
class FaceBuilder {
 public:
  explicit FaceBuilder(kr::map<Coedge, nq_tedge*>* tedges) : m_tedges(tedges) {}
  nq_face* build(Face face);

 private:
  bool isPole(const Point2& p, const Point2& q) const;
  bool turnToOpenEnd(Sides& sides) const;
  void startBoundary();
  nq_tedge* addEdge(nq_curve* curve, bool against, nq_curve* uv, nq_tedge* twin);
  void addSide(Side& side);
  void addSides(Sides& sides);
  nq_tedge* addLine(const Point2& from, const Point2& to);
  void addBand(Sides& a, Sides* b);

  kr::map<Coedge, nq_tedge*>* m_tedges;
  std::unordered_map<const EdgeData*, nq_tedge*> m_firstUses;
  nq_face* m_face = nullptr;
  krLinear::Range2d m_domain;
  Point2 m_period;
  double m_poleSize = 0;
};

// Whether the way from p to q has a length in the parameter plane and none in space.
bool FaceBuilder::isPole(const Point2& p, const Point2& q) const {
  const Point2 size = m_domain.size();
  const double gap[2] = {std::abs(q.x - p.x) / size.x, std::abs(q.y - p.y) / size.y};
  const int along = gap[1] > gap[0], across = !along;
  if (!(gap[along] > kOnRim)) return false;
  const auto bothAt = [&](double rim) {
    return std::max(std::abs(p[across] - rim), std::abs(q[across] - rim)) <= kOnRim * size[across];
  };
  if ((bothAt(m_domain.min[across]) && nq_q_srf_sing(m_face->srf, across ? 0 : 3)) ||
      (bothAt(m_domain.max[across]) && nq_q_srf_sing(m_face->srf, across ? 2 : 1)))
    return true;

  // Surfaces from elsewhere often have poles that are points only within a tolerance.
  const auto image = [&](double share) {
    const Point2 uv = p + (q - p) * share;
    Point point;
    krNQ::evaluate(m_face->srf, uv.x, uv.y, point);
    return point;
  };
  return gap[along] > kLongGap && distance(image(0), image(0.5)) < m_poleSize &&
         distance(image(0), image(1)) < m_poleSize;
}

// True for a loop that leads once around a closed surface; it then begins behind the seam.
bool FaceBuilder::turnToOpenEnd(Sides& sides) const {
  for (size_t i = 0; i < sides.size(); ++i) {
    const Side &before = sides[(i + sides.size() - 1) % sides.size()], &side = sides[i];
    if (!before.uv || !side.uv) return false;
    const krLinear::Vector2 gap = side.start - before.end;
    const bool isRound = std::abs(gap.x) > (1 - kLongGap) * m_period.x ||
                         std::abs(gap.y) > (1 - kLongGap) * m_period.y;
    if (!isRound || isPole(before.end, side.start)) continue;
    std::ranges::rotate(sides, sides.begin() + i);
    return true;
  }
  return false;
}

void FaceBuilder::startBoundary() {
  m_face->bnd = nq_bld_bnd(nullptr, m_face->bnd, m_face, 1, nullptr);
}

// Adds an edge at the end of the newest boundary; singular without a curve and a twin.
nq_tedge* FaceBuilder::addEdge(nq_curve* curve, bool against, nq_curve* uv, nq_tedge* twin) {
  nq_boundary* boundary = m_face->bnd;
  const bool singular = !curve && !twin;
  if (!singular) matchInterval(uv, twin ? nq_edge_of_te(twin) : curve, against);
  nq_tedge* edge = nq_bld_te(boundary->te, nullptr, boundary, curve, kEdgeTolerance,
                             against && !singular, -1, singular, uv, kEdgeTolerance, twin);
  if (!boundary->te) boundary->te = edge;
  return edge;
}

void FaceBuilder::addSide(Side& side) {
  const Edge edge = side.coedge.edge();
  nq_tedge*& firstUse = m_firstUses[edge.data()];
  nq_curve* curve = firstUse ? nullptr : kernelCurve(edge.computeTrimmedCurve()).release();
  nq_tedge* made = addEdge(curve, side.againstCurve, side.uv.release(), firstUse);
  if (curve) firstUse = made;
  if (m_tedges) (*m_tedges)[side.coedge] = made;
}

void FaceBuilder::addSides(Sides& sides) {
  for (size_t i = 0; i < sides.size(); ++i) {
    const Side& next = sides[(i + 1) % sides.size()];
    addSide(sides[i]);
    if (sides[i].coedge.paramCurve() && next.coedge.paramCurve() &&
        isPole(sides[i].end, next.start))
      addEdge(nullptr, false, uvLine(sides[i].end, next.start), nullptr);
  }
}

// Adds an edge along a straight way in the parameter plane that is no edge of the topology.
nq_tedge* FaceBuilder::addLine(const Point2& from, const Point2& to) {
  nq_curve* uv = uvLine(from, to);
  int status = 0;
  nq_curve* image = isPole(from, to)
                        ? nullptr
                        : nq_crv_srf_xyz_uv(m_face->srf, uv, nqv::usualTolerance() / 10, &status);
  return addEdge(image, false, uv, nullptr);
}

// Without a second loop the face reaches the rim on its left, as a rule a pole.
void FaceBuilder::addBand(Sides& a, Sides* b) {
  Point2 farStart = b ? b->front().start : a.back().end, farEnd = b ? b->back().end : a[0].start;
  if (!b) {
    const krLinear::Vector2 round = a.back().end - a[0].start;
    const int across = std::abs(round.x) / m_period.x > 0.5;
    const bool towardsMax = round.orthogonalVector()[across] > 0;
    farStart[across] = farEnd[across] = towardsMax ? m_domain.max[across] : m_domain.min[across];
  }
  addSides(a);
  nq_tedge* seam = addLine(a.back().end, farStart);
  if (b)
    addSides(*b);
  else
    addLine(farStart, farEnd);
  addEdge(nullptr, true, uvLine(farEnd, a[0].start), seam && seam->crv ? seam : nullptr);
}

nq_face* FaceBuilder::build(Face face) {
  if (!face || !face.surface()) return nullptr;
  const FlatLayout layout(face);
  nq_surface* surface = kernelSurface(layout.surface).release();
  if (!surface) return nullptr;
  if (!face.firstLoop() || !face.firstLoop().firstCoedge()) {
    nq_face* whole = nq_face_srf(surface);
    if (whole) whole->rev = face.reversed();
    return whole;
  }
  m_face = nq_bld_face(nullptr, nullptr, nullptr, surface, face.reversed(), 0, nullptr);
  m_domain = domainOf(*layout.surface);
  m_period = layout.period;
  m_poleSize = poleSizeOn(*layout.surface);

  std::vector<Sides> closed, open;
  const kr::vector<Loop> loops = loopsOf(face);
  for (int i = 0; i < loops.size(); ++i)
    if (Sides sides = sidesOf(loops[i], layout.loops[i]); !sides.empty())
      (turnToOpenEnd(sides) ? open : closed).push_back(std::move(sides));
  if (open.size() == 1 || open.size() == 2) {
    startBoundary();
    addBand(open[0], open.size() == 2 ? &open[1] : nullptr);
    open.clear();
  }
  for (std::vector<Sides>* group : {&open, &closed})
    for (Sides& sides : *group) {
      startBoundary();
      addSides(sides);
    }
  for (nq_boundary* boundary : nqi::Ring(m_face->bnd)) nq_set_bnd_mono(boundary);
  chooseOuterBoundary(m_face);
  return m_face;
}

}  // namespace

krNQ::NQSharedHandle<nq_shell> CNetToNQConverter::convert(kr::map<Face, nq_face*>& faces) const {
  faces.clear();
  const krNQ::NQSharedHandle<nq_shell> shell = nq_bld_sh(nullptr, nullptr, nullptr, 0, nullptr);
  FaceBuilder builder(nullptr);
  for (Face face = m_topology.firstFace(); face; face = m_topology.next(face)) {
    nq_face* made = faces[face] = builder.build(face);
    if (!made) continue;
    made->sh = shell.get();
    nqi::append(shell->face, made);
  }
  if (shell->face) shell->face = shell->face->prev;  // the ring is entered at the newest
  nq_box(shell.get());
  nq_sh_set_outer(shell.get());
  if (m_flipNormals) nq_sh_flipnrm(shell.get());
  return shell;
}

krNQ::NQSharedHandle<nq_face> convertToNQFace(Face face, kr::map<Coedge, nq_tedge*>& tedges) {
  tedges.clear();
  return FaceBuilder(&tedges).build(face);
}

krNQ::NQSharedHandle<nq_face> convertToNQFace(Face face) {
  return FaceBuilder(nullptr).build(face);
}

krNQ::NQSharedHandle<nq_face> computeNQFace(Face face) {
  if (!face || !face.firstLoop()) return convertToNQFace(face);
  kr::vector<SplineRef> pieces;
  for (Coedge coedge : coedgesOf(face.firstLoop())) pieces.append(coedge.computeTrimmedCurve());
  nq_face* planar = nullptr;
  NQI_createPlanarTrimSurface(kernelCurve(pieces), &planar, 0);
  return planar;
}

}  // namespace krModeling::CNetTopo
