/*
 * Builds small scenes and renders them to plain pixels. The mesh helpers fill buffers that stay
 * alive as long as the mesh source's owner does, and the view helpers write matrices from clip
 * space to the world. TestScene collects entities, lamps and sky in a SceneSource; render passes
 * this to the Scene, refines a new View and copies the picture out. Changes made between two
 * renders are therefore picked up by the second.
 */
#pragma once

#include <tbb/task_arena.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "zbq/view.h"

// Small scenes for the tests and benchmarks.
namespace zbq {

// Normals and uv may be empty; otherwise they need one entry per position, because the vertex
// count is taken from the positions alone. Three indices make a triangle.
struct MeshBuffers {
  std::vector<Vec3f> positions, normals;
  std::vector<Vec2f> uv;
  std::vector<std::uint32_t> indices;
};

inline std::shared_ptr<const Mesh> meshOf(MeshBuffers buffers) {
  // The buffers move to the heap before their addresses are taken. The source holds raw pointers
  // into them, and owner is what keeps those valid.
  const auto owner = std::make_shared<MeshBuffers>(std::move(buffers));
  MeshSource source;
  source.vertexCount = owner->positions.size();
  source.positions = {owner->positions.data(), sizeof(Vec3f)};
  if (!owner->normals.empty()) source.normals = {owner->normals.data(), sizeof(Vec3f)};
  if (!owner->uv.empty()) source.uv = {owner->uv.data(), sizeof(Vec2f)};
  source.indices = owner->indices.data();
  source.indexCount = owner->indices.size();
  source.owner = owner;
  return Mesh::create(source);
}

// A square in the xy plane, upper side out, with coordinates from 0 to 1.
inline std::shared_ptr<const Mesh> square(float halfSide) {
  const float h = halfSide;
  // Both triangles run counter-clockwise seen from above. For h = 1 the edges (2, 0, 0) and (2, 2,
  // 0) have a cross product along +z.
  return meshOf({.positions = {{-h, -h, 0}, {h, -h, 0}, {h, h, 0}, {-h, h, 0}},
                 .normals = {},
                 .uv = {{0, 0}, {1, 0}, {1, 1}, {0, 1}},
                 .indices = {0, 1, 2, 0, 2, 3}});
}

// The default of 32 rings gives 33 * 65 = 2145 vertices and 4096 triangles. The seam column exists
// twice, since the same place needs u = 0 and u = 1.
inline std::shared_ptr<const Mesh> sphere(float radius, int rings = 32) {
  MeshBuffers b;
  const int segments = 2 * rings;
  for (int i = 0; i <= rings; ++i)
    for (int j = 0; j <= segments; ++j) {
      const float theta = std::numbers::pi_v<float> * i / rings;
      const float phi = 2 * std::numbers::pi_v<float> * j / segments;
      b.normals.emplace_back(std::sin(theta) * std::cos(phi), std::sin(theta) * std::sin(phi),
                             std::cos(theta));
      // Reads the normal just added, so the normal must go in first.
      b.positions.push_back(b.normals.back() * radius);
      b.uv.emplace_back(float(j) / segments, 1 - float(i) / rings);
    }
  for (int i = 0; i < rings; ++i)
    for (int j = 0; j < segments; ++j) {
      // With 2 rings a row has 5 vertices: i = 1, j = 2 gives a = 7 and below = 12.
      const std::uint32_t a = i * (segments + 1) + j, below = a + segments + 1;
      for (std::uint32_t index : {a, below, below + 1, a, below + 1, a + 1})
        b.indices.push_back(index);
    }
  return meshOf(std::move(b));
}

inline Mat4f moved(float x, float y, float z) {
  // The translation sits in the last four elements, the layout that the views below use too.
  return {{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1}};
}

// Looks straight down on the square from -halfSide to halfSide, from a height of 10.
inline ViewSettings fromAbove(int size, float halfSide) {
  // The w of a point is 1 throughout, so the rays are parallel. Depth d lies at height 10 - 20 *
  // d: from 10 down to -10.
  const double h = halfSide;
  return {.width = size,
          .height = size,
          .clipToWorld = {h, 0, 0, 0, 0, h, 0, 0, 0, 0, -20, 0, 0, 0, 10, 1}};
}

inline ViewSettings fromEye(const Vec3f& eye, const Vec3f& target, float tangent, int width,
                            int height) {
  // The view must not be straight up or down, or the cross product with the z axis is zero. The
  // tangent belongs to half the picture's height; 0.45 at 800 x 600 makes 0.6 for half the width.
  const Vec3f forward = normalize(target - eye);
  const Vec3f right = normalize(cross(forward, {0, 0, 1}));
  const Vec3f x = right * (tangent * width / height), y = cross(right, forward) * tangent;
  constexpr float kNear = 0.01f;  // the far plane lies at infinity
  // Depth d ends up at eye + kNear * (forward + offset in the picture) / (1 - d): 0.01 ahead of
  // the eye at depth 0, 0.02 at 0.5, and without limit towards 1.
  const Vec3f middle = forward + eye / kNear;
  return {.width = width,
          .height = height,
          .clipToWorld = {x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, -eye.x / kNear, -eye.y / kNear,
                          -eye.z / kNear, -1 / kNear, middle.x, middle.y, middle.z, 1 / kNear}};
}

class TestScene {
 public:
  TestScene() {
    lights = device.createGroup();
    source.root = device.createGroup();
    // Made once and shared by the entities that add creates. It refers to the group, so lamps
    // added later light earlier entities as well.
    m_lights = std::make_shared<const LightGroups>(LightGroups{lights});
  }

  ShaderHandle shader(const char* name) { return device.createShader(name, "zbqTestShaders"); }

  EntityHandle add(std::shared_ptr<const Mesh> mesh, std::vector<ShaderHandle> materials,
                   const Mat4f& place = {}) {
    EntityHandle entity = device.createEntity();
    Edit(entity)->set({.mesh = std::move(mesh),
                       .transform = place,
                       .materials = std::move(materials),
                       .lights = m_lights});
    Edit(source.root)->add(entity);
    return entity;
  }

  // The position comes from a group wrapped around the light. The light's own edit stays open
  // until the return, so its shader and size are committed together.
  LightHandle addLamp(const Vec3f& position, const Vec3f& color = Vec3f(1), float size = 0) {
    ShaderHandle lamp = shader("Lamp");
    Edit(lamp)->setUniform3f("color", color);
    LightHandle light = device.createLight();
    Edit edit(light);
    edit->setShader(lamp);
    edit->setParameter(Light::kSize, size);
    GroupHandle place = device.createGroup();
    Edit(place)->setTransform(moved(position.x, position.y, position.z));
    Edit(place)->add(light);
    Edit(lights)->add(place);
    return light;
  }

  void setSky(const Vec3f& above, const Vec3f& below) {
    source.environment = shader("Sky");
    // A named edit, kept open to the end, makes one commit of the two colours.
    Edit sky(source.environment);
    sky->setUniform3f("above", above);
    sky->setUniform3f("below", below);
  }

  std::vector<Vec4f> render(const ViewSettings& settings, int passes, int threads = 2) {
    scene.update(source);
    View view;
    view.start(settings);
    // The arena caps the number of threads, and execute returns only when the passes are done.
    tbb::task_arena(threads).execute([&] { view.refine(scene, passes); });
    // Copied, because the view goes away on return.
    return {view.picture().begin(), view.picture().end()};
  }

  // Declared first and so destroyed last, after the handles and the scene.
  Device device;
  GroupHandle lights;
  SceneSource source;
  Scene scene;

 private:
  std::shared_ptr<const LightGroups> m_lights;
};

}  // namespace zbq
