// FragmentGraph of QVR/Fragments.h.
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "QVR/Fragments.h"
#include "platform/graphics/fragments/Edits.h"
#include "platform/graphics/fragments/Inputs.h"

namespace QVR::Devices {

// An input of the graph: stands for inputs of its members and shares their value.
class FragmentGraph::Exposed : public InParameter {
 public:
  Exposed(FragmentGraph* graph, const InParameter& first)
      : InParameter(graph, first.Name(), first.Type(), first.Count()) {}

  void Name(UString* name) override {
    mHasOwnName = true;
    mName = name;
    countEdit();
  }
  void IsNotSharableParam(bool notSharable) override {
    mHasOwnMark = true;
    mNotSharable = notSharable;
    countEdit();
  }

  // What a scan found: names and marks that were set here stay.
  void Take(UString* name, bool notSharable, std::vector<InParameter*> inputs) {
    mInputs = std::move(inputs);
    const InParameter& first = *mInputs[0];
    if (!mHasOwnName) mName = name;
    mFirstName = first.FirstName();
    if (!mHasOwnMark) mNotSharable = notSharable;
    mSemantic = first.Semantic();
    mStructName = first.StructName();
    mVarying = first.IsVaryingInput();
    const auto set =
        std::find_if(mInputs.begin(), mInputs.end(), [](auto* i) { return i->IsSet(); });
    ParameterValue* value = (set == mInputs.end() ? mInputs[0] : *set)->Value();
    for (InParameter* input : mInputs) input->ShareValue(value);
    ShareValue(value);
  }
  void CopyOwn(const Exposed& other) {
    if (other.mHasOwnName) Name(other.mName);
    if (other.mHasOwnMark) IsNotSharableParam(other.mNotSharable);
  }

  std::vector<InParameter*> mInputs;

 private:
  bool mHasOwnName = false, mHasOwnMark = false;
};

// An output of the graph: stands for an output of a member.
class FragmentGraph::Result : public OutParameter {
 public:
  Result(FragmentGraph* graph, OutParameter* inner)
      : OutParameter(graph, inner->Name(), inner->Type(), inner->Count()), mInner(inner) {
    StructName(inner->StructName());
    ShareValue(inner->Value());
  }
  OutParameter* const mInner;
};

OutParameter* innerOutput(OutParameter* output) {
  while (auto* result = dynamic_cast<FragmentGraph::Result*>(output)) output = result->mInner;
  return output;
}

OutParameter* sourceOf(InParameter* input, InParameter*& top) {
  for (;;) {
    if (input->Connection()) return innerOutput(input->Connection());
    FragmentGraph* graph = input->ParentFragment() ? input->ParentFragment()->Graph() : nullptr;
    InParameter* exposed = graph ? graph->ExposedInput(input) : nullptr;
    if (!exposed) break;
    input = exposed;
  }
  top = input;
  return nullptr;
}

AParameter& valueOf(InParameter& input) {
  constexpr int kMostAliases = 1000;  // they may feed one another in a circle
  InParameter* top = &input;
  for (int i = 0; i < kMostAliases; ++i) {
    OutParameter* output = sourceOf(top, top);
    if (!output) break;
    auto* alias = dynamic_cast<AliasParameter*>(output);
    if (!alias) return *output;
    top = alias->Input();
  }
  return *top;
}

bool isStructureInput(const AFragment& fragment, const InParameter& input) {
  return (fragment.FragmentType() == kAccumulatorFragment && input.Type() == AParameter::kString) ||
         (fragment.FragmentType() == kSelectorFragment && input.Type() == AParameter::kInt);
}

namespace {

// What a scan gathers for one input of the graph.
struct Found {
  UString* name;
  bool notSharable;
  std::vector<InParameter*> inputs;
};

class Scan {
 public:
  explicit Scan(bool plainNames) : mPlainNames(plainNames) {}

  void Visit(AFragment* fragment) {
    if (!fragment || !mVisited.insert(fragment).second) return;
    for (int i = 0; i < fragment->InputCount(); ++i) {
      InParameter* input = fragment->Input(i);
      if (input->Connection())
        Visit(input->Connection()->ParentFragment());
      else if (!isStructureInput(*fragment, *input))
        Add(*fragment, input);
    }
  }
  std::vector<Found> mFound;

 private:
  void Add(const AFragment& fragment, InParameter* input) {
    bool notSharable = input->IsNotSharableParam();
    if (!notSharable) {
      const auto [place, isNew] = mShared.emplace(input->Name(), mFound.size());
      if (!isNew) {
        Found& same = mFound[place->second];
        if (realType(*same.inputs[0]) == realType(*input)) {
          same.inputs.push_back(input);
          return;
        }
        notSharable = true;
      }
    }
    UString* name = input->Name();
    if (notSharable && !mPlainNames && name && fragment.Name())
      name = Intern((KString(fragment.Name()) + u"_" + name).String());
    mFound.push_back({name, notSharable, {input}});
  }
  static int realType(const AParameter& parameter) {
    const int type = parameter.Type();
    return type >= 0 && type < 34 ? AParameter::msRealType[type] : type;
  }

  const bool mPlainNames;
  std::unordered_set<AFragment*> mVisited;
  std::unordered_map<UString*, std::size_t> mShared;
};

void collect(AFragment* fragment, std::vector<AFragment*>& found,
             std::unordered_set<AFragment*>& visited) {
  if (!fragment || !visited.insert(fragment).second) return;
  found.push_back(fragment);
  for (int i = 0; i < fragment->InputCount(); ++i)
    if (OutParameter* source = fragment->Input(i)->Connection())
      collect(source->ParentFragment(), found, visited);
}

}  // namespace

FragmentGraph::FragmentGraph(const FragmentGraph& other)
    : AFragment(other), mPlainNames(other.mPlainNames) {
  const_cast<FragmentGraph&>(other).Refresh();
  std::unordered_map<const AFragment*, AFragment*> copies;
  for (const auto& member : other.mMembers) {
    auto* copy = dynamic_cast<AFragment*>(member->Clone());
    copies[member] = copy;
    AddFragment(copy);
  }
  const auto copyOf = [&](OutParameter* output) -> OutParameter* {
    const AFragment* parent = output->ParentFragment();
    const auto copy = copies.find(parent);
    if (copy == copies.end()) return nullptr;
    for (int i = 0; i < parent->OutputCount(); ++i)
      if (parent->Output(i) == output) return copy->second->Output(i);
    return nullptr;
  };
  for (const auto& member : other.mMembers)
    for (int i = 0; i < member->InputCount(); ++i)
      if (OutParameter* source = member->Input(i)->Connection())
        Connect(copyOf(source), copies[member]->Input(i));
  for (const auto& output : other.mOutputs) {
    const auto& result = static_cast<const Result&>(*output);
    if (OutParameter* inner = copyOf(result.mInner)) {
      AddOutput(new Result(this, inner));
      mOutputs.back()->Name(result.Name());
    }
  }
  Refresh();
  for (std::size_t i = 0; i < std::min(mInputs.size(), other.mInputs.size()); ++i)
    static_cast<Exposed&>(*mInputs[i]).CopyOwn(static_cast<const Exposed&>(*other.mInputs[i]));
}

FragmentGraph::~FragmentGraph() {
  for (const auto& member : mMembers)
    if (member->mGraph == this) member->mGraph = nullptr;
}

void FragmentGraph::AddGraph(OutParameter* root, bool plainNames) {
  if (!root || !root->ParentFragment()) return;
  mPlainNames = plainNames;
  std::vector<AFragment*> found;
  std::unordered_set<AFragment*> visited;
  collect(root->ParentFragment(), found, visited);
  for (AFragment* fragment : found) AddFragment(fragment);
  AddOutput(new Result(this, root));
}

void FragmentGraph::AddFragment(AFragment* fragment) {
  if (!fragment || fragment->mGraph == this) return;
  mMembers.emplace_back(fragment);
  fragment->mGraph = this;
  countEdit();
}

void FragmentGraph::RemoveFragment(AFragment* fragment) {
  const auto found = std::find_if(mMembers.begin(), mMembers.end(),
                                  [&](const auto& member) { return member.Get() == fragment; });
  if (found == mMembers.end()) return;
  for (int i = 0; i < fragment->InputCount(); ++i) Disconnect(fragment->Input(i));
  for (int i = 0; i < fragment->OutputCount(); ++i) Disconnect(fragment->Output(i));
  std::erase_if(mOutputs, [&](const auto& output) {
    return static_cast<Result&>(*output).mInner->ParentFragment() == fragment;
  });
  fragment->mGraph = nullptr;
  mMembers.erase(found);
  countEdit();
}

void FragmentGraph::RescanInputs() {
  mScanned = 0;
  Refresh();
}

// Inputs that callers hold stay the same objects as long as one member input that they stand for
// is still open.
void FragmentGraph::Refresh() {
  if (mScanned == graphEdits()) return;
  mScanned = graphEdits();  // at first, so that cycles end
  Scan scan(mPlainNames);
  for (const auto& output : mOutputs)
    scan.Visit(static_cast<Result&>(*output).mInner->ParentFragment());
  for (const auto& member : mMembers) scan.Visit(member);

  std::unordered_map<InParameter*, std::size_t> old;  // member input to place in mInputs
  for (std::size_t i = 0; i < mInputs.size(); ++i)
    for (InParameter* input : static_cast<Exposed&>(*mInputs[i]).mInputs) old.emplace(input, i);
  std::vector<AutoPtr<InParameter>> inputs;
  for (Found& found : scan.mFound) {
    AutoPtr<InParameter> exposed;
    for (InParameter* input : found.inputs)
      if (const auto place = old.find(input); place != old.end() && !exposed)
        std::swap(exposed, mInputs[place->second]);
    if (!exposed) exposed = new Exposed(this, *found.inputs[0]);
    static_cast<Exposed&>(*exposed).Take(found.name, found.notSharable, std::move(found.inputs));
    inputs.push_back(std::move(exposed));
  }
  mInputs.swap(inputs);
  for (const auto& gone : inputs)
    if (gone) {
      Disconnect(gone);
      gone->ParentFragment(nullptr);
    }
}

InParameter* FragmentGraph::ExposedInput(const InParameter* ofMember) {
  Refresh();
  for (const auto& input : mInputs)
    for (const InParameter* inner : static_cast<Exposed&>(*input).mInputs)
      if (inner == ofMember) return input;
  return nullptr;
}

// Callers look both ends up by name, so a wrong name arrives here as null.
void FragmentGraph::Connect(OutParameter* from, InParameter* to) {
  if (!from != !to) {
    const AFragmentParameter* end = from ? static_cast<AFragmentParameter*>(from) : to;
    const AFragment* fragment = end->ParentFragment();
    reportErrorOnce(KString(u"Nothing to connect with ") + (fragment ? fragment->Name() : nullptr) +
                    u"." + end->Name());
  }
  if (!from || !to || to->mConnection == from) return;
  Disconnect(to);
  to->mConnection = from;
  from->mConnections.push_back(to);
  countEdit();
}

void FragmentGraph::Disconnect(InParameter* input) {
  if (!input || !input->mConnection) return;
  std::erase(input->mConnection->mConnections, input);
  input->mConnection = nullptr;
  countEdit();
}

void FragmentGraph::Disconnect(OutParameter* output) {
  while (output && !output->mConnections.empty()) Disconnect(output->mConnections.back());
}

}  // namespace QVR::Devices
