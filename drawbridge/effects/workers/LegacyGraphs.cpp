// The lighting model: Lambert diffuse under a Cook-Torrance reflection and a clear coat. Each layer
// dims those below it by what it reflects. The main light and the environment make one sum, all
// further lights a second.
#include "drawbridge/effects/workers/LegacyGraphs.h"

#include "qvr/Fragments.h"

namespace krDrawBridge {
namespace {

using krQVR::setInput;

bool isInverted(GraphBuilder& graph, int index) {
  return graph.data.getChannelValue(index, property::kInvert) == code::kTrue;
}
int sourceOf(GraphBuilder& graph, int index) {
  return graph.data.getChannelValue(index, property::kSource);
}
bool catchesShadow(GraphBuilder& graph) {
  return graph.data.getChannelValue(channel::kDiffuse, property::kShadowReceive) ==
         code::kReceiveEnvironment;
}

// What a channel gives before light falls on it: its colour or texture. None without a source.
Source channelSource(GraphBuilder& graph, int index) {
  const int source = sourceOf(graph, index);
  // A source code of zero stands for no source; the empty result tells callers to leave the
  // channel out.
  if (!source) return {};
  const IString& name = getChannelName(index);
  const bool isDecal = index == channel::kDecal;
  const auto tagged = [&](AFragment* fragment) {
    fragment->AddKeyword(GraphBuilder::surfaceKeyword(index));
    return fragment;
  };
  AFragment* const color = graph.makeNamed(kSurfaceColor, {name + u"Color"});
  // Defaults for the colour: (0.5, 0.5, 1) is a straight normal in the usual encoding, since 2 *
  // 0.5 - 1 = 0 and 2 * 1 - 1 = 1, and white leaves a product as it is. Transparency starts at
  // black.
  color->Input(0)->AsFloat3(index == channel::kBump           ? vec3<float>{0.5, 0.5, 1}
                            : index == channel::kTransparency ? vec3<float>{0, 0, 0}
                                                              : vec3<float>{1, 1, 1});

  // Beyond an edge a decal isn't drawn, and other channels have their plain colour.
  Source result = color;
  AFragment* const coordinates = tagged(graph.makeNamed(kF3ToF4, {kU0}));
  // Wraps the result so far in a test of one axis, so that calls can be chained and a further edge
  // adds to those before. Axis 2, the depth, has fragments of its own. The fallback colour is
  // linked for the clamping kind alone, as the discarding kind drops the pixel.
  const auto endAt = [&](int axis, bool discards) {
    UString* const fragment = axis == 2 ? (discards ? kTextureDiscardZ : kTextureClampZ)
                                        : (discards ? kTextureDiscard : kTextureClamp);
    AFragment* const edge = graph.make(
        fragment, {{kSampleColor, result}, {kTexCoordTest, graph.component(axis, coordinates)}});
    if (!discards) graph.link(edge, {{kColor, color}});
    result = edge;
  };
  if (source == code::kTexture || (isDecal && source == code::kAlpha)) {
    result =
        tagged(graph.makeNamed(kTexture2D, {name + u"Texture", name + u"TextureSampler", kU0}));
    if (graph.data.getChannelValue(index, property::kRepeatU) == code::kClamp) endAt(0, isDecal);
    if (graph.data.getChannelValue(index, property::kRepeatV) == code::kClamp) endAt(1, isDecal);
    if (isDecal) endAt(2, true);
  } else if (isDecal) {
    for (int axis = 0; axis < 3; ++axis) endAt(axis, axis < 2);
  }
  // Tinting comes after the edges, so the plain colour beyond them is tinted as well.
  if (index == channel::kDiffuse &&
      graph.data.getChannelValue(index, property::kTintSource) == code::kTexture)
    return graph.make(kTintRGB,
                      {{kColor1, result}, {kColor2, IString(u"diffuseTextureTintColor")}});
  return result;
}

// Null without a bump channel. Tangent and binormal follow the projection; for one that isn't
// listed they stay empty.
AFragment* bumpMap(GraphBuilder& graph) {
  const Source amount = channelSource(graph, channel::kBump);
  if (!amount) return nullptr;
  Source tangent, binormal;
  switch (graph.data.getChannelValue(channel::kBump, property::kProjection)) {
    case code::kPlanar:
      tangent = graph.make(kPlanarTangent);
      binormal = graph.make(kPlanarBinormal);
      break;
    case code::kCylinder:
      tangent = graph.make(kCylindricalTangent);
      binormal = graph.make(kCylindricalBinormal);
      break;
    case code::kTriplanar:
      // Tangent and binormal take their axes from one fragment, so that they can't disagree on the
      // projection.
      AFragment* const axes = graph.make(kBumpAxes);
      setInput(axes, kTriPlanarY, graph.data.getChannelValue(setting::kTriplanarY) == code::kTrue);
      tangent = graph.make(kTriPlanarTangent, {{kBumpAxesIndex, axes}});
      binormal = graph.make(kTriPlanarBinormal, {{kBumpAxesIndex, axes}});
  }
  return graph.make(kBumpMap, {{kBumpAmount, amount}, {kTw, tangent}, {kBw, binormal}});
}

// The sums of what the lights of one selector give.
class Lights {
 public:
  // The accumulator sums over the lights of the selector that it is told by name, and the
  // irradiance fragment reads its light from the selector linked to it. Both must refer to the
  // same one, or the sum would run over other lights than those evaluated.
  Lights(GraphBuilder& graph, AFragment* selector) : m_graph(graph) {
    m_sum = graph.make(kLightAccumulator);
    setInput(m_sum, kSelector, KString(selector->Name()));
    m_light = graph.make(kIrradiance, {{kIrradiance, selector}});
    const Source direction{m_light, kL};
    m_geometry = graph.make(kShaderGeom,
                            {{kLw, direction}, {kHw, graph.make(kHVector, {{kLw, direction}})}});
  }

  Source diffuse() {
    return sum(kScaledDiffuse, contribution(m_graph.component(0, m_geometry), kIrradDiffuse));
  }
  // The diffuse light that white lamps without shadows would give. "lightColor" would be that of
  // the sun.
  Source whiteDiffuse() {
    AFragment* const light =
        m_graph.makeNamed(kLightContribution, {kCoefficient, IString(u"whiteLight")});
    m_graph.link(light, {{kCoefficient, m_graph.component(0, m_geometry)}});
    setInput(light, u"whiteLight", vec3<float>{1, 1, 1});
    return sum(kScaledDiffuse, light);
  }
  // The coat starts far narrower than the reflection below it, 0.02 against 0.25, which makes its
  // highlight sharper. The parameter names differ, so that the two layers can be set apart from
  // each other.
  Source specular() { return highlight(kScaledSpecular, kEccentricity, 0.25f, kSpecRollOff, 0.5f); }
  Source clearCoat() {
    return highlight(kScaledSpecular2, kEccentricity2, 0.02f, kSpecRollOff2, 2);
  }
  Source unshaded() {
    return m_graph.make(kNullContributionPlaceHolder,
                        {{kLightColor, Source(m_light, kIrradDiffuse)}});
  }
  Source unshadedSum() { return sum(kScaledDiffuse, unshaded()); }

 private:
  // The name is both an input and an output of the accumulator, so one accumulator holds the
  // diffuse, specular and coat sums side by side. diffuse, whiteDiffuse and unshadedSum share
  // kScaledDiffuse: a second one of them on the same object would replace the term of the first.
  Source sum(UString* name, Source term) {
    m_graph.link(m_sum, {{name, term}});
    return {m_sum, name};
  }
  Source contribution(Source coefficient, UString* color) {
    return m_graph.make(kLightContribution,
                        {{kCoefficient, coefficient}, {kLightColor, Source(m_light, color)}});
  }
  // A microfacet highlight: distribution, geometric and Fresnel terms come from the same angles,
  // and kDGF joins them into the coefficient of the light's specular colour. The links bring in
  // the parameter names, so the defaults are set afterwards under those names.
  Source highlight(UString* name, UString* widthName, float width, UString* rolloffName,
                   float rolloff) {
    const GraphBuilder::Link angles{kNL_NV_NH_VH, m_geometry};
    AFragment* const facets =
        m_graph.make(kMicrofacetDistribution, {angles, {kEccentricity, widthName}});
    AFragment* const fresnel = m_graph.make(kFresnelTerm, {angles, {kSpecRollOff, rolloffName}});
    setInput(facets, widthName, width);
    setInput(fresnel, rolloffName, rolloff);
    return sum(name,
               contribution(m_graph.make(kDGF, {{kDin, facets},
                                                {kGin, m_graph.make(kGeometricTerm, {angles})},
                                                {kFin, fresnel}}),
                            kIrradSpecular));
  }

  GraphBuilder& m_graph;
  AFragment *m_sum, *m_light, *m_geometry;
};

class MainPass {
 public:
  MainPass(GraphBuilder& graph, AVirtualDevice& device) : m_graph(graph), m_device(device) {}

  // The order matters: shadow and decal must be known before makeSurfaces, which reads both when
  // it applies transparency. makeSurfaces in turn fills the members that lit and its helpers read.
  Source build(AFragment*& bump) {
    Lights main(m_graph,
                m_graph.keep(krQVR::CreateSelectorFragment(
                    Intern(u"mainLightSelector"), AParameter::kStruct, "irradiance", u"light", 1,
                    Intern(u"plumbing"), u"Selects one light from mainLightSelector", 0)));
    if (catchesShadow(m_graph)) m_shadow = environmentShadow(main);
    m_decal = decalCoverage(m_graph);
    bump = bumpMap(m_graph);
    makeSurfaces();

    // Without light the surface is already the colour, and it goes through withCoverage only if
    // there is a decal to apply.
    const bool unlit = m_graph.data.getChannelValue(setting::kUnlit);
    Source color = m_surface;
    if (!unlit)
      color = lit(main, true);
    else if (m_decal)
      color = withCoverage(m_surface, alpha(m_surface));
    if (m_shadow && !sourceOf(m_graph, channel::kTransparency))
      color =
          m_graph.make(kCombineGroundColor,
                       {{kColor, color},
                        {kFactor, alpha(m_graph.make(kShadowToAlpha, {{kShadowIn, m_shadow}}))}});
    AFragment* const pixel = m_graph.make(
        kCombineExtraColor, {{kFinalPixelColor, color}, {kIsDiscard, m_graph.clipTest()}});
    // A shadow catcher gets no second sum, as environmentShadow has already counted the extra
    // lights. The new Lights object brings an accumulator of its own, which keeps its sums apart
    // from those of the main light.
    if (isOn(setting::kExtraLights) && !unlit && !m_shadow) {
      Lights extra = extraLights();
      m_graph.link(pixel, {{kFinalExtraColor, lit(extra, false)}});
    }
    return m_graph.applyFeatures(bump, pixel, feature::kAll & ~feature::kEnvironment);
  }

 private:
  int codeOf(int index, int what) { return m_graph.data.getChannelValue(index, what); }
  bool isOn(int what) { return m_graph.data.getChannelValue(what) == code::kTrue; }
  Lights extraLights() { return {m_graph, m_graph.make(kExtraLightSelector32)}; }

  Source alpha(Source color) { return m_graph.component(3, color); }
  Source inverse(Source color) { return m_graph.filter(kInvertColor, color); }
  Source scaled(Source color, Source factor) {
    return m_graph.make(kScaleColor, {{kColor, color}, {kScale, factor}});
  }
  Source grey(UString* parameter, float otherwise) {
    AFragment* const color = m_graph.makeNamed(kValueToColor, {parameter});
    color->Input(0)->AsFloat(otherwise);
    return color;
  }
  // surface * light + base; the light is an output or the name of one of the environment's.
  template <class Light>
  Source add(Source surface, const Light& light, Source base = {}) {
    return m_graph.make(
        kAddColorContribution,
        {{kSurfaceContrib, surface}, {kLightContrib, light}, {kAccumContrib, base}});
  }
  // Highlights that fade with the surface's opacity, where the material wants that.
  Source faded(Source color) {
    if (!isOn(setting::kNoHighlights) || !m_opacity) return color;
    return scaled(color, m_graph.make(kValueToColor, {{kValue, alpha(m_opacity)}}));
  }

  // The mean of the lights, which are white where no shadow falls.
  Source environmentShadow(Lights& main) {
    // kInvNumLights scales the sum to a mean. With four lights and a factor of 0.25, the main
    // light gives 0.25 and the three extra ones 0.75, so 1 in the open; one fully blocked light
    // lowers that to 0.75. The main selector yields a single light and needs no accumulator here,
    // whereas the extra ones must be summed first.
    Source light = scaled(main.unshaded(), grey(kInvNumLights, 1));
    if (isOn(setting::kExtraLights))
      light = m_graph.make(
          kCombineColors, {{kColor1, light},
                           {kColor2, scaled(extraLights().unshadedSum(), grey(kInvNumLights, 1))}});
    return m_graph.filter(kSurfaceColor, light);
  }

  void makeSurfaces() {
    // Kept as a local because the metallic reflection below needs the diffuse colour from before
    // transparency, which m_surface no longer has.
    Source diffuse = channelSource(m_graph, channel::kDiffuse);
    // Only the colour is toned; the opacity is taken from the diffuse colour as it was.
    if (sourceOf(m_graph, channel::kDiffuseTone) == code::kTrue)
      diffuse =
          m_graph.make(kCombine, {{kFinalColor, m_graph.toneChain(channel::kDiffuseTone, diffuse)},
                                  {kOpacity, alpha(diffuse)}});
    m_surface = withTransparency(diffuse);

    // With neither code m_reflectivity stays empty, and lit then skips the reflection.
    const int reflects = codeOf(channel::kReflect, property::kEnvironment);
    if (reflects == code::kValue) m_reflectivity = grey(kReflectValue, 1);
    if (reflects == code::kFresnel) m_reflectivity = m_graph.make(kCustomReflectionTerm);
    const int type = codeOf(channel::kReflect, property::kReflectType);
    // Unless the material has a specular colour of its own, the absorbance decides: 0.3 leaves
    // 0.7, and the default of 0 leaves white. Metal multiplies that by its diffuse colour, so a
    // diffuse 0.5 becomes 0.35.
    m_specular = type == code::kCustomReflection ? channelSource(m_graph, channel::kSpecular)
                                                 : inverse(grey(kReflectAbsorbance, 0));
    if (type == code::kMetallic) m_specular = scaled(diffuse, m_specular);
    m_coat = channelSource(m_graph, channel::kSpecular2);
  }

  Source withTransparency(Source diffuse) {
    const int source = sourceOf(m_graph, channel::kTransparency);
    const bool inverted = isInverted(m_graph, channel::kTransparency);
    if (!source) return m_decal ? m_graph.filter(kAlphaToOne, diffuse) : diffuse;
    if (source == code::kAlpha)
      return m_opacity = m_graph.filter(kColorMultiAlpha,
                                        inverted ? m_graph.filter(kInvertAlpha, diffuse) : diffuse);
    // The surface becomes the shadow's colour with the shadow as its alpha. m_opacity stays empty,
    // so faded changes nothing and lit takes the surface's alpha without blending in the
    // reflectivity.
    if (m_shadow) {
      AFragment* const shade =
          m_graph.make(kShadowToAlpha, {{kColor, kGPUEnvShadowColor}, {kShadowIn, m_shadow}});
      shade->Input(kGPUEnvShadowColor)->AsFloat4({0, 0, 0, 0});
      return m_graph.filter(kMultiplyAlphaToRGB, shade);
    }
    m_opacity = m_graph.filter(kTransparencyValue, channelSource(m_graph, channel::kTransparency));
    if (inverted) m_opacity = m_graph.filter(kInvertColorMinAlpha, m_opacity);
    return m_graph.make(kApplyTransparencyColor, {{kColor, m_opacity}, {kColorFactor, diffuse}});
  }

  // The effect finds its gloss for the environment by the pass-through, which must be in the graph.
  Source withGloss(Source color) {
    // Without gloss a hidden parameter at 0 takes the place of the roughness, so that the
    // pass-through is in the graph either way.
    const bool glossy = isOn(setting::kGloss);
    AFragment* const gloss =
        m_graph.makeNamed(kUseAnotherGlossCutOff,
                          {IString(glossy ? u"reflectGlossyRoughness" : u"LV_Hidden_Parameter")});
    if (!glossy) gloss->Input(0)->AsFloat(0);
    return m_graph.make(
        kFloat3Pass, {{kF3, color}, {kDummy, m_graph.make(kGlossPassThrough, {{kGloss, gloss}})}});
  }

  // The material's own picture, or the environment.
  Source reflectedLight() {
    // Both pictures are wired up and the parameter reflectOverride picks one, so the choice needs
    // no other graph.
    AFragment* const own =
        m_graph.make(kReflectSharpLatLong2D,
                     {{kLookUpTexture, kReflectIBLTexture}, {kLookUpTransform, kIBLInstTransform}});
    setInput(own, kSampler, latLongSampler(m_device));
    return m_graph.make(
        kSwitch1From2,
        {{kColor1, own}, {kColor2, kSpecularEnv}, {kChoose1, IString(u"reflectOverride")}});
  }

  // Builds the layers from the bottom up: diffuse, reflection, clear coat. The order counts, since
  // an upper layer dims the colour that it is given.
  Source lit(Lights& lights, bool withEnvironment) {
    AFragment* const diffuse =
        m_graph.makeNamed(kCombineColors, {kColor1, kColor2, kLightingWeight});
    // What catches the shadow has it as a factor or as its colour, so its lights come without.
    const Source light = m_shadow ? lights.whiteDiffuse() : lights.diffuse();
    m_graph.link(diffuse, {{kColor1, add(m_surface, light)}});
    Source color = diffuse;
    if (withEnvironment) {
      m_graph.link(diffuse, {{kColor2, add(m_surface, kAmbientEnv)}});
      color = withGloss(diffuse);
    } else {
      // The environment belongs to the main light's sum; black here keeps it from being added a
      // second time.
      setInput(diffuse, kColor2, vec3<float>{0, 0, 0});
    }
    if (m_reflectivity) color = withReflection(color, lights, withEnvironment);
    if (m_coat) color = withClearCoat(color, lights, withEnvironment);

    // The reflectivity is blended into the opacity, so that a reflection on a clear surface isn't
    // lost with the transparency. Materials that want no highlights there keep the plain alpha.
    Source opacity = alpha(m_surface);
    if (m_opacity && m_reflectivity && !isOn(setting::kNoHighlights))
      opacity = m_graph.make(kBlendReflectAlpha,
                             {{kDiffuseAlpha, opacity}, {kReflectivityFactor, m_reflectivity}});
    return withCoverage(color, opacity);
  }

  Source withCoverage(Source color, Source opacity) {
    AFragment* const result =
        m_graph.make(kCombine, {{kFinalColor, color}, {kOpacity, opacity}, {kDecal, m_decal}});
    if (sourceOf(m_graph, channel::kTransparency)) result->Input(kIsTransparency)->AsFloat(1);
    return result;
  }

  // A reflectivity of 0.2 leaves 0.8 of what lies below. With a colour of 0.6, a specular colour
  // of 0.5, an environment of 1 and a light sum of 2, nothing faded, the result is 0.48 + 0.5 *
  // 0.2 * 1 + 0.2 * 0.5 * 2 = 0.78. Without a specular colour the environment is still added, but
  // the highlights of the lights are left out.
  Source withReflection(Source color, Lights& lights, bool withEnvironment) {
    const Source reflectivity = faded(m_reflectivity);
    color = scaled(color, inverse(m_reflectivity));
    if (withEnvironment)
      color = m_specular ? add(m_specular, add(reflectivity, reflectedLight()), color)
                         : add(reflectivity, reflectedLight(), color);
    if (!m_specular) return color;
    return add(reflectivity,
               add(withEnvironment ? faded(m_specular) : m_specular, lights.specular()), color);
  }

  // The shine gathers lights and environment first; then the coat's reflectivity weighs it against
  // the layers below. A reflectivity of 0.1, a shine of 1.3 and a colour of 0.6 give 0.13 + 0.54 =
  // 0.67.
  Source withClearCoat(Source color, Lights& lights, bool withEnvironment) {
    const Source reflectivity =
        m_graph.make(kCustomReflectionTerm, {{kFresnel, kClearCoatFresnel}});
    const Source coat = faded(m_coat);
    Source shine = add(coat, lights.clearCoat());
    if (withEnvironment) shine = add(coat, kSharpEnv, shine);
    return add(shine, reflectivity, scaled(color, inverse(reflectivity)));
  }

  GraphBuilder& m_graph;
  AVirtualDevice& m_device;
  Source m_surface;  // the diffuse colour after transparency
  Source m_shadow, m_decal, m_opacity, m_reflectivity, m_specular, m_coat;  // each may be none
};

}  // namespace

// How far the decal covers the surface: its alpha, or else the brightest of its colour components.
// A texture colour of (0.2, 0.7, 0.1) covers 0.7, or 0.3 when inverted; the inversion doesn't
// apply to a plain colour. The result is empty without a decal, so callers can test it.
Source decalCoverage(GraphBuilder& graph) {
  const Source decal = channelSource(graph, channel::kDecal);
  if (!decal) return {};
  const int source = sourceOf(graph, channel::kDecal);
  const bool inverted = source != code::kColor && isInverted(graph, channel::kDecal);
  if (source == code::kAlpha)
    return graph.component(3, inverted ? graph.filter(kInvertAlpha, decal) : decal);
  AFragment* const brightest = graph.filter(kMaxRGB, decal);
  return inverted ? graph.make(kInvertValue, {{kValue, brightest}}) : brightest;
}

Source legacyMainPass(GraphBuilder& graph, AVirtualDevice& device, AFragment*& bump) {
  return MainPass(graph, device).build(bump);
}

Source legacyTransparencyPass(GraphBuilder& graph) {
  AFragment* const factor = graph.make(kTransparencyDecal);
  // Where the opacity comes from the diffuse alpha, nothing is linked and the factor keeps its
  // defaults.
  if (sourceOf(graph, channel::kTransparency) != code::kAlpha) {
    Source through = channelSource(graph, channel::kTransparency);
    if (isInverted(graph, channel::kTransparency))
      through = graph.filter(kInvertColorAlpha, through);
    // The main pass dims what lies behind by the colour's strength, so only the hue is left to do.
    // Of a shadow catcher it takes the strength: there the opacity is its shadow.
    through =
        graph.filter(catchesShadow(graph) ? kTransparencyValueAlpha : kTransparencyHue, through);
    graph.link(factor, {{kTransparencyFinalColor, through}, {kDecalAlpha, decalCoverage(graph)}});
  }
  return graph.applyFeatures({}, graph.clipped(factor), feature::kProjections | feature::kClips);
}

}  // namespace krDrawBridge
