/*
 * Prints a thread description, moves it to and from TPF packets, and creates the two kinds of
 * channel when a packet holds one. No field names are written, so writeDataToTPF and
 * readDataFromTPF must keep the same order: type, four doubles, two triples, three flags. The
 * readTPF functions pick the concrete class and leave the filling to the reader.
 */
#include "modelbase/material/thread_texture_channel.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/style/enumeration_code.h"
#include "modelbase/tpf/packet_triples.h"

namespace krModelDefn {

void thread_info::dump(dump_file& file, int level) const {
  // Indexed by ThreadType, so the names follow the order of the enumerators and a new type needs
  // one here too.
  static constexpr const char* kTypeNames[] = {"eStandardThread", "eTaperedThread"};
  file.printf("%s  thread_info:\n", file.spaces(level));
  const char* indent = file.spaces(level + 1);
  file.printf("%s  thread type = %s\n", indent, enumeratorName(m_type, kTypeNames));
  file.printf("%s  pitch = %f\n", indent, m_pitch);
  file.printf("%s  radius = %f\n", indent, m_radius);
  file.printf("%s  angle = %f\n", indent, m_angle);
  file.printf("%s  Length = %f\n", indent, m_length);
  file.printf("%s  direction = %f %f %f\n", indent, m_direction.x, m_direction.y, m_direction.z);
  file.printf("%s  base point = %f %f %f\n", indent, m_basePoint.x, m_basePoint.y, m_basePoint.z);
  file.printf("%s  rightHanded = %d\n", indent, int(m_rightHanded));
  file.printf("%s  fullThreaded = %d\n", indent, int(m_fullThreaded));
  file.printf("%s  externalThread = %d\n", indent, int(m_external));
}

void thread_info::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  out.context().writeInt(m_type);
  for (double value : {m_pitch, m_radius, m_angle, m_length}) out.context().writeDouble(value);
  writeTriple(out, m_direction);
  writeTriple(out, m_basePoint);
  for (bool flag : {m_rightHanded, m_fullThreaded, m_external}) out.context().writeBool(flag);
}

bool thread_info::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  m_type = ThreadType(in.context().readInt());
  // Pointers, because an initializer list copies its elements: with plain doubles the loop would
  // fill the copies and leave the members as they were.
  for (double* value : {&m_pitch, &m_radius, &m_angle, &m_length}) in.context().readDouble(*value);
  m_direction = readTriple<krLinear::Vector>(in);
  m_basePoint = readTriple<krLinear::Point>(in);
  for (bool* flag : {&m_rightHanded, &m_fullThreaded, &m_external}) in.context().readBool(*flag);
  return true;
}

void thread_file_texture_colour_channel::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new thread_file_texture_colour_channel(IString()));
}

void thread_file_texture_value_channel::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new thread_file_texture_value_channel(IString()));
}

}  // namespace krModelDefn
