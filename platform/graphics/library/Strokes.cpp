// Drawing styles with strokes: lines are found on meshes, cut to what shows, joined and drawn.
// StyleFragment and ItemBufferStage of QVR/Scripts.h take part in it.
#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <optional>

#include "QVR/Cuts.h"
#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/library/JoinLines.h"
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

vec3<float> normalOf(const SimpleMesh& mesh, unsigned vertex) {
  const AVertexFormat& format = *mesh.VertexFormat();
  const int field = format.Find(AVertexFormat::Key(kUsageNormal));
  if (field < 0) return {};
  const float* normal = mesh.Position(vertex) + format.At(field).offset;
  return {normal[0], normal[1], normal[2]};
}

// Whether two directions differ by more than the angle with that cosine; false for zero vectors.
bool differ(const vec3<float> (&ways)[2], float cosine) {
  return dot(ways[0], ways[1]) < cosine * std::sqrt(dot(ways[0], ways[0]) * dot(ways[1], ways[1]));
}

// The edges of a mesh with the faces beside them. Vertices in one place count as one, and so do
// faces that lie on each other: many files have each face twice, to be seen from both sides.
struct Edges {
  struct Edge {
    vec3<float> from, to;
    vec3<float> normals[2];  // to the same side of the surface, however its faces are wound
    vec3<float> onFace[2];
    vec3<float> shadingNormals[2];  // half-way along; zero without vertex normals
    int faces = 0;

    // `normal` is turned round for a face that runs backwards along the edge. So it is the same for
    // faces that lie on each other, and opposite for neighbours in one plane.
    void AddFace(const vec3<float>& normal, const vec3<float>& point, const vec3<float>& shading) {
      // The back of a bent surface may be cut along the other diagonals. In furniture, most faces
      // that differ by more than these eight degrees are of another surface. A fold that is sharper
      // than that counts as an end, which has its line too.
      constexpr float kSame = 0.99f;
      if (dot(normals[0], normal) > kSame || dot(normals[1], normal) < -kSame) return;
      if (faces < 2) {
        normals[faces] = faces == 0 ? normal : -normal;
        onFace[faces] = point;
        shadingNormals[faces] = dot(shadingNormals[0], shading) < 0 ? -shading : shading;
      }
      ++faces;
    }
  };
  std::vector<Edge> edges;
  unsigned version = 0;  // of the vertices
  double size = 0;       // the longest side of the box

  explicit Edges(SimpleMesh& mesh) : version(mesh.VertexBuffer()->Version()) {
    const SBox3 box = mesh.ModelBox();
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
        if (isNew) edges.push_back({points[k], points[next], {}, {}, {}, 0});
        edges[place->second].AddFace(normalize(normal) * (ids[k] < ids[next] ? 1.0f : -1.0f),
                                     points[k],
                                     normalOf(mesh, corners[k]) + normalOf(mesh, corners[next]));
      }
    }
  }
};

std::vector<Cut> cutsOf(const ADrawContext& context, const IRenderItem& item) {
  const auto* cuts = static_cast<const ICuts*>(context.GetAttachmentVoidData(ICuts::Name()));
  return cuts ? cuts->Of(item) : std::vector<Cut>();
}

// What the cuts leave of a line, as stretches between 0 and 1.
using Stretches = std::vector<std::pair<double, double>>;
Stretches stretchesLeft(const std::vector<Cut>& cuts, const vec3<float>& from,
                        const vec3<float>& to) {
  Stretches left = {{0, 1}};
  for (const Cut& cut : cuts) {
    double enter = 0, leave = 1;
    for (const vec4<double>& plane : cut) {
      const auto height = [&](const vec3<float>& p) {
        return plane.x * p.x + plane.y * p.y + plane.z * p.z + plane.w;
      };
      const double first = height(from), last = height(to);
      if (first <= 0 && last <= 0) leave = 0;
      if (first < 0 && last > 0) enter = std::max(enter, first / (first - last));
      if (first > 0 && last < 0) leave = std::min(leave, first / (first - last));
    }
    if (enter >= leave) continue;
    Stretches parts;
    for (const auto& [begin, end] : left) {
      if (begin < enter) parts.emplace_back(begin, std::min(end, enter));
      if (end > leave) parts.emplace_back(std::max(begin, leave), end);
    }
    left = std::move(parts);
  }
  return left;
}

// Finds the lines by which one would draw a node: where it turns away from the eye, where faces
// or their shading meet at an angle, and where they end. Contours of a coarse mesh may lie a little
// behind its rim, so they come towards the eye by a share of its size.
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
    const float smooth =
        std::cos(value(u"GetEdgeFragment_shadingNormalAngle").AsFloat() * kPi / 180);
    const float bias = value(u"GetEdgeFragment_contourDepthBias").AsFloat();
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
    const auto toEye = [&](const vec3<float>& from) {
      const vec3<float> way{eye.x, eye.y, eye.z};
      return perspective ? way - from : way;
    };
    const auto isTowardsEye = [&](const Edges::Edge& edge, int face) {
      return dot(edge.normals[face], toEye(edge.onFace[face])) > 0;
    };
    std::vector<vec3<float>> lines;
    for (int i = 0; i < state.ItemCount(); ++i) {
      auto* mesh = dynamic_cast<SimpleMesh*>(state.Item(i)->RenderGeometry());
      const EffectInstance* effect = state.Item(i)->EffectInst();
      if (!mesh || !mesh->VertexBuffer() || mesh->PrimitiveType() == kLineList) continue;
      if (onlyOpaque && effect && effect->IsTransparent(context, nullptr)) continue;
      const Edges& edges = EdgesOf(*mesh);
      const std::vector<Cut> cuts = cutsOf(context, *state.Item(i));
      for (const Edges::Edge& edge : edges.edges) {
        const bool isCrease = differ(edge.normals, flat) || differ(edge.shadingNormals, smooth);
        const bool isFeature = edge.faces == 1 ? ends : edge.faces > 2 || (creases && isCrease);
        const bool isContour =
            contours && edge.faces == 2 && isTowardsEye(edge, 0) != isTowardsEye(edge, 1);
        if (!isFeature && !isContour) continue;
        const float lift = isFeature ? 0 : bias * float(edges.size);
        const auto lifted = [&](const vec3<float>& p) {
          return transformPoint(p + normalize(toEye(p)) * lift, world);
        };
        const vec3<float> from = lifted(edge.from), to = lifted(edge.to);
        for (const auto& [begin, end] :
             stretchesLeft(cuts, transformPoint(edge.from, world), transformPoint(edge.to, world)))
          for (const double place : {begin, end})
            lines.push_back(from + (to - from) * float(place));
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
    // Meshes that nobody else holds any more are forgotten.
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

constexpr float kLineWeight = 2.5f;  // pixels, unless the style tells

float setting(AFragment& style, const char16_t* name, float otherwise) {
  const InParameter* input = style.Input(Intern(name));
  return input && input->IsSet() ? input->AsFloat() : otherwise;
}

mat4<float> toClipOf(const IRenderCamera& camera) {
  return camera.ViewMatrix()->mMatrix.mMatrix * camera.ProjMatrix()->mMatrix.mMatrix;
}

// Draws the visible lines of a world's nodes as strokes over a picture.
class StrokePass : public NativePass {
 public:
  StrokePass() : NativePass(u"NPR_StrokePass_Imp") {
    Add(u"input", AParameter::kTarget);
    Add(u"lineInputType", AParameter::kString).AsString(u"ItemBuffer");
    Add(u"overrideStyleGraph", AParameter::kFragment);
    Add(u"labels", AParameter::kTarget);  // hide strokes by their alpha
    AddOutput(new OutParameter(this, Intern(u"TileMargin"), AParameter::kFloat2, 0));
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
    // Strokes are laid out in the whole view, so that they are the same in each tile of it.
    const ViewArea view(context, *target, Viewport());
    const mat4<float> toClip = toClipOf(*view.CameraFor(view.whole, *camera));
    const vec2<float> half{view.whole.width / 2.0f, view.whole.height / 2.0f};
    std::vector<vec2<float>> ends;  // in pixels from the middle, y upwards
    forEachNode(world->GetIterator(kStoredOrder), [&](ARenderNode& node) {
      const std::vector<vec3<float>> points = linesOf(node, dataID);
      for (std::size_t i = 0; i + 1 < points.size(); i += 2) {
        const vec4<float> a = vec4<float>{points[i].x, points[i].y, points[i].z, 1} * toClip;
        const vec4<float> b =
            vec4<float>{points[i + 1].x, points[i + 1].y, points[i + 1].z, 1} * toClip;
        if (!(a.w > 0 && b.w > 0)) continue;
        const vec2<float> from{a.x / a.w * half.x, a.y / a.w * half.y};
        const vec2<float> to{b.x / b.w * half.x, b.y / b.w * half.y};
        if (distance(from, to) > 0) ends.insert(ends.end(), {from, to});
      }
    });
    AVirtualDevice& device = *context.VirtualDevice();
    device.SetTargets(1, &target, nullptr);
    device.Viewport(Viewport());
    Draw(context, joinLines(ends), *style, view, interpreter.TargetOf(Input(Intern(u"labels"))));
    return true;
  }

  // Nodes beside a tile may reach into it with their strokes; the fill has a margin too.
  bool Evaluate(OutParameter& output) override {
    if (&output != Output(1)) return false;
    float margin = 0;
    if (AFragment* style = Value(u"overrideStyleGraph").AsFragment())
      margin = setting(*style, u"SausageFragment_lineWeight", kLineWeight) / 2 +
               setting(*style, u"extLength", 0);
    InParameter* top;
    OutParameter* const source = sourceOf(Input(Intern(u"input")), top);
    auto* fill = source ? dynamic_cast<NativePass*>(source->ParentFragment()) : nullptr;
    margin = std::max(std::ceil(margin) + 1, fill ? fill->TileMargin() : 0);
    output.AsFloat2({margin, margin});
    return true;
  }

 private:
  void Draw(ADrawContext& context, const std::vector<Polyline>& lines, AFragment& style,
            const ViewArea& view, ATarget* labels) {
    const auto value = [&](const char16_t* name, float otherwise) {
      return setting(style, name, otherwise);
    };
    const vec4<float> all = view.whole.AsFloat4(), drawn = view.drawn.AsFloat4();
    const vec2<float> half{drawn.z / 2, drawn.w / 2};
    const vec2<float> middle{all.x + all.z / 2 - drawn.x - half.x,
                             drawn.y + half.y - all.y - all.w / 2};
    const float width = std::max(value(u"SausageFragment_lineWeight", kLineWeight), 0.5f) / 2;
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
          const vec2<float> p = middle + line[i] + side * sign;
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
    if (labels) effect.Texture(u"labels", labels);
    effect.Values().AsBool(effect.At(u"hasLabels"), labels);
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

// The depths in a part of a target, read back: z of the clip space as the pass of the surfaces
// writes it, or z / w from a depth buffer.
class DepthPicture {
 public:
  DepthPicture(ATarget& target, const PixelRect& area, const IRenderCamera& camera)
      : mTarget(target),
        mArea(area),
        mToClip(toClipOf(camera)),
        mPixels(target.Surface(0)->Lock(kLockRead, nullptr)) {
    const mat4<float>& projection = camera.ProjMatrix()->mMatrix.mMatrix;
    const vec4<float> up = vec4<float>{0, 1, 0, 0} * projection;
    const vec4<float> ahead = vec4<float>{0, 0, 1, 0} * projection;
    const float pixelSize = 2 / (std::abs(up.y) * float(area.height));  // in the view, where w is 1
    mPixelDeeper = ahead * (ahead.z < 0 ? -pixelSize : pixelSize);
  }
  ~DepthPicture() { mTarget.Surface(0)->Unlock(); }
  DepthPicture(const DepthPicture&) = delete;

  vec4<float> ToScreen(const vec3<float>& p) const {  // pixels of the area, z and w
    const vec4<float> clip = vec4<float>{p.x, p.y, p.z, 1} * mToClip;
    return {(0.5f + 0.5f * clip.x / clip.w) * float(mArea.width),
            (0.5f - 0.5f * clip.y / clip.w) * float(mArea.height), clip.z, clip.w};
  }

  // A line lies on the border of its own faces: it is hidden when all pixels about it are nearer,
  // by more than two pixels are wide there.
  bool Hides(const vec3<float>& point) const {
    const vec4<float> p = ToScreen(point);
    if (!mPixels || !(p.x >= 0 && p.y >= 0 && p.x < mArea.width && p.y < mArea.height))
      return false;
    const bool isBuffer = mTarget.Format() == kFormatDepthStencil;
    const float z = p.z - 2 * p.w * mPixelDeeper.z, w = p.w - 2 * p.w * mPixelDeeper.w;
    for (int dy = -1; dy <= 1; ++dy)
      for (int dx = -1; dx <= 1; ++dx) {
        const int x = std::clamp(mArea.x + int(p.x) + dx, 0, mTarget.Width() - 1);
        const int y = std::clamp(mArea.y + int(p.y) + dy, 0, mTarget.Height() - 1);
        const std::size_t i = std::size_t(y) * mTarget.Width() + x;
        const bool isNearer =
            isBuffer ? float(static_cast<const std::uint32_t*>(mPixels)[i] >> 8) / 0xffffff < z / w
                     : static_cast<const float*>(mPixels)[i] < z;
        if (!isNearer) return false;
      }
    return true;
  }

 private:
  ATarget& mTarget;
  PixelRect mArea;
  mat4<float> mToClip;
  const void* mPixels;
  vec4<float> mPixelDeeper;  // what the width of a pixel, along the view, adds in clip space
};

// The stretches of lines that show, tried at every second pixel.
template <class Shows>
std::vector<vec3<float>> visibleParts(const std::vector<vec3<float>>& lines,
                                      const DepthPicture& picture, const Shows& shows) {
  std::vector<vec3<float>> left;
  for (std::size_t i = 0; i + 1 < lines.size(); i += 2) {
    const vec4<float> a = picture.ToScreen(lines[i]), b = picture.ToScreen(lines[i + 1]);
    if (!(a.w > 0 && b.w > 0)) continue;
    const int steps = int(std::clamp(std::hypot(b.x - a.x, b.y - a.y) / 2, 1.0f, 4096.0f));
    const auto at = [&](float k) { return lines[i] + (lines[i + 1] - lines[i]) * (k / steps); };
    for (int k = 0, begin = -1; k <= steps; ++k) {
      const bool isFree = k < steps && shows(at(k + 0.5f));
      if (isFree && begin < 0) begin = k;
      if (isFree || begin < 0) continue;
      left.insert(left.end(), {at(begin), at(k)});
      begin = -1;
    }
  }
  return left;
}

}  // namespace

StyleFragment::StyleFragment() {
  AddInput(new InParameter(this, InputCacheID(), AParameter::kPointer, 0));
  AddOutput(new OutParameter(this, OutputCacheID(), AParameter::kPointer, 0));
}

ItemBufferStage::ItemBufferStage(AVirtualDevice* device, ScriptInterpreter* interpreter)
    : mDevice(device), mInterpreter(interpreter) {}

void ItemBufferStage::Initialize(bool) {
  const std::pair<const char16_t*, AParameter::EType> arguments[] = {
      {u"World", AParameter::kWorld},         {u"Target", AParameter::kTarget},
      {u"DepthStencil", AParameter::kTarget}, {u"Camera", AParameter::kCamera},
      {u"viewport", AParameter::kFloat4},     {u"lineInputType", AParameter::kString}};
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

// Leaves of each line what neither a surface of the world covers nor what "DepthStencil" holds in
// "viewport", else in the device's. The surfaces are drawn for the whole view, so that lines are
// the same in each tile of it.
bool ItemBufferStage::Run(double, void*) {
  const auto argument = [&](const char16_t* name) { return mArguments.Get(Intern(name)); };
  if (!mSurfaces || !mInterpreter || !mDevice) return false;
  IRenderCamera* const camera = argument(u"Camera")->AsCamera();
  IWorld* const world = argument(u"World")->AsWorld();
  ATarget* const target = argument(u"Target")->AsTarget();
  AFragment* const pass = find(mSurfaces, Intern(u"VE_ItemBufferRender_Imp"));
  if (!camera || !world || !target || !pass) return false;
  const AParameter& viewport = *argument(u"viewport");
  const ViewArea view(*mInterpreter->DrawContext(), *target,
                      viewport.IsSet() ? viewport.AsFloat4() : mDevice->Viewport());
  if (view.whole.IsEmpty()) return true;
  constexpr int kLargestSide = 2048;  // bounds the work for each tile of a large picture
  const int coarse = 1 + (std::max(view.whole.width, view.whole.height) - 1) / kLargestSide;
  const PixelRect all{0, 0, std::max(view.whole.width / coarse, 1),
                      std::max(view.whole.height / coarse, 1)};
  const AutoPtr<ATarget> likeView(mDevice->Caches()->Targets()->AcquireTarget(
      all.width, all.height, kFormatBGRA8, kMultiSampleNone, 0, 1, false, 0, false, false, false));
  if (!likeView) return false;
  const AutoPtr<ARenderCamera> wholeCamera = view.CameraFor(view.whole, *camera);
  const bool isDrawn = mInterpreter->RenderFragment(mSurfaces, wholeCamera, world, likeView);
  likeView->EndUse();
  ATarget* const depths = pass->Output(Intern(u"depths"))->AsTarget();
  if (!isDrawn || !depths) return false;

  const DepthPicture own(*depths, all, *wholeCamera);
  std::optional<DepthPicture> given;
  if (ATarget* buffer = argument(u"DepthStencil")->AsTarget();
      buffer && buffer->Format() == kFormatDepthStencil)
    given.emplace(*buffer, view.drawn, *camera);
  const auto shows = [&](const vec3<float>& p) {
    return !own.Hides(p) && !(given && given->Hides(p));
  };
  const KString* data = argument(u"lineInputType")->AsString();
  UString* const source = data ? Intern(data->String()) : extractedLines();
  forEachNode(world->GetIterator(kStoredOrder), [&](ARenderNode& node) {
    if (node.Attributes())
      putLines(node, Intern(u"ItemBuffer"), visibleParts(linesOf(node, source), own, shows));
  });
  return true;
}

}  // namespace QVR::Graphics

namespace QVR::Devices {

UString* ICuts::Name() {
  static UString* const name = Intern(u"QVR.Devices.ICuts");
  return name;
}

void registerStrokes() {
  using namespace Graphics;
  ClassFactory& factory = ObjModel::Factory();
  // The stroke along the rim of a part reaches over what lies behind the part. So a label hides
  // only what has nothing else about it.
  FragmentBuilder(u"strokeInk",
                  R"(float4 strokeInk(float4 C_4F, texture2D map, sampler2D samp, bool hasTexture,
    texture2D labels, sampler2D labelSamp, bool hasLabels, float3 U0) {
  // Without a picture of a stroke its sides are soft.
  float cover = hasTexture ? 1.0 - dot(tex2D(samp, U0.xy).rgb, float3(1.0 / 3.0))
                           : smoothstep(0.0, 0.35, 0.5 - abs(U0.y - 0.5));
  if (hasLabels) {
    float hidden = 1.0;
    for (int i = 0; i < 4; ++i) {
      float2 beside = gl_FragCoord.xy + 2.0 * (i < 2 ? float2(2 * i - 1, 0) : float2(0, 2 * i - 5));
      hidden = min(hidden, tex2D(labelSamp, beside / float2(textureSize(labelSamp, 0))).a);
    }
    cover *= 1.0 - hidden;
  }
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
