#include "modelbase/model/references.h"

#include <algorithm>
#include <filesystem>
#include <optional>

#include "io/BufferedStream.h"
#include "krOS/AppOutput.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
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

// Of the pictures that lie in files of their own, and of the parts.
template <class Visit>
void forEachName(const model& owner, const Visit& visit) {
  forEachFileChannel(const_cast<model&>(owner), [&](auto& channel) {
    if (!channel.getFileTexture()) visit(channel.getFilename());
  });
  for (const auto& shape : owner.sceneGraph.getExternalShapes()) visit(shape->name());
}

// Where somebody has brought a lost file, with as many of its folders as there are. Empty for none.
path placeBeside(const path& home, const path& way) {
  for (auto step = way.begin(); step != way.end(); ++step) {
    path file = home;
    for (auto rest = step; rest != way.end(); ++rest) file /= *rest;
    if (*step != ".." && isThere(textOf(file))) return file;
  }
  return {};
}

// Libraries move, and drives get other letters. So names that end alike, in the folder's name too,
// count as one file's. What was brought with its folder is thus always the lost file.
IString lastSteps(const IString& file) {
  const Filename name(file);
  return Filename::join(name.dirname().basename(), name.basename()).toLowerCase();
}

}  // namespace

IString brought_files::find(const model& owner, const IString& name) {
  const path home = homeIn(owner.file.getFilenameBase());
  const IString file = textOf(placeBeside(home, waysIn(name)->way));
  if (file.isEmpty()) return {};
  const IString place = withoutLinks(file), steps = lastSteps(name);
  const krThread::Lock lock(m_mutex);
  if (!m_owners.contains(place)) decide(owner, name);
  const IString& owned = m_owners[place];
  if (steps != owned && (owned == place || steps != lastSteps(file))) return {};
  krOS::AppOutput::getInstance().error(
      "Fixed: a file was not found where it was expected, but one by the same name lies beside\n"
      "  the model: %S\n  Using the found file.\n",
      file);
  return file;
}

// For all lost files at once, as for each one all names of the model are needed.
void brought_files::decide(const model& owner, const IString& asked) {
  const IString folder = owner.file.getFilenameBase();
  const path home = homeIn(folder);
  kr::unordered_map<IString, IString> owners;
  const auto note = [&](const IString& place, const IString& file) {
    const auto [known, isNew] = owners.insert(place, file);
    if (isNew || known.value() == file || known.value() == place) return;
    known.value() = file == place ? place : IString();
  };
  const auto noteName = [&](const IString& name) {
    const std::optional<TwoWays> ways = waysIn(name);
    const IString file = ways ? pathOfOne(*ways, name, folder) : name;
    if (!file.isEmpty()) {
      const IString shown =
          withoutLinks(Filename(file).isAbsolute() ? file : Filename::join(folder, file));
      note(shown, shown);
    } else if (const path place = placeBeside(home, ways->way); !place.empty()) {
      note(withoutLinks(textOf(place)), lastSteps(name));
    }
  };
  noteName(asked);
  forEachName(owner, noteName);
  for (const auto& [place, file] : owners) {
    const auto [known, isNew] = m_owners.insert(place, file);
    if (!isNew && known.value().isEmpty() && file != place) known.value() = file;
  }
}

IString chosenReference(const model& owner, const IString& name, brought_files& brought) {
  const std::optional<TwoWays> ways = waysIn(name);
  if (!ways) return name;
  IString file = pathOfOne(*ways, name, owner.file.getFilenameBase());
  if (file.isEmpty()) file = brought.find(owner, name);
  return file.isEmpty() ? Filename(name).getPath() : file;
}

IString nameForEdits(const IString& name) {
  const std::optional<TwoWays> ways = waysIn(name);
  return ways && !ways->isFullPathFirst ? name.substr(name.find(u"/././")) : name;
}

std::set<IString> namesTellingBoth(const model& owner) {
  std::set<IString> names;
  forEachName(owner, [&](const IString& name) {
    if (waysIn(name)) names.insert(name);
  });
  return names;
}

std::set<IString> placesOf(const std::set<IString>& names, const IString& folder) {
  std::set<IString> places;
  for (const IString& name : names) {
    const TwoWays ways = *waysIn(name);
    const IString file = pathOfOne(ways, name, folder);
    places.insert(withoutLinks(file.isEmpty() ? textOf(homeIn(folder) / ways.way) : file));
  }
  return places;
}

bool leadThereForGood(const std::set<IString>& names, const IString& folder) {
  const path home = homeIn(folder);
  return std::ranges::all_of(names, [&](const IString& name) {
    const TwoWays ways = *waysIn(name);
    const bool isFullPathFirst = ways.isFullPathFirst || !movedAlong(ways, home);
    return isThere(isFullPathFirst ? Filename(name).getPath() : textOf(home / ways.way));
  });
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

IString referenceToMissing(const IString& file, const IString& folder, const IString& oldName) {
  const std::optional<TwoWays> ways = waysIn(oldName);
  const IString found = ways                             ? pathOfOne(*ways, oldName, folder)
                        : Filename(oldName).isAbsolute() ? oldName
                                                         : Filename::join(folder, oldName);
  return isThere(found) && !isSameFile(found, file) ? absolutePath(file) : oldName;
}

IString referenceFrom(const model& owner, const IString& name, const IString& folder) {
  const bool isWay = !Filename(name).isAbsolute();
  const bool staysInFolder = Filename(owner.file.getFilenameBase()) == Filename(folder);
  // Relative names in a new model start where it is saved first.
  if (isWay && (staysInFolder || !owner.file.isFilenameSet())) return name;
  IString file;
  if (!owner.file.expandFilename(name, file)) return name;
  return isThere(file) ? referenceTo(file, folder, name) : referenceToMissing(file, folder, name);
}

}  // namespace krModelDefn
