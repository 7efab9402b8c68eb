#include "zbq/tracer.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "zbq/noise.h"
#include "zbq/texture.h"

namespace zbq {
namespace {

constexpr float kPi = 3.1415927f;
constexpr float kFaint = 1 / 256.f;  // what matters less isn't followed
constexpr int kMostPassed = 64;      // surfaces that let a ray pass as if they weren't there
constexpr int kMostScattered = 2;    // surfaces on the way of indirect light
constexpr float kRaysOfALobe = 8;    // which share out what a rough surface sees
constexpr float kBrightest = 16;  // of indirect light, whose rare bright paths would leave specks

// Deeper than that, rays count by their share, since the two that clear lacquer sends out each
// claim to be all that is seen: their number would double at each step. What is seen through many
// glasses has most of it. Weak reflections between them hardly show, but with the limit of all
// others nine beer glasses took four times as long.
constexpr int kDeep = 8;
constexpr float kLeastDeep = 1 / 32.f;

// Two directions across a unit vector: after Duff and others, "Building an Orthonormal Basis,
// Revisited" (2017).
struct Frame {
  Vec3f T, B;
  explicit Frame(const Vec3f& n) {
    const float s = std::copysign(1.f, n.z), a = -1 / (s + n.z), b = n.x * n.y * a;
    T = {1 + s * n.x * n.x * a, s * b, -s * n.x};
    B = {b, s + n.y * n.y * a, -n.y};
  }
};

Vec2f onDisk(const Vec2f& random) {
  const float r = std::sqrt(random.x), around = 2 * kPi * random.y;
  return {r * std::cos(around), r * std::sin(around)};
}

Vec3f mirroredAbove(const Vec3f& direction, const Vec3f& normal, float side) {
  const float cosine = dot(direction, normal);
  return cosine * side < 0 ? direction - normal * (2 * cosine) : direction;
}

template <class T>
T vertex(const VertexData& data, std::uint32_t i) {
  T value;
  std::memcpy(&value, static_cast<const std::byte*>(data.first) + i * data.stride, sizeof value);
  return value;
}

template <class T>
T interpolate(const VertexData& data, const std::uint32_t* triangle, float u, float v) {
  return vertex<T>(data, triangle[0]) * (1 - u - v) + vertex<T>(data, triangle[1]) * u +
         vertex<T>(data, triangle[2]) * v;
}

// Where the first coordinate (or the second) grows along a triangle, in the mesh's own space.
Vec3f tangent(const Mesh& mesh, const std::uint32_t* triangle, const Vec3f& normal, bool second) {
  const VertexData& data = mesh.source().uv;
  Vec3f along;
  if (data.first) {
    const Vec2f uv = vertex<Vec2f>(data, triangle[0]);
    const Vec3f e1 = mesh.position(triangle[1]) - mesh.position(triangle[0]);
    const Vec3f e2 = mesh.position(triangle[2]) - mesh.position(triangle[0]);
    const Vec2f d1 = vertex<Vec2f>(data, triangle[1]) - uv;
    const Vec2f d2 = vertex<Vec2f>(data, triangle[2]) - uv;
    along = second ? e2 * d1.x - e1 * d2.x : e1 * d2.y - e2 * d1.y;
    along = normalize(d1.x * d2.y - d2.x * d1.y < 0 ? -along : along);
  }
  if (dot(along, along) > 0.5f) return along;
  const Frame frame(normal);
  return second ? frame.B : frame.T;
}

// The shares of the way between two points at which it goes into what a cut takes away, and comes
// out of it. Where it never is in there, the first isn't the smaller one.
std::pair<float, float> takenBy(const Cut& cut, const Vec3f& from, const Vec3f& to) {
  float enter = 0, leave = 1;
  for (const Vec3f& axis : cut.axes) {
    const float first = dot(from - cut.from, axis), last = dot(to - cut.from, axis);
    if (first <= 0 && last <= 0) return {1, 0};
    if (first < 0) enter = max(enter, first / (first - last));
    if (last < 0) leave = min(leave, first / (first - last));
  }
  return {enter, leave};
}

// The share of the way between two points that the cuts leave, which may overlap.
float keptBy(const std::vector<Cut>& cuts, const Vec3f& from, const Vec3f& to) {
  float kept = 0;
  for (float at = 0; at < 1;) {
    std::pair<float, float> next(1, 1);
    for (const Cut& cut : cuts)
      if (const auto taken = takenBy(cut, from, to);
          taken.first < taken.second && taken.second > at)
        next = std::min(next, taken);
    kept += max(0, next.first - at);
    at = next.second;
  }
  return kept;
}

Vec4f attribute(Shader::Attribute which, const Hit& hit, const Vec3f& objectNormal) {
  const Mesh& mesh = *hit.instance->entity->mesh;
  const std::uint32_t* triangle = mesh.triangle(hit.triangle);
  const auto coordinates = [&](const VertexData& data) {
    const Vec2f uv = data.first ? interpolate<Vec2f>(data, triangle, hit.u, hit.v) : Vec2f();
    return Vec4f(uv.x, uv.y, 0, 0);
  };
  switch (which) {
    case Shader::kUV:
      return coordinates(mesh.source().uv);
    case Shader::kUV1:
      return coordinates(mesh.source().uv1);
    case Shader::kColor:
      return mesh.source().colors.first
                 ? interpolate<Vec4f>(mesh.source().colors, triangle, hit.u, hit.v)
                 : Vec4f(1);
    default:
      return {tangent(mesh, triangle, objectNormal, which == Shader::kBitangent), 0};
  }
}

}  // namespace

Tracer::Tracer(const Scene& scene, const TraceSettings& settings, int width, int height)
    : m_scene(scene), m_settings(settings), m_width(width), m_height(height) {
  m_nowhere.ray = &m_cameraRay;
}

Vec4f Tracer::look(const Vec3f& origin, const Vec3f& direction, const Vec2f& raster,
                   const Random& random) {
  m_raster = raster;
  m_random = random;
  Ray ray;
  ray.origin = origin;
  ray.direction = direction;
  return follow(ray);
}

Vec3f Tracer::reflectedSurroundings(const Vec3f& direction) {
  Ray ray;
  ray.direction = direction;
  ray.kind = kReflection;
  ray.cameraPath = false;
  return surroundings(ray).rgb();
}

// Surfaces that lie in one place are met up to that much apart, by rays that graze them.
float Tracer::beforePlaceOf(const Surface& surface) {
  constexpr float kSpread = 1e-4f;  // relative to the coordinates, of which floats hold 6e-8
  const Vec3f& P = surface.context.position;
  const float distance = length(P - surface.ray->origin);
  return max(0, distance - kSpread * max(maxComponent(abs(P)), distance));
}

bool Tracer::isTooDeep(const Ray& ray) const {
  return ray.depth > m_settings.depth || (ray.depth > kDeep && !(ray.share >= kLeastDeep));
}

bool Tracer::isFollowed(const Ray& ray) const {
  return ray.importance >= kFaint && !isTooDeep(ray);
}

// How far apart a ray may meet two surfaces that lie in one place.
float Tracer::breadthOfPlace(const Surface& surface, const Vec3f& direction) {
  const float cosine = std::fabs(dot(direction, surface.context.geometricNormal));
  return 4 * surface.offset / max(0.01f, cosine);
}

// Of a ray that starts between solids. An opaque back side is that of a sheet that lies there.
bool Tracer::isLeftAlready(const Ray& ray, const Surface& surface) {
  const Instance* instance = surface.hit.instance;
  return !surface.context.frontSide && (!instance->opaque || instance == ray.left.instance) &&
         length(surface.context.position - ray.origin) < ray.between;
}

// Lets a ray that goes out of a solid meet what touches that, too.
void Tracer::startBetween(Ray& ray, const Vec3f& P) const {
  const Vec3f beyond = std::exchange(ray.origin, leave(*m_surface, P, -ray.direction));
  ray.between = breadthOfPlace(*m_surface, ray.direction);
  Passed passed;
  passed.add(ray.left, 0);
  while (!passed.isFull()) {
    const auto other =
        m_scene.nearest(ray.origin, ray.direction, ray.between, ray.visibility, &passed);
    if (!other) break;
    Surface surface;
    describe(surface, ray, *other, ray.origin);
    if (!isLeftAlready(ray, surface)) return;
    passed.add(*other, 0);
  }
  ray.origin = beyond;
  ray.between = 0;
}

// A liquid leaves no air before a wall that it stands against. Where it ends, and the wall begins
// no farther on than their meshes may miss each other, the wall is seen from inside, at the
// liquid's end: so all rays from there begin in the liquid, too.
void Tracer::meetWetted(const Ray& ray, Surface& surface, const Vec3f& entry) const {
  if (surface.hit.instance != ray.liquid || surface.context.frontSide || surface.layers == 0)
    return;
  const Vec3f inside = leave(surface, surface.context.position, -ray.direction);
  Passed passed;
  passed.add(surface.hit, 0);
  const auto hit = m_scene.nearest(inside, ray.direction, kEndless, ray.visibility, &passed);
  if (!hit) return;
  Surface wall;
  describe(wall, ray, *hit, entry);
  const float gap = std::fabs(dot(wall.context.position - inside, surface.context.geometricNormal));
  if (!wall.isWall() || gap > 4 * surface.offset + deviation(surface) + deviation(wall)) return;
  surface = wall;
  surface.context.position = inside;
}

// Where a solid touches something, rounding chooses which of the two is met first. A ray that is in
// the solid leaves that before it meets the other, unless that is a wall in a liquid.
void Tracer::leaveFirst(const Ray& ray, Surface& surface, const Passed& passed,
                        const Vec3f& entry) const {
  const float distance = length(surface.context.position - ray.origin);
  const float breadth = breadthOfPlace(surface, ray.direction);
  Passed here = passed;
  for (Surface other = surface; !here.isFull();) {
    here.add(other.hit, max(0, distance - breadth));
    const auto hit =
        m_scene.nearest(ray.origin, ray.direction, distance + breadth, ray.visibility, &here);
    if (!hit) return;
    describe(other, ray, *hit, entry);
    if (!other.context.frontSide && !hit->instance->opaque &&
        !(hit->instance == ray.liquid && surface.isWall())) {
      surface = other;
      return;
    }
  }
}

Vec4f Tracer::follow(Ray ray) {
  if (ray.importance < kFaint) return {0, 0, 0, 1};
  if (isTooDeep(ray)) return surroundings(ray);
  const Instance* const around = ray.solid;
  Vec3f entry = ray.origin, left(1);
  Passed passed;
  if (ray.between > 0) passed.add(ray.left, 0);
  while (!passed.isFull()) {
    const auto hit = m_scene.nearest(ray.origin, ray.direction, kEndless, ray.visibility, &passed);
    if (!hit) {
      const Vec4f color = surroundings(ray);
      return {color.rgb() * left, color.w};
    }
    Surface surface;
    describe(surface, ray, *hit, entry);
    if (ray.between > 0 && isLeftAlready(ray, surface)) {
      passed.add(*hit, 0);
      continue;
    }
    if (ray.depth == 0 && !ray.liquid && !surface.context.frontSide && surface.layers > 0 &&
        !surface.isWall() && askFor(ray, surface).wets)
      ray.liquid = surface.hit.instance;  // the camera is in there
    meetWetted(ray, surface, entry);
    if (ray.isBent && (surface.context.frontSide || surface.hit.instance->opaque))
      leaveFirst(ray, surface, passed, entry);
    if (const auto color = shade(surface, 0))
      return {color->rgb() * left * leftInside(ray, surface, entry), color->w};
    passed.add(surface.hit, beforePlaceOf(surface));
    const ShadingContext& c = surface.context;
    if (!c.frontSide && ray.solid == surface.hit.instance) {  // it has left through a section
      left *= leftAt(c.position, ray, entry);
      ray.solid = nullptr;
    }
    // Of solids that it goes into on this way the last one counts.
    if (c.frontSide && !(around && ray.solid == around)) {
      entry = c.position;
      ray.solid = nullptr;
      if (surface.layers == 0) goThroughSection(ray, surface);
    }
  }
  return {};
}

// The share of light that is left of a ray where it has gone through its solid up to a point.
Vec3f Tracer::leftAt(const Vec3f& P, const Ray& ray, const Vec3f& entry) {
  const float inside = length(P - entry) * keptBy(ray.solid->entity->cuts, entry, P);
  const Vec3f lost = ray.absorption * inside;
  return {std::exp(-lost.x), std::exp(-lost.y), std::exp(-lost.z)};
}

// The share of light that is left of a ray which ends on something inside an absorbing solid.
Vec3f Tracer::leftInside(const Ray& ray, const Surface& surface, const Vec3f& entry) const {
  return ray.solid && surface.hit.instance != ray.solid && isInside(*ray.solid, ray, surface)
             ? leftAt(surface.context.position, ray, entry)
             : Vec3f(1);
}

// Whether a ray that meets a surface is in that solid there. One that has no other side behind it
// is a mere sheet.
bool Tracer::isInside(const Instance& solid, const Ray& ray, const Surface& surface) const {
  const float aside = surface.hit.instance == &solid ? surface.offset : -surface.offset;
  const auto behind =
      Scene::nearestOf(solid, surface.context.position + ray.direction * aside, ray.direction);
  if (!behind) return false;
  Surface other;
  describe(other, ray, *behind, ray.origin);
  return !other.context.frontSide;
}

// What a shader tells of a solid, asked for a ray that doesn't count, for which nothing is traced.
// The random numbers that it draws are given back, so the noise is the same as if nobody had asked.
ShadingContext Tracer::askFor(const Ray& ray, Surface surface) {
  const Random random = m_random;
  Ray unseen = ray;
  unseen.importance = 0;
  surface.ray = &unseen;
  surface.layers = surface.hit.instance->entity->materials.size();
  shade(surface, 0);
  m_random = random;
  return surface.context;
}

// Notes what solid the ray is in after it has gone into one where that is cut open. No shader has
// told there what light loses inside.
void Tracer::goThroughSection(Ray& ray, Surface surface) {
  const Instance& solid = *surface.hit.instance;
  if (hasOpaqueMaterial(*solid.entity)) return;
  surface.context = askFor(ray, surface);
  if (surface.context.exitAbsorption != Vec3f() && isInside(solid, ray, surface))
    goThrough(ray, surface);
}

// Notes what solid the ray is in after it has gone through a surface.
void Tracer::goThrough(Ray& ray, const Surface& surface) {
  const ShadingContext& c = surface.context;
  if (c.frontSide && c.wets) ray.liquid = surface.hit.instance;
  if (c.frontSide && c.exitAbsorption != Vec3f()) {
    ray.solid = surface.hit.instance;
    ray.absorption = c.exitAbsorption;
  } else if (!c.frontSide && ray.solid == surface.hit.instance) {
    ray.solid = nullptr;
  }
}

// The colour of the first layer from this one on that doesn't let the ray pass.
std::optional<Vec4f> Tracer::shade(Surface& surface, std::size_t layer) {
  for (; layer < surface.layers; ++layer) {
    const Call call(*this, surface);
    prepare(surface, layer).material()->shade(*this, surface.context);
    if (!surface.context.cutoutPassThrough) return surface.context.color;
  }
  return {};
}

void Tracer::describe(ShadingContext& context, const Ray& ray) const {
  context.rayOrigin = ray.origin;
  context.rayDirection = ray.direction;
  context.rayKind = ray.kind;
  context.cameraPath = ray.cameraPath;
  context.totallyReflected = ray.totallyReflected;
  context.raster = m_raster;
  context.imageSize[0] = m_width;
  context.imageSize[1] = m_height;
}

Vec4f Tracer::surroundings(const Ray& ray) {
  const EnvironmentShader* environment = m_scene.environment();
  if (!environment) return {};
  ShadingContext context;
  describe(context, ray);
  const Call call(*this, m_nowhere);
  const Texture::Blur blur(ray.spread);
  environment->shade(*this, context);
  return context.color;
}

// `entry` is where the ray went into what it is in, if that is a solid. What is cut away of that
// takes no light.
void Tracer::describe(Surface& surface, const Ray& ray, const Hit& hit, const Vec3f& entry) const {
  surface.hit = hit;
  surface.ray = &ray;
  ShadingContext& c = surface.context;
  const Instance& instance = *hit.instance;
  const Mesh& mesh = *instance.entity->mesh;
  const std::uint32_t* triangle = mesh.triangle(hit.triangle);
  const Vec3f& p0 = mesh.position(triangle[0]);
  const Vec3f e1 = mesh.position(triangle[1]) - p0, e2 = mesh.position(triangle[2]) - p0;
  c.objectPosition = p0 + e1 * hit.u + e2 * hit.v;
  c.position = transformPoint(c.objectPosition, instance.toWorld);

  // The vertex normals tell which side is the outer one.
  Vec3f geometric = normalize(cross(e1, e2));
  Vec3f smooth;
  if (const VertexData& normals = mesh.source().normals; normals.first)
    smooth = normalize(interpolate<Vec3f>(normals, triangle, hit.u, hit.v));
  if (!(dot(smooth, smooth) > 0.5f)) smooth = geometric;  // none, or not a number
  if (dot(geometric, smooth) < 0) geometric = -geometric;

  const Mat3f toWorldNormal = upperLeft(instance.toObject);
  c.geometricNormal = normalize(toWorldNormal * geometric);
  c.frontSide = dot(c.geometricNormal, ray.direction) < 0;
  const float turn = c.frontSide ? 1 : -1;
  c.geometricNormal *= turn;
  c.objectNormal = smooth * turn;

  // On coarse meshes the smooth normal may look away from the ray.
  c.shadingNormal = turnToRay(normalize(toWorldNormal * c.objectNormal), ray.direction);

  describe(c, ray);
  if (!c.frontSide)
    c.rayOrigin =
        c.position + (entry - c.position) * keptBy(instance.entity->cuts, entry, c.position);
  c.worldToObject = instance.toObject;
  c.objectTransform = instance.toWorld;
  c.mediumIor = c.frontSide ? 1 : ray.medium;
  c.exitIor = 1;
  const bool isHidden = instance.entity->sides != Entity::kBothSides &&
                        ray.kind & (kCamera | kReflection) &&
                        c.frontSide != (instance.entity->sides == Entity::kOuterSide);
  const bool isCutAway = std::ranges::any_of(instance.entity->cuts,
                                             [&](const Cut& cut) { return cut.takes(c.position); });
  surface.layers = isHidden || isCutAway ? 0 : instance.entity->materials.size();
  surface.offset =
      m_settings.precision * max(maxComponent(abs(c.position)), length(c.position - ray.origin));
}

// Clears the results and fills in what the layer's shader wants to know of the vertices.
const Shader& Tracer::prepare(Surface& surface, std::size_t layer) {
  surface.layer = layer;
  ShadingContext& c = surface.context;
  c.color = {0, 0, 0, 1};
  c.transmission = {};
  c.sampleValue = {};
  c.sampleKind = kNoLobe;
  c.exitAbsorption = {};
  c.catchesShadows = false;
  c.wets = false;
  c.cutoutPassThrough = false;
  const Shader& shader = *surface.hit.instance->entity->materials[layer].get();
  for (const Shader::Varying& varying : shader.varyings()) {
    const Vec4f value = attribute(varying.attribute, surface.hit, c.objectNormal);
    std::memcpy(c.varyings + varying.offset, &value, sizeof(float) * varying.floats);
  }
  return shader;
}

Vec3f Tracer::leave(const Surface& surface, const Vec3f& P, const Vec3f& direction) {
  const Vec3f& normal = surface.context.geometricNormal;
  return P + normal * (dot(direction, normal) < 0 ? -surface.offset : surface.offset);
}

// How far the smooth surface that the vertex normals tell of stands out over the triangle, or on
// its other side. Shadow rays start there, or the triangles would show as steps where the light
// begins to graze: after Hanika, "Hacking the Shadow Terminator" (2021).
Vec3f Tracer::bulge(const Surface& surface, bool onOtherSide) {
  constexpr float kSmoothest = 0.7f;  // normals that lean more belong to edges
  const Instance& instance = *surface.hit.instance;
  const Mesh& mesh = *instance.entity->mesh;
  const VertexData& normals = mesh.source().normals;
  if (!normals.first) return {};
  const std::uint32_t* triangle = mesh.triangle(surface.hit.triangle);
  const Vec3f& p = surface.context.objectPosition;
  const Vec3f flat = normalize(cross(mesh.position(triangle[1]) - mesh.position(triangle[0]),
                                     mesh.position(triangle[2]) - mesh.position(triangle[0])));
  const float weights[3] = {1 - surface.hit.u - surface.hit.v, surface.hit.u, surface.hit.v};
  const float side = (dot(flat, surface.context.objectNormal) < 0) != onOtherSide ? -1 : 1;
  Vec3f sum;
  for (int i = 0; i < 3; ++i) {
    Vec3f normal = normalize(vertex<Vec3f>(normals, triangle[i]));
    const float lean = dot(normal, flat);
    if (!(std::fabs(lean) > kSmoothest)) return {};
    normal *= lean * side < 0 ? -1.f : 1.f;
    sum -= normal * (weights[i] * min(0, dot(p - mesh.position(triangle[i]), normal)));
  }
  return transformVector(sum, instance.toWorld);
}

// How far a triangle may miss the smooth surface, which lies between it and the planes across its
// vertex normals.
float Tracer::deviation(const Surface& surface) {
  return length(bulge(surface)) + length(bulge(surface, true));
}

Tracer::Ray Tracer::next(int kind, const Vec3f& P, const Vec3f& direction, float importance) {
  Ray ray = *m_surface->ray;
  ray.direction = normalize(direction);
  const bool staysBetween = ray.between > 0 &&
                            dot(ray.direction, m_surface->context.geometricNormal) > 0 &&
                            length(m_surface->context.position - ray.origin) < ray.between;
  ray.origin = leave(*m_surface, P, staysBetween ? -ray.direction : ray.direction);
  ray.left = m_surface->hit;
  ray.between = staysBetween ? breadthOfPlace(*m_surface, ray.direction) : 0;
  ray.kind = kind;
  ++ray.depth;
  ray.importance *= importance;
  const float share = min(importance, m_surface->unsent);
  m_surface->unsent -= share;
  ray.share *= share;
  if (kind == kReflection) ray.visibility = Entity::kToReflection;
  if (kind != kContinued) ray.totallyReflected = false;
  return ray;
}

// Turns a ray away by a random angle: by the widths along two directions, which need not be
// perpendicular to it.
void Tracer::lean(Ray& ray, const Vec3f& T, const Vec3f& B, float alongT, float alongB,
                  float share) {
  const Vec2f random = m_random.next2D();
  const float around = 2 * kPi * random.x, beyond = 1 - random.y;
  alongT = clampUnit(alongT);
  alongB = clampUnit(alongB);
  Vec3f aside = T * (alongT * std::cos(around)) + B * (alongB * std::sin(around));
  aside -= ray.direction * dot(aside, ray.direction);
  const float area = alongT * alongB * std::fabs(dot(cross(T, B), ray.direction));
  const float width = length(aside);
  if (!(width > 0)) return;
  const float angle = share * 2 * std::atan(width * std::sqrt(random.y / beyond));
  const Vec3f leaned = ray.direction * std::cos(angle) + aside * (std::sin(angle) / width);
  const Vec3f& normal = m_surface->context.geometricNormal;
  ray.direction = mirroredAbove(leaned, normal, dot(ray.direction, normal));

  // The fewer rays go in such directions, the larger the part of the sphere for each. So a small
  // sun makes a highlight, not a few specks.
  const float rare = share / (beyond + width * width * random.y);
  ray.spread = max(ray.spread, 4 * kPi * area * rare * rare / kRaysOfALobe);
}

Vec3f Tracer::traceRay(int kind, const Vec3f& origin, const Vec3f& direction, float importance) {
  return follow(next(kind, origin, direction, importance)).rgb();
}

Vec3f Tracer::traceReflection(const Vec3f& origin, const Vec3f& direction, float importance) {
  Ray ray = next(kReflection, origin, direction, importance);
  ray.cameraPath = false;
  return follow(ray).rgb();
}

Vec3f Tracer::traceGlossyReflection(const Vec3f& origin, const Vec3f& direction, float roughness,
                                    float importance) {
  if (!(roughness > 0)) return traceReflection(origin, direction, importance);
  const Frame frame(direction);
  return traceAnisotropicReflection(origin, direction, frame.T, frame.B, roughness, roughness,
                                    importance);
}

Vec3f Tracer::traceAnisotropicReflection(const Vec3f& origin, const Vec3f& direction,
                                         const Vec3f& T, const Vec3f& B, float alongT, float alongB,
                                         float importance) {
  Ray ray = next(kReflection, origin, direction, importance);
  ray.cameraPath = false;
  lean(ray, T, B, alongT, alongB, 1);
  return follow(ray).rgb();
}

Vec4f Tracer::traceRefraction(const Vec3f& origin, const Vec3f& direction, float roughness,
                              float importance) {
  const bool isLayer = m_surface->layer + 1 < m_surface->layers;  // lies flat on the next one
  if (isLayer)
    return traceBehind(m_surface->context.position, m_surface->context.rayDirection, importance);
  Ray ray = next(kContinued, origin, direction, importance);
  if (roughness > 0) {
    const Frame frame(ray.direction);
    lean(ray, frame.T, frame.B, roughness, roughness, 0.5f);
  }
  const ShadingContext& c = m_surface->context;
  if (dot(ray.direction, c.geometricNormal) < 0) {
    goThrough(ray, *m_surface);
    ray.isBent = c.frontSide;
    if (!c.frontSide && isFollowed(ray)) startBetween(ray, origin);
  } else {
    ray.totallyReflected |= std::exchange(ray.cameraPath, false);
  }
  return follow(ray);
}

Vec4f Tracer::traceBehind(const Vec3f& P, const Vec3f& direction, float importance) {
  const Ray ray = next(kContinued, P, direction, importance);
  if (m_surface->hit.instance && isFollowed(ray)) {
    Surface below = *m_surface;
    below.ray = &ray;
    below.context.rayKind = ray.kind;
    if (const auto color = shade(below, m_surface->layer + 1)) return *color;
  }
  return follow(ray);
}

bool Tracer::ask(const PlacedLight& light, const Vec3f& P, const Vec3f& N, LightSample& sample) {
  ShadingContext& c = m_surface->context;
  const Vec3f toCentre = light.directional ? light.axis : light.position - P;
  Vec3f toLight = toCentre;
  if (light.size > 0) {
    const Frame frame(normalize(toCentre));
    const Vec2f at = onDisk(m_random.next2D()) * light.size;
    toLight += frame.T * at.x + frame.B * at.y;
  }
  const float distance = length(toLight);
  sample.direction = normalize(toLight);
  sample.weight = dot(sample.direction, N);
  if (!(sample.weight > 0)) return false;
  if (!light.directional &&
      (distance > light.range || -dot(sample.direction, light.axis) < light.cosCone))
    return false;

  constexpr float kFarAway = 1e6f;  // where a directional light is said to be
  c.lightDistance = light.directional ? kFarAway : distance;
  c.lightPosition = P + sample.direction * c.lightDistance;
  c.lightDirection = -sample.direction;
  c.spotAxis = light.directional ? -light.axis : light.axis;
  c.lightColor = {};
  c.lightTransmission = Vec3f(1);
  m_asked = &light;
  m_askedNormal = N;
  light.shader->shade(*this, c);
  m_asked = nullptr;
  if (c.lightColor == Vec3f()) return false;
  sample.unshadowedColor = c.lightColor;
  sample.transmission = c.lightTransmission;
  sample.color = c.lightColor * c.lightTransmission;
  sample.kind = light.tag;
  return true;
}

const LightSample* Tracer::lightSamples(int, const Vec3f& P, const Vec3f& N) {
  if (!m_surface->hit.instance || m_surface->ray->importance < kFaint) return nullptr;
  const LightSample* first = nullptr;
  const LightSample** link = &first;
  for (const PlacedLight& light : m_scene.lights(*m_surface->hit.instance)) {
    if (m_samplesUsed == m_samples.size()) m_samples.emplace_back();
    LightSample& sample = m_samples[m_samplesUsed];
    sample = {};
    if (!ask(light, P, N, sample)) continue;
    ++m_samplesUsed;
    *link = &sample;
    link = &sample.next;
  }
  return first;
}

Vec3f Tracer::ambientLight(const Vec3f&, const Vec3f& N) { return m_scene.ambientLight().on(N); }

Vec3f Tracer::shadowTransmission(const Vec3f& P, const Vec3f& lightPosition) {
  if (!m_settings.shadows || (m_asked && !m_asked->castsShadows)) return Vec3f(1);
  const bool endless = m_asked && m_asked->directional;
  const Vec3f toLight = endless ? -m_surface->context.lightDirection : lightPosition - P;
  const Vec3f direction = normalize(toLight);
  // The side that is lit counts, even where the triangle itself looks away from the light.
  const Vec3f side = m_asked ? m_askedNormal : direction;
  const Vec3f lifted =
      dot(side, m_surface->context.geometricNormal) > 0 ? P + bulge(*m_surface) : P;
  return transmissionAlong(leave(*m_surface, lifted, side), direction,
                           endless ? kEndless : length(toLight) - 2 * m_surface->offset,
                           Entity::kToShadow);
}

// The share of light that arrives past everything on the way.
Vec3f Tracer::transmissionAlong(const Vec3f& origin, const Vec3f& direction, float distance,
                                unsigned visibility) {
  Vec3f share(1);
  if (m_scene.isBlocked(origin, direction, distance, visibility)) return {};
  if (!m_scene.hasPassable()) return share;
  Ray ray = *m_surface->ray;
  ray.origin = origin;
  ray.direction = direction;
  const bool isToLight = visibility == Entity::kToShadow;
  ray.kind = isToLight || m_surface->context.catchesShadows ? kShadow : kOcclusion;
  ray.cameraPath = false;
  ray.visibility = visibility;
  bool mayBeInside = ray.isBent || ray.between > 0;
  for (int passed = 0; passed < kMostPassed; ++passed) {
    const auto hit = m_scene.nearest(ray.origin, direction, distance, visibility);
    if (!hit) return share;
    Surface surface;
    describe(surface, ray, *hit, ray.origin);
    // Where solids touch, one surface counts: that at which light has lost something inside.
    if (mayBeInside && surface.context.frontSide) leaveFirst(ray, surface, {}, ray.origin);
    mayBeInside = true;
    const Call call(*this, surface);
    for (std::size_t i = 0; i < surface.layers; ++i) {
      prepare(surface, i).material()->transmission(*this, surface.context);
      share *= surface.context.transmission;
    }
    if (!(maxComponent(share) >= kFaint)) return {};
    const Vec3f from = leave(surface, surface.context.position, direction);
    distance -= length(from - ray.origin);
    if (!(distance > 0)) return share;
    ray.origin = from;
  }
  return {};
}

Vec3f Tracer::aroundNormal(const Vec3f& N) {
  const Vec2f at = onDisk(m_random.next2D());
  const Frame frame(N);
  const Vec3f direction =
      frame.T * at.x + frame.B * at.y + N * std::sqrt(max(0, 1 - at.x * at.x - at.y * at.y));
  const Vec3f& geometric = m_surface->context.geometricNormal;
  return mirroredAbove(direction, geometric, dot(N, geometric));
}

Vec3f Tracer::ambientOcclusion(const Vec3f& P, const Vec3f& N, float importance) {
  if (!m_surface->hit.instance || !(m_surface->ray->importance * importance >= kFaint))
    return Vec3f(1);
  const float own = m_surface->hit.instance->entity->occlusionDistance;
  const Vec3f direction = aroundNormal(N);
  return transmissionAlong(leave(*m_surface, P, direction), direction,
                           own > 0 ? own : m_settings.occlusionDistance, Entity::kToOcclusion);
}

// Light from one of the surface's lights, chosen at random, that it scatters back along the ray.
Vec3f Tracer::lightFromOne(Surface& surface, const Shader& shader) {
  ShadingContext& c = surface.context;
  const auto lights = m_scene.lights(*surface.hit.instance);
  LightSample sample;
  const bool lit =
      !lights.empty() && ask(lights[static_cast<std::size_t>(m_random.next() * lights.size())],
                             c.position, c.shadingNormal, sample);
  c.sampleDirection = lit ? sample.direction : c.shadingNormal;
  shader.material()->evaluateScattering(*this, c);
  // Shaders leave out 1 / pi of diffuse light, and so of its scattering.
  return lit && c.sampleCosine > 0
             ? c.sampleValue * sample.color * (c.sampleCosine * kPi * lights.size())
             : Vec3f();
}

Tracer::Bounce Tracer::scatter(Surface& surface, std::size_t layer) {
  ShadingContext& c = surface.context;
  const Shader& shader = prepare(surface, layer);
  const Call call(*this, surface);
  Bounce bounce{.direction = c.rayDirection, .medium = surface.ray->medium};
  if (shader.has(kEvaluate)) bounce.light = lightFromOne(surface, shader);
  c.sampleKind = kNoLobe;
  c.allowDiffuseSample = c.allowGlossySample = c.allowMirrorSample = true;
  std::ranges::fill(c.allowTransmission, true);
  if (shader.has(kSample) && !c.cutoutPassThrough) shader.material()->sampleScattering(*this, c);
  if (c.cutoutPassThrough) return bounce;

  // Some materials give a cosine below 0 and divide by it, so only the product counts.
  const Vec3f weight = c.sampleValue * (c.sampleCosine * c.sampleInversePdf);
  const bool goesOn =
      c.sampleKind != kNoLobe && minComponent(weight) >= 0 && std::isfinite(maxComponent(weight));
  bounce.weight = goesOn ? weight : Vec3f();
  bounce.past = c.sampleDirection == c.rayDirection;
  bounce.straight = bounce.past || c.sampleKind == kStraight;
  if (!bounce.past) bounce.direction = normalize(c.sampleDirection);
  const bool enters = c.frontSide && dot(bounce.direction, c.geometricNormal) < 0;
  bounce.medium = enters ? c.exitIor : 1;
  return bounce;
}

Vec3f Tracer::indirectDiffuse(const Vec3f& P, const Vec3f& N, float importance) {
  Ray ray = next(kIndirect, P, aroundNormal(N), importance);
  if (!m_surface->hit.instance || !(ray.importance >= kFaint)) return {};
  ray.cameraPath = false;
  ray.visibility = Entity::kToIndirect;
  Vec3f sum, share(1);
  for (int passed = 0, scattered = 0; passed < kMostPassed && scattered < kMostScattered;) {
    const auto hit = m_scene.nearest(ray.origin, ray.direction, kEndless, ray.visibility);
    if (!hit) {
      // The surroundings may count as light already, which their shader knows by the first kind.
      if (scattered > 0) ray.kind = kReflection;
      sum += share * surroundings(ray).rgb();
      break;
    }
    Surface surface;
    describe(surface, ray, *hit, ray.origin);
    meetWetted(ray, surface, ray.origin);
    Bounce bounce{.direction = ray.direction, .medium = ray.medium};
    for (std::size_t i = 0; i < surface.layers && bounce.past && share != Vec3f(); ++i) {
      bounce = scatter(surface, i);
      sum += share * bounce.light;
      share *= bounce.weight;
    }
    if (share == Vec3f()) break;
    ++(bounce.straight ? passed : scattered);
    if (!bounce.straight) ray.spread = kPi;
    ray.medium = bounce.medium;
    ray.origin = leave(surface, surface.context.position, bounce.direction);
    ray.direction = bounce.direction;
  }
  return {min(sum.x, kBrightest), min(sum.y, kBrightest), min(sum.z, kBrightest)};
}

float Tracer::randomFloat() { return m_random.next(); }
Vec2f Tracer::randomSample2D() { return m_random.next2D(); }
float Tracer::noise(const Vec4f& point) { return gradientNoise(point); }
float Tracer::noise3D(const Vec3f& point) { return gradientNoise(point); }
float Tracer::noise2D(const Vec2f& point) { return gradientNoise(point); }
float Tracer::latticeNoise3(const Vec3f& cell) { return cellValue(cell); }
Vec3f Tracer::cellPoint(const Vec3f& cell) { return cellVector(cell); }
float Tracer::noise4(const Vec4f& point) { return (gradientNoise(point) + 1) / 2; }
float Tracer::noise2(const Vec2f& point) { return valueNoise(point); }
float Tracer::noise1(float x) { return valueNoise(x); }

}  // namespace zbq
