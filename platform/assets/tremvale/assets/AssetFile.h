#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <optional>
#include <string>

#include "tremvale/assets/IAssetInstance.h"

namespace tremvale::platform::assets {

// The contents of a library file or of serialized assets: both have one format. After the line
// "TremvaleAssets 1" stands XML, as in library/System.trvllib. Where that lists pictures, a zero
// byte and their bytes follow. In attributes, "%" and four hexadecimal digits are one code unit.
struct AssetFile {
  // Maps lie inside the properties that they feed, so a file can't hold a ring. The limit keeps
  // within the 256 levels that the XML parser allows.
  static constexpr int kDeepestMap = 100;

  WideString id;  // empty for serialized assets
  std::map<WideString, kr::Reference<IAssetInstance>> definitions, assets;
  std::map<WideString, std::shared_ptr<const Picture>> pictures;  // by address

  // Fills a buffer and returns how many bytes it gave; 0 at the end.
  using Source = std::function<std::size_t(void* buffer, std::size_t size)>;

  // Nothing if it is damaged. Definitions note `location` as their library's.
  static std::optional<AssetFile> read(const Source& source, const WideString& location = {});

  // The assets and the pictures, in pieces for `sink`, which answers false to give up. With
  // `linked`, assets whose library is loaded leave out what they share with their definitions.
  bool write(const std::function<bool(std::string_view)>& sink, bool linked) const;
};

// What reading and writing agree on.
namespace format {

inline constexpr std::string_view kFirstLine = "TremvaleAssets 1\n";

struct PropertyTag {
  IProperty::Type type;
  std::string_view tag;
};
inline constexpr PropertyTag kPropertyTags[] = {
    {IProperty::kString, "string"},   {IProperty::kReference, "reference"},
    {IProperty::kUri, "uri"},         {IProperty::kBoolean, "boolean"},
    {IProperty::kInteger, "integer"}, {IProperty::kScalar, "scalar"},
    {IProperty::kColor, "color"},     {IProperty::kChoiceList, "choice"}};

}  // namespace format
}  // namespace tremvale::platform::assets
