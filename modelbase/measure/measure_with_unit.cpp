/*
 * Pairs a measure with its unit and checks on loading that both are there. Writing puts value and
 * unit as parts into one group; reading fetches them in that order and fails if either is null.
 * The derived classes add an empty group of their own and pass a failure on before they reach it.
 * Their getters cast the value back to the expected kind, since a packet's value is read only as a
 * measure_value.
 */
#include "modelbase/measure/measure_with_unit.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/measure/unit.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

measure_with_unit::measure_with_unit(const kr::Reference<measure_value>& value,
                                     const kr::Reference<named_unit>& unit)
    : m_value(value), m_unit(unit) {}
// Leaves both references null; the pair is complete only once readDataFromTPF has returned true.
measure_with_unit::measure_with_unit(tpf_read_interface&) {}
measure_with_unit::~measure_with_unit() = default;

bool measure_with_unit::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.dumpPart(getValue(), level + 1);
  file.dumpPart(getUnit(), level + 1);
  return true;
}

void measure_with_unit::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.writePart(getValue());
  out.writePart(getUnit());
}

bool measure_with_unit::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_value = in.readReference<measure_value>();
  m_unit = in.readReference<named_unit>();
  return m_value && m_unit;
}

void measure_with_unit::readTPF(tpf_read_interface& in) {
  // The false that readDataFromTPF returns for a missing half is what keeps an incomplete pair
  // from being defined.
  in.readAndDefineIfWhole(new measure_with_unit(in));
}

// Converting these references to those of the base classes needs the complete unit classes from
// unit.h; the header only declares them.
length_measure_with_unit::length_measure_with_unit(const kr::Reference<length_measure>& value,
                                                   const kr::Reference<length_unit>& unit)
    : measure_with_unit(value, unit) {}

kr::Reference<length_measure> length_measure_with_unit::getLengthValue() const {
  // A positive_length_measure passes the cast, being derived from length_measure; a plane angle
  // gives null.
  return dynamic_cast<length_measure*>(m_value.get());
}

void length_measure_with_unit::writeDataToTPF(tpf_write_interface& out) const {
  measure_with_unit::writeDataToTPF(out);
  emptySubPacket(out);
}

bool length_measure_with_unit::readDataFromTPF(tpf_read_interface& in) {
  if (!measure_with_unit::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void length_measure_with_unit::readTPF(tpf_read_interface& in) {
  in.readAndDefineIfWhole(new length_measure_with_unit(in));
}

plane_angle_measure_with_unit::plane_angle_measure_with_unit(
    const kr::Reference<plane_angle_measure>& value, const kr::Reference<plane_angle_unit>& unit)
    : measure_with_unit(value, unit) {}

kr::Reference<plane_angle_measure> plane_angle_measure_with_unit::getPlaneAngleValue() const {
  return dynamic_cast<plane_angle_measure*>(m_value.get());
}

void plane_angle_measure_with_unit::writeDataToTPF(tpf_write_interface& out) const {
  measure_with_unit::writeDataToTPF(out);
  emptySubPacket(out);
}

bool plane_angle_measure_with_unit::readDataFromTPF(tpf_read_interface& in) {
  if (!measure_with_unit::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void plane_angle_measure_with_unit::readTPF(tpf_read_interface& in) {
  in.readAndDefineIfWhole(new plane_angle_measure_with_unit(in));
}

}  // namespace krModelDefn
