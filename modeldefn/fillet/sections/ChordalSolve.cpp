#include "modeldefn/fillet/sections/ChordalSolve.h"

#include <array>

#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/ContactSolve.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "nq/nq_vector.h"

// Each step solves the problem for the lines in which the sides' tangent planes cut the cross
// plane, and moves the contacts towards that solution. Curved sides move it in turn.

using namespace msf;

namespace {

// `foot` is nearest to the rail; the unit direction leads away from the apex.
struct Line {
  Vector foot, direction;
};
using Lines = std::array<Line, 2>;
using Targets = std::array<Vector, 2>;

std::optional<Line> zs_msf_tanpl_x_plane(const Vector& Q, const Vector& n, const Walker& side,
                                         bool flip) {
  const Vector N = side.normal();
  Vector direction = cross(N, n);
  if (!makeUnit(direction)) return std::nullopt;
  const Vector w = cross(direction, n);
  return Line{Q + (side.point() - Q) * N / (w * N) * w, flip ? -direction : direction};
}

// The chord grows with the targets' distance s from the rail: false position on that.
std::optional<Targets> zs_msf_chordal_target_pts(const Vector& Q, double c, const Lines& lines,
                                                 double tol) {
  Targets targets;
  const auto chordAt = [&](double s) {
    for (int side : {0, 1}) {
      const auto& [foot, direction] = lines[side];
      targets[side] = foot + std::sqrt(s * s - (foot - Q).length2()) * direction;
    }
    return distance(targets[0], targets[1]);
  };
  Interval s{1.1 * std::max(distance(Q, lines[0].foot), distance(Q, lines[1].foot)), c};
  Interval chords{chordAt(s.t0), chordAt(s.t1)};
  if (chords.t1 <= c) {
    const double sine = sineBetween(lines[0].direction, lines[1].direction);
    if (sine < 0.017) return std::nullopt;  // a wedge of one degree
    s.t1 = c / sine;
    chords.t1 = chordAt(s.t1);
  }
  if (!(chords.t0 < c && chords.t1 > c)) return std::nullopt;
  for (int step = 0; step < 20; ++step) {
    const double next = s.at(std::clamp((c - chords.t0) / chords.length(), 0.2, 0.8));
    const double chord = chordAt(next);
    if (std::abs(chord - c) < tol / 2) return targets;
    (chord < c ? s.t0 : s.t1) = next;
    (chord < c ? chords.t0 : chords.t1) = chord;
  }
  return std::nullopt;
}

std::optional<Targets> targetsFromApex(int chordType, double c, const Lines& lines) {
  const Vector &b0 = lines[0].direction, &b1 = lines[1].direction;
  const Vector gap = lines[1].foot - lines[0].foot;
  double s, t;
  if (!nq_slv_2x2(1, -(b0 * b1), b0 * b1, -1, gap * b0, gap * b1, &s, &t) ||
      distance(b0, b1) < NQ_tol_dist)
    return std::nullopt;
  const Vector apex = lines[0].foot + s * b0;
  const double setback = chordType == kChordFromApex ? c / distance(b0, b1) : c;
  return Targets{apex + setback * b0, apex + setback * b1};
}

// How far to go towards targets that move with the contacts: Aitken's extrapolation for vectors, by
// Irons and Tuck. Steep sides of little radius would otherwise let the contacts swing for ever.
class Relaxation {
 public:
  double shareFor(const Targets& ways) {
    double change2 = 0, along = 0;
    for (int side : {0, 1}) {
      const Vector change = ways[side] - m_ways[side];
      change2 += change.length2();
      along += m_ways[side] * change;
    }
    m_share = along != 0 ? std::clamp(-m_share * along / change2, 0.2, 2.0) : 1;
    m_ways = ways;
    return m_share;
  }

 private:
  Targets m_ways;  // of the step before; zero at first
  double m_share = 1;
};

int zs_msf_x_chordal_it(int chordType, Walker (&sides)[2], double c, const Vector& Q,
                        const Vector& n, double tol) {
  if (!sides[0].evaluate() || !sides[1].evaluate()) return 0;
  Relaxation relaxation;
  for (int step = 1; step <= (chordType == kChord ? 16 : 30); ++step) {
    const auto line0 = zs_msf_tanpl_x_plane(Q, n, sides[0], false);
    const auto line1 = zs_msf_tanpl_x_plane(Q, n, sides[1], true);
    if (!line0 || !line1) return 0;
    const Lines lines{*line0, *line1};
    const auto targets = chordType == kChord ? zs_msf_chordal_target_pts(Q, c, lines, tol)
                                             : targetsFromApex(chordType, c, lines);
    if (!targets) return 0;
    const Targets ways{(*targets)[0] - sides[0].point(), (*targets)[1] - sides[1].point()};
    const double share = relaxation.shareFor(ways);
    bool arrived = true;
    for (int side : {0, 1}) {
      const Vector before = sides[side].point(), &target = (*targets)[side];
      if (!stepTowards(sides[side].data(), before + share * ways[side]) || !sides[side].evaluate())
        return 0;
      // A contact that the surface's edge holds back stands still too, but misses its target.
      const Vector P = sides[side].point();
      const double near = finest(sides[side].data(), tol);
      arrived &= distance(P, before) < near && distance(P, target) < near;
    }
    if (arrived) return step;
  }
  return 0;
}

}  // namespace

int zs_msf_srf_srf_chordal_pl(int chordType, double c, const double* rail_point,
                              const double* rail_tangent, const nq_surface* srf0, int o0,
                              const nq_surface* srf1, int o1, zs_msf_xsection* x) {
  Vector n(rail_tangent);
  if (!makeUnit(n)) return -1;
  Walker sides[] = {{srf0, o0, x->uv0}, {srf1, o1, x->uv1}};
  const int steps =
      zs_msf_x_chordal_it(chordType, sides, c, Vector(rail_point), n, contactTolerance());
  if (steps == 0) return 0;
  store(n, x->centre);
  for (int side : {0, 1}) store(sides[side].point(), x->point(side));
  return steps;
}

double zs_msf_get_chordal_tanLen(int chordType, const double* p0, const double* p1,
                                 const double* d0, const double* d1, const zs_msf_xsection* x) {
  const Vector chord = x ? chordOf(x) : Vector(p1) - Vector(p0);
  if (zs_msf_is_chordType_chordal(chordType) == 1) return chord.length();
  if (chord.length() < NQ_tol_dist) return 0;
  double angles[2];  // against the chord
  for (int side : {0, 1}) {
    Vector T = x ? cv(x, side, 1) - cv(x, side) : Vector(side ? d1 : d0);
    if (!makeUnit(T)) return 0;
    angles[side] = std::max(std::acos(std::min(std::abs(T * unit(chord)), 1.0)), 0.1 * kDegree);
  }
  return chord.length() * std::sin(angles[1]) / std::sin(angles[0] + angles[1]);
}
