#pragma once

#include "viewing/orbitor/hud/handles.h"
#include "viewing/orbitor/tools/Tool.h"

// Tools with which the user points at the model, and which then begin a shot.
namespace Orbitor {

class Helmdial;
class TrackMenu;

// Flies to look squarely at the face on which the button is released. It stays idle with a renderer
// that can't tell the face under the pointer. The key Cancel ends the pointing.
class LookAtTool : public Tool {
 public:
  LookAtTool();

  void OnDraw() override;
  bool OnMouseMove(int x, int y) override;
  bool OnMouseDown(int x, int y) override;
  bool OnMouseUp(int x, int y) override;
  bool OnKeyDown(KeyID key) override;
  void Abort() override;

  virtual void EnableFaceHighlighting() { m_faceHighlighting = true; }
  virtual void DisableFaceHighlighting() { m_faceHighlighting = false; }
  // The camera stops short of what stands before the face. Each press sets it from the parameter
  // UseLookAtObstructionDetection.
  virtual void EnableObstructionDetection() { m_obstructionDetection = true; }
  virtual void DisableObstructionDetection() { m_obstructionDetection = false; }
  // The camera stays on its side of a face that turns away from it.
  virtual void EnableBackfaceViewing() { m_backfaceViewing = true; }
  virtual void DisableBackfaceViewing() { m_backfaceViewing = false; }

 private:
  void BeginShot(const Vector3& point, Vector3 normal);
  void Finish();

  bool m_faceHighlighting = true, m_obstructionDetection = false, m_backfaceViewing = true;
};

// Drags the pivot over the model, and centres the view on it at the release. A release off the
// model puts the old pivot back.
class CenterTool : public Tool {
 public:
  // The label is that of the pivot ball. The tool needs neither the wheel nor the menu.
  CenterTool(Helmdial*, TrackMenu*, StringID label);

  void OnDraw() override;
  bool OnMouseMove(int x, int y) override;
  bool OnMouseDown(int x, int y) override;
  bool OnMouseUp(int x, int y) override;
  // From Activate to Deactivate or Abort the tool holds and shows a hint of its own.
  void Activate() override;
  void Deactivate() override;
  void Abort() override;

  // Shown while the pointer is dragged off the model.
  void SetOffModelHUD(DynamicIcon2D* icon) { m_offModelHUD = icon; }
  // Shown instead of that icon, and also between the drags.
  void SetPersistantHUD(DynamicIcon2D* icon) { m_persistentHUD = icon; }

 protected:
  virtual void UpdatePivotPosition(int x, int y);

 private:
  void EndDrag();
  void FinishShot();

  StringID m_label;
  bool m_pivotValid = false;
  Vector3 m_savedPivot;
  DynamicIcon2D* m_offModelHUD = nullptr;
  DynamicIcon2D* m_persistentHUD = nullptr;
  TextHandle m_hint;
};

}  // namespace Orbitor
