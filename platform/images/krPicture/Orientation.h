#pragma once

#include "krPicture/Formats.h"

namespace krPicture {

// How a camera or scanner was held: the side and the corner where the stored rows begin, as TIFF
// files number them from 1 (upright) to 8. Other numbers mean upright, too.
//
// Puts a stored picture upright; one without pixels gets the size that it will have.
void putUpright(Picture& picture, int orientation);

// Of the note that a camera leaves in a JPEG file: "Exif", two zeros and a TIFF file without
// pixels.
int orientationOf(Bytes note);

}  // namespace krPicture
