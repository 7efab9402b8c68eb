#include "drawbridge/effects/GraphBuilder.h"

#include "drawbridge/fragments/Names.h"
#include "qvr/Fragments.h"

namespace krDrawBridge {
namespace {

void feedAll(UString* name, Source source, Source end) {
  krQVR::InterceptAllInputs(name, nullptr, source.output, end.output);
}

ParameterList inputsNamed(const char16_t* name, Source end) {
  ParameterList inputs;
  krQVR::CollectInputParameters(end.output, Intern(name), inputs, nullptr);
  return inputs;
}

int channelOf(const AFragment& fragment) {
  for (int i = 0; i < fragment.KeywordCount(); ++i)
    for (int index = channel::kDiffuse; index <= channel::kDecal; ++index)
      if (fragment.Keyword(i) == GraphBuilder::surfaceKeyword(index))
        return index == channel::kSpecular2 ? channel::kSpecular : index;
  return -1;
}

}  // namespace

UString* GraphBuilder::surfaceKeyword(int index) {
  switch (index) {
    case channel::kDiffuse:
      return kDiffuseSurfaceKeyword;
    case channel::kSpecular:
      return kSpecularSurfaceKeyword;
    case channel::kSpecular2:
      return kSpecular2SurfaceKeyword;
    case channel::kTransparency:
      return kTransparencySurfaceKeyword;
    case channel::kBump:
      return kBumpSurfaceKeyword;
    case channel::kDecal:
      return kDecalSurfaceKeyword;
    default:
      return nullptr;
  }
}

AFragment* GraphBuilder::keep(AFragment* fragment) {
  KR_CHECK(fragment);
  return m_fragments.emplace_back(fragment);
}

AFragment* GraphBuilder::make(const char16_t* name, Links links) {
  AFragment* const fragment = krQVR::CreateFragment(Intern(name));
  if (!fragment) reportError(KString(u"No shade fragment ") + name);
  link(keep(fragment), links);
  return fragment;
}

AFragment* GraphBuilder::makeNamed(const char16_t* name,
                                   std::initializer_list<IString> inputNames) {
  AFragment* const fragment = make(name);
  int index = 0;
  for (const IString& inputName : inputNames) fragment->Input(index++)->Name(intern(inputName));
  return fragment;
}

void GraphBuilder::link(AFragment* fragment, Links links) {
  for (const Link& link : links) {
    InParameter* const input = fragment->Input(Intern(link.input));
    if (!input)
      reportErrorOnce(KString(fragment->Name()) + u" has no input " + link.input);
    else if (link.source)
      FragmentGraph::Connect(link.source.output, input);
    else if (link.parameter)
      krQVR::RenameParameter(fragment, input->Name(), link.parameter, true);
  }
}

AFragment* GraphBuilder::component(int index, Source value) {
  static constexpr const char16_t* kNames[] = {u"xOfFloat4", u"yOfFloat4", u"zOfFloat4",
                                               u"wOfFloat4"};
  return make(kNames[index], {{u"value", value}});
}

Source GraphBuilder::toneChain(int index, Source color) {
  const IString& name = getChannelName(index);
  if (data.getChannelValue(index, property::kHasContrast))
    color = make(u"krApplyContrast", {{u"color", color}, {u"contrast", name + u"IBLContrast"}});
  if (data.getChannelValue(index, property::kColorize)) color = filter(u"krDesaturate", color);
  if (data.getChannelValue(index, property::kHasGain))
    color = make(u"krApplyGain", {{u"color", color}, {u"gain", name + u"IBLGain"}});
  if (data.getChannelValue(index, property::kHasSaturation))
    color = make(u"krSaturate", {{u"color", color},
                                 {u"desaturatedColor", filter(u"krDesaturate", color)},
                                 {u"saturation", name + u"IBLSaturation"}});
  return color;
}

Source GraphBuilder::clipTest() {
  const int count = data.getChannelValue(setting::kClipCount);
  if (count == 0) return {};
  const KString name = krQVR::numbered(u"lumivistClipSelector", count);
  AFragment* const selector = keep(krQVR::CreateSelectorFragment(
      Intern(name.String()), AParameter::kFloat, nullptr, u"clip", count, Intern(u"plumbing"),
      krQVR::numbered(u"Selects one clip from ", count), 0));
  AFragment* const all =
      make(u"krAccumClip", {{u"scaledClip", make(u"krClipIterator", {{u"clipResult", selector}})}});
  krQVR::setInput(all, u"selector", name);
  return {all, u"scaledClip"};
}

Source GraphBuilder::clipped(Source color) {
  const Source hidden = clipTest();
  return hidden ? make(u"krPixelColor", {{u"finalPixelColor", color}, {u"isDiscard", hidden}})
                : color;
}

Source GraphBuilder::applyFeatures(Source normal, Source end, unsigned features) {
  if (!end) return end;
  if (features & feature::kEnvironment) addEnvironment(normal, end);
  if (features & feature::kNormalSource && normal) feedAll(Intern(u"Nw"), normal, end);
  if (features & feature::kProjections) addProjections(end);
  if (features & feature::kFacing) end = addFacing(end);
  if (features & feature::kOcclusion) end = occluded(end);
  if (features & feature::kClips) addClips(end);
  return end;
}

void GraphBuilder::addEnvironment(Source normal, Source end) {
  const auto turned = [&](Source direction, const IString& otherwise) -> Source {
    if (data.getChannelValue(setting::kEnvironmentTone) != code::kTrue) return direction;
    AFragment* const turn =
        makeNamed(u"krTransformVectorTranspose", {otherwise, u"globalIBLMatrix"});
    if (direction) FragmentGraph::Connect(direction.output, turn->Input(0));
    return turn;
  };
  const auto lookUp = [&](int index, const char16_t* light, Source direction) {
    if (!data.getChannelValue(index, property::kEnvironment)) return;
    const IString& name = getChannelName(index);
    const bool isOwn = index == channel::kReflect &&
                       data.getChannelValue(index, property::kEnvironmentSource) == code::kTexture;
    AFragment* const cube = makeNamed(
        u"krTextureCube",
        {isOwn ? IString(u"reflectIBLTexture") : name + u"Cube", name + u"CubeSampler", u"Nw"});
    if (direction) FragmentGraph::Connect(direction.output, cube->Input(2));
    feedAll(Intern(light), toneChain(index, cube), end);
  };
  const Source reflected = turned(make(u"krReflectVector", {{u"Nw", normal}}), u"scVector");
  lookUp(channel::kDiffuse, u"AmbientEnv", turned(normal, u"Nw"));
  lookUp(channel::kSpecular, u"GlossyEnv", reflected);
  lookUp(channel::kReflect, u"SharpEnv", reflected);
}

void GraphBuilder::addProjections(Source end) {
  std::map<int, Source> projections;
  for (AParameter* found : inputsNamed(u"U0", end)) {
    auto* const input = static_cast<InParameter*>(found);
    const int index = channelOf(*input->ParentFragment());
    if (index < 0) continue;
    Source& coordinates = projections[index];
    if (!coordinates) coordinates = projection(index);
    FragmentGraph::Connect(coordinates.output, input);
  }
}

Source GraphBuilder::projection(int index) {
  const IString& name = getChannelName(index);
  const auto projected = [&](const char16_t* fragment) {
    return make(fragment, {{u"projMatrix", name + u"ProjMatrixMod"}});
  };
  const Link position{u"projectedPosition", projected(u"krProjectPosition")};
  switch (data.getChannelValue(index, property::kProjection)) {
    case code::kPlanar:
      return make(u"krPlanarProj", {position});
    case code::kTriplanar:
      return make(data.getChannelValue(setting::kTriplanarY) == code::kTrue ? u"krTriPlanarProjY"
                                                                            : u"krTriPlanarProjZ",
                  {position, {u"projectedNormal", projected(u"krProjectNormal")}});
    case code::kCylinder: {
      AFragment* const cylinder =
          makeNamed(u"krCylindricalProj", {u"projectedPosition", name + u"AngularRepeat"});
      link(cylinder, {position});
      return cylinder;
    }
    case code::kEquirectangular:
      return make(u"krEquirectangularProj", {position});
    default:
      return makeNamed(u"krParametricProj", {u"U0", name + u"TexTransfU", name + u"TexTransfV"});
  }
}

Source GraphBuilder::addFacing(Source end) {
  const int mode = data.getChannelValue(setting::kNormalMode);
  if (mode == code::kAutomatic || mode == code::kReverse)
    for (const char16_t* normal : {u"Nw", u"Nm"}) {
      AFragment* const turn =
          makeNamed(mode == code::kReverse ? u"krReverse3" : u"krFaceCamera3", {normal});
      for (AParameter* found : inputsNamed(normal, end))
        if (auto* input = static_cast<InParameter*>(found); !input->Connection())
          FragmentGraph::Connect(turn->Output(0), input);
      if (normal == std::u16string_view(u"Nw") && turn->Output(0)->ConnectionCount() > 0)
        m_turnedNormal = turn;
    }
  if (mode != code::kAutomatic) {
    ListOfRawFragments geometries;
    krQVR::CollectFragments(end.output, Intern(u"krShaderGeom"), geometries);
    for (AFragment* geometry : geometries) {
      AFragment* const frontOnly = make(u"krDisableBackfaceLighting");
      krQVR::InterceptOutput(geometry->Output(0), frontOnly->Input(Intern(u"NL_NV_NH_VH")),
                             frontOnly->Output(0));
    }
    if (data.getChannelValue(setting::kTwoSided) == code::kFalse)
      end = filter(u"krBackFaceCull", end);
  }
  AFragment* const face = make(u"krFace");
  if (mode == code::kReverse) {
    AFragment* const reverse = make(u"krReverse");
    krQVR::InterceptInput(face->Input(Intern(u"facingFactor")), reverse->Input(0),
                          reverse->Output(0));
    reverse->Input(0)->AsFloat(1);
  }
  feedAll(Intern(u"krFace"), face, end);
  return end;
}

Source GraphBuilder::occluded(Source color) {
  const int source = data.getChannelValue(channel::kOcclusion, property::kSource);
  if (source != code::kColor && source != code::kTexture) return color;
  Source factor =
      source == code::kColor
          ? makeNamed(u"krPass", {u"C_4F"})
          : makeNamed(u"krTexture2D", {u"occlusionTexture", u"occlusionSampler", u"U1"});
  if (data.getChannelValue(channel::kOcclusion, property::kHasColor))
    factor = filter(u"krAdjustOcclusionColor", factor);
  if (data.getChannelValue(channel::kOcclusion, property::kHasFactor))
    factor = filter(u"krAdjustOcclusionFactor", factor);
  return make(u"krApplyColorFactor", {{u"color", color}, {u"colorFactor", factor}});
}

void GraphBuilder::addClips(Source end) {
  for (int i = 0; i < data.getChannelValue(setting::kClipCount); ++i) {
    const bool isBox =
        data.getChannelValue(channel::kFirstClip + i, property::kClipKind) == code::kClipBox;
    AFragment* const clip = make(isBox ? u"krClipBox" : u"krClipPlane");
    for (const char16_t* name :
         {u"clipDirection", u"clipPosition", u"clipAxisMajor", u"clipAxisMinor"})
      krQVR::RenameParameter(clip, Intern(name), intern(withTwoDigits(name, i)), true);
    feedAll(Intern(krQVR::numbered(u"clip", i).String()), clip, end);
  }
}

}  // namespace krDrawBridge
