#include <gtest/gtest.h>

#include "geometry/mesh/editing/MeshNormals.h"
#include "occlusion/TestOccluders.h"
#include "occlusion/turnToSky.h"

namespace krOcclusion {
namespace {

using namespace test;
using krLinear::Vector;
using Part = kr::vector<Mesh>;

Part turnedOver(const Part& part) {
  Part turned;
  for (const Mesh& patch : part) {
    turned.append(new krGeom::CompactMesh);
    const kr::vector<bool> flips = {true};
    meshConcatenate(*turned.back(), {{{}, patch.get()}}, nullptr, &flips);
  }
  return turned;
}

Part operator+(Part part, const Part& more) {
  for (const Mesh& patch : more) part.append(patch);
  return part;
}

// Of solid walls, in one piece.
Part makeTub() {
  const krGeom::MeshVertex corners[] = {{0, 0, 20}, {30, 0, 20}, {30, 30, 20}, {0, 30, 20},
                                        {3, 3, 20}, {27, 3, 20}, {27, 27, 20}, {3, 27, 20}};
  const int triangles[] = {0, 1, 5, 0, 5, 4, 1, 2, 6, 1, 6, 5, 2, 3, 7, 2, 7, 6, 3, 0, 4, 3, 4, 7};
  const Mesh rim = new krGeom::CompactMesh(8, corners, nullptr, nullptr, nullptr);
  rim->copyTriangles(8, triangles);
  meshComputeNormals(*rim);
  Part tub = makeBox({0, 0, 0}, {30, 30, 20}, kAll - kCeiling) +
             turnedOver(makeBox({3, 3, 3}, {24, 24, 17}, kAll - kCeiling));
  tub.append(rim);
  return tub;
}

// A bent square with two sides, which are cut along different diagonals and so pass through each
// other: it holds less than nothing.
Part makeLeaf() {
  const krGeom::MeshVertex corners[] = {{0, 0, 25}, {10, 0, 26}, {10, 10, 25}, {0, 10, 25}};
  const int triangles[] = {0, 1, 2, 0, 2, 3, 0, 3, 1, 1, 3, 2};
  const Mesh leaf = new krGeom::CompactMesh(4, corners, nullptr, nullptr, nullptr);
  leaf->copyTriangles(4, triangles);
  meshComputeNormals(*leaf);
  return {leaf};
}

enum Side { kIn, kOut, kUp, kAsBuilt };

// Of how many vertices the normal points to that side.
double shareOf(Side side, const Part& part, const Part& built) {
  krLinear::Range3d all;
  for (const Mesh& patch : part) {
    krLinear::Range3d box;
    patch->getBoundingBox(box);
    all.unite(box);
  }
  int count = 0, right = 0;
  for (int k = 0; k < part.size(); ++k)
    for (int i = 0; i < part[k]->getNumVertices(); ++i) {
      const Vector normal{krLinear::VectorFlt(part[k]->getNormals()[i])};
      const double outwards = normal * (part[k]->getVertices()[i].asPoint() - all.mid());
      const double asBuilt = normal * Vector(krLinear::VectorFlt(built[k]->getNormals()[i]));
      right += (side == kAsBuilt ? asBuilt
                : side == kUp    ? normal.z
                : side == kOut   ? outwards
                                 : -outwards) > 0;
      ++count;
    }
  return double(right) / count;
}

TEST(turnToSky, EachPieceShowsTheSideThatEyesSee) {
  const Part room = turnedOver(makeBox({0, 0, 0}, {100, 100, 100}));
  const Part openRoom = turnedOver(makeBox({0, 0, 0}, {100, 100, 100}, kAll - kCeiling));
  const Part stage = turnedOver(makeBox({0, 0, 0}, {100, 100, 100}, kAll - kFront));
  const Part backWall = turnedOver(makeBox({0, 0, 0}, {100, 100, 100}, kBack));
  const Part otherWalls = turnedOver(makeBox({0, 0, 0}, {100, 100, 100}, kAll - kBack));
  const Part chest = makeBox({40, 40, 0}, {20, 20, 20});
  const Part window = makeBox({-2, 40, 40}, {4, 20, 20});
  const Part annex = turnedOver(makeBox({100, 0, 0}, {100, 100, 100}));
  const Part roof = makeBox({50, 50, 100}, {1, 1, 0}, kCeiling);
  const Part canopy = makeBox({41, 41, 101}, {18, 18, 0}, kCeiling);
  const Part ground = makeBox({-200, -200, 0}, {500, 500, 0}, kCeiling);
  const Part block = makeBox({0, 0, 10}, {10, 10, 10});
  const Part bin = makeBox({0, 0, 1}, {10, 10, 20}, kAll - kCeiling);
  const Part screen = makeBox({-20, 0, 0}, {0, 30, 40}, kLeft);
  const Part table = makeBox({30, 30, 4}, {40, 40, 0}, kCeiling);
  const struct {
    const char* name;
    Part part;
    std::vector<Part> others;
    float reach;  // of occlusion
    Side side;
    bool eitherWay = true;  // it was wound
  } cases[] = {
      {"furnished room", room, {chest}, 30, kIn, false},
      {"all of it inside out",
       makeBox({0, 0, 0}, {100, 100, 100}),
       {turnedOver(chest)},
       30,
       kIn,
       false},
      {"whose chest reaches into the floor",
       room,
       {makeBox({40, 40, -1}, {20, 20, 20})},
       30,
       kIn,
       false},
      {"with a window", room, {chest, window}, 30, kIn, false},
      {"beside another room", room, {chest, annex}, 30, kIn, false},
      {"without a ceiling", openRoom, {chest}, 30, kIn, false},
      {"with an open front", stage, {chest}, 30, kIn, false},
      {"wall of a room in parts", backWall, {otherWalls, chest}, 30, kAsBuilt, false},
      {"house of thick walls",
       makeBox({-5, -5, -5}, {110, 110, 110}) + room,
       {chest},
       30,
       kAsBuilt},
      {"the same, empty", makeBox({-5, -5, -5}, {110, 110, 110}) + room, {}, 30, kAsBuilt},
      {"the same with two rooms, one of them furnished",
       makeBox({-5, -5, -5}, {215, 110, 110}) + room +
           turnedOver(makeBox({105, 0, 0}, {100, 100, 100})),
       {chest},
       30,
       kAsBuilt,
       false},
      {"furnished room, dark inside", room, {chest}, 1000, kOut},
      {"empty room", room, {}, 30, kOut},
      {"housing of a motor", makeBox({0, 0, 0}, {100, 100, 100}), {chest}, 30, kOut, false},
      {"housing, all of it wound inwards", room, {turnedOver(chest)}, 30, kOut, false},
      {"ground", ground, {chest}, 30, kUp},
      {"block", block, {ground}, 1000, kOut},
      {"block whose faces are there twice", block + turnedOver(block), {ground}, 1000, kOut},
      {"bin", bin, {ground}, 30, kOut},
      {"tub with a toy", makeTub(), {makeBox({10, 10, 3}, {8, 8, 6})}, 10, kAsBuilt},
      {"screen beside a plant", screen, {bin, makeLeaf()}, 1000, kAsBuilt, false},
      {"tray", makeBox({0, 0, 1}, {30, 30, 2}, kAll - kCeiling), {ground}, 30, kIn},
      {"roof of a hall, below a canopy", roof, {room, canopy}, 2, kUp},
      {"table in a closed room", table, {room}, 30, kUp},
  };
  for (const auto& c : cases)
    for (const bool isTurned : {false, true}) {
      if (isTurned && !c.eitherWay) continue;
      const Part part = isTurned ? turnedOver(c.part) : turnedOver(turnedOver(c.part));
      std::vector<Part> parts = c.others;
      parts.push_back(part);
      kr::list<krGeom::MeshPlacement> placements;
      std::vector<Body> bodies;
      for (const Part& one : parts) {
        kr::list<krGeom::MeshPlacement> ofOne;
        for (const Mesh& patch : one) ofOne.append({{}, patch.get()});
        krGeom::CompactMesh joined;
        meshConcatenate(joined, ofOne, nullptr, nullptr);
        bodies.push_back(
            bodyOf(joined, std::span(joined.getTriangles(), joined.getNumTriangles())));
        for (const auto& placement : ofOne) placements.append(placement);
      }
      krGeom::CompactMesh occluders;
      meshConcatenate(occluders, placements, nullptr, nullptr);
      Octree octree;
      octree.initialize(&occluders, 12);
      static float sReach;
      sReach = c.reach;
      Options options{.normalOffset = 0.02f, .useFalloff = true};
      options.falloff = [](double distance) { return 1 - distance / sReach; };
      turnToSky(options, octree, part, bodies, areInsideOut(bodies));
      EXPECT_EQ(shareOf(c.side, part, c.part), 1) << c.name << (isTurned ? ", turned over" : "");
    }
}

}  // namespace
}  // namespace krOcclusion
