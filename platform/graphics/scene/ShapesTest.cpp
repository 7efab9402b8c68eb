#include <gtest/gtest.h>

#include <span>

#include "QVR/Text.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

// Points and circles take their colour from the class that derives from them.
template <class Node>
class Colored : public Node {
 public:
  explicit Colored(EffectInstance* effect) { this->mEffectInst = effect; }
};

// White lines between each two points.
GeometryNode* lineNode(std::span<const float> points, float width) {
  VertexBufferBuilder vertices(nullptr);
  vertices.VertexFormat(FormatCache().Acquire(kVertexPosition));
  vertices.SetVertices(int(points.size() / 3), points.data());
  auto* const node = new GeometryNode;
  node->RenderGeometry(
      new SimpleMesh(kLineList, vertices.ToVertexBuffer(0, 0, 0), nullptr, nullptr));
  const AutoPtr<StyleGraph> style(
      ObjModel::Factory().CreateAs<StyleGraph>(StyleGraphs::Symbolize()));
  style->Input(StyleParameters::LineStroke())->AsObject(new LineStroke(width, 0xFFFFFFFF));
  node->Style(style);
  return node;
}

TEST(Shapes, DrawTextLinesAndDisks) {
  Canvas canvas(kFormatBGRA8, 4);
  const AutoPtr<ARenderList> world(new ARenderList);

  const AutoPtr<Text::SimpleTextNode> label(new Text::SimpleTextNode);
  Text::TextStyle style;
  style.CharacterHeight(0.4f);
  style.Color({1, 1, 0.3f, 1});
  label->DefaultTextStyle(style);
  Text::BlockStyle centred;
  centred.Alignment(3);
  label->DefaultBlockStyle(centred);
  label->Envelop(1.8, 0);
  label->TextData(u"Glass & steel door");
  label->WorldMatrix(new SharedMatrix(ADevMatrix::Translation(-0.9f, 1, 0)), true);
  world->AddNode(label);

  // A frame about the label's box. Nothing lies in one plane, where rounding would choose.
  const SBox3 box = label->WorldBox();
  ASSERT_FALSE(box.IsEmpty());
  const float left = float(box.mMin[0]), right = float(box.mMax[0]);
  const float low = float(box.mMin[1]), high = float(box.mMax[1]);
  const float z = 0.1f;
  const float corners[] = {left, low, z, right, low, z, right, high, z, left, high, z};
  VertexBufferBuilder vertices(nullptr);
  vertices.VertexFormat(FormatCache().Acquire(kVertexPosition));
  vertices.SetVertices(4, corners);
  IndexBufferBuilder indices(8);
  for (const unsigned i : {0, 1, 1, 2, 2, 3, 3, 0}) indices.Add(i);
  const AutoPtr<GeometryNode> frame(new GeometryNode);
  frame->RenderGeometry(new SimpleMesh(kLineList, vertices.ToVertexBuffer(0, 0, 0),
                                       indices.ToIndexBuffer(true, 0, 0, 0), nullptr));
  const AutoPtr<StyleGraph> stroke(
      ObjModel::Factory().CreateAs<StyleGraph>(StyleGraphs::Symbolize()));
  ASSERT_TRUE(stroke);
  stroke->Input(StyleParameters::LineStroke())->AsObject(new LineStroke(3, 0xFFFF8000));
  frame->Style(stroke);
  world->AddNode(frame);

  const AutoPtr<EffectInstance> red(solid(0.9f, 0.1f, 0.1f)), green(solid(0.2f, 1, 0.4f));
  auto* disk = new Colored<DiskNode<double>>(red);
  disk->Model(Disk<double>{{-0.6, -0.6, 0.05}, {0, 0, 1}, 0.3});
  world->AddNode(disk);
  auto* circle = new Colored<CircleNode<double>>(green);
  circle->Model(Circle<double>({-0.2, -0.6, 0.05}, {-0.6, -0.2, 0.05}, {-1, -0.6, 0.05}));
  world->AddNode(circle);

  // A square that lies flat turns to the eye and is as many pixels large as it says.
  const AutoPtr<EffectInstance> blue(solid(0.3f, 0.5f, 1));
  const AutoPtr<GeometryNode> sign(node(square(), blue, {0.6f, -0.6f, 0}));
  const AutoPtr<Billboard> billboard(new Billboard);
  billboard->Mode(2);
  billboard->FixedScaleFactor(12);
  sign->AddRefCountedAttachment(Billboard::InterfaceID(), billboard.Get());
  sign->SetFlag(kNodeHasBillboard);
  world->AddNode(sign);

  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ARenderCamera> view(camera({0.8f, -1.5f, 4}, 35));
  view->Activate(*context);
  AutoPtr<ABlendState> blend(device()->BlendState());
  device()->BlendState(static_cast<ABlendState*>(
      device()->Caches()->RenderStates()->Acquire(Intern(u"BlendMultOver"))));
  const AutoPtr<ScriptPipeRenderer> renderer(
      new ScriptPipeRenderer(u"RealizeBoxAgent,FrustumAgent,SwapAgent,DrawAgent"));
  renderer->Render(*context, world);
  device()->BlendState(blend);
  expectPicture(*canvas.color, "shapes", 4);
}

// A ring and a star: all that is nearer than half the width is inked, and nothing beyond it.
TEST(Shapes, WideLinesBendWithoutNotches) {
  ASSERT_TRUE(device());
  constexpr float kHalfWidth = 7;
  using Place = vec2<float>;  // in pixels from the middle
  std::vector<std::pair<Place, Place>> lines;
  const auto addLoop = [&](int corners, int turns, Place middle) {
    const auto corner = [&](int i) {
      const float angle = 6.2831853f * (i % corners) * turns / corners;
      return middle + Place{std::cos(angle), std::sin(angle)} * 30.0f;
    };
    for (int i = 0; i < corners; ++i) lines.push_back({corner(i), corner(i + 1)});
  };
  addLoop(20, 1, {-38, 5});
  addLoop(5, 2, {38, -3});
  std::vector<float> points;
  for (const auto& [from, to] : lines)
    points.insert(points.end(), {from.x / 100, from.y / 100, 0, to.x / 100, to.y / 100, 0});

  const AutoPtr<ARenderList> world(new ARenderList);
  world->AddNode(lineNode(points, 2 * kHalfWidth));

  for (const int samples : {1, 4}) {
    SCOPED_TRACE(samples);
    Canvas canvas(kFormatBGRA8, samples);
    const AutoPtr<ADrawContext> context(new ADrawContext(device()));
    const AutoPtr<SharedMatrix> view(new SharedMatrix), projection(new SharedMatrix);
    projection->mMatrix.mMatrix.m[0] = 200.0f / kWidth;
    projection->mMatrix.mMatrix.m[5] = 200.0f / kHeight;
    context->ViewMatrix(view);
    context->ProjMatrix(projection);
    const AutoPtr<ScriptPipeRenderer> renderer(new ScriptPipeRenderer(u"SwapAgent,DrawAgent"));
    renderer->Render(*context, world);

    int missing = 0, beyond = 0;
    const std::vector<Pixel> picture = pixels(*canvas.color);
    for (int i = 0; i < kWidth * kHeight; ++i) {
      const Place p{i % kWidth + 0.5f - kWidth / 2, kHeight / 2 - i / kWidth - 0.5f};
      float nearest = 1e9f;
      for (const auto& [from, to] : lines) {
        const Place way = to - from, at = p - from;
        const float t = dot(at, way) / dot(way, way);
        const Place gap = at - way * std::clamp(t, 0.0f, 1.0f);
        nearest = std::min(nearest, std::sqrt(dot(gap, gap)));
      }
      missing += nearest < kHalfWidth - 0.8f && picture[i].green < 250;
      beyond += nearest > kHalfWidth + 0.8f && picture[i].green > 100;
    }
    EXPECT_EQ(missing, 0);
    EXPECT_EQ(beyond, 0);
  }
}

// Some drivers lose the half of a line that lies across the edge of a block of 64 pixels, and
// pieces that are shorter than a pixel.
TEST(Shapes, ThinLinesAreAsDarkEverywhere) {
  ASSERT_TRUE(device());
  const struct { int samples, pieces; } cases[] = {{1, 30}, {4, 1}, {4, 900}};
  for (const auto& [samples, pieces] : cases)
    for (const bool isUpright : {false, true})
      for (float place = 54; place < 67; place += 0.125f) {
        const float at = 2 * place / (isUpright ? kWidth : kHeight) - 1;
        std::vector<float> points;
        for (int i = 0; i < 2 * pieces; ++i) {
          const float along = 2.0f * ((i + 1) / 2) / pieces - 1;
          points.insert(points.end(), {isUpright ? at : along, isUpright ? along : at, 0});
        }
        const AutoPtr<ARenderList> world(new ARenderList);
        world->AddNode(lineNode(points, 1));
        const Canvas canvas(kFormatBGRA8, samples);
        const AutoPtr<ADrawContext> context(new ADrawContext(device()));
        AutoPtr<ScriptPipeRenderer>(new ScriptPipeRenderer(u"SwapAgent,DrawAgent"))
            ->Render(*context, world);
        float ink = 0;
        const std::vector<Pixel> picture = pixels(*canvas.color);
        for (const Pixel& p : picture)
          ink += float(p.green - picture[0].green) / (255 - picture[0].green);
        ASSERT_NEAR(ink / (isUpright ? kHeight : kWidth), 1, 0.01f)
            << samples << ' ' << pieces << ' ' << isUpright << ' ' << place;
      }
}

TEST(Shapes, TextShowsNoEscapes) {
  const auto width = [](const char16_t* text) {
    const AutoPtr<Text::SimpleTextNode> label(new Text::SimpleTextNode);
    label->TextData(text);
    return label->WorldBox().mMax[0];
  };
  EXPECT_EQ(width(u"\\{a\\}"), width(u"{a}"));
  EXPECT_GT(width(u"&amp;"), width(u"&"));
}

TEST(Shapes, TextBreaksAtTheWidth) {
  Text::SimpleTextNode label;
  label.AddRef();
  label.TextData(u"one two three");
  const auto lines = [&] {
    Text::TextMetrics* metrics = label.Metrics();
    const int count = metrics->LineCount();
    metrics->Release();
    return count;
  };
  EXPECT_EQ(lines(), 1);
  label.Envelop(5, 0);
  EXPECT_EQ(lines(), 2);
  label.Envelop(0.5, 0);
  EXPECT_EQ(lines(), 3);  // a word stays in one piece
  label.TextData(u"a\n\nb");
  EXPECT_EQ(lines(), 3);
  label.TextData(u"");
  EXPECT_FALSE(label.Metrics());
}

}  // namespace
}  // namespace QVR::Graphics
