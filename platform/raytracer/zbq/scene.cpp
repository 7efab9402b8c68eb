/*
 * Flattens a tree of groups into one Embree scene of instances with world matrices, and answers
 * ray queries on it. update rebuilds the instances if needed, then places the lights and measures
 * the surroundings, in that order, since later steps use what earlier ones leave. An instance's
 * place in m_instances is also its geometry ID in m_top, which leads from a hit back to its
 * entity. The queries change nothing, but update replaces what they read, so the two must not
 * overlap.
 */
#include "zbq/scene.h"

#include <algorithm>
#include <cmath>

#include "zbq/tracer.h"

namespace zbq {
namespace {

constexpr float kPi = 3.1415927f;

// Matrices as row vectors need them, worked out in double precision.
Mat4f product(const Mat4f& a, const Mat4f& b) {
  // A row vector meets a first and b second, so a child's matrix goes on the left and its parent's
  // on the right.
  Mat4f c;
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 4; ++j) {
      double sum = 0;
      for (int k = 0; k < 4; ++k) sum += double(a.m[4 * i + k]) * b.m[4 * k + j];
      c.m[4 * i + j] = static_cast<float>(sum);
    }
  return c;
}

// Of a matrix without perspective; nothing for one that flattens space or isn't finite.
std::optional<Mat4f> inverse(const Mat4f& a) {
  const float* m = a.m;
  const auto minor = [&](int r0, int r1, int c0, int c1) {
    return double(m[4 * r0 + c0]) * m[4 * r1 + c1] - double(m[4 * r0 + c1]) * m[4 * r1 + c0];
  };
  const double determinant =
      m[0] * minor(1, 2, 1, 2) - m[1] * minor(1, 2, 0, 2) + m[2] * minor(1, 2, 0, 1);
  if (determinant == 0 || !std::isfinite(determinant)) return {};
  double rows[3][3];
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) {  // cofactor of element (j, i)
      // Counting on in a circle gives the cofactor its sign: for i = 0, j = 1 it is m[9] * m[2] -
      // m[10] * m[1], already negated.
      const int r0 = (j + 1) % 3, r1 = (j + 2) % 3, c0 = (i + 1) % 3, c1 = (i + 2) % 3;
      rows[i][j] = minor(r0, r1, c0, c1) / determinant;
    }
  Mat4f b;
  for (int j = 0; j < 3; ++j) {
    double moved = 0;
    for (int i = 0; i < 3; ++i) {
      b.m[4 * i + j] = static_cast<float>(rows[i][j]);
      // The move has to be undone in the scaled space: a scale of 2 and a move of 6 along x invert
      // to 0.5 and -3, which takes 8 back to 1.
      moved -= m[12 + i] * rows[i][j];
    }
    b.m[12 + j] = static_cast<float>(moved);
    if (!std::isfinite(b.m[j] + b.m[4 + j] + b.m[8 + j] + b.m[12 + j])) return {};
  }
  return b;
}

PlacedLight placed(const Light& light, const Mat4f& toWorld) {
  const float* m = toWorld.m;
  const float tag = light.parameter(Light::kTag);
  const bool directional = light.type() == Light::kDirectional;
  const float degrees = light.parameter(tag == 1 ? Light::kSunAngle : Light::kSize);
  // Half of an angle in degrees is angle * pi / 360 in radians, so 90 gives a directional light
  // the size 1. The limit of 170 stays clear of 180, where the tangent has no bound. The cone
  // stops at pi, beyond which the cosine would rise again, and the tag is brought within the range
  // of an int32 before the cast.
  return {.shader = light.shader()->light(),
          .directional = directional,
          .castsShadows = light.parameter(Light::kCastShadows) != 0,
          .position = {m[12], m[13], m[14]},
          .axis = normalize({-m[8], -m[9], -m[10]}),
          .size = directional ? std::tan(clamp(degrees, 0, 170) * (kPi / 360))
                              : max(0, light.parameter(Light::kSize)),
          .range = light.parameter(Light::kRange),
          // a little wider than the shader's own cone, which decides
          .cosCone = std::cos(min(light.parameter(Light::kConeAngle) + 0.01f, kPi)),
          .tag = static_cast<std::int32_t>(clamp(tag, -2e9f, 2e9f))};
}

bool isOff(const PlacedLight& light) { return light.tag == 2 || light.tag == 0x400; }

void placeGroup(const Group& group, const Mat4f& toParent, std::vector<PlacedLight>& lights,
                int depth) {
  const Mat4f toWorld = product(group.transform(), toParent);
  for (const HandleBase& member : group.members()) {
    if (const auto* light = dynamic_cast<const Light*>(member.object())) {
      if (!light->shader().valid() || !light->shader()->light()) continue;
      const PlacedLight found = placed(*light, toWorld);
      if (!isOff(found)) lights.push_back(found);
    } else if (const auto* inner = dynamic_cast<const Group*>(member.object());
               inner && depth > 0) {
      placeGroup(*inner, toWorld, lights, depth - 1);
    }
  }
}

// Opaque entities have other bits for the rays that needn't know more of them.
constexpr unsigned kPassable = Entity::kToShadow | Entity::kToOcclusion;
// Moves the two bits up by eight places, where they mark opaque entities. addGroup puts them into
// the masks and isBlocked asks for them, so that kToShadow and kToOcclusion themselves find just
// the passable entities.
constexpr unsigned opaqueBits(unsigned visibility) { return (visibility & kPassable) << 8; }

bool isOpaque(const Entity::Data& entity) {
  return entity.cuts.empty() && hasOpaqueMaterial(entity);
}

constexpr int kDeepestGroup = 100;  // a group that holds itself must end somewhere

}  // namespace

Scene::~Scene() {
  if (m_top) rtcReleaseScene(m_top);
}

void Scene::update(const SceneSource& source) {
  // Before the first build even a source that equals the empty m_source has to go through.
  const bool otherSource = !m_top || !(source == m_source);
  if (!otherSource && revision() == m_revision) return;
  m_source = source;
  // Opacity goes into the masks, so a material that turns opaque needs a rebuild too. That test
  // follows pointers into the entities and comes last: after a change of source or geometry they
  // may be stale.
  if (otherSource || revision().geometry != m_revision.geometry || hasOtherOpaqueOnes()) rebuild();
  m_revision = revision();
  placeLights();
  measureAmbientLight();
}

bool Scene::hasOtherOpaqueOnes() const {
  return std::ranges::any_of(m_instances,
                             [](const Instance& i) { return i.opaque != isOpaque(*i.entity); });
}

void Scene::rebuild() {
  m_instances.clear();
  m_hasPassable = false;
  m_lightGroups.clear();
  if (m_top) rtcReleaseScene(m_top);
  m_top = rtcNewScene(embree());
  rtcSetSceneFlags(m_top, RTC_SCENE_FLAG_ROBUST);
  Lists lists;
  if (m_source.root.valid()) addGroup(*m_source.root.get(), {}, nullptr, lists, kDeepestGroup);
  rtcCommitScene(m_top);
}

void Scene::addGroup(const Group& group, const Mat4f& toParent,
                     const std::shared_ptr<const LightGroups>& outerLights, Lists& lists,
                     int depth) {
  const Mat4f groupToWorld = product(group.transform(), toParent);
  // A replacement holds for the group and all below it, until an inner group has one of its own.
  // Groups are told apart by address.
  const auto replaced = std::ranges::find_if(
      m_source.lights, [&](const auto& pair) { return pair.first.get() == &group; });
  const auto& groupLights = replaced == m_source.lights.end() ? outerLights : replaced->second;
  for (const HandleBase& member : group.members()) {
    if (const auto* inner = dynamic_cast<const Group*>(member.object()); inner && depth > 0)
      addGroup(*inner, groupToWorld, groupLights, lists, depth - 1);
    const auto* entity = dynamic_cast<const Entity*>(member.object());
    if (!entity || !entity->data().mesh || entity->data().materials.empty()) continue;
    const Mat4f toWorld = product(entity->data().transform, groupToWorld);
    const auto toObject = inverse(toWorld);
    if (!toObject) continue;

    const auto& lights = groupLights ? groupLights : entity->data().lights;
    // Entities with the same light groups share a list: pointers A, B, A get 0, 1, 0. A null
    // pointer gets a list too, which stays empty.
    const auto [list, isNew] = lists.try_emplace(lights.get(), m_lightGroups.size());
    if (isNew) m_lightGroups.push_back(lights);
    const RTCGeometry geometry = rtcNewGeometry(embree(), RTC_GEOMETRY_TYPE_INSTANCE);
    rtcSetGeometryInstancedScene(geometry, entity->data().mesh->scene());
    // A matrix for row vectors stored by rows has the same layout as its transpose stored by
    // columns, so nothing needs turning.
    rtcSetGeometryTransform(geometry, 0, RTC_FORMAT_FLOAT4X4_COLUMN_MAJOR, toWorld.m);
    const bool opaque = isOpaque(entity->data());
    m_hasPassable = m_hasPassable || !opaque;
    const unsigned visibility = entity->data().visibility & Entity::kToAll;
    rtcSetGeometryMask(geometry,
                       opaque ? (visibility & ~kPassable) | opaqueBits(visibility) : visibility);
    rtcCommitGeometry(geometry);
    // The ID must be the index that push_back is about to fill. The scene keeps its own reference
    // to the geometry, so this one can be released.
    rtcAttachGeometryByID(m_top, geometry, static_cast<unsigned>(m_instances.size()));
    rtcReleaseGeometry(geometry);
    m_instances.push_back({&entity->data(), toWorld, *toObject, list->second, opaque});
  }
}

void Scene::placeLights() {
  m_lights.assign(m_lightGroups.size(), {});
  for (std::size_t i = 0; i < m_lights.size(); ++i)
    if (m_lightGroups[i])
      for (const GroupHandle& group : *m_lightGroups[i])
        if (group.valid()) placeGroup(*group.get(), {}, m_lights[i], kDeepestGroup);
}

// Asks what reflections would see, over a spiral of directions that covers the sphere evenly. Small
// bright places would fall between them, so the shader sees its pictures softly.
void Scene::measureAmbientLight() {
  const Shader* shader = m_source.environment.get();
  const std::uint64_t changes = shader ? shader->changes() : 0;
  if (shader == m_measured && changes == m_measuredChanges) return;
  m_measured = shader;
  m_measuredChanges = changes;
  m_ambient = {};
  if (!environment()) return;

  constexpr int kDirections = 2048;
  const Shader::SoftSight soft(*shader);
  Tracer tracer(*this, {}, 1, 1);
  for (int i = 0; i < kDirections; ++i) {
    // Slices of equal height cut equal areas from a sphere. As their middles are taken, z runs
    // from 1 - 1/2048 to -1 + 1/2048 and r never becomes 0.
    const float z = 1 - (2 * i + 1) * (1.f / kDirections);
    const float around = 2.3999632f * i, r = std::sqrt(1 - z * z);
    const Vec3f d{r * std::cos(around), r * std::sin(around), z};
    // Each direction stands for 4 pi / 2048 of the sphere. A result that isn't finite would spoil
    // the whole sum and is left out.
    const Vec3f light = tracer.reflectedSurroundings(d);
    if (std::isfinite(light.x + light.y + light.z))
      m_ambient.add(d, light * (4 * kPi / kDirections));
  }
}

namespace {

// Nothing for rays that aren't finite: they would visit every triangle.
std::optional<RTCRay> makeRay(const Vec3f& origin, const Vec3f& direction, float distance,
                              unsigned visibility) {
  if (!std::isfinite(dot(origin, origin) + dot(direction, direction))) return {};
  return RTCRay{.org_x = origin.x,
                .org_y = origin.y,
                .org_z = origin.z,
                .tnear = 0,
                .dir_x = direction.x,
                .dir_y = direction.y,
                .dir_z = direction.z,
                .time = 0,
                .tfar = distance,
                .mask = visibility,
                .id = 0,
                .flags = 0};
}

struct PassedFilter : FilterContext {
  PassedFilter(const Instance* instances, const Passed& passed)
      : instances(instances), passed(passed) {}
  // Embree calls this for a candidate hit; clearing valid rejects it and the search goes on. Rays
  // are traced one at a time, so slot 0 is the one in use.
  static void apply(const RTCFilterFunctionNArguments* found) {
    const auto& filter = *static_cast<const PassedFilter*>(found->context);
    if (filter.passed.holds(filter.instances + RTCHitN_instID(found->hit, found->N, 0, 0),
                            RTCHitN_primID(found->hit, found->N, 0)))
      found->valid[0] = 0;
  }

  const Instance* instances;
  const Passed& passed;
};

}  // namespace

std::optional<Hit> Scene::nearest(const Vec3f& origin, const Vec3f& direction, float distance,
                                  unsigned visibility, const Passed* passed) const {
  const auto ray = makeRay(origin, direction, distance, visibility);
  if (!ray) return {};
  RTCRayHit hit;
  hit.ray = *ray;
  // Embree leaves geomID alone on a miss, so this value tells a miss from a hit below.
  hit.hit.geomID = hit.hit.instID[0] = RTC_INVALID_GEOMETRY_ID;
  if (passed && !passed->isEmpty()) {
    PassedFilter filter(m_instances.data(), *passed);
    // Starts at the last distance rather than beyond it, so that another triangle in the same
    // place is still found. If A and B both lie at 5 and A has been passed, the ray resumes at 5,
    // the filter drops A and B is hit.
    hit.ray.tnear = passed->distance();
    rtcIntersect1(m_top, &hit, PassedFilter::apply, &filter);
  } else {
    rtcIntersect1(m_top, &hit);
  }
  if (hit.hit.geomID == RTC_INVALID_GEOMETRY_ID) return {};
  return Hit{&m_instances[hit.hit.instID[0]], hit.hit.primID, hit.hit.u, hit.hit.v};
}

std::optional<Hit> Scene::nearestOf(const Instance& instance, const Vec3f& origin,
                                    const Vec3f& direction) {
  const auto ray = makeRay(transformPoint(origin, instance.toObject),
                           transformVector(direction, instance.toObject), INFINITY, Entity::kToAll);
  if (!ray) return {};
  RTCRayHit hit;
  hit.ray = *ray;
  hit.hit.geomID = hit.hit.instID[0] = RTC_INVALID_GEOMETRY_ID;
  rtcIntersect1(instance.entity->mesh->scene(), &hit);
  if (hit.hit.geomID == RTC_INVALID_GEOMETRY_ID) return {};
  return Hit{&instance, hit.hit.primID, hit.hit.u, hit.hit.v};
}

bool Scene::isBlocked(const Vec3f& origin, const Vec3f& direction, float distance,
                      unsigned visibility) const {
  auto ray = makeRay(origin, direction, distance, opaqueBits(visibility));
  if (!ray) return false;
  rtcOccluded1(m_top, &*ray);
  // Embree reports a blocked ray by setting tfar to minus infinity.
  return ray->tfar < 0;
}

}  // namespace zbq
