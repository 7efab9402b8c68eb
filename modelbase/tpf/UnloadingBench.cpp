/*
 * Times unloading against two peers: one piece goes out to an unload file and back, against a
 * SQLite blob, and many unloaded pieces are copied into a new file, against a plain file copy. A
 * failed unload, load or piece copy aborts, so that it can't pass for a fast one. The packet types
 * made in main() must outlive both runs.
 */
#include <sqlite3.h>

#include <filesystem>
#include <vector>

#include "krOS/TestFolder.h"
#include "modelbase/tpf/TestUnloadable.h"
#include "tools/Compare.h"

using namespace krModelDefn;

namespace {

using Blobs = std::vector<kr::Reference<test_blob>>;

// Each piece is written, dropped and read back at once.
void unloadAndLoad(const krOS::TestFolder& folder) {
  constexpr int kCount = 50, kSize = 1 << 20;
  const krString::CString bytes(kSize, 'x');
  const kr::Reference<tpf> file = new tpf(folder.path(u"unload"), tpfUnloadMode);
  file->open();
  test_blob blob(bytes);

  sqlite3* database;
  sqlite3_open(folder.path(u"database").asUTF8(), &database);
  // Without syncing and journal, SQLite too does little more than write the bytes.
  sqlite3_exec(database, "pragma synchronous=off; pragma journal_mode=off; create table t(b blob)",
               nullptr, nullptr, nullptr);
  sqlite3_stmt* insert;
  sqlite3_prepare_v2(database, "insert into t values(?)", -1, &insert, nullptr);

  bench::compare(
      "unload and load 1 MB, 50 times / SQLite", 1.0,
      [&] {
        for (int i = 0; i < kCount; ++i) {
          // The bytes stay equal, so a change is reported to have them written again in each
          // round.
          blob.touch();
          if (!blob.unloadToUnloadFile(file.get()) || !blob.load()) std::abort();
        }
      },
      [&] {
        for (int i = 0; i < kCount; ++i) {
          // SQLITE_STATIC makes no copy, so `bytes` has to outlive the statement's use of it.
          sqlite3_bind_blob(insert, 1, bytes.asChar(), kSize, SQLITE_STATIC);
          sqlite3_step(insert);
          sqlite3_reset(insert);
          sqlite3_blob* stored;
          sqlite3_blob_open(database, "main", "t", "b", sqlite3_last_insert_rowid(database), 0,
                            &stored);
          std::vector<char> read(kSize);
          sqlite3_blob_read(stored, read.data(), kSize, 0);
          sqlite3_blob_close(stored);
          bench::keep(read);
        }
      });
  // sqlite3_close() refuses while a statement is not finalized.
  sqlite3_finalize(insert);
  sqlite3_close(database);
}

// Neither side waits for the disk. The pieces are asked for in another order than they lie in.
void copyUnloaded(const krOS::TestFolder& folder) {
  // 7919 shares no factor with 10,000, so i * kStride % kCount meets each piece once: 0, 7919,
  // 5838, 3757 and so on.
  constexpr int kCount = 10'000, kSize = 20'000, kStride = 7919;
  const kr::Reference<tpf> file = new tpf(folder.path(u"pieces"), tpfUnloadMode);
  file->open();
  Blobs blobs;
  for (int i = 0; i < kCount; ++i) {
    blobs.push_back(new test_blob(krString::CString(kSize, 'x')));
    blobs.back()->unloadToUnloadFile(file.get());
  }
  // Unload files have no name, so the peer copies one that was written in the same pieces.
  const krString::IString peerSource = folder.path(u"as large");
  ioBufferedStreamOutput pieces;
  pieces.openFile(peerSource);
  // This is the unload file's length per piece, so what is stored besides the 20,000 bytes counts
  // too.
  const std::string piece(file->getUnload().tell() / kCount, 'x');
  for (int i = 0; i < kCount; ++i) {
    pieces.writeData(piece.data(), int(piece.size()));
    pieces.flush();
  }
  bench::compare(
      "copy 10,000 unloaded pieces of 20 kB / cp", 1.3,
      [&] {
        const kr::Reference<tpf> copy = new tpf(folder.path(u"ours"), tpfWriteMode);
        copy->skipDiskWait();
        copy->open();
        for (int i = 0; i < kCount; ++i)
          if (!blobs[i * kStride % kCount]->copyUnloadedData(*copy)) std::abort();
        copy->discard();
      },
      [&] {
        std::filesystem::copy_file(peerSource.asUTF8(), folder.path(u"peer").asUTF8());
        // copy_file() fails when its target exists, so each round has to remove it.
        krOS::fileDelete(folder.path(u"peer"));
      },
      3);
}

}  // namespace

int main() {
  const krOS::TestFolder folder;
  test_blob::types types;
  unloadAndLoad(folder);
  copyUnloaded(folder);
}
