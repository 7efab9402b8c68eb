/*
 * Checks the documents as partners see them: the exact text written, a round trip through text,
 * and the reading of odd, wrongly versioned and malformed input. Most tests go through the public
 * encoders and decoders, and so cover the XML accessors and property maps beneath them as well.
 * The expected values record rules that partners or callers may rely on, so a failure here can
 * mean a change of the format.
 */
#include <gmock/gmock.h>

#include "viewing/link/MessageDocuments.h"

namespace Tandema {
namespace {

using enum PropertyKind;
using testing::ElementsAre;

// Fixes the order of attributes and the escapes. The control character and the invalid byte each
// become a replacement character, since XML 1.0 can hold neither.
TEST(MessageDocuments, FeedbackIsWrittenAsPartnersExpect) {
  XmlDocument document = XmlDocument::create();
  encodeWorkflowFeedback(42, true, "7", "a<b\n\"ü\" \x1B\xFF", -1, document);
  const std::string text = xmlToString(document, kXmlCompact);
  // Starts at the element, so whatever precedes it is not compared.
  EXPECT_EQ(text.substr(text.find("<A")),
            R"(<ApplicationFeedback Encoder="GenericFeedbackEncoder" Version="1.0" Id="7" )"
            R"(SenderProcessId="42" IsFinal="True"><Data><Property Name="MessageString" )"
            R"(Type="String" Value="a&lt;b&#10;&quot;ü&quot; ��"/><Property Name="StatusCode" )"
            "Type=\"Int\" Value=\"-1\"/></Data></ApplicationFeedback>\n");
}

TEST(MessageDocuments, AMessageComesBackAsItWent) {
  // Holds what parsers like to change: outer blanks, a tab, a line break, an entity written out as
  // text, and a character beyond 16 bits.
  const std::string odd = " \t&amp;\r\n'车😀 ";
  // The sum is 0.30000000000000004, which survives only if 17 significant digits are written.
  const PropertyValue inner{.kind = Map, .map = {{"x", {Double, {.real = 0.1 + 0.2}}}}};
  ApplicationMessageData sent, read;
  sent.Name = odd, sent.Id = "id", sent.SenderProcessId = 9;
  sent.Data[odd] = {.kind = String, .text = odd};
  // PropertyKind(9) is no known kind; it is expected back as Bool. The last item is an empty list.
  sent.Data["list"] = {.kind = List,
                       .list = {{Int, {.integer = INT32_MIN}}, {PropertyKind(9)}, inner, {List}}};
  sent.Data["yes"] = {Bool, {.boolean = true}};
  XmlDocument written = XmlDocument::create();
  encodeApplicationMessage(written, sent);

  // Both rounds decode into the same object, so the counts of 3 and 4 also show that a second
  // decode does not append.
  for (const int format : {kXmlCompact, kXmlIndented}) {
    const XmlDocument parsed = XmlDocument::parse(xmlToString(written, format).c_str());
    ASSERT_TRUE(isApplicationMessage(parsed));
    decodeApplicationMessage(parsed, read);
    EXPECT_EQ(std::tie(read.Name, read.Id, read.SenderProcessId), std::tuple(odd, "id", 9));
    EXPECT_EQ(applicationMessageName(parsed), odd);
    EXPECT_EQ(read.Data.size(), 3u);
    EXPECT_EQ(read.Data[odd].text, odd);
    EXPECT_TRUE(read.Data["yes"].scalar.boolean);
    PropertyList& list = read.Data["list"].list;
    ASSERT_EQ(list.size(), 4u);
    EXPECT_EQ(list[0].scalar.integer, INT32_MIN);
    EXPECT_EQ(list[1].kind, Bool);
    EXPECT_EQ(list[2].map["x"].scalar.real, 0.1 + 0.2);
    EXPECT_EQ(list[3].kind, List);
  }
}

// The last of two equal names wins as a whole, so "twice" is 2 with no text left. "Other" is
// skipped, which leaves four names, one of them empty. 99999999999 does not fit 32 bits and gives
// 0; neither "1" nor the type "bool" yields true.
TEST(MessageDocuments, OddPropertiesHaveDefinedValues) {
  const XmlDocument document = XmlDocument::parse(R"(<ApplicationFeedback IsFinal="TRUE"><Data>
      <Property Name="twice" Type="String" Value="first"/><Other Name="other" Type="Int"/>
      <Property Name="twice" Type="Int" Value="2"/><Property Name="one" Type="Bool" Value="1"/>
      <Property Name="huge" Type="Int" Value="99999999999"/><Property Type="bool" Value="True"/>
      </Data></ApplicationFeedback>)");
  ApplicationFeedbackData feedback;
  decodeApplicationFeedback(document, feedback);
  EXPECT_EQ(feedback.IsFinal, 1);
  PropertyMap& data = feedback.Data;
  EXPECT_EQ(data.size(), 4u);
  EXPECT_EQ(std::tie(data["twice"].scalar.integer, data["twice"].text), std::tuple(2, ""));
  EXPECT_EQ(data["huge"].scalar.integer, 0);
  EXPECT_FALSE(data["one"].scalar.boolean || data[""].scalar.boolean);
}

TEST(MessageDocuments, CommandsNeedTheExactVersion) {
  std::string command;
  std::vector<std::string> parameters;
  // The accepted version comes last, because a refused document leaves the outputs alone: they
  // must still be empty until then.
  for (const std::string version : {"1", "1.00", " 1.0", "1.0"}) {
    const std::string text =
        "<OneClickExecute Command='open' Version='" + version +
        "'><Param>a</Param> <Odd><![CDATA[<b>]]></Odd><Param/></OneClickExecute>";
    const XmlDocument document = XmlDocument::parse(text.c_str());
    EXPECT_EQ(decodeOneClickExecute(document, command, parameters), version == "1.0");
    EXPECT_EQ(command.empty(), version != "1.0");
    EXPECT_FALSE(isOneClickBusyState(document));
  }
  EXPECT_THAT(parameters, ElementsAre("a", "<b>", ""));
}

TEST(MessageDocuments, HarmfulDocumentsAreRefused) {
  std::string deep;
  // Well-formed, so only its depth of 100000 can be the reason for refusal.
  for (int i = 0; i < 100000; ++i) deep += "<Property Type='List'>";
  for (int i = 0; i < 100000; ++i) deep += "</Property>";
  // The last text would expand to just "haha", so it is refused for its entities and not for its
  // size.
  for (const char* text : {"", "<a>", "\xFF\xFE", "<a/><a/>", deep.c_str(),
                           "<!DOCTYPE a [<!ENTITY e SYSTEM 'file:///etc/hostname'>]><a>&e;</a>",
                           "<!DOCTYPE a [<!ENTITY e 'ha'><!ENTITY f '&e;&e;'>]><a b='&f;'/>"}) {
    const XmlDocument document = XmlDocument::parse(text);
    EXPECT_FALSE(document.isValid()) << std::string(text).substr(0, 40);
    EXPECT_EQ(xmlToString(document, kXmlCompact), "");
  }
}

}  // namespace
}  // namespace Tandema
