#pragma once

#include "viewing/orbitor/operations/Operation.h"

// Operations that shift eye and target together.
namespace Orbitor {

// Moves the camera across the view, so that what lies at the pivot's depth stays under the pointer.
class PanOperation : public Operation {
 public:
  void Perform(double elapsedSeconds, CameraParameters& camera) override;
  void GetPanInput(double& fx, double& fy) const;
};

// Moves the camera along the view; a pointer that goes right or down moves forward.
class DollyOperation : public Operation {
 public:
  void Perform(double elapsedSeconds, CameraParameters& camera) override;
  double GetDollyInput() const;
};

// Sideways and forward at a speed given by the pointer's offset from the press. The pivot comes
// along.
class SlideOperation : public Operation {
 public:
  void Perform(double elapsedSeconds, CameraParameters& camera) override;
};

// Moves the camera up and down between the bottom and the top of the scene's sphere, or the start
// if that is beyond.
class HeightOperation : public Operation {
 public:
  void Begin(int x, int y, CameraOperations* owner) override;
  void Perform(double elapsedSeconds, CameraParameters& camera) override;

  // The eye's height from 0 at the lower to 1 at the upper bound.
  double GetHeightFraction() const;
  // How far to sink for `dy` pixels in one quick frame: it grows with their square.
  double GetHeightStep(int dy) const;
  // 0 for a step outwards at a bound.
  double LimitHeightStep(double step, int dy) const;
  void ApplyHeight(CameraParameters& camera);

 private:
  double m_lowerBound = 0, m_upperBound = 0;
  double m_startHeight = 0, m_height = 0;
};

}  // namespace Orbitor
