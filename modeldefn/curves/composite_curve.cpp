/*
 * Evaluates, projects onto and fits a chain of segments by walking them in order and adding up
 * their lengths; start parameters are not stored. An evaluation first brings t into one period of
 * a closed chain, then finds the segment and hands it the rest of t. A fit turns each segment into
 * one spline and lines these up. The repairs belong in the order orientation, then transition,
 * since turning a segment changes which ends meet.
 */
#include "modeldefn/curves/composite_curve.h"

#include "krLinear/operations.h"
#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/pcurve.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;

namespace {

struct ends {
  explicit ends(const composite_curve_segment& segment)
      : start(segment.eval(0)), end(segment.eval(segment.getParametricLength())) {}

  // Ends that coincide don't tell which way the segment should run.
  bool coincide() const { return equivalent(start, end, 1e-12); }
  double distance2To(const Point& p) const {
    return std::min(distance2(p, start), distance2(p, end));
  }

  Point start, end;
};

}  // namespace

composite_curve::composite_curve(const kr::vector<kr::Reference<composite_curve_segment>>& segments,
                                 logical selfIntersect)
    : m_selfIntersect(selfIntersect) {
  m_segments.reserve(segments.size());
  for (const auto& segment : segments)
    if (segment) m_segments.append(*this, segment);
}

void composite_curve::insertSegment(int i, const kr::Reference<composite_curve_segment>& segment) {
  KR_CHECK(0 <= i && i <= getNumSegments());
  if (!segment) return;
  m_segments.append(*this, segment);
  // Brings the new last segment to i and moves the others up: c put at 1 into a, b goes from a, b,
  // c to a, c, b.
  std::rotate(m_segments.begin() + i, m_segments.end() - 1, m_segments.end());
  sendChange(value_changed);
}

void composite_curve::replaceSegment(int i, const kr::Reference<composite_curve_segment>& segment) {
  if (segment) m_segments[i].replace(*this, segment);
}

void composite_curve::eraseSegment(int i) {
  m_segments.erase(i);
  sendChange(value_changed);
}

bool composite_curve::isDomainClosed() const {
  return !m_segments.isEmpty() &&
         getSegment(getNumSegments() - 1)->getTransitionCode() != Discontinuous;
}

void composite_curve::getDomain(parametric_domain& domain) const {
  double length = 0;
  for (const auto& segment : m_segments) length += segment->getParametricLength();
  domain.set(0, length, isDomainClosed());
}

// With lengths 2 and 3, t = 2 gives segment 0 and local 2, as a joint belongs to the earlier
// segment. t = 6 gives segment 1 and local 4, past its end, which the segment clamps.
int composite_curve::findSegment(double t, double& local) const {
  local = t;
  double start = 0;
  for (int i = 0; i < getNumSegments(); ++i) {
    local = t - start;
    start += m_segments[i]->getParametricLength();
    if (t <= start) return i;
  }
  return getNumSegments() - 1;
}

// A closed curve repeats itself, for trims that pass its seam.
const composite_curve_segment* composite_curve::segmentAt(double t, double& local) const {
  if (isDomainClosed()) {
    const double period = getParametricLength();
    const double rounding = 1e-9 * period;  // an end stays that end
    // With period 5, 7 becomes 2 and -1 becomes 4, as floor rounds down. Exactly 5 stays 5;
    // otherwise the end would be read from the first segment.
    if (period > 0 && (t < -rounding || t > period + rounding))
      t -= period * std::floor(t / period);
  }
  const int i = findSegment(t, local);
  return i < 0 ? nullptr : getSegment(i);
}

void composite_curve::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  // The first t goes by value, the second by reference, so from here on t is the segment's own
  // parameter.
  if (const auto* segment = segmentAt(t, t))
    segment->eval(t, p, d1, d2);
  else
    p = {}, d1 = d2 = {};
}

void composite_curve::eval(double t, Point& p, Vector& d1) const {
  if (const auto* segment = segmentAt(t, t))
    segment->eval(t, p, d1);
  else
    p = {}, d1 = {};
}

void composite_curve::eval(double t, Point& p) const {
  const auto* segment = segmentAt(t, t);
  p = segment ? segment->eval(t) : Point();
}

double composite_curve::project(const Point& p) const {
  double best = 0, nearest = HUGE_VAL, start = 0;
  for (const auto& segment : m_segments) {
    const double local = segment->project(p), d2 = distance2(p, segment->eval(local));
    // An exact tie keeps the earlier segment, so a joint is given as the end of the segment before
    // it.
    if (d2 < nearest) nearest = d2, best = start + local;
    start += segment->getParametricLength();
  }
  return best;
}

bool composite_curve::fitCurve(curve_fitter& fitter) const {
  curve_fitter chain(fitter);
  double start = 0;
  for (const auto& segment : m_segments) {
    const double length = segment->getParametricLength();
    if (length == 0) continue;
    curve_fitter link(fitter);
    if (length < 0 || !segment->fitCurve(link)) return false;
    const kr::Reference<b_spline_curve> piece = link.getSingleCurve();
    if (!piece) return false;
    // The fitted piece has parameters of its own. Lengths 4 and 5 put the pieces on [0, 4] and [4,
    // 9].
    reparameterise(piece.get(), start, start + length);
    chain.addSpline(piece, link.isExact());
    start += length;
  }
  if (chain.getNumCurves() == 0) return false;
  if (!chain.isSingleCurve()) {
    krOS::AppOutput::getInstance().error(
        1,
        "Warning: composite_curve containing %d segments is out of tolerance.\n"
        "   Forcing together to make a single curve.\n",
        getNumSegments());
    chain.makeSingleCurve();
  }
  // Only here are splines added to `fitter`, so a segment that fails midway leaves no half chain
  // in it.
  fitter.addSpline(chain);
  return true;
}

int composite_curve::fixTransitionCode(double tolerance) {
  const int count = getNumSegments();
  if (count < 2) return 0;
  for (int i = 0; i < count; ++i) {
    // The modulo adds the closing joint: with 3 segments the pairs are 0-1, 1-2 and 2-0. A gap at
    // any of them marks the last segment, the only one isDomainClosed looks at.
    if (equivalent(ends(*m_segments[i]).end, m_segments[(i + 1) % count]->eval(0), tolerance))
      continue;
    m_segments[count - 1]->setTransitionCode(Discontinuous);
    return 1;
  }
  return 0;
}

void composite_curve::flipSegment(int i) {
  m_segments[i]->setSameSense(!m_segments[i]->getSameSense());
  krOS::AppOutput::getInstance().info(
      "Warning: Composite curve: 0x%p (#%d) fixing orientation in segment %d\n", this, getStepID(),
      i);
}

// The first segment is set by which of its ends is nearer to the second; each later one then
// follows the end of its predecessor. So 4 to 0 followed by 7 to 4 becomes 0 to 4, 4 to 7, and
// gives 2.
int composite_curve::fixOrientationProblems() {
  const int count = getNumSegments();
  if (count < 2) return 0;
  int flipped = 0;
  // Of a closed pair both ends of the first touch the second.
  const ends first(*m_segments[0]), second(*m_segments[1]);
  if (!(count == 2 && isClosed()) && !first.coincide() &&
      second.distance2To(first.start) < second.distance2To(first.end)) {
    flipSegment(0);
    ++flipped;
  }
  for (int i = 1; i < count; ++i) {
    // Read anew, as the segment before may just have been turned.
    const Point joint = ends(*m_segments[i - 1]).end;
    const ends next(*m_segments[i]);
    if (next.coincide() || distance2(joint, next.end) >= distance2(joint, next.start)) continue;
    flipSegment(i);
    ++flipped;
  }
  return flipped;
}

bool composite_curve::dump(dump_file& file, int level, const char* name) const {
  if (!bounded_curve::dump(file, level, name)) return false;
  file.printf("%s  self intersects = %s\n", file.spaces(level + 1),
              file.dump_logical(m_selfIntersect));
  file.printf("%s  There are %d curve segments:\n", file.spaces(level + 1), getNumSegments());
  for (const auto& segment : m_segments) file.dumpPart(segment.get(), level + 2);
  return true;
}

void composite_curve::traverse_internal(traversal_base& traversal) {
  for (const auto& segment : m_segments) traversal.traverse(segment.get());
}

// Only the first segment is asked, through any depth of nested chains. An empty chain ends in
// null, since dynamic_cast of a null pointer gives null.
surface* composite_curve_on_surface::getSurface() const {
  const curve* first = getNumSegments() ? getSegment(0)->getParentCurve() : nullptr;
  if (const auto* onSurface = dynamic_cast<const bounded_pcurve*>(first))
    return onSurface->getBasisSurface();
  const auto* nested = dynamic_cast<const composite_curve_on_surface*>(first);
  return nested ? nested->getSurface() : nullptr;
}

}  // namespace krModelDefn
