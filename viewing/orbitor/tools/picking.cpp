/*
 * Casts a ray from a viewport position into the scene and tells where it meets the model.
 */
#include "viewing/orbitor/tools/picking.h"

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/hud/Renderer.h"

namespace Orbitor {

ScenePick pickScene(CameraOperations& orbitor, Renderer& renderer, int x, int y, PickRay ray) {
  ScenePick pick;
  if (ray == PickRay::OfHost) {
    const Vector2 size = orbitor.GetApplicationParameters().GetViewportSize();
    orbitor.CalculateScreenRay(x, y, int(size.x), int(size.y), pick.origin, pick.direction);
  } else {
    orbitor.GetViewportRay(x, y, pick.origin, pick.direction);
  }
  pick.onModel =
      renderer.QueryMouseRaySceneIntersection(x, y, pick.origin, pick.direction, pick.point);
  // The direction isn't normalized first, since its length is what takes the point to the plane of
  // the target.
  if (!pick.onModel) pick.point = pick.origin + pick.direction;
  return pick;
}

}  // namespace Orbitor
