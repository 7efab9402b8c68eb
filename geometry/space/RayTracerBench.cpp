/*
 * Times the tracers against Embree on the same mesh and rays, and prints the hits of both sides so
 * that a difference shows. The octree, its triangle lists and the Embree scene are built once,
 * before any timing, and one set of random packets serves both comparisons. The first traces whole
 * packets for any hit; the second takes only the first ray of each packet, turned round, for the
 * nearest hit.
 */
#include <random>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/queries/OctreePartition.h"
#include "geometry/space/RayTracer.h"
#include "platform/raytracer/zbq/embree.h"
#include "tools/Compare.h"

namespace {

using krGeom::CompactMesh;
using krLinear::PointFlt;
using krLinear::Vector;
using krLinear::VectorFlt;

// The loops below unpack this by structured binding, so the order of the members matters.
struct Packet {
  PointFlt origin;
  VectorFlt directions[4];
};

// Copies the mesh into buffers that Embree allocates. The geometry has to be committed before the
// scene that it is attached to.
RTCScene makeScene(RTCDevice device, const CompactMesh& mesh) {
  const RTCScene scene = rtcNewScene(device);
  const RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
  // The stride of 12 bytes is three floats here and three indices below, so the mesh's own
  // vertices and triangles must have just that layout.
  std::copy_n(
      mesh.getVertices(), mesh.getNumVertices(),
      static_cast<krGeom::MeshVertex*>(rtcSetNewGeometryBuffer(
          geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, 12, mesh.getNumVertices())));
  std::copy_n(
      mesh.getTriangles(), mesh.getNumTriangles(),
      static_cast<krGeom::MeshTriangle*>(rtcSetNewGeometryBuffer(
          geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 12, mesh.getNumTriangles())));
  rtcCommitGeometry(geometry);
  rtcAttachGeometry(scene, geometry);
  // The scene has held its own reference since the attachment; this gives up ours.
  rtcReleaseGeometry(geometry);
  rtcCommitScene(scene);
  return scene;
}

}  // namespace

int main() {
  const CompactMesh mesh = krGeom::test::makeWavySphere(400000);
  const krGeom::Octree octree = krGeom::test::makeOctree(mesh, 16);
  krGeom::OctreeTris tris;
  computeOctreeTris(mesh, octree, tris);
  const RTCDevice device = rtcNewDevice("threads=1");
  const RTCScene scene = makeScene(device, mesh);

  // From points just above the surface in all directions outside, 64 rays each, as for ambient
  // occlusion.
  std::mt19937 random(1);
  std::uniform_real_distribution<float> number(-1, 1);
  std::vector<Packet> packets(100000);
  krGeom::MeshVertex v{};
  for (Packet& packet : packets) {
    // A new vertex for every 16 packets: 16 times 4 makes the 64 rays, and 100,000 packets make
    // 6,250 points.
    if ((&packet - packets.data()) % 16 == 0) {
      v = mesh.getVertices()[random() % mesh.getNumVertices()];
    }
    // The position doubles as the outward direction, which suits a sphere around the origin. A
    // thousandth of it lifts the start off the surface.
    const VectorFlt out(v.x, v.y, v.z);
    packet.origin = PointFlt(v) + out * 0.001f;
    for (VectorFlt& d : packet.directions) {
      d = {number(random), number(random), number(random)};
      // Turns directions that point below the surface to the outer side.
      if (d * out < 0) d.reverse();
    }
  }

  long hits = 0, peerHits = 0;
  krGeom::QuadRayTracer quadTracer(octree, tris, &mesh);
  bench::compare(
      "100,000 packets of four rays, any hit", 2.5,
      [&] {
        // Zeroed within the run, so that the count is that of one run, however many there are.
        hits = 0;
        for (const auto& [origin, d] : packets) {
          krGeom::QuadRay rays(origin, d[0], d[1], d[2], d[3], false);
          quadTracer.intersect(rays);
          for (int i = 0; i < 4; ++i) hits += rays.triHit(i);
        }
      },
      [&] {
        peerHits = 0;
        for (const auto& [origin, d] : packets) {
          alignas(16) RTCRay4 rays{};
          alignas(16) const int valid[4] = {-1, -1, -1, -1};
          for (int i = 0; i < 4; ++i) {
            rays.org_x[i] = origin.x, rays.org_y[i] = origin.y, rays.org_z[i] = origin.z;
            rays.dir_x[i] = d[i].x, rays.dir_y[i] = d[i].y, rays.dir_z[i] = d[i].z;
            rays.tfar[i] = HUGE_VALF;
            // All bits set, so that no geometry is masked out.
            rays.mask[i] = -1;
          }
          rtcOccluded4(valid, scene, &rays);
          // Embree marks an occluded ray by a tfar of minus infinity and leaves it alone
          // otherwise.
          for (int i = 0; i < 4; ++i) peerHits += rays.tfar[i] < 0;
        }
      });
  std::printf("  %ld hits, peer %ld\n", hits, peerHits);

  krGeom::RayTracer tracer(octree, tris, &mesh);
  tracer.setFindNearestHit(true);
  bench::compare(
      "100,000 single rays, nearest hit", 5,
      [&] {
        hits = 0;
        // Reversed, the ray heads inwards, where the surface is near.
        for (const auto& [origin, d] : packets) hits += tracer.intersect(origin, Vector(-d[0]));
      },
      [&] {
        peerHits = 0;
        for (const auto& [origin, d] : packets) {
          RTCRayHit ray{};
          ray.ray.org_x = origin.x, ray.ray.org_y = origin.y, ray.ray.org_z = origin.z;
          ray.ray.dir_x = -d[0].x, ray.ray.dir_y = -d[0].y, ray.ray.dir_z = -d[0].z;
          ray.ray.tfar = HUGE_VALF;
          ray.ray.mask = -1;
          // Stays like this on a miss, so it must be set before the call.
          ray.hit.geomID = RTC_INVALID_GEOMETRY_ID;
          rtcIntersect1(scene, &ray);
          peerHits += ray.hit.geomID != RTC_INVALID_GEOMETRY_ID;
        }
      });
  std::printf("  %ld hits, peer %ld\n", hits, peerHits);
}
