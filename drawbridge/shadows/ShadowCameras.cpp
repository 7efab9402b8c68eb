// The cameras that look from a light at its casters, as narrowly as they can: the narrower, the
// more texels of the map a shadow gets.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "drawbridge/shadows/NativeShadowCaster.h"
#include "qvr/Convert.h"
#include "qvr/Parameters.h"

namespace krDrawBridge {
namespace {

using krScene::Light;
using QVR::Utilities::ShadowHelper;
using QVR::Utilities::ViewHelper;

constexpr float kWidestView = 3;  // radians; a projection can't span half a turn
constexpr float kViewMargin = 1.05f;
constexpr float kLeastScale = 0.25f;  // of the casters' picture, however soft the shadow is
constexpr float kDepthMargin = 0.01f;
// Where the map of a spot light begins, as a share of the casters' size: nearer to the lamp, it
// would have too few depths left for what is far.
constexpr double kLeastDistance = 1.0 / 200;

template <class Triple>
vec3<float> toFloats(const Triple& v) {
  return {float(v.x), float(v.y), float(v.z)};
}

SBox3 toBox(const krLinear::Range3d& range) {
  SBox3 box;
  krQVR::Assign(range, box);
  box.ValidateSphere();
  return box;
}

float distance(const vec3<float>& a, const vec3<float>& b) { return length(a - b); }

bool hasPosition(const Light& light) {
  return light.getLightType() == Light::kPointLight || light.getLightType() == Light::kSpotLight;
}

mat4<float> viewFrom(const vec3<float>& eye, const krLinear::Vector& direction) {
  const vec3<float> d = normalize(toFloats(direction));
  const vec3<float> r = normalize(cross(d, toFloats(direction.orthogonalVector())));
  const vec3<float> u = cross(r, d);
  // clang-format off
  return {{r.x, u.x, d.x, 0,
           r.y, u.y, d.y, 0,
           r.z, u.z, d.z, 0,
           -dot(r, eye), -dot(u, eye), -dot(d, eye), 1}};
  // clang-format on
}

const mat4<float>& viewOf(const IRenderCamera& camera) {
  return camera.ViewMatrix()->mMatrix.mMatrix;
}

const mat4<float>& projectionOf(const IRenderCamera& camera) {
  return camera.ProjMatrix()->mMatrix.mMatrix;
}

SharedMatrix* share(const mat4<float>& matrix) { return new SharedMatrix(ADevMatrix(matrix)); }

// Beyond a spot's cone there is no light to take.
void endAtCone(ARenderCamera& camera, const Light& light) {
  const float angle = krQVR::groupValueOr(light.attributes(), u"coneAngle", 60.0f);
  if (!(angle > 0 && angle < 90)) return;
  const float slope = std::tan(angle * std::numbers::pi_v<float> / 180);
  mat4<float> projection = projectionOf(camera);
  for (const int axis : {0, 1}) {
    float &scale = projection.m[5 * axis], &shift = projection.m[8 + axis];
    const float lower = std::max((-1 - shift) / scale, -slope);
    const float upper = std::min((1 - shift) / scale, slope);
    if (!(lower < upper)) return;  // no caster is lit
    scale = 2 / (upper - lower);
    shift = -(upper + lower) / (upper - lower);
  }
  camera.ProjMatrix(share(projection));
}

// Leaves a border free about the picture, given as a share of its width, and some depth behind it:
// a ground that faces the light would else lie on the far plane itself.
void addBorder(ARenderCamera& camera, float border) {
  mat4<float> shrink;
  shrink.m[0] = shrink.m[5] = std::max(1 - 2 * border, kLeastScale);
  shrink.m[10] = 1 - kDepthMargin;
  camera.ProjMatrix(share(projectionOf(camera) * shrink));
}

}  // namespace

void NativeShadowCaster::setSceneCamera(IRenderCamera* camera) {
  if (!camera) return;
  if (m_sceneCamera && viewOf(*camera) == viewOf(*m_sceneCamera) &&
      projectionOf(*camera) == projectionOf(*m_sceneCamera))
    return;
  m_sceneCamera = new ARenderCamera(share(viewOf(*camera)), share(projectionOf(*camera)));
  setDirty(kDirtyRefresh, true);
}

bool NativeShadowCaster::updateLightCamera() {
  const kr::Reference<Light> light = findLight();
  if (!light) return false;
  if (!m_lightView || isDirty(kDirtyLight) || (hasPosition(*light) && isDirty(kDirtyCasters)))
    if (!updateLightView(*light)) return false;

  const bool moved = isAnyDirty({kDirtyLight, kDirtyCasters, kDirtyReceivers, kDirtyShadowType});
  const bool settingsChanged = isDirty(kDirtyShadowParameters);
  if (isInELGS_Mode()) {
    if (moved || settingsChanged) updateELGS_LightCameraMatrices();  // softer is wider
    if (settingsChanged) m_receiversOutdated = true;
  } else if (getShadowType() == kShadowTypeCascaded) {
    if (moved || isDirty(kDirtyRefresh)) fitCascades();
  } else if (getShadowType() == kShadowTypePCF || getShadowType() == kShadowTypeExpVariance) {
    if (moved || settingsChanged) fitLightCamera(*light);
  }
  return true;
}

// No single map shows casters that lie all around a point light. The direction of a directional
// light points towards it, that of a spot light away from it.
bool NativeShadowCaster::updateLightView(const Light& light) {
  const krLinear::Point position = light.getLightPosition();
  krLinear::Vector direction = light.getLightDirection();
  if (light.getLightType() == Light::kDirectionalLight) direction = -direction;
  if (light.getLightType() == Light::kPointLight) {
    if (m_casterBounds.contains(position, krLinear::epsilonTol)) return false;
    direction = m_casterBounds.mid() - position;
  }
  m_lightView = new ARenderCamera(share(viewFrom(toFloats(position), direction)), nullptr);
  return true;
}

void NativeShadowCaster::fitLightCamera(const Light& light) {
  m_lightCamera = new ARenderCamera(*m_lightView);
  SBox3 casters = toBox(m_casterBounds), receivers = toBox(m_receiverBounds);
  casters.TransformAndRebox(viewOf(*m_lightView));
  receivers.TransformAndRebox(viewOf(*m_lightView));
  if (light.getLightType() == Light::kSpotLight) {  // which may hang in the midst of them
    const double least = kLeastDistance * (m_casterBounds.max - m_casterBounds.min).length();
    casters.mMin[2] = std::max(casters.mMin[2], least);
    casters.mMax[2] = std::max(casters.mMax[2], 2 * least);
  }
  ViewHelper::FitToBox(*m_lightCamera, casters, false, hasPosition(light));
  if (light.getLightType() == Light::kSpotLight) endAtCone(*m_lightCamera, light);

  // What lies before all casters has no shadow, and would only cost precision.
  SBox3 depths = casters;
  depths.mMax[2] = std::max(casters.mMax[2], receivers.mMax[2]);
  ViewHelper::FitNearFarToBox(*m_lightCamera, depths, false);

  // The border is for the blur to spread into, and for the fade of shadows at the edges of the map.
  addBorder(*m_lightCamera, getShadowSoftBorder() + 2.0f * getShadowSoftness() / getMapSize());
  m_viewProjection = viewOf(*m_lightCamera) * projectionOf(*m_lightCamera);
  m_lightsOutdated = true;
}

void NativeShadowCaster::fitCascades() {
  if (!m_cascades) m_cascades = std::make_unique<CameraList>(kCascades);
  if (!m_sceneCamera) return;
  if (!ShadowHelper::FitLight(*m_lightView, *m_sceneCamera, toBox(m_casterBounds),
                              toBox(m_receiverBounds), *m_cascades, m_splits.data(), {0, 0}))
    return;
  // The outermost texels of each quarter aren't read, and at the edges of the last shadows fade.
  for (int i = 0; i < kCascades; ++i)
    addBorder(*(*m_cascades)[i],
              4.0f / getMapSize() + (i + 1 < kCascades ? 0 : getShadowSoftBorder()));
}

// The cone about the casters' sphere, widened by a tenth of the light's radius for each unit of
// depth behind their centre, where the penumbra spreads.
void NativeShadowCaster::computeELGS_FovNearFar(float& fov, float& near, float& far,
                                                vec3<float>& eye) const {
  const kr::Reference<Light> light = findLight();
  const SBox3 casters = toBox(m_casterBounds), receivers = toBox(m_receiverBounds);
  const vec3<float> centre = toFloats(casters.Center());
  const float radius = float(casters.mRadius);
  eye = toFloats(light->getLightPosition());
  if (distance(centre, eye) < 2 * radius)
    eye = centre + toFloats(light->getLightDirection()) * (2 * radius);
  const float toCentre = std::max(distance(centre, eye), 2 * radius);

  near = toCentre - radius;  // at least another radius
  far = distance(toFloats(receivers.Center()), eye) + float(receivers.mRadius);
  if (far <= near) far = near * 1.01f;
  const float halfWidth =
      std::tan(std::asin(radius / toCentre)) * far + (far - toCentre) * getLightRadius() / 10;
  fov = std::min(2 * kViewMargin * std::atan2(halfWidth, far), kWidestView);
}

void NativeShadowCaster::updateELGS_LightCameraMatrices() {
  float fov, near, far;
  vec3<float> eye;
  computeELGS_FovNearFar(fov, near, far, eye);
  const vec3<float> centre = toFloats(m_casterBounds.mid()), direction = normalize(centre - eye);
  const vec3<float> up = std::abs(direction.y) > 0.9f ? vec3<float>{1, 0, 0} : vec3<float>{0, 1, 0};
  m_lightCamera = new ARenderCamera(
      new SharedMatrix(ADevMatrix::ComputeViewMatrix(eye, direction, up)),
      new SharedMatrix(ADevMatrix::ComputeFOVProjection(fov, 1, near, far, true)));
  m_lightCamera->TargetDistance(distance(centre, eye));
  m_viewProjection = viewOf(*m_lightCamera) * projectionOf(*m_lightCamera);
  m_lightsOutdated = true;
}

float NativeShadowCaster::castersDistanceToLight() {
  if (m_casterBounds.isUnbounded()) return 0;
  const vec3<float> centre = toFloats(m_casterBounds.mid());
  if (isInELGS_Mode() && m_lightCamera) return distance(m_lightCamera->Position(), centre);
  const kr::Reference<Light> light = findLight();
  return light ? distance(toFloats(light->getLightPosition()), centre) : 0;
}

}  // namespace krDrawBridge
