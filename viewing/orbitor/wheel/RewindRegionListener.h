#pragma once

#include "viewing/orbitor/timing/IntervalTimer.h"
#include "viewing/orbitor/wheel/WheelRegionListener.h"

namespace Orbitor {

// A click flies back to the previous view and shows the timeline for a moment. Holding or dragging
// opens the timeline, and the camera follows its bracket.
class RewindRegionListener : public WheelRegionListener {
 public:
  using WheelRegionListener::WheelRegionListener;

  void OnMouseMove(int x, int y) override;
  void OnLeftMouseDown(int x, int y) override;
  void OnLeftMouseUp(int x, int y) override;
  void OnDraw() override;
  void Abort() override;

 private:
  class ShowTimelineTimer : public IntervalTimer {
   public:
    explicit ShowTimelineTimer(RewindRegionListener* owner) : m_owner(owner) {}
    void OnTimer() override { m_owner->OpenTimeline(); }

   private:
    RewindRegionListener* m_owner;
  };

  class HideTimelineTimer : public IntervalTimer {
   public:
    explicit HideTimelineTimer(RewindRegionListener* owner) : m_owner(owner) {}
    void OnTimer() override;

   private:
    RewindRegionListener* m_owner;
  };

  void HoldResources() override;
  RewindHistory& History() const;
  void OpenTimeline();
  void CloseTimeline();
  void StepBack();
  void DrawBracketLabel() const;

  ShowTimelineTimer m_showTimer{this};
  HideTimelineTimer m_hideTimer{this};
  DynamicIcon2D* m_bracketLabel = nullptr;
  DynamicIcon2D* m_emptyMessage = nullptr;
};

}  // namespace Orbitor
