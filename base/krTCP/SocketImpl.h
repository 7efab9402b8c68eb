#pragma once

#include <poll.h>

#include <cstdio>
#include <memory>

#include "krTCP/Address.h"
#include "krUtil/Interval.h"

namespace krTCP {

// The state of a socket, for the classes of this folder.
class SocketImpl {
 public:
  int handle = -1;
  std::unique_ptr<Address> local, remote;
  bool connected = false;
  bool throws = false;
  krUtil::Interval timeout;
  int shut = 0;                 // 1 the receiving side, 2 the sending side
  std::FILE* stream = nullptr;  // owns the handle once it exists

  krUtil::Error close(int how);
};

bool setLinger(int handle);  // 2 seconds

// Like poll(), but goes on after signals, takes a zero interval as "no limit", and fails without an
// open handle, for which it would wait in vain.
int waitFor(pollfd* handles, int count, const krUtil::Interval& limit);

}  // namespace krTCP
