// SelectionStage of QVR/Scene.h.
#include <algorithm>
#include <optional>
#include <span>

#include "QVR/Cuts.h"
#include "platform/graphics/objects/Widen.h"
#include "platform/graphics/scene/Pick.h"

namespace QVR::Graphics {

// A row vector p lies inside when p x the matrix has -w <= x, y <= w and 0 <= z <= w.
ViewPlanes ViewPlanes::of(const mat4<double>& m) {
  const auto column = [&](int i) {
    return vec4<double>{m.m[i], m.m[4 + i], m.m[8 + i], m.m[12 + i]};
  };
  const vec4<double> x = column(0), y = column(1), z = column(2), w = column(3);
  return {{w + x, w - x, w + y, w - y, z, w - z}, 6};
}

bool ViewPlanes::Meets(const SBox3& box) const {
  for (int i = 0; i < count; ++i) {
    const vec4<double>& p = planes[i];
    const double farthest = p.x * (p.x > 0 ? box.mMax[0] : box.mMin[0]) +
                            p.y * (p.y > 0 ? box.mMax[1] : box.mMin[1]) +
                            p.z * (p.z > 0 ? box.mMax[2] : box.mMin[2]) + p.w;
    if (farthest < 0) return false;
  }
  return true;
}

namespace {

using Point3 = vec3<double>;

// What a run of the selection stage looks for; the agents find it attached to the draw context.
struct Pick {
  static UString* Name() {
    static UString* const name = Intern(u"QVR.Graphics.Pick");
    return name;
  }
  bool isPoint = false;
  bool oneForEachNode = false;
  ViewPlanes planes;      // of the region, widened by a point's tolerance
  vec4<double> eye;       // where one looks from, or for w = 0 the direction toward it
  Point3 near, far;       // a point's ray through the view volume
  mat4<double> toPixels;  // from the world, before the division
  vec2<float> pixel;
  float tolerance = 0;
  IIntersectionList* found = nullptr;
  const ICuts* cuts = nullptr;

  std::vector<Cut> CutsOf(const IRenderItem& item) const {
    return cuts ? cuts->Of(item) : std::vector<Cut>();
  }
};

// Which triangles of an item, in its own space, turn a side to the eye that is drawn.
class ShownSides {
 public:
  ShownSides(const Pick& pick, const IRenderItem& item, const mat4<double>& toWorld)
      : mHidden(item.EffectInst() ? item.EffectInst()->HiddenSide() : kCullNone) {
    if (mHidden != kCullNone) mEye = pick.eye * inverse(toWorld);
  }

  bool Has(const Point3 (&p)[3]) const {
    if (mHidden == kCullNone) return true;
    const Point3 toEye = Point3{mEye.x, mEye.y, mEye.z} - p[0] * mEye.w;
    const double facing = dot(cross(p[1] - p[0], p[2] - p[0]), toEye);
    return mHidden == kCullBack ? facing >= 0 : facing <= 0;
  }

 private:
  ECullMode mHidden;
  vec4<double> mEye;
};

// With a far plane ten million times as far as the near one, single precision puts the depth 1 at
// infinity. A ray ends just before.
constexpr double kGreatestDepth = 1 - 1e-12;

Point3 project(const vec4<double>& p, const mat4<double>& matrix) {
  const vec4<double> r = p * matrix;
  return {r.x / r.w, r.y / r.w, r.z / r.w};
}

// The part of the view between two corners, in pixels from the top left, as a view of its own.
ViewPlanes partOf(const mat4<double>& viewProjection, const vec2<float>& size, vec2<float> lower,
                  vec2<float> upper, float near, float far) {
  const float x0 = 2 * lower.x / size.x - 1, x1 = 2 * upper.x / size.x - 1;
  const float y0 = 1 - 2 * upper.y / size.y, y1 = 1 - 2 * lower.y / size.y;
  mat4<double> zoom;
  zoom.m[0] = 2 / (x1 - x0), zoom.m[12] = -(x1 + x0) / (x1 - x0);
  zoom.m[5] = 2 / (y1 - y0), zoom.m[13] = -(y1 + y0) / (y1 - y0);
  zoom.m[10] = 1 / (far - near), zoom.m[14] = -near / (far - near);
  return ViewPlanes::of(viewProjection * zoom);
}

std::optional<Pick> makePick(const IRenderCamera& camera, const SelectionContext& context,
                             const ISelectionRegion2D& region, IIntersectionList& found) {
  const vec2<float> size = region.WindowSize();
  if (!(size.x > 0 && size.y > 0)) return {};
  const mat4<double> view = widen(camera.ViewMatrix()->mMatrix.mMatrix);
  const mat4<double> projection = widen(camera.ProjMatrix()->mMatrix.mMatrix);
  const mat4<double> viewProjection = view * projection;
  Pick pick;
  pick.oneForEachNode = context.Level() < 2;
  pick.found = &found;
  pick.eye = vec4<double>{0, 0, -1, 0} * inverse(projection) * inverse(view);
  const float near = context.NearClip(), far = context.FarClip();
  if (const auto* point = dynamic_cast<const PointRegion*>(&region)) {
    pick.isPoint = true;
    pick.pixel = point->Point();
    pick.tolerance = std::max(point->Tolerance(), 0.0f);
    const vec2<float> reach{pick.tolerance + 0.5f, pick.tolerance + 0.5f};
    pick.planes = partOf(viewProjection, size, pick.pixel - reach, pick.pixel + reach, near, far);
    const mat4<double> toView = inverse(projection), toWorld = inverse(view);
    const double x = 2 * pick.pixel.x / size.x - 1, y = 1 - 2 * pick.pixel.y / size.y;
    pick.near = transformPoint(project({x, y, near, 1}, toView), toWorld);
    pick.far =
        transformPoint(project({x, y, std::min<double>(far, kGreatestDepth), 1}, toView), toWorld);
    mat4<double> window;
    window.m[0] = size.x / 2, window.m[12] = size.x / 2;
    window.m[5] = -size.y / 2, window.m[13] = size.y / 2;
    pick.toPixels = viewProjection * window;
  } else if (const auto* rectangle = dynamic_cast<const RectangleRegion*>(&region)) {
    const vec2<float> lower = rectangle->Minimum(), upper = rectangle->Maximum();
    // A rectangle without width or height still covers the pixels that it touches.
    pick.planes =
        partOf(viewProjection, size, lower,
               {std::max(upper.x, lower.x + 1), std::max(upper.y, lower.y + 1)}, near, far);
  } else {
    return {};
  }
  return pick;
}

Pick* pickOf(const ADrawContext& context) {
  return static_cast<Pick*>(context.GetAttachmentVoidData(Pick::Name()));
}

class RegionCullingAgent : public AAgent {
 public:
  IClone* Clone() override { return new RegionCullingAgent; }
  EAgentControl Visit(ADrawContext& context, TraversalState* state, IWorldIterator**) override {
    const Pick* pick = pickOf(context);
    const unsigned flags = state->RenderNode() ? state->RenderNode()->Flags() : 0;
    if (flags & kNodeNeverPicked) return kSkipSubtree;
    if (!pick || (flags & kNodeHasBillboard)) return kNextAgent;
    const SBox3 box = state->WorldBox();
    return box.IsEmpty() || pick->planes.Meets(box) ? kNextAgent : kSkipSubtree;
  }
};

struct Hit {
  double along;  // 0 at the near end of the ray, 1 at the far end
  int primitive;
  double u, v;
};

// Both sides of a triangle count.
std::optional<Hit> hitTriangle(const Point3& from, const Point3& ray, const Point3 (&p)[3]) {
  const Point3 a = p[1] - p[0], b = p[2] - p[0], h = cross(ray, b);
  const double det = dot(a, h);
  if (det == 0) return {};
  const Point3 s = from - p[0], q = cross(s, a);
  const double u = dot(s, h) / det, v = dot(ray, q) / det, t = dot(b, q) / det;
  if (!(u >= 0 && v >= 0 && u + v <= 1 && t >= 0 && t <= 1)) return {};
  return Hit{t, 0, u, v};
}

// The slab test. `perRay` is 1 / ray for each axis, which a mesh's many boxes share.
bool rayMeets(const Point3& from, const Point3& ray, const Point3& perRay, const SBox3& box) {
  double first = 0, last = 1;
  for (int i = 0; i < 3 && first <= last; ++i) {
    if (ray[i] == 0) {
      if (from[i] < box.mMin[i] || from[i] > box.mMax[i]) return false;
      continue;
    }
    const double a = (box.mMin[i] - from[i]) * perRay[i], b = (box.mMax[i] - from[i]) * perRay[i];
    first = std::max(first, std::min(a, b));
    last = std::min(last, std::max(a, b));
  }
  return first <= last;
}

Point3 position(const SimpleMesh& mesh, unsigned vertex) {
  const float* p = mesh.Position(vertex);
  return {p[0], p[1], p[2]};
}

// Only those hits count that are shown.
template <class IsShown>
std::optional<Hit> nearestTriangle(SimpleMesh& mesh, const Point3& from, const Point3& ray,
                                   const IsShown& isShown) {
  std::optional<Hit> nearest;
  const std::vector<SBox3>& runs = mesh.RunBoxes();
  const Point3 perRay{1 / ray.x, 1 / ray.y, 1 / ray.z};
  const int count = mesh.PrimitiveCount();
  for (std::size_t run = 0; run < runs.size(); ++run) {
    if (!rayMeets(from, ray, perRay, runs[run])) continue;
    const int first = int(run) * SimpleMesh::kRun;
    for (int i = first; i < std::min(first + SimpleMesh::kRun, count); ++i) {
      unsigned corners[3];
      if (!mesh.Triangle(i, corners)) continue;
      const Point3 p[3] = {position(mesh, corners[0]), position(mesh, corners[1]),
                           position(mesh, corners[2])};
      const auto hit = hitTriangle(from, ray, p);
      if (hit && (!nearest || hit->along < nearest->along) && isShown(hit->along, p))
        nearest = {hit->along, i, hit->u, hit->v};
    }
  }
  return nearest;
}

double side(const vec4<double>& plane, const Point3& p) {
  return plane.x * p.x + plane.y * p.y + plane.z * p.z + plane.w;
}

bool isCutOff(const Point3& point, const std::vector<Cut>& cuts) {
  return std::ranges::any_of(cuts, [&](const Cut& cut) {
    return std::ranges::all_of(cut,
                               [&](const vec4<double>& plane) { return side(plane, point) > 0; });
  });
}

// Cuts a polygon by a plane; true while something is left.
bool cut(std::vector<Point3>& polygon, const vec4<double>& plane) {
  thread_local std::vector<Point3> sKept;
  sKept.clear();
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Point3 &a = polygon[i], &b = polygon[(i + 1) % polygon.size()];
    const double da = side(plane, a), db = side(plane, b);
    if (da >= 0) sKept.push_back(a);
    if ((da >= 0) != (db >= 0)) sKept.push_back(a + (b - a) * (da / (da - db)));
  }
  polygon.swap(sKept);
  return !polygon.empty();
}

// Reduces a polygon to a piece that no cut takes away; false if there is none. A part that ends at
// a cut still reaches over it by the rounding of its single precision, which doesn't count.
bool cutOff(std::vector<Point3>& polygon, std::span<const Cut> cuts) {
  if (cuts.empty()) return true;
  double reach = 0;
  for (const Point3& p : polygon) reach = std::max(reach, 1e-6 * length(p));
  for (const vec4<double>& plane : cuts.front()) {
    std::vector<Point3> outside = polygon;
    if (cut(outside, {-plane.x, -plane.y, -plane.z, -plane.w - reach}) &&
        cutOff(outside, cuts.subspan(1))) {
      polygon = outside;
      return true;
    }
    if (!cut(polygon, plane)) return false;
  }
  return false;
}

class SWPickAgent : public AAgent {
 public:
  IClone* Clone() override { return new SWPickAgent; }

  EAgentControl Visit(ADrawContext& context, TraversalState* state, IWorldIterator**) override {
    const Pick* pick = pickOf(context);
    if (!pick || !state->RenderNode()) return kNextAgent;
    for (int i = 0; i < state->ItemCount(); ++i) {
      auto* mesh = dynamic_cast<SimpleMesh*>(state->Item(i)->RenderGeometry());
      if (!mesh || !mesh->VertexBuffer()) continue;
      const mat4<float> world =
          state->WorldMatrix() ? state->WorldMatrix()->mMatrix.mMatrix : mat4<float>();
      const bool isFound = pick->isPoint ? FindByRay(*pick, *state, i, *mesh, world)
                                         : FindByPlanes(*pick, *state, i, *mesh, world);
      if (isFound && !pick->isPoint && pick->oneForEachNode) break;
    }
    return kNextAgent;
  }

 private:
  static void Add(const Pick& pick, const TraversalState& state, int item, int flags, int primitive,
                  double u, double v, const Point3& point) {
    pick.found->Add({flags,
                     state.RenderNode(),
                     state.Item(item),
                     primitive,
                     float(u),
                     float(v),
                     {float(point.x), float(point.y), float(point.z)}});
  }

  static bool FindByRay(const Pick& pick, const TraversalState& state, int item, SimpleMesh& mesh,
                        const mat4<float>& world) {
    if (mesh.PrimitiveType() == kLineList) return FindLine(pick, state, item, mesh, world);
    const mat4<double> toWorld = widen(world), back = inverse(toWorld);
    const Point3 from = transformPoint(pick.near, back);
    const auto pointAt = [&](double along) { return pick.near + (pick.far - pick.near) * along; };
    const ShownSides sides(pick, *state.Item(item), toWorld);
    std::optional<std::vector<Cut>> cuts;  // of the few items that are hit at all
    const auto isShown = [&](double along, const Point3(&corners)[3]) {
      if (!sides.Has(corners)) return false;
      if (!cuts) cuts = pick.CutsOf(*state.Item(item));
      return !isCutOff(pointAt(along), *cuts);
    };
    const auto hit = nearestTriangle(mesh, from, transformPoint(pick.far, back) - from, isShown);
    if (!hit) return false;
    Add(pick, state, item, Intersection::kTriangleHit, hit->primitive, hit->u, hit->v,
        pointAt(hit->along));
    return true;
  }

  // The line that passes nearest to the point, if it is within the tolerance on the screen.
  static bool FindLine(const Pick& pick, const TraversalState& state, int item,
                       const SimpleMesh& mesh, const mat4<float>& world) {
    const mat4<double> toWorld = widen(world);
    const AIndexBuffer* indices = mesh.IndexBuffer();
    const std::vector<Cut> cuts = pick.CutsOf(*state.Item(item));
    double best = pick.tolerance;
    int found = -1;
    Point3 place;
    for (int i = 0; i < mesh.PrimitiveCount(); ++i) {
      vec4<double> ends[2];
      Point3 points[2];
      bool isWhole = true;
      for (int k = 0; k < 2 && isWhole; ++k) {
        const unsigned vertex = indices ? indices->Index(2 * i + k) : 2 * i + k;
        isWhole = vertex < unsigned(mesh.VertexBuffer()->VertexCount());
        if (!isWhole) break;
        points[k] = transformPoint(position(mesh, vertex), toWorld);
        ends[k] = vec4<double>{points[k].x, points[k].y, points[k].z, 1} * pick.toPixels;
      }
      if (!isWhole || ends[0].w <= 0 || ends[1].w <= 0) continue;
      const vec2<double> a{ends[0].x / ends[0].w, ends[0].y / ends[0].w};
      const vec2<double> b{ends[1].x / ends[1].w, ends[1].y / ends[1].w}, ab = b - a;
      const vec2<double> p{pick.pixel.x, pick.pixel.y};
      const double size = dot(ab, ab);
      const double t = size > 0 ? std::clamp(dot(p - a, ab) / size, 0.0, 1.0) : 0;
      const vec2<double> gap = p - (a + ab * t);
      const Point3 nearest = points[0] + (points[1] - points[0]) * t;
      const double distance = std::sqrt(dot(gap, gap));
      if (distance > best || isCutOff(nearest, cuts)) continue;
      best = distance;
      found = i;
      place = nearest;
    }
    if (found >= 0) Add(pick, state, item, 0, found, 0, 0, place);
    return found >= 0;
  }

  static bool FindByPlanes(const Pick& pick, const TraversalState& state, int item,
                           const SimpleMesh& mesh, const mat4<float>& world) {
    const bool isLine = mesh.PrimitiveType() == kLineList;
    const AIndexBuffer* indices = mesh.IndexBuffer();
    const mat4<double> toWorld = widen(world);
    const std::vector<Cut> cuts = pick.CutsOf(*state.Item(item));
    const ShownSides sides(pick, *state.Item(item), toWorld);
    thread_local std::vector<Point3> sPolygon;
    for (int i = 0; i < mesh.PrimitiveCount(); ++i) {
      unsigned corners[3];
      if (isLine) {
        for (int k = 0; k < 2; ++k) corners[k] = indices ? indices->Index(2 * i + k) : 2 * i + k;
        if (std::max(corners[0], corners[1]) >= unsigned(mesh.VertexBuffer()->VertexCount()))
          continue;
      } else if (!mesh.Triangle(i, corners)) {
        continue;
      }
      sPolygon.clear();
      Point3 points[3];
      for (int k = 0; k < (isLine ? 2 : 3); ++k) {
        points[k] = position(mesh, corners[k]);
        sPolygon.push_back(transformPoint(points[k], toWorld));
      }
      if (!isLine && !sides.Has(points)) continue;
      bool isInside = true;
      for (int k = 0; k < pick.planes.count && isInside; ++k)
        isInside = cut(sPolygon, pick.planes.planes[k]);
      if (!isInside || !cutOff(sPolygon, cuts)) continue;
      Add(pick, state, item, isLine ? 0 : Intersection::kTriangleHit, i, 0, 0, sPolygon[0]);
      return true;
    }
    return false;
  }
};

}  // namespace

void registerPickAgents() {
  registerAgent(u"RegionCullingAgent", new RegionCullingAgent);
  registerAgent(u"SWPickAgent", new SWPickAgent);
}

SelectionStage::SelectionStage(AVirtualDevice* device) : mDevice(device) {}

void SelectionStage::Initialize(bool) {
  const struct {
    const char16_t* name;
    AParameter::EType type;
  } arguments[] = {
      {u"Camera", AParameter::kCamera},
      {u"Selection Context", AParameter::kPointer},
      {u"List of Agent Strings", AParameter::kStringList},
      {u"Intersection List", AParameter::kPointer},
      {u"Selection Region", AParameter::kPointer},
      {u"World", AParameter::kWorld},
      {u"Cuts", AParameter::kPointer},
  };
  for (const auto& [name, type] : arguments)
    if (mArguments.Find(Intern(name)) < 0)
      mArguments.Add(new AParameter(Intern(name), nullptr, type, false, 0));
}

bool SelectionStage::Run(double, void*) {
  if (mArguments.Count() == 0) return false;
  const auto argument = [&](const char16_t* name) { return mArguments.Get(Intern(name)); };
  IRenderCamera* camera = argument(u"Camera")->AsCamera();
  const auto* context = static_cast<SelectionContext*>(argument(u"Selection Context")->AsPointer());
  const auto* region = static_cast<ISelectionRegion2D*>(argument(u"Selection Region")->AsPointer());
  auto* found = static_cast<IIntersectionList*>(argument(u"Intersection List")->AsPointer());
  IWorld* world = argument(u"World")->AsWorld();
  if (!camera || !context || !region || !found || !world) return false;
  std::optional<Pick> pick = makePick(*camera, *context, *region, *found);
  if (!pick) return false;
  pick->cuts = static_cast<const ICuts*>(argument(u"Cuts")->AsPointer());

  const StringList& names = argument(u"List of Agent Strings")->AsStringArray();
  if (!std::equal(names.begin(), names.end(), mAgentNames.begin(), mAgentNames.end())) {
    mAgentNames = names;
    mPipeline.Agents(ListOfAgents(names));
  }
  // Nodes may need a device to build what they show.
  const AutoPtr<ADrawContext> draw(
      new ADrawContext(mDevice ? mDevice.Get() : Sys::mDrawManager->VirtualDevice()));
  camera->Activate(*draw);
  draw->AddVoidAttachment(Pick::Name(), &*pick);
  mPipeline.Run(*draw, TraversalState::NewTraversalState(), world);
  return true;
}

}  // namespace QVR::Graphics
