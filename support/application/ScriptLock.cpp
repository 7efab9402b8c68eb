#include "support/application/ScriptLock.h"

#include "support/application/ApplicationSettings.h"

namespace krSupport {

std::unique_ptr<krPython::Tunnel> makeScriptLock(bool wanted) {
  if (!wanted) return nullptr;
  return std::make_unique<krPython::Tunnel>(ApplicationSettings::instance().getPythonHome());
}

}  // namespace krSupport
