#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <unordered_map>

#include "io/BufferedStream.h"
#include "krRTB/Signal.h"
#include "krThread/Mutex.h"
#include "modelbase/tpf/tpf_file_header.h"
#include "modelbase/tpf/tpf_unload.h"

namespace krOS {
class ProtectedWrite;
}

namespace krModelDefn {

class model;
class tpf_delegate;

// One model file or unload file, to be held in a kr::Reference and used by one thread at a time.
// But for delegates: they take turns, since a model that has left its assembly may go to another
// thread while its data stays in the assembly's unload file.
//
// Nothing that fails loses data:
//  - In write mode all goes to a temporary file, which takes the old one's place only when all was
//    written.
//  - As long as delegates point into a file it stays open for reading, whatever its mode. Its
//    content then outlives a name that is replaced or deleted.
//  - A partition that can't be written to an unload file is cut off again.
//  - What is copied from a file that others have written into meanwhile is tested. From one that
//    holds another model now, nothing is read or copied.
// An unload file has no name, and goes with its object or its process.
class tpf : public kr::ReferenceCount {
 public:
  using IString = krString::IString;

  tpf(const IString& filename, tpf_file_mode mode);
  tpf(const ioPackageFileEntry& entry, tpf_file_mode mode);  // for reading only
  ~tpf() override;
  tpf(const tpf&) = delete;
  tpf& operator=(const tpf&) = delete;

  bool open();
  // False if it was closed already, or if anything failed in writing: then the old file stays.
  bool close();
  bool reopenForRead();
  bool reopenForUnload();  // appending; not for a package entry or in write mode

  // For a save of several files: close() leaves the file waiting, until putInPlace() or discard().
  void holdBack() { m_heldBack = true; }
  void skipDiskWait() { m_waitsForDisk = false; }  // see krOS::ProtectedWrite
  bool flush();                                    // see krOS::ProtectedWrite
  bool putInPlace();
  bool hasReachedTarget() const { return m_hasReachedTarget; }  // see krOS::ProtectedWrite
  void discard();  // closes, and drops what was written

  bool writeEntityToPartition(tpf_file_type type, entity* written);
  // Always of the same length, so that it can be written over.
  bool writeDynamicHeaderPartition(std::int64_t modelOffset, std::int64_t modelSize);
  // Appends the bytes of the delegates' partitions as they are, once. The delegates stay as they
  // are, but are written into this file with the copies' offsets.
  bool copyPartitions(const kr::vector<const tpf_delegate*>& delegates);
  bool holdsDataOf(const tpf_delegate& delegate) const { return offsetOfCopy(delegate) >= 0; }

  // Of the data in the partition at that place; 0 until it was counted.
  std::uint64_t getDataHash(std::int64_t offset) const;
  void setDataHash(std::int64_t offset, std::uint64_t hash);

  kr::Reference<model> readModel();
  kr::Reference<entity> readEntityFromPartition(const tpf_delegate* delegate, tpf_file_type type);

  tpf_status getStatus() const { return m_status; }
  bool fail(tpf_status status);  // returns false; the first failure stays
  void resetStatus();
  void reportError() const;

  tpf_file_mode getFileMode() const { return m_mode; }
  bool isUnloadFile() const { return m_isUnloadFile; }
  bool isPackageFile() const { return m_entry; }
  const ioPackageFileEntry* getPackageFileEntry() const { return m_entry; }  // not owned
  const IString& getFilename() const { return m_filename; }     // for an entry, its package's
  void setFilename(const IString& name) { m_filename = name; }  // renames nothing
  const IString& getPath() const { return m_path; }             // where the bytes are at present
  tpf_unload& getUnload() { return m_unload; }
  krThread::Mutex& getMutex() const { return m_mutex; }  // held while a delegate uses the file
  bool isStillThere();  // false when others have put another model into the file since it was read

  // Of the partition that was last begun.
  bool isModelPartition() const { return partitionType() == tpfModelPartition; }
  bool isLevelOfDetailPartition() const { return partitionType() == tpfLevelOfDetailPartition; }
  bool isSplineFitPartition() const { return partitionType() == tpfSplineFitPartition; }
  bool isFileTexturePartition() const { return partitionType() == tpfFileTexturePartition; }
  bool isBitmapTextureDataPartition() const { return partitionType() == tpfBitmapTexturePartition; }

  krRTB::SignalArg<tpf*> openedSignal, closedSignal, reopenedSignal, activitySignal,
      destroyedSignal;

 private:
  friend tpf_delegate;
  friend tpf_unload;
  friend class tpf_registry;

  struct copied_partition {
    kr::Reference<const tpf_delegate> delegate;
    std::int64_t offset;
  };

  tpf_file_type partitionType() const {
    return m_header ? m_header->getType() : tpfUnknownPartition;
  }
  void freePartition(std::int64_t offset, std::int64_t size);
  void addDelegate();
  void removeDelegate();

  bool openReader();
  bool openWriter(bool truncate);
  bool openProtectedWriter();
  bool openNamelessFile();
  void closeReader();
  void closeWriter();
  void setClosed();
  bool moveToPrivateCopy();

  void writeHeader(tpf_file_type type, bool compress, bool forceBinary);
  bool writePartition(tpf_file_type type, bool compress, bool forceBinary,
                      const std::function<void(tpf_write_interface&)>& writePackets);
  bool writeUnloadHeaderPartition();
  void cutBack(std::int64_t size);
  bool copyFrom(tpf& source, std::int64_t offset, std::int64_t size, bool& mayBeDamaged);
  bool isSound(std::int64_t offset, std::int64_t size);
  void rememberState();
  bool mayHaveChanged() const;
  bool wasReplaced() const;
  std::int64_t offsetOfCopy(const tpf_delegate& delegate) const;

  bool readCurrentPartitionHeader();
  bool readCurrentPartition(const std::function<void(tpf_read_interface&)>& takeResult);
  void readPackets(tpf_read_interface& in);
  bool readPartitionAt(std::int64_t offset, tpf_file_type type,
                       const std::function<void(tpf_read_interface&)>& takeResult);
  bool readModelPartition(const std::function<void(tpf_read_interface&)>& takeResult);

  mutable krThread::Mutex m_mutex;
  tpf_unload m_unload;
  IString m_filename;
  IString m_path;
  const ioPackageFileEntry* m_entry = nullptr;
  tpf_file_mode m_mode;
  const bool m_isUnloadFile;
  bool m_unloadHeaderWritten = false;
  bool m_heldBack = false, m_waitsForDisk = true, m_hasReachedTarget = false;
  bool m_hasFailed = false;  // since it was opened, whatever resetStatus did
  tpf_status m_status = tpfOk;
  int m_numDelegates = 0;
  std::int64_t m_freedBegin = 0, m_freedEnd = 0;  // not yet given back to the disk

  kr::Reference<tpf_file_header> m_header;
  tpf_read_interface* m_reading = nullptr;  // while a partition is read
  std::unique_ptr<ioBufferedStreamInput> m_input;
  ioBufferedStreamInput::FileState m_stateWhenOpened;  // of the input
  std::size_t m_beginningWhenOpened = 0;
  std::unique_ptr<ioBufferedStreamOutput> m_output;
  std::unique_ptr<krOS::ProtectedWrite> m_protection;
  std::unordered_map<const tpf_delegate*, copied_partition> m_copies;
  std::unordered_map<std::int64_t, std::uint64_t> m_dataHashes;
};

}  // namespace krModelDefn
