#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <span>

#include "platform/graphics/scripts/ViewArea.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;
using Helper = Utilities::ScriptFragmentHelper;
using Pixels = std::vector<Pixel>;

AutoPtr<AFragment> make(const char16_t* name) {
  return AutoPtr<AFragment>(ObjModel::Factory().CreateAs<AFragment>(Intern(name)));
}

int numDifferent(const Pixels& a, const Pixels& b) {
  int count = 0;
  for (std::size_t i = 0; i < a.size(); ++i)
    count += std::max({std::abs(a[i].red - b[i].red), std::abs(a[i].green - b[i].green),
                       std::abs(a[i].blue - b[i].blue)}) > 3;
  return count;
}

struct Styles : testing::Test {
  Styles() {
    const AutoPtr<EffectInstance> white(matt(0.9f, 0.9f, 0.9f)), orange(matt(1, 0.6f, 0.2f));
    world->AddNode(node(square(), white, {0, 0, 0}, 1.5f));
    world->AddNode(node(box(), orange, {0.2f, 0, 0.5f}));
    world->AddNode(node(ball(), white, {-0.8f, -0.5f, 0.5f}, 0.5f));
    for (int i = 0; i < 3; ++i)
      static_cast<GeometryNode&>(*world->Nodes().At(i)).RenderItem()->ObjectID(i + 1);
    const AutoPtr<GraphicScheme> scheme(new GraphicScheme);
    const AutoPtr<LightInstance> light(new LightInstance(kOwnLightKind));
    light->ShaderFragment(LightInstance::CreateStandardLightFragment(3));
    light->LightProperties()->Direction({-0.5f, -0.6f, 0.8f});
    scheme->AddInstance(light);
    context->GlobalGraphicScheme(scheme);
  }

  static AutoPtr<ScriptFragment> Scene() {
    return AutoPtr<ScriptFragment>(script(u"scene",
                                          R"(SetRenderer ScriptPipeRenderer @drawAgents
AssignTarget target @final @finalDesc
SetTarget 0 target
Clear 1,1,1,1 1
If @viewport
	SetViewport @viewport
EndIf
SetCamera @camera
Render @world
SetParameter @output target
)",
                                          {}));
  }
  AutoPtr<FragmentGraph> Graph(const Utilities::GraphBuildState& state) {
    const AutoPtr<FragmentGraph> beauty(
        Helper::FragmentToFragmentGraph(Scene(), Intern(u"QVR_SFH_Beauty")));
    AutoPtr<FragmentGraph> graph(Helper::AppendNPRGraph(state, beauty));
    EXPECT_TRUE(beauty->Input(Intern(u"QVR_SFH_Beauty_final")));
    graph->Input(Intern(u"renderer"))->AsRenderer(surfaceRenderer(true));
    return graph;
  }

  AutoPtr<FragmentGraph> StrokeGraph() {
    const AutoPtr<AFragment> convert(make(u"ToStylizationDataTypeFragment"));
    const AutoPtr<AFragment> overshoot(make(u"OvershootFragment")),
        ribbon(make(u"SausageFragment"));
    FragmentGraph::Connect(convert->Output(StyleFragment::OutputCacheID()),
                           overshoot->Input(StyleFragment::InputCacheID()));
    FragmentGraph::Connect(overshoot->Output(StyleFragment::OutputCacheID()),
                           ribbon->Input(StyleFragment::InputCacheID()));
    const AutoPtr<FragmentGraph> strokes(new FragmentGraph);
    strokes->AddGraph(ribbon->Output(StyleFragment::OutputCacheID()), false);
    StyleFragment::BuildCacheDependency(strokes);
    strokes->Input(Intern(u"SausageFragment_lineWeight"))->AsFloat(2);
    strokes->Input(Intern(u"SausageFragment_strokeColor"))->AsFloat3({0.2f, 0.1f, 0.4f});
    strokes->Input(Intern(u"OvershootFragment_isScreenPoint"))->AsBool(false);
    strokes->Input(Intern(u"minVisibleLength"))->AsFloat(3);
    strokes->Input(Intern(u"fullVisibleLength"))->AsFloat(6);
    strokes->Input(Intern(u"extLength"))->AsFloat(4);

    return Graph({.mEdges = {.mStrokeGraph = strokes}});
  }

  // What a renderer does before it draws strokes.
  void FindLines(ARenderCamera* camera, ATarget* color, ATarget* depth = nullptr) {
    // The surfaces that hide lines are drawn by the fragment that the factory holds.
    const AutoPtr<AFragment> surfaces(make(u"VE_ItemBufferRender"));
    surfaces->Input(Intern(u"renderer"))->AsRenderer(surfaceRenderer(true));
    ObjModel::Factory().ReplaceObject(Intern(u"VE_ItemBufferRender"),
                                      dynamic_cast<IClone*>(surfaces->Clone()));
    const AutoPtr<ItemBufferStage> stage(new ItemBufferStage(device(), &interpreter));
    stage->Initialize(true);

    ListOfAgents agents(KString(u"RealizeBoxAgent,FrustumAgent,SwapAgent"));
    agents.At(2)->Inputs().Get(Intern(u"StyleGraph"))->AsFragment(make(u"GetEdgeGraph"));
    APipeline pipeline;
    pipeline.Agents(agents);
    camera->Prepare(*context, color, depth);
    pipeline.Run(*context, TraversalState::NewTraversalState(), world);
    stage->Arguments().Get(Intern(u"World"))->AsWorld(world);
    stage->Arguments().Get(Intern(u"Target"))->AsTarget(color);
    stage->Arguments().Get(Intern(u"DepthStencil"))->AsTarget(depth);
    stage->Arguments().Get(Intern(u"Camera"))->AsCamera(camera);
    stage->Arguments().Get(Intern(u"lineInputType"))->AsString(u"ExtractedLines");
    EXPECT_TRUE(stage->Run(0, nullptr));
  }

  // Copies a rectangle of what the graph draws into the picture, at a place.
  void Draw(FragmentGraph& graph, ARenderCamera* camera, ATarget& target,
            const vec4<float>& viewport, const PixelRect& from, vec2<int> to, Pixels& picture) {
    device()->Viewport(viewport);
    graph.Input(Intern(u"viewport"))->AsFloat4(viewport);
    if (graph.Input(Intern(u"overrideStyleGraph"))) FindLines(camera, &target);
    EXPECT_TRUE(interpreter.RenderFragment(&graph, camera, world, &target));
    const Pixels drawn = pixels(target);
    picture.resize(kWidth * kHeight);
    for (int y = 0; y < from.height; ++y)
      std::copy_n(&drawn[(from.y + y) * target.Width() + from.x], from.width,
                  &picture[(to.y + y) * kWidth + to.x]);
  }
  Pixels AtOnce(FragmentGraph& graph) {
    Pixels picture;
    Draw(graph, view, *Canvas().color, {0, 0, 1, 1}, {0, 0, kWidth, kHeight}, {}, picture);
    return picture;
  }
  Pixels InViewport(FragmentGraph& graph) {  // the upper right quarter
    const AutoPtr<ATarget> large(device()->Caches()->Targets()->AcquireTarget(
        2 * kWidth, 2 * kHeight, kFormatBGRA8, kMultiSampleNone, 0, 1, false, 0, false, false,
        false));
    Pixels picture;
    Draw(graph, view, *large, {0.5f, 0.5f, 0.5f, 0.5f}, {kWidth, 0, kWidth, kHeight}, {}, picture);
    large->EndUse();
    return picture;
  }
  Pixels InTiles(FragmentGraph& graph) {
    OutParameter* const output = graph.Output(Intern(u"TileMargin"));
    const int margin =
        output && graph.Interpret(interpreter, output) ? int(output->AsFloat2().x) : 0;
    const int side = 64 + 2 * margin;
    UniformTileIterator tiles(device());
    EXPECT_TRUE(tiles.Initialize(view, {kWidth, kHeight}, kFormatBGRA8, kMultiSampleNone, 0, margin,
                                 {side, side}));
    context->TileScale({float(side) / kWidth, float(side) / kHeight});
    Pixels picture;
    while (TileContext* tile = tiles.Next()) {
      int x0, y0, x1, y1;
      tile->Rect(x0, y0, x1, y1);
      context->TileOffset({float(x0 - margin) / kWidth, float(y0 - margin) / kHeight});
      Draw(graph, tile->Camera(), *tile->ColorTarget(), {0, 0, 1, 1},
           {margin, margin, x1 - x0, y1 - y0}, {x0, y0}, picture);
    }
    context->TileScale({1, 1});
    context->TileOffset({});
    return picture;
  }

  // Of the lines that were found on the world's first node.
  float LengthShown() {
    const CacheContainer* lines =
        static_cast<ARenderNode&>(*world->Nodes().At(0))
            .Attributes()
            ->GetCacheContainer(Intern(u"ItemBuffer"), AttributeLODList::UnstylizedID(), 15);
    if (!lines || !lines->Count()) return 0;
    const auto& mesh = static_cast<const SimpleMesh&>(*lines->At(0)->RenderGeometry());
    float length = 0;
    for (int i = 0; i < mesh.VertexBuffer()->VertexCount(); i += 2) {
      const float *a = mesh.Position(i), *b = mesh.Position(i + 1);
      length += std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
    }
    return length;
  }

  AutoPtr<ARenderList> world{new ARenderList};
  AutoPtr<ARenderCamera> view{camera({2, -4, 3})};
  AutoPtr<ADrawContext> context{new ADrawContext(device())};
  ScriptInterpreter interpreter{context};
};

TEST_F(Styles, EdgesToonAndPencil) {
  for (const char* name : {"style-edges", "style-toon", "style-pencil"}) {
    Utilities::GraphBuildState state;
    state.mEdges.mMLAA = true;
    state.mFill.mToon = name == std::string("style-toon");
    state.mImage.mPencil = name == std::string("style-pencil");
    const AutoPtr<FragmentGraph> graph = Graph(state);
    graph->Input(Intern(u"steps"))->AsFloat(4);
    graph->Input(Intern(u"primaryHue2"))->AsFloat(27);
    graph->Input(Intern(u"pencilColor_02"))->AsFloat3({0.98f, 0.52f, 0.16f});
    Canvas canvas(kFormatBGRA8, 4);
    ASSERT_TRUE(interpreter.RenderFragment(graph, view, world, canvas.color));
    expectPicture(*canvas.color, name);
  }
}

// The lines of the scene, found on the processor, as strokes.
TEST_F(Styles, Strokes) {
  Canvas canvas(kFormatBGRA8, 4);
  FindLines(view, canvas.color);
  ASSERT_TRUE(interpreter.RenderFragment(StrokeGraph(), view, world, canvas.color));
  expectPicture(*canvas.color, "style-strokes");
}

TEST_F(Styles, EffectsAreTheSameInTilesAndViewports) {
  const auto style = [&](bool toon, bool pencil) {
    Utilities::GraphBuildState state;
    state.mEdges.mMLAA = true;
    state.mFill.mToon = toon;
    state.mImage = {.mPencilBlur = 2, .mPencil = pencil, .mMode = toon};
    const AutoPtr<FragmentGraph> graph = Graph(state);
    graph->Input(Intern(u"edgeWidth"))->AsFloat(4);
    graph->Input(Intern(u"blurWidth"))->AsFloat(10);
    return graph;
  };
  const AutoPtr<AFragment> tone(Helper::AcquireFragment(Intern(u"VE_PhotographicToneMapping")));
  const AutoPtr<ScriptFragment> scene = Scene();
  FragmentGraph::Connect(scene->Output(0), tone->Input(Intern(u"input")));
  tone->Input(Intern(u"vignetting"))->AsFloat(3);
  const AutoPtr<FragmentGraph> vignette(Helper::FragmentToFragmentGraph(tone, Intern(u"tone")));
  const AutoPtr<FragmentGraph> occlusion(
      Helper::AppendSSAOGraph({.mVisualEffects = {.mSSAO = true}}, Scene()));
  occlusion->Input(Intern(u"renderer"))->AsRenderer(surfaceRenderer(false));
  occlusion->Input(Intern(u"SampleRadius"))->AsFloat(1.2f);  // wider than a tile

  const std::pair<const char*, AutoPtr<FragmentGraph>> cases[] = {
      {"edges", style(false, false)}, {"toon", style(true, false)}, {"pencil", style(false, true)},
      {"strokes", StrokeGraph()},     {"vignette", vignette},       {"occlusion", occlusion}};
  for (const auto& [name, graph] : cases) {
    const Pixels expected = AtOnce(*graph);
    // Rounding moves a few pixels of the scene itself.
    EXPECT_LT(numDifferent(InTiles(*graph), expected), 40) << name;
    EXPECT_LT(numDifferent(InViewport(*graph), expected), 40) << name;
  }
}

TEST_F(Styles, LinesHaveTheirWidthAndColour) {
  world = new ARenderList;
  world->AddNode(node(box(), AutoPtr<EffectInstance>(solid(1, 1, 1))));
  view = camera({0, -4, 0});
  const AutoPtr<FragmentGraph> graph = Graph({.mEdges = {.mMLAA = true}});
  for (const float width : {0, 1, 2, 5}) {
    for (const char16_t* name : {u"edgeWidth", u"silhouetteWidth"})
      graph->Input(Intern(name))->AsFloat(width);
    const Pixels picture = AtOnce(*graph);
    int ink = 0, darkest = 255;
    for (const Pixel& p : std::span(picture).subspan(kHeight / 2 * kWidth, kWidth)) {
      ink += 255 - p.red;
      darkest = std::min(darkest, p.red);
    }
    EXPECT_NEAR(ink / 255.0, 2 * width, 0.05);  // the row crosses two
    EXPECT_EQ(darkest, width > 0 ? 0 : 255);
  }
}

// Passes of anti-aliasing move the camera by parts of pixels; whole ones can be compared.
TEST_F(Styles, EdgesMoveWithTheCamera) {
  const AutoPtr<FragmentGraph> graph = Graph({.mEdges = {.mMLAA = true}});
  Pixels expected = AtOnce(*graph);
  std::rotate(expected.begin(), expected.end() - 3, expected.end());
  const AutoPtr<JitteredCamera> moved(new JitteredCamera);
  const vec2<float> right{3, 0};
  moved->SetJitterMode(3, 1, &right);
  moved->JitterIndex(0);
  moved->CopyView(view);
  view = moved.Get();
  EXPECT_LT(numDifferent(AtOnce(*graph), expected), 40);
}

TEST_F(Styles, EverySettingShows) {
  const auto number = [](float value) { return [=](InParameter& p) { p.AsFloat(value); }; };
  const auto grey = [](InParameter& p) {
    const AutoPtr<ASimpleTexture> texture(
        new ASimpleTexture({.width = 1, .height = 1, .format = kFormatRGBA8}));
    std::fill_n(texture->Pixels(0), 4, 140);
    p.AsTexture(new TextureInstance(texture));
  };
  const struct {
    const char16_t* name;
    std::function<void(InParameter&)> set;
    bool pencil = false;
  } cases[] = {{u"silhouetteWidth", number(5)},
               {u"SilhouetteDilateRadius", number(2)},
               {u"EdgeDilateRadius", number(2)},
               {u"haloWidth", number(15)},
               {u"normalWhiteLevel", number(20)},
               {u"useMLAA", number(0)},
               {u"invScreen",
                [](InParameter& p) {
                  p.AsFloat2({0.02f, 0.02f});
                }},
               {u"posterizeSteps", number(2)},
               {u"posterizeOffset", number(0.2f)},
               {u"gamma", number(2)},
               {u"posterizeTexture", grey},
               {u"noculltransparency", [](InParameter& p) { p.AsBool(false); }},
               {u"multiply", number(4), true},
               {u"ncolors", number(1), true},
               {u"complement", number(1), true},
               {u"ColorPencil_raster", grey, true}};
  world->AddNode(
      node(ball(), AutoPtr<EffectInstance>(solid(0.5f, 0.1f, 0.1f, 0.9f)), {1, -1, 0.4f}, 0.4f));
  for (const auto& c : cases) {
    const AutoPtr<FragmentGraph> graph =
        Graph({.mImage = {.mPencil = c.pencil, .mMode = !c.pencil}, .mEdges = {.mMLAA = true}});
    graph->Input(Intern(u"primaryHue2"))->AsFloat(180);
    graph->Input(Intern(u"complementHue1"))->AsFloat(180);
    graph->Input(Intern(u"pencilColor_02"))->AsFloat3({0, 1, 1});
    const Pixels before = AtOnce(*graph);
    ASSERT_TRUE(graph->Input(Intern(c.name))) << &c - cases;
    c.set(*graph->Input(Intern(c.name)));
    EXPECT_GT(numDifferent(AtOnce(*graph), before), 5) << &c - cases;
  }
}

// Blue has little luminance, and was black.
TEST_F(Styles, ACartoonKeepsEachHue) {
  for (const vec3<float>& hue : {vec3<float>{1, 0, 0}, {0, 0, 1}, {0.2f, 0.2f, 0.5f}}) {
    world = new ARenderList;
    world->AddNode(
        node(square(), AutoPtr<EffectInstance>(solid(hue.x, hue.y, hue.z)), {0, 0, 0}, 3));
    const Pixel middle =
        AtOnce(*Graph({.mFill = {.mToon = true}}))[kHeight / 2 * kWidth + kWidth / 2];
    EXPECT_NEAR(middle.red, 255 * hue.x, 30);
    EXPECT_NEAR(middle.blue, 255 * hue.z, 30);
  }
}

TEST_F(Styles, HiddenLinesStayHidden) {
  world = new ARenderList;
  world->AddNode(node(box(), AutoPtr<EffectInstance>(solid(1, 1, 1))));
  // Parallel, from -1000 to 1000.
  view->ProjMatrix(new SharedMatrix(
      ADevMatrix(mat4<float>{{0.75f, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0.0005f, 0, 0, 0, 0.5f, 1}})));
  Canvas canvas;
  FindLines(view, canvas.color, canvas.depth);
  EXPECT_NEAR(LengthShown(), 9, 0.3);

  device()->Clear(kClearDepth, {}, 0.25f, 0);  // a wall in front
  FindLines(view, canvas.color, canvas.depth);
  EXPECT_EQ(LengthShown(), 0);
}

// Two squares that share an edge; one has its upper faces first, the other its lower ones.
TEST_F(Styles, FacesThatLieOnEachOtherHaveNoLinesBetweenThem) {
  for (const bool isTurned : {false, true}) {  // the second face of each two
    std::vector<vec3<float>> corners, normals;
    for (const float side : {1.0f, -1.0f}) {
      const vec3<float> a{0, 0, 0}, b{side, 0, 0}, c{side, 1, 0}, d{0, 1, 0};
      corners.insert(corners.end(), {a, b, c, a, c, d});
      if (isTurned)
        corners.insert(corners.end(), {a, d, b, b, d, c});  // and cut along the other diagonal
      else
        corners.insert(corners.end(), {a, b, c, a, c, d});
    }
    for (std::size_t i = 0; i < corners.size(); i += 3)
      normals.insert(normals.end(), 3,
                     cross(corners[i + 1] - corners[i], corners[i + 2] - corners[i]));
    VertexBufferBuilder vertices(nullptr);
    vertices.VertexFormat(FormatCache().Acquire(kVertexPosition | kVertexNormal));
    vertices.SetVertices(int(corners.size()), &corners[0].x, &normals[0].x);
    world = new ARenderList;
    world->AddNode(
        node(new SimpleMesh(kTriangleList, vertices.ToVertexBuffer(0, 0, 0), nullptr, nullptr),
             AutoPtr<EffectInstance>(solid(1, 1, 1))));
    Canvas canvas;
    FindLines(view, canvas.color, canvas.depth);
    EXPECT_NEAR(LengthShown(), 6, 0.1) << isTurned;
  }
}

}  // namespace
}  // namespace QVR::Graphics
