#pragma once

#include <string>
#include <vector>

#include "drawbridge/fragments/Names.h"
#include "qvr/FragmentBuilders.h"

// What the files of the shade-fragment library share. Each holds the fragments of one topic as a
// table of shader functions; a function's parameters give the names and types of the inputs.
//
// Matrices hold rows: M[i] is row i, mul(M, v) transforms v by M and mul(v, M) by its transpose.
// `unit` is the graphics layer's normalize, which gives zero for zero.
namespace krDrawBridge::fragments {

using namespace QVR::Devices;
using krQVR::kAllTargets;
using krQVR::kCgTarget;

enum InputMark { kSharable, kNotSharable, kVarying };

// For an input that has a default, or a mark, or both.
struct InputSetting {
  UString* name;
  std::vector<float> value;  // none, one to four numbers, or the sixteen of a matrix
  InputMark mark = kSharable;
};

struct Function {
  UString* name;
  std::string text;
  std::vector<InputSetting> inputs = {};
  krQVR::DeviceTarget targets = kAllTargets;  // kCgTarget for texts that sample or transform
};

struct TypedInput {
  UString* name;
  AParameter::EType type;
};

// Registers fragments in the class factory, which owns them from then on.
class Catalogue {
 public:
  Catalogue();

  ShadeFragment* add(const Function& function);
  void add(std::initializer_list<Function> functions);
  // The function runs for each vertex, and pixels get its interpolated result. Its name is the
  // fragment's with an "i" in front.
  void addVertexValue(UString* name, const std::string& text);
  // For functions of any sampler, also those that the builder has no type for.
  void addTextureFunction(const Function& function, std::initializer_list<const char16_t*> keywords,
                          const char16_t* description);
  // Gives the sum of each value over all elements of a selector.
  void addAccumulator(UString* name, std::initializer_list<UString*> values,
                      AParameter::EType type);
  // Without code: gives its first input.
  void addPassThrough(UString* name, std::initializer_list<TypedInput> inputs);
  // Registers a graph of `root` and all that feeds it.
  static FragmentGraph* addGraph(UString* name, AFragment* root, bool plainNames);

  krQVR::ShadeFragmentBuilder& builder() { return m_builder; }

 private:
  krQVR::ShadeFragmentBuilder m_builder;
};

// The kind number of graphs that become part of other graphs.
constexpr int kBuildingBlockKind = 20;

void addArithmeticFragments(Catalogue& catalogue);
void addColorFragments(Catalogue& catalogue);
void addLightingFragments(Catalogue& catalogue);
void addClippingFragments(Catalogue& catalogue);
void addShadowFragments(Catalogue& catalogue);
void addTextureFragments(Catalogue& catalogue);
void addNormalFragments(Catalogue& catalogue);
void addToolFragments(Catalogue& catalogue);
void addFlakeFragments(Catalogue& catalogue);
void addReflectionFragments(Catalogue& catalogue);

}  // namespace krDrawBridge::fragments
