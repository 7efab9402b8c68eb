#include "modelbase/model/references.h"

#include <filesystem>
#include <optional>

#include "io/BufferedStream.h"
#include "krOS/AppOutput.h"
#include "modelbase/model/model.h"
#include "modelbase/texture/file_channels.h"
#include "modelbase/tpf/tpf_file_operations.h"

namespace krModelDefn {

using krOS::Filename;
using krString::IString;
using std::filesystem::path;

namespace {

path pathOf(const IString& name) { return krOS::systemPath(Filename(name).getPath()).asChar(); }
IString textOf(const path& p) { return IString(p.c_str(), krString::kMultibyte); }

// An empty file only keeps its name for another one that is being saved.
bool isThere(const IString& file) { return ioBufferedStream::fileSize(file) > 0; }

struct TwoWays {
  path folder, way;
  // With a single dot, as earlier versions wrote names, and as hosts may join them.
  bool isFullPathFirst;
};

std::optional<TwoWays> waysIn(const IString& name) {
  const unsigned at = name.find(u"/./");
  if (at == IString::npos || !Filename(name).isAbsolute()) return std::nullopt;
  const IString rest = name.substr(at + 3);
  return TwoWays{pathOf(name.substr(0, at + 1)), pathOf(rest), rest.find(u"./") != 0};
}

// Without links, since a way up from a linked folder leads elsewhere.
path resolved(const path& folder) {
  std::error_code error;
  const path result = std::filesystem::canonical(folder, error);
  return error ? folder : result;
}

path homeIn(const IString& folder) {
  const bool isNowhere = folder.isEmpty() || folder == model_file::kPackagePrefix;
  return isNowhere ? path("/") : resolved(pathOf(absolutePath(folder)));
}

// Whether the file lay in the folder that was moved or copied with the model: that one has kept the
// names of its subfolders, and the way goes up through these only.
bool movedAlong(const TwoWays& ways, path home) {
  path before = ways.folder;
  for (const path& step : ways.way) {
    if (step != "..") break;
    if (before.filename() != home.filename()) return false;
    before = before.parent_path();
    home = home.parent_path();
  }
  return true;
}

// Empty if the file is in neither place.
IString pathOfOne(const TwoWays& ways, const IString& name, const IString& folder) {
  const IString fullPath = Filename(name).getPath();
  const bool isFullPathThere = isThere(fullPath);
  const bool isAtHome = ways.folder == pathOf(folder);  // then both lead to one place
  if (isFullPathThere && (isAtHome || ways.isFullPathFirst)) return fullPath;

  const path home = homeIn(folder);
  if (isFullPathThere && !movedAlong(ways, home)) return fullPath;
  const IString wayFromHome = textOf((home / ways.way).lexically_normal());
  if (isThere(wayFromHome)) return wayFromHome;
  return isFullPathThere ? fullPath : IString();
}

// Whether a material names the picture, and not by a name whose own picture is lost.
bool isShown(const model& owner, const IString& picture) {
  const IString folder = owner.file.getFilenameBase(), lastStep = Filename(picture).basename();
  bool isNamed = false;
  forEachFileChannel(const_cast<model&>(owner), [&](auto& channel) {
    const IString& name = channel.getFilename();
    const bool isAlike = krString::View<char16_t>(name).ends_with(lastStep);
    if (isNamed || !isAlike || channel.getFileTexture()) return;
    const std::optional<TwoWays> ways = waysIn(name);
    const IString path = ways ? pathOfOne(*ways, name, folder) : name;
    isNamed =
        !path.isEmpty() &&
        isSameFile(Filename(path).isAbsolute() ? path : Filename::join(folder, path), picture);
  });
  return isNamed;
}

// What somebody has brought by hand, alone or with some of its folders. Pictures of different
// materials may well have one bare name, so what another one shows is not taken by that.
IString foundBeside(const model& owner, const path& way) {
  const path home = homeIn(owner.file.getFilenameBase());
  for (auto step = way.begin(); step != way.end(); ++step) {
    path file = home;
    for (auto rest = step; rest != way.end(); ++rest) file /= *rest;
    if (*step == ".." || !isThere(textOf(file))) continue;
    if (std::next(step) == way.end() && isShown(owner, textOf(file))) continue;
    krOS::AppOutput::getInstance().error(
        "Fixed: a file was not found where it was expected, but one by the same name lies beside\n"
        "  the model: %S\n  Using the found file.\n",
        textOf(file));
    return textOf(file);
  }
  return {};
}

}  // namespace

IString chosenReference(const model& owner, const IString& name) {
  const std::optional<TwoWays> ways = waysIn(name);
  if (!ways) return name;
  IString file = pathOfOne(*ways, name, owner.file.getFilenameBase());
  if (file.isEmpty()) file = foundBeside(owner, ways->way);
  return file.isEmpty() ? Filename(name).getPath() : file;
}

IString referenceTo(const IString& file, const IString& folder, const IString& oldName) {
  const std::optional<TwoWays> ways = waysIn(oldName);
  const bool isFromHere = ways && !ways->isFullPathFirst && ways->folder == pathOf(folder);
  if (isFromHere && Filename(oldName) == Filename(file)) return oldName;  // without the disk

  const path home = homeIn(folder), place = pathOf(absolutePath(file));
  const path way = (resolved(place.parent_path()) / place.filename()).lexically_relative(home);
  if (way.empty()) return oldName;  // from a drive with a letter
  const bool isFullPath = Filename(oldName).isAbsolute(), isBelow = *way.begin() != "..";
  const IString oldPath = isFullPath ? oldName : Filename::join(textOf(home), oldName);
  const bool mayStay = !ways && !(isFullPath && isBelow) && isSameFile(oldPath, file);
  return mayStay ? oldName : textOf(home / "").append(u"././").append(textOf(way));
}

IString referenceFrom(const model& owner, const IString& name, const IString& folder) {
  const bool isWay = !Filename(name).isAbsolute();
  const bool staysInFolder = Filename(owner.file.getFilenameBase()) == Filename(folder);
  // Relative names in a new model start where it is saved first.
  if (isWay && (staysInFolder || !owner.file.isFilenameSet())) return name;
  IString file;
  if (!owner.file.expandFilename(name, file)) return name;
  if (isThere(file)) return referenceTo(file, folder, name);
  return isWay && isThere(Filename::join(folder, name)) ? absolutePath(file) : name;
}

}  // namespace krModelDefn
