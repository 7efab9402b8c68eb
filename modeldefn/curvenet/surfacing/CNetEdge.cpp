/*
 * Evaluates, bends, orders and reverses the chain of curve segments that forms one side of a face.
 * The position of a segment along the side is held only in the domain of its spline, so lookups by
 * parameter depend on domains that follow each other from 0 to 1. Reparameterise01 sets them up,
 * and whatever reorders or turns segments has to end with it. Chains are put in order on a plan of
 * copied end points first, and segments change only once the whole plan has worked out.
 */
#include "modeldefn/curvenet/surfacing/CNetEdge.h"

#include <numeric>

#include "modeldefn/curvenet/surfacing/CNetFace.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

namespace krModeling {

using namespace nqv;
using namespace surfacing;

namespace {

bool meet(const Vec& a, const Vec& b) { return (a - b).length() < CNetFace::smTolEd; }

// The fraction of a segment over which a second derivative of this length is taken out. The 100
// lets the control point that does it move by five times `size`.
double bendSupport(double secondDerivative, double size) {
  // The control point moves by support * support / 20 times the derivative. With a derivative of
  // 400 * size, support is 0.5 and the move 0.25 / 20 * 400 = 5 times size. A zero derivative
  // gives infinity, which ends up as 1 below.
  const double support = std::sqrt(100 * size / secondDerivative);
  // The lower bound keeps the knot off the end of the curve. Where it applies, the move exceeds
  // five times size.
  return support < 0.95 ? std::max(support, 0.05) : 1;
}

// A segment in a chain that is being planned.
struct Link {
  CNetNetworkSegment* segment;
  Vec start, end;
  bool reversed = false;

  bool touches(const Vec& point) const { return meet(start, point) || meet(end, point); }
  bool touches(const Link& other) const { return touches(other.start) || touches(other.end); }
  void reverse() {
    std::swap(start, end);
    reversed = !reversed;
  }
};

// Brings links that touch next to each other.
bool sortLinks(std::vector<Link>& links) {
  const auto isApart = [](const Link& a, const Link& b) { return !a.touches(b); };
  if (std::ranges::adjacent_find(links, isApart) == links.end()) return true;
  const auto neighbourOf = [](const Link& link) {
    return [&link](const Link& other) { return &other != &link && other.touches(link); };
  };
  const auto first = std::ranges::find_if(links, [&](const Link& link) {
    return std::ranges::count_if(links, neighbourOf(link)) == 1;
  });
  // A closed ring has no link with just one neighbour, so it cannot be sorted from here.
  if (first == links.end()) return false;
  std::iter_swap(links.begin(), first);
  for (auto place = links.begin() + 1; place != links.end(); ++place) {
    // The search starts at place, so links that already have their position are not taken again.
    const auto next = std::find_if(place, links.end(), neighbourOf(place[-1]));
    if (next == links.end()) return false;
    std::iter_swap(place, next);
  }
  return true;
}

// Needs at least two links, already sorted. With ends 1-0, 1-2, 3-2 the first is turned to 0-1,
// the second stays and the third becomes 2-3.
bool turnLinks(std::vector<Link>& links) {
  if (!links[1].touches(links[0].end)) links[0].reverse();
  for (size_t i = 1; i < links.size(); ++i) {
    if (!meet(links[i - 1].end, links[i].start)) links[i].reverse();
    if (!meet(links[i - 1].end, links[i].start)) return false;
  }
  return true;
}

}  // namespace

CNetFace* CNetEdgeSegment::TwinFace() const { return TwinEdge() ? TwinEdge()->Owner() : nullptr; }

double CNetNetworkSegment::Parameter(CNetEnd end) const { return domainOf(m_spline).at(int(end)); }

CNetCurvePoint CNetNetworkSegment::Eval(double t) const {
  double d[3][3] = {};
  nq_eval1_2(t, m_spline, d[0], d[1], d[2]);
  return {Vec(d[0]), Vec(d[1]), Vec(d[2])};
}

CNetCurvePoint CNetNetworkSegment::Eval(CNetEnd end) const {
  CNetCurvePoint result = Eval(Parameter(end));
  // The second derivative keeps its sign, because turning the parameter round negates it twice.
  if (end == CNetEnd::kEnd) result.first.reverse();
  return result;
}

void CNetNetworkSegment::ReverseFlow() { nq_bs_rev_dir(m_spline); }

CNetNetworkSegment::Meeting CNetNetworkSegment::CompareEndpoints(
    const CNetNetworkSegment* other) const {
  // The result is 1 + 2 * own + theirs, so this one's end on the other's start gives 3, kEndStart.
  for (CNetEnd own : kBothEnds)
    for (CNetEnd theirs : kBothEnds)
      if (meet(Eval(own).point, other->Eval(theirs).point))
        return Meeting(kStartStart + 2 * int(own) + int(theirs));
  return kApart;
}

// Adds a quintic of which only the third control point from that end is not zero.
void CNetNetworkSegment::AdjustSegmentEnd(CNetEnd end, Flattening mode, double size,
                                          const Vec& direction) {
  const double length = domainOf(m_spline).length();
  // The correction is built on [0, 1], so the derivative is rescaled from the segment's domain to
  // that length.
  Vec unwanted = length * length * Eval(end).second;
  if (mode != kWholly) unwanted = (unwanted * direction) * direction;

  const double support = bendSupport(unwanted.length(), size);
  OwnedSpline correction = uniformSpline(5, 1);
  // The knot goes in twice so that the second derivative at 0 is 20 / support² times the third
  // control point. The next line inverts this.
  if (support < 1) nq_bs_add_knot(support, 2, correction, NQ_tol_knot);
  store(-support * support / 20 * unwanted, correction->first->next->next->crd);
  if (end == CNetEnd::kEnd) nq_bs_rev_dir(correction);

  // Only the first bend saves the curve, so that cancelling goes back to before all of them.
  if (!m_savedSpline) m_savedSpline.reset(nq_bs_copy(m_spline));
  addCorrection(m_spline, std::move(correction), Parameter(end));
}

void CNetNetworkSegment::CancelAdjustedEnd() {
  if (m_savedSpline) m_spline = std::move(m_savedSpline);
}

void CNetEdge::AddSegment(CNetNetworkSegment* segment) {
  m_segments.append(segment);
  segment->Owner(this);
}

int CNetEdge::GetMaxSplineDegree() const {
  int degree = 0;
  for (const CNetNetworkSegment* segment : m_segments)
    if (segment->Spline()) degree = std::max(degree, segment->Spline()->deg);
  return degree;
}

int CNetEdge::numSpans() const {
  int spans = 0;
  for (const CNetNetworkSegment* segment : m_segments)
    if (segment->Spline()) spans += nq_n_sp_in_bs(segment->Spline());
  return spans;
}

void CNetEdge::Reparameterise01() {
  std::vector<double> lengths(Segments(), 1);
  // A single segment takes all of [0, 1] without being measured. In a longer chain one without
  // length keeps weight 1, so that its domain does not collapse.
  if (Segments() > 1)
    for (int i = 0; i < Segments(); ++i)
      if (const double length = lengthOf(Segment(i)->Spline()); length > 0) lengths[i] = length;
  const double total = std::accumulate(lengths.begin(), lengths.end(), 0.0);
  double before = 0;
  // Lengths 1 and 3 give the domains [0, 0.25] and [0.25, 1].
  for (int i = 0; i < Segments(); ++i) {
    nq_bs_chv_ln(Segment(i)->Spline(), before / total, (before + lengths[i]) / total);
    before += lengths[i];
  }
}

CNetNetworkSegment* CNetEdge::FindSegment(double& t) const {
  t = std::clamp(t, 0.0, 1.0);
  for (CNetNetworkSegment* segment : m_segments)
    if (const double end = segment->Parameter(CNetEnd::kEnd); end + NQ_tol_knot > t) {
      t = std::min(t, end);
      return segment;
    }
  // Reached without segments, or when the last one ends short of t.
  return FindSegment(CNetEnd::kEnd);
}

CNetNetworkSegment* CNetEdge::FindSegment(CNetEnd end) const {
  if (m_segments.isEmpty()) return nullptr;
  return end == CNetEnd::kEnd ? m_segments.back() : m_segments.front();
}

CNetCurvePoint CNetEdge::Eval(double t) const {
  const CNetNetworkSegment* segment = FindSegment(t);
  return segment ? segment->Eval(t) : CNetCurvePoint();
}

CNetCurvePoint CNetEdge::Eval(CNetEnd end) const {
  const CNetNetworkSegment* segment = FindSegment(end);
  return segment ? segment->Eval(end) : CNetCurvePoint();
}

std::optional<double> CNetEdge::FindMidKnot(double a, double b) const {
  const double middle = (a + b) / 2;
  // Slightly less than a quarter, so that knots at the quarter points do not count. On [0, 1],
  // 0.25 is passed over and 0.6 is found.
  double nearest = 0.249 * (b - a);
  std::optional<double> found;
  for (const CNetNetworkSegment* segment : m_segments) {
    const nq_spline* spline = segment->Spline();
    for (const nq_cnd* node = spline->first; node != spline->end; node = node->next)
      if (std::abs(*node->kn - middle) < nearest) {
        found = *node->kn;
        nearest = std::abs(*found - middle);
      }
  }
  return found;
}

int CNetEdge::SmoothnessAt(double knot) const {
  const auto isThere = [&](double t) { return std::abs(t - knot) < NQ_tol_knot; };
  for (const CNetNetworkSegment* segment : m_segments) {
    // A joint is recognised at the end of the earlier segment, before the next one's first knot
    // could be counted as an inner one.
    if (isThere(segment->Parameter(CNetEnd::kEnd))) break;
    const nq_spline* spline = segment->Spline();
    int multiplicity = 0;
    for (const nq_cnd* node = spline->first; node != spline->end; node = node->next)
      multiplicity += isThere(*node->kn);
    // A double knot in a quintic leaves 5 - 2 = 3 continuous derivatives.
    if (multiplicity > 0) return spline->deg - multiplicity;
  }
  return 1;  // segments are joined where their tangents agree
}

int CNetEdge::ForceConsistentFlow() {
  std::vector<Link> links;
  for (CNetNetworkSegment* segment : m_segments)
    links.push_back(
        {segment, segment->Eval(CNetEnd::kStart).point, segment->Eval(CNetEnd::kEnd).point});
  const auto isBroken = [](const Link& a, const Link& b) { return !meet(a.end, b.start); };
  // Fewer than two segments also return here, which turnLinks relies on.
  if (std::ranges::adjacent_find(links, isBroken) == links.end()) return 0;
  if (!sortLinks(links) || !turnLinks(links)) return -2;

  for (int i = 0; i < Segments(); ++i) {
    m_segments[i] = links[i].segment;
    if (links[i].reversed) m_segments[i]->ReverseFlow();
  }
  // The segments brought their old domains along, which no longer increase along the chain.
  Reparameterise01();
  return -1;
}

void CNetEdge::ReverseFlow() {
  ForceConsistentFlow();
  // Order and directions must both be reversed to stay head to tail: a-b, b-c becomes c-b, b-a.
  std::ranges::reverse(m_segments);
  for (CNetNetworkSegment* segment : m_segments) segment->ReverseFlow();
  Reparameterise01();
}

}  // namespace krModeling
