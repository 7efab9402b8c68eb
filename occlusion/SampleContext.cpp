/*
 * Turns each point of an array into the share of light that reaches it. `sampleRange` offsets the
 * point along its normal, takes directions from the thread's own sampler, and has `trace` cast
 * them four at a time into a sum of lost light, which becomes a share of the rays cast. `view`
 * casts a fixed number of rays, `viewAdaptive` stops once its estimate settles. Threads share only
 * the options, so each thread number needs a worker of its own.
 */
#include "occlusion/SampleContext.h"

#include "krLinear/operations.h"

namespace krOcclusion {

using krLinear::PointFlt;
using krLinear::VectorFlt;

namespace {

constexpr int kMostRays = 1 << 24;  // a float counts no further

// Rounds up to a multiple of 4, as rays are cast in fours: 0 gives 4, 5 gives 8.
int wholePackets(int rays) { return (std::clamp(rays, 1, kMostRays) + 3) / 4 * 4; }

Options usable(Options options) {
  options.numSamples = wholePackets(options.numSamples);
  options.adaptiveMaxSamples = wholePackets(options.adaptiveMaxSamples);
  options.adaptiveMinSamples =
      std::min(wholePackets(options.adaptiveMinSamples), options.adaptiveMaxSamples);
  options.adaptiveWindow = std::max(options.adaptiveWindow, 0);
  // An empty function would throw when `trace` calls it.
  options.useFalloff = options.useFalloff && options.falloff;
  return options;
}

}  // namespace

// The workers' samplers read m_options, which must therefore stay declared before m_workers.
SampleContext::SampleContext(int numThreads, const Options& options, const Octree& octree)
    : m_options(usable(options)),
      m_workers(numThreads, Worker{RaySampler(m_options), octree.makeTracer(), {}}) {
  krGeom::QuadRay::setBackfaceCullDistance(options.backfaceCullDistance);
}

void SampleContext::sampleRange(const SampleArray& array, int thread, int begin, int end) {
  Worker& worker = m_workers[thread];
  for (int i = begin; i < end; ++i) {
    const VectorFlt normal = array.normals[i];
    // Written so that a NaN length counts as no normal too.
    if (!(normal.length() > krLinear::epsilonTolFlt)) {
      array.values[i] = 0;
      if (array.shown) array.shown[i] = 0;
      continue;
    }
    if (m_options.sumOpenDirections) continue;
    // The index is that of the whole array, so a value doesn't depend on how the ranges are cut.
    worker.sampler.setPoint(i, array.period, krLinear::Normal(krLinear::Vector(normal)));
    const PointFlt origin = PointFlt(array.vertices[i]) + normal * m_options.normalOffset;
    const View seen = m_options.adaptive ? viewAdaptive(worker, origin) : view(worker, origin);
    array.values[i] = 1 - seen.shade;
    if (array.sky) array.sky[i] = seen.sky;
    if (array.shown && array.values[i] == 0 && isInsideBody(worker, origin)) array.shown[i] = 0;
  }
}

void SampleContext::trace(Worker& worker, const PointFlt& origin, const VectorFlt* four,
                          View& sum) const {
  krGeom::QuadRay rays(origin, four[0], four[1], four[2], four[3], m_options.useFalloff);
  worker.tracer.intersect(rays);
  for (int ray = 0; ray < 4; ++ray) {
    if (!rays.triHit(ray)) {
      sum.sky += four[ray].z > 0;
      continue;
    }
    const double weight =
        m_options.useFalloff ? m_options.falloff(rays.triIntersectionRayParam(ray)) : 1;
    // Negative and NaN weights add nothing, and no ray can take more than its own light.
    if (weight > 0) sum.shade += float(std::min(weight, 1.0));
  }
}

SampleContext::View SampleContext::view(Worker& worker, const PointFlt& origin) const {
  const std::vector<VectorFlt>& directions = worker.sampler.next(m_options.numSamples);
  View sum;
  for (int k = 0; k < m_options.numSamples; k += 4) trace(worker, origin, &directions[k], sum);
  return sum / m_options.numSamples;
}

SampleContext::View SampleContext::viewAdaptive(Worker& worker, const PointFlt& origin) const {
  std::vector<float>& estimates = worker.estimates;
  estimates.clear();
  View sum;
  for (int count = 4;; count += 4) {
    trace(worker, origin, worker.sampler.next(4).data(), sum);
    const float estimate = sum.shade / float(count);
    const auto agrees = [&](float earlier) {
      return std::abs(earlier - estimate) <= m_options.adaptiveTolerance;
    };
    const int window = std::min(m_options.adaptiveWindow, int(estimates.size()));
    // The window holds fewer estimates at first: with a minimum of 4 and a window of 3, the second
    // packet is compared with one estimate and may already end the loop. A window of 0 agrees with
    // anything, so the loop ends at the first packet beyond the minimum.
    if (count >= m_options.adaptiveMaxSamples ||
        (count > m_options.adaptiveMinSamples &&
         std::all_of(estimates.end() - window, estimates.end(), agrees)))
      return sum / count;
    estimates.push_back(estimate);
  }
}

// Whether a point is inside a solid body: from there one sees the backs of the body's walls, but in
// a dark room their fronts.
bool SampleContext::isInsideBody(Worker& worker, const PointFlt& origin) const {
  const std::vector<VectorFlt>& four = worker.sampler.next(4);
  krGeom::QuadRay rays(origin, four[0], four[1], four[2], four[3], true);
  worker.tracer.intersect(rays);
  int backs = 0;
  for (int ray = 0; ray < 4; ++ray) backs += rays.hitsBack(ray);
  // Three of the four rays must hit backs, so a single stray one doesn't decide.
  return backs > 2;
}

}  // namespace krOcclusion
