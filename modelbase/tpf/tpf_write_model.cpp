#include "modelbase/tpf/tpf_write_model.h"

#include <algorithm>
#include <cerrno>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <ranges>
#include <set>
#include <vector>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "krOS/AppOutput.h"
#include "krOS/ProtectedWrite.h"
#include "krOS/pictureFile.h"
#include "modelbase/model/model.h"
#include "modelbase/model/references.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/texture/file_channels.h"
#include "modelbase/tpf/new_names.h"
#include "modelbase/tpf/package_writer.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_file_operations.h"
#include "modelbase/tpf/tpf_read_model.h"
#include "modelbase/tpf/unpacked_files.h"

namespace krModelDefn {

using krOS::Filename;
using krString::CString;
using krString::IString;

namespace {

// Without line ends, since a package tells its master's name in a line.
IString nameOfModel(const model& source, const IString& otherwise) {
  IString name;
  if (!source.file.getTPFPackageMasterFileName(name)) name = source.file.getModelLocation();
  name = name.isEmpty() ? otherwise : Filename(name).baseTrunk();
  return name.replace(u"\n", u"_").replace(u"\r", u"_");
}

// Also one that can't be read now, as without the rights.
bool isPictureThere(const IString& path) {
  return krOS::openPicture(path) || (errno != ENOENT && errno != ENOTDIR && errno != EINVAL);
}

IString nameForMessages(const model& source) {
  return source.file.isFilenameSet() ? source.file.getModelLocation() : u"model";
}

// A file that a saving writes, or finds where it should be, and all that is known of it.
struct saved_file {
  const saved_file* shownIn = nullptr;  // the model for which it is saved; null for the master
  kr::Reference<model> source{};  // null for a picture, and for a part that was unloaded again
  tpf_logical_file target{};
  std::map<std::pair<tpf_file_kind, IString>, const saved_file*> shown{};  // by their new names
  new_names names{};                                                       // in this file
  // One of them is held back under a temporary name, unless the file stays as it is.
  std::unique_ptr<krOS::ProtectedWrite> picture{};
  kr::Reference<tpf> written{};
  // Of a part's file: as it lay on the disk when it was decided to write over it, and as it lies
  // there in the end. What others have saved since then is noticed.
  std::optional<krOS::FileVersion> replaced{}, version{};
  model_saved_states::state state{};
  std::vector<std::pair<IString, unpacked_files::copy>> unpacked{};  // or needn't be any more
};

// Which of the models in a package names which picture and which other model, as a text for people.
// Depth first; a model's own lines stand where it is first met.
void listShown(const saved_file& file, int level, std::set<const saved_file*>& visited,
               CString& text) {
  if (!visited.insert(&file).second) return;
  for (const auto& [name, shown] : file.shown) {
    const bool isModel = name.first == tpf_file_kind::kExternalModel;
    CString line;
    line.format("%smodel \"%S\" references %s \"%S\"\n", CString(2 * level, ' '),
                file.target.newName, isModel ? "model" : "texture", name.second);
    text += line;
    if (isModel) listShown(*shown, level + 1, visited, text);
  }
}

}  // namespace

// A saving is one list of files, each after those that it names.
//
// First each file gets its place and is written under a temporary name, or found to be there
// already: a model must hold the new names of its files. When all are safe on the disk, they are
// put in place in the list's order, the master last. Only then the models in memory take the new
// names, their own and those of what they show.
class tpf_write_model::saving {
 public:
  explicit saving(tpf_write_model& request)
      : m_request(request),
        m_model(*request.m_model),
        m_filename(request.m_filename),
        m_strategy(request.m_strategy) {
    const krOS::FileStatus output = m_operations.getStatus(m_filename);
    m_isStream = output.exists() && !output.isFile() && !output.isDirectory();
  }

  // What hasn't been put in place goes first, then the folder in which a package is put together.
  ~saving() {
    m_request.m_masterFile = nullptr;
    m_files.clear();
    if (m_strategy == kPackage && m_locator)
      m_operations.deleteDirectory(m_locator->getBaseFolder());
  }

  bool perform() {
    if (!begin()) return false;
    m_model.assembly.joinParts();
    const bool succeeded = saveMaster() && putFilesInPlace() && (m_strategy != kPackage || pack());
    // What went into a device or a pipe can't be read again. After a failure, some parts may have
    // got into their places all the same: they are no one else's.
    if (succeeded && !m_isStream)
      adoptNewFiles();
    else if (m_strategy != kPackage)
      noteStates();
    return succeeded;
  }

 private:
  enum class fate { kWritten, kStays, kLeftToOthers, kRefused };
  using file_place = std::list<saved_file>::iterator;

  bool begin() {
    const Filename output(absolutePath(m_filename));
    IString folder = output.dirname().getPath(), name = output.basename();
    if (m_strategy == kPackage) {
      folder = krOS::createTmpFilename(u"package", u"tovratmp").getPath();
      if (!m_operations.createDirectory(folder)) return false;
      name = nameOfModel(m_model, u"master") + u".tpf";
    }
    m_locator.emplace(m_strategy, folder);
    saved_file& master = m_files.emplace_back(saved_file{nullptr, &m_model});
    master.target = m_locator->placeMaster(name);
    master.written = new tpf(master.target.path, tpfWriteMode);
    m_request.m_masterFile = master.written.get();
    return true;
  }

  bool saveMaster() {
    saved_file& master = m_files.front();
    if (!placeFilesOf(m_files.begin())) return false;
    m_model.prepareFile();
    const auto newNames = master.names.inUse();
    m_model.savedStates.countEdits();
    master.state = m_model.savedStates.getState();
    return writeModel(master);
  }

  bool writeModel(saved_file& file) {
    if (!file.written) file.written = new tpf(file.target.path, tpfWriteMode);
    tpf& target = *file.written;
    target.holdBack();
    if (m_strategy == kPackage) target.skipDiskWait();  // only the archive has to last
    if (!target.open() || !file.source->writeFile(&target) || !target.close()) {
      target.reportError();
      return false;
    }
    noteWritten(*file.source);
    return true;
  }

  void noteWritten(const model& source) {
    m_request.m_numFitEntities += source.splineFit.getNumFitEntities();
    m_request.m_numLODEntities += source.lod.getNumLODEntities();
    if (&source != &m_model)
      m_output("  Saved external model: %S\n", nameForMessages(source));
    else if (m_request.m_saveExternalModels)
      m_output("  Saved master model.\n");
  }

  // All that the model names stands before it in the list then.
  bool placeFilesOf(file_place file) {
    model& source = *file->source;
    // First, as whoever hears of it may add pictures and parts. The graph is made with the help of
    // the fits, even if these stay out of the file.
    if (source.sceneGraph.isOutOfDate()) source.splineFit.required(false);
    source.sceneGraph.required(true);
    const bool placed = savePictures(*file) && saveParts(*file);
    m_files.splice(m_files.end(), m_files, file);
    return placed;
  }

  bool isBeingSaved(const model* m, const saved_file* owner) const {
    while (owner && owner->source != m) owner = owner->shownIn;
    return owner;
  }

  // Whether the file lies in a package whose place the output takes on the disk. An external model
  // may be a package too.
  bool replacesPackageOf(const tpf_original_file& file, const saved_file* owner) const {
    const ioPackageFileEntry* const entry = file.owner.file.getPackageEntry(file.name);
    if (!entry) return false;
    const IString package = entry->getPackage()->getPackageFileName();
    while (owner && !isSameFile(package, owner->target.path)) owner = owner->shownIn;
    return owner || isSameFile(package, m_filename);
  }

  // None need go along to a device or a pipe.
  unpacked_files* unpackedFiles() const {
    const bool stays = m_isStream && m_strategy != kPackage;
    tpf_read_model* const reader = stays ? nullptr : m_model.file.getTPFReader();
    return reader ? &reader->getUnpackedFiles() : nullptr;
  }

  bool isUnpacked(const tpf_original_file& file) const {
    return unpackedFiles() && unpackedFiles()->find(file.name);
  }

  // Of the file in all folders into which it was unpacked; 0 if it needn't be.
  int numberOf(const tpf_original_file& file) const {
    if (isUnpacked(file)) return unpackedFiles()->find(file.name)->file;
    const bool isPacked = file.owner.file.getPackageEntry(file.name);
    return isPacked && unpackedFiles() ? unpackedFiles()->newNumber() : 0;
  }

  // Where it was put before in the folder into which this saving puts it, if it still is there.
  IString earlierPlace(int number) const {
    if (number == 0) return {};
    const IString& folder = m_locator->getBaseFolder();
    const IString name = unpackedFiles()->nameIn(folder, number);
    const IString path = Filename::join(folder, name);
    return !name.isEmpty() && ioBufferedStream::fileSize(path) > 0 ? path : IString();
  }

  // What lies in a package wouldn't be found there once the model has another file. What had to be
  // unpacked may lie beside an autosave, whose folder won't stay. Beside a device or a pipe there
  // is no place for either.
  bool goesAlong(const tpf_original_file& file, bool requested) const {
    const bool isPacked = file.owner.file.getPackageEntry(file.name);
    const bool isPlaceBeside = m_strategy == kPackage || !m_isStream;
    const bool staysWhereItLies = m_strategy == kInPlace && !isPacked;
    if (requested && (isPlaceBeside || staysWhereItLies)) return true;
    if (!isPacked) {
      const IString folder = Filename(absolutePath(file.name)).dirname().getPath();
      return isUnpacked(file) && !isSameFile(folder, m_locator->getBaseFolder());
    }
    if (isPlaceBeside) return true;
    m_output.error(
        "Warning: the file was left in its package, where the saved model will not find it: %S\n",
        file.name);
    return false;
  }

  bool saveParts(saved_file& owner) {
    const model& source = *owner.source;
    const bool requested = m_request.m_saveExternalModels;
    const IString folder = folderOf(owner);
    for (const kr::Reference<external_shape>& shape : source.sceneGraph.getExternalShapes()) {
      const tpf_original_file original(tpf_file_kind::kExternalModel, source, shape->name());
      const saved_file* part = nullptr;
      if (goesAlong(original, requested) && !savePart(*shape, original, owner, part)) return false;
      IString name = shape->name();
      if (part) {
        name = nameOfSaved(name, original, part->target, folder);
        owner.shown[{original.kind, part->target.newName}] = part;
      } else if (!isBeingSaved(shape->getModel(), &owner)) {
        const bool isMissing = requested && ioBufferedStream::fileSize(original.name) == 0;
        name =
            isMissing ? nameOfMissing(name, original, folder) : referenceFrom(source, name, folder);
      }
      if (name == shape->name()) continue;
      owner.names.add([shape, newName = kr::Reference(new label(name))]() mutable {
        std::swap(shape->m_filename, newName);
      });
    }
    return true;
  }

  // False when writing fails. `saved` stays null for a model that can't be loaded, which is a
  // failure only if it would be lost.
  bool savePart(external_shape& shape, const tpf_original_file& original, const saved_file& owner,
                const saved_file*& saved) {
    const std::pair key(original.kind, original.sourcePath());
    kr::Reference<model> part = shape.getModel();
    if (!part) part = original.owner.assembly.findPart(key.second);
    if (const auto known = m_known.find(key); known != m_known.end()) {
      saved = known->second;
      const bool isOneOfTwo = part && saved->source && part != saved->source;
      return !isOneOfTwo || refuseOneOfTwo(original.name);
    }
    if (isBeingSaved(part.get(), &owner)) return true;

    const bool wasLoaded = bool(part);
    if (!wasLoaded) {
      if (!shape.loadExternalModel()) {
        m_output("  Failure to load external model: %S\n", shape.name());
        return !replacesPackageOf(original, &owner);
      }
      part = shape.getModel();
      part->unload.open();
      part->splineFit.required();
    }
    const file_place file = m_files.insert(m_files.end(), saved_file{&owner, part});
    saved = m_known[key] = &*file;
    // Loading may have found the file elsewhere.
    const bool well = saveLoadedPart(file, {original.kind, original.owner, shape.name()});
    if (!wasLoaded) {
      file->names = {};
      file->source.reset();
      shape.releaseExternalModel();
    }
    return well;
  }

  bool saveLoadedPart(file_place place, const tpf_original_file& original) {
    saved_file& file = *place;
    model& part = *file.source;
    const int number = numberOf(original);
    // Asked before an empty file keeps the place of a part that has none yet, or lost its own.
    const bool hasFile = ioBufferedStream::fileSize(original.name) > 0;
    if (isUnpacked(original) && !part.savedStates.isChangedByOthers(original))
      file.unpacked.push_back({original.name, {number, contentHash(original.name)}});
    placeFile(file, original, number);

    // Counted under the old names of its files, as new ones are no edit.
    part.prepareFile();
    part.savedStates.countEdits();
    const bool isOwnFile = hasFile && isSameFile(file.target.path, original.name);
    const fate chosen = isOwnFile ? fateOf(file, original) : fate::kWritten;
    if (chosen == fate::kRefused) return refuseToReplace(original.name);
    const model_saved_states::state counted = part.savedStates.getState();
    if (!placeFilesOf(place)) return false;
    if (chosen == fate::kLeftToOthers) {
      file.names = {};  // the file keeps its own
      return true;
    }

    part.prepareFile();
    const auto newNames = file.names.inUse();
    if (!file.names.isEmpty() || part.savedStates.getState() != counted)
      part.savedStates.countEdits();
    file.state = part.savedStates.getState();
    if (chosen == fate::kStays && file.state == counted) {
      file.version = file.replaced;
      noteWritten(part);
    } else if (!writeModel(file)) {
      return false;
    }
    const IString written = file.written ? file.written->getPath() : original.name;
    const std::size_t content = number == 0 ? 0 : contentHash(written);
    if (file.written && isAlreadyThere(file, content, number)) {
      file.written->discard();
      file.written.reset();
    }
    noteUnpacked(file, {number, content}, m_request.m_saveExternalModels);
    return true;
  }

  // May the part take the place of its own file, which others may have edited, too? Each edit tells
  // by a number that it is another, see model_saved_states.
  //
  //   the part is          the file on the disk is   then the file
  //   as it was read       as it was read            stays, unless there are new levels of detail
  //   edited               as it was read            is written; others' new levels are made again
  //   as read, or as that  edited                    stays, and a message names it
  //   edited otherwise     edited                    stays, and nothing is saved
  fate fateOf(saved_file& file, const tpf_original_file& original) {
    const model_saved_states& states = file.source->savedStates;
    model_saved_states::state ours = states.getState();
    file.replaced = m_operations.getStatus(original.name).getVersion();
    const bool isChanged = states.isChangedByOthers(original);
    const model_saved_states::state read = states.find(original);
    if (!isChanged) {
      const bool isAsRead =
          ours.edits == read.edits && ours.level == read.level && ours.names == read.names;
      return isAsRead ? fate::kStays : fate::kWritten;
    }
    ours.places = ours.names == read.names
                      ? read.places
                      : placesOf(ours.names, Filename(original.name).dirname().getPath());
    const bool isAsRead = states.isSame(original, ours, read);
    const bool isAsTheirs = states.isInFile(original, ours);
    if (!isAsRead && !isAsTheirs) return fate::kRefused;
    if (isAsTheirs) {
      file.state = ours;
      file.version = file.replaced;
    }
    m_output.error("Others have changed this external model, and so its file stays as it is: %S\n",
                   original.name);
    return fate::kLeftToOthers;
  }

  // What the host has gathered in a folder is at home there.
  void noteUnpacked(saved_file& file, const unpacked_files::copy& copy, bool requested) {
    const bool isGathered = requested && m_strategy == kSingleDirectory;
    file.unpacked.push_back({file.target.path, isGathered ? unpacked_files::copy() : copy});
  }

  // What was unpacked is placed as if it still lay in the package. But in a folder where it lay
  // before it lies again: a picture, unless it was changed here, is as others have painted it
  // there, and a part is written over, unless others have changed it there. Else both stay.
  void placeFile(saved_file& file, const tpf_original_file& original, int number) {
    const bool wasUnpacked = isUnpacked(original),
               isTexture = original.kind == tpf_file_kind::kTexture;
    const IString path = wasUnpacked ? earlierPlace(number) : IString();
    const krOS::FileVersion version = m_operations.getStatus(path).getVersion();
    const bool liesThereAgain =
        !path.isEmpty() && !isSameFile(path, original.name) &&
        contentHash(isTexture ? original.name : path) == unpackedFiles()->find(path)->content;
    if (liesThereAgain) file.replaced = version;
    file.target =
        liesThereAgain ? m_locator->reuse(path) : m_locator->place(original, !wasUnpacked);
  }

  // Who has a part open that was saved anew, but isn't another, would be refused. Besides, each
  // saving of an unchanged assembly into one folder would leave its parts there once more. Nor does
  // an unpacked part that wasn't changed here take the place of what others made of it.
  bool isAlreadyThere(saved_file& file, std::size_t content, int number) {
    const IString earlier = earlierPlace(number);
    if (!earlier.isEmpty() && !isSameFile(earlier, file.target.path) &&
        unpackedFiles()->find(earlier)->content == content) {
      file.version.emplace();
      file.target = m_locator->reuse(earlier);
      return true;
    }
    for (const IString& path : file.target.namesakes) {
      const krOS::FileVersion version = m_operations.getStatus(path).getVersion();
      if (!holdSamePartitions(path, file.written->getPath())) continue;
      file.version = version;
      file.target = m_locator->reuse(path);
      return true;
    }
    return false;
  }

  // Where the names in a written model start. What goes into a pipe may end anywhere.
  IString folderOf(const saved_file& file) const {
    const bool isMaster = !file.shownIn;
    if (isMaster && m_isStream) return m_model.file.getFilenameBase();
    if (m_strategy == kPackage && !isMaster) return model_file::kPackagePrefix;
    return Filename(isMaster ? absolutePath(m_filename) : file.target.path).dirname().getPath();
  }

  // A file that is saved in place keeps the name that it had, maybe that of a link, but for a new
  // last step, if that leads to it from the file that will name it.
  IString nameOfSaved(const IString& oldName, const tpf_original_file& original,
                      const tpf_logical_file& file, const IString& folder) const {
    if (m_strategy != kInPlace) return file.newName;
    const IString step = Filename(file.path).basename();
    IString name = model_file::isFilenameInPackage(oldName) ? step : oldName;
    const IString oldStep = Filename(name).basename();
    if (oldStep != step && !isSameFile(original.name, file.path))
      name = name.substr(0, name.rfind(oldStep)) + step;
    return referenceTo(file.path, folder, name);
  }

  // What is gathered lies beside the model. There another file may have the missing one's last
  // step, so only a way into a folder stays. Nor does another one get its place; if one has it
  // already, as an empty file tells, the missing one gets a name that is free.
  IString nameOfMissing(const IString& oldName, const tpf_original_file& file,
                        const IString& folder) {
    if (!file.owner.file.isFilenameSet() || model_file::isFilenameInPackage(file.name))
      return oldName;
    const Filename name(oldName);
    const bool leadsIntoFolder = !name.isAbsolute() && name.basename() != name.getPath();
    if (m_strategy == kInPlace || leadsIntoFolder)
      return referenceToMissing(file.name, folder, oldName);
    const IString path = absolutePath(file.name);
    const bool isTaken = isAnythingAt(path) && ioBufferedStream::fileSize(path) == 0;
    return isTaken ? m_locator->place(file).newName : m_locator->reuse(path).path;
  }

  bool savePictures(saved_file& owner) {
    model& source = *owner.source;
    const bool requested = m_request.m_copyTextures && m_strategy != kInPlace;
    bool well = true;
    int numCopied = 0, numErrors = 0;
    const IString folder = folderOf(owner);
    kr::unordered_set<const entity*> known;  // as one may be shared
    forEachFileChannel(source, [&](auto& channel) {
      if (!well || channel.getFileTexture() || !known.insert(&channel).second) return;
      const tpf_original_file original(tpf_file_kind::kTexture, source, channel.getFilename());
      const auto rename = [&](const IString& name) {
        if (name == channel.getFilename()) return;
        const kr::Reference hold = &channel;
        owner.names.add([hold, name = name]() mutable { std::swap(hold->m_filename, name); },
                        [hold] { hold->sendChange(name_changed); });
      };
      if (!goesAlong(original, requested))
        return rename(referenceFrom(source, channel.getFilename(), folder));
      const saved_file* picture = nullptr;
      well = savePicture(original, picture);
      if (!picture) {
        ++numErrors;
        return rename(isPictureThere(original.name)
                          ? referenceFrom(source, channel.getFilename(), folder)
                          : nameOfMissing(channel.getFilename(), original, folder));
      }
      rename(nameOfSaved(channel.getFilename(), original, picture->target, folder));
      owner.shown[{original.kind, picture->target.newName}] = picture;
      ++numCopied;
    });
    if (!requested) return well;

    const IString name = nameForMessages(source);
    if (numErrors > 0)
      m_output("  %S: There were %d errors in copying file textures.\n", name, numErrors);
    if (numCopied > 0) m_output("  %S: Found %d file textures to copy.\n", name, numCopied);
    if (numErrors == 0 && numCopied == 0)
      m_output(1, "  %S: There are no textures to copy.\n", name);
    return well;
  }

  // False when copying fails. `saved` stays null then, and also for a file that can't be opened.
  // That is a failure only in a package, as the picture would be lost.
  bool savePicture(const tpf_original_file& original, const saved_file*& saved) {
    const std::pair key(original.kind, original.sourcePath());
    if (const auto known = m_known.find(key); known != m_known.end()) {
      saved = known->second;
      return true;
    }
    ioBufferedStreamInput input;
    const IString from = openTexture(original, input);
    if (from.isEmpty()) return !original.owner.file.getPackageEntry(original.name);

    const tpf_original_file found(original.kind, original.owner, from);
    const int number = numberOf(found);
    saved_file file;
    placeFile(file, found, number);
    const IString& path = file.target.path;
    IString content = isUnpacked(found) ? from : path;
    if (!file.target.isThere) {
      file.picture = std::make_unique<krOS::ProtectedWrite>(path);
      if (m_strategy == kPackage) file.picture->skipDiskWait();
      if (!file.picture->init()) return failToReplace(path);
      if (!model_file::copyStream(input, from, *file.picture)) return false;
      content = file.picture->getTempFilename().getPath();
    }
    if (number != 0) {
      const unpacked_files::copy same{number, contentHash(content)};
      if (isUnpacked(found)) file.unpacked.push_back({from, same});
      noteUnpacked(file, same, m_request.m_copyTextures);
    }
    saved = m_known[key] = &m_files.emplace_back(std::move(file));
    return true;
  }

  // The name under which the file was found. Empty, with a message, for none.
  IString openTexture(const tpf_original_file& original, ioBufferedStreamInput& input) const {
    if (model_file::isFilenameInPackage(original.name)) {
      const ioPackageFileEntry* const entry = original.owner.file.getPackageEntry(original.name);
      input.openPackageFileEntry(entry);
      if (input.getStatus() == ioBufferedStream::kGood) return original.name;
      m_output.error(entry ? "  Error: the entry of the package can't be read: %S\n"
                           : "  Error: the entry name does not exist in package: %S\n",
                     model_file::entryName(original.name));
      return {};
    }
    IString path = original.name;
    if (!m_operations.getStatus(path).exists()) {
      path = original.owner.getRootModel()->file.searchForFile(path);
      if (path.isEmpty()) return {};
      m_output.error(
          "Fixed: an external texture was not found where it was expected, but searching\n"
          "  for it found a file by the same name: %S\n  Using the found file.\n",
          path);
    }
    if (krOS::Descriptor file = krOS::openPicture(path)) {
      input.openFile(std::move(file));
      return absolutePath(path);
    }
    m_output.error(
        errno == EINVAL
            ? "Error: the file is no picture, and so it is not saved with the model: %S\n"
            : "Error: the model could not open the file: %S\n",
        path);
    return {};
  }

  bool refuseToReplace(const IString& part) const {
    m_output.error(
        "Error: the external model on the disk isn't the one that was loaded, and would be lost.\n"
        "  Nothing was saved. Refresh it, or save without external models or elsewhere: %S\n",
        part);
    return false;
  }

  bool refuseOneOfTwo(const IString& part) const {
    m_output.error(
        "Error: the assembly has two models for this external model, and both were edited.\n"
        "  Nothing was saved. Release one of them, or save it by itself elsewhere: %S\n",
        part);
    return false;
  }

  bool failToReplace(const IString& path) const {
    m_output.error("Attempt to overwrite the final file failed: %S\n", path);
    return false;
  }

  bool putFilesInPlace() {
    const auto nameOf = [](const saved_file& file) {
      return file.written ? file.written->getFilename() : file.target.path;
    };
    for (const saved_file& file : m_files)
      if ((file.picture && !file.picture->flush()) || (file.written && !file.written->flush()))
        return failToReplace(nameOf(file));
    // Asked once more, since a large assembly takes its time up to here, and again for each part
    // just before it is replaced, as thousands of them take theirs.
    const auto isAsLoaded = [&](const saved_file& file) {
      return !file.written || !file.replaced ||
             m_operations.getStatus(file.target.path).getVersion() == file.replaced;
    };
    for (const saved_file& file : m_files)
      if (!isAsLoaded(file)) return refuseToReplace(nameOf(file));

    for (saved_file& file : m_files) {
      const bool isInPlace = (!file.picture || file.picture->finalize()) && isAsLoaded(file) &&
                             (!file.written || file.written->putInPlace());
      if (file.written && file.written->hasReachedTarget())
        file.version = m_operations.getStatus(file.target.path).getVersion();
      if (isInPlace) continue;
      file.state = {};  // the disk failed during it
      return failToReplace(nameOf(file));
    }
    return true;
  }

  bool pack() {
    const saved_file& master = m_files.back();
    CString index;
    index.format("master \"%S\"\n", master.target.newName);
    std::set<const saved_file*> visited;
    listShown(master, 0, visited, index);
    const package_writer package(m_locator->getBaseFolder(), m_filename);
    if (package.addText(kPackageMasterEntry, CString(master.target.newName.asUTF8()) + '\n') &&
        package.addText(kPackageMarkEntry, "") && package.addText(u"index.txt", index))
      m_package = package.write();
    return bool(m_package);
  }

  // Afterwards all is as if the models had been read from the new files, each from the last one
  // that it was written to.
  void adoptNewFiles() {
    kr::unordered_set<const model*> named;
    for (const saved_file& saved : std::views::reverse(m_files))
      if (saved.source && named.insert(saved.source.get()).second) saved.names.adopt();
    for (const saved_file& saved : m_files) {
      if (!saved.source) continue;
      model_file& file = saved.source->file;
      const bool isMaster = !saved.shownIn;
      const IString& path = isMaster ? m_filename : saved.target.path;
      if (m_strategy != kPackage) {
        if (tpf_read_model* const reader = file.getOwnTPFReader()) reader->reset(path);
        file.setFilename(path);
      } else {
        if (isMaster) m_package->fileRenamed(path);
        file.setTPFReader(m_package.get(), isMaster);
        file.setFilename(isMaster ? path : saved.target.newName);
      }
      saved.source->assembly.forgetFiles();
    }
    noteStates();
    if (unpacked_files* const files = unpackedFiles(); files && m_strategy != kPackage)
      for (const saved_file& saved : m_files)
        for (const auto& [path, copy] : saved.unpacked) files->set(path, copy);
    for (const saved_file& saved : m_files) saved.names.tell();
  }

  // What the models know of their files now.
  void noteStates() {
    for (saved_file& saved : m_files) {
      if (!saved.source || !saved.source->getModelParent()) continue;
      model& source = *saved.source;
      const IString name = m_strategy != kPackage ? saved.target.path
                           : saved.shownIn        ? saved.target.newName
                                                  : absolutePath(m_filename);
      const tpf_original_file file(tpf_file_kind::kExternalModel, source, name);
      if (m_strategy == kPackage) saved.version = source.file.getVersion(file.name);
      if (!saved.version) continue;
      saved.state.version = *saved.version;
      source.savedStates.note(file, saved.state);
    }
  }

  const krOS::AppOutput& m_output = krOS::AppOutput::getInstance();
  const tpf_file_operations m_operations;
  tpf_write_model& m_request;
  model& m_model;
  const IString& m_filename;
  const location m_strategy;
  bool m_isStream = false;  // a device or a pipe

  std::optional<tpf_file_locator> m_locator;
  std::list<saved_file> m_files;
  std::map<std::pair<tpf_file_kind, IString>, saved_file*> m_known;  // by source path
  kr::Reference<tpf_read_model> m_package;                           // that was written
};

tpf_write_model::tpf_write_model(model* source, const IString& filename)
    : m_model(source), m_filename(filename) {
  model_file::nativeSlashes(m_filename);
  m_filename = directPath(m_filename);
}

void tpf_write_model::setCopyTextures(bool copy) {
  if (copy && m_strategy == kInPlace) {
    krOS::AppOutput::getInstance()(
        "You can not use the 'copy textures' TPF output option if you aren't writing\n"
        "  the file to a package or a single directory.\n");
    return;
  }
  m_copyTextures = copy;
}

void tpf_write_model::finalFilename(const IString& name) {
  if (m_masterFile) m_masterFile->setFilename(name);
}

bool tpf_write_model::perform() {
  return !m_filename.isEmpty() && m_model && saving(*this).perform();
}

}  // namespace krModelDefn
