/*
 * Checks the ray tracer by the colours it traces. A fixture builds a traced world and a manager
 * that passes its changes on to the tracer; the tests change nodes, lights or attributes, trace
 * into one 32 by 32 float target and read pixels back from it. Camera, lamp and sky are set up so
 * that a probe has a value known in advance: lit grey, black or blue. Fragments update the
 * mirrored world when they run, so added and removed nodes show without a sync, while change
 * packets are synced first. The toolkit has to run before a world is made and until the manager is
 * gone.
 */
#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "QVR/Brixtel.h"

namespace QVR::Brixtel {
namespace {

using BrixtelShaderInterface::AMaterial;
using BrixtelShaderInterface::AShader;
using Devices::EffectInstance;
using Devices::LightInstance;
using Devices::SimpleMesh;
using Graphics::ARenderNode;
using Objects::AutoPtr;
using Objects::Intern;

// Pixels along each edge. The camera sees 4 units, so one unit takes 8 pixels.
constexpr int kSize = 32;

class TestMaterial : public AMaterial {
 public:
  explicit TestMaterial(const char* shader) : m_shader(shader) { ++sAlive; }
  ~TestMaterial() override { --sAlive; }
  // Creates the shader only while there is no valid handle, so repeated updates keep the first
  // one.
  bool updateHandle() override {
    return hasValidHandle() || createNewBrixShader(m_shader, "zbqTestShaders");
  }
  // Runs on across all tests, so a test compares it with the count it started from instead of with
  // 0.
  inline static int sAlive = 0;

 private:
  const char* m_shader;
};

class TestSky : public BrixtelShaderInterface::AEnvironment {
 public:
  // Both colours are the same blue, so a ray that hits nothing returns kSky whatever its
  // direction.
  TestSky() {
    createNewBrixShader("Sky", "zbqTestShaders");
    zbq::Edit(getActiveShader())->setUniform3f("above", {0, 0, 1});
    zbq::Edit(getActiveShader())->setUniform3f("below", {0, 0, 1});
  }
};

// Has the members that ListOfWorlds asks for, so that wrapping it picks the specialization which
// joins the roots of several worlds. They are virtual because that wrapper overrides them. The
// list holds plain pointers: whoever adds a world keeps it alive.
class TestWorlds : public Graphics::ARenderList {
 public:
  using ARenderList::Add;
  using ARenderList::Remove;
  virtual void Add(Objects::IWorld* world) { worlds.push_back(world); }
  virtual void Remove(Objects::IWorld* world) { std::erase(worlds, world); }
  virtual void RemoveAll() { worlds.clear(); }
  int WorldCount() const { return static_cast<int>(worlds.size()); }
  std::vector<Objects::IWorld*> worlds;
};

// Made on the first call and then shared by the tests, with the toolkit initialized before it and
// shut down at process exit. SetUp stops a test when it is null.
Devices::AVirtualDevice* device() {
  static Devices::AVirtualDevice* const made = [] {
    Objects::Toolkit::Initialize();
    std::atexit([] { Objects::Toolkit::Shutdown(); });
    Devices::ACreationParameters parameters;
    parameters.mDeviceName = Intern(u"VirtualDeviceGL");
    return Devices::Sys::CreateVirtualDevice(parameters);
  }();
  return made;
}

// A square from -1 to 1 in the plane z = 0.
SimpleMesh* square() {
  Devices::VertexBufferBuilder vertices(device());
  vertices.VertexFormat(
      device()->Caches()->Formats()->Acquire(Objects::kVertexPosition | Objects::kVertexNormal));
  const float positions[] = {-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0};
  const float normals[] = {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1};
  vertices.SetVertices(4, positions, normals);
  Devices::IndexBufferBuilder indices(6);
  // Two triangles along the diagonal from corner 0 to corner 2, both counter-clockwise when seen
  // from +z, where the normals point.
  for (unsigned i : {0, 1, 2, 0, 2, 3}) indices.Add(i);
  return new SimpleMesh(Objects::kTriangleList, vertices.ToVertexBuffer(0, 0, 0),
                        indices.ToIndexBuffer(true, 0, 0, 0), nullptr);
}

Objects::SharedMatrix* moved(float x, float y, float z) {
  return new Objects::SharedMatrix(Objects::ADevMatrix::Translation(x, y, z));
}

// A world under the eyes of a camera above it that sees x and y from -2 to 2, lit by one lamp.
class BrixtelTest : public testing::Test {
 protected:
  using World = BrixtelWorldWrapper<Graphics::ARenderList>;
  using Manager = BrixtelObjectManagerDelegator<Graphics::StandardObjectManager>;

  void SetUp() override {
    ASSERT_TRUE(device());
    // Comes before the world: a BrixtelWorld made without the toolkit has an invalid root.
    BrixtelToolkit::Initialize();
    device()->BeginFrame();
    context = new Devices::ADrawContext(device());
    world = new World;
    manager = std::make_unique<Manager>(world);
    // Set before delegation starts, because the tracer needs the context for its nodes.
    manager->DrawContext(context);
    manager->Delegation(true);
    scheme = new Devices::GraphicScheme;
    lamp = new LightInstance(Devices::kDirectionalLightKind);
    lamp->LightProperties()->Kind(Devices::kDirectionalLightKind);
    lamp->LightProperties()->Direction({0, 0, 1});  // where the light comes from
    scheme->AddInstance(lamp);

    // Looks down: x to the right, y up, z into the scene.
    Objects::ADevMatrix view;
    // Depth becomes 10 - z: a square at z = 0 lies at depth 10 and one at z = 1 at depth 9, both
    // between the planes at 1 and 20.
    view.mMatrix.m[10] = -1;
    view.mMatrix.m[14] = 10;
    camera = new Devices::ARenderCamera(
        new Objects::SharedMatrix(view),
        new Objects::SharedMatrix(Objects::ADevMatrix::ComputeOrthoProjection(4, 4, 1, 20, false)));
    target = device()->Caches()->Targets()->AcquireTarget(kSize, kSize, Objects::kFormatRGBA32F,
                                                          Devices::EMultiSampleType(1), 0, 1, false,
                                                          0, false, false, false);
  }
  void TearDown() override {
    // Without a device SetUp ended at its first check, so nothing was built that needs undoing.
    if (!device()) return;
    // The manager contains the tracer's mirror of the world and has to end while the toolkit still
    // runs. The AutoPtr members live on until the fixture itself is destroyed, after Shutdown.
    manager.reset();
    target->EndUse();
    device()->EndFrame();
    BrixtelToolkit::Shutdown();
  }

  // A stock effect instance whose traced look is the named test shader. The palette ties the
  // material to the instance, so it is not deleted here. Tests often pass the result on as a
  // temporary, which leaves it to the node's render item to keep the instance.
  AutoPtr<EffectInstance> effect(const char* shader) {
    AutoPtr<EffectInstance> made(
        Devices::AcquireEffect(device(), Intern(u"Stock_Solid"))->NewInstance());
    auto* material = new TestMaterial(shader);
    material->update();
    Objects::Singleton<BrixtelPalette>::Instance()->Register(made, material);
    return made;
  }

  // A square around (x, y, z), one unit to each side: x = -1 covers -2 to 0. It is lit by the
  // fixture's scheme until a test sets another. The node is new, and the caller has to take hold
  // of it.
  Graphics::GeometryNode* node(EffectInstance* effect, float x = 0, float y = 0, float z = 0) {
    auto* made = new Graphics::GeometryNode;
    made->RenderGeometry(square());
    made->RenderItem()->EffectInst(effect);
    made->WorldMatrix(moved(x, y, z), false);
    made->LocalGraphicScheme(scheme);
    return made;
  }

  // Sets what both kinds of fragment need. Each call makes a new sky, which its counted wrapper
  // owns and deletes.
  void connect(ABrixtelFragment& fragment, Objects::IWorld* shown) {
    fragment.DrawContext(context);
    fragment.Input(Intern(u"world"))->AsWorld(shown);
    fragment.Input(Intern(u"camera"))->AsCamera(camera);
    fragment.Input(Intern(u"final"))->AsTarget(target);
    fragment.Input(fragment.PARAM_BACKGROUND())->AsObject(new ARefCountedEnvironment(new TestSky));
  }

  // The traced colour at a place of the world.
  vec4<float> seen(float x, float y, Objects::IWorld* shown = nullptr) {
    const AutoPtr<BrixtelSingleShotFragment> fragment(
        new BrixtelSingleShotFragment(BrixtelToolkit::Device()));
    connect(*fragment, shown ? shown : world);
    // One pass reaches level 2 * log2(2) = 2, which is past 1, so a single pass is enough. The
    // value counts only after ApplySettings.
    fragment->GetRenderSettings().TargetRenderLevel(1);
    fragment->GetRenderSettings().ApplySettings();
    fragment->Run();
    return pixel(x, y);
  }
  // Reads what was last written to the target. Row 0 is the top edge at y = 2, and a pixel takes
  // 16 bytes, four floats. (1.5, -1.5) gives column 28 and row 28. x has to stay below 2 and y
  // above -2, else the index becomes 32, one past the end.
  vec4<float> pixel(float x, float y) {
    int pitch = 0;
    const auto* data =
        static_cast<const unsigned char*>(target->Surface(0)->Lock(Devices::kLockRead, &pitch));
    vec4<float> color;
    std::memcpy(&color, data + pitch * int((2 - y) / 4 * kSize) + 16 * int((x + 2) / 4 * kSize),
                sizeof color);
    target->Surface(0)->Unlock();
    return color;
  }

  AutoPtr<Devices::ADrawContext> context;
  AutoPtr<World> world;
  std::unique_ptr<Manager> manager;
  AutoPtr<Devices::GraphicScheme> scheme;
  AutoPtr<LightInstance> lamp;
  AutoPtr<Devices::ARenderCamera> camera;
  AutoPtr<Devices::ATarget> target;
};

const vec4<float> kLit{0.5f, 0.5f, 0.5f, 1};  // a grey surface under the lamp
const vec4<float> kSky{0, 0, 1, 0};
// Alpha 1 tells an unlit surface from the sky, which has 0. The blue background is not expected to
// light surfaces, so a shadow is fully black.
const vec4<float> kDark{0, 0, 0, 1};

TEST_F(BrixtelTest, MirrorsAWorldAndItsChanges) {
  EXPECT_EQ(seen(0, 0), kSky);
  // The left square covers x from -2 to 0 and y from -1 to 1, the right one 0 to 2 in both. That
  // leaves (1.5, -1.5) free until the right one moves there.
  const AutoPtr<ARenderNode> left(node(effect("Matte"), -1, 0)), right(node(effect("Matte"), 1, 1));
  manager->AddNode(left);
  manager->AddNode(right);
  manager->SyncChanges();
  EXPECT_EQ(seen(-1.5f, 0.5f), kLit);
  EXPECT_EQ(seen(1.5f, 1.5f), kLit);
  EXPECT_EQ(seen(1.5f, -1.5f), kSky);

  auto* move = new Graphics::ChangePacket(right, Graphics::kChangeMatrix);
  move->NewMatrix(moved(1, -1, 0));
  manager->ChangeNode(move);
  manager->ChangeNode(new Graphics::ChangePacket(left, Graphics::kChangeHide));
  manager->SyncChanges();
  EXPECT_EQ(seen(1.5f, -1.5f), kLit);
  EXPECT_EQ(seen(-1.5f, 0.5f), kSky);

  manager->RemoveNode(right);
  EXPECT_EQ(seen(1.5f, -1.5f), kSky);
  manager->ChangeNode(new Graphics::ChangePacket(left, Graphics::kChangeShow));
  // The left node is visible again before delegation ends, so the two probes below differ by
  // delegation alone: turning it off drops the mirrored nodes, turning it on reads the world
  // again.
  manager->SyncChanges();
  manager->Delegation(false);
  EXPECT_EQ(seen(-1.5f, 0.5f), kSky);
  manager->Delegation(true);
  EXPECT_EQ(seen(-1.5f, 0.5f), kLit);
}

TEST_F(BrixtelTest, GroupsPlaceTheirChildren) {
  const AutoPtr<Graphics::GroupNode> group(new Graphics::GroupNode);
  group->World(new Graphics::ARenderList);
  group->WorldMatrix(moved(1, 0, 0), false);
  const AutoPtr<ARenderNode> child(node(effect("Matte"), 0, 1));
  // Without a scheme of its own the child can only be lit by the one its group gets below.
  child->LocalGraphicScheme(nullptr);
  group->LocalGraphicScheme(scheme);
  static_cast<Graphics::ARenderList*>(group->World())->AddNode(child);
  manager->AddNode(group);
  EXPECT_EQ(seen(1.5f, 1.5f), kLit);
  // The child lands at (1, 1) through its group. Without the group's shift it would cover x from
  // -1 to 1 and show up here.
  EXPECT_EQ(seen(-0.5f, 1.5f), kSky);
  // A change of the child reaches the picture, and adds no second one.
  auto* move = new Graphics::ChangePacket(child, Graphics::kChangeMatrix);
  move->NewMatrix(moved(0, -1, 0));
  manager->ChangeNode(move);
  manager->SyncChanges();
  EXPECT_EQ(seen(1.5f, -1.5f), kLit);
  EXPECT_EQ(seen(1.5f, 1.5f), kSky);
  manager->RemoveNode(group);
  EXPECT_EQ(seen(1.5f, -1.5f), kSky);
}

// A change of a child never makes it a node of the world itself, in whatever state its group is.
TEST_F(BrixtelTest, ChildrenStayInTheirGroup) {
  const AutoPtr<Objects::IWorld> worlds[] = {new Graphics::ARenderList,
                                             new Graphics::LODConsolidatedWorld};
  for (const auto& inner : worlds) {
    const AutoPtr<Graphics::GroupNode> group(new Graphics::GroupNode);
    group->World(inner);
    group->WorldMatrix(moved(1, 1, 0), false);
    const AutoPtr<ARenderNode> child(node(effect("Matte")));
    inner->Add(child);
    const auto change = [&](ARenderNode* node, unsigned changes) {
      manager->ChangeNode(new Graphics::ChangePacket(node, changes));
    };
    manager->AddNode(group);
    // The child is reported before the group was ever synced, and again below while the group is
    // hidden. An unknown node in a change packet is added to the mirror, so the tracer has to
    // recognize the child as part of its group both times.
    change(child, Graphics::kChangeOther);
    manager->SyncChanges();
    EXPECT_EQ(seen(1.5f, 1.5f), kLit);
    EXPECT_EQ(seen(-0.5f, -0.5f), kSky) << "where it would be without its group";
    change(group, Graphics::kChangeHide);
    manager->SyncChanges();
    change(child, Graphics::kChangeOther);
    manager->SyncChanges();
    EXPECT_EQ(seen(1.5f, 1.5f), kSky);
    EXPECT_EQ(seen(-0.5f, -0.5f), kSky);
    manager->RemoveNode(group);
  }
}

// After any changes the mirrored world looks as if it had been mirrored afresh.
TEST_F(BrixtelTest, RandomChanges) {
  // The fixed seed repeats the same changes in every run, so a failing round can be reproduced.
  std::mt19937 random(1);
  float height = 0;  // no two in one plane, where either might be seen
  // Positions are whole steps from -2 to 2, so squares overlap and partly leave the view. At most
  // 40 * 5 * 2 = 400 heights are given out, the last about 4. A child in a group adds two of them,
  // less than 8, which is still below the camera's near plane at z = 9.
  const auto place = [&] { return moved(random() % 5 - 2.f, random() % 5 - 2.f, height += 0.01f); };
  const AutoPtr<EffectInstance> effects[] = {effect("Matte"), effect("Veil")};
  std::vector<AutoPtr<ARenderNode>> nodes;
  const auto whole = [&] {
    seen(0, 0);
    std::vector<float> picture(4 * kSize * kSize);
    int pitch = 0;
    // Copies the target as one block, which takes its rows to follow each other without gaps: 32
    // rows of 512 bytes.
    std::memcpy(picture.data(), target->Surface(0)->Lock(Devices::kLockRead, &pitch),
                sizeof(float) * picture.size());
    target->Surface(0)->Unlock();
    return picture;
  };
  for (int round = 0; round < 40; ++round) {
    for (int i = 0; i < 5; ++i) {
      ARenderNode* some = nodes.empty() ? nullptr : nodes[random() % nodes.size()].Get();
      // With no nodes left there is nothing to change, so one is added.
      switch (some ? random() % 5 : 0) {
        case 0: {
          ARenderNode* made = node(effects[random() % 2]);
          made->WorldMatrix(place(), false);
          if (random() % 3 == 0) {  // in a group
            auto* group = new Graphics::GroupNode;
            group->World(new Graphics::ARenderList);
            static_cast<Graphics::ARenderList*>(group->World())->AddNode(made);
            group->WorldMatrix(place(), false);
            made = group;
          }
          nodes.emplace_back(made);
          manager->AddNode(made);
          break;
        }
        case 1:
          // The manager lets go first, while the list still holds the node and keeps the pointer
          // valid.
          manager->RemoveNode(some);
          std::erase_if(nodes, [&](const auto& n) { return n.Get() == some; });
          break;
        case 2:
        case 3:
          // This may hide a hidden node or show a visible one, which must leave the picture as it
          // is.
          manager->ChangeNode(new Graphics::ChangePacket(
              some, random() % 2 ? Graphics::kChangeHide : Graphics::kChangeShow));
          break;
        case 4: {
          auto* packet = new Graphics::ChangePacket(some, Graphics::kChangeMatrix);
          packet->NewMatrix(place());
          manager->ChangeNode(packet);
        }
      }
    }
    manager->SyncChanges();
    const auto picture = whole();
    // Off and on again rebuilds the mirror from the world, which gives the picture to compare
    // with. Exact equality is possible because a single-shot fragment makes the same picture each
    // time.
    manager->Delegation(false);
    manager->Delegation(true);
    ASSERT_EQ(whole(), picture) << "round " << round;
  }
}

TEST_F(BrixtelTest, LightsOfTheScheme) {
  const AutoPtr<ARenderNode> floor(node(effect("Matte")));
  manager->AddNode(floor);
  LightAttributes attributes;
  EXPECT_EQ(seen(0, 0), kLit);

  // Tag 2 turns the lamp off: the floor is still hit, but black. Passing null attributes below
  // ends that.
  attributes.Tag = 2;
  Attributes::SetLightAttributes(lamp, &attributes);
  EXPECT_EQ(seen(0, 0), kDark);

  // From below nothing arrives; another scheme for the whole world brings light back.
  Attributes::SetLightAttributes(lamp, nullptr);
  lamp->LightProperties()->Direction({0, 0, -1});
  EXPECT_EQ(seen(0, 0), kDark);
  const AutoPtr<Devices::GraphicScheme> other(new Devices::GraphicScheme);
  auto* sun = new LightInstance(Devices::kDirectionalLightKind);
  sun->LightProperties()->Kind(Devices::kDirectionalLightKind);
  sun->LightProperties()->Color({2, 2, 2});
  other->AddInstance(sun);
  const AutoPtr<BrixtelSingleShotFragment> fragment(
      new BrixtelSingleShotFragment(BrixtelToolkit::Device()));
  connect(*fragment, world);
  fragment->WorldScheme(world, other);
  fragment->Run();
  // The colour of 2 doubles the usual 0.5 to 1. The sun's direction is never set, so this also
  // relies on its default shining straight down.
  EXPECT_EQ(pixel(0, 0), (vec4<float>{1, 1, 1, 1}));
}

TEST_F(BrixtelTest, NodeAttributesDecideWhoSeesANode) {
  const AutoPtr<ARenderNode> floor(node(effect("Matte"))), roof(node(effect("Matte"), 0, 0, 1));
  lamp->LightProperties()->Direction({1, 0, 1});  // the roof's shadow falls to the left
  manager->AddNode(floor);
  manager->AddNode(roof);
  roof->WorldMatrix(moved(1.5f, 0, 1), false);  // before it was read
  // The roof now starts at x = 0.5, so the camera sees the floor at 0.25. From there the way to
  // the lamp rises one unit per unit of x and meets the roof's height at x = 1.25, inside the
  // roof.
  const vec4<float> shaded = seen(0.25f, 0);
  EXPECT_EQ(shaded, kDark);
  NodeAttributes attributes;
  attributes.TransmissionVisibility(false);
  attributes.OcclusionMaxDistance(5);
  Attributes::SetNodeAttributes(roof, manager.get(), attributes);
  manager->SyncChanges();
  // The roof no longer blocks the lamp, whose light arrives at 45 degrees: 0.5 / sqrt(2) is about
  // 0.354.
  EXPECT_NEAR(seen(0.25f, 0).x, 0.5f / std::numbers::sqrt2_v<float>, 1e-3f);
  NodeAttributes read;
  Attributes::GetNodeAttributes(roof, read);
  EXPECT_FALSE(read.TransmissionVisibility());
  EXPECT_TRUE(read.ReflectionVisibility());
  EXPECT_EQ(read.OcclusionMaxDistance(), 5);
}

TEST_F(BrixtelTest, SeveralWorldsAsOne) {
  const AutoPtr<ARenderNode> floor(node(effect("Matte")));
  manager->AddNode(floor);
  const AutoPtr<BrixtelWorldWrapper<TestWorlds>> worlds(new BrixtelWorldWrapper<TestWorlds>);
  EXPECT_EQ(seen(0, 0, worlds), kSky);
  const AutoPtr<Graphics::ARenderList> plain(new Graphics::ARenderList);
  worlds->Add(plain.Get());
  EXPECT_EQ(worlds->WorldCount(), 0) << "not a traced world";
  worlds->Add(world.Get());
  EXPECT_EQ(worlds->WorldCount(), 1);
  EXPECT_EQ(seen(0, 0, worlds), kLit);
  worlds->Remove(world.Get());
  EXPECT_EQ(seen(0, 0, worlds), kSky);
}

TEST_F(BrixtelTest, PaletteEndsItsMaterials) {
  auto* palette = Objects::Singleton<BrixtelPalette>::Instance();
  const int before = TestMaterial::sAlive;
  {
    const AutoPtr<EffectInstance> first = effect("Matte"), second = effect("Veil");
    EXPECT_EQ(TestMaterial::sAlive, before + 2);
    // The second instance's own material ends here. Both now share the first's, which has to last
    // until neither instance needs it.
    palette->Remap(first, second);
    EXPECT_EQ(TestMaterial::sAlive, before + 1);
    EXPECT_EQ(palette->MaterialInterface(first), palette->MaterialInterface(second));
  }
  EXPECT_EQ(TestMaterial::sAlive, before);
  EXPECT_EQ(palette->MaterialInterface(nullptr), nullptr);
}

TEST_F(BrixtelTest, LayersFromTheTop) {
  const AutoPtr<Devices::LayeredEffect> layered(new Devices::LayeredEffect(device()));
  const AutoPtr<EffectInstance> instance(layered->NewInstance());
  auto& layers = static_cast<Devices::LayeredEffectInstance&>(*instance);
  layers.AddLayer(effect("Matte"));
  layers.AddLayer(effect("Veil"));
  const AutoPtr<ARenderNode> floor(node(instance));
  manager->AddNode(floor);
  // The layer added last lies on top. Matte's 0.5 is halved to 0.25 in each colour channel, and
  // the veil adds 0.5 to red.
  EXPECT_EQ(seen(0, 0), (vec4<float>{0.75f, 0.25f, 0.25f, 1}));  // half red over the grey
}

TEST_F(BrixtelTest, ProgressiveRunsRefineUntilTheTarget) {
  const AutoPtr<ARenderNode> floor(node(effect("Matte")));
  manager->AddNode(floor);
  const AutoPtr<BrixtelProgressiveFragment> fragment(
      new BrixtelProgressiveFragment(BrixtelToolkit::Device()));
  connect(*fragment, world);
  RenderSettings& settings = fragment->GetRenderSettings();
  settings.TargetRenderLevel(4);  // three passes
  settings.ApplySettings();
  fragment->Input(Intern(u"brixtelSyncTimeout"))->AsFloat(1000);
  const auto isStatic = [&] { return fragment->Output(Intern(u"staticFrame"))->AsBool(); };

  fragment->Run();  // at once, if only coarse
  // One, two and three passes give the levels 2, 3.17 and 4, so the first run must stop short of
  // the target.
  EXPECT_LT(settings.CurrentRenderLevel(), 4);
  EXPECT_FALSE(isStatic());
  EXPECT_EQ(pixel(0, 0), kLit);
  BrixtelToolkit::Device()->Pause(fragment);
  fragment->Run();
  EXPECT_FALSE(isStatic());
  BrixtelToolkit::Device()->Resume(fragment);
  // The bound makes a picture that never finishes fail the checks below instead of looping
  // forever.
  for (int i = 0; i < 100 && !isStatic(); ++i) fragment->Run();
  EXPECT_EQ(settings.CurrentRenderLevel(), 4);
  EXPECT_TRUE(isStatic());
  EXPECT_EQ(fragment->Input(Intern(u"renderProgress"))->AsFloat(), 1);

  // Any change starts the picture anew, an update without news doesn't.
  BrixtelToolkit::Device()->Update();
  fragment->Run();
  EXPECT_TRUE(isStatic());
  lamp->LightProperties()->Color({2, 2, 2});
  fragment->Run();
  EXPECT_FALSE(isStatic());
  // The first run after the change already shows the new light: 2 * 0.5 = 1.
  EXPECT_EQ(pixel(0, 0).x, 1);
}

TEST_F(BrixtelTest, PartOfATarget) {
  const AutoPtr<BrixtelSingleShotFragment> fragment(
      new BrixtelSingleShotFragment(BrixtelToolkit::Device()));
  connect(*fragment, world);
  // White marks the pixels that the fragment must leave alone. The world is empty, so the pixels
  // it does trace turn to sky.
  const std::vector<float> white(4 * kSize * kSize, 1);
  target->Write(white.data(), 0, 0, kSize, kSize);
  // Covers columns 16 to 31 and rows 24 to 31, which is x from 0 to 2 and y from -2 to -1 for
  // pixel(). The probes lie inside it, above it and to its left.
  fragment->Input(Intern(u"viewport"))->AsFloat4({0.5f, 0, 0.5f, 0.25f});  // lower right
  fragment->Run();
  const vec4<float> kWhite{1, 1, 1, 1};
  EXPECT_EQ(pixel(1, -1.5f), kSky);
  EXPECT_EQ(pixel(1, -0.5f), kWhite);
  EXPECT_EQ(pixel(-1, -1.5f), kWhite);

  fragment->Input(Intern(u"camera"))->AsCamera(nullptr);
  fragment->Run();  // nothing to do, and no harm
}

// Runs without the fixture, so no toolkit is up. Every fixture test shuts its own down again, so
// the order of the tests does not matter.
TEST(BrixtelToolkit, WithoutInitialization) {
  EXPECT_EQ(BrixtelToolkit::Device(), nullptr);
  EXPECT_FALSE(BrixtelWorld().Root().valid());
}

}  // namespace
}  // namespace QVR::Brixtel
