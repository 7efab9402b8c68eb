/*
 * Evaluates, names, creates and stores units of length and angle. A magnitude comes from
 * recursion: a conversion unit multiplies the value of its factor by the magnitude of the factor's
 * own unit, down to a metre or radian with a prefix. Storage goes from base to derived class, and
 * reading must follow writing step by step. A conversion unit is made empty, filled from the
 * packet and refused if a part is missing or its chain is too long, because evaluation tests
 * neither.
 */
#include "modelbase/measure/unit.h"

#include <cmath>

#include "krLinear/tolerances.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

using krString::CString;

constexpr double kInch = 0.0254;

// Compared in this order with an absolute tolerance, so two entries must lie further apart than
// that. The multiples give metres: 63360 * 0.0254 is 1609.344.
constexpr struct {
  double metres;
  const char *name, *abbreviation;
} kCommonLengths[] = {{1, "meter", "m"},           {0.01, "centimeter", "cm"},
                      {0.001, "millimeter", "mm"}, {1000, "kilometer", "km"},
                      {kInch, "inch", "in"},       {12 * kInch, "foot", "ft"},
                      {36 * kInch, "yard", "yd"},  {63360 * kInch, "mile", "mi"}};

// The factor counts prefixed metres, not metres: 2.54 with si_centi is 0.0254 m for an inch.
// Spellings must be in lower case and without a final "s", since create_length_unit brings the
// wanted name into that form before it compares.
constexpr struct {
  const char* spellings[3];
  si_prefix prefix;
  const char* conversionName = nullptr;  // null for the prefixed metre itself
  double factor = 1;
} kKnownUnits[] = {{{"meter", "m"}, si_no_prefix},
                   {{"centimeter", "cm"}, si_centi},
                   {{"millimeter", "mm"}, si_milli},
                   {{"kilometer", "km"}, si_kilo},
                   {{"nanometer", "nm"}, si_nano},
                   {{"micrometer", "micron"}, si_micro},
                   {{"inch", "in"}, si_centi, "INCH", 2.54},
                   {{"foot", "ft", "feet"}, si_centi, "FOOT", 30.48},
                   {{"yard", "yd"}, si_no_prefix, "YARD", 0.9144},
                   {{"rod", "rd"}, si_no_prefix, "ROD", 5.0292},
                   {{"mile", "mi"}, si_kilo, "MILE", 1.609344},
                   {{"british"}, si_kilo, "BRITISH", 1.2},
                   {{"nmile"}, si_kilo, "NMILE", 1.852}};

const measure_with_unit* factorOf(const named_unit* unit) {
  if (auto* length = dynamic_cast<const length_conversion_unit*>(unit))
    return length->getConversionFactor();
  auto* angle = dynamic_cast<const plane_angle_conversion_unit*>(unit);
  return angle ? angle->getConversionFactor() : nullptr;
}

// A unit is defined only after it was read, so a file can't close a ring. But it could make a chain
// that ends the stack, where real ones have two or three links.
bool endsSoon(const measure_with_unit* factor) {
  constexpr int kLongestChain = 100;
  // Each step passes one factor. INCH ends after the first, as its centimetre has no factor; a
  // chain of 100 factors still passes and one of 101 does not.
  for (int i = 0; factor && i < kLongestChain; ++i) factor = factorOf(factor->getUnit());
  return !factor;
}

}  // namespace

// This level has no data, but its empty sub-packet holds a place that the reader steps over at the
// same point. Both sides must keep it.
void named_unit::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  emptySubPacket(out);
}

bool named_unit::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void length_unit::writeDataToTPF(tpf_write_interface& out) const {
  named_unit::writeDataToTPF(out);
  emptySubPacket(out);
}

bool length_unit::readDataFromTPF(tpf_read_interface& in) {
  if (!named_unit::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

void plane_angle_unit::writeDataToTPF(tpf_write_interface& out) const {
  named_unit::writeDataToTPF(out);
  emptySubPacket(out);
}

bool plane_angle_unit::readDataFromTPF(tpf_read_interface& in) {
  if (!named_unit::readDataFromTPF(in)) return false;
  emptySubPacket(in);
  return true;
}

// For INCH this is 2.54 * 0.01. If the factor's unit is a conversion unit too, the call comes back
// here, once for each link.
double conversion_based_unit::evalConversionMagnitude() const {
  return m_factor->getValue()->eval() * m_factor->getUnit()->evalMagnitude();
}

void conversion_based_unit::dump(dump_file& file, int level) const {
  file.dumpPart(m_name.get(), level + 1, "name");
  file.dumpPart(m_factor.get(), level + 1, "conversion_factor");
}

void conversion_based_unit::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  out.writePart(m_name.get());
  out.writePart(m_factor.get());
}

bool conversion_based_unit::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  m_name = in.readReference<label>();
  m_factor = in.readReference<measure_with_unit>();
  // A null factor has to be tested apart, as endsSoon takes it for a chain that has ended.
  return m_name && m_factor && endsSoon(m_factor.get());
}

template <class Kind, class Definition>
bool defined_unit<Kind, Definition>::dump(dump_file& file, int level, const char* name) const {
  if (!Kind::dump(file, level + 1, name)) return false;
  m_unit.dump(file, level + 1);
  return true;
}

template <class Kind, class Definition>
void defined_unit<Kind, Definition>::writeDataToTPF(tpf_write_interface& out) const {
  Kind::writeDataToTPF(out);
  const sub_packet group(out);
  m_unit.writeDataToTPF(out);
}

template <class Kind, class Definition>
bool defined_unit<Kind, Definition>::readDataFromTPF(tpf_read_interface& in) {
  if (!Kind::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  return m_unit.readDataFromTPF(in);
}

// The bodies of the template are in this source, so a pair of kind and definition that other
// sources use must be instantiated here, or it won't link.
template class defined_unit<length_unit, si_unit>;
template class defined_unit<plane_angle_unit, si_unit>;
template class defined_unit<length_unit, conversion_based_unit>;
template class defined_unit<plane_angle_unit, conversion_based_unit>;

void length_si_unit::readTPF(tpf_read_interface& in) {
  in.readAndDefine(new length_si_unit(si_no_prefix));
}

void plane_angle_si_unit::readTPF(tpf_read_interface& in) {
  in.readAndDefine(new plane_angle_si_unit(si_no_prefix));
}

// Null parts break the rule of conversion_based_unit, so the new unit may be used only after
// readDataFromTPF has filled them and returned true.
void length_conversion_unit::readTPF(tpf_read_interface& in) {
  in.readAndDefineIfWhole(new length_conversion_unit(nullptr, nullptr));
}

void plane_angle_conversion_unit::readTPF(tpf_read_interface& in) {
  in.readAndDefineIfWhole(new plane_angle_conversion_unit(nullptr, nullptr));
}

double unit_conversion_factor(const named_unit* a, const named_unit* b) {
  return b->evalMagnitude() / a->evalMagnitude();
}

CString name_of_length_unit(double magnitude, bool abbreviated) {
  for (const auto& common : kCommonLengths)
    if (std::abs(magnitude - common.metres) < krLinear::epsilonTol)
      return abbreviated ? common.abbreviation : common.name;
  return {};
}

CString name_of_length_unit(const length_unit* unit, bool abbreviated) {
  return unit ? name_of_length_unit(unit->evalMagnitude(), abbreviated) : CString();
}

kr::Reference<length_unit> create_length_unit(const CString& name) {
  CString wanted = name;
  wanted.toLowerCase();
  // An empty name doesn't end with "s", so length() - 1 can't wrap. "s" itself becomes empty and
  // equals no spelling.
  if (krString::View<char>(wanted).ends_with('s')) wanted.erase(wanted.length() - 1);
  for (const auto& known : kKnownUnits)
    for (const char* spelling : known.spellings) {
      // Entries with fewer than three spellings leave null pointers in the array, which must not
      // reach the comparison.
      if (!spelling || wanted != spelling) continue;
      const kr::Reference<length_unit> metric = new length_si_unit(known.prefix);
      if (!known.conversionName) return metric;
      return new length_conversion_unit(
          new label(known.conversionName),
          new length_measure_with_unit(new length_measure(known.factor), metric));
    }
  return nullptr;
}

}  // namespace krModelDefn
