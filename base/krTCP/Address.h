#pragma once

#include <netdb.h>

#include "kr/pair.h"
#include "krString/IString.h"
#include "krUtil/Error.h"

namespace krTCP {

// A host, given by its IPv4 number or by its name, and a port, if one is assigned.
class Address {
 public:
  using IString = krString::IString;

  Address(const IString& host, int port);  // -1: no port. Throws for an empty host, code 2.
  // "host:port" or "host". Text with several colons is an IPv6 number without a port.
  explicit Address(const IString& hostAndPort);

  // By numbers if both are known, else by names; and by port.
  friend bool operator==(const Address& a, const Address& b);

  bool hasAssignedPort() const { return m_port != -1; }
  int getPort() const { return m_port; }
  bool isNumbersAndDotsCached() const { return m_hasNumber; }
  bool isNameCached() const { return m_hasName; }
  bool isLocalLoopback() const { return m_isLoopback; }

  // The resolver's list for this address, which the caller frees with freeaddrinfo(); null when
  // there is none, with the reason.
  addrinfo* getAddrInfo(bool passive, IString* reason = nullptr) const;

  // Each asks the resolver for what isn't known yet. Code 3: no such host. A number that has no
  // name is its own.
  kr::pair<IString, krUtil::Error> getNumbersAndDots();
  kr::pair<IString, krUtil::Error> getName();
  krUtil::Error resolve();  // for both

  static IString& localhostName();  // of this machine
  static const IString localhost, localhostV6;

 private:
  void parse(const IString& host, int port);

  bool m_hasNumber = false, m_hasName = false, m_isLoopback = false;
  IString m_number, m_name;
  int m_port = -1;
};

// Which families of addresses this machine has and KR_IPV4_ONLY and KR_IPV6_ONLY leave.
bool ipv4Available();
bool ipv6Available();

krString::IString lastSocketErrorString();

}  // namespace krTCP
