#pragma once

#include "modelbase/entity/shared_string.h"
#include "modelbase/measure/measure_with_unit.h"
#include "modelbase/measure/si_unit.h"

// Units of length and angle: the metre or the radian with a prefix, or a named multiple of another
// unit. They never change and may be shared.
namespace krModelDefn {

class named_unit : public entity {
 public:
  virtual kr::Reference<label> getUnitName(bool abbreviated) const = 0;
  virtual double evalMagnitude() const = 0;  // in metres or radians

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  named_unit() = default;
};

class length_unit : public named_unit {
 public:
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  length_unit() = default;
};

class plane_angle_unit : public named_unit {
 public:
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  plane_angle_unit() = default;
};

// "INCH" is 2.54 centimetres. Neither part may be null.
class conversion_based_unit {
 public:
  conversion_based_unit(const kr::Reference<label>& name,
                        const kr::Reference<measure_with_unit>& factor)
      : m_name(name), m_factor(factor) {}

  label* getConversionName() const { return m_name.get(); }
  const measure_with_unit* getConversionFactor() const { return m_factor.get(); }
  double evalConversionMagnitude() const;

  void dump(dump_file& file, int level) const;
  void writeDataToTPF(tpf_write_interface& out) const;
  bool readDataFromTPF(tpf_read_interface& in);  // false if a part is missing

 private:
  kr::Reference<label> m_name;
  kr::Reference<measure_with_unit> m_factor;
};

// A unit of either kind, defined in either way.
template <class Kind, class Definition>
class defined_unit : public Kind {
 public:
  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  explicit defined_unit(const Definition& unit) : m_unit(unit) {}

  Definition m_unit;
};

template <class Kind>
class prefixed_unit : public defined_unit<Kind, si_unit> {
 public:
  si_prefix getSIPrefix() const { return this->m_unit.getSIPrefix(); }
  si_unit_name getSIUnitName() const { return this->m_unit.getSIUnitName(); }
  kr::Reference<label> getUnitName(bool abbreviated) const override {
    return new label(this->m_unit.getSIName(abbreviated));
  }
  double evalMagnitude() const override { return this->m_unit.evalSIMagnitude(); }

 protected:
  prefixed_unit(si_prefix prefix, si_unit_name name)
      : defined_unit<Kind, si_unit>({prefix, name}) {}
};

template <class Kind>
class converted_unit : public defined_unit<Kind, conversion_based_unit> {
 public:
  const measure_with_unit* getConversionFactor() const {
    return this->m_unit.getConversionFactor();
  }
  kr::Reference<label> getUnitName(bool) const override { return this->m_unit.getConversionName(); }
  double evalMagnitude() const override { return this->m_unit.evalConversionMagnitude(); }

 protected:
  converted_unit(const kr::Reference<label>& name, const kr::Reference<measure_with_unit>& factor)
      : defined_unit<Kind, conversion_based_unit>({name, factor}) {}
};

class length_si_unit : public prefixed_unit<length_unit> {
 public:
  explicit length_si_unit(si_prefix prefix) : prefixed_unit(prefix, si_metre) {}
  static void readTPF(tpf_read_interface& in);
};

class plane_angle_si_unit : public prefixed_unit<plane_angle_unit> {
 public:
  explicit plane_angle_si_unit(si_prefix prefix) : prefixed_unit(prefix, si_radian) {}
  static void readTPF(tpf_read_interface& in);
};

class length_conversion_unit : public converted_unit<length_unit> {
 public:
  length_conversion_unit(const kr::Reference<label>& name,
                         const kr::Reference<measure_with_unit>& factor)
      : converted_unit(name, factor) {}
  static void readTPF(tpf_read_interface& in);
};

class plane_angle_conversion_unit : public converted_unit<plane_angle_unit> {
 public:
  plane_angle_conversion_unit(const kr::Reference<label>& name,
                              const kr::Reference<measure_with_unit>& factor)
      : converted_unit(name, factor) {}
  static void readTPF(tpf_read_interface& in);
};

// How many of `a` make one `b`.
double unit_conversion_factor(const named_unit* a, const named_unit* b);

// "inch" or "in" for 0.0254 metres; empty for an uncommon length and for null.
krString::CString name_of_length_unit(double magnitude, bool abbreviated);
krString::CString name_of_length_unit(const length_unit* unit, bool abbreviated);

// From an American name or its abbreviation in any case, less one "s" at its end: "meter", "mm",
// "inch" or "feet", but neither "metre" nor "inches". Null if it is unknown, and a tolerance_table
// that is given null is in millimetres.
kr::Reference<length_unit> create_length_unit(const krString::CString& name);

}  // namespace krModelDefn
