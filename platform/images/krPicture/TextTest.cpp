/*
 * Checks both conversions on characters of one to four bytes, and the way there and back on random
 * strings of up to five bytes.
 */
#include <gtest/gtest.h>

#include <random>

#include "krPicture/Text.h"

namespace krPicture {
namespace {

TEST(Text, KnownCharacters) {
  EXPECT_EQ(toUtf8(u"a\u00fc\u20ac\U0001F600"), "a\xC3\xBC\xE2\x82\xAC\xF0\x9F\x98\x80");
  EXPECT_EQ(toUtf16("a\xC3\xBC\xE2\x82\xAC\xF0\x9F\x98\x80"), u"a\u00fc\u20ac\U0001F600");
}

TEST(Text, AnyBytesComeBack) {
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    std::string bytes(random() % 6, 0);
    // Favouring bytes from 0x80 up makes broken sequences frequent.
    for (char& c : bytes) c = static_cast<char>(random() % 3 ? 0x80 + random() % 128 : random());
    ASSERT_EQ(toUtf8(toUtf16(bytes)), bytes);
  }
}

}  // namespace
}  // namespace krPicture
