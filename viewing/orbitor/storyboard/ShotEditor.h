#pragma once

namespace Orbitor {

class DynamicIcon2D;
class Sequence;
class ShotSpecification;
class Storyboard;
class WalkRecorder;

// The base of the host's panel for the properties of a shot. It keeps the rules (which shot is
// open, when edits are written back, how a walk becomes a shot); the host supplies the panel
// through the pure functions. All pointers are borrowed. All on the viewer's thread.
class ShotEditor {
 public:
  virtual ~ShotEditor() = default;

  // Saves the shot that was open. Without a sequence or a shot the panel is hidden.
  virtual bool SetShot(Sequence* sequence, ShotSpecification* shot);
  // False when no shot is open.
  virtual bool Show();
  virtual bool IsShown() = 0;
  virtual void SetPreviewing(bool previewing) = 0;
  virtual void SetRecordingWalk(bool recording) = 0;
  virtual void SetShown(bool shown) = 0;
  // Copies the values from the panel into GetShot(), or the other way. That may be null.
  virtual void TransferParameters(bool toShot) = 0;

  void SetStoryboard(Storyboard* storyboard) { m_storyboard = storyboard; }
  ShotSpecification* GetShot() const { return m_shot; }
  // Also ends a playback or a walk, and renews the thumbnail.
  void SaveChanges();

 protected:
  friend class Storyboard;
  ShotEditor() = default;

  // For the buttons of the panel. Without a storyboard they do nothing.
  Sequence* GetSequence() const { return m_sequence; }
  // Sets the panel to the defaults of the shot's type.
  bool ResetParameters();
  // The present view becomes the key camera.
  void ResetCamera();
  // During a preview it only stops that.
  void PreviewShot(bool loop);
  const DynamicIcon2D* GetThumbnail() const;
  bool CanRecordWalk() const;
  void RecordWalk();
  bool IsRecordingWalk() const;
  void CancelRecordWalk();

  // Makes the open shot replay the walk.
  void WalkRecorded(WalkRecorder* recorder);

 private:
  Storyboard* m_storyboard = nullptr;
  ShotSpecification* m_shot = nullptr;
  Sequence* m_sequence = nullptr;
};

}  // namespace Orbitor
