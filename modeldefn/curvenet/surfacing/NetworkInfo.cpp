/*
 * Turns loose segments between vertices into the ordered sides of a face, and cuts them where a
 * face is split. MakeG1Edges chains the segments into a loop, finds each one's spline and the
 * corners between them, and groups the segments from corner to corner. Corners are indices into
 * the ordered list, so a change of that list has to move them too. Segments may run against their
 * splines, and RevSpline records which do.
 */
#include "modeldefn/curvenet/surfacing/NetworkInfo.h"

#include <deque>

#include "modeldefn/curvenet/surfacing/SplineTools.h"

namespace krModeling {

using namespace nqv;
using namespace surfacing;

namespace {

// The parameter at which a segment begins (0) or ends (1).
double endParameter(const CNetSegmentInfo& segment, int end) {
  // For a reversed segment the ends trade places: its end 1 is at 1 - 1 = 0 of the spline's
  // domain.
  return domainOf(segment.Spline()).at(segment.RevSpline() ? 1 - end : end);
}

// The point there and the unit direction of travel.
CurvePoint travelAt(const CNetSegmentInfo& segment, int end) {
  const auto [point, derivative] = evaluate(segment.Spline(), endParameter(segment, end));
  return {point, unit(segment.RevSpline() ? -derivative : derivative)};
}

// The sine of the angle at a joint; infinite where the curves turn back or don't meet.
double turnAt(const CNetSegmentInfo& in, const CNetSegmentInfo& out, double dist) {
  if (!in.Spline() || !out.Spline()) return HUGE_VAL;
  const CurvePoint a = travelAt(in, 1), b = travelAt(out, 0);
  // The sine alone can't tell a turn of 10 degrees from one of 170, so the sign of the product has
  // to.
  const bool runsOn = (a.point - b.point).length() <= dist && a.derivative * b.derivative > 0;
  return runsOn ? sineBetween(a.derivative, b.derivative) : HUGE_VAL;
}

}  // namespace

void CNetVertexInfo::AddSpline(nq_spline* spline) {
  if (std::ranges::find(m_splines, spline) == m_splines.end()) m_splines.append(spline);
}

void CNetVertexInfo::ReplaceSpline(nq_spline* old, nq_spline* replacement) {
  std::ranges::replace(m_splines, old, replacement);
}

// Empty when no tangent makes at least 5 degrees with the first, or when a later one leaves the
// plane. The sign of the normal depends on the order of the splines.
std::optional<Vec> CNetVertexInfo::CalculateNormal() const {
  constexpr double kLeastSine = 0.087;      // 5 degrees between tangents that span a plane
  constexpr double kOutOfPlane = 0.001745;  // 0.1 degree
  std::optional<Vec> first, normal;
  for (const nq_spline* spline : m_splines) {
    const Interval domain = domainOf(spline);
    const CurvePoint start = evaluate(spline, domain.t0), end = evaluate(spline, domain.t1);
    // A spline can start or end at the vertex; the nearer end decides.
    const bool atStart = (start.point - m_position).length2() < (end.point - m_position).length2();
    const Vec tangent = unit(atStart ? start.derivative : end.derivative);
    if (!first) {
      first = tangent;
    } else if (!normal) {
      if (const Vec n = cross(*first, tangent); n.length() > kLeastSine) normal = unit(n);
    } else if (std::abs(tangent * *normal) > kOutOfPlane) {
      return {};
    }
  }
  return normal;
}

// Keeps the present spline if both vertices still list it, and otherwise takes the first in V1's
// list that V2 has too. Without one, the segment stays as it is.
void CNetSegmentInfo::FindConnectingSpline() {
  const kr::vector<nq_spline*>&atV1 = m_v1->SplineList(), &atV2 = m_v2->SplineList();
  if (!std::ranges::count(atV1, m_spline) || !std::ranges::count(atV2, m_spline)) {
    const auto common = std::ranges::find_first_of(atV1, atV2);
    if (common == atV1.end()) return;
    m_spline = *common;
  }
  const Vec start = pointAt(m_spline, domainOf(m_spline).t0);
  m_revSpline = (start - m_v1->Position()).length2() > (start - m_v2->Position()).length2();
}

CNetFaceInfo::CNetFaceInfo(const CNetSegmentInfoList& segments, double distTol, double angTol) {
  for (const CNetSegmentInfo* segment : segments) AddSegment(*segment);
  MakeG1Edges(distTol, angTol);
}

CNetSegmentInfo* CNetFaceInfo::keep(const CNetSegmentInfo& segment) {
  // Faces and sides hold bare pointers, which stay valid while m_kept grows because each segment
  // is allocated on its own. Replaced segments are kept too.
  return m_kept.emplace_back(std::make_shared<CNetSegmentInfo>(segment)).get();
}

CNetSegmentInfo* CNetFaceInfo::AddSegment(const CNetSegmentInfo& segment) {
  m_segments.append(keep(segment));
  return m_segments.back();
}

void CNetFaceInfo::MakeG1Edges(double dist, double ang) {
  OrderSegments();
  FindG1Breaks(dist, ang);
  CreateEdges();
}

// Grows a chain at both ends in one pass, turning segments to run with it. From AB, CA, BC the
// second goes in front and the third behind: CA, AB, BC. A segment that fits neither end stops the
// work with the list's order unchanged.
void CNetFaceInfo::OrderSegments() {
  for (CNetSegmentInfo* segment : m_segments) segment->Used(false);
  std::deque<CNetSegmentInfo*> chain;
  for (CNetSegmentInfo* segment : m_segments) {
    const CNetVertexInfo* tail = chain.empty() ? segment->V1() : chain.back()->V2();
    if (segment->V1() == tail || segment->V2() == tail) {
      if (segment->V1() != tail) segment->SwapVertices();
      chain.push_back(segment);
    } else {
      const CNetVertexInfo* head = chain.front()->V1();
      if (segment->V1() != head && segment->V2() != head) return;
      if (segment->V2() != head) segment->SwapVertices();
      chain.push_front(segment);
    }
    segment->Used(true);
  }
  std::ranges::copy(chain, m_segments.begin());
}

int CNetFaceInfo::FindG1Breaks(double dist, double ang) {
  const size_t leastCorners = Quadrified() ? 4 : 0;
  for (CNetSegmentInfo* segment : m_segments) segment->FindConnectingSpline();
  const int count = Segments();
  std::vector<double> turns;
  m_breaks.clear();
  for (int i = 0; i < count; ++i) {
    turns.push_back(turnAt(*Segment((i + count - 1) % count), *Segment(i), dist));
    // The negated test makes a NaN a corner too. `turns[i]` is the joint before segment i, and
    // `ang` is compared with a sine.
    if (!(turns[i] <= ang)) m_breaks.push_back(i);
  }
  // Corners go one by one, flattest first, so a quadrified face that has five, two of them flat,
  // loses only the flatter one and keeps four.
  while (m_breaks.size() > leastCorners) {
    const auto flattest = std::ranges::min_element(m_breaks, {}, [&](int i) { return turns[i]; });
    if (!(turns[*flattest] < kSideCorner)) break;
    m_breaks.erase(flattest);
  }
  return int(m_breaks.size());
}

void CNetFaceInfo::CreateEdges() {
  m_sides.assign(m_breaks.size(), {});
  for (size_t j = 0; j < m_breaks.size(); ++j)
    for (int i = m_breaks[j]; i != m_breaks[(j + 1) % m_breaks.size()]; i = (i + 1) % Segments())
      m_sides[j].append(Segment(i));
}

std::optional<CNetFaceInfo::SidePoint> CNetFaceInfo::FindSegmentAtDistance(
    const CNetSegmentInfoList& side, double fraction) {
  constexpr double kSnap = 0.05;  // nearer to a joint, a cut would leave a sliver
  double total = 0;
  for (const CNetSegmentInfo* segment : side) total += lengthOf(segment->Spline());

  double before = 0;
  for (CNetSegmentInfo* segment : side) {
    const nq_spline* spline = segment->Spline();
    const double length = lengthOf(spline), into = fraction * total - before;
    before += length;
    // A place right on a joint falls to the next segment, and a fraction of 1 finds none.
    if (!(before > fraction * total)) continue;

    SidePoint found{segment, 0, {}, nullptr};
    // With lengths 4 and 6 the snap distance is 0.5. A fraction of 0.5 lies 1 into the second
    // segment and gets a cut; 0.43 lies 0.3 into it and takes the vertex at its start.
    if (into < kSnap * total || into > length - kSnap * total) {
      const bool atEnd = !(into < kSnap * total);
      found.param = endParameter(*segment, atEnd);
      found.vertex = atEnd ? segment->V2() : segment->V1();
    } else {
      nq_crvp_fs_bs(spline, segment->RevSpline() ? length - into : into, 0, nullptr, &found.param);
    }
    found.point = pointAt(spline, found.param);
    return found;
  }
  return {};
}

nq_spline* CNetFaceInfo::MakeEdgeSpline(const CNetSegmentInfoList& side) {
  std::vector<OwnedSpline> pieces;
  for (const CNetSegmentInfo* segment : side) {
    if (!segment->Spline()) return nullptr;
    // Each piece gets its own length as its domain, so the parameter runs at a similar speed on
    // both sides of a joint.
    pieces.push_back(
        copyOnto(segment->Spline(), {0, lengthOf(segment->Spline())}, segment->RevSpline()));
  }
  return joinSplines(std::move(pieces)).release();
}

void CNetFaceInfo::ReplaceSegment(const Cut& cut) {
  const auto found = std::ranges::find_if(m_segments, [&](const CNetSegmentInfo* s) {
    // Neighbouring faces can run along the same curve in opposite directions, so both orders of
    // the vertices match.
    return s->Spline() == cut.whole &&
           ((s->V1() == cut.a && s->V2() == cut.b) || (s->V1() == cut.b && s->V2() == cut.a));
  });
  if (found == m_segments.end()) return;
  const CNetSegmentInfo* old = *found;
  const bool startsAtA = old->V1() == cut.a;
  CNetSegmentInfo *first = keep(*old), *second = keep(*old);
  first->V2(cut.mid);
  first->Spline(startsAtA ? cut.splineA : cut.splineB);
  second->V1(cut.mid);
  second->Spline(startsAtA ? cut.splineB : cut.splineA);

  // With corners 0, 2 and 4, cutting segment 2 gives 0, 2 and 5: the first half keeps the old
  // place. This has to come before the insertion, which invalidates `found`.
  for (int& start : m_breaks) start += start > found - m_segments.begin();
  const auto replaceIn = [&](CNetSegmentInfoList& list) {
    const auto place = std::ranges::find(list, old);
    if (place == list.end()) return;
    *place = second;
    list.insert(place, first);
  };
  replaceIn(m_segments);
  std::ranges::for_each(m_sides, replaceIn);
}

}  // namespace krModeling
