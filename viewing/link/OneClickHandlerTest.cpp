#include <gmock/gmock.h>
#include <sys/wait.h>

#include <csignal>

#include "tdxHub/TestHub.h"
#include "viewing/link/MessageDocuments.h"
#include "viewing/link/OneClickHandlerImpl.h"
#include "viewing/viewer/TestViewer.h"

namespace krViewing {
namespace {

using namespace Tandema;
using krString::IString;
using testing::ElementsAre;

// Keeps what it is sent.
struct Host : OneClickHandler {
  Host() : OneClickHandler(true) { OneClickHandlerImpl::setViewerQueue(&queue); }
  ~Host() override { OneClickHandlerImpl::forgetViewerQueue(&queue); }
  void onRaiseLocalAppWindow() override { ++raised; }
  void onOneClickExecuteMessage(const OneClickExecuteMessageData* message) override {
    command.reset(message);
    if (onCommand) onCommand();
  }
  void onFerroWorkflowMessage(const FerroWorkflowMessageData* message) override {
    workflow.reset(message);
  }
  // As a viewer does: it dispatches only when it has been woken.
  bool until(const std::function<bool()>& holds) {
    const auto step = [&] {
      krInput::EventList events;
      queue.swap(events);
      if (!events.isEmpty()) dispatch();
    };
    return tdxHub::dispatchUntil(step, holds);
  }

  krInput::EventQueue queue;
  int raised = 0;
  std::unique_ptr<const OneClickExecuteMessageData> command;
  std::unique_ptr<const FerroWorkflowMessageData> workflow;
  std::function<void()> onCommand;
};

// The other application.
struct Partner : OneClickInterAppHandler {
  Partner() : OneClickInterAppHandler(0) { startListening(); }
  ~Partner() override { stopListening(); }
  void handleMessage(const XmlDocument&) override { heard.push_back("message"); }
  void handleFeedback(const char* text) override {
    ApplicationFeedbackData feedback;
    decodeApplicationFeedback(XmlDocument::parse(text), feedback);
    heard.push_back(feedback.Id + (feedback.IsFinal ? " final " : " ") +
                    std::to_string(feedback.Data["StatusCode"].scalar.integer) + ' ' +
                    feedback.Data["MessageString"].text);
  }
  void handleConnectionStateChange() override {
    if (std::exchange(wasBusy, isRemoteAppBusy()) != isRemoteAppBusy())
      heard.push_back(wasBusy ? "busy" : "ready");
  }
  void triggerDispatchFromMainThread() override {}
  void raiseLocalAppWindow() override {}

  bool until(const std::function<bool()>& holds) {
    return tdxHub::dispatchUntil([&] { dispatch(); }, holds);
  }
  bool send(const std::string& text, const ConnectionRequest& to) {
    return sendMessage(XmlDocument::parse(text.c_str()), to);
  }

  std::vector<std::string> heard;
  bool wasBusy = false;
};

std::string commandText(const std::string& command) {
  return "<OneClickExecute Version='1.0' Command='" + command +
         "'><Param>Tür.tpf</Param><Param>2</Param></OneClickExecute>";
}

const std::string kMuch(4 << 20, 'x');  // takes its time to arrive

const char* const kWorkflow = R"(
    <ApplicationMessage Version="1.0" Name="Render" Id="m1" SenderProcessId="1"><Data>
      <Property Name="scale" Type="Double" Value="2.5"/>
      <Property Name="file" Type="String" Value="车"/>
    </Data></ApplicationMessage>)";

// Says all it has to say, with nonsense in between, and ends without waiting for anything.
const bool kHasty = tdxHub::definePartner("hasty", [] {
  Partner partner;
  const ConnectionRequest parent{"Twin", getppid()};
  const AppLink other = AppLink::getExistingAppLinks(AppProcess::getLocalAppInfo()).front();
  if (other.start()) TdxHub_AppLink_sendMessage(other.handle(), "no XML", 7);
  partner.send("<Unknown Version='1.0'/>", parent);
  partner.raiseRemoteAppWindow(parent);
  partner.send(kWorkflow, parent);
  partner.send(commandText("open"), parent);
});

// Waits between its link and its message, and thanks for the answer.
const bool kSlow = tdxHub::definePartner("slow", [] {
  Partner partner;
  partner.ensureConnectionIsInitiated({"Twin", getppid()});
  raise(SIGSTOP);
  partner.send(kWorkflow, {});
  const std::string answer = "m1 final 0 " + std::to_string(getpid());
  partner.until([&] { return std::ranges::count(partner.heard, answer) > 0; });
  if (!partner.isRemoteAppBusy()) partner.send(commandText("thanks"), {});
});

// Calls while it is called, says much and then little, and repeats how the second answer begins.
const bool kEager = tdxHub::definePartner("eager", [] {
  Partner partner;
  const ConnectionRequest parent{"Twin", getppid()};
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  partner.send(commandText(kMuch), parent);
  partner.dispatch();
  partner.send(kWorkflow, parent);
  partner.until([&] { return partner.heard.size() >= 5; });
  partner.send(commandText(partner.heard[1].substr(0, 6)), parent);
});

// A host that answers one workflow message, and ends on a command.
const bool kWorker = tdxHub::definePartner("worker", [] {
  Host host;
  host.until([&] {
    if (const auto message = std::move(host.workflow)) {
      host.ferroWorkflowProgress(message.get(), message->remoteAppName);
      host.ferroWorkflowFailed(message.get(), u"zu groß");
    }
    return bool(host.command);
  });
});

pid_t start(const char* role) {
  const AppInfo self = AppProcess::getLocalAppInfo();
  return AppProcess::start(self, {}, {{"TEST_PARTNER", role}}).remoteProcessId();
}

// Runs a partner to its end.
pid_t run(const char* role) {
  const pid_t process = start(role);
  siginfo_t end;
  waitid(P_PID, process, &end, WEXITED | WNOWAIT);
  return process;
}

TEST(OneClickHandler, HearsAPartnerThatHasEndedSince) {
  const tdxHub::TestHub folders;
  Host host;
  const pid_t partner = run("hasty");
  ASSERT_TRUE(host.until([&] { return bool(host.command); }));
  EXPECT_EQ(host.raised, 1);
  EXPECT_EQ(host.command->command, u"open");
  EXPECT_THAT(host.command->params, ElementsAre(IString(u"Tür.tpf"), IString(u"2")));
  EXPECT_THAT(host.command->id.asUTF8(), testing::MatchesRegex("([0-9a-f]{8}-){3}[0-9a-f]{8}"));

  FerroWorkflowMessageData workflow = *host.workflow;
  EXPECT_EQ(workflow.name, u"Render");
  EXPECT_EQ(workflow.remoteAppProcessId, partner);  // not what the message says
  EXPECT_NE(workflow.id, host.command->id);
  EXPECT_EQ(workflow.properties[u"scale"].scalar.real, 2.5);
  EXPECT_EQ(workflow.properties[u"file"].kind, PropertyKind::String);
  EXPECT_EQ(workflow.properties[u"file"].text, u"车");

  testing::internal::CaptureStdout();
  host.ferroWorkflowFinished(&workflow, u"nobody hört");
  host.ferroWorkflowFailed(nullptr, u"nor this");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "nobody hört\nnor this\n");
}

TEST(OneClickHandler, KeepsTheOrderWithAPartnerThatCallsAtTheSameTime) {
  const tdxHub::TestHub folders;
  Host host;
  FerroWorkflowMessageData message;
  message.messageId = u"m1";
  message.remoteAppName = u"Twin";
  message.remoteAppProcessId = start("eager");
  FerroWorkflowMessageData toAnother = message;
  toAnother.remoteAppProcessId = start("worker");
  const auto areThere = [] {
    return AppLink::getExistingAppLinks(AppProcess::getLocalAppInfo()).size() == 2;
  };
  ASSERT_TRUE(tdxHub::dispatchUntil([] {}, areThere));
  testing::internal::CaptureStdout();
  host.ferroWorkflowProgress(&message, u"begun");
  std::this_thread::sleep_for(std::chrono::milliseconds(400));  // until it has said all

  host.ferroWorkflowProgress(&message, IString(kMuch.c_str(), krString::kUTF8));
  host.ferroWorkflowProgress(&toAnother, u"turns from the partner");
  host.onCommand = [&] {
    if (!host.workflow) host.ferroWorkflowFinished(&message, u"done");
  };
  EXPECT_TRUE(host.until([&] { return host.command && host.command->command == u"m1 0 x"; }));
  testing::internal::GetCapturedStdout();
  kill(toAnother.remoteAppProcessId, SIGKILL);
}

TEST(OneClickHandler, HearsAndAnswersAllThatAreLinked) {
  const tdxHub::TestHub folders;
  Host host;
  int thanks = 0;
  host.onCommand = [&] { ++thanks; };
  const pid_t partners[] = {start("slow"), start("slow"), start("slow")};
  siginfo_t stopped;
  for (const pid_t partner : partners) waitid(P_PID, partner, &stopped, WSTOPPED | WNOWAIT);
  for (const pid_t partner : partners) {
    kill(partner, SIGCONT);
    ASSERT_TRUE(host.until([&] { return bool(host.workflow); }));
    const auto message = std::move(host.workflow);
    EXPECT_EQ(message->remoteAppProcessId, partner);
    host.ferroWorkflowFinished(message.get(),
                               IString(std::to_string(partner).c_str(), krString::kUTF8));
  }
  EXPECT_TRUE(host.until([&] { return thanks == 3; }));
}

TEST(OneClickHandler, HoldsNoLockThatAnotherThreadOrAThrowCouldTripOver) {
  const tdxHub::TestHub folders;
  Host host;
  host.onCommand = [&] {
    std::jthread([&] {
      OneClickHandlerImpl::setViewerQueue(&host.queue);
      OneClickHandler::dispatch();
    }).join();
    throw 1;
  };
  run("hasty");
  EXPECT_THROW(host.until([] { return false; }), int);

  host.onCommand = nullptr;
  host.command.reset();
  run("hasty");
  std::jthread([&] { EXPECT_TRUE(host.until([&] { return bool(host.command); })); }).join();
}

using LinkedViewer = stage::Settings;

TEST_F(LinkedViewer, WakesForAPartnerAndMayEndFirst) {
  const tdxHub::TestHub folders;
  Host host;
  {
    const auto scene = stage::square(u"1 0 0", 2, 2, 4);
    stage::Host events;
    Viewer viewer;
    stage::setUp(viewer, events, scene.get());
    OneClickHandler::setViewer(&viewer);
    host.onCommand = [&] { viewer.setExitRequest(true); };
    events.onEvent = [&, first = true](krInput::Event& event) mutable {
      if (event.type == krInput::kIdle && std::exchange(first, false)) start("hasty");
    };
    EXPECT_TRUE(viewer.run());
  }
  host.onCommand = nullptr;
  host.command.reset();
  run("hasty");
  EXPECT_TRUE(tdxHub::dispatchUntil(OneClickHandler::dispatch, [&] { return bool(host.command); }));
}

class PartnerLinks : public testing::Test {
 protected:
  PartnerLinks() {
    const AppProcess::Environment worker{{"TEST_PARTNER", "worker"}};
    partner.setStartParameters("Twin", {}, &worker);
    partner.setStartParameters("Twin", {"--gtest_filter=None"});  // the first counts
  }
  void endWorker() {
    partner.send(commandText("end"), {});
    EXPECT_TRUE(partner.until([&] { return !partner.isLinkStarted(); }));
  }

  tdxHub::TestHub folders;
  Partner partner;
};

TEST_F(PartnerLinks, StartAHostAndGetItsFeedback) {
  EXPECT_FALSE(partner.send(kWorkflow, {}));
  EXPECT_FALSE(partner.send(kWorkflow, {"Twin", 1}));
  EXPECT_FALSE(partner.send(kWorkflow, {"Twin", -1, "example.org", 80}));
  ASSERT_TRUE(partner.send(kWorkflow, {"Twin"}));
  ASSERT_TRUE(partner.until([&] { return partner.heard.size() >= 4; }));
  EXPECT_THAT(partner.heard, ElementsAre("busy", "ready", "m1 0 Twin", "m1 final -1 zu groß"));

  // A running instance is found again.
  const pid_t worker = partner.getRemoteAppProcessId();
  EXPECT_TRUE(partner.disconnect());
  ASSERT_TRUE(partner.until([&] { return partner.getRemoteAppName().empty(); }));
  EXPECT_TRUE(partner.isRemoteAppRunning("Twin"));
  EXPECT_TRUE(partner.ensureConnectionIsInitiated({"Twin"}));
  EXPECT_EQ(partner.getRemoteAppProcessId(), worker);
  endWorker();
}

TEST_F(PartnerLinks, WhatWasMeantForOnePartnerReachesNoOther) {
  folders.add("Mute", "5", "/bin/sleep");
  partner.setStartParameters("Mute", {"60"});
  ASSERT_TRUE(partner.send(commandText("would end the worker"), {"Mute"}));
  ASSERT_TRUE(partner.isLinkStarting());
  kill(partner.getRemoteAppProcessId(), SIGKILL);
  ASSERT_TRUE(partner.send(kWorkflow, {"Twin"}));
  ASSERT_TRUE(partner.until([&] { return partner.heard.size() >= 4; }));
  EXPECT_EQ(partner.heard[2], "m1 0 Twin");
  endWorker();
}

TEST_F(PartnerLinks, AMessageForOneThatHasJustEndedStartsAnother) {
  ASSERT_TRUE(partner.send(commandText("end"), {"Twin"}));
  ASSERT_TRUE(partner.until([&] { return partner.isLinkStarted(); }));
  partner.flushOutputQueue();
  const pid_t first = partner.getRemoteAppProcessId();
  siginfo_t end;
  waitid(P_PID, first, &end, WEXITED | WNOWAIT);
  ASSERT_TRUE(partner.send(kWorkflow, {}));  // before its end is dispatched
  EXPECT_NE(partner.getRemoteAppProcessId(), first);
  const std::string answer = "m1 final -1 zu groß";
  EXPECT_TRUE(partner.until([&] { return std::ranges::count(partner.heard, answer) > 0; }));
  endWorker();
}

TEST_F(PartnerLinks, WhatIsTooLargeIsRefused) {
  XmlDocument message = XmlDocument::create();
  xmlAddElement(message, "Text");
  {
    const auto element = XmlElementScope::open(message, "Text", 0);
    xmlSetStringAttribute(message, "Value", std::string(10 << 20, 'x').c_str());
  }
  EXPECT_FALSE(partner.sendMessage(message, {"Twin"}));  // no parser would take it
  const std::string feedback(40 << 20, 'x');
  EXPECT_TRUE(partner.sendFeedback(feedback.c_str(), {"Twin"}));
  EXPECT_FALSE(partner.sendFeedback(feedback.c_str(), {"Twin"}));  // too much for the link to come
  ASSERT_TRUE(partner.send(kWorkflow, {}));
  const std::string answer = "m1 final -1 zu groß";
  EXPECT_TRUE(partner.until([&] { return std::ranges::count(partner.heard, answer) > 0; }));
  endWorker();
}

TEST_F(PartnerLinks, TheHighestInstalledOfOurMajorVersionIsChosen) {
  folders.add("Modeller", "5.0.9.9", "/bin/false");
  folders.add("Modeller", "5.10.0.0", "/bin/true");
  folders.add("Modeller", "5.10.0.0", "/bin/cat");
  folders.add("Modeller", "5.9.0.0", "/bin/cat");
  folders.add("Modeller", "5.11.0.0", "/no/such/program");
  folders.add("Modeller", "6.0.0.0", "/bin/cat");
  folders.add("modeller", "5.12.0.0", "/bin/cat");
  folders.add("Old", "4.0.0.0", "/bin/cat");
  EXPECT_EQ(partner.getMatchingRemoteAppInfo("Modeller").executablePath(), "/bin/true");
  EXPECT_FALSE(partner.isRemoteAppInstalled("Old"));
}

}  // namespace
}  // namespace krViewing
