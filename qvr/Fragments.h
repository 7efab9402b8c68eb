#pragma once

#include <initializer_list>

#include "qvr/Types.h"

// Making fragments, connecting and splicing them, finding them in graphs and setting their inputs.
// Nothing here owns a fragment: a new one lives by the graph that takes it, or by an AutoPtr.
namespace krQVR {

// A new instance of what the class factory holds under the name, or null. The names, if given, go
// to its inputs in their order.
AFragment* CreateFragment(UString* name);
AFragment* CreateFragment(UString* name, std::initializer_list<UString*> inputNames);

// A fragment that passes one of `count` inputs through, which are called `prefix` and a number
// from `firstIndex` on. The first call for a name defines it; later ones only make instances.
AFragment* CreateSelectorFragment(UString* name, AParameter::EType type, const char* structName,
                                  const KString& prefix, int count, UString* keyword,
                                  const KString& description, int firstIndex);

// The renamed input, or null when there is none of the old name.
InParameter* RenameParameter(AFragment* fragment, UString* oldName, UString* newName, bool share);

// Connects the named output of the source, or without a name its first. Without a source the input
// becomes a shared parameter of that name instead.
void AttachParameter(AFragment* source, UString* outputName, AFragment* target, UString* inputName);

// False when there is no such input. A texture that cannot be loaded leaves it without one.
bool SetTextureParameter(AFragment* fragment, AVirtualDevice* device, UString* name,
                         const KString& texture, UString* sampler);
// The inputs "<prefix><n>" get the files "<filePrefix><n>.<extension>", n from first to last.
bool SetTextureParameterRange(AFragment* fragment, AVirtualDevice* device, const KString& prefix,
                              const KString& filePrefix, const KString& extension, int first,
                              int last, UString* sampler);

// Put a fragment, given by an input and an output of it, in front of an input or behind an output.
// Either may be null. In front of an open input, the new one takes over its name.
void InterceptInput(InParameter* input, InParameter* newInput, OutParameter* newOutput);
void InterceptOutput(OutParameter* output, InParameter* newInput, OutParameter* newOutput);
// The same in front of all inputs of that name which lie upstream of `root`.
void InterceptAllInputs(UString* name, InParameter* newInput, OutParameter* newOutput,
                        OutParameter* root);
// Moves all connections to the new fragment. False, and no change, unless it has an input and an
// output of the same name and type for each of the old one's; single outputs need no equal names.
bool InterceptFragment(AFragment* oldFragment, AFragment* newFragment);

// All append what is not in the list yet: from upstream of an output, depth first, or from the
// members of a graph and of the graphs in it.
void CollectFragments(OutParameter* output, UString* name, ListOfRawFragments& list);
void CollectFragments(FragmentGraph* graph, EFragmentType type, ListOfRawFragments& list);
void CollectFragments(FragmentGraph* graph, UString* name, ListOfRawFragments& list);
void CollectInputParameters(OutParameter* output, UString* name, ParameterList& list,
                            OutParameter* stop);
// The members of that name, at any depth; none when the fragment is null or no graph.
ListOfRawFragments fragmentsNamed(AFragment* graph, UString* name);

// Gives a copy of the parameter to the script, or to each script of the graph, that lacks one.
void AddRenderParameter(AFragment* fragment, InParameter* parameter);

// To the standard output. A compact tree shows what it has shown before as "name *".
void PrintFragmentInfo(AFragment* fragment);
void PrintGraphHierarchy(OutParameter* output, bool compact);

// Whether the graph that ends at the output compiles on the device.
bool ValidateShader(AVirtualDevice& device, OutParameter* output, UString* name, bool);

// These write only when the parameter is unset or holds another value, so that nothing is uploaded
// or drawn again for no reason. True when they wrote. A null parameter is skipped.
bool setIfChanged(AParameter* parameter, bool value);
bool setIfChanged(AParameter* parameter, int value);
bool setIfChanged(AParameter* parameter, float value);
bool setIfChanged(AParameter* parameter, const vec2<float>& value);
bool setIfChanged(AParameter* parameter, const vec3<float>& value);
bool setIfChanged(AParameter* parameter, const vec4<float>& value);
bool setIfChanged(AParameter* parameter, const mat4<float>& value);
bool setIfChanged(AParameter* parameter, const KString& text);
bool setIfChanged(AParameter* parameter, const char16_t* text);
bool setIfChanged(AParameter* parameter, KString* text);  // keeps and compares the address
bool setIfChanged(AParameter* parameter, TextureInstance* texture);
bool setIfChanged(AParameter* parameter, ASamplerState* sampler);
bool setIfChanged(AParameter* parameter, IBaseRaster* target);
bool setIfChanged(AParameter* parameter, IRenderCamera* camera);
bool setIfChanged(AParameter* parameter, IWorld* world);
bool setIfChanged(AParameter* parameter, ARenderer* renderer);
bool setIfChanged(AParameter* parameter, AFragment* fragment);
bool setIfChanged(AParameter* parameter, ARefCounted* object);
bool setIfChanged(AParameter* parameter, void* pointer);

// The same for a fragment's input, by its name. A null fragment is skipped too.
template <class T>
bool setInput(AFragment* fragment, UString* name, const T& value) {
  return fragment && setIfChanged(fragment->Input(name), value);
}
template <class T>
bool setInput(AFragment* fragment, const char16_t* name, const T& value) {
  return setInput(fragment, Intern(name), value);
}

// The text followed by the number in decimal digits.
KString numbered(const KString& text, int number);

}  // namespace krQVR
