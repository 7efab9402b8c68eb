/*
 * Implements the parts of a parameter group that do not depend on how the parameters are stored.
 * Searches and comparisons walk the iterator that a derived class supplies, and creation and
 * removal end in its virtual methods. Lookup by constant and removal by name both go through
 * `getParameterByName`, so a derived class that overrides it with a faster search speeds up all of
 * them.
 */
#include "support/parameters/ParameterGroup.h"

#include "support/parameters/ParameterConstants.h"

namespace krSupport {

using krString::IString;

ParameterGroup::ParameterGroup(const IString& name, const IString& type, const IString& className)
    : m_id(name), m_type(type), m_class(className) {}

ParameterGroup::ParameterGroup(const ParameterGroup& other)
    : kr::Thing(),
      SynchronizableOwnedObject(),
      ModelObjectList(),
      m_id(other.m_id),
      m_type(other.m_type),
      m_class(other.m_class),
      m_label(other.m_label) {}

const IString& ParameterGroup::getOwnedObjectType() const {
  static const IString type = u"ParameterGroup";
  return type;
}

bool ParameterGroup::forceParameter(const IString& name, Parameter::Type type,
                                    const IString& value) {
  // An existing parameter keeps its own type, and the `type` argument is then ignored: forcing a
  // string onto a kDouble3 parameter leaves it kDouble3.
  if (const auto parameter = getParameterByName(name)) {
    parameter->setValueAsString(value);
    return false;
  }
  createParameter(name, type, value);
  return true;
}

kr::Reference<Parameter> ParameterGroup::getParameterByName(const IString& name) const {
  for (const auto all = getIterator(); const auto parameter = all->next();)
    if (parameter->getName() == name) return parameter;
  return nullptr;
}

kr::Reference<Parameter> ParameterGroup::getParameterByConstant(int index) const {
  return getParameterByName(ParameterConstants::instance()[index]);
}

bool ParameterGroup::removeParameterByName(const IString& name) {
  return removeParameter(getParameterByName(name));
}

bool ParameterGroup::isAnyParameterModified() const {
  for (const auto all = getIterator(); const auto parameter = all->next();)
    if (parameter->hasProperty(Parameter::kModified)) return true;
  return false;
}

bool ParameterGroup::isCloseMatch(const ParameterGroup& other,
                                  const kr::set<IString>& ignored) const {
  if (&other == this) return true;
  if (m_type != other.m_type || m_class != other.m_class) return false;
  if (getParameterCount() != other.getParameterCount()) return false;
  const auto ours = getIterator(), theirs = other.getIterator();
  while (ours->hasNext() && theirs->hasNext()) {
    const auto a = ours->next(), b = theirs->next();
    // Parameters are paired by their position in the two iterations, not looked up by name. An
    // ignored name excuses a difference only where both groups have it at the same position.
    const bool isIgnored = a->getName() == b->getName() && ignored.contains(a->getName());
    if (!isIgnored && *a != *b) return false;
  }
  return true;
}

}  // namespace krSupport
