/*
 * Tests the value types, error text, intervals, bit fields, splitting and packing of krUtil with
 * GoogleTest. Tables of cases cover the edges, while BitFieldAuto and pack get random input that
 * is checked against a simple model: a vector of bools and a grid of taken cells. The generators
 * have a fixed seed, so a failure repeats. Each test builds its own data and needs no other to run
 * first.
 */
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "krUtil/BitField.h"
#include "krUtil/Error.h"
#include "krUtil/Interval.h"
#include "krUtil/build.h"
#include "krUtil/pack.h"
#include "krUtil/text.h"
#include "krUtil/values.h"

namespace krUtil {
namespace {

TEST(Error, CarriesCodeAndNarrowText) {
  EXPECT_EQ(Error().num(), 0);
  EXPECT_STREQ(Error().message(), "");
  EXPECT_STREQ(Error(4, "%s: %d", "file", 7).message(), "file: 7");
  EXPECT_STREQ(Error(4, u"\u00FC%S", u"ber").message(), "\u00FCber");
  // "%s" and the lone byte 0xFF must come through untouched: a ready text is not a format, and the
  // copy has to keep the same bytes.
  const krString::IString name("100%s\xFF", krString::kMultibyte);
  const Error unchanged(5, name), copy(unchanged);
  EXPECT_STREQ(copy.message(), "100%s\xFF");
  EXPECT_EQ(copy.num(), 5);
}

TEST(Interval, SplitsSeconds) {
  // The sign is dropped: -2.25 gives 2 seconds and 250000 microseconds.
  const Interval interval(-2.25);
  EXPECT_EQ(interval.seconds(), 2);
  EXPECT_EQ(interval.microseconds(), 250000);
  EXPECT_EQ(interval.dseconds(), 2.25);
  EXPECT_TRUE(Interval(0.0).isZero() && Interval().isZero() && Interval(NAN).isZero());
  // Too large for an int, so the seconds stop at 2^31 - 1.
  EXPECT_EQ(Interval(1e300).seconds(), 2147483647);
  EXPECT_FALSE(Interval(1e-9).isZero());  // which would mean "no limit"
}

TEST(IntRange2d, WrapsAndClamps) {
  // On axis 0 the range covers 10 to 13; on axis 1 it is empty.
  const IntRange2d range{10, 0, 4, 0};
  // Each case is v, clamped, wrapped. For -3 the remainder of -13 by 4 is -1, which wrap raises to
  // 3, giving 13.
  const int cases[][3] = {{5, 10, 13},  {9, 10, 13},  {10, 10, 10},
                          {13, 13, 13}, {14, 13, 10}, {-3, 10, 13}};
  for (const auto& [v, clamped, wrapped] : cases) {
    EXPECT_EQ(range.clamp(0, v), clamped) << v;
    EXPECT_EQ(range.wrap(0, v), wrapped) << v;
    EXPECT_EQ(range.contains(0, v), v >= 10 && v < 14);
  }
  // With no height, max is -1 and clamp falls back to the corner; wrap returns before it would
  // divide by zero.
  EXPECT_EQ(range.clamp(1, 5), 0);
  EXPECT_EQ(range.wrap(1, 5), 0);
}

TEST(ArrayN, TheLastIndexIsContiguous) {
  ArrayN<3, int> array(2, 3, 4);
  // (1 * 3 + 2) * 4 + 3 = 23.
  EXPECT_EQ(&array(1, 2, 3) - array.data(), 23);
  EXPECT_EQ(&array(0, 1, 0) - array.data(), 4);
  EXPECT_EQ(array(1, 2, 3), 0);
  using Huge = ArrayN<4, double>;
  // The second axis already throws, before anything is allocated: 2000000000 elements exceed the
  // 576460752 that the limit allows for another factor of that size.
  EXPECT_THROW(Huge(2000000000, 2000000000, 2000000000, 4), std::bad_alloc);
}

TEST(LinearUnits, ConvertsExactly) {
  EXPECT_EQ(LinearUnits::convert(1, LinearUnits::kInch, LinearUnits::kMillimetre), 25.4);
  EXPECT_EQ(LinearUnits::convert(1, LinearUnits::kMile, LinearUnits::kYard), 1760);
  // Equal units return the value itself, since multiplying and dividing by 304.8 could round it.
  EXPECT_EQ(LinearUnits::convert(0.1, LinearUnits::kFoot, LinearUnits::kFoot), 0.1);
}

TEST(BitFieldAuto, BehavesLikeAVectorOfBools) {
  std::mt19937 random(1);
  BitFieldAuto bits;
  std::vector<bool> expected;
  for (int step = 0; step < 2000; ++step) {
    // The bound rises by one every ten steps, up to 200, so the writes keep reaching just past the
    // end and make the field grow.
    const int i = random() % (step / 10 + 1);
    const bool value = random() % 2;
    if (i >= static_cast<int>(expected.size())) expected.resize(i + 1);
    expected[i] = value;
    // Odd steps write through setBit, even ones through the object that operator[] returns; both
    // have to grow the field.
    if (step % 2)
      bits.setBit(i, value);
    else
      bits[i] = value;
    ASSERT_EQ(bits.numSet(), std::count(expected.begin(), expected.end(), true));
    // Writing false past the end counts as well: the length follows the highest index written, not
    // the highest bit set.
    ASSERT_EQ(bits.maxAvailableBits(), static_cast<int>(expected.size()));
    ASSERT_EQ(std::as_const(bits)[i], value);
  }
  EXPECT_FALSE(std::as_const(bits)[100000]);
  bits.resetAll();
  EXPECT_FALSE(bits.anySet());
}

template <class Field>
void expectAllBits(Field field) {
  field.setAll();
  // With 45 bits the last storage unit is only partly used, and its spare bits must not be
  // counted.
  EXPECT_EQ(field.numSet(), field.size());
  field.resetAll();
  Field other = field;
  other[field.size() - 1] = true;
  // Has to copy the bit's value from one field to the other. After the |=, just the first and last
  // bits are set, hence 2.
  field[0] = other[field.size() - 1];
  field |= other;
  EXPECT_EQ(field.numSet(), 2);
}

TEST(BitField, FixedAndAllocatedOnesAreAlike) {
  expectAllBits(BitField(45));
  expectAllBits(BitField32());
  expectAllBits(BitField256());
  static_assert(sizeof(BitField32) == 4 && sizeof(BitField256) == 32);
}

TEST(Split, FlagsChooseWhatIsKept) {
  const struct {
    const char* text;
    bool skipEmpty, keepSeparators;
    kr::vector<krString::CString> pieces;
  } cases[] = {
      {"a|b||c", false, false, {"a", "b", "", "c"}},
      {"a|b||c", true, false, {"a", "b", "c"}},
      {"|a||", false, false, {"", "a", ""}},
      {"|a||", true, true, {"|", "a", "|", "|"}},
      {"", false, false, {}},
  };
  // Every case runs twice: narrow text with a separator character, then wide text with a function,
  // against the same expected pieces.
  for (const auto& c : cases) {
    EXPECT_EQ(split(krString::CString(c.text), u'|', c.skipEmpty, c.keepSeparators), c.pieces)
        << c.text;
    const krString::IString wide(c.text, krString::kUTF8);
    const auto pieces = split(
        wide, [](char16_t x) { return x == u'|'; }, c.skipEmpty, c.keepSeparators);
    ASSERT_EQ(pieces.size(), c.pieces.size());
    for (int i = 0; i < pieces.size(); ++i) EXPECT_EQ(c.pieces[i], pieces[i].asUTF8());
  }
  EXPECT_EQ(split(krString::IString(u" a \u2003b"), krString::isSpace, true, false),
            (kr::vector<krString::IString>{u"a", u"b"}));
  // In UTF-8, U+00C5 is the bytes C3 85, and U+0085 is white space in Unicode; the second byte
  // must not split the letter.
  EXPECT_EQ(split(krString::CString("\u00C5 b"), krString::isSpace, true, false),
            (kr::vector<krString::CString>{"\u00C5", "b"}));
  EXPECT_EQ(escapeMarkupText(u"a{b}\\"), u"a\\{b\\}\\\\");
}

TEST(Pack, PlacesRectanglesWithoutOverlap) {
  std::mt19937 random(1);
  for (const bool powerOfTwo : {false, true}) {
    for (int n = 0; n < 200; n += 1 + n / 5) {
      kr::vector<IntRange2d> rectangles;
      double area = 0;
      for (int i = 0; i < n; ++i) {
        // The corners start at (7, 7) to show that pack overwrites them, and a size of 0 occurs,
        // so empty rectangles are covered too.
        rectangles.append({7, 7, int(random() % 60), int(random() % 60)});
        area += rectangles.back().width * rectangles.back().height;
      }
      const kr::vector<IntRange2d> before = rectangles;
      const IntRange2d cover = pack(rectangles, powerOfTwo);
      // One entry for each cell of the result, row by row; a cell taken twice is an overlap.
      std::vector<bool> taken(cover.width * cover.height);
      for (int i = 0; i < n; ++i) {
        const IntRange2d& r = rectangles[i];
        ASSERT_TRUE(r.width == before[i].width && r.height == before[i].height);
        for (int y = r.y; y < r.y + r.height; ++y) {
          for (int x = r.x; x < r.x + r.width; ++x) {
            // Comes before the lookup, as an x beyond the width would land in the next row.
            ASSERT_TRUE(x < cover.width && y < cover.height);
            ASSERT_FALSE(taken[y * cover.width + x]);
            taken[y * cover.width + x] = true;
          }
        }
      }
      if (powerOfTwo) {
        // Only a power of two is its own ceilPowerOfTwo. This holds for n = 0 as well, where the
        // result is 1 by 1.
        EXPECT_EQ(cover.width, ceilPowerOfTwo(cover.width));
        EXPECT_EQ(cover.height, ceilPowerOfTwo(cover.height));
      } else if (n > 50) {
        // At most 15 percent waste, asked only of larger sets, since a few rectangles may fit
        // together badly.
        EXPECT_LT(cover.width * cover.height, 1.15 * area) << n;
      }
    }
  }
  EXPECT_EQ(ceilPowerOfTwo(-5), 1);
  EXPECT_EQ(ceilPowerOfTwo(1025), 2048);
  // 2^31 doesn't fit an int, so the result stays at 2^30.
  EXPECT_EQ(ceilPowerOfTwo(2147483647), 1 << 30);
}

TEST(Build, HasAName) {
  for (const char* text : {gCutIdentifier, gBuildChangeSet}) {
    EXPECT_STRNE(text, "");
    EXPECT_EQ(std::strpbrk(text, "\r\n"), nullptr);
  }
}

}  // namespace
}  // namespace krUtil
