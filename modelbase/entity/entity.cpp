/*
 * Counts live entities, passes their changes up to their owners, and supplies the default dump,
 * packet and type name. A change starts in one of the send functions and reaches an owner through
 * the slots that connectSignals attached; the owner's resendMessage then wraps it in a record of
 * its own and sends that. The records are locals of the sender, so a receiver may use them during
 * the call but must not keep them.
 */
#include "modelbase/entity/entity.h"

#include <cxxabi.h>

#include <cctype>
#include <cstdlib>

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

int sNumActive = 0;  // atomic, since the tessellating threads make entities too

}  // namespace

entity::entity() { kr::atomic_increment(&sNumActive); }

entity::~entity() {
  destroySignal.send(this);
  decrement_active_entities();
}

int number_of_active_entities() { return __atomic_load_n(&sNumActive, __ATOMIC_RELAXED); }
void decrement_active_entities() { kr::atomic_decrement(&sNumActive); }

void entity::sendMessage(appearance_modification& change) const { appearanceSignal.send(change); }
void entity::sendMessage(value_modification& change) const { valueSignal.send(change); }

void entity::resendMessage(appearance_modification& cause) const {
  appearance_modification change(this, cause, part_appearance_changed);
  appearanceSignal.send(change);
}

void entity::resendMessage(value_modification& cause) const {
  value_modification change(this, cause, value_changed);
  valueSignal.send(change);
}

// Goes straight to the signal, so an override of sendMessage doesn't see it, unlike what the three
// functions below send.
void entity::sendEntityAttributeAssignment(const entity* newPart) const {
  entity_attribute_assignment change(this, newPart);
  valueSignal.send(change);
}

void entity::sendChange(value_modification_type type) const {
  value_modification change(this, type);
  sendMessage(change);
}

void entity::sendChange(appearance_modification_type type) const {
  appearance_modification change(this, type);
  sendMessage(change);
}

void entity::sendMembership(const entity* item, bool added) const {
  membership_modification change(this, item, added);
  sendMessage(change);
}

void entity::connectSignals(const entity* part) {
  if (!part) return;
  listenTo(part->valueSignal, &entity::entityValueModified);
  listenTo(part->appearanceSignal, &entity::entityAppearanceModified);
}

void entity::disconnectSignals(const entity* part) {
  if (!part) return;
  stopListeningTo(part->valueSignal);
  stopListeningTo(part->appearanceSignal);
}

bool entity::dump(dump_file& file, int level, const char* name) const {
  // Must come before the heading is printed, while the line at hand is still the heading's. Since
  // it also comes before any parts are dumped, a cycle of entities ends in a line that points
  // back.
  const int earlierLine = file.writtenEntity(this);
  file.printf("%s%c entity %s", file.spaces(level), level == 0 ? '-' : ' ', getTypeName().asChar());
  if (name) file.printf(" \"%s\"", name);
  file.printf(" (refs = %d, ptr = 0x%08p, id = %d)", refs(), this, stepID);
  if (earlierLine >= 0) file.printf(" written on line %d", earlierLine);
  file.printf("\n");
  return earlierLine < 0;
}

void entity::writeTPF(tpf_write_interface& out, bool withReference) const {
  // Without a reference the entity is written again on each call.
  if (withReference && out.context().isReferenceDefined(this)) return;
  out.startPacket(this, withReference);
  writeDataToTPF(out);
  out.endPacket();
}

// The base has no data but still takes up a sub-packet, which readDataFromTPF reads back; the two
// must change together.
void entity::writeDataToTPF(tpf_write_interface& out) const { emptySubPacket(out); }

bool entity::readDataFromTPF(tpf_read_interface& in) {
  emptySubPacket(in);
  return true;
}

void entity::getTypeName(krString::CString& name) const {
  // Gives the class of the whole object, since entity is polymorphic.
  demangle_cpp_typeid_name(name, typeid(*this).name());
}

krString::CString entity::getTypeName() const {
  krString::CString name;
  getTypeName(name);
  return name;
}

void demangle_cpp_typeid_name(krString::CString& out, const char* name) {
  // The compiler's name of a class begins with its length, or with N inside a namespace.
  const bool ofClass =
      name && (name[0] == 'N' || std::isdigit(static_cast<unsigned char>(name[0])));
  // "N11krModelDefn5labelE" becomes "krModelDefn::label". The test above keeps out names such as
  // "i", which the demangler would read as the type int.
  char* const plain = ofClass ? abi::__cxa_demangle(name, nullptr, nullptr, nullptr) : nullptr;
  if (plain)
    out.format("class %s", plain);
  else
    out = name;
  // The demangler allocates its result with malloc; for null this does nothing.
  std::free(plain);
}

}  // namespace krModelDefn
