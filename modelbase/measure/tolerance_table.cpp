/*
 * Supplies the units, tolerances and options for fitting, from the table itself or else from one
 * shared default table. Most setters pass through assign(), which stores first and then sends a
 * modification message. The default table is built on first use and is where each fallback ends,
 * so it must have both units and all tolerances. Dumps and packets deal with a table's own values,
 * so what is unset stays unset after saving and loading.
 */
#include "modelbase/measure/tolerance_table.h"

#include <algorithm>
#include <utility>

#include "krLinear/solve.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

constexpr double kFinestFit = 1e-6;  // the fitters would not come to an end below it

// Runs inside the initialization of sTable, so nothing here may ask for an unset value: that would
// enter defaultToleranceTable() again before it is ready. A tolerance added to the enumeration
// needs a value here, or get() would hand out its -1 as the default.
kr::Reference<tolerance_table> makeDefaultTable() {
  const kr::Reference<tolerance_table> table = new tolerance_table;
  table->setLengthUnit(new length_si_unit(si_milli));
  table->setPlaneAngleUnitToRadians();
  table->setFitTolerance(0.1);
  table->setG1Tolerance(krLinear::toRadians(5));
  table->setG2Tolerance(0.1);
  table->setTrimFit(0.01);
  table->setTrimGap(1.0);
  table->setAllowRationalCurves(true);
  table->setAllowRationalSurfaces(true);
  table->setAllowRationalBlends(true);
  table->setAllowPeriodicCurves(true);
  table->setAllowPeriodicSurfaces(true);
  table->setShrinkTrimSurfaces(true);
  table->setArcLengthParam(false);
  // One call for each entity created above, the second unit being made in
  // setPlaneAngleUnitToRadians(); the number has to follow if more are created here.
  for (int i = 0; i < 3; ++i) decrement_active_entities();  // the table and its two units
  return table;
}

// Both flags are written even for an unset option, so readOption() can read two without a test:
// true false means set to false, false false means unset.
void writeOption(tpf_write_interface& out, std::optional<bool> option) {
  out.context().writeBool(option.has_value());
  out.context().writeBool(option.value_or(false));
}

std::optional<bool> readOption(tpf_read_interface& in) {
  const bool isSet = in.context().readBool();
  const bool value = in.context().readBool();
  return isSet ? std::optional(value) : std::nullopt;
}

}  // namespace

// Counted, so that a caller may put it into a Reference like any other table.
tolerance_table& defaultToleranceTable() {
  static const kr::Reference<tolerance_table> sTable = makeDefaultTable();
  return *sTable;
}

void tolerance_table::setLengthUnit(const kr::Reference<length_unit>& unit) {
  // The new unit is in place before the comparison, and former keeps the old one alive for it.
  // Units of equal magnitude count as the same, so replacing one millimetre object by another is
  // silent, while going to or from null is announced.
  const kr::Reference<length_unit> former = std::exchange(m_values.lengthUnit, unit);
  const bool isSame =
      former && unit ? former->evalMagnitude() == unit->evalMagnitude() : former == unit;
  if (!isSame) announceChange();
}

void tolerance_table::setPlaneAngleUnitToRadians() {
  setPlaneAngleUnit(new plane_angle_si_unit(si_no_prefix));
}

void tolerance_table::setPlaneAngleUnitToDegree() {
  // One DEGREE is about 0.0174533 of the unprefixed radian unit, so 180 of them make 3.14159.
  setPlaneAngleUnit(new plane_angle_conversion_unit(
      new label("DEGREE"),
      new plane_angle_measure_with_unit(new plane_angle_measure(krLinear::toRadians(1)),
                                        new plane_angle_si_unit(si_no_prefix))));
}

length_unit* tolerance_table::getLengthUnit() const {
  // Both branches are lvalues, so this picks a table by reference and copies none. The pointer is
  // borrowed from the table that was picked.
  return (isLengthUnitSet() ? *this : defaultToleranceTable()).m_values.lengthUnit.get();
}

length_unit* tolerance_table::getDisplayLengthUnit() const {
  return isDisplayLengthUnitSet() ? m_values.displayLengthUnit.get() : getLengthUnit();
}

plane_angle_unit* tolerance_table::getPlaneAngleUnit() const {
  return (isPlaneAngleUnitSet() ? *this : defaultToleranceTable()).m_values.planeAngleUnit.get();
}

// With the limit as the first argument, std::max returns it for NaN as well.
void tolerance_table::setFitTolerance(double value) { set(kFit, std::max(kFinestFit, value)); }

// A default length is the same in every unit, however long the table's own is.
double tolerance_table::get(tolerance which) const {
  if (isSet(which)) return m_values.tolerances[which];
  const tolerance_table& defaults = defaultToleranceTable();
  const double value = defaults.m_values.tolerances[which];
  const bool isLength = which == kFit || which == kTrimFit || which == kTrimGap;
  if (!isLength || !isLengthUnitSet()) return value;
  const double converted =
      value * unit_conversion_factor(getLengthUnit(), defaults.getLengthUnit());
  // In a table in metres the default fit of 0.1 mm becomes 1e-4. In kilometres it would be 1e-7,
  // which is raised to 1e-6.
  return which == kFit ? std::max(kFinestFit, converted) : converted;
}

bool tolerance_table::get(option which) const {
  // The value_or(false) serves kUseTovraFitter, which the default table leaves unset.
  return (isSet(which) ? *this : defaultToleranceTable()).m_values.options[which].value_or(false);
}

void tolerance_table::announceChange() const {
  tolerance_table_modification change(this);
  sendMessage(change);
}

bool tolerance_table::dump(dump_file& file, int level, const char* name) const {
  static constexpr const char* kToleranceNames[kNumTolerances] = {"fit", "G1", "G2", "trim fit",
                                                                  "trim gap"};
  static constexpr std::pair<option, const char*> kListedOptions[] = {
      {kRationalCurves, "allow rational curves"},
      {kRationalSurfaces, "allow rational surfaces"},
      {kRationalBlends, "allow rational blends"},
      {kPeriodicCurves, "allow periodic curves"},
      {kPeriodicSurfaces, "allow periodic surfaces"},
      {kShrinkTrimSurfaces, "shrink trim surfaces"},
      {kArcLengthParam, "use arc-length parameterization"}};

  if (!entity::dump(file, level, name)) return false;
  file.dumpPart(m_values.lengthUnit.get(), level + 1, "length unit");
  file.dumpPart(m_values.planeAngleUnit.get(), level + 1, "plane angle unit");
  const char* const indent = file.spaces(level + 1);
  for (const tolerance which : {kFit, kG1, kG2, kTrimFit, kTrimGap}) {
    if (!isSet(which)) continue;
    file.printf("%s  %s tolerance = %f", indent, kToleranceNames[which], get(which));
    if (which == kG1) file.printf(" (%f deg)", krLinear::toDegrees(get(which)));
    file.printf("\n");
  }
  for (const auto& [which, title] : kListedOptions)
    if (isSet(which)) file.printf("%s  %s = %s\n", indent, title, file.dump_bool(get(which)));
  return true;
}

// Each option from kShrinkTrimSurfaces on came later and has a chunk of its own.
void tolerance_table::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.writePart(m_values.lengthUnit.get());
  out.writePart(m_values.planeAngleUnit.get());
  out.writePart(m_values.displayLengthUnit.get());
  out.context().writeBool(m_values.displayAngularUnitInDegree);
  for (const double value : m_values.tolerances) out.context().writeDouble(value);
  for (int i = 0; i < kNumOptions; ++i) {
    // Options 0 to 5 follow the tolerances directly; 6 and 7 start a chunk each. A new option goes
    // just before kNumOptions, so that the earlier ones keep their places.
    if (i >= kShrinkTrimSurfaces) out.context().startChunk();
    writeOption(out, m_values.options[i]);
  }
}

bool tolerance_table::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_values.lengthUnit = in.readReference<length_unit>();
  m_values.planeAngleUnit = in.readReference<plane_angle_unit>();
  m_values.displayLengthUnit = in.readReference<length_unit>();
  m_values.displayAngularUnitInDegree = in.context().readBool();
  for (double& value : m_values.tolerances) value = in.context().readDouble();
  // Where enterChunk() finds no chunk for a late option, the option keeps its state, which is
  // unset in the new table that readTPF() makes.
  for (int i = 0; i < kNumOptions; ++i)
    if (i < kShrinkTrimSurfaces || enterChunk(in)) m_values.options[i] = readOption(in);
  return true;
}

void tolerance_table::readTPF(tpf_read_interface& in) { in.readAndDefine(new tolerance_table); }

}  // namespace krModelDefn
