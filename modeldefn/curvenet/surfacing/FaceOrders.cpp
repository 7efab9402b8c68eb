#include "modeldefn/curvenet/surfacing/FaceOrders.h"

#include <array>
#include <numeric>
#include <queue>
#include <set>

// On a surface the curves that meet at a vertex have an order round it, and the faces follow from
// these orders: whoever arrives on a curve leaves by the next one. So no loop is searched.
//
// An order is good if the way through the curves' directions is short, if what lies left of a curve
// at one end lies left of it at the other end as well, and if it makes small faces. That leaves
// some doubt about flaps and openings. So in the end single curves are moved where that makes
// smaller faces.

namespace krModeling::surfacing {
namespace {

using namespace nqv;

// What differences along a curve cost. A quarter more or less changes little.
constexpr double kStraight = 0.5;  // of a side and a way straight on
constexpr double kCorners = 0.1;   // of a face's corners at both ends, by radian

constexpr double kSmallFaces = 10;  // what their worth counts beside these costs

constexpr double kClearly = 1e-6;
constexpr size_t kFew = 6;       // edges at a vertex, of which all orders are tried
constexpr int kMostSides = 40;   // of a face; longer loops are outlines and openings
constexpr size_t kMany = 20;     // edges at a vertex, which take long
constexpr int kMostRounds = 20;  // where changes could go round in a circle

// How differently two things lie beside a curve. Opposite sides are in one plane, as where a face
// has a corner inwards. So they differ no more than sides at right angles.
double difference(const Aside& a, const Aside& b) {
  const double lengths = a.length() * b.length();
  return std::abs(a.x * b.y - a.y * b.x) + lengths - a.x * b.x - a.y * b.y +
         kStraight * std::abs(a.length() - b.length());
}

// More for many small faces. Those that get no surface don't count, so that a window isn't taken
// for a row of boxes that is open above and below: it has fewer faces, but all of them are panels.
double worthOf(const CurveGraph& graph, const std::vector<GraphLoop>& faces) {
  double worth = 0;
  for (const GraphLoop& face : faces)
    if (const int corners = graph.cornersOf(face); isPanel(corners)) worth += 1.0 / corners;
  return worth;
}

// No measure fits all drawings: flaps want one that cares little for angles, lids one that cares
// much. Where the search begins matters little, but now and then it does.
struct Measure {
  double turn;   // what a radian of angle costs at a vertex
  double start;  // the first vertex, as a share of all
};
constexpr Measure kMeasures[] = {{0.5, 0}, {0.15, 0.3}, {1.5, 0.6}, {0.05, 0.1}};

class OrderSearch {
 public:
  explicit OrderSearch(const CurveGraph& graph);

  std::vector<GraphLoop> facesBy(const Measure& measure);

 private:
  struct Order {  // of the edges that leave a vertex
    GraphLoop edges;
    double length;  // of the way through their directions
  };
  struct Choice {
    const Order* order = nullptr;
    double cost = 0;
    double margin = 0;  // how much better it was than the next one
  };
  struct Place {  // of an edge: those before it round its ends
    int from, to;
    bool operator==(const Place&) const = default;
  };

  double angle(int edge, int other) const;
  double foldAt(int before, int edge, int behind) const;
  double lengthOf(const GraphLoop& order) const;
  double detour(int before, int edge, int behind) const;
  Aside asideAt(int edge, int next) const;
  double twist(int edge, int before, int behind) const;
  void addOrders(int vertex);

  double costBetween(int before, int behind) const;
  template <class CostBetween>
  double costOf(const Order& order, const CostBetween& costBetween) const;
  Choice bestOf(int vertex, bool isSecond = false) const;
  void choose(int vertex, const Choice& choice);
  double spread(int seed);
  double chooseAll(const std::vector<int>& vertices);
  void chooseBest();

  int sidesOfFace(int edge) const;
  void put(int edge, const Place& place);
  void takeOut(int edge);
  bool move(int edge);
  void removeBridges();
  std::vector<GraphLoop> faces() const;

  const CurveGraph& m_graph;
  const std::vector<GraphEdge>& m_edges = m_graph.edges;
  std::vector<std::vector<Order>> m_orders;  // to choose from, by vertex
  std::vector<int> m_places;                 // by edge, among those that leave a vertex
  Measure m_measure = kMeasures[0];
  std::vector<Choice> m_choices;        // by vertex
  std::set<int> m_others;               // vertices that take their second best order
  std::vector<int> m_next, m_previous;  // by edge, round the vertex that it leaves
};

OrderSearch::OrderSearch(const CurveGraph& graph)
    : m_graph(graph),
      m_orders(graph.leaving.size()),
      m_places(graph.edges.size()),
      m_choices(graph.leaving.size()),
      m_next(graph.edges.size()),
      m_previous(graph.edges.size()) {
  for (int vertex = 0; vertex < int(m_orders.size()); ++vertex) addOrders(vertex);
}

std::vector<GraphLoop> OrderSearch::facesBy(const Measure& measure) {
  m_measure = measure;
  m_others.clear();
  std::iota(m_next.begin(), m_next.end(), 0);  // an edge that no vertex has is alone
  m_previous = m_next;
  chooseBest();
  bool isBetter = true;
  for (int round = 0; isBetter && round < kMostRounds; ++round) {
    isBetter = false;
    for (int edge = 0; edge < int(m_edges.size()); edge += 2) isBetter |= move(edge);
  }
  removeBridges();
  return faces();
}

double OrderSearch::angle(int edge, int other) const {
  const Vec &a = m_edges[edge].direction, &b = m_edges[other].direction;
  return std::atan2(cross(a, b).length(), a * b);
}

// Up to 1 where the way turns back at an edge. Two faces would lie on each other there, so it costs
// more than its length, which alone can't tell the front of a mitred frame from its outline.
double OrderSearch::foldAt(int before, int edge, int behind) const {
  const Aside a = m_edges[edge].asideOf(m_edges[before].direction);
  const Aside b = m_edges[edge].asideOf(m_edges[behind].direction);
  const double lengths = a.length() * b.length();
  double share = lengths > 0 ? std::max(0.0, (a.x * b.x + a.y * b.y) / lengths) : 0;
  for (int i = 0; i < 10; ++i) share *= share;  // half at 2 degrees, as sharp edges are no folds
  return lengths * share;
}

double OrderSearch::lengthOf(const GraphLoop& order) const {
  constexpr double kFold = 3;  // radians
  double length = 0;
  for (size_t i = 0; i < order.size(); ++i) {
    const int before = previous(order, i), behind = order[(i + 1) % order.size()];
    length += angle(before, order[i]) + kFold * foldAt(before, order[i], behind);
  }
  return length;
}

// How much longer the way from one edge to another is if it passes a third one.
double OrderSearch::detour(int before, int edge, int behind) const {
  return angle(before, edge) + angle(edge, behind) - angle(before, behind);
}

// On which side of an edge a face lies, by its next edge. If both leave along one line, such as a
// circle and a side that it touches, it lies where they part. That is less sure, and counts half.
Aside OrderSearch::asideAt(int edge, int next) const {
  const GraphEdge &own = m_edges[edge], &other = m_edges[next];
  if (sineBetween(own.direction, other.direction) > kSideCorner)
    return own.asideOf(other.direction);
  const auto start = [](const GraphEdge& e) { return unit(e.points[1] - e.points[0]); };
  Vec way = across(start(other), start(own));
  if (own.direction * other.direction > 0 && makeUnit(way, kClearly)) way = 0.5 * way;
  return own.asideOf(way);
}

// How much a face is twisted along an edge, on which it has these edges before and behind it.
double OrderSearch::twist(int edge, int before, int behind) const {
  const GraphEdge &own = m_edges[edge], &back = m_edges[opposite(edge)];
  const Aside a = asideAt(edge, before), b = asideAt(opposite(edge), behind);
  if (own.corners > 0) return difference(a, own.beyond) + difference(back.beyond, b);
  return difference(a, b) +
         kCorners * std::abs(angle(edge, before) - angle(opposite(edge), behind));
}

// All orders of a few edges. For more of them the shortest will do, as in a plane, or the one round
// their mean direction, as where ridges meet.
void OrderSearch::addOrders(int vertex) {
  GraphLoop edges;
  Vec mean;
  for (int edge : m_graph.leaving[vertex]) {
    size_t at = 0;
    double least = HUGE_VAL;
    for (size_t i = 0; i < edges.size(); ++i)
      if (const double more = detour(previous(edges, i), edge, edges[i]); more < least)
        least = more, at = i;
    m_places[edge] = int(edges.size());
    edges.insert(edges.begin() + at, edge);
    mean += m_edges[edge].direction;
  }
  if (edges.empty()) return;
  std::vector<Order>& orders = m_orders[vertex];
  if (edges.size() > kFew) {
    const Vec x = unit(cross(mean, m_edges[edges[0]].direction)), y = unit(cross(mean, x));
    GraphLoop round = edges;
    std::ranges::sort(round, {}, [&](int edge) {
      return std::atan2(m_edges[edge].direction * y, m_edges[edge].direction * x);
    });
    for (const GraphLoop& order : {edges, round}) {
      const double length = lengthOf(order);
      if (!orders.empty() && std::abs(length - orders[0].length) < kClearly) continue;  // the same
      orders.push_back({order, length});
      orders.push_back({{order.rbegin(), order.rend()}, length});
    }
  } else {
    std::ranges::sort(edges);
    do orders.push_back({edges, lengthOf(edges)});
    while (std::next_permutation(edges.begin() + 1, edges.end()));
  }
  std::ranges::stable_sort(orders, {}, &Order::length);
}

// What it costs that an edge comes behind another one round a vertex, with those of their other
// ends that have an order.
double OrderSearch::costBetween(int before, int behind) const {
  const auto isKnown = [&](const GraphEdge& edge) {
    return m_choices[edge.to].order && edge.to != edge.from;
  };
  double cost = 0;
  if (isKnown(m_edges[before])) cost += twist(before, behind, m_previous[opposite(before)]);
  if (isKnown(m_edges[behind])) cost += twist(behind, before, m_next[opposite(behind)]);
  return cost;
}

template <class CostBetween>
double OrderSearch::costOf(const Order& order, const CostBetween& costBetween) const {
  double cost = order.length * m_measure.turn;
  for (size_t i = 0; i < order.edges.size(); ++i)
    cost += costBetween(previous(order.edges, i), order.edges[i]);
  return cost;
}

OrderSearch::Choice OrderSearch::bestOf(int vertex, bool isSecond) const {
  constexpr double kRounding = 1e-9;
  const bool areFew = m_graph.leaving[vertex].size() <= kFew;
  std::array<double, kFew * kFew> known;  // as the many orders of a few edges share pairs
  known.fill(NAN);
  const auto between = [&](int before, int behind) {
    if (!areFew) return costBetween(before, behind);
    double& cost = known[m_places[before] * kFew + m_places[behind]];
    return std::isnan(cost) ? cost = costBetween(before, behind) : cost;
  };
  const Order *best = nullptr, *second = nullptr;
  double least = HUGE_VAL, next = HUGE_VAL;
  for (const Order& order : m_orders[vertex]) {
    const double cost = costOf(order, between);
    if (cost < least - kRounding)
      second = best, next = least, best = &order, least = cost;
    else if (cost < next)
      second = &order, next = cost;
  }
  if (isSecond && second) return {second, next, next - least};
  return {best, least, next - least};
}

void OrderSearch::choose(int vertex, const Choice& choice) {
  m_choices[vertex] = choice;
  const GraphLoop& order = choice.order->edges;
  for (size_t i = 0; i < order.size(); ++i) {
    m_previous[order[i]] = previous(order, i);
    m_next[previous(order, i)] = order[i];
  }
}

// Chooses orders from a vertex on, those first that leave least doubt. Tells what they cost.
double OrderSearch::spread(int seed) {
  double cost = 0;
  std::priority_queue<std::pair<double, int>> queue;
  const auto offer = [&](int vertex) {
    if (!m_choices[vertex].order)
      queue.push({m_choices[vertex].margin = bestOf(vertex).margin, vertex});
  };
  for (offer(seed); !queue.empty();) {
    const auto [margin, vertex] = queue.top();
    queue.pop();
    if (m_choices[vertex].order || margin != m_choices[vertex].margin) continue;
    choose(vertex, bestOf(vertex, m_others.contains(vertex)));
    cost += m_choices[vertex].cost;
    for (int edge : m_graph.leaving[vertex]) offer(m_edges[edge].to);
  }
  m_choices[seed].margin = HUGE_VAL;  // its mirror image is as good
  return cost;
}

double OrderSearch::chooseAll(const std::vector<int>& vertices) {
  std::ranges::fill(m_choices, Choice());
  double cost = 0;
  for (int vertex : vertices)
    if (!m_choices[vertex].order) cost += spread(vertex);
  return cost;
}

// The first choices are made while few neighbours are known. So those in most doubt are tried the
// other way.
void OrderSearch::chooseBest() {
  constexpr double kDoubt = 1;  // most networks have less, which saves time
  constexpr size_t kMostTries = 6;
  // Three edges have but one order and its mirror image, so there is no better start.
  const auto certainty = [&](int vertex) {
    const std::vector<Order>& orders = m_orders[vertex];
    return orders.size() > 2 ? orders[2].length - orders[0].length : HUGE_VAL;
  };
  std::vector<int> vertices;
  for (int vertex = 0; vertex < int(m_orders.size()); ++vertex)
    if (!m_orders[vertex].empty()) vertices.push_back(vertex);
  std::ranges::stable_sort(vertices, std::greater(), certainty);
  std::ranges::rotate(vertices, vertices.begin() + int(m_measure.start * double(vertices.size())));
  std::ranges::stable_partition(vertices,  // which saves time
                                [&](int vertex) { return m_graph.leaving[vertex].size() > kMany; });
  const auto costOfAll = [&] {
    return chooseAll(vertices) - kSmallFaces * worthOf(m_graph, faces());
  };
  double least = costOfAll();
  std::vector<Choice> best = m_choices;
  const auto margin = [&](int vertex) { return m_choices[vertex].margin; };
  std::vector<int> doubted;
  for (int vertex : vertices)
    if (margin(vertex) < kDoubt) doubted.push_back(vertex);
  std::ranges::stable_sort(doubted, {}, margin);
  doubted.resize(std::min(doubted.size(), kMostTries));
  for (int vertex : doubted) {
    m_others.insert(vertex);
    if (const double cost = costOfAll(); cost < least - kClearly)
      least = cost, best = m_choices;
    else
      m_others.erase(vertex);
  }
  for (int vertex : vertices) choose(vertex, best[vertex]);
}

// Of the face on an edge, with the corners within its sides.
int OrderSearch::sidesOfFace(int edge) const {
  int sides = 0, side = edge;
  do {
    sides += 1 + m_edges[side].corners;
    side = m_next[opposite(side)];
  } while (side != edge && sides < kMostSides);
  return std::clamp(sides, 3, kMostSides);  // a leaf is worth no more than a triangle
}

void OrderSearch::put(int edge, const Place& place) {
  const int ends[2] = {edge, opposite(edge)}, before[2] = {place.from, place.to};
  for (int i : {0, 1}) {
    m_next[ends[i]] = m_next[before[i]];
    m_previous[ends[i]] = before[i];
    m_previous[m_next[ends[i]]] = m_next[before[i]] = ends[i];
  }
}

void OrderSearch::takeOut(int edge) {
  for (int end : {edge, opposite(edge)}) {
    m_next[m_previous[end]] = m_next[end];
    m_previous[m_next[end]] = m_previous[end];
  }
}

// Takes an edge out, and puts it back where it makes the smallest faces, or else where the way
// round its ends is shortest. One that no vertex has stays out unless it divides a face.
bool OrderSearch::move(int edge) {
  constexpr double kFirst = 1000;
  const auto isBusy = [&](int vertex) { return m_graph.leaving[vertex].size() > kMany; };
  if (isBusy(m_edges[edge].to)) edge = opposite(edge);  // its other end has fewer places to try
  if (isBusy(m_edges[edge].to)) return false;
  const int back = opposite(edge);
  const Place old{m_previous[edge], m_previous[back]};
  const bool isOut = m_next[edge] == edge && m_next[back] == back;
  if (m_edges[edge].from == m_edges[edge].to ||
      (!isOut && (m_next[edge] == old.from || m_next[back] == old.to)))
    return false;
  const auto costAt = [&](const Place& place) {
    const double way =
        detour(place.from, edge, m_next[place.from]) + detour(place.to, back, m_next[place.to]);
    const double whole = 1.0 / sidesOfFace(m_next[place.to]);
    put(edge, place);
    const double parts = 1.0 / sidesOfFace(edge) + 1.0 / sidesOfFace(back);
    takeOut(edge);
    return way - kFirst * (parts - whole);
  };
  if (!isOut) takeOut(edge);
  Place best = old;
  double least = (isOut ? 0 : costAt(old)) - kClearly;
  for (int corner : m_graph.leaving[m_edges[edge].to]) {
    if (corner == back) continue;
    int side = m_next[corner], sides = 0;
    do {
      if (m_edges[side].to == m_edges[edge].from) {
        const Place place{opposite(side), corner};
        if (const double cost = costAt(place); cost < least) least = cost, best = place;
      }
      side = m_next[opposite(side)];
    } while (side != m_next[corner] && ++sides < kMostSides);
  }
  if (isOut && best == old) return false;
  put(edge, best);
  return best != old;
}

// An edge with the same face on both sides is no side of it, such as a wire inside a body. Without
// it that may be two faces, so others are looked at again.
void OrderSearch::removeBridges() {
  std::vector<int> faceOn(m_edges.size());
  int count = 0;
  for (const GraphLoop& face : faces()) {
    for (int edge : face) faceOn[edge] = count;
    ++count;
  }
  for (int edge = 0; edge < int(m_edges.size()); edge += 2) {
    const int back = opposite(edge);
    if (faceOn[edge] != faceOn[back]) continue;
    int side = edge;
    do side = m_next[opposite(side)];
    while (side != edge && side != back);
    if (side == edge) continue;
    takeOut(edge);
    m_next[edge] = edge, m_next[back] = back;
  }
}

std::vector<GraphLoop> OrderSearch::faces() const {
  std::vector<GraphLoop> faces;
  std::vector<bool> isDone(m_edges.size());
  for (int edge = 0; edge < int(m_edges.size()); ++edge) {
    if (isDone[edge] || m_next[edge] == edge) continue;
    GraphLoop& face = faces.emplace_back();
    for (int side = edge; !isDone[side]; side = m_next[opposite(side)])
      isDone[side] = true, face.push_back(side);
  }
  return faces;
}

}  // namespace

std::vector<GraphLoop> facesOf(const CurveGraph& graph) {
  OrderSearch search(graph);
  const auto isLikely = [&](const GraphLoop& face) {
    const int corners = graph.cornersOf(face);
    return corners == 0 || isPanel(corners);  // a round lid has none
  };
  std::vector<GraphLoop> best;
  for (const Measure& measure : kMeasures) {
    std::vector<GraphLoop> faces = search.facesBy(measure);
    if (std::ranges::all_of(faces, isLikely) && graph.unusedBy(faces) == 0) return faces;
    if (best.empty() || worthOf(graph, faces) > worthOf(graph, best) + kClearly)
      best = std::move(faces);
  }
  return best;
}

}  // namespace krModeling::surfacing
