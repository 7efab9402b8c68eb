// ShadowHelper of QVR/Scene.h.
#include <algorithm>
#include <cmath>

#include "QVR/Scene.h"

namespace QVR::Utilities {

using namespace Devices;

ATarget* ShadowHelper::CreateShadowMap(AVirtualDevice* device, int kind, int, int size) {
  if (!device) return nullptr;
  return device->Caches()->Targets()->AcquireTarget(
      size, size, kind == 2 ? kFormatRGBA32F : kFormatR32F, kMultiSampleNone, 0, 1, false, 0, false,
      false, false);
}

bool ShadowHelper::FitLight(const IRenderCamera& lightView, const IRenderCamera& sceneCamera,
                            const SBox3& casters, const SBox3& receivers, CameraList& cameras,
                            float* splits, const vec2<float>&) {
  SBox3 seen = receivers;
  seen.TransformAndRebox(*sceneCamera.ViewMatrix());
  const double near = std::max({seen.mMin[2], double(sceneCamera.NearClip()), 1e-3 * seen.mMax[2]});
  const double far = std::min(seen.mMax[2], double(sceneCamera.FarClip()));
  if (casters.IsEmpty() || receivers.IsEmpty() || !splits || !(far > near)) return false;
  // The splits lie half-way between equal steps and equal ratios.
  const int count = cameras.Count();
  for (int i = 0; i <= count; ++i) {
    const double part = double(i) / count;
    const double equal = near + (far - near) * part;
    splits[i] = float(near > 0 ? (equal + near * std::pow(far / near, part)) / 2 : equal);
  }

  SBox3 casting = casters, receiving = receivers;
  casting.TransformAndRebox(*lightView.ViewMatrix());
  receiving.TransformAndRebox(*lightView.ViewMatrix());
  const ADevMatrix& projection = sceneCamera.ProjMatrix()->mMatrix;
  const mat4<float> toLight = inverse(projection.mMatrix) *
                              sceneCamera.WorldMatrix()->mMatrix.mMatrix *
                              lightView.ViewMatrix()->mMatrix.mMatrix;
  for (int i = 0; i < count; ++i) {
    SBox3 part;
    for (int corner = 0; corner < 8; ++corner) {
      const float distance = splits[i + (corner & 1)];
      const vec4<float> clip = vec4<float>{0, 0, distance, 1} * projection.mMatrix;
      const float x = corner & 2 ? 1 : -1.0f, y = corner & 4 ? 1 : -1.0f;
      const vec4<float> place = vec4<float>{x * clip.w, y * clip.w, clip.z, clip.w} * toLight;
      part.IncludePoint(place.x / place.w, place.y / place.w, place.z / place.w);
    }
    for (int axis = 0; axis < 3; ++axis) {
      part.mMin[axis] = std::max(part.mMin[axis], receiving.mMin[axis]);
      part.mMax[axis] = std::min(part.mMax[axis], receiving.mMax[axis]);
      if (!(part.mMin[axis] < part.mMax[axis])) {  // it holds no receiver: any small part will do
        part.mMin[axis] = receiving.mMin[axis];
        part.mMax[axis] = receiving.mMin[axis] + 1e-4;
      }
    }
    part.mMin[2] = std::min(part.mMin[2], casting.mMin[2]);
    cameras[i]->ViewMatrix(new SharedMatrix(lightView.ViewMatrix()->mMatrix));
    ViewHelper::FitToBox(*cameras[i], part, false);
  }
  return true;
}

}  // namespace QVR::Utilities
