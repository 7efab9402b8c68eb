// What makes a picture of a product: a sky that lights it and shows in it, a sun, a ground that
// takes its shadow, and the darkness of its corners, which is computed once.
#include <algorithm>
#include <cmath>

#include "examples/show/show.h"
#include "krOS/Filename.h"
#include "scene/occlusion/AmbientOcclusionAlg.h"
#include "support/application/PerformanceMonitor.h"
#include "support/images/HdrFile.h"

namespace show {
namespace {

using krLinear::Point;
using krLinear::Vector;
using krScene::Node;
using krSupport::Parameter;

const krLinear::Normal kToSun(0.35, 0.3, 1), kToEye(-0.45, 1, 0.38);  // a scene's front faces +y
constexpr float kOcclusionResolution = 0.3f;  // of the texels that baking would choose
constexpr double kFieldOfView = 0.42;         // radians, from bottom to top

// Of a photographer's studio: a grey floor that runs up into dark walls, which brighten upwards,
// and three soft lamps.
// u runs round the horizon and v from the zenith down, both from 0 to 1.
float brightness(float u, float v) {
  constexpr struct {
    float u, v, width, height, light;
  } kLamps[] = {{0.65f, 0.27f, 0.07f, 0.1f, 4},
                {0.96f, 0.33f, 0.03f, 0.13f, 3},
                {0.3f, 0.2f, 0.1f, 0.06f, 3}};
  const float wall = std::lerp(0.8f, 0.02f, std::min(2 * v, 1.f)), floor = 0.62f;
  const float below = std::clamp((v - 0.5f) / 0.04f, 0.f, 1.f);
  float light = std::lerp(wall, floor, below * below * (3 - 2 * below));
  for (const auto& lamp : kLamps) {
    const float away =
        std::max(std::abs(u - lamp.u) / lamp.width, std::abs(v - lamp.v) / lamp.height);
    light += lamp.light * std::clamp(6 * (1 - away), 0.f, 1.f);
  }
  return light;
}

void saveSky(const IString& file) {
  constexpr int kColumns = 1024, kRows = 512;
  krSupport::HdrFile picture;
  picture.create(kColumns, kRows);
  float* pixel = picture.getRawData();
  for (int y = 0; y < kRows; ++y)
    for (int x = 0; x < kColumns; ++x, pixel += 3)
      std::fill_n(pixel, 3, brightness((x + 0.5f) / kColumns, (y + 0.5f) / kRows));
  if (!picture.save(file, true)) throw Failure(file.asUTF8() + std::string(" can't be written."));
}

// The LodGroup of each part.
template <class Call>
void forEachPart(const krScene::Group& product, Call call) {
  for (const Reference<Node>& place : product.getChildren()) call(place->getChild(0));
}

// Of the corners of its finest levels, since a turned part is smaller than its turned box.
krLinear::Range3d boxOf(const krScene::Group& product) {
  krLinear::Range3d box;
  forEachPart(product, [&](const Reference<Node>& part) {
    const auto& finest = static_cast<krScene::MeshGeometry&>(*part->getChildren().back());
    krLinear::AffineMatrix place;
    finest.getWorldTransform(place, true);
    for (const Reference<krGeom::CompactMesh>& mesh : finest.getGeometryData()->compactMeshes())
      for (int i = 0; i < mesh->getNumVertices(); ++i) {
        const Point corner = mesh->getVertices()[i].asPoint() * place;
        if (std::isfinite(corner.asVector().length())) box.unite(krLinear::Range3d(corner));
      }
  });
  return box;
}

}  // namespace

Studio::Studio(const Reference<krScene::Group>& product, const IString& folder)
    : m_product(product), m_box(boxOf(*product)) {
  if (m_box.isUnbounded() || !std::isnormal(float(m_box.size().asVector().length())))
    throw Failure("The product has no size.");
  m_root->insertChild(product);

  const IString skyFile = krOS::Filename::join(folder, u"sky.hdr");
  saveSky(skyFile);
  m_sky = new krSupport::ValueParameterGroup(u"sky", u"environment", u"lighting");
  m_sky->createParameter(u"sourceImage", Parameter::kString, skyFile);
  m_sun = addLight(kToSun);
  m_sun->setValueAsString(u"lightColor", Parameter::kDouble4, u"0.6 0.6 0.6 1");
  m_sunGround = addGround(*m_sun, 0.001);
  addLamp();
  forEachPart(*product, [&](const Reference<Node>& part) { shineOn(*part, *m_sun); });
  bakeOcclusion();
}

// Materials find the light of the environment by the name of its attributes. Its shadow falls from
// its position.
Reference<krScene::Light> Studio::addLight(const krLinear::Normal& direction) {
  const auto light = makeNode<krScene::Light>();
  light->setLightType(krScene::Light::kDirectionalLight);
  light->setProperty(Node::kEnvironment, true);
  light->setLightDirection(direction);
  light->setLightPosition(m_box.mid() + direction * 3 * (m_box.max - m_box.min).length());
  light->attributes()->setName(light->getUniqueId());
  m_root->insertChild(light);
  return light;
}

void Studio::shineOn(Node& node, const krScene::Light& light) const {
  node.getAppearance()->setLighting(light.attributes());
  node.getAppearance()->setEnvironmentLighting(m_sky);
}

// A clear square of which only the light's shadow shows. Each light has its own, as a common one
// would show the mean of their shadows. In the plane of the product's underside it would show
// through glass in streaks, so it lies deeper by a share of the product's size.
Reference<krScene::MeshGeometry> Studio::addGround(const krScene::Light& light, double depth) {
  const double size = (m_box.max - m_box.min).length();
  const float reach = float(2 * size);
  const Reference<krGeom::CompactMesh> square = new krGeom::CompactMesh;
  const krGeom::MeshVertex corners[] = {
      {-reach, -reach, 0}, {reach, -reach, 0}, {reach, reach, 0}, {-reach, reach, 0}};
  const int triangles[] = {0, 1, 2, 0, 2, 3};
  square->copyVertices(4, corners);
  square->copyTriangles(2, triangles);

  const Material material = makePlainMaterial(0, 0, 0);
  material->createParameter(u"transparencyColor", Parameter::kDouble4, u"1 1 1 1");
  material->createParameter(u"shadowReceiveType", Parameter::kString, u"shadowReceiveEnv");
  material->createParameter(u"RayTracingMaterialHint", Parameter::kString, u"ShadowPlaneMIC");

  krLinear::AffineMatrix place;
  place.setFrame({m_box.mid().x, m_box.mid().y, m_box.min.z - depth * size}, {1, 0, 0}, {0, 1, 0},
                 {0, 0, 1});
  const auto ground = makeMeshNode({square});
  ground->setMatrix(place);
  ground->setProperty(Node::kEnvironment, true);
  ground->setMaterial(material);
  shineOn(*ground, light);
  m_root->insertChild(ground);
  return ground;
}

// Straight above. It only darkens the ground about the product's foot, as a bright ceiling does;
// the ray tracer finds that by itself, and leaves out the lamp's ground.
void Studio::addLamp() {
  m_lamp = addLight({0, 0, 1});
  m_lampGround = addGround(*m_lamp, 0.002);
  m_lampGround->getBaseMaterial()->createParameter(u"rtreceiveshadow", Parameter::kDouble, u"0");
}

void Studio::bakeOcclusion() const {
  say(u"Baking the occlusion");
  krScene::AmbientOcclusionAlg baking;
  baking.setOccludersRoot(m_product);
  baking.setResolutionFactor(kOcclusionResolution);
  baking.setUseEnvFloorPosition(true);
  baking.setEnvFloorZcoord(float(m_box.min.z));
  forEachPart(*m_product, [&](const Reference<Node>& part) { baking.addReceiver(part); });
  if (!baking.prepareData()) throw Failure("The occlusion can't be baked.");
  baking.compute();
}

void Studio::setUp(krViewing::Viewer& viewer) const {
  hearLibraries();
  // Levels of detail go by the quality that the host asks for, which is the lowest at first.
  using Monitor = krSupport::PerformanceMonitor;
  Monitor::instance().setQualityMode(Monitor::kFullQuality);
  krViewing::Display::setBackgroundColor(0.82, 0.84, 0.87, 1);
  viewer.setPositionAndSize(0, 0, kWidth, kHeight);
  viewer.setScene(m_root.get());
  lookAtProduct(*viewer.getCamera(0));
}

// From so far that all corners of its box are in the picture.
void Studio::lookAtProduct(krViewing::Camera& camera) const {
  const krLinear::Normal right(cross(Vector(0, 0, 1), kToEye)), up(cross(kToEye, right));
  double distance = 0;
  for (int i = 0; i < 8; ++i) {
    const Point size = m_box.size();
    const Vector corner((i & 1 ? 0.5 : -0.5) * size.x, (i & 2 ? 0.5 : -0.5) * size.y,
                        (i & 4 ? 0.5 : -0.5) * size.z);
    const double aside =
        std::max(std::abs(corner * up), std::abs(corner * right) / camera.getAspectRatio());
    distance = std::max(distance, corner * kToEye + aside / std::tan(kFieldOfView / 2));
  }
  camera.setView(m_box.mid() + kToEye * distance, m_box.mid(), {0, 0, 1});
  camera.setVerticalFov(kFieldOfView);
  setClipping(camera);
}

// The nearer the near plane, the coarser are the depths, and the inside of thin walls shines
// through. So it follows the eye.
void Studio::setClipping(krViewing::Camera& camera) const {
  const double radius = (m_box.max - m_box.min).length() / 2;
  const double gap = (camera.getPosition() - m_box.mid()).length() - radius;
  camera.setNearFarClip(std::max(gap / 8, radius / 50), radius * 200);
}

void Studio::switchOnLights(krViewing::Viewer& viewer) const {
  viewer.setEnvironmentLight(m_sky);
  for (const auto& tracer : {viewer.getBrixtelProxy(0), viewer.getSnapperBrixtelProxy()}) {
    tracer->setSceneLight(m_sun);
    tracer->setRaytracedAODistance(3 * float((m_box.max - m_box.min).length()));
  }
  addGroundShadow(viewer, *m_sun, *m_sunGround, 0.3f, 0.75f);
  addGroundShadow(viewer, *m_lamp, *m_lampGround, 1, 0.5f);
}

void Studio::addGroundShadow(krViewing::Viewer& viewer, const krScene::Light& light,
                             const Node& ground, float softness, float density) const {
  const Reference<krScene::ShadowCaster> shadow = viewer.addShadowCaster(new krScene::ShadowCaster);
  shadow->setShadowType(krScene::ShadowCaster::kShadowTypeELGS);
  shadow->setLight(light.getUniqueId());
  shadow->setLightRadius(softness);
  shadow->setShadowDensity(density);
  shadow->addCasterNode(m_product->getUniqueId());
  shadow->addReceiverNode(ground.getUniqueId());
}

}  // namespace show
