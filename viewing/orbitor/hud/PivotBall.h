#pragma once

#include "viewing/orbitor/hud/icons.h"
#include "viewing/orbitor/timing/IntervalTimer.h"

namespace Orbitor {

class CameraOperations;
class PivotBall;

class PivotBallHideTimer : public IntervalTimer {
 public:
  explicit PivotBallHideTimer(PivotBall* owner) : m_owner(owner) {}
  void OnTimer() override;

 private:
  PivotBall* m_owner;
};

// Marks the camera's pivot in the scene with a green ball, a halo that shows through the model, and
// a label. It starts hidden. The camera operations and the renderer are borrowed.
class PivotBall {
 public:
  PivotBall();
  virtual ~PivotBall() = default;

  void SetOrbitor(CameraOperations* orbitor) { m_orbitor = orbitor; }
  CameraOperations* GetOrbitor() const { return m_orbitor; }
  void SetRenderer(Renderer* renderer) { m_renderer = renderer; }
  Renderer* GetRenderer() const { return m_renderer; }

  // Take and give back the label's icon; false without a renderer.
  virtual bool Create();
  virtual bool Destroy();
  void SetLabel(StringID label);
  StringID GetLabel() const { return m_label; }

  virtual void SetPosition(const Vector3& position) { m_ball.SetPosition(position); }
  virtual const Vector3& GetPosition() const { return m_ball.GetPosition(); }
  virtual double GetSize() const { return m_ball.GetSize(); }
  // Sizes it for its present position. It fades when the camera then comes much closer.
  virtual void UpdateSize(const CameraParameters& camera);

  // Calls off a delayed hiding.
  virtual void SetVisible(bool visible);
  // Places, sizes and shows it.
  void ShowAtPivot(const CameraParameters& camera);
  bool IsVisible() const { return m_ball.visible; }
  // False when it is hidden already.
  virtual bool Hide(double delaySeconds);
  // Without it, requests to show the ball are ignored.
  void SetVisibility(bool allowed) { m_visibilityAllowed = allowed; }
  bool IsVisibilitySet() const { return m_visibilityAllowed; }

  // Draws the ball at the pivot of the working camera.
  virtual void Draw();

 private:
  virtual void UpdateLabelPosition(const CameraParameters& camera, int width, int height);
  virtual void UpdateOpacity(const CameraParameters& camera);
  Vector2 ViewSizeAtBall(const CameraParameters& camera) const;
  void DrawModels();

  CameraOperations* m_orbitor = nullptr;
  Renderer* m_renderer = nullptr;
  ResourceIcon3D m_ball{ModelID::PivotSphere}, m_halo{ModelID::PivotHalo};
  StringID m_label = StringID::PivotLabel;
  DynamicIcon2D* m_labelIcon = nullptr;
  PivotBallHideTimer m_hideTimer{this};
  bool m_visibilityAllowed = true;
};

}  // namespace Orbitor
