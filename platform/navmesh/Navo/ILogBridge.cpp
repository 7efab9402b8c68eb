/*
 * Hands each message to the installed bridge, or to krOS::AppOutput without one, under a mutex
 * that also guards replacing the bridge.
 */
#include "Navo/ILogBridge.h"

#include <mutex>

#include "krOS/AppOutput.h"

namespace Navo {
namespace {

std::mutex sMutex;
std::unique_ptr<ILogBridge> sBridge;

void log(void (ILogBridge::*operation)(const char*), const char* text) {
  // Held throughout the call, so a bridge must not log or call setLogBridge from within it.
  const std::lock_guard lock(sMutex);
  if (sBridge)
    (*sBridge.*operation)(text);
  else
    krOS::AppOutput::getInstance().error("%s\n", text);
}

}  // namespace

void setLogBridge(std::unique_ptr<ILogBridge> bridge) {
  const std::lock_guard lock(sMutex);
  sBridge = std::move(bridge);
}

void logError(const char* text) { log(&ILogBridge::error, text); }
void logWarning(const char* text) { log(&ILogBridge::warning, text); }

}  // namespace Navo
