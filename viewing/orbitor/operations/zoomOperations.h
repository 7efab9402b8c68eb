#pragma once

#include "viewing/orbitor/operations/Operation.h"

namespace Orbitor {

// Moves the eye on the line to the pivot, which so keeps its place in the picture. Each pixel to
// the right or up divides the distance by ZoomSensitivity; the window shrinks alike. At
// ZoomMinLimit the eye rests, and in perspective a longer drag then carries it through the pivot.
class ZoomOperation : public Operation {
 public:
  void Perform(double elapsedSeconds, CameraParameters& camera) override;

  // 0 at the start, 1 at the nearest limit and more beyond; down to -1 at ZoomBackDistance.
  virtual double GetLimitProgress() const { return m_limitProgress; }

 private:
  void ZoomOut(double pixels, CameraParameters& camera);
  void ZoomIn(double pixels, CameraParameters& camera);
  void Place(CameraParameters& camera, double factor, double beyond) const;

  double m_limitProgress = 0;
};

// Scales only the orthographic window, by the motion along the axis that the drag sets out on.
class Zoom2DOperation : public Operation {
 public:
  void Perform(double elapsedSeconds, CameraParameters& camera) override;

 private:
  enum class Axis { Undecided, Horizontal, Vertical };
  int Coordinate() const { return m_axis == Axis::Horizontal ? m_currentX : m_currentY; }

  Axis m_axis = Axis::Undecided;
  int m_anchor = 0;  // the coordinate at which the axis was chosen
};

}  // namespace Orbitor
