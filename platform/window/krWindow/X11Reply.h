#pragma once

#include <xcb/xcb.h>

#include <cstdlib>
#include <cstring>
#include <memory>

#include "krOS/BrokenPipe.h"

namespace krWindow {

struct FreeReply {
  void operator()(void* reply) const { std::free(reply); }
};
template <class T>
using X11Reply = std::unique_ptr<T, FreeReply>;

// Sends a request and waits for the answer: null for an error, and when the display is gone.
template <class Request, class Fetch, class... Arguments>
auto ask(xcb_connection_t* connection, Request request, Fetch fetch, Arguments... arguments) {
  const krOS::BrokenPipeIgnored guard;
  xcb_generic_error_t* error = nullptr;
  auto* reply = fetch(connection, request(connection, arguments...), &error);
  std::free(error);
  return X11Reply<std::remove_pointer_t<decltype(reply)>>(reply);
}

inline xcb_atom_t atomNamed(xcb_connection_t* connection, const char* name) {
  const auto reply =
      ask(connection, xcb_intern_atom, xcb_intern_atom_reply, false, std::strlen(name), name);
  return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
}

}  // namespace krWindow
