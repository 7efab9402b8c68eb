#pragma once

#include <vector>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/hud/handles.h"

namespace Orbitor {

class DynamicIcon2D;
class Renderer;
class RewindHistory;
class Storyboard;

// Lets the user walk from a press to its release, rising and sinking while Shift is held, and notes
// the camera of every frame. The storyboard owns it, hands it the events, and deletes it within the
// release or the Cancel key that ends the walk. Positions are viewport pixels with y running up.
class WalkRecorder : public OperationObserver {
 public:
  // All borrowed; the pointers may be null.
  struct Context {
    Storyboard& storyboard;
    CameraOperations& orbitor;
    Renderer& renderer;
    RewindHistory* rewindHistory;
    DynamicIcon2D *idleLabel, *walkingLabel;
    int viewportWidth, viewportHeight;
  };
  struct Step {
    double seconds;  // since the one before
    CameraParameters camera;
  };

  explicit WalkRecorder(const Context& context);
  WalkRecorder(const WalkRecorder&) = delete;
  void operator=(const WalkRecorder&) = delete;
  // Ends a walk that is under way.
  ~WalkRecorder() override { EndWalk(); }

  void OnBeginOperation(OperationType, const CameraParameters&) override {}
  void OnPerformOperation(OperationType type, double elapsedSeconds,
                          const CameraParameters& camera) override;
  void OnEndOperation(OperationType type) override;

  // Always false: others may use the event too.
  bool OnMouseMove(int x, int y);
  bool OnLeftMouseDown(int x, int y);
  bool OnLeftMouseUp(int x, int y);
  bool OnKeyDown(KeyID key);
  bool OnKeyUp(KeyID key);
  void Draw();

  const CameraParameters& GetStartCamera() const { return m_startCamera; }
  const std::vector<Step>& GetSteps() const { return m_steps; }

 private:
  struct Pixel {
    int x = 0, y = 0;
  };

  OperationType CurrentOperation() const {
    return m_heightMode ? OperationType::Height : OperationType::Fly;
  }
  int FlipY(int y) const { return m_context.viewportHeight - 1 - y; }
  // Each stretch of walking or of rising is one element of the rewind history.
  void BeginStretch(const Pixel& from);
  void EndStretch();
  void EndWalk();
  void SetHeightMode(bool on);
  // From 0 at the floor to 1.
  double GetHeight(double otherwise) const;
  void DrawLabel(DynamicIcon2D* label);
  void DrawHeightScale();

  Context m_context;
  std::vector<TextureHandle> m_textures;
  bool m_walking = false, m_heightMode = false;
  Pixel m_mouse, m_walkOrigin, m_heightAnchor;
  double m_heightOrigin = 0;
  CameraParameters m_startCamera;
  std::vector<Step> m_steps;
};

}  // namespace Orbitor
