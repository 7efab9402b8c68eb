#include "modeldefn/fillet/fit/JoinPieces.h"

#include <vector>

#include "modeldefn/fillet/fit/FitEstimates.h"
#include "modeldefn/fillet/fit/Mitre.h"
#include "modeldefn/fillet/fit/SectionSpline.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using namespace msf;

namespace {

constexpr double kReach = 5;  // of a joint's points, in tolerances

// The surface between two section vectors, over u from 0 to 1.
krNQ::OwnedSurface zs_msf_piece_end_strip(const zs_msf_header* header, const nq_cnd* node, int nd) {
  const krNQ::OwnedSpline leg(nq_bs_line_t2pt(0, 1, node->crd, node->next->crd, nd));
  return krNQ::OwnedSurface(zs_msf_fit_bs_to_srf(header, leg));
}

// The pieces meet, and at an angle that shows.
bool haveKink(const zs_msf_header* header, const nq_spline* A, const nq_spline* B) {
  constexpr int kSteps = 5;
  const auto end = zs_msf_piece_end_strip(header, nq_cnd_bs_right(A)->prev, A->dim);
  const auto start = zs_msf_piece_end_strip(header, B->first, B->dim);
  if (!end || !start) return false;
  const Interval across = surfaceDomainOf(end).v;
  double kink = 0;
  for (int j = 0; j <= kSteps; ++j) {
    const double v = across.clamp(across.at(double(j) / kSteps));
    Triple P, Q, M, N;
    if (nq_eval2_0normal(1, v, end, 1, P, M) != 0 || nq_eval2_0normal(0, v, start, 1, Q, N) != 0)
      continue;
    if (nq_v_dist(P, Q, 3) >= header->dist_tol) return false;
    kink = std::max(kink, sineBetween(Vector(M.xyz), Vector(N.xyz)));
  }
  const double share = zs_msf_q_ff_or_profile(header) ? 1 : 0.1;
  return kink > share * std::max(header->angle_tol, 0.1 * kDegree);
}

// Walls that lean, and the sides of tubes and panel gaps, part at a corner of their rail, and meet
// in a mitre. A wall that is too short for it meets half way; false for the others, which would be
// pinched, as would a tube whose sides pass each other, since it lies beside a rail over a crease.
bool meetHalfWay(const zs_msf_header* header, int start, nq_spline* A, nq_spline* B, double slack) {
  constexpr double kLongestMitre = 12;  // of walls that part beside corners down to 5 degrees
  constexpr double kWidestGap = 0.2;    // in radii; beyond, tubes are pinched by over 5 %
  const double ends[] = {domainOf(A).t1, domainOf(B).t0};
  double P[2][3 * kMostSectionPoints], D[2][3 * kMostSectionPoints], pace[2];
  for (int i : {0, 1}) {
    nq_eval1_1(ends[i], i ? B : A, P[i], D[i]);
    pace[i] = std::max(nq_v_len(D[i], A->dim), NQ_tol_mach10);
  }
  // Half way in space: one may be passed thousands of times as fast as the other.
  const double middle = ends[0] + pace[1] / (pace[0] + pace[1]) * (ends[1] - ends[0]);
  for (int i : {0, 1}) nq_V_ApbB(P[i], middle - ends[i], D[i], P[i], A->dim);
  nq_bs_xtd_right(A, middle);
  nq_bs_xtd_left(B, middle);
  double joint[3 * kMostSectionPoints];
  nq_V_mid(P[0], P[1], joint, A->dim);
  bool met = true;
  if (followsOneRail(header)) {
    const bool isRound = header->fillet_kind != kRailWall;
    MitreLimits limits{slack * header->dist_tol};
    if (!isRound) limits.longest = kLongestMitre;
    if (header->fillet_kind == kTube)
      for (const zs_msf_xsection* x : sectionsOf(header, start, start))
        limits.widest = kWidestGap * x->r;
    met = meetInMitre(A, B, isRound ? 0 : 1, limits, joint) || !isRound;
  }
  nq_V_copy(joint, B->first->crd, B->dim);
  return met;
}

// Upright walls meet there without parting.
bool isCornerOfRail(const zs_msf_header* header, const nq_spline* A, const nq_spline* B) {
  double D[2][3 * kMostSectionPoints];
  nq_eval1_1(domainOf(A).t1, A, nullptr, D[0]);
  nq_eval1_1(domainOf(B).t0, B, nullptr, D[1]);
  return followsOneRail(header) &&
         sineBetween(unit(pointOf(D[0], 0)), unit(pointOf(D[1], 0))) >= kCrease;
}

// On a narrow fillet the smoothing may lift the section off its sides, and off their tangent planes
// by degrees. Where it ends in these, it stays within the tolerances.
void keepToSides(const zs_msf_header* header, const zs_msf_xsection* x,
                 const std::vector<Vector>& original, std::vector<JointPoint>& points) {
  const auto lower = [](Vector& P, const Vector& base, const Vector& N, double reach) {
    const double height = (P - base) * N;
    P -= (height - std::clamp(height, -reach, reach)) * N;
  };
  const size_t last = points.size() - 1;
  for (int side : {0, 1}) {
    const auto N = orientedNormal(x->srf(side), x->uv(side));
    const size_t contact = side ? last : 0, next = side ? last - 1 : 1;
    const Vector leg = original[next] - original[contact];
    if (!N || std::abs(unit(leg) * *N) > std::sin(kCrease)) continue;
    lower(points[contact].at, original[contact], *N, header->dist_tol / 2);
    lower(points[next].at, points[contact].at, *N, header->angle_tol * leg.length());
  }
}

// Makes the joint smooth. Of straight sections only the far point moves, into the plane of the
// contact and its neighbours.
void smoothJoint(const zs_msf_header* header, int i, const double* before, double* joint,
                 const double* behind, int nd) {
  const double reach = kReach * header->dist_tol;
  std::vector<JointPoint> points;
  std::vector<Vector> original;
  for (int k = 0; k < nd / 3; ++k) {
    points.push_back({pointOf(before, k), pointOf(joint, k), pointOf(behind, k), reach});
    original.push_back(points[k].at);
  }
  if (points.size() == 2) {
    const Vector contact = points[0].at;
    JointPoint& far = points[1];
    const Vector move =
        contact +
        across(far.at - contact, unit(cross(far.before - contact, far.behind - contact))) - far.at;
    far.at += std::min(move.length(), reach) * unit(move);
  } else {
    zs_msf_move_to_chord(points);
    for (const zs_msf_xsection* x : sectionsOf(header, i, i))
      if (points.size() > 3) keepToSides(header, x, original, points);
  }
  for (int k = 0; k < nd / 3; ++k) store(points[k].at, joint + 3 * k);
}

}  // namespace

bool msf::sidesAreSmooth(const zs_msf_header* header, int i) {
  for (const zs_msf_xsection* x : sectionsOf(header, i, i))
    for (int side : {0, 1}) {
      const auto behind = orientedNormal(x->srf(side), x->uv(side));
      const auto before = orientedNormal(x->prev->srf(side), x->prev->uv(side));
      if (before && behind && sineBetween(*before, *behind) >= kCrease) return false;
    }
  return true;
}

void msf::zs_msf_move_to_chord(std::span<JointPoint> joint) {
  const auto standsStill = [](const JointPoint& p) {
    constexpr double kNoWay = 2e-4;  // as a share of `reach`, which has the unit of the model
    return distance(p.behind, p.before) < kNoWay * p.reach;
  };
  double sum = 0;
  for (const JointPoint& p : joint) {
    const Vector chord = p.behind - p.before;
    sum += standsStill(p) ? 0.5 : (p.at - p.before) * chord / chord.length2();
  }
  const double ratio = sum / double(joint.size());
  for (JointPoint& p : joint) {
    const Vector move = p.before + ratio * (p.behind - p.before) - p.at;
    p.at += move.length() > p.reach ? p.reach * unit(move) : move;
  }
}

bool msf::joinPieces(int join_mode, const zs_msf_header* header, int i, nq_spline* A, nq_spline* B,
                     double slack) {
  if (join_mode == -1 || A->dim != B->dim || A->deg + A->n < 3 || B->deg + B->n < 3) return true;
  const bool smooth = join_mode == 1 && !isCornerOfRail(header, A, B) && haveKink(header, A, B) &&
                      sidesAreSmooth(header, i);
  const bool met = meetHalfWay(header, i, A, B, slack);
  const nq_cnd* end = nq_cnd_bs_right(A);
  if (smooth) smoothJoint(header, i, end->prev->crd, B->first->crd, B->first->next->crd, A->dim);
  nq_V_copy(B->first->crd, end->crd, A->dim);
  nq_boxdel(A);
  nq_boxdel(B);
  return met;
}

void zs_msf_join_fit_pieces(int join_mode, const zs_msf_header* header, int i, nq_spline* A,
                            nq_spline* B) {
  msf::joinPieces(join_mode, header, i, A, B);
}
