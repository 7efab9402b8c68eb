/*
 * Assembles a shading graph from named fragments and rewires it according to the channel values in
 * data. The small helpers create, record and link fragments, while applyFeatures runs the larger
 * stages over a graph that ends at a given output. Many stages work by parameter name: a fragment
 * is left with an open input of a known name, and a later stage finds it from the end of the graph
 * and feeds it. The order of stages therefore matters, and a stage that wraps the end hands back
 * the new one.
 */
#include "drawbridge/effects/GraphBuilder.h"

#include "qvr/Fragments.h"

namespace krDrawBridge {
namespace {

// Only inputs in the graph that leads to end are found, so whatever has to be fed must be
// connected to it beforehand.
void feedAll(UString* name, Source source, Source end) {
  krQVR::InterceptAllInputs(name, nullptr, source.output, end.output);
}

// Returns a list taken at the time of the call, so callers can connect new fragments while walking
// it without meeting the inputs those fragments bring.
ParameterList inputsNamed(UString* name, Source end) {
  ParameterList inputs;
  krQVR::CollectInputParameters(end.output, name, inputs, nullptr);
  return inputs;
}

// Gives the channel whose surface keyword the fragment carries, or -1 if it has none. The second
// specular layer is reported as kSpecular, so both layers use the same projection.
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

// Every fragment created here goes through this, directly or by way of make, so that m_fragments
// has a record of it.
AFragment* GraphBuilder::keep(AFragment* fragment) {
  KR_CHECK(fragment);
  return m_fragments.emplace_back(fragment);
}

AFragment* GraphBuilder::make(UString* name, Links links) {
  AFragment* const fragment = krQVR::CreateFragment(name);
  // Reported before keep, whose check on a null fragment would not tell which name was missing.
  if (!fragment) reportError(KString(u"No shade fragment ") + KString(name));
  link(keep(fragment), links);
  return fragment;
}

// Names go to inputs by position, so the list must follow the fragment's own input order and can't
// be longer than its inputs.
AFragment* GraphBuilder::makeNamed(UString* name, std::initializer_list<ParameterName> inputNames) {
  AFragment* const fragment = make(name);
  int index = 0;
  for (const ParameterName& input : inputNames) fragment->Input(index++)->Name(input.name);
  return fragment;
}

// Each link either connects a source or, without one, renames the input to the given parameter.
// With neither, the input stays open under its present name, which lets callers pass an empty
// Source and have a later stage feed it. An unknown input is reported and skipped, and the other
// links are still made.
void GraphBuilder::link(AFragment* fragment, Links links) {
  for (const Link& link : links) {
    InParameter* const input = fragment->Input(link.input);
    if (!input)
      reportErrorOnce(KString(fragment->Name()) + u" has no input " + KString(link.input));
    else if (link.source)
      FragmentGraph::Connect(link.source.output, input);
    else if (link.parameter)
      krQVR::RenameParameter(fragment, input->Name(), link.parameter, true);
  }
}

// The index must be 0 to 3, for x, y, z and w; it isn't checked.
AFragment* GraphBuilder::component(int index, Source value) {
  UString* const names[] = {kXOfFloat4, kYOfFloat4, kZOfFloat4, kWOfFloat4};
  return make(names[index], {{kValue, value}});
}

// Each step takes the result of the one before, so the order affects the colour: contrast,
// desaturation, gain, then saturation. A channel with none of these properties gets its colour
// back unchanged. The parameters start with the channel's name, which keeps the channels' settings
// apart.
Source GraphBuilder::toneChain(int index, Source color) {
  const IString& name = getChannelName(index);
  if (data.getChannelValue(index, property::kHasContrast))
    color = make(kApplyContrast, {{kColor, color}, {kContrast, name + u"IBLContrast"}});
  if (data.getChannelValue(index, property::kColorize)) color = filter(kDesaturate, color);
  if (data.getChannelValue(index, property::kHasGain))
    color = make(kApplyGain, {{kColor, color}, {kGain, name + u"IBLGain"}});
  if (data.getChannelValue(index, property::kHasSaturation))
    color = make(kSaturate, {{kColor, color},
                             {kDesaturatedColor, filter(kDesaturate, color)},
                             {kSaturation, name + u"IBLSaturation"}});
  return color;
}

// Returns an empty Source when there are no clips, which clipped takes as no test needed. The
// selector's name includes the clip count, and the accumulator's kSelector input must be set to
// that same name.
Source GraphBuilder::clipTest() {
  const int count = data.getChannelValue(setting::kClipCount);
  if (count == 0) return {};
  const KString name = krQVR::numbered(u"lumivistClipSelector", count);
  AFragment* const selector = keep(krQVR::CreateSelectorFragment(
      Intern(name.String()), AParameter::kFloat, nullptr, u"clip", count, Intern(u"plumbing"),
      krQVR::numbered(u"Selects one clip from ", count), 0));
  AFragment* const all =
      make(kClipAccumulator, {{kScaledClip, make(kClipIterator, {{kClipResult, selector}})}});
  krQVR::setInput(all, kSelector, name);
  return {all, kScaledClip};
}

Source GraphBuilder::clipped(Source color) {
  const Source hidden = clipTest();
  return hidden ? make(kPixelColor, {{kFinalPixelColor, color}, {kIsDiscard, hidden}}) : color;
}

// The environment comes first because it can add open kNw inputs, which the normal source and then
// the facing stage fill. Facing and occlusion may put a new fragment at the end, so later stages
// must work on the updated value. An empty end is returned untouched.
Source GraphBuilder::applyFeatures(Source normal, Source end, unsigned features) {
  if (!end) return end;
  if (features & feature::kEnvironment) addEnvironment(normal, end);
  if (features & feature::kNormalSource && normal) feedAll(kNw, normal, end);
  if (features & feature::kProjections) addProjections(end);
  if (features & feature::kFacing) end = addFacing(end);
  if (features & feature::kOcclusion) end = occluded(end);
  if (features & feature::kClips) addClips(end);
  return end;
}

void GraphBuilder::addEnvironment(Source normal, Source end) {
  // Passes the direction through kIBLTransform if the setting asks for it. Without a direction the
  // new fragment's first input stays open under the name in otherwise, to be fed later.
  const auto turned = [&](Source direction, UString* otherwise) -> Source {
    if (data.getChannelValue(setting::kEnvironmentTone) != code::kTrue) return direction;
    AFragment* const turn = makeNamed(kTransformVectorTranspose, {otherwise, kIBLTransform});
    if (direction) FragmentGraph::Connect(direction.output, turn->Input(0));
    return turn;
  };
  const auto lookUp = [&](int index, UString* light, Source direction) {
    if (!data.getChannelValue(index, property::kEnvironment)) return;
    const IString& name = getChannelName(index);
    const bool isOwn = index == channel::kReflect &&
                       data.getChannelValue(index, property::kEnvironmentSource) == code::kTexture;
    // The third input is named kNw so that, when no direction is given, it can still be fed as a
    // normal.
    AFragment* const cube = makeNamed(
        kTextureCube,
        {isOwn ? ParameterName(kReflectIBLTexture) : name + u"Cube", name + u"CubeSampler", kNw});
    if (direction) FragmentGraph::Connect(direction.output, cube->Input(2));
    feedAll(light, toneChain(index, cube), end);
  };
  const Source reflected = turned(make(kReflectVector, {{kNw, normal}}), kVector);
  lookUp(channel::kDiffuse, kAmbientEnv, turned(normal, kNw));
  lookUp(channel::kSpecular, kGlossyEnv, reflected);
  lookUp(channel::kReflect, kSharpEnv, reflected);
}

void GraphBuilder::addProjections(Source end) {
  // One projection per channel, made when first needed and shared by all of that channel's kU0
  // inputs.
  std::map<int, Source> projections;
  for (AParameter* found : inputsNamed(kU0, end)) {
    auto* const input = static_cast<InParameter*>(found);
    const int index = channelOf(*input->ParentFragment());
    // Fragments without a surface keyword keep their coordinates as they are.
    if (index < 0) continue;
    Source& coordinates = projections[index];
    if (!coordinates) coordinates = projection(index);
    FragmentGraph::Connect(coordinates.output, input);
  }
}

Source GraphBuilder::projection(int index) {
  const IString& name = getChannelName(index);
  const auto projected = [&](UString* fragment) {
    return make(fragment, {{kProjMatrix, name + u"ProjMatrixMod"}});
  };
  // Shared by the projections that start from a position; the default case uses the kU0
  // coordinates instead.
  const Link position{kProjPos, projected(kProjectPosition)};
  switch (data.getChannelValue(index, property::kProjection)) {
    case code::kPlanar:
      return make(kPlanarProj, {position});
    case code::kTriplanar:
      return make(data.getChannelValue(setting::kTriplanarY) == code::kTrue ? kTriPlanarProjY
                                                                            : kTriPlanarProjZ,
                  {position, {kProjNormal, projected(kProjectNormal)}});
    case code::kCylinder: {
      AFragment* const cylinder = makeNamed(kCylindricalProj, {kProjPos, name + u"AngularRepeat"});
      // link finds inputs by name, so it has to come after makeNamed has named the first one
      // kProjPos.
      link(cylinder, {position});
      return cylinder;
    }
    case code::kEquirectangular:
      return make(kEquirectangularProj, {position});
    default:
      return makeNamed(kParametricProj, {kU0, name + u"TexTransfU", name + u"TexTransfV"});
  }
}

// Handles normals first, then lighting and culling, then the face value. Automatic mode turns
// normals with kFaceCamera3 and reverse mode with kReverse3, while other modes leave them alone.
// Back-face lighting is disabled in every mode but automatic, and only there can a side be culled.
Source GraphBuilder::addFacing(Source end) {
  const int mode = data.getChannelValue(setting::kNormalMode);
  if (mode == code::kAutomatic || mode == code::kReverse)
    for (UString* normal : {kNw, kNm}) {
      AFragment* const turn =
          makeNamed(mode == code::kReverse ? kReverse3 : kFaceCamera3, {normal});
      for (AParameter* found : inputsNamed(normal, end))
        if (auto* input = static_cast<InParameter*>(found); !input->Connection())
          FragmentGraph::Connect(turn->Output(0), input);
      // Recorded only if some kNw input really took it; otherwise m_turnedNormal keeps its earlier
      // value.
      if (normal == kNw && turn->Output(0)->ConnectionCount() > 0) m_turnedNormal = turn;
    }
  if (mode != code::kAutomatic) {
    ListOfRawFragments geometries;
    krQVR::CollectFragments(end.output, kShaderGeom, geometries);
    for (AFragment* geometry : geometries) {
      AFragment* const frontOnly = make(kDisableBackfaceLighting);
      krQVR::InterceptOutput(geometry->Output(0), frontOnly->Input(kNL_NV_NH_VH),
                             frontOnly->Output(0));
    }
    if (data.getChannelValue(setting::kTwoSided) == code::kFalse) {
      end = filter(kBackFaceCull, end);
      // With reversed normals the hidden side is the front one.
      m_hiddenSide = mode == code::kReverse ? kCullFront : kCullBack;
    }
  }
  AFragment* const face = make(kFace);
  if (mode == code::kReverse) {
    AFragment* const reverse = make(kReverse);
    krQVR::InterceptInput(face->Input(kFacingFactor), reverse->Input(0), reverse->Output(0));
    reverse->Input(0)->AsFloat(1);
  }
  // Runs after the culling step so that the search starts from the final end and covers the
  // fragments inserted above.
  feedAll(kFace, face, end);
  return end;
}

// The factor is a plain colour or a texture read at kU1, a name that addProjections doesn't look
// for. Any other source leaves the colour as it was.
Source GraphBuilder::occluded(Source color) {
  const int source = data.getChannelValue(channel::kOcclusion, property::kSource);
  if (source != code::kColor && source != code::kTexture) return color;
  Source factor = source == code::kColor
                      ? makeNamed(kPass, {kC_4F})
                      : makeNamed(kTexture2D, {kOcclusionTexture, kOcclusionSampler, kU1});
  if (data.getChannelValue(channel::kOcclusion, property::kHasColor))
    factor = filter(kAdjustOcclusionColor, factor);
  if (data.getChannelValue(channel::kOcclusion, property::kHasFactor))
    factor = filter(kAdjustOcclusionFactor, factor);
  return make(kApplyColorFactor, {{kColor, color}, {kColorFactor, factor}});
}

void GraphBuilder::addClips(Source end) {
  for (int i = 0; i < data.getChannelValue(setting::kClipCount); ++i) {
    const bool isBox =
        data.getChannelValue(channel::kFirstClip + i, property::kClipKind) == code::kClipBox;
    AFragment* const clip = make(isBox ? kClipBox : kClipPlane);
    // The index becomes part of each parameter name, so that every clip has its own direction,
    // position and axes.
    for (UString* name : {kClipDirection, kClipPosition, kClipAxisMajor, kClipAxisMinor})
      krQVR::RenameParameter(clip, name, intern(withTwoDigits(name->String(), i)), true);
    // The prefix must match the one clipTest gives its selector, and that test must already be in
    // the graph for the clips to reach it.
    feedAll(Intern(krQVR::numbered(u"clip", i).String()), clip, end);
  }
}

}  // namespace krDrawBridge
