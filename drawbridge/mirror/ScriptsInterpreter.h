#pragma once

#include <concepts>

#include "drawbridge/Types.h"
#include "qvr/Fragments.h"

namespace krDrawBridge {

// An interpreter that can let go of render targets between frames, so that their cache may use
// them again.
class ScriptsInterpreter : public ScriptInterpreter {
 public:
  using ScriptInterpreter::ScriptInterpreter;

  void releaseTarget();                              // that of the last run
  static void releaseTarget(AParameter* parameter);  // null, or one of another type, is left alone
  static void releaseTarget(AFragment* fragment);    // of a graph, those of its scripts
};

// These write only when the parameter is unset or holds another value, and tell whether they did.
// Texts are compared by their address. Null parameters, fragments and names are skipped.
inline bool setParameterIfChanged(AParameter* parameter, bool value) {
  return krQVR::setIfChanged(parameter, value);
}
inline bool setParameterIfChanged(AParameter* parameter, ARenderer* renderer) {
  return krQVR::setIfChanged(parameter, renderer);
}
inline bool setParameterIfChanged(AParameter* parameter, KString* text) {
  return krQVR::setIfChanged(parameter, text);
}
template <class T>
bool setParameterIfChanged(AFragment* fragment, UString* name, T value) {
  return fragment && name && setParameterIfChanged(fragment->Input(name), value);
}

}  // namespace krDrawBridge
