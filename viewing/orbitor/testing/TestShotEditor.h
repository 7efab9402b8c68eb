/*
 * Replaces the panel of the shot editor with plain fields: a test sets or reads them directly, and
 * TransferParameters copies the duration between the field and the current shot.
 */
#pragma once

#include "viewing/orbitor/story/ShotSpecification.h"
#include "viewing/orbitor/storyboard/ShotEditor.h"

namespace Orbitor {

// For tests: a panel whose only field is the duration.
class TestShotEditor : public ShotEditor {
 public:
  using ShotEditor::PreviewShot, ShotEditor::RecordWalk, ShotEditor::ResetCamera,
      ShotEditor::ResetParameters;

  double duration = 0;
  bool shown = false, previewing = false, recording = false;

  bool IsShown() override { return shown; }
  void SetShown(bool on) override { shown = on; }
  void SetPreviewing(bool on) override { previewing = on; }
  void SetRecordingWalk(bool on) override { recording = on; }
  // `toShot` picks the one direction that runs; without a current shot, neither the field nor
  // anything else changes.
  void TransferParameters(bool toShot) override {
    if (GetShot() && toShot) GetShot()->SetDuration(duration);
    if (GetShot() && !toShot) duration = GetShot()->GetDuration();
  }
};

}  // namespace Orbitor
