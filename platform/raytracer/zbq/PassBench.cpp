/*
 * Times one pass of the renderer against a bare loop over the same Embree scene. Both sides get
 * the same view settings, mesh, lamps and sky colour. The scene has to be updated before the bare
 * loop takes its handle. The bare loop then traces a camera ray, up to two shadow rays and one
 * occlusion ray per pixel, in parallel tiles.
 */
#include <tbb/blocked_range2d.h>
#include <tbb/parallel_for.h>

#include <cmath>

#include "tools/Compare.h"
#include "zbq/TestScene.h"

// One pass of a picture of 800 x 600 pixels: half a million triangles, two lamps, occlusion. The
// peer sends the same rays straight to Embree and shades with one product.
namespace zbq {
namespace {

constexpr int kWidth = 800, kHeight = 600;
const Vec3f kLamps[] = {{4, -3, 6}, {-5, -2, 4}};

// Makes 4 * rings * rings triangles. The last column repeats the first, so the indices need no
// wrap at the seam. The bumps move the positions by at most 5 percent, while the normals stay
// those of the smooth sphere.
std::shared_ptr<const Mesh> bumpySphere(int rings) {
  MeshBuffers b;
  for (int i = 0; i <= rings; ++i)
    for (int j = 0; j <= 2 * rings; ++j) {
      const float theta = std::numbers::pi_v<float> * i / rings;
      const float phi = std::numbers::pi_v<float> * j / rings;
      const Vec3f n(std::sin(theta) * std::cos(phi), std::sin(theta) * std::sin(phi),
                    std::cos(theta));
      b.normals.push_back(n);
      b.positions.push_back(n * (1 + 0.05f * std::sin(9 * phi) * std::sin(7 * theta)));
    }
  for (int i = 0; i < rings; ++i)
    for (int j = 0; j < 2 * rings; ++j) {
      // A row holds 2 * rings + 1 vertices. With 354 rings the first cell has a = 0 and below =
      // 709, giving the triangles 0, 709, 710 and 0, 710, 1.
      const std::uint32_t a = i * (2 * rings + 1) + j, below = a + 2 * rings + 1;
      for (std::uint32_t index : {a, below, below + 1, a, below + 1, a + 1})
        b.indices.push_back(index);
    }
  return meshOf(std::move(b));
}

struct BareLoop {
  // Borrowed: the Scene it comes from must outlive this struct.
  RTCScene scene;
  ViewSettings settings;
  std::vector<Vec3f> picture = std::vector<Vec3f>(std::size_t(kWidth) * kHeight);

  // Follows the field order of RTCRay: origin, near distance, direction, time, far distance, mask,
  // id, flags.
  static RTCRay ray(const Vec3f& o, const Vec3f& d, float distance, unsigned mask) {
    return {o.x, o.y, o.z, 0, d.x, d.y, d.z, 0, distance, mask, 0, 0};
  }

  Vec3f pixel(int x, int y, Random random) const {
    const auto world = [&](double depth) {
      const double* m = settings.clipToWorld;
      const Vec2f at = random.next2D();
      // Pixel rows count downwards while clip y points up, so row 0 starts at cy = 1.
      const double cx = 2 * (x + at.x) / kWidth - 1, cy = 1 - 2 * (y + at.y) / kHeight;
      double p[4];
      for (int i = 0; i < 4; ++i) p[i] = cx * m[i] + cy * m[4 + i] + depth * m[8 + i] + m[12 + i];
      return Vec3f(p[0] / p[3], p[1] / p[3], p[2] / p[3]);
    };
    // Depth 0.9 and not 1, because fromEye puts depth 1 at infinity, where p[3] is zero.
    const Vec3f eye = world(0), direction = normalize(world(0.9) - eye);
    RTCRayHit hit;
    hit.ray = ray(eye, direction, INFINITY, Entity::kToCamera);
    // Embree leaves this id alone on a miss, so it must be invalid beforehand for the test below
    // to work.
    hit.hit.geomID = RTC_INVALID_GEOMETRY_ID;
    rtcIntersect1(scene, &hit);
    if (hit.hit.geomID == RTC_INVALID_GEOMETRY_ID) return {0.5f, 0.6f, 0.7f};
    Vec3f n = normalize({hit.hit.Ng_x, hit.hit.Ng_y, hit.hit.Ng_z});
    // Turned towards the eye, so that the small offset in P lifts the start of the next rays off
    // the surface on the visible side.
    if (dot(n, direction) > 0) n = -n;
    const Vec3f P = eye + direction * hit.ray.tfar + n * 1e-4f;
    Vec3f light;
    for (const Vec3f& lamp : kLamps) {
      const Vec3f toLamp = normalize(lamp - P);
      if (dot(toLamp, n) <= 0) continue;
      // Ends at the lamp; whatever lies beyond can't cast a shadow.
      RTCRay shadow = ray(P, toLamp, length(lamp - P), Entity::kToCamera);
      rtcOccluded1(scene, &shadow);
      // Embree sets tfar to minus infinity when something is in the way.
      if (shadow.tfar > 0) light += Vec3f(dot(toLamp, n));
    }
    const Vec2f r = random.next2D();
    const float z = 2 * r.x - 1, around = 6.2831853f * r.y, side = std::sqrt(1 - z * z);
    const Vec3f up = normalize(n + Vec3f(side * std::cos(around), side * std::sin(around), z));
    RTCRay open = ray(P, up, 1000, Entity::kToCamera);
    rtcOccluded1(scene, &open);
    return open.tfar > 0 ? light * 0.5f : Vec3f();
  }

  // Tiles are at most 16 pixels on a side. No lock is needed, as a pixel writes only its own
  // element, and seeding by position makes the result independent of the thread.
  void pass() {
    tbb::parallel_for(
        tbb::blocked_range2d<int>(0, kHeight, 16, 0, kWidth, 16),
        [&](const tbb::blocked_range2d<int>& tile) {
          for (int y = tile.rows().begin(); y != tile.rows().end(); ++y)
            for (int x = tile.cols().begin(); x != tile.cols().end(); ++x)
              picture[std::size_t(y) * kWidth + x] = pixel(x, y, Random(x, y, 0));
        },
        tbb::simple_partitioner());
  }
};

void compareThem() {
  TestScene s;
  s.setSky({0.5f, 0.6f, 0.7f}, {0.5f, 0.6f, 0.7f});
  ShaderHandle matte = s.shader("Matte");
  Edit(matte)->setUniform1f("occlusion", 1);
  const auto mesh = bumpySphere(354);  // 501,264 triangles
  s.add(mesh, {matte});
  s.add(square(10), {matte}, moved(0, 0, -1));
  for (const Vec3f& lamp : kLamps) s.addLamp(lamp);
  // Must come before top() is read for the bare loop below.
  s.scene.update(s.source);

  const ViewSettings settings = fromEye({0, -3.2f, 1.5f}, {0, 0, -0.1f}, 0.45f, kWidth, kHeight);
  View view;
  BareLoop bare{s.scene.top(), settings};
  bench::compare(
      "a pass of 800 x 600, 500,000 triangles", 1.5,
      [&] {
        view.start(settings);
        view.refine(s.scene, 1);
      },
      [&] { bare.pass(); });
}

}  // namespace
}  // namespace zbq

int main() { zbq::compareThem(); }
