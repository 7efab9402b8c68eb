// The ends and the middle of every curve are projected, and each coordinate is classed by its place
// and its direction. Those far from a seam are settled at once. For the others a list of rules is
// tried, from the surest to the weakest; as soon as one settles something, the list starts over.
#include "modeldefn/brepfit/brep_resolve_seam.h"

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;

namespace {

constexpr double kNearSeam = 0.01;     // of the domain: what an edge that was not cut may overshoot
constexpr double kInside = 0.01;       // of a curve: far enough from its end to tell where it goes
constexpr double kOffEnd = 1e-5;       // of a curve: its derivative may vanish at the very end
constexpr double kAside = 1e-4;        // of a way in (u, v): off a corner or a side of the patch
constexpr double kAlongCosine = 0.99;  // 8 degrees

double parameterAt(const b_spline_curve& asked, double share) {
  const auto [from, to] = asked.domain().getRange();
  return std::lerp(from, to, share);
}

bool isNearer(double x, double to, double than) { return std::abs(x - to) < std::abs(x - than); }

}  // namespace

brep_resolve_seam::brep_resolve_seam(const b_spline_surface& patch,
                                     const std::vector<impl::pole>& poles, const curve_list& curves,
                                     const curve_list& originals, const settings& wanted)
    : m_patch(patch),
      m_inSpace(curves),
      m_originals(originals),
      m_settings(wanted),
      m_domains{patch.uDomain(), patch.vDomain()},
      m_poles(poles),
      m_curves(curves.size()) {
  krNQ::findGoodSurfaceUVParamScale(patch.getSurface(), m_scales[0], m_scales[1]);
}

double brep_resolve_seam::nearerDomainEnd(int c, double x) const {
  return x < m_domains[c].mid() ? m_domains[c].min() : m_domains[c].max();
}

double brep_resolve_seam::fartherDomainEnd(int c, double x) const {
  return x < m_domains[c].mid() ? m_domains[c].max() : m_domains[c].min();
}

bool brep_resolve_seam::findFoot(const Point& p, Point2& uv) {
  if (m_lastFoot && m_lastFoot->first == p) return uv = m_lastFoot->second, true;
  if (!m_patch.projectWithin(m_settings.maxDistance, p, uv.x, uv.y)) return false;
  m_lastFoot = {p, uv};
  return true;
}

// Whether coordinate c comes round to itself at uv. So it may, all along or at one point, also in a
// patch that is not marked as closed.
bool brep_resolve_seam::wrapsAt(int c, const Point2& uv) const {
  if (m_domains[c].isClosed()) return true;
  const auto at = [&](double value) {
    return c ? m_patch.evalPoint(uv.x, value) : m_patch.evalPoint(value, uv.y);
  };
  const Point low = at(m_domains[c].min());
  return distance(low, at(m_domains[c].max())) <= m_settings.tolerance &&
         distance(low, at(m_domains[c].mid())) > 10 * m_settings.tolerance;
}

// A foot near the seam is put on it: edges are not cut within the tolerance of their ends, and
// closing a gap moves those by half as much again.
void brep_resolve_seam::classifySeamPosition(seamPoint& point, const Point& p) const {
  for (int c : {0, 1}) {
    Point2 onSeam = point.uv;
    onSeam[c] = nearerDomainEnd(c, point.uv[c]);
    if (std::abs(point.uv[c] - onSeam[c]) > kNearSeam * m_domains[c].size()) continue;
    if (!wrapsAt(c, point.uv)) continue;
    const Point foot = m_patch.evalPoint(point.uv.x, point.uv.y);
    point.reach = 1.5 * m_settings.tolerance + distance(p, foot);
    if (distance(foot, m_patch.evalPoint(onSeam.x, onSeam.y)) <= point.reach)
      point.uv = onSeam, point.position[c] = seamPoint::seam;
    else if (m_domains[c].isClosed())
      point.position[c] = seamPoint::unsure;
  }
}

// The patch may have a corner at the point, or stand still there. So its own directions are taken a
// bit toward another point.
void brep_resolve_seam::classifyTangent(seamPoint& point, int i, double share,
                                        const Point2& toward) const {
  Point p;
  Vector su, sv;
  m_patch.eval(std::lerp(point.uv.x, toward.x, kAside), std::lerp(point.uv.y, toward.y, kAside), p,
               su, sv);
  point.direction[0] = point.direction[1] = seamPoint::unknown;
  krLinear::Vector2& t = point.tangent;
  const double at = parameterAt(*m_originals[i], std::clamp(share, kOffEnd, 1 - kOffEnd));
  const Vector derivative = m_originals[i]->evalTangent(at);
  if (nq_set_ssx_pdir(&derivative.x, &su.x, &sv.x, &t.x, &t.y) != 0) return;
  t.set(t.x * m_scales[0], t.y * m_scales[1]);
  if (!(t.length() > 0)) return;
  t /= t.length();
  for (int c : {0, 1}) {
    if (std::abs(t[1 - c]) > kAlongCosine)
      point.direction[c] = seamPoint::along;
    else
      point.direction[c] = t[c] < 0 ? seamPoint::decreasing : seamPoint::increasing;
  }
}

seamPoint brep_resolve_seam::projectSeamPoint(int i, double share) {
  seamPoint point;
  const Point p = m_inSpace[i]->evalPoint(parameterAt(*m_inSpace[i], share));
  point.badProjection = !findFoot(p, point.uv);
  if (point.badProjection) return point;
  classifySeamPosition(point, p);
  classifyTangent(point, i, share, {m_domains[0].mid(), m_domains[1].mid()});
  return point;
}

// A pole tells neither its free coordinate nor a direction: they are those with which the curve
// comes there.
seamPoint brep_resolve_seam::projectEnd(int i, bool isStart) {
  const auto inside = [&] { return projectSeamPoint(i, isStart ? kInside : 1 - kInside); };
  const Point p = isStart ? impl::startOf(*m_inSpace[i]) : impl::endOf(*m_inSpace[i]);
  const impl::pole* tip = nearestPole(m_poles, p, m_settings.tolerance / 100);
  seamPoint point = tip ? inside() : projectSeamPoint(i, isStart ? 0 : 1);
  if (point.badProjection) return ++m_failedProjections, point;

  if (tip) {
    // Where a ring touches its axis both of its tips are: the curve's own side counts.
    const auto gapTo = [&](const impl::pole& asked) {
      return std::abs(asked.value - point.uv[tip->coordinate]);
    };
    for (const impl::pole& other : m_poles)
      if (other.isSide && other.coordinate == tip->coordinate && gapTo(other) < gapTo(*tip) &&
          distance(other.position, p) <= m_settings.tolerance / 100)
        tip = &other;
    point.uv[tip->coordinate] = tip->value;
    point.position[tip->coordinate] = seamPoint::interior;
    point.singular[tip->coordinate] = true;
  } else if (point.position[0] == seamPoint::seam || point.position[1] == seamPoint::seam) {
    // The first guess is the side toward which the curve leaves.
    if (const seamPoint next = inside(); !next.badProjection) {
      Point2 toward = next.uv;
      for (int c : {0, 1})
        if (next.position[c] == seamPoint::seam && next.isAlong(c))
          toward[c] = m_domains[c].mid();
        else if (point.position[c] == seamPoint::seam)
          point.uv[c] = nearerDomainEnd(c, next.uv[c]);
      classifyTangent(point, i, isStart ? 0 : 1, toward);
      for (int c : {0, 1})
        if (point.direction[c] == seamPoint::unknown)
          point.direction[c] = next.direction[c], point.tangent = next.tangent;
    }
  }
  const bool nearSeam = point.isNearSeam(0) || point.isNearSeam(1);
  point.badProjection = nearSeam && point.direction[0] == seamPoint::unknown;
  for (int c : {0, 1}) point.resolved[c] = !point.badProjection && !point.isNearSeam(c);
  return point;
}

// Which way a speck runs is lost in the gaps that were closed, so no rule may ask it.
void brep_resolve_seam::markSpecks(int i) {
  seamPoint &start = m_curves[i].start, &end = m_curves[i].end;
  for (int c : {0, 1}) {
    if (start.position[c] != seamPoint::seam || end.position[c] != seamPoint::seam) continue;
    if (impl::diagonalOf(m_inSpace[i]->getSpline()) > 2 * (start.reach + end.reach)) return;
    for (seamPoint* p : {&start, &end}) p->onSpeck[c] = p->resolved[c] = true;
  }
}

// Specks stay on the side of the seam on which the loop came to them.
void brep_resolve_seam::attachSpecks(int c) {
  const auto isSpeck = [c](const curve_points& points) { return points.start.onSpeck[c]; };
  const int count = int(m_curves.size());
  const int first = int(std::ranges::find_if_not(m_curves, isSpeck) - m_curves.begin());
  for (int k = 1; k <= count; ++k) {
    const int i = (first + k) % count;
    if (isSpeck(m_curves[i]))
      m_curves[i].start.uv[c] = m_curves[i].end.uv[c] = nearerDomainEnd(c, endBefore(i).uv[c]);
  }
}

void brep_resolve_seam::initMiddle(int i, const double* patchLengths) {
  auto& [start, middle, end, shortIsoCurve] = m_curves[i];
  middle = projectSeamPoint(i, 0.5);
  if (middle.badProjection) ++m_failedProjections;
  for (int c : {0, 1}) {
    const int running = 1 - c;
    const bool isIso = (start.isAlong(c) && middle.isAlong(c)) || end.isAlong(c);
    if (!isIso || start.isAlong(running) || start.direction[running] != middle.direction[running] ||
        start.direction[running] != end.direction[running])
      continue;
    const double most = kNearSeam * patchLengths[running];
    if (impl::diagonalOf(m_inSpace[i]->getSpline()) > 2 * most) return;  // long beyond doubt
    int status = 0;
    const krNQ::OwnedSpline spline(m_inSpace[i]->getSpline().toNQ());
    shortIsoCurve = nq_len_bs(spline, 0.01 * most, &status) < most;
    return;
  }
}

// What most rules end with: the point goes to the other side of the seam, or it stays for good.
bool brep_resolve_seam::changeSideIf(const open_end& at, bool change) const {
  seamPoint::place& position = at.point.position[at.c];
  if (change) {
    at.point.uv[at.c] = fartherDomainEnd(at.c, at.point.uv[at.c]);
    position = seamPoint::seam;
  } else if (position == seamPoint::unsure) {
    position = seamPoint::interior;
  }
  return true;
}

// For a curve that runs across: the side from which it enters the domain, or at which it leaves.
double brep_resolve_seam::seamSideFromTangent(const open_end& at) const {
  const bool low = at.isStart == (at.point.tangent[at.c] > 0);
  return low ? m_domains[at.c].min() : m_domains[at.c].max();
}

bool brep_resolve_seam::tangentRule(const open_end& at) {
  const int c = at.c;
  if (at.point.position[c] != seamPoint::seam || at.point.isAlong(c)) return false;
  const double farther = fartherDomainEnd(c, at.point.uv[c]);
  const bool wouldStretch = m_curves[at.curve].shortIsoCurve &&
                            std::abs(farther - at.other.uv[c]) > m_domains[c].size() / 2;
  return changeSideIf(at, seamSideFromTangent(at) == farther && !wouldStretch);
}

bool brep_resolve_seam::neighbourRule(const open_end& at) {
  const int c = at.c, across = 1 - c;
  if (at.neighbour.onSpeck[c]) return false;
  if (!at.neighbour.resolved[c] || at.point.singular[across] || at.neighbour.singular[across])
    return false;
  const bool turnsBack = at.point.isAlong(c) && at.neighbour.isAlong(c) &&
                         at.point.tangent[across] * at.neighbour.tangent[across] < 0;
  if (turnsBack) return false;
  at.point.uv[c] = at.neighbour.uv[c];
  at.point.position[c] = at.neighbour.position[c];
  return true;
}

bool brep_resolve_seam::alongSeamCopyRule(const open_end& at) {
  const int c = at.c;
  const auto followsSeam = [c](const seamPoint& p) {
    return p.position[c] == seamPoint::seam && p.isAlong(c);
  };
  if (!at.other.resolved[c] || !followsSeam(at.point) || !followsSeam(at.other) ||
      !at.middle.isNearSeam(c) || !at.middle.isAlong(c))
    return false;
  at.point.uv[c] = at.other.uv[c];
  return true;
}

bool brep_resolve_seam::alongSeamNearestRule(const open_end& at) {
  const int c = at.c;
  if (!at.other.resolved[c] || !at.middle.isNearSeam(c) || !at.point.isAlong(c) ||
      !at.middle.isAlong(c) || !at.other.isAlong(c))
    return false;
  const double x = at.point.uv[c];
  return changeSideIf(at, isNearer(at.other.uv[c], fartherDomainEnd(c, x), x));
}

bool brep_resolve_seam::unsureMiddleRule(const open_end& at) {
  const int c = at.c;
  const seamPoint::heading direction = at.point.direction[c];
  if (!at.other.resolved[c] || at.point.position[c] != seamPoint::unsure || at.point.isAlong(c) ||
      at.middle.direction[c] != direction || at.other.direction[c] != direction)
    return false;
  const double x = at.point.uv[c], farther = fartherDomainEnd(c, x);
  return changeSideIf(at,
                      isNearer(at.middle.uv[c], farther, x) && seamSideFromTangent(at) == farther);
}

bool brep_resolve_seam::poleMiddleRule(const open_end& at) {
  const int c = at.c;
  if (!at.point.singular[1 - c] || at.middle.isAlong(c)) return false;
  const bool shouldBeBelow = at.isStart == (at.middle.tangent[c] > 0);
  const double above = at.point.uv[c] - at.middle.uv[c];
  return changeSideIf(at, shouldBeBelow ? above > 0 : above < 0);
}

// The coordinate of a point between the middle and this end that lies clearly toward one side.
double brep_resolve_seam::marchTowardEnd(const open_end& at) {
  constexpr int kMostSteps = 10;
  const parametric_domain& domain = m_domains[at.c];
  double probe = at.middle.uv[at.c], fromEnd = 0.5;
  for (int step = 0; std::abs(probe - domain.mid()) <= domain.size() / 4; ++step) {
    if (step == kMostSteps) return at.middle.uv[at.c];
    fromEnd /= 2;
    probe = projectSeamPoint(at.curve, at.isStart ? fromEnd : 1 - fromEnd).uv[at.c];
  }
  return probe;
}

bool brep_resolve_seam::marchRule(const open_end& at) {
  const int c = at.c;
  if (!at.point.isAlong(c) || (at.middle.isAlong(c) && at.middle.position[c] == seamPoint::seam))
    return false;
  const double x = at.point.uv[c];
  return changeSideIf(at, isNearer(marchTowardEnd(at), fartherDomainEnd(c, x), x));
}

bool brep_resolve_seam::runsAlongSeam(int i, int c) const {
  const curve_points& points = m_curves[i];
  return points.start.position[c] == seamPoint::seam && points.end.position[c] == seamPoint::seam &&
         points.start.isAlong(c) && points.middle.isAlong(c) && points.end.isAlong(c);
}

// Counter-clockwise around the domain: up at the greatest u, and to the right at the least v.
void brep_resolve_seam::applyTravelSide(int i, int c) {
  curve_points& points = m_curves[i];
  const bool greatest = (points.middle.tangent[1 - c] > 0) == (c == 0);
  points.start.uv[c] = points.end.uv[c] = greatest ? m_domains[c].max() : m_domains[c].min();
}

bool brep_resolve_seam::alongSeamTravelRule(const open_end& at) {
  if (at.other.isDone() || at.other.badProjection || !runsAlongSeam(at.curve, at.c)) return false;
  applyTravelSide(at.curve, at.c);
  m_curves[at.curve].start.resolved[at.c] = m_curves[at.curve].end.resolved[at.c] = true;
  return true;
}

bool brep_resolve_seam::poleNeighbourRule(const open_end& at) {
  const int c = at.c;
  if (!at.neighbour.resolved[c] || !at.point.singular[1 - c] || !at.neighbour.singular[1 - c] ||
      at.neighbour.position[c] != seamPoint::seam)
    return false;
  const double x = at.point.uv[c];
  return changeSideIf(at, isNearer(at.neighbour.uv[c], fartherDomainEnd(c, x), x));
}

// The last resort: the unsure point that is farthest from the seam stays where it is.
bool brep_resolve_seam::farthestUnsureRule() {
  const auto isUnsure = [](const seamPoint& p, int c) {
    return p.isOpen(c) && p.position[c] == seamPoint::unsure;
  };
  seamPoint* farthest = nullptr;
  double best = 0;
  for (curve_points& points : m_curves)
    for (seamPoint* p : {&points.start, &points.end}) {
      double score = 0;
      for (int c : {0, 1})
        if (isUnsure(*p, c)) score += std::abs(p->uv[c] - nearerDomainEnd(c, p->uv[c]));
      if (score > best) best = score, farthest = p;
    }
  if (!farthest) return false;
  for (int c : {0, 1})
    if (isUnsure(*farthest, c))
      farthest->position[c] = seamPoint::interior, farthest->resolved[c] = true;
  return true;
}

bool brep_resolve_seam::hasOpenEnd() const {
  return std::ranges::any_of(m_curves, [](const curve_points& p) {
    return p.start.isOpen(0) || p.start.isOpen(1) || p.end.isOpen(0) || p.end.isOpen(1);
  });
}

// Applies a rule to one curve after the other, up to the first of which it settles something.
bool brep_resolve_seam::apply(rule tried) {
  for (int i = 0; i < int(m_curves.size()); ++i) {
    curve_points& points = m_curves[i];
    bool progress = false;
    for (bool isStart : {true, false})
      for (int c : {0, 1}) {
        seamPoint& point = isStart ? points.start : points.end;
        if (point.isOpen(c) && (this->*tried)({i, c, isStart, point, points.middle,
                                               isStart ? points.end : points.start,
                                               isStart ? endBefore(i) : startBehind(i)}))
          progress = point.resolved[c] = true;
      }
    if (progress) return reconcileJunctions(i), true;
  }
  return false;
}

bool brep_resolve_seam::iterate() {
  using self = brep_resolve_seam;
  for (rule tried : {&self::tangentRule, &self::neighbourRule, &self::alongSeamCopyRule,
                     &self::alongSeamNearestRule, &self::unsureMiddleRule, &self::poleMiddleRule,
                     &self::marchRule, &self::alongSeamTravelRule, &self::poleNeighbourRule})
    if (apply(tried)) return true;
  return farthestUnsureRule();
}

// Two settled ends that meet get the same coordinate, unless both are at the seam or a pole.
void brep_resolve_seam::reconcileJunction(int c, seamPoint& end, seamPoint& start) const {
  for (const seamPoint* p : {&end, &start})
    if (!p->resolved[c] || p->singular[0] || p->singular[1] || p->junctionDone[c]) return;
  for (seamPoint* p : {&end, &start}) {
    p->junctionDone[c] = true;
    if (p->position[c] == seamPoint::seam) p->uv[c] = nearerDomainEnd(c, p->uv[c]);
  }
  if (end.isNearSeam(c) && start.isNearSeam(c)) return;
  if (!end.isNearSeam(c) && !start.isNearSeam(c)) {
    end.uv[c] = start.uv[c] = (end.uv[c] + start.uv[c]) / 2;
    return;
  }
  const bool startLeads = start.position[c] == seamPoint::seam;
  seamPoint& follower = startLeads ? end : start;
  follower.uv[c] = (startLeads ? start : end).uv[c];
  follower.position[c] = seamPoint::seam;
}

void brep_resolve_seam::reconcileJunctions(int i) {
  for (int c : {0, 1}) reconcileJunction(c, endBefore(i), m_curves[i].start);
  for (int c : {0, 1}) reconcileJunction(c, m_curves[i].end, startBehind(i));
}

// Between two curves that follow the seam too, takes the side of the one that goes the same way.
bool brep_resolve_seam::applyNeighbourSide(int i, int c) {
  curve_points& points = m_curves[i];
  const seamPoint &before = endBefore(i), &behind = startBehind(i);
  const auto sameWay = [c](const seamPoint& a, const seamPoint& b) {
    return (a.tangent[1 - c] > 0) == (b.tangent[1 - c] > 0);
  };
  const bool continuesBefore = sameWay(before, points.start);
  if (!before.isAlong(c) || !behind.isAlong(c) || continuesBefore == sameWay(points.end, behind))
    return false;
  points.start.uv[c] = points.end.uv[c] = (continuesBefore ? before : behind).uv[c];
  return true;
}

// A curve on the seam may have got its ends from neighbours on different sides. It also belongs on
// the other side than both if the face lies there, as beside a hole that touches the seam.
void brep_resolve_seam::finishAlongSeamCurve(int i, int c) {
  if (!runsAlongSeam(i, c) || m_curves[i].middle.position[c] != seamPoint::seam) return;
  if (m_settings.trustDirection) return applyTravelSide(i, c);
  const seamPoint &before = endBefore(i), &behind = startBehind(i);
  if (before.position[c] != seamPoint::seam || behind.position[c] != seamPoint::seam ||
      nearerDomainEnd(c, before.uv[c]) == nearerDomainEnd(c, behind.uv[c]))
    return;
  if (!applyNeighbourSide(i, c)) applyTravelSide(i, c);
}

void brep_resolve_seam::settleOpenEnds() {
  const int count = int(m_curves.size());
  double patchLengths[2];
  krNQ::findApproximateSurfaceUVLength(m_patch.getSurface(), patchLengths[0], patchLengths[1]);
  for (int i = 0; i < count; ++i)
    if (!m_curves[i].start.isDone() || !m_curves[i].end.isDone()) initMiddle(i, patchLengths);
  while (m_failedProjections == 0 && hasOpenEnd())
    if (!iterate()) m_failedProjections = 1;
  for (int i = 0; i < count; ++i)
    for (int c : {0, 1}) finishAlongSeamCurve(i, c);
}

bool brep_resolve_seam::resolve() {
  const int count = int(m_curves.size());
  for (int i = 0; i < count; ++i) {
    m_curves[i].start = projectEnd(i, true);
    m_curves[i].end = projectEnd(i, false);
    markSpecks(i);
  }
  for (int i = 0; i < count; ++i) reconcileJunctions(i);
  if (m_failedProjections == 0 && hasOpenEnd()) settleOpenEnds();
  for (int c : {0, 1}) attachSpecks(c);
  return m_failedProjections == 0;
}

}  // namespace krModelDefn
