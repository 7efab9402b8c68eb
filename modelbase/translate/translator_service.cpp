/*
 * Runs a translation in either direction, through a function that a plug-in exports or through a
 * built-in override, and puts written files in place. Reading calls the translator and takes the
 * model that it has left in the service. Writing goes from writeFile through replaceFile to
 * translate, which is given a temporary file as its target; after that the old file is replaced,
 * the result moved if the translator asked for it, and the model's own filename put right. What a
 * translator says during its call is kept in members of the service, so the steps depend on their
 * order.
 */
#include "modelbase/translate/translator_service.h"

#include <sys/stat.h>

#include <algorithm>
#include <ctime>

#include "krOS/File.h"
#include "krOS/ProtectedWrite.h"
#include "krOS/StopWatch.h"
#include "krUtil/text.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf_read_model.h"

namespace krModelDefn {

using krString::CString;
using krString::IString;

namespace {

CString rule() { return CString(68, '-'); }

CString now() {  // with its line end
  const std::time_t seconds = std::time(nullptr);
  // ctime_r needs room for 26 characters, with the newline and the closing null.
  char text[26];
  return ctime_r(&seconds, text);
}

// Goes by the read permission of others alone: 0600 and 0640 are private, 0604 is not. A file that
// does not exist is not private either.
bool isPrivate(const IString& path) {
  struct stat info;
  return stat(krOS::systemPath(path).asChar(), &info) == 0 && !(info.st_mode & S_IROTH);
}

// Whoever makes a file decides who may read it, and translators let everybody. So they find one
// made already where that matters; elsewhere not, as some may write over no file. It is dated back,
// which tells an empty file from one that was never written.
bool makeFileToWrite(krOS::ProtectedWrite& file, krOS::FileStatus& status) {
  const krOS::Descriptor made = file.create();
  if (!made) return false;
  file.acceptOtherFile();
  constexpr timespec kLongAgo[2] = {};
  futimens(made.get(), kLongAgo);
  // Must come after the dating, as isUnchanged() compares with the date found here.
  krOS::File::query(file.getTempFilename().getPath(), status);
  return true;
}

// An empty file alone proves nothing, since a translator may mean to write one. Opening it for
// writing with truncation gives it a fresh date, so only one that is empty and still has the old
// date counts as never written.
bool isUnchanged(const krOS::Filename& file, const krOS::FileStatus& before) {
  krOS::FileStatus now;
  krOS::File::query(file.getPath(), now);
  return now.getSize() == 0 && now.getLastModifiedDate() == before.getLastModifiedDate();
}

// For a model that its translator has saved, and which so took the temporary file for its own.
void nameAfter(const IString& path, const krOS::Filename& temporary, const model* source) {
  // The model's location equals the temporary file only if the translator saved the model there.
  // Otherwise its name is left alone.
  if (!source || krOS::Filename(source->file.getModelLocation()) != temporary) return;
  model_file& file = const_cast<model*>(source)->file;
  if (tpf_read_model* const reader = file.getOwnTPFReader()) reader->fileRenamed(path);
  // The path is empty when the model had no location before a write that failed.
  path.isEmpty() ? file.setFilename(path, path) : file.setFilename(path);
}

}  // namespace

// Whole words are compared: among "mat materials", "mat" is found but "mate" is not.
bool translator_service::supportsExtension(const IString& extension) const {
  const auto supported = krUtil::split(m_supportedExtensions, u' ', true, false);
  return std::ranges::find(supported, extension) != supported.end();
}

void translator_service::startTranslation(IString formatName, const IString& fileName,
                                          bool isExport) {
  const krOS::AppOutputStream& log = m_output.channel(1);
  if (!formatName.isNull()) log("Beginning %S %s\n", formatName, isExport ? "export" : "import");
  if (!fileName.isEmpty()) log(1, "File: %S\n", fileName);
  // now() ends in a newline of its own, so a blank line follows the banner.
  log("\n%s\nTranslation started at: %s\n", rule(), now());
}

void translator_service::endTranslation(bool succeeded) {
  const krOS::AppOutputStream& log = m_output.channel(1);
  log(succeeded ? "Translation succeeded.\n" : "Translation failed.\n");
  log("Translation ended at: %s\n%s\n\n", now(), rule());
}

// Both failures, a library that does not load and a symbol that it lacks, are reported here.
// Callers only have to test for null and need no message of their own.
void* translator_service::findEntryPoint(const char16_t* symbol, const char* purpose) {
  krPlugin::PluginProxy& proxy = *getPluginProxy();
  const kr::Reference<krPlugin::Plugin> library = proxy.getMainPlugin();  // the proxy keeps it
  if (!library) {
    m_output.error("Installation error: error in loading the plugin: %S\n  error: %S\n",
                   proxy.getProxyFor(), proxy.getError());
    return nullptr;
  }
  void* const entry = library->getSymbol(symbol);
  if (!entry) {
    m_output.error(
        "Implementation error: the plugin does not have the correct %s symbol.\n"
        "  plugin: %S missing: %S\n",
        purpose, proxy.getProxyFor(), symbol);
  }
  return entry;
}

input_service::input_service(const IString& name, bool overridePermission)
    : translator_service(name, overridePermission) {}

input_service::input_service(const IString& name, krPlugin::PluginProxy* proxy)
    : translator_service(name, proxy) {}

input_service::~input_service() = default;

void input_service::setModel(kr::Reference<model> result) { m_model = std::move(result); }

kr::Reference<model> input_service::localReadModel(const IString&) { return nullptr; }

kr::Reference<model> input_service::readFile(const IString& fileName) {
  krOS::StopWatch watch;
  watch.start();
  m_output.channel(1)("  Reading tovra model from file: %S\n", fileName);
  kr::Reference<model> result = isPlugin() ? readWithPlugin(fileName) : localReadModel(fileName);
  // A name that the translator has set itself is kept.
  if (result && !result->file.isFilenameSet()) result->file.setFilename(fileName);
  m_output.channel(1)("  Finished: %f seconds.\n", watch.stop());
  return result;
}

kr::Reference<model> input_service::readWithPlugin(const IString& fileName) {
  const auto read = reinterpret_cast<bool (*)(const IString&, input_service*)>(
      findEntryPoint(u"readTovraModelFromFile", "read"));
  if (!read) return nullptr;
  const bool succeeded = read(fileName, this);
  // Taken out before success is looked at, so that a model handed over by a failed read does not
  // stay for the next one. Returning true without having called setModel() counts as a failure
  // too.
  kr::Reference<model> result = std::move(m_model);
  if (succeeded && result) return result;
  m_output.error("The input translation failed.\n");
  return nullptr;
}

bool output_service::writeFile(const IString& fileName, const model* source) {
  // Each write starts from the requested name. A name left by an earlier write thus cannot cause a
  // move, although m_renameFinal stays set once it has been.
  m_finalName = fileName;
  if (m_avoidTemporary) return translate(fileName, fileName, source);

  // Read before the translation, because a translator that saves the model changes its location.
  const IString formerName = source ? source->file.getModelLocation() : IString();
  krOS::ProtectedWrite file(fileName);
  file.init();
  const krOS::Filename temporary = file.getTempFilename();  // until it is put in place
  const bool written = replaceFile(fileName, file, source);
  const bool moved = written && moveToFinalName(fileName);
  // Say the file is "a" and the translator asks for "b". If nothing was written, the model gets
  // its former name back; if "a" was written but could not be moved, it is named "a"; after the
  // move it is named "b".
  const IString& newName = moved && m_renameFinal ? m_finalName : fileName;
  nameAfter(written ? newName : formerName, temporary, source);
  return moved;
}

bool output_service::replaceFile(const IString& fileName, krOS::ProtectedWrite& file,
                                 const model* source) {
  const krOS::Filename& temporary = file.getTempFilename();
  krOS::FileStatus made;
  if (file.getStatus() == krOS::ProtectedWrite::kGood &&
      (!isPrivate(fileName) || makeFileToWrite(file, made))) {
    // translate() or findEntryPoint() has reported this failure already, so reportStatus() is
    // passed over.
    if (!translate(fileName, temporary.getPath(), source)) return false;
    // Left there, the empty file made beforehand would pass for the translator's output and
    // replace the old one.
    if (isUnchanged(temporary, made)) krOS::fileDelete(temporary);  // finalize() misses it
    if (file.finalize()) return true;
  }
  reportStatus(file);
  return false;
}

// The log shows fileName, which the user knows, while the translator gets target, usually the
// temporary file.
bool output_service::translate(const IString& fileName, const IString& target,
                               const model* source) {
  krOS::StopWatch watch;
  watch.start();
  m_output.channel(1)("  Writing tovra model to file: %S\n", fileName);
  using Entry = bool (*)(const IString&, const model*, output_service*);
  const Entry write =
      isPlugin() ? reinterpret_cast<Entry>(findEntryPoint(u"writeTovraModelToFile", "write"))
                 : nullptr;
  bool succeeded = false;
  // A plug-in without its entry point is not sent to localWriteFile(), and gets no second message.
  if (write || !isPlugin()) {
    succeeded =
        write ? write(target, source, this) : localWriteFile(target, const_cast<model*>(source));
    if (!succeeded) m_output.error("Error: Output translation failed.\n");
  }
  m_output.channel(1)("  Finished: %f seconds.\n", watch.stop());
  return succeeded;
}

bool output_service::moveToFinalName(const IString& written) {
  const krOS::Filename from(written), to(m_finalName);
  // Paths are compared as Filename gives them, not as the strings were written. Equal ones need no
  // move, which is also the case when the translator has set no other name.
  if (!m_renameFinal || from.getPath() == to.getPath()) return true;
  const krUtil::Error error = krOS::fileRename(from, to);
  if (error.num() != 0) {
    m_output.error("Error: The file %S could not be renamed to %S\n  Error: %s\n", written,
                   m_finalName, error.message());
    return false;
  }
  m_output.channel(1)("  Tovra model was written to file: %S\n", m_finalName);
  return true;
}

void output_service::reportStatus(const krOS::ProtectedWrite& file) const {
  switch (file.getStatus()) {
    case krOS::ProtectedWrite::kNotWritable:
      return m_output.error("Error: The output file was not writable.\n");
    case krOS::ProtectedWrite::kOldFileInTheWay:
      return m_output.error("Error: The temporary file exists and can not be deleted\n  File: %S\n",
                            file.getTempFilename().getPath());
    case krOS::ProtectedWrite::kNotReplaced:
      return m_output.error("Error: The rename from the temporary file to the real file failed!\n");
    default:  // nothing was written, or there is no such folder
      return m_output.error("Error: The output file was not created.\n");
  }
}

}  // namespace krModelDefn
