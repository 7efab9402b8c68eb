/*
 * Checks the channels by reading back the files they wrote. The first test uses a stream of its
 * own; the second uses the process's shared AppOutput and must leave it closed and at level 0.
 */
#include <gtest/gtest.h>

#include "krOS/AppOutput.h"
#include "krOS/DebugChannel.h"
#include "krOS/TestFolder.h"

namespace krOS {
namespace {

TEST(AppOutputStream, PrintsWhatItsLevelAllowsIndented) {
  const TestFolder folder;
  AppOutputStream out;
  out("nobody hears this\n");
  EXPECT_STREQ(out.elapsed(1), "");
  ASSERT_EQ(out.open(folder.path(u"log")).num(), 0);
  out.setLevel(1);
  out(0, "zero %d\n", 5);
  out(2, "too detailed\n");
  out.increaseIndentLevel();
  out("a\nb");
  out.printf("c\n");
  out.decreaseIndentLevel();
  out("end%s\n", AppOutputStream::plural(2));
  // Only the control signs go: the printable "]0;n" behind the escape stays, as do the tab and the
  // two bytes C3 A9.
  out("%s\n", "\x1B]0;n\xC3\xA9\x07\te\r\x7F\xC2\x9B");  // nothing that steers a terminal
  EXPECT_STREQ(out.elapsed(1.5), "1.500 seconds");
  EXPECT_STREQ(out.elapsed(125), "02:05 minutes");
  out.close();
  EXPECT_EQ(readFile(folder.path(u"log")), "zero 5\n a\n bc\nends\n]0;n\xC3\xA9\te\n");
}

TEST(AppOutput, SendsErrorsToTwoChannelsAndDebugTextToOne) {
  const TestFolder folder;
  AppOutput& output = AppOutput::getInstance();
  for (int i = 0; i < 3; ++i) {
    krString::IString name;
    name.format("%d", i);
    ASSERT_EQ(output.channel(i).open(folder.path(name)).num(), 0);
  }
  output.setLevel(2);
  output.error("both\n");
  // Channel 0 has level 2 and prints this, channel 1 still has level 0 and does not.
  output.info(1, "first\n");
  DebugChannel debug;
  debug.print("off\n");
  debug.enable(true);
  {
    // At level 2 the first indents and the second does not; debug.print() ignores the indent.
    const AppOutputStatusTab tab(2), none(3);
    output("indented\n");
    debug.print("exact\n");
  }
  output.setLevel(0);
  for (int i = 0; i < 3; ++i) output.channel(i).close();
  EXPECT_EQ(readFile(folder.path(u"0")), "both\nfirst\n indented\nexact\n");
  EXPECT_EQ(readFile(folder.path(u"1")), "both\n");
  EXPECT_EQ(readFile(folder.path(u"2")), "");
}

}  // namespace
}  // namespace krOS
