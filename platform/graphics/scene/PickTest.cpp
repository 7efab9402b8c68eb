#include <gtest/gtest.h>

#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

class Picker {
 public:
  explicit Picker(AWorld* world) : stage(new SelectionStage(device())) {
    stage->Initialize(true);
    stage->Arguments().Get(Intern(u"World"))->AsWorld(world);
    stage->Arguments().Get(Intern(u"Selection Context"))->AsPointer(&context);
    stage->Arguments().Get(Intern(u"Intersection List"))->AsPointer(&hits);
    StringList agents;
    for (const char16_t* name : {u"DrawFilterAgent", u"RealizeBoxAgent", u"RegionCullingAgent",
                                 u"SwapAgent", u"SWPickAgent"})
      agents.Add(Intern(name));
    stage->Arguments().Get(Intern(u"List of Agent Strings"))->AsStringArray(agents);
  }

  const IIntersectionList& Pick(IRenderCamera* camera, ISelectionRegion2D& region) {
    hits.Clear();
    context.Perspective(camera->IsPerspective());
    region.WindowSize({kWidth, kHeight});
    stage->Arguments().Get(Intern(u"Camera"))->AsCamera(camera);
    stage->Arguments().Get(Intern(u"Selection Region"))->AsPointer(&region);
    EXPECT_TRUE(stage->Run(0, nullptr));
    return hits;
  }
  const IIntersectionList& PickPoint(IRenderCamera* camera, float x, float y, float tolerance = 0) {
    PointRegion region;
    region.Point({x, y});
    region.Tolerance(tolerance);
    return Pick(camera, region);
  }

  SelectionContext context;
  IIntersectionList hits;
  const AutoPtr<SelectionStage> stage;
};

ARenderCamera* parallelCamera() {
  ARenderCamera* made = camera({3, -2, 1.5f});
  made->ProjMatrix(new SharedMatrix(ADevMatrix::ComputeOrthoProjection(4, 3, 0.1f, 100, true)));
  return made;
}

// A strip that zigzags, with indices of 2 or 4 bytes.
SimpleMesh* strip(bool small) {
  const float positions[] = {-1, -1, 0, -1, 1, 0.5f, 0, -1, 0, 0, 1, -0.5f, 1, -1, 0.3f, 1, 1, 0};
  VertexBufferBuilder vertices(nullptr);
  vertices.VertexFormat(FormatCache().Acquire(kVertexPosition));
  vertices.SetVertices(6, positions);
  IndexBufferBuilder indices(6);
  for (unsigned i = 0; i < 6; ++i) indices.Add(i);
  return new SimpleMesh(kTriangleStrip, vertices.ToVertexBuffer(0, 1, 4),
                        indices.ToIndexBuffer(small, 0, 1, 4), nullptr);
}

// What is drawn is hit, to the pixel, and nothing else.
TEST(Pick, HitsWhatIsDrawn) {
  const AutoPtr<SimpleMesh> meshes[] = {AutoPtr(ball(24)), AutoPtr(strip(true)),
                                        AutoPtr(strip(false))};
  const AutoPtr<ARenderCamera> cameras[] = {AutoPtr(camera({3, -2, 1.5f})),
                                            AutoPtr(parallelCamera())};
  const mat4<float> mirrored{{-0.9f, 0, 0, 0, 0, 0.5f, 0.2f, 0, 0, 0, 1.2f, 0, 0.1f, 0.2f, 0, 1}};
  const AutoPtr<EffectInstance> white(solid(1, 1, 1));
  for (const auto& mesh : meshes)
    for (const auto& view : cameras)
      for (const bool isMirrored : {false, true}) {
        const AutoPtr<ARenderList> world(new ARenderList);
        const AutoPtr<GeometryNode> shown(node(mesh, white));
        if (isMirrored) shown->WorldMatrix(new SharedMatrix(ADevMatrix(mirrored)), true);
        world->AddNode(shown);
        Canvas canvas;
        const AutoPtr<ADrawContext> context(new ADrawContext(device()));
        view->Activate(*context);
        const AutoPtr<ScriptPipeRenderer> renderer(new ScriptPipeRenderer(u"SwapAgent,DrawAgent"));
        renderer->Render(*context, world);
        const std::vector<Pixel> drawn = pixels(*canvas.color);
        Picker picker(world);
        int wrong = 0, hit = 0;
        for (int y = 5; y < kHeight; y += 11)
          for (int x = 0; x < kWidth; ++x) {
            const auto& hits = picker.PickPoint(view, x + 0.5f, y + 0.5f);
            hit += hits.Count();
            wrong += (hits.Count() > 0) != (drawn[y * kWidth + x].red == 255);
          }
        EXPECT_LE(wrong, 2) << mesh->PrimitiveCount() << ' ' << isMirrored;  // edges are rounded
        EXPECT_GT(hit, 100);
      }
}

TEST(Pick, TellsWhatWasHit) {
  const AutoPtr<ARenderList> world(new ARenderList);
  const AutoPtr<EffectInstance> white(solid(1, 1, 1));
  const AutoPtr<GeometryNode> front(node(box(), white, {0, -2, 0})), back(node(box(), white));
  const AutoPtr<GeometryNode> hidden(node(box(), white, {0, 2, 0}));
  hidden->SetFlag(kNodeHidden);
  for (const auto& each : {front, back, hidden}) world->AddNode(each);
  const AutoPtr<ARenderCamera> view(camera({0, -10, 0}));
  Picker picker(world);

  const auto& hits = picker.PickPoint(view, kWidth / 2 + 1, kHeight / 2 - 2);
  ASSERT_EQ(hits.Count(), 2);  // what lies behind counts too
  EXPECT_EQ(hits.At(0).RenderNode, front);
  EXPECT_EQ(hits.At(1).RenderNode, back);
  EXPECT_EQ(hits.At(0).Flags, Intersection::kTriangleHit);
  EXPECT_NEAR(hits.At(0).Point.y, -2.5f, 1e-4f);
  EXPECT_NEAR(hits.At(1).Point.y, -0.5f, 1e-4f);
  unsigned corners[3];
  const auto& mesh = static_cast<const SimpleMesh&>(*front->RenderGeometry());
  ASSERT_TRUE(mesh.Triangle(hits.At(0).Primitive, corners));
  const float weights[] = {1 - hits.At(0).U - hits.At(0).V, hits.At(0).U, hits.At(0).V};
  const auto* vertices = static_cast<const float*>(mesh.VertexBuffer()->Lock(kLockRead));
  float x = 0;
  for (int k = 0; k < 3; ++k)
    x += weights[k] * vertices[corners[k] * mesh.VertexBuffer()->Stride() / 4];
  mesh.VertexBuffer()->Unlock();
  EXPECT_NEAR(x, hits.At(0).Point.x, 1e-4f);

  RectangleRegion corner;
  corner.Minimum({0, 0});
  corner.Maximum({kWidth / 2 - 5, kHeight / 2 - 5});
  EXPECT_EQ(picker.Pick(view, corner).Count(), 2);
  corner.Maximum({kWidth / 2 - 20, kHeight / 2 - 5});
  EXPECT_EQ(picker.Pick(view, corner).Count(), 0);
}

TEST(Pick, FollowsChangedIndices) {
  const AutoPtr<ARenderList> world(new ARenderList);
  const AutoPtr<SimpleMesh> mesh(strip(false));
  const AutoPtr<EffectInstance> white(solid(1, 1, 1));
  world->AddNode(node(mesh, white));
  Picker picker(world);
  const AutoPtr<ARenderCamera> view(camera({3, -2, 1.5f}));
  auto* indices = static_cast<unsigned*>(mesh->IndexBuffer()->Lock(kLockWrite));
  std::fill_n(indices, 6, 0);
  EXPECT_EQ(picker.PickPoint(view, kWidth / 2, kHeight / 2).Count(), 0);
  indices = static_cast<unsigned*>(mesh->IndexBuffer()->Lock(kLockWrite));
  for (unsigned i = 0; i < 6; ++i) indices[i] = i;
  EXPECT_EQ(picker.PickPoint(view, kWidth / 2, kHeight / 2).Count(), 1);
}

}  // namespace
}  // namespace QVR::Graphics
