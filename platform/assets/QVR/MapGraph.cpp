#include "QVR/MapGraph.h"

#include <cmath>
#include <numbers>

#include "platform/graphics/library/Builder.h"

namespace QVR::QMX {
namespace {

constexpr float kFeaturesPerRepeat = 8;
// In one material. With shadows and environment, the pictures use up the device's 32 textures.
constexpr int kMostMaps = 32, kMostPictures = 12;
constexpr int kPatternPixels = 512, kMostPixels = 1024;  // along a side of a baked map

constexpr char kFlatPlace[] = R"(float3 assetFlatPlace(float3 U0, float3 u, float3 v) {
  return float3(dot(float3(U0.xy, 1.0), u), dot(float3(U0.xy, 1.0), v), 0.0);
})";
// Of a pixel that the part covers only in part, the middle may lie beyond its edge. There often
// begins another field of the pattern: then the place within the part counts, unless that lies on
// the very border of the fields, where rounding decides.
constexpr char kPatternPlace[] = R"(float3 assetPatternPlace(float3 middle, float3 inside,
    float3 fields) {
  float2 from = middle.xy * fields.xy, to = inside.xy * fields.xy;
  float2 border = max(floor(from), floor(to)), isOther = abs(floor(to) - floor(from));
  float2 isInside = step(0.004 * abs(to - from), abs(to - border)) * min(isOther, 1.0);
  return float3(lerp(middle.xy, inside.xy, isInside), 0.0);
})";
constexpr char kInside[] = "float3 assetInside(float3 U0Inside) { return U0Inside; }";
constexpr char kBeside[] = R"(float3 assetBeside(float3 at, float3 pixels) {
  return at + pixels.x * ddx(at) + pixels.y * ddy(at);
})";
// In the directions of the part, but the lengths of the scene: groups scale parts to its unit.
constexpr char kScenePoint[] = R"(float3 assetScenePoint(float3 Pm, float4x4 world) {
  return Pm * float3(length(world[0].xyz), length(world[1].xyz), length(world[2].xyz));
})";
constexpr char kSolidPlace[] = R"(float3 assetSolidPlace(float3 Pm, float3 offset, float size) {
  return (Pm - offset) / size;
})";
constexpr char kCut[] = R"(float3 assetCut(float3 uv, float scale) {
  return float3(uv.x, 0.0, uv.y) * scale;
})";
constexpr char kShare[] = "float4 assetShare(float4 value) { return saturate(value); }";
constexpr char kEdge[] = R"(float4 assetEdge(float4 color, float3 at, float3 ends, float4 beyond) {
  float2 outside = float2(greaterThan(abs(at.xy - 0.5), float2(0.5)));
  return dot(outside, ends.xy) > 0.0 ? beyond : color;
})";
constexpr char kPicture[] =
    R"(float4 assetPicture(texture2D map, sampler2D samp, float3 at, float amount, float invert) {
  float3 color = tex2D(samp, float2(at.x, 1.0 - at.y)).rgb;
  return float4(lerp(color, 1.0 - color, invert) * amount, 1.0);
})";

// Each pattern lies between two colours.
constexpr char kChecker[] = R"(float4 assetChecker(float3 at, float4 first, float4 second) {
  float2 side = step(0.5, frac(at.xy));
  return lerp(first, second, abs(side.x - side.y));
})";
constexpr char kGradient[] =
    R"(float4 assetGradient(float3 at, float4 first, float4 second, float radial) {
  float2 f = frac(at.xy);
  return lerp(first, second, radial > 0.0 ? saturate(2.0 * length(f - 0.5)) : f.x);
})";
// "bricks" holds columns, rows, the mortar's share of a cell and the shift of every second row.
// Mortar counts by its share of two pixels: a relief of them is found by the differences within
// pairs of pixels, which miss a step that lies between two pairs.
constexpr char kTile[] = R"(float4 assetTile(float3 at, float4 brick, float4 mortar, float4 bricks,
    float variance, float seed) {
  float2 p = frac(at.xy) * bricks.xy;
  p.x = mod(p.x + mod(floor(p.y), 2.0) * bricks.w, bricks.x);
  float2 pixel = max(max(abs(ddx(at.xy)), abs(ddy(at.xy))) * bricks.xy, float2(1e-5));
  float2 joint = frac(p + 0.5 * bricks.z), from = joint - pixel, to = joint + pixel;
  float2 mortarBelowFrom = floor(from) * bricks.z + min(frac(from), float2(bricks.z));
  float2 mortarBelowTo = floor(to) * bricks.z + min(frac(to), float2(bricks.z));
  float2 left = 1.0 - saturate((mortarBelowTo - mortarBelowFrom) / (2.0 * pixel));
  float shade = 1.0 + variance * (2.0 * assetHash(float3(floor(p), seed)) - 1.0);
  return lerp(mortar, float4(brick.rgb * shade, 1.0), left.x * left.y);
})";
// "noise" holds the type, the number of octaves and the two thresholds.
constexpr char kNoise[] =
    R"(float4 assetNoiseMap(float3 at, float4 first, float4 second, float4 noise, float phase) {
  float sum = 0.0, frequency = 1.0;
  for (float octave = 0.0; octave < (noise.x < 1.0 ? 1.0 : noise.y); octave += 1.0) {
    float value = (2.0 * assetNoise(at * frequency + phase + 17.0 * octave) - 1.0) / frequency;
    sum += noise.x < 2.0 ? value : abs(value);
    frequency *= 2.0;
  }
  float share = noise.x < 2.0 ? 0.5 * sum + 0.5 : sum;
  return lerp(first, second, saturate((share - noise.z) / max(noise.w - noise.z, 1e-6)));
})";
constexpr char kMarble[] =
    R"(float4 assetMarble(float3 at, float4 stone, float4 vein, float veinShare) {
  float swirl = 0.0;
  for (float frequency = 1.0; frequency < 20.0; frequency *= 2.0)
    swirl += assetNoise(at * frequency) / frequency;
  float fromVein = abs(2.0 * frac(at.x + 0.5 * at.z + swirl) - 1.0);
  return lerp(vein, stone, saturate(fromVein / max(2.0 * veinShare, 1e-6)));
})";
constexpr char kSpeckle[] = R"(float4 assetSpeckle(float3 at, float4 ground, float4 grain) {
  return lerp(ground, grain, smoothstep(0.55, 0.7, assetNoise(at)));
})";
constexpr char kWave[] = R"(float4 assetWave(float3 at, float4 first, float4 second) {
  return lerp(first, second, 0.5 - 0.5 * cos(6.283185307 * length(at)));
})";
// A ring darkens slowly through its year and ends abruptly. The grain is stretched along z.
constexpr char kWood[] =
    R"(float4 assetWood(float3 at, float4 early, float4 late, float distortion) {
  float year = frac(length(at.xy) + 4.0 * distortion * assetNoise(at * float3(0.4, 0.4, 0.1)));
  return lerp(early, late, smoothstep(0.2, 0.9, year) - smoothstep(0.9, 1.0, year));
})";

vec3<float> endsOf(const AssetValues& map) {
  return {float(!map.flag(u"map_RepeatU", true)), float(!map.flag(u"map_RepeatV", true)), 0};
}

// Of a flat pattern, in a repeat along u and v.
vec3<float> fieldsOf(const AssetValues& map) {
  if (map.kind() == "Checker") return {2, 2, 0};
  if (map.kind() != "Tile") return {1, 1, 0};
  const TileSettings tile(map);
  return {tile.columns, tile.rows, 0};
}

// Draws over the whole of a new target, and leaves the device as it was.
krPicture::Picture draw(AVirtualDevice& device, EffectInstance* effect, int width, int height) {
  device.BeginFrame();
  const AutoPtr<ATarget> formerColor(device.Target(0)), formerDepth(device.DepthTarget());
  const vec4<float> formerViewport = device.Viewport();
  ATarget* const target = device.Caches()->Targets()->AcquireTarget(
      width, height, kFormatRGBA32F, kMultiSampleNone, 0, 1, false, 0, false, false, false);
  device.SetTargets(1, &target, nullptr);
  device.Viewport({0, 0, 1, 1});
  StateSetter states(&device);
  for (const char16_t* name : {u"FillNoCull", u"ZOff", u"BlendOff"})
    states.RenderState(Intern(name));
  states.Commit();

  const AutoPtr<ADrawContext> context(new ADrawContext(&device));
  AutoPtr<ARenderCamera>(new ARenderCamera)->Activate(*context);
  const float corners[] = {-1, -1, 0.5, 3, -1, 0.5, -1, 3, 0.5};
  DrawManager().DrawIndexedPrimitive(*context, kTriangleList, 3, corners, effect, false, nullptr, 0,
                                     nullptr, nullptr, 0, nullptr, nullptr);
  context->TerminateEffect();
  krPicture::Picture picture{width, height, true, true, {}, {}};
  const auto* const pixels =
      static_cast<const float*>(target->Surface(0)->Lock(kLockRead, nullptr));
  picture.floats.assign(pixels, pixels + std::size_t(4) * width * height);
  target->Surface(0)->Unlock();

  states.Restore();
  ATarget* const former = formerColor;
  device.SetTargets(former ? 1 : 0, &former, formerDepth);
  device.Viewport(formerViewport);
  target->EndUse();
  device.EndFrame();
  return picture;
}

}  // namespace

Placement Placement::inverse() const {
  const float scale = 1 / (u.x * v.y - u.y * v.x);
  return {vec3<float>{v.y, -u.y, u.y * v.z - v.y * u.z} * scale,
          vec3<float>{-v.x, u.x, v.x * u.z - u.x * v.z} * scale};
}

Placement Placement::after(const Placement& first) const {
  const auto row = [&](const vec3<float>& own) {
    return first.u * own.x + first.v * own.y + vec3<float>{0, 0, own.z};
  };
  return {row(u), row(v)};
}

bool isFlat(const AssetValues& map) {
  const std::string kind = map.kind();
  return kind == "UnifiedBitmap" || kind == "Checker" || kind == "Gradient" || kind == "Tile";
}

Placement placementOf(const AssetValues& map) {
  const float unit = map.centimetresPerTextureUnit();
  if (!isFlat(map)) {
    const float scale = unit / (kFeaturesPerRepeat * map.size(u"map_Size"));
    return {{scale, 0, 0}, {0, scale, 0}};
  }
  const float angle = map.number(u"map_Angle", 0, -1e6f, 1e6f) * std::numbers::pi_v<float> / 180;
  const Placement shifted{{unit, 0, -map.length(u"map_OffsetU", 0)},
                          {0, unit, -map.length(u"map_OffsetV", 0)}};
  const Placement turned{
      vec3<float>{std::cos(angle), std::sin(angle), 0} * (1 / map.size(u"map_Width")),
      vec3<float>{-std::sin(angle), std::cos(angle), 0} * (1 / map.size(u"map_Height"))};
  return turned.after(shifted);
}

std::array<Channel, 2> colorsOf(const AssetValues& map, bool isLight) {
  const auto colorOf = [&](const char16_t* name, float grey) {
    return Channel{map.color(name, {grey, grey, grey, 1}, isLight), map.map(name), isLight};
  };
  return {colorOf(u"map_Color1", 0), colorOf(u"map_Color2", 1)};
}

Operand MapGraph::valueOf(const Channel& channel) {
  if (!channel.map || ++mMapCount > kMostMaps) return channel.value;
  const AssetValues& map = *channel.map;
  const Operand at = placeIn(map);
  AFragment* color = nullptr;
  if (map.kind() == "UnifiedBitmap") {
    color = picture(map, at, channel.isLight);
  } else {
    const auto colors = colorsOf(map, channel.isLight);
    const Operand first = valueOf(colors[0]), second = valueOf(colors[1]);
    color = pattern(map, at, first, second);
  }
  if (!color) return channel.value;
  AFragment* const whole = channel.isShare ? mGraph.add(kShare, {color}) : color;
  if (endsOf(map) == vec3<float>{}) return whole;
  return mGraph.add(kEdge, {whole, at, endsOf(map), channel.value});
}

Operand MapGraph::sharesOf(const AssetValues& map) {
  const vec4<float> red{1, 0, 0, 1}, green{0, 1, 0, 1}, blue{0, 0, 1, 1};
  AFragment* const shares = pattern(map, placeIn(map), red, green);
  return shares ? Operand(shares) : blue;
}

Operand MapGraph::placeIn(const AssetValues& map) {
  const Operand place = placeOfPixel(map);
  return mBeside == vec3<float>{} ? place : mGraph.add(kBeside, {place, mBeside});
}

Operand MapGraph::placeOfPixel(const AssetValues& map) {
  if (!isFlat(map)) return solidPlace(map, map.extent(u"map_Size"));
  if (map.kind() == "UnifiedBitmap") return repeatsOf(map);
  if (!std::holds_alternative<std::monostate>(mCoordinates.source)) return repeatsOf(map);
  const Placement placement = placementOf(map);
  AFragment* const inside =
      mGraph.add(kFlatPlace, {mGraph.add(kInside, {}), placement.u, placement.v});
  return mGraph.add(kPatternPlace, {repeatsOf(map), inside, fieldsOf(map)});
}

Operand MapGraph::repeatsOf(const AssetValues& map) {
  if (!isFlat(map)) return solidPlace(map, kFeaturesPerRepeat * map.extent(u"map_Size"));
  const Placement placement = placementOf(map);
  return mGraph.add(kFlatPlace, {mCoordinates, placement.u, placement.v});
}

AFragment* MapGraph::solidPlace(const AssetValues& map, float size) {
  if (std::holds_alternative<std::monostate>(mPoint.source)) {
    FragmentBuilder point(u"assetScenePoint", kScenePoint);
    mPoint = mGraph.add(point.Semantic("world").Fragment(), {});
  }
  const vec3<float> offset{map.position(u"map_OffsetX"), map.position(u"map_OffsetY"),
                           map.position(u"map_OffsetZ")};
  return mGraph.add(kSolidPlace, {mPoint, offset, size});
}

AFragment* MapGraph::picture(const AssetValues& map, Operand at, bool isLight) {
  if (++mPictureCount > kMostPictures) return nullptr;
  AVirtualDevice& device = mGraph.device;
  ASimpleTexture* const raster =
      AcquireTexture(&device, Intern(map.pictureFile().c_str()), 0, -1, 0, 0);
  if (!raster) return nullptr;
  auto* const texture = new TextureInstance(raster);
  texture->LinearizeSRGB(isLight && map.settings().linearize &&
                         device.IsLinearizable(raster->Format()));
  return mGraph.add(
      kPicture,
      {texture, AcquireSamplerState(&device, kFilterOnParts, kAddressRepeat), at,
       map.number(u"unifiedbitmap_Amount", 1, 0, 100), float(map.flag(u"unifiedbitmap_Invert"))});
}

AFragment* MapGraph::pattern(const AssetValues& map, Operand at, Operand first, Operand second) {
  const std::string kind = map.kind();
  mHasSteps |= kind == "Checker" || kind == "Gradient" || kind == "Speckle" || kind == "Marble" ||
               kind == "Wood";
  if (kind == "Checker") return mGraph.add(kChecker, {at, first, second});
  if (kind == "Speckle") return mGraph.add(kSpeckle, {at, first, second});
  if (kind == "Wave") return mGraph.add(kWave, {at, first, second});
  if (kind == "Gradient")
    return mGraph.add(kGradient, {at, first, second, map.number(u"map_Shape", 0)});
  if (kind == "Marble")
    return mGraph.add(kMarble, {at, first, second, map.number(u"map_VeinShare", 0)});
  if (kind == "Wood")
    return mGraph.add(kWood, {at, first, second, map.number(u"map_Distortion", 0, 0, 100)});
  if (kind == "Noise") {
    const NoiseSettings n(map);
    return mGraph.add(kNoise,
                      {at, first, second, vec4<float>{n.type, n.levels, n.low, n.high}, n.phase});
  }
  if (kind != "Tile") return nullptr;
  const TileSettings t(map);
  return mGraph.add(kTile, {at, first, second, vec4<float>{t.columns, t.rows, t.gap, t.rowShift},
                            t.variance, t.seed});
}

NoiseSettings::NoiseSettings(const AssetValues& map)
    : type(map.number(u"map_NoiseType", 0, 0, 2)),
      levels(map.number(u"map_Levels", 1, 1, 12)),  // finer octaves lie within any pixel
      low(map.number(u"map_ThresholdLow", 0)),
      high(map.number(u"map_ThresholdHigh", 1)),
      phase(map.number(u"map_Phase", 0, -1e4f, 1e4f)) {}

TileSettings::TileSettings(const AssetValues& map)
    : columns(map.number(u"map_Columns", 1, 1, 1e4f)),
      rows(map.number(u"map_Rows", 1, 1, 1e4f)),
      gap(map.number(u"map_GapShare", 0)),
      rowShift(map.number(u"map_RowShift", 0)),
      variance(map.number(u"map_ColorVariance", 0)),
      seed(map.number(u"map_Seed", 0, -1e6f, 1e6f)) {}

krPicture::Picture bake(AVirtualDevice& device, const Channel& channel, float repeats,
                        bool asShares) {
  const AssetValues& map = *channel.map;
  int width = kPatternPixels, height = kPatternPixels;
  if (krPicture::Picture file; krPicture::describe(map.pictureFile().c_str(), file)) {
    width = std::min(file.width, kMostPixels);
    height = std::min(file.height, kMostPixels);
  }
  // The triangle's own position runs from -1 to 1 over the target.
  ShaderGraph graph(device);
  AFragment* const position = graph.add(kSolidPlace, {{}, -1.f, 2 / repeats});
  const Placement back = placementOf(map).inverse();
  AFragment* const coordinates = graph.add(kFlatPlace, {position, back.u, back.v});
  const char16_t* const side = isFlat(map) ? u"map_Width" : u"map_Size";
  const float sceneUnitsPerCentimetre = map.extent(side) / map.size(side);
  const float cutScale = map.centimetresPerTextureUnit() * sceneUnitsPerCentimetre;
  MapGraph maps(graph, coordinates, graph.add(kCut, {coordinates, cutScale}));
  AFragment* const color = graph.add("float4 assetBaked(float4 color) { return color; }",
                                     {asShares ? maps.sharesOf(map) : maps.valueOf(channel)});
  const AutoPtr<EffectInstance> effect(graph.instantiate(color, nullptr, nullptr));
  return draw(device, effect, width, height);
}

}  // namespace QVR::QMX
