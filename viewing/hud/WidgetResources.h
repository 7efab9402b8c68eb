#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "krPicture/Picture.h"
#include "viewing/orbitor/common/ids.h"

// The widgets' pictures and texts, from the folder "Orbitor" on the resource search path. The build
// makes such a folder (widgetpictures). What is missing or damaged is not reported.
namespace krViewing {

// Nothing unless it has 8 bits a channel and at most 4096 pixels a side.
std::optional<krPicture::Picture> loadWidgetPicture(Orbitor::TextureID texture, int levelWidth = 0);

// The picture and its halves down to one pixel, or none. A level that is no file of its own is
// made from the one above.
std::vector<krPicture::Picture> loadWidgetLevels(Orbitor::TextureID texture);

std::map<Orbitor::StringID, std::u16string> loadWidgetTexts();

}  // namespace krViewing
