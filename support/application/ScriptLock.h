#pragma once

#include <memory>

#include "krPython/Tunnel.h"

namespace krSupport {

// For objects whose callbacks may be the host's scripts: the tunnel to give to a Tunnel::Lock
// around each call, or null when none is wanted.
std::unique_ptr<krPython::Tunnel> makeScriptLock(bool wanted);

}  // namespace krSupport
