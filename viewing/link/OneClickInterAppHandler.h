#pragma once

#include <deque>
#include <map>
#include <string>
#include <vector>

#include "viewing/link/AppLink.h"
#include "viewing/link/MessageXml.h"

namespace Tandema {

// Whom a send is for.
struct ConnectionRequest {
  const char* remoteAppName = nullptr;   // null or empty: the present partner
  std::int32_t remoteAppProcessId = -1;  // negative: any instance, or a new one
  const char* serverAddress = nullptr;
  std::uint16_t serverPort = 0;
};

// The process's end of the link. It sends to one partner at a time, to that of the link that
// started last or that a send named last; former partners are heard until they end, and while one
// is heard, it is the present one. It takes no lock. All calls and virtual operations belong to the
// thread that calls `dispatch`; only `triggerDispatchFromMainThread` comes on the hub's.
// PartnerLinks.cpp chooses partners, LinkTraffic.cpp sends and receives.
class OneClickInterAppHandler {
 public:
  explicit OneClickInterAppHandler(std::uint16_t port);  // 0: no network port
  virtual ~OneClickInterAppHandler();

  // Between these the hub's thread may call, so the most derived class does the first last in its
  // constructor and the second first in its destructor.
  void startListening();
  void stopListening();

  std::int32_t dispatch();

  // True when it is sent, or waits for the link to start: then it goes out to that partner or not
  // at all. False also for what the partner couldn't read, and above kTdxMostUnsent.
  bool sendMessage(const XmlDocument& message, const ConnectionRequest& to);
  bool sendFeedback(const char* text, const ConnectionRequest& to);
  bool raiseRemoteAppWindow(const ConnectionRequest& to);
  bool flushOutputQueue();  // false if the partner refuses something, which stays queued
  bool disconnect();

  // Keeps the link, links to a running instance, or starts one. True if a link is started or
  // starts.
  bool ensureConnectionIsInitiated(const ConnectionRequest& to);
  // Of the installed ones with our major version the highest, our architecture before others.
  AppInfo getMatchingRemoteAppInfo(const std::string& remoteAppName) const;
  bool isRemoteAppInstalled(const std::string& remoteAppName) const;
  bool isRemoteAppRunning(const std::string& remoteAppName) const;
  // For new instances. The first call for a name counts.
  void setStartParameters(const std::string& appName, const std::vector<std::string>& arguments,
                          const AppProcess::Environment* environment = nullptr);

  std::string getRemoteAppName() const { return _appLink.remoteAppName(); }
  std::int32_t getRemoteAppProcessId() const { return _appLink.remoteProcessId(); }
  std::string getRemoteAddress() const { return _appLink.remoteAddress(); }
  bool isLinkStarting() const { return _appLink.state() == kTdxStarting; }
  bool isLinkStarted() const { return _appLink.state() == kTdxStarted; }
  std::string getLocalAppName() const { return TdxHub_AppProcess_getLocalAppName(); }
  bool isLocalAppKnown() const { return !AppProcess::getLocalAppInfo().name().empty(); }
  bool isBusy() const { return _busyDepth > 0; }
  bool isRemoteAppBusy() const { return _remoteAppBusy; }
  void clearRemoteAppBusy() { _remoteAppBusy = false; }

 protected:
  virtual void handleMessage(const XmlDocument& message) = 0;
  virtual void handleFeedback(const char* text);
  virtual void handleEvent(std::int32_t code);
  // Also when the partner becomes busy or ready.
  virtual void handleConnectionStateChange() = 0;
  virtual void triggerDispatchFromMainThread() = 0;
  virtual void raiseLocalAppWindow() = 0;

 private:
  friend class BusyGuard;

  struct HubInit {
    HubInit() = default;
    HubInit(const HubInit&) = delete;
    ~HubInit() { TdxHub_Init_finalize(token); }
    const TdxHandle token = TdxHub_Init_initialize("OneClickInterAppHandler");
  };
  struct OutputEntry {
    enum Type : std::int32_t { kMessage, kFeedback, kEvent };

    // Counts a little more than the hub does.
    std::size_t memory() const { return sizeof(OutputEntry) + data.size(); }

    std::string data{};
    std::int32_t event = -1;
    Type type;
    std::string partnerName{};
    std::int32_t partnerProcessId = -1;  // negative: any instance
  };
  class Hearing;
  struct StartParameters {
    std::vector<std::string> arguments;
    AppProcess::Environment environment;
  };

  static void notificationCallback(void* self);
  static void linkStartedCallback(void* self, TdxHandle link);
  static void messageCallback(void* self, TdxHandle link, const char* text, std::uint64_t size);
  static void feedbackCallback(void* self, TdxHandle link, const char* text);
  static void eventCallback(void* self, TdxHandle link, std::int32_t code);

  void startUsingLink(const AppLink& link);
  void switchTo(TdxHandle link);
  TdxHandle firstLinkBeside(TdxHandle link);
  void giveUpLink();
  void linkStarted(TdxHandle link);
  void linkStateChanged(TdxHandle link);
  bool isAwaited(const OutputEntry& entry) const;

  bool resumeFormerLink(const std::string& name, std::int32_t processId);
  bool startLink(const AppLink& link, const std::string& name);
  bool startNewInstance(const AppInfo& info, const std::string& name);

  bool connectAndSend(OutputEntry entry, const ConnectionRequest& to);
  bool queue(OutputEntry& entry);
  int send(const OutputEntry& entry);
  void followBusyState(TdxHandle link, const XmlDocument& document);

  HubInit _hubInit;
  AppLink _appLink;
  std::map<TdxHandle, bool> _formerLinks;  // not yet ended, and whether their partners are busy
  std::map<std::int32_t, TdxHandle> _firstLinks;  // by the partner's process
  const std::uint16_t _port;
  bool _listening = false;
  std::deque<OutputEntry> _outputQueue;
  std::map<std::string, StartParameters> _startParameters;
  std::int32_t _busyDepth = 0;
  bool _remoteAppBusy = false;
};

// The outermost of these tells the partner "Busy" and, at its end, "Ready".
class BusyGuard {
 public:
  BusyGuard(OneClickInterAppHandler& handler, const char* remoteAppName);
  ~BusyGuard();
  BusyGuard(const BusyGuard&) = delete;
  void operator=(const BusyGuard&) = delete;

 private:
  bool announce(bool busy);

  OneClickInterAppHandler& m_handler;
  TdxHandle m_told = -1;  // the link that "Busy" went over
};

}  // namespace Tandema
