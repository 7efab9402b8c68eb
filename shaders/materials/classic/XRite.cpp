#include "shaders/shared/Blocks.h"
#include "shaders/shared/Microfacet.h"

namespace zbq {

using namespace shading;

// Measured car paint: a dark base, a clear coat and a grid of metallic flakes. The initial values
// are those of one measured dark metallic paint; materials bring their own.
struct XRite final : Material<XRite, kShade | kTransmission> {
  Occlusion occlusion;
  static constexpr auto uv1 = ClassicVaryings::uv1;
  static constexpr auto vtxcolor = ClassicVaryings::vtxcolor;
  Masking masking;
  bool reverseNormal = false;
  bool faceForward = false;
  Vec3f xriteDiffuse{0.0049f, 0.0049f, 0.0045f};
  Vec3f flakeColor{0.104f, 0.106f, 0.108f};      // of flakes that sparkle
  Vec3f flakeColor2{0.0953f, 0.0958f, 0.0976f};  // of the layer that they lie in
  Vec4f fresnel{0.04f, 0.9f, 2.5f, 1};           // bias, scale, exponent, maximum
  bool xriteIsSolid = false;                     // without flakes
  float coarseness = 0.656f;                     // from the layer to the sparkle
  float specIntensity = 1, diffIntensity = 1;
  float contributionFactor = 0.75f;  // flakes sparkle that are less tilted
  float maxFlakes = 7;               // along a side of the grid, before the factor
  float flakeFactor = 4;
  float flakeSize = 1 / 512.f;  // in the flake texture
  Texture2D flakeNormalTexture;
  TextureCube diffuseCube, specularCube, reflectCube;
  static constexpr Varying<Vec2f> uv{24};
  bool isLinear = false;  // the picture holds light, not display colours
  ZBQ_PARAMETERS(occlusion, uv1, vtxcolor, masking, reverseNormal, faceForward, xriteDiffuse,
                 flakeColor, flakeColor2, fresnel, xriteIsSolid, coarseness, specIntensity,
                 diffIntensity, contributionFactor, maxFlakes, flakeFactor, flakeSize,
                 flakeNormalTexture, diffuseCube, specularCube, reflectCube, uv, isLinear)

  void shade(ShadingServices& services, ShadingContext& context) const override;
  void transmission(ShadingServices&, ShadingContext& context) const override {
    context.transmission = masking.evaluateMasking(Hit(context, *this));
  }

 private:
  float gridSize(const ShadingContext& context, const Vec3f& normal) const;
  Vec3f flakeLight(const ShadingContext& context, const Frame& frame, float through) const;
};

namespace {

Vec3f lookupCube(const TextureCube& cube, const Vec3f& d) {
  return lookupTexture(cube, Vec3f(d.x, d.z, -d.y)).rgb();
}

float linearToSrgb(float c) {
  return c <= 0.0031308f ? 12.92f * c : 1.055f * std::pow(c, 0.4166667f) - 0.055f;
}

// Any frame around a unit normal.
Frame frameAround(const Vec3f& n) {
  const Vec3f t = std::fabs(n.z) >= 0.999f ? Vec3f(0, -n.z, n.y) : Vec3f(-n.y, n.x, 0);
  const Vec3f T = normalize(t);
  return {T, cross(T, n), n};
}

}  // namespace

// How many flakes along each side a pixel takes together: it sees about 0.0025 of the distance, and
// more at grazing angles.
float XRite::gridSize(const ShadingContext& context, const Vec3f& normal) const {
  const float facing = std::fabs(dot(context.rayDirection, normal));
  float size = maxFlakes;
  if (facing >= 0.0001f) {
    const float distance = length(context.position - context.rayOrigin);
    size = min(0.0025f * distance / (std::sqrt(facing) * flakeSize), maxFlakes);
  }
  return clamp(size * flakeFactor, 0, 64);  // the cost grows with the square
}

// Light from the flakes, `through` being the share that the clear coat lets in. Each flake mirrors
// the surroundings; what is darker than white (a sum of 3) counts with its fourth power, so that
// only lamps sparkle.
Vec3f XRite::flakeLight(const ShadingContext& context, const Frame& frame, float through) const {
  if (!specularCube.texture && !reflectCube.texture) return {};
  const Vec3f& P = context.position;
  const float size = gridSize(context, frame.N);
  int count = static_cast<int>(std::ceil(size));
  float edge = size - std::floor(size);  // weight of the first row and column
  if (edge < 0.0001f) {
    count = static_cast<int>(size);
    edge = 1;
  }
  const auto frac = [](float x) { return x - std::floor(x); };
  // x runs along the texture's rows, z across them, and each layer of 1/128 in y lies an eighth on,
  // so that no two sides of a body show the same flakes.
  const Vec2f start(P.x * flakeFactor,
                    (frac(P.z) * 0.0625f + std::floor(128 * P.y) * 0.0078125f) * 16 * flakeFactor);
  const Vec3f toEye = context.rayOrigin - P;
  const auto dimmed = [](float sum) {  // of dark surroundings
    const float mean2 = sum / 3 * (sum / 3);
    return mean2 * mean2;
  };

  Vec3f sparkle;
  float layer = 0, weights = 0;
  for (int i = 0; i < count; ++i)
    for (int j = 0; j < count; ++j) {
      const float weight = (i == 0 ? edge : 1) * (j == 0 ? edge : 1);
      weights += weight;
      const Vec4f texel =
          lookupTexture(flakeNormalTexture, start + Vec2f(i * flakeSize, j * flakeSize));
      const Vec3f local(2 * texel.x - 1, 2 * texel.y - 1, texel.z);
      const Vec3f normal = frameToWorld(frame, local);
      const Vec3f mirrored = 2 * dot(normal, toEye) * normal - toEye;
      if (local.z > contributionFactor && reflectCube.texture) {
        const Vec3f seen = lookupCube(reflectCube, mirrored) * specIntensity;
        const float sum = seen.x + seen.y + seen.z;
        sparkle += weight * (sum > 3 ? seen : Vec3f(dimmed(sum)));
      }
      if (specularCube.texture) {
        const Vec3f seen = lookupCube(specularCube, mirrored);
        const float sum = seen.x + seen.y + seen.z;
        layer += weight * (sum > 3 ? 1 : dimmed(sum));
      }
    }
  const Vec3f color = (1 - coarseness) * layer * diffIntensity * flakeColor2 +
                      through * through * through * coarseness * sparkle * flakeColor;
  return color / (weights + 0.01f);
}

void XRite::shade(ShadingServices& services, ShadingContext& context) const {
  const Hit hit(context, *this);
  const Vec3f mask = masking.evaluateMasking(hit);
  if (mask == Vec3f(1)) {
    context.cutoutPassThrough = true;
    return;
  }
  const Vec3f& D = hit.ray;
  Vec3f N, geometric;
  context.outwardNormals(N, geometric);
  if (reverseNormal || (faceForward && dot(D, geometric) > 0)) N = -N;
  const Vec3f objectNormal = dot(N, hit.normal) < 0 ? -hit.objectNormal : hit.objectNormal;

  const Vec3f toViewer = normalize(transformVector(-D, context.worldToObject));
  const float grazing = 1 - clampUnit(std::fabs(dot(toViewer, objectNormal)));
  const float reflected = min(fresnel.x + fresnel.y * std::pow(grazing, fresnel.z), fresnel.w);

  Vec3f color = lookupCube(diffuseCube, N) * xriteDiffuse * diffIntensity;
  if (!isLinear) color = {linearToSrgb(color.x), linearToSrgb(color.y), linearToSrgb(color.z)};
  if (!xriteIsSolid) {
    const Frame object = frameAround(objectNormal);
    const Frame world{normalize(transformVector(object.T, context.objectTransform)),
                      normalize(transformVector(object.B, context.objectTransform)), N};
    color += flakeLight(context, world, 1 - reflected);
  }
  color = lerp(color, services.traceReflection(hit.point, reflectVector(D, N), 1), reflected);
  color = clamp(
      color * occlusion.evaluateAmbientOcclusion(services, hit, Vec3f(), 1 - minComponent(mask)), 0,
      1);
  Vec4f behind(0, 0, 0, 1);
  if (mask != Vec3f()) behind = services.traceBehind(hit.point, D, 1);
  context.color = {lerp(color, behind.rgb(), mask), alphaOf(mask * (1 - behind.w))};
}

}  // namespace zbq

ZBQ_EXPORT_SHADER(XRite)
