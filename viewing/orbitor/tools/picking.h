#pragma once

#include "viewing/orbitor/values/Vector3.h"

namespace Orbitor {

class CameraOperations;
class Renderer;

// The host's ray (CalculateScreenRay) knows of split views and walls of displays.
enum class PickRay { OfViewport, OfHost };

struct ScenePick {
  Vector3 origin, direction;
  bool onModel = false;
  Vector3 point;  // off the model, the one in the plane of the target
};

// What lies under a viewport position, y counted from the bottom.
ScenePick pickScene(CameraOperations& orbitor, Renderer& renderer, int x, int y,
                    PickRay ray = PickRay::OfViewport);

}  // namespace Orbitor
