// The share of CameraOperations that relates the view to the scene: directions, bounds, fitting.
#include <algorithm>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/fitting.h"
#include "viewing/orbitor/camera/lens.h"

namespace Orbitor {
namespace {

constexpr double kFitSeconds = 0.5;
// A perspective view is measured at this depth; an aspect-ratio adjuster gets to see that window.
constexpr double kWindowDepth = 0.001;

}  // namespace

Vector3 CameraOperations::GetWorldUpDirection() {
  const ApplicationParameters& p = m_applicationParameters;
  return p.UsePrimaryDirections ? p.WorldUpDirection : p.AlternateUpDirection;
}

Vector3 CameraOperations::GetWorldFrontDirection() {
  const ApplicationParameters& p = m_applicationParameters;
  return p.UsePrimaryDirections ? p.WorldFrontDirection : p.AlternateFrontDirection;
}

// One viewport fills the window, so the column doesn't matter. Centre and half size are the same
// vector, which puts the lower corner at 0: for 800 x 600 both are (400, 300).
Box2 CameraOperations::GetViewportAt(int) const {
  const Vector2 half = GetApplicationParameters().GetViewportSize() * 0.5;
  return {half, half};
}

WorldFrame CameraOperations::GetOrbitFrame() {
  const ApplicationParameters& p = m_applicationParameters;
  return p.DoCustomOrbit ? WorldFrame(p.CustomOrbitFront, p.CustomOrbitUp) : GetWorldFrame();
}

// The dot product of unit vectors is the cosine of their angle, and its absolute value lets both
// ends of an axis count. With a tolerance of 0.01, a view 5 degrees off an axis passes (0.996) and
// one 10 degrees off doesn't (0.985). The primary directions are used even while the alternate
// pair is in force.
bool CameraOperations::IsInOrthoRange(const Vector3& direction, double tolerance) const {
  const WorldFrame world(m_applicationParameters.WorldFrontDirection,
                         m_applicationParameters.WorldUpDirection);
  const Vector3 unit = direction.Normalized();
  return std::max({std::abs(unit.Dot(world.up)), std::abs(unit.Dot(world.front)),
                   std::abs(unit.Dot(world.side))}) >= 1 - tolerance;
}

void CameraOperations::CalculateScreenRay(int x, int y, int width, int height, Vector3& origin,
                                          Vector3& direction) {
  // The pixel is moved into the picture of the whole wall. On the second of two columns, each 800
  // wide, x 10 becomes 810 of 1600. Rows count from the bottom, as y does.
  const auto [columns, rows, column, row] = m_applicationParameters.DisplayWall;
  GetScreenRay(column * width + x, row * height + y, columns * width, rows * height, QueryHost(),
               origin, direction);
}

void CameraOperations::GetViewportRay(int x, int y, Vector3& origin, Vector3& direction) {
  const Box2 viewport = GetViewportAt(x);
  const Vector2 corner = viewport.Min(), size = viewport.halfSize * 2;
  // The ray wants pixels counted from the viewport's own corner. RefreshCamera also replaces the
  // working camera with the host's.
  GetScreenRay(x - int(corner.x), y - int(corner.y), int(size.x), int(size.y), RefreshCamera(),
               origin, direction);
}

bool CameraOperations::IsSceneOutsideView(const CameraParameters& camera) {
  // The host may work out its bounds only on demand, so this has to come before they are read.
  RecalculateGlobalBounds();
  const ApplicationParameters& p = m_applicationParameters;
  const Vector3 center = ViewFrame(camera).ToLocal(p.GlobalCenter - camera.position);
  // How far the centre lies outside the plane of the eye, and outside the planes of the edges.
  double outside = -center.z;
  if (camera.IsOrthographic()) {
    outside = std::max({outside, std::abs(center.x) - camera.orthoWidth / 2,
                        std::abs(center.y) - camera.orthoHeight / 2});
  } else {
    const Vector2 half = viewHalfExtents(camera, kWindowDepth, p.GetViewportSize());
    // Signed distance from the centre to the slanted plane through the eye and an edge of the
    // window; the absolute value lets one plane stand for two opposite edges. With a half extent
    // of 0.001, a centre 11.4 aside at depth 10 gives (0.0114 - 0.01) / 0.001414, about 0.99.
    for (int axis : {0, 1})
      outside = std::max(outside, (std::abs(center[axis]) * kWindowDepth - center.z * half[axis]) /
                                      std::hypot(kWindowDepth, half[axis]));
  }
  // The sphere is wholly outside once its centre is farther than the radius beyond one of the
  // planes. A negative radius counts as a point.
  return outside > std::max(p.GlobalBoundingRadius, 0.0);
}

bool CameraOperations::ConstrainPivotToViewport() {
  CameraParameters camera = RefreshCamera();
  const ViewFrame frame(camera);
  const Vector3 pivot = frame.ToLocal(camera.ToPivot());
  const Vector2 half = viewHalfExtents(camera, pivot.z, m_applicationParameters.GetViewportSize());
  // The depth is tested too, since a pivot behind the eye can't be seen however near the axis it
  // is.
  if (pivot.z > 0 && std::abs(pivot.x) <= half.x && std::abs(pivot.y) <= half.y) return false;

  // Keeps the pivot's depth but takes it without its sign, so that a pivot behind the eye comes to
  // lie in front.
  camera.pivot = camera.position + frame.forward * std::abs(pivot.z);
  RecalculateSceneBounds();
  const Vector3& center = m_applicationParameters.SceneCenter;
  const double centerDepth = (center - camera.position).Dot(frame.forward);
  // The target goes on the axis as well, at the scene centre's distance from the eye if the centre
  // is nearer than the pivot, else from the pivot. With the eye at z 10, looking down z, and the
  // pivot at 6, a centre at 0 puts the target at 6 - 6 = 0; a centre at 8 puts it at 10 - 2 = 8.
  const bool centerBeforePivot = centerDepth > 0 && centerDepth < std::abs(pivot.z);
  const Vector3 from = centerBeforePivot ? camera.position : camera.pivot;
  camera.target = from + frame.forward * (center - from).Length();
  return PlaceCamera(camera);
}

bool CameraOperations::AlignToSceneUpDirection(double seconds) {
  // Only this copy is turned; the view itself moves with the shot, which isn't begun when the
  // alignment fails.
  CameraParameters camera = QueryHost();
  return AlignCameraToUpDirection(camera, m_applicationParameters.WorldUpDirection) &&
         BeginShot(TransitionShotParameters{camera, 1, seconds});
}

bool CameraOperations::AutoSwitchToPerspectiveProjection() {
  CameraParameters camera = RefreshCamera();
  // A perspective marked inShot is not taken as settled. It goes on to the switch below, where the
  // mark is cleared, so that the next call can return here.
  if (camera.projection == CameraParameters::Perspective && !camera.inShot) return true;
  if (!m_applicationParameters.AutoSwitchProjection) return false;
  if (!camera.IsOrthographic() && !camera.inShot) return false;
  // The blend starts at the orthographic end, a hair below 1, and the frames that follow bring it
  // down to 0.
  if (m_applicationParameters.UseProjectionTransitions) camera.projectionBlend = 1 - kEpsilon;
  camera.projection = CameraParameters::Perspective;
  camera.inShot = false;
  return PlaceCamera(camera);
}

bool CameraOperations::FitsAsOrthographic(const CameraParameters& camera,
                                          const Vector3& viewDirection) const {
  // During a shot the direction decides instead of the projection field: a view along a world axis
  // is fitted as orthographic, any other as perspective.
  return camera.inShot ? IsInOrthoRange(viewDirection, kOrthoRangeTolerance)
                       : camera.projection != CameraParameters::Perspective;
}

bool CameraOperations::FitBoundingSphereToView(const Vector3& center, double radius,
                                               Vector3 viewDirection, Vector3& up,
                                               CameraParameters& camera) const {
  // Written as a negation so that a NaN radius is refused as well. Here `up` is only read, while
  // the box version below changes it.
  if (!(radius > 0)) return false;
  fitSphere(camera, ViewFrame(viewDirection, upSquareTo(viewDirection, up)),
            FitsAsOrthographic(camera, viewDirection), center, radius);
  return true;
}

bool CameraOperations::FitBoundingBoxToView(const Vector3& pivot, Box3 box, Vector3 viewDirection,
                                            Vector3& up, CameraParameters& camera) const {
  if (box.IsEmpty()) return false;
  box.SetCenter(pivot);
  // The transition below passes the camera's own up as `up`, so both names may mean one vector.
  // The square up is stored before fitBox, which builds its frame from it.
  camera.up = up = upSquareTo(viewDirection, up);
  fitBox(camera, ViewFrame(viewDirection, up), FitsAsOrthographic(camera, viewDirection), box);
  return true;
}

bool CameraOperations::TransitionCameraToFitBoundingSphere(const Vector3& center, double radius) {
  // The settled camera carries no inShot mark, so the fit goes by the projection that the host
  // shows. With nothing to fit, the goal stays the present view and the shot begins all the same;
  // the result tells only about the shot.
  CameraParameters goal = QuerySettledCamera();
  FitBoundingSphereToView(center, radius, goal.ToTarget(), goal.up, goal);
  return BeginShot(TransitionShotParameters{goal, 1, kFitSeconds});
}

bool CameraOperations::TransitionCameraToFitBoundingBox(const Vector3& pivot, const Box3& box) {
  CameraParameters goal = QuerySettledCamera();
  FitBoundingBoxToView(pivot, box, goal.ToTarget(), goal.up, goal);
  return BeginShot(TransitionShotParameters{goal, 1, kFitSeconds});
}

bool CameraOperations::FitAllToView() {
  RecalculateGlobalBounds();
  const ApplicationParameters& p = m_applicationParameters;
  return p.GlobalBoundGeometry == ApplicationParameters::Sphere
             ? TransitionCameraToFitBoundingSphere(p.GlobalCenter, p.GlobalBoundingRadius)
             : TransitionCameraToFitBoundingBox(p.GlobalCenter, p.GlobalBoundingBox);
}

bool CameraOperations::FitSelectionToView() {
  // Without a selection this falls back to the UCS or global bounds, so the call then fits those.
  RecalculateSceneBounds();
  const ApplicationParameters& p = m_applicationParameters;
  return p.GlobalBoundGeometry == ApplicationParameters::Sphere
             ? TransitionCameraToFitBoundingSphere(p.SceneCenter, p.SceneBoundingRadius)
             : TransitionCameraToFitBoundingBox(p.SceneCenter, p.SceneBoundingBox);
}

// The global bounds are recalculated only when they are needed, and read after that, since the
// host may change them in the call.
double CameraOperations::RadiusOrGlobal(double radius) {
  if (radius > 0) return radius;
  RecalculateGlobalBounds();
  return m_applicationParameters.GlobalBoundingRadius;
}

Box3 CameraOperations::BoxOrGlobal(const Box3& box) {
  if (!box.IsEmpty()) return box;
  RecalculateGlobalBounds();
  return m_applicationParameters.GlobalBoundingBox;
}

// The centre is taken as given even if the radius isn't: a radius of 0 around (1, 1, 1) gives the
// global radius around that point. Sphere and box share SceneCenter, so the later setter decides
// it.
void CameraOperations::SetSceneBoundingSphere(double radius, const Vector3& center) {
  m_applicationParameters.SceneBoundingRadius = RadiusOrGlobal(radius);
  m_applicationParameters.SceneCenter = center;
}

void CameraOperations::SetSceneBoundingBox(Box3 box, const Vector3& center) {
  m_applicationParameters.SceneBoundingBox = BoxOrGlobal(box);
  m_applicationParameters.SceneCenter = center;
}

void CameraOperations::SetUCSBoundingSphere(double radius, const Vector3& center) {
  m_applicationParameters.UCSBoundingRadius = RadiusOrGlobal(radius);
  m_applicationParameters.UCSCenter = center;
}

void CameraOperations::SetUCSBoundingBox(Box3 box, const Vector3& center) {
  m_applicationParameters.UCSBoundingBox = BoxOrGlobal(box);
  m_applicationParameters.UCSCenter = center;
}

void CameraOperations::ResetSceneBoundingSphere() {
  ApplicationParameters& p = m_applicationParameters;
  // Radius and centre hang on the same test, so they come from the same bounds. The radius goes
  // first because it may have the global bounds recalculated, and GlobalCenter is read after it.
  p.SceneBoundingRadius = RadiusOrGlobal(p.UCSBoundingRadius);
  p.SceneCenter = p.UCSBoundingRadius > 0 ? p.UCSCenter : p.GlobalCenter;
}

void CameraOperations::ResetSceneBoundingBox() {
  ApplicationParameters& p = m_applicationParameters;
  p.SceneBoundingBox = BoxOrGlobal(p.UCSBoundingBox);
  p.SceneCenter = p.UCSBoundingBox.IsEmpty() ? p.GlobalCenter : p.UCSCenter;
}

// The UCS gets a copy of the global bounds, which doesn't follow later changes to them.
void CameraOperations::ResetUCSBoundingSphere() {
  RecalculateGlobalBounds();
  ApplicationParameters& p = m_applicationParameters;
  p.UCSBoundingRadius = p.GlobalBoundingRadius;
  p.UCSCenter = p.GlobalCenter;
}

void CameraOperations::ResetUCSBoundingBox() {
  RecalculateGlobalBounds();
  ApplicationParameters& p = m_applicationParameters;
  p.UCSBoundingBox = p.GlobalBoundingBox;
  p.UCSCenter = p.GlobalCenter;
}

void CameraOperations::RecalculateSceneBounds() {
  ApplicationParameters& p = m_applicationParameters;
  // The lock keeps the last scene bounds as they are, even after the selection has been reset.
  if (p.LockToSelection) return;
  RecalculateSelectionBounds();
  // The setters put in the global bounds for a shape that the selection lacks. After
  // SetGeometrySelection alone, for example, the radius is the selection's and an empty box
  // becomes the global one.
  if (IsGeometrySelected()) {
    SetSceneBoundingSphere(p.SelectionBoundingRadius, p.SelectionCenter);
    SetSceneBoundingBox(p.SelectionBoundingBox, p.SelectionCenter);
  } else if (!p.UsePrimaryDirections) {
    p.SceneBoundingRadius = p.UCSBoundingRadius;
    p.SceneBoundingBox = p.UCSBoundingBox;
    p.SceneCenter = p.UCSCenter;
  } else {
    RecalculateGlobalBounds();
    p.SceneBoundingRadius = p.GlobalBoundingRadius;
    p.SceneBoundingBox = p.GlobalBoundingBox;
    p.SceneCenter = p.GlobalCenter;
  }
}

// Only the selection is recorded here; the scene bounds follow with the next
// RecalculateSceneBounds.
void CameraOperations::SetGeometrySelection(double radius, const Vector3& center) {
  ApplicationParameters& p = m_applicationParameters;
  m_geometrySelected = true;
  p.SelectionBoundingRadius = radius > 0 ? radius : p.GlobalBoundingRadius;
  p.SelectionCenter = center;
  if (p.ToolSelectionSensitivity) PlacePivot(center);
}

void CameraOperations::SetBoundingBoxSelection(Box3 box, const Vector3& center) {
  ApplicationParameters& p = m_applicationParameters;
  m_geometrySelected = true;
  p.SelectionBoundingBox = box.IsEmpty() ? p.GlobalBoundingBox : box;
  // Moves the stored copy, so the global box keeps its place when it has been used as the
  // substitute. Unlike the sphere version, this leaves the pivot alone.
  p.SelectionBoundingBox.SetCenter(center);
  p.SelectionCenter = center;
}

// Clears the shape that GlobalBoundGeometry names and leaves the other; the flag is what ends the
// selection for RecalculateSceneBounds.
void CameraOperations::ResetGeometrySelection() {
  ApplicationParameters& p = m_applicationParameters;
  m_geometrySelected = false;
  if (p.GlobalBoundGeometry == ApplicationParameters::Sphere) {
    p.SelectionBoundingRadius = 0;
    p.SelectionCenter = Vector3::Zero;
  } else {
    p.SelectionBoundingBox = Box3::Empty();
  }
}

}  // namespace Orbitor
