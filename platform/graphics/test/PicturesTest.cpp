/*
 * Gives drawing tests a shared device, targets to draw on, simple scenes and a comparison with
 * stored pictures. A test makes a Canvas, which begins a frame on the device, draws nodes built
 * from a mesh and an effect, and passes the colour target to expectPicture or pixelAt while the
 * Canvas lives. Effects start as graphs of fragments that connect joins, and effect turns such a
 * graph into an instance. Errors show up as failures of the running test rather than as exceptions
 * or return values.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <numbers>
#include <sstream>

#include "krPicture/Picture.h"
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Test {

namespace {

// Prints severity and message, and drops the other details.
class PrintingHandler : public IErrorHandler {
  void LogError(KString* severity, KString*, KString* message, KString*, const char16_t*,
                int) override {
    std::fprintf(stderr, "%s%s\n", OS::wcstombs(severity->String()).c_str(),
                 OS::wcstombs(message->String()).c_str());
  }
};

// Climbs from the running executable towards the root, so tests find the pictures from whatever
// directory they are started in. For /work/out/test it tries /work/out, /work and then /.
std::filesystem::path storedPictures() {
  std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe");
  while (folder.has_relative_path()) {
    folder = folder.parent_path();
    if (const auto stored = folder / "platform/graphics/pictures"; std::filesystem::exists(stored))
      return stored;
  }
  // With no folder found, loading fails later and expectPicture reports a difference.
  return {};
}

}  // namespace

// The static's initializer runs once, on the first call. The expectation below runs on each call,
// so without a device every test that asks for one fails, not just the first.
AVirtualDevice* device() {
  static AVirtualDevice* const made = [] {
    static PrintingHandler sHandler;
    // A handler that is already installed stays.
    if (!ObjModel::ErrorHandler()) ObjModel::ErrorHandler(&sHandler);
    Toolkit::Initialize();
    std::atexit([] { Toolkit::Shutdown(); });
    ACreationParameters parameters;
    parameters.mDeviceName = Intern(u"VirtualDeviceGL");
    return Sys::CreateVirtualDevice(parameters);
  }();
  EXPECT_TRUE(made) << "no device with OpenGL 4.5";
  return made;
}

// The frame has to begin before the targets are bound and cleared. Colour and depth take the same
// sample count, as targets bound together must match.
Canvas::Canvas(EFormat format, int samples) {
  TargetCache& targets = *device()->Caches()->Targets();
  color = targets.AcquireTarget(kWidth, kHeight, format, EMultiSampleType(samples), 0, 1, false, 0,
                                false, false, false);
  depth = targets.AcquireTarget(kWidth, kHeight, kFormatDepthStencil, EMultiSampleType(samples), 0,
                                1, false, 0, false, false, false);
  ATarget* const targetList[] = {color};
  device()->BeginFrame();
  device()->SetTargets(1, targetList, depth);
  device()->Clear(kClearColor | kClearDepth, {0.2f, 0.2f, 0.25f, 1}, 1, 0);
}

// Undoes the constructor in reverse: the targets are unbound and the frame ended before they go
// back to the cache, which may hand them to someone else.
Canvas::~Canvas() {
  device()->SetTargets(0, nullptr, nullptr);
  device()->EndFrame();
  color->EndUse();
  depth->EndUse();
}

void PrintTo(const Pixel& pixel, std::ostream* out) {
  *out << pixel.red << ' ' << pixel.green << ' ' << pixel.blue << ' ' << pixel.alpha;
}

// Reads the pixels back to back, 16 bytes each for kFormatRGBA32F and 4 for other formats, so a
// format of another size needs a branch of its own.
std::vector<Pixel> pixels(ATarget& target) {
  int pitch = 0;
  const auto* data = static_cast<const unsigned char*>(target.Surface(0)->Lock(kLockRead, &pitch));
  std::vector<Pixel> all;
  for (int i = 0; i < target.Width() * target.Height(); ++i) {
    if (target.Format() == kFormatRGBA32F) {
      float value[4];
      // The bytes are copied out because the locked memory isn't an array of float objects.
      std::memcpy(value, data + 16 * std::size_t(i), 16);
      // Clamps first, then rounds to the nearest step: 0.5 becomes 128, and 1.7 becomes 255.
      const auto byte = [&](int k) { return int(std::clamp(value[k], 0.0f, 1.0f) * 255 + 0.5f); };
      all.push_back({byte(0), byte(1), byte(2), byte(3)});
      continue;
    }
    const unsigned char* p = data + 4 * std::size_t(i);
    // Formats other than kFormatRGBA8 are taken to have blue first.
    const bool redFirst = target.Format() == kFormatRGBA8;
    all.push_back({p[redFirst ? 0 : 2], p[1], p[redFirst ? 2 : 0], p[3]});
  }
  target.Surface(0)->Unlock();
  return all;
}

// Converts the whole target for one pixel, so a test that looks at many should call pixels once.
// The position must lie inside the target.
Pixel pixelAt(ATarget& target, int x, int y) { return pixels(target)[y * target.Width() + x]; }

namespace {
// One pixel for each square of `grain` pixels.
krPicture::Picture coarse(const krPicture::Picture& picture, int grain) {
  // The division drops columns and rows that don't fill a square: 160 pixels with a grain of 3
  // give 53.
  krPicture::Picture result{picture.width / grain, picture.height / grain, false, false, {}, {}};
  // Here i counts bytes, four to a pixel. With a width of 160 and a grain of 4, a result row has
  // 40 pixels, so i = 165 is channel 1 of pixel 41, whose square starts at x = 4, y = 4.
  for (int i = 0; i < 4 * result.width * result.height; ++i) {
    const int x = i / 4 % result.width * grain, y = i / 4 / result.width * grain;
    int sum = 0;
    // Goes through the square row by row, for one channel.
    for (int k = 0; k < grain * grain; ++k)
      sum += picture.bytes[4 * ((y + k / grain) * picture.width + x + k % grain) + i % 4];
    result.bytes.push_back(std::uint8_t(sum / (grain * grain)));
  }
  return result;
}
}  // namespace

// Compares red, green and blue. Alpha is replaced by 255 in the drawn picture, so it neither
// counts nor makes the saved file transparent.
void expectPicture(ATarget& target, const char* name, int grain) {
  krPicture::Picture drawn, stored;
  drawn.width = target.Width();
  drawn.height = target.Height();
  for (const Pixel& p : pixels(target))
    for (const int channel : {p.red, p.green, p.blue, 255})
      drawn.bytes.push_back(std::uint8_t(channel));
  const std::string file = std::string(name) + ".png";
  const auto copy = std::filesystem::temp_directory_path() / file;
  const bool isThere = krPicture::load((storedPictures() / file).u16string().c_str(), stored);
  double sum = 0;
  int off = 0;
  const bool fits = isThere && stored.bytes.size() == drawn.bytes.size();
  // If the stored picture is absent or of another size, the drawn one is compared with itself.
  // That keeps the loop within bounds, and fits still makes the test fail.
  const krPicture::Picture is = coarse(drawn, grain), was = coarse(fits ? stored : drawn, grain);
  for (std::size_t i = 0; i < is.bytes.size(); i += 4) {
    // The mean takes in each channel, but a pixel counts as off once, by its worst channel.
    int most = 0;
    for (int k = 0; k < 3; ++k) {
      const int difference = std::abs(is.bytes[i + k] - was.bytes[i + k]);
      sum += difference;
      most = std::max(most, difference);
    }
    off += most > 16;
  }
  const int count = is.width * is.height;
  // For 160 by 120 pixels with a grain of 1, count is 19200, so 95 pixels may be off and 96 fail.
  // With a grain of 4 there are 1200 squares, and 5 may be off.
  if (fits && sum / (3 * count) < 1 && off * 200 < count) return;
  // Saves the picture at full size, whatever the grain.
  krPicture::save(copy.u16string().c_str(), drawn);
  ADD_FAILURE() << copy << " differs from the stored picture: mean " << sum / (3 * count) << ", "
                << off << " pixels";
}

// The eye must not lie on the z axis, the origin included: the direction would be parallel to up,
// and the cross product zero.
ARenderCamera* camera(const vec3<float>& eye, float fovDegrees) {
  // The matrix for a right-handed world: x = direction x up.
  const vec3<float> z = normalize(-eye), x = normalize(cross(z, vec3<float>{0, 0, 1}));
  const vec3<float> y = cross(x, z);
  // Each group of four is what one world axis becomes in the view, and the last one moves the eye
  // to the origin. From an eye at (0, -5, 0), x is (1, 0, 0), y is (0, 0, 1), and the origin lands
  // at (0, 0, 5): what lies ahead has a positive z.
  const mat4<float> view{{x.x, y.x, z.x, 0, x.y, y.y, z.y, 0, x.z, y.z, z.z, 0, -dot(x, eye),
                          -dot(y, eye), -dot(z, eye), 1}};
  return new ARenderCamera(
      new SharedMatrix(ADevMatrix(view)),
      new SharedMatrix(ADevMatrix::ComputeFOVProjection(
          fovDegrees * std::numbers::pi_v<float> / 180, float(kWidth) / kHeight, 0.1f, 100, true)));
}

namespace {

// Takes three floats per position and normal and two per coordinate. The number of vertices comes
// from the positions, so the other lists must cover as many.
SimpleMesh* mesh(const std::vector<float>& positions, const std::vector<float>& normals,
                 const std::vector<float>& coordinates, const std::vector<unsigned>& indices) {
  VertexBufferBuilder vertices(nullptr);
  vertices.VertexFormat(
      FormatCache().Acquire(kVertexPosition | kVertexNormal | kVertexCoordinates));
  vertices.SetVertices(int(positions.size() / 3), positions.data(), normals.data(), nullptr,
                       coordinates.data());
  IndexBufferBuilder builder(int(indices.size()));
  for (const unsigned index : indices) builder.Add(index);
  return new SimpleMesh(kTriangleList, vertices.ToVertexBuffer(0, 1, 4),
                        builder.ToIndexBuffer(true, 0, 1, 4), nullptr);
}

}  // namespace

// Lays a grid over the ball, with rows from pole to pole. The first and last columns share their
// places but have u = 0 and u = 1, so that a texture doesn't run backwards across the seam. With
// 32 segments this makes 33 * 17 = 561 vertices. Fewer than 2 segments leave no rows to divide by.
SimpleMesh* ball(int segments) {
  std::vector<float> positions, coordinates;
  std::vector<unsigned> indices;
  const int rows = segments / 2;
  for (int j = 0; j <= rows; ++j)
    for (int i = 0; i <= segments; ++i) {
      const float u = float(i) / segments, v = float(j) / rows;
      const float round = 2 * std::numbers::pi_v<float> * u, down = std::numbers::pi_v<float> * v;
      positions.insert(positions.end(), {std::cos(round) * std::sin(down),
                                         std::sin(round) * std::sin(down), std::cos(down)});
      coordinates.insert(coordinates.end(), {u, v});
      // The last row and column have vertices, but no cell starts there.
      if (i == segments || j == rows) continue;
      // b lies one row below a: with 32 segments, j = 1 and i = 2 give a = 35 and b = 68. Both
      // triangles run counterclockwise seen from outside.
      const unsigned a = j * (segments + 1) + i, b = a + segments + 1;
      indices.insert(indices.end(), {a, b, b + 1, a, b + 1, a + 1});
    }
  // At radius 1 around the origin a position is its own normal.
  return mesh(positions, positions, coordinates, indices);
}

// Corners aren't shared between sides, as each side needs its own normal and coordinates: 24
// vertices instead of 8.
SimpleMesh* box() {
  std::vector<float> positions, normals, coordinates;
  std::vector<unsigned> indices;
  for (int side = 0; side < 6; ++side) {
    const int axis = side / 2;
    const float sign = side % 2 ? 1 : -1;
    vec3<float> n, u, v;
    n[axis] = sign;
    // Turning u with the sign keeps u x v equal to n, so the corners run counterclockwise from
    // outside on opposite sides too. Side 0 has n = (-1, 0, 0), u = (0, -1, 0) and v = (0, 0, 1),
    // and its first corner is (-0.5, 0.5, -0.5).
    u[(axis + 1) % 3] = sign;
    v[(axis + 2) % 3] = 1;
    const unsigned first = unsigned(positions.size() / 3);
    for (const auto& [s, t] :
         {std::pair(-0.5f, -0.5f), {0.5f, -0.5f}, {0.5f, 0.5f}, {-0.5f, 0.5f}}) {
      const vec3<float> p = n * 0.5f + u * s + v * t;
      positions.insert(positions.end(), {p.x, p.y, p.z});
      normals.insert(normals.end(), {n.x, n.y, n.z});
      coordinates.insert(coordinates.end(), {s + 0.5f, 0.5f - t});
    }
    indices.insert(indices.end(), {first, first + 1, first + 2, first, first + 2, first + 3});
  }
  return mesh(positions, normals, coordinates, indices);
}

// Counterclockwise seen from above. The second coordinate runs down, so (-1, 1) has (0, 0).
SimpleMesh* square() {
  return mesh({-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0}, {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1},
              {0, 1, 1, 1, 1, 0, 0, 0}, {0, 1, 2, 0, 2, 3});
}

AutoPtr<AFragment> fragment(const char16_t* name, const char* text) {
  return AutoPtr<AFragment>(FragmentBuilder(name, text).Fragment());
}

void connect(AFragment* from, const char16_t* output, AFragment* to, const char16_t* input) {
  OutParameter* source = output ? from->Output(Intern(output)) : from->Output(0);
  // A wrong name fails the test but returns from this function alone: the caller goes on with the
  // two unconnected.
  ASSERT_TRUE(source && to->Input(Intern(input)));
  FragmentGraph::Connect(source, to->Input(Intern(input)));
}

// A selector with inputs `prefix`0 to count - 1.
AutoPtr<AFragment> selector(const char16_t* name, const char16_t* prefix, int count,
                            AParameter::EType type) {
  AutoPtr<AFragment> made(new ShadeFragment);
  made->Name(Intern(name));
  made->FragmentType(kSelectorFragment);
  // A struct type needs the name of the struct as well, on inputs and output alike.
  const auto typed = [&](AFragmentParameter* parameter) {
    if (type == AParameter::kStruct) parameter->StructName("irradiance");
  };
  for (int i = 0; i < count; ++i) {
    const KString number(Intern(std::to_string(i).c_str()));
    auto* input = new InParameter(made, Intern((KString(prefix) + number).String()), type, 0);
    typed(input);
    made->AddInput(input);
  }
  // Comes after the `count` choices, so their positions match their numbers.
  made->AddInput(new InParameter(made, Intern(u"selectionIndex"), AParameter::kInt, 0));
  auto* output = new OutParameter(made, Intern(u"selected"), type, 0);
  typed(output);
  made->AddOutput(output);
  return made;
}

AutoPtr<AFragment> accumulator(const char16_t* selector, AParameter::EType type) {
  AutoPtr<AFragment> made(new ShadeFragment);
  made->Name(Intern(u"accumulator"));
  made->FragmentType(kAccumulatorFragment);
  auto* value = new InParameter(made, Intern(u"value"), type, 0);
  made->AddInput(value);
  // Finds the selector by name rather than by a connection, so this string must equal the name
  // given to the selector.
  auto* name = new InParameter(made, Intern(u"selector"), AParameter::kString, 0);
  name->AsString(selector);
  made->AddInput(name);
  // The output is an alias of the value, and so not a parameter with a type of its own.
  made->AddOutput(new AliasParameter(made, value));
  return made;
}

AutoPtr<ScriptFragment> script(const char16_t* name, const char* text,
                               std::initializer_list<ScriptInput> inputs) {
  AutoPtr<ScriptFragment> made(new ScriptFragment);
  made->Name(Intern(name));
  made->AddStdPipelineParameters();
  for (const auto& [input, type, count] : inputs)
    made->AddInput(new InParameter(made, Intern(input), type, count));
  made->AddOutput(new OutParameter(made, Intern(u"output"), AParameter::kTarget, 0));
  std::istringstream lines(text);
  // Splits each line at white space into a command and up to six arguments. Missing ones are null,
  // further ones are dropped, and blank lines add nothing. "SetTarget 0 @shadowMapTarget" gives
  // three words and four nulls.
  for (std::string line; std::getline(lines, line);) {
    std::istringstream stream(line);
    std::u16string words[7];
    const char16_t* given[7] = {};
    int count = 0;
    for (std::string word; count < 7 && stream >> word; ++count) {
      // Widens byte by byte, which suits ASCII text.
      words[count].assign(word.begin(), word.end());
      given[count] = words[count].c_str();
    }
    if (count)
      made->AddCommand(given[0], given[1], given[2], given[3], given[4], given[5], given[6]);
  }
  return made;
}

// The selector's struct is split into fields, diffuse weighs one light by its angle to the normal,
// and the accumulator sums this over the lights. Its name must be that of the selector, "lights".
AutoPtr<AFragment> diffuseLight() {
  device();  // registers the library
  const AutoPtr<AFragment> lights = selector(u"lights", u"light", 33, AParameter::kStruct);
  const AutoPtr<AFragment> fields(ObjModel::Factory().CreateAs<AFragment>(Intern(u"irradiance")));
  const AutoPtr<AFragment> diffuse =
      fragment(u"diffuse", R"(float3 diffuse(float3 I, float3 L, float3 Nw) {
  return I * saturate(dot(Nw, L));
})");
  const AutoPtr<AFragment> sum = accumulator(u"lights", AParameter::kFloat3);
  connect(lights, nullptr, fields, u"irradiance");
  connect(fields, u"diffuseI", diffuse, u"I");
  connect(fields, u"L", diffuse, u"L");
  connect(diffuse, nullptr, sum, u"value");
  const AutoPtr<FragmentGraph> graph(new FragmentGraph);  // holds on to all of them
  graph->AddGraph(sum->Output(0), false);
  return AutoPtr<AFragment>(graph.Get());
}

EffectInstance* matt(float red, float green, float blue) {
  const AutoPtr<AFragment> light = diffuseLight();
  const AutoPtr<AFragment> surface =
      fragment(u"surface", "float3 surface(float3 light, float3 tint) { return light * tint; }");
  // An input with no connection keeps this value.
  surface->Input(Intern(u"tint"))->AsFloat3({red, green, blue});
  connect(light, nullptr, surface, u"light");
  return effect(surface);
}

namespace {

// Builds one effect that writes several targets at once, and draws the world with it in place of
// the world's own effects.
class SurfaceRenderer : public ARenderer {
 public:
  explicit SurfaceRenderer(bool withObjects) {
    // The zero as fourth component keeps the view's translation out of the normal. Scaling takes
    // -1 to 0, 0 to 0.5 and 1 to 1.
    const AutoPtr<AFragment> normal(
        FragmentBuilder(u"normal", R"(float4 normal(float3 Nw, float4x4 view) {
  return float4(0.5 + 0.5 * mul(view, float4(Nw, 0.0)).xyz, 0.0);
})")
            .Semantic("view")
            .Fragment());
    // The depth differs in kind: with objects it is the z of PosC, otherwise the distance along
    // the view's z axis.
    const AutoPtr<AFragment> depth(
        withObjects ? fragment(u"depth", "float4 depth(float4 PosC) { return PosC.zzzz; }")
                    : AutoPtr<AFragment>(
                          FragmentBuilder(u"depth", R"(float4 depth(float3 Pw, float4x4 view) {
  return mul(view, float4(Pw, 1.0)).zzzz;
})")
                              .Semantic("view")
                              .Fragment()));
    const AutoPtr<AFragment> object =
        fragment(u"object", "float4 object(float4 objectID) { return objectID; }");
    const AutoPtr<AFragment> all(
        ObjModel::Factory().CreateAs<AFragment>(Intern(withObjects ? u"multiOut3" : u"multiOut2")));
    // The object takes the first output, which moves the normal and the depth on by one.
    if (withObjects) connect(object, nullptr, all, u"value0");
    connect(normal, nullptr, all, withObjects ? u"value1" : u"value0");
    connect(depth, nullptr, all, withObjects ? u"value2" : u"value1");
    mEffect = effect(all);
  }
  void Render(ADrawContext& context, IWorld* world) override {
    context.OverrideEffectInstance(mEffect);
    mRenderer->Render(context, world);
    // The override would otherwise stay on the context and reach whatever is drawn with it next.
    context.OverrideEffectInstance(nullptr);
  }

 private:
  AutoPtr<EffectInstance> mEffect;
  AutoPtr<ScriptPipeRenderer> mRenderer{new ScriptPipeRenderer(u"SwapAgent,DrawAgent")};
};

}  // namespace

ARenderer* surfaceRenderer(bool withObjects) { return new SurfaceRenderer(withObjects); }

EffectInstance* effect(AFragment* fragment) {
  const AutoPtr<AFragmentEffect> made(new AFragmentEffect(device()));
  // A failure is recorded, but an instance is still requested.
  EXPECT_TRUE(made->Initialize(fragment, nullptr, nullptr, nullptr, nullptr));
  return made->NewInstance();
}

EffectInstance* solid(float red, float green, float blue, float opacity) {
  // The cast is unchecked, so the effect's name and the type must change together.
  auto* instance = static_cast<SolidEffectInstance*>(
      AcquireEffect(device(), Intern(u"Stock_Solid"))->NewInstance());
  instance->Color(red, green, blue);
  instance->Opacity(opacity);
  return instance;
}

// Scales before it moves: with size 2 and place (1, 0, 0), the point (0.5, 0, 0) goes to (2, 0,
// 0).
GeometryNode* node(SimpleMesh* mesh, EffectInstance* effect, const vec3<float>& place, float size) {
  auto* made = new GeometryNode;
  made->RenderGeometry(mesh);
  made->RenderItem()->EffectInst(effect);
  made->WorldMatrix(
      new SharedMatrix(ADevMatrix(mat4<float>{
          {size, 0, 0, 0, 0, size, 0, 0, 0, 0, size, 0, place.x, place.y, place.z, 1}})),
      true);
  return made;
}

}  // namespace QVR::Test
