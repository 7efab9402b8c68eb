#include "viewing/viewer/GraphicsSystem.h"

#include <unistd.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "QVR/Text.h"
#include "drawbridge/mirror/Refresh.h"
#include "drawbridge/nodes/RenderItems.h"
#include "qvr/Globals.h"
#include "qvr/QVRErrorHandler.h"
#include "scene/outlines/OutlineGeometryGenerator.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/SystemInformation.h"
#include "support/parameters/ParameterConstants.h"
#include "viewing/agents/DrawAgents.h"
#include "viewing/agents/ObjectIDFilterAgent.h"
#include "viewing/display/GraphicsLock.h"
#include "viewing/render/PipelineScripts.h"
#include "viewing/viewer/Viewer.h"

namespace krViewing::GraphicsSystem {

using krSupport::ApplicationSettings;
using QVR::Brixtel::BrixtelToolkit;

namespace {

struct Shared {
  std::vector<Viewer*> viewers;
  Viewer* bridgeViewer = nullptr;
  std::unique_ptr<FragmentManager> fragments;
  krQVR::QVRErrorHandler errorHandler;
  krSupport::ApplicationExitCallback* exitCallback = nullptr;  // the settings own it
};

Shared& shared() {
  static Shared& record = *new Shared;  // a host's static viewer may end after all else
  return record;
}

class ViewerExitCallback : public krSupport::ApplicationExitCallback {
 public:
  void run() override {
    const GraphicsLock lock;
    shared().exitCallback = nullptr;
    cleanUpAllViewers();
  }
};

// A thread's locals end before anything static does. A loop that went on would draw with what is
// gone, here and in the driver, and hang there, and with it whoever waits for the loop.
struct EndOfProcess {
  ~EndOfProcess() {
    if (gettid() != process) return;  // not the main thread, or that of a forked child
    const GraphicsLock lock;
    cleanUpAllViewers();
  }
  const pid_t process = getpid();
};

void configure() {
  using krSupport::ParameterConstants;
  const ParameterConstants& names = ParameterConstants::instance();
  krSupport::SystemInformation& system = krSupport::SystemInformation::instance();
  system.setConfigSwitch(names[ParameterConstants::kLinearizeInput], true);
  system.configuration()->forceParameterDouble(names[ParameterConstants::kGlobalPhysicalScale],
                                               Display::kDefaultPhysicalScale);
  system.configuration()->forceParameter(u"versions-qvr", krSupport::Parameter::kString,
                                         {Toolkit::GetVersion(), krString::kUTF8});
  const krString::IString& folder = ApplicationSettings::instance().getProductTemporaryDirectory();
  if (!folder.isEmpty()) Sys::ApplicationTempDirectory(folder.asWChar());
}

void initializeQVR() {
  configure();
  Toolkit::Initialize();
  BrixtelToolkit::Initialize();
  if (!ObjModel::ErrorHandler()) ObjModel::ErrorHandler(&shared().errorHandler);

  constexpr int kLookupMode = 3, kManagerMode = 2;  // the layer tells no modes apart
  KString library = u"./QVRFragmentsLibrary-3_0.qvrf";
  ObjModel::FileHandler()->FindFile(library, kLookupMode);
  shared().fragments = std::make_unique<FragmentManager>(kManagerMode, library);
  shared().fragments->LoadFragment(StyleGraphs::Symbolize());

  registerRendererScripts();
  registerDrawAgents();
  ObjModel::Factory().AddObject(Intern(u"ObjectIDFilterAgent"), new ObjectIDFilterAgent);

  shared().exitCallback = new ViewerExitCallback;
  ApplicationSettings::instance().addExitCallback(shared().exitCallback);
}

void shutDown() {
  if (auto* callback = std::exchange(shared().exitCallback, nullptr))
    if (ApplicationSettings::instance().removeExitCallback(callback)) delete callback;
  krDrawBridge::Refresh::destruct();
  krScene::OutlineGeometryGenerator::destruct();
  krDrawBridge::BackFrontRenderItem::ClearStates();
  krQVR::Globals::destruct();
  shared().fragments.reset();
  QVR::Text::TextSystem::Release();
  BrixtelToolkit::Shutdown();
  Toolkit::Shutdown();
}

}  // namespace

void addViewer(Viewer& viewer) {
  thread_local const EndOfProcess sEnd;
  if (shared().viewers.empty()) initializeQVR();
  shared().viewers.push_back(&viewer);
}

void removeViewer(Viewer& viewer) {
  if (std::erase(shared().viewers, &viewer) > 0 && shared().viewers.empty()) shutDown();
}

void cleanUpAllViewers() {
  while (!shared().viewers.empty()) shared().viewers.back()->cleanup();
}

bool hasOtherViewer(const Viewer& viewer) {
  return std::ranges::any_of(shared().viewers, [&](const Viewer* v) { return v != &viewer; });
}

Viewer* bridgeViewer() { return shared().bridgeViewer; }

void setBridgeViewer(Viewer* viewer) {
  shared().bridgeViewer = viewer;
  if (viewer)
    return krScene::Node::setPagedDataCallback([viewer] { viewer->getEventQueue().wake(); });
  krScene::Node::setPagedDataCallback(nullptr);
  for (Viewer* left : shared().viewers) left->getEventQueue().wake();
}

}  // namespace krViewing::GraphicsSystem
