// Single fragments of QVR/Fragments.h with their inputs and outputs. Graphs stand in Graph.cpp.
#include <algorithm>
#include <atomic>

#include "QVR/Fragments.h"
#include "platform/graphics/fragments/Edits.h"

namespace QVR {
namespace Devices {

namespace {
std::atomic<unsigned> sEdits{1};
}
unsigned graphEdits() { return sEdits.load(std::memory_order_relaxed); }
void countEdit() { ++sEdits; }

InParameter::~InParameter() { FragmentGraph::Disconnect(this); }
OutParameter::~OutParameter() { FragmentGraph::Disconnect(this); }

AFragment::AFragment(const AFragment& other)
    : ARefCounted(),
      IClone(),
      IBaseInterface(),
      INamed(),
      mName(other.mName),
      mType(other.mType),
      mKindNumber(other.mKindNumber),
      mDescription(other.mDescription),
      mKeywords(other.mKeywords) {
  if (mType == kGraphFragment) return;  // a graph's parameters come from its members
  for (const auto& input : other.mInputs) AddInput(new InParameter(*input));
  for (const auto& output : other.mOutputs) {
    const auto* alias = dynamic_cast<const AliasParameter*>(output.Get());
    if (!alias) {
      AddOutput(new OutParameter(*output));
      continue;
    }
    const auto input = std::find_if(other.mInputs.begin(), other.mInputs.end(),
                                    [&](const auto& i) { return i.Get() == alias->Input(); });
    auto* copy = new AliasParameter(this, mInputs[input - other.mInputs.begin()]);
    copy->Name(alias->Name());
    AddOutput(copy);
  }
}

AFragment::~AFragment() {
  for (const auto& input : mInputs) {
    FragmentGraph::Disconnect(input);
    input->ParentFragment(nullptr);
  }
  for (const auto& output : mOutputs) {
    FragmentGraph::Disconnect(output);
    output->ParentFragment(nullptr);
  }
}

void AFragment::Name(UString* name) {
  if (name == mName) return;
  mName = name;
  countEdit();
}

void AFragment::FragmentType(EFragmentType type) {
  if (type == mType) return;
  mType = type;
  countEdit();
}

InParameter* AFragment::Input(int i) {
  Refresh();
  return i >= 0 && i < int(mInputs.size()) ? mInputs[i].Get() : nullptr;
}

InParameter* AFragment::Input(UString* name) {
  Refresh();
  for (const auto& input : mInputs)
    if (input->Name() == name) return input;
  for (const auto& input : mInputs)
    if (input->FirstName() == name) return input;
  return nullptr;
}

void AFragment::AddInput(InParameter* input) {
  if (!input) return;
  input->ParentFragment(this);
  mInputs.emplace_back(input);
  countEdit();
}

void AFragment::RemoveInput(int i) {
  if (i < 0 || i >= int(mInputs.size())) return;
  FragmentGraph::Disconnect(mInputs[i]);
  mInputs[i]->ParentFragment(nullptr);
  mInputs.erase(mInputs.begin() + i);
  countEdit();
}

OutParameter* AFragment::Output(int i) const {
  return i >= 0 && i < int(mOutputs.size()) ? mOutputs[i].Get() : nullptr;
}

OutParameter* AFragment::Output(UString* name) const {
  for (const auto& output : mOutputs)
    if (output->Name() == name) return output;
  return nullptr;
}

void AFragment::AddOutput(OutParameter* output) {
  if (!output) return;
  output->ParentFragment(this);
  mOutputs.emplace_back(output);
  countEdit();
}

SourceImplementation::SourceImplementation(UString*, UString* language, float version, float)
    : mLanguage(language), mVersion(version) {}

void ShadeFragment::AddImplementation(SourceImplementation* implementation) {
  if (!implementation) return;
  mImplementations.emplace_back(implementation);
  countEdit();
}

ParameterList FragmentInputs::mPixelInputs;

}  // namespace Devices

namespace Graphics {

FragmentManager::FragmentManager(int, const KString&) {}

AFragment* FragmentManager::LoadFragment(UString* name) const {
  return dynamic_cast<AFragment*>(ObjModel::Factory().Find(name));
}

FragmentManager& FragmentManager::Default() {
  static FragmentManager sManager(0, u"");
  return sManager;
}

}  // namespace Graphics
}  // namespace QVR
