#include "QVR/AssetValues.h"

#include <sys/stat.h>

#include <algorithm>
#include <cmath>

#include "QVR/Devices.h"
#include "tremvale/assets/IAssetLibraryManager.h"

namespace QVR::QMX {
namespace {

constexpr float kLongest = 1e9f, kShortest = 1e-5f;  // their quotient fits a float
constexpr float kBrightest = 1e4f;
constexpr float kWhiteEmission = 1500;  // cd/m²

float within(double value, float otherwise, float least, float most) {
  return std::isnan(value) ? otherwise : float(std::clamp<double>(value, least, most));
}

double centimetresPer(int unit) {
  constexpr std::pair<int, double> kLengths[] = {{assets::kMillimeter, 0.1}, {assets::kMeter, 100},
                                                 {assets::kKilometer, 1e5},  {assets::kInch, 2.54},
                                                 {assets::kFoot, 30.48},     {assets::kYard, 91.44},
                                                 {assets::kMile, 160934.4}};
  for (const auto& [code, centimetres] : kLengths)
    if (code == unit) return centimetres;
  return 1;
}

bool isFile(const std::u16string& path) {
  struct ::stat status;
  return OS::wstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

std::optional<Surface::Family> familyOf(const std::string& kind) {
  constexpr std::pair<const char*, Surface::Family> kFamilies[] = {
      {"Generic", Surface::kWard},          {"Hardwood", Surface::kWard},
      {"Ceramic", Surface::kWard},          {"Concrete", Surface::kWard},
      {"PlasticVinyl", Surface::kWard},     {"Stone", Surface::kWard},
      {"WallPaint", Surface::kWard},        {"MasonryCMU", Surface::kWard},
      {"Metal", Surface::kMetal},           {"MetallicPaint", Surface::kPaint},
      {"Mirror", Surface::kMirror},         {"Glazing", Surface::kPane},
      {"SolidGlass", Surface::kSolidGlass}, {"Water", Surface::kSolidGlass}};
  for (const auto& [name, family] : kFamilies)
    if (kind == name) return family;
  return std::nullopt;
}

}  // namespace

std::u16string findTexture(const std::u16string& address) {
  if (address.starts_with(u'/')) return isFile(address) ? address : u"";
  for (const auto& location : assets::GetIAssetLibraryManager()->libraryLocations())
    if (const std::u16string path = location.texturePath + address; isFile(path)) return path;
  return isFile(address) ? address : u"";
}

template <class Kind>
const Kind* AssetValues::filled(const char16_t* name) const {
  const assets::IProperty* const property = mAsset->findProperty(name);
  const Kind* const value = property ? property->valueAs<Kind>() : nullptr;
  return value && value->count() > 0 ? value : nullptr;
}

std::string AssetValues::kind() const {
  constexpr std::string_view kEnding = "Schema";
  const std::string& schema = mAsset->description().schemaName;
  return schema.ends_with(kEnding) ? schema.substr(0, schema.size() - kEnding.size()) : schema;
}

bool AssetValues::flag(const char16_t* name, bool otherwise) const {
  const auto* const value = filled<assets::IBooleanValue>(name);
  return value ? value->entries()[0] : otherwise;
}

float AssetValues::number(const char16_t* name, float otherwise, float least, float most) const {
  double given = otherwise;
  if (const auto* value = filled<assets::IScalarValue>(name)) given = value->entries()[0];
  if (const auto* value = filled<assets::IIntegerValue>(name)) given = value->entries()[0];
  if (const auto* value = filled<assets::IChoiceListValue>(name)) given = value->entries()[0];
  return within(given, otherwise, least, most);
}

float AssetValues::length(const char16_t* name, float otherwise) const {
  const auto* const value = filled<assets::IScalarValue>(name);
  if (!value) return otherwise;
  return within(value->entries()[0] * centimetresPer(value->unit()), otherwise, -kLongest,
                kLongest);
}

float AssetValues::size(const char16_t* name) const {
  return std::max(std::abs(length(name, 1)), kShortest);
}

float AssetValues::position(const char16_t* name) const {
  return number(name, 0, -kLongest, kLongest);
}

float AssetValues::extent(const char16_t* name) const {
  return std::max(std::abs(number(name, 1, -kLongest, kLongest)), kShortest);
}

float AssetValues::centimetresPerTextureUnit() const {
  return float(centimetresPer(mSettings->textureUnit));
}

vec4<float> AssetValues::color(const char16_t* name, const vec4<float>& otherwise,
                               bool isLight) const {
  const auto* const value = filled<assets::IColorValue>(name);
  if (!value) return otherwise;
  const assets::Color& given = value->entries()[0];
  const auto part = [&](int i) { return within(given[i], otherwise[i], 0, kBrightest); };
  const vec4<float> color{part(0), part(1), part(2), 1};
  return isLight && mSettings->linearize ? Devices::SRGBToLinear(color) : color;
}

std::u16string AssetValues::pictureFile() const {
  const auto* const addresses = filled<assets::IUriValue>(u"unifiedbitmap_Bitmap");
  if (!addresses) return {};
  for (int i = addresses->count() - 1; i >= 0; --i)
    if (std::u16string file = findTexture(addresses->entries()[i]); !file.empty()) return file;
  if (const std::u16string& first = addresses->entries()[0]; !first.empty())
    Objects::reportErrorOnce(Objects::KString(u"There is no texture file ") + first.c_str());
  return {};
}

std::optional<AssetValues> AssetValues::map(const char16_t* name) const {
  const assets::IProperty* const property = mAsset->findProperty(name);
  if (!property || !property->hasConnection()) return std::nullopt;
  const auto connected = assets::adopt(property->connectedInstance());  // the property keeps it
  if (!connected) return std::nullopt;
  const AssetValues map(*connected, *mSettings);
  if (map.kind() == "UnifiedBitmap" && map.pictureFile().empty()) return std::nullopt;
  return map;
}

float emissionScale(const TranslationSettings& settings) {
  return kWhiteEmission / settings.physicalScale;
}

std::optional<Surface> surfaceOf(const AssetValues& asset) {
  const std::optional<Surface::Family> family = familyOf(asset.kind());
  if (!family) return std::nullopt;
  const auto colorChannel = [&](const char16_t* name, float grey) {
    return Channel{asset.color(name, {grey, grey, grey, 1}, true), asset.map(name), true};
  };
  const auto numberChannel = [&](const char16_t* name, float otherwise) {
    const float value = asset.number(name, otherwise);
    return Channel{.value = {value, value, value, 1}, .map = asset.map(name), .isShare = true};
  };
  const bool isMirror = family == Surface::kMirror;
  Surface surface{asset, *family};
  surface.isMetallic = isMirror || family == Surface::kMetal || asset.flag(u"material_Metallic");
  surface.color = colorChannel(u"material_Color", 1);
  surface.emission = colorChannel(u"material_Emission", 0);
  surface.roughness = numberChannel(u"material_Roughness", 0);
  surface.reflectance = numberChannel(u"material_Reflectance", isMirror ? 1 : 0);
  surface.transparency = numberChannel(u"material_Transparency", 0);
  surface.cutout = numberChannel(u"material_Cutout", 1);
  surface.bump = {{0, 0, 0, 1}, asset.map(u"material_Bump")};
  surface.bumpAmount = asset.number(u"material_BumpAmount", 0, -10, 10);
  if (asset.flag(u"material_Tinted"))
    surface.tint = asset.color(u"material_TintColor", surface.tint, true);

  // Light goes to and fro between the sheets of a pane (Stokes's pile of plates).
  surface.sheets = int(asset.number(u"material_Sheets", 1, 1, 100));
  const float one = surface.reflectance.value.x;
  const float all = surface.sheets * one / (1 + (surface.sheets - 1) * one);
  surface.reflectance.value = {all, all, all, 1};
  return surface;
}

}  // namespace QVR::QMX
