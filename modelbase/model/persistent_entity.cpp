/*
 * Gives a model's entities handles that keep a UUID and a version across files. A handle listens
 * to its entity: it passes changes on to its own listeners, raises the version at the first edit
 * since its definition was written, and lets go of the entity when that is destroyed. Levels, fits
 * and textures are looked up in the model with the handle as key. In a file a definition carries
 * UUID and version, a plain reference just the UUID, which the registry must already know.
 */
#include "modelbase/model/persistent_entity.h"

#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model.h"
#include "modelbase/model/model_registry.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

namespace {

krOS::Uuid readWords(ioReadContext& context) {
  unsigned words[4] = {};
  context.readUInts(words, 4);
  return {words[0], words[1], words[2], words[3]};
}

}  // namespace

// With a handle for each node, its three slots share a piece of memory. The signals delete them one
// by one, and the last takes it along.
struct persistent_entity::Slots {
  template <class Argument, void (persistent_entity::*kHear)(Argument)>
  class Slot : public krRTB::Function<Argument> {
   public:
    explicit Slot(Slots& all) : m_all(all) {}
    void call(Argument argument) override { (m_all.handle.*kHear)(argument); }

    // As a destroying delete this gets the slot while it is still alive, so it can read m_all
    // before it runs the destructor itself. The count goes 3, 2, 1, 0, and at 0 the memory is
    // freed. The destructor of Slots must not run, as it would destroy the slots a second time.
    static void operator delete(Slot* slot, std::destroying_delete_t) {
      Slots& all = slot->m_all;
      slot->~Slot();
      if (--all.numLeft == 0) ::operator delete(&all);
    }

   private:
    Slots& m_all;
  };

  explicit Slots(persistent_entity& owner) : handle(owner) {}

  persistent_entity& handle;
  // Has to equal the number of slots below, and each of them has to be given to a signal, or the
  // memory is never freed.
  int numLeft = 3;
  Slot<entity*, &persistent_entity::entityDestroyed> death{*this};
  Slot<value_modification&, &persistent_entity::resendValue> value{*this};
  Slot<appearance_modification&, &persistent_entity::resendAppearance> appearance{*this};
};

persistent_entity::persistent_entity(model* owner, entity* e) : m_model(owner), m_entity(e) {
  // Without an entity there is nothing to hear, and slots that no signal owns would stay behind.
  if (!e) return;
  auto* const slots = new Slots(*this);
  e->destroySignal.addCallback(&slots->death, m_client);
  e->valueSignal.addCallback(&slots->value, m_client);
  e->appearanceSignal.addCallback(&slots->appearance, m_client);
}

persistent_entity::~persistent_entity() {
  destroySignal.send(this);
  if (m_model) m_model->persistent.m_outlived.eraseMatching(this);
}

const krOS::Uuid& persistent_entity::getUUID() const {
  // Made when it is first asked for, so even this const call can add an entry to the model's
  // table.
  if (!m_uuid.valid() && m_uuid.generate()) registerUUID();
  return m_uuid;
}

bool persistent_entity::setUUID(const unsigned int* words, int version) {
  // A UUID is given once. If there is one already, or the words are refused, the version stays as
  // it was too.
  if (m_uuid.valid() || !m_uuid.set(words)) return false;
  m_version = version;
  registerUUID();
  return true;
}

void persistent_entity::registerUUID() const {
  // A handle that isn't listed in a model has a negative position and stays out of the table.
  if (m_model && m_position >= 0 && m_uuid.valid()) m_model->uuid.registerUUID(this);
}

entity_lod* persistent_entity::getEntityLOD() const {
  return m_model ? m_model->lod.getEntityLOD(this) : nullptr;
}

entity_lod* persistent_entity::createEntityLOD() {
  return m_model ? m_model->lod.createEntityLOD(this) : nullptr;
}

entity_spline_fit* persistent_entity::getEntitySplineFit() const {
  return m_model ? m_model->splineFit.getEntitySplineFit(this) : nullptr;
}

entity_bitmap_texture* persistent_entity::getEntityTexture() const {
  return m_model ? m_model->texture.getEntityTexture(this) : nullptr;
}

entity_bitmap_texture* persistent_entity::createEntityTexture() {
  return m_model ? m_model->texture.createEntityTexture(this) : nullptr;
}

void persistent_entity::noteEdit() {
  // Many edits between two writings count as one: version 4 becomes 5 at the first and stays 5
  // until writeDefinitionToTPF clears the mark.
  if (m_modified) return;
  // Added as unsigned, since a signed overflow is undefined. 2147483647 is followed by
  // -2147483648.
  m_version = static_cast<int>(m_version + 1u);  // a file may have given any number
  m_modified = true;
}

void persistent_entity::resendValue(value_modification& change) {
  // Noted before the change is sent on, so that listeners see the new version. A change that is no
  // edit is sent on all the same.
  if (!m_modified && isEdit(change)) noteEdit();
  valueSignal.send(change);
}

void persistent_entity::resendAppearance(appearance_modification& change) {
  noteEdit();
  appearanceSignal.send(change);
}

void persistent_entity::entityDestroyed(entity*) {
  // The model may drop its last reference to this handle below, while the members are still in
  // use.
  const kr::Reference<persistent_entity> hold = this;
  if (m_model) {
    m_model->persistent.entityDestroyed(*this);
    m_model->uuid.deregisterUUID(this);
  }
  m_entity = nullptr;
  m_persistentReference = m_entityReference = 0;
}

void persistent_entity::dump(dump_file& out, int level) const {
  out.printf("%s  persistent_entity 0x%p reference %d\n", out.spaces(level), this,
             m_persistentReference);
  const char* const indent = out.spaces(level + 1);
  out.printf("%s  entity 0x%p reference %d\n", indent, m_entity, m_entityReference);
  // Asks validUUID, as getUUID would make a UUID just for the dump.
  if (!validUUID()) return;
  out.printf("%s  UUID: %s\n", indent, m_uuid.asString());
  out.printf("%s  version: %d  modified: %s\n", indent, m_version, out.dump_bool(m_modified));
}

void persistent_entity::writeTPF(tpf_write_interface& writer) const {
  if (writer.context().isReferenceDefined(this)) return;
  // The hash gets the UUID alone, so neither version nor entity number changes it here.
  if (ioHashContext* const hash = writer.getHash())
    return hash->nameObject(this, getUUID().get(), sizeof(krOS::Uuid));
  if (writer.getModel() && (!m_model || m_position < 0)) {  // no model could find it by its UUID
    const kr::Reference<persistent_entity> self = const_cast<persistent_entity*>(this);
    return model_persistent_entity::writeDefinitions(writer, {&self, 1});
  }
  writer.startPacket(this);
  writeReferenceToTPF(writer);
  writer.endPacket();
}

void persistent_entity::readTPF(tpf_read_interface& reader) {
  const krOS::Uuid id = readReferenceFromTPF(reader);
  if (persistent_entity* const found = model_registry::getInstance().findEntity(id))
    return reader.define<persistent_entity>(found);
  // Without the handle the reading can't go on, so it is halted and no null is defined in its
  // place.
  reader.context().invalidPacket();
  reader.context().halt();
  krOS::AppOutput::getInstance().error(
      "TPF read: while reading a reference to a persistent_entity, its definition\n"
      "   was not found.  This is an error and the file can not be read.\n");
}

void persistent_entity::writeReferenceToTPF(tpf_write_interface& writer) const {
  // The group and the four words have to match readReferenceFromTPF.
  const sub_packet group(writer);
  writer.context().writeUInts(getUUID().get(), 4);
}

krOS::Uuid persistent_entity::readReferenceFromTPF(tpf_read_interface& reader) {
  const sub_packet group(reader);
  return readWords(reader.context());
}

void persistent_entity::writeDefinitionToTPF(tpf_write_interface& writer) const {
  ioWriteContext& context = writer.context();
  const sub_packet group(writer);
  auto& self = const_cast<persistent_entity&>(*this);
  const bool isListed = m_model && m_position >= 0;
  // The model has to forget the old numbers while they are still here, before they are
  // overwritten. The new ones are entered at the end, when both are set.
  if (isListed) m_model->persistent.forgetTPFReferences(self);
  m_persistentReference = context.writeReference(this, true);
  // An entity that comes later in the file, or never, as that of a definition, has a number all the
  // same, which no reader can resolve. So it gets one of the handle's own, and again when the file
  // was read, or each first saving of a new part would seem to be an edit.
  const bool isMissing = m_entity ? !context.isReferenceDefined(m_entity) : m_isEntityMissing;
  // The address of the member serves as the key, as no other handle has the same one.
  const int number = isMissing ? context.writeReference(static_cast<const void*>(&m_entity), false)
                               : writer.writeReference(m_entity);
  context.writeInt(number);
  m_entityReference = m_entity ? number : 0;
  context.startChunk();
  const sub_packet identity(writer);
  context.writeUInts(getUUID().get(), 4);
  context.writeInt(m_version);

  // The version just written is now the saved one, so the next edit raises it again.
  m_modified = false;
  if (isListed) m_model->persistent.newTPFReferences(self);
}

kr::Reference<persistent_entity> persistent_entity::readDefinitionFromTPF(
    tpf_read_interface& reader, model* owner) {
  ioReadContext& context = reader.context();
  const sub_packet group(reader);
  const int number = context.readReference();
  const kr::Reference<persistent_entity> handle =
      new persistent_entity(owner, reader.readReference<entity>());
  // The number is in the file twice, as a reference and as a plain integer. The integer is still
  // there when the reference leads to no entity: a 7 then sets m_isEntityMissing and leaves
  // m_entityReference at 0, while a 0 means that there was no entity.
  const int entityNumber = context.readInt();
  handle->m_persistentReference = number;
  handle->m_entityReference = handle->m_entity ? entityNumber : 0;
  handle->m_isEntityMissing = !handle->m_entity && entityNumber != 0;
  // Without this chunk the handle has no UUID yet, and getUUID makes one when asked.
  if (enterChunk(reader)) {
    const sub_packet identity(reader);
    // Stored without registering it, so that is left to whoever lists the handle in the model.
    handle->m_uuid = readWords(context);
    handle->m_version = context.readInt();
  }
  // Comes last, so that a later reference to the number finds a handle with all its data.
  reader.define<persistent_entity>(number, handle.get());
  return handle;
}

}  // namespace krModelDefn
