/*
 * Checks CString and IString against the standard string, fixed examples and round trips. The
 * typed suite runs the same edits on both classes; the other tests deal with case, decoding, the
 * narrow text that an IString keeps, threads, vectors and number buffers. Random tests use a fixed
 * seed, so a failure comes back at the same step.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <thread>

#include "kr/vector.h"
#include "krString/CString.h"
#include "krString/IString.h"
#include "krString/String.h"

namespace krString {
namespace {

template <class T>
struct TextOf : testing::Test {};
using Texts = testing::Types<CString, IString>;
TYPED_TEST_SUITE(TextOf, Texts);

// Random edits, also with parts of the text itself, do the same as to a standard string.
TYPED_TEST(TextOf, EditsLikeTheStandardString) {
  using T = TypeParam;
  using C = std::remove_cvref_t<decltype(std::declval<const T>()[0])>;
  using Standard = std::basic_string<C>;
  std::mt19937 random(1);
  T ours;
  Standard theirs;
  auto view = [&] { return Standard(std::basic_string_view<C>(View<C>(ours))); };
  for (int step = 0; step < 20000; ++step) {
    // `at` may equal the length, so empty parts at the very end occur as well.
    const unsigned at = random() % (theirs.size() + 1), count = random() % 9;
    // Just three letters, so that searches often hit and runs to strip come up often.
    const C c = 'a' + random() % 3;
    const Standard part = theirs.substr(at, count);
    // Points into the storage of `ours`, while `part` is an independent copy. Edits that take
    // `own` therefore test the case where the source moves during the change.
    const View<C> own = std::basic_string_view<C>(View<C>(ours)).substr(at, count);
    switch (random() % 14) {
      case 0:
        ours.append(c), theirs += c;
        break;
      case 1:
        ours.append(own), theirs += part;
        break;
      case 2:
        ours.prepend(c), theirs.insert(0, 1, c);
        break;
      case 3:
        // Half of `at` lies at or before the borrowed part, so the insertion shifts the very units
        // it reads.
        ours.insert(at / 2, own), theirs.insert(at / 2, part);
        break;
      case 4:
        ours.erase(at, count), theirs.erase(at, count);
        break;
      case 5:
        ours.replace(at / 3, count, own), theirs.replace(at / 3, count, part);
        break;
      case 6:
        EXPECT_EQ(ours.find(own, at / 2), static_cast<unsigned>(theirs.find(part, at / 2)));
        break;
      case 7:
        EXPECT_EQ(ours.rfind(own, at), static_cast<unsigned>(theirs.rfind(part, at)));
        break;
      case 8:
        EXPECT_EQ(ours.substr(at, count), T(part.c_str()));
        break;
      case 9:
        EXPECT_EQ(ours.rfind(c), static_cast<unsigned>(theirs.rfind(c)));
        break;
      case 10: {
        T other = ours + T(count, c);
        // The macro splits this at the comma: `ours < other` is compared with `count > 0`. Adding
        // nothing must leave the two equal.
        EXPECT_EQ(ours<other, count> 0);
        EXPECT_EQ(ours == other, count == 0);
        EXPECT_EQ(other.compare(ours) > 0, count > 0);
        // The swap leaves the longer text in `ours`, so the standard string has to grow by the
        // same units.
        ours.swap(other), theirs.append(count, c);
        break;
      }
      case 11: {
        // If the text holds nothing but `c`, the search gives npos, and min turns that into the
        // empty rest.
        const Standard trimmed =
            theirs.substr(std::min(theirs.find_first_not_of(c), theirs.size()));
        EXPECT_EQ(T(ours).strip(c), T(trimmed.c_str()));
        break;
      }
      case 12:
        // If nothing else is found, npos + 1 wraps to 0 and everything is erased, as rstrip does.
        ours.rstrip(c), theirs.erase(theirs.find_last_not_of(c) + 1);
        break;
      case 13:
        // Keeps the text from growing without end: above 60 units it shrinks to a part of at most
        // 8. 60 is well beyond the local capacity of both classes.
        if (theirs.size() > 60) ours.assign(own), theirs = part;
        break;
    }
    ASSERT_EQ(view(), theirs) << step;
    // An edit that forgot the terminator would still pass the comparison above.
    ASSERT_EQ(View<C>(ours).data()[theirs.size()], 0);
  }
}

TYPED_TEST(TextOf, PositionsBeyondTheEndAreTheEnd) {
  using T = TypeParam;
  T text(3, 'x');
  EXPECT_EQ(text.substr(7), T());
  // The text now has four units, which the checks below rely on.
  EXPECT_EQ(text.insert(9, T(1, 'y')), T(3, 'x') + T(1, 'y'));
  EXPECT_EQ(text.erase(9), text);
  EXPECT_EQ(text.find(T(), 99), 4u);
  // Goes to the spare unit outside the text; reading the same place again must give 0, not 'z'.
  text[9] = 'z';
  EXPECT_EQ(text[9], 0);
  // The const form returns a value instead of a reference and has its own check of the range.
  EXPECT_EQ(std::as_const(text)[4], 0);
  EXPECT_EQ(T(nullptr), T());
  text = 'c';
  EXPECT_EQ(text.length(), 1u);
  text = nullptr;
  EXPECT_TRUE(text.isEmpty());
}

TEST(CString, ReplacesEveryOccurrence) {
  // "aaaa" holds two matches that don't overlap, and the "aa" they leave isn't replaced again.
  EXPECT_EQ(CString("aaaa b aa").replace("aa", "a"), "aa b a");
  EXPECT_EQ(CString("x.y.").replace(".", ".."), "x..y..");
  EXPECT_EQ(CString("abc").replace("", "x"), "abc");
}

TEST(IString, KnowsCaseAndWhiteSpaceOfAllScripts) {
  EXPECT_EQ(IString(u"\u00C4PFEL \u0416 \u0130").toLowerCase(), u"\u00E4pfel \u0436 i");
  // The sharp s stays, since its capital form "SS" would take two units and the conversion works
  // on one at a time.
  EXPECT_EQ(IString(u"\u00E4pfel \u0436 \u00DF").toUpperCase(), u"\u00C4PFEL \u0416 \u00DF");
  EXPECT_EQ(IString(u"\u2003\t a b \u2003").stripSpaces().rstripSpaces(), u"a b");
  EXPECT_EQ(IString(u"\u00C4pfel").compareNoCase(u"\u00E4PFEL"), 0);
  // Equal as far as the shorter one goes, so the length decides.
  EXPECT_LT(IString(u"ab").compareNoCase(u"ABC"), 0);
  EXPECT_EQ(CString("\u00C4B").toLowerCase(), "\u00C4b");
}

// Each case gives the bytes and what they become in both encodings. kUTF8 puts U+FFFD for what is
// malformed; kMultibyte keeps each such byte as the unit 0xDC00 plus the byte, so 0x80 becomes
// 0xDC80 and can be turned back.
TEST(IString, DecodesStrictly) {
  const struct {
    const char* bytes;
    const char16_t* utf8;
    const char16_t* multibyte;
    bool ok;
  } cases[] = {
      {"a\u00E4\u20AC\U0001F600", u"a\u00E4\u20AC\U0001F600", u"a\u00E4\u20AC\U0001F600", true},
      {"\x80", u"\uFFFD", u"\xDC80", false},
      {"\xC0\xAF", u"\uFFFD\uFFFD", u"\xDCC0\xDCAF", false},                  // overlong
      {"\xE0\x9F\xBF", u"\uFFFD\uFFFD\uFFFD", u"\xDCE0\xDC9F\xDCBF", false},  // overlong
      {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD", u"\xDCED\xDCA0\xDC80", false},  // surrogate
      {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD", u"\xDCF4\xDC90\xDC80\xDC80", false},
      {"\xF0\x9F\x98z", u"\uFFFDz", u"\xDCF0\xDC9F\xDC98z", false},  // cut short
      {"\xE2\x82", u"\uFFFD", u"\xDCE2\xDC82", false},
      {"\xFF", u"\uFFFD", u"\xDCFF", false},
  };
  for (const auto& c : cases) {
    // Starts with the wrong answer, so the check fails if the call doesn't set it.
    bool ok = !c.ok;
    EXPECT_EQ(IString(c.bytes, kUTF8, &ok), c.utf8) << c.bytes;
    EXPECT_EQ(ok, c.ok) << c.bytes;
    ok = !c.ok;
    const IString kept(c.bytes, kMultibyte, &ok);
    EXPECT_EQ(kept, c.multibyte) << c.bytes;
    EXPECT_EQ(ok, c.ok) << c.bytes;
    // Turning the kept bytes back is a success, though reading them was not. As UTF-8 the same
    // units are lone surrogates, so asUTF8 must report failure below.
    EXPECT_STREQ(kept.asMultibyte(kMultibyte, &ok), c.bytes);
    EXPECT_TRUE(ok);
    kept.asUTF8(&ok);
    EXPECT_EQ(ok, c.ok) << c.bytes;
  }
  bool ok = true;
  EXPECT_STREQ(IString(u"a\xD83D!").asUTF8(&ok), "a\uFFFD!");
  EXPECT_FALSE(ok);
}

TEST(IString, EveryFileNameSurvivesAndEveryCharacterToo) {
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    std::string bytes;
    // Values start at 1, because a zero byte would end the C string. Even rounds stop at 130, so
    // they are mostly ASCII with a rare byte above it; odd ones use the full range.
    for (int n = random() % 100; n--;)
      bytes += static_cast<char>(random() % (i % 2 ? 255 : 130) + 1);
    const IString text(bytes.c_str(), kMultibyte);
    EXPECT_EQ(text.asMultibyte(), bytes);
    const bool ascii = std::all_of(bytes.begin(), bytes.end(), [](char c) { return c >= 0; });
    EXPECT_EQ(text.isAscii(), ascii);
  }
  IString all;
  // Every character below 0x3000, then each 37th, to keep the text short.
  for (char32_t c = 1; c < 0x110000; c += c < 0x3000 ? 1 : 37) {
    // 0xD7C0 is 0xD800 less 0x10000 >> 10. U+1F600 gives 0xD7C0 + 0x7D = 0xD83D and 0xDC00 + 0x200
    // = 0xDE00. Surrogate values themselves are left out below, as they are no characters.
    if (c >= 0x10000)
      all.append(char16_t(0xD7C0 + (c >> 10))).append(char16_t(0xDC00 + (c & 0x3FF)));
    else if (c < 0xD800 || c > 0xDFFF)
      all.append(char16_t(c));
  }
  bool ok = false;
  EXPECT_EQ(IString(all.asUTF8(), kUTF8, &ok), all);
  EXPECT_TRUE(ok);
  EXPECT_EQ(all.asUTF8StoreSize(), static_cast<int>(std::strlen(all.asUTF8())) + 1);
}

TEST(IString, NarrowTextLivesUntilTheTextChanges) {
  IString text(u"first \u00E4 text");
  const char* narrow = text.asUTF8();
  // Hands out a writable reference without writing through it, so the narrow text must remain the
  // same one.
  EXPECT_EQ(text[0], u'f');  // through the writable form
  EXPECT_EQ(text.asUTF8(), narrow);
  text[0] = 'F';
  // The write alone doesn't disturb the old narrow text; the next call of asUTF8 brings it up to
  // date.
  EXPECT_STREQ(narrow, "first \u00E4 text");
  EXPECT_STREQ(text.asUTF8(), "First \u00E4 text");
  EXPECT_STREQ(text.append(u'!').asUTF8(), "First \u00E4 text!");
  // The source is the narrow text that belongs to the object being assigned, so it has to survive
  // until it is read.
  EXPECT_STREQ(text.assign(text.asUTF8(), kUTF8).toUpperCase().asUTF8(), "FIRST \u00C4 TEXT!");
  IString moved = std::move(text);
  EXPECT_STREQ(moved.asUTF8(), "FIRST \u00C4 TEXT!");
}

TEST(IString, ThreadsMayAskForTheNarrowTextAtOnce) {
  for (int round = 0; round < 50; ++round) {
    IString text(u"the same text for every thread");
    text.asUTF8();
    // Makes the narrow text from the line above outdated, so that all three threads find it in
    // need of renewal at the same moment.
    text[0] = 'T';
    auto ask = [&text] { EXPECT_STREQ(text.asUTF8(), "The same text for every thread"); };
    std::thread first(ask), second(ask);
    ask();
    first.join();
    second.join();
  }
}

TEST(IString, VectorsOfTextsGrow) {
  // Texts of both kinds have to survive the growth: "name 7 " fits within the object, "name 98 and
  // more" lies on the heap.
  kr::vector<IString> names;
  for (int i = 0; i < 100; ++i)
    names.appendAndReturnPtr()->format("name %d %s", i, i % 2 ? "" : "and more");
  EXPECT_EQ(names[7], u"name 7 ");
  EXPECT_EQ(names[98], u"name 98 and more");
  EXPECT_NE(hashfunction(names[1]), hashfunction(names[2]));
  EXPECT_EQ(hashfunction(names[1]), hashfunction(IString(names[1])));
}

TEST(CString, NumbersAsTextHaveEightBuffers) {
  const char* first = int64ToAscii(std::numeric_limits<std::int64_t>::min(), 1);
  EXPECT_STREQ(int64ToAscii(5, 2), "5");
  // Still intact after the call above, because that one wrote to another buffer.
  EXPECT_STREQ(first, "-9223372036854775808");
}

}  // namespace
}  // namespace krString
