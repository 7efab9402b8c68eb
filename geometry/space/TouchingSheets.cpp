#include "geometry/space/TouchingSheets.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <map>
#include <numbers>
#include <numeric>
#include <optional>
#include <tuple>

#include "geometry/space/LineClaims.h"
#include "krLinear/operations.h"

// Each place of an edge is seen with all that lies beside it. Mostly that is one sheet, which is
// its neighbour. Around a line where solids touch there are more, and solid and space take turns.
// So of an even number each second one is wound the same way, whatever belongs together.

namespace krGeom {
namespace {

using krLinear::Vector;

// Below this angle (in radians) it is by chance which of two sheets comes first.
constexpr double kNearlyFolded = 0.15;
constexpr double kRounding = 1e-3;  // of the tolerance

// The place on one stretch of a line that lies beside `at`, a place on another one.
double beside(double at, double from, double to, double otherFrom, double otherTo) {
  return std::lerp(otherFrom, otherTo, (at - from) / (to - from));
}

// Turns as little area as it can so that neighbours are wound alike.
class SheetTurner {
 public:
  explicit SheetTurner(const std::vector<double>& areas)
      : m_parents(areas.size()), m_isTurned(areas.size()), m_sizes(areas.size(), 1) {
    std::iota(m_parents.begin(), m_parents.end(), 0);
    for (const double area : areas) m_areas.push_back({area, 0});
  }

  // Winds the sheets a and b alike or not, unless others have settled that.
  void settle(int a, int b, bool areWoundAlike) {
    const auto [rootA, isATurned] = find(a);
    const auto [rootB, isBTurned] = find(b);
    if (rootA == rootB) return;
    const bool isAGone = m_sizes[rootA] < m_sizes[rootB];
    const int gone = isAGone ? rootA : rootB, kept = isAGone ? rootB : rootA;
    const bool isTurned = (isATurned != isBTurned) == areWoundAlike;
    m_parents[gone] = kept;
    m_isTurned[gone] = isTurned;
    m_sizes[kept] += m_sizes[gone];
    for (const int side : {0, 1}) m_areas[kept][side] += m_areas[gone][side ^ int(isTurned)];
  }
  // Nothing if that isn't settled.
  std::optional<bool> areWoundAlike(int a, int b) const {
    const auto [rootA, isATurned] = find(a);
    const auto [rootB, isBTurned] = find(b);
    if (rootA != rootB) return {};
    return isATurned == isBTurned;
  }
  bool isTurned(int sheet) const {
    const auto [root, isTurned] = find(sheet);
    return isTurned == (m_areas[root][1] <= m_areas[root][0]);
  }

 private:
  // The sheet that stands for all that were settled together, and whether this one is turned
  // against it. The way is short, as the smaller set always joins the larger.
  std::pair<int, bool> find(int sheet) const {
    bool isTurned = false;
    for (; m_parents[sheet] != sheet; sheet = m_parents[sheet]) isTurned ^= m_isTurned[sheet];
    return {sheet, isTurned};
  }

  std::vector<int> m_parents;
  std::vector<char> m_isTurned;  // against the parent
  std::vector<int> m_sizes;
  std::vector<std::array<double, 2>> m_areas;  // wound like the one that stands for all, and not
};

class SheetFitter {
 public:
  SheetFitter(std::span<const SheetEdge> edges, std::span<const SheetContact> contacts,
              double tolerance, const std::function<SheetPlace(int, double)>& placeAt);

  std::vector<double> findGaps(const std::vector<bool>& isTurned) const;
  std::vector<bool> findTurned(const std::vector<double>& areas) const;

 private:
  struct View {  // of a contact from one of its edges
    int edge, other, contact;
    double from, to;
    double otherFrom, otherTo;
    bool isFirst;  // from `edge` of the contact

    double beside(double at) const { return krGeom::beside(at, from, to, otherFrom, otherTo); }
  };
  struct Neighbour {
    double rank;  // the gap, and then the angle around the line where the sheets meet
    const View* view;
  };
  struct SheetPair {
    int a, b;
    int contact;  // one of those between them
    auto operator<=>(const SheetPair&) const = default;
  };
  // Lengths of a contact, as seen from one of its edges.
  struct Tally {
    double alone = 0;              // with no other sheet as near
    double alike = 0, unlike = 0;  // among an even number, told by the order around the line
    double unclear = 0;            // among an even number
    double odd = 0;  // among an odd number, beside both sides of a strip, or of an unsure number
    double all() const { return alone + alike + unlike + unclear + odd; }
  };
  using Tallies = std::array<Tally, 2>;
  static double both(const Tallies& t, double Tally::*length) {
    return std::min(t[0].*length, t[1].*length);
  }

  template <class Visit>
  void forEachPlace(const Visit& visit) const;
  double findUsualGap() const;
  std::vector<double> findClaims(const SheetTurner& turner) const;
  bool findNeighbours(std::span<const View> beside, double at, std::vector<Neighbour>& found) const;
  void sortAround(double at, double gap, std::vector<Neighbour>& found) const;
  double wedgeAt(const SheetContact& contact, const std::vector<bool>& isTurned) const;
  double compare(std::span<const SheetPair> contacts, const std::vector<double>& claims,
                 bool isClear) const;
  double lengthOf(int contact, const std::vector<double>& claims) const;
  void settlePairs(const std::vector<double>& claims, bool isClear, SheetTurner& turner) const;
  static bool isClear(const std::vector<Neighbour>& around, int i);
  bool areOneSheet(int edge, double at, int other, double otherAt, double gap) const;

  const std::span<const SheetEdge> m_edges;
  const std::span<const SheetContact> m_contacts;
  const std::function<SheetPlace(int, double)>& m_placeAt;
  std::map<int, double> m_boundaryLengths;
  std::vector<View> m_views;
  const double m_leastGap;  // less is rounding
  double m_usualGap = 0;
  std::vector<Tallies> m_tallies;  // of the contacts
  std::vector<double> m_atStrips;  // for how long contacts lie beside both sides of a sheet
};

SheetFitter::SheetFitter(std::span<const SheetEdge> edges, std::span<const SheetContact> contacts,
                         double tolerance, const std::function<SheetPlace(int, double)>& placeAt)
    : m_edges(edges),
      m_contacts(contacts),
      m_placeAt(placeAt),
      m_leastGap(std::max(kRounding * tolerance, DBL_MIN)),
      m_tallies(contacts.size()),
      m_atStrips(contacts.size()) {
  for (const SheetEdge& e : edges) m_boundaryLengths[e.boundary] += e.length;
  m_views.reserve(2 * contacts.size());
  for (int i = 0; i < int(contacts.size()); ++i) {
    const SheetContact& c = contacts[i];
    const bool hasLength = c.to > c.from && std::abs(c.otherTo - c.otherFrom) > 0;
    if (!hasLength) continue;  // nor if it is no number
    m_views.push_back({c.edge, c.other, i, c.from, c.to, c.otherFrom, c.otherTo, true});
    View back{c.other, c.edge, i, c.otherFrom, c.otherTo, c.from, c.to, false};
    if (back.from > back.to) std::swap(back.from, back.to), std::swap(back.otherFrom, back.otherTo);
    m_views.push_back(back);
  }
  std::ranges::sort(m_views, {},
                    [](const View& v) { return std::tuple(v.edge, v.from, v.contact); });
  m_usualGap = std::max(findUsualGap(), m_leastGap);

  std::vector<Neighbour> around;
  std::vector<int> sheets;
  forEachPlace([&](double from, double to, std::span<const View> beside) {
    const bool areSure = findNeighbours(beside, (from + to) / 2, around);
    const auto areBothSidesOfAStrip = [&](const auto& others, const auto& viewOf) {
      sheets.assign(1, m_edges[beside[0].edge].sheet);
      for (const auto& other : others) sheets.push_back(m_edges[viewOf(other).other].sheet);
      std::ranges::sort(sheets);
      return std::ranges::adjacent_find(sheets) != sheets.end();
    };
    if (areBothSidesOfAStrip(beside, std::identity()))
      for (const View& v : beside) m_atStrips[v.contact] += to - from;
    // These have no order around a line.
    const bool areOnce = !areBothSidesOfAStrip(around, [](const Neighbour& n) { return *n.view; });
    for (int i = 0; i < int(around.size()); ++i) {
      const View& v = *around[i].view;
      Tally& tally = m_tallies[v.contact][v.isFirst];
      double Tally::*kind = i % 2 ? &Tally::unlike : &Tally::alike;
      if (!isClear(around, i)) kind = &Tally::unclear;
      if (around.size() % 2 == 0 || !areOnce || !areSure) kind = &Tally::odd;
      if (around.size() == 1) kind = &Tally::alone;
      tally.*kind += to - from;
    }
  });
}

// Calls visit(from, to, views) for each part of an edge where the same others lie beside it.
template <class Visit>
void SheetFitter::forEachPlace(const Visit& visit) const {
  std::vector<View> beside;
  for (auto next = m_views.begin(); next != m_views.end();) {
    const int edge = next->edge;
    double from = next->from;
    do {
      for (; next != m_views.end() && next->edge == edge && next->from <= from; ++next) {
        beside.push_back(*next);
      }
      double to = next != m_views.end() && next->edge == edge ? next->from : HUGE_VAL;
      for (const View& v : beside) to = std::min(to, v.to);
      if (to > from && !beside.empty()) visit(from, to, std::span<const View>(beside));
      from = to;
      std::erase_if(beside, [&](const View& v) { return v.to <= to; });
    } while (!beside.empty() || (next != m_views.end() && next->edge == edge));
  }
}

// Smaller gaps are by chance: hardly any two edges that lie nearest to each other have a larger
// one.
double SheetFitter::findUsualGap() const {
  constexpr double kMost = 0.9, kSpread = 2;
  const auto isTouching = [](const SheetContact& c) { return c.gap == 0; };
  if (std::ranges::all_of(m_contacts, isTouching)) return 0;
  std::vector<std::array<double, 2>> nearest(m_contacts.size());  // for how long, on either side
  forEachPlace([&](double from, double to, std::span<const View> beside) {
    const View& v =
        std::ranges::min(beside, {}, [&](const View& v) { return m_contacts[v.contact].gap; });
    nearest[v.contact][v.isFirst] += to - from;
  });
  std::vector<std::pair<double, double>> gaps;  // and for how long
  for (std::size_t i = 0; i < nearest.size(); ++i) {
    gaps.push_back({m_contacts[i].gap, std::min(nearest[i][0], nearest[i][1])});
  }
  std::ranges::sort(gaps);
  double rest = 0;
  for (const auto& [gap, length] : gaps) rest += (1 - kMost) * length;
  while (!gaps.empty() && (rest -= gaps.back().second) > 0) gaps.pop_back();
  return gaps.empty() ? 0 : kSpread * gaps.back().first;
}

// How much of its edges each contact gets if the nearest ones come first; of those that are equally
// near, but for chance, the ones of sheets that are known to hang together, which are closed there,
// and then the ones that need no turning. Sheets that are known to run along each other get
// nothing.
std::vector<double> SheetFitter::findClaims(const SheetTurner& turner) const {
  std::vector<std::tuple<double, bool, bool, int>> order;
  for (int i = 0; i < int(m_contacts.size()); ++i) {
    const SheetContact& c = m_contacts[i];
    if (c.from == c.to || c.otherFrom == c.otherTo) continue;
    const auto alike = turner.areWoundAlike(m_edges[c.edge].sheet, m_edges[c.other].sheet);
    if (alike && *alike != c.isWoundAlike) continue;
    // Only the gap tells which side of a strip belongs to its neighbour.
    const bool isAtStrip = m_atStrips[i] > (c.to - c.from) / 2;
    const double gap = isAtStrip ? c.gap : std::max(c.gap, m_usualGap);
    order.push_back({std::round(gap / m_leastGap), !alike && !c.isWoundAlike, !alike, i});
  }
  std::ranges::sort(order);
  std::vector<LineClaims> taken(m_edges.size());
  std::vector<double> claims(m_contacts.size());
  for (const auto& [gap, isTurned, areTwo, i] : order) {
    const auto& [edge, other, from, to, otherFrom, otherTo, ignoredGap, isWoundAlike] =
        m_contacts[i];
    const auto [start, end] = taken[edge].findFree(from, to);
    const auto [low, high] = std::minmax(
        {beside(start, from, to, otherFrom, otherTo), beside(end, from, to, otherFrom, otherTo)});
    const auto [otherStart, otherEnd] = taken[other].findFree(low, high);
    claims[i] = otherEnd - otherStart;
    if (!(claims[i] > 0)) continue;
    taken[edge].take(beside(otherStart, otherFrom, otherTo, from, to),
                     beside(otherEnd, otherFrom, otherTo, from, to));
    taken[other].take(otherStart, otherEnd);
  }
  return claims;
}

// Edges that follow each other on a boundary are one to their neighbours.
bool SheetFitter::areOneSheet(int edge, double at, int other, double otherAt, double gap) const {
  constexpr double kLeastWay = 2.5;  // times the gap
  const SheetEdge &a = m_edges[edge], &b = m_edges[other];
  return a.boundary == b.boundary &&
         std::abs(std::remainder(b.offset + otherAt - a.offset - at,
                                 m_boundaryLengths.at(a.boundary))) < kLeastWay * gap;
}

// The sheets that lie nearest to a place, sorted around it. False when others are hardly farther.
bool SheetFitter::findNeighbours(std::span<const View> beside, double at,
                                 std::vector<Neighbour>& found) const {
  constexpr int kMost = 16;  // as in books, where order tells nothing; even, so they count as odd
  constexpr double kLeastStep = 2;  // to the next gap; else it is by chance which sheets count
  const auto gapOf = [&](const View& v) { return m_contacts[v.contact].gap; };
  found.clear();
  for (const View& v : beside) found.push_back({gapOf(v), &v});
  const auto enough = found.begin() + std::min<std::ptrdiff_t>(found.size(), 2 * kMost);
  std::ranges::partial_sort(found, enough, {},
                            [](const Neighbour& n) { return std::pair(n.rank, n.view->contact); });
  found.erase(enough, found.end());
  const double largest = std::max(gapOf(*found[0].view), m_usualGap);
  auto end = found.begin();
  bool areSure = true;
  for (const Neighbour n : found) {
    const auto isSame = [&](const Neighbour& o) {
      return areOneSheet(o.view->other, o.view->beside(at), n.view->other, n.view->beside(at),
                         largest);
    };
    if (gapOf(*n.view) > largest) {
      areSure = end - found.begin() < 2 || gapOf(*n.view) > kLeastStep * largest;
      break;
    }
    if (end - found.begin() == kMost) break;
    if (std::none_of(found.begin(), end, isSame)) *end++ = n;
  }
  found.erase(end, found.end());
  if (found.size() > 1) sortAround(at, largest, found);
  return areSure;
}

void SheetFitter::sortAround(double at, double gap, std::vector<Neighbour>& found) const {
  // So many gaps away from the line it shows which of two walls side by side comes first.
  constexpr double kReach = 20;
  const SheetPlace own = m_placeAt(found[0].view->edge, at);
  const Vector axis = own.along.normalized(), up = cross(axis, own.inward);
  const Vector start = cross(up, axis);
  for (auto& [angle, v] : found) {
    const SheetPlace place = m_placeAt(v->other, v->beside(at));
    const Vector inward = place.inward - axis * (place.inward * axis);
    const Vector away = place.point - own.point + inward.normalized() * (kReach * gap);
    angle = std::atan2(away * up, away * start);
    if (angle < 0) angle += 2 * std::numbers::pi;
  }
  std::ranges::sort(found, {},
                    [](const Neighbour& n) { return std::pair(n.rank, n.view->contact); });
}

// Whether no third sheet lies so near to one of the two that their order is by chance.
bool SheetFitter::isClear(const std::vector<Neighbour>& around, int i) {
  const int n = int(around.size()) + 1;  // with the edge's own sheet, which comes first
  const auto angleOf = [&](int k) { return k == 0 ? 0 : around[k - 1].rank; };
  for (const auto& [k, partner] : {std::pair(0, i + 1), {i + 1, 0}}) {
    for (const int next : {(k + 1) % n, (k + n - 1) % n}) {
      const double angle = std::remainder(angleOf(next) - angleOf(k), 2 * std::numbers::pi);
      if (next != partner && std::abs(angle) < kNearlyFolded) return false;
    }
  }
  return true;
}

// The angle between two sheets through what lies behind the first one, from 0 to a full turn.
double SheetFitter::wedgeAt(const SheetContact& contact, const std::vector<bool>& isTurned) const {
  const SheetPlace a = m_placeAt(contact.edge, (contact.from + contact.to) / 2);
  const SheetPlace b = m_placeAt(contact.other, (contact.otherFrom + contact.otherTo) / 2);
  const Vector axis = a.along.normalized(), u = a.inward - axis * (a.inward * axis);
  const Vector back = isTurned[m_edges[contact.edge].sheet] ? cross(axis, u) : cross(u, axis);
  const double wedge = std::atan2(b.inward * back, b.inward * u);
  return wedge < 0 ? wedge + 2 * std::numbers::pi : wedge;
}

// Pairs are chosen by these.
std::vector<double> SheetFitter::findGaps(const std::vector<bool>& isTurned) const {
  // So that the length of contacts counts less than the wedge, where both are looked at.
  constexpr double kSteepness = 2;
  constexpr double kFirst = 0.1;  // so that nothing else takes a part of their edges before
  constexpr double kHalf = std::numbers::pi;
  std::vector<double> gaps;
  std::vector<std::pair<int, double>> wedges;  // of contacts where several sheets meet
  double bend = 0;  // all in all: solids are round, but hollow if they are inside out
  for (int i = 0; i < int(m_contacts.size()); ++i) {
    const SheetContact& c = m_contacts[i];
    gaps.push_back(c.gap);
    const Tallies& t = m_tallies[i];
    const auto numEven = [](const Tally& t) { return t.alike + t.unlike + t.unclear; };
    const double half = std::min(t[0].all(), t[1].all()) / 2;
    if (std::min(numEven(t[0]), numEven(t[1])) > half)
      wedges.push_back({i, wedgeAt(c, isTurned)});
    else if (const double alone = both(t, &Tally::alone); alone > half)
      bend += alone * (kHalf - wedgeAt(c, isTurned));
  }
  for (auto [i, wedge] : wedges) {
    if (bend < 0) wedge = 2 * kHalf - wedge;
    if (wedge < kNearlyFolded) wedge += 2 * kHalf;
    gaps[i] = kFirst * (m_usualGap + gaps[i]) * std::pow(wedge / kHalf, kSteepness);
  }
  return gaps;
}

// How sure it is that the two sheets between which the contacts are have to be wound alike;
// negative if they don't. Clear is first what is seen where two sheets are alone, and then what
// their order tells where more meet. Else the claims tell.
double SheetFitter::compare(std::span<const SheetPair> contacts, const std::vector<double>& claims,
                            bool isClear) const {
  constexpr double kCrowded = 1e-3;     // what such lengths weigh
  constexpr double kLeastShare = 0.25;  // of the length; less is by chance
  struct Evidence {
    double length = 0;
    double alike = 0;  // how much of it speaks for sheets that are wound alike; negative: against
    void add(double sign, double part) { length += part, alike += sign * part; }
  };
  Evidence alone, ordered, unclear;
  double length = 0, gap = 0;
  for (const auto& [a, b, i] : contacts) {
    const SheetContact& c = m_contacts[i];
    const Tallies& t = m_tallies[i];
    length += lengthOf(i, claims);
    gap = std::max(gap, c.gap);
    const double sign = c.isWoundAlike ? 1 : -1;
    const double inOrder = both(t, &Tally::alike) - both(t, &Tally::unlike);
    alone.add(sign, both(t, &Tally::alone));
    ordered.add(inOrder > 0 ? sign : -sign, std::abs(inOrder));
    // Either of two sheets that lie on each other would do, and so only the one that needs no
    // turning has a say.
    if (c.isWoundAlike) unclear.add(sign, both(t, &Tally::unclear));
    unclear.add(sign, std::max(claims[i] - std::max(t[0].unclear, t[1].unclear), 0.0));
  }
  // With a larger factor short sides don't count; with a smaller one corners do.
  if (!(length > 2 * gap)) return 0;
  const double least = kLeastShare * length;
  if (!isClear) return unclear.length > least ? unclear.alike : 0;
  return alone.length > least ? alone.alike : ordered.length > least ? kCrowded * ordered.alike : 0;
}

double SheetFitter::lengthOf(int contact, const std::vector<double>& claims) const {
  const Tallies& t = m_tallies[contact];
  return std::max(std::min(t[0].all(), t[1].all()), claims[contact]);
}

// The surest pairs come first.
void SheetFitter::settlePairs(const std::vector<double>& claims, bool isClear,
                              SheetTurner& turner) const {
  std::vector<SheetPair> pairs;
  for (int i = 0; i < int(m_contacts.size()); ++i) {
    const SheetEdge &edge = m_edges[m_contacts[i].edge], &other = m_edges[m_contacts[i].other];
    // Corners that touch have short contacts, which are by chance.
    if (edge.sheet != other.sheet &&
        lengthOf(i, claims) >= std::min(m_usualGap, 0.1 * std::min(edge.length, other.length)))
      pairs.push_back({std::min(edge.sheet, other.sheet), std::max(edge.sheet, other.sheet), i});
  }
  std::ranges::sort(pairs);
  std::vector<std::pair<double, const SheetPair*>> order;
  for (auto first = pairs.begin(), last = first; first != pairs.end(); first = last) {
    const auto isOther = [&](const SheetPair& p) { return p.a != first->a || p.b != first->b; };
    last = std::find_if(first, pairs.end(), isOther);
    if (const double alike = compare({first, last}, claims, isClear); alike != 0)
      order.emplace_back(alike, &*first);
  }
  std::ranges::stable_sort(order, std::greater<>(),
                           [](const auto& o) { return std::abs(o.first); });
  for (const auto& [alike, pair] : order) turner.settle(pair->a, pair->b, alike > 0);
}

// What lies nearest counts only for sheets of which nothing else tells how they are wound.
std::vector<bool> SheetFitter::findTurned(const std::vector<double>& areas) const {
  SheetTurner turner(areas);
  settlePairs(findClaims(turner), true, turner);
  settlePairs(findClaims(turner), false, turner);
  std::vector<bool> isTurned;
  for (int sheet = 0; sheet < int(areas.size()); ++sheet)
    isTurned.push_back(turner.isTurned(sheet));
  return isTurned;
}

}  // namespace

SheetFit fitSheets(std::span<const SheetEdge> edges, std::span<const SheetContact> contacts,
                   const std::vector<double>& areas, double tolerance,
                   const std::function<SheetPlace(int edge, double at)>& placeAt) {
  const SheetFitter fitter(edges, contacts, tolerance, placeAt);
  const std::vector<bool> isTurned = fitter.findTurned(areas);
  return {fitter.findGaps(isTurned), isTurned};
}

std::vector<bool> findTurnedSheets(std::span<const SheetEdge> edges,
                                   std::span<const SheetContact> contacts,
                                   const std::vector<double>& areas, double tolerance,
                                   const std::function<SheetPlace(int edge, double at)>& placeAt) {
  return SheetFitter(edges, contacts, tolerance, placeAt).findTurned(areas);
}

}  // namespace krGeom
