/*
 * Builds the effect for measured paint from a base colour, a reflection and flakes. createData
 * classifies the material, fills in absent parameters and adds the samplers and the flake picture;
 * buildEffectGraph then reads the recorded choices and links the fragments. What shapes the graph
 * must therefore be in the data beforehand: whether the paint is solid, which flake generator to
 * use and whether the input is linearised.
 */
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

// The picture of the flakes' normals comes with those of the system's asset library.
IString flakeNormalFile() {
  constexpr char16_t kName[] = u"flakeNormalDistMap.png";
  NacreneExt::NacreneAssetLibraryManager::get();  // knows where those lie once it is asked for
  // Where the search finds nothing, the bare name is passed on.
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

// Gives parameters that the material lacks the values that they have for the ray tracer.
void addMissingValues(const ParametersRef& values) {
  for (const auto& row : RayTracing::XRiteMIC::kMeasuredValues) {
    const IString name(row.name, krString::kUTF8);
    const auto add = [&](const auto& usual) {
      // A value of a type that no setUsual overload takes is dropped silently here, so a new type
      // in the table needs an overload.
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

AFragment* cube(GraphBuilder& graph, UString* texture, UString* sampler, Source direction) {
  AFragment* const color = graph.makeNamed(kTextureCube, {texture, sampler});
  graph.link(color, {{kTexCoord, direction}});
  return color;
}

}  // namespace

bool EFWorkerXRite::accepts(const IString& type) const { return type == u"X-Rite"; }

DataRef EFWorkerXRite::createData(AppearanceRef appearance, int layer, ParametersRef) {
  // Calls EFWorker directly, past the direct base class, and passes no overrides.
  const DataRef data = EFWorker::createData(appearance, layer, nullptr);
  const ParametersRef values = data->getParameters();
  data->setMaterialType(u"XRite");
  prepareDecal(*data);
  classifyMaterial(*data);
  // Paint that doesn't say whether it is solid counts as having flakes.
  data->setChannelValue(channel::kXRite, property::kIsSolid,
                        lookupCode(values, u"xriteIsSolid", kBooleans, code::kFalse));
  // The system's configuration chooses the flake generator, not the material.
  data->setChannelValue(
      channel::kXRite, property::kAllFlakes,
      code::of(krSupport::SystemInformation::instance().isConfigSwitch(u"xrite")));
  data->setChannelValue(setting::kLinearized, krQVR::isLinearizingInput());

  addMissingValues(values);
  setCubeSamplers(m_device, values);
  // Nearest filtering gives the stored normals unblended, and repeating tiles the picture over the
  // surface.
  setDerivedSampler(values, u"flakeNormalTextureSampler",
                    krQVR::CreateTextureSampler(&m_device, kFilterNearest, kAddressRepeat, false));
  setDerived(values, u"flakeNormalTexture", krSupport::Parameter::kString, flakeNormalFile());
  return data;
}

Source EFWorkerXRite::buildEffectGraph(GraphBuilder& graph, AFragment*&) {
  reportUse();
  // The binormal and the Fresnel term build on this one tangent, so they share a frame.
  AFragment* const tangent = graph.make(kXRiteTangent);
  AFragment* const binormal = graph.make(kXRiteBinormal, {{kTm, tangent}});
  AFragment* const fresnel = graph.make(kXRiteFresnel, {{kTm, tangent}, {kBm, binormal}});
  AFragment* const normal = graph.makeNamed(kNormalizedM2W, {kNm});
  AFragment* const reflected =
      cube(graph, kReflectCube, kReflectCubeSampler, graph.make(kReflectVector, {{kNw, normal}}));
  // The base colour is lit by the diffuse cube in the direction of the normal. The fragment with
  // sRGB in its name serves where the input isn't linearised.
  AFragment* const base =
      graph.make(graph.data.getChannelValue(setting::kLinearized) ? kXRiteR709 : kXRiteR709tosRGB,
                 {{kEnvDiffuse, cube(graph, kDiffuseCube, kDiffuseCubeSampler, normal)}});

  // Stays empty for solid paint, so the combining fragment below gets no flakes.
  Source flakes;
  if (graph.data.getChannelValue(channel::kXRite, property::kIsSolid) == code::kFalse) {
    const bool all =
        graph.data.getChannelValue(channel::kXRite, property::kAllFlakes) == code::kTrue;
    flakes = graph.make(all ? kFlakeGeneratorFull : kFlakeGenerator,
                        {{kNw, normal},
                         {kTw, graph.make(kNormalizedM2W, {{kF3, tangent}})},
                         {kBw, graph.make(kNormalizedM2W, {{kF3, binormal}})},
                         {kFres, fresnel}});
  }
  Source color = graph.make(
      kXRiteCombine,
      {{kFres, fresnel}, {kReflectedColor, reflected}, {kExrad, base}, {kFlakeContrib, flakes}});
  if (const Source decal = decalCoverage(graph))
    color = graph.make(kCombine, {{kFinalColor, color}, {kDecal, decal}});
  // Measured paint has no bump map here: none is passed on, and the caller's bump is left
  // untouched.
  return graph.applyFeatures(
      {}, graph.clipped(color),
      feature::kProjections | feature::kFacing | feature::kOcclusion | feature::kClips);
}

}  // namespace krDrawBridge
