/*
 * Turns the numbers of SI prefixes and units into names and magnitudes and moves them to and from
 * packets. Two tables indexed by the enumerators hold the data, and a lookup first asks isKnown(),
 * because a number cast from a file can lie outside its enumeration. An unknown number is written
 * as -1 and read back as no prefix or as metre.
 */
#include "modelbase/measure/si_unit.h"

#include <iterator>

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

// The rows follow si_prefix: si_milli is 11, and row 11, counted from 0, is milli. A row out of
// place would give wrong magnitudes without any error.
constexpr struct {
  const char* name;
  double magnitude;
  const char *length, *abbreviatedLength;
} kPrefixes[] = {{"exa", 1e18, "exameter", "Em"},     {"peta", 1e15, "petameter", "Pm"},
                 {"tera", 1e12, "terameter", "Tm"},   {"giga", 1e9, "gigameter", "Gm"},
                 {"mega", 1e6, "megameter", "Mm"},    {"kilo", 1e3, "kilometer", "Km"},
                 {"hecto", 100, "hectometer", "Hm"},  {"deca", 10, "decameter", "Dm"},
                 {"(none)", 1, "meter", "m"},         {"deci", 0.1, "decimeter", "dm"},
                 {"centi", 0.01, "centimeter", "cm"}, {"milli", 1e-3, "millimeter", "mm"},
                 {"micro", 1e-6, "micrometer", "um"}, {"nano", 1e-9, "nanometer", "nm"},
                 {"pico", 1e-12, "picometer", "pm"},  {"femto", 1e-15, "femtometer", "fm"},
                 {"atto", 1e-18, "attometer", "am"}};

constexpr const char* kUnitNames[] = {
    "metre",   "gram",           "second", "ampere", "kelvin",    "mole",  "candela",
    "radian",  "steradian",      "hertz",  "newton", "pascal",    "joule", "watt",
    "coulomb", "volt",           "farad",  "ohm",    "siemens",   "weber", "tesla",
    "henry",   "degree_Celsius", "lumen",  "lux",    "becquerel", "gray",  "sievert"};

constexpr const char* kUnknown = "unknown";

// std::ssize is signed, so the comparison does not mix signed and unsigned numbers.
bool isKnown(si_prefix prefix) { return prefix >= 0 && prefix < std::ssize(kPrefixes); }
bool isKnown(si_unit_name name) { return name >= 0 && name < std::ssize(kUnitNames); }

}  // namespace

const char* si_prefix_name(si_prefix prefix) {
  return isKnown(prefix) ? kPrefixes[prefix].name : kUnknown;
}

double si_prefix_magnitude(si_prefix prefix) {
  // Unknown counts as 1, just as si_no_prefix does, so the replacement made on reading leaves the
  // magnitude as it was.
  return isKnown(prefix) ? kPrefixes[prefix].magnitude : 1;
}

const char* si_unit_name_name(si_unit_name name) {
  return isKnown(name) ? kUnitNames[name] : kUnknown;
}

const char* si_unit::getSIName(bool abbreviated) const {
  if (m_name == si_radian) return abbreviated ? "r" : "radian";
  // Only metres look at the prefix, whose row holds the whole name: si_centi gives "centimeter" or
  // "cm".
  if (m_name != si_metre || !isKnown(m_prefix)) return kUnknown;
  return abbreviated ? kPrefixes[m_prefix].abbreviatedLength : kPrefixes[m_prefix].length;
}

void si_unit::dump(dump_file& file, int level) const {
  file.printf("%s  prefix: %s name: %s\n", file.spaces(level + 1), si_prefix_name(m_prefix),
              si_unit_name_name(m_name));
}

void si_unit::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  out.context().writeInt(isKnown(m_prefix) ? m_prefix : -1);
  out.context().writeInt(isKnown(m_name) ? m_name : -1);
}

bool si_unit::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  m_prefix = static_cast<si_prefix>(in.context().readInt());
  m_name = static_cast<si_unit_name>(in.context().readInt());
  // The writer's -1 ends up here, and so does a number beyond the table, such as 42.
  if (!isKnown(m_prefix)) m_prefix = si_no_prefix;
  if (!isKnown(m_name)) m_name = si_metre;
  return true;
}

}  // namespace krModelDefn
