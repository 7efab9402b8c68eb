// A profile that meets the axis about which it turns makes a surface in several parts, which hang
// together only at tips on the axis. A face that lies on one of them gets that part alone, so that
// it can end at its tips. The halves of a profile that is symmetric about the axis lie on each
// other, with opposite normals: there the bounds tell which of them is meant.
#include <algorithm>
#include <cmath>
#include <optional>

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/stages.h"
#include "modeldefn/curves/conic.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/surfaces/surface_of_revolution.h"
#include "modeldefn/surfaces/toroidal_surface.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"

namespace krModelDefn::impl {
namespace {

using krLinear::Line;
using krLinear::Point;
using krLinear::Vector;
using turned_surface = kr::Reference<surface_of_revolution>;

Line axisOf(const surface_of_revolution& turned) {
  return {turned.getAxisPosition()->evalLocation(), turned.getAxisPosition()->evalAxis()};
}

double distanceFrom(const Line& axis, const Point& p) { return distance(p, project(p, axis)); }

// A torus as the circle that turns, if that comes to the axis and the torus is not said to be one
// of its parts. Null for other surfaces.
turned_surface turnedSurfaceOf(surface* geometry, double tolerance) {
  if (auto* turned = dynamic_cast<surface_of_revolution*>(geometry)) return turned;
  const auto* torus = dynamic_cast<const toroidal_surface*>(geometry);
  if (!torus || torus->getDegenerate()) return {};
  const double away = torus->getMajorRadius()->eval(), radius = torus->getMinorRadius()->eval();
  if (away > radius + tolerance) return {};
  const Vector x = torus->evalXAxis(), z = torus->evalZAxis(), across = cross(x, z);
  const Point middle = torus->evalLocation(), centre = middle + x * away;
  const turned_surface turned = new surface_of_revolution(
      new circle(create_axis2_placement_3d(&centre.x, &across.x, &x.x), radius),
      new axis1_placement(new cartesian_point(middle), new direction(z)));
  turned->setOrientation(torus->getOrientation());
  return turned;
}

// An endless profile from beyond the points to as far behind its tip; null without a tip.
kr::Reference<curve> endedProfile(const surface_of_revolution& turned,
                                  const std::vector<Point>& points) {
  curve* const profile = turned.getSweptCurve();
  const Line axis = axisOf(turned);
  krLinear::Range1d range;
  Vector away;
  double tip = 0;
  for (const Point& p : points) {
    double u = 0, v = 0;
    if (!turned.project(p, u, v)) continue;
    range.unite(krLinear::Range1d(v));
    const Point foot = profile->evalPoint(v);
    const Vector side = foot - project(foot, axis);
    if (side.length() > away.length()) away = side, tip = v;
  }
  const Point widest = profile->evalPoint(tip);
  for (int step = 0; step < 50; ++step) {  // of Newton
    Point p;
    Vector along;
    profile->eval(tip, p, along);
    tip -= (p - axis.origin) * away / (along * away);
    if (!std::isfinite(tip)) return {};
  }
  constexpr double kSlender = 1e4;  // no face reaches the tip of such a needle
  if (!(distance(profile->evalPoint(tip), widest) < kSlender * away.length())) return {};
  const double reach = 1.5 * std::max(range.max - tip, tip - range.min);
  return new trimmed_curve(profile, tip - reach, tip + reach, true);
}

std::vector<Point> tipsOf(const krNQ::nqCompactSpline& profile, const Line& axis,
                          double tolerance) {
  const krLinear::Range3d box = boxOf(profile);
  const Point middle = project(interpolate(box.min, box.max, 0.5), axis);
  const Vector reach = axis.direction * distance(box.min, box.max);
  const Point ends[] = {middle - reach, middle + reach};
  const krNQ::OwnedCurve line(nq_crv_line_2pt(&ends[0].x, &ends[1].x, 3)),
      whole(nq_crv_bs(profile.toNQ()));
  const krNQ::Owned<nq_ccxh> hits(nq_bld_ccxh_eps(whole, line, tolerance, 0));
  nq_x_crv_crv_eps(hits);
  std::vector<Point> tips;
  for (const nq_ccx* hit : nqi::Ring(hits->first)) tips.emplace_back(hit->P);
  return tips;
}

// Where the profile begins, where it meets the axis and where it ends, rising. A closed one begins
// at a tip. Empty if there is none.
std::vector<double> cutsAt(const std::vector<Point>& tips, const curve& profile) {
  const parametric_domain whole = profile.domain();
  std::vector<double> cuts;
  for (const Point& tip : tips) cuts.push_back(profile.project(tip));
  if (cuts.empty()) return {};
  std::ranges::sort(cuts);
  if (!whole.isClosed()) cuts.push_back(whole.max());
  cuts.insert(cuts.begin(), whole.isClosed() ? cuts.back() - whole.size() : whole.min());
  return cuts;
}

// The parts, of which the first holds the start of the profile. None if the profile doesn't meet
// the axis or only ends there.
std::vector<turned_surface> partsOf(const surface_of_revolution& turned,
                                    const std::vector<Point>& points, double tolerance) {
  kr::Reference<curve> profile = turned.getSweptCurve();
  if (!profile->isBounded()) profile = endedProfile(turned, points);
  // An exact conic, whatever else is allowed: a part must end on the axis, not a tolerance off.
  const kr::Reference table = new tolerance_table;
  table->setFitTolerance(tolerance);
  table->setAllowRationalCurves(true);
  curve_fitter fitter(table.get());
  if (!profile || !fitter.fitCurve(profile.get())) return {};
  const kr::Reference<b_spline_curve> fitted = fitter.getSingleCurve();
  if (!fitted) return {};
  if (fitted->isDomainClosed() && !profile->isDomainClosed()) profile = fitted;  // a trimmed ring

  std::vector<turned_surface> parts;
  const std::vector<double> cuts =
      cutsAt(tipsOf(fitted->getSpline(), axisOf(turned), tolerance / 10), *profile);
  for (std::size_t i = 1; i < cuts.size(); ++i) {
    const Point middle = profile->evalPoint((cuts[i - 1] + cuts[i]) / 2);
    const auto isNear = [&](double t) {
      return distance(middle, profile->evalPoint(t)) < tolerance;
    };
    if (isNear(cuts[i - 1]) && isNear(cuts[i])) continue;  // it hardly more than touches the axis
    const kr::Reference stretch = new trimmed_curve(profile, cuts[i - 1], cuts[i], true);
    parts.emplace_back(new surface_of_revolution(stretch, turned.getAxisPosition()))
        ->setOrientation(turned.getOrientation());
  }
  if (parts.size() == 1 && !profile->isDomainClosed()) parts.clear();
  return parts;
}

Point halfwayOn(const surface& part) { return part.evalPoint(0, part.vDomain().mid()); }

double gapTo(const surface& part, const Point& p) {
  double u = 0, v = 0;
  return part.project(p, u, v) ? distance(p, part.evalPoint(u, v)) : HUGE_VAL;
}

// Whether an edge of the face comes to a tip and goes on behind it.
bool hasEdgeThroughTip(const face_info& info, const surface_of_revolution& part, double reach) {
  const auto passes = [&](const b_spline_curve& edge, double v) {
    const Point tip = part.evalPoint(0, v);
    return distanceFrom(axisOf(part), tip) <= reach &&
           distance(edge.evalPoint(edge.project(tip)), tip) <= reach &&
           std::min(distance(startOf(edge), tip), distance(endOf(edge), tip)) > reach;
  };
  const parametric_domain ends = part.vDomain();
  for (const face_bound_info& bound : info.bounds)
    for (const oriented_edge_info& use : bound.orientedEdges)
      if (const b_spline_curve* edge = use.edgeInfo->curve.get();
          edge && (passes(*edge, ends.min()) || passes(*edge, ends.max())))
        return true;
  return false;
}

std::vector<Point> pointsOf(const face_bound_info& bound) {
  std::vector<Point> points;
  for (const oriented_edge_info& use : bound.orientedEdges)
    std::ranges::copy(pointsAlong(bound, use), std::back_inserter(points));
  return points;
}

// The points of a bound, up to the first seam: that is a whole ring of it.
std::vector<Point> firstRing(const face_bound_info& bound) {
  std::vector<Point> points;
  const std::vector<oriented_edge_info>& edges = bound.orientedEdges;
  const auto isSeam = [](const oriented_edge_info& use) { return use.edgeInfo->isSeam(); };
  const auto seam = std::ranges::find_if(edges, isSeam);
  const std::size_t first = seam == edges.end() ? 0 : seam - edges.begin();
  for (std::size_t k = 0; k < edges.size(); ++k) {
    const oriented_edge_info& use = edges[(first + k) % edges.size()];
    if (isSeam(use) && !points.empty()) break;
    if (!isSeam(use)) std::ranges::copy(pointsAlong(bound, use), std::back_inserter(points));
  }
  return points;
}

// The point of the face farthest from the middle of the first ring, of those on a seam or on
// another bound. Without any, the middle itself.
Point otherPoint(const face_info& info, const face_bound_info& ringed, const Point& middle) {
  Point farthest = middle;
  const auto consider = [&](const Point& p) {
    if (distance(middle, p) > distance(middle, farthest)) farthest = p;
  };
  for (const face_bound_info& bound : info.bounds) {
    if (bound.vertexLoop) consider(bound.vertex);
    for (const oriented_edge_info& use : bound.orientedEdges)
      if (use.edgeInfo->curve && (use.edgeInfo->isSeam() || &bound != &ringed))
        consider(middleOf(*use.edgeInfo->curve));
  }
  return farthest;
}

// The side of the first ring on which the face has other points; else the smaller one. The ring
// runs with the face to its left, seen against the surface's normal. Null if both are as large.
std::optional<bool> isSeenFromOutside(const face_info& info, const Point& centre) {
  const auto ringed = std::ranges::find_if(
      info.bounds, [](const face_bound_info& bound) { return !firstRing(bound).empty(); });
  if (ringed == info.bounds.end()) return {};
  const std::vector<Point> ring = firstRing(*ringed);
  Point middle = centre;
  for (const Point& p : ring) middle += (p - centre) / double(ring.size());
  const Point other = otherPoint(info, *ringed, middle);
  const Vector inward = other == middle ? middle - centre : other - middle;
  const double side = inward * sizeOfLoop(ring).twiceArea;
  constexpr double kEqual = 1e-6;  // of the radius to the third power, as large as a half can be
  if (std::abs(side) < kEqual * std::pow((ring[0] - centre).length(), 3)) return {};
  return side > 0;
}

// Whether the normal of a flat part is that of the face: the bound that comes farthest from the
// axis runs about it.
bool hasNormalOf(const face_info& info, const surface_of_revolution& flat) {
  const Line axis = axisOf(flat);
  double farthest = 0;
  Vector area;
  for (const face_bound_info& bound : info.bounds) {
    const std::vector<Point> points = pointsOf(bound);
    double reach = 0;
    for (const Point& p : points) reach = std::max(reach, distanceFrom(axis, p));
    if (reach > farthest) farthest = reach, area = sizeOfLoop(points).twiceArea;
  }
  return flat.evalNormal(0, flat.vDomain().mid()) * area > 0;
}

// Whether both lie on each other. That is asked nearer to the tip between them than halfway, where
// the parts of a slanted ellipse come close, too.
bool areHalves(const std::vector<turned_surface>& parts, double tolerance) {
  const auto isOnOther = [&](int i, double share) {
    const auto [from, to] = parts[i]->vDomain().getRange();
    return gapTo(*parts[1 - i], parts[i]->evalPoint(0, std::lerp(from, to, share))) < tolerance;
  };
  return parts.size() == 2 && isOnOther(0, 0.7) && isOnOther(1, 0.3);
}

// Whether a loop runs counter-clockwise on the half. Null if it runs about the axis or near it,
// where no angle tells the way.
std::optional<bool> runsAboutNormalOf(const surface_of_revolution& half,
                                      const std::vector<Point>& loop, double tolerance) {
  const Line axis = axisOf(half);
  std::vector<krLinear::Point2> feet;
  for (const Point& p : loop) {
    krLinear::Point2& foot = feet.emplace_back();
    if (distanceFrom(axis, p) < 10 * tolerance || !half.project(p, foot.x, foot.y)) return {};
  }
  double turn = 0, area = 0;  // in degrees
  for (std::size_t i = 0; i < feet.size(); ++i) {
    const krLinear::Point2 &from = feet[i], &to = feet[(i + 1) % feet.size()];
    const double step = std::remainder(to.x - from.x, 360);
    if (std::abs(step) > 90) return {};
    turn += step;
    area -= step * (from.y + to.y);
  }
  if (feet.empty() || std::abs(turn) > 180) return {};
  Point p;
  Vector around, along;
  half.eval(feet[0].x, feet[0].y, p, around, along);
  return cross(around, along) * half.evalNormal(feet[0].x, feet[0].y) * area > 0;
}

// If the bounds don't tell, the half on which the profile begins is meant; if it begins at a tip,
// the one on which the normal of the face points outward.
turned_surface halfMeant(const face_info& info, const surface_of_revolution& turned,
                         const std::vector<turned_surface>& halves, double tolerance) {
  const surface_of_revolution& half = *halves[0];
  if (info.bounds.size() == 1)
    if (const auto isFirst = runsAboutNormalOf(half, pointsOf(info.bounds[0]), tolerance))
      return halves[*isFirst ? 0 : 1];
  const parametric_domain v = half.vDomain();
  const Point start = half.evalPoint(0, v.min()), end = half.evalPoint(0, v.max());
  const Line axis = axisOf(half);
  const Point startOnAxis = project(start, axis), endOnAxis = project(end, axis);
  const bool isOpen = std::max(distanceFrom(axis, start), distanceFrom(axis, end)) > tolerance;
  if (isOpen && distance(startOnAxis, endOnAxis) < 2 * tolerance)
    return halves[hasNormalOf(info, half) ? 0 : 1];
  // A half that is open at one end has its tip at the other.
  Point centre = interpolate(startOnAxis, endOnAxis, 0.5);
  if (distanceFrom(axis, end) > tolerance) centre = interpolate(startOnAxis, endOnAxis, 2);
  if (distanceFrom(axis, start) > tolerance) centre = interpolate(endOnAxis, startOnAxis, 2);
  const bool isOutward = half.evalNormal(0, v.mid()) * (halfwayOn(half) - centre) > 0;
  const Point first = turned.evalPoint(0, turned.vDomain().min());
  const bool byProfile = distanceFrom(axis, first) < tolerance ? info.faceSense : isOutward;
  return halves[isSeenFromOutside(info, centre).value_or(byProfile) == isOutward ? 0 : 1];
}

// The part that holds all points. Null if they lie on several, also if only a hair of an edge is on
// one of them, or if they lie only where the parts meet.
turned_surface partWith(const std::vector<Point>& points, const std::vector<turned_surface>& parts,
                        double tolerance) {
  if (parts.size() == 1) return parts[0];
  std::vector<turned_surface> holders = parts;
  for (const Point& p : points) {
    std::vector<double> gaps;
    for (const turned_surface& part : parts) gaps.push_back(gapTo(*part, p));
    const double most = std::ranges::min(gaps) + tolerance;
    for (std::size_t i = 0; i < parts.size(); ++i)
      if (gaps[i] > most) std::erase(holders, parts[i]);
  }
  return holders.size() == 1 ? holders[0] : nullptr;
}

// The normal of a torus points out of the tube, also behind the axis.
void takeNormal(surface_of_revolution& part, const surface& whole) {
  double u = 0, v = 0;
  whole.project(halfwayOn(part), u, v);
  if (whole.evalNormal(u, v) * part.evalNormal(0, part.vDomain().mid()) < 0)
    part.setOrientation(!part.getOrientation());
}

}  // namespace

void chooseTurnedPart(const brep_fitter_impl& fitter, face_info& info) {
  const double tolerance = fitter.getFitTolerance();
  surface* const whole = info.face->getFaceGeometry();
  const turned_surface turned = turnedSurfaceOf(whole, tolerance / 10);
  if (!turned) return;
  std::vector<Point> points;
  for (const face_bound_info& bound : info.bounds)
    std::ranges::copy(pointsOf(bound), std::back_inserter(points));

  const std::vector<turned_surface> parts = partsOf(*turned, points, tolerance);
  if (parts.empty()) return;
  const bool halves = areHalves(parts, tolerance);
  if (!halves && std::ranges::any_of(parts, [&](const turned_surface& part) {
        return hasEdgeThroughTip(info, *part, tolerance);
      }))
    return;
  turned_surface part = halves ? nullptr : partWith(points, parts, tolerance / 10);
  // Edges may lie a tolerance off their part, and one half may go on behind the other.
  if (!part) part = partWith(points, parts, tolerance);
  if (part && turned.get() != whole) takeNormal(*part, *whole);
  if (!part && halves) part = halfMeant(info, *turned, parts, tolerance);
  info.part = part;
}

}  // namespace krModelDefn::impl
