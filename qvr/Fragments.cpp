/*
 * Helpers that make fragments, rewire them inside a graph, search and print graphs, and set
 * parameters without needless writes. Searches run either upstream, from an output to its parent
 * fragment and on through the connections of its inputs, or downward, through the members of a
 * graph and of the graphs nested in it. They append to the caller's list and do not add what it
 * already holds. The intercept functions note what is connected before they cut it, since they
 * need it afterwards to connect again. Names are compared by pointer, so they have to be interned.
 */
#include "qvr/Fragments.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <unordered_set>
#include <vector>

#include "qvr/Textures.h"

namespace krQVR {
namespace {

constexpr int kSelectorKind = 20;

// Graphs share parts, and a walk that met them again each time would take 2^n steps.
using Visited = std::unordered_set<const AFragment*>;

template <class List, class T>
bool contains(const List& list, T* item) {
  return std::find(list.begin(), list.end(), item) != list.end();
}

// Types are compared after a lookup in msRealType, so two different types with the same real type
// match. A type beyond the table stands for itself; a negative one does too, since it becomes a
// large number as unsigned. A null on either side is a mismatch, which lets callers pass the
// result of a failed lookup directly.
bool typesMatch(const AParameter* a, const AParameter* b) {
  const auto realType = [](const AParameter* parameter) {
    const unsigned type = parameter->Type();
    return type < std::size(AParameter::msRealType) ? AParameter::msRealType[type] : int(type);
  };
  return a && b && realType(a) == realType(b);
}

// The output of the new fragment that stands for one of the old, or null.
OutParameter* counterpart(const OutParameter& output, AFragment& oldOne, AFragment& newOne) {
  // With one output on each side there is nothing to choose, so the names do not matter. Otherwise
  // an output named after its own fragment, as CreateSelectorFragment makes it, corresponds to the
  // one named after the new fragment.
  if (oldOne.OutputCount() == 1 && newOne.OutputCount() == 1) return newOne.Output(0);
  return newOne.Output(output.Name() == oldOne.Name() ? newOne.Name() : output.Name());
}

// Depth first, with a fragment listed ahead of those that feed it. An input without a connection
// passes null and ends its branch.
void collectUpstream(OutParameter* output, UString* name, ListOfRawFragments& list,
                     Visited& visited) {
  AFragment* const fragment = output ? output->ParentFragment() : nullptr;
  // The fragment is marked before its inputs are followed, so a loop in the connections ends here
  // too.
  if (!fragment || !visited.insert(fragment).second) return;
  if (fragment->Name() == name) list.Add(fragment);
  for (int i = 0; i < fragment->InputCount(); ++i)
    collectUpstream(fragment->Input(i)->Connection(), name, list, visited);
}

void collectInputs(OutParameter* output, UString* name, ParameterList& list, OutParameter* stop,
                   Visited& visited) {
  AFragment* const fragment = output ? output->ParentFragment() : nullptr;
  if (!fragment || !visited.insert(fragment).second) return;
  for (int i = 0; i < fragment->InputCount(); ++i) {
    InParameter* const input = fragment->Input(i);
    // An input counts whether it is connected or not. The list may come with entries from an
    // earlier call, which `visited` knows nothing of, hence the search in it.
    if (input->Name() == name && !contains(list, input)) list.Add(input);
    // An input fed by `stop` is itself listed, but the walk does not go on to the fragment behind
    // it. When `stop` is null, this merely skips unconnected inputs, which lead nowhere anyway.
    if (input->Connection() != stop) collectInputs(input->Connection(), name, list, stop, visited);
  }
}

// The graph itself is not tested, only what it contains. A member that is no graph turns into null
// in the cast below, and the loop then ends at once.
template <class Test>
void collectMembers(FragmentGraph* graph, ListOfRawFragments& list, const Test& isWanted) {
  for (int i = 0; graph && i < graph->FragmentCount(); ++i) {
    AFragment* const fragment = graph->Fragment(i);
    // A fragment that is in the list already is passed over together with its members.
    if (contains(list, fragment)) continue;
    if (isWanted(*fragment)) list.Add(fragment);
    collectMembers(dynamic_cast<FragmentGraph*>(fragment), list, isWanted);
  }
}

// Gives a printable text in any case: "(null)" stands for a missing object as well as for one
// without a name.
template <class Named>
std::string nameOf(const Named* named) {
  return named && named->Name() ? QVR::OS::wcstombs(named->Name()->String()) : "(null)";
}

// The caller has already printed the start of the line, so this ends it with the name and gives
// each input a line of its own, indented by four blanks for each level. At depth 1 a line reads `
// <- [ value0 ] <- FloatValue1`.
void printTree(AFragment* fragment, int depth, bool compact, Visited& printed) {
  // In compact form a fragment met again gets a star, and its inputs are not repeated. In the full
  // form shared parts are printed each time they are reached, which can grow very long.
  if (compact && !printed.insert(fragment).second) {
    std::printf("%s *\n", nameOf(fragment).c_str());
    return;
  }
  std::printf("%s\n", nameOf(fragment).c_str());
  for (int i = 0; fragment && i < fragment->InputCount(); ++i) {
    const InParameter* const input = fragment->Input(i);
    std::printf("%*s<- [ %s ]", 4 * depth, "", nameOf(input).c_str());
    const OutParameter* const source = input->Connection();
    if (!source) {
      std::printf("\n");
      continue;
    }
    AFragment* const feeder = source->ParentFragment();
    // The name of the output is worth printing only where the feeding fragment has several to
    // choose from.
    if (feeder && feeder->OutputCount() > 1) std::printf(" ( %s )", nameOf(source).c_str());
    std::printf(" <- ");
    printTree(feeder, depth + 1, compact, printed);
  }
}

// `get` and `set` are two overloads of one name.
template <class Value, class Held, class Argument>
bool setUnlessHeld(AParameter* parameter, const Value& value, Held (AParameter::*get)() const,
                   void (AParameter::*set)(Argument)) {
  // A parameter that was not set yet is written even if its current content equals the value,
  // because the write is what makes it count as set. True means that a write took place.
  if (!parameter || (parameter->IsSet() && (parameter->*get)() == value)) return false;
  (parameter->*set)(value);
  return true;
}

}  // namespace

// numbered(u"map", 3) gives map3. The digits are ASCII, so they can be widened one character at a
// time.
KString numbered(const KString& text, int number) {
  const std::string digits = std::to_string(number);
  return text + std::u16string(digits.begin(), digits.end());
}

AFragment* CreateFragment(UString* name) { return ObjModel::Factory().CreateAs<AFragment>(name); }

AFragment* CreateFragment(UString* name, std::initializer_list<UString*> inputNames) {
  AFragment* const fragment = CreateFragment(name);
  if (!fragment) return nullptr;
  // Names go to the inputs by position. Surplus names are ignored, and surplus inputs keep the
  // names they have.
  const int count = std::min(fragment->InputCount(), int(inputNames.size()));
  for (int i = 0; i < count; ++i) fragment->Input(i)->Name(inputNames.begin()[i]);
  return fragment;
}

AFragment* CreateSelectorFragment(UString* name, AParameter::EType type, const char* structName,
                                  const KString& prefix, int count, UString* keyword,
                                  const KString& description, int firstIndex) {
  // The name alone decides: once it is registered, the other arguments have no effect. Selectors
  // that differ in type, count or prefix therefore need different names.
  if (ObjModel::Factory().Contains(name)) return CreateFragment(name);
  auto* const selector = new ShadeFragment(0);
  selector->Name(name);
  selector->KindNumber(kSelectorKind);
  selector->AddKeyword(keyword);
  selector->Description(description.String());
  selector->FragmentType(kSelectorFragment);
  // Applied to the output and the choices alike, so that they agree in type and, for structs, in
  // the struct's name. The index input is an int and goes without it.
  const auto typed = [&](auto* parameter) {
    if (type == AParameter::kStruct) parameter->StructName(structName);
    return parameter;
  };
  selector->AddOutput(typed(new OutParameter(selector, name, type, 0)));

  // The index is input 0, so the choices begin at input 1. The count is part of its name: prefix
  // `map` with 4 choices gives map4selectionIndex. It starts at 0.
  const KString indexName = numbered(prefix, count) + u"selectionIndex";
  selector->AddInput(new InParameter(selector, Intern(indexName.String()), AParameter::kInt, 0));
  selector->Input(0)->AsInt(0);
  for (int i = 0; i < count; ++i) {
    // With firstIndex 1 and count 3 the choices are called map1, map2 and map3.
    UString* const inputName = Intern(numbered(prefix, firstIndex + i).String());
    selector->AddInput(typed(new InParameter(selector, inputName, type, 0)));
  }
  // The object built here is registered as the pattern for the name. The caller gets a separate
  // fragment, made in the same way as on later calls.
  ObjModel::Factory().AddObject(selector);
  return CreateFragment(name);
}

// With `share` false the flag stays as it is. Null comes back when there is no fragment or no
// input of the old name, and nothing has changed then.
InParameter* RenameParameter(AFragment* fragment, UString* oldName, UString* newName, bool share) {
  InParameter* const input = fragment ? fragment->Input(oldName) : nullptr;
  if (!input) return nullptr;
  input->Name(newName);
  if (share) input->IsNotSharableParam(false);
  return input;
}

void AttachParameter(AFragment* source, UString* outputName, AFragment* target,
                     UString* inputName) {
  // With a source, its named output is connected, or its first one when no name is given. Without
  // a source, the input takes outputName as its own name and becomes sharable, so that it can be
  // set from outside under that name. With neither, nothing happens.
  if (source)
    FragmentGraph::Connect(outputName ? source->Output(outputName) : source->Output(0),
                           target ? target->Input(inputName) : nullptr);
  else if (outputName)
    RenameParameter(target, inputName, outputName, true);
}

bool SetTextureParameter(AFragment* fragment, AVirtualDevice* device, UString* name,
                         const KString& texture, UString* sampler) {
  InParameter* const input = fragment ? fragment->Input(name) : nullptr;
  if (!input) return false;
  // The return value tells that the input exists. It says nothing about whether the texture could
  // be made.
  input->AsTexture(CreateTextureInstance(device, Intern(texture.String()), sampler));
  return true;
}

bool SetTextureParameterRange(AFragment* fragment, AVirtualDevice* device, const KString& prefix,
                              const KString& filePrefix, const KString& extension, int first,
                              int last, UString* sampler) {
  bool all = true;
  // `last` is included: prefixes `map` and `noise`, extension `dds` and the range 1 to 2 put
  // noise1.dds into map1 and noise2.dds into map2. `&=` does not stop at a missing input as `&&`
  // would, so the rest are still set. An empty range gives true.
  for (int n = first; n <= last; ++n)
    all &= SetTextureParameter(fragment, device, Intern(numbered(prefix, n).String()),
                               numbered(filePrefix, n) + u"." + extension, sampler);
  return all;
}

// Puts a fragment between an input and its source: source to newInput, newOutput to input. Without
// newInput the old source is just cut off, and without newOutput the input stays open.
void InterceptInput(InParameter* input, InParameter* newInput, OutParameter* newOutput) {
  if (!input) return;
  if (OutParameter* const source = input->Connection()) {
    FragmentGraph::Disconnect(input);
    if (newInput) FragmentGraph::Connect(source, newInput);
  } else if (newInput) {
    // An open input is set from outside by name, so the new input takes that name over. Only the
    // name is passed on, not a value that `input` holds.
    newInput->Name(input->Name());
  }
  if (newOutput) FragmentGraph::Connect(newOutput, input);
}

void InterceptOutput(OutParameter* output, InParameter* newInput, OutParameter* newOutput) {
  if (!output) return;
  std::vector<InParameter*> fed;
  // Copied first, because the connections are gone after Disconnect.
  for (int i = 0; i < output->ConnectionCount(); ++i) fed.push_back(output->Connection(i));
  FragmentGraph::Disconnect(output);
  // newInput is connected after the copy was taken, so it is not among `fed`, and the loop below
  // cannot feed the new fragment from its own output.
  if (newInput) FragmentGraph::Connect(output, newInput);
  if (newOutput)
    for (InParameter* input : fed) FragmentGraph::Connect(newOutput, input);
}

void InterceptAllInputs(UString* name, InParameter* newInput, OutParameter* newOutput,
                        OutParameter* root) {
  ParameterList inputs;
  // The list is complete before the first change, since the rewiring alters the very connections
  // that the walk follows. Passing newOutput as the stop keeps the walk from entering the new
  // fragment through that output.
  CollectInputParameters(root, name, inputs, newOutput);
  for (AParameter* found : inputs) {
    auto* const input = static_cast<InParameter*>(found);
    // One that the new fragment feeds already would make it feed itself.
    if (!newOutput || input->Connection() != newOutput) InterceptInput(input, newInput, newOutput);
  }
}

// Moves the connections of one fragment to another. The pairs are found and checked in full before
// anything is changed, so false means that the graph is as it was. The new fragment may have
// further inputs and outputs, which are left alone.
bool InterceptFragment(AFragment* oldFragment, AFragment* newFragment) {
  if (!oldFragment || !newFragment) return false;
  std::vector<std::pair<InParameter*, InParameter*>> inputs;
  for (int i = 0; i < oldFragment->InputCount(); ++i) {
    InParameter* const input = oldFragment->Input(i);
    inputs.emplace_back(input, newFragment->Input(input->Name()));
    if (!typesMatch(input, inputs.back().second)) return false;
  }
  std::vector<std::pair<OutParameter*, OutParameter*>> outputs;
  for (int i = 0; i < oldFragment->OutputCount(); ++i) {
    OutParameter* const output = oldFragment->Output(i);
    outputs.emplace_back(output, counterpart(*output, *oldFragment, *newFragment));
    if (!typesMatch(output, outputs.back().second)) return false;
  }
  // Sources move to the new inputs and the old ones stay open; then whatever the old outputs fed
  // is fed by the new ones. The old fragment is not released here.
  for (const auto& [from, to] : inputs) InterceptInput(from, to, nullptr);
  for (const auto& [from, to] : outputs) InterceptOutput(from, nullptr, to);
  return true;
}

void CollectFragments(OutParameter* output, UString* name, ListOfRawFragments& list) {
  // Fragments in the list count as visited, so they are not added twice. The walk does not go
  // through them either.
  Visited visited(list.begin(), list.end());
  collectUpstream(output, name, list, visited);
}

void CollectFragments(FragmentGraph* graph, EFragmentType type, ListOfRawFragments& list) {
  collectMembers(graph, list, [&](const AFragment& f) { return f.FragmentType() == type; });
}

void CollectFragments(FragmentGraph* graph, UString* name, ListOfRawFragments& list) {
  collectMembers(graph, list, [&](const AFragment& f) { return f.Name() == name; });
}

void CollectInputParameters(OutParameter* output, UString* name, ParameterList& list,
                            OutParameter* stop) {
  // This starts empty, unlike in the upstream search for fragments, because the list holds
  // parameters and does not tell which fragments were walked.
  Visited visited;
  collectInputs(output, name, list, stop, visited);
}

ListOfRawFragments fragmentsNamed(AFragment* graph, UString* name) {
  ListOfRawFragments list;
  // For a fragment that is not a graph the cast gives null, and the list stays empty.
  CollectFragments(dynamic_cast<FragmentGraph*>(graph), name, list);
  return list;
}

void AddRenderParameter(AFragment* fragment, InParameter* parameter) {
  if (!fragment || !parameter) return;
  ListOfRawFragments candidates;
  // The search covers only members, so the fragment itself is put in front. It need not be a
  // script, as the cast in the loop drops whatever is not.
  candidates.Add(fragment);
  CollectFragments(dynamic_cast<FragmentGraph*>(fragment), kScriptFragmentType, candidates);
  for (AFragment* candidate : candidates) {
    auto* const script = dynamic_cast<ScriptFragment*>(candidate);
    // A script that has an input of this name keeps it, so a repeated call adds nothing.
    if (!script || script->Input(parameter->Name())) continue;
    // Each script gets its own copy, since a parameter refers to a single parent fragment. The
    // caller's parameter is not taken over.
    auto* const copy = new InParameter(*parameter);
    copy->ParentFragment(script);
    script->AddRenderParameter(copy);
  }
}

// An input that is not sharable is marked with a plus sign. Open inputs are printed without a
// source, while outputs that feed nothing get no line.
void PrintFragmentInfo(AFragment* fragment) {
  if (!fragment) return;
  const std::string name = nameOf(fragment);
  std::printf("\n----\nFragment: %s\n\nInputs:\n", name.c_str());
  for (int i = 0; i < fragment->InputCount(); ++i) {
    const InParameter* const input = fragment->Input(i);
    if (const OutParameter* source = input->Connection())
      std::printf("    %s", nameOf(source->ParentFragment()).c_str());
    std::printf("  ->  [ %s %s]  ->  %s\n", nameOf(input).c_str(),
                input->IsNotSharableParam() ? "+ " : "", name.c_str());
  }
  std::printf("\nOutputs:\n");
  for (int i = 0; i < fragment->OutputCount(); ++i)
    for (int j = 0; j < fragment->Output(i)->ConnectionCount(); ++j) {
      const InParameter* const fed = fragment->Output(i)->Connection(j);
      std::printf("    %s  ->  [ %s ]", name.c_str(), nameOf(fed).c_str());
      if (fed->ParentFragment()) std::printf("  ->  %s", nameOf(fed->ParentFragment()).c_str());
      std::printf("\n");
    }
  std::printf("----\n");
}

void PrintGraphHierarchy(OutParameter* output, bool compact) {
  Visited printed;
  if (output) printTree(output->ParentFragment(), 1, compact, printed);
}

// Passes only if both steps succeed: the compiler has to build the effect from the graph, and the
// device has to accept the resulting text. The text and its length can be fetched only after the
// first step.
bool ValidateShader(AVirtualDevice& device, OutParameter* output, UString* name, bool) {
  constexpr int kWholeEffect = 3;
  FragmentCompiler compiler(&device);
  UStringA* const narrowName = InternA(QVR::OS::wcstombs(KString(name).String()).c_str());
  if (!compiler.CompileShader(kWholeEffect, true, narrowName, output)) return false;
  int length = 0;
  const char* const source = compiler.FxFullSource(&length);
  return device.CompileEffect(source, length, 0, 0);
}

bool setIfChanged(AParameter* parameter, bool value) {
  return setUnlessHeld(parameter, value, &AParameter::AsBool, &AParameter::AsBool);
}

bool setIfChanged(AParameter* parameter, int value) {
  return setUnlessHeld(parameter, value, &AParameter::AsInt, &AParameter::AsInt);
}

// The comparison is exact, without a tolerance. NaN equals nothing, so it is written on each call,
// while -0 counts as equal to a held 0 and is not written.
bool setIfChanged(AParameter* parameter, float value) {
  return setUnlessHeld(parameter, value, &AParameter::AsFloat, &AParameter::AsFloat);
}

bool setIfChanged(AParameter* parameter, const vec2<float>& value) {
  return setUnlessHeld(parameter, value, &AParameter::AsFloat2, &AParameter::AsFloat2);
}

bool setIfChanged(AParameter* parameter, const vec3<float>& value) {
  return setUnlessHeld(parameter, value, &AParameter::AsFloat3, &AParameter::AsFloat3);
}

bool setIfChanged(AParameter* parameter, const vec4<float>& value) {
  return setUnlessHeld(parameter, value, &AParameter::AsFloat4, &AParameter::AsFloat4);
}

// Pointers, here and in the overloads below, are compared by address. An object that was altered
// in place is still the same value, and the call returns false.
bool setIfChanged(AParameter* parameter, TextureInstance* value) {
  return setUnlessHeld(parameter, value, &AParameter::AsTexture, &AParameter::AsTexture);
}

bool setIfChanged(AParameter* parameter, ASamplerState* value) {
  return setUnlessHeld(parameter, value, &AParameter::AsSampler, &AParameter::AsSampler);
}

bool setIfChanged(AParameter* parameter, IBaseRaster* value) {
  return setUnlessHeld(parameter, value, &AParameter::AsTarget, &AParameter::AsTarget);
}

bool setIfChanged(AParameter* parameter, IRenderCamera* value) {
  return setUnlessHeld(parameter, value, &AParameter::AsCamera, &AParameter::AsCamera);
}

bool setIfChanged(AParameter* parameter, IWorld* value) {
  return setUnlessHeld(parameter, value, &AParameter::AsWorld, &AParameter::AsWorld);
}

bool setIfChanged(AParameter* parameter, ARenderer* value) {
  return setUnlessHeld(parameter, value, &AParameter::AsRenderer, &AParameter::AsRenderer);
}

bool setIfChanged(AParameter* parameter, AFragment* value) {
  return setUnlessHeld(parameter, value, &AParameter::AsFragment, &AParameter::AsFragment);
}

// Serves classes derived from ARefCounted that have no closer overload; the language prefers the
// conversion to a base class over the one to void*.
bool setIfChanged(AParameter* parameter, ARefCounted* value) {
  return setUnlessHeld(parameter, value, &AParameter::AsObject, &AParameter::AsObject);
}

bool setIfChanged(AParameter* parameter, void* value) {
  return setUnlessHeld(parameter, value, &AParameter::AsPointer, &AParameter::AsPointer);
}

bool setIfChanged(AParameter* parameter, const mat4<float>& value) {
  if (!parameter || (parameter->IsSet() && parameter->AsMatrix() == value)) return false;
  parameter->AsMatrix(value);
  return true;
}

// Compares the text itself, and the test for a held string takes the place of IsSet. An equal text
// in another KString is not written again.
bool setIfChanged(AParameter* parameter, const KString& text) {
  if (!parameter || (parameter->AsString() && *parameter->AsString() == text)) return false;
  parameter->AsString(text);
  return true;
}

// Without this overload a literal would pick the one for bool, because a pointer converts to bool
// by a standard conversion, which ranks above the construction of a KString.
bool setIfChanged(AParameter* parameter, const char16_t* text) {
  return setIfChanged(parameter, KString(text));
}

// Unlike the overload for a KString reference, this compares addresses: another object with the
// same text is written, and returns true.
bool setIfChanged(AParameter* parameter, KString* text) {
  if (!parameter || (parameter->IsSet() && parameter->AsString() == text)) return false;
  parameter->AsString(text);
  return true;
}

}  // namespace krQVR
