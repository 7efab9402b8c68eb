#pragma once

#include <array>
#include <memory>
#include <vector>

#include "viewing/orbitor/camera/ApplicationParameters.h"
#include "viewing/orbitor/camera/ParameterOverrides.h"
#include "viewing/orbitor/camera/frames.h"
#include "viewing/orbitor/operations/Operation.h"
#include "viewing/orbitor/shots/Shot.h"
#include "viewing/orbitor/timing/Timer.h"
#include "viewing/orbitor/values/Box2.h"

namespace Orbitor {

class OperationObserver {
 public:
  virtual ~OperationObserver() = default;
  virtual void OnBeginOperation(OperationType type, const CameraParameters& camera) = 0;
  virtual void OnPerformOperation(OperationType type, double elapsedSeconds,
                                  const CameraParameters& camera) = 0;
  virtual void OnEndOperation(OperationType type) = 0;
};

// The hub of the navigation of one view. Tools and widgets begin operations, which follow input,
// and shots, which run by themselves; the host calls PerformOperations for each frame and gets at
// most one new camera. A host derives from it and supplies the first three functions.
//
// It owns the parameters, one live operation of each type and one shot; observers are borrowed, and
// are not told of its destruction. A step that would give an unusable camera (see isUsable) is
// dropped. All on the thread that takes the view's input and draws it.
class CameraOperations {
 public:
  virtual ~CameraOperations() = default;
  CameraOperations(const CameraOperations&) = delete;
  void operator=(const CameraOperations&) = delete;

  virtual void ApplyCameraParameters(const CameraParameters& camera) = 0;
  // Fields that the host doesn't keep are left as they are.
  virtual void QueryCameraParameters(CameraParameters& camera) const = 0;
  virtual void RequestApplicationUpdate() = 0;

  // One step of all that is live, without allocating. True when another frame is wanted.
  virtual bool PerformOperations();

  // Operations. Positions are viewport pixels with y running down. False only for a bad type.
  // One of the same type that is still live is ended first.
  virtual bool BeginOperation(OperationType type, int x, int y);
  virtual bool EndOperation(OperationType type);
  virtual bool UpdateOperationParams(const Vector3& translation, const Vector3& rotation,
                                     OperationType type);
  virtual bool UpdateOperationParams(KeyID key, bool down, OperationType type);
  virtual bool UpdateOperationParams(int x, int y, OperationType type);
  virtual bool IsOperationActive(OperationType type) const;
  virtual const Operation* GetActiveOperation(OperationType type) const;
  // Told in the order of adding, once for each time added. They may be removed at any time.
  virtual void AddOperationObserver(OperationObserver* observer);
  virtual void RemoveOperationObserver(OperationObserver* observer);

  // Shots. Each ends the one that plays.
  virtual bool BeginShot(const LookAtShotParameters& parameters);
  virtual bool BeginShot(const ZoomRectShotParameters& parameters);
  virtual bool BeginShot(const ProjectionTransitionShotParameters& parameters);
  virtual bool BeginShot(const PanZoomShotParameters& parameters);
  virtual bool BeginShot(const CenterShotParameters& parameters);
  virtual bool BeginShot(const KeyframeShotParameters& parameters);
  virtual bool BeginShot(const TransitionShotParameters& parameters);
  virtual bool BeginShot(const ClosestViewAlignShotParameters& parameters);
  virtual bool BeginShot(const ViewAlignShotParameters& parameters);
  virtual bool BeginShot(const LookShotParameters& parameters);
  virtual bool BeginShot(const SpinShotParameters& parameters);
  virtual bool BeginShot(const CraneShotParameters& parameters);
  virtual bool BeginShot(const OrbitShotParameters& parameters);
  virtual bool BeginShot(const ZoomShotParameters& parameters);
  virtual bool BeginShot(const TrackShotParameters& parameters);
  virtual bool EndShot();
  // For a press that begins a drag. The shot would take the camera back with its next frame; one
  // that only pulls at what the input moves goes on.
  void EndShotForDrag();
  // Steps the shot outside PerformOperations and never ends it. False without a shot.
  virtual bool AdvanceActiveShot(double seconds);
  virtual bool IsShotActive() const { return m_activeShot != nullptr; }
  virtual const Shot* GetActiveShot() const { return m_activeShot.get(); }
  // The observer hears only of the playing shot; false without one.
  virtual bool SetActiveShotObserver(ShotObserver* observer);
  virtual void OnBeginShot(Shot*) {}
  virtual void OnEndShot(Shot*) {}

  // Parameters
  virtual ApplicationParameters& GetApplicationParameters() { return m_applicationParameters; }
  virtual const ApplicationParameters& GetApplicationParameters() const {
    return m_applicationParameters;
  }
  ParameterOverrides& GetParameterOverrides() { return m_overrides; }
  // The viewport that shows the view at the window's pixel column x. A host that shows several side
  // by side says which.
  virtual Box2 GetViewportAt(int x) const;
  virtual const CameraParameters& GetHomeCamera() { return m_applicationParameters.HomeCamera; }
  // Of the primary or the alternate pair, as long as they were given.
  virtual Vector3 GetWorldUpDirection();
  virtual Vector3 GetWorldFrontDirection();
  WorldFrame GetWorldFrame() { return {GetWorldFrontDirection(), GetWorldUpDirection()}; }
  // The custom orbit's directions while DoCustomOrbit is set, else the world's.
  WorldFrame GetOrbitFrame();

  // The working camera: the host's as of the last query, with the last step applied.
  virtual const CameraParameters& GetCameraParameters() const { return m_camera; }
  // Asks the host for it anew.
  const CameraParameters& RefreshCamera();
  // The same as a view to come back to: without `inShot`, and with the projection that the host
  // shows, not one that a shot has only proposed.
  CameraParameters QuerySettledCamera();
  // Hands a camera to the host and makes it the working camera; false for an unusable one.
  bool PlaceCamera(const CameraParameters& camera);
  // The host's camera with another pivot.
  bool PlacePivot(const Vector3& pivot);
  virtual bool CheckCamerasEqual(const CameraParameters& a, const CameraParameters& b) {
    return CameraCheckEqual(&a, &b);
  }
  // Rays from the eye to the plane of the target, through a pixel whose y is counted from the
  // bottom. The first goes by the camera that the host shows, and on a wall of displays by the view
  // of the whole wall; the second by the working camera, in the viewport at x.
  virtual void CalculateScreenRay(int x, int y, int width, int height, Vector3& origin,
                                  Vector3& direction);
  void GetViewportRay(int x, int y, Vector3& origin, Vector3& direction);
  // Whether the sphere of the global bounds lies wholly outside the view.
  virtual bool IsSceneOutsideView(const CameraParameters& camera);
  // Puts a pivot that can't be seen on the view axis, and answers whether it did.
  virtual bool ConstrainPivotToViewport();
  // Begins a shot that takes the roll out; false when AlignCameraToUpDirection finds none.
  virtual bool AlignToSceneUpDirection(double seconds);
  // Whether the view is in perspective now; it is switched if AutoSwitchProjection allows.
  virtual bool AutoSwitchToPerspectiveProjection();

  // Fitting: shots of half a second.
  virtual bool FitAllToView();
  virtual bool FitSelectionToView();
  virtual bool TransitionCameraToFitBoundingBox(const Vector3& pivot, const Box3& box);
  virtual bool TransitionCameraToFitBoundingSphere(const Vector3& center, double radius);
  // Only compute `camera`; false, with nothing changed, when there is nothing to fit.
  bool FitBoundingSphereToView(const Vector3& center, double radius, Vector3 viewDirection,
                               Vector3& up, CameraParameters& camera) const;
  // The box is moved to the pivot. `up` and the camera's up become square to the view.
  bool FitBoundingBoxToView(const Vector3& pivot, Box3 box, Vector3 viewDirection, Vector3& up,
                            CameraParameters& camera) const;

  // Bounds. An empty box or a radius of 0 or less stands for the global one.
  virtual void SetSceneBoundingSphere(double radius, const Vector3& center);
  virtual void SetSceneBoundingBox(Box3 box, const Vector3& center);
  virtual void SetUCSBoundingSphere(double radius, const Vector3& center);
  virtual void SetUCSBoundingBox(Box3 box, const Vector3& center);
  // These bring back the bounds of the user coordinate system (UCS), or without any the global
  // ones.
  virtual void ResetSceneBoundingSphere();
  virtual void ResetSceneBoundingBox();
  // These bring back the global bounds.
  virtual void ResetUCSBoundingSphere();
  virtual void ResetUCSBoundingBox();
  // The scene's become the selection's, else the UCS's if its directions are used, else the global.
  virtual void RecalculateSceneBounds();
  // For a host that works out its bounds only when they are needed.
  virtual void RecalculateSelectionBounds() {}
  virtual void RecalculateGlobalBounds() {}

  virtual bool IsGeometrySelected() { return m_geometrySelected; }
  // With ToolSelectionSensitivity the pivot jumps to the centre.
  virtual void SetGeometrySelection(double radius, const Vector3& center);
  void SetBoundingBoxSelection(Box3 box, const Vector3& center);
  virtual void ResetGeometrySelection();

 protected:
  CameraOperations() = default;
  bool BeginShot(std::unique_ptr<Shot> shot);

 private:
  CameraParameters QueryHost() const;
  void ApplyIfChanged(const CameraParameters& before);
  void Apply();
  bool PerformLiveOperations(double seconds);
  bool AdvanceShot(double seconds);
  void ProposeProjection();
  bool BlendProjection(double seconds, bool active);
  template <class Notify>
  void NotifyOperationObservers(Notify notify);

  bool IsInOrthoRange(const Vector3& direction, double tolerance) const;
  bool FitsAsOrthographic(const CameraParameters& camera, const Vector3& viewDirection) const;
  double RadiusOrGlobal(double radius);
  Box3 BoxOrGlobal(const Box3& box);

  CameraParameters m_camera;
  int m_settledProjection = CameraParameters::Perspective;  // of the last record without `inShot`
  ApplicationParameters m_applicationParameters;
  ParameterOverrides m_overrides{m_applicationParameters};
  std::array<std::unique_ptr<Operation>, kOperationTypeCount> m_activeOperations;
  std::unique_ptr<Shot> m_activeShot;
  ShotObserver* m_shotObserver = nullptr;
  Timer m_frameTimer;
  std::vector<OperationObserver*> m_operationObservers;  // null: removed during a notification
  int m_notificationDepth = 0;
  bool m_geometrySelected = false;

  // A view counts as along a world axis when 1 - cos(angle) is below this: about 8 degrees.
  static constexpr double kOrthoRangeTolerance = 0.01;
};

}  // namespace Orbitor
