/*
 * Checks single patterns against names, then how included and excluded patterns combine within a
 * kind.
 */
#include <gtest/gtest.h>

#include "modelbase/model/model.h"

namespace krModelDefn {
namespace {

TEST(model_filter, Patterns) {
  // "^a|ab" and "^a|b" show that the whole name must match, whichever branch does it. 4294967297
  // is 2^32 + 1, which cut to 32 bits would be 1 and fall within 1-5.
  const struct {
    const char16_t *pattern, *name;
    bool matches;
  } cases[] = {
      {u"abc", u"abc", true},     {u"abc", u"ABC", false},         {u"", u"", true},
      {u"\\#7", u"#7", true},     {u"^wheel.*", u"wheel_1", true}, {u"^wheel.*", u"a_wheel", false},
      {u"^a|ab", u"ab", true},    {u"^a|b", u"ab", false},         {u"^.", u"\u00e9", true},
      {u"^(", u"(", false},       {u"#10-20", u"20", true},        {u"#10-20", u"21", false},
      {u"#10-20", u"15a", false}, {u"#-5--1", u"-3", true},        {u"#10", u"10", false},
      {u"#10-", u"10", false},    {u"#x-20", u"5", false},         {u"#1-5", u"4294967297", false},
  };
  for (const auto& c : cases) {
    const std::unique_ptr<filter_pattern> pattern(filter_pattern::create(c.pattern));
    // A failure prints the index of its row.
    EXPECT_EQ(pattern->matches(c.name), c.matches) << &c - cases;
  }
}

TEST(model_filter, IncludingWinsWithinItsKind) {
  model m;
  m.filter.addPattern(model_filter::kExclude, 0, u"^.*");
  m.filter.addPattern(model_filter::kInclude, 0, u"door");
  m.filter.addPattern(model_filter::kInclude, 1, u"roof");
  // Kind 2 has no patterns, so "roof" passes there. In kind 0 "^.*" excludes it, and its inclusion
  // in kind 1 doesn't help.
  EXPECT_TRUE(m.filter.includes(0, u"door") && m.filter.includes(2, u"roof"));
  EXPECT_TRUE(m.filter.excludes(0, u"roof"));
  m.filter.reset();
  EXPECT_TRUE(m.filter.includes(0, u"roof"));
}

}  // namespace
}  // namespace krModelDefn
