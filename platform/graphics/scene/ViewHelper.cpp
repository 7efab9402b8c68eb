// ViewHelper of QVR/Scene.h.
#include "QVR/Scene.h"

namespace QVR::Utilities {

using namespace Devices;

// The widest view reaches 76 degrees to each side of its middle. A box that reaches behind the
// origin would need half the sphere, and leave no texels for what lies before it.
constexpr double kWidestSlope = 4;

// Gives the camera a parallel view of the box, or one from the origin, for which the sides of the
// box that lie nearest count.
bool ViewHelper::FitToBox(ARenderCamera& camera, const SBox3& box, bool, bool perspective) {
  if (box.IsEmpty()) return false;
  const AutoPtr<SharedMatrix> projection(new SharedMatrix);
  const double far = box.mMax[2],
               near = perspective ? std::max(box.mMin[2], 0.001 * far) : box.mMin[2];
  if (perspective && !(far > 0)) return false;
  double lower[2], upper[2];
  for (int i = 0; i < 2; ++i) {
    lower[i] = perspective ? std::min(box.mMin[i] / near, box.mMin[i] / far) : box.mMin[i];
    upper[i] = perspective ? std::max(box.mMax[i] / near, box.mMax[i] / far) : box.mMax[i];
    if (perspective)
      for (double* side : {&lower[i], &upper[i]})
        *side = std::clamp(*side, -kWidestSlope, kWidestSlope);
    if (!(upper[i] > lower[i])) lower[i] -= 1e-4, upper[i] += 1e-4;
  }
  const auto scale = [&](int i) { return float(2 / (upper[i] - lower[i])); };
  const auto shift = [&](int i) { return float(-(upper[i] + lower[i]) / (upper[i] - lower[i])); };
  projection->M11(scale(0));
  projection->M22(scale(1));
  if (perspective) {
    projection->M31(shift(0));
    projection->M32(shift(1));
    projection->M34(1);
    projection->M44(0);
  } else {
    projection->M41(shift(0));
    projection->M42(shift(1));
  }
  camera.ProjMatrix(projection);
  return FitNearFarToBox(camera, box, false);
}

bool ViewHelper::FitNearFarToBox(ARenderCamera& camera, const SBox3& box, bool) {
  if (box.IsEmpty()) return false;
  const AutoPtr<SharedMatrix> projection(new SharedMatrix(camera.ProjMatrix()->mMatrix));
  double near = box.mMin[2], far = box.mMax[2];
  if (camera.IsPerspective()) near = std::max(near, 0.001 * far);
  if (!(far > near)) far = near + 1e-4;
  const double depth = (camera.IsPerspective() ? far : 1) / (far - near);
  projection->M33(float(depth));
  projection->M43(float(-near * depth));
  camera.ProjMatrix(projection);
  return true;
}

}  // namespace QVR::Utilities
