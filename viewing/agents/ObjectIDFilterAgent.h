#pragma once

#include "QVR/Scene.h"

namespace krViewing {

// Lets the bridge's render nodes through whose object id compares as its inputs ask:
// "ObjectID_Condition" and "ObjectID_Reference". Other nodes always pass.
class ObjectIDFilterAgent : public QVR::Graphics::AAgent {
 public:
  QVR_INTERFACE(ObjectIDFilterAgent, AAgent, u"krViewing.ObjectIDFilterAgent")
  ObjectIDFilterAgent();

  IClone* Clone() override { return new ObjectIDFilterAgent; }
  bool BeginPass(QVR::Devices::ADrawContext&, QVR::Objects::IWorld*, bool) override;
  QVR::Graphics::EAgentControl Visit(QVR::Devices::ADrawContext&,
                                     QVR::Graphics::TraversalState* state,
                                     QVR::Objects::IWorldIterator**) override;

 private:
  bool CheckCondition(int id) const;

  // kLess, kEqual, kGreater or kNotEqual; with any other all nodes pass.
  int m_condition = QVR::Devices::kNotEqual;
  int m_reference = 0;
};

}  // namespace krViewing
