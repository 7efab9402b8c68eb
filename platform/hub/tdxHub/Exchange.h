#pragma once

#include <algorithm>
#include <chrono>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "tdxHub/Applications.h"
#include "tdxHub/Channel.h"

namespace tdxHub {

// A set of callbacks in the order in which they were added.
template <class Function>
struct Callbacks {
  using Entry = std::pair<void*, Function>;

  bool contains(const Entry& entry) const { return std::ranges::count(entries, entry) > 0; }
  bool set(const Entry& entry, bool present) {
    if (!present) return std::erase(entries, entry) > 0;
    if (entry.second && !contains(entry)) entries.push_back(entry);
    return entry.second != nullptr;
  }

  std::vector<Entry> entries;
};

struct Link {
  // kFound: to a running process, and nobody has started it yet. kAwaited: to a process that was
  // started here and has no server yet.
  enum Phase { kFound, kAwaited, kOpen, kClosed };

  Phase phase = kFound;
  pid_t process = -1;
  std::string name;  // of the application
  bool remotelyStarted = false;
  std::optional<Channel> channel;  // while it is open
  std::chrono::steady_clock::time_point launched;
  int undelivered = 0;

  Callbacks<TdxMessageCallback> onMessage;
  Callbacks<TdxFeedbackCallback> onFeedback;
  Callbacks<TdxEventCallback> onEvent;
};

// All links of the process, the thread that moves their bytes, and what has come in and waits for
// `dispatch`. One mutex guards it all, and no callback runs under it.
class Exchange {
 public:
  static Exchange& instance();

  void retain();
  void release();

  bool setNotification(void* user, TdxNotificationCallback function, bool present);
  bool setLinkStarted(void* user, TdxLinkStartedCallback function, bool present);
  int dispatch();

  bool startServer();
  void stopServer();
  std::vector<TdxHandle> findLinks(const Application& application);
  TdxHandle launch(const Application& application, std::span<const char* const> arguments,
                   std::span<const char* const> environment);

  bool start(TdxHandle link);
  bool stop(TdxHandle link);
  bool send(TdxHandle link, Packet::Kind kind, std::string_view bytes);

  // Calls `use` on a link under the lock; where there is none, on a blank one that is dropped.
  template <class Use>
  auto with(TdxHandle handle, Use use) {
    std::lock_guard lock(m_mutex);
    Link blank;
    Link* link = find(handle);
    return use(link ? *link : blank);
  }

 private:
  using Clock = std::chrono::steady_clock;
  struct Delivery {
    enum Kind { kStarted, kPacket, kEnded } kind;
    TdxHandle link;
    Packet packet{};

    std::size_t memory() const { return sizeof(Delivery) + packet.bytes.size(); }
  };
  struct Closing {
    Channel channel;
    Clock::time_point deadline;
  };

  Exchange();
  Link* find(TdxHandle handle);
  TdxHandle add(Link link);
  bool connect(TdxHandle handle, Link& link);
  void open(TdxHandle handle, Link& link, Channel channel);
  void close(TdxHandle handle, Link& link);
  void post(Delivery delivery);
  void wake() const;

  std::optional<Delivery> take();
  void deliver(const Delivery& delivery);
  template <class Select, class... Arguments>
  void call(Select select, TdxHandle link, Arguments... arguments);

  // The thread.
  void run();
  void waitForWork(std::unique_lock<std::mutex>& lock);
  void acceptPartner();
  void serve(TdxHandle handle, Link& link);
  void reapChildren();
  void notify();

  std::mutex m_usersMutex;  // held while the thread starts and ends
  int m_users = 0;
  std::thread m_thread;

  std::recursive_mutex m_notificationMutex;  // held during the calls
  Callbacks<TdxNotificationCallback> m_onNotification;

  std::mutex m_mutex;
  const krOS::Descriptor m_wakeUp;
  bool m_running = false;
  SocketFolder m_sockets;
  std::filesystem::path m_applications;
  krOS::Descriptor m_server;
  bool m_acceptFails = false;
  std::map<TdxHandle, Link> m_links;
  TdxHandle m_lastHandle = 0;
  std::vector<Closing> m_closing;  // stopped, with bytes still to go out
  std::vector<pid_t> m_children;
  Callbacks<TdxLinkStartedCallback> m_onLinkStarted;
  std::deque<Delivery> m_deliveries;
  std::size_t m_deliveriesMemory = 0;
  bool m_mustNotify = false;
};

}  // namespace tdxHub
