/*
 * Times computeAttributes against Embree on a wavy sphere, then eight threads against one. Both
 * bakers take the same points and options, and their mean values are printed side by side, since a
 * speed says little if the results differ. The peer traces in the calling thread, in packets of
 * four rays.
 */
#include <ctime>

#include "geometry/mesh/editing/MeshNormals.h"
#include "occlusion/RaySampler.h"
#include "occlusion/TestOccluders.h"
#include "occlusion/computeAttributes.h"
#include "platform/raytracer/zbq/embree.h"
#include "tools/Compare.h"

using namespace krOcclusion;

namespace {

constexpr int kEvery = 8;  // vertex that is baked, so that a round takes a second or two

// The indices are shared, so the mesh must outlive the scene. The vertices go into a buffer that
// Embree allocates, as it may read 16 bytes at a vertex and so run past the end of a packed array.
RTCScene makeScene(const krGeom::CompactMesh& mesh) {
  const RTCDevice device = rtcNewDevice("threads=1");
  const RTCScene scene = rtcNewScene(device);
  const RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
  std::copy_n(
      mesh.getVerticesRaw(), 3 * mesh.getNumVertices(),
      static_cast<float*>(rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0,
                                                  RTC_FORMAT_FLOAT3, 12, mesh.getNumVertices())));
  rtcSetSharedGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3,
                             mesh.getTrianglesRaw(), 0, 12, mesh.getNumTriangles());
  rtcCommitGeometry(geometry);
  rtcAttachGeometry(scene, geometry);
  rtcCommitScene(scene);
  return scene;
}

// The mean value, from the very same rays.
double bakeWithPeer(RTCScene scene, const Options& options, const krGeom::CompactMesh& points) {
  RaySampler sampler(options);
  long hits = 0;
  for (int i = 0; i < points.getNumVertices(); ++i) {
    const krLinear::VectorFlt normal = points.getNormals()[i];
    const auto origin = krLinear::PointFlt(points.getVertices()[i]) + normal * options.normalOffset;
    sampler.setPoint(i, 0, krLinear::Normal(krLinear::Vector(normal)));
    const auto& directions = sampler.next(options.numSamples);
    // Four directions are read at a time, so numSamples must be a multiple of 4; 128 rays make 32
    // packets.
    for (int k = 0; k < options.numSamples; k += 4) {
      // The braces zero what is not set below, so that the rays begin at distance 0.
      alignas(16) RTCRay4 rays{};
      alignas(16) const int valid[4] = {-1, -1, -1, -1};
      for (int j = 0; j < 4; ++j) {
        const krLinear::VectorFlt& d = directions[k + j];
        rays.org_x[j] = origin.x, rays.org_y[j] = origin.y, rays.org_z[j] = origin.z;
        rays.dir_x[j] = d.x, rays.dir_y[j] = d.y, rays.dir_z[j] = d.z;
        rays.tfar[j] = HUGE_VALF;
        // With all bits set, no geometry mask can shut the ray out.
        rays.mask[j] = -1;
      }
      rtcOccluded4(valid, scene, &rays);
      // A blocked ray comes back with tfar at minus infinity, a free one with tfar as it was.
      for (float far : rays.tfar) hits += far < 0;
    }
  }
  // 32 hits among the 128 rays of a single point would give 0.75.
  return 1 - double(hits) / options.numSamples / points.getNumVertices();
}

}  // namespace

int main() {
  krGeom::CompactMesh mesh = krGeom::test::makeWavySphere(700000);
  meshComputeNormals(mesh);
  // It gets vertices and normals but no triangles, so insetVertices moves nothing and both bakers
  // start their rays at the same places.
  const test::Mesh points = new krGeom::CompactMesh;
  points->resizeVertexArray(mesh.getNumVertices() / kEvery);
  points->allocNormalArray();
  for (int i = 0; i < points->getNumVertices(); ++i) {
    points->getVertices()[i] = mesh.getVertices()[i * kEvery];
    points->getNormals()[i] = mesh.getNormals()[i * kEvery];
  }
  krGeom::MeshAttributes* values = points->allocAttributes("value", 1);
  const Options options{.normalOffset = 0.002f};
  Octree octree;
  octree.initialize(&mesh, 12);
  const RTCScene scene = makeScene(mesh);
  const auto bake = [&] { computeAttributes(options, &octree, {points}, {values}, nullptr); };

  double peerMean = 0;
  std::printf("%d points against %d triangles\n", points->getNumVertices(), mesh.getNumTriangles());
  bench::compare(
      "128 rays a vertex, one thread", 3, bake,
      [&] { peerMean = bakeWithPeer(scene, options, *points); }, 2);
  double sum = 0;
  for (int i = 0; i < values->getNumElements(); ++i) sum += values->asFloat()[i];
  std::printf("  mean value %.5f, peer %.5f\n", sum / values->getNumElements(), peerMean);

  // On a busy machine only the processor time tells what the threads cost.
  std::clock_t onEight = 0, onOne = 0;
  const auto bakeOn = [&](int count, std::clock_t& used) {
    // Made before the first reading of the clock, so that setting up the threads is not counted.
    const test::Threads threads(count);
    // Subtracting here and adding after the bake lets repeated rounds sum up in the same variable.
    used -= std::clock();
    bake();
    used += std::clock();
  };
  bench::compare(
      "eight threads against one", 1 / 6.0, [&] { bakeOn(8, onEight); }, [&] { bakeOn(1, onOne); },
      2);
  // 1.00 would mean that sharing the work costs nothing, 1.25 that it takes a quarter more
  // processor time.
  std::printf("  processor time %.2f of that on one\n", double(onEight) / double(onOne));
}
