#pragma once

#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/manager/ViewManager.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/wheel/Helmdial.h"

// How the widgets reach the view manager. Each is registered with its widget for as long as it
// lives.
namespace Orbitor {

class ViewManagerHelmdialObserver : public HelmdialObserver {
 public:
  ViewManagerHelmdialObserver(Helmdial* helmdial, ViewManager* manager)
      : HelmdialObserver(helmdial), m_manager(manager) {
    helmdial->AddObserver(this);
  }
  ~ViewManagerHelmdialObserver() override { GetHelmdial()->RemoveObserver(this); }

  void OnWheelActivated(Helmdial::WheelType) override {
    m_manager->SetActiveTool(0);
    m_manager->Refresh();
  }
  void OnWheelClosed() override { m_manager->Refresh(); }
  void OnRegionClicked(int) override {}
  void OnRegionDragBegin(int) override {}
  void OnRegionDragEnd() override {}
  void OnKeyDown(KeyID) override {}
  void OnKeyUp(KeyID) override {}
  void OnWelcomeClicked(int) override {}
  void OnWelcomeDismissed() override {}
  void OnWelcomeEnter() override {}
  void OnWelcomeLeave() override {}

 private:
  ViewManager* m_manager;
};

class ViewManagerStoryboardObserver : public StoryboardObserver {
 public:
  ViewManagerStoryboardObserver(Storyboard* storyboard, ViewManager* manager)
      : StoryboardObserver(storyboard), m_manager(manager) {
    storyboard->AddObserver(this);
  }
  ~ViewManagerStoryboardObserver() override { GetStoryboard()->RemoveObserver(this); }

  void OnShow(Storyboard::Mode) override { m_manager->Refresh(); }
  void OnHide() override { m_manager->Refresh(); }
  void OnPlaybackStory(Story*) override { m_manager->OnPlayreelStartPlayback(); }
  void OnPlaybackSequence(Sequence*) override { m_manager->OnPlayreelStartPlayback(); }
  void OnPlaybackSingleShot(ShotSpecification*) override { m_manager->OnPlayreelStartPlayback(); }
  void OnPreviewShot(ShotSpecification*, bool) override { m_manager->OnPlayreelStartPlayback(); }
  void OnResumePlayback() override { m_manager->OnPlayreelStartPlayback(); }
  void OnStopPlayback() override { m_manager->OnPlayreelStopPlayback(); }
  void OnModeChanged(Storyboard::Mode) override {}
  void OnUserAction(int) override {}
  void OnShotCreated() override {}
  void OnTargetShot(ShotSpecification*) override {}

 private:
  ViewManager* m_manager;
};

class ViewManagerGyroboxObserver : public GyroboxObserver {
 public:
  ViewManagerGyroboxObserver(Gyrobox* gyrobox, ViewManager* manager)
      : GyroboxObserver(gyrobox), m_manager(manager) {
    gyrobox->AddObserver(this);
  }
  ~ViewManagerGyroboxObserver() override { GetGyrobox()->RemoveObserver(this); }

  void OnLocationChanged(GyroboxParameters::Location) override { m_manager->Refresh(); }
  void OnPartClicked(int) override {}
  void OnDragStarted(int) override {}
  void OnDragEnded() override {}

 private:
  ViewManager* m_manager;
};

// Closes the element of the rewind history with the camera on which a command's shot ends.
class ViewManagerRewindShotObserver : public ShotObserver {
 public:
  explicit ViewManagerRewindShotObserver(RewindHistory* history) : m_history(history) {}
  void OnShotEnd(Shot*, const CameraParameters& camera) override {
    if (m_history) m_history->EndElementRecord(camera);
  }

 private:
  RewindHistory* m_history;
};

}  // namespace Orbitor
