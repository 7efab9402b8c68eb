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
  float* sky = nullptr;  // may be null: the share of the rays that leave the scene upwards
  unsigned char* shown = nullptr;  // may be null: becomes 0 without a normal and inside a body
};

// Casts the rays of one bake. It sets the distance from which back faces count for the whole
// process, so bakes that differ in that must not overlap.
class SampleContext {
 public:
  // Ray counts are brought to whole packets, at least one. The octree must not be empty.
  SampleContext(int numThreads, const Options& options, const Octree& octree);

  const Options& options() const { return m_options; }

  // Threads with different numbers may call at once. A point without a normal gets 0.
  void sampleRange(const SampleArray& array, int thread, int begin, int end);

 private:
  struct alignas(64) Worker {  // no cache line in common with the next
    RaySampler sampler;
    krGeom::QuadRayTracer tracer;
    std::vector<float> estimates;
  };

  // The light that a point's rays lose, and those that leave the scene upwards: first their sums,
  // then their shares.
  struct View {
    float shade = 0, sky = 0;
    View operator/(int rays) const { return {shade / float(rays), sky / float(rays)}; }
  };

  void trace(Worker& worker, const krLinear::PointFlt& origin, const krLinear::VectorFlt* four,
             View& sum) const;
  View view(Worker& worker, const krLinear::PointFlt& origin) const;
  View viewAdaptive(Worker& worker, const krLinear::PointFlt& origin) const;
  bool isInsideBody(Worker& worker, const krLinear::PointFlt& origin) const;

  Options m_options;
  std::vector<Worker> m_workers;
};

}  // namespace krOcclusion
