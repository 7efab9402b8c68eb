#pragma once

#include <memory>

namespace Navo {

// Hears why a mesh has gaps or couldn't be made, one message at a time, on any thread.
struct ILogBridge {
  virtual ~ILogBridge() = default;
  virtual void error(const char* text) = 0;
  virtual void warning(const char* text) = 0;
};

void setLogBridge(std::unique_ptr<ILogBridge> bridge);  // without one: krOS::AppOutput

void logError(const char* text);
void logWarning(const char* text);

}  // namespace Navo
