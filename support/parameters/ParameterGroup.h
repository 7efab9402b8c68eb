#pragma once

#include <optional>

#include "kr/map.h"
#include "support/objects/ModelObject.h"
#include "support/objects/OwnedObject.h"
#include "support/parameters/Parameter.h"

namespace krSupport {

// Walks the parameters of a group, which must live and keep its set of parameters meanwhile.
template <class T>
class ParameterIteratorBase : public kr::Thing {
 public:
  virtual kr::Reference<T> next() = 0;  // null at the end
  virtual bool hasNext() const = 0;

 protected:
  ~ParameterIteratorBase() override = default;
};

// A material, an environment, or a block of settings: parameters with distinct names. The type
// says what kind of material or block it is; the class names the root element of its XML.
//
// Only the owner operations lock. Setting a parameter tells nobody: whoever has made changes calls
// `dirtyOwners` afterwards.
class ParameterGroup : public kr::Thing, public SynchronizableOwnedObject, public ModelObjectList {
 public:
  using IString = krString::IString;

  static constexpr char16_t kParameterSeparator = u':';
  static constexpr char16_t kPathSeparator = u'|';

  ParameterGroup(const IString& name, const IString& type, const IString& className);
  ParameterGroup(const ParameterGroup& other);  // without owners and model ids
  ParameterGroup& operator=(const ParameterGroup&) = delete;
  virtual kr::Reference<ParameterGroup> clone() const = 0;

  const IString& getOwnedObjectType() const override;

  Id& getId() { return m_id; }
  const IString& getName() const { return m_id.getFullId(); }
  void setName(const IString& name) { m_id = name; }
  const IString& getLabel() const { return m_label ? *m_label : getName(); }
  void setLabel(const IString& label) { m_label = label; }
  const IString& getType() const { return m_type; }
  void setType(const IString& type) { m_type = type; }
  const IString& getClass() const { return m_class; }

  // Null, or false, when the name is taken. An added parameter is shared, not copied.
  virtual kr::Reference<Parameter> createParameter(const IString& name, Parameter::Type type,
                                                   const IString& value) = 0;
  virtual bool addParameter(const kr::Reference<Parameter>& parameter) = 0;
  // Sets the parameter, whatever its type, or creates it. True if it was created.
  bool forceParameter(const IString& name, Parameter::Type type, const IString& value);

  virtual kr::Reference<Parameter> getParameterByName(const IString& name) const;  // or null
  kr::Reference<Parameter> getParameterByConstant(int index) const;  // of ParameterConstants
  bool hasParameter(const IString& name) const { return bool(getParameterByName(name)); }
  virtual int getParameterCount() const = 0;
  virtual kr::Reference<ParameterIteratorBase<Parameter>> getIterator() const = 0;
  // The group that supplies the value of the named parameter, or null.
  virtual kr::Reference<ParameterGroup> getConnectedParameterGroup(const IString& name) const = 0;

  virtual bool removeParameter(const kr::Reference<Parameter>& parameter) = 0;  // that very object
  virtual bool removeParameterByName(const IString& name);
  virtual bool removeAllParameters() = 0;

  bool isAnyParameterModified() const;

  // Equivalent groups have the same type, class and parameters, equal ones also the same name.
  virtual bool operator==(const ParameterGroup& other) const = 0;
  bool operator!=(const ParameterGroup& other) const { return !operator==(other); }
  virtual bool isEquivalent(const ParameterGroup& other) const = 0;
  // Equivalent but for the values of the named parameters.
  bool isCloseMatch(const ParameterGroup& other, const kr::set<IString>& ignored) const;

  // One line: <Class name="" type="" label=""><parameter name="" value="" type=""/></Class>.
  // Characters that XML cannot hold are left out. Empty if the class is no XML name.
  IString asXML() const;
  // Takes name, type, class, label and all parameters from the text. False, and no change, unless
  // it is well-formed XML without a document type.
  bool applyXML(const IString& text);

 protected:
  ~ParameterGroup() override = default;

 private:
  Id m_id;
  IString m_type;
  IString m_class;
  std::optional<IString> m_label;
};

}  // namespace krSupport
