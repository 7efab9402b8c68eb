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
  if (!source) return {};
  const IString& name = getChannelName(index);
  const bool isDecal = index == channel::kDecal;
  const auto tagged = [&](AFragment* fragment) {
    fragment->AddKeyword(GraphBuilder::surfaceKeyword(index));
    return fragment;
  };
  AFragment* const color = graph.makeNamed(u"krSurfaceColor", {name + u"Color"});
  color->Input(0)->AsFloat3(index == channel::kBump           ? vec3<float>{0.5, 0.5, 1}
                            : index == channel::kTransparency ? vec3<float>{0, 0, 0}
                                                              : vec3<float>{1, 1, 1});

  // Beyond an edge a decal isn't drawn, and other channels have their plain colour.
  Source result = color;
  AFragment* const coordinates = tagged(graph.makeNamed(u"F3ToF4", {u"U0"}));
  const auto endAt = [&](int axis, bool discards) {
    const IString fragment =
        IString(discards ? u"krTextureDiscard" : u"krTextureClamp") + (axis == 2 ? u"Z" : u"");
    AFragment* const edge = graph.make(
        fragment.asWChar(),
        {{u"sampleColor", result}, {u"texCoordTest", graph.component(axis, coordinates)}});
    if (!discards) graph.link(edge, {{u"color", color}});
    result = edge;
  };
  if (source == code::kTexture || (isDecal && source == code::kAlpha)) {
    result = tagged(
        graph.makeNamed(u"krTexture2D", {name + u"Texture", name + u"TextureSampler", u"U0"}));
    if (graph.data.getChannelValue(index, property::kRepeatU) == code::kClamp) endAt(0, isDecal);
    if (graph.data.getChannelValue(index, property::kRepeatV) == code::kClamp) endAt(1, isDecal);
    if (isDecal) endAt(2, true);
  } else if (isDecal) {
    for (int axis = 0; axis < 3; ++axis) endAt(axis, axis < 2);
  }
  if (index == channel::kDiffuse &&
      graph.data.getChannelValue(index, property::kTintSource) == code::kTexture)
    return graph.make(u"krTintRGB",
                      {{u"scColor1", result}, {u"scColor2", IString(u"diffuseTextureTintColor")}});
  return result;
}

AFragment* bumpMap(GraphBuilder& graph) {
  const Source amount = channelSource(graph, channel::kBump);
  if (!amount) return nullptr;
  Source tangent, binormal;
  switch (graph.data.getChannelValue(channel::kBump, property::kProjection)) {
    case code::kPlanar:
      tangent = graph.make(u"krPlanarTangent");
      binormal = graph.make(u"krPlanarBinormal");
      break;
    case code::kCylinder:
      tangent = graph.make(u"krCylindricalTangent");
      binormal = graph.make(u"krCylindricalBinormal");
      break;
    case code::kTriplanar:
      AFragment* const axes = graph.make(u"krBumpAxes");
      setInput(axes, u"triPlanarProjY",
               graph.data.getChannelValue(setting::kTriplanarY) == code::kTrue);
      tangent = graph.make(u"krTriPlanarTangent", {{u"bumpAxis", axes}});
      binormal = graph.make(u"krTriPlanarBinormal", {{u"bumpAxis", axes}});
  }
  return graph.make(u"krBumpMap", {{u"bumpAmount", amount}, {u"Tw", tangent}, {u"Bw", binormal}});
}

// The sums of what the lights of one selector give.
class Lights {
 public:
  Lights(GraphBuilder& graph, AFragment* selector) : m_graph(graph) {
    m_sum = graph.make(u"krAccumLight");
    setInput(m_sum, u"selector", KString(selector->Name()));
    m_light = graph.make(u"irradiance", {{u"irradiance", selector}});
    const Source direction{m_light, u"L"};
    m_geometry =
        graph.make(u"krShaderGeom",
                   {{u"Lw", direction}, {u"Hw", graph.make(u"HVector", {{u"Lw", direction}})}});
  }

  Source diffuse() {
    return sum(u"scaledDiffuse", contribution(m_graph.component(0, m_geometry), u"diffuseI"));
  }
  // As white lights would give it that throw no shadow. "lightColor" would be that of the sun.
  Source whiteDiffuse() {
    AFragment* const light =
        m_graph.makeNamed(u"krLightContribution", {u"coefficient", u"whiteLight"});
    m_graph.link(light, {{u"coefficient", m_graph.component(0, m_geometry)}});
    setInput(light, u"whiteLight", vec3<float>{1, 1, 1});
    return sum(u"scaledDiffuse", light);
  }
  Source specular() {
    return highlight(u"scaledSpecular", u"eccentricity", 0.25f, u"rolloff", 0.5f);
  }
  Source clearCoat() {
    return highlight(u"scaledSpecular2", u"eccentricity2", 0.02f, u"rolloff2", 2);
  }
  Source unshaded() {
    return m_graph.make(u"krNullContribution", {{u"lightColor", Source(m_light, u"diffuseI")}});
  }
  Source unshadedSum() { return sum(u"scaledDiffuse", unshaded()); }

 private:
  Source sum(const char16_t* name, Source term) {
    m_graph.link(m_sum, {{name, term}});
    return {m_sum, name};
  }
  Source contribution(Source coefficient, const char16_t* color) {
    return m_graph.make(u"krLightContribution",
                        {{u"coefficient", coefficient}, {u"lightColor", Source(m_light, color)}});
  }
  Source highlight(const char16_t* name, const char16_t* widthName, float width,
                   const char16_t* rolloffName, float rolloff) {
    const GraphBuilder::Link angles{u"NL_NV_NH_VH", m_geometry};
    AFragment* const facets =
        m_graph.make(u"krMicrofacetDistribution", {angles, {u"eccentricity", IString(widthName)}});
    AFragment* const fresnel =
        m_graph.make(u"krFresnelTerm", {angles, {u"rolloff", IString(rolloffName)}});
    setInput(facets, widthName, width);
    setInput(fresnel, rolloffName, rolloff);
    return sum(
        name,
        contribution(m_graph.make(u"krDGF", {{u"Din", facets},
                                             {u"Gin", m_graph.make(u"krGeometricTerm", {angles})},
                                             {u"Fin", fresnel}}),
                     u"specularI"));
  }

  GraphBuilder& m_graph;
  AFragment *m_sum, *m_light, *m_geometry;
};

class MainPass {
 public:
  MainPass(GraphBuilder& graph, AVirtualDevice& device) : m_graph(graph), m_device(device) {}

  Source build(AFragment*& bump) {
    Lights main(m_graph,
                m_graph.keep(krQVR::CreateSelectorFragment(
                    Intern(u"mainLightSelector"), AParameter::kStruct, "irradiance", u"light", 1,
                    Intern(u"plumbing"), u"Selects one light from mainLightSelector", 0)));
    if (catchesShadow(m_graph)) m_shadow = environmentShadow(main);
    m_decal = decalCoverage(m_graph);
    bump = bumpMap(m_graph);
    makeSurfaces();

    const bool unlit = m_graph.data.getChannelValue(setting::kUnlit);
    Source color = m_surface;
    if (!unlit)
      color = lit(main, true);
    else if (m_decal)
      color = withCoverage(m_surface, alpha(m_surface));
    if (m_shadow && !sourceOf(m_graph, channel::kTransparency))
      color = m_graph.make(
          u"krCombineGroundColor",
          {{u"color", color},
           {u"factor", alpha(m_graph.make(u"krShadowToAlpha", {{u"shadowIn", m_shadow}}))}});
    AFragment* const pixel = m_graph.make(
        u"krCombineExtraColor", {{u"finalPixelColor", color}, {u"isDiscard", m_graph.clipTest()}});
    if (isOn(setting::kExtraLights) && !unlit && !m_shadow) {
      Lights extra = extraLights();
      m_graph.link(pixel, {{u"finalExtraColor", lit(extra, false)}});
    }
    return m_graph.applyFeatures(bump, pixel, feature::kAll & ~feature::kEnvironment);
  }

 private:
  int codeOf(int index, int what) { return m_graph.data.getChannelValue(index, what); }
  bool isOn(int what) { return m_graph.data.getChannelValue(what) == code::kTrue; }
  Lights extraLights() { return {m_graph, m_graph.make(u"krExtraLightSelector32")}; }

  Source alpha(Source color) { return m_graph.component(3, color); }
  Source inverse(Source color) { return m_graph.filter(u"krInvertColor", color); }
  Source scaled(Source color, Source factor) {
    return m_graph.make(u"krScaleColor", {{u"color", color}, {u"scScale", factor}});
  }
  Source grey(const IString& parameter, float otherwise) {
    AFragment* const color = m_graph.makeNamed(u"krValueToColor", {parameter});
    color->Input(0)->AsFloat(otherwise);
    return color;
  }
  // surface * light + base; the light is an output or the name of one of the environment's.
  template <class Light>
  Source add(Source surface, const Light& light, Source base = {}) {
    return m_graph.make(
        u"krAddColorContribution",
        {{u"surfaceContrib", surface}, {u"lightContrib", light}, {u"accumContrib", base}});
  }
  // Highlights that fade with the surface's opacity, where the material wants that.
  Source faded(Source color) {
    if (!isOn(setting::kNoHighlights) || !m_opacity) return color;
    return scaled(color, m_graph.make(u"krValueToColor", {{u"value", alpha(m_opacity)}}));
  }

  // The mean of the lights, which are white where no shadow falls.
  Source environmentShadow(Lights& main) {
    Source light = scaled(main.unshaded(), grey(u"invNumLights", 1));
    if (isOn(setting::kExtraLights))
      light = m_graph.make(
          u"krCombineColors",
          {{u"scColor1", light},
           {u"scColor2", scaled(extraLights().unshadedSum(), grey(u"invNumLights", 1))}});
    return m_graph.filter(u"krSurfaceColor", light);
  }

  void makeSurfaces() {
    Source diffuse = channelSource(m_graph, channel::kDiffuse);
    if (sourceOf(m_graph, channel::kDiffuseTone) == code::kTrue)
      diffuse = m_graph.make(u"krCombine",
                             {{u"finalColor", m_graph.toneChain(channel::kDiffuseTone, diffuse)},
                              {u"opacity", alpha(diffuse)}});
    m_surface = withTransparency(diffuse);

    const int reflects = codeOf(channel::kReflect, property::kEnvironment);
    if (reflects == code::kValue) m_reflectivity = grey(u"reflectValue", 1);
    if (reflects == code::kFresnel) m_reflectivity = m_graph.make(u"krCustomReflectionTerm");
    const int type = codeOf(channel::kReflect, property::kReflectType);
    m_specular = type == code::kCustomReflection ? channelSource(m_graph, channel::kSpecular)
                                                 : inverse(grey(u"reflectAbsorbance", 0));
    if (type == code::kMetallic) m_specular = scaled(diffuse, m_specular);
    m_coat = channelSource(m_graph, channel::kSpecular2);
  }

  Source withTransparency(Source diffuse) {
    const int source = sourceOf(m_graph, channel::kTransparency);
    const bool inverted = isInverted(m_graph, channel::kTransparency);
    if (!source) return m_decal ? m_graph.filter(u"krAlphaToOne", diffuse) : diffuse;
    if (source == code::kAlpha)
      return m_opacity =
                 m_graph.filter(u"krColorMultiAlpha",
                                inverted ? m_graph.filter(u"krInvertAlpha", diffuse) : diffuse);
    if (m_shadow) {
      AFragment* const shade = m_graph.make(
          u"krShadowToAlpha", {{u"color", IString(u"GPUenvShadowColor")}, {u"shadowIn", m_shadow}});
      shade->Input(Intern(u"GPUenvShadowColor"))->AsFloat4({0, 0, 0, 0});
      return m_graph.filter(u"krMultiplyAlphaToRGB", shade);
    }
    m_opacity =
        m_graph.filter(u"krTransparencyValue", channelSource(m_graph, channel::kTransparency));
    if (inverted) m_opacity = m_graph.filter(u"krInvertColorMinAlpha", m_opacity);
    return m_graph.make(u"krApplyTransparencyColor",
                        {{u"color", m_opacity}, {u"colorFactor", diffuse}});
  }

  // The effect finds its gloss for the environment by the pass-through, which must be in the graph.
  Source withGloss(Source color) {
    const bool glossy = isOn(setting::kGloss);
    AFragment* const gloss = m_graph.makeNamed(
        u"krUseAnotherGlossCutOff", {glossy ? u"reflectGlossyRoughness" : u"LV_Hidden_Parameter"});
    if (!glossy) gloss->Input(0)->AsFloat(0);
    return m_graph.make(
        u"krFloat3Pass",
        {{u"f3", color}, {u"krDummy", m_graph.make(u"glossPassThrough", {{u"gloss", gloss}})}});
  }

  // The material's own picture, or the environment.
  Source reflectedLight() {
    AFragment* const own = m_graph.make(
        u"krReflectSharpLatLong2D",
        {{u"tex", IString(u"reflectIBLTexture")}, {u"transform", IString(u"IBLInstTransform")}});
    setInput(own, u"samp", latLongSampler(m_device));
    return m_graph.make(u"krSwitch1From2", {{u"scColor1", own},
                                            {u"scColor2", IString(u"SpecularEnv")},
                                            {u"krChoose1", IString(u"reflectOverride")}});
  }

  Source lit(Lights& lights, bool withEnvironment) {
    AFragment* const diffuse =
        m_graph.makeNamed(u"krCombineColors", {u"scColor1", u"scColor2", u"lightingWeight"});
    // What catches the shadow has it as a factor or as its colour, so its lights come without.
    const Source light = m_shadow ? lights.whiteDiffuse() : lights.diffuse();
    m_graph.link(diffuse, {{u"scColor1", add(m_surface, light)}});
    Source color = diffuse;
    if (withEnvironment) {
      m_graph.link(diffuse, {{u"scColor2", add(m_surface, IString(u"AmbientEnv"))}});
      color = withGloss(diffuse);
    } else {
      setInput(diffuse, u"scColor2", vec3<float>{0, 0, 0});
    }
    if (m_reflectivity) color = withReflection(color, lights, withEnvironment);
    if (m_coat) color = withClearCoat(color, lights, withEnvironment);

    Source opacity = alpha(m_surface);
    if (m_opacity && m_reflectivity && !isOn(setting::kNoHighlights))
      opacity = m_graph.make(u"krBlendReflectAlpha",
                             {{u"diffuseAlpha", opacity}, {u"reflectivity", m_reflectivity}});
    return withCoverage(color, opacity);
  }

  Source withCoverage(Source color, Source opacity) {
    AFragment* const result = m_graph.make(
        u"krCombine", {{u"finalColor", color}, {u"opacity", opacity}, {u"scDecal", m_decal}});
    if (sourceOf(m_graph, channel::kTransparency))
      result->Input(Intern(u"isTransparency"))->AsFloat(1);
    return result;
  }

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

  Source withClearCoat(Source color, Lights& lights, bool withEnvironment) {
    const Source reflectivity =
        m_graph.make(u"krCustomReflectionTerm", {{u"fresnel", IString(u"clearCoatFresnel")}});
    const Source coat = faded(m_coat);
    Source shine = add(coat, lights.clearCoat());
    if (withEnvironment) shine = add(coat, IString(u"SharpEnv"), shine);
    return add(shine, reflectivity, scaled(color, inverse(reflectivity)));
  }

  GraphBuilder& m_graph;
  AVirtualDevice& m_device;
  Source m_surface;  // the diffuse colour after transparency
  Source m_shadow, m_decal, m_opacity, m_reflectivity, m_specular, m_coat;  // each may be none
};

}  // namespace

Source decalCoverage(GraphBuilder& graph) {
  const Source decal = channelSource(graph, channel::kDecal);
  if (!decal) return {};
  const int source = sourceOf(graph, channel::kDecal);
  const bool inverted = source != code::kColor && isInverted(graph, channel::kDecal);
  if (source == code::kAlpha)
    return graph.component(3, inverted ? graph.filter(u"krInvertAlpha", decal) : decal);
  AFragment* const brightest = graph.filter(u"krMaxRGB", decal);
  return inverted ? graph.make(u"krInvertValue", {{u"value", brightest}}) : brightest;
}

Source legacyMainPass(GraphBuilder& graph, AVirtualDevice& device, AFragment*& bump) {
  return MainPass(graph, device).build(bump);
}

Source legacyTransparencyPass(GraphBuilder& graph) {
  AFragment* const factor = graph.make(u"krTransparencyDecal");
  if (sourceOf(graph, channel::kTransparency) != code::kAlpha) {
    Source through = channelSource(graph, channel::kTransparency);
    if (isInverted(graph, channel::kTransparency))
      through = graph.filter(u"krInvertColorAlpha", through);
    // The main pass dims what lies behind by the colour's strength, so only the hue is left to do.
    // But there a shadow catcher's opacity is its shadow.
    through = graph.filter(
        catchesShadow(graph) ? u"krTransparencyValueAlpha" : u"krTransparencyHue", through);
    graph.link(factor,
               {{u"transparencyFinalColor", through}, {u"decalAlpha", decalCoverage(graph)}});
  }
  return graph.applyFeatures({}, graph.clipped(factor), feature::kProjections | feature::kClips);
}

}  // namespace krDrawBridge
