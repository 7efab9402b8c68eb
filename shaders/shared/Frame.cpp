#include "shaders/shared/Frame.h"

#include <cmath>

namespace zbq::shading {

Vec3f worldToFrame(const Frame& frame, const Vec3f& v) {
  return normalize(clamp({dot(v, frame.T), dot(v, frame.B), dot(v, frame.N)}, -1, 1));
}

void orthonormalizeFrame(Frame& frame) {
  frame.T = normalize(frame.T - frame.N * dot(frame.T, frame.N));
  const Vec3f across = normalize(cross(frame.N, frame.T));
  frame.B = dot(across, frame.B) < 0 ? -across : across;
}

Frame surfaceFrame(const Vec3f& tangent, const Vec3f& bitangent, const Mat4f& objectTransform,
                   const Vec3f& normal) {
  Frame frame{transformVector(tangent, objectTransform),
              transformVector(bitangent, objectTransform), normal};
  orthonormalizeFrame(frame);
  return frame;
}

void rotateFrame(Frame& frame, float angle) {
  if (angle == 0) return;
  const float s = std::sin(angle), c = std::cos(angle);
  frame = {c * frame.T + s * frame.B, c * frame.B - s * frame.T, frame.N};
}

void tiltFrame(Frame& frame, const Vec3f& by) {
  if (by == Vec3f()) return;
  frame.N = normalize(frame.N + frameToWorld(frame, by));
  orthonormalizeFrame(frame);
}

void bumpFromHeightMap(Frame& frame, Vec2f uv, const TextureHandle& map, const Mat3f& uvMatrix,
                       float amount, float uvScale) {
  if (!map.texture) return;
  const auto height = [&](Vec2f at) { return lookupTexture(map, at).rgb(); };
  tiltFrame(frame, heightMapSlope(uv, uvMatrix, height, uvScale), amount);
}

// A straight ramp from low to high whose corners are rounded.
float softThreshold(float x, float low, float high, float fuzz) {
  if (x < low - fuzz) return 0;
  if (x > high + fuzz) return 1;
  const float ramp = (x - low) / (high - low);
  if (x < low + fuzz) return smoothstep(low - fuzz, low + fuzz, x) * ramp;
  if (x < high - fuzz) return ramp;
  return lerp(ramp, 1, smoothstep(high - fuzz, high + fuzz, x));
}

namespace {

constexpr float kAverageNoise = 0.21607139f;

// Octaves of doubling frequency, the last one weighted by the fraction that is left.
template <class Shape>
float octaveSum(ShadingServices& services, const Vec3f& p, float phase, float octaves,
                const Shape& shape) {
  float sum = 0, frequency = 1;
  for (; octaves > 0; octaves -= 1, frequency *= 2) {
    const float value = services.noise({p * frequency, phase}) / frequency;
    sum += shape(value) * min(octaves, 1);
  }
  return sum;
}

}  // namespace

float FilteredNoise::operator()(ShadingServices& services, const Vec3f& p) const {
  if (octaves < -3) return kAverageNoise;
  const float count = max(octaves, 1);
  float value = 0;
  if (kind == kPlain) value = (services.noise({p, phase}) + 1) * 0.5f;
  if (kind == kFractal)
    value = (octaveSum(services, p, phase, count, [](float v) { return v; }) + 1) * 0.5f;
  if (kind == kTurbulence)
    value = octaveSum(services, p, phase, count, [](float v) { return std::fabs(v); });
  if (low < high) value = softThreshold(value, low, high, fuzz);
  return octaves < 1 ? lerp(kAverageNoise, value, (octaves + 3) * 0.25f) : value;
}

Vec3f noiseBumpGradient(ShadingServices& services, const Vec3f& p, float size, FilteredNoise noise,
                        const Frame& axes) {
  const float width = 0.5f / size;  // of the point being shaded, in the noise
  noise.fuzz = min(0.4f, 0.2f * width);
  noise.octaves = min(noise.octaves, std::log(1 / width) / 0.6931478f);
  const auto pattern = [&](const Vec3f& at) { return noise(services, at); };
  return patternSlope(p / size, axes, pattern).slope;
}

Vec3f procedureCoordinates(const Vec3f& p, const Vec3f& scale, const Vec3f& angles) {
  const auto turn = [](float& a, float& b, float angle) {
    const float s = std::sin(angle), c = std::cos(angle);
    const float turned = c * a + s * b;
    b = c * b - s * a;
    a = turned;
  };
  Vec3f q = p;
  if (angles != Vec3f()) {
    turn(q.x, q.y, angles.z);
    turn(q.z, q.x, angles.y);
    turn(q.y, q.z, angles.x);
  }
  return q * scale;
}

}  // namespace zbq::shading
