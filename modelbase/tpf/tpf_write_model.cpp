#include "modelbase/tpf/tpf_write_model.h"

#include <algorithm>
#include <cerrno>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "krOS/pictureFile.h"
#include "krUtil/Finally.h"
#include "modelbase/model/model.h"
#include "modelbase/model/references.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/texture/file_channels.h"
#include "modelbase/tpf/package_writer.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_read_model.h"

// A written model must hold the new names of its textures and external models, so these are placed
// first, depth first. The models in memory take the new names, their own and those of what they
// show, only after success.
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

}  // namespace

tpf_write_model::tpf_write_model(model* source, const IString& filename)
    : m_model(source), m_filename(filename) {
  model_file::nativeSlashes(m_filename);
  m_filename = directPath(m_filename);
}

tpf_write_model::~tpf_write_model() = default;

void tpf_write_model::setCopyTextures(bool copy) {
  if (copy && m_strategy == kInPlace) {
    m_output(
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
  if (m_filename.isEmpty() || !m_model || !initializeOutput()) return false;
  const krUtil::Finally end([this] { forgetSaving(); });
  m_masterFile = new tpf(m_master.file.path, tpfWriteMode);
  m_saved.append(&m_master);
  m_model->assembly.joinParts();
  const bool succeeded = saveMaster() && finalizeOutput();
  // What went into a device or a pipe can't be read again. After a failure, some parts may have got
  // into their places all the same: they are no one else's.
  if (succeeded && !m_isStream)
    adoptNewFiles();
  else if (m_strategy != kPackage)
    noteStates();
  return succeeded;
}

// With the files that have not been put in place.
void tpf_write_model::forgetSaving() {
  m_masterFile.reset();
  m_heldBackTextures.clear();
  m_heldBackModels.clear();
  m_package.reset();
  m_replacedParts.clear();
  m_versions.clear();
  m_copiedTextures.clear();
  m_saved.clear();
  m_savedParts.clear();
  m_partlyWritten = IString();
  m_unpacked.clear();
  m_openModels.clear();
  m_openTargets.clear();
  m_index = {};
  if (m_strategy == kPackage) m_operations.deleteDirectory(m_locator->getBaseFolder());
  m_locator.reset();
}

bool tpf_write_model::initializeOutput() {
  const krOS::FileStatus output = m_operations.getStatus(m_filename);
  m_isStream = output.exists() && !output.isFile() && !output.isDirectory();
  if (m_strategy != kPackage) {
    const Filename output(absolutePath(m_filename));
    m_locator.emplace(m_strategy, output.dirname().getPath());
    m_master = {m_model, m_locator->placeMaster(output.basename())};
    return true;
  }
  const IString folder = krOS::createTmpFilename(u"package", u"tovratmp").getPath();
  if (!m_operations.createDirectory(folder)) return false;
  m_locator.emplace(m_strategy, folder);
  m_master = {m_model, m_locator->placeMaster(nameOfModel(*m_model, u"master") + u".tpf")};
  return true;
}

bool tpf_write_model::saveMaster() {
  if (!placeFilesOf(*m_model, m_master)) return false;
  m_model->prepareFile();
  const auto newNames = m_master.names.inUse();
  m_model->savedStates.countEdits();
  m_master.state = m_model->savedStates.getState();
  return writeModel(*m_masterFile, *m_model);
}

bool tpf_write_model::writeModel(tpf& file, model& source) {
  file.holdBack();
  if (m_strategy == kPackage) file.skipDiskWait();  // only the archive has to last
  m_heldBackModels.append(&file);
  if (!file.open() || !source.writeFile(&file) || !file.close()) {
    file.reportError();
    return false;
  }
  noteWritten(source);
  return true;
}

void tpf_write_model::noteWritten(const model& source) {
  m_numFitEntities += source.splineFit.getNumFitEntities();
  m_numLODEntities += source.lod.getNumLODEntities();
  if (&source != m_model)
    m_output("  Saved external model: %S\n", nameForMessages(source));
  else if (m_saveExternalModels)
    m_output("  Saved master model.\n");
}

bool tpf_write_model::placeFilesOf(model& source, SavedModel& saved) {
  // First, as whoever hears of it may add pictures and parts. The graph is made with the help of
  // the fits, even if these stay out of the file.
  if (source.sceneGraph.isOutOfDate()) source.splineFit.required(false);
  source.sceneGraph.required(true);
  m_openModels.append(&source);
  m_openTargets.append(saved.file.path);
  const bool placed = copyExternalFileTextures(source, saved) && saveExternalModels(source, saved);
  m_openTargets.eraseBack();
  m_openModels.eraseBack();
  return placed;
}

// Whether the file lies in a package whose place the output takes on the disk. An external model
// may be a package too.
bool tpf_write_model::replacesPackageOf(const tpf_original_file& file) const {
  const ioPackageFileEntry* const entry = file.owner.file.getPackageEntry(file.name);
  const auto isReplacedBy = [&](const IString& target) {
    return isSameFile(entry->getPackage()->getPackageFileName(), target);
  };
  return entry && (isReplacedBy(m_filename) || std::ranges::any_of(m_openTargets, isReplacedBy));
}

// None need go along to a device or a pipe.
unpacked_files* tpf_write_model::unpackedFiles() const {
  const bool stays = m_isStream && m_strategy != kPackage;
  tpf_read_model* const reader = stays ? nullptr : m_model->file.getTPFReader();
  return reader ? &reader->getUnpackedFiles() : nullptr;
}

bool tpf_write_model::isUnpacked(const tpf_original_file& file) const {
  return unpackedFiles() && unpackedFiles()->find(file.name);
}

// Of the file in all folders into which it was unpacked; 0 if it needn't be.
int tpf_write_model::numberOf(const tpf_original_file& file) const {
  if (isUnpacked(file)) return unpackedFiles()->find(file.name)->file;
  const bool isPacked = file.owner.file.getPackageEntry(file.name);
  return isPacked && unpackedFiles() ? unpackedFiles()->newNumber() : 0;
}

// Where it was put before in the folder into which this saving puts it, if it still is there.
IString tpf_write_model::earlierPlace(int number) const {
  if (number == 0) return {};
  const IString& folder = m_locator->getBaseFolder();
  const IString name = unpackedFiles()->nameIn(folder, number);
  const IString path = Filename::join(folder, name);
  return !name.isEmpty() && ioBufferedStream::fileSize(path) > 0 ? path : IString();
}

// What lies in a package wouldn't be found there once the model has another file. What had to be
// unpacked may lie beside an autosave, whose folder won't stay. Beside a device or a pipe there is
// no place for either.
bool tpf_write_model::goesAlong(const tpf_original_file& file, bool requested) const {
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

bool tpf_write_model::saveExternalModels(model& source, SavedModel& saved) {
  const IString folder = folderOf(saved.file, source);
  for (const kr::Reference<external_shape>& shape : source.sceneGraph.getExternalShapes()) {
    const tpf_original_file original(tpf_file_kind::kExternalModel, source, shape->name());
    tpf_logical_file part;
    if (goesAlong(original, m_saveExternalModels) && !saveExternalModel(*shape, original, part))
      return false;
    IString name = shape->name();
    if (!part.newName.isEmpty()) {
      name = nameOfSaved(name, original, part, folder);
      m_index.addModel(saved.file.newName, part.newName);
    } else if (!isBeingSaved(shape->getModel())) {
      const bool isMissing = m_saveExternalModels && ioBufferedStream::fileSize(original.name) == 0;
      name =
          isMissing ? nameOfMissing(name, original, folder) : referenceFrom(source, name, folder);
    }
    if (name == shape->name()) continue;
    saved.names.add([shape, newName = kr::Reference(new label(name))]() mutable {
      std::swap(shape->m_filename, newName);
    });
  }
  return true;
}

bool tpf_write_model::isBeingSaved(const model* m) const {
  return std::ranges::find(m_openModels, m) != m_openModels.end();
}

// False when writing fails. `saved` stays empty for a model that can't be loaded, which is a
// failure only if it would be lost.
bool tpf_write_model::saveExternalModel(external_shape& shape, const tpf_original_file& original,
                                        tpf_logical_file& saved) {
  const IString sourcePath = original.sourcePath();
  kr::Reference<model> part = shape.getModel();
  if (!part) part = original.owner.assembly.findPart(sourcePath);
  if (const auto known = m_savedParts.find(sourcePath); known != m_savedParts.end()) {
    const model* const source = known.value().source.get();
    if (part && source && part != source) return refuseOneOfTwo(original.name);
    saved = known.value().file;
    return true;
  }
  if (isBeingSaved(part.get())) return true;

  const bool wasLoaded = bool(part);
  if (!wasLoaded) {
    if (!shape.loadExternalModel()) {
      m_output("  Failure to load external model: %S\n", shape.name());
      return !replacesPackageOf(original);
    }
    part = shape.getModel();
    part->unload.open();
    part->splineFit.required();
  }
  SavedModel& result = m_savedParts[sourcePath];
  if (wasLoaded) {
    result.source = part;
    m_saved.append(&result);
  }
  // Loading may have found the file elsewhere.
  const bool well = savePart(*part, {original.kind, original.owner, shape.name()}, result);
  saved = result.file;
  if (!wasLoaded) shape.releaseExternalModel();
  return well;
}

bool tpf_write_model::savePart(model& part, const tpf_original_file& file, SavedModel& saved) {
  const int number = numberOf(file);
  // Asked before an empty file keeps the place of a part that has none yet, or lost its own.
  const bool hasFile = ioBufferedStream::fileSize(file.name) > 0;
  if (isUnpacked(file) && !part.savedStates.isChangedByOthers(file))
    m_unpacked.append({file.name, {number, contentHash(file.name)}});
  saved.file = place(file, number);

  // Counted under the old names of its files, as new ones are no edit.
  part.prepareFile();
  part.savedStates.countEdits();
  const bool isOwnFile = hasFile && isSameFile(saved.file.path, file.name);
  const fate chosen = isOwnFile ? fateOf(part, file, saved) : fate::kWritten;
  if (chosen == fate::kRefused) return refuseToReplace(file.name);
  const model_saved_states::state counted = part.savedStates.getState();
  if (!placeFilesOf(part, saved)) return false;
  if (chosen == fate::kLeftToOthers) {
    saved.names = {};  // the file keeps its own
    return true;
  }

  part.prepareFile();
  const auto newNames = saved.names.inUse();
  if (part.savedStates.getState() != counted) part.savedStates.countEdits();
  saved.state = part.savedStates.getState();
  const bool stays = chosen == fate::kStays && saved.state == counted;
  if (stays) {
    m_versions[saved.file.path] = m_replacedParts[saved.file.path];
    noteWritten(part);
  } else if (!writeModel(*kr::Reference(new tpf(saved.file.path, tpfWriteMode)), part)) {
    return false;
  }
  const IString written = stays ? file.name : m_heldBackModels.back()->getPath();
  const std::size_t content = number == 0 ? 0 : contentHash(written);
  if (!stays && isAlreadyThere(saved, content, number)) {
    m_heldBackModels.back()->discard();
    m_heldBackModels.eraseBack();
  }
  noteUnpacked(saved.file.path, {number, content}, m_saveExternalModels);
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
tpf_write_model::fate tpf_write_model::fateOf(const model& part, const tpf_original_file& file,
                                              SavedModel& saved) {
  const model_saved_states& states = part.savedStates;
  const model_saved_states::state ours = states.getState();
  const krOS::FileVersion version = m_operations.getStatus(file.name).getVersion();
  const bool isChanged = states.isChangedByOthers(file);
  const model_saved_states::state read = states.find(file);
  m_replacedParts[saved.file.path] = version;
  if (!isChanged) {
    const bool isAsRead =
        ours.edits == read.edits && ours.level == read.level && ours.names == read.names;
    return isAsRead ? fate::kStays : fate::kWritten;
  }
  const bool isAsTheirs = ours.edits == states.readEdits(file);
  if (ours.edits != read.edits && !isAsTheirs) return fate::kRefused;
  if (isAsTheirs) {
    saved.state = ours;
    m_versions[saved.file.path] = version;
  }
  m_output.error("Others have changed this external model, and so its file stays as it is: %S\n",
                 file.name);
  return fate::kLeftToOthers;
}

// What the host has gathered in a folder is at home there.
void tpf_write_model::noteUnpacked(const IString& path, const unpacked_files::copy& copy,
                                   bool requested) {
  const bool isGathered = requested && m_strategy == kSingleDirectory;
  m_unpacked.append({path, isGathered ? unpacked_files::copy() : copy});
}

// What was unpacked is placed as if it still lay in the package. But in a folder where it lay
// before it lies again: a picture, unless it was changed here, is as others have painted it there,
// and a part is written over, unless others have changed it there. Else both stay.
tpf_logical_file tpf_write_model::place(const tpf_original_file& file, int number) {
  if (!isUnpacked(file)) return m_locator->place(file);
  const IString path = earlierPlace(number);
  if (path.isEmpty() || isSameFile(path, file.name)) return m_locator->place(file, false);
  const bool isTexture = file.kind == tpf_file_kind::kTexture;
  const krOS::FileVersion version = m_operations.getStatus(path).getVersion();
  if (contentHash(isTexture ? file.name : path) != unpackedFiles()->find(path)->content)
    return m_locator->place(file, false);
  if (!isTexture) m_replacedParts[path] = version;
  return m_locator->reuse(path);
}

// Who has a part open that was saved anew, but isn't another, would be refused. Besides, each
// saving of an unchanged assembly into one folder would leave its parts there once more. Nor does
// an unpacked part that wasn't changed here take the place of what others made of it.
bool tpf_write_model::isAlreadyThere(SavedModel& saved, std::size_t content, int number) {
  const IString earlier = earlierPlace(number);
  if (!earlier.isEmpty() && !isSameFile(earlier, saved.file.path) &&
      unpackedFiles()->find(earlier)->content == content) {
    m_versions[earlier] = {};
    saved.file = m_locator->reuse(earlier);
    return true;
  }
  for (const IString& path : saved.file.namesakes) {
    const krOS::FileVersion version = m_operations.getStatus(path).getVersion();
    if (!holdSamePartitions(path, m_heldBackModels.back()->getPath())) continue;
    m_versions[path] = version;
    saved.file = m_locator->reuse(path);
    return true;
  }
  return false;
}

// Where the names in a written model start. What goes into a pipe may end anywhere.
IString tpf_write_model::folderOf(const tpf_logical_file& target, const model& source) const {
  const bool isMaster = target.path == m_master.file.path;
  if (isMaster && m_isStream) return source.file.getFilenameBase();
  if (m_strategy == kPackage && !isMaster) return model_file::kPackagePrefix;
  return Filename(isMaster ? absolutePath(m_filename) : target.path).dirname().getPath();
}

// A file that is saved in place keeps the name that it had, maybe that of a link, but for a new
// last step, if that leads to it from the file that will name it.
IString tpf_write_model::nameOfSaved(const IString& oldName, const tpf_original_file& original,
                                     const tpf_logical_file& file, const IString& folder) const {
  if (m_strategy != kInPlace) return file.newName;
  const IString step = Filename(file.path).basename();
  IString name = model_file::isFilenameInPackage(oldName) ? step : oldName;
  const IString oldStep = Filename(name).basename();
  if (oldStep != step && !isSameFile(original.name, file.path))
    name = name.substr(0, name.rfind(oldStep)) + step;
  return referenceTo(file.path, folder, name);
}

// What is gathered lies beside the model. There another file may have the missing one's last step,
// so only a way into a folder stays. Nor does another one get its place; if one has it already, as
// an empty file tells, the missing one gets a name that is free.
IString tpf_write_model::nameOfMissing(const IString& oldName, const tpf_original_file& file,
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

bool tpf_write_model::copyExternalFileTextures(model& source, SavedModel& saved) {
  const bool requested = m_copyTextures && m_strategy != kInPlace;
  bool well = true;
  int numCopied = 0, numErrors = 0;
  const IString folder = folderOf(saved.file, source);
  kr::unordered_set<const entity*> known;  // as one may be shared
  forEachFileChannel(source, [&](auto& channel) {
    if (!well || channel.getFileTexture() || !known.insert(&channel).second) return;
    const tpf_original_file original(tpf_file_kind::kTexture, source, channel.getFilename());
    const auto rename = [&](const IString& name) {
      if (name == channel.getFilename()) return;
      const kr::Reference hold = &channel;
      saved.names.add([hold, name = name]() mutable { std::swap(hold->m_filename, name); },
                      [hold] { hold->sendChange(name_changed); });
    };
    if (!goesAlong(original, requested))
      return rename(referenceFrom(source, channel.getFilename(), folder));
    tpf_logical_file copy;
    well = copyFile(original, copy);
    if (copy.newName.isEmpty()) {
      ++numErrors;
      return rename(isPictureThere(original.name)
                        ? referenceFrom(source, channel.getFilename(), folder)
                        : nameOfMissing(channel.getFilename(), original, folder));
    }
    rename(nameOfSaved(channel.getFilename(), original, copy, folder));
    m_index.addTexture(saved.file.newName, copy.newName);
    ++numCopied;
  });
  if (!requested) return well;

  const IString name = nameForMessages(source);
  if (numErrors > 0)
    m_output("  %S: There were %d errors in copying file textures.\n", name, numErrors);
  if (numCopied > 0) m_output("  %S: Found %d file textures to copy.\n", name, numCopied);
  if (numErrors == 0 && numCopied == 0) m_output(1, "  %S: There are no textures to copy.\n", name);
  return well;
}

// False when copying fails. `copy` stays empty then, and also for a file that can't be opened. That
// is a failure only in a package, as the picture would be lost.
bool tpf_write_model::copyFile(const tpf_original_file& original, tpf_logical_file& copy) {
  const IString sourcePath = original.sourcePath();
  if (m_copiedTextures.contains(sourcePath)) {
    copy = m_copiedTextures[sourcePath];
    return true;
  }
  ioBufferedStreamInput input;
  const IString from = openTexture(original, input);
  if (from.isEmpty()) return !original.owner.file.getPackageEntry(original.name);

  const tpf_original_file found(original.kind, original.owner, from);
  const int number = numberOf(found);
  const tpf_logical_file target = place(found, number);
  IString content = isUnpacked(found) ? from : target.path;
  if (!target.isThere) {
    auto file = std::make_unique<krOS::ProtectedWrite>(target.path);
    if (m_strategy == kPackage) file->skipDiskWait();
    if (!file->init()) {
      m_output.error("Attempt to overwrite the final file failed: %S\n", target.path);
      return false;
    }
    if (!model_file::copyStream(input, from, *file)) return false;
    content = file->getTempFilename().getPath();
    m_heldBackTextures.append(std::move(file));
  }
  if (number != 0) {
    const unpacked_files::copy same{number, contentHash(content)};
    if (isUnpacked(found)) m_unpacked.append({from, same});
    noteUnpacked(target.path, same, m_copyTextures);
  }
  copy = m_copiedTextures[sourcePath] = target;
  return true;
}

// The name under which the file was found. Empty, with a message, for none.
IString tpf_write_model::openTexture(const tpf_original_file& original,
                                     ioBufferedStreamInput& input) const {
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
  m_output.error(errno == EINVAL
                     ? "Error: the file is no picture, and so it is not saved with the model: %S\n"
                     : "Error: the model could not open the file: %S\n",
                 path);
  return {};
}

bool tpf_write_model::refuseToReplace(const IString& part) const {
  m_output.error(
      "Error: the external model on the disk isn't the one that was loaded, and would be lost.\n"
      "  Nothing was saved. Refresh it, or save without external models or elsewhere: %S\n",
      part);
  return false;
}

bool tpf_write_model::refuseOneOfTwo(const IString& part) const {
  m_output.error(
      "Error: the assembly has two models for this external model, and both were edited.\n"
      "  Nothing was saved. Release one of them, or save it by itself elsewhere: %S\n",
      part);
  return false;
}

bool tpf_write_model::finalizeOutput() {
  if (!putFilesInPlace()) return false;
  if (m_strategy != kPackage) return true;
  const package_writer package(m_locator->getBaseFolder(), m_filename);
  if (package.addText(kPackageMasterEntry, CString(m_master.file.newName.asUTF8()) + '\n') &&
      package.addText(kPackageMarkEntry, "") &&
      package.addText(u"index.txt", m_index.asText(m_master.file.newName)))
    m_package = package.write();
  return bool(m_package);
}

bool tpf_write_model::putFilesInPlace() {
  const auto fail = [&](const IString& path) {
    m_output.error("Attempt to overwrite the final file failed: %S\n", path);
    return false;
  };
  for (const std::unique_ptr<krOS::ProtectedWrite>& file : m_heldBackTextures)
    if (!file->flush()) return fail(file->getMainFilename().getPath());
  for (const kr::Reference<tpf>& file : m_heldBackModels)
    if (!file->flush()) return fail(file->getFilename());
  // Asked once more, since a large assembly takes its time up to here, and again for each part just
  // before it is replaced, as thousands of them take theirs.
  const auto isAsLoaded = [&](const IString& path) {
    const auto part = m_replacedParts.find(path);
    return part == m_replacedParts.end() ||
           m_operations.getStatus(path).getVersion() == part.value();
  };
  for (const kr::Reference<tpf>& file : m_heldBackModels)
    if (!isAsLoaded(file->getFilename())) return refuseToReplace(file->getFilename());

  for (const std::unique_ptr<krOS::ProtectedWrite>& file : m_heldBackTextures)
    if (!file->finalize()) return fail(file->getMainFilename().getPath());
  for (const kr::Reference<tpf>& file : m_heldBackModels) {
    const bool isInPlace = isAsLoaded(file->getFilename()) && file->putInPlace();
    if (file->hasReachedTarget())
      m_versions[file->getFilename()] = m_operations.getStatus(file->getFilename()).getVersion();
    if (isInPlace) continue;
    m_partlyWritten = file->getFilename();
    return fail(file->getFilename());
  }
  return true;
}

// Afterwards all is as if the models had been read from the new files, each from the last one that
// it was written to.
void tpf_write_model::adoptNewFiles() {
  kr::unordered_set<const model*> named;
  for (int i = m_saved.size() - 1; i >= 0; --i)
    if (named.insert(m_saved[i]->source.get()).second) m_saved[i]->names.adopt();
  for (const SavedModel* const saved : m_saved) {
    model_file& file = saved->source->file;
    const bool isMaster = saved == &m_master;
    const IString& path = isMaster ? m_filename : saved->file.path;
    if (m_strategy != kPackage) {
      if (tpf_read_model* const reader = file.getOwnTPFReader()) reader->reset(path);
      file.setFilename(path);
    } else if (isMaster) {
      m_package->fileRenamed(path);
      file.setTPFReader(m_package.get());
      file.setFilename(path);
    } else {
      file.setTPFReader(m_model->file.getOwnTPFReader(), false);
      file.setFilename(saved->file.newName);
    }
    saved->source->assembly.forgetFiles();
  }
  noteStates();
  if (unpacked_files* const files = unpackedFiles(); files && m_strategy != kPackage)
    for (const auto& [path, copy] : m_unpacked) files->set(path, copy);
  for (const SavedModel* const saved : m_saved) saved->names.tell();
}

// What the models know of their files now.
void tpf_write_model::noteStates() {
  for (SavedModel* const saved : m_saved) {
    model& source = *saved->source;
    if (!source.getModelParent()) continue;
    if (m_strategy == kPackage) {
      const IString name = saved == &m_master ? absolutePath(m_filename) : saved->file.newName;
      const tpf_original_file file(tpf_file_kind::kExternalModel, source, name);
      saved->state.version = source.file.getVersion(file.name);
      source.savedStates.note(file.sourcePath(), saved->state);
      continue;
    }
    const auto version = m_versions.find(saved->file.path);
    if (version == m_versions.end()) continue;
    saved->state.version = version.value();
    const bool isWhole = saved->file.path != m_partlyWritten;
    source.savedStates.note(withoutLinks(saved->file.path),
                            isWhole ? saved->state : model_saved_states::state{version.value()});
  }
}

}  // namespace krModelDefn
