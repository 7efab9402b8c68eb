#pragma once

#include <atomic>

#include "viewing/orbitor/operations/Operation.h"

namespace Orbitor {

// Walking and flying. The pointer works like a joystick: beyond a dead zone its offset from the
// press sets a rate of turn (sideways) and a speed (up is forward). Two keys rise and sink.
// Positions may lie whole viewports away, as they do when the host wraps the pointer round.
class FlyOperation : public Operation {
 public:
  void Perform(double elapsedSeconds, CameraParameters& camera) override;

  // On which sides of the dead zone the pointer is.
  virtual bool IsPointerAbove() const { return OffsetY() < -Parameters().FlyDeadZoneRadius; }
  virtual bool IsPointerBelow() const { return OffsetY() > Parameters().FlyDeadZoneRadius; }
  virtual bool IsPointerRight() const { return OffsetX() > Parameters().FlyDeadZoneRadius; }
  virtual bool IsPointerLeft() const { return OffsetX() < -Parameters().FlyDeadZoneRadius; }
  // Holds after any number of wraps.
  bool IsInsideDeadZone() const;
  // The arrow for the direction that the pointer asks for.
  CursorID GetCursorID() const;

  // The setting holds for all fly operations.
  static bool GetAlternateCursors() { return sAlternateCursors; }
  static void SetAlternateCursors(bool alternate) { sAlternateCursors = alternate; }

  // Takes whole viewports out of a position's offset from the press, and counts them.
  void SplitWraps(int& x, int& y, int& wrapsX, int& wrapsY) const;
  // A pointer that comes back into the dead zone is measured from there, however it came.
  void UpdateWrapOffsets(bool inside);

 private:
  int OffsetX() const { return m_currentX - m_wrapOffsetX - m_startX; }
  int OffsetY() const { return m_currentY - m_wrapOffsetY - m_startY; }
  double Rate(int offset, double viewportSize) const;

  int m_wrapOffsetX = 0, m_wrapOffsetY = 0;
  bool m_insideDeadZone = true;
  static std::atomic<bool> sAlternateCursors;
};

}  // namespace Orbitor
