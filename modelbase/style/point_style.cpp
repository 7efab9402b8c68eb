/*
 * Changes, dumps and packs the marker, size and colour with which a point is drawn. The setters
 * announce each call, changed value or not, while a style that is read is registered with the
 * model once it is complete.
 */
#include "modelbase/style/point_style.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/style/enumeration_code.h"

namespace krModelDefn {
namespace {

// In the order of marker_type. A packet holds the position plus 1, so triangle, at 6, is stored as
// 7.
constexpr const char* kMarkerNames[] = {"dot",  "x",      "plus",    "asterisk",
                                        "ring", "square", "triangle"};

}  // namespace

void dump_marker_type(dump_file& file, int level, marker_type type) {
  file.printf("%s  marker_type = %s\n", file.spaces(level), enumeratorName(type, kMarkerNames));
}

void writeToTPF(tpf_write_interface& out, const marker_type& type) {
  writeEnumeration(out, type, kMarkerNames);
}

void readFromTPF(tpf_read_interface& in, marker_type& type) {
  readEnumeration(in, type, kMarkerNames);
}

void point_style::setMarkerType(marker_type type) {
  m_type = type;
  sendChange(appearance_changed);
}

void point_style::setMarkerSize(double size) {
  m_size = size;
  sendChange(appearance_changed);
}

bool point_style::dump(dump_file& file, int level, const char* role) const {
  if (!named_style::dump(file, level, role)) return false;
  dump_marker_type(file, level + 1, m_type);
  file.printf("%s  marker_size = %f\n", file.spaces(level + 1), m_size);
  file.dumpPart(m_colour.get(), level + 1);
  return true;
}

void point_style::writeDataToTPF(tpf_write_interface& out) const {
  // The style's own fields fill the first part of the packet and the entity's data a chunk after
  // them; the reader must take them in this order.
  const sub_packet group(out);
  writeName(out);
  writeToTPF(out, m_type);
  out.context().writeDouble(m_size);
  out.writePart(m_colour.get());
  out.context().startChunk();
  entity::writeDataToTPF(out);
}

bool point_style::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  readName(in);
  // The marker stays a dot if the code is unknown.
  readFromTPF(in, m_type);
  m_size = in.context().readDouble();
  m_colour.set(*this, in.readReference<colour>());
  // Succeeds without the entity's data if that chunk is absent.
  return !enterChunk(in) || entity::readDataFromTPF(in);
}

void point_style::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new point_style)->tellModel(in);
}

}  // namespace krModelDefn
