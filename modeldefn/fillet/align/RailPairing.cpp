#include "modeldefn/fillet/align/RailPairing.h"

#include "modeldefn/fillet/rails/FreeRailSync.h"
#include "modeldefn/fillet/rails/PairedRails.h"
#include "nq/nq_curve.h"

// The partner of a target is the place on the other rail that gives the cubic between them the
// shortest middle leg, found by sampling in ever narrower brackets. Afterwards targets of the two
// sides that nearly face each other are made to face each other exactly.

namespace msf {
namespace {

// ---- Judging a section

// How far two points of a control polygon lie on opposite sides of one of its legs.
struct Twist {
  double s = 0, t = 0;
};

Twist zs_msf_pts_opposite_of_line(const Vector& p, const Vector& a, const Vector& b,
                                  const Vector& q) {
  Vector leg = b - a;
  if (!makeUnit(leg)) return {};
  const Vector toP = across(p - a, leg), toQ = across(q - a, leg);
  const Vector apart = unit(unit(toP) - unit(toQ));  // seen along it, they differ most
  const Twist twist{toP * apart, -(toQ * apart)};
  return std::min(twist.s, twist.t) >= NQ_tol_dist ? twist : Twist{};
}

struct Cubic {
  Vector P0, A, B, P1;

  Twist zs_msf_bez_polygon_twist() const {
    return std::ranges::max(
        {zs_msf_pts_opposite_of_line(P0, A, B, P1), zs_msf_pts_opposite_of_line(A, B, P1, P0),
         zs_msf_pts_opposite_of_line(B, P0, A, P1)},
        {}, [](const Twist& twist) { return twist.s * twist.t; });
  }

  double fault(bool countTwist) const {
    const Twist twist = countTwist ? zs_msf_bez_polygon_twist() : Twist{};
    const double length = distance(P0, A) + distance(A, B) + distance(B, P1);
    return length > NQ_tol_mach10 ? (distance(A, B) + (twist.s + twist.t) / 2) / length : 0;
  }
};

// A cubic with the arms of a circular arc that turns as much.
Cubic zs_msf_arc_bez_arms(const SectionPair& ends) {
  const auto& [start, end] = ends;
  const double halfTurnCosine = std::sqrt(std::max(1 - start.D * end.D, 0.0) / 2);
  const double arm = 2.0 / 3 * distance(start.P, end.P) / (1 + halfTurnCosine);
  return {start.P, start.P + arm * start.D, end.P + arm * end.D, end.P};
}

// An S with offsets below a twentieth of its chord passes for an arch.
bool isArch(const SectionPair& ends) {
  const Twist twist = zs_msf_arc_bez_arms(ends).zs_msf_bez_polygon_twist();
  return ends[0].D.length2() > 0 && ends[1].D.length2() > 0 &&
         std::max(twist.s, twist.t) <= 0.05 * distance(ends[0].P, ends[1].P);
}

// ---- Finding partners

class PartnerSearch {
 public:
  PartnerSearch(const zs_msf_header* record, const Targets (&targets)[2], bool countTwist)
      : m_record(record), m_countTwist(countTwist) {
    for (int side : {0, 1})
      m_laws[side] = lawThrough(targets[side], [&](const Target& target) {
        return target.angle - zs_msf_freeRail_chord_angle(side, target.u);
      });
  }

  // Where a section leaves the side at u.
  Target endAt(int side, double u) const {
    const auto rail = railFrameAt(m_record, side, u);
    if (!rail) return {u, {}, {}};
    double offChord = 0;
    nq_eval1_0(domainOf(m_laws[side]).clamp(u), m_laws[side], &offChord);
    const double angle = offChord + zs_msf_freeRail_chord_angle(side, u);
    return {u, rail->P, directionAtRail(*rail, angle), angle};
  }

  SectionPair zs_msf_eAlign_pair_at_u(int side, double u) const {
    constexpr int kRounds = 20, kThoroughRounds = 3;  // each halves the bracket
    SectionPair pair;
    pair[side] = endAt(side, u);
    Interval bracket = rangeOf(m_record->freeRail, !side);
    for (int round = 0; round < kRounds; ++round) {
      const int n = round < kThoroughRounds ? 100 : 10;
      double best = 0, least = INFINITY;
      for (int i = 0; i <= n; ++i) {
        pair[!side] = endAt(!side, bracket.at(double(i) / n));
        const double fault = zs_msf_arc_bez_arms(pair).fault(m_countTwist);
        if (fault < least) least = fault, best = double(i) / n;
      }
      const double middle = std::clamp(best, 0.25, 0.75);
      bracket = {bracket.at(middle - 0.25), bracket.at(middle + 0.25)};
    }
    pair[!side] = endAt(!side, bracket.middle());
    return pair;
  }

 private:
  double zs_msf_freeRail_chord_angle(int side, double u) const {
    const auto own = railFrameAt(m_record, side, u), other = railFrameAt(m_record, !side, u);
    return own && other ? angleAtRail(*own, other->P - own->P) : 0;
  }

  const zs_msf_header* m_record;
  bool m_countTwist;
  krNQ::OwnedSpline m_laws[2];  // the angles from the chord at equal parameters
};

// A section that would cross another is dropped.
void zs_msf_upairs_insert(SectionPairs& pairs, const SectionPair& pair) {
  const auto before = std::ranges::adjacent_find(pairs, [&](const auto& a, const auto& b) {
    return liesWellBetween(pair[0], a[0], b[0]) && liesWellBetween(pair[1], a[1], b[1]);
  });
  if (before != pairs.end()) pairs.insert(before + 1, pair);
}

SectionPairs pairTargets(const zs_msf_header* record, const Targets (&targets)[2],
                         const AlignPlan& plan) {
  SectionPairs pairs{{targets[0].front(), targets[1].front()},
                     {targets[0].back(), targets[1].back()}};
  const PartnerSearch search(record, targets, std::ranges::all_of(pairs, isArch));
  for (int side : {0, 1})
    for (size_t i = 1; i + 1 < targets[side].size(); ++i) {
      const double u = targets[side][i].u;
      zs_msf_upairs_insert(pairs, plan.zs_msf_align_in_kept_range(u)
                                      ? SectionPair{search.endAt(0, u), search.endAt(1, u)}
                                      : search.zs_msf_eAlign_pair_at_u(side, u));
    }
  return pairs;
}

// ---- Matching the targets of both sides

double zs_msf_freeRail_pt_dist(const zs_msf_header* record, int side, double ua, double ub) {
  const auto a = railFrameAt(record, side, ua), b = railFrameAt(record, side, ub);
  return a && b ? distance(a->P, b->P) : INFINITY;
}

// How far either end would move to make a section of the pair, between its neighbours.
double zs_msf_eAlign_match_dist(const zs_msf_header* record, UPair pair, UPair before,
                                UPair behind) {
  const Interval on0{before.side0, behind.side0}, on1{before.side1, behind.side1};
  return std::min(
      zs_msf_freeRail_pt_dist(record, 0, pair.side0, on0.at(on1.fractionOf(pair.side1))),
      zs_msf_freeRail_pt_dist(record, 1, pair.side1, on1.at(on0.fractionOf(pair.side0))));
}

// Adds the pair of side 0's u and the best of the candidates, if that misses by less than `reach`.
bool zs_msf_eAlign_best_match(const zs_msf_header* record, double u, const Targets& candidates,
                              double reach, std::vector<UPair>& matches) {
  const auto behind = std::ranges::lower_bound(matches, u, {}, &UPair::side0);
  if (behind == matches.begin() || behind == matches.end() || behind->side0 == u) return false;
  std::optional<UPair> best;
  for (const Target& candidate : candidates) {
    const UPair pair{u, candidate.u};
    if (pair.side1 <= behind[-1].side1 || pair.side1 >= behind->side1) continue;
    const double miss = zs_msf_eAlign_match_dist(record, pair, behind[-1], *behind);
    if (miss < reach) reach = miss, best = pair;
  }
  if (best) matches.insert(behind, *best);
  return best.has_value();
}

std::vector<UPair> zs_msf_eAlign_match_targets(const zs_msf_header* record,
                                               const Targets (&targets)[2], const AlignPlan& plan) {
  std::vector<UPair> matches{{targets[0].front().u, targets[1].front().u}};
  for (size_t i = 1; i + 1 < targets[0].size(); ++i)
    for (size_t j = 1; j + 1 < targets[1].size(); ++j) {
      const UPair pair{targets[0][i].u, targets[1][j].u};
      if (plan.zs_msf_align_in_kept_range(pair.side0) && pair.side0 == pair.side1)
        matches.push_back(pair);
    }
  matches.push_back({targets[0].back().u, targets[1].back().u});
  // A match moves the others, so all are asked again.
  while (std::ranges::any_of(targets[0], [&](const Target& target) {
    return !plan.zs_msf_align_in_kept_range(target.u) &&
           zs_msf_eAlign_best_match(record, target.u, targets[1], record->fit_split_dist, matches);
  })) {
  }
  return matches;
}

}  // namespace

SectionPairs zs_msf_eAlign_sync_rails(zs_msf_header* record, const zs_msf_header* source,
                                      const AlignPlan& plan) {
  Targets targets[2];
  const auto findTargets = [&] {
    for (int side : {0, 1}) targets[side] = zs_msf_eAlign_rail_targets(record, source, side, plan);
    return targets[0].size() >= 2 && targets[1].size() >= 2;
  };
  if (!findTargets()) return {};
  SectionPairs pairs = pairTargets(record, targets, plan);
  std::vector<UPair> parameters;
  for (const SectionPair& pair : pairs) parameters.push_back({pair[0].u, pair[1].u});
  if (!syncToPairs(record, parameters) || !findTargets() ||
      !syncToPairs(record, zs_msf_eAlign_match_targets(record, targets, plan)))
    return {};
  return pairs;
}

}  // namespace msf
