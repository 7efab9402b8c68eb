#pragma once

#include <array>

#include "viewing/orbitor/hud/handles.h"
#include "viewing/orbitor/timing/Timer.h"
#include "viewing/orbitor/tools/Tool.h"

namespace Orbitor {

class FlyOperation;

// A press puts the pointer on a mark in the lower middle of the view; its offset from there steers
// a walk. The keys Up and Down rise and sink. It needs a perspective view.
class WalkTool : public Tool {
 public:
  // The mark while walking is refused, and while it goes on. The tool holds them from Activate to
  // Deactivate; an owner that calls neither holds them itself.
  static constexpr TextureID kIdleMarkTexture{93}, kMarkTexture{94};

  WalkTool() { SetCursorID(CursorID::Walk); }

  void OnDraw() override;
  bool OnMouseMove(int x, int y) override;
  bool OnMouseDown(int x, int y) override;
  bool OnMouseUp(int x, int y) override;
  bool OnKeyDown(KeyID key) override { return Tool::OnKeyDown(key) || PassKey(key, true); }
  bool OnKeyUp(KeyID key) override { return Tool::OnKeyUp(key) || PassKey(key, false); }
  void Activate() override;
  void Deactivate() override { m_marks = {}; }
  void Abort() override;

  // Shown when the view can't be made a perspective one.
  void SetWarningHUD(DynamicIcon2D* icon) { m_warningHUD = icon; }
  DynamicIcon2D* GetWarningHUD() const { return m_warningHUD; }
  // Hints that the owner may make the viewport HUD.
  void SetMessageHUD(DynamicIcon2D* icon) { m_messageHUD = icon; }
  DynamicIcon2D* GetMessageHUD() const { return m_messageHUD; }
  void SetUpDownHUD(DynamicIcon2D* icon) { m_upDownHUD = icon; }
  DynamicIcon2D* GetUpDownHUD() const { return m_upDownHUD; }
  // A walk adds an element to the history after each such interval, if that is 1 or more.
  void SetRewindHistoryInterval(double seconds) { m_rewindHistoryInterval = seconds; }
  double GetRewindHistoryInterval() const { return m_rewindHistoryInterval; }

  // Null unless it is walking.
  const FlyOperation* GetFlyOperation() const;

 protected:
  void GetStartPosition(int& x, int& y) const;
  CursorID GetWalkCursorID() const;

 private:
  bool PassKey(KeyID key, bool down);
  void EndWalk();
  void DrawMark();
  void RecordProgress();

  bool m_walking = false;
  std::array<TextureHandle, 2> m_marks;
  DynamicIcon2D* m_messageHUD = nullptr;
  DynamicIcon2D* m_warningHUD = nullptr;
  DynamicIcon2D* m_upDownHUD = nullptr;
  double m_rewindHistoryInterval = 0;
  Timer m_intervalTimer;
};

}  // namespace Orbitor
