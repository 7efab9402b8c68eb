// The glue of shading graphs: arithmetic, constants, components and pass-throughs.
#include "drawbridge/fragments/FragmentCatalogue.h"

namespace krDrawBridge::fragments {
namespace {

// Width 1 gives plain float, width 3 gives float3. The callers here pass widths from 1 to 4.
std::string floatType(int width) { return width == 1 ? "float" : "float" + std::to_string(width); }

// Generated functions take their names from the catalogue key itself, so key and source cannot
// drift apart.
std::string nameOf(const UString* name) { return QVR::OS::wcstombs(name->String()); }

// Four signs in three widths make twelve fragments. For minus and divide the order of inputs
// matters: value0 is the left operand.
void addOperators(Catalogue& catalogue) {
  const struct {
    UString *ofFour, *ofThree, *ofOne;
    std::string sign;
  } operators[] = {{kFloat4Add, kFloat3Add, kFloat1Add, "+"},
                   {kFloat4Minus, kFloat3Minus, kFloat1Minus, "-"},
                   {kFloat4Multiply, kFloat3Multiply, kFloat1Multiply, "*"},
                   {kFloat4Divide, kFloat3Divide, kFloat1Divide, "/"}};
  // One entry has to spell out std::pair, because the bare braces give the loop no type to deduce.
  for (const auto& [ofFour, ofThree, ofOne, sign] : operators)
    for (const auto& [name, width] : {std::pair{ofFour, 4}, {ofThree, 3}, {ofOne, 1}}) {
      const std::string type = floatType(width);
      // For kFloat3Add the text after the name reads (float3 value0, float3 value1) { return
      // value0 + value1; }, which works on each component by itself.
      catalogue.add({name, type + " " + nameOf(name) + "(" + type + " value0, " + type +
                               " value1) { return value0 " + sign + " value1; }"});
    }
}

void addJoins(Catalogue& catalogue) {
  // The digits are the widths of the two inputs in order, so kJoin12 and kJoin21 both give a
  // float3 but take their parts differently. A new row must keep the sum at 4 or less, as float4
  // is the widest vector.
  const struct {
    UString* name;
    int first, second;
  } joins[] = {{kJoin11, 1, 1}, {kJoin12, 1, 2}, {kJoin13, 1, 3},
               {kJoin21, 2, 1}, {kJoin22, 2, 2}, {kJoin31, 3, 1}};
  for (const auto& [name, first, second] : joins) {
    // The result is as wide as both inputs together: 1 and 2 give float3, with value0 in x and
    // value1 in y and z.
    const std::string type = floatType(first + second);
    catalogue.add({name, type + " " + nameOf(name) + "(" + floatType(first) + " value0, " +
                             floatType(second) + " value1) { return " + type +
                             "(value0, value1); }"});
  }
}

}  // namespace

// An entry holds the key, the shader source and, for some, settings for inputs, such as 0 for the
// value of kValueToColor. Unlike the generated sources, those in the list below spell out their
// function names by hand, so renaming one means editing its text.
void addArithmeticFragments(Catalogue& catalogue) {
  addOperators(catalogue);
  addJoins(catalogue);
  // clang-format off
  catalogue.add({
    {kFloatValue1, "float FloatValue1(float value0) { return value0; }"},
    {kFloatValue2, "float2 FloatValue2(float2 value0) { return value0; }"},
    {kFloatValue3, "float3 FloatValue3(float3 value0) { return value0; }"},
    {kFloatValue4, "float4 FloatValue4(float4 value0) { return value0; }"},
    {kMaxValue, "float MaxValue(float value0, float value1) { return max(value0, value1); }"},
    {kMinValue, "float MinValue(float value0, float value1) { return min(value0, value1); }"},
    {kXOfFloat1, "float XOfFloat1(float value) { return value; }"},
    {kXOfFloat2, "float XOfFloat2(float2 value) { return value.x; }"},
    {kXOfFloat3, "float XOfFloat3(float3 value) { return value.x; }"},
    {kYOfFloat2, "float YOfFloat2(float2 value) { return value.y; }"},
    {kYOfFloat3, "float YOfFloat3(float3 value) { return value.y; }"},
    {kZOfFloat3, "float ZOfFloat3(float3 value) { return value.z; }"},
    {kValueToColor, "float3 krValueToColor(float value) { return float3(value); }",
     {{kValue, {0}}}},
    {kMaxRGB, "float krMaxRGB(float3 color) { return max(max(color.r, color.g), color.b); }"},
    {kInvertValue, "float krInvertValue(float value) { return 1.0 - value; }"},
    {kF4ToF3, "float3 krF4ToF3(float4 color) { return color.rgb; }", {{kColor, {0, 0, 0, 1}}}},
    {kPass, "float4 krPass(float4 color) { return color; }"},
    {kReverse, "float krReverse(float value) { return -value; }"},
    {kReverse3, "float3 krReverse3(float3 scVector) { return -scVector; }"},
    {kSwitch1From2, R"(float3 krSwitch1From2(bool krChoose1, float3 scColor1, float3 scColor2) {
       return krChoose1 ? scColor1 : scColor2;
     })"},
  });
  // clang-format on

  // Nothing reads the last two inputs: they only make their values parameters of the effect.
  catalogue.addPassThrough(kFloat3Pass, {{kF3, AParameter::kFloat3},
                                         {kDummy, AParameter::kFloat},
                                         {kReflectIBLTexture, AParameter::kTexture2D}});
  // The name is interned on the spot instead of coming from a shared constant, so a graph that
  // wants this fragment has to intern exactly the same text.
  catalogue.addPassThrough(Intern(u"krNormalPassThrough"), {{kNw, AParameter::kFloat3}});
}

}  // namespace krDrawBridge::fragments
