/*
 * Turns appearances with backdrop, image plane, named fragment, solid or unknown materials into
 * data and shading graphs. In each worker accepts tests the material type, createData lets the
 * base class make the data and then adds samplers, features or channel values, and
 * buildEffectGraph reads those channel values back from graph.data to choose its fragments. A
 * choice that the graph depends on therefore has to be stored in createData first. The fallback
 * accepts any type, so a search that stops at the first match has to ask it last.
 */
#include "drawbridge/effects/workers/SimpleWorkers.h"

#include "qvr/Fragments.h"

namespace krDrawBridge {
namespace {

// The picture that the inputs name, at the place of the coordinates fragment for the direction.
Source skyLookUp(GraphBuilder& graph, std::initializer_list<ParameterName> inputs,
                 UString* coordinates, Source direction) {
  // The coordinates fragment turns the direction into the place to read, and its link supplies the
  // kTexCoord that the inputs only name.
  AFragment* const color = graph.makeNamed(kTexture2D, inputs);
  graph.link(color, {{kTexCoord, graph.make(coordinates, {{kPixelDirection, direction}})}});
  return color;
}

Source splitNormalAndDepth(GraphBuilder& graph, Source end) {
  // Both extractions read the same end, so one packed result feeds two outputs: the normal first,
  // the depth second.
  return graph.make(kMultiOut2, {{kValue0, graph.make(kExtractNormal, {{kValue, end}})},
                                 {kValue1, graph.make(kExtractDepth, {{kValue, end}})}});
}

Source splitIdNormalAndDepth(GraphBuilder& graph, Source end) {
  AFragment* const fields = graph.make(kNormalDepthObjectID, {{kNormalDepthObjectID, end}});
  // Picks one output of the fields fragment by its name. krPass returns its colour unchanged, so
  // it only carries that output on. The object ID takes the first place here, which moves normal
  // and depth one further than in splitNormalAndDepth.
  const auto field = [&](UString* name) { return graph.filter(kPass, {fields, name}); };
  return graph.make(
      kMultiOut3,
      {{kValue0, field(kObjectIDNPR)}, {kValue1, field(kNormalNPR)}, {kValue2, field(kDepthNPR)}});
}

// The sampler of a picture that fills a plane once: where it ends it must not be mixed with its
// other side.
UString* planeSampler(AVirtualDevice& device, const ParametersRef& values) {
  // Written before samplerOf is called, so that the values it receives already hold the clamp.
  setDerived(values, u"wrapMode", krSupport::Parameter::kString, u"Clamp");
  return samplerOf(device, values, false, true);
}

}  // namespace

bool EFWorkerBackground::accepts(const IString& type) const { return type == u"Background"; }

DataRef EFWorkerBackground::createData(AppearanceRef appearance, int layer, ParametersRef) {
  static constexpr NamedCode kMappings[] = {{u"cube", code::kCubeMapping},
                                            {u"latlong", code::kLatLongMapping}};
  // The caller's parameters are not used: the base class gets nullptr, and everything below works
  // on the parameters of the new data.
  const DataRef data = EFWorker::createData(appearance, layer, nullptr);
  const ParametersRef values = data->getParameters();
  const int mapping = lookupCode(values, u"backplateMapping", kMappings, code::kFlatMapping);
  data->setMaterialType(u"Background");
  data->setChannelValue(setting::kMapping, mapping);
  data->setTransparent(true);
  prepareImageLighting(values);
  classify(*data, feature::kAll);
  setDerived(values, u"backplateRotate", backplateRotation(values));

  if (mapping == code::kFlatMapping)
    setDerivedSampler(values, u"backplateTextureSampler", planeSampler(m_device, values));
  // Flat and latlong backdrops are finished here. Only a cube goes on to get the clamped linear
  // sampler and the sky and sun flags.
  if (mapping != code::kCubeMapping) return data;
  setDerivedSampler(values, u"backplateTextureSampler", clampedSampler(m_device, kFilterLinear));
  // The flag says whether a texture is named at all, and the graph links sky or sun only when it
  // is set. The sampler's name is built from the texture's: backplateSkyTexture gives
  // backplateSkyTextureSampler.
  const auto prepare = [&](int flag, const IString& texture) {
    data->setChannelValue(flag, code::of(!textOf(values, texture).isEmpty()));
    setDerivedSampler(values, texture + u"Sampler", clampedSampler(m_device, kFilterNearest));
  };
  prepare(setting::kSky, u"backplateSkyTexture");
  prepare(setting::kSun, u"backplateSunTexture");
  return data;
}

Source EFWorkerBackground::buildEffectGraph(GraphBuilder& graph, AFragment*&) {
  // Nests two scalings, the global gain inside and the backplate's own gain outside. Both go in by
  // parameter name, not as numbers.
  const auto gained = [&](Source color) -> Source {
    for (const char16_t* gain : {u"globalIBLGainValue", u"backplateGainValue"})
      color = graph.make(kScaleRGB, {{kColor, color}, {kScale, IString(gain)}});
    return color;
  };
  const int mapping = graph.data.getChannelValue(setting::kMapping);
  if (mapping == code::kFlatMapping)
    return gained(graph.makeNamed(kTexture2D, {kBackplateTexture, kBackplateSampler, kU0}));

  // One direction fragment serves the picture, the sun and the sky, so that all three lookups
  // agree on where a pixel looks.
  AFragment* const direction = graph.make(kBackplateDirection);
  AFragment* const picture =
      graph.makeNamed(mapping == code::kCubeMapping ? kTextureCube : kTextureLatLong,
                      {kBackplateTexture, kBackplateSampler, kTexCoord});
  graph.link(picture, {{kTexCoord, direction}});
  // The gains apply to the picture alone, as sun and sky are linked without them. Without its
  // flag, a sun or sky input stays unlinked.
  AFragment* const sky = graph.make(kSunAndSky, {{kBackgroundColor, gained(picture)}});
  if (graph.data.getChannelValue(setting::kSun) == code::kTrue)
    graph.link(
        sky, {{kSunColor, skyLookUp(graph, {kBackplateSunTexture, kBackplateSunSampler, kTexCoord},
                                    kBackplateSunCoord, direction)}});
  if (graph.data.getChannelValue(setting::kSky) == code::kTrue)
    graph.link(
        sky, {{kSkyColor, skyLookUp(graph, {kBackplateSkyTexture, kBackplateSkySampler, kTexCoord},
                                    kBackplateSkyCoord, direction)}});
  return sky;
}

bool EFWorkerImage::accepts(const IString& type) const { return type == u"Images"; }

DataRef EFWorkerImage::createData(AppearanceRef appearance, int layer, ParametersRef) {
  const DataRef data = EFWorker::createData(appearance, layer, nullptr);
  const ParametersRef values = data->getParameters();
  setDerivedSampler(values, u"srcSampler", planeSampler(m_device, values));
  // Only the presence of imageColor counts, not its value. When it is there, the graph uses that
  // colour and does not read the picture.
  data->setChannelValue(setting::kImageColor, values->hasParameter(u"imageColor"));
  data->setMaterialType(u"Images");
  data->setTransparent(true);
  return data;
}

Source EFWorkerImage::buildEffectGraph(GraphBuilder& graph, AFragment*&) {
  return graph.filter(kColorMultiAlpha,
                      graph.data.getChannelValue(setting::kImageColor)
                          ? graph.makeNamed(kColorShader, {kImageColor})
                          : graph.makeNamed(kTexture2D, {kSrc, kSrcSampler, kU0}));
}

// The type comes from a file, and the class factory also holds agents and scripts.
bool EFWorkerInternal::accepts(const IString& type) const {
  IClone* const prototype = ObjModel::Factory().Find(intern(type));
  // A null prototype stays null through the casts and is refused. The output count is tested
  // before Output(0) is touched, so a fragment without outputs is refused too.
  auto* const fragment = dynamic_cast<AFragment*>(prototype);
  return (dynamic_cast<ShadeFragment*>(fragment) || dynamic_cast<FragmentGraph*>(fragment)) &&
         fragment->OutputCount() > 0 && fragment->Output(0)->Type() != AParameter::kTarget;
}

DataRef EFWorkerInternal::createData(AppearanceRef appearance, int layer, ParametersRef) {
  const DataRef data = EFWorker::createData(appearance, layer, nullptr);
  classify(*data, feature::kFacing | (appearance->getNumClipLights() > 0 ? feature::kClips : 0u));
  data->setMaterialType(u"Internal");
  // All these materials get the type Internal, yet the graph is made from the material's own type.
  // The key has to include the material to keep their effects apart.
  data->setKeyIncludesMaterial(true);
  return data;
}

Source EFWorkerInternal::buildEffectGraph(GraphBuilder& graph, AFragment*&) {
  constexpr unsigned kFeatures = feature::kFacing | feature::kClips;
  // Interned, so that the comparisons with fragment names below can compare pointers.
  UString* const type = intern(graph.data.getMaterial()->getType());
  AFragment* const shader = graph.make(type);
  if (type == kComputeNormalDepthID) {
    // This result packs normal, depth and ID, so clipping goes through a fragment made for it
    // instead of graph.clipped. Without a clip test the shader itself is the end.
    Source end = shader;
    if (const Source hidden = graph.clipTest())
      end = graph.make(kClipNormalDepthID, {{kInputNormalDepthID, shader}, {kIsDiscard, hidden}});
    if (graph.data.getChannelValue(setting::kTwoSided) ==
        code::kFalse) {  // the result is no colour, so cull before it
      graph.link(shader, {{kColor, graph.make(kBackFaceCull)}});
      // Changed before applyFeatures runs, which would otherwise still find a one-sided surface
      // although the cull is already linked in.
      graph.data.setChannelValue(setting::kTwoSided, code::kTrue);
    }
    return splitIdNormalAndDepth(graph, graph.applyFeatures({}, end, kFeatures));
  }
  const Source end = graph.applyFeatures({}, graph.clipped(shader), kFeatures);
  if (type != kNormalAndDepth) return end;
  // Automatic mode turns the normal by the facing, reverse flips it, and any other mode leaves the
  // input unlinked. Linking after end was made still works, because end leads back to this same
  // shader fragment.
  const int mode = graph.data.getChannelValue(setting::kNormalMode);
  if (mode == code::kAutomatic)
    graph.link(shader,
               {{kNormalDepthSSAO, graph.make(kFaceCameraSSAO, {{kFace, graph.make(kFace)}})}});
  if (mode == code::kReverse) graph.link(shader, {{kNormalDepthSSAO, graph.make(kFlipNormalSSAO)}});
  return splitNormalAndDepth(graph, end);
}

bool EFWorkerSolid::accepts(const IString& type) const {
  // A prefix is enough, so longer names that begin this way are accepted too; createData gives
  // them all the one type EFWorkerSolid.
  return viewOf(type).starts_with(u"EFWorkerSolid");
}

DataRef EFWorkerSolid::createData(AppearanceRef appearance, int layer, ParametersRef) {
  static constexpr NamedCode kStates[] = {{u"patchstatesource", code::kPatchSource},
                                          {u"patchstatedestination", code::kPatchDestination}};
  const DataRef data = EFWorker::createData(appearance, layer, nullptr);
  classify(*data, feature::kAll);
  data->setChannelValue(setting::kPatchState, lookupCode(data->getParameters(), u"patchState",
                                                         kStates, code::kPatchNotUsed));
  data->setMaterialType(u"EFWorkerSolid");
  return data;
}

Source EFWorkerSolid::buildEffectGraph(GraphBuilder& graph, AFragment*&) {
  AFragment* const solid = graph.make(kSolid);
  // The comparison becomes 1 for a destination patch and 0 for a source or unused one. krSolid
  // then shows grey 0.85 for 1 and the tint (0.69, 0.58, 0.69) for 0.
  krQVR::setInput(
      solid, kSolidPatchState,
      float(graph.data.getChannelValue(setting::kPatchState) == code::kPatchDestination));
  return solid;
}

bool EFWorkerFallback::accepts(const IString&) const { return true; }

DataRef EFWorkerFallback::createData(AppearanceRef appearance, int layer, ParametersRef) {
  const DataRef data = EFWorker::createData(appearance, layer, nullptr);
  classify(*data, feature::kAll);
  const bool asked = appearance->getDrawState(krScene::Appearance::kDrawShowNormals);
  data->setChannelValue(setting::kNormalsOnly, asked);
  const IString type = data->getMaterial()->getType();
  // Stays quiet when the normals were asked for, when the material has no type, and for locators,
  // since none of these is an unknown type.
  if (!asked && !type.isEmpty() && !isLocatorType(type))
    reportErrorOnce(KString(u"A material of unknown type shows its normals: ") + type.asWChar());
  data->setMaterialType(u"Fallback");
  return data;
}

Source EFWorkerFallback::buildEffectGraph(GraphBuilder& graph, AFragment*&) {
  const int mode = graph.data.getChannelValue(setting::kNormalMode);
  AFragment* const normals = graph.make(kShowNormals);
  // The orientation is 1 for normal, -1 for reverse and 0 for every other mode.
  krQVR::setInput(normals, kNormalOrientation,
                  mode == code::kNormal    ? 1.f
                  : mode == code::kReverse ? -1.f
                                           : 0.f);
  // When the normals were asked for, only clipping is applied, so that no other feature changes
  // the colours that stand for them.
  return graph.applyFeatures(
      {}, graph.clipped(normals),
      graph.data.getChannelValue(setting::kNormalsOnly) ? feature::kClips : feature::kAll);
}

}  // namespace krDrawBridge
