/*
 * Describes an SI unit by the numbers of a prefix and a unit name, which also index the tables
 * behind the lookup functions. An si_unit holds just these two and leaves names and magnitudes to
 * the lookups.
 */
#pragma once

#include "krString/CString.h"

namespace krModelDefn {

class dump_file;
class tpf_read_interface;
class tpf_write_interface;

// Files hold the numbers of both enumerations.
enum si_prefix : int {
  // A new enumerator goes at the end, with a row in the matching table; inserting one would change
  // the meaning of numbers already saved.
  si_exa,
  si_peta,
  si_tera,
  si_giga,
  si_mega,
  si_kilo,
  si_hecto,
  si_deca,
  si_no_prefix,
  si_deci,
  si_centi,
  si_milli,
  si_micro,
  si_nano,
  si_pico,
  si_femto,
  si_atto
};

enum si_unit_name : int {
  si_metre,
  si_gram,
  si_second,
  si_ampere,
  si_kelvin,
  si_mole,
  si_candela,
  si_radian,
  si_steradian,
  si_hertz,
  si_newton,
  si_pascal,
  si_joule,
  si_watt,
  si_coulomb,
  si_volt,
  si_farad,
  si_ohm,
  si_siemens,
  si_weber,
  si_tesla,
  si_henry,
  si_degree_Celsius,
  si_lumen,
  si_lux,
  si_becquerel,
  si_gray,
  si_sievert
};

// "unknown" and 1 for numbers that name nothing.
const char* si_prefix_name(si_prefix prefix);
double si_prefix_magnitude(si_prefix prefix);
const char* si_unit_name_name(si_unit_name name);

class si_unit {
 public:
  si_unit(si_prefix prefix, si_unit_name name) : m_prefix(prefix), m_name(name) {}

  si_prefix getSIPrefix() const { return m_prefix; }
  si_unit_name getSIUnitName() const { return m_name; }
  const char* getSIName(bool abbreviated) const;  // only metres and radians have one
  // The unit name does not enter: si_kilo gives 1000 for metres and grams alike.
  double evalSIMagnitude() const { return si_prefix_magnitude(m_prefix); }

  void dump(dump_file& file, int level) const;
  void writeDataToTPF(tpf_write_interface& out) const;
  bool readDataFromTPF(tpf_read_interface& in);

 private:
  si_prefix m_prefix;
  si_unit_name m_name;
};

}  // namespace krModelDefn
