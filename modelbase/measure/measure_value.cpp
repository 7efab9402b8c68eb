/*
 * Stores single numbers as entities, tells listeners when one is set, and saves and loads them.
 * Setting writes the number first and then calls sendChange, while reading fills the member
 * directly and announces nothing. In a packet the number sits in a group behind the entity's own
 * data, and each further class level adds an empty group, so reader and writer have to pass
 * through the same levels in the same order.
 */
#include "modelbase/measure/measure_value.h"

#include "krLinear/solve.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/measure/unit.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

// A listener that calls eval() already gets the new value. There is no test for equality, so
// storing the same value again is announced as well.
void measure_value::store(double value) {
  m_value = value;
  sendChange(value_changed);
}

double measure_value::positive(double value) {
  constexpr double kSmallest = 1e-6;  // also the finest tolerance of a fit
  // NaN fails the comparison and so becomes 1e-6, as do 0 and -3; 0.5 passes unchanged.
  return value > kSmallest ? value : kSmallest;
}

bool measure_value::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  value = %f\n", file.spaces(level + 1), m_value);
  return true;
}

void measure_value::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeDouble(m_value);
}

bool measure_value::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_value = in.context().readDouble();
  return true;
}

void length_measure::writeDataToTPF(tpf_write_interface& out) const {
  measure_value::writeDataToTPF(out);
  // Marks this class level. A positive_length_measure thus writes three groups after the entity
  // data: the value, this one and its own.
  emptySubPacket(out);
}

bool length_measure::readDataFromTPF(tpf_read_interface& in) {
  if (!measure_value::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

// The 0.0 is a placeholder that the number in the packet replaces.
void length_measure::readTPF(tpf_read_interface& in) { in.readAndDefine(new length_measure(0.0)); }

double plane_angle_measure::evalAsRadians(const plane_angle_unit* unit) const {
  // The magnitude serves as radians per unit: with 0.0174533 for degrees, a value of 90 gives
  // 1.5708.
  return unit ? eval() * unit->evalMagnitude() : eval();
}

double plane_angle_measure::evalAsDegrees(const plane_angle_unit* unit) const {
  // Goes through radians whatever the unit, so a value already in degrees is multiplied and
  // divided back and may differ in its last digits.
  return krLinear::toDegrees(evalAsRadians(unit));
}

void plane_angle_measure::writeDataToTPF(tpf_write_interface& out) const {
  measure_value::writeDataToTPF(out);
  emptySubPacket(out);
}

bool plane_angle_measure::readDataFromTPF(tpf_read_interface& in) {
  if (!measure_value::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void plane_angle_measure::readTPF(tpf_read_interface& in) {
  in.readAndDefine(new plane_angle_measure(0.0));
}

void positive_length_measure::writeDataToTPF(tpf_write_interface& out) const {
  length_measure::writeDataToTPF(out);
  emptySubPacket(out);
}

bool positive_length_measure::readDataFromTPF(tpf_read_interface& in) {
  if (!length_measure::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void positive_length_measure::readTPF(tpf_read_interface& in) {
  in.readAndDefine(new positive_length_measure(0.0));
}

void positive_plane_angle_measure::writeDataToTPF(tpf_write_interface& out) const {
  plane_angle_measure::writeDataToTPF(out);
  emptySubPacket(out);
}

bool positive_plane_angle_measure::readDataFromTPF(tpf_read_interface& in) {
  if (!plane_angle_measure::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void positive_plane_angle_measure::readTPF(tpf_read_interface& in) {
  in.readAndDefine(new positive_plane_angle_measure(0.0));
}

// A parameter_value is no measure_value and repeats the steps of store() on its own member. Zero
// and negative numbers are kept as they are.
void parameter_value::set(double value) {
  m_value = value;
  sendChange(value_changed);
}

bool parameter_value::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s    value = %f\n", file.spaces(level), m_value);
  return true;
}

void parameter_value::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeDouble(m_value);
}

bool parameter_value::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_value = in.context().readDouble();
  return true;
}

void parameter_value::readTPF(tpf_read_interface& in) {
  in.readAndDefine(new parameter_value(0.0));
}

}  // namespace krModelDefn
