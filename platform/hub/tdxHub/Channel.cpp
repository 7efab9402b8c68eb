#include "tdxHub/Channel.h"

#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <utility>

namespace tdxHub {
namespace {

static_assert(std::endian::native == std::endian::little);
constexpr std::size_t kHeaderSize = 5;
constexpr std::size_t kLongestName = 11;  // of a socket, with the slash

bool isOwnFolder(const char* path) {
  struct stat status;
  return stat(path, &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

}  // namespace

Packet Packet::ofEvent(std::int32_t code) {
  return {kEvent, std::string(reinterpret_cast<const char*>(&code), sizeof code)};
}

std::int32_t Packet::eventCode() const {
  std::int32_t code = 0;
  bytes.copy(reinterpret_cast<char*>(&code), sizeof code);
  return code;
}

std::optional<Channel> Channel::over(krOS::Descriptor socket) {
  ucred peer;
  socklen_t size = sizeof peer;
  if (!socket || getsockopt(socket.get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) return {};
  if (peer.uid != geteuid()) return {};
  return Channel(std::move(socket), peer.pid);
}

bool Channel::send(Packet::Kind kind, std::string_view bytes) {
  if (m_output.size() - m_sent + bytes.size() > Packet::kLargest) return false;
  const auto length = std::uint32_t(bytes.size());
  m_output += char(kind);
  m_output.append(reinterpret_cast<const char*>(&length), sizeof length).append(bytes);
  sendMore();
  return m_peerListens;
}

// A peer that is gone may still have left packets, so it is `receive` that tells the end.
void Channel::sendMore() {
  const ssize_t count =
      ::send(descriptor(), m_output.data() + m_sent, m_output.size() - m_sent, MSG_NOSIGNAL);
  if (count >= 0) m_sent += count;
  if (count < 0 && errno != EAGAIN && errno != EINTR) {
    m_peerListens = false;
    m_sent = m_output.size();
  }
  if (2 * m_sent >= m_output.size()) m_output.erase(0, std::exchange(m_sent, 0));
}

// Memory is taken as the bytes come, not as the length announces them.
bool Channel::receive(std::vector<Packet>& packets) {
  char piece[1 << 16];
  const ssize_t count = recv(descriptor(), piece, sizeof piece, 0);
  if (count <= 0) return count < 0 && (errno == EAGAIN || errno == EINTR);
  m_input.append(piece, count);

  std::string_view rest = m_input;
  while (rest.size() >= kHeaderSize) {
    const auto kind = Packet::Kind(rest[0]);
    std::uint32_t length;
    std::memcpy(&length, rest.data() + 1, sizeof length);
    if (kind > Packet::kEvent || length > Packet::kLargest) return false;
    if (kind == Packet::kEvent && length != sizeof(std::int32_t)) return false;
    if (rest.size() < kHeaderSize + length) break;
    packets.push_back({kind, std::string(rest.substr(kHeaderSize, length))});
    rest.remove_prefix(kHeaderSize + length);
  }
  m_input.erase(0, m_input.size() - rest.size());
  return true;
}

// After `su` the variable still names the folder of the former user, in which root could write.
SocketFolder::SocketFolder() {
  const char* runtime = std::getenv("XDG_RUNTIME_DIR");
  if (runtime && *runtime == '/' && isOwnFolder(runtime)) m_path = std::string(runtime) + "/tdxhub";
  const bool hasRoom = m_path.native().size() + kLongestName < sizeof sockaddr_un::sun_path;
  if (m_path.empty() || !hasRoom || !isPrivate())
    m_path = "/tmp/tdxhub-" + std::to_string(geteuid());
}

bool SocketFolder::isPrivate() const {
  mkdir(m_path.c_str(), S_IRWXU);
  struct stat status;
  return lstat(m_path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         status.st_uid == geteuid() && (status.st_mode & ACCESSPERMS) == S_IRWXU;
}

template <class Call>
krOS::Descriptor SocketFolder::open(const std::string& name, Call bindOrConnect) const {
  const std::string path = m_path / name;
  sockaddr_un address{AF_UNIX, {}};
  if (path.size() >= sizeof address.sun_path || !isPrivate()) return krOS::Descriptor();
  path.copy(address.sun_path, path.size());
  krOS::Descriptor result(socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (bindOrConnect(result.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
    result.close();
  return result;
}

// Whoever finds a socket may call at once, so it gets the name that others look for only when it
// listens. Either name may be left by a dead process with the same id.
krOS::Descriptor SocketFolder::listen() const {
  const std::string name = std::to_string(getpid()), hidden = "." + name;
  for (const std::string& left : {name, hidden}) remove(left);
  krOS::Descriptor server = open(hidden, ::bind);
  if (::listen(server.get(), SOMAXCONN) != 0 ||
      rename((m_path / hidden).c_str(), (m_path / name).c_str()) != 0)
    server.close();
  return server;
}

krOS::Descriptor SocketFolder::connect(pid_t process) const {
  return open(std::to_string(process), ::connect);
}

void SocketFolder::removeOwnSocket() const { remove(std::to_string(getpid())); }

void SocketFolder::remove(const std::string& name) const {
  if (isPrivate()) unlink((m_path / name).c_str());
}

std::vector<pid_t> SocketFolder::processes() const {
  std::vector<pid_t> ids;
  if (!isPrivate()) return ids;
  std::error_code error;
  for (std::filesystem::directory_iterator file(m_path, error), end; file != end;
       file.increment(error)) {
    const std::string name = file->path().filename();
    pid_t id = 0;
    std::from_chars(name.data(), name.data() + name.size(), id);
    if (name == std::to_string(id)) ids.push_back(id);
  }
  std::ranges::sort(ids);
  return ids;
}

}  // namespace tdxHub
