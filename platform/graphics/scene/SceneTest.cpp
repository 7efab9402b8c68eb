#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <set>

#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

TEST(Scene, DrawsChangedNodes) {
  const AutoPtr<AWorld> world(new LODConsolidatedWorld);
  StandardObjectManager manager(world);
  const AutoPtr<SimpleMesh> shape(box());
  std::vector<AutoPtr<EffectInstance>> colors;
  for (int i = 0; i < 10; ++i)
    colors.emplace_back(solid(0.1f * i, 0.5f + 0.05f * (i % 5), 1 - 0.1f * i));
  std::vector<AutoPtr<GeometryNode>> nodes;
  for (int i = 0; i < 1000; ++i) {
    const vec3<float> place{float(i % 10), float(i / 10 % 10), float(i / 100)};
    nodes.emplace_back(node(shape, colors[(i + i / 10 + i / 100) % 10],
                            place * 0.3f - vec3<float>{1.35f, 1.35f, 1.35f}, 0.2f));
    manager.AddNode(nodes.back());
  }
  // The top corner that is nearest to the eye moves out, its neighbour disappears.
  auto* moved = nodes[909]->NewChangePacket();
  static_cast<ChangePacket*>(moved)->NewMatrix(new SharedMatrix(ADevMatrix(
      mat4<float>{{0.3f, 0, 0, 0, 0, 0.3f, 0, 0, 0, 0, 0.3f, 0, 1.8f, -1.8f, 1.8f, 1}})));
  moved->Changes(kChangeMatrix);
  manager.ChangeNode(moved);
  manager.ChangeNode(new ChangePacket(nodes[908], kChangeHide));
  EXPECT_EQ(manager.ChangePacketCount(), 2);
  manager.SyncChanges();

  Canvas canvas(kFormatBGRA8, 4);
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ARenderCamera> view(camera({5, -4, 4}));
  view->Activate(*context);
  const AutoPtr<ScriptPipeRenderer> renderer(
      new ScriptPipeRenderer(u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,DrawAgent"));
  renderer->Render(*context, world);
  expectPicture(*canvas.color, "boxes");
}

// The colours come from textures, whose addresses are others each time.
TEST(Scene, ShowsTheSameOfTwoSurfacesInOnePlaceEachTime) {
  const AutoPtr<SimpleMesh> shape(square());
  std::vector<AutoPtr<ASimpleTexture>> textures;
  std::vector<Pixel> seen;
  for (int round = 0; round < 8; ++round) {
    for (int i = 0; i < 2; ++i)
      textures.emplace_back(new ASimpleTexture({.width = 1, .height = 1}));
    const AutoPtr<ARenderList> world(new ARenderList);
    for (int i = 0; i < 2; ++i) {
      ASimpleTexture* const texture = textures[2 * round + (i + round) % 2];
      texture->Name(Intern(i ? u"/blue.png" : u"/red.png"));
      const unsigned char color[] = {static_cast<unsigned char>(i ? 255 : 0), 0,
                                     static_cast<unsigned char>(i ? 0 : 255), 255};
      std::copy_n(color, 4, texture->Pixels(0));
      auto* const effect = dynamic_cast<SolidEffectInstance*>(
          AcquireEffect(device(), Intern(u"Stock_SolidT"))->NewInstance());
      effect->Texture(new TextureInstance(texture));
      world->AddNode(node(shape, effect));
    }
    Canvas canvas;
    const AutoPtr<ADrawContext> context(new ADrawContext(device()));
    const AutoPtr<ARenderCamera> view(camera({0.1f, 0, 5}));
    view->Activate(*context);
    const AutoPtr<ScriptPipeRenderer> renderer(
        new ScriptPipeRenderer(u"RealizeBoxAgent,SwapAgent,DrawAgent"));
    renderer->Render(*context, world);
    seen.push_back(pixelAt(*canvas.color, kWidth / 2, kHeight / 2));
  }
  EXPECT_EQ(std::ranges::count(seen, seen[0]), 8);
  EXPECT_EQ(seen[0].red + seen[0].blue, 255);
}

// Counts what reaches it.
class CountingAgent : public AAgent {
 public:
  IClone* Clone() override { return new CountingAgent; }
  EAgentControl Visit(ADrawContext&, TraversalState* state, IWorldIterator**) override {
    sSeen.push_back(state->RenderNode());
    return kNextAgent;
  }
  static inline std::vector<ARenderNode*> sSeen;
};

std::vector<ARenderNode*> seen(const char16_t* agents, IWorld* world) {
  ObjModel::Factory().AddObject(Intern(u"CountingAgent"), new CountingAgent);
  CountingAgent::sSeen.clear();
  APipeline pipeline;
  pipeline.Agents(ListOfAgents(KString(agents) + u",CountingAgent"));
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  pipeline.Run(*context, TraversalState::NewTraversalState(), world);
  std::erase(CountingAgent::sSeen, nullptr);  // cells
  return CountingAgent::sSeen;
}

// Merged nodes give the same picture, follow every change, and are left out when the scene is
// picked.
TEST(Scene, MergesWhatLooksTheSame) {
  AutoPtr<LODConsolidatedWorld> world(new LODConsolidatedWorld);
  const AutoPtr<ARenderList> plain(new ARenderList);
  const AutoPtr<SimpleMesh> shapes[] = {AutoPtr(box()), AutoPtr(ball(8))};
  const AutoPtr<EffectInstance> colors[] = {AutoPtr(matt(1, 0.5f, 0.3f)),
                                            AutoPtr(matt(0.4f, 0.7f, 1)),
                                            AutoPtr(solid(0.2f, 0.8f, 0.2f, 0.5f))};
  std::vector<AutoPtr<GeometryNode>> nodes;
  for (int i = 0; i < 60; ++i) {
    const vec3<float> place{i % 5 * 0.5f - 1, i / 5 % 4 * 0.5f - 0.8f, i / 20 * 0.5f - 0.5f};
    nodes.emplace_back(node(shapes[i % 2], colors[i % 3], place, i % 2 ? 0.2f : 0.35f));
    if (i % 7 == 0) {  // a mirrored one
      const float size = -0.3f;
      nodes.back()->WorldMatrix(
          new SharedMatrix(ADevMatrix(mat4<float>{
              {size, 0, 0, 0, 0, 0.3f, 0.1f, 0, 0, 0, 0.4f, 0, place.x, place.y, place.z, 1}})),
          true);
    }
    if (i == 1)  // pressed flat: nothing can lie in its space
      nodes.back()->WorldMatrix(
          new SharedMatrix(ADevMatrix(mat4<float>{{0.3f, 0.1f, 0, 0, 0, 0.3f, 0.1f, 0, 0.3f, 0.4f,
                                                   0.1f, 0, place.x, place.y, place.z, 1}})),
          true);
    world->AddNode(nodes.back());
    plain->AddNode(nodes.back());
  }
  const AutoPtr<GraphicScheme> scheme(new GraphicScheme);
  const AutoPtr<LightInstance> light(new LightInstance(kOwnLightKind));
  light->ShaderFragment(LightInstance::CreateStandardLightFragment(3));
  light->LightProperties()->Direction({0.6f, -0.5f, 0.7f});
  scheme->AddInstance(light);
  const auto draw = [&](IWorld* what, const char16_t* agents) {
    Canvas canvas;
    const AutoPtr<ADrawContext> context(new ADrawContext(device()));
    const AutoPtr<ARenderCamera> view(camera({3, -4, 3}));
    view->Activate(*context);
    context->GlobalGraphicScheme(scheme);
    const AutoPtr<ScriptPipeRenderer> renderer(new ScriptPipeRenderer(agents));
    renderer->Render(*context, what);
    return pixels(*canvas.color);
  };
  const auto expectSame = [&] {
    const std::vector<Pixel> merged =
        draw(world, u"DrawFilterAgent,RealizeBoxAgent,SwapAgent,DrawAgent");
    const std::vector<Pixel> single =
        draw(plain, u"ShadowCastingFilterAgent,RealizeBoxAgent,SwapAgent,DrawAgent");
    int different = 0;
    for (std::size_t i = 0; i < merged.size(); ++i)
      different +=
          std::abs(merged[i].red - single[i].red) + std::abs(merged[i].blue - single[i].blue) > 6;
    EXPECT_LT(different, 10);
  };
  expectSame();
  // Two colours, of which each has one vertex format, and the transparent ones by themselves.
  EXPECT_EQ(seen(u"DrawFilterAgent", world).size(), 2u + 20 + 1);
  EXPECT_EQ(seen(u"ConsolidationFilterAgent", world).size(), 60u);
  EXPECT_EQ(seen(u"RegionCullingAgent", world).size(), 60u);

  // What moves as one stays merged. What moves by itself is drawn so, however little it moves.
  StandardObjectManager manager(world);
  const mat4<float> turn{{0.8f, 0.6f, 0, 0, -0.6f, 0.8f, 0, 0, 0, 0, 1, 0, 0.1f, 0.2f, 0.3f, 1}};
  const mat4<float> nudge{{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 2e-7f, 1}};
  const struct {
    const char* name;
    mat4<float> motion;
    int count;
    std::size_t drawn;
  } moves[] = {{"all turn", turn, 60, 23}, {"a third is nudged", nudge, 20, 20 + 2 + 14}};
  for (const auto& move : moves) {
    for (int i = 0; i < move.count; ++i) {
      auto* packet = new ChangePacket(nodes[i], kChangeMatrix | kChangeConsolidation);
      packet->NewMatrix(
          new SharedMatrix(ADevMatrix(nodes[i]->WorldMatrix()->mMatrix.mMatrix * move.motion)));
      manager.ChangeNode(packet);
      nodes[i]->SetFlag(kNodeChanged);
    }
    manager.SyncChanges();
    expectSame();
    EXPECT_EQ(seen(u"DrawFilterAgent", world).size(), move.drawn) << move.name;
  }
  for (const auto& node : nodes) {
    node->ClearFlag(kNodeChanged);
    world->NodeChanged(node, kChangeConsolidation);
  }
  EXPECT_EQ(seen(u"DrawFilterAgent", world).size(), 23u);

  manager.ChangeNode(new ChangePacket(nodes[0], kChangeHide));
  auto* move = new ChangePacket(nodes[1], kChangeMatrix);
  move->NewMatrix(new SharedMatrix(ADevMatrix::Translation(0, 0, 1)));
  manager.ChangeNode(move);
  manager.SyncChanges();
  expectSame();
  manager.RemoveNode(nodes[3]);
  plain->RemoveNode(nodes[3]);
  EXPECT_FALSE(nodes[3]->Flags() & kNodeMerged);
  expectSame();
  manager.World(nullptr);
  world = nullptr;
  EXPECT_EQ(seen(u"DrawFilterAgent", plain).size(), 58u);  // all but the hidden one
}

// A node keeps its places in only two lists, which may let it go before the others do.
TEST(Scene, ListsKnowTheirNodesAlsoIfTheseAreInOthers) {
  std::vector<AutoPtr<ARenderNode>> nodes;
  for (int i = 0; i < 100; ++i) nodes.emplace_back(new GeometryNode);
  RenderNodeList lists[3];
  std::vector<ARenderNode*> expected[3];
  std::mt19937 random(1);
  for (int step = 0; step < 20000; ++step) {
    const int k = random() % 3;
    ARenderNode* const node = nodes[random() % nodes.size()];
    const bool isHere = std::ranges::count(expected[k], node);
    ASSERT_EQ(lists[k].Contains(node), isHere) << step;
    if (random() % 1000 == 0) {
      lists[k].Clear();
      expected[k].clear();
    } else if (random() % 2) {
      ASSERT_EQ(lists[k].Add(node), !isHere) << step;
      if (!isHere) expected[k].push_back(node);
    } else {
      ASSERT_EQ(lists[k].SoftRemove(node), isHere) << step;
      std::erase(expected[k], node);
    }
    std::vector<ARenderNode*> met;
    const RenderNodeList copy(lists[k]);
    for (int i = 0; i < copy.Size(); ++i) met.push_back(copy.At(i));
    ASSERT_EQ(met, expected[k]) << step;
    ASSERT_EQ(lists[k].Count(), int(met.size())) << step;
  }
}

TEST(Scene, TheLastChangeHoldsAlsoIfOthersWentToAnotherManager) {
  StandardObjectManager here(new LODConsolidatedWorld), there(new LODConsolidatedWorld);
  const AutoPtr<ARenderNode> node(new GeometryNode), other(new GeometryNode);
  here.ChangeNode(new ChangePacket(other, kChangeShow));
  for (const unsigned change : {kChangeHide, kChangeShow, kChangeHide}) {
    here.ChangeNode(new ChangePacket(node, change));
    there.ChangeNode(new ChangePacket(node, kChangeOther));
  }
  here.SyncChanges();
  EXPECT_TRUE(node->Flags() & kNodeHidden);
}

TEST(Scene, FiltersDropNodesOrWholeGroups) {
  device();
  const AutoPtr<GeometryNode> child(new GeometryNode);
  const AutoPtr<GroupNode> group(new GroupNode);
  group->World(new ARenderList);
  group->World()->Add(child);
  const AutoPtr<ARenderList> world(new ARenderList);
  world->AddNode(group);
  using Nodes = std::vector<ARenderNode*>;
  const Nodes both{group, child}, children{child}, none;
  const struct {
    unsigned flags;
    const char16_t* agents;
    const Nodes& reached;
  } cases[] = {
      {0, u"DrawFilterAgent", both},
      {kNodeHidden, u"DrawFilterAgent", none},
      {kNodeMerged, u"DrawFilterAgent", children},
      {kNodeConsolidated, u"DrawFilterAgent", both},
      {kNodeHidden, u"ConsolidationFilterAgent", none},
      {kNodeMerged, u"ConsolidationFilterAgent", both},
      {kNodeConsolidated, u"ConsolidationFilterAgent", children},
      {kNodeMerged, u"ShadowCastingFilterAgent", both},
      {kNodeHidden, u"ShadowCastingFilterAgent", none},
      {0, u"NoSuchAgent", both},
  };
  for (const auto& [flags, agents, reached] : cases) {
    group->Flags(flags);
    EXPECT_EQ(seen(agents, world), reached) << flags << ' ' << OS::wcstombs(agents);
  }
}

TEST(Scene, ChangedNodesLeaveTheStaticScene) {
  const AutoPtr<LODConsolidatedWorld> world(new LODConsolidatedWorld);
  const AutoPtr<SimpleMesh> shape(box());
  const AutoPtr<EffectInstance> look(solid(1, 1, 1));
  std::vector<AutoPtr<GeometryNode>> nodes;
  for (int i = 0; i < 100; ++i)
    world->AddNode(nodes.emplace_back(node(shape, look, {float(i), 0, 0})));
  auto& cells = static_cast<BSPCell&>(*world->StaticScene());
  EXPECT_EQ(cells.Count(), 100);
  StandardObjectManager manager(world);
  for (const float x : {200.0f, 300.0f}) {
    auto* packet = new ChangePacket(nodes[50], kChangeMatrix);
    packet->NewMatrix(new SharedMatrix(ADevMatrix::Translation(x, 0, 0)));
    manager.ChangeNode(packet);
  }
  EXPECT_EQ(manager.ChangePacketCount(), 1);
  nodes[50]->SetFlag(kNodeChanged);
  manager.SyncChanges();
  EXPECT_EQ(cells.Count(), 99);
  EXPECT_EQ(world->Count(), 100);
  EXPECT_EQ(world->WorldBox(0).mMax[0], 300.5);
  std::vector<ARenderNode*> reached = seen(u"ConsolidationFilterAgent", world);
  EXPECT_EQ(std::count(reached.begin(), reached.end(), nodes[50]), 1);
  EXPECT_EQ(reached.size(), 100u);
  EXPECT_TRUE(world->RemoveNode(nodes[50]));
  EXPECT_FALSE(world->RemoveNode(nodes[50]));
  EXPECT_EQ(world->Count(), 99);
}

int mostInACell(BSPCell* cell) {
  return !cell ? 0
               : std::max({cell->Items().Size(), mostInACell(cell->Child(0)),
                           mostInACell(cell->Child(1))});
}

// The centres of bars side by side agree on the longest axis; what is in one place can't be parted.
TEST(Scene, CellsStaySmallWhereTheirNodesCanBeParted) {
  const AutoPtr<EffectInstance> look(solid(1, 1, 1));
  const AutoPtr<SimpleMesh> shape(box());
  const struct {
    const char* name;
    float length;
    int inOnePlace, most;
  } cases[] = {{"bundle of bars", 1000, 0, 96}, {"pile among tiles", 1, 300, 400}};
  for (const auto& c : cases) {
    const AutoPtr<LODConsolidatedWorld> world(new LODConsolidatedWorld);
    std::vector<AutoPtr<GeometryNode>> nodes;
    for (int i = 0; i < 2000; ++i) {
      nodes.emplace_back(node(shape, look));
      const float y = std::max(0, i - c.inOnePlace) % 40, z = std::max(0, i - c.inOnePlace) / 40;
      nodes.back()->WorldMatrix(new SharedMatrix(ADevMatrix(mat4<float>{
                                    {c.length, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, y, z, 1}})),
                                true);
      world->AddNode(nodes.back());
    }
    EXPECT_LE(mostInACell(static_cast<BSPCell*>(world->StaticScene())), c.most) << c.name;
  }
}

// As in a stack of boards of two lengths that lies askew. No number lies between such centres.
TEST(Scene, NodesArePartedAlsoWhereTheirCentresDifferByOneBit) {
  for (const double x : {48.6, std::nextafter(48.6, 0)}) {
    const AutoPtr<LODConsolidatedWorld> world(new LODConsolidatedWorld);
    for (int i = 0; i < 100; ++i) {
      auto* const node = new GeometryNode;
      const vec3<double> center{i % 2 ? x : std::nextafter(x, 0), 0, 0};
      node->WorldBox(SBox3(center, center));
      world->AddNode(node);
    }
    EXPECT_LE(mostInACell(static_cast<BSPCell*>(world->StaticScene())), 50);
  }
}

// Along the boards such centres differ, too, but by nothing that would part the boards.
TEST(Scene, AStackOfLongBoardsIsPartedBetweenThem) {
  const AutoPtr<LODConsolidatedWorld> world(new LODConsolidatedWorld);
  for (int i = 0; i < 100; ++i) {
    auto* const node = new GeometryNode;
    node->WorldBox(SBox3({-200, 0, i * 1.0}, {i % 2 ? 200 : std::nextafter(200, 201), 1, i + 1.0}));
    world->AddNode(node);
  }
  BSPCell* const lower = static_cast<BSPCell*>(world->StaticScene())->Child(0);
  ASSERT_TRUE(lower);
  EXPECT_LE(lower->WorldBox().mMax[2], 60);
}

// Its bytes leave the memory once the device has them.
TEST(Scene, MergedGeometryCanStillBeRead) {
  const AutoPtr<LODConsolidatedWorld> world(new LODConsolidatedWorld);
  const AutoPtr<SimpleMesh> shape(box());
  const AutoPtr<EffectInstance> look(solid(1, 1, 1));
  for (int i = 0; i < 20; ++i) world->AddNode(node(shape, look, {float(i), 0, 0}));
  const auto drawn = seen(u"DrawFilterAgent", world);
  ASSERT_EQ(drawn.size(), 1u);
  auto& merged = static_cast<SimpleMesh&>(*static_cast<GeometryNode*>(drawn[0])->RenderGeometry());
  merged.VertexBuffer()->Upload(*device());
  const int triangles = shape->PrimitiveCount();
  ASSERT_EQ(merged.PrimitiveCount(), 20 * triangles);
  for (int i = 0; i < 20 * triangles; ++i) {
    unsigned now[3], before[3];
    ASSERT_TRUE(merged.Triangle(i, now) && shape->Triangle(i % triangles, before));
    for (int k = 0; k < 3; ++k) {
      EXPECT_EQ(merged.Position(now[k])[0], shape->Position(before[k])[0] + float(i / triangles));
      EXPECT_EQ(merged.Position(now[k])[1], shape->Position(before[k])[1]);
    }
  }
}

// What one scene leaves of its cells must not part the nodes of the next one, whoever keeps a cell.
TEST(Scene, ASmallSceneIsMergedAlsoAfterALargeOne) {
  const AutoPtr<LODConsolidatedWorld> world(new LODConsolidatedWorld);
  const AutoPtr<BSPCell> kept(static_cast<BSPCell*>(world->StaticScene()));
  const AutoPtr<SimpleMesh> shape(box());
  const AutoPtr<EffectInstance> look(solid(1, 1, 1));
  const auto show = [&](int side) {
    std::vector<AutoPtr<GeometryNode>> nodes;
    for (int i = 0; i < side * side; ++i) {
      const float x = float(i % side) / float(side), y = float(i / side) / float(side);
      world->AddNode(nodes.emplace_back(node(shape, look, {100 * x, 100 * y, 0})));
    }
    return nodes;
  };
  const auto large = show(60);
  EXPECT_LT(seen(u"DrawFilterAgent", world).size(), 100u);
  const auto small = show(9);
  for (const auto& node : large) world->RemoveNode(node);
  EXPECT_EQ(seen(u"DrawFilterAgent", world).size(), 1u);
  EXPECT_EQ(seen(u"ConsolidationFilterAgent", world).size(), small.size());
  for (const auto& node : small) EXPECT_TRUE(world->RemoveNode(node));
  EXPECT_EQ(world->Count(), 0);
}

// A world is reset by walking it and removing its nodes.
TEST(Scene, NodesMayChangeAndGoDuringAWalk) {
  device();
  for (const AutoPtr<AWorld>& world :
       {AutoPtr<AWorld>(new ARenderList), AutoPtr<AWorld>(new LODConsolidatedWorld)}) {
    for (int i = 0; i < 200; ++i) {
      auto* node = new GeometryNode;
      node->SetFlag(i % 2 ? kNodeChanged : kNodeNeverConsolidate);
      world->AddNode(node);
    }
    const auto walk = [&](auto visit) {
      int count = 0;
      IWorldIterator* const nodes = world->GetIterator();
      for (ISpatialNode* node = nodes->MoveNext(); node && count < 1000; node = nodes->MoveNext()) {
        count += !node->IsCell();
        visit(node);
      }
      nodes->Delete();
      return count;
    };
    EXPECT_EQ(walk([&](ISpatialNode* node) { world->NodeChanged(node, kChangeMatrix); }), 200);
    EXPECT_EQ(walk([&](ISpatialNode* node) { world->Remove(node); }), 200);
    EXPECT_EQ(world->Count(), 0);
  }
}

TEST(Scene, ACellMaySplitWhileItIsDrawn) {
  const AutoPtr<LODConsolidatedWorld> world(new LODConsolidatedWorld);
  const AutoPtr<SimpleMesh> shape(box());
  const auto add = [&](int begin, int end) {
    for (int i = begin; i < end; ++i)
      world->AddNode(node(shape, AutoPtr(solid(i / 300.0f, 1, 1)), {float(i), 0, 0}));
  };
  add(0, 50);
  IWorldIterator* const drawn = world->StaticScene()->GetIterator(kDrawnOnly);
  EXPECT_TRUE(drawn->MoveNext());
  add(50, 300);
  while (drawn->MoveNext()) {
  }
  drawn->Delete();
  EXPECT_EQ(seen(u"DrawFilterAgent", world).size(), 300u);
}

// Such as one for a reflection, which finds few nodes left. The cells are joined after both.
TEST(Scene, AWalkGoesOnAfterOneWithinIt) {
  const AutoPtr<SimpleMesh> shape(box());
  const AutoPtr<EffectInstance> look(solid(1, 1, 1));
  for (const std::size_t first : {1, 500}) {  // node with which the one within it begins
    const AutoPtr<LODConsolidatedWorld> world(new LODConsolidatedWorld);
    std::vector<AutoPtr<GeometryNode>> nodes;
    for (int i = 0; i < 2000; ++i)
      world->AddNode(nodes.emplace_back(node(shape, look, {float(i % 45), float(i / 45), 0})));
    std::set<ISpatialNode*> met;
    const std::function<void(IWorldIterator*)> walk = [&](IWorldIterator* all) {
      while (ISpatialNode* const node = all->MoveNext()) {
        if (node->IsCell())
          walk(node->GetIterator(kDrawingOrder));
        else if (met.insert(node).second && met.size() == first) {
          for (int i = 50; i < 2000; ++i) world->RemoveNode(nodes[i]);
          EXPECT_EQ(seen(u"ConsolidationFilterAgent", world).size(), 50u);
        }
      }
      all->Delete();
    };
    walk(world->GetIterator(kDrawingOrder));
    for (int i = 0; i < 50; ++i) EXPECT_TRUE(met.contains(nodes[i])) << i;
    seen(u"DrawFilterAgent", world);
    EXPECT_EQ(mostInACell(static_cast<BSPCell*>(world->StaticScene())), 50);
    for (int i = 0; i < 50; ++i) EXPECT_TRUE(world->RemoveNode(nodes[i])) << i;
    EXPECT_EQ(world->Count(), 0);
  }
}

}  // namespace
}  // namespace QVR::Graphics
