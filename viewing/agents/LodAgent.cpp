/*
 * Wraps the graphics layer's own agent for levels of detail and lets it run for one pass after
 * each Reset. The pass that ends the choice sets a flag shared by all instances, so later passes
 * keep the levels. Under ray tracing the inner agent's Visit is bypassed and each group is set to
 * its last child.
 */
#include "viewing/agents/LodAgent.h"

#include "drawbridge/mirror/QVRBridge.h"
#include "drawbridge/nodes/GlobalLODStrategy.h"

namespace krViewing {
namespace {

void chooseFinestLevel(ARenderNode* renderNode) {
  auto* const node = queryAs<krDrawBridge::LodNode>(renderNode);
  const auto* bridge = node ? krDrawBridge::QVRBridge::of(*node) : nullptr;
  auto* const group = bridge ? dynamic_cast<krScene::LodGroup*>(bridge->getSceneNode()) : nullptr;
  if (!group) return;
  const int finest = group->childCount() - 1;
  // Leaves a group that is already there alone, so it is not marked dirty in every pass.
  if (node->GetCurrentLevel() == finest) return;
  node->SetCurrentLevel(finest);
  krDrawBridge::GlobalLODStrategy::announceLevel(*node);
  group->setCurrentLevel(finest);
  group->setDirty(krScene::LodGroup::kDirtyLodPendingLevel);
}

}  // namespace

std::atomic<bool> LodAgent::myEnabled = true;
std::atomic<bool> LodAgent::myCalculated = false;
std::atomic<bool> LodAgent::myRTMode = false;

LodAgent::LodAgent() : m_inner(ObjModel::Factory().CreateAs<AAgent>(Intern(u"LODAgent"))) {
  // The input is shared, not copied: a strategy set on this agent reaches the inner one.
  if (m_inner) Inputs().Add(m_inner->Inputs().At(0));
}

bool LodAgent::BeginPass(ADrawContext& context, IWorld* world, bool flag) {
  return !isChoosing() || m_inner->BeginPass(context, world, flag);
}

EAgentControl LodAgent::Visit(ADrawContext& context, TraversalState* state,
                              IWorldIterator** children) {
  // Comes before the early returns, because substituteItems picks its cached items by Level(1) in
  // every pass.
  for (const int i : {0, 1}) state->Level(i, krDrawBridge::GlobalLODStrategy::GlobalLOD());
  if (!myEnabled) return kNextAgent;
  if (myRTMode) {
    chooseFinestLevel(state->RenderNode());
    return kNextAgent;
  }
  return isChoosing() ? m_inner->Visit(context, state, children) : kNextAgent;
}

void LodAgent::EndPass(ADrawContext& context, IWorld* world) {
  if (!isChoosing()) return;
  m_inner->EndPass(context, world);
  myCalculated = true;
}

}  // namespace krViewing
