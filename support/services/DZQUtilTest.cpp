/*
 * Crashes child processes on purpose and checks what each leaves behind, then calls the reporting
 * routine directly to see what it launches and tells. The death test installs the handlers in the
 * child only, while the parent reads the statistics file and the report afterwards. The other
 * tests replace the process manager with `Launcher`, so that the sender's arguments can be
 * compared as text. `TestReports` gives each test its own account and records, and has to exist
 * before any path is asked for.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>

#include "krOS/ProcessManager.h"
#include "support/services/DZQUtil.h"
#include "support/services/TestReports.h"

namespace krSupport {
namespace {

using krString::IString;
using testing::HasSubstr;

// The pointer itself is volatile, so the compiler can't know that it is null and drop the store.
// The attribute keeps an undefined-behaviour sanitizer from reporting the write before the signal
// comes.
[[gnu::no_sanitize("undefined")]] void writeThroughNull() {
  volatile int* volatile nowhere = nullptr;
  *nowhere = 1;
}

// Being volatile, it is read anew at each depth, so the compiler can't assume that the recursion
// below is endless or finite.
volatile bool sGoOn = true;

// Adding `frame[0]` after the call keeps this from being a tail call, which could run as a loop
// without using up the stack. With frames of at least 4096 bytes, a stack of 8 MiB is gone after
// at most 2048 calls.
int overflowStack(int depth) {
  volatile char frame[4096];
  frame[0] = char(depth);
  return sGoOn ? overflowStack(depth + 1) + frame[0] : 0;
}

void throwOnAThread() {
  std::thread([] { throw std::runtime_error("unhandled"); }).join();
}

// The threads may fail at the same moment, yet the test expects the count to rise by one only,
// here from 3 to 4.
void crashOnSeveralThreads() {
  const std::jthread first(writeThroughNull), second(writeThroughNull), third(writeThroughNull);
}

TEST(DZQUtilDeathTest, ACrashLeavesItsReportAndEndsByItsSignal) {
  const struct {
    void (*crash)();
    int signal;
  } cases[] = {
      {writeThroughNull, SIGSEGV}, {[] { overflowStack(0); }, SIGSEGV},
      {std::abort, SIGABRT},       {crashOnSeveralThreads, SIGSEGV},
      {throwOnAThread, SIGABRT},   {[] { std::raise(SIGINT); }, SIGINT},
  };
  const TestReports reports;
  const IString path = VPQSettings::instance().getMiniDumpFullPath();
  int crashes = 0;
  for (const auto& c : cases) {
    const auto run = [&] {
      // Set within the child, so the test's own process keeps its limits. The stack limit makes
      // the overflow come soon even where the shell allows an unlimited stack.
      const rlimit noCore{0, 0}, smallStack{8 << 20, 8 << 20};
      setrlimit(RLIMIT_CORE, &noCore);
      setrlimit(RLIMIT_STACK, &smallStack);
      DZQUtil::SetAndSuppressUnhandledExceptionFilter();
      c.crash();
    };
    const auto endsRightly = [&](int status) {
      // An interrupt counts as a crash as well, but the process must then exit with code 2 instead
      // of dying by the signal.
      return c.signal == SIGINT ? testing::ExitedWithCode(2)(status)
                                : testing::KilledBySignal(c.signal)(status);
    };
    EXPECT_EXIT(run(), endsRightly, "") << crashes;

    // The statistics file is kept from case to case, so the count runs from 1 to 6. It is raised
    // here because the child can't change the parent's variable.
    EXPECT_THAT(krOS::readFile(reports.statisticsFile()),
                HasSubstr("CrashCount=" + std::to_string(++crashes)));
    const std::string report = krOS::readFile(path);
    EXPECT_THAT(report, HasSubstr("Signal: " + std::to_string(c.signal) + " "));
    EXPECT_THAT(report, HasSubstr("  krSupportTest+0x"));
    // Without a slash, no directory can appear in the report: modules are given by bare name and
    // offset.
    EXPECT_THAT(report, Not(HasSubstr("/")));
    struct stat status {};
    stat(path.asUTF8(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    // Otherwise the next case could pass with this case's report.
    krOS::fileDelete(path);
  }
}

// Takes the place of the process manager while it lives and starts nothing. Each argument is ended
// by "|", which shows where one stops: "/TITLE|two words|" is two arguments, not three.
struct Launcher : krOS::ProcessManagerImpl {
  Launcher() { setInstance(this); }
  ~Launcher() override { setInstance(nullptr); }

  krUtil::Error doStartAsync(const Arguments& arguments, const krOS::Filename&) override {
    line.clear();
    for (const IString& argument : arguments) line += argument.asUTF8() + std::string("|");
    return {};
  }

  std::string line;
};

TEST(DZQUtil, TheSenderGetsEachValueAsOneArgument) {
  const TestReports reports;
  const krOS::TestFolder& home = reports.account.home;
  Product::instance().setName(u"A \"B\" & <C>");
  ApplicationSettings& settings = ApplicationSettings::instance();
  settings.setLanguage(u"de-DE");
  settings.setLogFileBase(home.path(u"my log"));
  const IString log = settings.getLogFile(settings.kOutputLog);
  krOS::writeFile(log, "text");
  VPQSettings::instance().setVpqRootDir(home.path());
  // A folder that doesn't exist is ignored, so the files are still looked for under `home`.
  VPQSettings::instance().setVpqRootDir(home.path(u"missing"));
  krOS::Filename(home.path(u"DZQ")).makeDir();
  krOS::writeFile(home.path(u"DZQ/crashsender.opt"), "/TITLE \"two words\"\r\n/QUIET");

  Launcher launcher;
  DZQUtil::doCustomerErrorReporting(nullptr, true);
  // The name must arrive escaped for XML, and "de-DE" as its Windows locale number 1031. The line
  // break in the options file separates arguments just as a blank does, and the quotes are gone.
  const std::string pieces[] = {
      "/crashsender|/TITLE|two words|/QUIET|/APPXML|<ProductInformation name=",
      "name=\"A &quot;B&quot; &amp; &lt;C&gt;\" build_version=",
      " session_start_count=\"0\" session_clean_close_count=\"0\" />|/VPQTOKEN|",
      "|/APPICONID|101|/APPLOCALEID|1031|/DMP|",
      std::string("/minidump.dmp|/EXTRA|") + log.asUTF8() + "|/SAMPLEDESCALTPATH|",
      "|/COUNT|1|/OPENGL|/CADSETTINGSPATH|SOFTWARE\\Tremvale\\Lumivist\\2027\\DZQ\\Settings|"};
  for (const std::string& piece : pieces) EXPECT_THAT(launcher.line, HasSubstr(piece));

  DZQUtil::doCustomerErrorReporting(nullptr, false);
  EXPECT_THAT(launcher.line, Not(HasSubstr("/EXTRA")));
}

TEST(DZQUtil, SwitchedOffItStillCountsAndTellsTheUsageClient) {
  const TestReports reports;
  ApplicationSettings::instance().setDisableDZQ(true);
  krQTPClient::instance().initialize(0, u"", u"", false);
  Launcher launcher;
  DZQUtil::doCustomerErrorReporting(nullptr, true);

  EXPECT_THAT(krOS::readFile(reports.statisticsFile()), HasSubstr("CrashCount=1"));
  // `ElementsAre` also fixes the order and allows no further call, so the shutdown must follow the
  // crash even though no report is written.
  EXPECT_THAT(reports.calls, testing::ElementsAre("COMMON.STARTUP", "TLV.STARTUP", "COMMON.CRASH",
                                                  "COMMON.SHUTDOWN"));
  EXPECT_FALSE(krOS::doesFileExist(VPQSettings::instance().getMiniDumpFullPath()));
  EXPECT_EQ(launcher.line, "");
}

}  // namespace
}  // namespace krSupport
