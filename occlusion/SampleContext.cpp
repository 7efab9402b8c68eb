#include "occlusion/SampleContext.h"

#include "krLinear/operations.h"

namespace krOcclusion {

using krLinear::PointFlt;
using krLinear::VectorFlt;

namespace {

constexpr int kMostRays = 1 << 24;  // a float counts no further

int wholePackets(int rays) { return (std::clamp(rays, 1, kMostRays) + 3) / 4 * 4; }

Options usable(Options options) {
  options.numSamples = wholePackets(options.numSamples);
  options.adaptiveMaxSamples = wholePackets(options.adaptiveMaxSamples);
  options.adaptiveMinSamples =
      std::min(wholePackets(options.adaptiveMinSamples), options.adaptiveMaxSamples);
  options.adaptiveWindow = std::max(options.adaptiveWindow, 0);
  options.useFalloff = options.useFalloff && options.falloff;
  return options;
}

}  // namespace

SampleContext::SampleContext(int numThreads, const Options& options, const Octree& octree)
    : m_options(usable(options)),
      m_workers(numThreads, Worker{RaySampler(m_options), octree.makeTracer(), {}}) {
  krGeom::QuadRay::setBackfaceCullDistance(options.backfaceCullDistance);
}

void SampleContext::sampleRange(const SampleArray& array, int thread, int begin, int end) {
  Worker& worker = m_workers[thread];
  for (int i = begin; i < end; ++i) {
    const VectorFlt normal = array.normals[i];
    if (!(normal.length() > krLinear::epsilonTolFlt)) {
      array.values[i] = 0;
      continue;
    }
    if (m_options.sumOpenDirections) continue;
    const auto openShare = [&](const VectorFlt& up) {
      worker.sampler.setPoint(i, array.period, krLinear::Normal(krLinear::Vector(up)));
      const PointFlt origin = PointFlt(array.vertices[i]) + up * m_options.normalOffset;
      return 1 - (m_options.adaptive ? coveredShareAdaptive(worker, origin)
                                     : coveredShare(worker, origin));
    };
    array.values[i] = openShare(normal);
    if (m_options.bothSides) array.values[i] = std::max(array.values[i], openShare(-normal));
  }
}

// The sum of the weights of the hits.
float SampleContext::trace(Worker& worker, const PointFlt& origin, const VectorFlt* four) const {
  krGeom::QuadRay rays(origin, four[0], four[1], four[2], four[3], m_options.useFalloff);
  worker.tracer.intersect(rays);
  float sum = 0;
  for (int ray = 0; ray < 4; ++ray) {
    if (!rays.triHit(ray)) continue;
    const double weight =
        m_options.useFalloff ? m_options.falloff(rays.triIntersectionRayParam(ray)) : 1;
    if (weight > 0) sum += float(std::min(weight, 1.0));
  }
  return sum;
}

float SampleContext::coveredShare(Worker& worker, const PointFlt& origin) const {
  const std::vector<VectorFlt>& directions = worker.sampler.next(m_options.numSamples);
  float sum = 0;
  for (int k = 0; k < m_options.numSamples; k += 4) sum += trace(worker, origin, &directions[k]);
  return sum / m_options.numSamples;
}

float SampleContext::coveredShareAdaptive(Worker& worker, const PointFlt& origin) const {
  std::vector<float>& estimates = worker.estimates;
  estimates.clear();
  float sum = 0;
  for (int count = 4; count <= m_options.adaptiveMaxSamples; count += 4) {
    sum += trace(worker, origin, worker.sampler.next(4).data());
    const float estimate = sum / count;
    const auto agrees = [&](float earlier) {
      return std::abs(earlier - estimate) <= m_options.adaptiveTolerance;
    };
    const int window = std::min(m_options.adaptiveWindow, int(estimates.size()));
    if (count > m_options.adaptiveMinSamples &&
        std::all_of(estimates.end() - window, estimates.end(), agrees))
      return estimate;
    estimates.push_back(estimate);
  }
  return estimates.back();
}

}  // namespace krOcclusion
