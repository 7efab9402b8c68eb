/*
 * Writes, reads and lists the constant channels of a material and the levels they inherit from.
 * Each write first calls a base level and then adds a sub-packet of its own; each read repeats
 * these steps in the same order, so the two sides have to change together. A read returns false as
 * soon as its base level fails, before it touches its own sub-packet. The setters store the new
 * numbers and then report a change, whereas reading puts the numbers into the fields without a
 * report.
 */
#include "modelbase/material/channel.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

void channel::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  // This level has no fields, yet it keeps a place in the format. Leaving it out would shift the
  // sub-packets of every derived channel against what readDataFromTPF() steps over.
  emptySubPacket(out);
}

bool channel::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void value_channel::writeDataToTPF(tpf_write_interface& out) const {
  channel::writeDataToTPF(out);
  emptySubPacket(out);
}

bool value_channel::readDataFromTPF(tpf_read_interface& in) {
  if (!channel::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

bool colour_channel::dump(dump_file& file, int level, const char* role) const {
  if (!channel::dump(file, level, role)) return false;
  file.dumpPart(getAlpha(), level + 1, "alpha");
  return true;
}

void colour_channel::writeDataToTPF(tpf_write_interface& out) const {
  channel::writeDataToTPF(out);
  const sub_packet group(out);
  out.writePart(getAlpha());
}

bool colour_channel::readDataFromTPF(tpf_read_interface& in) {
  if (!channel::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  readAlpha(in);
  return true;
}

// Shared with rgb_channel, which stores the alpha in a different place: a colour_channel has it
// directly in its sub-packet, an rgb_channel in a trailing chunk.
void colour_channel::readAlpha(tpf_read_interface& in) {
  m_alpha.set(*this, in.readReference<value_channel>());
}

// ---- Constants

void constant_value_channel::setValue(float value) {
  m_value = value;
  // Sent after the assignment, so a listener that asks for the value already gets the new one. It
  // is also sent when the value is the same as before.
  sendChange(appearance_changed);
}

bool constant_value_channel::dump(dump_file& file, int level, const char* role) const {
  if (!value_channel::dump(file, level, role)) return false;
  file.printf("%s  value = %f\n", file.spaces(level + 1), m_value);
  return true;
}

void constant_value_channel::writeDataToTPF(tpf_write_interface& out) const {
  value_channel::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeFloat(m_value);
}

bool constant_value_channel::readDataFromTPF(tpf_read_interface& in) {
  if (!value_channel::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_value = in.context().readFloat();
  return true;
}

void constant_value_channel::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new constant_value_channel(0));
}

void rgb_channel::setRGB(float red, float green, float blue) {
  m_red = red;
  m_green = green;
  m_blue = blue;
  sendChange(appearance_changed);
}

bool rgb_channel::dump(dump_file& file, int level, const char* role) const {
  if (!colour_channel::dump(file, level, role)) return false;
  file.printf("%s  (red, green, blue) = (%f, %f, %f)\n", file.spaces(level + 1), m_red, m_green,
              m_blue);
  return true;
}

// The format has no level of colour_channel here; the alpha follows in a chunk that may be missing.
void rgb_channel::writeDataToTPF(tpf_write_interface& out) const {
  // Going through colour_channel here would add a sub-packet that the reader does not expect and
  // would write the alpha twice.
  channel::writeDataToTPF(out);
  const sub_packet group(out);
  for (float component : {m_red, m_green, m_blue}) out.context().writeFloat(component);
  out.context().startChunk();
  out.writePart(getAlpha());
}

bool rgb_channel::readDataFromTPF(tpf_read_interface& in) {
  if (!channel::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  for (float* component : {&m_red, &m_green, &m_blue}) in.context().readFloat(*component);
  // Without the chunk the alpha stays as it was, and the read still succeeds.
  if (enterChunk(in)) readAlpha(in);
  return true;
}

void rgb_channel::readTPF(tpf_read_interface& in) { in.defineAndRead(new rgb_channel(0, 0, 0)); }

}  // namespace krModelDefn
