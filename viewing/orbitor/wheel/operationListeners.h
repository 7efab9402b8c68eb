#pragma once

#include "viewing/orbitor/operations/Operation.h"
#include "viewing/orbitor/wheel/WheelRegionListener.h"

// The wedges that move the camera or its pivot without a tool.
namespace Orbitor {

struct ScenePick;

// Runs one operation from the press to the release, and hides the menu meanwhile.
class OperationRegionListener : public WheelRegionListener {
 public:
  void OnMouseMove(int x, int y) override;
  void OnLeftMouseDown(int x, int y) override;
  void OnLeftMouseUp(int x, int y) override;
  void Abort() override;

 protected:
  OperationRegionListener(TrackMenu* menu, Helmdial* wheel, OperationType type)
      : WheelRegionListener(menu, wheel), m_type(type) {}

  // False calls the operation off. Otherwise it has opened the element of the history.
  virtual bool Prepare(int x, int y);
  // Also puts back the parameters that were overridden under `this`. False when none was running.
  bool EndOperation();
  // Closes the element of the history.
  virtual void Finish();
  // Null unless it runs.
  const Operation* GetOperation() const;

 private:
  int FlipY(int y) const;

  OperationType m_type;
  bool m_operating = false;
};

// Goes towards the pressed point of the model, with a gauge of the way; a click goes a third of it.
class ForwardRegionListener : public OperationRegionListener {
 public:
  ForwardRegionListener(TrackMenu* menu, Helmdial* wheel)
      : OperationRegionListener(menu, wheel, OperationType::Zoom) {}

  void OnLeftMouseUp(int x, int y) override;
  void OnDraw() override;
  void Abort() override;

 private:
  void HoldResources() override;
  bool Prepare(int x, int y) override;
  void Finish() override;
  double BackDistance(const ScenePick& pick) const;
  double Progress() const;
  void DrawGauge() const;

  DynamicIcon2D* m_message = nullptr;
  bool m_shotRunning = false;
};

// Rises and sinks, with a gauge of the height now and at the press.
class HeightRegionListener : public OperationRegionListener {
 public:
  HeightRegionListener(TrackMenu* menu, Helmdial* wheel)
      : OperationRegionListener(menu, wheel, OperationType::Height) {}

  void OnLeftMouseDown(int x, int y) override;
  void OnDraw() override;

 private:
  void HoldResources() override;
  double HeightFraction() const;

  double m_startFraction = 0;
};

// Rolls, with a dial round the pivot whose needle keeps pointing to what was up at the press.
class RollRegionListener : public OperationRegionListener {
 public:
  RollRegionListener(TrackMenu* menu, Helmdial* wheel)
      : OperationRegionListener(menu, wheel, OperationType::Roll) {}

  void OnDraw() override;

 private:
  void HoldResources() override;
  bool Prepare(int x, int y) override;
  void Finish() override;
};

// Drags the pivot over the model. A release off the model puts the old one back.
class PivotPickRegionListener : public WheelRegionListener {
 public:
  using WheelRegionListener::WheelRegionListener;

  void OnMouseMove(int x, int y) override;
  void OnLeftMouseDown(int x, int y) override;
  void OnLeftMouseUp(int x, int y) override;
  void OnDraw() override;
  void Abort() override;

 private:
  void Pick(int x, int y);
  void Finish();

  bool m_onModel = false;
  Vector3 m_savedPivot;
};

}  // namespace Orbitor
