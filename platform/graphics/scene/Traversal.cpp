// The walk over a world of QVR/Scene.h.
#include <algorithm>

#include "QVR/Scene.h"
#include "platform/graphics/device/DeviceData.h"

namespace QVR::Graphics {

IRenderItem* TraversalState::ExtractItem(int i) {
  if (i < 0 || i >= ItemCount()) return nullptr;
  mExtracted.push_back(std::move(mItems[i]));
  mItems.erase(mItems.begin() + i);
  return mExtracted.back();
}

SBox3 TraversalState::WorldBox() const {
  SBox3 box = mSpatial ? mSpatial->WorldBox() : SBox3();
  if (!mGroups.empty() && !mGroups.back().isIdentity) box.TransformAndRebox(mGroups.back().matrix);
  return box;
}

// A matrix that nobody holds from an earlier node.
SharedMatrix* TraversalState::FreshMatrix() {
  while (mNextMatrix < mMatrices.size() && mMatrices[mNextMatrix]->RefCount() > 1) ++mNextMatrix;
  if (mNextMatrix == mMatrices.size()) mMatrices.emplace_back(new SharedMatrix);
  return mMatrices[mNextMatrix++];
}

void TraversalState::Enter(ISpatialNode* spatial, ADrawContext& context) {
  mSpatial = spatial;
  mNode = spatial->IsCell() ? nullptr : static_cast<ARenderNode*>(spatial);
  mItems.clear();
  mExtracted.clear();
  mOwnMatrix = nullptr;
  if (!mNode) return;
  static const mat4<float> identity;
  const bool isGrouped = !mGroups.empty() && !mGroups.back().isIdentity;
  const Billboard* billboard =
      mNode->Flags() & kNodeHasBillboard
          ? static_cast<Billboard*>(mNode->GetAttachmentVoidData(Billboard::InterfaceID()))
          : nullptr;
  if (!isGrouped && !billboard) return;
  mat4<float> matrix = mNode->WorldMatrix() ? mNode->WorldMatrix()->mMatrix.mMatrix : identity;
  if (isGrouped) matrix = matrix * mGroups.back().matrix;
  if (billboard) matrix = billboard->Apply(matrix, context);
  mOwnMatrix = FreshMatrix();
  mOwnMatrix->mMatrix = matrix;
}

void TraversalState::EnterGroup() {
  Group group{mGroups.empty() ? mat4<float>() : mGroups.back().matrix,
              mGroups.empty() || mGroups.back().isIdentity};
  if (mNode && mNode->WorldMatrix()) {
    group.matrix = mNode->WorldMatrix()->mMatrix.mMatrix * group.matrix;
    group.isIdentity = false;
  }
  mGroups.push_back(group);
}

namespace {
StringList split(const KString& text) {
  StringList names;
  const std::u16string_view all = text.String();
  for (std::size_t begin = 0; begin < all.size();) {
    const std::size_t end = std::min(all.find(u',', begin), all.size());
    std::u16string name(all.substr(begin, end - begin));
    std::erase_if(name, [](char16_t c) { return c == u' ' || c == u'\t'; });
    if (!name.empty()) names.Add(Intern(name.c_str()));
    begin = end + 1;
  }
  return names;
}
}  // namespace

ListOfAgents::ListOfAgents(const KString& commaSeparated) : ListOfAgents(split(commaSeparated)) {}

ListOfAgents::ListOfAgents(const StringList& names) {
  for (UString* name : names) AddAgent(name);
}

AAgent* ListOfAgents::AddAgent(UString* name) {
  auto* agent = ObjModel::Factory().CreateAs<AAgent>(name);
  if (!agent)
    reportErrorOnce(KString(u"There is no agent ") + name);
  else
    mAgents.emplace_back(agent, [](AAgent* gone) { gone->Delete(); });
  return agent;
}

void ListOfAgents::Replace(int i, AAgent* agent) {
  if (i < 0 || i >= Count()) return;
  if (agent)
    mAgents[i].reset(agent, [](AAgent* gone) { gone->Delete(); });
  else
    mAgents[i].reset();
}

void APipeline::Run(ADrawContext& context, TraversalState* state, IWorld* world) {
  const AutoPtr<TraversalState> hold(state);
  if (!state || !world) return;
  state->mGroups.clear();
  state->mNextMatrix = 0;
  const auto forAll = [&](auto function) {
    for (int i = 0; i < mAgents.Count(); ++i)
      if (AAgent* agent = mAgents.At(i)) function(*agent);
  };
  forAll([&](AAgent& agent) { agent.BeginPass(context, world, true); });
  if (IWorldIterator* nodes = world->GetIterator(kDrawingOrder)) {
    VisitAll(context, *state, nodes);
    nodes->Delete();
  }
  state->mItems.clear();
  state->mExtracted.clear();
  state->mOwnMatrix = nullptr;
  state->mSpatial = state->mNode = nullptr;
  forAll([&](AAgent& agent) { agent.EndPass(context, world); });
}

void APipeline::VisitAll(ADrawContext& context, TraversalState& state, IWorldIterator* nodes) {
  while (ISpatialNode* node = nodes->MoveNext()) {
    state.Enter(node, context);
    IWorldIterator* children = nullptr;
    EAgentControl control = kNextAgent;
    for (int i = 0; i < mAgents.Count() && control == kNextAgent; ++i)
      if (AAgent* agent = mAgents.At(i)) control = agent->Visit(context, &state, &children);
    if (control != kSkipSubtree && !children) children = node->GetIterator(kDrawingOrder);
    if (!children) continue;
    if (control != kSkipSubtree) {
      state.EnterGroup();
      VisitAll(context, state, children);
      state.mGroups.pop_back();
    }
    children->Delete();
  }
}

ScriptPipeRenderer::ScriptPipeRenderer(const KString& agents)
    : mState(TraversalState::NewTraversalState()) {
  mParameters.Add(new AParameter(Intern(u"MultiThreaded"), nullptr, AParameter::kBool, false, 0));
  mParameters.Add(
      new AParameter(Intern(u"TransparencyList"), nullptr, AParameter::kPointer, false, 0));
  mPipeline.Agents(ListOfAgents(agents));
}

void ScriptPipeRenderer::Render(ADrawContext& context, IWorld* world) {
  static UString* const listName = Intern(u"TransparencyList");
  void* const list = mParameters.Get(listName)->AsPointer();
  const ListOfAgents& agents = mPipeline.Agents();
  for (int i = 0; i < agents.Count(); ++i)
    if (AParameter* input = agents.At(i) ? agents.At(i)->Inputs().Get(listName) : nullptr)
      input->AsPointer(list);
  if (context.VirtualDevice() && context.VirtualDevice()->IsOpen())
    ++context.VirtualDevice()->Data().mSchemeStamp;
  mPipeline.Run(context, mState, world);
}

}  // namespace QVR::Graphics
