/*
 * Compares a node's object id with a reference number and skips the node when the comparison
 * fails. The condition and the number are inputs, copied into members as a pass begins, so a
 * change during a pass counts from the next one.
 */
#include "viewing/agents/ObjectIDFilterAgent.h"

#include "drawbridge/nodes/RenderNode.h"

namespace krViewing {

using namespace QVR::Graphics;

namespace {

UString* const kCondition = Intern(u"ObjectID_Condition");
UString* const kReference = Intern(u"ObjectID_Reference");

}  // namespace

ObjectIDFilterAgent::ObjectIDFilterAgent() {
  // The inputs start with the members' defaults, kNotEqual and 0: unless told otherwise, the agent
  // drops just the nodes with id 0.
  for (const auto& [name, value] :
       {std::pair(kCondition, m_condition), {kReference, m_reference}}) {
    auto* input = new AParameter(name, nullptr, AParameter::kInt, false, 0);
    input->AsInt(value);
    Inputs().Add(input);
  }
}

bool ObjectIDFilterAgent::BeginPass(ADrawContext&, IWorld*, bool) {
  m_condition = Inputs().Get(kCondition)->AsInt();
  m_reference = Inputs().Get(kReference)->AsInt();
  return true;
}

EAgentControl ObjectIDFilterAgent::Visit(ADrawContext&, TraversalState* state, IWorldIterator**) {
  const auto* node = krDrawBridge::queryAs<krDrawBridge::RenderNode>(state->RenderNode());
  // The node's own id decides, not those of its items.
  return !node || CheckCondition(node->ObjectID()) ? kNextAgent : kSkipNode;
}

bool ObjectIDFilterAgent::CheckCondition(int id) const {
  switch (m_condition) {
    case kLess:
      return id < m_reference;
    case kEqual:
      return id == m_reference;
    case kGreater:
      return id > m_reference;
    case kNotEqual:
      return id != m_reference;
    default:
      return true;
  }
}

}  // namespace krViewing
