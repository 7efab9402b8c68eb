#include "drawbridge/nodes/ChangePackets.h"

#include <algorithm>
#include <memory>

#include "drawbridge/nodes/LeafNodes.h"
#include "drawbridge/nodes/MeshNode.h"
#include "drawbridge/nodes/RPCNode.h"
#include "krUtil/text.h"
#include "qvr/Convert.h"
#include "qvr/WorldWalk.h"

namespace krDrawBridge {

namespace {

constexpr unsigned kChangeSelection = kChangeSelect | kChangeDeselect;

template <class T>
void takeIfSet(T& own, const T& later) {
  if (later) own = later;
}

// Alone, the bit sends a node back to be merged. With other changes it takes the node out.
void markForConsolidation(ARenderNode& node, unsigned changes) {
  if (changes == kChangeConsolidation)
    node.ClearFlag(kNodeChanged);
  else if (changes & kChangeConsolidation)
    node.SetFlag(kNodeChanged);
}

}  // namespace

bool NodeChangePacket::UpdateNode() {
  if (auto* node = queryAs<RenderNode>(Node())) {
    if (mChanges & kChangeEffects) {
      if (m_effect) node->EffectInst(m_effect);
      node->SSAONormalDepthInst(m_normalDepthEffect);
      node->NPRNormalDepthIDInst(m_normalDepthIdEffect);
    }
    if (mChanges & kChangeSelection) node->SelectionEffectInst(m_selectionEffect);
    markForConsolidation(*node, mChanges);
  }
  return ChangePacket::UpdateNode();
}

IChangePacket& NodeChangePacket::MergeChanges(IChangePacket& later) {
  if (const auto* other = queryAs<NodeChangePacket>(&later)) {
    if (later.Changes() & kChangeEffects) {
      takeIfSet(m_effect, other->m_effect);
      m_normalDepthEffect = other->m_normalDepthEffect;
      m_normalDepthIdEffect = other->m_normalDepthIdEffect;
    }
    if (later.Changes() & kChangeSelection) m_selectionEffect = other->m_selectionEffect;
  }
  return ChangePacket::MergeChanges(later);
}

bool GroupNodeChangePacket::UpdateNode() {
  const bool changed = GroupChangePacket::UpdateNode();
  markForConsolidation(*Node(), mChanges);
  krQVR::forEachNodeBelow(Node(), [&](ARenderNode& node) {
    if (mChanges & kChangeHide)
      node.SetFlag(kNodeHidden);
    else if (mChanges & kChangeShow)
      node.ClearFlag(kNodeHidden);
    if (mChanges == kChangeConsolidation) node.ClearFlag(kNodeChanged);
  });
  return changed;
}

// Meshes and levels

bool MeshNodeChangePacket::UpdateNode() {
  auto* node = queryAs<MeshNode>(Node());
  if (node && (mChanges & kChangeGeometry)) node->RenderGeoms(m_geometry);
  const bool changed = NodeChangePacket::UpdateNode();
  if (node) node->UpdateConsolidationFlag(mChanges);
  return changed;
}

IChangePacket& MeshNodeChangePacket::MergeChanges(IChangePacket& later) {
  const auto* other = queryAs<MeshNodeChangePacket>(&later);
  if (other && (later.Changes() & kChangeGeometry)) m_geometry = other->m_geometry;
  return NodeChangePacket::MergeChanges(later);
}

// The world learns only from the common change word that the node's box may be another.
void LodNodeChangePacket::queueDetail(int level, kr::Reference<SharedGeomList> list) {
  m_details.emplace_back(level, std::move(list));
  m_lodChanges |= LodAddDetails;
  mChanges |= kChangeGeometry;
}

void LodNodeChangePacket::setSize(int levels) {
  m_size = levels;
  m_lodChanges |= LodClear | LodResize;
  mChanges |= kChangeGeometry;
}

void LodNodeChangePacket::setPriority(LodNode::LodPriority priority) {
  m_priority = priority;
  m_lodChanges |= LodSetPriority;
}

bool LodNodeChangePacket::UpdateNode() {
  auto* node = queryAs<LodNode>(Node());
  if (!node) return NodeChangePacket::UpdateNode();
  if (m_lodChanges & LodClear) node->Clear();
  if (m_lodChanges & LodResize) node->InitializeSize(m_size);
  for (const auto& [level, list] : std::exchange(m_details, {})) node->AddDetail(level, list.get());
  if (m_lodChanges & LodSetPriority) node->SetPriority(m_priority);
  if (m_lodChanges & LodToggleLock) node->LodLock(!node->LodLock());

  if (m_lodChanges & LodClear) mChanges |= kChangeGeometry;
  const bool changed = NodeChangePacket::UpdateNode();
  node->UpdateConsolidationFlag(mChanges);
  return changed;
}

IChangePacket& LodNodeChangePacket::MergeChanges(IChangePacket& later) {
  if (const auto* other = queryAs<LodNodeChangePacket>(&later)) {
    if (other->m_lodChanges & LodClear) m_details.clear();
    m_details.insert(m_details.end(), other->m_details.begin(), other->m_details.end());
    if (other->m_lodChanges & LodSetPriority) m_priority = other->m_priority;
    if (other->m_lodChanges & LodResize) m_size = other->m_size;
    m_lodChanges |= other->m_lodChanges;
  }
  return NodeChangePacket::MergeChanges(later);
}

// Pictures and RPC content

bool ImageNodeChangePacket::UpdateNode() {
  auto* node = queryAs<RenderNode>(Node());
  if (EffectInstance* effect = node && m_swatch ? node->EffectInst() : nullptr) {
    const AParameterSet& parameters = effect->Effect()->Parameters();
    if (const int i = parameters.Find(Intern(u"SwatchTexture")); i >= 0)
      effect->Values().AsTexture(i, m_swatch);
    if (const int i = parameters.Find(Intern(u"SwatchSampler")); i >= 0)
      effect->Values().AsSampler(i, m_swatch->Sampler());
    node->EffectInst(effect);
  }
  return NodeChangePacket::UpdateNode();
}

IChangePacket& ImageNodeChangePacket::MergeChanges(IChangePacket& later) {
  const auto* other = queryAs<ImageNodeChangePacket>(&later);
  if (other && (later.Changes() & kChangeEffects)) m_swatch = other->m_swatch;
  return NodeChangePacket::MergeChanges(later);
}

bool RPCNodeChangePacket::UpdateNode() {
  auto* node = queryAs<RPCNode>(Node());
  if (node && (mChanges & kChangeScheme) && m_environmentMap) node->setEnvMapInst(m_environmentMap);
  return NodeChangePacket::UpdateNode();
}

IChangePacket& RPCNodeChangePacket::MergeChanges(IChangePacket& later) {
  const auto* other = queryAs<RPCNodeChangePacket>(&later);
  if (other && (later.Changes() & kChangeScheme))
    takeIfSet(m_environmentMap, other->m_environmentMap);
  return NodeChangePacket::MergeChanges(later);
}

// Texts

namespace {

struct MetricsReleaser {
  void operator()(QVR::Text::TextMetrics* metrics) const { metrics->Release(); }
};
using Metrics = std::unique_ptr<QVR::Text::TextMetrics, MetricsReleaser>;

float blockHeight(const TextNode& node) {
  const Metrics metrics(node.Metrics());
  QVR::Text::Box2 box;
  return metrics && metrics->BlockBox(0, box) ? float(box.mMax.y - box.mMin.y) : 0;
}

// Lifts a text by a height of its own, before its matrix is applied, so that it is turned and
// scaled about its origin.
void raise(SharedMatrix& matrix, float height) {
  matrix.mMatrix = ADevMatrix::Multiply(ADevMatrix::Translation(0, height, 0), matrix.mMatrix);
}

void showText(TextNode& node, const IString& text) {
  node.TextData(krQVR::AssignKString(krUtil::escapeMarkupText(text)));
}

// The first characters of a text and an ellipsis; one more where the cut would part a surrogate
// pair.
IString shortened(const IString& text, unsigned length) {
  const bool inPair = (text.asWChar()[length] & 0xFC00) == 0xDC00;
  return text.substr(0, length + inPair) + u"...";
}

}  // namespace

bool TextNodeChangePacket::UpdateNode() {
  if (auto* node = queryAs<TextNode>(Node())) {
    if (m_font || m_block) applyStyle(*node);
    if (m_text) applyText(*node);
    if ((mChanges & kChangeMatrix) && NewMatrix()) raise(*NewMatrix(), blockHeight(*node));
  }
  return NodeChangePacket::UpdateNode();
}

void TextNodeChangePacket::applyStyle(TextNode& node) const {
  QVR::Text::TextStyle style = node.DefaultTextStyle();
  if (m_font) style.FontName(krQVR::AssignKString(*m_font));
  if (m_block) {
    if (m_text) node.InternalRepresentation(nullptr);
    constexpr int kAlignments[] = {1, 3, 2};  // the graphics layer's left, centred and right
    QVR::Text::BlockStyle block;
    if (m_block->alignment >= 0 && m_block->alignment < std::ssize(kAlignments))
      block.Alignment(kAlignments[m_block->alignment]);
    node.DefaultBlockStyle(block);
    node.Envelop(m_block->width, m_block->height);
    style.Color(m_block->color);
    style.CharacterHeight(m_block->height);
  }
  node.DefaultTextStyle(style);
}

// Bisects for the longest beginning that fits. The first character stays in any case.
void TextNodeChangePacket::applyText(TextNode& node) const {
  showText(node, *m_text);
  if (!m_block || !(m_block->width > 0) || m_text->length() <= 1 || textFitsWidth(node)) return;
  unsigned kept = 1, tooLong = m_text->length();
  while (tooLong - kept > 1) {
    const unsigned middle = (kept + tooLong) / 2;
    showText(node, shortened(*m_text, middle));
    (textFitsWidth(node) ? kept : tooLong) = middle;
  }
  showText(node, shortened(*m_text, kept));
}

bool TextNodeChangePacket::textFitsWidth(const TextNode& node) const {
  const Metrics metrics(node.Metrics());
  if (!metrics) return true;
  if (metrics->LineCount() > 1) return false;
  QVR::Text::Box2 box;
  metrics->LineExtent(0, box);
  return box.mMax.x - box.mMin.x <= m_block->width;
}

IChangePacket& TextNodeChangePacket::MergeChanges(IChangePacket& later) {
  if (const auto* other = queryAs<TextNodeChangePacket>(&later)) {
    takeIfSet(m_text, other->m_text);
    takeIfSet(m_font, other->m_font);
    takeIfSet(m_block, other->m_block);
  }
  return NodeChangePacket::MergeChanges(later);
}

// Lines

namespace {

unsigned packColor(const std::array<double, 4>& color) {
  const auto byte = [](double value) {
    return value > 0 ? unsigned(std::min(value, 1.0) * 255 + 0.5) : 0;
  };
  const auto [r, g, b, a] = color;
  return byte(a) << 24 | byte(r) << 16 | byte(g) << 8 | byte(b);
}

}  // namespace

bool LineNodeChangePacket::UpdateNode() {
  const bool changed = NodeChangePacket::UpdateNode();
  auto* node = queryAs<GeometryNode>(Node());
  if (!node) return changed;
  if ((mChanges & kChangeGeometry) && m_geometry) node->RenderGeometry(m_geometry);
  if (LineStroke* stroke = node->Style() ? node->Style()->Stroke() : nullptr) {
    if (m_weight) stroke->LineWeight(*m_weight);
    if (m_color) stroke->LineColor(packColor(*m_color));
  }
  // The node then makes its items anew, the stroked ones too.
  if (m_weight || m_color || (mChanges & (kChangeGeometry | kChangeMatrix)))
    node->ClearFlag(kNodeItemsBuilt);
  return changed;
}

IChangePacket& LineNodeChangePacket::MergeChanges(IChangePacket& later) {
  if (const auto* other = queryAs<LineNodeChangePacket>(&later)) {
    if (later.Changes() & kChangeGeometry) m_geometry = other->m_geometry;
    takeIfSet(m_weight, other->m_weight);
    takeIfSet(m_color, other->m_color);
  }
  return NodeChangePacket::MergeChanges(later);
}

}  // namespace krDrawBridge
