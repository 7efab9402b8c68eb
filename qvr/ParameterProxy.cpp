#include "qvr/ParameterProxy.h"

namespace krQVR {

void ParameterProxy::setParameters(GroupRef group) {
  m_parameters = std::move(group);
  setDirty(kDirtyParameters, true);
}

bool ParameterProxy::update() { return !m_enabled || (updateFragment() && updateParameters()); }

bool ParameterProxy::updateParameters() {
  if (!m_fragment) return false;
  if (takeDirty(kDirtyParameters)) {
    clearActive();
    applyParameters();
  }
  return true;
}

void ParameterProxy::setDirty(int category, bool dirty) {
  m_dirty = dirty ? m_dirty | bit(category) : m_dirty & ~bit(category);
}

bool ParameterProxy::takeDirty(int category) {
  const bool dirty = isDirty(category);
  setDirty(category, false);
  return dirty;
}

bool ParameterProxy::isActive(const IString& name) const {
  const auto found = m_active.find(name);
  return found != m_active.end() && found.value();
}

bool ParameterProxy::applyParameter(const ValueRef& parameter) {
  if (!parameter) return false;
  setActive(parameter->getName(), true);
  ApplyParameter(m_parameters, parameter, m_fragment, getDevice());
  return true;
}

bool ParameterProxy::applyParameter(UString* name) {
  return m_parameters &&
         applyParameter(m_parameters->getNativeParameterByName(UStringToIString(name)));
}

bool ParameterProxy::applyParameters() {
  bool all = true;
  forEachParameter(m_parameters, [&](const ValueRef& p) { all &= applyParameter(p); });
  return all;
}

void ParameterProxy::addSettings(const GroupRef& group, std::initializer_list<Setting> settings) {
  for (const Setting& setting : settings)
    group->createParameter(setting.name->String(), setting.type, setting.value);
}

}  // namespace krQVR
