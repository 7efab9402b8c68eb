// A file may have an input and an output stream at once. Changing between reading and unloading
// changes only the mode, so that loading and unloading in turn cost no more than their bytes.

#include "modelbase/tpf/tpf.h"

#include <algorithm>
#include <exception>
#include <functional>
#include <string_view>

#include "io/PackageFile.h"
#include "krOS/AppOutput.h"
#include "krOS/Environment.h"
#include "krOS/File.h"
#include "krOS/ProtectedWrite.h"
#include "krOS/bytes.h"
#include "krUtil/build.h"
#include "modelbase/tpf/tpf_delegate.h"
#include "modelbase/tpf/tpf_interface.h"
#include "modelbase/tpf/tpf_registry.h"

namespace krModelDefn {

using FileState = ioBufferedStreamInput::FileState;

namespace {

bool isGood(const ioBufferedStream& stream) {
  return stream.getStatus() == ioBufferedStream::kGood;
}

// The default takes in whatever has no status of its own here, so the result is never tpfOk unless
// the context is good.
tpf_status statusOf(const ioContext& context) {
  switch (context.getStatus()) {
    case ioContext::kGood:
      return tpfOk;
    case ioContext::kUnreadable:
      return tpfOpenError;
    case ioContext::kCorrupt:
      return tpfCorrupt;
    case ioContext::kDiskFull:
      return tpfDiskFull;
    case ioContext::kHalted:
      return tpfHalted;
    case ioContext::kBadChecksum:
      return tpfBadChecksum;
    default:
      return tpfFailed;
  }
}

// Like the overload below, to be asked only after a failure: a good stream would be called corrupt
// as well.
tpf_status failureOf(const ioBufferedStreamInput& input) {
  return input.getStatus() == ioBufferedStream::kBadChecksum ? tpfBadChecksum : tpfCorrupt;
}

tpf_status failureOf(const ioBufferedStreamOutput& output) {
  return output.getStatus() == ioBufferedStream::kDiskFull ? tpfDiskFull : tpfWriteError;
}

// writeHeader() sets the typed flag to false, so files written here use one of the two untyped
// methods.
ioWriteMethod methodOf(const tpf_file_header& header) {
  if (header.isWriteTyped())
    return header.isWriteBinary() ? ioWriteTaggedBinary : ioWriteTaggedAscii;
  return header.isWriteBinary() ? ioWriteBinary : ioWriteAscii;
}

// What reports call a partition that can be read; null for others.
const char* descriptionOf(tpf_file_type type) {
  // This is also the test for what readCurrentPartition() accepts. A new partition type that is to
  // be read needs a case here, or it is refused.
  switch (type) {
    case tpfModelPartition:
      return "model";
    case tpfLevelOfDetailPartition:
      return "level of detail";
    case tpfSplineFitPartition:
      return "spline fit";
    case tpfFileTexturePartition:
      return "file texture";
    case tpfBitmapTexturePartition:
      return "bitmap texture";
    case tpfDynamicHeaderPartition:
      return "dynamic header";
    default:
      return nullptr;
  }
}

// Checksum and compression for the body of one partition; the checksum covers the packed bytes.
class body_layers {
 public:
  body_layers(ioBufferedStream& stream, const tpf_file_header& header) : m_stream(stream) {
    stream.checksum(header.isChecksummed());
    stream.compress(header.isCompressed());
  }
  // Taken off in the reverse order: what the compression still holds has to pass through the
  // checksum.
  ~body_layers() {
    m_stream.compress(false);
    m_stream.checksum(false);
  }

 private:
  ioBufferedStream& m_stream;
};

// Copies exactly `size` bytes from `offset` to where the output stands. A size of 600000 makes
// blocks of 262144, 262144 and 75712 bytes. With size 0 nothing is read and only the state of the
// output counts.
bool copyBytes(ioBufferedStreamInput& from, std::int64_t offset, std::int64_t size,
               ioBufferedStreamOutput& to) {
  constexpr std::int64_t kBlockSize = 1 << 18;  // passes the streams' buffers by; stays in cache
  if (!isGood(from)) from.resetStatus();
  if (!from.seek(offset)) return false;
  if (size > kBlockSize) to.flush();
  const auto block = std::make_unique_for_overwrite<char[]>(std::min(size, kBlockSize));
  while (size > 0 && isGood(to)) {
    const int count = static_cast<int>(std::min(size, kBlockSize));
    // Fewer bytes than asked for mean that the source ends too early, which is a failure and not
    // the end of the copy.
    if (from.readData(block.get(), count) != count) return false;
    to.writeData(block.get(), count);
    size -= count;
  }
  return isGood(to);
}

// Stands for the first headers, with the time of writing and the place of the model, and for some
// of the first mesh.
std::size_t beginningOf(ioBufferedStreamInput& input) {
  // A shorter file is hashed as far as it goes. The stream is left at its start, so a caller that
  // was elsewhere has to seek again.
  char bytes[4096];
  input.resetStatus();
  const int size = input.seek(0) ? input.readData(bytes, sizeof bytes) : 0;
  input.seek(0);
  return std::hash<std::string_view>()({bytes, std::size_t(size)});
}

}  // namespace

// Whether this is an unload file is settled here for good, while m_mode changes with each
// reopening.
tpf::tpf(const IString& filename, tpf_file_mode mode)
    : m_filename(filename), m_path(filename), m_mode(mode), m_isUnloadFile(mode == tpfUnloadMode) {
  m_unload.setOwner(this);
  tpf_registry::getInstance().registerTPF(this);
}

// Never an unload file, since that would delete the package.
tpf::tpf(const ioPackageFileEntry& entry, tpf_file_mode mode)
    : tpf(entry.getPackage()->getPackageFileName(), tpfReadMode) {
  m_entry = &entry;
  m_mode = mode;
}

// The signal goes first, while listeners still find a whole object. close() comes before the
// deregistration, because putting the file in place asks the registry to preserve unloaded data.
tpf::~tpf() {
  destroyedSignal.send(this);
  if (std::uncaught_exceptions() > 0)
    m_hasFailed = true;  // the writer may not have come to its end
  close();
  tpf_registry::getInstance().deregisterTPF(this);
}

// Keeps the first status, since later failures mostly follow from it. It returns false so that
// callers can fail and return in one statement.
bool tpf::fail(tpf_status status) {
  if (m_status == tpfOk) m_status = status;
  m_hasFailed = true;
  return false;
}

// Leaves m_hasFailed as it is: a file whose writing failed must not reach its target just because
// the status was cleared. Only open() starts anew.
void tpf::resetStatus() {
  m_status = tpfOk;
  if (m_input && !isGood(*m_input)) m_input->resetStatus();
}

void tpf::reportError() const {
  if (m_status == tpfOk) return;
  krString::CString what = m_mode == tpfReadMode ? "reading" : "writing";
  if (const char* const partition = descriptionOf(partitionType()))
    what.append(' ').append(partition).append(" partition");
  for (const int channel : {0, 1})
    reportTPFError(m_status, krOS::AppOutput::getInstance().channel(channel), what, &m_filename);
}

// Goes by the mode that was set before. A file that has been closed is in tpfClosedMode, for which
// nothing is opened and the result is false.
bool tpf::open() {
  resetStatus();
  m_hasFailed = false;
  bool opened = false;
  if (m_mode == tpfReadMode) {
    opened = openReader();
  } else if (m_mode == tpfWriteMode) {
    opened = openProtectedWriter();
  } else if (m_mode == tpfUnloadMode) {
    // Opened a second time, it keeps what has been unloaded.
    opened = (m_output || openNamelessFile()) && writeUnloadHeaderPartition();
  }
  // Sent after a failure too, so a listener can't take it for success.
  openedSignal.send(this);
  return opened;
}

bool tpf::close() {
  if (m_mode == tpfClosedMode) return false;
  // Noted first, because the steps below change both the mode and m_protection. After mere
  // reading, close() returns true even if the status is bad.
  const bool wasWriting = m_mode != tpfReadMode || m_protection;
  // An unload file keeps its streams, since without a name it could not be opened again. The
  // writer goes first: closing it may open the reader or renew what is known of the file.
  if (!m_isUnloadFile) {
    closeWriter();
    closeReader();
  }
  // The temporary file is dropped and the target stays as it was. If an earlier status is set, it
  // remains.
  if (m_protection && m_hasFailed) {
    m_protection.reset();
    fail(tpfWriteError);
  }
  // When held back, the finished file waits under its temporary name until putInPlace() is called.
  if (m_protection && !m_heldBack) putInPlace();
  setClosed();
  return !wasWriting || m_status == tpfOk;
}

bool tpf::flush() { return m_protection && m_protection->flush(); }

// Possible only when the writer is closed. The protection is moved out of the member, so there is
// one attempt, and a second call returns false.
bool tpf::putInPlace() {
  if (!m_protection || m_output) return false;
  const std::unique_ptr<krOS::ProtectedWrite> protection = std::move(m_protection);
  const IString& target = protection->getMainFilename().getPath();
  // The copy strategy overwrites the target's own bytes, from which other files may still have
  // data to load. That data has to be saved before.
  if (protection->usesCopyStrategy() && !tpf_registry::getInstance().preserveUnloadedData(target))
    return fail(tpfWriteError);
  const bool isInPlace = protection->finalize();
  // Noted even when finalize() fails, because the target may have been touched by then.
  m_hasReachedTarget = protection->hasReachedMain();
  if (!isInPlace) return fail(tpfRenameFailed);
  // Until now m_path named the temporary file; later openings have to find the final one.
  m_path = target;
  return true;
}

// Holding back keeps close() from putting the file in place, and the reset then gives up the
// temporary file.
void tpf::discard() {
  m_heldBack = true;
  close();
  m_protection.reset();
}

bool tpf::reopenForRead() {
  if (m_mode == tpfUnloadMode) {
    // Without an output nothing has been unloaded, so there is nothing to read.
    if (!m_output) return false;
    setClosed();
  }
  // The reader has its own stream and sees only what has left the buffer of the output.
  if (m_output) m_output->flush();
  if (!openReader()) return false;
  m_mode = tpfReadMode;
  reopenedSignal.send(this);
  return true;
}

bool tpf::reopenForUnload() {
  // An entry of a package can't be written to, and a protected file has to be put in place or
  // given up first.
  if (m_entry || m_protection) return false;
  if (m_mode == tpfReadMode) {
    if (!m_input) return false;
    setClosed();
  }
  m_mode = tpfUnloadMode;
  // Opened without truncating, since the records already in the file are still needed.
  if (!m_output && !openWriter(false)) return false;
  // The position -1 is the end of the file, so new partitions go behind all others.
  if (!m_output->seek(-1) || !writeUnloadHeaderPartition()) return false;
  reopenedSignal.send(this);
  return true;
}

// Changes the mode and tells the listeners, but leaves both streams alone. That is what makes
// changing between reading and unloading cheap.
void tpf::setClosed() {
  m_mode = tpfClosedMode;
  closedSignal.send(this);
}

bool tpf::openReader() {
  // A stream that is there already is used again, at whatever position it has.
  if (m_input) return isGood(*m_input);
  auto input = std::make_unique<ioBufferedStreamInput>();
  if (m_entry)
    input->openPackageFileEntry(m_entry);
  else
    input->openFile(m_path);
  // The member is set only after success, so a failed opening can simply be tried again.
  if (!isGood(*input)) return fail(tpfOpenError);
  m_input = std::move(input);
  rememberState();
  return true;
}

// Notes what mayHaveChanged() and wasReplaced() compare with later. An unload file needs no hash
// of its beginning, as it never counts as changed.
void tpf::rememberState() {
  m_stateWhenOpened = m_input->getFileState();
  if (!m_isUnloadFile) m_beginningWhenOpened = beginningOf(*m_input);
}

bool tpf::openWriter(bool truncate) {
  if (m_entry) return fail(tpfOpenError);
  auto output = std::make_unique<ioBufferedStreamOutput>();
  output->truncateOnOpen(truncate);
  // A protected file is written through what create() returns, so the target itself is not opened
  // here.
  if (m_protection)
    output->openFile(m_protection->create(), m_waitsForDisk);
  else
    output->openFile(m_path);
  if (!isGood(*output)) return fail(tpfOpenError);
  m_output = std::move(output);
  return true;
}

bool tpf::openProtectedWriter() {
  m_output.reset();
  // The offsets of copies hold for one output only and mean nothing in the next.
  m_copies.clear();
  m_protection = std::make_unique<krOS::ProtectedWrite>(krOS::Filename(m_filename));
  if (!m_waitsForDisk) m_protection->skipDiskWait();
  if (!m_protection->init()) return fail(tpfOpenError);
  m_path = m_protection->getTempFilename().getPath();
  return openWriter(true);
}

// An unload file has no name from its first moment on: its data is gone with the process, however
// that ends, and nothing that tidies up temporary folders can take the only copy.
bool tpf::openNamelessFile() {
  // The reader has to be opened before the name is deleted, because afterwards there is no path to
  // it. The deletion is tried after a failed opening too. If it fails, that is reported, but the
  // file is used all the same.
  const bool opened = openWriter(true) && openReader();
  const krUtil::Error error = krOS::fileDelete(m_filename);
  if (!opened) m_output.reset();
  if (opened && error.num() != 0) {
    const krOS::AppOutputStream& out = krOS::AppOutput::getInstance().channel(1);
    out("Error closing TPF file: %s\n", m_filename.asMultibyte());
    out("   %s\n", error.message());
  }
  return opened;
}

// An assembly may have more files with unloaded data than a process may have open.
void tpf::closeReader() {
  // With delegates left, the stream object is kept and gives up only its descriptor, so that their
  // data can still be loaded. Without any, it goes altogether.
  if (m_numDelegates == 0)
    m_input.reset();
  else if (m_input)
    m_input->releaseDescriptor();
}

void tpf::closeWriter() {
  if (!m_output) return;
  m_output->close();
  // Asked after closing, since the last bytes may fail only then. The failure keeps close() from
  // putting the file in place.
  if (!isGood(*m_output)) fail(failureOf(*m_output));
  m_output.reset();
  m_copies.clear();
  // Our own writing has changed the file. Without a new look at it, wasReplaced() would take it
  // for somebody else's.
  if (m_input)
    rememberState();  // the beginning is written last
  else if (m_numDelegates > 0)
    openReader();  // while the bytes still have this name
}

void tpf::addDelegate() {
  const krThread::Lock lock(m_mutex);
  ++m_numDelegates;
}

void tpf::removeDelegate() {
  const krThread::Lock lock(m_mutex);
  --m_numDelegates;
  // While the file is in use, its reader stays. In a closed file the last delegate to go takes the
  // stream with it.
  if (m_mode == tpfClosedMode && !m_isUnloadFile) closeReader();
}

// Gives the disk back what no record needs any more, or the unload file of an assembly would grow
// with each part that comes and goes. Records mostly go in the order in which they were written, so
// neighbours are freed together.
void tpf::freePartition(std::int64_t offset, std::int64_t size) {
  // Freed neighbours gather in one range until it reaches 16 MiB or a gap follows. With 9000 bytes
  // freed at 1000 and 10000 at 10000, the range is 1000 to 20000; a record freed at 50000 then
  // releases these 19000 bytes and begins a new range. A range below 16384 bytes is not worth a
  // call and is left.
  constexpr std::int64_t kWorthACall = 1 << 14, kMostAtOnce = 1 << 24;
  const krThread::Lock lock(m_mutex);
  if (!m_isUnloadFile || !m_output) return;
  const std::int64_t waiting = m_freedEnd - m_freedBegin;
  if (offset != m_freedEnd || waiting >= kMostAtOnce) {
    if (waiting >= kWorthACall) m_output->freeSpace(m_freedBegin, waiting);
    m_freedBegin = offset;
  }
  m_freedEnd = offset + size;
}

// The copy has no name, and so goes with the stream.
bool tpf::moveToPrivateCopy() {
  // Without delegates nobody will read from here again, so there is nothing to preserve.
  if (!m_input || m_numDelegates == 0) return true;
  if (!m_input->seek(-1)) return false;
  const std::int64_t size = m_input->tell();
  const krOS::Filename name = krOS::createTmpFilename(u"preserved", u"tovratmp");
  ioBufferedStreamOutput output;
  output.openFile(name.getPath());
  // Copied from the first byte to the last, so that the offsets in the delegates stay right.
  const bool copied = copyBytes(*m_input, 0, size, output);
  output.close();
  auto input = std::make_unique<ioBufferedStreamInput>();
  input->openFile(name.getPath());
  krOS::fileDelete(name);
  if (!copied || !isGood(output) || !isGood(*input)) return false;
  // Decided while m_input is still the original. If that may have changed, the copy gets an empty
  // state, so that it goes on counting as changed and what is taken from it gets tested.
  m_stateWhenOpened = mayHaveChanged() ? FileState() : input->getFileState();
  m_input = std::move(input);
  m_input->releaseDescriptor();
  return true;
}

void tpf::writeHeader(tpf_file_type type, bool compress, bool forceBinary) {
  // A partition that must be binary ignores the variable. A text gets neither checksum nor
  // compression, whatever the caller asks for.
  const bool binary = forceBinary || !krOS::GetEnvExists(u"TOVRA_TPF_ASCII");
  m_header = new tpf_file_header;
  m_header->setType(type);
  m_header->setProductName(gTovraProductName);
  m_header->setReleaseVersion(gApplicationVersion);
  m_header->setCutIdentifier(gCutIdentifier);
  m_header->setWriteBinary(binary);
  m_header->setWriteTyped(false);
  m_header->setChecksummed(binary);
  m_header->setCompressed(compress && binary);
  m_header->write(*m_output);
}

// Writes a header and then the packets, with a context and registry of their own. A failed
// partition leaves no trace in a file that is written directly; a protected file is given up as a
// whole when it is closed.
bool tpf::writePartition(tpf_file_type type, bool compress, bool forceBinary,
                         const std::function<void(tpf_write_interface&)>& writePackets) {
  // A type without a name is refused before any byte is written.
  if (!m_output || !get_tpf_file_type_name(type)) return fail(tpfInternalError);
  const std::int64_t start = m_output->tell();
  const bool hadFailed = std::exchange(m_hasFailed, true);  // stays so if an exception passes
  writeHeader(type, compress, forceBinary);
  tpf_write_interface out(this, ioWriteContextAlloc(*m_output, methodOf(*m_header), nullptr));
  out.useRegistry(out.createRegistry(type));
  {
    const body_layers layers(*m_output, *m_header);
    out.context().startFile();
    writePackets(out);
    out.context().endFile();
  }
  // The layers have ended with the block above, so what they wrote last is flushed too, and its
  // failure shows in the context.
  m_output->flush();
  if (!out.context().good()) fail(statusOf(out.context()));
  // An earlier failure comes back here: success of this partition doesn't make good one that
  // failed before.
  if (m_status == tpfOk)
    m_hasFailed = hadFailed;
  else if (!m_protection)
    cutBack(start);
  return m_status == tpfOk;
}

// Where the file can't be cut, what follows is written over the remains or behind them.
void tpf::cutBack(std::int64_t size) {
  if (!m_output->truncate(size)) m_output->seek(size);
  m_output->resetStatus();
  if (m_input) m_input->resetStatus();
}

bool tpf::writeEntityToPartition(tpf_file_type type, entity* written) {
  if (!written) return fail(tpfInternalError);
  const bool isWholeFile = type == tpfModelPartition && m_unload.tell() == 0;
  return writePartition(type, isWholeFile, false,
                        [&](tpf_write_interface& out) { written->writeTPF(out, false); });
}

bool tpf::writeUnloadHeaderPartition() {
  // One header per file, however often it is reopened. After a failure the flag stays false and
  // the next opening tries again.
  if (!m_unloadHeaderWritten)
    m_unloadHeaderWritten =
        writePartition(tpfUnloadFilePartition, true, false, [](tpf_write_interface&) {});
  return m_unloadHeaderWritten;
}

// Binary even if texts are asked for, and never compressed. readModelPartition() finds the model
// through the offset stored here.
bool tpf::writeDynamicHeaderPartition(std::int64_t modelOffset, std::int64_t modelSize) {
  tpf_dynamic_header header;
  header.modelBaseOffset = modelOffset;
  header.modelBaseSize = modelSize;
  return writePartition(tpfDynamicHeaderPartition, false, true,
                        [&](tpf_write_interface& out) { header.writeTPF(out); });
}

// Returns 0 for an offset without a known hash, so a stored 0 looks the same as none.
std::uint64_t tpf::getDataHash(std::int64_t offset) const {
  const krThread::Lock lock(m_mutex);
  const auto known = m_dataHashes.find(offset);
  return known == m_dataHashes.end() ? 0 : known->second;
}

void tpf::setDataHash(std::int64_t offset, std::uint64_t hash) {
  const krThread::Lock lock(m_mutex);
  m_dataHashes[offset] = hash;
}

// As a rule they lie in a row, which is copied as a whole.
bool tpf::copyPartitions(const kr::vector<const tpf_delegate*>& delegates) {
  if (!m_output) return fail(tpfInternalError);
  for (auto next = delegates.begin(); next != delegates.end();) {
    const tpf_delegate& first = **next;
    if (!first.valid()) return fail(tpfCorrupt);
    // Data that is here already is not copied again, also when the same delegate comes a second
    // time.
    if (holdsDataOf(first)) {
      ++next;
      continue;
    }
    const auto row = next;
    std::int64_t size = 0;
    const auto continuesRow = [&](const tpf_delegate& delegate) {
      // Data of 50 bytes at 100 and of 30 at 150 in one file makes a row of 80 bytes; the next at
      // 300 starts another. The first delegate always fits, as size is still 0, so each round
      // moves on by at least one.
      return delegate.getTPF() == first.getTPF() && delegate.valid() &&
             delegate.getOffset() == first.getOffset() + size && !holdsDataOf(delegate);
    };
    for (; next != delegates.end() && continuesRow(**next); ++next) size += (*next)->getSize();

    std::int64_t offset = m_output->tell();
    bool mayBeDamaged = false;
    if (!copyFrom(*first.getTPF(), first.getOffset(), size, mayBeDamaged)) return false;
    for (const tpf_delegate* const copied : std::ranges::subrange(row, next)) {
      // Tested one by one, since a row may hold both sound and damaged partitions. A copy is noted
      // only after its test.
      if (mayBeDamaged && !isSound(offset, copied->getSize())) return fail(tpfBadChecksum);
      m_copies[copied] = {copied, offset};
      offset += copied->getSize();
    }
  }
  return true;
}

bool tpf::copyFrom(tpf& source, std::int64_t offset, std::int64_t size, bool& mayBeDamaged) {
  // The lock is the source's, whose stream is moved here and must not be used by another thread
  // meanwhile.
  const krThread::Lock lock(source.m_mutex);
  source.resetStatus();
  if (!source.openReader()) return fail(tpfOpenError);
  if (source.wasReplaced()) return fail(tpfCorrupt);
  const bool copied = copyBytes(*source.m_input, offset, size, *m_output);
  // Asked after the copying, so that a change during it is noticed as well.
  mayBeDamaged = source.mayHaveChanged();
  return copied || fail(isGood(*m_output) ? tpfCorrupt : failureOf(*m_output));
}

// By others: only we write an unload file.
bool tpf::mayHaveChanged() const {
  // A state that can't be found out counts as changed, which costs a test but misses nothing.
  const FileState now = m_input->getFileState();
  return !m_isUnloadFile && !(now.isKnown() && now == m_stateWhenOpened);
}

// A new state alone doesn't make another file: if the beginning is the same, the data is still
// used, and its copies are tested.
bool tpf::wasReplaced() const {
  return mayHaveChanged() && beginningOf(*m_input) != m_beginningWhenOpened;
}

bool tpf::isStillThere() {
  const krThread::Lock lock(m_mutex);
  // In the midst of reading the answer is yes without a look, because looking would move the
  // stream to its start.
  return m_reading || (openReader() && !wasReplaced());
}

// Tests the copy, since the original may go on changing. A text has no checksum.
bool tpf::isSound(std::int64_t offset, std::int64_t size) {
  // The test reads through the input stream, which sees only flushed bytes.
  m_output->flush();
  if (!openReader()) return false;
  m_input->resetStatus();
  tpf_file_header header;
  if (!m_input->seek(offset) || !header.read(*m_input)) return false;
  if (!header.isChecksummed()) return true;
  const std::int64_t begin = m_input->tell();
  m_input->checksum(true);
  char block[1 << 16];
  while (m_input->readData(block, sizeof block) == sizeof block) continue;
  // Reading on to the end of the data tests the checksum; any other status means that it or the
  // file is broken.
  const bool isWhole = m_input->getStatus() == ioBufferedStream::kEndOfData;
  m_input->checksum(false);
  m_input->resetStatus();
  // The copy may have been cut off from a longer partition. Each block tells its length, and an
  // empty one is the last.
  std::int64_t end = begin;
  // Starts at 1 only to enter the loop. A block of 100 bytes takes 108 with two integers of 4, and
  // the empty last one takes 4: from 1000 the end is 1112, which must be where the partition ends.
  // A negative length or a failed reading ends the loop without a 0 and so fails.
  int length = 1;
  while (length > 0 && m_input->seek(end) &&
         m_input->readData(&length, sizeof length) == sizeof length) {
    length = krOS::swapLittle(length);
    end += length > 0 ? 2 * sizeof length + length : sizeof length;
  }
  m_input->resetStatus();
  return isWhole && length == 0 && end == offset + size;
}

// -1 if this file doesn't hold the delegate's data.
std::int64_t tpf::offsetOfCopy(const tpf_delegate& delegate) const {
  // Data that was written to this file from the start needs no entry in m_copies.
  if (delegate.getTPF() == this) return delegate.getOffset();
  const auto found = m_copies.find(&delegate);
  return found == m_copies.end() ? -1 : found->second.offset;
}

// Expects the stream at the start of a partition and leaves it at the body. The failure is
// reported here, so callers need not do it again.
bool tpf::readCurrentPartitionHeader() {
  m_header = new tpf_file_header;
  const bool valid = m_header->read(*m_input);
  if (!valid) {
    fail(m_header->incompatibleVersion() ? tpfNewerVersion : tpfNotTPFFile);
    reportError();
  }
  activitySignal.send(this);
  return valid;
}

// Every partition has a context of its own, so one file may mix encodings. The result is taken
// only when the checksum has been tested to its end.
bool tpf::readCurrentPartition(const std::function<void(tpf_read_interface&)>& takeResult) {
  // After an earlier failure nothing is read until resetStatus().
  if (m_status != tpfOk || !descriptionOf(partitionType())) return false;
  std::unique_ptr<tpf_read_interface> in;
  {
    const body_layers layers(*m_input, *m_header);
    if (ioReadContext* const context = ioReadContextAlloc(*m_input, nullptr)) {
      in = std::make_unique<tpf_read_interface>(this, context);
      readPackets(*in);
    }
  }
  if (!in || !isGood(*m_input)) fail(failureOf(*m_input));
  // Has to come before the clearing below, since the entity that was read is held by m_unload and
  // would be gone.
  if (m_status == tpfOk) takeResult(*in);
  m_unload.clearMeshArray();
  m_unload.setPartitionEntity(nullptr);
  reportError();
  return m_status == tpfOk;
}

void tpf::readPackets(tpf_read_interface& in) {
  struct end_of_reading {  // also after an exception
    tpf& file;
    ~end_of_reading() { file.m_reading = nullptr; }
  } const end{*this};
  // While this is set, readEntityFromPartition() refuses to start a second reading on the same
  // stream.
  m_reading = &in;
  m_unload.clearMeshArray();
  m_unload.setPartitionEntity(nullptr);
  // Only the types that may occur in this partition are known to the reader.
  in.useRegistry(in.createRegistry(partitionType()));
  in.readFile();
  if (!in.context().good()) fail(statusOf(in.context()));
}

bool tpf::readPartitionAt(std::int64_t offset, tpf_file_type type,
                          const std::function<void(tpf_read_interface&)>& takeResult) {
  // A negative offset stands for no place at all and must not reach seek(), for which -1 is the
  // end.
  const bool isThere = offset >= 0 && m_input->seek(offset);
  if (isThere && !readCurrentPartitionHeader()) return false;
  if (isThere && partitionType() == type) return readCurrentPartition(takeResult);
  fail(tpfCorrupt);
  reportError();
  return false;
}

// The file begins either with the model itself or with a dynamic header that tells where the model
// lies. The offset stays -1 if no header is found, and readPartitionAt() then reports the file as
// corrupt.
bool tpf::readModelPartition(const std::function<void(tpf_read_interface&)>& takeResult) {
  if (!m_input) return fail(tpfOpenError);
  if (!readCurrentPartitionHeader()) return false;
  if (isModelPartition()) return readCurrentPartition(takeResult);
  if (partitionType() != tpfDynamicHeaderPartition) return fail(tpfCorrupt);
  std::int64_t offset = -1;
  const auto takeOffset = [&](tpf_read_interface& in) {
    if (in.getTPFDynamicHeader()) offset = in.getTPFDynamicHeader()->modelBaseOffset;
  };
  return readCurrentPartition(takeOffset) && readPartitionAt(offset, tpfModelPartition, takeResult);
}

kr::Reference<entity> tpf::readEntityFromPartition(const tpf_delegate* delegate,
                                                   tpf_file_type type) {
  if (m_status != tpfOk || m_reading) return nullptr;
  // In read mode the stream is at most opened again, without signals. From another mode the file
  // changes over to reading and its listeners are told.
  if (!(m_mode == tpfReadMode ? openReader() : reopenForRead())) return nullptr;
  // The delegate's offset would point into a file with other contents.
  if (wasReplaced()) {
    fail(tpfCorrupt);
    reportError();
    return nullptr;
  }
  kr::Reference<entity> read;
  // The reference is taken inside the callback, because m_unload lets go of the entity right after
  // it.
  readPartitionAt(delegate->getOffset(), type,
                  [&](tpf_read_interface&) { read = m_unload.getPartitionEntity(); });
  // A partition that was read without fault but held no entity is a failure too. An earlier status
  // is kept.
  if (!read) fail(tpfCorrupt);
  return read;
}

}  // namespace krModelDefn
