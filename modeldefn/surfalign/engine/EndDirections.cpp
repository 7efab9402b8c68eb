/*
 * Measures how the ends of an aligned slave must turn and bend sideways to follow a guide curve,
 * and which partial of the master its arms should follow. The guide is the slave's own end column,
 * a parameter line of the master or a boundary edge of it, according to the end condition. It is
 * reduced to its first two derivatives, from which a turn angle and a sideways curvature are
 * computed. The station handed in must already be aligned, because the turn is measured from its
 * first arm.
 */
#include "modeldefn/surfalign/engine/EndDirections.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "nq/nq_topo.h"

namespace surfalign {
namespace {

constexpr double kParallel = 0.9998;          // the cosine of about a degree
constexpr double kOneDegree = 0.01745;        // the sine
constexpr double kAlongTheEdge = 0.98480775;  // the cosine of ten degrees
constexpr int kVoteSteps = 10;

// Dividing by the squared speed makes the result independent of the guide's parameter: a sideways
// part of 8 at speed 2 gives 2, and so does 32 at speed 4. A guide that stands still gives 0.
double zs_crv_side_curvature(const Vec& E, const Vec& D1, const Vec& D2) {
  return D1 * D1 > NQ_tol_mach10 ? D2 * unit(across(E, unit(D1))) / (D1 * D1) : 0;
}

// How far the unit tangent T turns towards the edge's direction E, until it lies under V.
double zs_vec_turn_angle(const Vec& T, const Vec& E, const Vec& V) {
  // If T runs along E, the two span no plane to turn in, and a V this short has no direction.
  if (std::abs(E * T) > kParallel || V.length() < NQ_tol_dist) return 0;
  const Vec normal = unit(cross(T, E)), target = unit(V);
  // Nothing is left to aim at if V stands upright on the plane of T and E. The second test rejects
  // a V that runs along the edge or back across it, since cross(E, normal) is the part of T square
  // to E.
  if (std::abs(target * normal) > kParallel || target * cross(E, normal) < kOneDegree) return 0;
  // The part of V along the normal enters neither argument, so it has no effect. With T = (1, 0,
  // 0), E = (0, 1, 0) and V = (1, 1, 5) the turn is 45 degrees.
  return std::atan2(target * unit(across(E, T)), target * T);
}

struct Guide {
  Vec D1, D2;
};

Guide guideAt(const nq_curve* curve, double t) {
  Triple P, D1, D2;
  nq_eval1_2(t, curve, P, D1, D2);
  return {Vec(D1.xyz), Vec(D2.xyz)};
}

// Picks, of the two edges that meet in a corner, the one that crosses E more steeply.
std::optional<Guide> zs_align_pick_boundary_edge(const Vec& E, double tolerance,
                                                 const nq_tedge* edge, double t) {
  const nq_curve* curve = nq_edge_of_te(edge);
  if (!curve) return std::nullopt;
  // The cosine of the angle with E, so the smaller value belongs to the steeper curve.
  const auto alongEdge = [&](const Guide& guide) { return std::abs(unit(guide.D1) * E); };
  const Interval domain = domainOf(curve);
  const auto distanceTo = [&](double end) {
    return (pointAt(curve, t) - pointAt(curve, end)).length();
  };
  const bool atEnd = distanceTo(domain.t1) < distanceTo(domain.t0);

  Guide guide = guideAt(curve, t);
  if (distanceTo(atEnd ? domain.t1 : domain.t0) < tolerance) {
    // The curve's end is also the edge's end in the loop unless the edge is reversed. At the end
    // of a reversed edge the corner is therefore shared with `prev`.
    const bool follows = atEnd != bool(edge->rev);
    const nq_tedge* neighbour = follows ? edge->next : edge->prev;
    if (const nq_curve* other = nq_edge_of_te(neighbour)) {
      // The next edge touches the corner with its start and the previous one with its end; a
      // reversed neighbour swaps the two.
      const Guide rival =
          guideAt(other, domainOf(other).at(follows == bool(neighbour->rev) ? 1.0 : 0.0));
      if (alongEdge(rival) < alongEdge(guide)) guide = rival;
    }
  }
  return alongEdge(guide) > kAlongTheEdge ? std::nullopt : std::optional(guide);
}

std::optional<Guide> boundaryGuide(const AlignJob& job, double tolerance, const Station& station) {
  nq_face* face;
  nq_surface* surface;
  zs_srfobj_face_and_srf(job.master, &face, &surface);
  // A bare surface gets a temporary face with its natural boundary. The edge found below belongs
  // to that face, so it must live until the guide, which holds plain vectors, has been computed.
  const krNQ::Owned<nq_face> natural(face ? nullptr : nq_face_srf(nq_srf_copy(surface)));
  nq_tedge* edge = nullptr;
  double t = 0;
  const int place =
      nq_act_pt_face(face ? face : natural.get(), Triple(station.uv), tolerance, &edge, &t);
  if (std::abs(place) > 2 || !edge) return std::nullopt;
  return zs_align_pick_boundary_edge(station.edgeDirection, tolerance, edge, t);
}

// Unit partials keep a difference in the master's speeds from deciding. Components of -0.8 along
// Su and 0.3 along Sv give kMinusU; a tie goes to V.
MasterDirection nearestDirection(const MasterPoint& at, const Vec& V) {
  const double u = V * unit(at.Su), v = V * unit(at.Sv);
  if (std::abs(u) > std::abs(v)) return u < 0 ? kMinusU : kPlusU;
  return v < 0 ? kMinusV : kPlusV;
}

}  // namespace

EndDirection zs_align_end_direction(const AlignJob& job, const nq_surface* slave, int condition,
                                    MasterDirection direction, const Station& station) {
  const Vec T = unit(station.column.arm(1)), &E = station.edgeDirection;
  // Without a turn the angle is 0, but the sideways curvature is still measured.
  const auto follow = [&](const Guide& guide, bool turns) {
    return EndDirection{turns ? zs_vec_turn_angle(T, E, guide.D1) : 0,
                        zs_crv_side_curvature(E, guide.D1, guide.D2)};
  };
  const bool prescribed = direction != kNoDirection;
  if (condition == kFreeEnd) {
    const ControlNet net(slave);
    const int i = station.u == 0 ? 0 : net.count(0) - 1;
    // With a prescribed direction the aligned arm follows the master, so the slave's original
    // column is the guide to turn back to. Otherwise the aligned column already has its own
    // direction, and only its curvature is wanted.
    const Derivatives own =
        factorsOf(slave, net, i).derivativesOf(prescribed ? columnOf(net, i) : station.column);
    return follow({own[1], own[2]}, prescribed);
  }
  if (condition == kFollowParameterLine) {
    const MasterPoint master(job.surface, station.uv);
    // A prescribed partial already steers the arms, so a turn is needed only if the line is chosen
    // here.
    if (!prescribed) direction = nearestDirection(master, T);
    return follow({partialAlong(direction, master), secondPartialAlong(direction, master)},
                  !prescribed);
  }
  std::optional<Guide> guide = boundaryGuide(job, searchTolerance(slave), station);
  if (!guide) return {};
  // Running a curve backwards flips its first derivative but not its second, so D2 stays.
  if (guide->D1 * T < 0) guide->D1 = -guide->D1;
  return follow(*guide, true);
}

double searchTolerance(const nq_surface* slave) {
  double lengthU, lengthV;
  zs_msf_get_srf_len(slave, &lengthU, &lengthV);
  return (lengthU + lengthV) / 100;
}

MasterDirection zs_align_master_dir_vote(const AlignJob& job, const nq_surface* slave) {
  int votes[4] = {};
  for (double u : Interval{}.divide(kVoteSteps)) {
    const MasterPoint master(job.surface, pointAt(job.uvCurve, job.curveRange.at(u)));
    ++votes[nearestDirection(master, evaluate(slave, u, 0, 1).Sv)];
  }
  // A tie goes to the direction that comes first in the enum.
  const auto voted = MasterDirection(std::ranges::max_element(votes) - votes);
  // A slanting slave that stands upright may have voted for the curve's own direction.
  const CurvePoint path = evaluate(job.uvCurve, job.curveRange.at(0.5));
  const MasterPoint middle(job.surface, path.point);
  // Lies in the master's tangent plane, square to the path, and is then flipped to the slave's
  // side. A voted partial less than a degree off the path, or pointing to the other side, gives
  // way to the one nearest to this.
  Vec square = unit(cross(middle.N, middle.tangentFor(path.derivative)));
  if (sideOf(job, middle, square, evaluate(slave, 0.5, 0, 1).Sv) < 0) square = -square;
  return unit(partialAlong(voted, middle)) * square > kOneDegree ? voted
                                                                 : nearestDirection(middle, square);
}

MasterPoint masterEdgeEnd(const AlignJob& job, int end) {
  Triple uv[2] = {Triple(), Triple()};
  zs_srf_edge_uv_ends(job.surface, job.masterEdge, job.edgeRange.t0, job.edgeRange.t1, uv[0],
                      uv[1]);
  return {job.surface, Vec(uv[end].xyz)};
}

std::optional<double> zs_align_end_arm_scale(const AlignJob& job, const nq_surface* slave) {
  // Only end 0 is measured, and the factor serves the whole edge. A slave derivative of length 6
  // beside a master's of length 2 gives 3.
  const double speed = partialAlong(outwardAcross(job.masterEdge), masterEdgeEnd(job, 0)).length();
  if (!(speed > NQ_tol_mach10)) return std::nullopt;
  return evaluate(slave, 0, 0, 1).Sv.length() / speed;
}

}  // namespace surfalign
