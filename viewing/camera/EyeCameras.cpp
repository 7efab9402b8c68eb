/*
 * Derives the camera of one eye or screen by changing the given camera in place, through its
 * public setters.
 */
#include "viewing/camera/EyeCameras.h"

namespace krViewing {

void moveToStereoEye(Camera& camera, bool leftEye, double eyeDistance) {
  const double shift = (leftEye ? -0.5 : 0.5) * eyeDistance;
  double x, y;
  camera.getWindowOffset(x, y);
  camera.setWindowOffset(x + shift / (camera.getFarClip() - camera.getNearClip()), y);
  camera.setPosition(camera.getPosition() + camera.getRightVector() * shift);
}

void adjust(Camera& camera, const CameraAdjustment& adjustment) {
  const auto& [region, offset, rotation, move] = adjustment;
  camera.setWindowOffset(offset.x, offset.y);
  camera.setWindowRegion(region);
  camera.pitch(rotation.x);
  camera.yaw(rotation.y);
  camera.roll(rotation.z);
  // The three moves go into one call, because setPosition() aims at the centre of interest again
  // and so turns the axes.
  camera.setPosition(camera.getPosition() + camera.getRightVector() * move.x +
                     camera.getUpVector() * move.y - camera.getDirection() * move.z);
}

}  // namespace krViewing
