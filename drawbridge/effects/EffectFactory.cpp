#include "drawbridge/effects/EffectFactory.h"

#include <cstdio>

#include "QVR/AssetValues.h"
#include "QVR/Brixtel.h"
#include "drawbridge/effects/FontRenderer.h"
#include "drawbridge/effects/TwoPassTransparencyEffect.h"
#include "drawbridge/effects/workers/EFWorkerNacrene.h"
#include "drawbridge/effects/workers/EFWorkerUnlit.h"
#include "drawbridge/effects/workers/EFWorkerXRite.h"
#include "drawbridge/effects/workers/SimpleWorkers.h"
#include "drawbridge/fragments/ShadeFragmentLibrary.h"
#include "drawbridge/mirror/Refresh.h"
#include "drawbridge/raytracing/Registration.h"
#include "krOS/Environment.h"
#include "qvr/Constants.h"
#include "qvr/Fragments.h"
#include "qvr/Textures.h"
#include "scene/appearance/ObjectProperties.h"
#include "scene/assets/NacreneParameterGroup.h"

namespace krDrawBridge {
using krScene::Appearance;
namespace {

bool drawSSAOOnly(const Appearance& appearance) {
  return appearance.getDrawState(Appearance::kDrawOcclusionOnly |
                                 Appearance::kDrawScreenSpaceOcclusion);
}

bool drawBakedAOOnly(const Appearance& appearance) {
  const auto object = appearance.getObjectProperties();
  return appearance.getDrawState(Appearance::kDrawOcclusionOnly) && !drawSSAOOnly(appearance) &&
         object && (object->hasOcclusionTexture() || object->hasOcclusionPerVertexData());
}

QVR::Brixtel::BrixtelPalette& palette() {
  return *Singleton<QVR::Brixtel::BrixtelPalette>::Instance();
}

// The material that the draw states put in the place of the appearance's own, or null.
ParametersRef getStylisticMaterial(const Appearance& appearance) {
  const auto material = [](const char16_t* name, const char16_t* type) {
    return new krSupport::ValueParameterGroup(name, type, u"material");
  };
  if (appearance.getDrawState(Appearance::kDrawSolid))
    return material(u"Solid Material", u"EFWorkerSolid");
  if (appearance.getDrawState(Appearance::kDrawShowNormals))
    return material(u"Show Normals Material", u"Show Normals Material Type");
  if (drawBakedAOOnly(appearance)) return material(u"Backed Occlusion Only", u"Unlit_DC");
  if (drawSSAOOnly(appearance)) return material(u"Screen Space Occlusion Only", u"Unlit_DC_AS");
  return nullptr;
}

IString instanceKey(const Appearance& appearance, bool allLayers, bool layersOnly) {
  IString key = appearance.getEffectKey(allLayers) + (layersOnly ? u"|layers" : u"|all");
  for (int layer = 0; layer <= appearance.getLayerMaterialCount(); ++layer) {
    key += u"|";
    if (const auto material = EFWorker::layerMaterial(appearance, layer))
      key += material->getType();
  }
  return key;
}

// When the file of each texture was last written; 0 where there is none.
std::vector<std::int64_t> fileTimesOf(EffectInstance& instance) {
  std::vector<std::int64_t> times(instance.TextureCount());
  for (std::size_t i = 0; i < times.size(); ++i) {
    TextureInstance* const texture = instance.Texture(int(i));
    auto* const simple = texture ? dynamic_cast<ASimpleTexture*>(texture->TheTexture()) : nullptr;
    if (simple && simple->FilePath()) times[i] = krQVR::fileTimeOf(simple->FilePath()->String());
  }
  return times;
}

// One pixel for a channel whose picture is missing: its plain colour, no slope or no occlusion.
// Null for other textures.
TextureInstance* createPlainTexture(AVirtualDevice& device, const ParametersRef& values,
                                    const IString& name) {
  static const struct {
    const char16_t *texture, *color;
    vec3<float> usual;
    bool holdsDisplayColors;
  } kPlain[] = {{u"diffuseTexture", u"diffuseColor", {1, 1, 1}, true},
                {u"specularTexture", u"specularColor", {1, 1, 1}, true},
                {u"transparencyTexture", u"transparencyColor", {0, 0, 0}, false},
                {u"bumpTexture", u"", {0.5f, 0.5f, 1}, false},
                {u"occlusionTexture", u"", {1, 1, 1}, false}};
  const auto plain =
      std::ranges::find_if(kPlain, [&](const auto& row) { return name == row.texture; });
  if (plain == std::end(kPlain)) return nullptr;

  // Inverting must not make the surface clear.
  const bool inverted = textOf(values, u"transparencyInvertTexture") == u"true";
  const bool clear = inverted && textOf(values, u"transparencySource") == u"alpha";
  vec3<float> color = groupValueOr(values, plain->color, plain->usual);
  if (inverted && name == u"transparencyTexture") color = vec3<float>{1, 1, 1} - color;
  const auto byte = [](float v) { return std::uint8_t(std::clamp(v, 0.f, 1.f) * 255 + 0.5f); };
  const std::uint8_t pixel[] = {byte(color.z), byte(color.y), byte(color.x), byte(!clear)};
  auto* const texture =
      new TextureInstance(krQVR::CreateTexture(&device, 1, 1, kFormatBGRA8, pixel, kUsageDefault));
  texture->LinearizeSRGB(plain->holdsDisplayColors && krQVR::isLinearizingInput());
  return texture;
}

void bindDynamicTextures(const AppearanceRef& appearance, int layer, EffectInstance* instance) {
  if (const auto manager = Refresh::instance().getDynTextureManager())
    manager->updateDynTextureData(appearance, layer == 0 ? -1 : layer, instance);
}

TwoPassTransparencyEffectInstance* createTwoPassEffectInstance(AVirtualDevice& device) {
  static UString* const name = Intern(u"TwoPassTransparencyEffect_id");
  ARenderEffect* effect = AcquireEffect(&device, name);
  if (!effect) {
    effect = new TwoPassTransparencyEffect(&device);
    effect->Name(name);
    device.Caches()->Effects()->Add(effect, false);
  }
  return queryAs<TwoPassTransparencyEffectInstance>(effect->NewInstance());
}

bool isLiquid(const krSupport::ParameterGroup* material) {
  const auto* const group = dynamic_cast<const krScene::NacreneParameterGroup*>(material);
  return group && QVR::QMX::AssetValues(*group->getAssetInstance(), {}).isLiquid();
}

EffectInstance* joinPasses(AVirtualDevice& device, EffectInstance* transparency,
                           EffectInstance* main, const EffectCreationData& data) {
  TwoPassTransparencyEffectInstance* const both = createTwoPassEffectInstance(device);
  both->AddLayer(transparency);
  both->AddLayer(main);
  both->IsColorless(data.isColorless());
  both->IsLiquid(isLiquid(data.getMaterial().get()));
  palette().Remap(main, both);
  return both;
}

}  // namespace

EffectFactory::EffectFactory(AVirtualDevice& device) : m_device(device), m_schemes(device) {
  buildShadeFragmentLibrary();
  m_workers = {
      new EFWorkerBackground(device),      new EFWorkerImage(device), new EFWorkerInternal(device),
      new EFWorkerNacrene(device),         new EFWorkerXRite(device), new EFWorkerUnlit(device),
      new EFWorkerLumiVist(device, false), new EFWorkerSolid(device), new EFWorkerFallback(device)};
  createDefaultTexture();
  for (const auto& worker : RayTracing::createMICWorkers()) addRayTracingWorker(worker);
  RayTracing::registerMICInterfaces();
}

void EffectFactory::addRayTracingWorker(kr::Reference<RayTracing::MICWorker> worker) {
  IString disabled;
  krOS::GetEnv(u"LUMIVIST_DISABLE_MIC_WORKERS", disabled);
  if (std::string(disabled.asUTF8()).find(worker->name()) != std::string::npos)
    std::printf("Disabling %s.\n", worker->name());
  else
    m_rayTracingWorkers.push_back(std::move(worker));
}

IBaseRaster* EffectFactory::createDefaultTexture() {
  if (IBaseRaster* known = krQVR::GetDynamicTexture(&m_device, krQVR::kDefaultTextureName))
    return known;
  const std::uint8_t chequer[] = {0,   0,   0,   255, 255, 255, 255, 255,
                                  255, 255, 255, 255, 0,   0,   0,   255};
  krQVR::SetDynamicTexture(&m_device, krQVR::kDefaultTextureName, 2, 2, kFormatBGRA8, chequer);
  return krQVR::GetDynamicTexture(&m_device, krQVR::kDefaultTextureName);
}

EffectInstance* EffectFactory::create(AppearanceRef original, bool layersOnly) {
  const AppearanceRef appearance = new Appearance(*original);
  const ParametersRef stylistic = getStylisticMaterial(*appearance);
  if (stylistic) appearance->setMaterial(stylistic);
  const IString key = instanceKey(*appearance, !stylistic, layersOnly);
  if (EffectInstance* known = retrieveEffectInstance(key)) {
    if (m_rayTracing) RayTracing::showBackplateOf(*known);
    return known;
  }

  AutoPtr<EffectInstance> result(stylistic ? createLayer(appearance, 0)
                                           : createWholeLayer(appearance, 0));
  LayeredEffectInstance* layered = nullptr;
  for (int i = 1; !stylistic && i <= appearance->getLayerMaterialCount(); ++i) {
    EffectInstance* const layer = createWholeLayer(appearance, i);
    if (!layer) continue;
    if (!layered) {
      layered = queryAs<LayeredEffectInstance>(
          AcquireEffect(&m_device, Intern(u"Stock_Layered"))->NewInstance());
      if (!layersOnly) layered->AddLayer(result);
      result = layered;
    }
    layered->AddLayer(layer);
  }
  cacheEffectInstance(key, result);
  return result;
}

EffectInstance* EffectFactory::createLayer(AppearanceRef appearance, int layer) {
  return createMainPass(getCreationData(appearance, layer));
}

EffectInstance* EffectFactory::createMainPass(const Recipe& recipe) {
  EffectInstance* const instance = createPass(recipe, Pass::kMain);
  if (instance && m_rayTracing) createRayTracingMaterial(recipe.data, instance);
  return instance;
}

void EffectFactory::createRayTracingMaterial(const DataRef& data, EffectInstance* instance) {
  const auto material = data->getMaterial();
  const auto hint = material->getParameterByName(u"RayTracingMaterialHint");
  const IString type = hint ? hint->getValueAsString() : material->getType();
  for (const auto& worker : m_rayTracingWorkers) {
    if (!worker->accepts(type)) continue;
    if (auto* const made =
            dynamic_cast<RayTracing::AMaterial*>(worker->createMaterial(data, instance))) {
      RayTracing::leaveOutHidden(*made, *data);
      return palette().Register(instance, made);
    }
  }
}

EffectInstance* EffectFactory::createWholeLayer(const AppearanceRef& appearance, int layer) {
  const Recipe recipe = getCreationData(appearance, layer);
  EffectInstance* const main = createMainPass(recipe);
  if (!main) return nullptr;
  EffectInstance* const transparency =
      recipe.data->hasTransparencyPass() ? createPass(recipe, Pass::kTransparency) : nullptr;
  EffectInstance* const whole =
      transparency ? joinPasses(m_device, transparency, main, *recipe.data) : main;
  bindDynamicTextures(appearance, layer, whole);
  return whole;
}

EffectFactory::Recipe EffectFactory::getCreationData(const AppearanceRef& appearance, int layer) {
  const auto material = EFWorker::layerMaterial(*appearance, layer);
  if (!material) return {};
  for (const auto& worker : m_workers) {
    if (!worker->accepts(material->getType())) continue;
    worker->setRayTracing(m_rayTracing);
    if (const DataRef data = worker->createData(appearance, layer, nullptr))
      return {worker.get(), data, data->getKey()};
  }
  return {};
}

EffectInstance* EffectFactory::createPass(const Recipe& recipe, Pass pass) {
  if (!recipe.data) return nullptr;
  if (pass == Pass::kMain)
    if (EffectInstance* ready = recipe.worker->createEffectInstance(recipe.data)) return ready;
  UString* const name = intern(pass == Pass::kMain ? recipe.key : recipe.key + u"_transparency");
  ARenderEffect* effect = AcquireEffect(&m_device, name);
  if (!effect) {
    GraphBuilder graph(*recipe.data);
    AFragment* bump = nullptr;
    const Source end = pass == Pass::kMain ? recipe.worker->buildEffectGraph(graph, bump)
                                           : recipe.worker->buildTransparencyGraph(graph);
    if (!end) return nullptr;
    effect = createFragmentEffect(end.output, name, bump ? bump : graph.turnedNormal());
    effect->HiddenSide(graph.hiddenSide());
  }
  EffectInstance* const instance = effect->NewInstance();
  recipe.data->applyToInstance(instance);
  // All parameters are applied, not only those marked as changed: other instances clear the marks,
  // and this one has seen none yet.
  applyParameters(recipe.data->getParameters(), false, instance);
  return instance;
}

ARenderEffect* EffectFactory::createFragmentEffect(OutParameter* output, UString* name,
                                                   AFragment* bump) {
  const AutoPtr<FragmentGraph> graph(new FragmentGraph);
  graph->AddGraph(output, false);
  graph->Name(name);
  const ListOfRawFragments gloss = krQVR::fragmentsNamed(graph, kGlossPassThrough);
  auto* const effect = new AFragmentEffect(&m_device);
  effect->Name(name);
  effect->Initialize(graph, bump, nullptr, nullptr, gloss.Count() == 1 ? gloss[0] : nullptr);
  m_device.Caches()->Effects()->Add(effect, false);
  return effect;
}

bool EffectFactory::applyParameters(ParametersRef parameters, bool onlyModified,
                                    EffectInstance* instance) {
  if (!instance) return false;
  bool all = true;
  krQVR::forEachParameter(parameters, [&](const auto& parameter) {
    if (!onlyModified || parameter->hasProperty(krSupport::Parameter::kModified))
      all &= krQVR::ApplyParameter(parameters, parameter, instance, &m_device);
  });
  const AParameterSet& slots = instance->Effect()->Parameters();
  for (int i = 0; i < slots.Count(); ++i) {
    if (slots.At(i)->Type() != AParameter::kTexture2D || instance->Values().AsTexture(i)) continue;
    if (auto* plain = createPlainTexture(m_device, parameters, slots.At(i)->Name()->String()))
      instance->Values().AsTexture(i, plain);
    else if (IBaseRaster* texture = createDefaultTexture())
      instance->Values().AsTexture(i, new TextureInstance(texture));
  }
  return all;
}

bool EffectFactory::createText(krScene::TextGeometry* text, EffectInstance*& instance) {
  instance = nullptr;
  float red, green, blue, alpha;
  text->getColor(red, green, blue, alpha);
  const int color[] = {int(blue * 255 + 0.5f), int(green * 255 + 0.5f), int(red * 255 + 0.5f)};
  const kr::Reference<FontRenderer> renderer = new FontRenderer;
  int width = 0, height = 0;
  const auto pixels =
      renderer->renderText(int(text->getWidth()), int(text->getHeight()), &width, &height,
                           text->getText(), text->getFont(), color, text->getAlignment());
  const double half = 0.5 * text->getHeight() / FontRenderer::getFontHeight();
  text->setTextTransform(krLinear::AffineMatrix()
                             .translate(width * half, height * half, 0)
                             .scale(width * half, height * half, 1));

  ASimpleTexture* const raster = pixels
                                     ? krQVR::CreateTexture(&m_device, width, height, kFormatBGRA8,
                                                            pixels.get(), kUsageDefault)
                                     : nullptr;
  if (!raster) return false;
  auto* const texture = new TextureInstance(raster);
  texture->Sampler(AcquireSamplerState(&m_device, kFilterOnParts, kAddressRepeat));
  auto* const solid = queryAs<SolidEffectInstance>(
      AcquireEffect(&m_device, Intern(u"Stock_SolidT"))->NewInstance());
  solid->Texture(texture);
  solid->TextureAlphaFlag(true);
  instance = solid;
  return true;
}

GraphicScheme* EffectFactory::createGraphicScheme(AppearanceRef appearance) {
  return m_schemes.create(*getGraphicSchemeData(appearance));
}

SchemeDataRef EffectFactory::getGraphicSchemeData(const AppearanceRef& appearance) {
  if (const auto material = appearance->getMaterial())
    for (const auto& worker : m_workers)
      if (worker->accepts(material->getType())) return worker->createGraphicSchemeData(appearance);
  const SchemeDataRef everything = new GraphicSchemeCreationData(appearance);
  everything->setUseLights(true);
  everything->setUseShadows(true);
  everything->setUseIBL(true);
  return everything;
}

void EffectFactory::updateRTMaxAODistance(ARenderNode* node,
                                          kr::Reference<UpdateObjectManager> manager,
                                          AppearanceRef appearance) {
  constexpr double kThatOfTheViewer = 0;
  if (!manager || !appearance || !appearance->isValid()) return;
  const auto material = appearance->getMaterial();
  const auto given = EFWorker::isAssetType(material->getType())
                         ? nullptr
                         : material->getParameterByName(u"RTambientTraceDistance");
  const float distance =
      given ? given->getValueAsDoubleWithDefault(0, kThatOfTheViewer) : kThatOfTheViewer;
  QVR::Brixtel::NodeAttributes attributes;
  QVR::Brixtel::Attributes::GetNodeAttributes(node, attributes);
  if (attributes.OcclusionMaxDistance() == distance) return;
  attributes.OcclusionMaxDistance(distance);
  QVR::Brixtel::Attributes::SetNodeAttributes(node, manager.get(), attributes);
}

void EffectFactory::cacheEffectInstance(const IString& key, EffectInstance* instance) {
  if (instance)
    m_instances[key] = {instance, m_rayTracing, fileTimesOf(*instance),
                        Refresh::instance().getUpdateCount()};
}

EffectInstance* EffectFactory::retrieveEffectInstance(const IString& key) {
  const auto found = m_instances.find(key);
  if (found == m_instances.end()) return nullptr;
  EffectCacheEntry& entry = found->second;
  if (m_rayTracing && !entry.rayTracing) return nullptr;
  const int update = Refresh::instance().getUpdateCount();
  if (entry.comparedIn != update && fileTimesOf(*entry.instance) != entry.fileTimes) return nullptr;
  entry.comparedIn = update;
  return entry.instance;
}

void EffectFactory::clearGraphicEffectCache(bool all) {
  std::erase_if(m_instances,
                [&](const auto& entry) { return all || entry.second.instance->RefCount() == 1; });
  m_schemes.clear(all);
}

}  // namespace krDrawBridge
