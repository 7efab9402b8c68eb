#include "QVR/TracedTexture.h"

#include <cmath>
#include <random>
#include <unordered_map>

namespace QVR::QMX {
namespace {

using BrixtelShaderInterface::TextureRef;

constexpr int kDeepest = 3;  // layers; the graph may be a maze, and what lies deeper is baked whole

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

TextureRef textureOf(krPicture::Picture picture, const zbq::TextureSettings& settings,
                     float repeats) {
  return TextureRef(std::make_shared<MapTexture>(shared(std::move(picture)), settings, repeats));
}

// Heights count in repeats of the outermost map, for which the mean of its sides counts.
Slopes slopesIn(const AssetValues& map, const AssetValues& outermost) {
  const Placement own = placementOf(map), outer = placementOf(outermost);
  const float repeat = 2 / (std::hypot(outer.u.x, outer.u.y) + std::hypot(outer.v.x, outer.v.y));
  return {kSlopeStep * repeat * zbq::Vec2f(own.u.x, own.u.y),
          kSlopeStep * repeat * zbq::Vec2f(own.v.x, own.v.y)};
}

// The fall of the height along u and v as red and green, and the height itself as blue. Where a map
// that is laid once ends, its last pixel has the whole step to what lies beyond. The cut through a
// solid map doesn't meet itself at its edges, and the step there is no slope.
krPicture::Picture slopePicture(const krPicture::Picture& heights, float repeats,
                                const Channel& channel, const AssetValues& outermost) {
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
    return (before - after) / 2 * count / repeats;
  };
  const bool endsU = !map.flag(u"map_RepeatU", true), endsV = !map.flag(u"map_RepeatV", true);
  const Slopes slopes = slopesIn(map, outermost);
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

// Whether it looks like its file, which then needs no baking.
bool isPlainPicture(const AssetValues& map) {
  return map.kind() == "UnifiedBitmap" && !map.flag(u"unifiedbitmap_Invert") &&
         map.number(u"unifiedbitmap_Amount", 1, 0, 100) == 1;
}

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

// How many repeats of a map its picture shows. With a single one of a solid map, grains and rings
// would form a lattice. But the thin veins of marble need all the pixels, and so may maps that feed
// it, which the shares of its colours don't show.
float repeatsIn(const AssetValues& map, bool asShares = false) {
  const bool isFed = !asShares && (map.map(u"map_Color1") || map.map(u"map_Color2"));
  return isFlat(map) || isFed || map.kind() == "Marble" ? 1 : 4;
}

// `mapOf` gives the texture of a layer that has a map.
LayeredTexture::Pattern patternOf(AVirtualDevice& device, const Channel& channel,
                                  const auto& mapOf) {
  const AssetValues& map = *channel.map;
  const auto colors = colorsOf(map, channel.isLight);
  const auto layer = [&](const Channel& color) {
    if (!color.map) return LayeredTexture::Layer{rgb(color.value)};
    const Placement placement = placementOf(*color.map).after(placementOf(map).inverse());
    return LayeredTexture::Layer{{}, mapOf(color), matrix3(placement)};
  };
  const Channel shares{{0, 0, 1, 1}, map};
  const float repeats = repeatsIn(map, true);
  return {shared(bake(device, shares, repeats, true)),
          repeats,
          textureSettings(shares),
          {layer(colors[0]), layer(colors[1]), {rgb(channel.value)}}};
}

// A large picture takes long to open; baked, it is smaller.
TextureRef textureOf(AVirtualDevice& device, const Channel& channel, const Conversion& convert,
                     bool mayOpen, int depth = 0) {
  const AssetValues& map = *channel.map;
  if (depth < kDeepest && isLayered(map)) {
    const auto layer = [&](const Channel& color) {
      return textureOf(device, color, nullptr, mayOpen, depth + 1);
    };
    return TextureRef(std::make_shared<LayeredTexture>(
        patternOf(device, channel, layer), channel.isShare ? ofWhole(convert) : convert));
  }
  zbq::TextureSettings settings = textureSettings(channel, convert);
  if (mayOpen && !convert && isPlainPicture(map)) {
    settings.linearize = channel.isLight && map.settings().linearize;
    if (auto file = zbq::Texture::open(settings)) return TextureRef(std::move(file));
  }
  const float repeats = repeatsIn(map);
  krPicture::Picture picture = bake(device, channel, repeats);
  if (convert) std::ranges::transform(picture.floats, picture.floats.begin(), convert);
  return textureOf(std::move(picture), settings, repeats);
}

// Of a relief, or of a map that feeds it.
TextureRef slopesOf(AVirtualDevice& device, const Channel& height, const AssetValues& outermost,
                    int depth = 0) {
  const AssetValues& map = *height.map;
  if (depth < kDeepest && isLayered(map)) {
    const auto layer = [&](const Channel& color) {
      return slopesOf(device, color, outermost, depth + 1);
    };
    LayeredTexture::Pattern pattern = patternOf(device, height, layer);
    for (auto& plain : pattern.layers) plain.color = {0, 0, plain.color.x};
    return TextureRef(
        std::make_shared<LayeredSlopes>(std::move(pattern), slopesIn(map, outermost), isFlat(map)));
  }
  zbq::TextureSettings settings = textureSettings(height);
  settings.border[0] = settings.border[1] = 0;
  settings.border[2] = height.value.x;
  const float repeats = repeatsIn(map);
  return textureOf(slopePicture(bake(device, height, repeats), repeats, height, outermost),
                   settings, repeats);
}

}  // namespace

TextureRef tracedTexture(AVirtualDevice& device, const Channel& channel,
                         const Conversion& convert) {
  return textureOf(device, channel, convert, true);
}

TextureRef tracedSlopes(AVirtualDevice& device, const Channel& relief) {
  return slopesOf(device, relief, *relief.map);
}

// The layers of a pattern may be larger than its repeats, so they are looked up at random places in
// a square that holds many repeats of each. In a much larger one the places would be too coarse for
// small layers, as floats.
zbq::Vec3f tracedMean(AVirtualDevice& device, const Channel& channel) {
  const float longest = longestRepeat(*channel.map);
  if (!isLayered(*channel.map) || std::isinf(longest)) return meanOf(bake(device, channel));
  constexpr int kPlaces = 1 << 14, kRepeats = 25;  // to either side
  const TextureRef layers = textureOf(device, channel, nullptr, false);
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

bool mayBeBrighterThanWhite(const Channel& channel) {
  krPicture::Picture file;
  krPicture::describe(channel.map->pictureFile().c_str(), file);
  const vec4<float>& beyond = channel.value;
  return !isPlainPicture(*channel.map) || file.isFloat ||
         std::max({beyond.x, beyond.y, beyond.z}) > 1;
}

}  // namespace QVR::QMX
