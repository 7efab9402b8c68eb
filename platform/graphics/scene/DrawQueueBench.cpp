// How many pixels show clear things in a wrong order, by kind of scene, without and with 4 samples.
// Each wall dims what lies behind it and adds a colour of its own, so that a pixel's colour tells
// the order of the walls that its ray meets.
#include <array>
#include <cstdio>
#include <cstring>
#include <map>
#include <numbers>
#include <random>
#include <span>

#include "QVR/Scene.h"
#include "platform/graphics/objects/Widen.h"

namespace QVR::Graphics {
namespace {

using Point = vec3<double>;
using Color = vec3<float>;
using Wall = std::vector<std::array<Point, 3>>;
using Scene = std::vector<Wall>;
using Outline = std::vector<vec2<double>>;  // radii and heights

template <class Change>
Wall changed(Wall wall, const Change& change) {
  for (auto& triangle : wall)
    for (Point& p : triangle) p = change(p);
  return wall;
}
Wall moved(const Point& by, const Wall& wall) {
  return changed(wall, [&](const Point& p) { return p + by; });
}
Wall tilted(double angle, const Wall& wall) {  // about x
  const double c = std::cos(angle), s = std::sin(angle);
  return changed(wall, [&](const Point& p) {
    return Point{p.x, c * p.y - s * p.z, s * p.y + c * p.z};
  });
}

// An outline that runs upwards gives a wall that faces outwards.
Wall turned(const Outline& outline, int sides = 24) {
  const auto at = [&](std::size_t row, int side) {
    const double angle = 2 * std::numbers::pi * (side % sides + 0.5) / sides;
    const auto [radius, height] = outline[row];
    return Point{radius * std::cos(angle), radius * std::sin(angle), height};
  };
  Wall wall;
  for (std::size_t row = 1; row < outline.size(); ++row)
    for (int side = 0; side < sides; ++side) {
      const Point a = at(row - 1, side), b = at(row, side + 1);
      wall.push_back({a, at(row - 1, side + 1), b});
      wall.push_back({a, b, at(row, side)});
    }
  return wall;
}
Wall tube(double radius, double height) { return turned({{radius, 0}, {radius, height}}); }
Wall cup(double radius, double height) { return turned({{0, 0}, {radius, 0}, {radius, height}}); }
Wall can(double radius, double height) {
  return turned({{0, 0}, {radius, 0}, {radius, height}, {0, height}});
}
Wall box(const Point& size, bool hasLid = true) {
  const double side = std::numbers::sqrt2 / 2;
  Outline outline{{0, 0}, {side, 0}, {side, 1}, {0, 1}};
  if (!hasLid) outline.pop_back();
  return changed(turned(outline, 4), [&](const Point& p) {
    return Point{p.x * size.x, p.y * size.y, p.z * size.z};
  });
}
Wall pane(double width, double height, double angle = 0) {
  const double x = width / 2 * std::cos(angle), y = width / 2 * std::sin(angle);
  const Point a{-x, -y, 0}, b{x, y, 0}, c{x, y, height}, d{-x, -y, height};
  return {{a, b, c}, {a, c, d}};
}
Wall arc(double middle, double radius, double from, double to) {
  Outline outline;
  for (int i = 0; i <= 12; ++i) {
    const double angle = std::numbers::pi * (from + (to - from) * i / 12);
    outline.push_back({middle + radius * std::cos(angle), radius * std::sin(angle)});
  }
  return turned(outline);
}
Wall ball(double radius) { return arc(0, radius, -0.5, 0.5); }
Wall ring(double radius, double breadth) { return arc(radius, breadth, 0, 2); }

struct Kind {
  const char* name;
  Scene walls;
  int numFixed;  // the others are shifted to any side
  bool isSeenFromWithin = false;
  Scene shapes = walls;  // that the walls stand for, in case these are coarse
};
const Wall kBottle = turned({{0, 0}, {20, 0}, {20, 60}, {7, 75}, {7, 90}});
// Two bent things that touch, meshed with so many sides each. Right is what fine ones show.
Kind meshedApart(const char* name, int sides, int others, Scene (*pair)(int, int, double gap)) {
  return {name, pair(sides, others, 0), 2, false, pair(200, 200, 0.02)};
}
Scene drink(int sides, int others, double gap) {
  return {turned({{0, 0}, {30, 0}, {30, 70}}, sides),
          turned({{0, gap}, {30 - gap, gap}, {30 - gap, 45}, {0, 45}}, others)};
}
Scene sleeve(int sides, int others, double gap) {
  return {turned({{0, 0}, {30, 0}, {30, 70}, {0, 70}}, sides),
          turned({{30 + gap, 10}, {30 + gap, 50}}, others)};
}
Scene label(int sides, int others, double gap) {
  Scene scene = sleeve(sides, others, gap);
  std::erase_if(scene[1], [](const auto& t) { return t[0].y + t[1].y + t[2].y < 0; });
  return scene;
}
const Wall kBoard = box({100, 60, 3});
const Wall kTable =
    turned({{0, 0}, {70, 0}, {74, 1}, {77, 3}, {78, 6}, {77, 9}, {74, 11}, {70, 12}, {0, 12}});
const Kind kKinds[] = {
    {"drinks in glasses", {cup(30, 70), can(30, 40)}, 2},
    {"straws in drinks",
     {cup(25, 60), moved({0, 0, 0.5}, can(24.5, 40)), moved({0, 0, 3}, tilted(0.2, tube(2, 90))),
      moved({3, 0, 3}, tilted(-0.1, tube(2, 90)))},
     2},
    {"vases in cases",
     {box({140, 100, 80}), moved({-45, 0, 0}, cup(12, 40)), moved({0, 0, 2}, cup(8, 60)),
      moved({45, 0, 0}, turned({{0, 0}, {6, 0}, {12, 40}}))},
     1},
    {"cups on tilted trays",
     {tilted(0.3, can(80, 8)), tilted(0.3, moved({-45, 0, 8}, cup(12, 30))),
      tilted(0.3, moved({0, 20, 8}, cup(16, 20))), tilted(0.3, moved({45, 0, 8}, cup(8, 40)))},
     4},
    {"labels on and in bottles",
     {kBottle, moved({0, 0, 10}, tube(20.3, 30)), moved({0, 0, 42}, tube(19.7, 10))},
     3},
    {"panes behind each other",
     {pane(150, 80), moved({0, 0.6, 0}, pane(150, 80)), moved({0, 30, 0}, pane(80, 60, 0.1)),
      moved({0, -30, 0}, pane(100, 90)), moved({0, -50, 0}, pane(50, 50))},
     2},
    {"panes across each other",
     {pane(150, 80), pane(150, 80, 0.8), pane(150, 80, 1.6), tilted(0.4, pane(150, 80, 2.4))},
     0},
    {"aquariums",
     {box({140, 80, 60}, false), box({140, 80, 45}), moved({-40, 0, 20}, ball(6)),
      moved({0, 0, 20}, ball(6)), moved({40, 0, 20}, ball(6))},
     2},
    {"marbles in bowls",
     {turned({{0, 0}, {30, 4}, {50, 16}, {60, 36}}), moved({-20, -20, 18}, ball(9)),
      moved({20, -20, 18}, ball(6)), moved({-20, 20, 18}, ball(7)), moved({20, 20, 18}, ball(8))},
     1},
    {"tubes in tubes",
     {tube(50, 40), moved({0, 0, -20}, tube(38, 90)), tube(26, 60),
      moved({0, 0, 20}, tube(12, 60))},
     4},
    {"posts through shelves",
     {moved({0, 0, 10}, box({140, 60, 3})), moved({0, 0, 35}, box({140, 60, 3})),
      moved({0, 0, 60}, box({140, 60, 3})), moved({-55, 0, 0}, can(8, 80)), can(4, 80),
      moved({55, 0, 0}, can(6, 80))},
     3},
    {"rings round bottles",
     {kBottle, moved({0, 0, 15}, ring(30, 2)), moved({0, 0, 40}, tilted(0.5, ring(45, 3))),
      moved({0, 0, 80}, tilted(-0.3, ring(25, 2)))},
     4},
    {"chains",
     {moved({-50, 0, 30}, ring(20, 4)), moved({-25, 0, 30}, tilted(1.5, ring(20, 3))),
      moved({0, 0, 30}, ring(20, 2)), moved({25, 0, 30}, tilted(1.5, ring(20, 4)))},
     4},
    {"glasses on long tables",
     {moved({40, 0, 0}, box({300, 50, 4})), moved({-70, 0, 4}, cup(8, 20)),
      moved({-20, 0, 4}, cup(5, 30)), moved({30, 0, 4}, cup(10, 10)),
      moved({80, 0, 4}, cup(8, 25))},
     1},
    {"balls across each other",
     {moved({-40, 0, 30}, ball(30)), moved({-15, 0, 30}, ball(20)), moved({15, 0, 30}, ball(40)),
      moved({40, 0, 30}, ball(25))},
     0},
    meshedApart("drinks meshed apart", 24, 31, drink),
    meshedApart("dense drinks", 12, 60, drink),
    meshedApart("coarse drinks", 60, 12, drink),
    meshedApart("sleeves meshed apart", 24, 31, sleeve),
    meshedApart("dense sleeves", 12, 60, sleeve),
    meshedApart("coarse sleeves", 60, 12, sleeve),
    meshedApart("labels meshed apart", 24, 31, label),
    {"boards on each other",
     {kBoard, moved({0, 0, 3.1}, kBoard), moved({0, 0, 6.5}, kBoard),
      moved({0, 0, 9.5}, cup(10, 30))},
     3},
    {"cups on round tables",
     {kTable, moved({-40, 0, 12}, cup(12, 30)), moved({0, 20, 12}, cup(16, 20)),
      moved({40, 0, 12}, cup(8, 40))},
     1},
    {"sheets beside the view",
     {moved({0, -50, 0}, pane(300, 60)), moved({0, -53, 0}, pane(300, 60))},
     2},
    {"greenhouses from within",
     {box({300, 260, 90}), moved({-80, -60, 0}, cup(16, 40)), moved({0, -60, 0}, cup(8, 70)),
      moved({80, 60, 0}, cup(12, 30)), moved({0, 60, 0}, cup(6, 50))},
     1,
     true},
};

struct Dice {
  double between(double a, double b) { return a + (b - a) * (random() / 4294967296.0); }
  std::mt19937 random;
};

constexpr float kOpacity = 0.4f;
Color colorOf(int wall) {
  return {wall % 3 / 2.f, wall / 3 % 3 / 2.f, (wall + wall / 3) % 3 / 2.f};
}

struct Hit {
  double place;  // from 0 at the near plane to 1 at the far one
  int wall;
};
// Rounding doesn't tell which of them is the nearer one.
bool areTogether(const Hit& a, const Hit& b) {
  return std::abs(a.place - b.place) < 1e-5 * a.place;
}

// The slow way to a pixel: all walls along its ray, from far to near.
class RayCaster {
 public:
  RayCaster(const Scene& scene, const IRenderCamera& camera)
      : m_scene(scene),
        m_toWorld(inverse(widen(camera.ViewMatrix()->mMatrix.mMatrix) *
                          widen(camera.ProjMatrix()->mMatrix.mMatrix))) {}

  std::vector<Hit> at(double x, double y) const {  // as shares of the picture
    const auto onRay = [&](double depth) {
      const vec4<double> p = vec4<double>{2 * x - 1, 1 - 2 * y, depth, 1} * m_toWorld;
      return Point{p.x, p.y, p.z} * (1 / p.w);
    };
    const Point from = onRay(0), ray = onRay(1) - from;
    std::vector<Hit> hits;
    for (int wall = 0; wall < int(m_scene.size()); ++wall)
      for (const auto& [a, b, c] : m_scene[wall]) {
        const Point ab = b - a, ac = c - a, p = cross(ray, ac), s = from - a, q = cross(s, ab);
        const double scale = 1 / dot(ab, p), u = dot(s, p) * scale, v = dot(ray, q) * scale;
        const double place = dot(ac, q) * scale;
        if (u >= 0 && v >= 0 && u + v <= 1 && place > 0 && place < 1) hits.push_back({place, wall});
      }
    std::ranges::sort(hits, std::greater(), &Hit::place);
    for (std::size_t i = 1; i < hits.size(); ++i)
      if (areTogether(hits[i - 1], hits[i]) && hits[i].wall < hits[i - 1].wall)
        std::swap(hits[i - 1], hits[i]);
    return hits;
  }

 private:
  const Scene& m_scene;
  const mat4<double> m_toWorld;
};

// Of walls in the same place either may be the nearer one.
bool canLookLike(const Color& seen, std::span<const Hit> hits, const Color& behind = {1, 1, 1}) {
  const auto before = [](const Hit& hit, const Color& color) {
    return color * (1 - kOpacity) + colorOf(hit.wall) * kOpacity;
  };
  if (hits.empty()) return length(seen - behind) < 0.04f;
  if (canLookLike(seen, hits.subspan(1), before(hits[0], behind))) return true;
  return hits.size() > 1 && areTogether(hits[0], hits[1]) &&
         canLookLike(seen, hits.subspan(2), before(hits[0], before(hits[1], behind)));
}

// Its back faces are drawn first, as those of all clear parts.
class Part : public RenderItem {
  void Draw(ADrawContext& context, bool flag) override {
    AVirtualDevice& device = *context.VirtualDevice();
    const AutoPtr<ARasterizerState> before(device.RasterizerState());
    for (const ECullMode side : {kCullFront, kCullBack}) {
      RasterizerValues values = before->Values();
      if (values.cullMode != kCullNone && values.cullMode != side) continue;
      values.cullMode = side;
      device.RasterizerState(device.Caches()->RenderStates()->Acquire(values));
      RenderItem::Draw(context, flag);
    }
    device.RasterizerState(before);
  }
};

class Studio {
 public:
  Studio() {
    Toolkit::Initialize();
    ACreationParameters parameters;
    parameters.mDeviceName = Intern(u"VirtualDeviceGL");
    m_device = Sys::CreateVirtualDevice(parameters);
    const auto state = [&](const char16_t* name) {
      return m_device->Caches()->RenderStates()->Acquire(Intern(name));
    };
    m_device->RasterizerState(static_cast<ARasterizerState*>(state(u"MSAAFillNoCull")));
    m_device->DepthStencilState(static_cast<ADepthStencilState*>(state(u"ZLessNoW")));
    m_device->BlendState(static_cast<ABlendState*>(state(u"BlendMultOver")));
  }

  std::vector<Color> draw(const Scene& scene, ARenderCamera& camera, int size, int samples) {
    const auto acquire = [&](EFormat format) {
      return m_device->Caches()->Targets()->AcquireTarget(
          size, size, format, EMultiSampleType(samples), 0, 1, false, 0, false, false, false);
    };
    ATarget *const color = acquire(kFormatRGBA8), *const depth = acquire(kFormatDepthStencil);
    m_device->BeginFrame();
    m_device->SetTargets(1, &color, depth);
    m_device->Clear(kClearColor | kClearDepth, {1, 1, 1, 1}, 1, 0);
    const AutoPtr<ADrawContext> context(new ADrawContext(m_device));
    camera.Activate(*context);
    TraversalStateList list;
    for (std::size_t i = 0; i < scene.size(); ++i) add(list, scene[i], colorOf(int(i)));
    list.SortByDepth(camera);
    list.Draw(*context);
    m_device->EndFrame();

    std::vector<Color> pixels;
    int pitch;
    const auto* byte =
        static_cast<const unsigned char*>(color->Surface(0)->Lock(kLockRead, &pitch));
    for (int i = 0; i < size * size; ++i, byte += 4)
      pixels.push_back(Color{float(byte[0]), float(byte[1]), float(byte[2])} * (1 / 255.f));
    color->Surface(0)->Unlock();
    color->EndUse();
    depth->EndUse();
    return pixels;
  }

 private:
  // As files bring them: some have normals, smoothed over all edges.
  void add(TraversalStateList& list, const Wall& wall, const Color& color) {
    const auto keyOf = [](const Point& p) {
      return std::array{std::lround(p.x * 1000), std::lround(p.y * 1000), std::lround(p.z * 1000)};
    };
    std::map<std::array<long, 3>, Point> smooth;
    for (const auto& triangle : wall)
      for (const Point& p : triangle) {
        Point& sum = smooth[keyOf(p)];
        sum = sum + cross(triangle[1] - triangle[0], triangle[2] - triangle[0]);
      }
    std::vector<float> positions, normals;
    for (const auto& triangle : wall)
      for (const Point& p : triangle) {
        const Point normal = normalize(smooth[keyOf(p)]);
        positions.insert(positions.end(), {float(p.x), float(p.y), float(p.z)});
        normals.insert(normals.end(), {float(normal.x), float(normal.y), float(normal.z)});
      }
    VertexBufferBuilder vertices(nullptr);
    vertices.VertexFormat(FormatCache().Acquire(list.Count() % 2 ? kVertexPosition | kVertexNormal
                                                                 : kVertexPosition));
    vertices.SetVertices(int(positions.size() / 3), positions.data(), normals.data());
    const AutoPtr<SimpleMesh> mesh(
        new SimpleMesh(kTriangleList, vertices.ToVertexBuffer(0, 1, 4), nullptr, nullptr));
    auto* const look = static_cast<SolidEffectInstance*>(
        AcquireEffect(m_device, Intern(u"Stock_Solid"))->NewInstance());
    look->Color(color.x, color.y, color.z);
    look->Opacity(kOpacity);
    auto* const part = new Part;
    part->RenderGeometry(mesh);
    part->EffectInst(look);
    list.Add({part, nullptr, nullptr, mesh->ModelBox()});
  }

  AVirtualDevice* m_device;
};

// Half of the views are parallel ones.
AutoPtr<ARenderCamera> chooseCamera(bool isWithin, bool isParallel, Dice& dice) {
  constexpr float kFar = 100000;  // as cameras have it
  const double around = dice.between(0, 6.28), up = dice.between(-0.2, isWithin ? 0.2 : 1.2);
  const Point out{std::cos(around) * std::cos(up), std::sin(around) * std::cos(up), std::sin(up)};
  const Point eye = Point{0, 0, 30} + out * dice.between(isWithin ? 10 : 180, isWithin ? 90 : 320);
  const Point z = -out, x = normalize(cross(z, Point{0, 0, 1})), y = cross(x, z);
  mat4<float> view;
  for (int i = 0; i < 3; ++i)
    view.m[4 * i] = float(x[i]), view.m[4 * i + 1] = float(y[i]), view.m[4 * i + 2] = float(z[i]);
  view.m[12] = float(-dot(x, eye)), view.m[13] = float(-dot(y, eye));
  view.m[14] = float(-dot(z, eye));
  return new ARenderCamera(
      new SharedMatrix(view),
      new SharedMatrix(isParallel ? ADevMatrix::ComputeOrthoProjection(160, 160, 1, kFar, true)
                                  : ADevMatrix::ComputeFOVProjection(0.6f, 1, 1, kFar, true)));
}

constexpr int kSize = 48;

// Outlines and lines where walls cross don't count: there, parts of a pixel meet other walls.
bool isWrong(int pixel, const Color& seen, const std::vector<Hit>& hits, const RayCaster& rays,
             const RayCaster& drawn) {
  if (canLookLike(seen, hits)) return false;
  for (int i = 0; i < 81; ++i) {
    const double x = pixel % kSize + i % 9 / 8., y = pixel / kSize + i / 9 / 8.;
    if (!std::ranges::equal(hits, rays.at(x / kSize, y / kSize), {}, &Hit::wall, &Hit::wall) ||
        !std::ranges::is_permutation(hits, drawn.at(x / kSize, y / kSize), {}, &Hit::wall,
                                     &Hit::wall))
      return false;
  }
  return true;
}

struct Count {
  int wrong = 0, wrongWithSamples = 0, all = 0;
};

// Eight forms of the kind, each from five sides.
Count tryKind(const Kind& kind, Studio& studio) {
  Count count;
  for (int view = 0; view < 40; ++view) {
    Dice dice{std::mt19937(view / 5)};
    const Point stretch{dice.between(0.7, 1.3), dice.between(0.7, 1.3), dice.between(0.7, 1.3)};
    Scene scene, shapes;
    for (std::size_t i = 0; i < kind.walls.size(); ++i) {
      const bool isFixed = int(i) < kind.numFixed;
      const Point by = isFixed ? Point() : Point{dice.between(-9, 9), dice.between(-9, 9), 0};
      const auto place = [&](const Point& p) {
        return Point{(p.x + by.x) * stretch.x, (p.y + by.y) * stretch.y, p.z * stretch.z};
      };
      scene.push_back(changed(kind.walls[i], place));
      shapes.push_back(changed(kind.shapes[i], place));
    }
    dice.random.seed(view);
    const auto camera = chooseCamera(kind.isSeenFromWithin, view % 2, dice);
    const RayCaster rays(shapes, *camera), drawn(scene, *camera);
    const std::vector<Color> plain = studio.draw(scene, *camera, kSize, 1),
                             smooth = studio.draw(scene, *camera, kSize, 4);
    for (int i = 0; i < kSize * kSize; ++i) {
      const std::vector<Hit> hits = rays.at((i % kSize + 0.5) / kSize, (i / kSize + 0.5) / kSize);
      count.wrong += isWrong(i, plain[i], hits, rays, drawn);
      count.wrongWithSamples += isWrong(i, smooth[i], hits, rays, drawn);
      count.all += !hits.empty();
    }
  }
  return count;
}

void print(const char* name, const Count& count) {
  std::printf("%-28s %7d %7d of %8d\n", name, count.wrong, count.wrongWithSamples, count.all);
  std::fflush(stdout);
}

}  // namespace
}  // namespace QVR::Graphics

int main() {
  using namespace QVR::Graphics;
  Studio studio;
  Count all;
  for (const Kind& kind : kKinds) {
    const Count count = tryKind(kind, studio);
    print(kind.name, count);
    all = {all.wrong + count.wrong, all.wrongWithSamples + count.wrongWithSamples,
           all.all + count.all};
  }
  print("all", all);
}
