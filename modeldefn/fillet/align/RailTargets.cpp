/*
 * Finds the places on a rail where the direction of the sections is prescribed, and makes linear
 * laws through them. At each place the rail point is looked up on its face; an edge found there
 * gives the direction and, on request, the curvature, while otherwise the old fillet or the chord
 * to the other rail does. Targets are collected in ascending u, which the laws need, as they use
 * these parameters for knots.
 */
#include "modeldefn/fillet/align/RailTargets.h"

#include "modeldefn/fillet/rails/FreeRailSync.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

namespace msf {
namespace {

// ---- The edges of faces

struct EdgePoint {
  Vector P, D1, D2;

  // The cosine of the angle to T, which must be a unit vector: 0 is square across it, 1 along it.
  // The sense of the edge does not matter.
  double slant(const Vector& T) const { return std::abs(unit(D1) * T); }
};

std::optional<EdgePoint> edgePointAt(const nq_tedge* edge, double t) {
  const nq_curve* crv = nq_edge_of_te(edge);
  Triple P, D1, D2;
  if (!crv || nq_eval1_2(domainOf(crv).clamp(t), crv, P, D1, D2) != 0) return std::nullopt;
  return EdgePoint{Vector(P.xyz), Vector(D1.xyz), Vector(D2.xyz)};
}

// The end is that of the loop's direction.
std::optional<EdgePoint> edgeEnd(const nq_tedge* edge, int end) {
  // On a reversed edge the ends change places: its end 1 in the loop is the start of the curve.
  return edgePointAt(edge, domainOf(nq_edge_of_te(edge)).at(end != (edge->rev != 0)));
}

// Chooses, in a corner, the edge that stands more across the rail's tangent T; none within 10
// degrees of it.
std::optional<EdgePoint> zs_msf_eAlign_edge_choice(const Vector& T, double tol,
                                                   const nq_tedge* edge, double t) {
  std::optional<EdgePoint> best = edgePointAt(edge, t);
  if (!best) return std::nullopt;
  const Vector P = best->P;
  for (int end : {0, 1}) {
    const auto corner = edgeEnd(edge, end);
    // Only a corner within tol of the point brings in a neighbour, the next edge at the loop's end
    // of this one and the previous at its start.
    if (!corner || distance(corner->P, P) > tol) continue;
    const auto neighbour = edgeEnd(end ? edge->next : edge->prev, !end);
    if (neighbour && neighbour->slant(T) < best->slant(T)) best = neighbour;
  }
  const bool crosses =
      best->D1.length() > NQ_tol_mach10 && best->slant(T) <= std::cos(10 * kDegree);
  return crosses ? best : std::nullopt;
}

std::optional<EdgePoint> faceEdgeAt(const RailFrame& rail, double tol) {
  nq_face* face;
  nq_surface* srf;
  zs_msf_get_fsrf(rail.piece->srf_entry, &face, &srf);
  // A side without a face gets a temporary one with the natural bounds of its surface. The edge
  // found belongs to it, so its point is evaluated and returned by value before the face goes.
  const krNQ::Owned<nq_face> natural(face ? nullptr : nq_face_srf(nq_srf_copy(srf)));
  nq_tedge* edge = nullptr;
  double t = 0;
  nq_act_pt_face(face ? face : natural.get(), rail.uv, tol, &edge, &t);
  return edge ? zs_msf_eAlign_edge_choice(unit(rail.dP), tol, edge, t) : std::nullopt;
}

// ---- The targets

class TargetFinder {
 public:
  TargetFinder(const zs_msf_header* record, const zs_msf_header* source, int side,
               const AlignPlan& plan)
      : m_record(record), m_source(source), m_side(side), m_plan(plan) {}

  Targets run() {
    // These go in first because insert keeps the earlier of two targets at one parameter; at a
    // bound that is also an end or a joint, this one wins.
    if (m_plan.data.align_flag)
      for (double u : m_plan.data.range_b) insert(zs_msf_eAlign_target_dir(u, kAlong));
    const zs_msf_freeRail* rails = m_record->freeRail;
    const Interval range = rangeOf(rails, m_side);
    insert(zs_msf_eAlign_target_dir(range.t0, kAtStart));
    for (const zs_msf_freeRail_piece* piece : rails->pieces(m_side))
      if (followsEdges(m_plan.codes[kAlong]) && piece->next != rails->first(m_side) &&
          piece->next->srf_entry != piece->srf_entry)
        insert(zs_msf_eAlign_target_dir(domainOf(piece->uv_crv).t1, kAlong));
    insert(zs_msf_eAlign_target_dir(range.t1, kAtEnd));
    return std::move(m_targets);
  }

 private:
  // The first at a parameter stays.
  void insert(const std::optional<Target>& target) {
    if (!target) return;
    // Looks from just below u, so that a target within NQ_tol_knot on either side counts as the
    // same. This keeps the list sorted and its parameters distinct.
    const auto place = std::ranges::lower_bound(m_targets, target->u - NQ_tol_knot, {}, &Target::u);
    if (place == m_targets.end() || place->u > target->u + NQ_tol_knot)
      m_targets.insert(place, *target);
  }

  // Sv points into the old fillet.
  SurfacePoint zs_msf_filSrf_cross_dir(int side, double u) const {
    const nq_surface* srf = surfaceNearU(u, m_source->filSrf);
    const SurfaceDomain domain = surfaceDomainOf(srf);
    const double uv[] = {domain.u.clamp(u), domain.v.at(side)};
    SurfacePoint S = evalSurface(srf, uv, 1).value_or(SurfacePoint{});
    if (side) S.Sv = -S.Sv;
    return S;
  }

  // The direction of the sections at an end without an edge to follow.
  Vector givenDirection(int place) const {
    const int end = place == kAtEnd;
    const double oldEnd = uRangeOf(m_source->filSrf).at(end);
    if (m_source->fillet_kind == kProfile) return zs_msf_filSrf_cross_dir(m_side, oldEnd).Sv;
    Vector P[2], N[2];
    for (int side : {0, 1}) {
      const auto rail = railFrameAt(m_record, side, rangeOf(m_record->freeRail, side).at(end));
      if (!rail) return {};
      const SurfacePoint old = zs_msf_filSrf_cross_dir(side, oldEnd);
      P[side] = rail->P;
      // Turns the normal to the same sense as the old fillet's. For side 1 the sign of Sv is put
      // back first, since zs_msf_filSrf_cross_dir had reversed it.
      N[side] = rail->N * cross(old.Su, side ? -old.Sv : old.Sv) < 0 ? -rail->N : rail->N;
    }
    const Vector chord = P[!m_side] - P[m_side];
    return m_plan.codes[place] == kByChord ? slidChord(chord, N[m_side], N[!m_side])
                                           : across(chord, N[m_side]);
  }

  // An edge that bends within a tenth of the fillet's width is not followed in that.
  double curvatureOf(const EdgePoint& edge, const RailFrame& rail, double u) const {
    const Vector forwards = unit(cross(rail.N, edge.D1));
    // Positive when the edge bends towards the rail's end. Reversing the edge flips `forwards`,
    // and the sign test makes up for it.
    const double k = (forwards * rail.dP < 0 ? -1 : 1) * (edge.D2 * forwards) / edge.D1.length2();
    const double width = distance(zs_msf_filSrf_cross_dir(0, u).P, zs_msf_filSrf_cross_dir(1, u).P);
    // With a width of 6, a bend of radius 5 gives 1.2 and is followed; one of radius 0.5 gives 12
    // and counts as straight.
    return std::abs(k) * width > 10 ? 0 : k;
  }

  std::optional<Target> zs_msf_eAlign_target_dir(double u, int place) const {
    const auto rail = railFrameAt(m_record, m_side, u), other = railFrameAt(m_record, !m_side, u);
    if (!rail || !other) return std::nullopt;
    Target target{u, rail->P, {}};
    const int code = m_plan.codes[place];
    if (m_plan.zs_msf_align_in_kept_range(u)) {
      // In the kept range the old fillet's own direction is taken, laid into the tangent plane of
      // the side; edges are not asked for.
      target.D = across(zs_msf_filSrf_cross_dir(m_side, u).Sv, rail->N);
    } else {
      const auto edge = followsEdges(code) ? faceEdgeAt(*rail, m_record->dist_tol) : std::nullopt;
      // A joint without a usable edge prescribes nothing, whereas an end needs a direction in any
      // case.
      if (!edge && place == kAlong) return std::nullopt;
      target.D = edge ? edge->D1 : givenDirection(place);
      if (edge && code == kCurvedAsEdges) target.curvature = curvatureOf(*edge, *rail, u);
      const Vector X = rail->binormal();
      // An edge may run either way, so D is turned to the side of the rail on which the other rail
      // lies. If that is at 3 along X and D has -0.5, D is reversed.
      if (((other->P - rail->P) * X > 0) != (target.D * X > 0)) target.D = -target.D;
    }
    target.D = unit(target.D);
    target.angle = angleAtRail(*rail, target.D);
    return target;
  }

  const zs_msf_header *m_record, *m_source;
  int m_side;
  const AlignPlan& m_plan;
  Targets m_targets;
};

}  // namespace

Targets zs_msf_eAlign_rail_targets(const zs_msf_header* record, const zs_msf_header* source,
                                   int side, const AlignPlan& plan) {
  return TargetFinder(record, source, side, plan).run();
}

krNQ::OwnedSpline lawThrough(const Targets& targets,
                             const std::function<double(const Target&)>& valueOf) {
  std::vector<double> knots;
  for (const Target& target : targets) knots.push_back(target.u);
  // A law of degree 1 has one coefficient per knot, so four targets make three spans and four
  // nodes, and the loop below uses each target once. It needs at least two targets. Values 10 at u
  // = 0 and 30 at u = 2 give 20 at u = 1.
  krNQ::OwnedSpline law(nq_bs_array(1, int(knots.size()) - 1, knots.data(), 1));
  auto target = targets.begin();
  for (nq_cnd* node = law->first; node; node = node->next) node->crd[0] = valueOf(*target++);
  return law;
}

}  // namespace msf
