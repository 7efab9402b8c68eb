#pragma once

#include "qvr/Types.h"
#include "support/parameters/ValueParameter.h"

namespace krViewing {

class Camera;

// The values that the viewer sets for all shaders. They are those of krQVR::Globals, looked up
// once. For the thread that draws.
class ShaderGlobals {
 public:
  enum GroundMode { kGroundAndShadow, kShadowOnly, kGroundOnly };

  ShaderGlobals();

  void setTime(double seconds);  // the grid on what is selected moves with it
  // A backplate spans the window, which has that ratio of width to height, also where only a part
  // of it is shown.
  void setCamera(const Camera& camera, double windowAspect);
  void setDistanceOfInterest(double distance);  // the grid keeps its size on the screen there
  void setGroundMode(GroundMode mode);

 private:
  krQVR::ValueRef m_gridOffset, m_gridScale, m_backplateTransform, m_windowSize, m_groundMode;
};

}  // namespace krViewing
