#pragma once

#include "viewing/orbitor/values/CameraParameters.h"

namespace Orbitor {

class CameraOperations;
class RewindHistory;

// Makes one move of the camera one element of the rewind history. It keeps no state: make one where
// it is needed. It does nothing when either pointer is null.
class NavigationStep {
 public:
  NavigationStep(CameraOperations* orbitor, RewindHistory* history)
      : m_orbitor(orbitor), m_history(orbitor ? history : nullptr) {}

  // Call it before anything is changed, the pivot and the projection included: rewinding leads back
  // here.
  void Begin() const;
  // Afterwards, with what QuerySettledCamera gave before.
  void Begin(const CameraParameters& from) const;
  // Call it in each frame of the move.
  void Continue() const;
  // While a shot plays on, the element ends with that.
  void End() const;

 private:
  CameraOperations* m_orbitor;
  RewindHistory* m_history;
};

}  // namespace Orbitor
