/*
 * Turns the operators on shading outputs into fragments of the library. An operator checks the
 * widths of its operands, spells a fragment name from them, such as Float3Add or Join21, has
 * `make` create it, connects the operands to its inputs and hands back its first output. `fail`
 * reports a misuse and returns the empty output, which the operators after it pass on without a
 * second message. Constants follow a similar path, but carry their values in the name of their
 * input as well. A name spelled here has to match a registered fragment.
 */
#include "qvr/FragmentLanguage.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <string>

#include "qvr/Fragments.h"

namespace krQVR {
namespace {

krFragOutput fail(const std::string& message) {
  std::fprintf(stderr, "ERROR: %s\n", message.c_str());
  std::fflush(stderr);
  return {};
}

// 0 for what is not made of floats.
int widthOf(krFragOutput output) {
  // The output is not checked for null here, so callers test it first. The subtraction relies on
  // kFloat to kFloat4 being consecutive, so that kFloat3 gives 3.
  const AParameter::EType type = (*output)->Type();
  const bool isFloats = type >= AParameter::kFloat && type <= AParameter::kFloat4;
  return isFloats ? type - AParameter::kFloat + 1 : 0;
}

// An unknown name gives a handle on null after the message. Its inputs and outputs are empty as
// well, which is how the failure reaches the result.
krFragment make(const std::string& name) {
  const krFragment fragment(Intern(name.c_str()));
  if (!*fragment) fail("there is no fragment " + name + ".");
  return fragment;
}

// `>>` returns the fragment that owns the input, so `[0]` is the first output of the fragment just
// made.
krFragOutput unary(const std::string& name, krFragOutput a) { return (a >> make(name)(0))[0]; }

// The operands are connected by input name and not by position. Their order matters, as Minus,
// Divide and Join do not give the same result with `a` and `b` exchanged.
krFragOutput binary(const std::string& name, krFragOutput a, krFragOutput b) {
  static UString *const first = Intern(u"value0"), *const second = Intern(u"value1");
  const krFragment fragment = make(name);
  a >> fragment(first);
  b >> fragment(second);
  return fragment[0];
}

krFragOutput arithmetic(const std::string& sign, const char* name, krFragOutput a, krFragOutput b) {
  if (!*a || !*b) return {};
  // A float times a float3 fails here; the float has to be widened with Rep(a, 3) first.
  if ((*a)->Type() != (*b)->Type())
    return fail("for operator " + sign + ", the outParam0's type should match type of outParam1.");
  const int width = widthOf(a);
  // A width of 0 is a type that is not made of floats. Two floats are refused too, even when both
  // operands have them. What passes gives names such as Float1Minus or Float4Multiply.
  if (width == 0 || width == 2)
    return fail("for operator " + sign +
                ", type of outParam0 is not supported yet, please write code to support it.");
  return binary("Float" + std::to_string(width) + name, a, b);
}

krFragOutput extreme(const std::string& name, krFragOutput a, krFragOutput b) {
  if (!*a || !*b) return {};
  if (widthOf(a) != 1 || widthOf(b) != 1)
    return fail("for " + name +
                " operation, should follow rule that o0.type == o1.type == floatParam");
  return binary(name + "Value", a, b);
}

// Six decimals, or as many as it takes to tell the value from all others. Those end in "_", so
// that their digits cannot be taken for the next number's.
std::string digitsOf(float value) {
  char text[64];  // a float has at most 39 digits before its point, or 45 after it
  char* end = std::to_chars(text, std::end(text), value, std::chars_format::fixed, 6).ptr;
  float readBack = 0;
  std::from_chars(text, end, readBack);
  // 0.5 is written as 0.500000, reads back as the same float and is kept. 1e-7 is written as
  // 0.000000, reads back as 0 and goes on to the call below, which writes the shortest digits that
  // do read back: 0.0000001.
  if (readBack == value) return {text, end};
  end = std::to_chars(text, std::end(text), value, std::chars_format::fixed).ptr;
  return std::string(text, end) + "_";
}

krFragment valueFragment(int width) { return make("FloatValue" + std::to_string(width)); }

template <class Value>
krFragOutput constant(const Value& value, std::initializer_list<float> numbers) {
  // The fixed six decimals show where each number ends. val(0.5f, 2) gives
  // constValue0c5000002c000000, once points and signs have become `c`.
  std::string name = "constValue";
  for (const float number : numbers) name += digitsOf(number);
  std::ranges::replace_if(
      name, [](char c) { return c == '.' || c == '+' || c == '-'; }, 'c');
  const krFragment fragment = valueFragment(int(numbers.size()));
  // The renaming happens before the value is set. `false` leaves the sharable flag as the new
  // fragment has it.
  setIfChanged(*fragment(0)(Intern(name.c_str()), false), value);
  return fragment[0];
}

}  // namespace

krFragment::krFragment(UString* name) : m_fragment(CreateFragment(name)) {}
krFragment::krFragment(krFragOutput output) : m_fragment(output.parentFrag()) {}

// A handle on null gives an empty input instead of a crash, and the three accessors below do the
// same.
krFragInput krFragment::operator()(UString* name) const {
  return {m_fragment ? m_fragment->Input(name) : nullptr, m_fragment};
}

krFragInput krFragment::operator()(int index) const {
  return {m_fragment ? m_fragment->Input(index) : nullptr, m_fragment};
}

krFragOutput krFragment::operator[](UString* name) const {
  return {m_fragment ? m_fragment->Output(name) : nullptr, m_fragment};
}

krFragOutput krFragment::operator[](int index) const {
  return {m_fragment ? m_fragment->Output(index) : nullptr, m_fragment};
}

// `*this` becomes an output through the converting constructor, which reports a fragment without
// exactly one output. The parent of the result then replaces the fragment, so an empty result
// leaves this handle empty.
krFragOutput krFragment::operator+=(krFragOutput b) { return *this = *this + b; }
krFragOutput krFragment::operator-=(krFragOutput b) { return *this = *this - b; }
krFragOutput krFragment::operator*=(krFragOutput b) { return *this = *this * b; }
krFragOutput krFragment::operator/=(krFragOutput b) { return *this = *this / b; }

krFragInput& krFragInput::operator()(UString* name, bool share) {
  if (!m_input) return *this;
  m_input->Name(name);
  // False does not set the flag; it leaves the parameter as it is.
  if (share) m_input->IsNotSharableParam(false);
  return *this;
}

// Assigning a value writes to the parameter, while assigning another krFragInput copies the
// handle. On an empty handle the write does nothing.
krFragInput& krFragInput::operator=(float value) {
  setIfChanged(m_input, value);
  return *this;
}

krFragInput& krFragInput::operator=(const char16_t* text) {
  setIfChanged(m_input, text);
  return *this;
}

krFragInput& krFragInput::operator=(const vec3<float>& value) {
  setIfChanged(m_input, value);
  return *this;
}

krFragInput& krFragInput::operator=(const vec4<float>& value) {
  setIfChanged(m_input, value);
  return *this;
}

krFragInput& krFragInput::operator=(ASamplerState* sampler) {
  setIfChanged(m_input, sampler);
  return *this;
}

// An empty fragment has no parent to ask and passes without a message. With several outputs the
// message is printed and the handle stays on the first.
krFragOutput::krFragOutput(krFragment fragment) : krFragOutput(fragment[0]) {
  if (m_parent && m_parent->OutputCount() != 1)
    fail(
        "while using a fragment as krFragOutput, this fragment should has only 1 output "
        "parameter.");
}

krFragOutput krFragOutput::operator[](int channel) const {
  if (!m_output) return {};
  const int width = widthOf(*this);
  // The width is 0 for a type that is not made of floats, so no channel of it gets past this test.
  if (channel < 0 || channel >= width)
    return fail("get channel of non-exist channel of floatnParameter.");
  // Fragments for four floats have the channel in lower case, the others in upper case: channel 3
  // of four is wOfFloat4, channel 2 of three is ZOfFloat3.
  const std::string letter(1, (width == 4 ? "xyzw" : "XYZ")[channel]);
  return unary(letter + "OfFloat" + std::to_string(width), *this);
}

krFragOutput krFragOutput::operator[](UString* pipe) const {
  if (!m_output) return {};
  const krFragment fragment = make(QVR::OS::wcstombs(KString(pipe).String()));
  if (!*fragment) return {};
  if ((*fragment)->InputCount() == 1 && (*fragment)->OutputCount() == 1) return *this > fragment(0);
  // The handles own nothing and no graph will take this fragment, so the AutoPtr lets go of it on
  // return.
  const AutoPtr<AFragment> unused(*fragment);
  return fail("using a fragment with multi-in or multi-out as pipe.");
}

krFragOutput krFragOutput::operator+=(krFragOutput b) { return *this = *this + b; }
krFragOutput krFragOutput::operator-=(krFragOutput b) { return *this = *this - b; }
krFragOutput krFragOutput::operator*=(krFragOutput b) { return *this = *this * b; }
krFragOutput krFragOutput::operator/=(krFragOutput b) { return *this = *this / b; }

krFragOutput operator+(krFragOutput a, krFragOutput b) { return arithmetic("+", "Add", a, b); }
krFragOutput operator-(krFragOutput a, krFragOutput b) { return arithmetic("-", "Minus", a, b); }
krFragOutput operator*(krFragOutput a, krFragOutput b) { return arithmetic("*", "Multiply", a, b); }
krFragOutput operator/(krFragOutput a, krFragOutput b) { return arithmetic("/", "Divide", a, b); }
krFragOutput Max(krFragOutput a, krFragOutput b) { return extreme("Max", a, b); }
krFragOutput Min(krFragOutput a, krFragOutput b) { return extreme("Min", a, b); }

krFragOutput operator^(krFragOutput a, krFragOutput b) {
  if (!*a || !*b) return {};
  const int n = widthOf(a), m = widthOf(b);
  for (const int width : {n, m}) {
    if (width == 4) return fail("for operator ^, float4Param is not for join operation.");
    if (width == 0)
      return fail("for operator ^, type of outParam is not floatParam, float2Param, float3Param.");
  }
  if (n + m > 4) return fail("for operator ^, len(o0)+len(o1) should less than 5.");
  // Each width is 1 to 3 here and the sum at most 4. Three and one give Join31, while three and
  // two have failed above.
  return binary("Join" + std::to_string(n) + std::to_string(m), a, b);
}

krFragOutput Rgb(krFragOutput a) {
  if (!*a) return {};
  if (widthOf(a) < 3)
    return fail("for Rgb(), type of outParam0 should be either float4Param or float3Param.");
  // Three floats go through the fragment that constants use too, so the result comes from a new
  // fragment in both cases.
  return unary(widthOf(a) == 3 ? "FloatValue3" : "krF4ToF3", a);
}

// A count below 1 gives the empty output without a message, and 1 gives `a` itself without a new
// fragment. Three times a float makes Join11, then Join21. The loop ends at the first join that
// fails, so one misuse prints one message.
krFragOutput Rep(krFragOutput a, int count) {
  if (count < 1) return {};
  krFragOutput result = a;
  for (int i = 1; i < count && *result; ++i) result = result ^ a;
  return result;
}

krFragOutput operator>(krFragOutput output, krFragInput input) {
  // The connection is made first, and the checks only decide what is returned. After the message
  // below, the two stay connected.
  const krFragment fragment = output >> input;
  if (!*output || !*input) return {};
  if ((*fragment)->OutputCount() != 1)
    return fail("for operator >, the inParam's parent fragment should has only 1 output.");
  return fragment[0];
}

krFragment operator>>(krFragOutput output, krFragInput input) {
  FragmentGraph::Connect(*output, *input);
  return input.parentFrag();
}

// The value to store and the numbers for the name are passed separately, so both have to list the
// same floats in the same order.
krFragOutput val(float x) { return constant(x, {x}); }
krFragOutput val(float x, float y) { return constant(vec2<float>{x, y}, {x, y}); }
krFragOutput val(float x, float y, float z) { return constant(vec3<float>{x, y, z}, {x, y, z}); }

krFragOutput val(float x, float y, float z, float w) {
  return constant(vec4<float>{x, y, z, w}, {x, y, z, w});
}

krFragOutput val(UString* inputName, int channels, bool share) {
  if (channels < 1 || channels > 4)
    return fail(
        "for val( oo::UString *inputName, int channelNum ), please follow the rule that "
        "4>=channelNum>=1.");
  const krFragment fragment = valueFragment(channels);
  fragment(0)(inputName, share);
  return fragment[0];
}

}  // namespace krQVR
