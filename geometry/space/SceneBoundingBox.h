#pragma once

#include "krGeom/BoundingBox.h"

namespace krGeom {

// The box of things that come and go. It always holds those that are there; while it is not known
// to be the smallest such box, reset it and add them again.
class SceneBoundingBox {
 public:
  void reset() { *this = {}; }
  void addItemBox(const BoundingBox& box);
  void removeItemBox(const BoundingBox& box);

  bool known() const { return equivalent(m_check, m_scene, krLinear::epsilonTolFlt); }
  const BoundingBox& getSceneBox() const { return m_scene; }

 private:
  BoundingBox m_check;  // loses a side when what reached it is removed
  BoundingBox m_scene;
};

}  // namespace krGeom
