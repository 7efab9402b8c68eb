#include "viewing/viewer/ShaderGlobals.h"

#include <cmath>

#include "qvr/Constants.h"
#include "qvr/Globals.h"
#include "scene/appearance/MaterialCatalog.h"
#include "viewing/camera/Camera.h"

namespace krViewing {
namespace {

krQVR::ValueRef global(const krQVR::UString* name) {
  return krQVR::Globals::instance().getGlobalParameters()->getNativeParameterByName(name->String());
}

}  // namespace

ShaderGlobals::ShaderGlobals()
    : m_gridOffset(global(krQVR::kSelectionGridOffset)),
      m_gridScale(global(krQVR::kSelectionGridScale)),
      m_backplateTransform(global(krQVR::kBackplateTransform)),
      m_windowSize(global(krQVR::kCameraWindowSize)),
      m_groundMode(global(krQVR::kGroundShadowMode)) {}

void ShaderGlobals::setTime(double seconds) {
  const double cells = seconds * krScene::MaterialCatalog::instance().getSelectionGridVelocity();
  m_gridOffset->setValueAsDouble(0, cells - std::floor(cells));
}

void ShaderGlobals::setCamera(const Camera& camera, double windowAspect) {
  m_backplateTransform->setValueAsProjMatrix(camera.getViewMatrix());
  m_windowSize->setValueAsDouble(0, camera.getWindowHeight() * windowAspect);
  m_windowSize->setValueAsDouble(1, camera.getWindowHeight());
}

void ShaderGlobals::setDistanceOfInterest(double distance) {
  constexpr double kScaleAtUnitDistance = 25;
  constexpr double kLeastDistance = 0.0001;  // the point may be the eye itself
  m_gridScale->setValueAsDouble(0, kScaleAtUnitDistance / (distance + kLeastDistance));
}

void ShaderGlobals::setGroundMode(GroundMode mode) { m_groundMode->setValueAsDouble(0, mode); }

}  // namespace krViewing
