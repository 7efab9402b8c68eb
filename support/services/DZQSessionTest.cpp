/*
 * Tests DZQSession against a real statistics file, checking both the figures and the text that
 * save leaves behind.
 */
#include <gmock/gmock.h>

#include "support/services/DZQSession.h"
#include "support/services/TestReports.h"

namespace krSupport {
namespace {

using testing::HasSubstr;

TEST(DZQSession, AddsEachRunOnceAndKeepsOtherReleases) {
  const TestReports reports;
  Product::instance().setModelYearRevision(u"R2");
  const std::string build = Product::instance().getBuildId().asUTF8();
  const std::string older = "; kept\r\n[2027]\r\nCrashCount=9\r\n", newer = "[2028]\nUptime=4\n";
  // The key is in lower case and the crash count is not a number, so the test expects keys to
  // match in any case and "x" to read as 0.
  krOS::writeFile(reports.statisticsFile(), older + "[2027 R2]\r\nbuildid = " + build +
                                                "\r\nUptime=50000000000\r\nCrashCount=x\r\n" +
                                                newer);
  std::uint64_t uptime = 50'000'000'000;
  for (const unsigned run : {1, 2}) {
    // Dropping the record makes the next session read what the last round saved, as a new process
    // would.
    DZQSession::destruct();
    DZQSession session;
    EXPECT_EQ(session.uptime(), uptime);
    for (int twice = 0; twice < 2; ++twice) {
      session.startSession();
      session.incrementCrashCount();
    }
    session.updateTimes();
    session.save();
    EXPECT_EQ(session.sessionStartCount(), run);
    EXPECT_EQ(session.crashCount(), run);
    EXPECT_GT(session.uptime(), uptime);
    uptime = session.uptime();
    EXPECT_GT(session.calendarUptime(), 0u);
  }
  const std::string text = krOS::readFile(reports.statisticsFile());
  // The sections before and after must survive to the byte, comment and mixed line ends included.
  EXPECT_TRUE(text.starts_with(older) && text.ends_with("SessionStartCount=2\n" + newer)) << text;
}

TEST(DZQSession, ANewBuildStartsAfresh) {
  const TestReports reports;
  krOS::writeFile(reports.statisticsFile(), "[2027]\nBuildId=other\nCrashCount=9\n");
  // The stored build differs, so the 9 crashes must not be carried over.
  DZQSession().save();
  EXPECT_THAT(krOS::readFile(reports.statisticsFile()),
              testing::AllOf(HasSubstr("CrashCount=0"), Not(HasSubstr("other"))));
}

}  // namespace
}  // namespace krSupport
