/*
 * Checks how a group treats names, copies, its own end and its XML form. The tests start from a
 * small painted group or fill an empty one from XML. The XML tests go both ways: a group must come
 * back equal from its text, and a refused text must leave the group as it was.
 */
#include <gtest/gtest.h>

#include <random>

#include "support/parameters/ValueParameterGroup.h"

namespace krSupport {
namespace {

using krString::IString;
using Group = kr::Reference<ValueParameterGroup>;

Group makeEmpty() { return new ValueParameterGroup(u"", u"", u""); }

// Creates alpha last although it sorts first, so a test of the order can tell it from the order of
// making.
Group makePaint() {
  const Group paint = new ValueParameterGroup(u"Paint", u"material", u"SolidTechnique");
  paint->createParameter(u"diffuseColor", Parameter::kDouble3, u"1 0 0");
  paint->forceParameterDouble(u"alpha", 0.5);
  return paint;
}

TEST(ValueParameterGroup, ANameIsTakenOnlyOnce) {
  const Group paint = makePaint();
  // Equal to the alpha in the group but another object, so it can be neither added nor removed
  // while that one is there.
  const kr::Reference<Parameter> other = new ValueParameter(u"alpha", Parameter::kDouble, u"0.5");
  EXPECT_FALSE(paint->createParameter(u"diffuseColor", Parameter::kString, u"red"));
  EXPECT_FALSE(paint->addParameter(other));
  EXPECT_FALSE(paint->addParameter(nullptr));
  EXPECT_FALSE(paint->removeParameter(other));

  // The existing parameter takes the text but keeps its type, kDouble3. That is why the next call
  // can replace the first number alone, and "0 1 1" becomes "0.25 1 1".
  EXPECT_FALSE(paint->forceParameter(u"diffuseColor", Parameter::kString, u"0 1 1"));
  EXPECT_FALSE(paint->forceParameterDouble(u"diffuseColor", 0.25));
  EXPECT_EQ(paint->getParameterByConstant(73)->getValueAsString(), u"0.25 1 1");

  EXPECT_TRUE(paint->removeParameterByName(u"alpha"));
  EXPECT_FALSE(paint->removeParameterByName(u"alpha"));
  EXPECT_TRUE(paint->addParameter(other));
  // The qualified call bypasses the override and runs the base class's own search, which must find
  // the same object.
  EXPECT_EQ(paint->ParameterGroup::getParameterByName(u"alpha"), other);
}

TEST(ValueParameterGroup, ACopyIsEqualAndOnItsOwn) {
  struct Node : Owner {
    const IString& getOwnerType() const override { return type; }
    IString type;
  } node;
  const Group paint = makePaint();
  paint->addOwner(&node);
  paint->addModelId(IString(u"car"));
  const auto copy = paint->clone();
  // The original has an owner and a model; the sum is 0 only if the copy took neither.
  EXPECT_EQ(copy->getOwnerCount() + copy->getModelCount(), 0);
  EXPECT_TRUE(*copy == *paint);

  // The name counts for equality but not for equivalence.
  copy->setName(u"Other");
  EXPECT_TRUE(*copy != *paint);
  EXPECT_TRUE(copy->isEquivalent(*paint));

  // Clears the marks of all parameters first, so that the one set below is the only possible cause
  // of a modified group.
  for (const auto all = copy->getIterator(); all->hasNext();) all->next()->clearProperties();
  EXPECT_FALSE(copy->isAnyParameterModified());
  copy->forceParameter(u"alpha", Parameter::kDouble, u"1");
  EXPECT_TRUE(copy->isAnyParameterModified());
  EXPECT_FALSE(copy->isEquivalent(*paint));
  // A difference is forgiven only in the names listed: alpha differs, so listing diffuseColor does
  // not help.
  EXPECT_TRUE(copy->isCloseMatch(*paint, {u"alpha"}));
  EXPECT_FALSE(copy->isCloseMatch(*paint, {u"diffuseColor"}));
}

TEST(ValueParameterGroup, AnnouncesItsEndWhileItHasItsParameters) {
  // Static, because a lambda that is passed as a plain function cannot capture. The start of -1
  // tells a missing call from an empty group.
  static int count;
  count = -1;
  krRTB::SignalClient client;
  ValueParameterGroup::sigParameterGroupDeleted.addCallback(
      new krRTB::FunctionArgGlobal<ValueParameterGroup*>(
          [](ValueParameterGroup* group) { count = group->getParameterCount(); }),
      client);
  // Nobody keeps the result, so the group ends with this statement.
  makePaint();
  EXPECT_EQ(count, 2);
}

TEST(ParameterGroupXML, IsOneLineInTheOrderOfNames) {
  const Group paint = makePaint();
  paint->setLabel(u"");
  EXPECT_STREQ(paint->asXML().asUTF8(),
               R"(<SolidTechnique name="Paint" type="material">)"
               R"(<parameter name="alpha" value="0.5" type="double"/>)"
               R"(<parameter name="diffuseColor" value="1 0 0" type="double3"/></SolidTechnique>)");
  // The class becomes the element's name, and one with a space cannot be that, so there is no text
  // at all.
  EXPECT_EQ(Group(new ValueParameterGroup(u"a", u"b", u"no name"))->asXML(), u"");
}

TEST(ParameterGroupXML, AGroupComesBackEqual) {
  // Holds what XML would change unless it is escaped: markup, quotes, and line breaks and tabs,
  // which a parser turns into spaces in attributes.
  const IString awkward = u" <!DOCTYPE &amp; \"ü' \t\r\n 漆 \U0001F697 ]]> ";
  const Group paint = makePaint(), copy = makeEmpty();
  paint->setLabel(awkward);
  paint->forceParameterAffineMatrix(u"frame", krLinear::AffineMatrix().translate(1e-9, -2, 3e20));
  // One parameter of each type, told apart by the last letter of its name. The unknown type is
  // left out because it equals nothing and would spoil the comparison.
  for (int type = Parameter::kString; type < Parameter::kUnknown; ++type)
    paint->createParameter(awkward + char16_t(u'a' + type), Parameter::Type(type), awkward);
  paint->createParameter(u"empty", Parameter::kString, u"");
  ASSERT_TRUE(copy->applyXML(paint->asXML()));
  EXPECT_TRUE(*copy == *paint);
  // Equality does not look at the label, so it is checked by itself.
  EXPECT_EQ(copy->getLabel(), awkward);

  // XML 1.0 has no way to write these three characters, not even escaped; they are dropped and the
  // rest is kept.
  paint->forceParameter(u"empty", Parameter::kString, IString(u"a\x01\xFFFF") + u'\0' + u"b");
  ASSERT_TRUE(copy->applyXML(paint->asXML()));
  EXPECT_EQ(copy->getParameterByName(u"empty")->getValueAsString(), u"ab");
}

TEST(ParameterGroupXML, SkipsWhatIsNoParameter) {
  const Group paint = makePaint();
  // The first element has no value and is skipped. The second is taken whatever its tag, with an
  // unknown type, since "Double" is not "double". The third comes too late for the name b.
  ASSERT_TRUE(paint->applyXML(
      u"<?xml version='1.0' encoding='UTF-16'?><c>text<!-- --><p name='a' type='string'/>"
      u"<q name='b' type='Double' value='ü'/><p name='b' type='string' value='2'/></c>"));
  // The root has no name attribute, so the old name stays, while the class follows the tag and the
  // old parameters are gone.
  EXPECT_EQ(paint->getName(), u"Paint");
  EXPECT_EQ(paint->getClass(), u"c");
  ASSERT_EQ(paint->getParameterCount(), 1);
  EXPECT_EQ(paint->getParameterByName(u"b")->getType(), Parameter::kUnknown);
  EXPECT_EQ(paint->getParameterByName(u"b")->getValueAsString(), u"ü");
}

TEST(ParameterGroupXML, BadTextChangesNothing) {
  const IString whole = makePaint()->asXML();
  IString inWideCharacters;
  // Puts a null after each character, as if wide text had been read byte by byte.
  for (const char c : std::string("<?xml version='1.0'?><!DOCTYPE a><a/>"))
    (inWideCharacters += char16_t(c)) += u'\0';
  std::vector<IString> texts = {
      u"<!DOCTYPE a [<!ENTITY e 'x'>]><a name='&e;'/>",
      u"<?xml version='1.0' encoding='UTF-7'?>+ADw-!DOCTYPE a+AD4-<a/>",
      inWideCharacters,
  };
  // Every beginning of the good text, from the empty one to the one that lacks just the last
  // character.
  for (unsigned length = 0; length < whole.length(); ++length)
    texts.push_back(whole.substr(0, length));
  const Group paint = makePaint();
  for (const IString& text : texts) EXPECT_FALSE(paint->applyXML(text)) << text.asUTF8();
  EXPECT_EQ(paint->asXML(), whole);

  // The fixed seed gives the same sequence on every run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    IString mutated = whole;
    // Odd rounds draw from ASCII, where markup is likely to be hit, and even rounds from all
    // 16-bit units.
    mutated[random() % whole.length()] = char16_t(random() % (i % 2 ? 0x80 : 0x10000));
    const Group group = makePaint();
    // A changed character may still leave good XML, so either outcome will do, but a refusal must
    // leave the group whole.
    EXPECT_TRUE(group->applyXML(mutated) || *group == *paint) << mutated.asUTF8();
  }
}

}  // namespace
}  // namespace krSupport
