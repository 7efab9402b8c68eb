/*
 * Draws real pictures of small scenes and compares their shadows with rays that are traced on the
 * processor. The fixture puts blocks in the worlds with mirror(), turns the light with aim() and
 * makes casters with addCaster(); draw() then goes through the steps of a frame and returns the
 * pixels, which expectShadowOn() judges one by one. Other tests look at the state instead: shadow
 * ids, traced flags, validity, and whether synchronize() asks for a map. All tests share the light
 * instance, which keeps its shadower until a test resets it.
 */
#include "drawbridge/fragments/TestDrawing.h"
#include "drawbridge/mirror/LumivistWorldManager.h"
#include "drawbridge/mirror/TestEdits.h"
#include "drawbridge/nodes/MeshNode.h"
#include "drawbridge/shadows/NativeShadowCaster.h"
#include "drawbridge/shadows/ShadowManager.h"
#include "drawbridge/shadows/TestShadows.h"
#include "qvr/FragmentLanguage.h"
#include "qvr/WorldWalk.h"

namespace krDrawBridge::drawing {
namespace {

using krLinear::Point;
using krLinear::Range3d;
using krLinear::Vector;
using krScene::Light;
using krScene::Node;
using krScene::ShadowCaster;

// These pixels span the 800 units of the ground, so one covers about 8.3 units. The allowances at
// shadow edges are to be read against that.
constexpr int kPixels = 96;
constexpr double kHalfWidth = 400;  // of the ground
// Hangs 60 above the ground with its middle at (-10, 10, 90). It is off the centre, so a mirrored
// or shifted shadow doesn't go unnoticed, and a light at x = -10, y = 10 stands right above it.
const Range3d kBlock{{-60, -40, 60}, {40, 60, 120}};

// Shows the light that arrives, whatever its direction.
AutoPtr<EffectInstance> lightMeter() {
  const krQVR::krFragment lights(kLightSelector32), fields(kIrradiance), sum(kLightAccumulator);
  (lights[0] >> fields(kIrradiance))[kIrradDiffuse] >> sum(kScaledDiffuse);
  return effectOf(*sum);
}

// A scene node whose bounds are a fixed box, together with the render node that draws it. The
// render node exists from the start but is empty and in no world until mirror() is called. A box
// without height is allowed and serves as ground, floor or sheet.
class Block : public Node {
 public:
  Block(const Range3d& box, const char16_t* id) : m_range(box) { setUniqueId(id); }

  void mirror(WorldManager& worlds, EffectInstance* effect) {
    std::vector<float> corners;
    for (int i = 0; i < 8; ++i)
      for (int axis = 0; axis < 3; ++axis)
        corners.push_back(float(krSupport::BoundingBox(m_range).getCorner(i)[axis]));
    VertexBufferBuilder vertices(device());
    vertices.VertexFormat(device()->Caches()->Formats()->Acquire(kVertexPosition));
    vertices.SetVertices(8, corners.data());
    IndexBufferBuilder indices(36);
    // Each digit is the number of a corner and each three make a triangle. The 36 digits are 12
    // triangles, two for each side of the box.
    for (const char corner : std::string_view("023031457476015054267273046062137175"))
      indices.Add(corner - '0');
    const kr::Reference<SharedGeomList> geometry(new SharedGeomList);
    geometry->Add(new SimpleMesh(kTriangleList, vertices.ToVertexBuffer(0, 0, 0),
                                 indices.ToIndexBuffer(true, 0, 0, 0), nullptr));
    drawn->RenderGeoms(geometry);
    drawn->EffectInst(effect);
    // Comes last, so the render node has its geometry and effect when the worlds get it.
    worlds.addToWorld(*this, *drawn);
  }

  const Range3d& range() const { return m_range; }

  const AutoPtr<MeshNode> drawn{new MeshNode};

 private:
  krSupport::BoundingBox calculateBoundingBox(bool) const override { return m_range; }
  Range3d m_range;
};

// Cuts the ray with the box axis by axis and hits if a common stretch is left. From the origin
// towards (300, 100, 600), kBlock is entered at 0.1, through z = 60, and left at 0.133, through x
// = 40: a hit. As enter begins at 0, boxes behind the start don't count. The direction needs no
// unit length. A negative grownBy shrinks the box; where it is thinner than twice that, the ends
// swap and min and max still give a stretch, so flat sheets can be hit.
bool rayHits(const Point& from, const Vector& direction, const Range3d& box, double grownBy) {
  double enter = 0, leave = 1e30;
  for (int axis = 0; axis < 3; ++axis) {
    const double a = (box.min[axis] - grownBy - from[axis]) / direction[axis];
    const double b = (box.max[axis] + grownBy - from[axis]) / direction[axis];
    enter = std::max(enter, std::min(a, b));
    leave = std::min(leave, std::max(a, b));
  }
  return enter < leave;
}

// A block that casts a shadow and one that doesn't, above a ground. The light instance
// only carries the shadow, so all that it knows comes from the caster.
struct Shadows : testing::Test {
  Shadows() {
    worlds->createWorlds(0);
    manager->setWorldManager(worlds);
    manager->setSceneCamera(camera);
    // The manager finds the light by this id, so it has to be set before addCaster().
    light->setUniqueId(u"light");
    aim(Light::kDirectionalLight, {300, 100, 600});
    carrier->ShaderFragment(krQVR::CreateFragment(kNullLightPlaceHolder));
    scheme->AddInstance(carrier);
  }

  void mirror() {
    for (Block* node : {block.get(), bystander.get(), ground.get()}) node->mirror(*worlds, meter);
  }

  // The light is turned towards the middle of kBlock. From (300, 100, 600) that gives the
  // direction (310, 90, 510) before it is normalized. Directional and point lights get the vector
  // towards the light, a spot light the one in which it shines.
  void aim(Light::LightType type, const Point& position) {
    light->setAllDirty(false);  // as each frame does; until then the light tells nobody
    light->setLightType(type);
    const Vector toLight = position - kBlock.mid();
    light->setLightDirection(krLinear::Normal(type == Light::kSpotLight ? -toLight : toLight));
    light->setLightPosition(position);
  }

  // The settings object is a plain caster that the manager replaces. The native one that comes
  // back is what the light holds, so tests must change that and not the settings. The cast holds
  // because a new caster is never returned as it is.
  kr::Reference<NativeShadowCaster> addCaster(ShadowCaster::ShadowType type,
                                              const char16_t* casting = u"block") {
    const kr::Reference<ShadowCaster> settings(new ShadowCaster);
    settings->setLight(u"light");
    settings->addCasterNode(casting);
    settings->addReceiverNode(u"ground");
    settings->setShadowType(type);
    settings->setShadowMapSize(256);
    settings->setShadowSoftness(4);
    settings->setShadowDensity(1);
    return static_cast<NativeShadowCaster*>(manager->addShadowCaster(settings).get());
  }

  // One block alone. The first call hands the shadow over as the effect factory does.
  std::vector<Color> draw(const Block& shown, NativeShadowCaster& caster) {
    // The order of a frame: synchronize() brings the casters up to date, and prepareShadows()
    // draws what they hold then.
    manager->synchronize();
    worlds->syncChanges();
    manager->prepareShadows();
    // Happens just once per light instance. A test that goes on to another caster has to set the
    // shadower to null before, or the picture still shows the former caster's shadow.
    if (!carrier->Shadower()) {
      carrier->Shadower(caster.createNewShadower());
      carrier->LightProperties()->ShadowMap(caster.getShadowMap());
      carrier->LightProperties()->ShadowMapTransform(caster.getViewProjMatrix());
    }
    const Canvas canvas({}, kPixels);
    camera->Activate(*canvas.context);
    canvas.context->GlobalGraphicScheme(scheme);
    const AutoPtr<ARenderList> list(new ARenderList);
    // The casters themselves aren't in the picture, so they can't hide the place that their shadow
    // falls on.
    list->AddNode(shown.drawn);
    AutoPtr<ARenderer>(new ScriptPipeRenderer(u"SwapAgent,DrawAgent"))
        ->Render(*canvas.context, list);
    return canvas.pixels();
  }

  // On a block's top, against rays from each pixel to the light; those that pass near an edge may
  // be anything.
  void expectShadowOf(const Range3d& box, NativeShadowCaster& caster, double edge = 12) {
    expectShadowOn(*ground, box, caster, edge);
  }
  void expectShadowOn(const Block& shown, const Range3d& box, NativeShadowCaster& caster,
                      double edge) {
    const std::vector<Color> pixels = draw(shown, caster);
    const Range3d& top = shown.range();
    // Shadows of the environment start from the light's position even when the light is
    // directional, so their rays are aimed at that point.
    const bool isParallel =
        light->getLightType() == Light::kDirectionalLight && !caster.isInELGS_Mode();
    int dark = 0, wrong = 0;
    for (int i = 0; i < kPixels * kPixels; ++i) {
      // Rows run downwards and y upwards, hence the minus sign.
      const Point at(place(i % kPixels), -place(i / kPixels), top.max.z);
      if (!top.contains(at, 0)) continue;
      const Vector toLight =
          isParallel ? light->getLightDirection() : light->getLightPosition() - at;
      // A ray that hits even the shrunken box must find a dark pixel, and one that misses even the
      // grown box a bright one. What lies between is near an edge and isn't judged. The negated
      // comparisons also count a pixel that is not a number as wrong.
      if (rayHits(at, toLight, box, -edge))
        ++dark, wrong += !(pixels[i].x < 0.3f);
      else if (!rayHits(at, toLight, box, edge))
        wrong += !(pixels[i].x > 0.9f);
    }
    // Without this, a shadow that lies outside the picture would pass with nothing to compare.
    EXPECT_GT(dark, 30);
    EXPECT_EQ(wrong, 0);
  }

  // Gives the middle of a pixel: 0 lies at -395.8, 48 at 4.2 and 95 at 395.8.
  static double place(int pixel) { return kHalfWidth * ((pixel + 0.5) * 2 / kPixels - 1); }

  static bool castsTracedShadow(const Block& node) {
    QVR::Brixtel::NodeAttributes attributes;
    QVR::Brixtel::Attributes::GetNodeAttributes(node.drawn, attributes);
    return attributes.TransmissionVisibility();
  }

  // Members are made in this order and destroyed in reverse. The worlds and the manager need the
  // context, so it stands before them.
  const AutoPtr<ADrawContext> context{newContext()};
  const kr::Reference<LumivistWorldManager> worlds{new LumivistWorldManager(context)};
  const kr::Reference<ShadowManager> manager{new ShadowManager(context)};
  const AutoPtr<EffectInstance> meter = lightMeter();
  const Range3d kBystander{{150, -250, 50}, {250, -150, 100}};
  const kr::Reference<Block> block{new Block(kBlock, u"block")},
      bystander{new Block(kBystander, u"bystander")},
      ground{new Block({{-kHalfWidth, -kHalfWidth, 0}, {kHalfWidth, kHalfWidth, 0}}, u"ground")};
  const kr::Reference<Light> light{new Light};
  const AutoPtr<LightInstance> carrier{new LightInstance(kOwnLightKind)};
  const AutoPtr<GraphicScheme> scheme{new GraphicScheme};
  // Looks straight down from z = 500, so the ground is at depth 500 and the block's top at 380,
  // between the planes at 1 and 1000. The projection is parallel, so place() holds at any height.
  const AutoPtr<ARenderCamera> camera{new ARenderCamera(
      new SharedMatrix(
          ADevMatrix(mat4<float>{{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, 0, 0, 500, 1}})),
      new SharedMatrix(
          ADevMatrix::ComputeOrthoProjection(2 * kHalfWidth, 2 * kHalfWidth, 1, 1000, true)))};
};

// One caster goes through them all, so each change must reach the light instance too.
TEST_F(Shadows, FallWhereRaysSayForEachTypeAndLight) {
  mirror();
  const auto caster = addCaster(ShadowCaster::kShadowTypePCF);
  // The finer map is what allows the narrow edge of 2 units below, where 12 is the default.
  caster->setShadowMapSize(1024);
  // The appearance must refer to the native caster and no longer to the settings it was made from.
  EXPECT_EQ(ground->getAppearance()->getShadowing(u"light")->getShadowCaster(), caster.get());
  const std::pair<Light::LightType, Point> lights[] = {{Light::kDirectionalLight, {300, 100, 500}},
                                                       {Light::kDirectionalLight, {-10, 10, 9000}},
                                                       {Light::kPointLight, {-150, 80, 300}},
                                                       {Light::kSpotLight, {100, -150, 330}}};
  for (const auto& [lightType, position] : lights)
    for (const auto type : {ShadowCaster::kShadowTypePCF, ShadowCaster::kShadowTypeExpVariance,
                            ShadowCaster::kShadowTypeCascaded}) {
      if (type == ShadowCaster::kShadowTypeCascaded && lightType != Light::kDirectionalLight)
        continue;  // cascades take all rays as parallel
      SCOPED_TRACE(testing::Message() << "light at x = " << position.x << ", type " << type);
      // The light is aimed just when it differs from the last one. For the further types of the
      // same light, the change of type alone has to bring a new map.
      if (light->getLightPosition() != position) aim(lightType, position);
      caster->setShadowType(type);
      expectShadowOf(kBlock, *caster, 2);
    }
}

// Which reaches behind the lamp.
TEST_F(Shadows, StayWhereAWideGroundCastsToo) {
  mirror();
  for (const auto lightType : {Light::kPointLight, Light::kSpotLight})
    for (const auto type : {ShadowCaster::kShadowTypePCF, ShadowCaster::kShadowTypeExpVariance}) {
      SCOPED_TRACE(testing::Message() << lightType << ' ' << type);
      aim(lightType, {-130, 80, 250});
      const auto caster = addCaster(type);
      caster->addCasterNode(u"ground");
      caster->setShadowMapSize(1024);
      // The next draw() then takes the shadower of this round's caster.
      carrier->Shadower(nullptr);
      expectShadowOf(kBlock, *caster, 8);
      // Leaves the light without casters, so that the next round has its own alone.
      light->removeShadowCaster(caster);
    }
}

TEST_F(Shadows, OfASpotLampBelowACeilingThatCastsToo) {
  mirror();
  // The ceiling begins at 280, just 10 above the first lamp and 30 above the second. It casts too
  // but lies behind both, so nothing but the block's shadow may show on the ground.
  const kr::Reference<Block> room(new Block({{-390, -390, 280}, {390, 390, 300}}, u"ceiling"));
  room->mirror(*worlds, meter);
  for (const auto type : {ShadowCaster::kShadowTypePCF, ShadowCaster::kShadowTypeExpVariance}) {
    SCOPED_TRACE(type);
    const auto caster = addCaster(type);
    for (const char16_t* id : {u"ceiling", u"ground"}) caster->addCasterNode(id);
    caster->setShadowMapSize(1024);
    carrier->Shadower(nullptr);
    for (const Point& lamp : {Point(-130, 80, 270), Point(100, -150, 250)}) {
      aim(Light::kSpotLight, lamp);
      expectShadowOf(kBlock, *caster, 8);
    }
    light->removeShadowCaster(caster);
  }
}

TEST_F(Shadows, OfASheetThatFacesTheLightAndLiesNearestToIt) {
  mirror();
  aim(Light::kDirectionalLight, {-10, 10, 700});
  // Twelve heights from 121 to 149.6, all above the block's top at 120. The steps let the sheet
  // come to lie at different places in the range of depths, so that an error of rounding or
  // clipping at its near end doesn't slip through.
  for (double height = 121; height < 150; height += 2.6) {
    SCOPED_TRACE(height);
    // Wider than the block on each side, and with the light right above, its shadow covers the
    // block's. Were the sheet cut off, the smaller shadow of the block would be left and the
    // pixels around it would be wrong.
    const kr::Reference<Block> sheet(
        new Block({{-160, -140, height}, {140, 160, height}}, u"sheet"));
    sheet->mirror(*worlds, meter);
    const auto caster = addCaster(ShadowCaster::kShadowTypePCF, u"sheet");
    caster->addCasterNode(u"block");
    carrier->Shadower(nullptr);
    expectShadowOf(sheet->range(), *caster);
    light->removeShadowCaster(caster);
  }
}

TEST_F(Shadows, OfTheEnvironmentLight) {
  // Set before mirror(), since the property decides which world the nodes go to.
  light->setProperty(Node::kEnvironment, true);
  for (Block* node : {ground.get(), bystander.get()}) node->setProperty(Node::kEnvironment, true);
  mirror();
  const auto caster = addCaster(ShadowCaster::kShadowTypeELGS);
  for (const float radius : {0.1f, 0.3f}) {  // without and with extra smoothing
    caster->setLightRadius(radius);
    expectShadowOf(kBlock, *caster, 20);
  }
  // Full light is 1, so a density of 0.7 leaves 0.3 at the darkest place.
  caster->setShadowDensity(0.7f);
  EXPECT_NEAR(std::ranges::min(draw(*ground, *caster), {}, &Color::x).x, 0.3f, 0.02f);

  const auto isHidden = [](const Block& node) { return (node.drawn->Flags() & kNodeHidden) != 0; };
  // The bystander belongs to the environment but isn't a receiver, so it is hidden. The ground
  // receives the shadow and stays.
  manager->toggleNotShadowableEnvironNodes(true);
  EXPECT_TRUE(isHidden(*bystander));
  EXPECT_FALSE(isHidden(*ground));
  // The hidden case comes first on purpose. Turning the toggle off doesn't set the flag, so after
  // the shown case there would be none left to keep.
  for (const bool shownInScene : {false, true}) {
    bystander->setIsVisible(shownInScene);
    manager->toggleNotShadowableEnvironNodes(false);
    EXPECT_EQ(isHidden(*bystander), !shownInScene);
  }

  caster->addReceiverNode(u"bystander");
  manager->synchronize();
  // The ground and the bystander.
  EXPECT_EQ(caster->getELGS_ReceiverWorld()->Count(), 2);
}

// Such as those of parts of 5 mm and 0.1 mm in metres.
TEST_F(Shadows, OfTheEnvironmentLightAreTheSameInAnyUnit) {
  light->setProperty(Node::kEnvironment, true);
  // Builds the scene once more at another scale, with block, floor, camera and lamp all multiplied
  // by the same number. Each pixel then shows the same spot whatever the unit, and pictures can be
  // compared pixel by pixel.
  const auto drawIn = [&](double unit) {
    const auto scaled = [&](const Block& model, const char16_t* id) {
      krSupport::BoundingBox box(model.range());
      const kr::Reference<Block> copy(new Block(box *= krLinear::AffineMatrix(unit), id));
      // The floor's copy belongs to the environment and the part's doesn't, as with a product on
      // its ground.
      copy->setProperty(Node::kEnvironment, &model == ground.get());
      copy->mirror(*worlds, meter);
      return copy;
    };
    const auto part = scaled(*block, u"part"), floor = scaled(*ground, u"floor");
    camera->ViewMatrix(new SharedMatrix(ADevMatrix(
        mat4<float>{{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, 0, 0, float(500 * unit), 1}})));
    camera->ProjMatrix(new SharedMatrix(ADevMatrix::ComputeOrthoProjection(
        float(2 * kHalfWidth * unit), float(2 * kHalfWidth * unit), float(unit), float(1000 * unit),
        true)));
    // Set directly, since aim() would turn the light towards the unscaled block.
    light->setLightPosition(Point(60 * unit, 20 * unit, 230 * unit));
    const auto caster = addCaster(ShadowCaster::kShadowTypeELGS, u"part");
    caster->resetReceiverNodes();
    caster->addReceiverNode(u"floor");
    carrier->Shadower(nullptr);
    const std::vector<Color> pixels = draw(*floor, *caster);
    light->removeShadowCaster(caster);
    return pixels;
  };
  const std::vector<Color> large = drawIn(1);
  // Makes sure that there is a shadow at all; pictures without any would be alike too.
  EXPECT_LT(std::ranges::min(large, {}, &Color::x).x, 0.1f);
  for (const double unit : {5e-5, 1e-6}) {
    const std::vector<Color> small = drawIn(unit);
    for (int i = 0; i < kPixels * kPixels; ++i)
      ASSERT_NEAR(large[i].x, small[i].x, 0.02f) << unit << ' ' << i;
  }
}

// Across it, no place is lighter than one before it and one behind it.
TEST_F(Shadows, OfAThinBarHaveNoStreaks) {
  light->setProperty(Node::kEnvironment, true);
  ground->setProperty(Node::kEnvironment, true);
  // At 12 units the bar is less than two pixels wide. It runs along x, so the column of pixels
  // below goes right across its shadow.
  const kr::Reference<Block> bar(new Block({{-300, 0, 200}, {300, 12, 212}}, u"bar"));
  bar->mirror(*worlds, meter);
  mirror();
  aim(Light::kDirectionalLight, {-10, 10, 800});
  const auto caster = addCaster(ShadowCaster::kShadowTypeELGS, u"bar");
  caster->setLightRadius(0.3f);
  const std::vector<Color> pixels = draw(*ground, *caster);
  std::vector<float> across;
  for (int row = 0; row < kPixels; ++row) across.push_back(pixels[row * kPixels + kPixels / 2].x);
  // Measures how far a place rises above the darker places on both of its sides. In 1, 0.8, 0.85,
  // 0.7, 1 the third has 0.8 before it and 0.7 behind it, so it stands out by 0.05. Since each
  // search includes the place itself, a steady fall or rise gives 0.
  float streak = 0;
  for (auto here = across.begin(); here != across.end(); ++here)
    streak = std::max(streak, *here - std::max(*std::min_element(across.begin(), here + 1),
                                               *std::min_element(here, across.end())));
  // The bar must leave a visible shadow, or the next test would say nothing.
  EXPECT_LT(std::ranges::min(across), 0.93f);
  EXPECT_LT(streak, 0.012f);
}

// The map fits again to each of them, and brightness grows steadily from the middle outwards.
TEST_F(Shadows, OfALargerLampAreSofter) {
  light->setProperty(Node::kEnvironment, true);
  ground->setProperty(Node::kEnvironment, true);
  mirror();
  aim(Light::kDirectionalLight, {-10, 10, 800});
  const auto caster = addCaster(ShadowCaster::kShadowTypeELGS);
  // More than any rise between two pixels can be, so the first radius passes and sets the mark for
  // the next.
  float former = 2;
  for (const float radius : {0.1f, 1.f, 2.f, 3.f}) {
    SCOPED_TRACE(radius);
    caster->setLightRadius(radius);
    const std::vector<Color> pixels = draw(*ground, *caster);
    float steepest = 0;
    // Starts at 4655, which is column 47 of row 48, under the block's middle, and goes right up to
    // the edge of the picture. It ends when the next pixel would belong to the following row.
    for (int i = kPixels * (kPixels + 1) / 2 - 1; (i + 1) % kPixels; ++i) {
      const float rise = pixels[i + 1].x - pixels[i].x;
      EXPECT_GT(rise, -0.005f);
      steepest = std::max(steepest, rise);
    }
    // The steepest rise has to shrink by a tenth or more with each larger lamp.
    EXPECT_LT(steepest, 0.9f * former);
    former = steepest;
  }
}

// However soft they are farther away, and though its other side is lit.
TEST_F(Shadows, BeginDarkAtTheFootOfAWall) {
  light->setProperty(Node::kEnvironment, true);
  ground->setProperty(Node::kEnvironment, true);
  // A wall of 2 units that stands on the ground. The lamp is at negative x, so the shadow begins
  // at x = 0.
  const kr::Reference<Block> wall(new Block({{-2, -200, 0}, {0, 200, 150}}, u"wall"));
  wall->mirror(*worlds, meter);
  mirror();
  aim(Light::kDirectionalLight, {-300, 10, 500});
  const auto caster = addCaster(ShadowCaster::kShadowTypeELGS, u"wall");
  caster->setShadowMapSize(1024);
  caster->setLightRadius(0.3f);
  const std::vector<Color> pixels = draw(*ground, *caster);
  // Pixel 4656 is column 48 of row 48, about 4 units behind the wall, where light from its bright
  // side must not leak in.
  EXPECT_LT(pixels[kPixels * (kPixels + 1) / 2].x, 0.2f);
}

TEST_F(Shadows, FallOnFlatFloorsFarUpSeenFromAbove) {
  // At 300000 neighbouring floats are about 0.03 apart, so depths and positions lose much of their
  // precision.
  for (const double z : {3000.0, 300000.0}) {
    SCOPED_TRACE(z);
    const Range3d above{{-60, -40, z + 60}, {40, 60, z + 120}};
    const kr::Reference<Block> crate(new Block(above, u"crate"));
    const kr::Reference<Block> floor(
        new Block({{-kHalfWidth, -kHalfWidth, z}, {kHalfWidth, kHalfWidth, z}}, u"floor"));
    for (Block* node : {crate.get(), floor.get()}) node->mirror(*worlds, meter);
    camera->ViewMatrix(new SharedMatrix(
        ADevMatrix(mat4<float>{{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, 0, 0, float(z + 500), 1}})));
    manager->setSceneCamera(camera);
    const auto caster = addCaster(ShadowCaster::kShadowTypeCascaded, u"crate");
    caster->resetReceiverNodes();
    caster->addReceiverNode(u"floor");
    // Parallel light needs just a direction. aim() would work it out from kBlock, which is far
    // below.
    light->setLightDirection(krLinear::Normal(300, 100, 600));
    carrier->Shadower(nullptr);
    expectShadowOn(*floor, above, *caster, 12);
    light->removeShadowCaster(caster);
  }
}

TEST_F(Shadows, LeaveSidesThatLightGrazes) {
  mirror();
  const auto caster = addCaster(ShadowCaster::kShadowTypePCF);
  // The block now casts and receives, so it could darken itself.
  caster->addCasterNode(u"ground");
  caster->addReceiverNode(u"block");
  // The camera stands at y = -500 and looks along y, with z upwards in the picture. It sees the
  // side at y = -40.
  camera->ViewMatrix(  // to the front
      new SharedMatrix(
          ADevMatrix(mat4<float>{{1, 0, 0, 0, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0, 500, 1}})));
  for (const auto type : {ShadowCaster::kShadowTypePCF, ShadowCaster::kShadowTypeCascaded})
    for (const Point& from : {Point(300, -100, 800), Point(-100, -40, 900), Point(900, -60, 100)}) {
      // Adding the middle makes the light's direction equal to the point itself. Its y is small
      // and negative each time, as in (-100, -40, 900), so the light just touches the front.
      // Nothing stands before that side, so it must be fully lit.
      aim(Light::kDirectionalLight, from + kBlock.mid().asVector());
      caster->setShadowType(type);
      const std::vector<Color> pixels = draw(*block, *caster);
      int lit = 0, dark = 0;
      // Takes the pixels on the front that are at least one unit inside its outline.
      for (int i = 0; i < kPixels * kPixels; ++i)
        if (kBlock.contains(Point(place(i % kPixels), 0, -place(i / kPixels)), -1))
          pixels[i].x > 0.99f ? ++lit : ++dark;
      EXPECT_GT(lit, 60);
      EXPECT_EQ(dark, 0) << type << " from x = " << from.x;
    }
}

// Up to the edges of the shelf.
TEST_F(Shadows, AreSoftBeforeAFarBackground) {
  // The block hangs 30 above the shelf's top, while the abyss lies 1520 below that. The map has to
  // resolve the small gap although its receivers are spread over the large range.
  const kr::Reference<Block> shelf(new Block({{-200, -200, 20}, {20, 200, 30}}, u"shelf"));
  const kr::Reference<Block> abyss(new Block({{-400, -400, -1500}, {400, 400, -1490}}, u"abyss"));
  mirror();
  for (Block* node : {shelf.get(), abyss.get()}) node->mirror(*worlds, meter);
  const auto caster = addCaster(ShadowCaster::kShadowTypeExpVariance);
  caster->resetReceiverNodes();  // the ground would hide the abyss
  for (const char16_t* id : {u"shelf", u"abyss"}) caster->addReceiverNode(id);
  // A coarse map and a strong blur make the soft edges wide, hence the allowance of 22.
  caster->setShadowMapSize(128);
  caster->setShadowSoftness(14);
  for (const Point& from : {Point(-10, 10, 900), Point(50, 20, 900), Point(200, 100, 500)}) {
    aim(Light::kDirectionalLight, from);
    expectShadowOn(*shelf, kBlock, *caster, 22);
  }
}

TEST_F(Shadows, CastersOfOneNameStayApartAlsoWhenMerged) {
  mirror();
  for (Block* node : {block.get(), bystander.get(), ground.get()})
    node->setAllDirty(false);  // as an update does: what is about to change isn't merged
  worlds->getObjectManager(WorldKey(kDefaultWorld, 0))->resendConsolidation(true);
  worlds->syncChanges();
  const auto first = addCaster(ShadowCaster::kShadowTypePCF);
  first->updateRTCasters(false);  // that would take the nodes out of the merged geometry
  // The callback does nothing. It is the walk in drawing order that matters, after which the block
  // must be flagged as merged.
  krQVR::forEachNode(worlds->getWorld(kDefaultWorld, 0), [](ARenderNode&) {},
                     {.filter = kDrawingOrder});
  ASSERT_TRUE(block->drawn->Flags() & kNodeMerged);
  expectShadowOf(kBlock, *first);

  // Made with the same settings as the first but for its casting node. The picture must show the
  // shadow of that node alone.
  auto second = addCaster(ShadowCaster::kShadowTypePCF, u"bystander");
  carrier->Shadower(nullptr);
  expectShadowOf(kBystander, *second);
  // The first caster doesn't update the traced ones, but the second does, and one is enough. Both
  // nodes carry a shadow id and cast; the ground has none.
  EXPECT_TRUE(castsTracedShadow(*block));
  EXPECT_TRUE(castsTracedShadow(*bystander));
  EXPECT_FALSE(castsTracedShadow(*ground));

  // Letting go of the light's reference and this one ends the second caster. Its id has to leave
  // the bystander, while the block keeps that of the first.
  light->removeShadowCaster(second);
  second = nullptr;
  EXPECT_EQ(bystander->drawn->ShadowIds().size(), 0);
  EXPECT_TRUE(block->drawn->HasShadowId(first->getShadowId()));
  // A caster that is managed already isn't wrapped once more, and adding it again causes no
  // drawing.
  EXPECT_EQ(manager->addShadowCaster(first).get(), first.get());
  EXPECT_FALSE(manager->synchronize());
}

TEST_F(Shadows, AreTracedOfTheSameCastersAsTheyAreDrawn) {
  const kr::Reference<Block> late{new Block(kBystander, u"late")};
  std::vector<Block*> nodes = {block.get(), bystander.get(), ground.get()};
  mirror();
  // Lists the nodes that cast in the ray tracer, in the order of the vector and with a space after
  // each name.
  const auto traced = [&] {
    manager->synchronize();
    std::string names;
    for (const Block* node : nodes)
      if (castsTracedShadow(*node)) names += std::string(node->getUniqueId().asUTF8()) + " ";
    return names;
  };
  // Without a caster all nodes cast.
  EXPECT_EQ(traced(), "block bystander ground ");
  const auto caster = addCaster(ShadowCaster::kShadowTypePCF);
  EXPECT_EQ(traced(), "block ");
  caster->resetCasterNodes();
  caster->addCasterNode(u"bystander");
  EXPECT_EQ(traced(), "bystander ");
  // Has the same box as the bystander but isn't named by the caster, so as a new node it must have
  // its flag taken away.
  late->mirror(*worlds, meter);
  nodes.push_back(late.get());
  EXPECT_EQ(traced(), "bystander ");
  // A disabled caster counts as none, so all nodes cast again, the late one included.
  caster->setIsEnabled(false);
  EXPECT_EQ(traced(), "block bystander ground late ");
  caster->setIsEnabled(true);
  EXPECT_EQ(traced(), "bystander ");
}

TEST_F(Shadows, AreDrawnOnlyWhenSomethingHasChanged) {
  const auto caster = addCaster(ShadowCaster::kShadowTypeCascaded);
  caster->addCasterNode(u"bystander");
  // True if the change asks for a map and, once that is drawn, nothing more is asked for. A caster
  // that stays dirty fails here just as one that misses the change.
  const auto drawsOnce = [&] {
    const bool first = manager->synchronize();
    manager->prepareShadows();
    return first && !manager->synchronize();
  };
  EXPECT_FALSE(manager->synchronize());  // no render node yet
  EXPECT_FALSE(caster->isValid());
  block->mirror(*worlds, meter);
  EXPECT_TRUE(drawsOnce());  // without waiting for the bystander
  bystander->mirror(*worlds, meter);
  EXPECT_TRUE(drawsOnce());
  EXPECT_TRUE(bystander->drawn->HasShadowId(caster->getShadowId()));

  // The matrix is changed in place and setSceneCamera() isn't called, so the cascades must notice
  // the move by themselves.
  camera->ViewMatrix()->Offset(5, 0, 0);
  EXPECT_TRUE(drawsOnce());
  const AutoPtr<AShadower> shadower(caster->getShadower());
  // A size below the range ends at the least one, 16. The shadower must stay the same object,
  // since the light instance holds on to it.
  caster->setShadowMapSize(-5);
  EXPECT_TRUE(drawsOnce());
  EXPECT_EQ(caster->getShadowMapTarget()->Width(), 16);
  EXPECT_EQ(caster->getShadower(), shadower);
}

TEST_F(Shadows, FallOnWhatComesBelowAReceiverLaterAndNoLongerOnWhatHasLeft) {
  mirror();
  const kr::Reference<krScene::Group> floor(new krScene::Group);
  floor->setUniqueId(u"floor");
  // The caster is going to name just the group, so the ground receives the shadow as a part of it.
  floor->insertChild(ground);
  const auto caster = addCaster(ShadowCaster::kShadowTypePCF);
  caster->resetReceiverNodes();
  caster->addReceiverNode(u"floor");
  const auto receives = [&](const Node& node) {
    manager->synchronize();
    floor->setAllDirty(false);  // as each frame does, or it tells no further change
    return node.getAppearance()->getShadowing(u"light") != nullptr;
  };
  EXPECT_TRUE(receives(*ground));
  floor->insertChild(bystander);
  EXPECT_TRUE(receives(*bystander));
  floor->removeChild(ground);
  // A node taken out of the group loses the shadow, though the group is still a receiver.
  EXPECT_FALSE(receives(*ground));
}

TEST_F(Shadows, FallOnPartsThatGoFromOneCasterOfALampToTheOther) {
  mirror();
  kr::Reference<krScene::Group> floors[2];
  kr::Reference<NativeShadowCaster> casters[2];
  // The left group has the ground and the first caster, the right one the bystander and the
  // second. Both casters belong to the same light, of which an appearance can have one shadowing.
  for (const int i : {0, 1}) {
    floors[i] = new krScene::Group;
    floors[i]->setUniqueId(i ? u"right" : u"left");
    floors[i]->insertChild(i ? bystander : ground);
    casters[i] = addCaster(ShadowCaster::kShadowTypePCF);
    casters[i]->resetReceiverNodes();
    casters[i]->addReceiverNode(floors[i]->getUniqueId());
  }
  const auto casterOn = [&](const Node& node) {
    for (int i = 0; i < 2; ++i) manager->synchronize();  // as a refresh does after changes
    for (const auto& floor : floors) floor->setAllDirty(false);
    const auto receiver = node.getAppearance()->getShadowing(u"light");
    return receiver ? receiver->getShadowCaster() : nullptr;
  };
  EXPECT_EQ(casterOn(*ground), casters[0].get());
  // Moves the ground to the right, back and to the right again, where it stays for what follows.
  for (const int to : {1, 0, 1}) {
    floors[1 - to]->removeChild(ground);
    floors[to]->insertChild(ground);
    EXPECT_EQ(casterOn(*ground), casters[to].get()) << to;
  }

  const kr::Reference<Block> late(new Block(kBystander, u"late"));
  // From here both casters claim the right group.
  casters[0]->addReceiverNode(u"right");
  casters[1]->rebind();  // the last to link a part has it, and what comes there later
  floors[1]->insertChild(late);
  EXPECT_EQ(casterOn(*ground), casters[1].get());
  EXPECT_EQ(casterOn(*late), casters[1].get());
  // When the second gives up its receivers, the first, which still names the group, must take over
  // all of its parts.
  casters[1]->resetReceiverNodes();
  EXPECT_EQ(casterOn(*ground), casters[0].get());
  EXPECT_EQ(casterOn(*late), casters[0].get());
}

TEST_F(Shadows, AreInvalidWhileNoMapCanBeMade) {
  mirror();
  const auto caster = addCaster(ShadowCaster::kShadowTypeELGS);  // with an ordinary light
  // The comma runs synchronize() first, so the answer is that of the updated caster.
  const auto isValid = [&] { return manager->synchronize(), caster->isValid(); };
  EXPECT_FALSE(isValid());
  caster->setShadowType(ShadowCaster::kShadowTypePCF);
  EXPECT_TRUE(isValid());
  // A lamp inside its caster leaves no room for a map. The same caster has to recover once the
  // lamp is moved out.
  aim(Light::kPointLight, {0, 0, 100});  // inside the block
  EXPECT_FALSE(isValid());
  aim(Light::kPointLight, {0, 0, 300});
  EXPECT_TRUE(isValid());
  caster->setIsEnabled(false);
  EXPECT_FALSE(isValid());
  EXPECT_FALSE(manager->synchronize());
}

// A viewer may draw no second frame.
TEST_F(Shadows, FollowTheSceneWithinOneRefresh) {
  test::bindRefresh(*context);
  Refresh& refresh = Refresh::instance();
  // The manager now follows the worlds of Refresh. Those of the fixture serve just for the ground
  // that the shadow is drawn on.
  manager->setWorldManager(&refresh.getWorldManager());
  refresh.setShadowManager(manager);
  const kr::Reference<krScene::Group> root(new krScene::Group), product(new krScene::Group);
  product->setUniqueId(u"product");
  root->insertChild(product);
  root->insertChild(light);
  refresh.setScene(root);
  // The caster names a group that is still empty. What comes into it later has to cast within the
  // same refresh.
  const auto caster = addCaster(ShadowCaster::kShadowTypePCF, u"product");

  product->insertChild(test::makeSquare(100, 50));
  refresh.update();
  ASSERT_TRUE(caster->isValid());
  const auto second = test::makeSquare(150, 80);
  product->insertChild(second);
  ground->mirror(*worlds, meter);
  refresh.update();
  // A single update has to suffice for the new square to carry the caster's id.
  EXPECT_TRUE(queryAs<RenderNode>(QVRBridge::of(*second)->getRenderNode())->HasShadowId(u"shadow"));
  // Moving the group and removing its first square fall in one refresh, so the map has to show
  // both.
  product->setMatrix(test::shift(-200));
  product->removeChild(product->getChild(0));
  refresh.update();
  // The remaining square lies at z = 80 and is shown here as 67 to 93. Those 26 units leave 2 when
  // the test shrinks the box by 12 on both sides.
  const Range3d shape{{-200, 0, 67}, {-50, 150, 93}};  // as thick as the edge's allowance
  expectShadowOf(shape, *caster);
  refresh.setScene(nullptr);
  refresh.update();
  // The light turns while there is no scene. The map must follow once the scene is back.
  light->setLightDirection(krLinear::Normal(-300, 100, 600));
  refresh.setScene(root);
  refresh.update();
  expectShadowOf(shape, *caster);

  // With no change in between, the scene must be clean and no map due, or a viewer would go on
  // drawing for ever.
  refresh.update();
  EXPECT_FALSE(root->isDirty());
  EXPECT_FALSE(manager->synchronize());

  const kr::Reference<krScene::LodGroup> levels = test::makeLevels(1);
  product->insertChild(levels);
  refresh.update();
  // The render node that takes over starts without the shadow id, so it has to be given it in the
  // same refresh.
  levels->insertChild(test::makeSquare(9));  // a render node of another kind takes over
  refresh.update();
  EXPECT_TRUE(queryAs<RenderNode>(QVRBridge::of(*levels)->getRenderNode())->HasShadowId(u"shadow"));
  product->removeChild(second);
  for (const auto& level : levels->getChildren()) {  // they grow
    auto& mesh = dynamic_cast<krScene::MeshGeometry&>(*level);
    mesh.setGeometryData(test::makeSquare(300, 50)->getGeometryData());
    mesh.requestRecompile();
  }
  refresh.update();
  // The levels now reach from -200 to 100 and from 0 to 300 at z = 50, again widened by 13 each
  // way. A map still fitted to the smaller ones would cut the shadow off.
  expectShadowOf({{-200, 0, 37}, {100, 300, 63}}, *caster);

  root->removeChild(product);  // but it lives on
  refresh.update();
  // With the product out of the scene the caster has nothing left to draw. Bringing it back must
  // make the caster valid again without naming it anew.
  EXPECT_FALSE(caster->isValid());
  EXPECT_FALSE(root->isDirty());  // its receivers have lost the shadow already
  root->insertChild(product);
  refresh.update();
  EXPECT_TRUE(caster->isValid());
  // There is one instance of Refresh for the whole program, so it is taken down here and the next
  // test doesn't find this scene in it.
  Refresh::destruct();
}

}  // namespace
}  // namespace krDrawBridge::drawing
