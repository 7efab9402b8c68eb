#pragma once

#include "viewing/orbitor/operations/Operation.h"
#include "viewing/orbitor/tools/Tool.h"

namespace Orbitor {

// A tool that runs one operation from the press to the release. What it sets through the
// ParameterOverrides under its `this` is put back at the release.
class DragTool : public Tool {
 public:
  void OnDraw() override;
  bool OnMouseDown(int x, int y) override;
  bool OnMouseMove(int x, int y) override;
  bool OnMouseUp(int x, int y) override;
  void Abort() override;

 protected:
  DragTool(OperationType type, CursorID cursor) : m_type(type) { SetCursorID(cursor); }

  // Called before the operation begins, and after it has ended.
  virtual void PrepareDrag(int x, int y) = 0;
  virtual void FinishDrag() {}
  // The row that a move counts for.
  virtual int DragRow(int y) const { return y; }

 private:
  void EndDrag();

  OperationType m_type;
};

class OrbitTool : public DragTool {
 public:
  OrbitTool() : DragTool(OperationType::Orbit, CursorID::Orbit) {}

  // A turntable; otherwise the orbit is free.
  void SetPreserveSceneUp(bool preserve) { m_preserveSceneUp = preserve; }
  bool GetPreserveSceneUp() const { return m_preserveSceneUp; }
  // A constrained orbit turns only about the world's up.
  void SetConstrained(bool constrained) { m_constrained = constrained; }
  bool GetConstrained() const { return m_constrained; }

 protected:
  void PrepareDrag(int x, int y) override;
  void FinishDrag() override;
  int DragRow(int y) const override { return m_constrained ? GetMouseDownY() : y; }

 private:
  bool m_preserveSceneUp = true, m_constrained = false;
};

// The point that is pressed stays under the pointer: it is the pivot for the length of the drag.
class PanTool : public DragTool {
 public:
  PanTool() : DragTool(OperationType::Pan, CursorID::Pan) {}

 protected:
  void PrepareDrag(int x, int y) override;
  void FinishDrag() override;

 private:
  Vector3 m_savedPivot;
};

class LookTool : public DragTool {
 public:
  LookTool() : DragTool(OperationType::Look, CursorID::Look) {}

  void SetInvertVerticalAxis(bool invert) { m_invertVerticalAxis = invert; }
  bool GetInvertVerticalAxis() const { return m_invertVerticalAxis; }
  void SetAlignUpDirection(bool align) { m_alignUpDirection = align; }
  bool GetAlignUpDirection() const { return m_alignUpDirection; }

 protected:
  void PrepareDrag(int x, int y) override;

 private:
  bool m_invertVerticalAxis = false, m_alignUpDirection = true;
};

// While the mouse looks round, the keys Up and Down slide forward and back, Left and Right
// sideways.
class LookMoveTool : public LookTool {
 public:
  bool OnMouseDown(int x, int y) override;
  bool OnKeyDown(KeyID key) override;
  bool OnKeyUp(KeyID key) override;

  void SetSpeedFactor(double factor) { m_speedFactor = factor; }
  double GetSpeedFactor() const { return m_speedFactor; }
  void UpdateSlide();

 protected:
  void FinishDrag() override;

 private:
  struct Keys {
    bool forward = false, back = false, right = false, left = false;
  };
  bool SetSlideKey(KeyID key, bool down);

  double m_speedFactor = 1;
  Keys m_keys;
};

}  // namespace Orbitor
