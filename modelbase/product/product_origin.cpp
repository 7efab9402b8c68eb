/*
 * Stamps, dumps, writes and reads the records of where a product comes from. A new origin of
 * whatever kind gets its version and time from the base constructor. Writing and reading go from
 * the base class down to the derived one. From product_origin on, each level puts its fields in a
 * sub_packet of its own, and the reader takes them in the order in which the writer put them. The
 * readTPF functions make an object and hand it to defineAndRead, and readDataFromTPF replaces the
 * stamped values by the stored ones.
 */
#include "modelbase/product/product_origin.h"

#include <ctime>

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

// The time is set before the body runs, so the number and the date text stand for the same second.
product_origin::product_origin() : m_creationTime(std::time(nullptr)) {
  krString::CString version;
  version.format("%s: %s", gTovraProductName, gApplicationVersion);
  m_version = new identifier(version.asChar());

  // ctime_r wants the address of a time_t, which the 64-bit member needn't be, hence the copy. It
  // fills the 26 bytes with local time such as "Thu Jan  1 00:00:00 1970", a line feed and the
  // closing zero. The line feed is stripped to keep it out of the identifier.
  const std::time_t now = m_creationTime;
  char date[26];
  m_creationDate = new identifier(krString::CString(ctime_r(&now, date)).rstrip('\n').asChar());
}

// A false from the base class ends the dump at once, and the overrides below keep to the same
// rule.
bool product_origin::dump(dump_file& out, int level, const char* name) const {
  if (!entity::dump(out, level, name)) return false;
  out.dumpPart(m_version.get(), level + 1, "tovraVersion");
  out.dumpPart(m_creationDate.get(), level + 1, "creationDate");
  out.printf("%s  Coordinate system: %s up model\n", out.spaces(level + 1),
             m_coordinateSystem == kYUp ? "Y" : "Z");
  return true;
}

// A change to the order or the types here needs the same change in readDataFromTPF.
void product_origin::writeDataToTPF(tpf_write_interface& writer) const {
  entity::writeDataToTPF(writer);
  const sub_packet group(writer);
  writer.writePart(m_version.get());
  writer.writePart(m_creationDate.get());
  writer.context().writeInt64(m_creationTime);
  writer.context().startChunk();
  writer.context().writeInt(m_coordinateSystem);
}

bool product_origin::readDataFromTPF(tpf_read_interface& reader) {
  if (!entity::readDataFromTPF(reader)) return false;
  const sub_packet group(reader);
  m_version = reader.readReference<identifier>();
  m_creationDate = reader.readReference<identifier>();
  m_creationTime = reader.context().readInt64();
  // The && binds before the ?:, so without a chunk no number is read and the result is Z up. A
  // stored 1 gives kYUp and any other number, say 2, gives kZUp, so no value outside the enum gets
  // in.
  m_coordinateSystem = enterChunk(reader) && reader.context().readInt() == kYUp ? kYUp : kZUp;
  return true;
}

bool product_origin_file::dump(dump_file& out, int level, const char* name) const {
  if (!product_origin::dump(out, level, name)) return false;
  out.dumpPart(m_filename.get(), level + 1, "filename");
  out.dumpPart(m_translatorName.get(), level + 1, "translator");
  out.dumpPart(m_creator.get(), level + 1, "file creator");
  return true;
}

void product_origin_file::writeDataToTPF(tpf_write_interface& writer) const {
  product_origin::writeDataToTPF(writer);
  const sub_packet group(writer);
  writer.writePart(m_filename.get());
  writer.writePart(m_translatorName.get());
  writer.writePart(m_creator.get());
}

bool product_origin_file::readDataFromTPF(tpf_read_interface& reader) {
  if (!product_origin::readDataFromTPF(reader)) return false;
  const sub_packet group(reader);
  m_filename = reader.readReference<label>();
  m_translatorName = reader.readReference<identifier>();
  m_creator = reader.readReference<identifier>();
  return true;
}

void product_origin_file::readTPF(tpf_read_interface& reader) {
  reader.defineAndRead(new product_origin_file(reader));
}

bool product_origin_modification::dump(dump_file& out, int level, const char* name) const {
  if (!product_origin::dump(out, level, name)) return false;
  out.dumpPart(m_type.get(), level + 1, "type");
  out.dumpPart(m_original.get(), level + 1, "original");
  return true;
}

void product_origin_modification::writeDataToTPF(tpf_write_interface& writer) const {
  product_origin::writeDataToTPF(writer);
  const sub_packet group(writer);
  writer.writePart(m_type.get());
  writer.writePart(m_original.get());
}

bool product_origin_modification::readDataFromTPF(tpf_read_interface& reader) {
  if (!product_origin::readDataFromTPF(reader)) return false;
  const sub_packet group(reader);
  m_type = reader.readReference<identifier>();
  product_origin* const original = reader.readReference<product_origin>();
  // A refused original leaves m_original null in an object fresh from readTPF. The read still
  // succeeds, and only the link to the past is lost.
  if (mayFollow(original)) m_original = original;
  return true;
}

// Not if that closes a ring, or makes a chain so long that freeing it would end the call stack.
bool product_origin_modification::mayFollow(const product_origin* original) const {
  // Each turn goes one step back. A null or an origin of another class ends the walk with true. If
  // 999 modifications come before that end, the turn with length 999 still finds it; after 1000
  // the loop runs out and the answer is false. The limit also stops the walk in a ring that this
  // object isn't part of.
  constexpr int kLongestChain = 1000;
  for (int length = 0; length < kLongestChain && original != this; ++length) {
    const auto* const modification = dynamic_cast<const product_origin_modification*>(original);
    if (!modification) return true;
    original = modification->getOriginal();
  }
  return false;
}

void product_origin_modification::readTPF(tpf_read_interface& reader) {
  reader.defineAndRead(new product_origin_modification(reader));
}

bool product_origin_system::dump(dump_file& out, int level, const char* name) const {
  if (!product_origin::dump(out, level, name)) return false;
  out.dumpPart(m_systemName.get(), level + 1, "systemName");
  return true;
}

void product_origin_system::writeDataToTPF(tpf_write_interface& writer) const {
  product_origin::writeDataToTPF(writer);
  const sub_packet group(writer);
  writer.writePart(m_systemName.get());
}

bool product_origin_system::readDataFromTPF(tpf_read_interface& reader) {
  if (!product_origin::readDataFromTPF(reader)) return false;
  const sub_packet group(reader);
  m_systemName = reader.readReference<identifier>();
  return true;
}

void product_origin_system::readTPF(tpf_read_interface& reader) {
  reader.defineAndRead(new product_origin_system(reader));
}

// There are no fields to write, but the empty group keeps one group for each level. The reader
// takes it off again.
void product_origin_top::writeDataToTPF(tpf_write_interface& writer) const {
  product_origin::writeDataToTPF(writer);
  emptySubPacket(writer);
}

bool product_origin_top::readDataFromTPF(tpf_read_interface& reader) {
  if (!product_origin::readDataFromTPF(reader)) return false;
  emptySubPacket(reader);
  return true;
}

void product_origin_top::readTPF(tpf_read_interface& reader) {
  reader.defineAndRead(new product_origin_top);
}

}  // namespace krModelDefn
