/*
 * Checks the range class against a plain model, sets of indices on a cycle of six. Every pair of
 * ranges from allRanges goes through contains, merge, intersect and subtract, and each result is
 * turned into a set by indicesOf and compared. Two more tests use fixed numbers for the vector
 * functions and for the constructor.
 */
#include <gtest/gtest.h>

#include <set>

#include "krUtil/CircularRange.h"

namespace krUtil {
namespace {

using Indices = std::set<int>;
constexpr int kModulus = 6;

// Only by start and end, as the members are defined.
Indices indicesOf(const CircularRange& range) {
  Indices indices;
  if (!range.isValid()) return indices;
  for (int i = range.start();; i = (i + 1) % kModulus) {
    indices.insert(i);
    if (i == range.end()) return indices;
  }
}
Indices indicesOf(const kr::vector<CircularRange>& ranges) {
  Indices all;
  for (const CircularRange& range : ranges)
    for (int i : indicesOf(range)) EXPECT_TRUE(all.insert(i).second) << "overlap";
  return all;
}

kr::vector<CircularRange> allRanges() {
  // Begins with one default range, the invalid one, so that every operation is also tried with
  // nothing on either side.
  kr::vector<CircularRange> ranges(1);
  for (int start = 0; start < kModulus; ++start)
    for (int end = 0; end < kModulus; ++end) ranges.append({start, end, kModulus});
  return ranges;
}

TEST(CircularRange, AgreesWithSetsOfIndices) {
  for (const CircularRange& a : allRanges()) {
    const Indices inA = indicesOf(a);
    EXPECT_EQ(a.size(), static_cast<int>(inA.size()));
    EXPECT_EQ(a.full(), a.size() == kModulus);
    const Indices first = indicesOf(a.firstHalf()), second = indicesOf(a.secondHalf());
    // Rounds down: five indices give halves of two and three, and a single index gives an empty
    // first half.
    EXPECT_EQ(first.size(), inA.size() / 2);
    Indices halves = first;
    halves.insert(second.begin(), second.end());
    EXPECT_EQ(halves, inA);

    for (const CircularRange& b : allRanges()) {
      const Indices inB = indicesOf(b);
      Indices both, any = inA;
      for (int i : inB) {
        // An index that can't be inserted was in a already, so it belongs to the overlap, while
        // any grows to the union.
        if (!any.insert(i).second) both.insert(i);
        EXPECT_EQ(a.contains(i), both.contains(i));
      }
      // An empty set is a subset of every set, but an invalid range counts as contained in none.
      EXPECT_EQ(a.contains(b), b.isValid() && both == inB);

      CircularRange sum = a, common = a;
      const bool touch =
          inB.contains((a.end() + 1) % kModulus) || inA.contains((b.end() + 1) % kModulus);
      // An invalid range ends at -1, and (-1 + 1) % 6 = 0 could look like touching, so validity is
      // asked for too.
      const bool merges = a.isValid() && b.isValid() && (!both.empty() || touch);
      EXPECT_EQ(sum.merge(b), merges);
      EXPECT_EQ(indicesOf(sum), merges ? any : inA);

      EXPECT_EQ(common.intersect(b), !both.empty());
      for (int i : indicesOf(common)) EXPECT_TRUE(both.contains(i));
      // The overlap can be in two pieces, of which the larger is kept: (0, 3) and (3, 0) share 3
      // and 0, and one of them stays.
      EXPECT_GE(2 * common.size(), static_cast<int>(both.size()));

      kr::vector<CircularRange> parts{a};
      if (!a.isValid()) parts.clear();
      subtract(parts, b);
      Indices rest = inA;
      for (int i : inB) rest.erase(i);
      EXPECT_EQ(indicesOf(parts), rest);
      // A full cycle stays in one piece, since 5 and 0 touch; (0, 4) without 2 falls into (3, 4)
      // and (0, 1).
      EXPECT_LE(parts.size(), a.full() ? 1 : 2);
    }
  }
}

TEST(CircularRange, VectorsStayDisjoint) {
  kr::vector<CircularRange> ranges;
  merge(ranges, {0, 0, 9});
  merge(ranges, {2, 2, 9});
  merge(ranges, {5, 6, 9});
  EXPECT_EQ(ranges.size(), 3);
  merge(ranges, {1, 1, 9});
  // Index 1 touches both 0 and 2, so three ranges become one.
  EXPECT_EQ(ranges, (kr::vector<CircularRange>{{5, 6, 9}, {0, 2, 9}}));
  // The end 10 becomes 1, so this runs over 7, 8, 0, 1 and closes the gap between 6 and 0.
  merge(ranges, {7, 10, 9});
  EXPECT_EQ(ranges, (kr::vector<CircularRange>{{5, 2, 9}}));
}

TEST(CircularRange, EndsAreTakenModuloTheModulus) {
  EXPECT_EQ(CircularRange(-2, 8, 7), CircularRange(5, 1, 7));
  EXPECT_FALSE(CircularRange(-1, -1, 7).isValid());
  // All ways to write the full cycle become (0, modulus - 1), so that they compare equal.
  EXPECT_EQ(CircularRange(4, 3, 7), CircularRange(0, 6, 7));
  EXPECT_FALSE(CircularRange(0, 0, 0).isValid());
}

}  // namespace
}  // namespace krUtil
