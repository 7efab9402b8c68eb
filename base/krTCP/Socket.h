#pragma once

#include <cstdio>
#include <memory>

#include "krOS/IOStream.h"
#include "krString/IString.h"
#include "krTCP/Address.h"
#include "krUtil/Interval.h"

namespace krTCP {

class SocketImpl;

// One end of a connection. It is used by one thread at a time.
class Socket : public krOS::IOStream {
 public:
  ~Socket() override;  // closes it
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;

  // Both move all bytes or fail; code 4: the peer has closed the connection. In throw mode they
  // throw their errors.
  krUtil::Error read(void* buffer, std::size_t size, std::size_t* got) override;
  krUtil::Error write(const void* buffer, std::size_t size, std::size_t* sent) override;

  // A text with its length before it. Code 3: more than 65535 bytes (of UTF-8).
  krUtil::Error write(const krString::CString& text);
  krUtil::Error write(const krString::IString& text) { return write(text.asUTF8()); }
  krUtil::Error write(const char* text) { return write(krString::CString(text)); }
  krUtil::Error read(krString::CString& text);  // unchanged on failure
  krUtil::Error read(krString::IString& text);

  krUtil::Error wait();        // until something can be read or the time is out
  bool dataAvailable() const;  // waits for data or the end, without limit

  krUtil::Error setNoDelay(bool on);
  void setTimeout(const krUtil::Interval& limit);  // for wait(); zero: none
  const krUtil::Interval& getTimeout() const;
  void setThrowMode(bool on);
  bool getThrowMode() const;
  bool connected() const;

  krUtil::Error close(int how);  // 1 the receiving side, 2 the sending side, 3 all

  // The addresses stay with the socket. Only IPv4 sockets know them.
  kr::pair<const Address*, krUtil::Error> localAddress();
  kr::pair<const Address*, krUtil::Error> remoteAddress();

  // The connection as a C stream, which the socket closes.
  kr::pair<std::FILE*, krUtil::Error> getCStream();
  krUtil::Error getCStream(std::FILE*& stream);

  SocketImpl* getImpl() const { return m_impl.get(); }

 protected:
  Socket();

 private:
  krUtil::Error report(const krUtil::Error& error) const;  // throws it in throw mode

  std::unique_ptr<SocketImpl> m_impl;
};

class ClientSocket : public Socket {
 public:
  explicit ClientSocket(const Address& target);

  // Tries every address of the target. Code 4: refused or unreachable; code 2: anything else.
  krUtil::Error connect();
};

}  // namespace krTCP
