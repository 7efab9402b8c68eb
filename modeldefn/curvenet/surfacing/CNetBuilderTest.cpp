#include <random>

#include "modeldefn/curvenet/surfacing/FaceLoops.h"
#include "modeldefn/curvenet/surfacing/TestSketches.h"

namespace krModeling::sketches {
namespace {

TEST(CNetBuilder, FourCurvesGiveASurface) {
  const Vec corners[4] = {{0, 0, 0}, {40, 0, 0}, {40, 30, 0}, {0, 30, 0}}, bulge(0, 0, 5);
  CNetCrvTopo::Topology topology;
  CNetCrvTopo::Vertex* vertices[4];
  for (int i = 0; i < 4; ++i) vertices[i] = topology.createVertex(krLinear::Point() + corners[i]);
  for (int i = 0; i < 4; ++i) {
    const Vec a = corners[i], b = corners[(i + 1) % 4];
    nq_spline* arch = surfacing::bezierOf({a, mix(a, b, 0.5) + bulge, b}).release();
    nq_bs_ins_kn(1e-8, 1, arch);  // a tiny span changes nothing
    CNetCrvTopo::Curve* curve = topology.createCurve(arch);
    topology.createVertexRef(curve, vertices[i], 0);
    topology.createVertexRef(curve, vertices[(i + 1) % 4], 1);
  }

  const OwnedNetwork network(CNetBuilder().build(topology));
  ASSERT_TRUE(network);
  network->SortFacesByComplexity();
  EXPECT_EQ(network->VerifyConsistentFaces(), 0);
  network->ComputeQuinticBeziers();
  EXPECT_EQ(network->VerifyNetworkContinuity(), 0);
  network->AssignTwists();
  network->ComputeFinalSurfaces();

  ASSERT_EQ(network->Faces(), 1);
  const nq_surface* lid = network->Face(0)->FinalSurface();  // the face's own
  EXPECT_LT(distance(pointAt(lid, 0.5, 0.5), {20, 15, 5}), 1e-7);
  EXPECT_NEAR(normalAt(lid, 0.5, 0.5).z, 1, 1e-9);  // the first curve runs counter-clockwise
}

// The legs of polylines in another order, some turned round.
Polylines shuffled(const Polylines& lines, unsigned seed) {
  std::mt19937 random(seed);
  Polylines legs;
  for (const Polyline& line : lines)
    for (size_t i = 1; i < line.size(); ++i) {
      const int turned = random() % 2;
      legs.push_back({line[i - 1 + turned], line[i - turned]});
      std::swap(legs.back(), legs[random() % legs.size()]);
    }
  return legs;
}

Polylines diagonals(double height) {
  const Vec middle(1.2, 1, height);
  return {{{0, 0, 0}, middle, {2, 2, 0}}, {{2, 0, 0}, middle, {0, 2, 0}}};
}

std::map<int, int> loopsByLength(const Topology& topology) {
  std::map<int, int> loops;
  for (const surfacing::FaceLoop& loop : surfacing::findFaceLoops(topology)) ++loops[loop.size()];
  return loops;
}

// Two outlines above each other and the posts between them.
Polylines box(const Polyline& outline, double bottom, double top) {
  Polylines lines(2);
  for (const Vec& p : outline) {
    lines[0].emplace_back(p.x, p.y, bottom), lines[1].emplace_back(p.x, p.y, top);
    if (lines[0].size() > 1) lines.push_back({lines[0].back(), lines[1].back()});
  }
  return lines;
}

// An open box with 1, 2 or 4 flaps on its rim, each as far out and up as told.
Polylines carton(int flaps, double out, double up) {
  const Polyline rim = path({{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}});
  Polylines lines = box(rim, 0, 3);
  for (int i = 0; i < 4; i += 4 / flaps) {
    const Vec a = rim[i] + Vec(0, 0, 3), b = rim[i + 1] + Vec(0, 0, 3), side = b - a;
    const Vec edge = out / 2 * Vec(side.y, -side.x, 0) + Vec(0, 0, up);
    lines.push_back({a, a + edge, b + edge, b});
  }
  return lines;
}

TEST(FaceLoops, AreFoundHoweverTheCurvesAreListedAndDragged) {
  const Polyline rim = path({{1, 0}, {2, 0}, {2, 2}, {1, 2}, {0, 2}, {0, 0}, {1, 0}});
  const auto boat = [](double breadth, int bays) {
    const Vec stem(-0.2, 0, 1), keel[] = {{0, 0, 0}, {2, 0, -0.1}, {4, 0, -0.2}};
    const auto sheer = [&](int frame, int side) { return Vec(2 * frame, side * breadth, 0.9); };
    Polylines lines{{stem, keel[0]}, {stem, sheer(1, -1)}, {stem, sheer(1, 1)}};
    for (int i = 1; i <= bays; ++i) {
      lines.push_back({keel[i - 1], keel[i]});
      lines.push_back({sheer(i, -1), keel[i], sheer(i, 1)});
      for (int side : {-1, 1})
        if (i > 1) lines.push_back({sheer(i - 1, side), sheer(i, side)});
    }
    return lines;
  };
  Polylines punt{{{0, 0, 0.3}, {0, 0, 0.15}, {0, 0, 0}, {3, 0, 0}}};  // two planks on each side
  for (int side : {-1, 1}) {
    const Vec chine(3, 1.5 * side, 0.15), sheer(3, 2 * side, 0.3);
    punt.push_back({{3, 0, 0}, chine, sheer});
    punt.push_back({{0, 0, 0.15}, chine});
    punt.push_back({{0, 0, 0.3}, sheer});
  }
  const auto trough = [](const Vec& p) {  // leans inwards at both rims
    const double angle = 110 * kPi / 180 * (p.y / 3 - 1);
    return Vec(20 * p.x, std::sin(angle), -std::cos(angle));
  };
  const auto roll = [](const Vec& p) {  // nearly closed
    const double angle = 100 * kPi / 180 * p.y;
    return Vec(20 * p.x, 10 * std::sin(angle), 10 * std::cos(angle));
  };
  const Polyline foot = path({{1, 1}, {2, 1}, {2, 2}, {1, 2}, {1, 1}});
  Polylines block = box(foot, 0, 1);
  block.erase(block.begin());  // its foot is there
  const Polyline barTop =
      path({{0, 1}, {1, 1}, {2, 1}, {3, 1}, {3, 2}, {2, 2}, {1, 2}, {0, 2}, {0, 1}});
  const Polylines across{path({{1, 1}, {1, 2}}), path({{2, 1}, {2, 2}})};
  Polylines bar = box(path({{0, 1}, {3, 1}, {3, 2}, {0, 2}, {0, 1}}), 0, -1);
  bar[0] = barTop;
  Polylines pictureFrame(4);  // four bars with mitred ends
  for (int i = 0; i <= 4; ++i) {
    const double x = (i + 1) / 2 % 2 ? 1 : -1, y = i / 2 % 2 ? 1 : -1;
    const Polyline mitre{{3 * x, 2 * y, 0},
                         {2.6 * x, 1.6 * y, 0},
                         {2.6 * x, 1.6 * y, 0.3},
                         {3 * x, 2 * y, 0.3},
                         {3 * x, 2 * y, 0}};
    for (int k = 0; k < 4; ++k) pictureFrame[k].push_back(mitre[k]);
    if (i < 4) pictureFrame.push_back(mitre);
  }
  Polylines table = box(path({{0, 0}, {3, 0}, {3, 3}, {0, 3}, {0, 0}}), 0, 0.3) + grid(3, 3);
  table.erase(table.begin());  // the grid has it
  for (double x : {0, 2})
    for (double y : {0, 2}) {
      const Polylines leg =
          box(path({{x, y}, {x + 1, y}, {x + 1, y + 1}, {x, y + 1}, {x, y}}), 0, -3);
      table.insert(table.end(), leg.begin() + 1, leg.end());
    }
  const auto crate = [](int count) {  // of count * count compartments, which are closed
    Polylines lines = grid(count, count);
    for (Polyline line : grid(count, count)) {
      for (Vec& p : line) p.z = 1;
      lines.push_back(line);
    }
    for (int x = 0; x <= count; ++x)
      for (int y = 0; y <= count; ++y) lines.push_back({Vec(x, y, 0), Vec(x, y, 1)});
    return lines;
  };
  Polylines envelope{path({{0, 0}, {1.6, 0}, {1.6, 1}, {0, 1}, {0, 0}})};
  envelope.push_back({{0, 0, 0}, {0.8, 0.3, 0.35}, {1.6, 0, 0}});
  envelope.push_back({{1.6, 0, 0}, {1.3, 0.5, 0.4}, {1.6, 1, 0}});
  envelope.push_back({{1.6, 1, 0}, {0.8, 1.3, 0.5}, {0, 1, 0}});
  envelope.push_back({{0, 1, 0}, {-0.25, 0.5, 0.5}, {0, 0, 0}});
  Polylines slab = box(path({{0, 0}, {3, 0}, {3, 3}, {0, 3}, {0, 0}}), -1, 0);
  slab[1] = path({{0, 0}, {3, 0}, {3, 1}, {3, 3}, {1, 3}, {0, 3}, {0, 0}});
  slab.push_back(path({{3, 1}, {1, 1}, {1, 3}}));
  slab.push_back(path({{1, 1}, {3, 3}}));
  const Polyline outer = path({{1, 1}, {-1, 1}, {-1, -1}, {1, -1}, {1, 1}});
  Polyline inner = outer;
  for (Vec& p : inner) p = 0.4 * p;
  Polylines pipe = box(outer, 0, 0.3) + box(inner, 0, 0.3);  // square, with thick walls
  for (int i = 0; i < 4; ++i)
    for (const Vec& up : {Vec(), Vec(0, 0, 0.3)}) pipe.push_back({outer[i] + up, inner[i] + up});
  const auto rounded = [](const Vec& p, double share) {  // 1: squares become circles
    const double side = std::max(std::abs(p.x), std::abs(p.y));
    const double scale = 1 + share * (std::sqrt(2) * side / std::hypot(p.x, p.y) - 1);
    return Vec(scale * p.x, scale * p.y, p.z);
  };
  Polylines hourglass = square() + diagonals(1);
  for (Polyline line : square() + diagonals(1)) {
    for (Vec& p : line) p.z = 2 - p.z;
    hourglass.push_back(line);
  }
  const struct {
    const char* name;
    Polylines lines;
    Mapping map;
    std::map<int, int> loops;  // how many there are of each length
  } cases[] = {
      {"square", square(), flat, {{4, 1}}},
      {"2 x 2", grid(2, 2), flat, {{4, 4}}},
      {"domed grid", grid(5, 4), dome, {{4, 20}}},
      {"long strip", grid(40, 1), flat, {{4, 40}}},
      {"L", ell(), dome, {{4, 3}}},
      {"T", tee(), dome, {{4, 2}, {5, 1}}},
      {"bent cut", {rim, path({{1, 0}, {1.4, 1}, {1, 2}})}, flat, {{5, 2}}},
      {"cut in three legs",
       {path({{1, 0}, {2, 0}, {2, 1}, {2, 2}, {1, 2}, {0, 2}, {0, 1}, {0, 0}, {1, 0}}),
        path({{1, 0}, {1, 0.5}, {1, 1.5}, {1, 2}})},
       flat,
       {{7, 2}}},
      {"two branches to one side",
       {rim, path({{1, 0}, {1, 1}, {1, 2}}), path({{2, 0}, {1, 1}, {2, 2}})},
       flat,
       {{3, 3}, {5, 1}}},
      {"square with diagonals", square() + diagonals(0), dome, {{3, 4}}},
      {"pyramid", square() + diagonals(1), flat, {{3, 4}, {4, 1}}},
      {"box", prism(4, 1), flat, {{4, 6}}},
      {"box with a ring", prism(4, 2), flat, {{4, 10}}},
      {"triangular tube with rings", prism(3, 3), flat, {{3, 2}, {4, 9}}},
      {"round tube", prism(4, 3), tube, {{4, 14}}},
      {"tube of three arcs a ring", prism(3, 2), tube, {{3, 2}, {4, 6}}},
      {"bow", boat(0.5, 1), flat, {{4, 2}}},
      {"racing boat", boat(0.1, 2), flat, {{4, 4}}},
      {"slender boat", boat(0.5, 2), flat, {{4, 4}}},
      {"broad boat", boat(1.5, 2), flat, {{4, 4}}},
      {"flat bow with an upright stem", punt, flat, {{4, 4}}},
      {"trough", grid(2, 6), trough, {{4, 12}}},
      {"rolled sheet", grid(1, 3), roll, {{4, 3}}},
      {"flap on a side",
       {path({{0, 0}, {1, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}}),
        {{1, 0, 0}, {1, 0, 1}, {2, 0, 1}, {2, 0, 0}}},
       flat,
       {{4, 1}, {5, 1}}},
      {"block on a sheet", grid(3, 3) + block, flat, {{4, 13}}},
      {"block on a bar", bar + across + block, flat, {{4, 10}, {6, 2}}},
      {"block on a divided bar", box(barTop, 0, -1) + across + block, flat, {{4, 15}, {8, 1}}},
      {"block within the top of a box",
       box(path({{0, 0}, {3, 0}, {3, 3}, {0, 3}, {0, 0}}), -1, 0) + Polylines{foot} + block +
           Polylines{{{0, 0, 0}, {1, 1, 0}},
                     {{3, 0, 0}, {2, 1, 0}},
                     {{3, 3, 0}, {2, 2, 0}},
                     {{0, 3, 0}, {1, 2, 0}}},
       flat,
       {{4, 14}}},
      {"picture frame", pictureFrame, flat, {{4, 16}}},
      {"deep frame with a loose wire",
       pictureFrame + Polylines{{{3, 2, 0.3}, {3, 2, 0.8}}},
       [](const Vec& p) {
         return Vec(p.x - std::copysign(1, p.x), p.y - std::copysign(1, p.y), 2 * p.z);
       },
       {{4, 16}}},
      {"pipe with walls of quarter arcs",
       pipe,
       [&](const Vec& p) { return rounded(p, 1); },
       {{4, 16}}},
      {"plate with a round hole",
       pipe,
       [&](const Vec& p) { return rounded(p, (1 - std::max(std::abs(p.x), std::abs(p.y))) / 0.6); },
       {{4, 16}}},
      {"wall with a window",
       crate(3),
       [](const Vec& p) { return Vec(p.x, p.y, 0.2 * p.z); },
       {{4, 32}}},
      {"table", table, flat, {{4, 26}, {6, 4}}},
      {"carton with two flaps", carton(2, 0.8, 0.5), flat, {{4, 7}}},
      {"carton with two hanging flaps", carton(2, 0.8, -0.5), flat, {{4, 7}}},
      {"carton with four hanging flaps", carton(4, 0.4, -0.5), flat, {{4, 9}}},
      {"open envelope", envelope, flat, {{3, 4}, {4, 1}}},
      {"outside of a crate",
       crate(2),
       [](const Vec& p) { return Vec(3 * p.x, p.y, 2 * p.z); },
       {{4, 16}}},
      {"bent frame of square blocks",  // or a crate, but then the curves in its middle had no use
       crate(3),
       [](const Vec& p) { return Vec(p.x, p.y, p.z + 0.12 * p.x * p.x); },
       {{4, 32}}},
      {"outside of a narrow crate",
       crate(2),
       [](const Vec& p) { return Vec(2 * p.x, 0.2 * p.y, p.z); },
       {{4, 16}}},
      {"one of two pyramids that meet at their tips", hourglass, flat, {{3, 4}, {4, 1}}},
      {"slab with an L and two triangles on top", slab, flat, {{3, 2}, {4, 3}, {5, 2}, {6, 1}}},
  };
  for (const auto& c : cases)
    for (unsigned seed = 0; seed < 12; ++seed) {
      const auto topology = sketch(shuffled(c.lines, seed), c.map, 1);
      topology->removeDanglingGeomtry();  // as CNetBuilder does
      EXPECT_EQ(loopsByLength(*topology), c.loops) << c.name << ", seed " << seed;

      for (CNetCrvTopo::Vertex* vertex : topology->getVertices()) {
        double shortest = HUGE_VAL;
        for (const CNetCrvTopo::VertexRef* ref : vertex->refs)
          shortest = std::min(shortest, surfacing::lengthOf(ref->curve->spline.get()));
        Vec step;
        step[seed % 3] = (seed % 2 ? 0.1 : -0.1) * shortest;
        drag(*vertex, step);
        EXPECT_EQ(loopsByLength(*topology), c.loops) << c.name << ", seed " << seed << ", dragged";
        drag(*vertex, -step);
      }
    }
}

// Its outline and its opening would be panels as well, and there are as many of them.
TEST(FaceLoops, AMitredFrameWithUnevenBarsHasNoPanelOverItsOpening) {
  const Polyline edge = path({{0, 0}, {7.9, 0}, {7.9, 11.3}, {0, 11.3}, {0, 0}});
  const Polyline opening = path({{0.9, 1.2}, {7.1, 1.2}, {7.1, 9.9}, {0.9, 9.9}, {0.9, 1.2}});
  Polylines frame = box(edge, 0, 1.7) + box(opening, 0, 1.7);
  for (int i = 0; i < 4; ++i)
    for (const Vec& up : {Vec(), Vec(0, 0, 1.7)}) frame.push_back({edge[i] + up, opening[i] + up});
  for (unsigned seed = 0; seed < 12; ++seed) {
    const auto topology = sketch(shuffled(frame, seed), flat, 1);
    double area = 0;
    for (const surfacing::FaceLoop& loop : surfacing::findFaceLoops(*topology)) {
      Vec twice;
      for (const surfacing::LoopEdge& e : loop)
        twice += cross(e.start()->position.asVector(), e.end()->position.asVector());
      area += twice.length() / 2;
    }
    const double fronts = 7.9 * 11.3 - 6.2 * 8.7, sides = 1.7 * (7.9 + 11.3 + 6.2 + 8.7);
    EXPECT_NEAR(area, 2 * (fronts + sides), 1e-9) << seed;
  }
}

// Its stiles run through. The rails lie between them, and the bars between the rails. Only windows
// of few panes are found if the joints of their frame also show at its sides.
TEST(FaceLoops, AWindowOfSeveralPanesHasItsFrameAndIsOpen) {
  for (int panes : {2, 3, 5}) {
    const double end = 4 * panes + 1;
    Polylines window = box(path({{0, 0},
                                 {1, 0},
                                 {end - 1, 0},
                                 {end, 0},
                                 {end, 14},
                                 {end - 1, 14},
                                 {1, 14},
                                 {0, 14},
                                 {0, 0}}),
                           0, 1);
    std::map<int, int> loops{{4, 6 + 6 * panes}, {6, 4}};  // stiles have six sides
    loops[2 + 2 * panes] += 4;                             // rails
    if (panes > 3) {
      std::erase_if(window, [&](const Polyline& line) {
        return line.size() == 2 && line[0].x == line[1].x &&
               (line[0].x == 1 || line[0].x == end - 1);
      });
      loops[4] -= 6, loops[8] += 2;
    }
    for (double x = 1; x < end; x += 4)
      window = window + box(path({{x, 1}, {x + 3, 1}, {x + 3, 13}, {x, 13}, {x, 1}}), 0, 1);
    for (double z : {0, 1})
      for (double y : {1, 13}) {
        for (double x = 4; x + 1 < end; x += 4) window.push_back({{x, y, z}, {x + 1, y, z}});
        for (double x : {1.0, end - 1}) window.push_back({{x, y, z}, {x, y > 1 ? 14.0 : 0.0, z}});
      }
    for (unsigned seed = 0; seed < 6; ++seed)
      EXPECT_EQ(loopsByLength(*sketch(shuffled(window, seed), flat, 1)), loops)
          << panes << " panes, seed " << seed;
  }
}

// It runs within the dome, so it is no side of the triangles in which it ends.
TEST(FaceLoops, ADomeOfTrianglesKeepsThemBesideATieRodThatWasDrawnFirst) {
  const auto at = [](double corner, double radius, double height) {
    return Vec(radius * std::cos(corner * kPi / 3), radius * std::sin(corner * kPi / 3), height);
  };
  Polylines dome;
  for (int i = 0; i < 6; ++i) {
    const Vec foot = at(i, 10, 0), knee = at(i + 0.5, 6, 3);
    dome.push_back({foot, at((i + 1) % 6, 10, 0), knee, foot});
    dome.push_back({at((i + 1) % 6 + 0.5, 6, 3), knee, {0, 0, 5}});
  }
  for (unsigned seed = 0; seed < 12; ++seed) {
    Polylines lines = shuffled(dome, seed);
    lines.insert(lines.begin(), {at(0.5, 6, 3), at(3.5, 6, 3)});
    EXPECT_EQ(loopsByLength(*sketch(lines, flat, 1)), (std::map<int, int>{{3, 18}, {6, 1}}))
        << seed;
  }
}

TEST(FaceLoops, AFlatLensHasBothItsSides) {
  constexpr int kCorners = 12;
  const auto rim = [](int i) {
    const double angle = 2 * kPi * (i % kCorners) / kCorners;
    return Vec(std::cos(angle), std::sin(angle), 0);
  };
  for (double height : {0.05, 0.1, 0.3}) {
    Polylines lines;
    for (int i = 0; i < kCorners; ++i) {
      lines.push_back({rim(i), rim(i + 1)});
      lines.push_back({{0, 0, height}, rim(i), {0, 0, -height}});
    }
    const auto topology = sketch(lines, flat, 1);
    const std::vector<surfacing::FaceLoop> loops = surfacing::findFaceLoops(*topology);
    EXPECT_EQ(loops.size(), 2 * kCorners) << height;
    for (const surfacing::FaceLoop& loop : loops) EXPECT_EQ(loop.size(), 3) << height;
  }
}

TEST(FaceLoops, ABuildingOfRoomsOnTwoFloorsHasItsOutsideAlsoIfInnerCurvesWereDrawnFirst) {
  Polylines rooms;
  for (int x = 0; x <= 4; ++x)
    for (int y = 0; y <= 2; ++y)
      for (int z = 0; z <= 2; ++z) {
        if (x > 0) rooms.push_back({Vec(x - 1, y, z), Vec(x, y, z)});
        if (y > 0) rooms.push_back({Vec(x, y - 1, z), Vec(x, y, z)});
        if (z > 0) rooms.push_back({Vec(x, y, z - 1), Vec(x, y, z)});
      }
  const auto isInner = [](const Polyline& line) {
    const Vec p = mix(line[0], line[1], 0.5);
    return p.x > 0 && p.x < 4 && p.y > 0 && p.y < 2 && p.z > 0 && p.z < 2;
  };
  const auto inMetres = [](const Vec& p) { return Vec(4 * p.x, 5 * p.y, 2.7 * p.z); };
  for (unsigned seed = 0; seed < 40; ++seed) {
    Polylines lines = shuffled(rooms, seed);
    if (seed % 2) std::ranges::partition(lines, isInner);
    EXPECT_EQ(loopsByLength(*sketch(lines, inMetres, 1)), (std::map<int, int>{{4, 40}})) << seed;
  }
}

// The box beside it would else have a lid, and no wall under the flap.
TEST(FaceLoops, AFlapOrADrawerLeavesABoxOpenWhereItCoversIt) {
  Polylines drawer = carton(1, 0, 1);  // the opening is its front
  drawer.push_back({{0, 0, 4}, {0, 1, 4}, {2, 1, 4}, {2, 0, 4}});
  const auto bent = [](const Vec& p) { return Vec(p.x, p.y, p.z - 0.15 * p.x * p.x); };
  for (const Polylines& lines :
       {carton(1, 0, 0.5), carton(1, 0.5, 0.9), carton(1, -1, 0.5), drawer})
    for (unsigned seed = 0; seed < 24; ++seed) {
      const auto topology = sketch(shuffled(lines, seed), seed % 2 ? Mapping(bent) : flat);
      const auto loops = surfacing::findFaceLoops(*topology);
      const auto opening = std::ranges::max_element(loops, {}, &surfacing::FaceLoop::size);
      EXPECT_GE(opening->size(), 6) << seed;
      for (const surfacing::LoopEdge& edge : *opening)
        EXPECT_GE(edge.start()->position.z, 2) << lines.size() << " lines, seed " << seed;
    }
}

TEST(FaceLoops, TheFirstRunsWithTheFirstCurveAlsoWhereFlapsAreTurned) {
  for (int flaps : {1, 2, 4})
    for (unsigned seed = 0; seed < 12; ++seed) {
      const auto topology = sketch(shuffled(carton(flaps, 0.4, -0.5), seed));
      const auto loops = surfacing::findFaceLoops(*topology);
      EXPECT_EQ(loops[0][0].curve, *topology->getCurves().begin())
          << flaps << " flaps, seed " << seed;
      EXPECT_FALSE(loops[0][0].reversed) << flaps << " flaps, seed " << seed;
    }
}

// It has ten sides, but four corners, so it would get a surface.
TEST(FaceLoops, TheOutlineOfAWallWithABalconyIsNoFace) {
  Polylines lines = grid(2, 3);
  lines.push_back({{1, 2, 0}, {1, 2, 0.6}, {2, 2, 0.6}, {2, 2, 0}});
  lines.push_back({{1, 2, 0.6}, {1, 2.3, 0.6}, {2, 2.3, 0.6}, {2, 2, 0.6}});
  for (unsigned seed = 0; seed < 12; ++seed)
    EXPECT_FALSE(loopsByLength(*sketch(shuffled(lines, seed))).contains(10)) << seed;
}

TEST(FaceLoops, ABlockOnTheCornerOfASheetKeepsItsWalls) {
  Polylines lines = grid(3, 3);
  const Polyline top{{0, 0, 1}, {1, 0, 1}, {1, 1, 1}, {0, 1, 1}, {0, 0, 1}};
  lines.push_back(top);
  for (int i = 0; i < 4; ++i) lines.push_back({{top[i].x, top[i].y, 0}, top[i]});
  EXPECT_EQ(loopsByLength(*sketch(lines)), (std::map<int, int>{{4, 13}}));
}

TEST(CNetBuilder, ATubeOfTwoHalfCylindersHasTwoWalls) {
  for (unsigned seed = 0; seed < 12; ++seed) {
    const auto topology = sketch(shuffled(prism(2, 1), seed));
    std::map<double, int> arcs;  // by height
    for (CNetCrvTopo::Curve* curve : topology->getCurves()) {
      const Vec a = at(curve->spline.get(), 0), b = at(curve->spline.get(), 1);
      if (a.z != b.z) continue;
      const Vec bulge(0, arcs[a.z]++ ? 2 : -2, 0);
      curve->spline = surfacing::bezierOf({a, a + bulge, b + bulge, b}).release();
    }
    const OwnedNetwork network(CNetBuilder().build(*topology));
    ASSERT_EQ(network->Faces(), 2) << seed;
    surface(*network);
    const double y = pointAt(network->Face(0)->FinalSurface(), 0.5, 0.5).y;
    EXPECT_NEAR(std::abs(y), 1.5, 1e-6) << seed;
    EXPECT_NEAR(pointAt(network->Face(1)->FinalSurface(), 0.5, 0.5).y, -y, 1e-6) << seed;
  }
}

TEST(FaceLoops, OfTwoHalfRingsAWallTakesThoseOnOneSide) {
  const auto oblique = [](const Vec& p) { return p + (p.z + 1) * Vec(0, 2, 0); };
  const auto plate = [](const Vec& p) { return Vec(p.x, p.y + 4 * p.z, 0.3 * p.z); };
  const auto camber = [](const Vec& p) { return p + Vec(0, 2 * (1.4 - p.x * p.x / 1.4), 0); };
  const auto bend = [](double angle) {
    return [angle](const Vec& p) {
      const double a = angle * (p.z + 1) / 2 * kPi / 180;
      return Vec(p.x, (p.y + 4) * std::cos(a), (p.y + 4) * std::sin(a));
    };
  };
  Polylines split = prism(2, 1);
  split.back().insert(split.back().begin() + 1, mix(split.back()[0], split.back()[1], 0.3));
  const struct {
    const char* name;
    Polylines lines;
    Mapping map;
    int walls;
  } cases[] = {{"oblique", prism(2, 1), oblique, 2},
               {"elbow", prism(2, 1), bend(90), 2},
               {"half a ring", prism(2, 1), bend(180), 2},
               {"with a ring between", prism(2, 2), flat, 4},
               {"wing whose sections bow to one side", prism(2, 3), camber, 6},
               {"split seam", split, flat, 2},
               {"oblique with a split seam", split, oblique, 2},
               {"plate with a lens at each end", prism(2, 1), plate, 0}};
  for (const auto& c : cases)
    for (unsigned seed = 0; seed < 12; ++seed) {
      std::map<double, int> arcs;  // by height
      Topology topology;
      std::map<CNetCrvTopo::Curve*, double> sides;
      std::map<std::array<double, 3>, CNetCrvTopo::Vertex*> vertices;
      for (const Polyline& leg : shuffled(c.lines, seed)) {
        const double side = leg[0].z != leg[1].z ? 0 : arcs[leg[0].z]++ ? 1 : -1;
        const auto arched = [&](const Vec& p) {
          return c.map(p + Vec(0, side * (1.4 - p.x * p.x / 1.4), 0));
        };
        CNetCrvTopo::Vertex* ends[2];
        for (int end : {0, 1}) {
          CNetCrvTopo::Vertex*& vertex = vertices[{leg[end].x, leg[end].y, leg[end].z}];
          if (!vertex) vertex = topology.createVertex(krLinear::Point() + c.map(leg[end]));
          ends[end] = vertex;
        }
        sides[topology.createCurve(imageOf(leg[0], leg[1], arched).release(), ends[0], ends[1])] =
            side;
      }
      int walls = 0;
      for (const surfacing::FaceLoop& loop : surfacing::findFaceLoops(topology)) {
        double side = 0;
        for (const surfacing::LoopEdge& edge : loop) side += sides[edge.curve];
        walls += std::abs(side) == 2;
      }
      EXPECT_EQ(walls, c.walls) << c.name << ", seed " << seed;
    }
}

TEST(FaceLoops, ALanternsPanelsEndAtItsRibsWhichAreLeaves) {
  Polylines lines = prism(5, 1);
  lines = lines + Polylines(lines.begin() + 2, lines.end());  // each upright twice
  for (unsigned seed = 0; seed < 12; ++seed) {
    const auto topology = sketch(shuffled(lines, seed));
    std::map<std::array<double, 2>, int> ribs;  // by place
    std::map<CNetCrvTopo::Curve*, int> sides;
    for (CNetCrvTopo::Curve* curve : topology->getCurves()) {
      const Vec a = at(curve->spline.get(), 0), b = at(curve->spline.get(), 1);
      if (a.z == b.z) continue;
      sides[curve] = ribs[{a.x, a.y}]++ ? 1 : -1;
      const Vec bulge = 0.02 * sides[curve] * Vec(-a.y, a.x, 0) + 0.2 * Vec(a.x, a.y, 0);
      curve->spline = surfacing::bezierOf({a, a + bulge, b + bulge, b}).release();
    }
    const std::vector<surfacing::FaceLoop> loops = surfacing::findFaceLoops(*topology);
    EXPECT_EQ(loops.size(), 12) << seed;  // with the bottom and the top
    for (const surfacing::FaceLoop& loop : loops) {
      int sum = 0;
      for (const surfacing::LoopEdge& edge : loop) sum += sides[edge.curve];
      EXPECT_EQ(sum, 0) << seed;
    }
  }
}

TEST(FaceLoops, ARoundLidMayTouchTheSidesOfANut) {
  for (int sides : {4, 6, 7})
    for (bool hasLinesDownTheWalls : {false, true}) {
      const double reach = 1 / std::cos(kPi / sides);
      const auto place = [&](double side, double radius, double z) {
        const double angle = 2 * kPi * side / sides;
        return Vec(radius * std::cos(angle), radius * std::sin(angle), z);
      };
      Topology nut;
      const auto draw = [&](CNetCrvTopo::Vertex* a, const Vec& towards, CNetCrvTopo::Vertex* b) {
        const Vec start = a->position.asVector(), end = b->position.asVector();
        nut.createCurve(surfacing::bezierOf({start, towards, end}).release(), a, b);
      };
      std::vector<CNetCrvTopo::Vertex*> middlesBelow(sides), cornersBelow(sides);
      for (double z : {-1, 1}) {
        std::vector<CNetCrvTopo::Vertex*> middles, corners;
        for (int i = 0; i < sides; ++i) {
          middles.push_back(nut.createVertex(krLinear::Point() + place(i, 1, z)));
          corners.push_back(nut.createVertex(krLinear::Point() + place(i + 0.5, reach, 0.8 * z)));
        }
        for (int i = 0; i < sides; ++i) {
          const int next = (i + 1) % sides;
          const Vec uncut = place(i + 0.5, reach, z);
          draw(middles[i], uncut, middles[next]);
          draw(middles[i], mix(place(i, 1, z), uncut, 0.5), corners[i]);
          draw(corners[i], mix(place(next, 1, z), uncut, 0.5), middles[next]);
          if (cornersBelow[i]) draw(cornersBelow[i], place(i + 0.5, reach, 0), corners[i]);
          if (middlesBelow[i] && hasLinesDownTheWalls)
            draw(middlesBelow[i], place(i, 1, 0), middles[i]);
        }
        middlesBelow = middles, cornersBelow = corners;
      }
      std::map<int, int> loops{{3, 2 * sides}};
      loops[sides] += 2;
      hasLinesDownTheWalls ? loops[4] += 2 * sides : loops[6] += sides;
      EXPECT_EQ(loopsByLength(nut), loops);
    }
}

// It decides on which side all faces are.
TEST(FaceLoops, OfTheFacesAtTheFirstCurveTheSmallerOrEarlierRunsWithIt) {
  const Polyline shared = path({{0, 0}, {0, 1}}), left = path({{0, 1}, {-1, 1}, {-1, 0}, {0, 0}}),
                 right = path({{0, 1}, {1, 1}, {1, 0}, {0, 0}}),
                 tip = path({{0, 1}, {4, 0.5}, {0, 0}});  // fewer sides, but longer
  const struct {
    Polylines lines;
    bool isRight;
  } cases[] = {
      {{shared, left, right}, false}, {{shared, right, left}, true}, {{shared, left, tip}, true}};
  for (const auto& c : cases) {
    const auto topology = sketch(c.lines);
    const std::vector<surfacing::FaceLoop> loops = surfacing::findFaceLoops(*topology);
    ASSERT_EQ(loops.size(), 2);
    EXPECT_EQ(loops[0][0].curve, *topology->getCurves().begin());
    EXPECT_FALSE(loops[0][0].reversed);
    EXPECT_EQ(loops[0][1].end()->position.x > 0, c.isRight);
  }
}

TEST(CNetBuilder, BuildsWhatHangsOnTheFirstCurve) {
  const Polyline corner = path({{0, 0}, {-1, 0}, {-1, -1}, {0, -1}, {0, 0}});
  const Polyline hexagon = path({{0, 0}, {1, 0}, {2, 1}, {1, 2}, {0, 2}, {-1, 1}, {0, 0}});
  const struct {
    const char* name;
    Polylines lines;
    int faces;  // -1: no network
  } cases[] = {
      {"nothing", {}, -1},
      {"an open line", {path({{0, 0}, {1, 0}, {1, 1}})}, -1},
      {"a loose end first", Polylines{path({{-2, -1}, {-1, 0}, {0, 0}})} + square(), 1},
      {"a bridge first",
       Polylines{path({{-1, 0}, {0, 0}}), path({{-1, 0}, {-2, 0}, {-2, 1}, {-1, 1}, {-1, 0}})} +
           square(),
       1},
      {"a grid at one vertex", Polylines{corner} + grid(9, 9), 1},
      {"six sides", {hexagon}, 0},
  };
  for (const auto& c : cases) {
    const OwnedNetwork network = build(c.lines);
    EXPECT_EQ(network ? network->Faces() : -1, c.faces) << c.name;
  }
}

TEST(CNetBuilder, RefusesMissingAndUnsoundCurves) {
  const auto topology = sketch(square());
  CNetCrvTopo::Curve* first = *topology->getCurves().begin();
  first->spline->first->next->crd[0] = NAN;
  EXPECT_EQ(CNetBuilder().build(*topology), nullptr);
  first->spline = nullptr;
  EXPECT_EQ(CNetBuilder().build(*topology), nullptr);

  CNetInterface infos = interfaceOf(square()[0], flat);
  infos.VertexList()[0]->Spline(0, infos.VertexList()[0]->Spline(1));
  infos.MakeG1Edges();
  EXPECT_EQ(infos.BuildNetwork(), nullptr);
}

TEST(CNetBuilder, FaceInfosOutliveTheCurvesTheyCameFrom) {
  const OwnedNetwork network = build(triangle(), dome);
  ASSERT_EQ(network->Faces(), 3);
  for (const CNetFace* face : network->FaceList()) {
    EXPECT_TRUE(face->Quadrified());
    for (const CNetSegmentInfo* info : face->FaceInfo()->SegmentList())
      EXPECT_LT(distance(at(info->Spline(), info->RevSpline()), info->V1()->Position()), 1e-9);
  }
}

TEST(CNetFaceInfo, AGapIsACornerAtEveryJoint) {
  for (int gapAt = 0; gapAt < 2; ++gapAt) {
    CNetInterface infos =
        interfaceOf(path({{1, 0}, {2, 0}, {3, 0}, {3, 1}, {0, 1}, {0, 0}, {1, 0}}), flat);
    infos.MakeG1Edges();
    EXPECT_EQ(infos.FaceList()[0]->Edges(), 4);
    infos.FaceList()[0]->Segment(gapAt)->Spline()->first->crd[0] += 0.01;
    infos.MakeG1Edges();
    EXPECT_EQ(infos.FaceList()[0]->Edges(), 5) << gapAt;
  }
}

TEST(FaceSplit, ATriangleIsCutAtItsShortestSideAndKeepsWhatItHad) {
  // The left side has a joint near to where it would be cut.
  CNetInterface infos = interfaceOf(path({{0, 0}, {1, 0}, {0, 3}, {0, 1.9}, {0, 0}}), flat);
  const OwnedSurface contact = surfaceLike(plane);
  CNetFaceInfo* face = infos.FaceList()[0];
  face->Segment(0)->ContactSurface(contact);
  face->CNFace(reinterpret_cast<cn_face*>(&infos));
  infos.MakeG1Edges();
  infos.FindAndSplitNSidedFaces();

  ASSERT_EQ(infos.VertexList().size(), 7);
  EXPECT_LT(distance(infos.VertexList()[4]->Position(), {0.5, 0, 0}), 1e-6);
  EXPECT_LT(distance(infos.VertexList()[5]->Position(), {0.4, 1.8, 0}), 1e-6);
  EXPECT_EQ(face->Segments(), 6);
  ASSERT_EQ(infos.FaceList().size(), 4);
  int contacts = 0;
  for (int i = 1; i < 4; ++i) {
    EXPECT_EQ(infos.FaceList()[i]->Edges(), 4);
    EXPECT_EQ(infos.FaceList()[i]->CNFace(), face->CNFace());
    for (const CNetSegmentInfo* segment : infos.FaceList()[i]->SegmentList())
      contacts += segment->ContactSurface() == contact;
  }
  EXPECT_EQ(contacts, 2);
}

TEST(FaceSplit, AHoleInASmoothSurfaceIsFilledWithoutACrease) {
  const OwnedSurface roof = surfaceLike(
      [](double u, double v) { return Vec(10 * std::sin(2 * u), 20 * v, 10 * std::cos(2 * u)); });
  for (const Polylines& hole : {triangle(), pentagon()}) {
    CNetInterface infos = interfaceOf(
        hole[0], [&](const Vec& p) { return pointAt(roof, 0.3 + 0.2 * p.x, 0.2 + 0.2 * p.y); });
    for (CNetSegmentInfo* side : infos.FaceList()[0]->SegmentList()) {
      side->ContactSurface(roof);
      side->Continuity(1);
    }
    infos.MakeG1Edges();
    infos.FindAndSplitNSidedFaces();
    const OwnedNetwork network(infos.BuildNetwork());
    surface(*network);
    forEachSide(*network, [](CNetFace& face, int side) {
      for (const CNetNetworkSegment* segment : face.Edge(side)->SegmentList())
        EXPECT_LT(deviationAlong(*segment).angle, 2e-3);
    });
  }
}

// Both are cut at the same point of the side that they share.
TEST(FaceSplit, PentagonsSideBySideKeepTheirCrease) {
  const struct { double curvature, degrees; } cases[] = {{0.02, 0}, {0, 5}, {0, 40}};
  for (const auto& c : cases) {
    const double crease = c.degrees * kPi / 180;
    Polylines pair{path({{-4, 0}, {4, 0}, {5, 4}, {0, 7}, {-5, 4}, {-4, 0}}),
                   path({{4, 0}, {5, -4}, {0, -7}, {-5, -4}, {-4, 0}})};
    for (Polyline& line : pair)
      for (Vec& p : line) p.z = -std::tan(crease / 2) * std::abs(p.y);
    const OwnedNetwork network =
        build(pair, [&](const Vec& p) { return p - Vec(0, 0, c.curvature * p.length2()); });
    ASSERT_EQ(network->Faces(), 4);
    if (crease == 0) askForTangency(*network);
    surface(*network);
    forEachSide(*network, [&](CNetFace& face, int side) {
      const CNetNetworkSegment& segment = *face.Edge(side)->Segment(0);
      const bool isShared = std::abs(at(segment.Spline(), 0.5).y) < 1e-6;
      EXPECT_NEAR(deviationAlong(segment).angle, isShared ? 2 * std::sin(crease / 2) : 0, 1e-3);
    });
  }
}

// At the tips the faces lie back to back, between the same two curves or nearly so.
TEST(FaceSplit, AKayakKeepsAllFacesOfBothEnds) {
  const auto section = [](const Vec& p) {
    return Vec(0, std::cos(kPi * p.x), 0.6 * std::sin(kPi * p.x));
  };
  for (bool hasKeel : {false, true})
    for (double slope : {2.0, 0.1, 0.0}) {  // of the ends
      const auto body = [&](const Vec& p) {
        const double r = std::abs(p.y) + std::abs(p.z);
        const double breadth = r * (slope + r * (3 - 2 * slope + r * (slope - 2)));
        const Vec out = unit({0, p.y, p.z});
        return Vec(5 * p.x, breadth * out.y, 0.6 * breadth * out.z);
      };
      Polylines lines{path({{-1, 0}, {0, 1}, {1, 0}}), path({{-1, 0}, {0, -1}, {1, 0}})};
      if (hasKeel) lines.push_back({{-1, 0, 0}, {0, 0, -1}, {1, 0, 0}});
      const auto topology = sketch(lines, body);
      if (!hasKeel) topology->createVertex(krLinear::Point(0, 0, -0.6));
      const std::vector<CNetCrvTopo::Vertex*> vertices(topology->getVertices().begin(),
                                                       topology->getVertices().end());
      const auto addSection = [&](double from, double to, int start, int end) {
        topology->createCurve(imageOf({from, 0, 0}, {to, 0, 0}, section).release(), vertices[start],
                              vertices[end]);
      };
      addSection(0, 1, 1, 3);
      addSection(1, 1.5, 3, 4);
      addSection(1.5, 2, 4, 1);
      const OwnedNetwork network(CNetBuilder().build(*topology));
      int thirds = 0;  // a face with a tip stays whole
      for (const CNetFace* face : network->FaceList()) thirds += face->Quadrified() ? 1 : 3;
      EXPECT_EQ(thirds, hasKeel ? 18 : 12) << slope;
    }
}

// The centre lies close to a knot of the triangle's patch.
TEST(FaceSplit, NewCurvesRunEvenlyUpToTheirEnds) {
  const Polylines lines = grid(2, 2) + Polylines{path({{0, 0}, {1, 1}, {2, 2}})};
  for (unsigned seed = 0; seed < 4; ++seed)
    forEachSide(*build(shuffled(lines, seed), dome), [&](CNetFace& face, int side) {
      for (CNetEnd end : surfacing::kBothEnds) {
        const CNetCurvePoint at = face.Edge(side)->Eval(end);
        EXPECT_LT(at.second.length(), at.first.length()) << seed;
      }
    });
}

// All curves run evenly, so they are cut at these shares of their domains.
TEST(FaceSplit, ATriangleMayBeCutRightBesideAKnot) {
  const auto roof = [](const Vec& p) {
    return Vec(600 * p.x, 1500 * std::sin(0.6 * p.y), 1500 * std::cos(0.6 * p.y));
  };
  const auto topology = sketch(grid(2, 1) + Polylines{path({{0, 0}, {1, 1}})}, roof);
  for (CNetCrvTopo::Curve* curve : topology->getCurves())
    for (double share : {0.4, 0.5, 0.6}) nq_bs_add_kn(share + 1e-8, 1, curve->spline.get());
  const OwnedNetwork network(CNetBuilder().build(*topology));
  askForTangency(*network);
  surface(*network);
  for (const CNetFace* face : network->FaceList())
    for (double u : Interval().divide(10))
      for (double v : Interval().divide(10)) {
        const Vec point = pointAt(face->FinalSurface(), u, v);
        EXPECT_NEAR(std::hypot(point.y, point.z), 1500, 1);
      }
}

TEST(FaceSplit, ATriangleIsCutAlikeHoweverFastItsSidesRun) {
  for (int fastAtEnd = 0; fastAtEnd < 8; ++fastAtEnd) {  // a bit for each side
    const auto topology = sketch({path({{0, 0}, {1, 0}, {0, 1.1}, {0, 0}})});
    for (CNetCrvTopo::Curve* side : topology->getCurves()) {
      const Vec a = at(side->spline.get(), 0), b = at(side->spline.get(), 1);
      const double share = fastAtEnd >> side->id & 1 ? 0.05 : 0.95;
      side->spline = surfacing::bezierOf({a, mix(a, b, share), b}).release();
    }
    const OwnedNetwork network(CNetBuilder().build(*topology));
    ASSERT_EQ(network->Faces(), 3) << fastAtEnd;
    EXPECT_LT(distance(network->Vertex(6)->Position(), {0.3, 0.44, 0}), 1e-3) << fastAtEnd;
  }
}

bool meetsItsCurves(CNetNetwork& network) {
  surface(network);
  bool meets = true;
  forEachSide(network, [&](CNetFace& face, int side) {
    int g0, g1;
    meets &= face.EdgeFitStatus(side, &g0, &g1) == 1;
  });
  return meets;
}

TEST(CNetBuilder, HandlesMayLieInTheEndsOfTheirCurves) {
  const struct {
    const char* name;
    Polylines lines;
    int faces;
  } cases[] = {{"box", prism(4, 1), 6},
               {"sheet", grid(3, 3), 9},
               {"pyramid", square() + diagonals(1), 13},
               {"faces that end amid a side", tee(), 3}};
  for (const auto& c : cases)
    for (double handle : {0.0, 0.3}) {  // at the start; the end has none
      SCOPED_TRACE(c.name + std::to_string(handle));
      const auto topology = sketch(c.lines);
      for (CNetCrvTopo::Curve* curve : topology->getCurves()) {
        const Vec a = at(curve->spline.get(), 0), b = at(curve->spline.get(), 1);
        curve->spline = surfacing::bezierOf({a, mix(a, b, handle), b, b}).release();
      }
      const OwnedNetwork network(CNetBuilder().build(*topology));
      ASSERT_TRUE(network);
      EXPECT_EQ(network->Faces(), c.faces);
      EXPECT_TRUE(meetsItsCurves(*network));
      for (const CNetFace* face : network->FaceList()) {
        const nq_surface* s = face->FinalSurface();
        EXPECT_LT(distance(normalAt(s, 0.5, 0), normalAt(s, 0.5, 0.5)), 1e-6);
      }
    }
}

TEST(CNetBuilder, ABentCurveWithoutHandlesStaysWhereItIs) {
  const auto topology = sketch(square());
  for (CNetCrvTopo::Curve* curve : topology->getCurves()) {
    const Vec a = at(curve->spline.get(), 0), b = at(curve->spline.get(), 1);
    curve->spline = surfacing::bezierOf({a, a, mix(a, b, 0.5) + Vec(0, 0, 1), b}).release();
  }
  const OwnedNetwork network(CNetBuilder().build(*topology));
  ASSERT_EQ(network->Faces(), 1);
  EXPECT_TRUE(meetsItsCurves(*network));
  for (const CNetCrvTopo::Curve* curve : topology->getCurves())
    for (double t : Interval().divide(10)) {
      const Vec point = at(curve->spline.get(), t);
      EXPECT_LT(distance(footOf(network->Face(0)->FinalSurface(), point).point, point), 1e-6);
    }
}

TEST(CNetBuilder, ACurveOfSeveralPiecesMayEndWithoutAHandle) {
  const auto topology = sketch(pentagon(), dome, 4);
  const nq_cnd* end = nq_cnd_bs_right((*topology->getCurves().begin())->spline.get());
  std::copy_n(end->crd, 3, end->prev->crd);
  const OwnedNetwork network(CNetBuilder().build(*topology));
  ASSERT_TRUE(network);
  EXPECT_TRUE(meetsItsCurves(*network));
}

TEST(FaceSplit, ATriangleMayHaveAHalfRoundSide) {
  const auto halfCircle = [](const Vec& p) {
    return Vec(-std::cos(kPi * p.x), std::sin(kPi * p.x), 0);
  };
  for (double height : {0.0, 0.001, 0.5}) {
    const auto topology =
        sketch({path({{-1, 0}, {1, 0}}), {{1, 0, 0}, {0.1, -1, height}, {-1, 0, 0}}});
    (*topology->getCurves().begin())->spline = imageOf({}, {1, 0, 0}, halfCircle).release();
    const OwnedNetwork network(CNetBuilder().build(*topology));
    EXPECT_EQ(network->Faces(), height == 0 ? 3 : 1) << height;  // 1: a cone
    askForTangency(*network);
    EXPECT_TRUE(meetsItsCurves(*network)) << height;
  }
}

TEST(FaceSplit, StraightSeamsAndArcsMakeACone) {
  const auto rim = [](const Vec& p) { return Vec(std::cos(p.x), std::sin(p.x), 0); };
  const Vec tip(0, 0, 2.5);
  for (int gores : {1, 2, 3, 5}) {
    const double angle = gores == 1 ? 2 : 2 * kPi / gores;
    Topology topology;
    CNetCrvTopo::Vertex* top = topology.createVertex(krLinear::Point() + tip);
    std::vector<CNetCrvTopo::Vertex*> feet;
    for (int i = 0; i < std::max(gores, 2); ++i) {
      const Vec foot = rim({i * angle, 0, 0});
      feet.push_back(topology.createVertex(krLinear::Point() + foot));
      topology.createCurve(surfacing::bezierOf({foot, tip}).release(), feet[i], top);
    }
    for (int i = 0; i < gores; ++i)
      topology.createCurve(imageOf({i * angle, 0, 0}, {(i + 1) * angle, 0, 0}, rim).release(),
                           feet[i], feet[(i + 1) % feet.size()]);
    const OwnedNetwork network(CNetBuilder().build(topology));
    askForTangency(*network);
    surface(*network);
    EXPECT_TRUE(meetsItsCurves(*network));
    EXPECT_GE(network->Faces(), gores);
    for (const CNetFace* face : network->FaceList())
      EXPECT_LT(largestOver([&](double u, double v) {
                  const Vec p = pointAt(face->FinalSurface(), u, v);
                  return p.z < 1e-6 ? 0 : std::abs(std::hypot(p.x, p.y) - (1 - p.z / tip.z));
                }),
                2e-4)
          << gores;
  }
}

TEST(FaceSplit, ASaddleCutAlongItsDiagonalStaysSmooth) {
  const auto saddle = [](const Vec& p) { return Vec(p.x, p.y, p.x * p.y / 2); };
  const OwnedNetwork network = build(square() + Polylines{path({{2, 0}, {0, 2}})}, saddle);
  surface(*network);
  for (const CNetFace* face : network->FaceList())
    EXPECT_LT(largestOver([&](double u, double v) {
                const Vec p = pointAt(face->FinalSurface(), u, v);
                return distance(p, saddle(p));
              }),
              0.05);  // 0.12 with tips
}

TEST(FaceSplit, ASlightCornerLiesWithinASide) {
  const struct {
    const char* name;
    Polyline rest;
    int faces, facesWithTheCorner;
  } cases[] = {{"triangle", path({{2, 0}, {0.8, 2}, {0, 0}}), 3, 1},
               {"square", path({{2, 0}, {2, 2}, {0, 2}, {0, 0}}), 1, 2},
               {"pentagon", path({{2, 0}, {2.6, 1.5}, {1, 2.6}, {-0.4, 1.4}, {0, 0}}), 2, 0}};
  for (const auto& c : cases)
    for (double degrees : {0.0, 0.06, 8.0, 12.0}) {
      SCOPED_TRACE(c.name + std::to_string(degrees));
      Polyline rim = path({{0, 0}, {1, -std::tan(degrees / 2 * kPi / 180)}});
      rim.insert(rim.end(), c.rest.begin(), c.rest.end());
      const OwnedNetwork network = build({rim});
      EXPECT_EQ(network->Faces(), degrees < 10 ? c.faces : c.facesWithTheCorner);
      EXPECT_TRUE(meetsItsCurves(*network));
    }
}

TEST(FaceSplit, ARoundOutlineHasNoSides) {
  for (int corners : {30, 40}) {
    Polyline rim;
    for (int i = 0; i <= corners; ++i) {
      const double angle = 2 * kPi * (i % corners) / corners;
      rim.emplace_back(std::cos(angle), std::sin(angle), 0);
    }
    const OwnedNetwork network = build({rim});
    EXPECT_EQ(network ? network->Faces() : 0, 0) << corners;
  }
}

TEST(FaceSplit, AMouthStaysOpenWhenItsRimIsDragged) {
  const auto arch = [](const Vec& p) { return 30 * (p.y > 0 ? unit(p) : p); };
  const struct {
    const char* name;
    Polyline rim;
    Mapping map;
  } cases[] = {{"round", path({{1, 0}, {0, 1}, {-1, 0}, {0, -1}, {1, 0}}), ball},
               {"half round", path({{-1, 0}, {1, 0}, {1, 1}, {-1, 1}, {-1, 0}}), arch}};
  for (const auto& c : cases) {
    const auto topology = sketch({c.rim}, c.map);
    for (CNetCrvTopo::Vertex* vertex : topology->getVertices())
      for (double step : {0.0, 0.2, -0.2}) {
        drag(*vertex, {step, step, step});
        const OwnedNetwork network(CNetBuilder().build(*topology));
        EXPECT_EQ(network->Faces(), 0) << c.name << ", dragged by " << step;
        drag(*vertex, {-step, -step, -step});
      }
  }
}

TEST(FaceSplit, SlightCornersNeedNotFaceEachOther) {
  for (bool inPairs : {false, true})
    for (double offset : {0.0, 1e-4, 1e-3, 1e-2, 0.1}) {
      Polyline rim = path({{0, 0}, {1, -0.05}, {2, 0}, {2, 2}, {1 + offset, 2.05}, {0, 2}, {0, 0}});
      if (inPairs) {
        rim.insert(rim.begin() + 4, rim[4] + Vec(0.05, 0, 0));
        rim.insert(rim.begin() + 2, rim[1] + Vec(0.05, 0, 0));
      }
      const OwnedNetwork network = build({rim});
      EXPECT_EQ(network->Faces(), 1) << offset;
      EXPECT_TRUE(meetsItsCurves(*network)) << offset << (inPairs ? ", in pairs" : "");
    }
}

TEST(FaceSplit, AHouseIsCutFromItsRidgeToItsFloor) {
  CNetInterface infos = interfaceOf(path({{4, 0}, {4, 1}, {2, 2}, {0, 1}, {0, 0}, {4, 0}}), flat);
  infos.MakeG1Edges();
  infos.FindAndSplitNSidedFaces();
  ASSERT_EQ(infos.VertexList().size(), 6);
  EXPECT_LT(distance(infos.VertexList()[5]->Position(), {2, 0, 0}), 1e-6);
  EXPECT_EQ(infos.VertexList()[2]->Splines(), 3);
}

}  // namespace
}  // namespace krModeling::sketches
