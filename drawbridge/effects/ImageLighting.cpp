#include "drawbridge/effects/ImageLighting.h"

#include "QVR/Brixtel.h"
#include "drawbridge/effects/GraphBuilder.h"
#include "drawbridge/fragments/Names.h"
#include "qvr/Fragments.h"
#include "qvr/QVRIBLGenerator.h"

namespace krDrawBridge {
using krQVR::setInput;
namespace {

// A look-up into the environment and its gain. Returns the graph; `lookUp` is its member.
FragmentGraph* createEnvironmentGraph(UString* name, const IBLInstanceData& settings,
                                      AFragment*& lookUp) {
  EffectCreationData none(nullptr, false);
  GraphBuilder builder(none);
  lookUp = builder.make(name->String(), {{u"transform", IString(u"IBLInstTransform")}});
  AFragment* const gain = builder.make(u"adjustGain", {{u"map", lookUp}});
  gain->Name(intern(IString(name->String()) + u"Suffix"));
  setInput(gain, u"gain", vec3<float>{settings.gain, settings.gain, settings.gain});
  if (InParameter* coefficient = lookUp->Input(kReflectionCoeff))
    coefficient->IsNotSharableParam(true);

  IString normal = settings.normalProperty;
  if (normal == u"reverse") {
    builder.link(lookUp, {{u"Nw", builder.makeNamed(u"krReverse3", {u"Nw"})}});
  } else if (normal == u"automatic" || normal == u"automaticReversed") {
    AFragment* const facing = builder.makeNamed(u"krFaceCamera3", {u"Nw"});
    builder.link(facing, {{u"krFace", builder.make(u"krFace")}});
    builder.link(lookUp, {{u"Nw", facing}});
  } else {
    normal = u"";
  }
  auto* const graph = new FragmentGraph;
  graph->AddGraph(gain->Output(0), false);
  graph->Name(intern(IString(u"Environment") + name->String() + normal));
  graph->AddKeyword(kTexture);
  return graph;
}

template <class T>
void bind(AFragment* fragment, const char16_t* input, UString* name, T* value) {
  krQVR::setIfChanged(krQVR::RenameParameter(fragment, Intern(input), name, true), value);
}

}  // namespace

IBLInstanceData::IBLInstanceData(const ParametersRef& values)
    : transform(matrixOf(values, u"globalIBLMatrix")),
      gain(groupValueOr(values, u"globalIBLGainValue", 1.f)),
      normalProperty(textOf(values, u"normal")) {
  if (textOf(values, u"reflectIBLSource") == u"texture") return;
  IString second;
  krSupport::Parameter::parseFilenames(
      groupValueOr(values, u"sourceImage", textOf(values, u"reflectCube")), sourceImage, second);
}

IBLInstance* ImageLighting::instanceFor(const ParametersRef& values) {
  if (const IBLInstanceData data(values);
      data != m_data && textOf(values, u"reflectIBLSource") != u"texture") {
    m_data = data;
    rebuild(values);
  }
  return m_instance;
}

void ImageLighting::rebuild(const ParametersRef& values) {
  m_instance = nullptr;
  krQVR::QVRIBLGenerator::Texture sharp, glossy, diffuse;
  bool isCube = false;
  if (!krQVR::QVRIBLGenerator(m_device).compute(m_data.sourceImage, sharp, glossy, diffuse, isCube))
    return;

  // The scene has z up, the pictures y.
  setDerived(values, u"IBLInstTransform", krSupport::Parameter::kAffineMatrix,
             u"-1 0 0 0 0 -1 0 1 0 0 0 0");
  setDerived(values, u"IBLInstTransform", m_data.transform * matrixOf(values, u"IBLInstTransform"));
  AFragment* lookUp = nullptr;
  const auto shader = [&](UString* name) {
    FragmentGraph* const graph = createEnvironmentGraph(name, m_data, lookUp);
    krQVR::ApplyParameter(values, values->getNativeParameterByName(u"IBLInstTransform"), lookUp,
                          &m_device);
    return graph;
  };
  ASamplerState* const sampler = latLongSampler(m_device);
  m_instance = new IBLInstance;

  m_instance->AmbientShader(shader(kSampleLatLongNormal));
  bind(lookUp, u"tex", kDiffuseLatLong, diffuse.Get());
  bind(lookUp, u"samp", kDiffuseLatLongSampler, sampler);

  m_instance->SharpShader(shader(isCube ? kReflectSharp : kReflectSharpLatLong2D));
  if (isCube) {
    bind(lookUp, u"cube", kReflectCube, sharp.Get());
    bind(lookUp, u"samp", kReflectCubeSampler,
         AcquireSamplerState(&m_device, clampedSampler(m_device, kFilterLinear)));
  } else {
    bind(lookUp, u"tex", kReflectLatLong, sharp.Get());
    bind(lookUp, u"samp", kReflectLatLongSampler, sampler);
  }

  constexpr float kGlossyWidth = 128, kGlossyHeight = 64;  // as the generator makes it
  m_instance->SpecularShader(shader(kMixedReflection));
  setInput(lookUp, u"Glossy_tex", glossy.Get());
  setInput(lookUp, u"Sharp_tex", sharp.Get());
  setInput(lookUp, u"Glossy_samp", sampler);
  setInput(lookUp, u"Sharp_samp", sampler);
  setInput(lookUp, u"Glossy_textureSize", vec2<float>{kGlossyWidth, kGlossyHeight});
  setInput(lookUp, u"Glossy_texelSizeX", vec2<float>{1 / kGlossyWidth, 0});
  setInput(lookUp, u"Glossy_texelSizeY", vec2<float>{0, 1 / kGlossyHeight});

  const AutoPtr<QVR::Brixtel::LightAttributes> attributes(new QVR::Brixtel::LightAttributes);
  QVR::Brixtel::Attributes::SetLightAttributes(m_instance, attributes);
  m_instance->Stamp(m_device.UpdateStamp());
}

}  // namespace krDrawBridge
