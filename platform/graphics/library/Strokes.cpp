#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/library/Library.h"
#include "platform/graphics/scripts/NativePass.h"

namespace QVR::Graphics {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;

UString* extractedLines() {
  static UString* const id = Intern(u"ExtractedLines");
  return id;
}

// Lines of a node in the world, two points each, as one of its cached items.
void putLines(ARenderNode& node, UString* data, const std::vector<vec3<float>>& points) {
  node.Attributes()->InvalidateInputData(data, nullptr, 15);
  if (points.empty()) return;
  static const AutoPtr<AVertexFormat> format(FormatCache().Acquire(kVertexPosition));
  VertexBufferBuilder vertices(nullptr);
  vertices.VertexFormat(format);
  vertices.SetVertices(int(points.size()), &points[0].x);
  auto* item = new RenderItem;
  item->RenderGeometry(
      new SimpleMesh(kLineList, vertices.ToVertexBuffer(0, 0, 0), nullptr, nullptr));
  node.Attributes()->AddCache(data, AttributeLODList::UnstylizedID(), item, 15, 0);
}

std::vector<vec3<float>> linesOf(ARenderNode& node, UString* data) {
  std::vector<vec3<float>> points;
  const CacheContainer* items = node.Attributes() ? node.Attributes()->GetCacheContainer(
                                                        data, AttributeLODList::UnstylizedID(), 15)
                                                  : nullptr;
  for (int i = 0; items && i < items->Count(); ++i) {
    const auto& mesh = static_cast<const SimpleMesh&>(*items->At(i)->RenderGeometry());
    for (int k = 0; k < mesh.VertexBuffer()->VertexCount(); ++k) {
      const float* p = mesh.Position(unsigned(k));
      points.push_back({p[0], p[1], p[2]});
    }
  }
  return points;
}

template <class Visit>
void forEachNode(IWorldIterator* nodes, const Visit& visit) {
  if (!nodes) return;
  while (ISpatialNode* node = nodes->MoveNext()) {
    if (IWorldIterator* children = node->GetIterator(kStoredOrder))
      forEachNode(children, visit);
    else if (auto* shown = dynamic_cast<ARenderNode*>(node))
      visit(*shown);
  }
  nodes->Delete();
}

// The edges of a mesh with the faces beside them. Vertices in one place count as one.
struct Edges {
  struct Edge {
    vec3<float> from, to;
    vec3<float> normals[2];
    vec3<float> onFace[2];
    int faces = 0;
  };
  std::vector<Edge> edges;
  unsigned version = 0;  // of the vertices

  explicit Edges(SimpleMesh& mesh) : version(mesh.VertexBuffer()->Version()) {
    const SBox3 box = mesh.ModelBox();
    double size = 0;
    for (int i = 0; i < 3; ++i) size = std::max(size, box.mMax[i] - box.mMin[i]);
    const auto round = [&](float c) { return std::llround(c / (1e-5 * std::max(size, 1e-30))); };
    std::map<std::tuple<long long, long long, long long>, int> places;
    std::map<std::pair<int, int>, std::size_t> known;
    for (int i = 0; i < mesh.PrimitiveCount(); ++i) {
      unsigned corners[3];
      if (!mesh.Triangle(i, corners)) continue;
      vec3<float> points[3];
      int ids[3];
      for (int k = 0; k < 3; ++k) {
        const float* p = mesh.Position(corners[k]);
        points[k] = {p[0], p[1], p[2]};
        ids[k] =
            places.emplace(std::tuple(round(p[0]), round(p[1]), round(p[2])), int(places.size()))
                .first->second;
      }
      const vec3<float> normal = cross(points[1] - points[0], points[2] - points[0]);
      if (!(dot(normal, normal) > 0)) continue;
      for (int k = 0; k < 3; ++k) {
        const int next = (k + 1) % 3;
        const auto [place, isNew] = known.emplace(std::minmax(ids[k], ids[next]), edges.size());
        if (isNew) edges.push_back({points[k], points[next], {}, {}, 0});
        Edge& edge = edges[place->second];
        if (edge.faces < 2) {
          edge.normals[edge.faces] = normalize(normal);
          edge.onFace[edge.faces] = points[k];
        }
        ++edge.faces;
      }
    }
  }
};

// Finds the lines by which one would draw a node: where it turns away from the eye, where faces
// meet at an angle, and where they end.
class EdgeGraph : public StyleGraph {
 public:
  EdgeGraph() {
    Name(Intern(u"GetEdgeGraph"));
    const auto add = [&](const char16_t* name, AParameter::EType type) -> InParameter& {
      AddInput(new InParameter(this, Intern(name), type, 0));
      return *Input(Intern(name));
    };
    for (const char16_t* flag : {u"GetEdgeFragment_getContours", u"GetEdgeFragment_getFeatureEdges",
                                 u"GetEdgeFragment_includeHangingEdges"})
      add(flag, AParameter::kBool).AsBool(true);
    add(u"GetEdgeFragment_onlyCareOpaque", AParameter::kBool);
    add(u"GetEdgeFragment_creaseAngle", AParameter::kFloat).AsFloat(44);
    add(u"GetEdgeFragment_shadingNormalAngle", AParameter::kFloat).AsFloat(44);
    add(u"GetEdgeFragment_contourDepthBias", AParameter::kFloat).AsFloat(0.01f);
    add(u"outputDataType", AParameter::kString).AsString(extractedLines()->String());
  }
  EdgeGraph(const EdgeGraph& other) : StyleGraph(other) {}  // without the edges that it knows
  IClone* Clone() override { return new EdgeGraph(*this); }

  void Derive(ADrawContext& context, TraversalState& state) override {
    ARenderNode& node = *state.RenderNode();
    if (!node.Attributes() || !context.Camera()) return;
    const auto value = [&](const char16_t* name) -> AParameter& { return *Input(Intern(name)); };
    const bool contours = value(u"GetEdgeFragment_getContours").AsBool();
    const bool creases = value(u"GetEdgeFragment_getFeatureEdges").AsBool();
    const bool ends = value(u"GetEdgeFragment_includeHangingEdges").AsBool();
    const bool onlyOpaque = value(u"GetEdgeFragment_onlyCareOpaque").AsBool();
    const float flat = std::cos(value(u"GetEdgeFragment_creaseAngle").AsFloat() * kPi / 180);
    const mat4<float> world =
        state.WorldMatrix() ? state.WorldMatrix()->mMatrix.mMatrix : mat4<float>();
    // The eye, or for a parallel view the way to it, as the mesh sees it.
    const IRenderCamera& camera = *context.Camera();
    const SharedMatrix& place = *camera.WorldMatrix();
    const bool perspective = camera.IsPerspective();
    const vec4<float> eye =
        (perspective ? vec4<float>{place.M41(), place.M42(), place.M43(), 1}
                     : vec4<float>{-place.M31(), -place.M32(), -place.M33(), 0}) *
        inverse(world);
    const auto isTowardsEye = [&](const Edges::Edge& edge, int face) {
      const vec3<float> way{eye.x, eye.y, eye.z};
      return dot(edge.normals[face], perspective ? way - edge.onFace[face] : way) > 0;
    };
    std::vector<vec3<float>> lines;
    for (int i = 0; i < state.ItemCount(); ++i) {
      auto* mesh = dynamic_cast<SimpleMesh*>(state.Item(i)->RenderGeometry());
      const EffectInstance* effect = state.Item(i)->EffectInst();
      if (!mesh || !mesh->VertexBuffer() || mesh->PrimitiveType() == kLineList) continue;
      if (onlyOpaque && effect && effect->IsTransparent(context, nullptr)) continue;
      for (const Edges::Edge& edge : EdgesOf(*mesh).edges) {
        const bool isDrawn = edge.faces == 1
                                 ? ends
                                 : edge.faces > 2 ||
                                       (creases && dot(edge.normals[0], edge.normals[1]) < flat) ||
                                       (contours && isTowardsEye(edge, 0) != isTowardsEye(edge, 1));
        if (!isDrawn) continue;
        lines.push_back(transformPoint(edge.from, world));
        lines.push_back(transformPoint(edge.to, world));
      }
    }
    const KString* data = value(u"outputDataType").AsString();
    putLines(node, data ? Intern(data->String()) : extractedLines(), lines);
  }

 private:
  struct Known {
    AutoPtr<SimpleMesh> mesh;
    Edges edges;
  };
  const Edges& EdgesOf(SimpleMesh& mesh) {
    // Only this still holds the meshes that are gone.
    if (mKnown.size() > 2 * mSize + 64) {
      std::erase_if(mKnown, [](const auto& entry) { return entry.second.mesh->RefCount() == 1; });
      mSize = mKnown.size();
    }
    auto known = mKnown.find(&mesh);
    if (known != mKnown.end() && known->second.edges.version != mesh.VertexBuffer()->Version()) {
      mKnown.erase(known);
      known = mKnown.end();
    }
    if (known == mKnown.end()) known = mKnown.emplace(&mesh, Known{&mesh, Edges(mesh)}).first;
    return known->second.edges;
  }
  std::map<SimpleMesh*, Known> mKnown;
  std::size_t mSize = 0;
};

// A step from lines to strokes; the steps' inputs say how the strokes look.
AFragment* styleStep(const char16_t* name,
                     std::initializer_list<std::pair<const char16_t*, AParameter::EType>> inputs,
                     std::initializer_list<const char16_t*> own) {
  auto* step = new StyleFragment;
  step->Name(Intern(name));
  for (const auto& [input, type] : inputs)
    step->AddInput(new InParameter(step, Intern(input), type, 0));
  for (const char16_t* input : own) step->Input(Intern(input))->IsNotSharableParam(true);
  return step;
}

// Joins lines that go on from one to the next, so that a stroke runs on.
using Polyline = std::vector<vec2<float>>;
std::vector<Polyline> join(const std::vector<vec2<float>>& ends) {
  const auto key = [](const vec2<float>& p) {
    return std::pair(std::lround(p.x * 4), std::lround(p.y * 4));
  };
  std::multimap<std::pair<long, long>, int> at;  // ends by their place: 2 x line + side
  for (int i = 0; i < int(ends.size()); ++i) at.emplace(key(ends[i]), i);
  std::vector<bool> used(ends.size() / 2);
  std::vector<Polyline> all;
  for (std::size_t first = 0; first < used.size(); ++first) {
    if (used[first]) continue;
    used[first] = true;
    Polyline line{ends[2 * first], ends[2 * first + 1]};
    for (const bool backwards : {false, true}) {
      if (backwards) std::reverse(line.begin(), line.end());
      for (bool goesOn = true; goesOn;) {
        goesOn = false;
        const vec2<float> end = line.back(), way = end - line[line.size() - 2];
        float best = 0.7f * std::sqrt(dot(way, way));  // at most 45 degrees
        int next = -1;
        const auto [begin, finish] = at.equal_range(key(end));
        for (auto candidate = begin; candidate != finish; ++candidate) {
          if (used[candidate->second / 2]) continue;
          const vec2<float> step = ends[candidate->second ^ 1] - ends[candidate->second];
          const float size = std::sqrt(dot(step, step));
          const float along = size > 0 ? dot(step, way) / size : 0;
          if (along > best) best = along, next = candidate->second;
        }
        if (next < 0) continue;
        used[next / 2] = true;
        line.push_back(ends[next ^ 1]);
        goesOn = true;
      }
    }
    all.push_back(std::move(line));
  }
  return all;
}

// Draws the visible lines of a world's nodes as strokes over a picture.
class StrokePass : public NativePass {
 public:
  StrokePass() : NativePass(u"NPR_StrokePass_Imp") {
    Add(u"input", AParameter::kTarget);
    Add(u"lineInputType", AParameter::kString).AsString(u"ItemBuffer");
    Add(u"overrideStyleGraph", AParameter::kFragment);
  }
  IClone* Clone() override { return new StrokePass(*this); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override {
    static UString* const final = Intern(u"final");
    ADrawContext& context = *interpreter.DrawContext();
    ATarget* target = interpreter.TargetOf(Input(Intern(u"input")));
    if (!target) target = interpreter.TargetOf(Input(final));
    AFragment* const style = Value(u"overrideStyleGraph").AsFragment();
    IRenderCamera* const camera = interpreter.CameraOf(Input(Intern(u"camera")));
    IWorld* const world = interpreter.WorldOf(Input(Intern(u"world")));
    Output(0)->AsTarget(target);
    if (!target || !camera) return false;
    if (!world || !style) return true;

    const KString* data = Value(u"lineInputType").AsString();
    UString* const dataID = data ? Intern(data->String()) : extractedLines();
    const mat4<float> toClip =
        camera->ViewMatrix()->mMatrix.mMatrix * camera->ProjMatrix()->mMatrix.mMatrix;
    const vec2<float> half{target->Width() / 2.0f, target->Height() / 2.0f};
    std::vector<vec2<float>> ends;  // in pixels from the middle, y upwards
    forEachNode(world->GetIterator(kStoredOrder), [&](ARenderNode& node) {
      const std::vector<vec3<float>> points = linesOf(node, dataID);
      for (std::size_t i = 0; i + 1 < points.size(); i += 2) {
        const vec4<float> a = vec4<float>{points[i].x, points[i].y, points[i].z, 1} * toClip;
        const vec4<float> b =
            vec4<float>{points[i + 1].x, points[i + 1].y, points[i + 1].z, 1} * toClip;
        if (!(a.w > 0 && b.w > 0)) continue;
        ends.push_back({a.x / a.w * half.x, a.y / a.w * half.y});
        ends.push_back({b.x / b.w * half.x, b.y / b.w * half.y});
      }
    });
    AVirtualDevice& device = *context.VirtualDevice();
    device.SetTargets(1, &target, nullptr);
    device.Viewport({0, 0, 1, 1});
    Draw(context, join(ends), *style, half);
    return true;
  }

 private:
  void Draw(ADrawContext& context, const std::vector<Polyline>& lines, AFragment& style,
            const vec2<float>& half) {
    const auto value = [&](const char16_t* name, float otherwise) {
      const InParameter* input = style.Input(Intern(name));
      return input && input->IsSet() ? input->AsFloat() : otherwise;
    };
    const float width = std::max(value(u"SausageFragment_lineWeight", 2.5f), 0.5f) / 2;
    const float longer = value(u"extLength", 0);
    const float least = value(u"minVisibleLength", 0), whole = value(u"fullVisibleLength", 0);
    std::vector<float> positions, colors, coordinates;
    std::vector<unsigned> indices;
    const InParameter* tint = style.Input(Intern(u"SausageFragment_strokeColor"));
    const vec3<float> color = tint ? tint->AsFloat3() : vec3<float>();
    for (Polyline line : lines) {
      float length = 0;
      for (std::size_t i = 1; i < line.size(); ++i) length += distance(line[i - 1], line[i]);
      if (!(length > 0) || length < least) continue;
      const float cover =
          whole > least ? std::clamp((length - least) / (whole - least), 0.0f, 1.0f) : 1;
      // The ends overshoot, as a hand does.
      const auto extend = [&](vec2<float>& end, const vec2<float>& before) {
        const float step = distance(end, before);
        if (step > 0) end = end + (end - before) * (longer / step);
      };
      extend(line.front(), line[1]);
      extend(line.back(), line[line.size() - 2]);
      float along = 0;
      for (std::size_t i = 0; i < line.size(); ++i) {
        const vec2<float> way = line[std::min(i + 1, line.size() - 1)] - line[i ? i - 1 : 0];
        const float size = std::max(std::sqrt(dot(way, way)), 1e-6f);
        const vec2<float> side{-way.y / size * width, way.x / size * width};
        if (i) along += distance(line[i - 1], line[i]);
        const unsigned first = unsigned(positions.size() / 3);
        for (const float sign : {1.0f, -1.0f}) {
          const vec2<float> p = line[i] + side * sign;
          positions.insert(positions.end(), {p.x / half.x, p.y / half.y, 0});
          colors.insert(colors.end(), {color.x, color.y, color.z, cover});
          coordinates.insert(coordinates.end(), {along / (length + 2 * longer), 0.5f - sign / 2});
        }
        if (i)
          for (const unsigned k : {0u, 1u, 2u, 1u, 3u, 2u}) indices.push_back(first - 2 + k);
      }
    }
    if (indices.empty()) return;
    AVirtualDevice& device = *context.VirtualDevice();
    PassEffect effect(device, u"strokeInk");
    const InParameter* texture = style.Input(Intern(u"SausageFragment_texture"));
    const bool hasTexture = texture && texture->AsTexture();
    if (hasTexture) effect.Values().AsTexture(effect.At(u"map"), texture->AsTexture());
    effect.Values().AsBool(effect.At(u"hasTexture"), hasTexture);
    StateSetter states(&device);
    for (const char16_t* name : {u"FillNoCull", u"ZOff", u"BlendMultOver"})
      states.RenderState(Intern(name));
    states.Commit();
    const AutoPtr<SharedMatrix> identity(new SharedMatrix);
    context.ViewMatrix(identity);
    context.ProjMatrix(identity);
    context.WorldMatrix(identity);
    const float* const sets[] = {coordinates.data()};
    const int widths[] = {2};
    DrawManager().DrawIndexedPrimitive(
        context, kTriangleList, int(positions.size() / 3), positions.data(), effect.Instance(),
        true, indices.data(), int(indices.size()), nullptr, colors.data(), 1, sets, widths);
    context.TerminateEffect();
    states.Restore();
  }

  static float distance(const vec2<float>& a, const vec2<float>& b) {
    return std::sqrt(dot(b - a, b - a));
  }
};

}  // namespace

StyleFragment::StyleFragment() {
  AddInput(new InParameter(this, InputCacheID(), AParameter::kPointer, 0));
  AddOutput(new OutParameter(this, OutputCacheID(), AParameter::kPointer, 0));
}

ItemBufferStage::ItemBufferStage(AVirtualDevice* device, ScriptInterpreter* interpreter)
    : mDevice(device), mInterpreter(interpreter) {}

void ItemBufferStage::Initialize(bool) {
  const std::pair<const char16_t*, AParameter::EType> arguments[] = {
      {u"World", AParameter::kWorld},
      {u"Target", AParameter::kTarget},
      {u"DepthStencil", AParameter::kTarget},
      {u"Camera", AParameter::kCamera},
      {u"lineInputType", AParameter::kString}};
  for (const auto& [name, type] : arguments)
    if (!mArguments.Get(Intern(name)))
      mArguments.Add(new AParameter(Intern(name), nullptr, type, false, 0));
  mSurfaces = ObjModel::Factory().CreateAs<AFragment>(Intern(u"VE_ItemBufferRender"));
}

namespace {
AFragment* find(AFragment* fragment, UString* name) {
  auto* graph = dynamic_cast<FragmentGraph*>(fragment);
  for (int i = 0; graph && i < graph->FragmentCount(); ++i)
    if (AFragment* found = find(graph->Fragment(i), name)) return found;
  return fragment->Name() == name ? fragment : nullptr;
}
}  // namespace

// Leaves of each line what no surface covers.
bool ItemBufferStage::Run(double, void*) {
  const auto argument = [&](const char16_t* name) { return mArguments.Get(Intern(name)); };
  if (!mSurfaces || !mInterpreter || !mDevice) return false;
  IRenderCamera* const camera = argument(u"Camera")->AsCamera();
  IWorld* const world = argument(u"World")->AsWorld();
  ATarget* const target = argument(u"Target")->AsTarget();
  AFragment* const pass = find(mSurfaces, Intern(u"VE_ItemBufferRender_Imp"));
  if (!camera || !world || !target || !pass ||
      !mInterpreter->RenderFragment(mSurfaces, camera, world, target))
    return false;
  ATarget* const depths = pass->Output(Intern(u"depths"))->AsTarget();
  if (!depths) return false;
  const int width = depths->Width(), height = depths->Height();
  const auto* pixels = static_cast<const float*>(depths->Surface(0)->Lock(kLockRead, nullptr));
  const mat4<float> toClip =
      camera->ViewMatrix()->mMatrix.mMatrix * camera->ProjMatrix()->mMatrix.mMatrix;
  const auto toScreen = [&](const vec3<float>& p) {
    const vec4<float> clip = vec4<float>{p.x, p.y, p.z, 1} * toClip;
    return vec4<float>{(0.5f + 0.5f * clip.x / clip.w) * width,
                       (0.5f - 0.5f * clip.y / clip.w) * height, clip.z, clip.w};
  };
  const auto isFree = [&](const vec4<float>& p) {
    if (!(p.w > 0) || !(p.x >= 0 && p.y >= 0 && p.x < width && p.y < height)) return false;
    // A line lies on the border of its own faces: one of the pixels about it must not be nearer.
    for (int dy = -1; dy <= 1; ++dy)
      for (int dx = -1; dx <= 1; ++dx) {
        const int x = std::clamp(int(p.x) + dx, 0, width - 1);
        const int y = std::clamp(int(p.y) + dy, 0, height - 1);
        const float depth = pixels[std::size_t(y) * width + x];
        if (p.z <= depth + 0.005f * std::abs(depth)) return true;
      }
    return false;
  };
  const KString* data = argument(u"lineInputType")->AsString();
  UString* const source = data ? Intern(data->String()) : extractedLines();
  forEachNode(world->GetIterator(kStoredOrder), [&](ARenderNode& node) {
    const std::vector<vec3<float>> lines = linesOf(node, source);
    if (!node.Attributes()) return;
    std::vector<vec3<float>> left;
    for (std::size_t i = 0; i + 1 < lines.size(); i += 2) {
      const vec4<float> a = toScreen(lines[i]), b = toScreen(lines[i + 1]);
      if (!(a.w > 0 && b.w > 0)) continue;
      const int steps = std::clamp(int(std::hypot(b.x - a.x, b.y - a.y) / 2), 1, 4096);
      int begin = -1;
      const auto at = [&](int k) {
        return lines[i] + (lines[i + 1] - lines[i]) * (float(k) / steps);
      };
      for (int k = 0; k <= steps; ++k) {
        const bool shows =
            k < steps &&
            isFree(toScreen(lines[i] + (lines[i + 1] - lines[i]) * ((k + 0.5f) / steps)));
        if (shows && begin < 0) begin = k;
        if (shows || begin < 0) continue;
        left.push_back(at(begin));
        left.push_back(at(k));
        begin = -1;
      }
    }
    putLines(node, Intern(u"ItemBuffer"), left);
  });
  depths->Surface(0)->Unlock();
  return true;
}

}  // namespace QVR::Graphics

namespace QVR::Devices {

void registerStrokes() {
  using namespace Graphics;
  ClassFactory& factory = ObjModel::Factory();
  FragmentBuilder(u"strokeInk",
                  R"(float4 strokeInk(float4 C_4F, texture2D map, sampler2D samp, bool hasTexture,
    float3 U0) {
  // Without a picture of a stroke its sides are soft.
  float cover = hasTexture ? 1.0 - dot(tex2D(samp, U0.xy).rgb, float3(1.0 / 3.0))
                           : smoothstep(0.0, 0.35, 0.5 - abs(U0.y - 0.5));
  return float4(C_4F.rgb, C_4F.a * cover);
})")
      .Register();
  factory.AddObject(Intern(u"GetEdgeGraph"), new EdgeGraph);
  factory.AddObject(styleStep(u"ToStylizationDataTypeFragment", {}, {}));
  factory.AddObject(styleStep(u"OvershootFragment",
                              {{u"isScreenPoint", AParameter::kBool},
                               {u"minVisibleLength", AParameter::kFloat},
                               {u"fullVisibleLength", AParameter::kFloat},
                               {u"extLength", AParameter::kFloat}},
                              {u"isScreenPoint"}));
  factory.AddObject(
      styleStep(u"SausageFragment",
                {{u"isNDCPoint", AParameter::kBool},
                 {u"lineWeight", AParameter::kFloat},
                 {u"texture", AParameter::kTexture2D},
                 {u"strokeColor", AParameter::kFloat3},
                 {u"accIndex", AParameter::kInt}},
                {u"isNDCPoint", u"lineWeight", u"texture", u"strokeColor", u"accIndex"}));
  factory.AddObject(new StrokePass);
}

}  // namespace QVR::Devices
