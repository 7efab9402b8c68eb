/*
 * Checks single parameters: how text becomes numbers and numbers become text, what makes two of
 * them equal, and what is read from their names. Two shorter tests cover the splitting of file
 * names and the fixed table of words. Expected values are written out, so a change of format or of
 * an index shows here first.
 */
#include <gtest/gtest.h>

#include "support/parameters/ParameterConstants.h"
#include "support/parameters/ValueParameter.h"

namespace krSupport {
namespace {

using krString::IString;

// The shared default name lets comparisons depend on type and value alone.
kr::Reference<ValueParameter> make(Parameter::Type type, const IString& value,
                                   const IString& name = u"p") {
  return new ValueParameter(name, type, value);
}

TEST(ValueParameter, ReadsNumbersFromItsTextAndKeepsTheText) {
  // Each case gives the numbers that the text must yield. In "abc 2,5cm -1e3 .5" the word counts
  // as 0, the comma ends the 2 and the rest of that word is skipped. Numbers beyond the type's
  // count are ignored, and missing ones are 0.
  const struct {
    Parameter::Type type;
    const char16_t* text;
    std::vector<double> numbers;
  } cases[] = {
      {Parameter::kDouble, u"0.5 0.7", {0.5}},
      {Parameter::kDouble3, u" 1\t\n2 ", {1, 2, 0}},
      {Parameter::kDouble4, u"abc 2,5cm -1e3 .5", {0, 2, -1000, 0.5}},
      {Parameter::kDouble2, u"", {0, 0}},
      {Parameter::kString, u"3", {}},
      {Parameter::kFile, u"3", {}},
      {Parameter::kUnknown, u"3", {}},
  };
  for (const auto& c : cases) {
    const auto parameter = make(c.type, c.text);
    const int count = int(c.numbers.size());
    // Runs from one below the first index to one past the last; both must give the default, 99,
    // which no case contains.
    for (int i = -1; i <= count; ++i) {
      const double expected = i >= 0 && i < count ? c.numbers[i] : 99;
      EXPECT_EQ(parameter->getValueAsDoubleWithDefault(i, 99), expected) << c.type << " " << i;
    }
    // A refused number must not cause the text to be rewritten, so even odd spacing has to
    // survive.
    EXPECT_FALSE(parameter->setValueAsDouble(count, 1));
    EXPECT_EQ(parameter->getValueAsString(), c.text);
  }
}

TEST(ValueParameter, SettingNumbersRewritesTheTextAndMarksIt) {
  const auto colour = make(Parameter::kDouble3, u"1 2 3");
  const auto copy = colour->clone();
  // A new parameter is already marked as modified, so the mark is cleared before looking for a new
  // one.
  colour->clearProperties();
  // Three numbers cannot hold a matrix; the refusal must not set the mark either.
  EXPECT_FALSE(colour->setValueAsAffineMatrix({}));
  EXPECT_FALSE(colour->hasProperty(Parameter::kModified));
  EXPECT_TRUE(colour->setValueAsDouble(1, 0.1234567));
  EXPECT_TRUE(colour->hasProperty(Parameter::kModified));
  // Six significant digits: 0.1234567 is rounded to 0.123457. The clone was taken earlier and
  // keeps its own text.
  EXPECT_EQ(colour->getValueAsString(), u"1 0.123457 3");
  EXPECT_EQ(copy->getValueAsString(), u"1 2 3");

  const auto moved = krLinear::AffineMatrix().translate(4, 5, 6);
  const auto affine = make(Parameter::kAffineMatrix, u"");
  affine->setValueAsAffineMatrix(moved);
  // Three rows of three come first and the translation last.
  EXPECT_EQ(affine->getValueAsString(), u"1 0 0 0 1 0 0 0 1 4 5 6");
  krLinear::ProjMatrix projective;
  EXPECT_FALSE(affine->getValueAsProjMatrix(projective));
  // The same movement in rows of four: the fourth column is 0 0 0 1, and 4 5 6 stands in the last
  // row.
  make(Parameter::kProjMatrix, u"1 0 0 0 0 1 0 0 0 0 1 0 4 5 6 1")
      ->getValueAsProjMatrix(projective);
  EXPECT_EQ(projective, krLinear::ProjMatrix(moved));
}

TEST(ValueParameter, NumbersCompareByValueAndTextsByText) {
  // "1.0 7" reads as the single number 1, so different texts are equal here, while for strings
  // they are not.
  EXPECT_TRUE(*make(Parameter::kDouble, u"1") == *make(Parameter::kDouble, u"1.0 7"));
  EXPECT_FALSE(*make(Parameter::kString, u"1") == *make(Parameter::kString, u"1.0"));
  EXPECT_FALSE(*make(Parameter::kString, u"1") == *make(Parameter::kFile, u"1"));
  EXPECT_FALSE(*make(Parameter::kDouble, u"1") == *make(Parameter::kDouble, u"1", u"q"));
  // NaN differs from itself, so two such parameters are never equal.
  EXPECT_FALSE(*make(Parameter::kDouble, u"nan") == *make(Parameter::kDouble, u"nan"));
  EXPECT_FALSE(*make(Parameter::kUnknown, u"") == *make(Parameter::kUnknown, u""));
}

TEST(ValueParameter, KnowsTexturesAndColoursByName) {
  const auto flags = [](const IString& name) {
    const auto parameter = make(Parameter::kFile, u"", name);
    return std::pair(parameter->isMipMapName(), parameter->isColorChannelName());
  };
  // The type is the same in each case, so the name alone decides. Ending in "Color" is not enough,
  // as lightColor shows.
  EXPECT_EQ(flags(u"diffuseTexture"), std::pair(true, true));
  EXPECT_EQ(flags(u"bumpTexture"), std::pair(true, false));
  EXPECT_EQ(flags(u"CompositeColor"), std::pair(false, true));
  EXPECT_EQ(flags(u"lightColor"), std::pair(false, false));
}

TEST(Parameter, SplitsFileNamesInPlace) {
  IString first = u"a.png|b.png|c.png", second;
  // The source is also the first output, so it must be read in full before it is overwritten. Only
  // the first bar splits.
  Parameter::parseFilenames(first, first, second);
  EXPECT_EQ(first, u"a.png");
  EXPECT_EQ(second, u"b.png|c.png");
  // Without a bar the second output must be emptied, not left with the names of the call before.
  Parameter::parseFilenames(first, first, second);
  EXPECT_EQ(first, u"a.png");
  EXPECT_EQ(second, u"");
}

TEST(ParameterConstants, IndicesStayWhereHostsExpectThem) {
  const ParameterConstants& words = ParameterConstants::instance();
  // A word inserted in the table would move all later ones, which these fixed places would reveal.
  // Indices outside it give an empty text.
  EXPECT_EQ(words[100], u"diffuseTexture");
  EXPECT_EQ(words[ParameterConstants::kRayTracingLightSize], u"RayTracingLightSize");
  EXPECT_EQ(words.getValueLowerCase(328), u"xriteissolid");
  EXPECT_EQ(words[329], u"");
  EXPECT_EQ(words[-1], u"");
  EXPECT_EQ(ParameterConstants::getProcedureIndex(u"Wood"), 7);
  EXPECT_FALSE(ParameterConstants::isProcedureMap(u"wood"));
}

}  // namespace
}  // namespace krSupport
