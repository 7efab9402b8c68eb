/*
 * Supplies what script fragments written in C++ have in common. A derived pass declares further
 * inputs with Add, and in Run it usually calls Bind for its target and viewport and then draws a
 * world or a quad. Both ways of drawing commit their states first and restore the former ones
 * afterwards. PassEffect holds the effect instance and parameter values for such a draw.
 */
#include "platform/graphics/scripts/NativePass.h"

#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/library/Library.h"

namespace QVR::Graphics {

NativePass::NativePass(const char16_t* name) {
  Name(Intern(name));
  AddStdPipelineParameters();
  // Added first, so it is output 0, the one that Bind fills.
  AddOutput(new OutParameter(this, Intern(u"output"), AParameter::kTarget, 0));
}

float NativePass::TileMargin() {
  OutParameter* const margin = Output(Intern(u"TileMargin"));
  // The output is evaluated before it is read, and its first component alone is used.
  return margin && Evaluate(*margin) ? margin->AsFloat2().x : 0;
}

InParameter& NativePass::Add(const char16_t* name, AParameter::EType type) {
  AddInput(new InParameter(this, Intern(name), type, 0));
  return *Input(Intern(name));
}

// The name must be that of an existing input, for the result of the lookup is dereferenced.
AParameter& NativePass::Value(const char16_t* name) { return valueOf(*Input(Intern(name))); }

vec4<float> NativePass::Viewport() {
  static UString* const viewport = Intern(u"viewport");
  const AParameter& area = valueOf(*Input(viewport));
  return area.IsSet() ? area.AsFloat4() : vec4<float>{0, 0, 1, 1};
}

ATarget* NativePass::Bind(ScriptInterpreter& interpreter) {
  static UString* const final = Intern(u"final");
  static UString* const description = Intern(u"finalDesc");
  static UString* const depth = Intern(u"depthstencil");
  ATarget* target = interpreter.TargetOf(Input(final));
  if (!target) target = interpreter.AcquireLike(interpreter.TargetOf(Input(description)));
  // Set even when null, so that no target of an earlier run remains in the output.
  Output(0)->AsTarget(target);
  if (!target) return nullptr;
  AVirtualDevice& device = *interpreter.DrawContext()->VirtualDevice();
  device.SetTargets(1, &target, interpreter.TargetOf(Input(depth)));
  // Set after the targets are bound. DrawQuad later reads this viewport back from the device.
  device.Viewport(Viewport());
  return target;
}

void NativePass::DrawWorld(ADrawContext& context, ARenderer& renderer, IWorld& world,
                           IRenderCamera& camera, const char16_t* depth, const char16_t* blend) {
  StateSetter states(context.VirtualDevice());
  for (const char16_t* name : {u"FillNoCull", depth, blend}) states.RenderState(Intern(name));
  states.Commit();
  camera.Activate(context);
  renderer.Render(context, &world);
  states.Restore();
}

void NativePass::DrawOver(ScriptInterpreter& interpreter, EffectInstance* effect,
                          const char16_t* depth) {
  StateSetter states(interpreter.DrawContext()->VirtualDevice());
  for (const char16_t* name : {u"FillNoCull", depth, u"BlendOff"}) states.RenderState(Intern(name));
  states.Commit();
  interpreter.DrawQuad(effect);
  states.Restore();
}

PassEffect::PassEffect(AVirtualDevice& device, const char16_t* name)
    : mDevice(device), mInstance(fragmentEffect(device, Intern(name))->NewInstance()) {}

void PassEffect::Texture(const char16_t* parameter, IBaseRaster* raster) {
  // Each call makes a new texture instance, so values set earlier for other parameters keep
  // theirs.
  auto* texture = new TextureInstance(raster);
  texture->Sampler(AcquireSamplerState(&mDevice, Intern(u"PointClamp")));
  Values().AsTexture(At(parameter), texture);
}

}  // namespace QVR::Graphics
