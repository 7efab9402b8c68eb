#include "qvr/Globals.h"

#include "QVR/Text.h"
#include "qvr/Constants.h"
#include "qvr/Parameters.h"

namespace krQVR {
namespace {

// -1 for an object whose matrix mirrors, else 1.
void activateMirrorSense(ADrawContext* context, AParameter* parameter, ParameterValues*, int,
                         IParameterActivationTarget* target) {
  const SharedMatrix* const world = context->WorldMatrix();
  const bool mirrors = world && QVR::determinant(world->mMatrix.mMatrix) < 0;
  if (target) target->Set(parameter, mirrors ? -1.0f : 1.0f);
}

}  // namespace

Globals::Globals()
    : m_parameters(new krSupport::ValueParameterGroup(u"Global Parameters", u"", u"")) {
  using krSupport::Parameter;
  m_parameters->forceParameter(kSelectionGridOffset->String(), Parameter::kDouble, u"0.0");
  m_parameters->forceParameter(kSelectionGridScale->String(), Parameter::kDouble, u"1.0");
  m_parameters->forceParameter(kBackplateTransform->String(), Parameter::kProjMatrix,
                               u"1 0 0 0   0 1 0 0   0 0 1 0   0 0 0 1");
  m_parameters->forceParameter(kCameraWindowSize->String(), Parameter::kDouble2, u"1.0 1.0");
  m_parameters->forceParameter(kGroundShadowMode->String(), Parameter::kDouble, u"0.0");
  CreateSystemShaderParameters(m_parameters);
  CreateSystemShaderParameter(kMirrorSense, activateMirrorSense);
  CreateSystemShaderParameter(kGroundShadowMode, kEachObject);

  constexpr unsigned kSubstitutionsOn = 0b011, kSubstitutionsOff = 0b100;
  auto& substitutions = QVR::Text::TextGlobalSetting::GetFontSubstitutionSetting();
  substitutions = (substitutions | kSubstitutionsOn) & ~kSubstitutionsOff;
}

void Globals::registerMIC(AShader* shader, bool isBackplate) {
  if (!shader) return;
  const std::lock_guard lock(m_mutex);
  m_unrealized.insert(shader);
  if (isBackplate) m_backplate = dynamic_cast<AEnvironment*>(shader);
}

bool Globals::realizeMIC(AShader* shader) {
  const std::lock_guard lock(m_mutex);
  if (!m_unrealized.eraseMatching(shader)) return false;
  m_realized.insert(shader);
  return true;
}

void Globals::unregisterMIC(AShader* shader) {
  const std::lock_guard lock(m_mutex);
  if (m_backplate == shader) m_backplate = nullptr;
  m_unrealized.eraseMatching(shader);
  m_realized.eraseMatching(shader);
}

kr::set<AShader*> Globals::getMICs() const {
  const std::lock_guard lock(m_mutex);
  return m_realized;
}

kr::set<AShader*> Globals::getUnrealizedMICs() const {
  const std::lock_guard lock(m_mutex);
  return m_unrealized;
}

AEnvironment* Globals::getBackplateMIC() const {
  const std::lock_guard lock(m_mutex);
  return m_useBackplate ? m_backplate : nullptr;
}

void Globals::setUseBackplate(bool use) {
  const std::lock_guard lock(m_mutex);
  m_useBackplate = use;
}

}  // namespace krQVR
