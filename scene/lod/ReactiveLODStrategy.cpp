/*
 * Chooses the level of detail for one group from the quality mode, its distance, its place on the
 * screen and the time that frames take. setData attaches the group, updateStatistics picks the
 * rule for the current mode, and automaticQuality weighs the measurements and limits the result to
 * the group's levels. Each strategy remembers its last level, from which the next automatic choice
 * starts, while sGain is shared by all of them and so carries what one learns over to the others.
 */
#include "scene/lod/ReactiveLODStrategy.h"

#include <numbers>

#include "support/application/PerformanceMonitor.h"

namespace krScene {

using krSupport::PerformanceMonitor;

namespace {

// How much distance counts. It grows while frames are too slow and shrinks while they are fast.
float sGain = 1;

// Levels stay while the time of a frame, over the longest allowed, lies between these.
constexpr float kLowestSteadyLoad = 1 / 1.15f, kHighestSteadyLoad = 1 / 0.55f;
constexpr int kAveragedFrames = 3;

}  // namespace

// The pointer must have been a LodGroup* when it became void*, since the cast can't adjust it. The
// old monitoring ends first, or the deletion of the former group would clear the new pointer.
void ReactiveLODStrategy::setData(void* lodGroup) {
  clearMonitoredDeletions();
  m_group = static_cast<LodGroup*>(lodGroup);
  if (!m_group) return;
  monitorDeletion(*m_group);
  m_minLevel = 0;
  m_maxLevel = m_group->childCount() - 1;
}

void ReactiveLODStrategy::reset() { sGain = 1; }

void ReactiveLODStrategy::updateStatistics(float distance, const krLinear::ProjMatrix& projection) {
  if (!m_group) return;
  const PerformanceMonitor& monitor = PerformanceMonitor::instance();
  m_currentLevel = 0;
  switch (monitor.getQualityMode()) {
    case PerformanceMonitor::kAutomaticQuality: {
      krSupport::BoundingBox box, screenBox;
      m_group->getBoundingBox(box);
      if (box.isUnbounded()) return;
      transformToScreenSpace(box, projection, screenBox);
      m_lastLevel = m_currentLevel = automaticQuality(distance, screenBox);
      return;
    }
    case PerformanceMonitor::kFixedQuality:
      m_lastLevel = m_currentLevel = levelForQuality(*m_group, monitor.getQualityLevel());
      return;
    case PerformanceMonitor::kFullQuality:
      // m_lastLevel stays untouched, so automatic quality later resumes from the level it had
      // before.
      m_currentLevel = m_maxLevel;
      return;
  }
}

int ReactiveLODStrategy::automaticQuality(float distance, const krSupport::BoundingBox& screenBox) {
  const PerformanceMonitor& monitor = PerformanceMonitor::instance();
  m_maxLevel = m_group->childCount() - 1;
  m_minLevel = std::min(levelForQuality(*m_group, monitor.getQualityLevel()), m_maxLevel);

  const double frameTime = monitor.getAverageFrameTime(kAveragedFrames);
  // Above 1 frames are too slow: with at least 20 frames per second wanted, 0.06 s gives 1.2,
  // which lies in the steady range.
  const float load = float(monitor.getMinFPS() * frameTime);
  if (frameTime > 0) {
    if (m_lastLevel >= 0 && load > kLowestSteadyLoad && load < kHighestSteadyLoad)
      return clamp(m_lastLevel);
    // Moves the gain a tenth of the way towards gain times load: from 1, a load of 2 leads to 1.1.
    // The lower bound keeps it off zero, from which no factor could raise it again.
    sGain = std::clamp(sGain * 0.9f + sGain * load * 0.1f, 0.001f, 100.0f);
  }

  float area, offset;
  calculateNormalizedScreenData(screenBox, area, offset);
  constexpr float kQuarterTurn = std::numbers::pi_v<float> / 2;
  const float span = m_maxLevel - m_minLevel + 2;
  const float byOffset = m_maxLevel - std::sin(offset * kQuarterTurn) * span + m_minLevel;
  // With a gain of 1 and levels 0 to 3, a distance of 999 costs log10(1000) = 3 levels and so asks
  // for level 0.
  const float byDistance = m_maxLevel - std::log10(sGain * distance + 1);
  const float byArea = m_maxLevel - std::cos(area * kQuarterTurn) * span + m_minLevel;
  const float wanted = (byOffset + 2 * byDistance + 2 * byArea) / 5 + 0.5f;
  if (!std::isfinite(wanted)) return clamp(m_lastLevel);  // a corner lies in the plane of the eye
  // Under load the level drops to the wanted one at once, from 3 to 0 if need be; with time to
  // spare it is the rise that happens at once.
  if (load > 1) return clamp(wanted < m_lastLevel ? int(wanted) : m_lastLevel + 1);
  return clamp(wanted > m_lastLevel ? int(wanted) : m_lastLevel - 1);
}

}  // namespace krScene
