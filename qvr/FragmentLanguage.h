#pragma once

#include "qvr/Types.h"

// Shading graphs written as expressions:
//
//   krFragOutput color = Rgb(texel) * Rep(val(gainName, 1, true), 3) ^ texel[3];
//
// Each operator makes a fragment of the shading library and connects its operands to it. Widths
// are never converted. A misuse prints a line to the standard error stream and gives the empty
// output, and whatever is made of an empty output is empty too.
//
// The handles own nothing: the fragments live by the graph that is made of the result.
namespace krQVR {

class krFragInput;
class krFragOutput;

class krFragment {
 public:
  krFragment() = default;
  krFragment(UString* name);  // a new fragment; null for a name that is not registered
  krFragment(AFragment* fragment) : m_fragment(fragment) {}
  krFragment(krFragOutput output);

  AFragment* operator*() const { return m_fragment; }
  krFragInput operator()(UString* name) const;
  krFragInput operator()(int index) const;
  krFragOutput operator[](UString* name) const;
  krFragOutput operator[](int index) const;

  // The handle moves on to the fragment of the result.
  krFragOutput operator+=(krFragOutput b);
  krFragOutput operator-=(krFragOutput b);
  krFragOutput operator*=(krFragOutput b);
  krFragOutput operator/=(krFragOutput b);

 private:
  AFragment* m_fragment = nullptr;
};

class krFragInput {
 public:
  krFragInput() = default;
  krFragInput(InParameter* input, AFragment* parent) : m_parent(parent), m_input(input) {}

  InParameter* operator*() const { return m_input; }
  AFragment* parentFrag() const { return m_parent; }

  krFragInput& operator()(UString* name, bool share);  // renames it
  krFragInput& operator=(float value);
  krFragInput& operator=(const char16_t* text);
  krFragInput& operator=(const vec3<float>& value);
  krFragInput& operator=(const vec4<float>& value);
  krFragInput& operator=(ASamplerState* sampler);

 private:
  AFragment* m_parent = nullptr;
  InParameter* m_input = nullptr;
};

class krFragOutput {
 public:
  krFragOutput() = default;
  krFragOutput(OutParameter* output, AFragment* parent) : m_parent(parent), m_output(output) {}
  krFragOutput(krFragment fragment);  // its only output

  OutParameter* operator*() const { return m_output; }
  AFragment* parentFrag() const { return m_parent; }

  krFragOutput operator[](int channel) const;
  // The output after a new fragment of that name, which has one input and one output.
  krFragOutput operator[](UString* pipe) const;

  krFragOutput operator+=(krFragOutput b);
  krFragOutput operator-=(krFragOutput b);
  krFragOutput operator*=(krFragOutput b);
  krFragOutput operator/=(krFragOutput b);

 private:
  AFragment* m_parent = nullptr;
  OutParameter* m_output = nullptr;
};

// Both outputs have the same number of floats: one, three or four.
krFragOutput operator+(krFragOutput a, krFragOutput b);
krFragOutput operator-(krFragOutput a, krFragOutput b);
krFragOutput operator*(krFragOutput a, krFragOutput b);
krFragOutput operator/(krFragOutput a, krFragOutput b);
krFragOutput operator^(krFragOutput a, krFragOutput b);  // joins the channels, four at most
krFragOutput Max(krFragOutput a, krFragOutput b);        // of single floats
krFragOutput Min(krFragOutput a, krFragOutput b);
krFragOutput Rgb(krFragOutput a);             // the first three of three or four floats
krFragOutput Rep(krFragOutput a, int count);  // joined with itself

// Both connect. One goes on with the only output of the input's fragment, one with the fragment.
krFragOutput operator>(krFragOutput output, krFragInput input);
krFragment operator>>(krFragOutput output, krFragInput input);

// Constants. Their parameters are named after the values, so that a graph holds equal ones once.
krFragOutput val(float x);
krFragOutput val(float x, float y);
krFragOutput val(float x, float y, float z);
krFragOutput val(float x, float y, float z, float w);
// A parameter of one to four floats that is set from outside.
krFragOutput val(UString* inputName, int channels, bool share);

}  // namespace krQVR
