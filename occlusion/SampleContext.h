#pragma once

#include "occlusion/Octree.h"
#include "occlusion/RaySampler.h"

namespace krOcclusion {

// Borrowed points, and the place for one value of each.
struct SampleArray {
  int count = 0;
  int period = 0;  // see RaySampler::setPoint
  const krGeom::MeshVertex* vertices = nullptr;
  const krGeom::MeshNormal* normals = nullptr;
  float* values = nullptr;
  float* outerSides = nullptr;  // see OuterSides.h
};

// Casts the rays of one bake. It sets the distance from which back faces count for the whole
// process, so bakes that differ in that must not overlap.
class SampleContext {
 public:
  // Ray counts are brought to whole packets, at least one. The octree must not be empty.
  SampleContext(int numThreads, const Options& options, const Octree& octree);

  const Options& options() const { return m_options; }

  // Threads with different numbers may call at once.
  void findGround(const SampleArray& array, int thread);  // see OuterSides.h
  // A point without a normal gets 0.
  void sampleRange(const SampleArray& array, int thread, int begin, int end);

 private:
  struct alignas(64) Worker {  // no cache line in common with the next
    RaySampler sampler;
    krGeom::QuadRayTracer tracer;
    std::vector<float> estimates;
  };

  // The number or share of rays that hit anything, and of light that this takes.
  struct Cover {
    float hits = 0, shade = 0;
    void operator+=(const Cover& other) { hits += other.hits, shade += other.shade; }
    Cover operator/(float count) const { return {hits / count, shade / count}; }
  };

  // Of a point's rays to the side of `up`. Without `adaptive` it ends early when it has more hits
  // than that share.
  Cover coverOf(Worker& worker, const SampleArray& array, int point, const krLinear::VectorFlt& up,
                float mostHits) const;
  Cover trace(Worker& worker, const krLinear::PointFlt& origin,
              const krLinear::VectorFlt* four) const;
  Cover cover(Worker& worker, const krLinear::PointFlt& origin, float mostHits) const;
  Cover coverAdaptive(Worker& worker, const krLinear::PointFlt& origin) const;

  Options m_options;
  std::vector<Worker> m_workers;
};

}  // namespace krOcclusion
