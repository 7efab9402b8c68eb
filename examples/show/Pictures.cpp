// A viewer without a screen takes two pictures and picks a part. Shadows, snapshots and the ray
// tracer exist only while it runs, so the work is done between its frames.
#include <cmath>
#include <cstdio>

#include "examples/show/show.h"
#include "support/application/UnitsConverter.h"

namespace show {
namespace {

using krViewing::NativeRenderer;

constexpr int kRefinementLevel = 14;  // each level adds rays, and takes away noise

class Photographer : public krInput::EventDispatcher {
 public:
  explicit Photographer(const Studio& studio) : m_studio(studio) {}

  void run() {
    if (!m_viewer.initialize(this)) throw Failure("The viewer can't start.");
    m_studio.setUp(m_viewer);
    if (!m_viewer.run()) throw Failure("There is no OpenGL 4.5 here.");
    if (!m_failure.empty()) throw Failure(m_failure);
  }

  // One time event comes before each frame.
  void dispatch(krInput::Event& event) override {
    if (event.type != krInput::kTime) return;
    m_viewer.setActivityStatus(true);  // else it would sleep
    switch (++m_frame) {
      case 1:
        say(u"Drawing");
        return m_studio.switchOnLights(m_viewer);
      case 4:  // shadow and levels of detail have settled
        snap(u"show.jpg");
        describeProduct();
        return switchToRayTracing();
      case 5:
        snap(u"show-raytraced.jpg");
        return m_viewer.setExitRequest(true);
    }
  }

 private:
  void switchToRayTracing() {
    say(u"Ray tracing");
    m_viewer.setEnableRT(true);
    m_viewer.getSnapperBrixtelProxy()->setRTRefineImageMethod(krQVR::Refinement::kByLevels);
    m_viewer.getSnapperBrixtelProxy()->setRTRefineImageLevels(kRefinementLevel);
  }

  void snap(const IString& file) {
    const Reference<krViewing::Snapper> snapper = m_viewer.getSnapper();
    snapper->getCamera()->assign(m_viewer.getCamera(0).get());
    krViewing::SnapperSettings settings;
    double color[4];
    krViewing::Display::getBackgroundColorAsDouble(color);
    settings.setBackgroundColor(color[0], color[1], color[2], color[3]);
    settings.setSoftAntiAlias(krSupport::RenderSWAALevel(4));
    snapper->setSettings(settings);
    snapper->createTileSets(kWidth, kHeight, 1, krViewing::kLowDynamicRange);
    const int elements = NativeRenderer::kDrawScene | NativeRenderer::kDrawEnvironment;
    if (snapper->snap(kWidth, kHeight, elements, krViewing::kColorAndAlphaMask, 0, false) &&
        snapper->save(file))
      std::printf("%s\n", file.asUTF8());
    else
      m_failure = file.asUTF8() + std::string(" can't be written.");
  }

  // Along a spiral from the middle of the picture, where a product may have a hole.
  Reference<krScene::Node> pickPart() {
    const auto picker = m_viewer.createIntersector(NativeRenderer::kDrawScene);
    for (double radius = 0; radius < 1; radius += 0.0005)
      if (picker->intersect(radius * std::cos(500 * radius), radius * std::sin(500 * radius)))
        return picker->getHit(0);
    return nullptr;
  }

  void describeProduct() {
    if (const Reference<krScene::Node> part = pickPart())
      std::printf("picked: %s\n", part->getLabel().asUTF8());
    else
      m_failure = "Nothing of the product is in the picture.";

    using Units = krSupport::UnitsConverter;
    const auto text = [](double length) {
      return Units().formatValue(length, Units::kCentimetre, Units::kDecimalMillimetres, 1);
    };
    const krLinear::Point size = m_studio.box().size();
    std::printf("size: %s x %s x %s\n", text(size.x).asUTF8(), text(size.y).asUTF8(),
                text(size.z).asUTF8());
  }

  const Studio& m_studio;
  krViewing::Viewer m_viewer;
  int m_frame = 0;
  std::string m_failure;
};

}  // namespace

void takePictures(const Studio& studio) { Photographer(studio).run(); }

}  // namespace show
