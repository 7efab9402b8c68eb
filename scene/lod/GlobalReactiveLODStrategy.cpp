// A feedback controller with a dead band. Each frame it ranks the groups by how much they matter
// and moves a share of them by one level; the share grows with the frame rate's error and shrinks
// each time the direction turns. O(n log n) for a frame that adjusts.
#include "scene/lod/GlobalReactiveLODStrategy.h"

#include <numbers>
#include <optional>
#include <unordered_map>
#include <vector>

#include "scene/lod/ReactiveLODStrategy.h"
#include "support/application/PerformanceMonitor.h"

namespace krScene {

using krSupport::PerformanceMonitor;

namespace {

constexpr double kBandStep = 0.05;      // of the frame rate, for each unit of the dead band
constexpr int kBandAfterSettling = 10;  // it narrows by one with each frame inside it
constexpr int kBandAfterViewChange = 2;
constexpr int kMostReversals = 2;  // after more the controller holds still
constexpr int kFramesToForgetReversals = 20;
constexpr int kFramesToBeStable = 10;  // and the most that are averaged

const PerformanceMonitor& monitor() { return PerformanceMonitor::instance(); }

// Gives -1 for a level without details or not yet compiled, which callers can tell from a compiled
// level with 0 vertices.
int vertexCount(const LodGroup& group, int level) {
  const kr::Reference<DetailInfo> info = group.getDetailInfo(level);
  return info && info->isCompiled() ? info->getVertexCount() : -1;
}

// How much the group's detail is worth; 0 for one that is to be left alone.
float calculateValue(const LodGroup& group) {
  const int level = group.getCurrentLevel();
  const bool mayBeHidden = group.getPriority() > LodGroup::kPriority1;
  if (level < 0 || (group.childCount() == 1 && !mayBeHidden)) return 1;
  const int vertices = vertexCount(group, level);
  // The present level isn't compiled yet, so the group stays out of the ranking until it is.
  if (vertices < 0) return 0;
  // Ends at the present level at the latest, since that was just found compiled.
  int finest = group.childCount() - 1;
  while (vertexCount(group, finest) < 0) --finest;
  const int finestVertices = vertexCount(group, finest);
  const LodGroup::Statistics& seen = group.getStatistics();
  // Written as a negation so that an area that is not a number also counts as unseen.
  if (finestVertices == 0 || !(seen.screenArea > 0)) return 0;

  const float detail = 0.9f + 0.1f * float(vertices / finestVertices);
  const float nearness = seen.viewValue > 1 ? 1 / seen.viewValue : 1;
  // For a group that can't be hidden, with view value 2, area 0.4 and offset 0, nearness is 0.5,
  // the area term 0.5 * 0.4 * 0.75 = 0.15 and the offset term 0.2. At offset 1 the cosine brings
  // the latter to 0.
  return 0.05f * int(group.getPriority()) +
         nearness * seen.screenArea * (mayBeHidden ? 0.55f : 0.75f) +
         0.2f * std::cos(seen.screenOffset * std::numbers::pi_v<float> / 2) + 0.05f * detail;
}

// Both tell whether there was a step to take.
bool increaseLevel(LodGroup& group) {
  // Coming back into view at level 0 is a whole step; finer levels take further calls.
  if (group.getDoNotDisplay()) {
    group.setDoNotDisplay(false);
    group.setCurrentLevel(0);
    return true;
  }
  const int next = group.getCurrentLevel() + 1;
  if (next >= group.childCount()) return false;
  group.setCurrentLevel(next);
  return true;
}

bool decreaseLevel(LodGroup& group, int quality) {
  const int level = group.getCurrentLevel();
  // Hiding is tested before the floor set by the quality, as a group at level 0 would otherwise
  // have no step left to give.
  if (level == 0 && group.getPriority() == LodGroup::kPriority2 && !group.getDoNotDisplay())
    group.setDoNotDisplay(true);
  else if (level > levelForQuality(group, quality))
    group.setCurrentLevel(level - 1);
  else if (level == -1)
    group.setCurrentLevel(0);
  else
    return false;
  return true;
}

// Holds the groups of all strategies and, once a frame, brings their levels in line with the
// monitor's quality mode. Changes in the monitor or the view only set flags or counters; step()
// acts on them, except that bind() and reset() set starting levels at once. In automatic mode the
// measured rate is compared with the one aimed at, and a deviation outside the dead band moves
// some groups by one level.
class Controller {
 public:
  static Controller& instance() {
    static Controller& controller = *new Controller;  // strategies may outlive static objects
    return controller;
  }

  void bind(LodGroup& group);
  void unbind(LodGroup& group);
  void step();
  void reset();
  bool isStable();
  void onViewChanged();

 private:
  struct LodRecord {
    int level;
    bool doNotDisplay;
  };
  struct Binding {
    // Several strategies may share a group; the entry goes when the last of them lets go.
    int strategies = 0;
    long serial = 0;                    // decides between groups of equal value
    std::optional<LodRecord> recorded;  // when the automatic mode was left
  };
  struct LODValue {
    float value;
    long serial;
    LodGroup* group;

    // Compares in the order of declaration, so value has to stay before serial. The address
    // decides last and, with distinct serials, is not reached.
    auto operator<=>(const LODValue&) const = default;
  };

  template <class Visit>
  void forEachGroup(Visit visit);
  void followQualityMode();
  int startLevel(const LodGroup& group) const;
  void invalidateLODs();
  void stabilize(double fps);
  void stepAutomatic(double fps);
  bool adjustLODs(double fps);
  bool moveLODs(bool coarser, double share);
  void setLODs(int quality, bool force);
  void recordLODConfiguration();
  void restoreLODConfiguration();

  // The pointers own nothing: a group has to be unbound before its address becomes invalid.
  std::unordered_map<LodGroup*, Binding> m_groups;
  long m_lastSerial = 0;

  int m_qualityMode = monitor().getQualityMode();
  int m_qualityLevel = monitor().getQualityLevel();
  bool m_qualityModeDirty = true, m_qualityLevelDirty = true;

  double m_targetFrameRate = monitor().getMinFPS();
  double m_stableFrameRate = m_targetFrameRate;  // what it aims at: the target, or what is possible
  // Frames since the last adjustment or invalidation; step() lets it reach 21 at most.
  int m_stableFrameCount = 0;
  // With a step of 0.05, a factor of 10 tolerates deviations below 0.5 and one of 2 those below
  // 0.1. A factor of 0 is treated as 1, so 0.05 is the narrowest band.
  int m_stabilizationFactor = 0;  // the width of the dead band
  int m_oscillationCount = 0;
  bool m_wasTooSlow = false;
};

// A change of level sends signals, and their handlers may end groups.
template <class Visit>
void Controller::forEachGroup(Visit visit) {
  // The addresses are copied because an unbind during a visit would invalidate an iterator of the
  // map. Each is looked up again before it is dereferenced.
  std::vector<LodGroup*> groups;
  for (const auto& entry : m_groups) groups.push_back(entry.first);
  for (LodGroup* group : groups)
    if (m_groups.contains(group)) visit(*group);
}

void Controller::bind(LodGroup& group) {
  // Comes first because startLevel() goes by m_qualityMode.
  followQualityMode();
  Binding& binding = m_groups[&group];
  // Only the first strategy of a group draws a serial, so a second one doesn't change the group's
  // rank.
  if (binding.strategies++ == 0) binding.serial = ++m_lastSerial;
  group.setCurrentLevel(startLevel(group));
}

void Controller::unbind(LodGroup& group) {
  // The group must be bound, else the lookup would add an entry with a count of -1. Only the
  // address is used, not the group itself.
  if (--m_groups[&group].strategies == 0) m_groups.erase(&group);
}

int Controller::startLevel(const LodGroup& group) const {
  const bool fixed = m_qualityMode == PerformanceMonitor::kFixedQuality;
  // Reads the monitor's level directly, as m_qualityLevel lags behind until the next step.
  return fixed ? levelForQuality(group, monitor().getQualityLevel()) : 0;
}

// Asks rather than listens, since the monitor's signal comes on the thread that sets it.
void Controller::followQualityMode() {
  if (const int mode = monitor().getQualityMode(); mode != m_qualityMode) {
    invalidateLODs();
    m_qualityMode = mode;
    m_qualityModeDirty = true;
  }
  // m_qualityLevel keeps its old value here; the step that applies the new level stores it.
  if (monitor().getQualityLevel() != m_qualityLevel) m_qualityLevelDirty = true;
}

void Controller::invalidateLODs() {
  // Drops a rate that was accepted as the best possible and aims at the target again, with
  // averaging and the count of reversals started afresh.
  m_stableFrameRate = m_targetFrameRate;
  m_oscillationCount = m_stableFrameCount = 0;
}

void Controller::stabilize(double fps) {
  m_stableFrameRate = fps;
  m_stabilizationFactor = kBandAfterSettling;
}

void Controller::onViewChanged() {
  invalidateLODs();
  // Widens the band but doesn't narrow it: a factor of 10 left from settling stays 10.
  m_stabilizationFactor = std::max(m_stabilizationFactor, kBandAfterViewChange);
}

bool Controller::isStable() {
  followQualityMode();
  // A change not yet applied by step() makes this false in every mode. In automatic mode 11 frames
  // without an adjustment are needed as well.
  return !m_qualityModeDirty && !m_qualityLevelDirty &&
         (m_qualityMode != PerformanceMonitor::kAutomaticQuality ||
          m_stableFrameCount > kFramesToBeStable);
}

void Controller::reset() {
  m_qualityMode = monitor().getQualityMode();
  m_qualityLevel = monitor().getQualityLevel();
  m_qualityModeDirty = m_qualityLevelDirty = true;
  m_targetFrameRate = monitor().getMinFPS();
  invalidateLODs();
  m_stabilizationFactor = 0;
  m_wasTooSlow = false;
  forEachGroup([&](LodGroup& group) { group.setCurrentLevel(startLevel(group)); });
}

void Controller::step() {
  followQualityMode();
  // Only frames drawn with the present levels count.
  m_stableFrameCount = std::min(m_stableFrameCount, kFramesToForgetReversals) + 1;
  // The average grows with the count: one frame right after an adjustment, then two, up to ten, so
  // that frames drawn with the former levels stay out.
  const double frameTime =
      monitor().getAverageFrameTime(std::min(m_stableFrameCount, kFramesToBeStable));
  const double fps = frameTime > 0 ? 1 / frameTime : 0;
  // Returns before the flags are cleared, so a change of mode or level waits until there is a
  // group to apply it to.
  if (m_groups.empty()) return;

  if (m_qualityMode == PerformanceMonitor::kAutomaticQuality) {
    stepAutomatic(fps);
  } else if (const bool fixed = m_qualityMode == PerformanceMonitor::kFixedQuality;
             fixed || m_qualityMode == PerformanceMonitor::kFullQuality) {
    // Has to come before setLODs(), which overwrites the levels and the hidden state recorded
    // here.
    if (m_qualityModeDirty) recordLODConfiguration();
    if (m_qualityLevelDirty) m_qualityLevel = monitor().getQualityLevel();
    // Repeated in each frame of these modes, which also reaches groups bound in the meantime.
    setLODs(fixed ? m_qualityLevel : 100, fixed);
  }
  m_qualityModeDirty = m_qualityLevelDirty = false;
}

void Controller::stepAutomatic(double fps) {
  // If the quality level has changed too, m_qualityLevel stays old here, so followQualityMode()
  // raises that flag again in the next frame.
  if (m_qualityModeDirty) return restoreLODConfiguration();
  if (m_qualityLevelDirty) {
    invalidateLODs();
    m_qualityLevel = monitor().getQualityLevel();
    // Only lifts groups that are below the new quality. Those above it come down step by step, if
    // the frame rate demands it.
    return setLODs(m_qualityLevel, false);
  }
  if (m_targetFrameRate != monitor().getMinFPS()) {
    m_targetFrameRate = monitor().getMinFPS();
    invalidateLODs();
  }
  if (fps == 0) return;  // nothing has been measured yet
  // Starting the count again keeps the next average to frames drawn after the adjustment.
  if (adjustLODs(fps)) m_stableFrameCount = 0;
  if (m_stableFrameCount > kFramesToForgetReversals) {
    // After more than two reversals adjustLODs() holds still, so the count climbs to 21. Then the
    // rate reached is accepted as the aim and the reversals are forgotten.
    if (m_oscillationCount > kMostReversals) stabilize(fps);
    m_oscillationCount = 0;
  }
}

// Whether the frames so far no longer tell what the next will take.
bool Controller::adjustLODs(double fps) {
  // Positive when too slow: aiming at 30 with 24 measured gives 6 / 24 = 0.25. That is inside a
  // band of factor 10, which is 0.5, but outside the narrowest, 0.05.
  const double deviation = (m_stableFrameRate - fps) / fps;
  if (std::abs(deviation) < kBandStep * std::max(m_stabilizationFactor, 1)) {
    if (m_stabilizationFactor > 0) --m_stabilizationFactor;
    return false;
  }
  if (m_oscillationCount > kMostReversals) return false;
  // The deviation was measured against the accepted rate; from the next frame on the target counts
  // again.
  m_stableFrameRate = m_targetFrameRate;
  const bool tooSlow = deviation > 0;
  // A turn moves no levels in this frame. It is only counted, and true makes the caller measure
  // afresh before anything moves the other way.
  if (std::exchange(m_wasTooSlow, tooSlow) != tooSlow) {
    ++m_oscillationCount;
    return true;
  }
  // A deviation of 0.25 after one reversal gives a share of 0.25 / 2 = 0.125, which is 5 of 40
  // ranked groups.
  if (moveLODs(tooSlow, std::min(1.0, std::abs(deviation)) / (m_oscillationCount + 1))) return true;
  // No group had a step left in this direction, so the present rate is taken as what is possible.
  stabilize(fps);
  return false;
}

// Takes detail from the groups that matter least, or gives it to those that matter most.
bool Controller::moveLODs(bool coarser, double share) {
  std::vector<LODValue> ranking;
  for (const auto& [group, binding] : m_groups) {
    if (!group->hasChildren() || !group->isDisplayed() || group->getIsDeleted()) continue;
    const float value = calculateValue(*group);
    // The negative value puts the groups that matter most first in the same ascending sort.
    if (value > 0) ranking.push_back({coarser ? value : -value, binding.serial, group});
  }
  std::sort(ranking.begin(), ranking.end());
  // At least one group may move, however small the share.
  const int most = std::max(1, int(double(ranking.size()) * share));
  int moved = 0;
  for (const LODValue& entry : ranking) {
    // The signals of an earlier move may have unbound this group, so its pointer is checked before
    // use.
    if (!m_groups.contains(entry.group)) continue;
    // Groups without a step to take add 0, so they don't use up the share and the next in rank
    // gets its turn.
    moved += coarser ? decreaseLevel(*entry.group, m_qualityLevel) : increaseLevel(*entry.group);
    if (moved == most) break;
  }
  return moved > 0;
}

// Without force finer levels stay.
void Controller::setLODs(int quality, bool force) {
  forEachGroup([&](LodGroup& group) {
    const int level = levelForQuality(group, quality);
    group.setDoNotDisplay(false);
    if (force || group.getCurrentLevel() < level) group.setCurrentLevel(level);
  });
}

void Controller::recordLODConfiguration() {
  for (auto& [group, binding] : m_groups) {
    // Cleared first, so that a group now out of view doesn't later get back an older record.
    binding.recorded.reset();
    if (group->getStatistics().screenArea > 0)
      binding.recorded = {group->getCurrentLevel(), group->getDoNotDisplay()};
  }
}

void Controller::restoreLODConfiguration() {
  forEachGroup([&](LodGroup& group) {
    const std::optional<LodRecord> record = m_groups[&group].recorded;
    if (!record) return;
    group.setDoNotDisplay(record->doNotDisplay);
    group.setCurrentLevel(record->level);
  });
}

}  // namespace

GlobalReactiveLODStrategy::GlobalReactiveLODStrategy() { Controller::instance(); }

void GlobalReactiveLODStrategy::setData(void* lodGroup) {
  // Gives up the former group first, even if it is the same one, so that a strategy counts once.
  unbind();
  m_group = static_cast<LodGroup*>(lodGroup);
  if (!m_group) return;
  monitorDeletion(*m_group);
  Controller::instance().bind(*m_group);
}

// Serves setData(), the deletion of the group and the destructor. The pointer is cleared on the
// way, so a second call doesn't lower the count again.
void GlobalReactiveLODStrategy::unbind() {
  clearMonitoredDeletions();
  if (m_group) Controller::instance().unbind(*std::exchange(m_group, nullptr));
}

void GlobalReactiveLODStrategy::updateStatistics(float distance,
                                                 const krLinear::ProjMatrix& projection) {
  if (!theEnabledFlag || !m_group) return;
  krSupport::BoundingBox box, screenBox;
  m_group->getBoundingBox(box);
  // The figures of the last usable box stay in force.
  if (box.isUnbounded()) return;
  transformToScreenSpace(box, projection, screenBox);
  LodGroup::Statistics& statistics = m_group->getStatistics();
  const float offsetBefore = statistics.screenOffset;
  statistics.viewValue = distance;
  calculateNormalizedScreenData(screenBox, statistics.screenArea, statistics.screenOffset);
  // Only a shift of the screen offset counts as a change of view, and one group's shift restarts
  // the measuring for all groups.
  if (std::abs(statistics.screenOffset - offsetBefore) >= krLinear::epsilonTolFlt)
    Controller::instance().onViewChanged();
}

int GlobalReactiveLODStrategy::getCurrentLevel() const {
  if (!m_group) return 0;
  return m_group->getDoNotDisplay() ? -1 : m_group->getCurrentLevel();
}

void GlobalReactiveLODStrategy::reset() { Controller::instance().reset(); }

bool GlobalReactiveLODStrategy::isFramerateStable() const {
  return Controller::instance().isStable();
}

// Each call counts as one frame, so a second one in the same frame would distort the count of
// stable frames.
void GlobalReactiveLODStrategy::preCalculateImpl() { Controller::instance().step(); }

}  // namespace krScene
