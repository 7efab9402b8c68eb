#pragma once

#include <optional>

#include "modelbase/measure/unit.h"

namespace krModelDefn {

// The units, tolerances and options under which geometry is fitted. What is not set in a table is
// taken from defaultToleranceTable(), lengths converted into the table's unit. Setting a tolerance
// or an option is announced, even if it stays the same. Of the units only another length is, and an
// assignment only if it changes something, so that a listener may set them in answer to any change.
class tolerance_table : public entity {
 public:
  tolerance_table() = default;
  tolerance_table(const tolerance_table& other) : entity(), m_values(other.m_values) {}
  tolerance_table& operator=(const tolerance_table& other) {
    if (m_values != other.m_values) assign(m_values, other.m_values);
    return *this;
  }

  // Null unsets.
  void setLengthUnit(const kr::Reference<length_unit>& unit);
  void setDisplayLengthUnit(const kr::Reference<length_unit>& unit) {
    m_values.displayLengthUnit = unit;
  }
  void setPlaneAngleUnit(const kr::Reference<plane_angle_unit>& unit) {
    m_values.planeAngleUnit = unit;
  }
  void setPlaneAngleUnitToRadians();
  void setPlaneAngleUnitToDegree();
  bool isLengthUnitSet() const { return m_values.lengthUnit.get(); }
  bool isDisplayLengthUnitSet() const { return m_values.displayLengthUnit.get(); }
  bool isPlaneAngleUnitSet() const { return m_values.planeAngleUnit.get(); }
  length_unit* getLengthUnit() const;
  length_unit* getDisplayLengthUnit() const;  // the length unit unless set
  plane_angle_unit* getPlaneAngleUnit() const;
  void setDisplayAngularUnitInDegree(bool on) { m_values.displayAngularUnitInDegree = on; }
  bool isDisplayAngularUnitInDegree() const { return m_values.displayAngularUnitInDegree; }

  // A negative value unsets, but the fit tolerance is raised to 1e-6. G1 is in radians. G1, G2 and
  // the trim gap are only kept, and so is setAllowPeriodicSurfaces.
  void setFitTolerance(double value);
  void setG1Tolerance(double value) { set(kG1, value); }
  void setG2Tolerance(double value) { set(kG2, value); }
  void setTrimFit(double value) { set(kTrimFit, value); }
  void setTrimGap(double value) { set(kTrimGap, value); }
  bool isFitToleranceSet() const { return isSet(kFit); }
  bool isG1ToleranceSet() const { return isSet(kG1); }
  bool isG2ToleranceSet() const { return isSet(kG2); }
  bool isTrimFitSet() const { return isSet(kTrimFit); }
  bool isTrimGapSet() const { return isSet(kTrimGap); }
  double getFitTolerance() const { return get(kFit); }
  double getG1Tolerance() const { return get(kG1); }
  double getG2Tolerance() const { return get(kG2); }
  double getTrimFit() const { return get(kTrimFit); }
  double getTrimGap() const { return get(kTrimGap); }

  void setAllowRationalCurves(bool on) { set(kRationalCurves, on); }
  void setAllowRationalSurfaces(bool on) { set(kRationalSurfaces, on); }
  void setAllowRationalBlends(bool on) { set(kRationalBlends, on); }
  void setAllowPeriodicCurves(bool on) { set(kPeriodicCurves, on); }
  void setAllowPeriodicSurfaces(bool on) { set(kPeriodicSurfaces, on); }
  void setShrinkTrimSurfaces(bool on) { set(kShrinkTrimSurfaces, on); }
  void setArcLengthParam(bool on) { set(kArcLengthParam, on); }
  void setUseTovraFitter(bool on) { set(kUseTovraFitter, on); }
  bool isAllowRationalCurvesSet() const { return isSet(kRationalCurves); }
  bool isAllowRationalSurfacesSet() const { return isSet(kRationalSurfaces); }
  bool isAllowRationalBlendsSet() const { return isSet(kRationalBlends); }
  bool isAllowPeriodicCurvesSet() const { return isSet(kPeriodicCurves); }
  bool isAllowPeriodicSurfacesSet() const { return isSet(kPeriodicSurfaces); }
  bool isShrinkTrimSurfaceSet() const { return isSet(kShrinkTrimSurfaces); }
  bool isArcLengthParamSet() const { return isSet(kArcLengthParam); }
  bool isUseTovraFitterSet() const { return isSet(kUseTovraFitter); }
  bool getAllowRationalCurves() const { return get(kRationalCurves); }
  bool getAllowRationalSurfaces() const { return get(kRationalSurfaces); }
  bool getAllowRationalBlends() const { return get(kRationalBlends); }
  bool getAllowPeriodicCurves() const { return get(kPeriodicCurves); }
  bool getAllowPeriodicSurfaces() const { return get(kPeriodicSurfaces); }
  bool getShrinkTrimSurfaces() const { return get(kShrinkTrimSurfaces); }
  bool getArcLengthParam() const { return get(kArcLengthParam); }
  bool getUseTovraFitter() const { return get(kUseTovraFitter); }  // false unless set

  bool dump(dump_file& file, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  // Both in the order of the packet.
  enum tolerance { kFit, kG1, kG2, kTrimFit, kTrimGap, kNumTolerances };
  enum option {
    kRationalCurves,
    kRationalSurfaces,
    kRationalBlends,
    kPeriodicCurves,
    kPeriodicSurfaces,
    kArcLengthParam,
    kShrinkTrimSurfaces,
    kUseTovraFitter,
    kNumOptions
  };
  struct values {
    kr::Reference<length_unit> lengthUnit, displayLengthUnit;
    kr::Reference<plane_angle_unit> planeAngleUnit;
    bool displayAngularUnitInDegree = true;
    double tolerances[kNumTolerances] = {-1.0, -1.0, -1.0, -1.0, -1.0};
    std::optional<bool> options[kNumOptions];
    bool operator==(const values&) const = default;
  };

  bool isSet(tolerance which) const { return m_values.tolerances[which] >= 0; }
  bool isSet(option which) const { return m_values.options[which].has_value(); }
  double get(tolerance which) const;
  bool get(option which) const;
  void set(tolerance which, double value) { assign(m_values.tolerances[which], value); }
  void set(option which, bool on) { assign(m_values.options[which], std::optional(on)); }
  template <class T>
  void assign(T& member, const T& value) {
    member = value;
    announceChange();
  }
  void announceChange() const;

  values m_values;
};

class tolerance_table_modification : public value_modification {
 public:
  explicit tolerance_table_modification(const tolerance_table* table)
      : value_modification(table, tolerance_changed) {}
};

// Millimetres and radians; fit 0.1, G1 5 degrees, G2 0.1, trim fit 0.01, trim gap 1; rational and
// periodic results allowed, trimmed surfaces shrunk. Any thread may read it.
tolerance_table& defaultToleranceTable();

}  // namespace krModelDefn
