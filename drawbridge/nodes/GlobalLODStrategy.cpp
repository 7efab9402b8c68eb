// A node's score, from 0 to about 1, is a weighted sum of its size on the screen, its nearness and
// its priority, the first two relative to the largest of the frame. A table of grades turns the
// score into a level. The work for each node is constant.
#include "drawbridge/nodes/GlobalLODStrategy.h"

#include <algorithm>
#include <cmath>

#include "drawbridge/mirror/QVRBridge.h"
#include "drawbridge/nodes/ChangePackets.h"
#include "drawbridge/nodes/MeshNode.h"
#include "krOS/Environment.h"
#include "support/application/PerformanceMonitor.h"

namespace krDrawBridge {

namespace {

using krSupport::PerformanceMonitor;

// The highest score of each of twelve levels but the finest. Nodes with fewer levels skip some.
constexpr float theLodBucketGrades[] = {0.02f, 0.04f, 0.06f, 0.08f, 0.1f,  0.3f,
                                        0.5f,  0.7f,  0.8f,  0.85f, 0.925f};

constexpr float kSizeWeight = 0.55f, kNearnessWeight = 0.25f, kPriorityWeight = 0.2f;

// Asks the group for a level that the node lacks. True if the group has taken the request; one that
// cannot be met stays pending, and so is made only once.
bool requestLevel(krScene::LodGroup& group, int level) {
  if (group.getPendingLevel() == level) return false;
  if (!group.isDirty(krScene::LodGroup::kDirtyLodPendingLevel)) group.setPendingLevel(-1);
  group.setCurrentLevel(level);
  // A new node may lack also the level that the former one showed.
  if (group.getPendingLevel() == -1) group.setPendingLevel(level);
  return group.getPendingLevel() == level;
}

}  // namespace

GlobalLODStrategy::GlobalLODStrategy() {
  krOS::GetEnv(u"LUMIVIST_CONSOLIDATE_LOD", m_consolidateLod, true);
  LodNode::ConsolidateLod(m_consolidateLod);
}

void GlobalLODStrategy::PreFrame() {
  const PerformanceMonitor& monitor = PerformanceMonitor::instance();
  m_maximumA = m_maximumB = -1;
  m_adaptive = monitor.getQualityMode() == PerformanceMonitor::kAutomaticQuality;
  m_best = monitor.getQualityMode() == PerformanceMonitor::kFullQuality;
  m_quality = std::min(monitor.getQualityLevel(), 99) / 100.0f;
  m_qualityBias = std::sin((2 * m_quality - 1) * 1.5707964f);
}

void GlobalLODStrategy::ComputeLOD(QVR::Graphics::TraversalState* state, int) {
  auto* node = queryAs<LodNode>(state->RenderNode());
  if (!node && !queryAs<MeshNode>(state->RenderNode())) return;

  const float a = std::log2(state->Measure(0)) / 16;  // 1 at 256 by 256 pixels
  const float b = state->Measure(1);
  m_maximumA = std::max(m_maximumA, a);
  m_maximumB = std::max(m_maximumB, b);
  if (!node || node->DetailCount() == 0) return;

  node->GetStatistics().inputA = a;
  node->GetStatistics().inputB = b;
  m_visited.emplace_back(node);
  apply(*node, choose(*node));
}

GlobalLODStrategy::Choice GlobalLODStrategy::choose(LodNode& node) const {
  const int count = node.DetailCount();
  const int least = int(count * m_quality);
  const bool alwaysFinest = node.GetPriority() == LodNode::kAlwaysFinest;
  if (m_best || alwaysFinest || count == 1) return {count - 1, alwaysFinest};
  if (m_firstRanking) return {count / 2, false};
  if (!m_adaptive) return {least, true};
  return {std::max(levelForScore(node), least), false};
}

int GlobalLODStrategy::levelForScore(LodNode& node) const {
  float score = node.GetStatistics().score;
  if (node.GetPriority() == LodNode::kLow) score *= 0.5f;
  if (node.GetPriority() == LodNode::kHigh) score *= 1.5f;
  score = std::min(score, 1.0f) + m_qualityBias;

  const int finest = node.DetailCount() - 1;
  const float step = 12.0f / node.DetailCount();
  float position = step - 1;
  for (int level = 0; level < finest; ++level, position += step)
    if (theLodBucketGrades[std::clamp(int(position), 0, 10)] >= score) return level;
  return finest;
}

void GlobalLODStrategy::apply(LodNode& node, Choice choice) {
  const QVRBridge* bridge = QVRBridge::of(node);
  if (bridge && node.LodLock() != choice.locked)
    bridge->getObjectManager()->ChangeNode(
        new LodNodeChangePacket(&node, LodNodeChangePacket::LodToggleLock));

  const bool changed = choice.level != node.GetCurrentLevel();
  const bool loaded = node.IsLoaded(choice.level);
  if (loaded && !changed) return;
  node.SetCurrentLevel(choice.level);
  if (!bridge) return;

  if (changed && (m_consolidateLod || node.LodLock())) announceLevel(node);
  if (auto* group = dynamic_cast<krScene::LodGroup*>(bridge->getSceneNode())) {
    if (loaded) group->setCurrentLevel(choice.level);
    const bool requested = !loaded && requestLevel(*group, choice.level);
    m_lodChanged = m_lodChanged || changed || requested;
  }
}

void GlobalLODStrategy::announceLevel(LodNode& node) {
  const QVRBridge* const bridge = QVRBridge::of(node);
  if (!bridge) return;
  IChangePacket* const packet = node.NewChangePacket();
  packet->Changes(kChangeLevel);
  bridge->getObjectManager()->ChangeNode(packet);
}

void GlobalLODStrategy::PostFrame() {
  for (LodNode* node : m_visited) {
    LODStats& statistics = node->GetStatistics();
    const float size = m_maximumA > 0 ? statistics.inputA / m_maximumA : 0;
    const float nearness = m_maximumB > 0 ? 1 - statistics.inputB / m_maximumB : 0;
    statistics.score = size * kSizeWeight + nearness * kNearnessWeight +
                       int(node->GetPriority()) / 3.0f * kPriorityWeight;
  }
  m_visited.clear();
  m_firstRanking = false;
}

void GlobalLODStrategy::setTraced(bool on) {
  if (std::exchange(m_traced, on) != on) m_lodChanged = true;
}

bool GlobalLODStrategy::lodChanged(bool reset) {
  return reset ? std::exchange(m_lodChanged, false) : m_lodChanged;
}

}  // namespace krDrawBridge
