/*
 * Gathers the unit tables into one ordered list of named groups and lists the characters that can
 * be read as marks in place of units. It stands at the end of the include chain, because kGroups
 * refers to the unit tables by name and they must be declared first. A reader goes from a group to
 * its units through a span, while kMarks stands apart and maps single characters to Mark values.
 */
#pragma once

#include <span>
#include <string_view>

#include "units/tables/Light.h"

namespace Mensura::Detail::Tables {

// Ties a unit table to its titles. The group says more than the dimension does: Energy and Torque
// both hold newton times meter, and Linear Moment reduces to the dimension of Force, so a group
// can't be worked out from a scale alone.
struct Group {
  // Points to a string literal that ends in a null character and lives as long as the program, so
  // nothing has to be freed.
  const char16_t* english;
  const char16_t* chinese;
  // A view that owns nothing. Its length is taken from the array, so a row added to a table shows
  // up here without a change to kGroups. Constexpr arrays at namespace scope have internal
  // linkage, so the addresses can differ between source files; compare groups by place, not by
  // pointer.
  std::span<const Unit> units;
};

// The place makes the id: add at the end only.
constexpr Group kGroups[] = {
    {u"Dimensionless", u"无量纲", kDimensionless},
    {u"Length", u"长度", kLength},
    {u"Area", u"面积", kArea},
    {u"Volume", u"体积", kVolume},
    {u"Mass", u"质量", kMass},
    {u"Linear Weight", u"线性重量", kLinearWeight},
    {u"Amount of Substance", u"物质的量", kAmountOfSubstance},
    {u"Angle", u"角度", kAngle},
    {u"Solid Angle", u"立体角", kSolidAngle},
    {u"Area Density", u"面密度", kAreaDensity},
    {u"Concentration", u"浓度", kConcentration},
    {u"Parts‐per", u"单位个数", kPartsPer},
    {u"Electric Current", u"电流", kElectricCurrent},
    {u"Electric Charge", u"电荷", kElectricCharge},
    {u"Capacitance", u"电容", kCapacitance},
    {u"Bit Rate", u"比特率", kBitRate},
    {u"Density", u"密度", kDensity},
    {u"Unit Weight", u"单位重量", kUnitWeight},
    {u"Energy", u"能量", kEnergy},
    {u"Volumetric Flow Rate", u"体积流量", kVolumetricFlowRate},
    {u"Mass Flow Rate", u"质量流量", kMassFlowRate},
    {u"Flow Rate per Stroke", u"流量每下", kFlowRatePerStroke},
    {u"Force", u"力", kForce},
    {u"Linear Force", u"线性力", kLinearForce},
    {u"Frequency", u"频率", kFrequency},
    {u"Inductance", u"电感", kInductance},
    {u"Magnetic Flux Density", u"磁感应强度", kMagneticFluxDensity},
    {u"Magnetic Flux", u"磁通量", kMagneticFlux},
    {u"Power", u"功率", kPower},
    {u"Power per Unit of Volume", u"功率每单位体积", kPowerPerUnitOfVolume},
    {u"Power per Unit of Mass", u"功率每单位质量", kPowerPerUnitOfMass},
    {u"Power per Unit of Area", u"功率每单位面积", kPowerPerUnitOfArea},
    {u"Pressure", u"压强", kPressure},
    {u"Force Scale", u"Force Scale", kForceScale},
    {u"Linear Force Scale", u"Linear Force Scale", kLinearForceScale},
    {u"Area Force Scale", u"Area Force Scale", kAreaForceScale},
    {u"Linear Moment", u"Linear Moment", kLinearMoment},
    {u"Electrical Resistance", u"电阻", kElectricalResistance},
    {u"Electric Conductance", u"电导", kElectricConductance},
    {u"Velocity", u"速度", kVelocity},
    {u"Computer Storage", u"计算机存储", kComputerStorage},
    {u"Temperature", u"温度", kTemperature},
    {u"Temperature Rate", u"温度变化率", kTemperatureRate},
    {u"Time", u"时间", kTime},
    {u"Torque", u"扭矩", kTorque},
    {u"Dynamic Viscosity", u"动态粘度", kDynamicViscosity},
    {u"Kinematic Viscosity", u"运动粘度", kKinematicViscosity},
    {u"Acceleration", u"加速度", kAcceleration},
    {u"Voltage", u"电压", kVoltage},
    {u"Electric Potential", u"电位", kElectricPotential},
    {u"Luminous Intensity", u"发光强度", kLuminousIntensity},
    {u"Illuminance", u"照度", kIlluminance},
    {u"Luminous Energy", u"光能", kLuminousEnergy},
    {u"Luminous Flux", u"光通量", kLuminousFlux},
    {u"Luminance", u"亮度", kLuminance},
    {u"Luminous Emittance", u"发光度", kLuminousEmittance},
    {u"Luminous Efficacy", u"发光效率", kLuminousEfficacy},
    {u"Friction", u"摩擦力", kFriction},
    {u"Rotational Point Spring Coefficient", u"旋转点弹性系数", kRotationalPointSpringCoefficient},
    {u"Rotational Line Spring Coefficient", u"旋转线弹性系数", kRotationalLineSpringCoefficient},
    {u"Heat Transfer Coefficient", u"传热系数", kHeatTransferCoefficient},
    {u"Airflow Density", u"气流密度", kAirflowDensity},
    {u"Airflow Divided by Volume", u"气流每体积", kAirflowDividedByVolume},
    {u"Airflow Divided by Power", u"气流每能量", kAirflowDividedByPower},
    {u"Area Divided by Power", u"面积每能量", kAreaDividedByPower},
    {u"Moment Scale", u"Moment Scale", kMomentScale},
    {u"Coefficient of Thermal Expansion", u"热膨胀系数", kCoefficientOfThermalExpansion},
    {u"Magnetic Field Intensity", u"磁场强度", kMagneticFieldIntensity},
};

// Read in place of any unit that is spelled alike; the unit comes back where the dimensions of the
// quantity call for it.
constexpr struct {
  // What any one of the characters in spellings is read as. Letters count only in the case given:
  // N, E, S and W are capitals, d is small.
  Mark mark;
  // Each UTF-16 code unit is a spelling of its own, not part of a word: the entry for Open accepts
  // either the ASCII or the full-width bracket. A character that needs a surrogate pair would be
  // split into two, so it can't be added here.
  std::u16string_view spellings;  // one character each
} kMarks[] = {
    {Mark::Space, u" "},  {Mark::Multiply, u"·"},   {Mark::Divide, u"/"},
    {Mark::Square, u"²"}, {Mark::Cube, u"³"},       {Mark::Power, u"^"},
    {Mark::Open, u"(（"}, {Mark::Close, u")）"},    {Mark::Dash, u"‐‒–—―-⁃"},
    {Mark::Degree, u"°"}, {Mark::Prime, u"′'ʹ’ʼ‘"}, {Mark::DoublePrime, u"″\"ʺ”“"},
    {Mark::North, u"N"},  {Mark::East, u"E"},       {Mark::South, u"S"},
    {Mark::West, u"W"},   {Mark::LetterD, u"d"},
};

}  // namespace Mensura::Detail::Tables
