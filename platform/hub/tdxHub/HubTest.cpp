#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>

#include <csignal>
#include <semaphore>

#include "krOS/descriptor.h"
#include "tdxHub/Hub.h"
#include "tdxHub/TestHub.h"

namespace tdxHub {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;

// Takes every link that starts, and notes what it hears.
struct Listener {
  Listener() {
    TdxHub_AppLink_addLinkStartedCallback(this, started);
    TdxHub_AppLink_startServerOnPort(0);
  }
  ~Listener() {
    TdxHub_AppLink_removeLinkStartedCallback(this, started);
    TdxHub_Init_finalize(token);
  }
  static Listener& self(void* user) { return *static_cast<Listener*>(user); }
  static void started(void* user, TdxHandle link) {
    self(user).link = link;
    TdxHub_AppLink_addMessageCallback(link, user, [](void* u, TdxHandle, auto text, auto size) {
      self(u).heard.emplace_back(text, size);
    });
    TdxHub_AppLink_addFeedbackCallback(link, user, [](void* u, TdxHandle, const char* text) {
      self(u).heard.push_back("feedback "s + text);
    });
    TdxHub_AppLink_addEventCallback(link, user, [](void* u, TdxHandle link, int code) {
      if (code != kTdxStateChanged) self(u).heard.push_back("event " + std::to_string(code));
      self(u).ended += code == kTdxStateChanged && TdxHub_AppLink_getState(link) == kTdxStopped;
    });
  }
  static bool until(const std::function<bool()>& holds) {
    return dispatchUntil(TdxHub_Dispatcher_dispatch, holds);
  }

  const TdxHandle token = TdxHub_Init_initialize("test");
  TdxHandle link = -1;
  std::vector<std::string> heard;
  int ended = 0;
};

// Sends back what it hears, and ends right after "bye".
const bool kEcho = definePartner("echo", [] {
  Listener partner;
  bool done = false;
  partner.until([&] {
    for (const std::string& text : std::exchange(partner.heard, {})) {
      TdxHub_AppLink_sendMessage(partner.link, text.data(), text.size());
      done = text == "bye";
    }
    return done || partner.ended;
  });
});

class Hub : public testing::Test {
 protected:
  TdxHandle startEcho() {
    const char* environment[] = {"TEST_PARTNER=echo"};
    return TdxHub_AppProcess_start(TdxHub_AppProcess_getLocalAppInfo(), nullptr, 0, environment, 1);
  }
  krOS::Descriptor connectTo(const std::string& path) {
    krOS::Descriptor peer(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{AF_UNIX, {}};
    path.copy(address.sun_path, path.size());
    if (connect(peer.get(), reinterpret_cast<sockaddr*>(&address), sizeof address)) peer.close();
    return peer;
  }
  void send(TdxHandle link, const std::string& text) {
    EXPECT_TRUE(TdxHub_AppLink_sendMessage(link, text.data(), text.size()));
  }

  TestHub folders;
  Listener here;
};

TEST_F(Hub, TwoProcessesTalk) {
  const TdxHandle link = startEcho();
  ASSERT_TRUE(here.until([&] { return here.link == link; }));
  char name[4];
  EXPECT_EQ(TdxHub_AppLink_getRemoteAppName(link, nullptr, 0), 5);
  EXPECT_EQ(TdxHub_AppLink_getRemoteAppName(link, name, sizeof name), 4);
  EXPECT_STREQ(name, "Twi");

  std::vector<std::string> said;
  for (int i = 0; i < 1000; ++i) said.push_back(std::string(i * 3, char(i)));
  said.push_back(std::string(5 << 20, 'x'));  // more than a socket holds when the partner ends
  for (const std::string& text : said) send(link, text);
  TdxHub_AppLink_sendFeedback(link, "good");
  TdxHub_AppLink_sendEvent(link, -7);
  send(link, "bye");
  said.insert(said.end(), {"feedback good", "event -7", "bye"});
  ASSERT_TRUE(here.until([&] { return here.ended; }));
  EXPECT_TRUE(here.heard == said);
  EXPECT_FALSE(TdxHub_AppLink_sendEvent(link, 1));
}

TEST_F(Hub, APartnerThatHangsOrDiesHoldsNobodyUp) {
  const TdxHandle link = startEcho();
  ASSERT_TRUE(here.until([&] { return here.link == link; }));
  const pid_t process = TdxHub_AppLink_getRemoteAppProcessId(link);
  ASSERT_GT(process, 0);
  kill(process, SIGSTOP);
  siginfo_t stopped;
  waitid(P_PID, process, &stopped, WSTOPPED | WNOWAIT);
  const std::string large(33 << 20, 'x');
  send(link, large);
  EXPECT_FALSE(TdxHub_AppLink_sendMessage(link, large.data(), large.size()));
  kill(process, SIGKILL);
  EXPECT_TRUE(here.until([&] { return here.ended; }));
  EXPECT_TRUE(here.until([&] {  // though its socket is left
    return TdxHub_AppLink_getExistingAppLinks(TdxHub_AppProcess_getLocalAppInfo(), nullptr, 0) == 0;
  }));
}

TEST_F(Hub, WhoeverIsFoundCanBeCalledAtOnce) {
  const std::string path = folders.socketOf(getpid());
  for (int i = 0; i < 200; ++i) {
    TdxHub_AppLink_stopServer();
    std::binary_semaphore looks(0);
    std::jthread caller([&] {
      looks.release();
      krOS::Descriptor peer;
      do {
        peer = connectTo(path);
      } while (!peer && errno == ENOENT);
      EXPECT_TRUE(peer);
    });
    looks.acquire();
    ASSERT_TRUE(TdxHub_AppLink_startServerOnPort(0));
  }
}

TEST_F(Hub, AProgramThatEndsWithoutAServerGivesNoLink) {
  folders.add("Brief", "1", "/bin/true");
  folders.add("Missing", "1", "/no/such/program");
  folders.add("Relative", "1", "bin/true");
  TdxHandle infos[4];
  ASSERT_EQ(TdxHub_AppDir_getAllInfos(infos, 4), 3);
  const TdxHandle link = TdxHub_AppProcess_start(infos[1], nullptr, 0, nullptr, 0);
  EXPECT_NE(link, -1);
  EXPECT_TRUE(here.until([&] { return TdxHub_AppLink_getState(link) == kTdxStopped; }));
  EXPECT_FALSE(TdxHub_AppInfo_isInstalled(infos[2]));
  EXPECT_EQ(TdxHub_AppProcess_start(infos[2], nullptr, 0, nullptr, 0), -1);
}

TEST_F(Hub, GarbageEndsOnlyItsOwnLink) {
  const std::string good = "\0\2\0\0\0hi"s;
  const krOS::Descriptor polite = connectTo(folders.socketOf(getpid()));
  for (const std::string& garbage :
       {"GET / HTTP/1.1\r\n"s, "\0\1\0\0\4"s, "\1\xFF\xFF\xFF\xFF"s, "\2\1\0\0\0x"s}) {
    here.heard.clear();
    here.ended = 0;
    const krOS::Descriptor rude = connectTo(folders.socketOf(getpid()));
    const std::string bytes = good + garbage + good;
    rude.write(bytes.data(), bytes.size());
    ASSERT_TRUE(here.until([&] { return here.ended; })) << garbage;
    for (const char byte : good) polite.write(&byte, 1);
    ASSERT_TRUE(here.until([&] { return here.heard.size() >= 2; }));
    EXPECT_THAT(here.heard, ElementsAre("hi", "hi"));
  }
}

TEST_F(Hub, RemindsOfWhatAThrowingCallbackLeft) {
  std::counting_semaphore<> notified(0);
  const auto notify = [](void* user) { static_cast<std::counting_semaphore<>*>(user)->release(); };
  const krOS::Descriptor peer = connectTo(folders.socketOf(getpid()));
  ASSERT_TRUE(here.until([&] { return here.link != -1; }));
  TdxHub_Dispatcher_setNotificationCallback(&notified, notify);
  TdxHub_AppLink_addMessageCallback(here.link, nullptr, [](auto, auto, auto, auto) { throw 1; });
  peer.write("\0\0\0\0\0\0\0\0\0\0", 10);
  while (here.heard.size() < 2) {
    notified.acquire();
    try {
      TdxHub_Dispatcher_dispatch();
    } catch (int) {
    }
  }
  TdxHub_Dispatcher_clearNotificationCallback(&notified, notify);
}

TEST_F(Hub, AStartedProcessIsKnownWhateverBecomesOfItsStarterAndItsFile) {
  namespace fs = std::filesystem;
  const fs::path program = folders.socketOf(0).replace_filename("program");
  fs::copy("/bin/sleep", program);
  folders.add("Sleeper", "1", program);
  TdxHandle infos[2];
  ASSERT_EQ(TdxHub_AppDir_getAllInfos(infos, 2), 2);
  const char* arguments[] = {"60"};
  const TdxHandle link = TdxHub_AppProcess_start(infos[1], arguments, 1, nullptr, 0);
  const pid_t process = TdxHub_AppLink_getRemoteAppProcessId(link);
  ASSERT_GT(process, 0);
  EXPECT_EQ(getsid(process), process);
  for (const char* stream : {"0", "1", "2"})
    EXPECT_EQ(fs::read_symlink("/proc/" + std::to_string(process) + "/fd/" + stream), "/dev/null");

  std::ofstream(folders.socketOf(process));
  EXPECT_EQ(TdxHub_AppLink_getExistingAppLinks(infos[1], nullptr, 0), 1);
  fs::copy("/bin/sleep", program.string() + ".new");
  fs::rename(program.string() + ".new", program);
  EXPECT_EQ(TdxHub_AppLink_getExistingAppLinks(infos[1], nullptr, 0), 1);
  kill(process, SIGKILL);
}

// The folder keeps others out. Even when it doesn't, they get no link.
TEST_F(Hub, AdmitsNoOtherUser) {
  namespace fs = std::filesystem;
  const std::string path = folders.socketOf(getpid());
  for (fs::path step = path; step != "/tmp"; step = step.parent_path())
    fs::permissions(step, fs::perms::all);

  if (geteuid() == 0) {  // only root can be somebody else
    constexpr uid_t kNobody = 65534;
    const pid_t stranger = fork();
    if (stranger == 0) {
      alarm(30);
      const krOS::Descriptor peer = setuid(kNobody) == 0 ? connectTo(path) : krOS::Descriptor();
      char byte;
      _exit(peer && peer.read(&byte, 1) == 0 ? 0 : 1);  // it got through, and was sent away
    }
    int status = -1;
    waitpid(stranger, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(TdxHub_Dispatcher_dispatch(), 0);
  }
  TdxHub_AppLink_stopServer();
  fs::remove(path);
  EXPECT_FALSE(TdxHub_AppLink_startServerOnPort(0));
  fs::permissions(fs::path(path).parent_path(), fs::perms::owner_all);
  EXPECT_FALSE(TdxHub_AppLink_startServerOnPort(8080));
  EXPECT_TRUE(TdxHub_AppLink_startServerOnPort(0));
}

// As after `su`, or in a session without such a folder.
TEST(HubFolder, IsInTmpIfTheRuntimeFolderIsMissingOrAnothersOrTooDeep) {
  const TestHub folders;
  const std::string own = std::getenv("XDG_RUNTIME_DIR"), others = own + "others";
  std::filesystem::create_directory(others);
  const bool isOthers = chown(others.c_str(), 65534, -1) == 0;  // as root
  const std::string deep = own + std::string(100, 'x');
  std::filesystem::create_directory(deep);
  for (const std::string& runtime : {own + "missing", isOthers ? others : "/", deep}) {
    setenv("XDG_RUNTIME_DIR", runtime.c_str(), 1);
    const Listener here;
    const std::string id = std::to_string(getpid()), user = std::to_string(geteuid());
    EXPECT_TRUE(std::filesystem::is_socket("/tmp/tdxhub-" + user + "/" + id)) << runtime;
    EXPECT_FALSE(std::filesystem::exists(runtime + "/tdxhub"));
  }
}

TEST(Trace, PrintsTheLevelsThatAreAskedFor) {
  setenv("TDX_TRACE", "One,TwoMore", 1);
  EXPECT_FALSE(TdxTrace_isEnabled(TdxTrace_registerLevel("Two", "file")));
  testing::internal::CaptureStderr();
  const TdxHandle scope =
      TdxTrace_entering(TdxTrace_registerLevel("One", "file"), "f", "file", 100);
  TdxTrace_print("file", 101, "in\n");
  TdxTrace_exiting(scope);
  TdxTrace_print("file", 102, "out\n");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "file:100 f\nfile:101   in\nfile:102 out\n");
}

}  // namespace
}  // namespace tdxHub
