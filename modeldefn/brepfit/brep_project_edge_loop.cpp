// A loop must close in (u, v) as it does in space. But on a seam, where a closed patch meets
// itself, a point has two places, and at a pole, a side of the domain that is one point in space,
// it has a whole line of them. So the ends of all curves are settled together first, and each curve
// is then projected between its own two.

#include "modeldefn/brepfit/brep_project_edge_loop.h"

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/brepfit/brep_resolve_seam.h"
#include "modeldefn/brepfit/records.h"
#include "modeldefn/curves/parameters.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

using namespace impl;
using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

bool liesAtPole(const b_spline_curve& asked, const pole& tip, double tolerance) {
  const nqCompactSpline& spline = asked.getSpline();
  for (int i = 0; i < spline.getNumCVs(); ++i)
    if (distance(Point(spline.cvs + i * spline.cvSize), tip.position) > tolerance) return false;
  return true;
}

// A gap in the direction of travel is closed at the next start, one across it at this end.
Point jointByTangent(const b_spline_curve& before, const Point& start) {
  const Point end = endOf(before);
  Vector tangent = before.evalTangent(before.domain().max()), gap = start - end;
  const double share = tangent.normalize() && gap.normalize() ? std::abs(tangent * gap) : 0.5;
  return end + (start - end) * std::min(share, 1.0);
}

bool isRealGap(const surface& basis, const Point& from, const Point& to) {
  constexpr double kAtPole = 1e-6;  // what files keep of a parameter
  if (basis.isSingular(from.x, from.y, kAtPole) || basis.isSingular(to.x, to.y, kAtPole))
    return false;
  for (int c : {0, 1}) {
    const parametric_domain domain = domainOf(basis, c);
    if (domain.isClosed() && std::abs(to[c] - from[c]) > domain.size() / 2) return false;
  }
  return true;
}

}  // namespace

void brep_project_edge_loop::cleanup3DLoop(curve_list& curves) {
  const int count = int(curves.size());
  std::vector<Point> starts, ends, joints;  // joint i lies before curve i
  std::vector<const pole*> snapped;
  for (const auto& member : curves) {
    starts.push_back(startOf(*member));
    ends.push_back(endOf(*member));
  }
  double widestGap = 0;
  for (int i = 0; i < count; ++i) {
    const Vector gap = ends[(i + count - 1) % count] - starts[i];
    joints.push_back(starts[i] + gap / 2);
    widestGap = std::max(widestGap, gap.length());
  }
  // Curves that miss each other miss a pole by as much, unless an edge is lacking altogether.
  const double poleReach = std::clamp(2 * widestGap, m_fitTolerance, 10 * m_fitTolerance);
  for (Point& joint : joints) {
    snapped.push_back(nearestPole(m_poles, joint, poleReach));
    if (snapped.back()) joint = snapped.back()->position;
  }

  const double rounding = 1e-6 * m_fitTolerance;  // not worth a new curve
  for (int i = 0; i < count; ++i) {
    const int next = (i + 1) % count;
    const double moved = std::max(distance(starts[i], joints[i]), distance(ends[i], joints[next]));
    if (moved > m_fitTolerance / 2) m_biggestGap = std::max(m_biggestGap, moved);
    if (moved > rounding) curves[i] = withEnds(*curves[i], joints[i], joints[next]);
    if (!snapped[i] || !liesAtPole(*curves[i], *snapped[i], poleReach)) continue;
    report(
        "Error: One of the curves that form a face boundary was within the tolerance\n"
        "    of a pole, and has been snapped there.  This could cause problems, but\n"
        "    is considered bad input.\n");
    curves[i] = nullptr;
  }
}

// The projection follows a curve through the seam. One that set out from the wrong side, which a
// glancing start can't tell, comes back a period away.
kr::Reference<b_spline_curve> brep_project_edge_loop::intoDomain(kr::Reference<b_spline_curve> uv,
                                                                 double tolerance) const {
  for (int c : {0, 1}) {
    const parametric_domain domain = domainOf(m_patch, c);
    const Point middle = middleOf(*uv);
    Point inside = middle;
    inside[c] = std::clamp(middle[c], domain.min(), domain.max());
    if (!domain.isClosed() || inside == middle) continue;
    if (std::abs(middle[c] - inside[c]) < domain.size() / 2 &&
        distance(m_patch.evalPoint(middle.x, middle.y), m_patch.evalPoint(inside.x, inside.y)) <=
            tolerance)
      continue;  // it follows the seam
    nqCompactSpline spline = uv->getSpline();
    const double shift =
        adjust_projection_in_closed_domain(middle[c], domain, domain.mid()) - middle[c];
    for (int i = 0; i < spline.getNumCVs(); ++i) spline.cvs[i * spline.cvSize + c] += shift;
    spline.modified();
    uv = curveOf(spline);
  }
  // At a pole the projection chooses the free coordinate anew, and may pass the seam by a hair.
  Point ends[] = {startOf(*uv), endOf(*uv)};
  bool moved = false;
  for (Point& end : ends) {
    if (!polesAt(m_patch, end)) continue;
    for (int c : {0, 1}) {
      const auto [low, high] = domainOf(m_patch, c).getRange();
      const double hair = 1e-6 * (high - low), was = end[c];
      end[c] = was < low + hair ? low : was > high - hair ? high : was;
      moved |= end[c] != was;
    }
  }
  return moved ? withEnds(*uv, ends[0], ends[1]) : uv;
}

// An edge may lie a little off the patch, and its image not much farther from it than the patch
// does. The second takes time, and is asked only where the projection missed its tolerance.
bool brep_project_edge_loop::strays(const b_spline_curve& uv, const b_spline_curve& inSpace,
                                    bool missed, double tolerance) const {
  constexpr double kShares[] = {0.1, 0.3, 0.5, 0.7, 0.9}, kMuch = 10;
  double imageGap = 0, patchGap = 0;
  for (double share : kShares) {
    const Point at = pointAtShare(uv, share);
    imageGap =
        std::max(imageGap, distance(pointAtShare(inSpace, share), m_patch.evalPoint(at.x, at.y)));
  }
  if (imageGap > m_mostRepair || !missed) return imageGap > m_mostRepair;
  for (double share : kShares) {
    const Point p = pointAtShare(inSpace, share);
    if (double u, v; m_patch.project(p, u, v))
      patchGap = std::max(patchGap, distance(p, m_patch.evalPoint(u, v)));
  }
  return imageGap > kMuch * (patchGap + tolerance);
}

bool brep_project_edge_loop::project(const curve_list& curves, const curve_list& originals,
                                     bool trustDirection, curve_list& uvCurves) {
  uvCurves.clear();
  if (curves.empty()) {
    report("Error: There are no edges in the loop to project onto the surface\n");
    return false;
  }
  const double tolerance = std::max(2.5 * m_biggestGap, m_fitTolerance);
  if (tolerance > 1.5 * m_fitTolerance)
    report(
        "Warning: tolerance for face is being increased from %.6f to %.6f.  This\n"
        "  is due to there being a gap between adjacent edges in the input geometry.\n",
        m_fitTolerance, tolerance);
  m_projector.setFitTolerance(tolerance);

  brep_resolve_seam seams(m_patch, m_poles, curves, originals,
                          {tolerance, m_projector.calcMaxDistance(), trustDirection});
  if (!seams.resolve()) {
    report(
        "Error: %d of the curve endpoint projections onto one of the surfaces failed.\n"
        "    The surface is degenerate.\n",
        seams.getFailedProjectionCount());
    return false;
  }
  for (int i = 0; i < int(curves.size()); ++i) {
    bool missed;  // by how much is measured when the face is built
    const auto uv =
        m_projector.project(curves[i].get(), seams.getStartUV(i), seams.getEndUV(i), false, missed);
    if (!uv) {
      report(
          "Error: One of the curves that form a face boundary was not able to be\n"
          "    projected onto the surface.  There is probably bad geometry.\n");
      return false;
    }
    uvCurves.push_back(intoDomain(uv, tolerance));
    m_hasStrayed |= strays(*uvCurves.back(), *curves[i], missed, tolerance);
  }
  return true;
}

void brep_project_edge_loop::cleanup2DLoop(curve_list& uvCurves) {
  for (std::size_t i = 0; i < uvCurves.size(); ++i) {
    kr::Reference<b_spline_curve>& next = uvCurves[(i + 1) % uvCurves.size()];
    const Point end = endOf(*uvCurves[i]);
    const double gap = distance(end, startOf(*next));
    if (gap > krLinear::epsilonTol && gap <= NQ_tol_dist) next = withEnds(*next, end, endOf(*next));
  }
}

bool brep_project_edge_loop::isBridgeable(const Point& from, const b_spline_curve& next,
                                          bool isAlone, bool ccwCheck) const {
  const Point to = startOf(next);
  const int fromSides = sidesAt(m_patch, from), toSides = sidesAt(m_patch, to);
  // A step over the seam is no gap in space. Only along a pole is there a line for it.
  const bool alongPole = polesAt(m_patch, from) & polesAt(m_patch, to);
  for (int c : {0, 1}) {
    const parametric_domain domain = domainOf(m_patch, c);
    if (domain.isClosed() && !alongPole && std::abs(to[c] - from[c]) > domain.size() / 2)
      return false;
  }
  if (!fromSides || !toSides) return true;
  if (!(fromSides & toSides) || (isAlone && sidesAt(m_patch, middleOf(next)))) return false;
  return !ccwCheck || is_surface_edge_line_ccw(&from.x, fromSides, &to.x, toSides);
}

// Along a pole its parameter is the coordinate that changes.
kr::Reference<b_spline_curve> brep_project_edge_loop::bridge(const Point& from,
                                                             const Point& to) const {
  const krNQ::OwnedSpline line(nq_bs_line_2pt(&from.x, &to.x, 2));
  if (polesAt(m_patch, from) & polesAt(m_patch, to)) {
    const int running = std::abs(to.x - from.x) < std::abs(to.y - from.y);
    nq_bs_chv_ln(line, std::min(from[running], to[running]), std::max(from[running], to[running]));
  }
  return curveOf(nqCompactSpline(line));
}

bool brep_project_edge_loop::createClosedUVLoop(curve_list& uvCurves, std::vector<int>& curveIndex,
                                                bool ccwCheck) const {
  bool closed = true;
  const bool isAlone = uvCurves.size() == 1;
  for (std::size_t i = 0; i < uvCurves.size(); ++i) {
    const b_spline_curve& next = *uvCurves[(i + 1) % uvCurves.size()];
    const Point from = endOf(*uvCurves[i]), to = startOf(next);
    if (distance(from, to) <= NQ_tol_dist) continue;
    if (!isBridgeable(from, next, isAlone, ccwCheck)) {
      closed = false;
      continue;
    }
    ++i;
    uvCurves.insert(uvCurves.begin() + i, bridge(from, to));
    curveIndex.insert(curveIndex.begin() + i, -1);
  }
  return closed;
}

void brep_project_edge_loop::cleanupPCurveLoop(const surface& basis, curve_list& uvCurves) {
  for (std::size_t i = 0; i < uvCurves.size(); ++i) {
    kr::Reference<b_spline_curve>&before = uvCurves[i], &next = uvCurves[(i + 1) % uvCurves.size()];
    const Point end = endOf(*before), start = startOf(*next);
    if (end == start || !isRealGap(basis, end, start)) continue;
    const Point joint = jointByTangent(*before, start);
    before = withEnds(*before, startOf(*before), joint);
    next = withEnds(*next, joint, endOf(*next));
  }
}

}  // namespace krModelDefn
