/*
 * Ties an entity's unloaded data to a range of bytes in a file, and writes, reads and frees that
 * range. Writing and reading hold the file's mutex and leave the packets to the tpf. When a
 * delegate is itself saved, it stores the offset of its data's copy in the output, not its own.
 */
#include "modelbase/tpf/tpf_delegate.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf.h"

namespace krModelDefn {

tpf_delegate::tpf_delegate(tpf* file) { setTPF(file); }
tpf_delegate::tpf_delegate(tpf_read_interface&) {}

tpf_delegate::~tpf_delegate() {
  // Must come before setTPF(nullptr), which gives up the reference to the file.
  if (valid()) m_file->freePartition(m_offset, m_size);
  setTPF(nullptr);
}

void tpf_delegate::setTPF(tpf* file) {
  // Counted up before down, so that setting the same file again goes from 1 to 2 to 1 and never
  // touches 0.
  if (file) file->addDelegate();
  if (m_file) m_file->removeDelegate();
  m_file = file;
}

// An unload file goes on after a failure; a model file that is being written must not.
bool tpf_delegate::writePartition(tpf_file_type type, entity* data) {
  if (!m_file) return false;
  const krThread::Lock lock(m_file->getMutex());
  if (m_file->isUnloadFile()) {
    m_file->resetStatus();
    if (m_file->getFileMode() != tpfUnloadMode) m_file->reopenForUnload();
  }
  // Taken before writing, as the size is the distance moved: from 100 to 340 gives offset 100 and
  // size 240.
  const std::int64_t offset = m_file->getUnload().tell();
  const bool written = m_file->writeEntityToPartition(type, data);
  if (written)
    unloaded(offset, m_file->getUnload().tell() - offset);
  else if (m_file->isUnloadFile())
    m_file->resetStatus();
  return written;
}

kr::Reference<entity> tpf_delegate::readEntity(tpf_file_type type) const {
  if (!valid()) return nullptr;
  const krThread::Lock lock(m_file->getMutex());
  // A partition is being read already, and a second read would use the same input.
  if (m_file->m_reading) return nullptr;
  m_file->resetStatus();
  return m_file->readEntityFromPartition(this, type);
}

bool tpf_delegate::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  const char* const indent = file.spaces(level + 1);
  if (m_file)
    file.printf("%s  tpf = 0x%p (name %s)\n", indent, getTPF(),
                m_file->getFilename().asMultibyte());
  else
    file.printf("%s  tpf = 0x%p\n", indent, nullptr);
  file.printf("%s  offset = %d\n", indent, m_offset);
  file.printf("%s  size = %d\n", indent, m_size);
  return true;
}

void tpf_delegate::writeDataToTPF(tpf_write_interface& out) const {
  const std::int64_t offset = out.getTPF()->offsetOfCopy(*this);
  // The packet is still completed, but the output file is marked as failed.
  if (offset < 0) out.getTPF()->fail(tpfInternalError);
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeInt64(offset);
  out.context().writeInt64(m_size);
}

bool tpf_delegate::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  // The offsets below count within this file.
  setTPF(in.getTPF());
  const sub_packet group(in);
  m_offset = in.context().readInt64();
  m_size = in.context().readInt64();
  return true;
}

}  // namespace krModelDefn
