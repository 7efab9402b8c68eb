/*
 * Keeps parameters in a map under their names, and every lookup, insertion, iteration and
 * comparison works on that map. Adding never replaces: a name that is taken keeps its parameter.
 * The force methods add a parameter first if the name is free, then set the value through the same
 * lookup that callers use. Parameters are shared by reference with callers, so a change made
 * outside is seen in the group.
 */
#include "support/parameters/ValueParameterGroup.h"

#include <algorithm>

namespace krSupport {

using krString::IString;

namespace {

// T is only the type that is handed out, so one map serves both kinds of iterator. It holds
// positions in the map and no reference to the group, so the group must outlive it.
template <class T>
class ParameterIteratorImpl : public ParameterIteratorBase<T> {
 public:
  using Map = kr::map<IString, kr::Reference<ValueParameter>>;

  explicit ParameterIteratorImpl(const Map& map) : m_position(map.begin()), m_end(map.end()) {}

  // The position moves on before the value is returned. At the end it gives null and stays there.
  kr::Reference<T> next() override { return hasNext() ? (m_position++).value().get() : nullptr; }
  bool hasNext() const override { return m_position != m_end; }

 private:
  Map::const_iterator m_position, m_end;
};

}  // namespace

krRTB::SignalArg<ValueParameterGroup*> ValueParameterGroup::sigParameterGroupDeleted;

ValueParameterGroup::ValueParameterGroup(const ValueParameterGroup& other) : ParameterGroup(other) {
  for (const auto& [name, parameter] : other.m_parameters) {
    // The clone keeps the two groups apart; the cast below relies on a ValueParameter cloning to
    // its own type. The source is sorted, so each one belongs at the end.
    const kr::Reference<Parameter> copy = parameter->clone();
    m_parameters.insert(m_parameters.end(), name, static_cast<ValueParameter*>(copy.get()));
  }
}

// The body runs before the members are destroyed, so listeners can still read the parameters. They
// must not keep the pointer after the call.
ValueParameterGroup::~ValueParameterGroup() { sigParameterGroupDeleted.send(this); }

kr::Reference<ParameterGroup> ValueParameterGroup::clone() const {
  return new ValueParameterGroup(*this);
}

const IString& ValueParameterGroup::getOwnedObjectType() const {
  static const IString type = u"ValueParameterGroup";
  return type;
}

kr::Reference<Parameter> ValueParameterGroup::createParameter(const IString& name,
                                                              Parameter::Type type,
                                                              const IString& value) {
  const kr::Reference<ValueParameter> parameter = new ValueParameter(name, type, value);
  // Stored groups come in the order of their names, so the place is most often the end.
  const auto stored = m_parameters.insert(m_parameters.end(), name, parameter);
  // If the name was taken, the insertion gives the place of the older parameter; the new one is
  // then dropped and the caller gets null.
  return stored.value() == parameter ? parameter : nullptr;
}

bool ValueParameterGroup::addParameter(const kr::Reference<Parameter>& parameter) {
  // Null and parameters of other classes both end up as null here and are refused.
  auto* value = dynamic_cast<ValueParameter*>(parameter.get());
  return value && m_parameters.insert(value->getName(), value).second;
}

bool ValueParameterGroup::forceParameterDouble(const IString& name, double value) {
  const bool isNew = !m_parameters.contains(name);
  if (isNew) addParameter(new ValueParameter(name, Parameter::kDouble, u"0"));
  // In an existing parameter only the first number changes: "1 0 0" set to 0.25 becomes "0.25 0
  // 0".
  getNativeParameterByName(name)->setValueAsDouble(0, value);
  return isNew;
}

bool ValueParameterGroup::forceParameterAffineMatrix(const IString& name,
                                                     const krLinear::AffineMatrix& matrix) {
  const bool isNew = !m_parameters.contains(name);
  if (isNew) addParameter(new ValueParameter(name, Parameter::kAffineMatrix, IString()));
  getNativeParameterByName(name)->setValueAsAffineMatrix(matrix);
  return isNew;
}

kr::Reference<Parameter> ValueParameterGroup::getParameterByName(const IString& name) const {
  return getNativeParameterByName(name);
}

kr::Reference<ValueParameter> ValueParameterGroup::getNativeParameterByName(
    const IString& name) const {
  const auto found = m_parameters.find(name);
  return found == m_parameters.end() ? nullptr : found.value();
}

kr::Reference<ParameterIteratorBase<Parameter>> ValueParameterGroup::getIterator() const {
  return new ParameterIteratorImpl<Parameter>(m_parameters);
}

kr::Reference<ParameterIteratorBase<ValueParameter>> ValueParameterGroup::getNativeIterator()
    const {
  return new ParameterIteratorImpl<ValueParameter>(m_parameters);
}

bool ValueParameterGroup::removeParameter(const kr::Reference<Parameter>& parameter) {
  if (!parameter) return false;
  const auto found = m_parameters.find(parameter->getName());
  // The same object is asked for, not an equal one, so another parameter of that name stays.
  if (found == m_parameters.end() || found.value() != parameter) return false;
  m_parameters.erase(found);
  return true;
}

bool ValueParameterGroup::removeAllParameters() {
  m_parameters.clear();
  return true;
}

bool ValueParameterGroup::operator==(const ParameterGroup& other) const {
  return getName() == other.getName() && isEquivalent(other);
}

bool ValueParameterGroup::operator==(const ValueParameterGroup& other) const {
  return operator==(static_cast<const ParameterGroup&>(other));
}

bool ValueParameterGroup::isEquivalent(const ParameterGroup& other) const {
  const auto* values = dynamic_cast<const ValueParameterGroup*>(&other);
  return values && isEquivalent(*values);
}

bool ValueParameterGroup::isEquivalent(const ValueParameterGroup& other) const {
  // More than a short cut: a parameter of unknown type, or one holding NaN, does not equal itself,
  // yet its group is equivalent to itself.
  if (&other == this) return true;
  // Both maps are in name order, so they are walked side by side; a different count makes them
  // unequal. The parameters compare their names too, so the keys need no look.
  return getType() == other.getType() && getClass() == other.getClass() &&
         std::equal(m_parameters.begin(), m_parameters.end(), other.m_parameters.begin(),
                    other.m_parameters.end(),
                    [](const auto& a, const auto& b) { return *a.second == *b.second; });
}

}  // namespace krSupport
