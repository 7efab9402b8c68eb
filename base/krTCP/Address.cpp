/*
 * Turns host texts and ports into addresses and asks the system's resolver for what they lack. The
 * constructors go through parse(), which files the host as an IPv4 number or as a name;
 * getNumbersAndDots() and getName() fetch the other form through lookUp() and remember it once
 * found. getAddrInfo() hands the number, or else the name, to the resolver and returns its list.
 * Resolver failures become Errors in resolverError(), with code 3 for an unknown host and 1 for
 * the rest.
 */
#include "krTCP/Address.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "krOS/Environment.h"
#include "krOS/errors.h"

namespace krTCP {

using krString::CString;
using krString::IString;
using krUtil::Error;

namespace {

constexpr int kIPv4 = 1, kIPv6 = 2;

bool canCreate(int family) {
  const int handle = socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (handle >= 0) close(handle);
  return handle >= 0;
}

// Found out once and kept for the process, so later changes to the environment have no effect.
// KR_IPV6_ONLY is asked first and wins when both are set, but a variable counts only if a socket
// of its family can be created.
int families() {
  static const int found = [] {
    const int all = (canCreate(AF_INET) ? kIPv4 : 0) | (canCreate(AF_INET6) ? kIPv6 : 0);
    if (all & kIPv6 && krOS::GetEnvExists(u"KR_IPV6_ONLY")) return kIPv6;
    if (all & kIPv4 && krOS::GetEnvExists(u"KR_IPV4_ONLY")) return kIPv4;
    return all;
  }();
  return found;
}

bool isUnknownHost(int code) { return code == EAI_NONAME || code == EAI_NODATA; }

// For EAI_SYSTEM the reason is in errno, so nothing may change errno between the resolver's
// failure and this call.
Error resolverError(int code) {
  const char* const text = code == EAI_SYSTEM ? strerror(errno) : gai_strerror(code);
  return Error(isUnknownHost(code) ? 3 : 1, "%s", text);
}

// The number of a name, or the name of a number.
Error lookUp(const IString& text, bool toName, IString& result) {
  addrinfo hints{}, *list = nullptr;
  hints.ai_family = AF_INET;
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_flags = toName ? AI_NUMERICHOST : 0;
  int code = getaddrinfo(text.asUTF8(), nullptr, &hints, &list);
  if (code != 0) return resolverError(code);

  bool unknown = false;
  // The first entry that converts wins; if none does, `result` stays as it was.
  for (const addrinfo* at = list; at; at = at->ai_next) {
    char host[NI_MAXHOST] = "";
    code = getnameinfo(at->ai_addr, at->ai_addrlen, host, sizeof host, nullptr, 0,
                       toName ? 0 : NI_NUMERICHOST);
    unknown = unknown || code != 0;
    if (code != 0) continue;
    result.assign(host, krString::kUTF8);
    unknown = false;
    break;
  }
  freeaddrinfo(list);
  return unknown ? resolverError(EAI_NONAME) : Error();
}

}  // namespace

const IString Address::localhost(u"127.0.0.1");
const IString Address::localhostV6(u"::1");

bool ipv4Available() { return families() & kIPv4; }
bool ipv6Available() { return families() & kIPv6; }

IString lastSocketErrorString() { return krOS::getLastWin32ErrorMessage(); }

Address::Address(const IString& host, int port) { parse(host, port); }

Address::Address(const IString& hostAndPort) {
  if (hostAndPort.isEmpty())
    throw Error(2, "krTCP::Address: empty address or incorectly formed address");
  // Exactly one colon splits off a port: "host:80" gives "host" and 80, while "::1" stays whole
  // with port -1.
  const unsigned colon = hostAndPort.find(u':');
  if (colon == IString::npos || hostAndPort.find(u':', colon + 1) != IString::npos)
    parse(hostAndPort, -1);
  else
    parse(hostAndPort.substr(0, colon), std::atoi(hostAndPort.substr(colon + 1).asUTF8()));
}

void Address::parse(const IString& host, int port) {
  if (host.isEmpty()) throw Error(2, "krTCP::Address: empty address specified");
  m_port = port;
  // inet_addr() knows IPv4 only, so an IPv6 number such as "::1" is filed as a name.
  m_hasNumber = inet_addr(host.asUTF8()) != INADDR_NONE;
  m_hasName = !m_hasNumber;
  (m_hasNumber ? m_number : m_name) = host;
  m_isLoopback = host == u"127.0.0.1";
}

bool operator==(const Address& a, const Address& b) {
  if (a.m_port != b.m_port) return false;
  return a.m_hasNumber && b.m_hasNumber ? a.m_number == b.m_number : a.m_name == b.m_name;
}

addrinfo* Address::getAddrInfo(bool passive, IString* reason) const {
  addrinfo hints{}, *list = nullptr;
  hints.ai_family = AF_UNSPEC;
  hints.ai_socktype = SOCK_STREAM;
  hints.ai_flags = passive ? AI_PASSIVE : 0;
  CString port;
  port.format("%d", hasAssignedPort() ? m_port : 0);
  const IString& host = m_hasNumber ? m_number : m_name;
  // The resolver itself would cut a port down to 16 bits.
  const bool hasPort = m_port >= -1 && m_port <= 65535;
  const int code = hasPort ? getaddrinfo(host.asUTF8(), port.asChar(), &hints, &list) : EAI_SERVICE;
  if (code == 0) return list;
  if (reason) reason->assign(resolverError(code).message(), krString::kUTF8);
  return nullptr;
}

kr::pair<IString, Error> Address::getNumbersAndDots() {
  if (m_hasNumber) return {m_number, Error()};
  // A failed lookup leaves the flag false, so the next call asks again.
  const Error error = lookUp(m_name, false, m_number);
  m_hasNumber = error.num() == 0;
  return {m_number, error};
}

kr::pair<IString, Error> Address::getName() {
  if (m_hasName) return {m_name, Error()};
  const Error error = lookUp(m_number, true, m_name);
  m_hasName = error.num() == 0;
  return {m_name, error};
}

Error Address::resolve() {
  return m_hasNumber ? lookUp(m_number, true, m_name) : lookUp(m_name, false, m_number);
}

IString& Address::localhostName() {
  // Never deleted, so the reference stays good even while other statics are destroyed.
  static IString& name = *new IString([] {
    char text[256] = "";
    // The last byte stays zero, as gethostname() need not terminate a name that it cuts short.
    gethostname(text, sizeof text - 1);
    return IString(text, krString::kMultibyte);
  }());
  return name;
}

}  // namespace krTCP
