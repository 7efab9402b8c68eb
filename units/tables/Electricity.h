/*
 * Defines electric and magnetic units as tables whose rows hold a size, English names, Chinese
 * names and, for many, symbols. The sizes are computed at compile time from the ampere and the
 * mechanical units that Force.h brings in, and their types carry the dimensions along. The
 * constants build on one another, volt on ampere, farad and weber on volt, henry on weber, so
 * their order matters.
 */
#pragma once

#include "units/tables/Force.h"

namespace Mensura::Detail::Tables {

constexpr auto ampere = Current{1};

// The place of a row is the unit's number in its id, so a row inserted in the middle shifts the
// ids after it. Symbols may differ by case alone: MA is mega, mA is milli. Among names parted by a
// bar, the first is the one displayed.
constexpr Unit kElectricCurrent[] = {
    {ampere, u"ampere", u"安|安培", {u"A"}},
    {yotta * ampere, u"yottaampere", u"尧安|尧安培", {u"YA"}},
    {zetta * ampere, u"zettaampere", u"泽安|泽安培", {u"ZA"}},
    {exa * ampere, u"exaampere", u"艾安|艾安培", {u"EA"}},
    {peta * ampere, u"petaampere", u"拍安|拍安培", {u"PA"}},
    {tera * ampere, u"teraampere", u"太安|太安培", {u"TA"}},
    {giga * ampere, u"gigaampere", u"吉安|吉安培", {u"GA"}},
    {mega * ampere, u"megaampere", u"兆安|兆安培", {u"MA"}},
    {kilo * ampere, u"kiloampere", u"千安|千安培", {u"kA", u"㎄"}},
    {hecto * ampere, u"hectoampere", u"百安|百安培", {u"hA"}},
    {deca * ampere, u"decaampere|dekaampere", u"十安|十安培", {u"daA"}},
    {deci * ampere, u"deciampere", u"分安|分安培", {u"dA"}},
    {centi * ampere, u"centiampere", u"厘安|厘安培", {u"cA"}},
    {milli * ampere, u"milliampere", u"毫安|毫安培", {u"mA", u"㎃"}},
    {micro * ampere, u"microampere", u"微安|微安培", {u"µA", u"uA", u"㎂"}},
    {nano * ampere, u"nanoampere", u"纳安|纳安培", {u"nA", u"㎁"}},
    {pico * ampere, u"picoampere", u"皮安|皮安培", {u"pA", u"㎀"}},
    {femto * ampere, u"femtoampere", u"飞安|飞安培", {u"fA"}},
    {atto * ampere, u"attoampere", u"阿安|阿安培", {u"aA"}},
    {zepto * ampere, u"zeptoampere", u"仄安|仄安培", {u"zA"}},
    {yocto * ampere, u"yoctoampere", u"幺安|幺安培", {u"yA"}},
};

constexpr auto coulomb = ampere * second;

// An ampere hour is 3600 coulombs, a milliampere hour 3.6.
constexpr Unit kElectricCharge[] = {
    {coulomb, u"coulomb", u"库仑", {u"C"}},
    {ampere * hour, u"ampere hour", u"安培小时", {u"A hr|A h|A·h|Ah"}},
    {0.001 * (ampere * hour), u"milliampere hour", u"毫安小时", {u"mA hr|mA h|mA·h|mAh"}},
    {96485.3383 * coulomb, u"faraday", u"法拉第", {u"Far"}},
};

// A watt per ampere, written in base units; the type gets the exponents 2, 1, -3 and -1 for meter,
// kilogram, second and ampere.
constexpr auto volt = kilogram * meter * meter / (ampere * second * second * second);
constexpr auto kilovolt = 1000 * volt;
constexpr auto millivolt = 0.001 * volt;

constexpr Unit kVoltage[] = {
    {volt, u"volt", u"伏特|伏", {u"V"}},
    {kilovolt, u"kilovolt", u"千伏|千伏特", {u"kV", u"㎸"}},
    {1e-6 * volt, u"microvolt", u"微伏|微伏特", {u"µV", u"uV", u"㎶"}},
    {millivolt, u"millivolt", u"毫伏|毫伏特", {u"mV", u"㎷"}},
};

// Shares its dimensions with kVoltage, so values convert between the two tables. The volt has its
// longer names here and no symbol, because "volt" and "V" already stand in kVoltage.
constexpr Unit kElectricPotential[] = {
    {volt, u"volt (electrical potential)|volt (potential)",
     u"伏特（电位）|伏（电位）|伏特（电势）|伏（电势）"},
    {1e-8 * volt, u"abvolt", u"电磁伏特|绝对伏特|电磁制伏特", {u"abV"}},
    {299.792458 * volt, u"statvolt", u"静电伏特", {u"statV"}},
};

constexpr auto farad = coulomb / volt;

// The last row equals the nanofarad, 1000 · 1e-12 = 1e-9, and exists for its own name and symbol.
constexpr Unit kCapacitance[] = {
    {farad, u"farad", u"法拉", {u"F"}},
    {yotta * farad, u"yottafarad", u"尧法拉", {u"YF"}},
    {zetta * farad, u"zettafarad", u"泽法拉", {u"ZF"}},
    {exa * farad, u"exafarad", u"艾法拉", {u"EF"}},
    {peta * farad, u"petafarad", u"拍法拉", {u"PF"}},
    {tera * farad, u"terafarad", u"太法拉", {u"TF"}},
    {giga * farad, u"gigafarad", u"吉法拉", {u"GF"}},
    {mega * farad, u"megafarad", u"兆法拉", {u"MF"}},
    {kilo * farad, u"kilofarad", u"千法拉", {u"kF"}},
    {hecto * farad, u"hectofarad", u"百法拉", {u"hF"}},
    {deca * farad, u"decafarad|dekafarad", u"十法拉", {u"daF"}},
    {deci * farad, u"decifarad", u"分法拉", {u"dF"}},
    {centi * farad, u"centifarad", u"厘法拉", {u"cF"}},
    {milli * farad, u"millifarad", u"毫法拉", {u"mF"}},
    {micro * farad, u"microfarad", u"微法拉", {u"µF", u"uF", u"㎌"}},
    {nano * farad, u"nanofarad", u"纳法拉", {u"nF", u"㎋"}},
    {pico * farad, u"picofarad", u"皮法拉", {u"pF", u"㎊"}},
    {femto * farad, u"femtofarad", u"飞法拉", {u"fF"}},
    {atto * farad, u"attofarad", u"阿法拉", {u"aF"}},
    {zepto * farad, u"zeptofarad", u"仄法拉", {u"zF"}},
    {yocto * farad, u"yoctofarad", u"幺法拉", {u"yF"}},
    {1e-9 * farad, u"kilopicofarad", u"千皮法拉", {u"kpF"}},
};

constexpr auto weber = volt * second;
constexpr auto maxwell = 1e-8 * weber;

constexpr Unit kMagneticFlux[] = {
    {weber, u"weber", u"韦伯", {u"Wb", u"㏝"}},
    {maxwell, u"maxwell", u"麦克斯韦伯"},
};

// Volt seconds per ampere, so the exponents become 2, 1, -2 and -2.
constexpr auto henry = weber / ampere;

constexpr Unit kInductance[] = {
    {henry, u"henry", u"亨利", {u"H"}},
    {1e-9 * henry, u"nanohenry", u"纳亨利", {u"nH"}},
    {1e-6 * henry, u"microhenry", u"微亨利", {u"µH", u"uH"}},
    {0.001 * henry, u"millihenry", u"毫亨利", {u"mH"}},
};

// A gauss is 1e-8 weber on 1e-4 square meters, which makes 1e-4 tesla; a gamma is one nanotesla.
constexpr Unit kMagneticFluxDensity[] = {
    {maxwell / squareCentimeter, u"gauss", u"高斯", {u"G"}},
    {0.001 * (maxwell / squareCentimeter), u"milligauss", u"毫高斯", {u"mG"}},
    {weber / squareMeter, u"tesla", u"特斯拉", {u"T"}},
    {1e-9 * (weber / squareMeter), u"gamma", u"伽马"},
};

constexpr auto ohm = volt / ampere;

constexpr Unit kElectricalResistance[] = {
    {ohm, u"ohm", u"欧姆", {u"Ω"}},
    {1000 * ohm, u"kilohm|kiloohm", u"千欧", {u"kΩ", u"㏀"}},
    {1e9 * ohm, u"gigaohm|Gigohm", u"吉欧", {u"GΩ"}},
    {1e6 * ohm, u"megohm", u"兆欧", {u"MΩ", u"㏁"}},
    {1e-6 * ohm, u"microohm", u"微欧", {u"µΩ", u"uΩ"}},
    {0.001 * ohm, u"milliohm", u"毫欧", {u"mΩ"}},
};

// Both rows have the same size and differ in name only. Siemens must stay first, because the
// reader of quantities turns the letter S into unit 1 of this group.
constexpr Unit kElectricConductance[] = {
    {ampere / volt, u"siemens", u"西门子", {u"S"}},
    {ampere / volt, u"mho", u"姆欧"},
};

// An oersted is 1000 / (4π) amperes per meter, rounded here to nine digits. The tests expect the
// ampere per meter as unit 2 of its group.
constexpr Unit kMagneticFieldIntensity[] = {
    {79.5774715 * ampere / meter, u"oersted", u"奥斯特|奥斯忒"},
    {ampere / meter, u"Ampere per meter", u"安培每米|安每米|安/米|安培/米", {u"A/m|A·m⁻¹"}},
};

}  // namespace Mensura::Detail::Tables
