// A pointer move and the frame's step of an orbit, against the orbit manipulator of OpenSceneGraph.
#include <osgGA/OrbitManipulator>

#include "tools/Compare.h"
#include "viewing/orbitor/camera/CameraOperations.h"

namespace {

constexpr int kSteps = 100000;

struct Host : Orbitor::CameraOperations {
  void ApplyCameraParameters(const Orbitor::CameraParameters& applied) override {
    camera = applied;
  }
  void QueryCameraParameters(Orbitor::CameraParameters& queried) const override {
    queried = camera;
  }
  void RequestApplicationUpdate() override {}

  Orbitor::CameraParameters camera = GetHomeCamera();
};

struct NoActions : osgGA::GUIActionAdapter {
  void requestRedraw() override {}
  void requestContinuousUpdate(bool) override {}
  void requestWarpPointer(float, float) override {}
};

}  // namespace

int main() {
  Host host;
  host.BeginOperation(Orbitor::OperationType::Orbit, 0, 0);
  const auto ours = [&] {
    for (int i = 0; i < kSteps; ++i) {
      host.UpdateOperationParams(i % 700, i % 300, Orbitor::OperationType::Orbit);
      host.PerformOperations();
      bench::keep(host.camera);
    }
  };

  const osg::ref_ptr<osgGA::OrbitManipulator> manipulator = new osgGA::OrbitManipulator;
  // It holds on to the last two events.
  std::array<osg::ref_ptr<osgGA::GUIEventAdapter>, 3> drags;
  for (auto& drag : drags) {
    drag = new osgGA::GUIEventAdapter;
    drag->setEventType(osgGA::GUIEventAdapter::DRAG);
    drag->setButtonMask(osgGA::GUIEventAdapter::LEFT_MOUSE_BUTTON);
    drag->setInputRange(0, 0, 1024, 768);
  }
  NoActions actions;
  const auto peer = [&] {
    for (int i = 0; i < kSteps; ++i) {
      osgGA::GUIEventAdapter& drag = *drags[i % 3];
      drag.setX(i % 700);
      drag.setY(i % 300);
      manipulator->handle(drag, actions);
      bench::keep(manipulator->getInverseMatrix());
    }
  };
  bench::compare("100,000 orbit steps", 1.0, ours, peer, 21);
}
