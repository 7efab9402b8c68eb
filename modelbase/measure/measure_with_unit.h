/*
 * Holds a measure and its unit together by reference, with typed variants for lengths and plane
 * angles. The base would take any measure with any unit, so its constructors are protected:
 * callers build a typed variant, whose constructor accepts matching kinds only, while readTPF can
 * create the base itself. Loading does not go through those typed constructors, so the typed
 * getters test the kind of the value again.
 */
#pragma once

#include "modelbase/measure/measure_value.h"

namespace krModelDefn {

class length_unit;
class named_unit;

// Neither value nor unit may be null; a packet that lacks one defines nothing.
class measure_with_unit : public entity {
 public:
  ~measure_with_unit() override;

  // The pointer is borrowed from the reference held here; put it into a Reference to use it beyond
  // the life of this object.
  const measure_value* getValue() const { return m_value.get(); }
  const named_unit* getUnit() const { return m_unit.get(); }

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  measure_with_unit(const kr::Reference<measure_value>& value,
                    const kr::Reference<named_unit>& unit);
  explicit measure_with_unit(tpf_read_interface& in);

  // Protected so that the derived getters can cast it; the unit is private and reached through
  // getUnit().
  kr::Reference<measure_value> m_value;

 private:
  kr::Reference<named_unit> m_unit;
};

class length_measure_with_unit : public measure_with_unit {
 public:
  length_measure_with_unit(const kr::Reference<length_measure>& value,
                           const kr::Reference<length_unit>& unit);

  kr::Reference<length_measure> getLengthValue() const;  // null if a file gave another kind

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  explicit length_measure_with_unit(tpf_read_interface& in) : measure_with_unit(in) {}
};

class plane_angle_measure_with_unit : public measure_with_unit {
 public:
  plane_angle_measure_with_unit(const kr::Reference<plane_angle_measure>& value,
                                const kr::Reference<plane_angle_unit>& unit);

  // Null under the same condition as getLengthValue().
  kr::Reference<plane_angle_measure> getPlaneAngleValue() const;

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  explicit plane_angle_measure_with_unit(tpf_read_interface& in) : measure_with_unit(in) {}
};

}  // namespace krModelDefn
