#pragma once

#include "QVR/Scripts.h"

namespace QVR::Graphics {

// A script fragment whose body is C++, with the standard parameters and the output "output".
class NativePass : public ScriptFragment {
 public:
  explicit NativePass(const char16_t* name);

 protected:
  bool Run(ScriptInterpreter& interpreter) override = 0;

  InParameter& Add(const char16_t* name, AParameter::EType type);
  // Binds "final", else a target like "finalDesc", with "depthstencil" and the viewport, and hands
  // it on as "output". Null when there is none.
  ATarget* Bind(ScriptInterpreter& interpreter);
  // Draws over the viewport, without depth test and blending.
  static void DrawOver(ScriptInterpreter& interpreter, EffectInstance* effect);
};

}  // namespace QVR::Graphics
