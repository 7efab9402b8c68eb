/*
 * Checks which segments are joined, in which order and with which ids, on small hand-made sets, on
 * a long shuffled line and on a ring with a tiny gap. Most small cases go through mergeIds, which
 * compares only the ids along each polyline.
 */
#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <vector>

#include "geometry/curves/MergeSegments.h"

namespace krGeom {
namespace {

// Lies in the plane z = 0. The ids matter only to tests that look at them or use a veto.
Segment make(float x0, float y0, float x1, float y1, int startId = 0, int endId = 0) {
  const float a[] = {x0, y0, 0}, b[] = {x1, y1, 0};
  Segment segment(a, b);
  segment.startId = startId, segment.endId = endId;
  return segment;
}

// Refuses joints by the id of the segment's end alone and ignores the polyline's.
struct Veto : MergeSegments::VertexMergeVeTol {
  explicit Veto(int forbidden) : forbidden(forbidden) {}
  bool allowMerge(int, int segmentEnd) const override { return segmentEnd != forbidden; }
  int forbidden;
};

std::vector<std::vector<int>> mergeIds(const std::deque<Segment>& segments, float tol,
                                       const Veto* veto = nullptr) {
  kr::vector<kr::Reference<Polyline>> polylines;
  std::deque<std::deque<int>*> runs;
  // Runs and polylines must correspond one to one, each with as many ids as vertices. The
  // unique_ptr below takes over each run, which the caller has to delete.
  MergeSegments()(polylines, runs, veto, segments, tol);
  EXPECT_EQ(polylines.size(), int(runs.size()));
  std::vector<std::vector<int>> ids;
  for (int i = 0; i < int(runs.size()); ++i) {
    const std::unique_ptr<std::deque<int>> run(runs[i]);
    EXPECT_EQ(polylines[i]->getNumVertices(), int(run->size()));
    ids.emplace_back(run->begin(), run->end());
  }
  return ids;
}

TEST(MergeSegments, SmallSets) {
  using Ids = std::vector<std::vector<int>>;
  const Veto never(4);
  // An id that is absent from the expected list belongs to the near end of a joined segment. In
  // the triangle the front grows first: from id 1 to the segment 5-6, entered at 6, then to 3-4,
  // entered at 4, which gives 3, 5, 1, 2.
  const struct {
    const char* name;
    std::deque<Segment> segments;
    float tol;
    Ids expected;
  } cases[] = {
      {"nothing", {}, 0.1f, {}},
      {"taken from its end", {make(0, 0, 1, 0, 1, 2), make(2, 0, 1, 0, 3, 4)}, 0.1f, {{1, 2, 3}}},
      {"triangle",
       {make(0, 0, 1, 0, 1, 2), make(1, 0, 1, 1, 3, 4), make(1, 1, 0, 0, 5, 6)},
       0.1f,
       {{3, 5, 1, 2}}},
      {"repeated", {make(0, 0, 1, 0, 1, 2), make(1, 0, 0, 0, 3, 4)}, 0.1f, {{1, 2}}},
      {"without length", {make(5, 0, 5, 0, 1, 2), make(0, 0, 1, 0, 3, 4)}, 0.1f, {{3, 4}}},
      {"apart", {make(0, 0, 1, 0, 1, 2), make(1.2f, 0, 2, 0, 3, 4)}, 0.1f, {{1, 2}, {3, 4}}},
      {"after a short one",
       {make(1.02f, 0, 1, 0, 1, 2), make(0, 0, 1, 0, 3, 4)},
       0.1f,
       {{1, 2, 3}}},
      {"wide tolerance", {make(0, 0, 50, 0, 1, 2), make(58, 0, 99, 0, 3, 4)}, 10, {{1, 2, 4}}},
  };
  for (const auto& c : cases) EXPECT_EQ(mergeIds(c.segments, c.tol), c.expected) << c.name;
  // The second segment could only be joined at its end with id 4, so the veto leaves two
  // polylines.
  EXPECT_EQ(mergeIds(cases[1].segments, 0.1f, &never), (Ids{{1, 2}, {3, 4}}));
  // The endpoint with id 4 coincides with the end of the first segment but is refused, so the one
  // with id 6, 0.01 away, is taken instead.
  const std::deque<Segment> fork{make(0, 0, 1, 0, 1, 2), make(1, 0, 2, 0, 4, 5),
                                 make(1.01f, 0, 1, 1, 6, 7)};
  EXPECT_EQ(mergeIds(fork, 0.1f, &never), (Ids{{1, 2, 7}, {4, 5}}));
}

TEST(MergeSegments, ShuffledCurve) {
  std::deque<Segment> segments;
  std::mt19937 random(1);
  // A line of 1000 unit pieces, turned round and inserted at random places. The fixed seed makes
  // every run the same.
  for (int i = 0; i < 1000; ++i) {
    Segment segment = make(float(i), 0, float(i + 1), 0);
    if (random() % 2) std::swap(segment.start, segment.end);
    segments.insert(segments.begin() + long(random() % (segments.size() + 1)), segment);
  }
  kr::vector<kr::Reference<Polyline>> polylines;
  MergeSegments()(polylines, segments, 0.01f);
  ASSERT_EQ(polylines.size(), 1);
  // One vertex per joint plus the two ends; a lost or doubled piece would change this or the
  // length.
  EXPECT_EQ(polylines[0]->getNumVertices(), 1001);
  EXPECT_EQ(polylines[0]->getLength(), 1000);
}

TEST(MergeSegments, RingsAreClosed) {
  constexpr float kOff = 1e-5f;
  // The last segment misses the origin by kOff. With the wider tolerance the gap is bridged at a
  // joint and the chain comes back to (1, 0). With the narrower one the chain begins at the origin
  // and ends kOff beside it, so it stays open. There are five vertices either way.
  const std::deque<Segment> ring = {make(0, 0, 1, 0), make(1, 0, 1, 1), make(1, 1, 0, 1),
                                    make(0, 1, kOff, 0)};
  for (const float tol : {1e-3f, 1e-6f}) {
    kr::vector<kr::Reference<Polyline>> polylines;
    MergeSegments()(polylines, ring, tol);
    ASSERT_EQ(polylines.size(), 1);
    EXPECT_EQ(polylines[0]->getNumVertices(), 5);
    EXPECT_EQ(polylines[0]->getClosed(), tol > kOff);
  }
}

}  // namespace
}  // namespace krGeom
