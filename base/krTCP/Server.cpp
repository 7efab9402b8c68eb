/*
 * Listens on one port with a socket each for IPv6 and IPv4, accepts connections from both, and
 * waits for sets of sockets to become readable. listen() opens the sockets and stores the actual
 * port in m_port; accept() calls it when nothing listens yet, waits on the handles and wraps a new
 * connection in a ServerSocket that the caller owns. WaitReadable collects handles, and its wait()
 * strikes out those with nothing to report, so isReadable() tells about readiness only after a
 * successful wait().
 */
#include "krTCP/Server.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>

#include "krTCP/SocketImpl.h"

namespace krTCP {

using krUtil::Error;

namespace {

class ListeningSocket : public Socket {};

class ServerSocket : public Socket {
 public:
  explicit ServerSocket(int handle) {
    getImpl()->handle = handle;
    getImpl()->connected = true;
  }
};

Error lastError() { return Error(1, lastSocketErrorString()); }

// Code 3 means that the port is taken, which listen() looks for to try again. errno must still be
// the one that bind() left.
Error bindError() {
  return Error(errno == EADDRINUSE ? 3 : 1, "bind() failed: %S", lastSocketErrorString());
}

// An address of this machine, for one family.
struct LocalName {
  LocalName(int family, bool loopback, int port) {
    if (family == AF_INET6) {
      ipv6.sin6_family = AF_INET6;
      ipv6.sin6_addr = loopback ? in6addr_loopback : in6addr_any;
      ipv6.sin6_port = htons(static_cast<std::uint16_t>(port));
      size = sizeof ipv6;
    } else {
      ipv4.sin_family = AF_INET;
      ipv4.sin_addr.s_addr = htonl(loopback ? INADDR_LOOPBACK : INADDR_ANY);
      ipv4.sin_port = htons(static_cast<std::uint16_t>(port));
      size = sizeof ipv4;
    }
  }
  sockaddr* get() { return reinterpret_cast<sockaddr*>(&ipv6); }
  int port() const { return ntohs(ipv6.sin6_port); }  // lies at the same place in both

  // Initialising the larger member clears the union for both families.
  union {
    sockaddr_in6 ipv6{};
    sockaddr_in ipv4;
  };
  socklen_t size;
};

}  // namespace

Server::Server(int port, int backlog) : m_port(port), m_backlog(backlog) {}
Server::~Server() = default;

void Server::shutdown() {
  m_ipv4.reset();
  m_ipv6.reset();
}

// A port that the system chose for IPv6 may be taken for IPv4; then it chooses again.
Error Server::listen() {
  constexpr int kAttempts = 20;
  // Must be read before the loop, since listening writes the actual port to m_port.
  const bool anyPort = m_port == -1;
  Error error;
  for (int i = 0; i < kAttempts; ++i) {
    error = listen(anyPort ? 0 : m_port);
    if (!anyPort || error.num() != 3) break;
  }
  return error;
}

Error Server::listen(int port) {
  shutdown();
  m_ipv4 = std::make_unique<ListeningSocket>();
  m_ipv6 = std::make_unique<ListeningSocket>();
  if (port < 0 || port > 65535) {
    // bindError() reads errno, which no system call has set here.
    errno = EINVAL;
    return bindError();
  }
  if (!ipv4Available() && !ipv6Available())
    return Error(2, "listen() failed: No useable protocol families found.");

  Error error;
  // IPv6 goes first and IPv4 then asks for the port that it got: if the system turns 0 into 40000,
  // IPv4 tries 40000 too. An IPv6 failure is reported only when IPv4 isn't available.
  if (ipv6Available()) {
    error = listen(*m_ipv6, AF_INET6, port);
    if (error.num() == 0) port = m_port;
  }
  return ipv4Available() ? listen(*m_ipv4, AF_INET, port) : error;
}

Error Server::listen(Socket& socket, int family, int port) {
  int& handle = socket.getImpl()->handle;
  // Non-blocking, because a client may vanish between the wait and accept4(), which would
  // otherwise block.
  handle = ::socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (handle < 0) return lastError();
  // Callers build the error before this runs, so closing can't disturb the errno that it reports.
  const auto fail = [&](const Error& error) {
    socket.close(3);
    return error;
  };
  const int on = 1;
  setsockopt(handle, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  // Without this the IPv4 socket could not have the same port.
  if (family == AF_INET6) setsockopt(handle, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);

  LocalName name(family, m_loopbackOnly, port);
  if (bind(handle, name.get(), name.size) != 0) return fail(bindError());
  if (::listen(handle, m_backlog) != 0) return fail(lastError());
  // Tells which port the system chose when 0 was asked for.
  if (getsockname(handle, name.get(), &name.size) != 0)
    return fail(Error(1, "Cannot get listening socket address: %S", lastSocketErrorString()));
  m_port = name.port();
  return Error();
}

SocketImpl* Server::getListeningSocketImplIPv4() const {
  return m_ipv4 ? m_ipv4->getImpl() : nullptr;
}
SocketImpl* Server::getListeningSocketImplIPv6() const {
  return m_ipv6 ? m_ipv6->getImpl() : nullptr;
}

kr::vector<pollfd> Server::handles() const {
  kr::vector<pollfd> result;
  // IPv6 is listed first, so when both are ready accept() serves it and leaves the IPv4 client for
  // a later call.
  for (const SocketImpl* impl : {getListeningSocketImplIPv6(), getListeningSocketImplIPv4()})
    if (impl && impl->handle >= 0) result.append({impl->handle, POLLIN, 0});
  return result;
}

// A null socket without an error means that nothing became ready in time. If the clients are gone
// before accept4(), the loop waits again.
kr::pair<Socket*, Error> Server::accept(const krUtil::Interval& timeout) {
  kr::vector<pollfd> listening = handles();
  if (listening.isEmpty()) {
    const Error error = listen();
    if (error.num() != 0) return {nullptr, error};
    listening = handles();
  }
  for (;;) {
    const int ready = waitFor(listening.data(), listening.size(), timeout);
    if (ready < 0) return {nullptr, lastError()};
    if (ready == 0) return {nullptr, Error()};
    for (const pollfd& candidate : listening) {
      if (!candidate.revents) continue;
      const int handle = accept4(candidate.fd, nullptr, nullptr, SOCK_CLOEXEC);
      if (handle < 0) {  // the client may have gone again
        if (errno == EAGAIN || errno == ECONNABORTED || errno == EINTR) continue;
        return {nullptr, lastError()};
      }
      // Owned here until release(), so a failing setLinger() doesn't leave the object behind.
      auto socket = std::make_unique<ServerSocket>(handle);
      if (!setLinger(handle)) return {nullptr, lastError()};
      return {socket.release(), Error()};
    }
  }
}

Error Server::accept(Socket** socket, const krUtil::Interval& timeout) {
  const auto result = accept(timeout);
  *socket = result.first;
  return result.second;
}

// The timeout of 0 makes poll() return at once. Without listening sockets the answer is false, and
// listening isn't started.
bool Server::connectionPending() {
  kr::vector<pollfd> listening = handles();
  return poll(listening.data(), listening.size(), 0) > 0;
}

WaitReadable::~WaitReadable() {
  if (m_owns) delete m_handles;
}

// Negative handles and those already in the set are passed over.
void WaitReadable::add(int handle) {
  if (handle >= 0 && !contains(handle)) m_handles->append({handle, POLLIN, 0});
}

bool WaitReadable::contains(int handle) const {
  for (const pollfd& own : *m_handles)
    if (own.fd == handle) return handle >= 0;
  return false;
}

void WaitReadable::add(const Socket& socket) { add(socket.getImpl()->handle); }

void WaitReadable::add(const Server& server) {
  for (const SocketImpl* impl :
       {server.getListeningSocketImplIPv4(), server.getListeningSocketImplIPv6()})
    if (impl) add(impl->handle);
}

Error WaitReadable::wait(krUtil::Interval timeout) {
  if (waitFor(m_handles->data(), m_handles->size(), timeout) < 0) return lastError();
  // Goes from the end so that erasing doesn't move entries still to be checked. What is erased
  // must be added again before another wait.
  for (int i = m_handles->size(); i-- > 0;)
    if (!(*m_handles)[i].revents) m_handles->erase(m_handles->begin() + i);
  return Error();
}

bool WaitReadable::isReadable(const Socket& socket) const {
  return contains(socket.getImpl()->handle);
}

bool WaitReadable::isReadable(const Server& server) const {
  const SocketImpl* const ipv4 = server.getListeningSocketImplIPv4();
  const SocketImpl* const ipv6 = server.getListeningSocketImplIPv6();
  return (ipv4 && contains(ipv4->handle)) || (ipv6 && contains(ipv6->handle));
}

// Appends to `readable` in the order of `sockets` without clearing it first; a timeout appends
// nothing and is no error.
Error waitReadable(const kr::vector<Socket*>& sockets, kr::vector<Socket*>& readable,
                   krUtil::Interval timeout) {
  WaitReadable set;
  for (const Socket* socket : sockets) set.add(*socket);
  if (set.wait(timeout).num() != 0) return Error(1, "select() failed");
  for (Socket* socket : sockets)
    if (set.isReadable(*socket)) readable.append(socket);
  return Error();
}

}  // namespace krTCP
