#pragma once

#include "QVR/Fragments.h"

namespace QVR::Devices {

// Where the value of an open input comes from; the first that fits wins.
enum class Origin {
  kElement,         // a light of the scheme, in a selector
  kVertex,          // a value of the vertices
  kEnvironment,     // what the scheme's environment sends
  kSystem,          // a system value, by the input's semantic
  kVertexFragment,  // a registered fragment of that name that runs for each vertex
  kParameter,
};
Origin originOf(const AParameter& input);

// The output that feeds an input, also from outside of the graphs that it is in; else null, and
// `top` is the outermost input that stands for it.
OutParameter* sourceOf(InParameter* input, InParameter*& top);

// The parameter that holds an input's value: an output, or the input that is open on the outside.
AParameter& valueOf(InParameter& input);

struct VertexValue {
  const char* name;
  AParameter::EType type;
  const char* pixelText;   // in the fragment shader
  const char* vertexText;  // in the vertex shader
};
const VertexValue* vertexValue(UString* name);  // null: none of that name

int environmentValue(const AParameter& input);  // 0 ambient, 1 sharp, 2 specular, -1 none

struct SystemValue {
  const char* semantic;
  AParameter::EType type;
  const char* text;
};
const SystemValue* systemValue(UString* semantic);  // null: not built in

}  // namespace QVR::Devices
