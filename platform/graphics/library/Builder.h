#pragma once

#include <initializer_list>
#include <string_view>

#include "QVR/Fragments.h"

namespace QVR::Devices {

// A fragment from one function's text. The function's parameters become the inputs, under their
// own names; the output is named like the fragment.
class FragmentBuilder {
 public:
  FragmentBuilder(const char16_t* name, const char* text, EFragmentType type = kFunctionFragment);
  FragmentBuilder& Default(const char* input, std::initializer_list<float> value);
  FragmentBuilder& NotSharable(std::initializer_list<const char*> inputs);
  FragmentBuilder& Semantic(const char* input);  // named like the input
  void Register() const;
  ShadeFragment* Fragment() const { return mFragment; }

 private:
  InParameter& Find(const char* input) const;
  AutoPtr<ShadeFragment> mFragment;
};

}  // namespace QVR::Devices
