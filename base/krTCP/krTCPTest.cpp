/*
 * Checks addresses, sockets, servers and the waiting for input with real connections inside this
 * machine. A Connection provides a server on a port the system picks, a client and the accepted
 * end, and the tests play the ends against each other, on one thread where the data is small
 * enough for the system's buffers.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cstdlib>
#include <memory>
#include <string>
#include <thread>

#include "krTCP/Server.h"
#include "krTCP/SocketImpl.h"

namespace krTCP {
namespace {

using krString::CString;
using krString::IString;

// Port -1 stands for a text without one, and 0 for a colon with nothing after it. With its several
// colons "::1" is a host as a whole.
TEST(Address, TakesTextsApart) {
  const struct {
    const char16_t *text, *host;
    int port;
  } cases[] = {{u"host:80", u"host", 80},
               {u"10.1:", u"10.1", 0},
               {u"::1", u"::1", -1},
               {u"127.0.0.1", u"127.0.0.1", -1}};
  for (const auto& c : cases) {
    Address address((IString(c.text)));
    EXPECT_EQ(address.getPort(), c.port);
    EXPECT_EQ(address.hasAssignedPort(), c.port != -1);
    EXPECT_EQ(address.isNumbersAndDotsCached() ? address.getNumbersAndDots().first
                                               : address.getName().first,
              c.host);
  }
  for (const char16_t* wrong : {u"", u":80"}) try {
      Address address((IString(wrong)));
      FAIL();
    } catch (const krUtil::Error& error) {
      EXPECT_EQ(error.num(), 2);
    }
  EXPECT_TRUE(Address(Address::localhost, 1).isLocalLoopback());
  EXPECT_TRUE(Address(u"1.2.3.4", 5) == Address(u"1.2.3.4:5"));
  EXPECT_FALSE(Address(u"1.2.3.4", 5) == Address(u"name", 5));
  // One above the highest port, 65535, so there is no address to connect to.
  EXPECT_EQ(Address(Address::localhost, 65536).getAddrInfo(false), nullptr);
}

TEST(Address, ResolvesNamesOfThisMachine) {
  Address address(u"localhost", -1);
  const auto number = address.getNumbersAndDots();
  EXPECT_EQ(number.second.num(), 0);
  EXPECT_EQ(number.first, Address::localhost);
}

// A server on this machine and one connection to it.
struct Connection {
  // One thread is enough: the system completes the connection in the server's queue, so connect()
  // returns before accept() is called.
  Connection() : server(-1, 5) {
    server.setLoopbackOnly();
    EXPECT_EQ(server.listen().num(), 0);
    client = std::make_unique<ClientSocket>(Address(Address::localhost, server.getPort()));
    EXPECT_EQ(client->connect().num(), 0);
    accepted.reset(server.accept(krUtil::Interval(10.0)).first);
  }
  Server server;
  std::unique_ptr<ClientSocket> client;
  std::unique_ptr<Socket> accepted;
};

TEST(Socket, CarriesBytesAndTexts) {
  Connection c;
  ASSERT_TRUE(c.accepted && c.accepted->connected() && c.client->connected());
  EXPECT_EQ(c.client->localAddress().first->getPort(),
            c.accepted->remoteAddress().first->getPort());
  EXPECT_EQ(c.client->setNoDelay(true).num(), 0);

  const std::string longest(65535, 'x');
  // The longest text may not fit into the system's buffers, so writing it on the reading thread
  // could block for ever.
  std::thread sender([&] {
    c.client->write("");
    c.client->write(IString(u"\u00E4"));
    c.client->write(longest.c_str());
    // Refused before a byte is sent, so "abc" is what the reader finds next.
    EXPECT_EQ(c.client->write((longest + 'x').c_str()).num(), 3);
    c.client->write("abc", 3, nullptr);
    EXPECT_EQ(c.client->close(2).num(), 0);
  });
  CString text("old");
  IString wide;
  EXPECT_EQ(c.accepted->read(text).num(), 0);
  // A length of 0 must still replace the old text.
  EXPECT_TRUE(text.isEmpty());
  EXPECT_EQ(c.accepted->read(wide).num(), 0);
  EXPECT_EQ(wide, u"\u00E4");
  EXPECT_EQ(c.accepted->read(text).num(), 0);
  EXPECT_EQ(text, longest.c_str());
  char buffer[10];
  std::size_t got;
  const auto error = c.accepted->read(buffer, 10, &got);
  EXPECT_EQ(error.num(), 4);
  EXPECT_STREQ(error.message(), "connection closed");
  EXPECT_EQ(got, 3u);
  // The client is used on this thread from here on, and a socket belongs to one thread at a time.
  sender.join();

  c.accepted->setThrowMode(true);
  EXPECT_THROW(c.accepted->read(text), krUtil::Error);
  EXPECT_EQ(c.client->close(1).num(), 0);  // the other side is shut already
  EXPECT_FALSE(c.client->connected());
  EXPECT_EQ(c.client->close(3).num(), 0);
}

TEST(Socket, WritingToAClosedPeerIsAnError) {
  Connection c;
  c.accepted.reset();
  const std::string data(1 << 20, 'x');
  int code = 0;
  // The first writes can succeed, as they only fill the system's buffers until the peer's answer
  // arrives.
  for (int i = 0; i < 100 && code == 0; ++i)
    code = c.client->write(data.data(), data.size(), nullptr).num();
  EXPECT_EQ(code, 1);
  std::FILE* const stream = c.client->getCStream().first;
  // This only fills the stream's buffer; the failure shows when fflush() sends it.
  std::fputs("x", stream);
  EXPECT_EQ(std::fflush(stream), EOF);
}

TEST(Socket, TellsWhyItCannotBeShut) {
  Connection c;
  // A linger time of 0 makes closing reset the connection, which leaves the client's socket
  // unconnected.
  const linger reset{1, 0};
  setsockopt(c.accepted->getImpl()->handle, SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
  c.accepted.reset();
  // Returns once the reset has arrived; before that, shutdown() could still succeed.
  EXPECT_EQ(c.client->wait().num(), 0);
  EXPECT_STREQ(c.client->close(1).message(),
               "shutdown(socket,0) failed: Transport endpoint is not connected");
}

TEST(Socket, IsACStreamToo) {
  Connection c;
  std::FILE* stream = nullptr;
  ASSERT_EQ(c.client->getCStream(stream).num(), 0);
  EXPECT_EQ(c.client->getCStream().first, stream);
  std::fputs("hi", stream);
  // Nothing has flushed the stream yet, so close() must send "hi" before it shuts the connection.
  EXPECT_EQ(c.client->close(3).num(), 0);
  char text[3] = "";
  EXPECT_EQ(c.accepted->read(text, 2, nullptr).num(), 0);
  EXPECT_STREQ(text, "hi");
}

TEST(ClientSocket, TellsThatNobodyListens) {
  Server server;
  server.setLoopbackOnly();
  server.listen();
  const int port = server.getPort();
  // The port is known but has no listener any more, so connecting is refused.
  server.shutdown();
  EXPECT_EQ(ClientSocket(Address(Address::localhost, port)).connect().num(), 4);
  EXPECT_EQ(ClientSocket(Address(Address::localhost, 70000)).connect().num(), 2);
}

TEST(Server, WaitsNoLongerThanAsked) {
  Server server, second;
  server.setLoopbackOnly();
  // No listen() before it: accept() sees to that itself. Running out of time gives null without an
  // error.
  const auto nobody = server.accept(krUtil::Interval(0.001));
  EXPECT_EQ(nobody.first, nullptr);
  EXPECT_EQ(nobody.second.num(), 0);
  EXPECT_FALSE(server.connectionPending());
  EXPECT_EQ(Server(server.getPort()).listen().num(), 3);
  EXPECT_EQ(Server(65536).listen().num(), 1);

  ClientSocket client(Address(Address::localhost, server.getPort()));
  client.connect();
  // Nobody has accepted the client yet, so it still waits in the queue.
  EXPECT_TRUE(server.connectionPending());
}

TEST(WaitReadable, FindsThoseWithInput) {
  Connection a, b;
  a.client->write("x", 1, nullptr);
  WaitReadable set;
  set.add(*a.accepted);
  set.add(*b.accepted);
  set.add(a.server);
  // Has no time limit, but ends because of the "x" sent above.
  EXPECT_EQ(set.wait(krUtil::Interval()).num(), 0);
  EXPECT_TRUE(set.isReadable(*a.accepted));
  EXPECT_FALSE(set.isReadable(*b.accepted) || set.isReadable(a.server));

  a.client->close(3);
  EXPECT_EQ(a.client->wait().num(), 1);  // it would take for ever
  set.reset();
  set.add(*a.client);
  EXPECT_EQ(set.wait(krUtil::Interval()).num(), 1);

  kr::vector<Socket*> readable;
  // The "x" was never read, so this end still has input, while the other has none.
  EXPECT_EQ(waitReadable({b.accepted.get(), a.accepted.get()}, readable, 1.0).num(), 0);
  EXPECT_EQ(readable, kr::vector<Socket*>{a.accepted.get()});
}

}  // namespace
}  // namespace krTCP
