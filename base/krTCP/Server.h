#pragma once

#include <poll.h>

#include <memory>

#include "kr/vector.h"
#include "krTCP/Socket.h"

namespace krTCP {

// Listens on one port, over IPv6 and IPv4 where the machine has them.
class Server {
 public:
  explicit Server(int port = -1, int backlog = 1);  // -1: any free port
  ~Server();
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  // Code 3: the port is in use.
  krUtil::Error listen();
  void shutdown();  // a later accept() listens again

  // The next connection, which the caller owns; null when the time is out. A zero interval waits
  // without limit.
  kr::pair<Socket*, krUtil::Error> accept(const krUtil::Interval& timeout);
  krUtil::Error accept(Socket** socket, const krUtil::Interval& timeout);
  bool connectionPending();  // looks without waiting

  int getPort() const { return m_port; }             // the actual one after listen()
  void setLoopbackOnly() { m_loopbackOnly = true; }  // for the next listen()

  SocketImpl* getListeningSocketImplIPv4() const;  // null before listen()
  SocketImpl* getListeningSocketImplIPv6() const;

 private:
  krUtil::Error listen(int port);
  krUtil::Error listen(Socket& socket, int family, int port);
  kr::vector<pollfd> handles() const;

  int m_port;
  const int m_backlog;
  bool m_loopbackOnly = false;
  std::unique_ptr<Socket> m_ipv4, m_ipv6;
};

// Waits until one of several sockets and servers has something to read.
class WaitReadable {
 public:
  WaitReadable() : m_handles(new kr::vector<pollfd>), m_owns(true) {}
  WaitReadable(const WaitReadable& other) : m_handles(other.m_handles), m_owns(false) {}
  WaitReadable& operator=(const WaitReadable&) = delete;
  ~WaitReadable();  // copies share the set of the first one and must not outlive it

  void add(const Socket& socket);
  void add(const Server& server);
  void reset() { m_handles->clear(); }

  // Afterwards the set holds only those that can be read, so it is filled anew before each wait.
  krUtil::Error wait(krUtil::Interval timeout);
  bool isReadable(const Socket& socket) const;
  bool isReadable(const Server& server) const;

 private:
  void add(int handle);
  bool contains(int handle) const;

  kr::vector<pollfd>* const m_handles;
  const bool m_owns;
};

// Appends those of the sockets that can be read to `readable`.
krUtil::Error waitReadable(const kr::vector<Socket*>& sockets, kr::vector<Socket*>& readable,
                           krUtil::Interval timeout);

}  // namespace krTCP
