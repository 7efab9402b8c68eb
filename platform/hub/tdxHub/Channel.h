#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "krOS/descriptor.h"
#include "tdxHub/Hub.h"

namespace tdxHub {

// On the wire: a byte for the kind, four for the length, lowest first, then the bytes. An event's
// are its code, in four bytes like the length.
struct Packet {
  enum Kind : std::uint8_t { kMessage, kFeedback, kEvent };
  static constexpr std::size_t kLargest = kTdxMostUnsent;

  static Packet ofEvent(std::int32_t code);
  std::int32_t eventCode() const;

  Kind kind;
  std::string bytes;
};

// One end of a local socket to another process of the same user. Nothing here waits.
class Channel {
 public:
  // Nothing for a socket that isn't open or whose other end belongs to another user.
  static std::optional<Channel> over(krOS::Descriptor socket);

  int descriptor() const { return m_socket.get(); }
  pid_t peer() const { return m_peer; }

  bool send(Packet::Kind kind, std::string_view bytes);  // false if too much waits already
  bool peerListens() const { return m_peerListens; }
  bool hasUnsent() const { return m_sent < m_output.size(); }
  void sendMore();
  // Adds the packets that are complete. False at the end, or when the peer talks nonsense.
  bool receive(std::vector<Packet>& packets);

 private:
  Channel(krOS::Descriptor socket, pid_t peer) : m_socket(std::move(socket)), m_peer(peer) {}

  krOS::Descriptor m_socket;
  pid_t m_peer;
  std::string m_input, m_output;
  std::size_t m_sent = 0;  // of the output
  bool m_peerListens = true;
};

// The user's folder of sockets, one for each process with a server.
class SocketFolder {
 public:
  SocketFolder();

  // These make the folder, and fail if anybody else could get into it.
  krOS::Descriptor listen() const;
  krOS::Descriptor connect(pid_t process) const;
  std::vector<pid_t> processes() const;  // ascending; some may have died

  void removeOwnSocket() const;

 private:
  bool isPrivate() const;
  template <class Call>
  krOS::Descriptor open(const std::string& name, Call bindOrConnect) const;
  void remove(const std::string& name) const;

  std::filesystem::path m_path;
};

}  // namespace tdxHub
