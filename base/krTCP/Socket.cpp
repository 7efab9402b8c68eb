/*
 * Moves bytes, length-prefixed texts and C streams over one TCP connection, whose state is in the
 * SocketImpl that each socket owns. ClientSocket::connect() drops the old connection and tries
 * addresses in turn until one gives a handle; the other operations use that handle until a full
 * close sets it back to -1. Failures become an Error made from errno, so no other system call may
 * come in between. A stream from getCStream() shares the handle and takes over closing it.
 */
#include "krTCP/Socket.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstring>

#include "kr/vector.h"
#include "krTCP/SocketImpl.h"

namespace krTCP {

using krString::CString;
using krString::IString;
using krUtil::Error;

namespace {

Error lastError() { return Error(1, lastSocketErrorString()); }

// A connection to one address, or -1 with errno. An interrupted attempt goes on by itself.
int connectTo(const addrinfo& entry, bool& lingers) {
  const int handle = socket(entry.ai_family, entry.ai_socktype | SOCK_CLOEXEC, entry.ai_protocol);
  if (handle < 0) return -1;
  lingers = setLinger(handle);
  if (lingers) {
    if (connect(handle, entry.ai_addr, entry.ai_addrlen) == 0) return handle;
    // After a signal the system goes on connecting, and a second connect() would fail with
    // EALREADY. So this waits until the handle can be written and takes the outcome from SO_ERROR,
    // where 0 means connected.
    if (errno == EINTR) {
      pollfd ready{handle, POLLOUT, 0};
      int error = 0;
      socklen_t size = sizeof error;
      waitFor(&ready, 1, krUtil::Interval());
      getsockopt(handle, SOL_SOCKET, SO_ERROR, &error, &size);
      if (error == 0) return handle;
      errno = error;
    }
  }
  // close() may change errno, which the caller still needs for its message.
  const int error = errno;
  close(handle);
  errno = error;
  return -1;
}

Error connectError() {
  const bool unreachable = errno == ENETUNREACH || errno == ECONNREFUSED;
  return Error(unreachable ? 4 : 2, "connect() failed: %S", lastSocketErrorString());
}

// The number of bytes that went out; fewer than `size` after a failure.
std::size_t sendAll(int handle, const char* data, std::size_t size) {
  std::size_t done = 0;
  while (done < size) {
    // With MSG_NOSIGNAL a write to a peer that is gone fails with EPIPE; otherwise SIGPIPE would
    // by default end the process.
    const ssize_t n = send(handle, data + done, size - done, MSG_NOSIGNAL);
    if (n < 0 && errno != EINTR) break;
    // An interrupted call gives -1, which counts as 0 bytes, so the same part is sent again.
    done += std::max<ssize_t>(n, 0);
  }
  return done;
}

// The operations of a C stream on a socket, which is given by the place of its handle.
ssize_t readStream(void* handle, char* buffer, std::size_t size) {
  ssize_t n;
  do {
    n = recv(*static_cast<int*>(handle), buffer, size, 0);
  } while (n < 0 && errno == EINTR);
  return n;
}
ssize_t writeStream(void* handle, const char* data, std::size_t size) {
  // The write function of a cookie must not return a negative number. A failure gives a short
  // count here, which stdio takes as the error.
  return sendAll(*static_cast<int*>(handle), data, size);
}
int closeStream(void* handle) { return close(*static_cast<int*>(handle)); }

using NameFunction = int(int, sockaddr*, socklen_t*);

// The address that getsockname or getpeername gives.
kr::pair<const Address*, Error> addressOf(int handle, NameFunction* function,
                                          std::unique_ptr<Address>& cache) {
  sockaddr_storage name;
  socklen_t size = sizeof name;
  if (function(handle, reinterpret_cast<sockaddr*>(&name), &size) != 0)
    return {nullptr, lastError()};
  // The call itself succeeded, so errno is set by hand to give lastError() a fitting text.
  if (name.ss_family != AF_INET) {
    errno = EAFNOSUPPORT;
    return {nullptr, lastError()};
  }
  const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(name);
  char text[INET_ADDRSTRLEN];
  inet_ntop(AF_INET, &ipv4.sin_addr, text, sizeof text);
  // The cache owns the address, so the returned pointer holds until the cache is reset. The port
  // comes in network byte order: the bytes 0x1F 0x90 give 8080.
  cache = std::make_unique<Address>(IString(text, krString::kUTF8), ntohs(ipv4.sin_port));
  return {cache.get(), Error()};
}

}  // namespace

bool setLinger(int handle) {
  const linger option{1, 2};
  return setsockopt(handle, SOL_SOCKET, SO_LINGER, &option, sizeof option) == 0;
}

int waitFor(pollfd* handles, int count, const krUtil::Interval& limit) {
  if (std::none_of(handles, handles + count, [](const pollfd& one) { return one.fd >= 0; })) {
    errno = EBADF;
    return -1;
  }
  using Clock = std::chrono::steady_clock;
  // Fixed once, so that signals, which restart poll(), don't stretch the wait.
  const auto end = Clock::now() + std::chrono::microseconds(std::llround(limit.dseconds() * 1e6));
  for (;;) {
    int left = -1;
    if (!limit.isZero()) {
      // Rounded up: 0.4 ms left becomes 1, where rounding down would give 0 and end the wait
      // early. A rest below zero becomes 0, as poll() takes a negative time as no limit.
      const auto rest = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
      left = static_cast<int>(std::clamp<std::int64_t>(rest, 0, 1 << 30));
    }
    const int result = poll(handles, count, left);
    if (result >= 0 || errno != EINTR) return result;
  }
}

Socket::Socket() : m_impl(new SocketImpl) {}
Socket::~Socket() { m_impl->close(3); }

// The read and write functions end here; wait(), close(), connect() and the others return their
// errors even in throw mode.
Error Socket::report(const Error& error) const {
  if (m_impl->throws && error.num() != 0) throw error;
  return error;
}

// recv() may give less than asked, so the loop goes on behind the bytes it has. If the peer closes
// after 3 of 10 bytes, the result is code 4 with 3 in `got`, which is set before anything is
// thrown.
Error Socket::read(void* buffer, std::size_t size, std::size_t* got) {
  std::size_t done = 0;
  Error error;
  do {
    const ssize_t n = recv(m_impl->handle, static_cast<char*>(buffer) + done, size - done, 0);
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) error = lastError();
    if (n == 0) error = Error(4, "connection closed");
    if (n <= 0) break;
    done += n;
  } while (done < size);
  if (got) *got = done;
  return report(error);
}

Error Socket::write(const void* buffer, std::size_t size, std::size_t* sent) {
  const std::size_t done = sendAll(m_impl->handle, static_cast<const char*>(buffer), size);
  const Error error =
      done < size ? Error(1, "send() failed: %S", lastSocketErrorString()) : Error();
  if (sent) *sent = done;
  return report(error);
}

// In one piece: two small ones would make the systems of both ends wait for each other.
Error Socket::write(const CString& text) {
  const unsigned length = text.length();
  if (length > 65535) return report(Error(3, "buffer passed to Socket::write() is too long"));
  kr::vector<char> frame(static_cast<int>(length) + 2);
  // The high byte of the length goes first: 300 gives 1 and 44, as 1 * 256 + 44 = 300. No
  // terminating zero is sent.
  frame[0] = static_cast<char>(length >> 8);
  frame[1] = static_cast<char>(length);
  std::memcpy(frame.data() + 2, text.asChar(), length);
  return write(frame.data(), frame.size(), nullptr);
}

Error Socket::read(CString& text) {
  unsigned char length[2];
  Error error = read(length, sizeof length, nullptr);
  if (error.num() != 0) return error;
  kr::vector<char> bytes((length[0] << 8 | length[1]) + 1);
  // Skipped for an empty text: recv() returns 0 when asked for 0 bytes, which read() would take
  // for a closed connection.
  if (bytes.size() > 1) error = read(bytes.data(), bytes.size() - 1, nullptr);
  if (error.num() == 0) text.assign(bytes.data());
  return error;
}

Error Socket::read(IString& text) {
  CString narrow;
  const Error error = read(narrow);
  if (error.num() == 0) text.assign(narrow, krString::kUTF8);
  return error;
}

Error Socket::wait() {
  pollfd handle{m_impl->handle, POLLIN, 0};
  // waitFor() gives 0 when the time is out, which is no error here, so the result doesn't tell a
  // timeout from input.
  return waitFor(&handle, 1, m_impl->timeout) < 0 ? lastError() : Error();
}

bool Socket::dataAvailable() const {
  pollfd handle{m_impl->handle, POLLIN, 0};
  return m_impl->handle >= 0 && waitFor(&handle, 1, krUtil::Interval()) > 0;
}

Error Socket::setNoDelay(bool on) {
  if (m_impl->handle < 0) return Error(2, "No socket has been created");
  const int value = on;
  if (setsockopt(m_impl->handle, IPPROTO_TCP, TCP_NODELAY, &value, sizeof value) == 0)
    return Error();
  return Error(1, "setsockopt() failed: %S", lastSocketErrorString());
}

void Socket::setTimeout(const krUtil::Interval& limit) { m_impl->timeout = limit; }
const krUtil::Interval& Socket::getTimeout() const { return m_impl->timeout; }
void Socket::setThrowMode(bool on) { m_impl->throws = on; }
bool Socket::getThrowMode() const { return m_impl->throws; }
bool Socket::connected() const { return m_impl->connected; }
Error Socket::close(int how) { return m_impl->close(how); }

// Gives up the handle once both sides are shut, in one step or two: after close(2), a close(1)
// makes 2 | 1 = 3. A failing step doesn't stop the later ones, and the first error is returned.
// Without a handle there is nothing to do, so closing twice is no error.
Error SocketImpl::close(int how) {
  if (handle < 0) return Error();
  Error error;
  const auto check = [&error](bool well, const char* message) {  // with the system's text for %S
    if (!well && error.num() == 0) error = Error(1, message, lastSocketErrorString());
  };
  if ((shut | (how & 3)) == 3) {
    // Buffered output has to leave before the sending side is shut; the flush in fclose() would
    // come too late.
    if (stream) std::fflush(stream);
    if (shut != 3) {
      const int side = shut == 0 ? SHUT_RDWR : shut == 1 ? SHUT_WR : SHUT_RD;
      check(shutdown(handle, side) == 0, "%S");
    }
    // fclose() ends in closeStream(), which reads the handle from this object, so `handle` may be
    // reset only afterwards.
    if (stream)
      check(std::fclose(stream) == 0, "fclose() on socket stream failed");
    else
      check(::close(handle) == 0, "%S");
    stream = nullptr;
    handle = -1;
    connected = false;
    shut = 3;
  } else if (how & 1 && !(shut & 1)) {
    check(shutdown(handle, SHUT_RD) == 0, "shutdown(socket,0) failed: %S");
    shut |= 1;
  } else if (how & 2 && !(shut & 2)) {
    if (stream) std::fflush(stream);
    check(shutdown(handle, SHUT_WR) == 0, "shutdown(socket,1) failed: %S");
    shut |= 2;
  }
  return error;
}

kr::pair<const Address*, Error> Socket::localAddress() {
  if (m_impl->local) return {m_impl->local.get(), Error()};
  if (m_impl->handle < 0) return {nullptr, Error(2, "No socket has been created")};
  return addressOf(m_impl->handle, getsockname, m_impl->local);
}

kr::pair<const Address*, Error> Socket::remoteAddress() {
  // A ClientSocket has its target here from the constructor on, so it gives that even before it is
  // connected.
  if (m_impl->remote) return {m_impl->remote.get(), Error()};
  if (!m_impl->connected) return {nullptr, Error(4, "Socket not connected")};
  return addressOf(m_impl->handle, getpeername, m_impl->remote);
}

kr::pair<std::FILE*, Error> Socket::getCStream() {
  std::FILE*& stream = m_impl->stream;
  if (stream) return {stream, Error()};
  if (m_impl->handle < 0) return {nullptr, Error(2, "socket is not connected")};
  // One of fdopen() would end the process when it writes to a peer that is gone.
  const cookie_io_functions_t functions{readStream, writeStream, nullptr, closeStream};
  // The cookie is the place of the handle and not its value, so the SocketImpl must neither move
  // nor go away while the stream is open.
  stream = fopencookie(&m_impl->handle, "rb+", functions);
  if (!stream) return {nullptr, Error(1, "_fdopen() failed for socket file descriptor")};
  return {stream, Error()};
}

Error Socket::getCStream(std::FILE*& stream) {
  const auto result = getCStream();
  if (result.second.num() == 0) stream = result.first;
  return result.second;
}

ClientSocket::ClientSocket(const Address& target) {
  getImpl()->remote = std::make_unique<Address>(target);
}

Error ClientSocket::connect() {
  SocketImpl& impl = *getImpl();
  // The loops below run only while the handle is negative, so the old connection has to go first.
  impl.close(3);
  kr::vector<Address> endpoints;
  const Address& target = *impl.remote;
  if (ipv4Available()) endpoints.append(target);
  if (target.isLocalLoopback() && ipv6Available())
    endpoints.append(Address(Address::localhostV6, target.getPort()));
  if (endpoints.isEmpty()) return Error(2, "connect() failed: No useable protocol families found.");

  Error error;
  for (int i = 0; i < endpoints.size() && impl.handle < 0; ++i) {
    IString reason;
    addrinfo* const list = endpoints[i].getAddrInfo(false, &reason);
    // A failed lookup ends the attempt only at the last endpoint; after an earlier one the next
    // still gets its turn.
    if (!list && i + 1 == endpoints.size()) return Error(2, "getaddrinfo failed: %S", reason);
    for (const addrinfo* entry = list; entry && impl.handle < 0; entry = entry->ai_next) {
      // True from the start, so that a failing socket() is reported as a connection error and not
      // as one of the LINGER option.
      bool lingers = true;
      impl.handle = connectTo(*entry, lingers);
      if (impl.handle >= 0) break;
      error = lingers ? connectError()
                      : Error(2, "Could not set LINGER socket option: %S", lastSocketErrorString());
      if (lingers) std::printf("Connection failed: %s\n", error.message());
    }
    if (list) freeaddrinfo(list);
  }
  if (impl.handle < 0) return error;
  impl.connected = true;
  impl.shut = 0;
  // A new connection has its own local port, so the address kept from an earlier one must go. The
  // remote one is the target and stays.
  impl.local.reset();
  return Error();
}

}  // namespace krTCP
