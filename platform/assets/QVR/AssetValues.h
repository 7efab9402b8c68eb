#pragma once

#include <algorithm>
#include <optional>
#include <string>

#include "QVR/Objects.h"
#include "tremvale/assets/IAssetInstance.h"

namespace QVR::QMX {

namespace assets = tremvale::platform::assets;

struct TranslationSettings {
  bool linearize = false;                 // colours are display values, to be turned into light
  float physicalScale = 1500;             // the cd/m² that a pixel value of 1 stands for
  int textureUnit = assets::kCentimeter;  // the length of one step of the texture coordinates
};

float emissionScale(const TranslationSettings& settings);  // the pixel value of a white glow

// The file of a picture that is named absolutely or below a library's textures; empty for none.
std::u16string findTexture(const std::u16string& address);

// The properties of a material or map as the renderers need them. Assets come from files, so each
// number is kept in its range, and a property that is missing or of another type has a default.
// It borrows the asset and the settings.
class AssetValues {
 public:
  AssetValues(const assets::IAssetInstance& asset, const TranslationSettings& settings)
      : mAsset(&asset), mSettings(&settings) {}

  std::string kind() const;                            // "Metal", "Checker"
  bool isLiquid() const { return kind() == "Water"; }  // it leaves no air before a wall
  const TranslationSettings& settings() const { return *mSettings; }

  bool flag(const char16_t* name, bool otherwise = false) const;
  float number(const char16_t* name, float otherwise, float least = 0, float most = 1) const;
  // In centimetres, for flat maps.
  float length(const char16_t* name, float otherwise) const;
  float size(const char16_t* name) const;  // the same, above 0
  float centimetresPerTextureUnit() const;
  // In the scene's own units, in which its assets are held, for what lies in its space.
  float position(const char16_t* name) const;
  float extent(const char16_t* name) const;  // the same, above 0
  // Only what is light becomes linear; heights and other data stay as they are.
  vec4<float> color(const char16_t* name, const vec4<float>& otherwise, bool isLight) const;
  std::u16string pictureFile() const;  // of a "UnifiedBitmap": the largest that exists, or empty

  std::optional<AssetValues> map(const char16_t* name) const;  // while it is connected

 private:
  template <class Kind>
  const Kind* filled(const char16_t* name) const;

  const assets::IAssetInstance* mAsset;
  const TranslationSettings* mSettings;
};

// A property that a map may take the place of. A number stands in all three colours.
struct Channel {
  vec4<float> value;
  std::optional<AssetValues> map;
  bool isLight = false;
  bool isShare = false;  // of a whole, which a brightened map doesn't exceed
};

// What the 14 kinds of material have in common, so that both renderers read an asset alike.
struct Surface {
  enum Family { kWard, kMetal, kPaint, kMirror, kPane, kSolidGlass };

  AssetValues asset;  // for what only one family has
  Family family;
  bool isMetallic = false;  // its reflections have its colour
  Channel color{}, roughness{}, reflectance{}, transparency{}, emission{}, cutout{}, bump{};
  float bumpAmount = 0;
  vec4<float> tint{1, 1, 1, 1};
  int sheets = 1;  // of a pane; the reflectance is that of all

  bool isClear() const { return family == kPane || family == kSolidGlass; }
  bool isTransparent() const { return isClear() || transparency.map || transparency.value.x > 0; }
  // Rough surfaces don't become mirrors at grazing angles.
  float grazingReflectance() const { return std::max(reflectance.value.x, 1 - roughness.value.x); }
};

std::optional<Surface> surfaceOf(const AssetValues& asset);  // none for an unknown kind

// How far, in radians, a surface of this roughness spreads what it mirrors.
inline float lobeWidth(float roughness) { return roughness * roughness; }
constexpr float kNarrowestHighlight = 0.01f;  // a light of no size would not show in a narrower one

// The height of white over black in a bump map of amount 1, in repeats of the map.
constexpr float kBumpHeight = 0.03f;

}  // namespace QVR::QMX
