#include "support/environment/EnvironmentCreator.h"

#include <bit>
#include <cmath>
#include <mutex>

#include "image/ImageConvert.h"
#include "image/ImageFilter.h"
#include "krUtil/blocks.h"
#include "support/application/LocalizedStrings.h"
#include "support/environment/DiffuseLight.h"
#include "support/environment/PreviewCreator.h"

namespace krSupport {

using krString::IString;

namespace {

// Indices of LocalizedStrings.
enum Text { kTitle = 4, kStarting, kDiffuseStep, kSpecularStep, kReflectionStep, kBackdropStep };

// Pixels from pole to pole at a scale of 1.
constexpr int kBackdropResolution = 1024, kReflectionResolution = 512, kSpecularResolution = 256,
              kDiffuseResolution = 128, kPreviewResolution = 128;

// What all creators tell of their work.
struct {
  std::mutex mutex;
  IString message;
  int dots = 0;
} sBusy;

void setProgressBusyMessage(Text text) {
  const std::lock_guard lock(sBusy.mutex);
  sBusy.message = LocalizedStrings::instance().getString(text);
}

int getImageType(const HdrImage& image) {
  const double ratio = double(image.xSize()) / image.ySize();
  if (std::abs(ratio - 0.75) < 0.1) return kCrossLayout;
  if (std::abs(ratio - 1) < 0.1) return kSphereLayout;
  return kLatLongLayout;
}

int getImageResolution(const HdrImage& image, int layout) {
  return layout == kCrossLayout ? image.ySize() / 2 : image.ySize();
}

// Gives the image the size that the layout has at that resolution, and makes it black.
void setImageResolution(HdrImage& image, int layout, int resolution, float scale) {
  constexpr float kHighest = 16384;  // twice that is more than graphics cards take
  const int n = scale > 0 ? int(std::min(float(resolution) * scale, kHighest)) : 0;
  if (layout == kLatLongLayout)
    image.setSize(2 * n, n);
  else if (layout == kCrossLayout)
    image.setSize((n + 1) / 2 * 3, (n + 1) / 2 * 4);  // whole faces, or it doesn't count as a cross
  else if (layout == kSphereLayout)
    image.setSize(n, n);
  else
    image.setSize(1, 1);
  krImage::fillBlack(image);
}

// Gives the image a lower resolution. For crosses `rescaleImage`, whose areas end a little early,
// would mix the faces with what is beside them.
void shrink(const HdrImage& image, int layout, int resolution, HdrImage& small) {
  setImageResolution(small, layout, resolution, 1);
  if (layout == kLatLongLayout) return rescaleImage(image, small);
  const float width = float(image.xSize()) / small.xSize();
  const float height = float(image.ySize()) / small.ySize();
  const float share = 1 / (width * height);
  krUtil::forEachBlock(small.ySize(), 8, [&](int, int begin, int end) {
    for (int y = begin; y < end; ++y)
      for (int x = 0; x < small.xSize(); ++x) {
        const auto sum =
            accumulateImageRegion(image, x * width, y * height, (x + 1) * width, (y + 1) * height);
        small.pixel(x, y) = {sum.r * share, sum.g * share, sum.b * share};
      }
  });
}

// Blurs with growing radii back and forth between the two images, and returns the last.
const HdrImage& blur(HdrImage& image, HdrImage& scratch, float glossiness,
                     krUtil::Progress& progress) {
  const double roughness = std::fmin(std::abs(1.0 - glossiness), 1);
  const int side = std::min(image.xSize(), image.ySize());
  const int passes = std::max(1, int(roughness * roughness * (0.4 * side)));
  HdrImage *from = &image, *to = &scratch;
  for (int radius = 1; radius < passes && !progress.cancelled(); radius += 2) {
    krImage::imageBlur(*from, *to, radius, true, false);
    std::swap(from, to);
    progress.set(double(radius) / passes);
  }
  krImage::imageBlur(*from, *to, passes, true, false);
  return *to;
}

}  // namespace

void EnvironmentCreator::Texture::set(bool newWanted, int newLayout, float newScale) {
  wanted = newWanted;
  layout = newLayout;
  scale = newScale;
}

bool EnvironmentCreator::Texture::save(const IString& path) {
  HdrFile file;
  file.bindFrom(image);
  return file.save(path, true);
}

EnvironmentCreator::EnvironmentCreator() : m_progress(new Progress) {
  setProgressBusyMessage(kStarting);
}

bool EnvironmentCreator::initialize(const IString& path) {
  const krThread::Lock lock(getMutex());
  if (!loadHDR(path, m_source)) return false;
  m_filename = path;
  m_sourceLayout = getImageType(m_source);
  m_previewOutdated = true;
  return true;
}

void EnvironmentCreator::setBackdropParameters(bool compute, int layout, float scale, bool flag) {
  m_backdrop.set(compute, layout, scale);
  m_backdropFlag = flag;
}

void EnvironmentCreator::setDiffuseParameters(bool compute, int layout, float scale,
                                              float sourceScale) {
  m_diffuse.set(compute, layout, scale);
  m_diffuseSourceScale = sourceScale;
}

void EnvironmentCreator::setSpecularParameters(bool compute, int layout, float scale,
                                               float glossiness) {
  m_specular.set(compute, layout, scale);
  m_glossiness = glossiness;
}

void EnvironmentCreator::setReflectParameters(bool compute, int layout, float scale) {
  m_reflection.set(compute, layout, scale);
}

bool EnvironmentCreator::compute() {
  const struct Step {
    Texture& texture;
    Text text;
    void (EnvironmentCreator::*run)(krUtil::Progress&);
  } steps[] = {{m_backdrop, kBackdropStep, &EnvironmentCreator::computeBackdropTexture},
               {m_diffuse, kDiffuseStep, &EnvironmentCreator::computeDiffuseTexture},
               {m_specular, kSpecularStep, &EnvironmentCreator::computeSpecularTexture},
               {m_reflection, kReflectionStep, &EnvironmentCreator::computeReflectTexture}};
  const auto wanted = std::ranges::count_if(steps, [](const Step& s) { return s.texture.wanted; });

  m_progress->set(0);
  for (const Step& step : steps) {
    if (!step.texture.wanted || m_source.area() == 0 || cancelled()) continue;
    setProgressBusyMessage(step.text);
    krUtil::Progress phase;
    m_progress->subPhase(1.0 / double(wanted), phase);
    (this->*step.run)(phase);
    krImage::imageFlipVertical(step.texture.image);
    phase.set(1);
  }
  m_progress->set(1);
  return true;
}

void EnvironmentCreator::resampleSource(Texture& texture, int resolution,
                                        krUtil::Progress& progress) {
  setImageResolution(texture.image, texture.layout, resolution, texture.scale);
  // Samples further apart than the source's pixels would miss a small sun or count it twice. So a
  // large source is shrunk first. Spheres, whose rims would mix with what is beside them, get more
  // samples.
  const int enough = 2 * std::max(1, getImageResolution(texture.image, texture.layout));
  const int given = getImageResolution(m_source, m_sourceLayout);
  const bool isShrunk = given > enough && m_sourceLayout != kSphereLayout;
  HdrImage small;
  if (isShrunk) shrink(m_source, m_sourceLayout, enough, small);
  const int samples = isShrunk ? 3 : std::max(3, 2 * given / enough);
  reparameterizeImage(m_sourceLayout, isShrunk ? small : m_source, texture.layout, texture.image,
                      samples, samples, progress);
}

void EnvironmentCreator::computeBackdropTexture(krUtil::Progress& progress) {
  resampleSource(m_backdrop, kBackdropResolution, progress);
}

void EnvironmentCreator::computeReflectTexture(krUtil::Progress& progress) {
  krUtil::Progress phase;
  progress.subPhase(0.8, phase);
  resampleSource(m_reflection, kReflectionResolution, phase);
}

void EnvironmentCreator::computeSpecularTexture(krUtil::Progress& progress) {
  krUtil::Progress phase;
  progress.subPhase(0.3, phase);
  Texture sharp{.layout = kLatLongLayout, .scale = m_specular.scale};
  resampleSource(sharp, kSpecularResolution, phase);

  progress.subPhase(0.3, phase);
  HdrImage scratch;
  const HdrImage& blurred = blur(sharp.image, scratch, m_glossiness, phase);

  progress.subPhase(0.3, phase);
  setImageResolution(m_specular.image, m_specular.layout, kSpecularResolution, m_specular.scale);
  reparameterizeImage(kLatLongLayout, blurred, m_specular.layout, m_specular.image, 2, 2, phase);
}

void EnvironmentCreator::computeDiffuseTexture(krUtil::Progress& progress) {
  HdrImage small;
  setImageResolution(small, m_sourceLayout, kDiffuseResolution, m_diffuseSourceScale);
  setImageResolution(m_diffuse.image, m_diffuse.layout, kDiffuseResolution, m_diffuse.scale);
  using Map = kr::Reference<krImage::EnvironmentMap>;
  const Map smallMap(getEnvironmentMap(m_sourceLayout, small));
  const Map diffuseMap(getEnvironmentMap(m_diffuse.layout, m_diffuse.image));
  if (!diffuseMap) return;

  rescaleImage(m_source, small);
  const DiffuseLight light(small, *smallMap);
  progress.set(0.1);
  krUtil::Progress phase;
  progress.subPhase(0.8, phase);
  light.fill(m_diffuse.image, *diffuseMap, phase);
}

bool EnvironmentCreator::saveBackdropTexture(const IString& path) {
  return m_backdrop.save(hasHdrSuffix(path) ? path : path + u".hdr");
}

void EnvironmentCreator::computeBackdropPreviewSource() {
  if (!std::exchange(m_previewOutdated, false)) return;
  setImageResolution(m_preview, kLatLongLayout, kPreviewResolution, 1);
  if (m_sourceLayout == kLatLongLayout) return rescaleImage(m_source, m_preview);
  const unsigned shrinking = getImageResolution(m_source, m_sourceLayout) / kPreviewResolution;
  const int samples = int(std::bit_floor(std::max(shrinking, 1u)));
  krUtil::Progress unwatched;
  reparameterizeImage(m_sourceLayout, m_source, kLatLongLayout, m_preview, samples, samples,
                      unwatched);
}

bool EnvironmentCreator::computeAndSaveBackdropPreview(const IString& path, float, float, float) {
  const krThread::Lock lock(getMutex());
  if (m_source.area() == 0) return false;
  computeBackdropPreviewSource();
  return saveHDRIasTiff(m_preview, path);
}

const IString& EnvironmentCreator::getTitle() const {
  return LocalizedStrings::instance().getString(kTitle);
}

IString EnvironmentCreator::getProgressDescription() const {
  constexpr const char* kDots[] = {"", ".", "..", "...", "...."};
  const double done = getProgress();
  const std::lock_guard lock(sBusy.mutex);
  sBusy.dots = done < 1 ? (sBusy.dots + 1) % int(std::size(kDots)) : 0;
  IString text;
  text.format(sBusy.message, done * 100, kDots[sBusy.dots]);
  return text;
}

}  // namespace krSupport
