/*
 * Gives each node's items that are not transparent one shared effect, made once per agent and kept
 * for later passes.
 */
#include "viewing/agents/CutPSworkloadAgent.h"

#include "qvr/Constants.h"
#include "qvr/Fragments.h"
#include "viewing/agents/SubstituteItems.h"

namespace krViewing {

bool CutPSworkloadAgent::BeginPass(ADrawContext& context, IWorld*, bool) {
  if (m_effect) return false;
  const AutoPtr<AFragment> color(krQVR::CreateFragment(krQVR::kDrawDummy));
  const AutoPtr<AFragmentEffect> effect(new AFragmentEffect(context.VirtualDevice()));
  // If this fails, m_effect stays null: Visit then adds no substitutes, and the next pass tries
  // again.
  if (effect->Initialize(color, nullptr, nullptr, nullptr, nullptr))
    m_effect = effect->NewInstance();
  return false;
}

EAgentControl CutPSworkloadAgent::Visit(ADrawContext& context, TraversalState* state,
                                        IWorldIterator** children) {
  const EffectInstance* const ofPass = context.OverrideEffectInstance();
  if (ofPass && ofPass->IsTransparent(context, nullptr)) return kSkipNode;
  // The result is not looked at, so a node that keeps no items still goes on.
  if (state->RenderNode() && m_effect)
    substituteItems(context, *state, children, {m_effect, Substitution::kNotTransparent});
  return kNextAgent;
}

}  // namespace krViewing
