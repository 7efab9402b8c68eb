#include "occlusion/SampleContext.h"

#include <cmath>
#include <numbers>

#include "krLinear/operations.h"

namespace krOcclusion {

using krLinear::PointFlt;
using krLinear::VectorFlt;

namespace {

constexpr int kMostRays = 1 << 24;  // a float counts no further

constexpr float kSlips = 0.01f;  // the share of rays that may slip through the seams of a body

constexpr int kGroundSamples = 100;
constexpr float kGroundOpen = 0.6f;  // bowls and coats are darker inside
constexpr float kFromRim = 0.01f;    // of the way to the middle
constexpr float kFacesUp = 0.5f;
constexpr float kFacesDown = -0.5f;  // as roofs and table tops do that are wound the wrong way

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

void SampleContext::findGround(const SampleArray& array, int thread) {
  if (!m_options.bothSides || !array.outerSides) return;
  std::vector<krGeom::MeshVertex> points;
  std::vector<krGeom::MeshNormal> normals;
  VectorFlt sum(0, 0, 0);
  for (int k = 0; k < std::min(array.count, kGroundSamples); ++k) {
    const int i = int(std::fmod(k * std::numbers::phi, 1) * array.count);  // not all in one column
    const VectorFlt normal = array.normals[i];
    if (!(normal.length() > krLinear::epsilonTolFlt)) continue;
    if (array.outerSides[i] != 0 || normal.z < kFacesDown) return;
    points.push_back(array.vertices[i]);
    normals.push_back(array.normals[i]);
    sum += PointFlt(points.back()).asVector();
  }
  // On its rim a side of a box would see past the others.
  const float count = float(points.size());
  for (krGeom::MeshVertex& point : points) {
    const VectorFlt moved = PointFlt(point).asVector() * (1 - kFromRim) + sum * (kFromRim / count);
    point = {moved.x, moved.y, moved.z};
  }
  const SampleArray samples{int(points.size()), array.period, points.data(), normals.data()};
  float open = 0;
  for (int i = 0; i < samples.count; ++i) {
    const VectorFlt normal = normals[i];
    if (coverOf(m_workers[thread], samples, i, -normal, 0).hits > 0) return;
    // Walls around a floor are no lid if they are too far away to take light. What faces sideways
    // may be such a wall, wound inwards: its light side is outside, so all that is before it
    // counts.
    const Cover above = coverOf(m_workers[thread], samples, i, normal, 1);
    open += 1 - (normal.z > kFacesUp ? above.shade : above.hits);
  }
  if (open > kGroundOpen * count) std::fill_n(array.outerSides, array.count, 1.0f);
}

void SampleContext::sampleRange(const SampleArray& array, int thread, int begin, int end) {
  Worker& worker = m_workers[thread];
  for (int i = begin; i < end; ++i) {
    VectorFlt normal = array.normals[i];
    if (!(normal.length() > krLinear::epsilonTolFlt)) {
      array.values[i] = 0;
      continue;
    }
    if (m_options.sumOpenDirections) continue;
    const float outerSide = m_options.bothSides && array.outerSides ? array.outerSides[i] : 0;
    if (outerSide < 0) normal = -normal;
    // The hits decide, as the walls within a body that is nearly closed may be too far away to take
    // light. In a closed room all rays hit on both sides: there the lighter one counts.
    Cover seen = coverOf(worker, array, i, normal, 1);
    if (m_options.bothSides && outerSide == 0) {
      const Cover behind = coverOf(worker, array, i, -normal, seen.hits + kSlips);
      const float more = behind.hits - seen.hits;
      if (more < -kSlips || (more <= kSlips && behind.shade < seen.shade)) seen = behind;
    }
    array.values[i] = 1 - seen.shade;
  }
}

SampleContext::Cover SampleContext::coverOf(Worker& worker, const SampleArray& array, int point,
                                            const VectorFlt& up, float mostHits) const {
  worker.sampler.setPoint(point, array.period, krLinear::Normal(krLinear::Vector(up)));
  const PointFlt origin = PointFlt(array.vertices[point]) + up * m_options.normalOffset;
  return m_options.adaptive ? coverAdaptive(worker, origin) : cover(worker, origin, mostHits);
}

SampleContext::Cover SampleContext::trace(Worker& worker, const PointFlt& origin,
                                          const VectorFlt* four) const {
  krGeom::QuadRay rays(origin, four[0], four[1], four[2], four[3], m_options.useFalloff);
  worker.tracer.intersect(rays);
  Cover sum;
  for (int ray = 0; ray < 4; ++ray) {
    if (!rays.triHit(ray)) continue;
    const double weight =
        m_options.useFalloff ? m_options.falloff(rays.triIntersectionRayParam(ray)) : 1;
    ++sum.hits;
    if (weight > 0) sum.shade += float(std::min(weight, 1.0));
  }
  return sum;
}

SampleContext::Cover SampleContext::cover(Worker& worker, const PointFlt& origin,
                                          float mostHits) const {
  const std::vector<VectorFlt>& directions = worker.sampler.next(m_options.numSamples);
  const float count = float(m_options.numSamples);
  Cover sum;
  for (int k = 0; k < m_options.numSamples && sum.hits <= mostHits * count; k += 4)
    sum += trace(worker, origin, &directions[k]);
  return sum / count;
}

SampleContext::Cover SampleContext::coverAdaptive(Worker& worker, const PointFlt& origin) const {
  std::vector<float>& estimates = worker.estimates;
  estimates.clear();
  Cover sum;
  for (int count = 4;; count += 4) {
    sum += trace(worker, origin, worker.sampler.next(4).data());
    const float estimate = sum.shade / count;
    const auto agrees = [&](float earlier) {
      return std::abs(earlier - estimate) <= m_options.adaptiveTolerance;
    };
    const int window = std::min(m_options.adaptiveWindow, int(estimates.size()));
    if (count >= m_options.adaptiveMaxSamples ||
        (count > m_options.adaptiveMinSamples &&
         std::all_of(estimates.end() - window, estimates.end(), agrees)))
      return sum / count;
    estimates.push_back(estimate);
  }
}

}  // namespace krOcclusion
