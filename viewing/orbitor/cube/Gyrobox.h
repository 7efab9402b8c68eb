#pragma once

#include <array>
#include <string>

#include "viewing/orbitor/common/ObserverSet.h"
#include "viewing/orbitor/cube/GyroboxParameters.h"
#include "viewing/orbitor/hud/Renderer.h"
#include "viewing/orbitor/shots/Shot.h"

namespace Orbitor {

class CameraOperations;
class Gyrobox;
class Quads;
class RewindHistory;

// `part` is that of Gyrobox::GetGyroboxPartForObserver.
class GyroboxObserver {
 public:
  virtual ~GyroboxObserver() = default;
  // Called before the click is acted on.
  virtual void OnPartClicked(int part) = 0;
  virtual void OnDragStarted(int part) = 0;
  virtual void OnDragEnded() = 0;
  virtual void OnLocationChanged(GyroboxParameters::Location location) = 0;

 protected:
  explicit GyroboxObserver(Gyrobox* gyrobox) : m_gyrobox(gyrobox) {}
  Gyrobox* GetGyrobox() const { return m_gyrobox; }

 private:
  Gyrobox* m_gyrobox;
};

class GyroboxTransitionShotObserver : public ShotObserver {
 public:
  explicit GyroboxTransitionShotObserver(Gyrobox* gyrobox) : m_gyrobox(gyrobox) {}
  void OnShotEnd(Shot* shot, const CameraParameters& camera) override;

 private:
  Gyrobox* m_gyrobox;
};

// The orientation cube in a corner of the view. It shows how the camera stands; a click on a face,
// an edge or a corner turns the view there, and a drag orbits.
//
// Its parts are numbered as kCubeDirections (0 to 25), then the compass letters (26 to 29) and the
// segments of the compass ring (30 to 57); -1 is none. In the cube's frame x points to the front of
// the scene and y up. Event positions are viewport pixels with y running up. The collaborators and
// observers are borrowed; call Destroy while they live. All on the viewer's thread.
class Gyrobox {
 public:
  enum OverlayPart : int {
    RotateCounterClockwise,
    RotateClockwise,
    Home,
    LockToSelection,
    ContextMenu,
    UCSMenu,
  };

  Gyrobox();
  Gyrobox(const Gyrobox&) = delete;
  void operator=(const Gyrobox&) = delete;
  virtual ~Gyrobox() = default;

  virtual void SetOrbitor(CameraOperations* orbitor) { m_orbitor = orbitor; }
  virtual void SetRenderer(Renderer* renderer) { m_renderer = renderer; }
  virtual void SetRewindHistory(RewindHistory* history) { m_rewindHistory = history; }
  CameraOperations* GetOrbitor() const { return m_orbitor; }
  Renderer* GetRenderer() const { return m_renderer; }
  RewindHistory* GetRewindHistory() const { return m_rewindHistory; }

  // Both false without a renderer. Destroy ends a drag or a shot of the cube.
  virtual bool Create();
  virtual bool Destroy();
  virtual void Draw();

  // True when the event was the cube's. What is under the pointer is not found here, but by
  // SetViewportMousePosition.
  virtual bool OnMouseMove(int x, int y);
  virtual bool OnLeftMouseDown(int x, int y);
  virtual bool OnLeftMouseUp(int x, int y);
  virtual bool OpenMenu();
  virtual void OpenUCSMenu();

  virtual void GoToHomeView();
  // Locks the scene's bounds to the selection; with `toggle` an existing lock is released.
  void LockToCurrentSelection(bool toggle);
  void AlignToOrbitUpDirection();

  GyroboxParameters& GetParameters() { return m_parameters; }
  const GyroboxParameters& GetParameters() const { return m_parameters; }
  bool AddObserver(GyroboxObserver* observer) { return m_observers.Add(observer); }
  void RemoveObserver(GyroboxObserver* observer) { m_observers.Remove(observer); }

  // Layout, in pixels
  void SetViewportSize(int width, int height);
  // Here y runs down.
  void SetViewportMousePosition(int x, int y);
  int GetScreenSize() const { return m_cubeSize; }
  // The size of the cube with its compass and label.
  void GetRegionSize(int& width, int& height) const;
  // `view` and `up` are the directions of the scene's camera in the cube's frame.
  void GetPerspectiveCamera(Box2& viewport, CameraParameters& camera, const Vector3& view,
                            const Vector3& up) const;
  void GetOverlayCamera(Box2& viewport, CameraParameters& camera, const Vector3& view,
                        const Vector3& up) const;

  // The name on the label of the user coordinate system (UCS).
  void SetActiveUCS(const char16_t* name, bool requestUpdate);
  const char16_t* GetActiveUCS() const { return m_activeUCS.c_str(); }

  // What the pointer is on
  bool IsMouseInRegion() const { return m_mouseInRegion; }
  bool IsDragActive() const { return m_dragActive; }
  bool IsMouseOnGeometryPart() const;  // the cube or a compass letter
  bool IsMouseOnCompassPart() const;   // a letter or the ring
  bool IsMouseOnOverlayPart() const { return GetActiveOverlayPart() >= 0; }
  // Also while a shot plays, when the buttons can't be used.
  bool IsMouseOnViewableOverlayPart() const;
  bool IsMouseOnContextMenuPart() const { return GetActiveOverlayPart() == ContextMenu; }
  bool IsMouseOnUCSMenu() const { return GetActiveOverlayPart() == UCSMenu; }
  bool IsMouseOnPart() const { return IsMouseOnGeometryPart() || IsMouseOnOverlayPart(); }
  int GetActiveGeometryPart() const { return m_hoveredPart; }
  int GetActiveOverlayPart() const;
  Vector3 GetActivePartDirection() const;
  std::string GetActivePartName() const;
  // 0 to 25 a part of the cube, 26 to 31 the arrow towards a face, 32 to 36 a button, 37 to 40 a
  // compass letter, 41 the ring, else -1.
  int GetGyroboxPartForObserver() const;
  const std::u16string& GetTooltip() const;
  bool IsPointInBounds(int x, int y);
  int GetSelectionGeometry(const Vector3& view, const Vector3& up, const Vector2& point);
  int GetSelectionOverlay(const Vector3& view, const Vector3& up, const Vector2& point);

  // The 26 parts of the cube itself; zero and -1 for anything else.
  Vector3 GetGeometryPartDirection(int part) const;
  int GetGeometryPartIndex(const Vector3& direction) const;
  // The one that faces the viewer, and whether it does so exactly.
  int GetClosestGeometryPart() const { return m_closestPart; }
  Vector3 GetClosestViewDirection() const { return GetGeometryPartDirection(m_closestPart); }
  bool ViewOnPrincipalAxis() const;
  bool ViewOnPartAxis() const;

  // Into the frame of a front and an up, and out of it.
  static Vector3 ChangeBasis(const Vector3& front, const Vector3& up, const Vector3& v);
  static Vector3 ChangeInverseBasis(const Vector3& front, const Vector3& up, const Vector3& v);
  // These turn directions from the world to the cube's frame or back, and from the frame of the UCS
  // into the cube's. Without camera operations they change nothing.
  Vector3 ChangeBasisWorldToStandard(const Vector3& v) const;
  Vector3 ChangeBasisStandardToWorld(const Vector3& v) const;
  void ConvertVectorToWorldSpace(Vector3& v) const;
  void ConvertVectorsToWorldSpace(Vector3& a, Vector3& b, Vector3& c) const;

 protected:
  friend class GyroboxTransitionShotObserver;

  virtual void Update(bool requestRedraw);
  // They make each shot of the cube one element of the rewind history.
  virtual void OnTransitionStarted();
  virtual void OnTransitionEnded();
  // Acts on a click; true when that began a move.
  bool StartTransition();
  // Makes the shot that has just begun one of the cube's.
  void ObserveTransition();

 private:
  struct Directions {
    Vector3 view, up;
  };
  // The cube's corner of the viewport, and the signs that lead inwards from it.
  struct Anchor {
    Vector2 origin, direction;
  };
  struct CompassDrag {
    bool reverseX = false, reverseY = false;
    int x = 0, y = 0;  // the way so far
  };
  struct Tooltips {
    std::u16string home, lock, cube, compass, menu, none;
  };

  // Gyrobox.cpp
  bool IsInteractive() const;
  bool IsLocked() const;
  Directions QueryDirections() const;
  bool UpdateSelection(const Directions& directions);
  bool UpdateState(const Vector3& view);
  void ClearHover();
  void SetCreated(bool created);

  // GyroboxLayout.cpp
  Anchor GetAnchor() const;
  Vector2 FromCorner(const GyroboxParameters::Place& place) const;
  void SetLocation();
  void SetSize();
  void UpdateOpacity();
  bool ShowsDefaultUCSToo() const;
  void UpdateUCSMenuLabel(bool requestUpdate);
  void DestroyUCSMenuLabel();
  Box2 GetUCSMenuBounds(const DynamicIcon2D& label) const;

  // GyroboxParts.cpp
  void FindClosestPart(const Vector3& view);
  bool AreArrowsShown(const Vector3& view) const;
  bool HasArrow(int part, const Vector3& view) const;
  void AddArrow(Quads& quads, int part, const Vector3& view, bool pick) const;
  void AddCubePart(Quads& quads, int part, const Vector3& view, bool pick) const;
  void AddCompassPart(Quads& quads, int part) const;
  void AddOverlayPart(Quads& quads, int button, const Vector3& view, bool pick) const;

  // GyroboxMoves.cpp
  ViewAlignShotParameters AlignmentTo(int part) const;
  void CalculateDirectionOfRotation();
  void BeginDrag(int x, int y);
  void MoveDrag(int x, int y);
  void EndDrag();

  // GyroboxDraw.cpp
  void DrawGeometry(const Directions& directions);
  void DrawParts(const Vector3& view, int hovered, int closest);
  void DrawGround();
  void DrawCompassLetters();
  void DrawOutlines(const Vector3& view, int hovered, int closest);
  void DrawOverlay(const Directions& directions);

  GyroboxParameters m_parameters;
  CameraOperations* m_orbitor = nullptr;
  Renderer* m_renderer = nullptr;
  RewindHistory* m_rewindHistory = nullptr;
  ObserverSet<GyroboxObserver> m_observers;
  GyroboxTransitionShotObserver m_transitionObserver{this};
  bool m_created = false;
  bool m_inTransition = false;

  int m_cubeSize = 0, m_viewportWidth = 0, m_viewportHeight = 0;
  int m_lastLocation = -1;  // as the observers know it

  int m_mouseX = 0, m_mouseY = 0;  // y runs down
  int m_pressX = 0, m_pressY = 0, m_lastX = 0, m_lastY = 0;
  bool m_mouseInRegion = false, m_menuOpen = false;
  bool m_mousePressed = false, m_pressOnCube = false, m_dragActive = false;
  CompassDrag m_compassDrag;

  // The highlighted part and the active button follow the pointer, except while a shot plays.
  int m_hoveredPart = -1, m_highlightedPart = -1;
  int m_overlayPartUnderMouse = -1, m_activeOverlayPart = -1, m_pressedOverlayPart = -1;
  std::array<bool, 6> m_faceArrowFlags{};  // the faces that had an arrow at the last pick
  int m_closestPart = -1;
  float m_closestCosine = -1;
  float m_activation = 0;  // how near the pointer is, 0 to 1
  float m_opacity = 1;

  DynamicIcon2D *m_ucsLabel = nullptr, *m_ucsLabelHighlighted = nullptr;
  bool m_labelHasCompassSize = false;
  std::u16string m_activeUCS, m_defaultUCS;
  Tooltips m_tooltips;
};

}  // namespace Orbitor
