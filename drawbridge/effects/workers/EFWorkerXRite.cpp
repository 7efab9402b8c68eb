#include "drawbridge/effects/workers/EFWorkerXRite.h"

#include "Components/NacreneExt/NacreneAssetLibraryManager.h"
#include "QVR/AssetValues.h"
#include "drawbridge/effects/workers/LegacyGraphs.h"
#include "drawbridge/raytracing/instances/XRiteMIC.h"
#include "qvr/Textures.h"
#include "support/application/SystemInformation.h"
#include "support/services/krQTPClient.h"

namespace krDrawBridge {
namespace {

// It comes with the pictures of the system's asset library.
IString flakeNormalFile() {
  constexpr char16_t kName[] = u"flakeNormalDistMap.png";
  NacreneExt::NacreneAssetLibraryManager::get();  // knows where those lie once it is asked for
  const std::u16string file = QVR::QMX::findTexture(kName);
  return file.empty() ? kName : file.c_str();
}

void setUsual(const ParametersRef& values, const IString& name, float value) {
  setDerived(values, name, {value});
}
void setUsual(const ParametersRef& values, const IString& name, const zbq::Vec3f& v) {
  setDerived(values, name, {v.x, v.y, v.z});
}
void setUsual(const ParametersRef& values, const IString& name, const zbq::Vec4f& v) {
  setDerived(values, name, {v.x, v.y, v.z, v.w});
}

// As the ray tracer has them.
void addMissingValues(const ParametersRef& values) {
  for (const auto& row : RayTracing::XRiteMIC::kMeasuredValues) {
    const IString name(row.name, krString::kUTF8);
    const auto add = [&](const auto& usual) {
      if constexpr (requires { setUsual(values, name, usual); }) setUsual(values, name, usual);
    };
    if (!values->hasParameter(name)) std::visit(add, row.initial);
  }
}

void reportUse() {
  auto* const used =
      krSupport::krQTPClient::instance().getBooleanAttribute(krSupport::kQTPUsingMeasuredMaterials);
  if (used) used->setValue(true);
}

AFragment* cube(GraphBuilder& graph, const IString& name, Source direction) {
  AFragment* const color = graph.makeNamed(u"krTextureCube", {name, name + u"Sampler"});
  graph.link(color, {{u"texCoord", direction}});
  return color;
}

}  // namespace

bool EFWorkerXRite::accepts(const IString& type) const { return type == u"X-Rite"; }

DataRef EFWorkerXRite::createData(AppearanceRef appearance, int layer, ParametersRef) {
  const DataRef data = EFWorker::createData(appearance, layer, nullptr);
  const ParametersRef values = data->getParameters();
  data->setMaterialType(u"XRite");
  prepareDecal(*data);
  classifyMaterial(*data);
  data->setChannelValue(channel::kXRite, property::kIsSolid,
                        lookupCode(values, u"xriteIsSolid", kBooleans, code::kFalse));
  data->setChannelValue(
      channel::kXRite, property::kAllFlakes,
      code::of(krSupport::SystemInformation::instance().isConfigSwitch(u"xrite")));
  data->setChannelValue(setting::kLinearized, krQVR::isLinearizingInput());

  addMissingValues(values);
  setCubeSamplers(m_device, values);
  setDerivedSampler(values, u"flakeNormalTextureSampler",
                    krQVR::CreateTextureSampler(&m_device, kFilterNearest, kAddressRepeat, false));
  setDerived(values, u"flakeNormalTexture", krSupport::Parameter::kString, flakeNormalFile());
  return data;
}

Source EFWorkerXRite::buildEffectGraph(GraphBuilder& graph, AFragment*&) {
  reportUse();
  AFragment* const tangent = graph.make(u"XRiteTangent");
  AFragment* const binormal = graph.make(u"XRiteBinormal", {{u"Tm", tangent}});
  AFragment* const fresnel = graph.make(u"XRiteFresnel", {{u"Tm", tangent}, {u"Bm", binormal}});
  AFragment* const normal = graph.makeNamed(u"NormalizedM2W", {u"Nm"});
  AFragment* const reflected =
      cube(graph, u"reflectCube", graph.make(u"krReflectVector", {{u"Nw", normal}}));
  AFragment* const base = graph.make(
      graph.data.getChannelValue(setting::kLinearized) ? u"XRiteR709" : u"XRiteR709tosRGB",
      {{u"envDiffuse", cube(graph, u"diffuseCube", normal)}});

  Source flakes;
  if (graph.data.getChannelValue(channel::kXRite, property::kIsSolid) == code::kFalse) {
    const bool all =
        graph.data.getChannelValue(channel::kXRite, property::kAllFlakes) == code::kTrue;
    flakes = graph.make(all ? u"FlakeGeneratorFull" : u"FlakeGenerator",
                        {{u"Nw", normal},
                         {u"Tw", graph.make(u"NormalizedM2W", {{u"f3", tangent}})},
                         {u"Bw", graph.make(u"NormalizedM2W", {{u"f3", binormal}})},
                         {u"fres", fresnel}});
  }
  Source color = graph.make(u"XRiteCombine", {{u"fres", fresnel},
                                              {u"reflectedColor", reflected},
                                              {u"exrad", base},
                                              {u"flakeContrib", flakes}});
  if (const Source decal = decalCoverage(graph))
    color = graph.make(u"krCombine", {{u"finalColor", color}, {u"scDecal", decal}});
  return graph.applyFeatures(
      {}, graph.clipped(color),
      feature::kProjections | feature::kFacing | feature::kOcclusion | feature::kClips);
}

}  // namespace krDrawBridge
