/*
 * Checks how an id's text is split, changed part by part and counted up, and how a version is cut
 * from a name. One helper joins the four parts with bars, so each expected text also shows which
 * parts are missing.
 */
#include <gtest/gtest.h>

#include <string>

#include "support/objects/Id.h"

namespace krSupport {
namespace {

using krString::IString;

std::string parts(const Id& id) {
  return (id.getStageId() + u"|" + id.getNamespaceId() + u"|" + id.getBaseId() + u"|" +
          id.getCopyId())
      .asUTF8();
}

TEST(Id, FindsItsParts) {
  // Only a number in brackets makes a copy, and the first separator ends the namespace. Braces
  // straight before a separator are the namespace, so that row has no stage.
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"{s}n::b[3]", "s|n|b|3"}, {u"b[]", "||b[]|"},     {u"b[x1]", "||b[x1]|"},
      {u"[7]", "|||7"},           {u"{s}::b", "|{s}|b|"}, {u"a::b::c", "|a|b::c|"},
      {u"{s}b", "s||b|"},         {u"{s", "||{s|"},       {u"", "|||"}};
  for (const auto& [text, expected] : cases) EXPECT_EQ(parts(Id(text)), expected);
}

TEST(Id, ReplacesAndLeavesOutParts) {
  Id id(u"{s}n::b[3]");
  EXPECT_EQ(id.getFormattedId(1), u"n::b[3]");
  EXPECT_EQ(id.getFormattedId(2), u"{s}b[3]");
  EXPECT_EQ(id.getFormattedId(7), u"b");
  EXPECT_EQ(Id(u"[7]").getFormattedId(0), u"");

  EXPECT_FALSE(id.setCopyId(u"12a"));
  EXPECT_FALSE(id.setBaseId(u""));
  EXPECT_FALSE(Id().setStageId(u"s"));
  EXPECT_TRUE(id.setBaseId(u"c") && id.setCopyId(u"") && id.setNamespaceId(u"x::y"));
  EXPECT_EQ(id.getFullId(), u"{s}x::y::c");
  // Splitting the text afresh would give x and y::c; the id must remember where its parts were
  // set.
  EXPECT_EQ(parts(id), "s|x::y|c|");
}

TEST(Id, CountsCopiesAtAnyLength) {
  // Leading zeros are dropped, and the last row goes beyond a signed 32-bit int.
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"a", u"a[0]"},      {u"a[0]", u"a[1]"}, {u"n::a[9]", u"n::a[10]"},
      {u"a[007]", u"a[8]"}, {u"[7]", u"[7]"},   {u"a[2147483647]", u"a[2147483648]"}};
  for (const auto& [text, next] : cases) EXPECT_EQ(Id::incrementCopyId(Id(text)).getFullId(), next);
}

TEST(Id, SplitsVersionedNames) {
  IString number, name;
  EXPECT_TRUE(parseName(u" Paint {2.1}", number, name));
  EXPECT_EQ(number + u"|" + name, u"2.1|Paint");
  // In the first round both texts still hold 2.1 and Paint, so failing must clear them.
  for (const char16_t* text : {u"Paint{beta}", u"Paint", u"Paint{}", u""}) {
    EXPECT_FALSE(parseName(text, number, name));
    EXPECT_EQ(number + name, u"");
  }
}

}  // namespace
}  // namespace krSupport
