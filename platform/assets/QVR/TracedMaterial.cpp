// The uniforms of the ray tracer's shaders. A generic material also gets its maps as nodes, for the
// shaders that are made for certain graphs; each shader takes the uniforms that it knows.
#include "QVR/TracedMaterial.h"

#include <cmath>

#include "QVR/TracedTexture.h"

namespace QVR::QMX {
namespace {

using BrixtelShaderInterface::AssetMaterial;
using BrixtelShaderInterface::InterfaceFactory;
using BrixtelShaderInterface::TextureRef;

constexpr float kSchlickPower = 5;
// The shaders tilt a normal by 3.33 times the fall of red + green + blue over 0.001 repeats.
constexpr float kBumpScale = kBumpHeight / (3.33f * kSlopeStep);

zbq::Vec4f rgba(const vec4<float>& c) { return {c.x, c.y, c.z, c.w}; }
zbq::Mat4f matrix4(const Placement& p) {
  return {{p.u.x, p.v.x, 0, 0, p.u.y, p.v.y, 0, 0, 0, 0, 1, 0, p.u.z, p.v.z, 0, 1}};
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
  // For what a shader takes no map.
  zbq::Vec3f mean(const Channel& channel) const {
    return channel.map ? tracedMean(mDevice, channel) : rgb(channel.value);
  }
  float spread() const { return lobeWidth(mRoughness); }
  float highlightWidth() const { return std::max(spread(), kNarrowestHighlight); }

  TextureRef texture(const Channel& channel, const Conversion& convert = nullptr) const {
    return tracedTexture(mDevice, channel, convert);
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
      setMap("normal0", *bump.map, tracedSlopes(mDevice, bump));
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
