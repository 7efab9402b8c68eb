/*
 * Calls exit() twice: first in the state where it returns and leaves files and callbacks alone,
 * then in a death test, where it ends the process.
 */
#include <gtest/gtest.h>

#include "support/services/TestReports.h"

namespace krSupport {
namespace {

struct Farewell : ApplicationExitCallback {
  // EXPECT_EXIT compares its pattern with what the child process writes to stderr.
  void run() override { std::fputs("farewell", stderr); }
};

TEST(ApplicationExitDeathTest, EndsTheProcessOnlyIfTheHostDoesNot) {
  const TestReports reports;
  const krOS::TestFolder& home = reports.account.home;
  krOS::Filename(home.path(u"folder")).makeDir();
  krOS::writeFile(home.path(u"folder/inside"), "x");
  krOS::writeFile(home.path(u"file"), "x");
  ApplicationSettings& settings = ApplicationSettings::instance();
  settings.setProductTemporaryDirectory(home.path(u"folder"));
  settings.setUnzipTemporaryDirectory(home.path(u"file"));
  settings.addExitCallback(new Farewell);
  krQTPClient::instance().initialize(0, u"", u"", false);

  settings.exit();
  EXPECT_EQ(reports.calls.back(), "COMMON.SHUTDOWN");
  EXPECT_TRUE(krOS::doesFileExist(home.path(u"folder/inside")));

  settings.setReleaseAllMemory(false);
  EXPECT_EXIT(settings.exit(), testing::ExitedWithCode(0), "farewell");
  // The child worked on the same disk, so its deletions are visible here, though its memory is
  // gone.
  EXPECT_FALSE(krOS::doesFileExist(home.path(u"folder")));
  EXPECT_TRUE(krOS::doesFileExist(home.path(u"file")));
}

}  // namespace
}  // namespace krSupport
