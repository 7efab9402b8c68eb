#pragma once

#include <deque>
#include <limits>
#include <optional>

#include "zbq/random.h"
#include "zbq/scene.h"

namespace zbq {

struct TraceSettings {
  int depth = 32;           // how many rays may follow one another from the camera
  float precision = 1e-6f;  // new rays start that far off a surface, relative to its coordinates
  bool shadows = true;
  float occlusionDistance = 1000;  // for entities without their own
  bool operator==(const TraceSettings&) const = default;
};

// Follows rays through a scene and answers the shaders on the way. For one thread.
class Tracer final : public ShadingServices {
 public:
  // Width and height of the picture in pixels, for shaders that ask.
  Tracer(const Scene& scene, const TraceSettings& settings, int width, int height);
  Tracer(const Tracer&) = delete;

  // What the camera sees in that direction; may hold values that aren't finite. `raster` is the
  // place in the picture, from its upper left corner.
  Vec4f look(const Vec3f& origin, const Vec3f& direction, const Vec2f& raster,
             const Random& random);
  // What a mirror would show of the surroundings.
  Vec3f reflectedSurroundings(const Vec3f& direction);

  const LightSample* lightSamples(int selector, const Vec3f& P, const Vec3f& N) override;
  Vec3f ambientLight(const Vec3f& P, const Vec3f& N) override;
  Vec3f shadowTransmission(const Vec3f& P, const Vec3f& lightPosition) override;
  Vec3f traceRay(int kind, const Vec3f& origin, const Vec3f& direction, float importance) override;
  Vec3f traceReflection(const Vec3f& origin, const Vec3f& direction, float importance) override;
  Vec4f traceBehind(const Vec3f& P, const Vec3f& direction, float importance) override;
  Vec3f traceAnisotropicReflection(const Vec3f& origin, const Vec3f& direction, const Vec3f& T,
                                   const Vec3f& B, float alongT, float alongB,
                                   float importance) override;
  Vec3f traceGlossyReflection(const Vec3f& origin, const Vec3f& direction, float roughness,
                              float importance) override;
  Vec4f traceRefraction(const Vec3f& origin, const Vec3f& direction, float roughness,
                        float importance) override;
  Vec3f ambientOcclusion(const Vec3f& P, const Vec3f& N, float importance) override;
  Vec3f indirectDiffuse(const Vec3f& P, const Vec3f& N, float importance) override;
  float randomFloat() override;
  Vec2f randomSample2D() override;
  float noise(const Vec4f& point) override;
  float noise3D(const Vec3f& point) override;
  float noise2D(const Vec2f& point) override;
  float latticeNoise3(const Vec3f& cell) override;
  Vec3f cellPoint(const Vec3f& cell) override;
  float noise4(const Vec4f& point) override;
  float noise2(const Vec2f& point) override;
  float noise1(float x) override;

 private:
  static constexpr float kEndless = std::numeric_limits<float>::infinity();

  struct Ray {
    Vec3f origin, direction;
    int kind = kCamera;
    int depth = 0;
    float importance = 1;
    float share = 1;  // as the importance, but all rays of a surface together have 1 at most
    bool cameraPath = true;
    bool totallyReflected = false;
    unsigned visibility = Entity::kToCamera;
    float medium = 1;  // index of refraction around it
    float spread = 0;  // the part of the sphere, in steradians, that a scattered ray stands for
    const Instance* solid = nullptr;   // an absorbing one that it went into
    Vec3f absorption;                  // of that, for each unit of length
    bool isBent = false;               // by a solid that it is in
    const Instance* liquid = nullptr;  // the last that it went into
    // Where solids touch, a ray starts between them: just before the place, with what it has left
    // there, and how far on back sides count as left.
    Hit left;
    float between = 0;
  };

  // A hit with the record that shaders get. Its shader is that of one layer of the entity.
  struct Surface {
    ShadingContext context;
    Hit hit;
    const Ray* ray;
    std::size_t layers = 0;  // of its entity; none where that lets the ray pass
    std::size_t layer = 0;
    float offset = 0;  // how far off the surface new rays start
    float unsent = 1;  // what its next rays may share

    bool isWall() const { return layers > 0 && hasOpaqueMaterial(*hit.instance->entity); }
  };

  // The surface whose shader runs. What the shader leaves in the stores goes with the call.
  class Call {
   public:
    Call(Tracer& tracer, Surface& surface)
        : m_tracer(tracer), m_outer(tracer.m_surface), m_samplesUsed(tracer.m_samplesUsed) {
      tracer.m_surface = &surface;
      surface.unsent = 1;
    }
    ~Call() {
      m_tracer.m_surface = m_outer;
      m_tracer.m_samplesUsed = m_samplesUsed;
    }
    Call(const Call&) = delete;

   private:
    Tracer& m_tracer;
    Surface* m_outer;
    std::size_t m_samplesUsed;
  };

  // What one layer of a surface does with a path of indirect light.
  struct Bounce {
    Vec3f light{};          // of a lamp, that it sends back along the path
    Vec3f weight{1, 1, 1};  // share of the light from beyond that it passes on
    Vec3f direction{};
    float medium = 1;      // index of refraction from here on
    bool past = true;      // on to the next layer, as if this one weren't there
    bool straight = true;  // nothing was scattered
  };

  static float beforePlaceOf(const Surface& surface);
  bool isTooDeep(const Ray& ray) const;
  bool isFollowed(const Ray& ray) const;
  static float breadthOfPlace(const Surface& surface, const Vec3f& direction);
  static bool isLeftAlready(const Ray& ray, const Surface& surface);
  void startBetween(Ray& ray, const Vec3f& P) const;
  void meetWetted(const Ray& ray, Surface& surface, const Vec3f& entry) const;
  void leaveFirst(const Ray& ray, Surface& surface, const Passed& passed, const Vec3f& entry) const;
  Vec4f follow(Ray ray);
  std::optional<Vec4f> shade(Surface& surface, std::size_t layer);
  Vec4f surroundings(const Ray& ray);
  Vec3f transmissionAlong(const Vec3f& origin, const Vec3f& direction, float distance,
                          unsigned visibility);

  static Vec3f leftAt(const Vec3f& P, const Ray& ray, const Vec3f& entry);
  Vec3f leftInside(const Ray& ray, const Surface& surface, const Vec3f& entry) const;
  bool isInside(const Instance& solid, const Ray& ray, const Surface& surface) const;
  static void goThrough(Ray& ray, const Surface& surface);
  ShadingContext askFor(const Ray& ray, Surface surface);
  void goThroughSection(Ray& ray, Surface surface);

  void describe(ShadingContext& context, const Ray& ray) const;
  void describe(Surface& surface, const Ray& ray, const Hit& hit, const Vec3f& entry) const;
  static const Shader& prepare(Surface& surface, std::size_t layer);
  static Vec3f leave(const Surface& surface, const Vec3f& P, const Vec3f& direction);
  static Vec3f bulge(const Surface& surface, bool onOtherSide = false);
  static float deviation(const Surface& surface);
  Ray next(int kind, const Vec3f& P, const Vec3f& direction, float importance);
  void lean(Ray& ray, const Vec3f& T, const Vec3f& B, float alongT, float alongB, float share);
  Vec3f aroundNormal(const Vec3f& N);

  bool ask(const PlacedLight& light, const Vec3f& P, const Vec3f& N, LightSample& sample);
  Vec3f lightFromOne(Surface& surface, const Shader& shader);
  Bounce scatter(Surface& surface, std::size_t layer);

  const Scene& m_scene;
  const TraceSettings m_settings;
  const int m_width, m_height;
  Vec2f m_raster;
  Random m_random;
  Ray m_cameraRay;
  Surface m_nowhere;  // stands in while no surface is shaded
  Surface* m_surface = &m_nowhere;
  const PlacedLight* m_asked = nullptr;  // the light whose shader runs
  Vec3f m_askedNormal;                   // and the side of the surface that it lights
  std::deque<LightSample> m_samples;     // a stack; elements never move
  std::size_t m_samplesUsed = 0;
};

}  // namespace zbq
