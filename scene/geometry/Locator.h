#pragma once

#include "scene/node/Node.h"

namespace krScene {

// Marks a place. All that is drawn of it is a grip: the leaves of the node with the template's id.
class Locator : public Node {
 public:
  Locator() { setDirty(kDirtyImage); }
  Locator(const Locator& other) : Node(other), m_showGrip(other.m_showGrip) {
    setDirty(kDirtyImage);
  }
  Locator& operator=(const Locator& other) {
    if (this == &other) return *this;
    m_showGrip = other.m_showGrip;
    Node::operator=(other);
    return *this;
  }

  virtual krString::IString getTemplateGeomId() const = 0;

  bool showGrip() const { return m_showGrip; }
  void setShowGrip(bool on) {
    if (std::exchange(m_showGrip, on) != on) setDirty(kDirtyIsVisible);
  }

  bool isDisplayed() const override { return Node::isDisplayed() && m_showGrip; }
  void setAllDirty(bool on) override { setFlagsUpTo(kDirtyImage, on); }

 private:
  bool m_showGrip = true;
};

}  // namespace krScene
