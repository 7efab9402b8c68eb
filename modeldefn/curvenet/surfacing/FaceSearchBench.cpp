// How many drawings get wrong faces, by kind, and the time that the search takes for them.
#include <chrono>
#include <cstdio>
#include <functional>

#include "modeldefn/curvenet/surfacing/BenchSketches.h"
#include "modeldefn/curvenet/surfacing/BenchThings.h"
#include "modeldefn/curvenet/surfacing/FaceLoops.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

using namespace krModeling;
using namespace krModeling::sketches;

namespace {

using Mapping = std::function<Vec(const Vec&)>;

// With each point off by up to 5 % of its shortest stroke.
Drawing roughened(Drawing drawing, Random& random) {
  std::vector<double> shortest(drawing.points.size(), HUGE_VAL);
  for (const Stroke& stroke : drawing.strokes) {
    const auto [a, b] = stroke.ends;
    for (int i : stroke.ends)
      shortest[i] = std::min(shortest[i], nqv::distance(drawing.points[a], drawing.points[b]));
  }
  for (size_t i = 0; i < drawing.points.size(); ++i)
    if (shortest[i] < HUGE_VAL)
      for (int axis : {0, 1, 2})
        drawing.points[i][axis] += 0.05 * shortest[i] * between(random, -1, 1);
  return drawing;
}

// To any size, place and direction, mirrored or not.
Mapping placement(const Drawing& drawing, bool isBent, Random& random) {
  double size = 0;
  for (const Vec& p : drawing.points) size = std::max(size, p.length());
  const double radius = size / between(random, 0.1, 0.3), twist = 0.1 / size;
  const double scale = std::pow(10, between(random, -2, 3)), mirror = random() % 2 ? 1 : -1;
  const double a = between(random, 0, 6.28), b = between(random, 0, 3.14);
  const Vec away = random() % 2 * Vec(50, -30, 80);
  return [=](Vec p) {
    if (isBent)
      p = {std::sin(p.x / radius) * (radius + p.z), p.y + twist * p.x * p.z,
           std::cos(p.x / radius) * (radius + p.z) - radius};
    p.x *= mirror;
    p = {p.x * std::cos(a) - p.y * std::sin(a), p.x * std::sin(a) + p.y * std::cos(a), p.z};
    p = {p.x, p.y * std::cos(b) - p.z * std::sin(b), p.y * std::sin(b) + p.z * std::cos(b)};
    return scale * (p + away);
  };
}

// A drawing at its place.
class Sketch {
 public:
  Sketch(const Drawing& drawing, const Mapping& map) : m_drawing(drawing), m_map(map) {}

  // With the strokes in this order, some of them from their end to their start.
  void draw(const std::vector<int>& order, bool areTurned) {
    std::map<int, CNetCrvTopo::Vertex*> vertices;
    for (int i : order) {
      auto [a, b] = m_drawing.strokes[i].ends;
      if (areTurned && i % 3) std::swap(a, b);
      for (int end : {a, b})
        if (!vertices[end])
          vertices[end] = m_network.createVertex(krLinear::Point() + m_map(m_drawing.points[end]));
      const Vec start = at(i, a, 0), end = at(i, b, 0);
      const Vec leaving = (at(i, a, 1e-4) - start) / 3e-4, back = (at(i, b, 1e-4) - end) / 3e-4;
      nqv::OwnedSpline spline = surfacing::bezierOf({start, start + leaving, end + back, end});
      m_strokes[m_network.createCurve(spline.release(), vertices[a], vertices[b])] = i;
    }
  }

  // Whether all panels are found and nothing else, but for openings, which get a surface, too: the
  // outline of a sheet is none.
  bool findsPanels(bool isSheet, double& seconds) const {
    const auto start = std::chrono::steady_clock::now();
    const std::vector<surfacing::FaceLoop> loops = surfacing::findFaceLoops(m_network);
    seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();

    std::set<Panel> wanted, found;
    for (const Panel& panel : m_drawing.panels)
      if (hasSurface(panel)) wanted.insert(panel);
    std::set<std::pair<int, bool>> sides;  // of strokes: all faces are turned alike
    for (const surfacing::FaceLoop& loop : loops) {
      Panel panel;
      for (const surfacing::LoopEdge& edge : loop) {
        panel.insert(m_strokes.at(edge.curve));
        if (!sides.insert({m_strokes.at(edge.curve), edge.reversed}).second) return false;
      }
      if (wanted.contains(panel) || (hasSurface(panel) && (isSheet || !isOpening(panel))))
        found.insert(panel);
    }
    return found == wanted;
  }

 private:
  // On a stroke, from one of its ends on.
  Vec at(int stroke, int end, double t) const {
    const auto& [ends, bow, panels] = m_drawing.strokes[stroke];
    const Vec &a = m_drawing.points[end], &b = m_drawing.points[ends[ends[0] == end]];
    return m_map(mix(a, b, t) + 4 * t * (1 - t) * bow);
  }
  bool isOpening(const Panel& panel) const {
    return std::ranges::all_of(panel, [&](int i) { return m_drawing.strokes[i].panels < 2; });
  }
  // Only panels of three to five sides have one. Their corners are those of 10 degrees and more.
  bool hasSurface(const Panel& panel) const {
    std::map<int, std::vector<Vec>> leaving;
    for (int i : panel)
      for (int end : m_drawing.strokes[i].ends)
        leaving[end].push_back(nqv::unit(at(i, end, 1e-3) - at(i, end, 0)));
    const auto isCorner = [](const auto& point) {
      const std::vector<Vec>& directions = point.second;
      return directions.size() != 2 || directions[0] * directions[1] > -0.985;
    };
    const auto corners = std::ranges::count_if(leaving, isCorner);
    return corners > 2 && corners < 6;
  }

  const Drawing& m_drawing;
  const Mapping& m_map;
  CNetCrvTopo::Topology m_network;
  std::map<const CNetCrvTopo::Curve*, int> m_strokes;
};

struct Count {
  int wrong = 0, all = 0;
  double seconds = 0;
};

// Each of ten drawings is tried as it is, bent, and with points that are a little off; with its
// strokes from the first to the last, and in any order.
Count tryKind(const Kind& kind, bool isSheet) {
  Count count;
  for (int i = 0; i < 10; ++i) {
    Random random(i);
    const Drawing drawn = Pencil(kind.drawing, random).drawing(), rough = roughened(drawn, random);
    for (int form : {0, 1, 2}) {
      const Drawing& drawing = form == 2 ? rough : drawn;
      const Mapping map = placement(drawing, form == 1, random);
      std::vector<int> order(drawing.strokes.size());
      std::iota(order.begin(), order.end(), 0);
      for (bool isShuffled : {false, true}) {
        if (isShuffled) std::shuffle(order.begin(), order.end(), random);
        Sketch sketch(drawing, map);
        sketch.draw(order, isShuffled);
        count.wrong += !sketch.findsPanels(isSheet, count.seconds);
        ++count.all;
      }
    }
  }
  return count;
}

void print(const char* name, const Count& count) {
  std::printf("%-56s %5d of %5d %8.0f ms\n", name, count.wrong, count.all, 1e3 * count.seconds);
}

}  // namespace

int main() {
  Count all;
  for (const Trade& trade : kTrades) {
    Count sum;
    for (const Kind& kind : trade.kinds) {
      const Count count = tryKind(kind, trade.areSheets);
      print(("  " + kind.name).c_str(), count);
      for (Count* total : {&sum, &all})
        *total = {total->wrong + count.wrong, total->all + count.all,
                  total->seconds + count.seconds};
    }
    print(trade.name, sum);
  }
  print("all", all);
}
