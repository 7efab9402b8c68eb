#include <gtest/gtest.h>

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

  // A frame about the label's box.
  const SBox3 box = label->WorldBox();
  ASSERT_FALSE(box.IsEmpty());
  const float left = float(box.mMin[0]), right = float(box.mMax[0]);
  const float low = float(box.mMin[1]), high = float(box.mMax[1]);
  const float corners[] = {left, low, 0, right, low, 0, right, high, 0, left, high, 0};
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
  disk->Model(Disk<double>{{-0.6, -0.6, 0}, {0, 0, 1}, 0.3});
  world->AddNode(disk);
  auto* circle = new Colored<CircleNode<double>>(green);
  circle->Model(Circle<double>({-0.2, -0.6, 0}, {-0.6, -0.2, 0}, {-1, -0.6, 0}));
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
  expectPicture(*canvas.color, "shapes");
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
