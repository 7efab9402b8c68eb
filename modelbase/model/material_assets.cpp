/*
 * Packs the assets of a model's materials into one block of bytes in a tpf stream, and puts them
 * back on the materials when reading. The packer gives an id for each asset it accepts; size,
 * bytes, count and pairs of name and id follow one another, and reading takes them in the same
 * order. Materials are found by name, so the style must have them before its assets are read. The
 * library file for unpacking lasts for one call, while the pictures go to a folder that outlives
 * it.
 */
#include "modelbase/model/material_assets.h"

#include <climits>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "Components/NacreneExt/NacreneAssetIO.h"
#include "Components/NacreneExt/NacreneAssetReader.h"
#include "Components/NacreneExt/NacreneAssetWriter.h"
#include "krOS/AppOutput.h"
#include "krOS/File.h"
#include "modelbase/material/surface_material.h"
#include "modelbase/model/model_file.h"
#include "modelbase/model/model_style.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

using krString::IString;

namespace {

// A new folder that nobody else may write. It goes with all it holds.
class PrivateFolder {
 public:
  PrivateFolder() { m_folder.makeDir(); }
  ~PrivateFolder() { krOS::File(m_folder).deleteSelf(krOS::File::kWithContents); }
  // A copy would delete the same folder while the other one still uses it.
  PrivateFolder(const PrivateFolder&) = delete;
  PrivateFolder& operator=(const PrivateFolder&) = delete;

  const IString& path() const { return m_folder.getPath(); }
  bool isThere() const { return krOS::File(m_folder).isDirectory(); }

 private:
  const krOS::Filename m_folder = krOS::createTmpFilename(u"assets", u"tovratmp");
};

// Models may be read on several threads.
IString pictureFolder() {
  const IString& chosen = model_temp_directory::instance().getProductTempDirectory();
  if (!chosen.isEmpty()) return chosen;
  // One folder serves all reads of the process. The lock keeps two threads from both finding it
  // missing and replacing it under each other.
  static std::mutex sMutex;
  static std::optional<PrivateFolder> sFolder;
  const std::lock_guard lock(sMutex);
  if (!sFolder || !sFolder->isThere()) sFolder.emplace();  // it may have been tidied away
  // The result is copied before the lock is released, as another thread may replace sFolder right
  // after.
  return sFolder->path();
}

}  // namespace

void writeMaterialAssets(tpf_write_interface& writer, const model_style& style) {
  NacreneExt::NacreneAssetWriter packer(false);
  kr::vector<std::pair<IString, IString>> namesAndIds;
  for (int i = 0; i < style.getNumMaterials(); ++i) {
    const surface_material& material = *style.getSurfaceMaterial(i);
    // Without a name, reading could not find the material again.
    if (!material.getAsset() || !material.getName()) continue;
    if (namesAndIds.isEmpty()) packer.initialize();
    IString id;
    if (!packer.registerAssetH(material.getAsset(), id)) {
      krOS::AppOutput::getInstance().error("Error: the asset of material %S can not be saved.\n",
                                           material.getName()->asIString());
      continue;
    }
    namesAndIds.append({material.getName()->asIString(), id});
  }
  if (namesAndIds.isEmpty()) return;

  void* data = nullptr;
  std::int64_t size = 0;
  const bool packed = packer.write(data, size);
  // Frees the block on each way out below.
  const std::unique_ptr<void, void (*)(void*)> owner(data, std::free);
  // The size is stored as an int. A block that is too big is reported, but doesn't make the whole
  // saving fail.
  if (!packed || size > INT_MAX) {
    krOS::AppOutput::getInstance().error(
        "Error: the material assets could not be packed and are not saved.\n");
    if (!packed) writer.getTPF()->fail(tpfWriteError);  // out of memory: a later saving may succeed
    return;
  }
  // Nothing goes to the stream before this point, so the returns above leave no half-written
  // record.
  ioWriteContext& context = writer.context();
  context.writeInt(static_cast<int>(size));
  context.writeChars(static_cast<const char*>(data), static_cast<int>(size));
  context.writeInt(namesAndIds.size());
  for (const auto& [name, id] : namesAndIds) {
    writeToTPF(writer, name);
    writeToTPF(writer, id);
  }
}

void readMaterialAssets(tpf_read_interface& reader, const model_style& style) {
  kr::vector<char> bytes(reader.readCount());
  reader.context().readChars(bytes.data(), bytes.size());
  if (!reader.context().good()) return;

  // Pictures can only be unpacked from a library, and a library can only be loaded from a file.
  const PrivateFolder folder;
  const IString library = krOS::Filename::join(folder.path(), u"DeserializeEmbeddedForTpf.trvllib");
  NacreneExt::NacreneAssetIO::writeBlobToFile(library, bytes.data(), bytes.size());
  NacreneExt::NacreneAssetReader unpacker;
  // After a failure the names and ids are still read, so that the stream ends up behind this
  // record.
  if (!unpacker.initialize(library, pictureFolder()) || !unpacker.read(bytes.data(), bytes.size()))
    krOS::AppOutput::getInstance().error("Error: the material assets could not be read.\n");

  // A failed read ends the loop too, so a damaged count can't keep it running.
  for (int n = reader.readCount(); n > 0 && reader.context().good(); --n) {
    IString name, id;
    readFromTPF(reader, name);
    readFromTPF(reader, id);
    if (surface_material* const material = style.getSurfaceMaterial(name))
      material->setAsset(unpacker.extractAssetH(id));
  }
}

}  // namespace krModelDefn
