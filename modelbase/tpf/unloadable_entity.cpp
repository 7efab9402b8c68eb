#include "modelbase/tpf/unloadable_entity.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/unloadable_data.h"

namespace krModelDefn {

namespace {

std::uint64_t hashOfData(const tpf_write_interface& out, const entity* data) {
  if (!data) return 0;
  tpf_write_interface own(out.getTPF(), ioHashContextAlloc(nullptr));
  own.useRegistry(out.getRegistry());
  data->writeTPF(own, true);
  return own.getHash()->getHash();
}

}  // namespace

unloadable_entity::unloadable_entity() { listenTo(valueSignal, &unloadable_entity::isNowModified); }

bool unloadable_entity::load() {
  if (isLoaded()) return true;
  if (!m_delegate->load()) return false;
  m_modified = false;
  return isLoaded();
}

void unloadable_entity::throwAway() {
  if (!isDataPresent()) return;
  throwAwayData();
  m_modified = false;
}

bool unloadable_entity::unloadToUnloadFile(tpf* unloadFile) {
  if (!isDataPresent()) return true;
  if (m_modified || !m_delegate || !m_delegate->valid() || !m_delegate->getTPF()->isStillThere())
    return unloadFile && unloadWithNewDelegate(unloadFile);
  throwAway();
  return !isLoaded();
}

bool unloadable_entity::unload(tpf* file) {
  if (file && m_delegate && isLoaded()) return unloadWithNewDelegate(file);
  return !isLoaded();
}

bool unloadable_entity::createDelegate(tpf* file) {
  m_delegate = createTPFDelegate(file);
  return hasDelegate();
}

// A delegate that points nowhere must not stay: the next call would take the data as safe.
bool unloadable_entity::unloadWithNewDelegate(tpf* file) {
  const kr::Reference<tpf_delegate> earlier = m_delegate;
  if (!createDelegate(file) || !m_delegate->unload()) {
    m_delegate = earlier;
    return false;
  }
  m_modified = false;
  return !isLoaded();
}

bool unloadable_entity::copyUnloadedData(tpf& file) const {
  return isLoaded() || file.copyPartitions({m_delegate.get()});
}

bool unloadable_entity::getDelegateOffsetSize(std::int64_t& offset, std::int64_t& size) const {
  if (!m_delegate) return false;
  offset = m_delegate->getOffset();
  size = m_delegate->getSize();
  return true;
}

bool unloadable_entity::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  modified = %s\n", file.spaces(level + 1), file.dump_bool(m_modified));
  if (!m_delegate) file.printf("%s  <no delegate present>\n", file.spaces(level + 1));
  file.dumpPart(m_delegate.get(), level + 1);
  return true;
}

void unloadable_entity::writeTPF(tpf_write_interface& out, bool withReference) const {
  if (withReference && out.context().isReferenceDefined(static_cast<const entity*>(this))) return;
  auto& self = const_cast<unloadable_entity&>(*this);
  const bool isInFile = out.getHash() || isLoaded() || out.getTPF()->holdsDataOf(*m_delegate);
  const bool borrowed = !isInFile && self.load();
  entity::writeTPF(out, withReference);
  if (borrowed) self.throwAway();
}

void writeData(tpf_write_interface& out, const unloadable_entity& owner,
               const std::function<const entity*()>& data) {
  if (!out.getHash()) return void(out.writePart(data()));
  const tpf_delegate* const delegate = owner.isLoaded() ? nullptr : owner.getDelegate();
  const bool isStored = delegate && delegate->valid();
  std::uint64_t hash = isStored ? delegate->getTPF()->getDataHash(delegate->getOffset()) : 0;
  if (hash == 0) {
    const temporary_load borrowed(const_cast<unloadable_entity&>(owner));
    hash = hashOfData(out, data());
    if (isStored) delegate->getTPF()->setDataHash(delegate->getOffset(), hash);
  }
  out.context().writeInt64(static_cast<std::int64_t>(hash));
}

void unloadable_entity::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  const no_edit place(out);
  out.context().writeBool(m_modified);
  out.writePart(isLoaded() || out.getHash() ? nullptr : m_delegate.get());
}

bool unloadable_entity::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_modified = in.context().readBool();
  tpf_delegate* const delegate = in.readReference<tpf_delegate>();
  if (delegate && !delegate->serves(*this))
    in.context().invalidPacket();
  else
    m_delegate = delegate;
  return true;
}

}  // namespace krModelDefn
