// What is done to the whole picture: bloom, tone mapping, the fade, and anti-aliasing.
#include <numbers>

#include "viewing/render/Names.h"
#include "viewing/render/NativeRenderer.h"
#include "viewing/render/TempTarget.h"

namespace krViewing {
namespace {

using krQVR::setInput;

// One side of the bloom's blur, from the middle outwards in sevenths of the radius: a Gaussian
// whose deviation is half the radius. All 15 add up to 0.906.
constexpr float kBloomWeights[] = {0.10662181f, 0.10235751f,  0.09056092f,  0.073842995f,
                                   0.05549133f, 0.038431596f, 0.024530085f, 0.014429693f};
constexpr int kBloomReach = 8;  // in radii: what the blurs and the last pass add up to, rounded up
constexpr int kMaxBloomRadius = 1 << 16;  // beyond any target; keeps the margin an int

constexpr int kPassesOfLevel[] = {0, 2, 3, 4, 5, 6, 8, 9, 12, 16};
constexpr int kGivenPattern = 3;  // the jitter mode

float floatInput(AFragment* fragment, UString* name) {
  const InParameter* const input = fragment ? fragment->Input(name) : nullptr;
  return input ? input->AsFloat() : 0;
}

}  // namespace

const vec2<float> NativeRenderer::myJitterPattern[16] = {
    {-0.125f, -0.0625f}, {0.125f, 0.3215f},  {-0.125f, 0.4375f},  {-0.375f, 0.3125f},
    {0.375f, -0.3125f},  {0.375f, 0.4375f},  {0.375f, -0.3125f},  {-0.375f, -0.1875f},
    {0.125f, -0.1875f},  {-0.375f, 0.0625f}, {-0.125f, 0.1875f},  {-0.125f, -0.3125f},
    {0.375f, 0.4375f},   {0.375f, 0.1875f},  {-0.375f, -0.1875f}, {0.125f, -0.4375f}};

void NativeRenderer::setUseToneMapping(bool on) { setInput(m_fragments.toneMap, kActive, on); }

bool NativeRenderer::isToneMapperActive() const {
  return floatInput(m_fragments.toneMap, kActive) != 0;
}

void NativeRenderer::updateToneMappingParams() {
  if (m_style) m_style->applyToneMappingParams(m_fragments.toneMap);
}

float NativeRenderer::getGlobalPhysicalScale() const {
  return float(floatInput(m_fragments.toneMap, kCm2Factor) * std::numbers::pi);
}

// Each step draws into a target of its own, the last into the frame's. Without memory for one the
// frame does without that step.
void NativeRenderer::finishScene(ATarget* scene, IRenderCamera* camera, bool blooms, bool mapsTones,
                                 ATarget* target) {
  TempTarget open, bloomed;
  bool isPageGone = false;
  if (m_isCutOut && (blooms || !mapsTones)) {  // the page must not bloom
    ATarget* const next = blooms ? open.acquire(*target, kFormatRGBA32F) : target;
    if (next) takePageAway(scene, next), scene = next, isPageGone = true;
  }
  if (blooms) {
    ATarget* const next = mapsTones ? bloomed.acquire(*target, kFormatRGBA32F) : target;
    if (next) applyBloom(scene, next), scene = next;
  }
  if (!mapsTones) return;
  if (draws(kDrawOffscreen)) drawInFront(krDrawBridge::kOffscreenWorld, scene, camera);
  setInput(m_fragments.toneMap, kIsPageGone, isPageGone);
  ApplyTonemappingToFrame(scene, target);
}

void NativeRenderer::takePageAway(ATarget* source, ATarget* destination) {
  setInput(m_fragments.cutOut, kInput, source);
  setInput(m_fragments.cutOut, kViewport, viewport());
  m_interpreter->RenderFragment(m_fragments.cutOut, nullptr, nullptr, destination);
}

void NativeRenderer::ApplyTonemappingToFrame(ATarget* source, ATarget* destination) {
  AFragment* const toneMap = m_fragments.toneMap;
  setInput(toneMap, kInput, source);
  setInput(toneMap, kViewport, viewport());
  setInput(toneMap, kImageXResolution, source->Width());
  setInput(toneMap, kIMageYResolution, source->Height());
  // Vignetting is round in the whole view, of which the source may hold a tile, or several.
  const vec2<float> tile = m_context->TileScale();
  setInput(toneMap, kAspectRatio,
           (source->Height() * viewport().w / tile.y) / (source->Width() * viewport().z / tile.x));
  m_interpreter->RenderFragment(toneMap, nullptr, nullptr, destination);
}

void NativeRenderer::setBloomParameters(float threshold, float intensity, int radius) {
  AFragment* const bloom = m_fragments.bloom;
  if (!bloom) return;
  // The proxy's answer falls short of the light that is shown as white by the highlight burn.
  const float burn = std::max(floatInput(m_fragments.toneMap, krQVR::kBurnHighlights), 0.0001f);
  const bool hasCurve = m_style && isToneMapperActive();
  const float white = hasCurve ? m_style->reversePhotographicToneMappingIntensity(1) / burn : 1;
  setInput(bloom, kThreshold, threshold * white);
  setInput(bloom, kIntensity, intensity * white);

  radius = std::clamp(radius, 0, kMaxBloomRadius);
  m_bloomMargin = radius * kBloomReach;
  vec2<float> samples[15];
  for (int k = -7; k <= 7; ++k) samples[k + 7] = {k / 7.0f * radius, kBloomWeights[std::abs(k)]};
  bloom->Input(kSampleArray)->SetArray(samples, 15);
}

void NativeRenderer::applyBloom(ATarget* source, ATarget* destination) {
  AFragment* const bloom = m_fragments.bloom;
  setInput(bloom, kViewport, viewport());
  setInput(bloom, kSceneTexture, source);
  setInput(bloom, kTexelSize, vec2<float>{1.0f / source->Width(), 1.0f / source->Height()});
  m_interpreter->RenderFragment(bloom, nullptr, nullptr, destination);
}

// Fades only within the viewport: the source holds nothing of the other ones.
void NativeRenderer::applyFade(ATarget* source) {
  AFragment* const fade = m_fragments.fade;
  setInput(fade, kViewport, viewport());
  setInput(fade, kSceneTexture, source);
  setInput(fade, kUseFadeColor, true);
  setInput(fade, kFadeColor, m_fadeColor);
  setInput(fade, kBlendFactor, m_fadeFactor);
  m_interpreter->RenderFragment(fade, nullptr, nullptr, m_colorBuffer);
}

void NativeRenderer::initializeAntiAliasing() {
  m_accumulator = new FrameAccumulator(mDevice);
  m_accumulator->Format(mDevice->Parameters().mFormat);
  m_passIterator = new MultiPassAAIterator(mDevice, m_accumulator);
  m_passRenderer = new MPAARenderer(mDevice, m_passIterator, this);
  m_passRenderer->SetJitterMode(kGivenPattern, m_passCount, myJitterPattern);
}

void NativeRenderer::setMPAALevel(int level) {
  const int count = level >= 0 && level < std::ssize(kPassesOfLevel) ? kPassesOfLevel[level] : 0;
  if (std::exchange(m_passCount, count) != count && m_passRenderer)
    m_passRenderer->SetJitterMode(kGivenPattern, count, myJitterPattern);
}

// The pass renderer calls RenderFrame for each pass, and puts their mean into the target.
void NativeRenderer::drawPasses(ATarget* target) {
  const vec4<float> area = viewport();
  m_accumulator->TargetArea({{area.x, area.y}, {area.x + area.z, area.y + area.w}});
  m_accumulator->TargetSize(target->Width(), target->Height());
  m_accumulator->MultiSampleType(target->MultiSampleType());
  m_passRenderer->RenderPasses(getSceneCamera(), nullptr, target);
}

}  // namespace krViewing
