#pragma once

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "zbq/device.h"
#include "zbq/embree.h"
#include "zbq/mesh.h"
#include "zbq/softlight.h"

namespace zbq {

// What a picture shows.
struct SceneSource {
  GroupHandle root;
  ShaderHandle environment;  // an EnvironmentShader; without one the background is black, alpha 0
  // Groups whose entities are lit by these lights in place of their own.
  std::vector<std::pair<GroupHandle, std::shared_ptr<const LightGroups>>> lights;
  bool operator==(const SceneSource&) const = default;
};

// A light as it stands in the world.
struct PlacedLight {
  const LightShader* shader;
  bool directional, castsShadows;
  Vec3f position;
  Vec3f axis;  // of a directional light: toward it
  float size;  // radius, or the tangent of half the angle
  float range, cosCone;
  std::int32_t tag;
};

// An entity as it stands in the world.
struct Instance {
  const Entity::Data* entity;
  Mat4f toWorld, toObject;
  std::size_t lights;  // which list of the scene
  bool opaque;         // to shadow and occlusion rays
};

inline bool hasOpaqueMaterial(const Entity::Data& entity) {
  return std::ranges::any_of(entity.materials, [](const auto& m) { return m->isOpaque(); });
}

struct Hit {
  const Instance* instance = nullptr;
  unsigned triangle = 0;
  float u = 0, v = 0;  // weights of the second and third corner
};

// Triangles that a ray has met and that let it pass as if they weren't there.
class Passed {
 public:
  // `distance` is that from where the ray has still to look for others.
  void add(const Hit& hit, float distance) {
    m_all[m_count++] = {hit.instance, hit.triangle};
    m_distance = distance;
  }
  float distance() const { return m_distance; }
  bool isEmpty() const { return m_count == 0; }
  bool isFull() const { return m_count == kMost; }
  bool holds(const Instance* instance, unsigned triangle) const {
    return std::any_of(m_all, m_all + m_count, [&](const Triangle& passed) {
      return passed.triangle == triangle && passed.instance == instance;
    });
  }

 private:
  static constexpr int kMost = 64;
  struct Triangle {
    const Instance* instance;
    unsigned triangle;
  };
  Triangle m_all[kMost];  // set up to the count
  int m_count = 0;
  float m_distance = 0;
};

// The groups of a source taken apart and made ready for tracing. Reading is safe from any thread.
class Scene {
 public:
  Scene() = default;
  ~Scene();
  Scene(const Scene&) = delete;
  Scene& operator=(const Scene&) = delete;

  // Catches up with the source and everything in it; cheap when nothing has changed.
  void update(const SceneSource& source);

  // The nearest hit of an entity that a ray with this Entity::Visibility bit sees, but for those
  // that it has passed. So it finds all that lies in one place, one after the other.
  std::optional<Hit> nearest(const Vec3f& origin, const Vec3f& direction, float distance,
                             unsigned visibility, const Passed* passed = nullptr) const;

  // The same of one entity alone, whatever rays see it.
  static std::optional<Hit> nearestOf(const Instance& instance, const Vec3f& origin,
                                      const Vec3f& direction);

  // Whether an opaque entity that rays with this bit see stands in the way. The nearest hit for
  // kToShadow and kToOcclusion leaves such entities out.
  bool isBlocked(const Vec3f& origin, const Vec3f& direction, float distance,
                 unsigned visibility) const;

  bool hasPassable() const { return m_hasPassable; }  // entities that aren't opaque

  std::span<const PlacedLight> lights(const Instance& instance) const {
    return m_lights[instance.lights];
  }
  const EnvironmentShader* environment() const {
    return m_source.environment.valid() ? m_source.environment->environment() : nullptr;
  }
  RTCScene top() const { return m_top; }
  const SoftLight& ambientLight() const { return m_ambient; }  // of the surroundings

 private:
  bool hasOtherOpaqueOnes() const;
  using Lists = std::map<const LightGroups*, std::size_t>;
  void rebuild();
  void addGroup(const Group& group, const Mat4f& toWorld,
                const std::shared_ptr<const LightGroups>& lights, Lists& lists, int depth);
  void placeLights();
  void measureAmbientLight();

  SceneSource m_source;
  Revision m_revision;
  RTCScene m_top = nullptr;
  std::vector<Instance> m_instances;
  bool m_hasPassable = false;
  std::vector<std::shared_ptr<const LightGroups>> m_lightGroups;
  std::vector<std::vector<PlacedLight>> m_lights;  // for each of them
  const Shader* m_measured = nullptr;              // whose light is known
  std::uint64_t m_measuredChanges = 0;
  SoftLight m_ambient;
};

}  // namespace zbq
