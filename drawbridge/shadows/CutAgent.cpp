/*
 * Lets a pass that draws everything with one effect of its own still respect the clips and
 * openings of each item's material. Visit looks at the items of the state and replaces those that
 * are cut by wrappers, whose effect is the shader of the pass extended by clipping and by the
 * material's openings. Effects are cached on the device by name, their instances by clip values
 * for one pass. BeginPass has to come before the visits of each pass, as it empties what was kept.
 */
#include "drawbridge/shadows/CutAgent.h"

#include "drawbridge/effects/Clips.h"
#include "drawbridge/effects/GraphBuilder.h"
#include "drawbridge/effects/MaterialValues.h"
#include "drawbridge/nodes/RenderItems.h"
#include "qvr/Fragments.h"

namespace krDrawBridge {
namespace {

// The kinds and values of the clips.
std::vector<float> describeClips(const EffectInstance& effect, int count) {
  // Part of the key of an instance, so equal clips give equal lists. A clip adds its kind, 1 for a
  // box, and three numbers for each parameter the effect has: with position and direction only,
  // seven in all.
  std::vector<float> values;
  for (int i = 0; i < count; ++i) {
    const ClipNames& names = clipNames(i);
    values.push_back(isClipBox(effect, i));
    for (UString* name : {names.position, names.direction, names.axisMajor, names.axisMinor})
      if (const int index = effect.Effect()->Parameters().Find(name); index >= 0) {
        const vec3<float> value = effect.Values().AsFloat3(index);
        values.insert(values.end(), {value.x, value.y, value.z});
      }
  }
  return values;
}

AFragment* findShader(const EffectInstance& effect) {
  const auto* const graphs = dynamic_cast<AFragmentEffect*>(effect.Effect());
  return graphs ? graphs->PixelShader() : nullptr;
}

AFragment* findNamed(AFragment* shader, UString* name) {
  const ListOfRawFragments found = krQVR::fragmentsNamed(shader, name);
  return found.Count() > 0 ? found[0] : nullptr;
}

// What in a material's shader drops the pixels that a picture cuts out, as in a perforated sheet.
AFragment* findCutout(AFragment* shader) { return findNamed(shader, Intern(u"assetCutout")); }

// What multiplies a colour by the alpha of its picture, as for a leaf.
AFragment* findAlpha(AFragment* shader) { return findNamed(shader, kColorMultiAlpha); }

// The colour with the openings of the material, which are taken from a copy of its own shader.
Source opened(GraphBuilder& builder, AFragment& shader, Source color) {
  // Connecting an input changes the fragment, and the material still draws with its own shader, so
  // only a copy may be rewired.
  AFragment* const copy = builder.keep(static_cast<AFragment*>(shader.Clone()));
  if (AFragment* const cutout = findCutout(copy)) {
    FragmentGraph::Connect(color.output, cutout->Input(0));
    color = cutout;
  }
  if (AFragment* const alpha = findAlpha(copy))
    color = builder.make(Intern(u"krCutOut"),
                         {{kColor, color}, {Intern(u"coverage"), builder.component(3, alpha)}});
  return color;
}

ARenderEffect* cutEffect(AVirtualDevice& device, const EffectInstance& pass,
                         const EffectInstance& own, int count, bool hasOpenings) {
  auto* const plain = dynamic_cast<AFragmentEffect*>(pass.Effect());
  if (!plain) return nullptr;
  const DataRef data = new EffectCreationData(nullptr, false);
  data->setChannelValue(setting::kClipCount, count);
  // The name is the key in the device's cache and must tell apart whatever changes the shader: a
  // box and a plane add "_cutBP", openings the name of the material's effect. Positions are
  // parameters and stay out.
  IString name = plain->Name()->String() + IString(u"_cut");
  for (int i = 0; i < count; ++i) {
    const bool isBox = isClipBox(own, i);
    data->setChannelValue(channel::kFirstClip + i, property::kClipKind,
                          isBox ? code::kClipBox : code::kClipPlane);
    name += isBox ? u"B" : u"P";
  }
  if (hasOpenings) name += IString(u"_") + own.Effect()->Name()->String();
  if (ARenderEffect* known = AcquireEffect(&device, intern(name))) return known;

  GraphBuilder builder(*data);
  Source color = builder.keep(static_cast<AFragment*>(plain->PixelShader()->Clone()));
  if (hasOpenings) color = opened(builder, *findShader(own), color);
  const Source end = builder.applyFeatures({}, builder.clipped(color), feature::kClips);
  const AutoPtr<FragmentGraph> graph(new FragmentGraph);
  graph->AddGraph(end.output, false);
  graph->Name(intern(name));
  auto* const effect = new AFragmentEffect(&device);
  effect->Name(intern(name));
  effect->Initialize(graph, nullptr, nullptr, nullptr, nullptr);
  device.Caches()->Effects()->Add(effect, false);
  return effect;
}

// Matches parameters by name; those that the source lacks keep their value.
void copyValues(const EffectInstance& from, EffectInstance& to) {
  const AParameterSet& parameters = to.Effect()->Parameters();
  for (int i = 0; i < parameters.Count(); ++i)
    if (const int source = from.Effect()->Parameters().Find(parameters.At(i)->Name()); source >= 0)
      to.Values().Copy(i, from.Values(), source);
}

// Draws another item with its own effect, whatever that of the pass.
class CutItem : public QVR::Devices::RenderItem {
 public:
  CutItem(IRenderItem* item, EffectInstance* effect) : m_item(item) {
    RenderGeometry(item->RenderGeometry());
    EffectInst(effect);
    ObjectID(item->ObjectID());
  }
  void Draw(ADrawContext& context, bool flag) override {
    // The wrapped item draws with the active effect, so this has to come first.
    context.ActiveEffectInstance(EffectInst());
    m_item->Draw(context, flag);
  }

 private:
  AutoPtr<IRenderItem> m_item;
};

bool isPerforated(const EffectInstance& effect) {
  AFragment* const shader = findShader(effect);
  return findCutout(shader) || findAlpha(shader);
}

}  // namespace

bool CutAgent::isCut(EffectInstance* effect) {
  const EffectInstance* const base = clippedLayer(effect);
  return base && (countClips(*base) > 0 || isPerforated(*base));
}

bool CutAgent::BeginPass(ADrawContext&, IWorld*, bool) {
  // The keys don't name the pass, and values are copied only once, so an instance kept longer
  // would bring the shader and clips of an earlier pass.
  m_effects.clear();
  m_haveOpenings.clear();
  return true;
}

bool CutAgent::hasOpenings(const EffectInstance& effect) {
  // Inserts and looks up in one step; the shader is searched only the first time.
  const auto [known, isNew] = m_haveOpenings.emplace(effect.Effect(), false);
  if (isNew) known->second = isPerforated(effect);
  return known->second;
}

EAgentControl CutAgent::Visit(ADrawContext& context, QVR::Graphics::TraversalState* state,
                              IWorldIterator**) {
  const EffectInstance* const pass = context.OverrideEffectInstance();
  // A replaced item leaves its place and its wrapper goes to the end, so i stays while left counts
  // the original items. Of A B C with B cut, A C B' remains, and B' isn't visited again.
  for (int i = 0, left = pass ? state->ItemCount() : 0; left > 0; --left) {
    EffectInstance* const own = clippedLayer(state->Item(i)->EffectInst());
    const int count = own ? countClips(*own) : 0;
    const bool isOpen = own && hasOpenings(*own);
    if (count == 0 && !isOpen) {
      ++i;
      continue;
    }
    // Openings depend on the material's own pictures, so such items share an instance only with
    // the same effect instance; others share by clips alone. Here own can't be null, as one of the
    // two conditions held.
    AutoPtr<EffectInstance>& cut = m_effects[{isOpen ? own : nullptr, describeClips(*own, count)}];
    if (!cut) {
      ARenderEffect* const effect = cutEffect(*context.VirtualDevice(), *pass, *own, count, isOpen);
      if (!effect) return kNextAgent;
      cut = effect->NewInstance();
      copyValues(*own, *cut);
      // Comes second so that the pass wins where both have a parameter of the same name.
      copyValues(*pass, *cut);
    }
    state->AddItem(new CutItem(state->ExtractItem(i), cut));
  }
  return kNextAgent;
}

}  // namespace krDrawBridge
