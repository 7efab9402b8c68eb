#include "tdxHub/Exchange.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <utility>

namespace tdxHub {
namespace {

using namespace std::chrono_literals;

constexpr auto kTimeToClose = 2s;  // for a partner to take the last bytes
constexpr auto kUsualStart = 30s;  // of a new process; one that takes longer is tried less often
constexpr int kRetryMilliseconds = 20, kLateRetryMilliseconds = 1000;
// With more than this undelivered nothing is read, and the partners' sends fail in the end.
constexpr std::size_t kMostUndelivered = 64 << 20;

}  // namespace

Exchange::Exchange() : m_wakeUp(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

// Never destroyed: its thread may run when the process exits.
Exchange& Exchange::instance() {
  static auto& sInstance = *new Exchange;
  return sInstance;
}

void Exchange::wake() const { eventfd_write(m_wakeUp.get(), 1); }

void Exchange::retain() {
  std::lock_guard users(m_usersMutex);
  if (m_users == 0) {
    std::lock_guard lock(m_mutex);
    m_sockets = {};
    m_applications = applicationsFolder();
    m_thread = std::thread(&Exchange::run, this);
    m_running = true;
  }
  ++m_users;
}

void Exchange::release() {
  std::lock_guard users(m_usersMutex);
  if (m_users == 0 || --m_users > 0) return;
  stopServer();
  {
    std::lock_guard lock(m_mutex);
    for (auto& [handle, link] : m_links) close(handle, link);
    m_links.clear();
    m_deliveries.clear();
    m_deliveriesMemory = 0;
    m_running = m_mustNotify = false;
    wake();
  }
  m_thread.join();
}

bool Exchange::setNotification(void* user, TdxNotificationCallback function, bool present) {
  std::scoped_lock lock(m_notificationMutex, m_mutex);
  if (present && !m_deliveries.empty()) {
    m_mustNotify = true;
    wake();
  }
  return m_onNotification.set({user, function}, present);
}

bool Exchange::setLinkStarted(void* user, TdxLinkStartedCallback function, bool present) {
  std::lock_guard lock(m_mutex);
  return m_onLinkStarted.set({user, function}, present);
}

bool Exchange::startServer() {
  std::lock_guard lock(m_mutex);
  if (m_running && !m_server) m_server = m_sockets.listen();
  wake();
  return bool(m_server);
}

void Exchange::stopServer() {
  std::lock_guard lock(m_mutex);
  if (!m_server) return;
  m_sockets.removeOwnSocket();
  m_server.close();
  wake();
}

Link* Exchange::find(TdxHandle handle) {
  const auto found = m_links.find(handle);
  return found == m_links.end() ? nullptr : &found->second;
}

TdxHandle Exchange::add(Link link) {
  m_links.emplace(++m_lastHandle, std::move(link));
  return m_lastHandle;
}

// It connects to none of them: each would turn from its partner to us.
std::vector<TdxHandle> Exchange::findLinks(const Application& application) {
  std::lock_guard lock(m_mutex);
  std::vector<TdxHandle> handles;
  if (!m_running) return handles;
  for (const pid_t process : m_sockets.processes()) {
    if (process == getpid() || !application.isRunBy(process)) continue;
    const auto known = std::ranges::find_if(m_links, [&](const auto& entry) {
      return entry.second.phase == Link::kFound && entry.second.process == process;
    });
    handles.push_back(known != m_links.end() ? known->first : add({}));
    Link& link = *find(handles.back());
    link.process = process;
    link.name = application.name;
  }
  return handles;
}

TdxHandle Exchange::launch(const Application& application, std::span<const char* const> arguments,
                           std::span<const char* const> environment) {
  std::lock_guard lock(m_mutex);
  Link link;
  link.process = m_running ? application.start(arguments, environment) : -1;
  if (link.process < 0) return -1;
  m_children.push_back(link.process);
  link.phase = Link::kAwaited;
  link.name = application.name;
  link.launched = Clock::now();
  wake();
  return add(std::move(link));
}

bool Exchange::connect(TdxHandle handle, Link& link) {
  auto channel = Channel::over(m_sockets.connect(link.process));
  if (!channel || channel->peer() != link.process) return false;
  open(handle, link, std::move(*channel));
  return true;
}

void Exchange::open(TdxHandle handle, Link& link, Channel channel) {
  link.channel = std::move(channel);
  link.phase = Link::kOpen;
  post({Delivery::kStarted, handle});
  post({Delivery::kPacket, handle, Packet::ofEvent(kTdxStateChanged)});
}

bool Exchange::start(TdxHandle handle) {
  std::lock_guard lock(m_mutex);
  Link* link = find(handle);
  if (link && link->phase == Link::kFound) connect(handle, *link);
  wake();
  if (link && link->phase == Link::kOpen) return link->channel->peerListens();
  return link && link->phase == Link::kAwaited;
}

// The link is forgotten when its end has been delivered.
void Exchange::close(TdxHandle handle, Link& link) {
  if (link.phase == Link::kClosed) return;
  if (link.channel && link.channel->hasUnsent())
    m_closing.push_back({std::move(*link.channel), Clock::now() + kTimeToClose});
  link.channel.reset();
  link.phase = Link::kClosed;
  post({Delivery::kEnded, handle, Packet::ofEvent(kTdxStateChanged)});
}

bool Exchange::stop(TdxHandle handle) {
  std::lock_guard lock(m_mutex);
  Link* link = find(handle);
  if (!link) return false;
  const bool wasLive = link->phase == Link::kAwaited || link->phase == Link::kOpen;
  std::erase_if(m_deliveries, [&](const Delivery& delivery) {
    const bool unwanted = delivery.link == handle && delivery.kind != Delivery::kEnded;
    if (unwanted) m_deliveriesMemory -= delivery.memory();
    return unwanted;
  });
  link->undelivered = 0;
  close(handle, *link);
  wake();
  return wasLive;
}

bool Exchange::send(TdxHandle handle, Packet::Kind kind, std::string_view bytes) {
  std::lock_guard lock(m_mutex);
  Link* link = find(handle);
  if (!link || !link->channel || !link->channel->send(kind, bytes)) return false;
  if (link->channel->hasUnsent()) wake();
  return true;
}

void Exchange::post(Delivery delivery) {
  if (m_deliveries.empty()) m_mustNotify = true;
  if (delivery.kind != Delivery::kEnded) ++find(delivery.link)->undelivered;
  m_deliveriesMemory += delivery.memory();
  m_deliveries.push_back(std::move(delivery));
}

// Only what waits now, so that a partner that never pauses can't hold the caller.
int Exchange::dispatch() {
  struct Reminder {
    ~Reminder() {  // also when a callback throws
      std::lock_guard lock(exchange.m_mutex);
      exchange.m_mustNotify = !exchange.m_deliveries.empty();
      exchange.wake();
    }
    Exchange& exchange;
  } reminder{*this};

  std::unique_lock lock(m_mutex);
  const int waiting = int(m_deliveries.size());
  lock.unlock();
  for (int delivered = 0; delivered < waiting; ++delivered) {
    const std::optional<Delivery> delivery = take();
    if (!delivery) return delivered;
    deliver(*delivery);
  }
  return waiting;
}

std::optional<Exchange::Delivery> Exchange::take() {
  std::lock_guard lock(m_mutex);
  if (m_deliveries.empty()) return {};
  Delivery delivery = std::move(m_deliveries.front());
  m_deliveries.pop_front();
  m_deliveriesMemory -= delivery.memory();
  if (delivery.kind != Delivery::kEnded) --find(delivery.link)->undelivered;
  return delivery;
}

// A callback may remove those after it.
template <class Select, class... Arguments>
void Exchange::call(Select select, TdxHandle handle, Arguments... arguments) {
  const auto entries = with(handle, [&](Link& link) { return std::invoke(select, link).entries; });
  for (const auto& entry : entries)
    if (with(handle, [&](Link& link) { return std::invoke(select, link).contains(entry); }))
      entry.second(entry.first, handle, arguments...);
}

void Exchange::deliver(const Delivery& delivery) {
  const auto& [kind, bytes] = delivery.packet;
  if (delivery.kind == Delivery::kStarted) {
    call(
        [this](Link&) -> auto& { return m_onLinkStarted; }, delivery.link);
  } else if (kind == Packet::kMessage) {
    call(&Link::onMessage, delivery.link, bytes.c_str(), bytes.size());
  } else if (kind == Packet::kFeedback) {
    call(&Link::onFeedback, delivery.link, bytes.c_str());
  } else {
    call(&Link::onEvent, delivery.link, delivery.packet.eventCode());
  }
  if (delivery.kind != Delivery::kEnded) return;
  std::lock_guard lock(m_mutex);
  m_links.erase(delivery.link);
}

// Links are few, so each round tries them all, whichever has ended the wait.
void Exchange::run() {
  std::unique_lock lock(m_mutex);
  while (m_running || !m_closing.empty()) {
    waitForWork(lock);
    acceptPartner();
    reapChildren();
    for (auto& [handle, link] : m_links) serve(handle, link);
    for (Closing& closing : m_closing) closing.channel.sendMore();
    std::erase_if(m_closing, [](const Closing& closing) {
      return !closing.channel.hasUnsent() || Clock::now() > closing.deadline;
    });
    if (std::exchange(m_mustNotify, false)) {
      lock.unlock();
      notify();
      lock.lock();
    }
  }
}

void Exchange::waitForWork(std::unique_lock<std::mutex>& lock) {
  std::vector<pollfd> sources{{m_wakeUp.get(), POLLIN, 0}};
  if (!m_acceptFails) sources.push_back({m_server.get(), POLLIN, 0});
  bool retriesSoon = m_acceptFails || !m_closing.empty(), retriesLate = false;
  const int reading = m_deliveriesMemory < kMostUndelivered ? POLLIN : 0;
  for (const auto& [handle, link] : m_links) {
    if (link.phase == Link::kAwaited)
      (Clock::now() < link.launched + kUsualStart ? retriesSoon : retriesLate) = true;
    if (!link.channel) continue;
    const short events = short(reading | (link.channel->hasUnsent() ? POLLOUT : 0));
    if (events) sources.push_back({link.channel->descriptor(), events, 0});
  }
  for (const Closing& closing : m_closing)
    sources.push_back({closing.channel.descriptor(), POLLOUT, 0});

  lock.unlock();
  poll(sources.data(), sources.size(),
       retriesSoon   ? kRetryMilliseconds
       : retriesLate ? kLateRetryMilliseconds
                     : -1);
  eventfd_t count;
  eventfd_read(m_wakeUp.get(), &count);
  lock.lock();
}

void Exchange::acceptPartner() {
  m_acceptFails = false;
  if (!m_server) return;
  krOS::Descriptor socket(accept4(m_server.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
  m_acceptFails = !socket && errno != EAGAIN;  // out of descriptors: the server stays readable
  Link link;
  link.channel = Channel::over(std::move(socket));
  if (!link.channel) return;
  // A process that was started here may be the first to call. A second link to it would displace
  // this one, with all that came over it.
  for (auto& [handle, awaited] : m_links)
    if (awaited.phase == Link::kAwaited && awaited.process == link.channel->peer())
      return open(handle, awaited, std::move(*link.channel));
  link.phase = Link::kOpen;
  link.process = link.channel->peer();
  link.name = applicationOf(link.process, m_applications).name;
  link.remotelyStarted = true;
  post({Delivery::kStarted, add(std::move(link))});
}

void Exchange::serve(TdxHandle handle, Link& link) {
  if (link.phase == Link::kAwaited && !connect(handle, link)) {
    const bool hasEnded = std::ranges::count(m_children, link.process) == 0;
    if (hasEnded) close(handle, link);
  }
  if (!link.channel) return;
  if (link.channel->hasUnsent()) link.channel->sendMore();
  if (m_deliveriesMemory >= kMostUndelivered) return;
  std::vector<Packet> packets;
  const bool goesOn = link.channel->receive(packets);
  for (Packet& packet : packets) post({Delivery::kPacket, handle, std::move(packet)});
  if (!goesOn) close(handle, link);
}

void Exchange::reapChildren() {
  std::erase_if(m_children, [](pid_t child) { return waitpid(child, nullptr, WNOHANG) != 0; });
}

void Exchange::notify() {
  std::lock_guard lock(m_notificationMutex);
  const auto entries = m_onNotification.entries;
  for (const auto& entry : entries)
    if (m_onNotification.contains(entry)) entry.second(entry.first);
}

}  // namespace tdxHub
