/*
 * Turns a material of the asset library into an effect: a translator builds the shader, and its
 * graph is then edited. createData has the asset translated first and keeps the results in a
 * NacreneEffectCreationData record. The graph builders take fragments out of that record, and
 * applyToInstance copies the translated values into the finished instance. The builders and
 * createEffectInstance cast the record without a check, so it must come from this worker's
 * createData. One translator serves successive assets, so a setting made on it lasts beyond one
 * call.
 */
#include "drawbridge/effects/workers/EFWorkerNacrene.h"

#include "QVR/Brixtel.h"
#include "drawbridge/effects/workers/LegacyGraphs.h"
#include "qvr/Fragments.h"
#include "qvr/Textures.h"
#include "qvr/styles/StyleProxyHelper.h"
#include "scene/assets/NacreneParameterGroup.h"
#include "support/application/SystemInformation.h"

namespace krDrawBridge {
namespace assets = QVR::QMX::assets;
namespace {

constexpr NamedCode kUnits[] = {{u"ft", assets::kFoot},       {u"in", assets::kInch},
                                {u"yd", assets::kYard},       {u"mi", assets::kMile},
                                {u"m", assets::kMeter},       {u"cm", assets::kCentimeter},
                                {u"mm", assets::kMillimeter}, {u"km", assets::kKilometer}};

// The flags of a row go straight to the translator: toon colour, for example, asks for plain
// colours with light but no reflections. A style without a row gets no effect, as translate then
// returns null.
constexpr struct {
  int style;
  bool plainColors, lit, reflects;
} kLooks[] = {{krQVR::kStyleOff, false, true, true},
              {krQVR::kStyleRealisticEdges, false, true, true},
              {krQVR::kStyleStrokeAndPencil, false, true, true},
              {krQVR::kStyleFlatColor, true, false, false},
              {krQVR::kStyleToonColor, true, true, false},
              {krQVR::kStyleScannedStroke, true, true, false},
              {krQVR::kStyleShadedTextures, false, true, false},
              {krQVR::kStyleTech, false, true, false}};

constexpr unsigned kFeatures = feature::kAll & ~feature::kEnvironment;

// A shader that takes no light stays as it is.
void lightByAll(GraphBuilder& graph, FragmentGraph* shader) {
  ListOfRawFragments sums;
  krQVR::CollectFragments(shader, kAccumulatorFragment, sums);
  const ListOfRawFragments lights = krQVR::fragmentsNamed(shader, kIrradiance);
  if (sums.Count() == 0 || lights.Count() == 0) return;
  // The light reads from this selector and the accumulator is told its name; the two must agree.
  // Only the first fragment of each kind is changed.
  AFragment* const selector = graph.make(kLightSelector32);
  graph.link(lights[0], {{kIrradiance, selector}});
  krQVR::setInput(sums[0], kSelector, KString(selector->Name()));
}

// Copies the values of those parameters that both effects have, by their names.
void copyValues(EffectInstance& from, EffectInstance& to) {
  const AParameterSet &given = from.Effect()->Parameters(), &wanted = to.Effect()->Parameters();
  // A value at index 3 here may belong at index 7 there, so the index is looked up by name.
  // Parameters that hold no value are skipped, which leaves the target's own value in place.
  for (int i = 0; i < given.Count(); ++i)
    if (const int index = wanted.Find(given.At(i)->Name()); index >= 0 && from.Values().HasValue(i))
      to.Values().Copy(index, from.Values(), i);
}

// Occlusion dims the light that a surface gives back, not its own.
void occludeLight(GraphBuilder& graph, FragmentGraph* shader) {
  for (AFragment* pixel : krQVR::fragmentsNamed(shader, Intern(u"assetPixel"))) {
    InParameter* const light = pixel->Input(Intern(u"light"));
    // The present connection is read first and goes into the occlusion, whose output then takes
    // its place.
    FragmentGraph::Connect(graph.occluded(Source(light->Connection())).output, light);
  }
}

// What the pixel shader of an effect gives.
Source colorOf(EffectInstance& translated) {
  auto* const effect = queryAs<AFragmentEffect>(translated.Effect());
  return innerOutput(queryAs<FragmentGraph>(effect->PixelShader())->Output(0))->ParentFragment();
}

}  // namespace

// The translated effect's name is part of the key, so that records with differently named effects
// don't share one.
IString NacreneEffectCreationData::getKey() const {
  return IString(u"Nacrene_") + m_translated->Effect()->Name()->String() +
         EffectCreationData::getKey();
}

void NacreneEffectCreationData::applyToInstance(EffectInstance* instance) const {
  // Later writes win: where both effects have a parameter of one name, the passing effect's value
  // replaces the translated one's, and the base class comes after both.
  copyValues(*m_translated, *instance);
  if (m_passing) copyValues(*m_passing, *instance);
  EffectCreationData::applyToInstance(instance);
  QVR::Objects::Singleton<QVR::Brixtel::BrixtelPalette>::Instance()->Remap(m_translated, instance);
}

bool EFWorkerNacrene::accepts(const IString& type) const { return isAssetType(type); }

DataRef EFWorkerNacrene::createData(AppearanceRef appearance, int layer, ParametersRef) {
  const auto material = layerMaterial(*appearance, layer);
  const auto* const group = dynamic_cast<krScene::NacreneParameterGroup*>(material.get());
  // Null for a material of another class, for a style without a row in kLooks and for an asset
  // that the translator gives no instance for.
  const DataRef data = group ? translate(group->getAssetInstance(), appearance) : nullptr;
  if (!data) return nullptr;
  takeLayer(*data, layer);
  data->setMaterialType(u"NcrMaterial");
  prepareDecal(*data);
  classifyDecal(*data);
  classify(*data, kFeatures);
  data->setChannelValue(setting::kTriplanarY, code::kFalse);
  return data;
}

DataRef EFWorkerNacrene::translate(const assets::IAssetInstance* asset,
                                   const AppearanceRef& appearance) {
  const auto look = std::ranges::find_if(
      kLooks, [&](const auto& row) { return row.style == appearance->getStyleType(); });
  if (look == std::end(kLooks)) return nullptr;
  m_translator.LinearizeInput(krQVR::isLinearizingInput());
  m_translator.RayTracing(m_rayTracing);
  // Without a positive scale in the configuration the translator keeps the one it has.
  const auto configuration = krSupport::SystemInformation::instance().configuration();
  if (const float scale = groupValueOr(configuration, u"globalPhysicalScale", 0.f); scale > 0)
    m_translator.GlobalPhysicalScale(scale);

  // The unit is for this appearance alone: "in" makes the translator count in inches, and without
  // a known uvUnit the usual one stays. It is put back below whether or not the translation
  // succeeds, so that the next asset doesn't inherit it.
  const int usualUnit = m_translator.Unit();
  m_translator.Unit(lookupCode(appearance->getObjectProperties(), u"uvUnit", kUnits, usualUnit));
  DataRef data;
  if (EffectInstance* const translated =
          m_translator.translate(asset, look->plainColors, look->lit, look->reflects)) {
    data = new NacreneEffectCreationData(appearance, translated,
                                         m_translator.translatePassing(asset, look->plainColors));
    data->setColorless(m_translator.isColorless(asset, look->plainColors));
  }
  m_translator.Unit(usualUnit);
  return data;
}

SchemeDataRef EFWorkerNacrene::createGraphicSchemeData(AppearanceRef appearance) {
  const SchemeDataRef request = new GraphicSchemeCreationData(appearance);
  request->setWorkerKind(GraphicSchemeCreationData::kAssetWorker);
  request->setUseLights(true);
  request->setUseIBL(true);
  request->setUseShadows(shadowReceiveCode(request->getParameters()) != code::kNone);
  return request;
}

EffectInstance* EFWorkerNacrene::createEffectInstance(const DataRef& data) {
  return queryAs<LayeredEffectInstance>(
      static_cast<NacreneEffectCreationData&>(*data).getTranslated());
}

// The translated effect is this record's own and is never drawn, so its fragments can be taken.
Source EFWorkerNacrene::buildEffectGraph(GraphBuilder& graph, AFragment*& bump) {
  const auto& data = static_cast<NacreneEffectCreationData&>(graph.data);
  const auto* const effect = queryAs<AFragmentEffect>(data.getTranslated()->Effect());
  auto* const shader = queryAs<FragmentGraph>(effect->PixelShader());
  bump = effect->NormalShader();
  // Both calls change the translated shader in place, and the colour taken below brings those
  // changes along.
  lightByAll(graph, shader);
  occludeLight(graph, shader);

  Source color = colorOf(*data.getTranslated());
  // Without a decal the translated colour goes on as it is. The transparency flag is an input of
  // the combining fragment, so it is set just here.
  if (const Source decal = decalCoverage(graph)) {
    AFragment* const combined =
        graph.make(kCombineNacrene, {{kFinalColor, color}, {kDecal, decal}});
    if (data.isTransparent()) combined->Input(kIsTransparency)->AsFloat(1);
    color = combined;
  }
  // Occlusion is left out because occludeLight has already dimmed the light; applied again here,
  // it would dim the colour twice and the surface's own light too.
  return graph.applyFeatures({}, graph.clipped(color), kFeatures & ~feature::kOcclusion);
}

// The main pass dims what lies behind by the strength of the light that passes; here is its hue.
Source EFWorkerNacrene::buildTransparencyGraph(GraphBuilder& graph) {
  // Needs a record with a passing effect, which opaque assets don't have.
  const auto& data = static_cast<NacreneEffectCreationData&>(graph.data);
  AFragment* const factor = graph.make(
      kTransparencyDecal,
      {{kTransparencyFinalColor, graph.filter(kTransparencyHue, colorOf(*data.getPassing()))},
       {kDecalAlpha, decalCoverage(graph)}});
  return graph.applyFeatures({}, graph.clipped(factor), kFeatures & ~feature::kOcclusion);
}

}  // namespace krDrawBridge
