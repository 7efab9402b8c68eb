/*
 * Checks the krOS helpers against the real system, above all ProcessManager::startSync, which runs
 * shell commands and returns an exit code paired with an error. Some tests change what belongs to
 * the whole process, such as an environment variable or a signal handler, and undo it before they
 * end, so that the next test doesn't inherit it.
 */
#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>

#include "krOS/AppMain.h"
#include "krOS/Environment.h"
#include "krOS/GetOpt.h"
#include "krOS/ProcessManager.h"
#include "krOS/StopWatch.h"
#include "krOS/SysInfo.h"
#include "krOS/TestFolder.h"
#include "krOS/Uuid.h"
#include "krOS/errors.h"
#include "krOS/typeName.h"

namespace krOS {
namespace {

using krString::IString;

TEST(GetEnv, ReadsTextsAndSwitches) {
  const struct {
    const char* text;
    bool value;
  } cases[] = {{" Yes\t", true}, {"1", true}, {"ON", true}, {"2", false}, {"", false}};
  bool value;
  for (const auto& c : cases) {
    setenv("KR_TEST_SWITCH", c.text, 1);
    // The default is the opposite of the expected value, which proves that the text was read: "2"
    // must turn true into false.
    EXPECT_TRUE(GetEnv(u"KR_TEST_SWITCH", value, !c.value));
    EXPECT_EQ(value, c.value) << c.text;
  }
  unsetenv("KR_TEST_SWITCH");
  EXPECT_FALSE(GetEnv(u"KR_TEST_SWITCH", value, true));
  EXPECT_TRUE(value);
  EXPECT_FALSE(GetEnvExists(u"KR_TEST_SWITCH"));
}

TEST(Uuid, ComparesAndPrintsItsWords) {
  Uuid uuid;
  EXPECT_FALSE(uuid.valid());
  EXPECT_TRUE(uuid.generate());
  EXPECT_TRUE(uuid.valid());
  // The first word that differs decides: 3 < 4 in the third place outweighs 4 > 0 in the fourth.
  EXPECT_LT(Uuid(1, 2, 3, 4).compare(Uuid(1, 2, 4, 0)), 0);
  EXPECT_STREQ(Uuid(1, 2, 0xabcdef, 4).asString().asChar(), "00000001-00000002-00abcdef-00000004");
}

TEST(StopWatch, AddsUpItsIntervals) {
  StopWatch watch;
  EXPECT_EQ(watch.start(), 0);
  sleep(2);
  const double first = watch.stop();
  EXPECT_GE(first, 0.002);
  EXPECT_EQ(watch.check(), first);
  EXPECT_EQ(watch.start(), first);
  sleep(1);
  // The watch is running here, so clear() has to count the open interval too before it sets the
  // sum to zero.
  EXPECT_GE(watch.clear(), first + 0.001);
  EXPECT_EQ(watch.check(), 0);
}

TEST(System, KnowsItself) {
  EXPECT_TRUE(doesFileExist(AppMain::getInstance().getAppLocation()));
  EXPECT_GT(sysInfo().totalPhysicalMemory(), 0);
  EXPECT_EQ(getWin32ErrorMessage(ENOENT), u"No such file or directory");
  krString::CString name;
  cleanupTypeIdName("class X", name);
  EXPECT_EQ(name, "X");
  EXPECT_EQ(getWin32ErrorMessage(99999), u"An unknown WIN32 error occurred: 99999");
}

TEST(GetOpt, ParsesAndListsOptions) {
  GetOpt options;
  options.addOption(u"size", 2, u"width and height");
  options.addOption(u"all", 0, u"everything", true);
  kr::vector<int> order;
  options.getSortedOptions(order);
  // Sorted by name, "all" comes before "size"; the numbers are those of the adding order, so 1
  // precedes 0.
  EXPECT_EQ(order, (kr::vector<int>{1, 0}));
  EXPECT_EQ(options.parse({u"-all", u"-size", u"3", u"4"}).num(), 0);
  EXPECT_EQ(options.getCurrentResult()->option, 1);
  options.nextResult();
  EXPECT_EQ(GetOpt::getResultArg(options.getCurrentResult(), 1), u"4");
  EXPECT_EQ(GetOpt::getResultArg(options.getCurrentResult(), 2), u"");
  options.nextResult();
  EXPECT_EQ(options.getCurrentResult(), nullptr);
  EXPECT_EQ(options.parse({u"-size", u"3"}).num(), 1);
  EXPECT_EQ(options.parse({u"size"}).num(), 1);
}

TEST(ProcessManager, ProgramsHearSignals) {
  // An ignored signal stays ignored in a program started from here. Unless the launch resets it,
  // the shell survives its own kill and doesn't end with 255.
  const auto ignored = std::signal(SIGPIPE, SIG_IGN);
  EXPECT_EQ(
      ProcessManager::getInstance().startSync({u"sh", u"-c", u"kill -PIPE $$"}, Filename()).first,
      255);
  std::signal(SIGPIPE, ignored);

  sigset_t all, before;
  sigfillset(&all);
  // A blocked mask is inherited as well. grep finds a SigBlk line of nothing but zeros, and so
  // ends with 0, only if the child starts with no signal blocked.
  pthread_sigmask(SIG_SETMASK, &all, &before);
  const auto result = ProcessManager::getInstance().startSync(
      {u"grep", u"-q", u"^SigBlk:.0*$", u"/proc/self/status"}, Filename());
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  EXPECT_EQ(result.second.num(), 0);
  EXPECT_EQ(result.first, 0);
}

TEST(ProcessManager, KnowsExitCodesWhereALauncherIgnoredTheEndOfPrograms) {
  // While SIGCHLD is ignored, Linux discards the status of ended children. The 3 shows that a real
  // exit code arrives, which 0 alone couldn't.
  const auto before = std::signal(SIGCHLD, SIG_IGN);
  for (const int code : {0, 3}) {
    IString command;
    command.format("exit %d", code);
    EXPECT_EQ(ProcessManager::getInstance().startSync({u"sh", u"-c", command}, Filename()).first,
              code);
  }
  std::signal(SIGCHLD, before);
}

TEST(ProcessManager, PassesArgumentsAsTheyAre) {
  const TestFolder folder;
  const auto run = [&](const kr::vector<IString>& arguments) {
    return ProcessManager::getInstance().startSync(arguments, folder.path());
  };
  // The shell takes "x" as $0, so "$@" starts with "a b". printf repeats its format for each
  // argument, and the bars show where each ends, even the empty one. "out" lands in the working
  // directory.
  const auto result = run({u"sh", u"-c", u"printf '%s|' \"$@\" > out; exit 3", u"x", u"a b", u"",
                           u"\"$(id)\"; ls", u"ä\\"});
  EXPECT_EQ(result.second.num(), 0);
  EXPECT_EQ(result.first, 3);
  EXPECT_EQ(readFile(folder.path(u"out")), "a b||\"$(id)\"; ls|ä\\|");
  EXPECT_EQ(run({u"sh", u"-c", u"kill -9 $$"}).first, 255);
}

TEST(ProcessManager, TellsWhyAProgramCannotStart) {
  const TestFolder folder;
  writeFile(folder.path(u"text"), "no program");
  const struct {
    kr::vector<IString> arguments;
    int code;
    const char* message;
  } cases[] = {
      {{}, 2, "no executable specified"},
      {{u"kr no such program"}, 3, "kr no such program: program not found."},
      {{folder.path(u"text")}, 3, "/text: program not found."},
  };
  for (const auto& c : cases) {
    const auto result = ProcessManager::getInstance().startSync(c.arguments, Filename());
    // Exit code 0 alone doesn't mean success: the error's number has to be looked at first.
    EXPECT_EQ(result.first, 0);
    EXPECT_EQ(result.second.num(), c.code);
    EXPECT_NE(std::string(result.second.message()).find(c.message), std::string::npos);
  }
}

}  // namespace
}  // namespace krOS
