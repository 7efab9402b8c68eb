#pragma once

#include <array>
#include <map>
#include <numbers>
#include <random>
#include <set>
#include <sstream>
#include <string>

#include "modeldefn/nqvalues/Geometry.h"

// Curve networks from short texts, as on squared paper. A text is a list of parts:
//
//   000 600 640 040               a panel by its corners, each with a digit for x, y and z
//   000-640                       the same, as a rectangle
//   000 640                       a stroke that bounds no panel
//   000 040 | 600 640 | 603 643   panels between rows of points
//   000-640 > 003-643             panels between closed rows
//   [000-640 > 003-643]           and over the first and the last one
//   000 003 025 | +800            the next row lies 8 farther in x
//   000-640 > 325                 a row of one point is a tip
//   ~000 040 | 300 340 | 402 442  smooth strokes from row to row
//   s000/121/000                  a sheet by its heights, in columns and rows four apart
//   ##/## #./..                   a solid of cells, layer by layer from below, each from its front
//   003 603 ^2                    a flap, 2 long, on a side of what is drawn so far
//
// After 9 come a to m, so m is 22.
//
// o25 is a ring of radius 2 at height 5 round the point 99, with 3 to 12 corners, and round in
// every other drawing. O25 is always round, and 6o25 has six corners. Those of 4o and 8o are points
// of the paper, so that a spout can begin there.
//
// A panel that is drawn twice is open: two parts that share one grow together.
//
// x131 makes the steps of the x axis 1, 3 and 1 wide; they are 1 otherwise. t49 turns flaps by 40
// to 90 degrees from upright outwards, and tsz by 80 to 10 degrees inwards.

namespace krModeling::sketches {

using nqv::mix, nqv::Vec;
using Random = std::mt19937;

inline double between(Random& random, double low, double high) {
  return std::lerp(low, high, random() / 4294967296.0);
}

struct Stroke {
  std::array<int, 2> ends;
  Vec bow;     // from the middle of the straight line to that of the stroke
  int panels;  // that it bounds
};
using Panel = std::set<int>;  // of strokes

struct Drawing {
  std::vector<Vec> points;
  std::vector<Stroke> strokes;
  std::set<Panel> panels;
};

// Draws a text, each time in other proportions.
class Pencil {
 public:
  Pencil(const std::string& text, Random& random)
      : m_random(random), m_corners(3 + random() % 10), m_isRound(random() % 2) {
    // Uneven steps would bend round strokes.
    const auto has = [&](const char* any) { return text.find_first_of(any) != text.npos; };
    for (int axis : {0, 1, kRadius, 2}) stretch(axis, "", has("~") || (axis < 2 && has("oO")));
    std::istringstream parts(text);
    for (std::string part; std::getline(parts, part, ',');) addPart(part);
  }

  Drawing drawing() const {
    Drawing result;
    for (const Vec& point : m_points) result.points.push_back(place(point));
    std::map<std::array<int, 2>, int> strokes;
    for (const auto& [corners, loop] : m_panels) {
      const bool isPanel = loop.size() > 2;
      const std::vector<int> points = withPointsOnSides(loop);
      Panel panel;
      for (size_t i = 0; i < points.size(); ++i) {
        const std::array<int, 2> ends = sideOf(points[i], points[(i + 1) % points.size()]);
        const auto [at, isNew] = strokes.insert({ends, int(strokes.size())});
        if (isNew) result.strokes.push_back({ends, bowOf(ends), 0});
        result.strokes[at->second].panels += isPanel;
        panel.insert(at->second);
      }
      if (isPanel) result.panels.insert(panel);
    }
    return result;
  }

 private:
  using Row = std::vector<Vec>;  // places on the paper
  static constexpr int kRadius = 3;

  static int number(char digit) { return digit <= '9' ? digit - '0' : digit - 'a' + 10; }
  static Vec vectorOf(const char* digits) {
    return Vec(number(digits[0]), number(digits[1]), number(digits[2]));
  }
  static double turnOf(char digit) { return 10 * (number(digit) + 18) % 360 - 180; }
  static std::array<int, 2> sideOf(int a, int b) { return {std::min(a, b), std::max(a, b)}; }

  void stretch(int axis, const std::string& steps, bool isEven) {
    const double size = axis == kRadius ? 1 : std::exp(between(m_random, -0.4, 0.4));
    m_axes[axis] = {0};
    for (size_t i = 0; i < 40; ++i) {
      const double step = size * (i < steps.size() ? number(steps[i]) : 1);
      const double change = isEven ? 1 : std::exp(between(m_random, -0.25, 0.25));
      m_axes[axis].push_back(m_axes[axis].back() + step * change);
    }
  }
  double place(int axis, double number) const {
    const std::vector<double>& places = m_axes[axis];  // beyond them its first or last step goes on
    const int whole = std::clamp(int(number), 0, int(places.size()) - 2);
    return std::lerp(places[whole], places[whole + 1], number - whole);
  }
  Vec place(const Vec& p) const { return Vec(place(0, p.x), place(1, p.y), place(2, p.z)); }
  Vec bowOf(const std::array<int, 2>& ends) const {
    const auto bow = m_bows.find(ends);
    if (bow == m_bows.end()) return {};
    const Vec &a = m_points[ends[0]], &b = m_points[ends[1]];
    return place(mix(a, b, 0.5) + bow->second) - mix(place(a), place(b), 0.5);
  }

  void addPart(const std::string& part) {
    std::vector<Row> rows(1);
    bool isClosed = true, isSmooth = false, hasStart = false, hasEnd = false;
    int layer = 0;
    std::istringstream words(part);
    for (std::string word; words >> word;) {
      if (word[0] == '~') isSmooth = true, word.erase(0, 1);
      if (word[0] == '[') hasStart = true, word.erase(0, 1);
      if (word.back() == ']') hasEnd = true, word.pop_back();
      const char first = word[0];
      if (first == '>' || first == '|')
        isClosed = first == '>', rows.emplace_back();
      else if (first == '+' || first == '-')
        for (const Vec& p : rows.end()[-2])
          rows.back().push_back(p + (first == '+' ? 1 : -1) * vectorOf(&word[1]));
      else if (first == '#' || first == '.')
        addLayer(word, layer++);
      else if (first == '^')
        return addFlap(rows[0][0], rows[0][1], number(word[1]));
      else if (first == 's')
        isClosed = false, rows = sheet(word.substr(1));
      else if (first == 't')
        m_turns = {turnOf(word[1]), turnOf(word[2])};
      else if (first >= 'x')
        stretch(first - 'x', word.substr(1), false);
      else if (const size_t o = word.find_first_of("oO"); o != word.npos)
        rows.back() = ring(o ? std::stoi(word) : m_corners, number(word[o + 1]),
                           number(word[o + 2]), m_isRound || word[o] == 'O');
      else if (word.size() > 3)
        rows.back() = rectangle(vectorOf(&word[0]), vectorOf(&word[4]));
      else
        rows.back().push_back(vectorOf(&word[0]));
    }
    if (rows.size() == 1 || hasStart) addPanel(rows[0]);
    if (hasEnd) addPanel(rows.back());
    for (size_t i = 1; i < rows.size(); ++i) addPanels(rows[i - 1], rows[i], isClosed);
    for (size_t k = 0; k < rows[0].size() && isSmooth; ++k) {
      Row column;
      for (const Row& row : rows) column.push_back(row[std::min(k, row.size() - 1)]);
      smooth(column);
    }
  }

  static Row rectangle(const Vec& a, const Vec& c) {
    return {a, a.x == c.x ? Vec(a.x, c.y, a.z) : Vec(c.x, a.y, a.z), c,
            a.z == c.z ? Vec(a.x, c.y, a.z) : Vec(a.x, a.y, c.z)};
  }
  static std::vector<Row> sheet(const std::string& heights) {
    std::vector<Row> rows(1);
    for (char c : heights)
      if (c == '/')
        rows.emplace_back();
      else
        rows.back().push_back(Vec(4.0 * rows.back().size(), 4.0 * (rows.size() - 1), number(c)));
    return rows;
  }
  Row ring(int corners, double radius, double height, bool isRound) {
    const bool isOnPaper = corners == 4 || corners == 8;
    const double half = std::numbers::pi / corners;
    radius = isOnPaper ? radius / std::cos(half) : place(kRadius, radius);
    Row row;
    for (int i = 0; i < corners; ++i) {
      const double angle = (2 * i - 1) * half - std::numbers::pi / 2;
      const double x = radius * std::cos(angle), y = radius * std::sin(angle);
      row.push_back(isOnPaper ? Vec(9 + std::round(x), 9 + std::round(y), height)
                              : Vec(9 + x, 9 + y, height));
    }
    for (int i = 0; i < corners && isRound && radius > 0; ++i) {
      const Vec &a = row[i], &b = row[(i + 1) % corners];
      bend(a, b, (1 / std::cos(half) - 1) * (mix(a, b, 0.5) - Vec(9, 9, height)));
    }
    return row;
  }

  void addLayer(const std::string& picture, int z) {
    int x = 0, y = 0;
    for (char c : picture) {
      const Row low = rectangle(Vec(x, y, z), Vec(x + 1, y + 1, z));
      const Row high = rectangle(Vec(x, y, z + 1), Vec(x + 1, y + 1, z + 1));
      if (c == '#') addPanel(low), addPanel(high), addPanels(low, high, true);
      x = c == '/' ? 0 : x + 1;
      y += c == '/';
    }
  }

  void addFlap(const Vec& a, const Vec& b, double length) {
    Vec middle;
    for (const Vec& p : m_points) middle += p / double(m_points.size());
    const Vec away = mix(a, b, 0.5) - middle;
    const Vec up = a.z != b.z ? Vec(0, -1, 0) : Vec(0, 0, away.z < -1e-9 ? -1 : 1);
    Vec out = nqv::unit(cross(b - a, up));
    if (out * away < 0) out = -out;
    const double angle = between(m_random, m_turns[0], m_turns[1]) * std::numbers::pi / 180;
    const Vec reach = length * (std::cos(angle) * up + std::sin(angle) * out);
    const double cut = m_random() % 2 * 0.1;
    addPanel({a, b, mix(b, a, cut) + reach, mix(a, b, cut) + reach});
  }

  void addPanels(const Row& a, const Row& b, bool isClosed) {
    const auto at = [](const Row& row, size_t i) { return row[std::min(i, row.size() - 1)]; };
    for (size_t i = isClosed ? 0 : 1; i < a.size(); ++i) {
      const size_t before = (i ? i : a.size()) - 1;
      addPanel({at(a, before), at(a, i), at(b, i), at(b, before)});
    }
  }
  void addPanel(const Row& corners) {
    std::vector<int> loop;
    for (const Vec& corner : corners)
      if (const int i = indexOf(corner); std::ranges::find(loop, i) == loop.end())
        loop.push_back(i);
    const std::set<int> key(loop.begin(), loop.end());
    if (loop.size() > 1 && !m_panels.erase(key)) m_panels[key] = loop;
  }
  int indexOf(const Vec& point) {
    const auto isHere = [&](const Vec& p) { return nqv::distance(p, point) < 1e-6; };
    const auto at = std::ranges::find_if(m_points, isHere);
    const int i = int(at - m_points.begin());
    if (at == m_points.end()) m_points.push_back(point);
    return i;
  }

  // A vertex on a straight side divides it.
  std::vector<int> withPointsOnSides(const std::vector<int>& loop) const {
    std::vector<int> points;
    for (size_t i = 0; i < loop.size(); ++i) {
      const int a = loop[i], b = loop[(i + 1) % loop.size()];
      points.push_back(a);
      const Vec side = m_points[b] - m_points[a];
      std::map<double, int> inner;
      for (int k = 0; k < int(m_points.size()) && !m_bows.contains(sideOf(a, b)); ++k) {
        const double f = (m_points[k] - m_points[a]) * side / (side * side);
        const double gap = nqv::distance(m_points[k], m_points[a] + f * side);
        if (f > 1e-6 && f < 1 - 1e-6 && gap < 1e-6) inner[f] = k;
      }
      for (const auto& [f, k] : inner) points.push_back(k);
    }
    return points;
  }

  void bend(const Vec& a, const Vec& b, const Vec& bow) {
    m_bows[sideOf(indexOf(a), indexOf(b))] = bow;
  }
  // The directions at the inner points are those between their neighbours.
  void smooth(const Row& row) {
    const int last = int(row.size()) - 1;
    const auto directionAt = [&](int i) {
      const Vec &a = row[i - 1], &b = row[i], &c = row[i + 1];
      return (c - a) / (nqv::distance(a, b) + nqv::distance(b, c) + 1e-9);
    };
    for (int i = 0; i < last && last > 1; ++i) {
      const double length = nqv::distance(row[i], row[i + 1]);
      if (length < 1e-6) continue;
      const Vec chord = (row[i + 1] - row[i]) / length;
      const Vec start = i ? directionAt(i) : 2 * chord - directionAt(1);
      const Vec end = i + 1 < last ? directionAt(i + 1) : 2 * chord - directionAt(i);
      bend(row[i], row[i + 1], length / 8 * (start - end));
    }
  }

  Random& m_random;
  const int m_corners;
  const bool m_isRound;
  std::array<std::vector<double>, 4> m_axes;  // where their whole numbers lie
  std::array<double, 2> m_turns = {0, 90};
  std::vector<Vec> m_points;
  std::map<std::set<int>, std::vector<int>> m_panels;  // by their corners
  std::map<std::array<int, 2>, Vec> m_bows;
};

}  // namespace krModeling::sketches
