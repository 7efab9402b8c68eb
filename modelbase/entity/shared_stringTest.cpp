/*
 * Sends strings, labels and identifiers through a TestPackets file and compares what comes back,
 * for labels also whether equal references still share one object. Some packets are built by hand,
 * to give the readers input of a particular shape. Reads must follow the order of the writes.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/shared_string.h"
#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

using kr::Reference;
using krString::IString;

TEST(SharedString, ComesBackInBothEncodings) {
  for (const bool ascii : {false, true})
    for (const IString value : {u"", u"door", u"T\u00fcr \U0001F697 of some length\n@"}) {
      const TestVariable encoding("TOVRA_TPF_ASCII", ascii);
      TestPackets file;
      EXPECT_EQ(file.copyOf(label(value))->asString(), value);
      EXPECT_EQ(file.copyOf(text(value))->asString(), value);
      EXPECT_EQ(file.copyOf(identifier(value))->asString(), value);
    }
}

TEST(SharedString, AnOldIdentifierHasOnlyItsAsciiForm) {
  TestPackets file;
  file.write([](auto& out) {
    // The empty sub packet stands where a second form would be; the read must still succeed and
    // take its value from the shared_cstring.
    shared_cstring("old").writeDataToTPF(out);
    emptySubPacket(out);
  });
  identifier read("");
  EXPECT_EQ(file.read([&](auto& in) { read.readDataFromTPF(in); }), tpfOk);
  EXPECT_TRUE(read == "old");
}

// Announces 2147483647 characters and supplies none. As the string starts as "before", the last
// check shows that the failed read emptied it.
TEST(SharedString, AFalseLengthTakesNoMemory) {
  TestPackets file;
  file.write([](tpf_write_interface& out) {
    const sub_packet group(out);
    out.context().writeInt(0x7fffffff);
  });
  IString read = u"before";
  EXPECT_EQ(file.read([&](auto& in) { readFromTPF(in, read); }), tpfCorrupt);
  EXPECT_TRUE(read.isEmpty());
}

TEST(SharedString, InlineLabelsStayShared) {
  const Reference<label> name = new label("shared");
  const auto writeUnknown = [](tpf_write_interface& out, int number) {
    const sub_packet group(out);
    out.context().writeInt(1);
    out.context().writeChars("x", 1);
    if (number == 0) return;
    out.context().startChunk();
    out.context().writeReference(number, false);
  };
  TestPackets file;
  file.write([&](auto& out) {
    for (const auto& written : {name, name, Reference<label>()}) writeV1LabelToTPF(out, written);
    // The same nonzero number twice must give one object, read[3] and read[4]. With 0 no reference
    // follows the text, so read[5] is an object of its own.
    for (const int number : {99, 99, 0}) writeUnknown(out, number);
  });
  Reference<label> read[6];
  ASSERT_EQ(file.read([&](auto& in) {
    for (auto& one : read) one = readV1LabelFromTPF(in);
  }),
            tpfOk);
  EXPECT_TRUE(*read[0] == "shared" && read[1] == read[0] && !read[2]);
  EXPECT_TRUE(*read[3] == "x" && read[4] == read[3] && *read[5] == "x" && read[5] != read[3]);
}

TEST(SharedString, Names) {
  EXPECT_EQ(shared_istring::append_("face", 3), u"face_3");
  // One space counts as an empty name, two spaces do not.
  EXPECT_TRUE(nameIsEmpty(static_cast<const label*>(nullptr)) && nameIsEmpty(IString(u" ")));
  EXPECT_FALSE(nameIsEmpty(IString(u"  ")));
}

}  // namespace
}  // namespace krModelDefn
