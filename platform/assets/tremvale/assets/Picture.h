#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "tremvale/core/strings.h"

namespace tremvale::platform::assets {

using core::string::UTF8String;
using core::string::WideString;

// A picture file that travels inside an asset file.
struct Picture {
  WideString address;  // "vqc:?asset=/", its checksum, "/" and the name that the file had
  std::string bytes;

  // Null unless the path is absolute and names a regular file that begins like a picture. Else a
  // model from elsewhere could carry off any file of whoever saves it again.
  static std::shared_ptr<Picture> load(const WideString& path);

  std::uint32_t checksum() const;

  // Makes it a file below the folder and returns the path, which no other picture can get, even if
  // the file is gone by then. An equal file that is already there is used; beside one that was
  // edited since it gets a number.
  std::optional<WideString> extractInto(const WideString& folder) const;
};

}  // namespace tremvale::platform::assets
