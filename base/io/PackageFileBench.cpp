/*
 * Times the archive against libzip on the same files, once stored and once compressed. Each run
 * deletes its old archive, adds all files, commits them and reads every entry back, so both sides
 * do the same work.
 */
#include <zip.h>

#include <string>
#include <vector>

#include "io/BufferedStream.h"
#include "io/PackageFile.h"
#include "krOS/TestFolder.h"
#include "tools/Compare.h"

// 1000 files of 1 to 40 kB, added to a new archive and read back.
int main() {
  constexpr int kFiles = 1000;
  const krOS::TestFolder folder;
  std::vector<krString::IString> paths;
  for (int i = 0; i < kFiles; ++i) {
    krString::IString name;
    name.format("file %d.txt", i);
    paths.push_back(folder.path(name));
    // Numbers in a row give text that deflate can shrink, but not to almost nothing. The last file
    // has about 1000 + 999 * 39 = 39961 bytes.
    std::string text;
    while (static_cast<int>(text.size()) < 1000 + i * 39) text += std::to_string(text.size()) + ' ';
    krOS::writeFile(paths.back(), text);
  }
  const krString::IString ours = folder.path(u"ours"), peer = folder.path(u"peer");
  // Larger than the largest file, so one read takes a whole entry.
  std::vector<char> buffer(1 << 20);

  for (const bool compress : {false, true}) {
    bench::compare(
        compress ? "1000 files, compressed" : "1000 files, stored", 1.0,
        [&] {
          // open() then makes an empty archive instead of adding to the one of the last run.
          krOS::fileDelete(ours);
          ioPackageFile package;
          package.open(ours);
          for (const auto& path : paths)
            package.addEntry(path, krOS::Filename(path).basename(), compress);
          // The entries can only be found after this, and times of a failed run would mean
          // nothing.
          if (package.update().num() != 0) std::abort();
          for (const auto& path : paths) {
            ioBufferedStreamInput input;
            input.openPackageFileEntry(package.getEntry(krOS::Filename(path).basename()));
            input.readData(buffer.data(), buffer.size());
          }
        },
        [&] {
          krOS::fileDelete(peer);
          zip_t* archive = zip_open(peer.asUTF8(), ZIP_CREATE, nullptr);
          for (const auto& path : paths) {
            const auto index = zip_file_add(archive, krOS::Filename(path).basename().asUTF8(),
                                            zip_source_file(archive, path.asUTF8(), 0, -1), 0);
            zip_set_file_compression(archive, index, compress ? ZIP_CM_DEFLATE : ZIP_CM_STORE, 4);
          }
          // libzip reads the source files and writes the archive only here, so this call holds
          // most of the work of adding.
          if (zip_close(archive) != 0) std::abort();
          archive = zip_open(peer.asUTF8(), ZIP_RDONLY, nullptr);
          for (const auto& path : paths) {
            zip_file_t* const file =
                zip_fopen(archive, krOS::Filename(path).basename().asUTF8(), 0);
            zip_fread(file, buffer.data(), buffer.size());
            zip_fclose(file);
          }
          // Closes the archive without writing, as nothing was changed.
          zip_discard(archive);
        },
        5);
  }
}
