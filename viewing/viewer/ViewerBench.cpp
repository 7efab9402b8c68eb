// A quiet frame, drags, picking, the first frame of a large scene and a large snapshot, against
// OpenSceneGraph on the same driver. Both draw lit meshes into 800 x 600 pixels of four samples,
// without tone mapping.
#include <epoxy/egl.h>
#include <epoxy/gl.h>

#include <cmath>
#include <ctime>
#include <osg/ClipNode>
#include <osg/Geometry>
#include <osg/Material>
#include <osg/MatrixTransform>
#include <osgUtil/LineSegmentIntersector>
#include <osgViewer/Viewer>
#include <stdexcept>

#include "krOS/TestFolder.h"
#include "krWindow/Window.h"
#include "scene/geometry/MeshGeometry.h"
#include "scene/light/Light.h"
#include "support/images/JpegFile.h"
#include "tools/Compare.h"
#include "viewing/viewer/Viewer.h"

namespace {

using namespace krViewing;
template <class T>
using Ref = kr::Reference<T>;

constexpr double kFieldOfView = 0.9, kEyeHeight = 1.1;  // the unit square fills the view

void require(bool holds) {
  if (!holds) throw std::runtime_error("a step of the benchmark has failed");
}

// A wavy square of side x side x 2 triangles, `size` wide.
struct Sheet {
  Sheet(int side, double size) {
    for (int y = 0; y <= side; ++y)
      for (int x = 0; x <= side; ++x) {
        points.insert(points.end(),
                      {x * size / side, y * size / side, size * 0.01 * std::sin(x + y)});
        const int a = y * (side + 1) + x, b = a + side + 1;
        if (x < side && y < side) corners.insert(corners.end(), {a, a + 1, b + 1, a, b + 1, b});
      }
  }

  Ref<krScene::Node> ours() const {
    const Ref<krScene::MeshGeometry> node = new krScene::MeshGeometry;
    krSupport::GeometryData& data = *node->getGeometryData();
    data.createMesh(points.data(), int(points.size() / 3));
    krGeom::CompactMesh& mesh = *data.compactMeshes().back();
    mesh.copyTriangles(int(corners.size() / 3), corners.data());
    mesh.allocNormalArray();
    for (std::size_t i = 2; i < points.size(); i += 3) mesh.getNormalsRaw()[i] = 1;
    data.setLoadState(krSupport::GeometryData::kLoaded);
    return node;
  }

  osg::Geometry* peer() const {
    auto *vertices = new osg::Vec3Array, *normals = new osg::Vec3Array;
    for (std::size_t i = 0; i < points.size(); i += 3) {
      vertices->push_back(osg::Vec3(points[i], points[i + 1], points[i + 2]));
      normals->push_back({0, 0, 1});
    }
    auto* geometry = new osg::Geometry;
    geometry->setUseVertexBufferObjects(true);
    geometry->setVertexArray(vertices);
    geometry->setNormalArray(normals, osg::Array::BIND_PER_VERTEX);
    geometry->addPrimitiveSet(
        new osg::DrawElementsUInt(GL_TRIANGLES, corners.begin(), corners.end()));
    return geometry;
  }

  std::vector<double> points;
  std::vector<int> corners;
};

// So many sheets in a row and in a column fill the unit square.
struct Layout {
  int across, side, materials = 1;

  Ref<krScene::Group> ours() const {
    const Ref<krScene::Group> root = new krScene::Group;
    const Ref<krScene::Light> light = new krScene::Light;
    light->setUniqueId(krScene::Node::generateUniqueId(u"sun"));
    light->setLightType(krScene::Light::kDirectionalLight);
    light->setLightDirection(krLinear::Normal(0, 0, 1));
    root->insertChild(light);
    std::vector<Ref<krSupport::ValueParameterGroup>> looks;
    for (int i = 0; i < materials; ++i) {
      looks.emplace_back(new krSupport::ValueParameterGroup(u"paint", u"LumiVist", u"material"));
      looks[i]->createParameter(u"diffuseColor", krSupport::Parameter::kDouble3, u"0.5 0.5 0.5");
      looks[i]->getNativeParameterByName(u"diffuseColor")->setValueAsDouble(0, redOf(i));
    }
    const Sheet sheet(side, 1.0 / across);
    for (int i = 0; i < across * across; ++i) {
      const Ref<krScene::Node> node = sheet.ours();
      node->setMatrix(krLinear::AffineMatrix().translate(left(i), bottom(i), 0));
      node->setMaterial(looks[i % materials]);
      krScene::linkLightToNode(*light, *node);
      root->insertChild(node);
    }
    return root;
  }

  osg::ref_ptr<osg::Group> peer() const {
    const osg::ref_ptr<osg::Group> root = new osg::Group;
    std::vector<osg::ref_ptr<osg::StateSet>> looks;
    for (int i = 0; i < materials; ++i) {
      auto* material = new osg::Material;
      material->setDiffuse(osg::Material::FRONT_AND_BACK, osg::Vec4(redOf(i), 0.5, 0.5, 1));
      looks.emplace_back(new osg::StateSet)->setAttribute(material);
    }
    const Sheet sheet(side, 1.0 / across);
    for (int i = 0; i < across * across; ++i) {
      auto* place = new osg::MatrixTransform(osg::Matrix::translate(left(i), bottom(i), 0));
      place->addChild(sheet.peer());
      place->setStateSet(looks[i % materials]);
      root->addChild(place);
    }
    return root;
  }

  double redOf(int material) const { return (material + 0.5) / materials; }
  double left(int i) const { return double(i % across) / across - 0.5; }
  double bottom(int i) const { return double(i / across) / across - 0.5; }
};

struct Ours : krInput::EventDispatcher {
  Ours() {
    viewer.initialize(this);
    PhotographicTonemapData plain;
    plain.active = false;
    viewer.SetTonemapParameters(plain);
    viewer.getCamera(0)->setView({0, 0, kEyeHeight}, {0, 0, 0}, {0, 1, 0});
    viewer.getCamera(0)->setVerticalFov(kFieldOfView);
    static_cast<Display&>(viewer).realize();
  }
  void dispatch(krInput::Event&) override {}

  void show(const Ref<krScene::Group>& scene) {
    viewer.setScene(scene.get());
    frame();
  }
  void frame() {
    viewer.setActivityStatus(true);
    viewer.step();
    glFinish();
  }
  void releaseThread() {
    static_cast<NativeRenderer*>(viewer.getImplementation())->getDevice()->ReleaseThread();
  }

  Viewer viewer;
};

class Peer {
 public:
  Peer(int width, int height) {
    eglInitialize(m_display, nullptr, nullptr);
    eglBindAPI(EGL_OPENGL_API);
    const EGLint wishes[] = {EGL_SURFACE_TYPE,
                             EGL_PBUFFER_BIT,
                             EGL_RENDERABLE_TYPE,
                             EGL_OPENGL_BIT,
                             EGL_RED_SIZE,
                             8,
                             EGL_DEPTH_SIZE,
                             24,
                             EGL_SAMPLES,
                             4,
                             EGL_NONE};
    const EGLint size[] = {EGL_WIDTH, width, EGL_HEIGHT, height, EGL_NONE};
    EGLConfig config = nullptr;
    EGLint count = 0;
    require(eglChooseConfig(m_display, wishes, &config, 1, &count) && count == 1);
    m_surface = eglCreatePbufferSurface(m_display, config, size);
    m_context = eglCreateContext(m_display, config, EGL_NO_CONTEXT, nullptr);
    m_viewer.setUpViewerAsEmbeddedInWindow(0, 0, width, height);
    camera().setViewMatrixAsLookAt({0, 0, kEyeHeight}, {0, 0, 0}, {0, 1, 0});
    camera().setProjectionMatrixAsPerspective(kFieldOfView * 180 / M_PI, 4.0 / 3, 0.01, 100);
  }

  osg::Camera& camera() { return *m_viewer.getCamera(); }
  void show(osg::Node* scene) {
    require(eglMakeCurrent(m_display, m_surface, m_surface, m_context));
    m_viewer.setSceneData(scene);
    m_viewer.frame();
    glFinish();
  }
  bool pick(double x, double y) {
    const osg::ref_ptr ray =
        new osgUtil::LineSegmentIntersector(osgUtil::Intersector::PROJECTION, x, y);
    osgUtil::IntersectionVisitor visitor(ray);
    camera().accept(visitor);
    return ray->containsIntersections();
  }

 private:
  EGLDisplay m_display =
      eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
  EGLSurface m_surface;
  EGLContext m_context;
  osgViewer::Viewer m_viewer;
};

// A thousand picks, so that the milliseconds are microseconds for one.
template <class Pick>
void pickAround(Pick pick) {
  int hits = 0;
  for (int i = 0; i < 1000; ++i) hits += pick(0.6 * std::sin(i * 1.7), 0.8 * std::cos(i * 2.3));
  require(hits > 900);
}

// The time that the processor spends on it, in all threads of the process.
template <class Work>
double millisecondsOf(Work work) {
  const std::clock_t start = std::clock();
  work();
  return 1000.0 * (std::clock() - start) / CLOCKS_PER_SEC;
}

void quietFrames(Ours& ours, Peer& peer) {
  const auto run = [&](const char* name, const Layout& layout) {
    const osg::ref_ptr<osg::Group> scene = layout.peer();
    ours.show(layout.ours());
    for (int i = 0; i < 3; ++i) ours.frame();  // until it is merged
    bench::compare(
        name, 0.8,
        [&] {
          ours.frame();
          ours.releaseThread();
        },
        [&] { peer.show(scene); }, 25);
  };
  run("a frame of 10,000 meshes of 10 materials", {100, 2, 10});
  run("a frame of 1,024 meshes of 10 materials", {32, 2, 10});
}

// Edits that change how or where each part is drawn, as if they followed the hand.
void drags(Ours& ours, Peer& peer) {
  constexpr int kMaterials = 10;
  const Layout layout{100, 2, kMaterials};
  const Ref<krScene::Group> scene = layout.ours();
  const osg::ref_ptr<osg::Group> peerParts = layout.peer();
  const osg::ref_ptr<osg::MatrixTransform> peerRoot = new osg::MatrixTransform;
  const osg::ref_ptr<osg::ClipNode> peerScene = new osg::ClipNode;
  peerRoot->addChild(peerParts);
  peerScene->addChild(peerRoot);
  ours.show(scene);

  double way = 0;
  const auto run = [&](const char* name, double atMost, const auto& drag, const auto& peerDrag) {
    bench::compare<bench::CpuClock>(
        name, atMost,
        [&] {
          drag(way += 0.001);
          ours.frame();
          ours.releaseThread();
        },
        [&] {
          peerDrag(way);
          peer.show(peerScene);
        });
  };
  run(
      "10,000 parts turned as one", 1,
      [&](double angle) { scene->setMatrix(krLinear::AffineMatrix().rotateZ(angle)); },
      [&](double angle) { peerRoot->setMatrix(osg::Matrix::rotate(angle, osg::Vec3d(0, 0, 1))); });
  run(
      "10 colours of 10,000 parts", 1.1,
      [&](double green) {
        for (int i = 1; i <= kMaterials; ++i) {  // the first child is the light
          const auto look = scene->getChild(i)->getBaseMaterial();
          look->getParameterByName(u"diffuseColor")->setValueAsDouble(1, green);
          look->dirtyOwners();
        }
      },
      [&](double green) {
        for (int i = 0; i < kMaterials; ++i) {
          auto* look =
              peerParts->getChild(i)->getStateSet()->getAttribute(osg::StateAttribute::MATERIAL);
          static_cast<osg::Material*>(look)->setDiffuse(osg::Material::FRONT_AND_BACK,
                                                        osg::Vec4(layout.redOf(i), green, 0.5, 1));
        }
      });

  const Ref<krScene::Light> cut = new krScene::Light;
  cut->setUniqueId(krScene::Node::generateUniqueId(u"cut"));
  cut->setLightType(krScene::Light::kClipPlaneLight);
  cut->setLightDirection(krLinear::Normal(1, 0, 0));
  scene->insertChild(cut);
  for (int i = 1; i <= 10000; ++i) krScene::linkLightToNode(*cut, *scene->getChild(i));
  const osg::ref_ptr<osg::ClipPlane> plane = new osg::ClipPlane(0);
  peerScene->addClipPlane(plane);
  run(
      "a clip plane through 10,000 parts", 1.8,
      [&](double x) {
        cut->setLightPosition({x, 0, 0});
      },
      [&](double x) { plane->setClipPlane(1, 0, 0, -x); });
}

void picks(Ours& ours, Peer& peer) {
  const auto ourPick = [&](double x, double y) {
    return ours.viewer.createIntersector(NativeRenderer::kDrawScene)->intersect(x, y);
  };
  const Layout many{100, 2};
  ours.show(many.ours());
  ours.frame();
  ours.releaseThread();
  peer.show(many.peer());
  bench::compare(
      "1,000 picks among 10,000 nodes", 2, [&] { pickAround(ourPick); },
      [&] { pickAround([&](double x, double y) { return peer.pick(x, y); }); });

  ours.show(Layout{1, 500}.ours());
  const double first = millisecondsOf([&] { ourPick(0.1, 0.1); });
  double each = 1e9;
  for (int i = 0; i < 7; ++i)
    each = std::min(each, millisecondsOf([&] { pickAround(ourPick); }) / 1000);
  std::printf(
      "a pick in 500,000 triangles: %.3f ms (at most 0.5), the first %.1f ms (at most 20)\n", each,
      first);
}

// Ending the scene before is not counted.
void firstFrame(Ours& ours, Peer& peer) {
  constexpr int kRounds = 5;
  const Layout million{10, 71};
  double best = 1e9, bestPeer = 1e9;
  for (int i = 0; i <= kRounds; ++i) {
    const Ref<krScene::Group> ourScene = million.ours();
    const osg::ref_ptr<osg::Group> peerScene = million.peer();
    ours.show(new krScene::Group);
    const double time = millisecondsOf([&] { ours.show(ourScene); });
    if (i == 0) std::printf("the first frame with its shaders to compile: %.0f ms\n", time);
    best = std::min(best, time);
    ours.releaseThread();
    peer.show(new osg::Group);
    bestPeer = std::min(bestPeer, millisecondsOf([&] { peer.show(peerScene); }));
  }
  std::printf("first frame of a million triangles: %.0f ms, peer %.0f ms, ratio %.2f, at most 1\n",
              best, bestPeer, best / bestPeer);
}

void snapshot(Ours& ours) {
  constexpr int kWidth = 4000, kHeight = 3000;
  const Layout layout{10, 20};
  const krOS::TestFolder folder;
  ours.show(layout.ours());
  const Ref<Snapper> snapper = ours.viewer.getSnapper();
  snapper->getCamera()->assign(ours.viewer.getCamera(0).get());
  Peer peer(kWidth, kHeight);
  const osg::ref_ptr<osg::Group> scene = layout.peer();
  bench::compare(
      "snapshot of 4000 x 3000 to JPEG", 2,
      [&] {
        snapper->createTileSets(kWidth, kHeight, 1, kLowDynamicRange);
        require(snapper->snap(kWidth, kHeight, 15, kColorAndAlphaMask, 0, false));
        require(snapper->save(folder.path(u"ours.jpg")));
        ours.releaseThread();
      },
      [&] {
        peer.show(scene);
        std::vector<unsigned char> rgb(3 * kWidth * kHeight);
        glReadPixels(0, 0, kWidth, kHeight, GL_RGB, GL_UNSIGNED_BYTE, rgb.data());
        krSupport::JpegFile file;
        file.setRGB(rgb.data(), kWidth, kHeight, true);
        require(file.write(folder.path(u"peer.jpg"), 100));
      },
      3);
}

}  // namespace

int main() {
  krWindow::useDisplay(false);
  Ours ours;
  Peer peer(800, 600);
  firstFrame(ours, peer);
  quietFrames(ours, peer);
  drags(ours, peer);
  picks(ours, peer);
  snapshot(ours);
}
