#include <gtest/gtest.h>

#include "qvr/FragmentBuilders.h"
#include "qvr/FragmentLanguage.h"
#include "qvr/Fragments.h"
#include "qvr/TestValues.h"

// Building, splicing and the expression language, which all work on the same few fragments.
namespace krQVR {
namespace {

using namespace Test;
using Fragment = AutoPtr<AFragment>;

void define(const std::string& result, const std::string& name,
            const std::vector<std::pair<std::string, const char*>>& inputs,
            const std::string& expression) {
  std::string list;
  for (const auto& [type, input] : inputs)
    list += (list.empty() ? "" : ",\n\t") + type + " " + input;
  ShadeFragmentBuilder builder;
  builder.start(Intern(name.c_str()), kFunctionFragment);
  const std::string text = result + " " + name + "(" + list + ") { return " + expression + "; }";
  ASSERT_TRUE(builder.implement(text.c_str()));
  for (const auto& input : inputs) builder.setInputParameter(Intern(input.second), false);
  builder.create();
}

struct Fragments : testing::Test {
  Fragments() {
    device();
    const std::string types[] = {"", "float", "float2", "float3", "float4"};
    for (int n = 1; n <= 4; ++n) {
      const std::string &type = types[n], width = std::to_string(n);
      define(type, "FloatValue" + width, {{type, "value0"}}, "value0");
      for (const auto& [name, sign] :
           {std::pair("Add", "+"), {"Minus", "-"}, {"Multiply", "*"}, {"Divide", "/"}})
        define(type, "Float" + width + name, {{type, "value0"}, {type, "value1"}},
               std::string("value0") + sign + "value1");
      if (n < 4)
        define(types[n + 1], "Join" + width + "1", {{type, "value0"}, {"float", "value1"}},
               types[n + 1] + "(value0, value1)");
    }
    define("float", "YOfFloat2", {{"float2", "value"}}, "value.y");
    define("float", "MaxValue", {{"float", "value0"}, {"float", "value1"}}, "max(value0, value1)");
    define("float3", "krF4ToF3", {{"float4", "value"}}, "value.xyz");
  }

  // Keeps the fragments of an expression.
  FragmentGraph* keep(krFragOutput output) {
    graphs.emplace_back(new FragmentGraph);
    graphs.back()->AddGraph(*output, false);
    return graphs.back();
  }
  krFragOutput kept(krFragOutput output) {
    keep(output);
    return output;
  }
  std::vector<AutoPtr<FragmentGraph>> graphs;
};

TEST_F(Fragments, AnExpressionDrawsItsValue) {
  const krFragOutput base = val(0.9f, 0.6f, 0.3f, 0.2f);
  krFragment color = Rgb(base) - Rep(base[3], 3);  // 0.7, 0.4, 0.1
  color *= Rep(Max(val(0.25f), val(9, 0.5f)[1]), 3);
  color += val(Intern(u"glow"), 3, true) / Rep(val(2), 3);
  // The two small constants are equal to six decimals.
  const krFragOutput alpha = val(1e-7f) / val(2e-7f);
  const krFragOutput result = color ^ alpha;
  EXPECT_TRUE(ValidateShader(*device(), *result, Intern(u"expression"), false));
  FragmentGraph* const graph = keep(result);
  EXPECT_TRUE(graph->Input(Intern(u"constValue9c0000000c500000")));

  const AutoPtr<EffectInstance> instance(effect(graph));
  const GroupRef values = group({{u"glow", Parameter::kDouble3, u"0.1 0 0.7"}});
  EXPECT_TRUE(
      ApplyParameter(values, values->getNativeParameterByName(u"glow"), instance, device()));
  Canvas canvas;
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  ScriptInterpreter(context).DrawQuad(instance);
  const Pixel pixel = pixelAt(*canvas.color, 5, 5);
  EXPECT_NEAR(pixel.red, 0.4 * 255, 1);
  EXPECT_NEAR(pixel.green, 0.2 * 255, 1);
  EXPECT_NEAR(pixel.blue, 0.4 * 255, 1);
  EXPECT_NEAR(pixel.alpha, 0.5 * 255, 1);
}

TEST_F(Fragments, MisuseIsToldOnceAndGivesNothing) {
  const krFragOutput one = kept(val(1)), two = kept(val(1, 2)), three = kept(val(1, 2, 3)),
                     four = kept(val(1, 2, 3, 4));
  const std::pair<std::function<krFragOutput()>, const char*> cases[] = {
      {[&] { return three + four; }, "for operator +, the outParam0's type should match"},
      {[&] { return two / two; }, "for operator /, type of outParam0 is not supported"},
      {[&] { return three ^ two; }, "for operator ^, len(o0)+len(o1)"},
      {[&] { return Rep(four, 4); }, "for operator ^, float4Param"},
      {[&] { return three[3]; }, "get channel of"},
      {[&] { return Min(one, two); }, "for Min operation"},
      {[&] { return Rgb(two); }, "for Rgb()"},
      {[&] { return one[Intern(u"Float1Add")]; }, "using a fragment with multi-in"},
      {[&] { return one[Intern(u"unknown")]; }, "there is no fragment unknown"},
      {[&] { return val(Intern(u"x"), 5, true); }, "for val("}};
  for (const auto& [misuse, message] : cases) {
    testing::internal::CaptureStderr();
    EXPECT_FALSE(*Rgb((misuse() * one)[0] ^ one));
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(told.starts_with(std::string("ERROR: ") + message)) << told;
    EXPECT_EQ(std::ranges::count(told, '\n'), 1) << told;
  }
}

TEST_F(Fragments, WalksMeetSharedPartsOnce) {
  krFragOutput sum = val(Intern(u"seed"), 1, true);
  for (int i = 0; i < 60; ++i) sum += sum;
  keep(sum);
  ListOfRawFragments fragments;
  CollectFragments(*sum, Intern(u"FloatValue1"), fragments);
  EXPECT_EQ(fragments.Count(), 1);
  ParameterList inputs;
  CollectInputParameters(*sum, Intern(u"value1"), inputs, nullptr);
  EXPECT_EQ(inputs.Count(), 60);
}

TEST_F(Fragments, SplicingAndPrinting) {
  const krFragOutput source = val(Intern(u"seed"), 1, true);
  const krFragOutput root = kept(source * source);
  const Fragment behind(CreateFragment(Intern(u"FloatValue1"), {Intern(u"in"), Intern(u"spare")}));
  InterceptOutput(*source, behind->Input(0), behind->Output(0));
  const Fragment before(CreateFragment(Intern(u"Float1Add")));
  InterceptAllInputs(Intern(u"seed"), before->Input(1), before->Output(0), *root);

  testing::internal::CaptureStdout();
  PrintGraphHierarchy(*root, true);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), R"(Float1Multiply
    <- [ value0 ] <- FloatValue1
        <- [ in ] <- FloatValue1
            <- [ seed ] <- Float1Add
                <- [ value0 ]
                <- [ seed ]
    <- [ value1 ] <- FloatValue1 *
)");
}

TEST_F(Fragments, AReplacementIsConnectedByNames) {
  FragmentBuilder builder;
  const Fragment replacement(new ShadeFragment);
  builder.start(replacement, Intern(u"replacement"), kFunctionFragment);
  builder.createOutParameter(Intern(u"other"), AParameter::kFloat3, "");
  OutParameter* const result =
      builder.createOutParameter(Intern(u"replacement"), AParameter::kFloat, "");
  InParameter* const second =
      builder.createInParameter(Intern(u"value1"), AParameter::kFloat, false, "", 0);

  const krFragOutput a = val(1), b = val(2), old = a - b, root = kept(old[Intern(u"FloatValue1")]);
  EXPECT_FALSE(InterceptFragment(old.parentFrag(), replacement));  // it lacks "value0"
  EXPECT_FALSE(second->Connection());

  builder.createInParameter(Intern(u"value0"), AParameter::kFloat, false, "", 0);
  EXPECT_TRUE(InterceptFragment(old.parentFrag(), replacement));
  EXPECT_EQ(second->Connection(), *b);
  EXPECT_EQ(root.parentFrag()->Input(0)->Connection(), result);
}

TEST_F(Fragments, ASelectorKeepsItsFirstDefinition) {
  for (const int count : {2, 5}) {
    const Fragment made(CreateSelectorFragment(Intern(u"choice"), AParameter::kStruct, "irradiance",
                                               u"light", count, Intern(u"key"), u"", 7));
    ASSERT_EQ(made->InputCount(), 3);
    EXPECT_EQ(made->Input(0)->Name(), Intern(u"light2selectionIndex"));
    EXPECT_EQ(made->Input(2)->Name(), Intern(u"light8"));
    EXPECT_STREQ(made->Input(2)->StructName(), "irradiance");
  }
}

TEST_F(Fragments, LaterTextsMustFitTheFirst) {
  const auto hlsl = DeviceTarget(kHLSL9Target | kHLSL10Target);
  const struct {
    const char *first, *later;
    bool fits;
  } cases[] = {
      {"float4 f(texture2D t, sampler s) {}", "float4 f(texture2D t, sampler2D s) {}", true},
      {"float4 f(texture2D t, sampler s) {}", "float4 f(texture2D t, sampler s) {}", false},
      {"float f(float a) {}", "float f(float a, float b) {}", false},
      {"float f(float a) {}", "float3 f(float a) {}", false},
      {"float f(\n) {}", "float f() {}", true},
      {"float f() {}", "f(", false}};
  for (const auto& c : cases) {
    ShadeFragmentBuilder builder;
    const ShadeFragment* const made = builder.start(Intern(u"f"), kFunctionFragment);
    ASSERT_TRUE(builder.implement(hlsl, c.first, ""));
    EXPECT_EQ(builder.implement(kCgTarget, c.later, ""), c.fits) << c.later;
    EXPECT_EQ(made->ImplementationCount(), 2 + c.fits);
    EXPECT_EQ(made->OutputCount(), 1);
  }
}

TEST_F(Fragments, AVertexFunctionGivesTheSignature) {
  ShadeFragmentBuilder builder;
  builder.addSemantic(Intern(u"WorldView"));
  const ShadeFragment* const made = builder.start(Intern(u"depth"), kVertexFragment);
  ASSERT_TRUE(builder.implement(kHLSL9Target, "float depth(float z) {}",
                                "float idepth(float3 Pm, float4x4 WorldView) {}"));
  builder.duplicateImplementation();
  EXPECT_STREQ(made->Implementation(2)->FunctionName(), "depth");
  EXPECT_EQ(made->Implementation(2)->Language(), Intern(u"Cg"));
  EXPECT_FALSE(builder.setInputParameter(Intern(u"Pm"), false)->Semantic());
  EXPECT_EQ(builder.setInputParameter(Intern(u"WorldView"), true)->Semantic(),
            Intern(u"worldview"));
  EXPECT_FALSE(builder.setInputParameter(Intern(u"more"), false));
}

TEST_F(Fragments, AScriptRunsItsLines) {
  ScriptFragmentBuilder builder;
  builder.start(Intern(u"paint"));
  builder.addScript("\n \t\nSetTarget 0 @final\r\n\tSetDepthStencil ''\nClear '0,1,0,1'");
  builder.create();
  builder.copy(Intern(u"paintAgain"), Intern(u"paint"));
  const Fragment script(CreateFragment(Intern(u"paintAgain")));
  Canvas canvas;
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  ASSERT_TRUE(ScriptInterpreter(context).RenderFragment(script, nullptr, nullptr, canvas.color));
  EXPECT_EQ(pixelAt(*canvas.color, 3, 3), (Pixel{0, 255, 0, 255}));
}

}  // namespace
}  // namespace krQVR
