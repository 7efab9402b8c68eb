#pragma once

#include <cstddef>
#include <string_view>

#include "krOS/descriptor.h"

namespace krOS {

// A model from elsewhere may name any file of whoever opens it. Only what these two take for a
// picture may go along when the model is saved again.

inline constexpr std::size_t kPictureMarkSize = 12;  // as many bytes tell all that have a mark
bool beginsLikePicture(std::string_view bytes);

// Opens a file for reading and looks at that one, whatever is put under its name meanwhile. Also
// takes formats without a mark, if the file is named so; the name of a link doesn't count. Empty,
// with EINVAL for what is no picture, or another reason in errno.
Descriptor openPicture(const krString::IString& path);

}  // namespace krOS
