#include "drawbridge/effects/ImageLighting.h"

#include "QVR/Brixtel.h"
#include "drawbridge/effects/GraphBuilder.h"
#include "drawbridge/fragments/Names.h"
#include "drawbridge/mirror/Refresh.h"
#include "qvr/Fragments.h"
#include "qvr/QVRIBLGenerator.h"
#include "qvr/Textures.h"
#include "support/application/ApplicationSettings.h"

namespace krDrawBridge {
using krQVR::setInput;
namespace {

// A look-up into the environment and its gain. Returns the graph; `lookUp` is its member.
FragmentGraph* createEnvironmentGraph(UString* name, const IBLInstanceData& settings,
                                      AFragment*& lookUp) {
  EffectCreationData none(nullptr, false);
  GraphBuilder builder(none);
  lookUp = builder.make(name, {{kLookUpTransform, kIBLInstTransform}});
  AFragment* const gain = builder.make(kAdjustGain, {{kMap, lookUp}});
  gain->Name(intern(IString(name->String()) + u"Suffix"));
  setInput(gain, kGain, vec3<float>{settings.gain, settings.gain, settings.gain});
  if (InParameter* coefficient = lookUp->Input(kReflectionCoeff))
    coefficient->IsNotSharableParam(true);

  auto* const graph = new FragmentGraph;
  graph->AddGraph(gain->Output(0), false);
  graph->Name(intern(IString(u"Environment") + name->String()));
  graph->AddKeyword(kTexture);
  return graph;
}

TextureInstance* latLongOf(AVirtualDevice& device, const IString& file) {
  IBaseRaster* raster = nullptr;
  device.Caches()->Textures()->AcquireEnvironmentMap(raster, intern(file), kLatLong, 1, 0);
  return new TextureInstance(raster);
}

template <class T>
void bind(AFragment* fragment, UString* input, UString* name, T* value) {
  krQVR::setIfChanged(krQVR::RenameParameter(fragment, input, name, true), value);
}

}  // namespace

IBLInstanceData::IBLInstanceData(const ParametersRef& values)
    : transform(matrixOf(values, u"globalIBLMatrix")),
      gain(groupValueOr(values, u"globalIBLGainValue", 1.f)),
      sourceImage(groupValueOr(values, u"sourceImage", textOf(values, u"reflectCube"))) {}

IBLInstance* ImageLighting::instanceFor(const ParametersRef& values) {
  const IBLInstanceData data(values);
  if (data.sourceImage.isEmpty()) return nullptr;
  if (data != m_data || hasFileChanged()) {
    m_data = data;
    refreshIBLInstance(values);
  }
  return m_instance;
}

bool ImageLighting::hasFileChanged() {
  const int update = Refresh::instance().getUpdateCount();
  return std::exchange(m_comparedIn, update) != update &&
         krQVR::fileTimeOf(m_file.asWChar()) != m_fileTime;
}

void ImageLighting::refreshIBLInstance(const ParametersRef& values) {
  m_instance = nullptr;
  krQVR::QVRIBLGenerator::Texture sharp, glossy, diffuse;
  bool isCube = false;
  m_file = krSupport::ApplicationSettings::instance().qualifyTextureFilename(m_data.sourceImage);
  if (m_file.isEmpty()) m_file = m_data.sourceImage;  // which the generator reports
  m_fileTime = krQVR::fileTimeOf(m_file.asWChar());
  if (!krQVR::QVRIBLGenerator(m_device).compute(m_file, sharp, glossy, diffuse, isCube)) return;

  prepareEnvironmentTransform(values);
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
  bind(lookUp, kLookUpTexture, kDiffuseLatLong, diffuse.Get());
  bind(lookUp, kSampler, kDiffuseLatLongSampler, sampler);

  m_instance->SharpShader(shader(isCube ? kReflectSharp : kReflectSharpLatLong2D));
  if (isCube) {
    bind(lookUp, Intern(u"cube"), kReflectCube, sharp.Get());
    bind(lookUp, kSampler, kReflectCubeSampler,
         AcquireSamplerState(&m_device, clampedSampler(m_device, kFilterLinear)));
  } else {
    bind(lookUp, kLookUpTexture, kReflectLatLong, sharp.Get());
    bind(lookUp, kSampler, kReflectLatLongSampler, sampler);
  }

  if (isCube) sharp = latLongOf(m_device, m_file);         // all that glossy reflections read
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
