// The ray tracer's shaders take pictures, so each map is baked into one repeat and laid by the
// texture coordinates. A generic material also gets its maps as nodes, for the shaders that are
// made for certain graphs; each shader takes the uniforms that it knows.
#include "QVR/TracedMaterial.h"

#include <array>
#include <cmath>
#include <functional>
#include <random>
#include <unordered_map>

#include "QVR/MapGraph.h"
#include "zbq/texture.h"

namespace QVR::QMX {
namespace {

using BrixtelShaderInterface::AssetMaterial;
using BrixtelShaderInterface::InterfaceFactory;
using BrixtelShaderInterface::TextureRef;
using Conversion = std::function<float(float)>;  // from a map's value to the shader's

constexpr float kSchlickPower = 5;
// The shaders tilt a normal by 3.33 times the fall of red + green + blue over 0.001 repeats.
constexpr float kSlopeStep = 0.003f, kBumpScale = kBumpHeight / (3.33f * kSlopeStep);

zbq::Vec3f rgb(const vec4<float>& c) { return {c.x, c.y, c.z}; }
zbq::Vec4f rgba(const vec4<float>& c) { return {c.x, c.y, c.z, c.w}; }
zbq::Vec3f converted(const vec4<float>& c, const Conversion& convert) {
  return {convert(c.x), convert(c.y), convert(c.z)};
}
zbq::Mat3f matrix3(const Placement& p) {
  return {{p.u.x, p.v.x, 0, p.u.y, p.v.y, 0, p.u.z, p.v.z, 1}};
}
zbq::Mat4f matrix4(const Placement& p) {
  return {{p.u.x, p.v.x, 0, 0, p.u.y, p.v.y, 0, 0, 0, 0, 1, 0, p.u.z, p.v.z, 0, 1}};
}

zbq::TextureSettings textureSettings(const Channel& channel, const Conversion& convert = nullptr) {
  const AssetValues& map = *channel.map;
  const zbq::Vec3f beyond = convert ? converted(channel.value, convert) : rgb(channel.value);
  return {.file = map.pictureFile(),
          .wrapU = map.flag(u"map_RepeatU", true) ? zbq::kRepeat : zbq::kBorder,
          .wrapV = map.flag(u"map_RepeatV", true) ? zbq::kRepeat : zbq::kBorder,
          .border = {beyond.x, beyond.y, beyond.z, 1}};
}

// An asset is translated once for each appearance that has it, which with baked occlusion is once
// for each object; a baked map takes megabytes. So equal ones are one while anybody holds it.
std::shared_ptr<const krPicture::Picture> shared(krPicture::Picture picture) {
  static std::unordered_multimap<std::size_t, std::weak_ptr<const krPicture::Picture>> known;
  std::erase_if(known, [](const auto& entry) { return entry.second.expired(); });
  const std::size_t hash =
      std::hash<std::string_view>()({reinterpret_cast<const char*>(picture.floats.data()),
                                     picture.floats.size() * sizeof(float)});
  for (auto [entry, end] = known.equal_range(hash); entry != end; ++entry)
    if (auto other = entry->second.lock();
        other->width == picture.width && other->floats == picture.floats)
      return other;
  const auto made = std::make_shared<const krPicture::Picture>(std::move(picture));
  known.emplace(hash, made);
  return made;
}

// A brightened map is no more than the whole.
Conversion ofWhole(const Conversion& convert) {
  return [convert](float value) {
    const float share = std::clamp(value, 0.f, 1.f);
    return convert ? convert(share) : share;
  };
}

zbq::Vec3f meanOf(const krPicture::Picture& picture) {
  const std::vector<float>& texels = picture.floats;
  vec3<double> sum;
  for (std::size_t i = 0; i < texels.size(); i += 4)
    sum = sum + vec3<double>{texels[i], texels[i + 1], texels[i + 2]};
  sum = sum * (4.0 / texels.size());
  return {float(sum.x), float(sum.y), float(sum.z)};
}

TextureRef textureOf(krPicture::Picture picture, const zbq::TextureSettings& settings) {
  return TextureRef(std::make_shared<zbq::Texture>(shared(std::move(picture)), settings));
}

// What a fall from 1 to 0 within a repeat, along its sides, is along u and v. Heights count in
// repeats of the outermost map, for which the mean of its sides counts.
struct Slopes {
  Slopes(const AssetValues& map, const AssetValues& outermost) {
    const Placement own = placementOf(map), outer = placementOf(outermost);
    const float repeat = 2 / (std::hypot(outer.u.x, outer.u.y) + std::hypot(outer.v.x, outer.v.y));
    perAlong = kSlopeStep * repeat * zbq::Vec2f(own.u.x, own.u.y);
    perUp = kSlopeStep * repeat * zbq::Vec2f(own.v.x, own.v.y);
  }
  zbq::Vec2f operator()(float along, float up) const { return along * perAlong + up * perUp; }

  zbq::Vec2f perAlong, perUp;
};

// The fall of the height along u and v as red and green, and the height itself as blue. Where a map
// that is laid once ends, its last pixel has the whole step to what lies beyond. The cut through a
// solid map doesn't meet itself at its edges, and the step there is no slope.
krPicture::Picture slopesOf(const krPicture::Picture& heights, const Channel& channel,
                            const AssetValues& outermost) {
  const AssetValues& map = *channel.map;
  const float beyond = channel.value.x;
  const bool meetsItself = isFlat(map);
  // At pixel i of a line.
  const auto fall = [&](int i, int count, bool ends, const auto& heightAt) {
    const auto pastEdge = [&](int opposite) {
      return ends ? 2 * beyond - heightAt(i) : heightAt(meetsItself ? opposite : i);
    };
    const float before = i > 0 ? heightAt(i - 1) : pastEdge(count - 1);
    const float after = i < count - 1 ? heightAt(i + 1) : pastEdge(0);
    return (before - after) / 2 * count;
  };
  const bool endsU = !map.flag(u"map_RepeatU", true), endsV = !map.flag(u"map_RepeatV", true);
  const Slopes slopes(map, outermost);
  const int width = heights.width, height = heights.height;
  krPicture::Picture picture = heights;
  float* pixel = picture.floats.data();
  for (int row = 0; row < height; ++row)
    for (int x = 0; x < width; ++x, pixel += 4) {
      const auto at = [&](int x, int row) {
        return heights.floats[4 * (std::size_t(row) * width + x)];
      };
      const float along = fall(x, width, endsU, [&](int i) { return at(i, row); });
      const float down = fall(row, height, endsV, [&](int i) { return at(x, i); });
      const zbq::Vec2f slope = slopes(along, -down);  // v grows upward
      pixel[2] = pixel[0];
      pixel[0] = slope.x;
      pixel[1] = slope.y;
    }
  return picture;
}

// The Ward shader reads a roughness map as gloss, by a curve that this one follows backwards.
float wardGlossOf(float roughness) {
  constexpr std::pair<float, float> kWidthAndGloss[] = {
      {0.04f, 0.9f}, {0.083f, 0.7f}, {0.215f, 0.5f}, {0.24f, 0.3f}, {0.7f, 0.1f}, {1, 0}};
  const float width = lobeWidth(roughness);
  for (std::size_t i = 1; i < std::size(kWidthAndGloss); ++i) {
    const auto [from, to] = std::pair(kWidthAndGloss[i - 1], kWidthAndGloss[i]);
    if (width <= to.first)
      return std::lerp(from.second, to.second,
                       std::max(width - from.first, 0.f) / (to.first - from.first));
  }
  return 0;
}

// Whether the map, and all that feeds it, exists as nodes. No shader has deeper graphs, and beyond
// tiles that don't repeat they are black.
bool hasNodes(const std::optional<AssetValues>& map, int depth = 0) {
  if (!map || map->kind() == "UnifiedBitmap") return true;
  const bool ends = !map->flag(u"map_RepeatU", true) || !map->flag(u"map_RepeatV", true);
  return depth < 2 && (map->kind() == "Noise" || map->kind() == "Tile") && !ends &&
         hasNodes(map->map(u"map_Color1"), depth + 1) &&
         hasNodes(map->map(u"map_Color2"), depth + 1);
}

// Whether it looks like its file, which then needs no baking.
bool isPlainPicture(const AssetValues& map) {
  return map.kind() == "UnifiedBitmap" && !map.flag(u"unifiedbitmap_Invert") &&
         map.number(u"unifiedbitmap_Amount", 1, 0, 100) == 1;
}

bool mayBeBrighterThanWhite(const Channel& channel) {
  krPicture::Picture file;
  krPicture::describe(channel.map->pictureFile().c_str(), file);
  const vec4<float>& beyond = channel.value;
  return !isPlainPicture(*channel.map) || file.isFloat ||
         std::max({beyond.x, beyond.y, beyond.z}) > 1;
}

constexpr int kDeepest = 3;  // layers; the graph may be a maze, and what lies deeper is baked whole

// Whether the colours of a pattern are maps that can go on under it. The cut through a solid one
// begins anew somewhere, which is best hidden where the pattern does: planks have joints there.
bool isLayered(const AssetValues& pattern) {
  const auto first = pattern.map(u"map_Color1"), second = pattern.map(u"map_Color2");
  return (first || second) && (!first || isFlat(*first)) && (!second || isFlat(*second));
}

// In texture coordinates, of the map and those that feed it; infinite where one is laid once.
float longestRepeat(const AssetValues& map, int depth = 0) {
  if (!map.flag(u"map_RepeatU", true) || !map.flag(u"map_RepeatV", true)) return INFINITY;
  const auto [u, v] = placementOf(map);
  float longest = 1 / std::min(std::hypot(u.x, u.y), std::hypot(v.x, v.y));
  for (const char16_t* name : {u"map_Color1", u"map_Color2"})
    if (const auto layer = depth < kDeepest ? map.map(name) : std::nullopt)
      longest = std::max(longest, longestRepeat(*layer, depth + 1));
  return longest;
}

// A pattern whose colours are maps: each keeps its own size and goes on under the pattern.
class LayeredTexture : public zbq::Texture {
 public:
  struct Layer {
    zbq::Vec3f color{};  // without a map
    TextureRef map{};
    zbq::Mat3f placement{};  // from the pattern's coordinates to those of the map
  };
  struct Pattern {
    krPicture::Picture shares;  // of the layers, as red, green and blue
    zbq::TextureSettings settings;
    std::array<Layer, 3> layers;
  };

  explicit LayeredTexture(Pattern pattern, Conversion convert = nullptr)
      : Texture(shared(std::move(pattern.shares)), pattern.settings),
        m_layers(std::move(pattern.layers)),
        m_convert(std::move(convert)) {}

  using Texture::lookup;
  void lookup(zbq::Vec4f& out, const zbq::Vec2f& at) const override {
    const zbq::Vec3f shares = sharesAt(at);
    const auto light = [&](int i, float share) {
      return share == 0 ? zbq::Vec3f() : share * colorOf(i, at);
    };
    const zbq::Vec3f color = light(0, shares.x) + light(1, shares.y) + light(2, shares.z);
    out = {m_convert ? converted({color.x, color.y, color.z, 1}, m_convert) : color, 1};
  }

 protected:
  zbq::Vec3f sharesAt(const zbq::Vec2f& at) const {
    zbq::Vec4f shares;
    Texture::lookup(shares, at);
    return shares.rgb();
  }
  zbq::Vec3f colorOf(int i, const zbq::Vec2f& at) const {
    const auto& [color, map, placement] = m_layers[i];
    if (!map.valid()) return color;
    return zbq::lookupTexture(map.handle(), zbq::transformTexture(at, placement)).rgb();
  }

 private:
  const std::array<Layer, 3> m_layers;
  const Conversion m_convert;
};

// The same for a relief: each layer has its slopes and heights as slopesOf gives them, and the
// pattern adds the steps from layer to layer.
class LayeredSlopes final : public LayeredTexture {
 public:
  LayeredSlopes(Pattern pattern, const AssetValues& map, const AssetValues& outermost)
      : LayeredTexture(std::move(pattern)), m_slopes(map, outermost), m_wraps(isFlat(map)) {}

  using LayeredTexture::lookup;
  void lookup(zbq::Vec4f& out, const zbq::Vec2f& at) const override {
    const zbq::Vec2f here = m_wraps ? at : zbq::Vec2f(offSeam(at.x), offSeam(at.y));
    const auto fall = [&](const zbq::Vec2f& step) {
      return (sharesAt(here - step) - sharesAt(here + step)) / (2 * kPixel);
    };
    const zbq::Vec3f shares = sharesAt(here), along = fall({kPixel, 0}), up = fall({0, kPixel});
    zbq::Vec3f sum;
    const auto add = [&](int i, float share, float fallAlong, float fallUp) {
      if (share == 0 && fallAlong == 0 && fallUp == 0) return;
      const zbq::Vec3f layer = colorOf(i, at);
      const zbq::Vec2f step = layer.z * m_slopes(fallAlong, fallUp);
      sum += share * layer + zbq::Vec3f(step.x, step.y, 0);
    };
    add(0, shares.x, along.x, up.x);
    add(1, shares.y, along.y, up.y);
    add(2, shares.z, along.z, up.z);
    out = {sum, 1};
  }

 private:
  static constexpr float kPixel = 0.002f;  // about that of a pattern, in its repeats

  // So far inside a repeat that neither the pixels beside it nor those around them lie beyond.
  static float offSeam(float place) {
    const float begin = std::floor(place);
    return begin + std::clamp(place - begin, 1.5f * kPixel, 1 - 1.5f * kPixel);
  }

  const Slopes m_slopes;
  const bool m_wraps;
};

class Writer {
 public:
  Writer(AVirtualDevice& device, const Surface& surface, AssetMaterial& material)
      : mDevice(device),
        mSurface(surface),
        mAsset(surface.asset),
        mMaterial(material),
        mRoughness(mean(surface.roughness).x),
        mReflectance(mean(surface.reflectance).x) {}

  void write() {
    set("u_commonTintEnable", mAsset.flag(u"material_Tinted"));
    set("u_commonTintColor", rgba(mSurface.tint));
    switch (mSurface.family) {
      case Surface::kWard:
        return writeWard();
      case Surface::kMetal:
        return writeMetal();
      case Surface::kPaint:
        return writePaint();
      case Surface::kMirror:
        return set("u_tintColor", mean(mSurface.color));
      case Surface::kPane:
        return writePane();
      case Surface::kSolidGlass:
        return writeSolidGlass();
    }
  }

 private:
  template <class T>
  void set(const std::string& name, const T& value) {
    mMaterial.setUniform(name.c_str(), value);
  }
  // For what a shader takes no map. The layers of a pattern may be larger than its repeats, so they
  // are looked up at random places in a square that holds many repeats of each. In a much larger
  // one the places would be too coarse for small layers, as floats.
  zbq::Vec3f mean(const Channel& channel) const {
    if (!channel.map) return rgb(channel.value);
    const float longest = longestRepeat(*channel.map);
    if (!isLayered(*channel.map) || std::isinf(longest)) return meanOf(bake(mDevice, channel));
    constexpr int kPlaces = 1 << 14, kRepeats = 25;  // to either side
    const TextureRef layers = texture(channel, nullptr, false);
    const zbq::Mat3f placement = matrix3(placementOf(*channel.map));
    std::mt19937 random;
    std::uniform_real_distribution<float> along(-kRepeats * longest, kRepeats * longest);
    zbq::Vec3f sum;
    for (int i = 0; i < kPlaces; ++i) {
      const float u = along(random), v = along(random);
      sum += zbq::lookupTexture(layers.handle(), zbq::transformTexture({u, v}, placement)).rgb();
    }
    return sum / kPlaces;
  }
  float spread() const { return lobeWidth(mRoughness); }
  float highlightWidth() const { return std::max(spread(), kNarrowestHighlight); }

  // A large picture takes long to open; baked, it is smaller.
  TextureRef texture(const Channel& channel, const Conversion& convert = nullptr,
                     bool mayOpen = true, int depth = 0) const {
    const AssetValues& map = *channel.map;
    if (depth < kDeepest && isLayered(map)) {
      const auto layer = [&](const Channel& color) {
        return texture(color, nullptr, mayOpen, depth + 1);
      };
      return TextureRef(std::make_shared<LayeredTexture>(
          patternOf(channel, layer), channel.isShare ? ofWhole(convert) : convert));
    }
    zbq::TextureSettings settings = textureSettings(channel, convert);
    if (mayOpen && !convert && isPlainPicture(map)) {
      settings.linearize = channel.isLight && map.settings().linearize;
      if (auto file = zbq::Texture::open(settings)) return TextureRef(std::move(file));
    }
    krPicture::Picture picture = bake(mDevice, channel);
    if (convert) std::ranges::transform(picture.floats, picture.floats.begin(), convert);
    return textureOf(std::move(picture), settings);
  }

  // The slopes of a relief, or of one that feeds it.
  TextureRef slopes(const Channel& height, int depth = 0) const {
    const AssetValues &map = *height.map, &outermost = *mSurface.bump.map;
    if (depth < kDeepest && isLayered(map)) {
      const auto layer = [&](const Channel& color) { return slopes(color, depth + 1); };
      LayeredTexture::Pattern pattern = patternOf(height, layer);
      for (auto& plain : pattern.layers) plain.color = {0, 0, plain.color.x};
      return TextureRef(std::make_shared<LayeredSlopes>(std::move(pattern), map, outermost));
    }
    zbq::TextureSettings settings = textureSettings(height);
    settings.border[0] = settings.border[1] = 0;
    settings.border[2] = height.value.x;
    return textureOf(slopesOf(bake(mDevice, height), height, outermost), settings);
  }

  // `mapOf` gives the texture of a layer that has a map.
  LayeredTexture::Pattern patternOf(const Channel& channel, const auto& mapOf) const {
    const AssetValues& map = *channel.map;
    const auto colors = colorsOf(map, channel.isLight);
    const auto layer = [&](const Channel& color) {
      if (!color.map) return LayeredTexture::Layer{rgb(color.value)};
      const Placement placement = placementOf(*color.map).after(placementOf(map).inverse());
      return LayeredTexture::Layer{{}, mapOf(color), matrix3(placement)};
    };
    const Channel shares{{0, 0, 1, 1}, map};
    return {bake(mDevice, shares, true),
            textureSettings(shares),
            {layer(colors[0]), layer(colors[1]), {rgb(channel.value)}}};
  }

  // The three uniforms of a map: u_<name>MapEnable, u_<name>Map and u_<name>Transform.
  void setMap(const std::string& name, const Channel& channel,
              const Conversion& convert = nullptr) {
    if (channel.map) setMap(name, *channel.map, texture(channel, convert));
  }
  void setMap(const std::string& name, const AssetValues& map, const TextureRef& texture) {
    set("u_" + name + "MapEnable", true);
    set("u_" + name + "Map", texture);
    set("u_" + name + "Transform", matrix3(placementOf(map)));
  }

  void setReflectanceCurve(const std::string& name) {
    set("u_" + name + "CurvePower", kSchlickPower);
    set("u_" + name + "00Reflectivity", mReflectance);
    set("u_" + name + "90Reflectivity", mSurface.grazingReflectance());
  }

  void writeWard() {
    set("u_diffuseColor", rgb(mSurface.color.value));
    setMap("diffuse", mSurface.color);
    set("u_isMetal", mSurface.isMetallic);
    set("u_roughValue", highlightWidth());
    set("u_reflectGlossyValue", spread());
    setMap("rough", mSurface.roughness, wardGlossOf);
    setReflectanceCurve("brdf");
    setMap("brdf00Reflect", mSurface.reflectance);
    set("u_transparency", mSurface.isTransparent());
    set("u_transparencyValue", mSurface.transparency.value.x);
    set("u_transparencyFade", 1.f);
    setMap("transparency", mSurface.transparency);
    set("u_ior", mAsset.number(u"material_RefractiveIndex", 1, 1, 5));
    setMap("cutout", mSurface.cutout);
    writeEmission();
    if (const Channel& bump = mSurface.bump; bump.map) {
      setMap("normal0", *bump.map, slopes(bump));
      set("u_normal0Amount", mSurface.bumpAmount * kBumpScale);
    }
    if (mAsset.kind() == "Generic") writeNodes();
  }

  // The shader takes no more than 1 from the map, so a brighter one is dimmed and the amount makes
  // up for it.
  void writeEmission() {
    constexpr float kBrightest = 1e6f;
    const Channel& emission = mSurface.emission;
    const zbq::Vec3f color = emission.map ? zbq::Vec3f(1) : rgb(emission.value);
    set("u_additionalColor", color * emissionScale(mAsset.settings()));
    if (!emission.map) return;
    const bool isBright = mayBeBrighterThanWhite(emission);
    const Conversion dimmed = [](float value) { return value / kBrightest; };
    set("u_additionalMapEnable", true);
    set("u_additionalMap", texture(emission, isBright ? dimmed : nullptr));
    set("u_additionalMapTransform", matrix3(placementOf(*emission.map)));
    set("u_additionalAmount", isBright ? kBrightest : 1);
  }

  // The shaders with nodes have no tint, and find no slope in a noise of plain colours.
  void writeNodes() {
    const auto& bump = mSurface.bump.map;
    if (mAsset.flag(u"material_Tinted") || !hasNodes(mSurface.color.map) || !hasNodes(bump) ||
        !hasNodes(mSurface.cutout.map) ||
        (bump && bump->kind() == "Noise" && !bump->map(u"map_Color1")))
      return;
    writeNode("_ward_diffuse_color", mSurface.color, {});
    writeNode("_ward_cutout_map", mSurface.cutout, {});
    if (bump) writeNode("_ward_normal0_map", mSurface.bump, placementOf(*bump).inverse());
  }

  // `back` leads from the coordinates that the shader hands to the node to those of the surface.
  void writeNode(const std::string& owner, const Channel& channel, const Placement& back) {
    if (!channel.map) return;
    const AssetValues& map = *channel.map;
    const std::string kind = map.kind(), node = owner + '_' + kind + '_';
    if (kind != "Noise") set(node + "xform", matrix4(placementOf(map).after(back)));
    if (kind == "UnifiedBitmap") {
      set(node + "texture", texture(channel));
      return set(node + "amount", 1.f);
    }
    const bool isNoise = kind == "Noise";
    isNoise ? writeNoise(node, map) : writeTile(node, map);
    const std::pair<const char16_t*, const char*> inputs[] = {
        {u"map_Color1", isNoise ? "color1" : "brickColor"},
        {u"map_Color2", isNoise ? "color2" : "mortarColor"}};
    for (const auto& [property, name] : inputs) {
      const Channel input{map.color(property, {0, 0, 0, 1}, channel.isLight), map.map(property),
                          channel.isLight};
      if (isNoise) set(node + name, rgba(input.value));
      writeNode(node + name, input, back);
    }
  }

  // The node's noise is finer than the drawn one and stays nearer to its mean, by factors that were
  // measured on pictures of both.
  void writeNoise(const std::string& node, const AssetValues& map) {
    constexpr float kFiner = 1.5f, kNearer = 1.33f;
    const NoiseSettings noise(map);
    const float mean = noise.type < 2 ? 0.5f : 0;  // turbulence counts from 0
    const auto threshold = [&](float drawn) { return mean + (drawn - mean) / kNearer; };
    zbq::Mat4f shift;
    shift.m[12] = -map.position(u"map_OffsetX");
    shift.m[13] = -map.position(u"map_OffsetY");
    shift.m[14] = -map.position(u"map_OffsetZ");
    set(node + "xform", shift);
    set(node + "type", int(noise.type));
    set(node + "size", map.extent(u"map_Size") * kFiner);
    set(node + "thresholdLow", threshold(noise.low));
    set(node + "thresholdHigh", threshold(noise.high));
    set(node + "levels", noise.levels);
    set(node + "phase", noise.phase);
  }

  void writeTile(const std::string& node, const AssetValues& map) {
    const TileSettings tile(map);
    const float across = tile.gap / 2 / tile.columns, up = tile.gap / 2 / tile.rows;
    set(node + "horizontalGap", across);
    set(node + "verticalGap", up);
    set(node + "horizontalCount", tile.columns - across);  // the shader adds the gap to the count
    set(node + "verticalCount", tile.rows - up);
    set(node + "lineShift", tile.rowShift - 0.5f);
    set(node + "colorVariance", tile.variance);
    set(node + "randomSeed", int(tile.seed));
    set(node + "repeatX", map.flag(u"map_RepeatU", true));
    set(node + "repeatY", map.flag(u"map_RepeatV", true));
  }

  void writeMetal() {
    constexpr int kColorFromBrushMap = 2, kCutoutFromMap = 7;
    const float anisotropy = mAsset.number(u"material_Anisotropy", 1, 0.01f, 100);
    set("u_diffuseColor", rgb(mSurface.color.value));
    set("u_specularColor", rgb(mSurface.color.value));
    if (mSurface.color.map) {
      set("u_reflectSwitcher", kColorFromBrushMap);
      set("u_reflectColor", zbq::Vec3f(1));
      set("u_reflMapAmount", 1.f);
      setMap("brush", mSurface.color);
    }
    set("u_roughValue", highlightWidth());
    setMap("rough", mSurface.roughness,
           [](float value) { return std::max(lobeWidth(value), kNarrowestHighlight); });
    set("u_anisotropyValue", anisotropy);
    set("u_glossyValueU", spread());
    set("u_glossyValueV", std::min(spread() * anisotropy, 1.f));
    setReflectanceCurve("brdf");
    if (const Channel& cutout = mSurface.cutout; cutout.map) {
      set("u_cutoutsSwitcher", kCutoutFromMap);
      set("u_cutoutMap", texture(cutout));
      set("u_cutoutTransform", matrix3(placementOf(*cutout.map)));
    }
    if (const Channel& bump = mSurface.bump; bump.map) {
      set("u_patternEnable", true);
      set("u_patternMap", texture(bump));
      set("u_patternTransform", matrix3(placementOf(*bump.map)));
      set("u_patternAmount", mSurface.bumpAmount * kBumpScale);
    }
  }

  void writePaint() {
    constexpr float kCoatShare = 0.15f;  // of the shader's 30 %: what clear varnish keeps back
    constexpr int kNoPearl = 0, kPearlInBaseColour = 2;
    const auto colorOf = [&](const char16_t* name) {
      return rgba(mAsset.color(name, {1, 1, 1, 1}, true));
    };
    set("u_baseColor", rgba(mSurface.color.value));
    setMap("base", mSurface.color);
    set("u_baseRoughValue", highlightWidth());
    setReflectanceCurve("base");
    set("u_topcoatEnable", true);
    set("u_baseHighlightSpread", kCoatShare);
    set("u_topcoatRoughValue", lobeWidth(mAsset.number(u"material_CoatRoughness", 0)));
    set("u_flecksEnable", mAsset.flag(u"material_Flecks"));
    set("u_flecksColor", colorOf(u"material_FleckColor"));
    set("u_flecksSize", mAsset.extent(u"material_FleckSize"));
    set("u_pearl", mAsset.flag(u"material_Pearl") ? kPearlInBaseColour : kNoPearl);
    set("u_pearlColor", colorOf(u"material_PearlColor"));
    set("u_pearlAmount", mAsset.number(u"material_PearlAmount", 0));
  }

  void writePane() {
    const Conversion throughAll = [sheets = float(mSurface.sheets)](float value) {
      return std::pow(std::clamp(value, 0.f, 1.f), sheets);
    };
    set("u_refractColor", converted(mSurface.color.value, throughAll));
    setMap("transmittance", mSurface.color, throughAll);
    set("u_reflectance", std::sqrt(mReflectance));  // the shader squares it
    set("u_rough", highlightWidth() * highlightWidth());
  }

  void writeSolidGlass() {
    set("u_ior", mAsset.number(u"material_RefractiveIndex", 1, 1, 5));
    set("u_reflectance", mReflectance);
    set("u_roughValue", highlightWidth() * highlightWidth());
    set("u_glossyValue", spread());
    writeAbsorption();
    setMap("normal0", mSurface.bump);
    set("u_normal0Amount", mSurface.bumpAmount * kBumpScale);

    constexpr float kRippleLength = 2.6f;  // in the shader's own pattern
    constexpr int kRipples = 1, kLiquid = 2;
    const float ripples = mAsset.number(u"material_RippleAmount", 0);
    set("u_procedureMapEnable", kRipples * (ripples > 0) + kLiquid * mAsset.isLiquid());
    set("u_procedureMapAmount", ripples);
    set("u_procedureMapTiling", zbq::Vec3f(kRippleLength / mAsset.extent(u"material_RippleSize")));
  }

  // By Beer's law, in decades for each unit of the scene. With a map the shader takes
  // -ln(map) / coefficient, but its shadows still take the coefficient: so that stays small, and
  // the map makes up for it.
  void writeAbsorption() {
    constexpr float kDarkest = 1e-6f, kWithMap = 0.01f;
    const float depth = mAsset.extent(u"material_ColorDepth");
    const Conversion decades = [=](float value) {
      return -std::log10(std::clamp(value, kDarkest, 1.f)) / depth;
    };
    set("u_falloffEnable", true);
    set("u_absorptionCoef",
        mSurface.color.map ? zbq::Vec3f(kWithMap) : converted(mSurface.color.value, decades));
    setMap("transmittance", mSurface.color,
           [=](float value) { return std::exp(-decades(value) * kWithMap); });
  }

  AVirtualDevice& mDevice;
  const Surface& mSurface;
  const AssetValues& mAsset;
  AssetMaterial& mMaterial;
  const float mRoughness, mReflectance;
};

}  // namespace

BrixtelShaderInterface::AMaterial* tracedMaterial(AVirtualDevice& device, const Surface& surface) {
  InterfaceFactory* const factory = InterfaceFactory::getRef();
  auto* const shader = factory ? factory->createInterface(surface.asset.kind().c_str()) : nullptr;
  auto* const material = dynamic_cast<AssetMaterial*>(shader);
  if (material)
    Writer(device, surface, *material).write();
  else
    InterfaceFactory::destroyInterface(shader);
  return material;
}

}  // namespace QVR::QMX
