#pragma once

#include <cstddef>
#include <string_view>

#include "krString/IString.h"

namespace krOS {

// A model from elsewhere may name any file of whoever opens it. Only what these two take for a
// picture may go along when the model is saved again.

inline constexpr std::size_t kPictureMarkSize = 12;  // as many bytes tell all that have a mark
bool beginsLikePicture(std::string_view bytes);

// Also true for formats without a mark, if the file is named so; the name of a link doesn't count.
bool isPictureFile(const krString::IString& path);

}  // namespace krOS
