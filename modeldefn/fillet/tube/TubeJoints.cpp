#include "modeldefn/fillet/tube/TubeJoints.h"

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// A bare curve has no normal, so each stretch becomes the edge of a narrow strip that does not
// twist, and the circle is carried along beside that.

namespace msf {
namespace {

constexpr double kStripWidth = 0.05;  // of the stretch's length
// As a share of the velocity; 0.06 degrees of direction. A spline with smooth sections would swing
// about such a place.
constexpr double kJump = 1e-3;

bool velocityJumps(const nq_spline* curve, double t) {
  Triple before, behind;
  double* const D[] = {before, behind};
  nq_eval1_n(t, curve, -1, 1, nullptr, D);
  nq_eval1_n(t, curve, 1, 1, nullptr, D + 1);
  return nq_v_dist(before, behind, 3) > kJump * std::max(nq_v_len(before, 3), nq_v_len(behind, 3));
}

std::vector<krNQ::OwnedSpline> smoothStretches(const nq_spline* curve) {
  std::vector<krNQ::OwnedSpline> stretches;
  krNQ::OwnedSpline rest(nq_bs_copy(curve));
  for (const nq_cnd* node = curve->first->next; node != curve->end; node = node->next) {
    if (node->kn == node->prev->kn || !velocityJumps(curve, *node->kn)) continue;
    krNQ::OwnedSpline part(nq_bs_div(*node->kn, rest));
    if (!part) continue;
    nq_bs_unlink(part);
    stretches.push_back(std::move(part));
  }
  stretches.push_back(std::move(rest));
  return stretches;
}

// What two paths have at their joint.
struct Joint {
  TubePath::Place end, start;

  bool isCorner() const { return end.T * start.T <= NQ_tol_parall; }
  // Normal to the plane half way between both directions; zero when the curve turns right back.
  Vector mirror() const { return unit(end.T + start.T); }
  // How much the circle behind the joint has to turn to go on from the one before it.
  double turn() const {
    const Vector X = end.outX - 2 * (end.outX * mirror()) * mirror();
    return std::atan2(X * start.outY, X * start.outX);
  }
};

// Nothing when the paths don't meet.
std::optional<Joint> jointOf(const TubePath& a, const TubePath& b, double tol) {
  const auto end = a.atEnd(1), start = b.atEnd(0);
  if (!end || !start || distance(end->section.centre, start->section.centre) > tol)
    return std::nullopt;
  return Joint{*end, *start};
}

// Whether the sections of a path are still on its tube where they lean towards a mitre.
bool leansStraight(const TubePath& path, const TubeInput& in) {
  constexpr int kSteps = 10;
  for (int i = 0; i <= kSteps; ++i)
    if (const auto place = path.at(path.domain().at(double(i) / kSteps));
        place && place->offTube > in.mitre_tol)
      return false;
  return true;
}

// Sides that bend right behind a corner part from the plane between them. So from there on each
// point goes to where both tubes really meet, by the shortest way.
bool meetOffPlane(TubePath& a, TubePath& b, const RoundFit& round) {
  constexpr int kSteps = 30;
  const auto end = a.atEnd(1);
  if (!end) return false;
  std::vector<Vector> moves;
  for (double angle : round.angles()) {
    const Vector onPlane =
        end->section.centre + std::cos(angle) * end->section.X + std::sin(angle) * end->section.Y;
    Vector P = onPlane;
    double t[] = {a.domain().t1, b.domain().t0};
    for (int i = 0;; ++i) {
      const auto footA = a.footOf(P, t[0]), footB = b.footOf(P, t[1]);
      if (!footA || !footB || i == kSteps) return false;
      t[0] = footA->t;
      t[1] = footB->t;
      const double heights[] = {footA->height, footB->height};
      if (std::max(std::abs(heights[0]), std::abs(heights[1])) < TubePath::kSamePlace * end->radius)
        break;
      const double cosine = footA->out * footB->out, det = 1 - cosine * cosine;
      if (det > TubePath::kSamePlace)
        P -= ((heights[0] - cosine * heights[1]) * footA->out +
              (heights[1] - cosine * heights[0]) * footB->out) /
             det;
      else
        P -= (heights[0] + heights[1]) / 2 * footA->out;
    }
    moves.push_back(P - onPlane);
  }
  a.moveEnd(1, round, moves);
  b.moveEnd(0, round, std::move(moves));
  return true;
}

}  // namespace

std::vector<TubePath> tubePathsAlong(const nq_spline* curve, const RoundFit& round,
                                     const TubeInput& in) {
  const Interval whole = domainOf(curve);
  std::vector<TubePath> paths;
  for (const krNQ::OwnedSpline& stretch : smoothStretches(curve)) {
    const double width = kStripWidth * nq_len_bs(stretch, in.dist_tol, nullptr);
    krNQ::OwnedSurface strip(
        nq_srf_parallel_ruled_srf(stretch, width, in.strip_opts[0], in.strip_opts[1]));
    if (!strip) return {};
    TubePath path(std::move(strip), in.radius, in.radius_law, whole);
    if (!paths.empty()) {
      const auto joint = jointOf(paths.back(), path, in.dist_tol);
      if (!joint) return {};
      path.turn(joint->turn(), 0);
    }
    paths.push_back(std::move(path));
  }
  // Round a closed curve the angle that is left goes evenly over all paths.
  const auto seam = jointOf(paths.back(), paths.front(), in.dist_tol);
  for (TubePath& path : paths)
    if (seam) path.turn(0, -seam->turn() / whole.length());

  std::vector<std::pair<TubePath*, TubePath*>> corners;
  for (size_t i = seam ? 0 : 1; i < paths.size(); ++i) {
    TubePath &a = i ? paths[i - 1] : paths.back(), &b = paths[i];
    const auto joint = jointOf(a, b, in.dist_tol);
    if (!joint) return {};
    if (!joint->isCorner()) continue;
    if (!a.endInPlane(1, joint->mirror()) || !b.endInPlane(0, joint->mirror())) return {};
    corners.emplace_back(&a, &b);
  }
  if (std::ranges::all_of(paths, [&](const TubePath& path) { return leansStraight(path, in); }))
    return paths;
  for (const auto& [a, b] : corners)
    if (!meetOffPlane(*a, *b, round)) return {};
  return paths;
}

}  // namespace msf
