#pragma once

#include "QVR/Scripts.h"
#include "platform/graphics/scripts/ViewArea.h"

namespace QVR::Graphics {

// A script fragment whose body is C++, with the standard parameters and the output "output".
class NativePass : public ScriptFragment {
 public:
  explicit NativePass(const char16_t* name);

  float TileMargin();  // its output of that name; 0 without one

 protected:
  bool Run(ScriptInterpreter& interpreter) override = 0;

  InParameter& Add(const char16_t* name, AParameter::EType type);
  AParameter& Value(const char16_t* name);  // of an input, also when another fragment gives it
  vec4<float> Viewport();                   // "viewport", else the whole target
  // Binds "final", else a target like "finalDesc", with "depthstencil" and the viewport, and hands
  // it on as "output". Null when there is none.
  ATarget* Bind(ScriptInterpreter& interpreter);
  // Draws a world with both sides of all faces, usually the nearest on top, without blending. The
  // names are those of states.
  static void DrawWorld(ADrawContext& context, ARenderer& renderer, IWorld& world,
                        IRenderCamera& camera, const char16_t* depth = u"ZLessEqual",
                        const char16_t* blend = u"BlendOff");
  // Draws over the viewport without blending, and usually without depths.
  static void DrawOver(ScriptInterpreter& interpreter, EffectInstance* effect,
                       const char16_t* depth = u"ZOff");
};

// An effect for one pass, made of the registered fragment of that name.
class PassEffect {
 public:
  PassEffect(AVirtualDevice& device, const char16_t* name);
  int At(const char16_t* parameter) const {
    return mInstance->Effect()->Parameters().Find(Intern(parameter));
  }
  ParameterValues& Values() { return mInstance->Values(); }
  void Texture(const char16_t* parameter, IBaseRaster* raster);  // read texel by texel
  EffectInstance* Instance() const { return mInstance; }

 private:
  AVirtualDevice& mDevice;
  AutoPtr<EffectInstance> mInstance;
};

}  // namespace QVR::Graphics
