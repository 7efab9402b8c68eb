#pragma once

#include "kr/map.h"
#include "krRTB/Signal.h"
#include "support/parameters/ParameterGroup.h"
#include "support/parameters/ValueParameter.h"

namespace krSupport {

// A group of ValueParameters, in the order of their names. Copies share no parameter.
class ValueParameterGroup : public ParameterGroup {
 public:
  ValueParameterGroup(const IString& name, const IString& type, const IString& className)
      : ParameterGroup(name, type, className) {}
  ValueParameterGroup(const ValueParameterGroup& other);
  kr::Reference<ParameterGroup> clone() const override;

  const IString& getOwnedObjectType() const override;

  kr::Reference<Parameter> createParameter(const IString& name, Parameter::Type type,
                                           const IString& value) override;
  bool addParameter(const kr::Reference<Parameter>& parameter) override;  // only value parameters
  // True if the parameter was created. One that is there takes the value if its type can.
  bool forceParameterDouble(const IString& name, double value);
  bool forceParameterAffineMatrix(const IString& name, const krLinear::AffineMatrix& matrix);

  kr::Reference<Parameter> getParameterByName(const IString& name) const override;
  kr::Reference<ValueParameter> getNativeParameterByName(const IString& name) const;
  int getParameterCount() const override { return m_parameters.size(); }
  kr::Reference<ParameterIteratorBase<Parameter>> getIterator() const override;
  virtual kr::Reference<ParameterIteratorBase<ValueParameter>> getNativeIterator() const;
  kr::Reference<ParameterGroup> getConnectedParameterGroup(const IString&) const override {
    return nullptr;
  }

  bool removeParameter(const kr::Reference<Parameter>& parameter) override;
  bool removeAllParameters() override;

  bool operator==(const ParameterGroup& other) const override;
  bool operator==(const ValueParameterGroup& other) const;
  bool isEquivalent(const ParameterGroup& other) const override;
  bool isEquivalent(const ValueParameterGroup& other) const;

  // Sent by every group that ends, on the thread that ends it, while it has its parameters. Like
  // all signals it takes no lock: while it has listeners, groups end on one thread at a time.
  static krRTB::SignalArg<ValueParameterGroup*> sigParameterGroupDeleted;

 protected:
  ~ValueParameterGroup() override;

 private:
  kr::map<IString, kr::Reference<ValueParameter>> m_parameters;
};

}  // namespace krSupport
