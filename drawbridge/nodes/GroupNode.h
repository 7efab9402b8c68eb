#pragma once

#include "drawbridge/Types.h"

namespace krDrawBridge {

// Render nodes that are placed together, such as the grip of a locator. They lie in the group's own
// world, which its maker gives it.
class GroupNode : public QVR::Graphics::GroupNode {
 public:
  QVR_INTERFACE(GroupNode, QVR::Graphics::GroupNode, u"krDrawBridge.GroupNode")
  GroupNode() { Attributes(new AttributeCache); }

  const IString& getName() const { return m_name; }
  void setName(const IString& name) { m_name = name; }
  ARenderNode* getParent() const { return m_parent; }  // not counted
  void setParent(ARenderNode* parent) { m_parent = parent; }

  IChangePacket* NewChangePacket() override;
  using ARenderNode::WorldBox;
  SBox3 WorldBox() override;  // from the children, at every call

 protected:
  SBox3 ComputeWorldBox();

 private:
  IString m_name;
  ARenderNode* m_parent = nullptr;
};

}  // namespace krDrawBridge
