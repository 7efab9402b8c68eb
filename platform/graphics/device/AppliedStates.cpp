#include "platform/graphics/device/AppliedStates.h"

namespace QVR::Devices {
namespace {

GLenum glCompare(ECompare function) {
  static const GLenum table[] = {GL_NEVER,   GL_NEVER,    GL_LESS,   GL_EQUAL, GL_LEQUAL,
                                 GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};
  return function >= 1 && function <= 8 ? table[function] : GL_ALWAYS;
}

GLenum glBlend(EBlend blend) {
  static const GLenum table[] = {GL_ONE,
                                 GL_ZERO,
                                 GL_ONE,
                                 GL_SRC_COLOR,
                                 GL_ONE_MINUS_SRC_COLOR,
                                 GL_SRC_ALPHA,
                                 GL_ONE_MINUS_SRC_ALPHA};
  return blend >= 1 && blend <= 6 ? table[blend] : GL_ONE;
}

void enable(GLenum what, bool on) { on ? glEnable(what) : glDisable(what); }

// Whether the value is new; then it is known from here on.
template <class Value>
bool changes(std::optional<Value>& known, const Value& value) {
  if (known == value) return false;
  known = value;
  return true;
}

}  // namespace

PixelArea PixelArea::operator&(const PixelArea& other) const {
  const int x = std::max(left, other.left), y = std::max(top, other.top);
  return {x, y, std::max(std::min(left + width, other.left + other.width) - x, 0),
          std::max(std::min(top + height, other.top + other.height) - y, 0)};
}

void AppliedStates::Apply(const RasterizerValues& values) {
  if (!changes(mRasterizer, values)) return;
  enable(GL_CULL_FACE, values.cullMode != kCullNone);
  glCullFace(values.cullMode == kCullFront ? GL_FRONT : GL_BACK);
  glPolygonMode(GL_FRONT_AND_BACK, values.fillMode == kFillWireFrame ? GL_LINE : GL_FILL);
  enable(GL_SCISSOR_TEST, values.scissorEnable);
  enable(GL_MULTISAMPLE, values.multiSampleEnable);
}

void AppliedStates::Apply(const DepthStencilValues& values) {
  if (!changes(mDepthStencil, values)) return;
  enable(GL_DEPTH_TEST, values.depthEnable);
  glDepthMask(values.depthWriteEnable);
  glDepthFunc(glCompare(values.depthFunction));
}

void AppliedStates::Apply(const BlendValues& values) {
  if (!changes(mBlend, values)) return;
  for (int i = 0; i < BlendValues::kTargets; ++i) {
    const BlendValues::Target& target = values.targets[i];
    target.enable ? glEnablei(GL_BLEND, i) : glDisablei(GL_BLEND, i);
    glBlendFuncSeparatei(i, glBlend(target.source), glBlend(target.destination),
                         glBlend(target.alphaSource), glBlend(target.alphaDestination));
    glColorMaski(i, bool(target.colorWrite & kWriteChannel0),
                 bool(target.colorWrite & kWriteChannel1), bool(target.colorWrite & kWriteChannel2),
                 bool(target.colorWrite & kWriteChannel3));
  }
}

void AppliedStates::ApplyViewport(const PixelArea& area) {
  if (changes(mViewport, area)) glViewport(area.left, area.top, area.width, area.height);
}

void AppliedStates::ApplyScissor(const PixelArea& area) {
  if (changes(mScissor, area)) glScissor(area.left, area.top, area.width, area.height);
}

}  // namespace QVR::Devices
