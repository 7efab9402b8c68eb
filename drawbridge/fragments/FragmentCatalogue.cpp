/*
 * Turns the source text of shader functions into registered shade fragments. The declaration at
 * the head of a text is parsed for the names of the inputs, so text and fragment can't drift
 * apart, and defaults and marks are then attached by name. The adding methods share one builder,
 * and each takes it from start to create before the next fragment begins. Graphs bypass the
 * builder and go straight to the factory.
 */
#include "drawbridge/fragments/FragmentCatalogue.h"

#include <algorithm>
#include <sstream>

#include "qvr/Constants.h"

namespace krDrawBridge::fragments {
namespace {

// A type and a name, of a function or of one of its parameters.
struct Declaration {
  std::string type, name;
};

// The function's own declaration, followed by those of its parameters.
std::vector<Declaration> signatureOf(const std::string& text) {
  // Everything up to the first closing bracket is split into pairs of words: "float4 f(float3 a,
  // float b)" becomes float4 f, float3 a, float b. Each parameter must therefore be exactly a type
  // and a name; a qualifier, default value or comment would shift all later pairs. Line breaks
  // don't matter.
  std::string head = text.substr(0, text.find(')'));
  std::ranges::replace(head, '(', ' ');
  std::ranges::replace(head, ',', ' ');
  std::istringstream words(head);
  std::vector<Declaration> signature;
  for (Declaration next; words >> next.type >> next.name;) signature.push_back(next);
  return signature;
}

void nameInputs(krQVR::ShadeFragmentBuilder& builder, const std::string& text) {
  const std::vector<Declaration> signature = signatureOf(text);
  // Entry 0 is the function itself.
  for (std::size_t i = 1; i < signature.size(); ++i)
    builder.setInputParameter(Intern(signature[i].name.c_str()), false);
}

void applySettings(AFragment& fragment, const std::vector<InputSetting>& settings) {
  for (const auto& [name, v, mark] : settings) {
    InParameter* const input = fragment.Input(name);
    // A setting for a name that the text doesn't declare stops here.
    KR_CHECK(input);
    // Both flags are written each time, so a setting without a mark clears them.
    input->IsNotSharableParam(mark == kNotSharable);
    input->IsVaryingInput(mark == kVarying);
    // The count of numbers picks the setter, without a look at the declared type. An empty list
    // leaves the value alone and sets only the marks.
    if (v.size() == 1) input->AsFloat(v[0]);
    if (v.size() == 2) input->AsFloat2({v[0], v[1]});
    if (v.size() == 3) input->AsFloat3({v[0], v[1], v[2]});
    if (v.size() == 4) input->AsFloat4({v[0], v[1], v[2], v[3]});
    if (v.size() == 16) {
      QVR::mat4<float> matrix;
      std::ranges::copy(v, matrix.m);
      input->AsMatrix(matrix);
    }
  }
}

}  // namespace

// Inputs of these names get their values from the graphics layer or from the viewer.
Catalogue::Catalogue() {
  for (UString* name :
       {krQVR::kBackplateTransform, krQVR::kCameraWindowSize, krQVR::kSelectionGridOffset,
        krQVR::kSelectionGridScale, krQVR::kMirrorSense, krQVR::kGroundShadowMode, kProjection,
        kProjectionZSense, kViewMatrix, kViewInverseMatrix, kViewDirection, kWorldCameraPos,
        kWorldViewMatrix, kWorldViewInverseTransposeMatrix, kWorldMatrix, kWorldInverseMatrix,
        kWorldInverseTransposeMatrix, kWorldTransposeMatrix})
    m_builder.addSemantic(name);
}

ShadeFragment* Catalogue::add(const Function& function) {
  ShadeFragment* const fragment = m_builder.start(function.name, kFunctionFragment);
  m_builder.implement(function.targets, function.text.c_str(), "");
  // Settings find their inputs by name, so the naming comes first.
  nameInputs(m_builder, function.text);
  applySettings(*fragment, function.inputs);
  m_builder.create();
  return fragment;
}

void Catalogue::add(std::initializer_list<Function> functions) {
  for (const Function& function : functions) add(function);
}

void Catalogue::addVertexValue(UString* name, const std::string& text) {
  const auto [type, function] = signatureOf(text).front();
  // The pixel function only passes the interpolated value on: for "float3 iNvScaled" it is "float3
  // NvScaled(float3 value) { return value; }". The first letter is dropped unchecked.
  const std::string perPixel =
      type + " " + function.substr(1) + "(" + type + " value) { return value; }";
  m_builder.start(name, kVertexFragment);
  m_builder.implement(kCgTarget, perPixel.c_str(), text.c_str());
  // The inputs come from the vertex text, since "value" is filled by interpolation.
  nameInputs(m_builder, text);
  m_builder.create();
}

void Catalogue::addTextureFunction(const Function& function,
                                   std::initializer_list<const char16_t*> keywords,
                                   const char16_t* description) {
  ShadeFragment* const fragment = m_builder.start(function.name, kTextureFunctionFragment);
  for (const char16_t* keyword : keywords) fragment->AddKeyword(Intern(keyword));
  fragment->Description(description);

  const std::vector<Declaration> signature = signatureOf(function.text);
  // The output is float3 whatever type the text declares.
  m_builder.createOutParameter(function.name, AParameter::kFloat3, "");
  for (const auto& [type, name] : std::span(signature).subspan(1)) {
    // Any type starting with "sampler" becomes the general sampler type, and the builder
    // translates the others.
    const AParameter::EType inputType = type.starts_with("sampler")
                                            ? AParameter::kSampler
                                            : m_builder.getQVRType(type.c_str(), kCgTarget);
    m_builder.createInParameter(Intern(name.c_str()), inputType, false, "", 0);
  }
  m_builder.addSource(signature[0].name.c_str(), kCg, 2.1f, function.text.c_str(), "");
  applySettings(*fragment, function.inputs);
  m_builder.create();
}

void Catalogue::addAccumulator(UString* name, std::initializer_list<UString*> values,
                               AParameter::EType type) {
  m_builder.start(name, kAccumulatorFragment);
  for (UString* value : values) m_builder.createInParameter(value, type, false, "", 0);
  m_builder.createInParameter(kSelector, AParameter::kString, false, "", 0)->AsString(u"");
  // An alias is given only a name, so the inputs of those names are made first.
  for (UString* value : values) m_builder.createAliasParameter(value);
  m_builder.create();
}

void Catalogue::addPassThrough(UString* name, std::initializer_list<TypedInput> inputs) {
  m_builder.start(name, kFunctionFragment);
  for (const TypedInput& input : inputs)
    m_builder.createInParameter(input.name, input.type, false, "", 0);
  // Needs at least one input. The others don't affect the result.
  m_builder.createAliasParameter(inputs.begin()->name);
  m_builder.create();
}

FragmentGraph* Catalogue::addGraph(UString* name, AFragment* root, bool plainNames) {
  auto* const graph = new FragmentGraph;
  // The graph is gathered backwards from the first output of the root, so all connections have to
  // be made before this call.
  graph->AddGraph(root->Output(0), plainNames);
  graph->Name(name);
  ObjModel::Factory().AddObject(graph);
  return graph;
}

}  // namespace krDrawBridge::fragments
