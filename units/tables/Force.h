/*
 * Builds force from mass, length and time, then combines it with lengths, areas, volumes, angles
 * and time into tables for pressure, unit weight, moments, torque, load scales, friction loss,
 * spring stiffness and viscosity. Each group of constants stands just before the tables that first
 * need it, and later tables reach back to it, so the order of declarations matters. Rows hold a
 * dimensioned scale, names in English and Chinese, and optional symbols. Several tables end up
 * with the same dimension after cancelling, so what sets them apart is the table and the names,
 * not the scale.
 */
#pragma once

#include "units/tables/Motion.h"

namespace Mensura::Detail::Tables {

// The root of the scales below: pascal, the prefixed newtons and the moments are multiples or
// quotients of it. Its factor is exactly one in kilogram, meter and second.
constexpr auto newton = kilogram * meter / square(second);
// Multiplying a mass by 9.80665 m/s² turns it into its weight under standard gravity. With a pound
// of 0.45359237 kg this gives about 4.44822 N.
constexpr auto poundForce = 9.80665 * pound * meter / square(second);
// Has the same value as kip, about 4448.22 N. The two names serve rows with different spellings,
// so a change to one has to be made to the other as well.
constexpr auto kilopound = 1000 * poundForce;
// The weight of one kilogram, 9.80665 N. The units named kilopond and grave-force share it as
// further spellings in kForce.
constexpr auto kilogramForce = 9.80665 * kilogram * meter / square(second);
constexpr auto kip = 1000 * poundForce;
// Based on the short ton, so at 2000 pounds it equals 2 kip, about 8896.44 N. A metric ton of
// force would be 1000 kilogramForce, about 9806.65 N.
constexpr auto tonForce = 9.80665 * shortTon * meter / square(second);
// A sixteenth of poundForce, about 0.27801 N. The inch ounce row in kTorque is built on it.
constexpr auto ounceForce = 9.80665 * ounce * meter / square(second);

// Case carries meaning in the prefixed symbols: MN is 1e6 N and mN is 0.001 N, a ratio of 1e9, and
// the same goes for PN and pN, ZN and zN, YN and yN. Some rows share one scale, such as kilopound
// and kip, or "pound force" and "lbforce", so a scale doesn't identify a single row.
constexpr Unit kForce[] = {
    {newton, u"newton", u"牛顿|牛", {u"N"}},
    {yotta * newton, u"yottanewton", u"尧牛顿|尧牛", {u"YN"}},
    {zetta * newton, u"zettanewton", u"泽牛顿|泽牛", {u"ZN"}},
    {exa * newton, u"exanewton", u"艾牛顿|艾牛", {u"EN"}},
    {peta * newton, u"petanewton", u"拍牛顿|拍牛", {u"PN"}},
    {tera * newton, u"teranewton", u"太牛顿|太牛", {u"TN"}},
    {giga * newton, u"giganewton", u"吉牛顿|吉牛", {u"GN"}},
    {mega * newton, u"meganewton", u"兆牛顿|兆牛", {u"MN"}},
    {kilo * newton, u"kilonewton", u"千牛顿|千牛", {u"kN"}},
    {hecto * newton, u"hectonewton", u"百牛顿|百牛", {u"hN"}},
    {deca * newton, u"decanewton|dekanewton", u"十牛顿|十牛", {u"daN"}},
    {deci * newton, u"decinewton", u"分牛顿|分牛", {u"dN"}},
    {centi * newton, u"centinewton", u"厘牛顿|厘牛", {u"cN"}},
    {milli * newton, u"millinewton", u"毫牛顿|毫牛", {u"mN"}},
    {micro * newton, u"micronewton", u"微牛顿|微牛", {u"µN", u"uN"}},
    {nano * newton, u"nanonewton", u"纳牛顿|纳牛", {u"nN"}},
    {pico * newton, u"piconewton", u"皮牛顿|皮牛", {u"pN"}},
    {femto * newton, u"femtonewton", u"飞牛顿|飞牛", {u"fN"}},
    {atto * newton, u"attonewton", u"阿牛顿|阿牛", {u"aN"}},
    {zepto * newton, u"zeptonewton", u"仄牛顿|仄牛", {u"zN"}},
    {yocto * newton, u"yoctonewton", u"幺牛顿|幺牛", {u"yN"}},
    {kilopound, u"kilopound", u"千磅"},
    {kilogramForce,
     u"kilogram‐force|kilogram force|kilogram-force|kilopond|grave-force|grave force",
     u"千克力",
     {u"kgf", u"kp", u"Gf"}},
    {poundForce, u"pound force", u"磅力", {u"lbf"}},
    {kip, u"kip|kip‐force|kip-force|kip force", u"千磅", {u"kip", u"kipf", u"klbf", u"klb"}},
    {tonForce, u"ton force", u"吨力", {u"tnf"}},
    {1e-5 * newton, u"dyne", u"达因", {u"dyn"}},
    {poundForce, u"lbforce", u"磅力"},
    {ounceForce, u"ounce force", u"盎司力", {u"ozf"}},
};

// Force over length reduces to kilogram per square second. Dividing by a shorter length gives a
// larger scale: 1 kip/ft is about 14593.9 N/m, and 1 kip/in is 12 times that, about 175127 N/m.
constexpr Unit kLinearForce[] = {
    {newton / meter, u"newton per meter|newton per metre", u"牛顿每米", {u"N/m|N·m⁻¹"}},
    {kilopound / foot, u"kilopound per foot", u"千磅每英尺"},
    {kilogramForce / meter,
     u"kilogram force per meter|kilogram force per metre",
     u"千克力每米",
     {u"kgf/m|kgf·m⁻¹", u"kp/m|kp·m⁻¹", u"Gf/m|Gf·m⁻¹"}},
    {tonForce / meter, u"ton force per meter|ton force per metre", u"吨力每米", {u"tnf/m|tnf·m⁻¹"}},
    {poundForce / foot,
     u"pound‐force per foot|pound-force per foot|pound force per foot",
     u"磅力每英尺",
     {u"lbf/ft|lbf·ft⁻¹"}},
    {10 * newton / meter,
     u"decanewton per meter|decanewton per metre|dekanewton per meter|dekanewton per metre",
     u"十牛每米",
     {u"daN/m|daN·m⁻¹"}},
    {1000 * newton / meter,
     u"kilonewton per meter|kilonewton per metre",
     u"千牛每米",
     {u"kN/m|kN·m⁻¹"}},
    {1e6 * newton / meter,
     u"meganewton per meter|meganewton per metre",
     u"兆每米",
     {u"MN/m|MN·m⁻¹"}},
    {kip / foot, u"kip per foot", u"千磅每英尺", {u"kip/ft|kip·ft⁻¹"}},
    {kip / inch,
     u"kip per inch",
     u"千磅每英寸",
     {u"kip/in|kip·in⁻¹", u"klb/in|klb·in⁻¹", u"klbf/in|klbf·in⁻¹", u"kipf/in|kipf·in⁻¹"}},
};

// Coherent with newton and meter, so its factor is one. Besides pressure, it is the base of the
// friction and dynamic viscosity constants further down.
constexpr auto pascal = newton / squareMeter;
constexpr auto bar = 100000 * pascal;
// A fixed figure for a water column, since its pressure depends on the density assumed for the
// water. The foot of water row takes 12 of these, 2988.984 Pa, and so follows a change made here.
constexpr auto inchOfWater = 249.082 * pascal;
// square(inch) puts the whole area in the divisor; poundForce / inch * inch would cancel back to a
// force. The result is about 4.44822 N over 0.00064516 m², or 6894.76 Pa.
constexpr auto poundPerSquareInch = poundForce / square(inch);

// Absolute, gauge and plain rows share one scale and have no offset, so 2 bar gauge converts to 2
// bar absolute: the name records the reference, and ambient pressure isn't added. Square
// centimeters are written either as 10000 over a square meter or as a divisor of 1e-4 square
// meters, and both give 98066.5 Pa for 1 kgf/cm². The torr is 101325 / 760 Pa, a hair below the
// 133.3224 Pa of the mmHg row, which is why they are separate.
constexpr Unit kPressure[] = {
    {bar, u"bar", u"巴", {u"bar", u"㍴", u"㍴"}},
    {bar, u"bar absolute", u"绝对巴|巴（绝对）", {u"bar abs", u"bara|bar(a)"}},
    {bar, u"bar gauge|barg", u"测量巴|巴（量规）", {u"bar ga", u"bar(g)"}},
    {3386.389 * pascal, u"inch of mercury", u"英寸汞柱", {u"inHg|in Hg"}},
    {inchOfWater, u"inch of water", u"英寸水柱", {u"inH₂O|inH2O"}},
    {1000 * bar, u"kilobar", u"千巴", {u"kbar"}},
    {10000 * kilogramForce / squareMeter,
     u"kilogram per square centimeter|kilogramme per square centimeter|"
     u"kilogram per square centimetre|kilogramme per square centimetre",
     u"千克每平方厘米|千克/平方厘米",
     {u"kg/cm²", u"kg/sq cm|kg·cm⁻²"}},
    {1000 * pascal, u"kilopascal", u"千帕", {u"kPa", u"㎪"}},
    {kilopound / square(inch),
     u"kilopound per square inch",
     u"千磅每平方英寸|千磅/平方英寸",
     {u"mksi"}},
    {1e6 * pascal, u"mega pascal", u"兆帕|兆帕斯卡", {u"MPa", u"㎫"}},
    {0.001 * bar, u"millibar", u"毫巴", {u"mbar|㏔"}},
    {133.3224 * pascal, u"millimeter of mercury|millimetre of mercury", u"毫米汞柱", {u"mmHg"}},
    {0.001 * pascal, u"milli pascal", u"毫帕|毫帕斯卡", {u"mPa"}},
    {pascal, u"pascal", u"帕斯卡|帕", {u"Pa", u"㎩"}},
    {poundPerSquareInch,
     u"pound per square inch (atmosphere)",
     u"磅每平方英寸（大气）|磅/平方英寸（大气）",
     {u"psia"}},
    {poundPerSquareInch,
     u"pound per square inch (gauge)",
     u"磅每平方英寸（量规）|磅/平方英寸（量规）",
     {u"psig"}},
    {poundForce / square(foot), u"pound per square foot", u"磅每平方英尺|磅/平方英尺", {u"psf"}},
    {poundPerSquareInch,
     u"pound per square inch",
     u"磅每平方英寸|磅/平方英寸",
     {u"psi", u"lbf/sq in", u"lbf/in²|lbf·in⁻²"}},
    {101325 * pascal, u"atmosphere (standard)", u"标准大气压", {u"atm"}},
    {kilogramForce / (1e-4 * squareMeter), u"atmosphere (metric)", u"大气压（米制）", {u"at"}},
    {133.32236842105263 * pascal, u"torr", u"托", {u"Torr"}},
    {1e6 * pascal,
     u"newton per square millimeter|newton per square millimetre",
     u"牛顿每平方毫米|牛顿/平方毫米|牛每平方毫米|牛/平方毫米",
     {u"N/mm²|N·mm⁻²", u"N/sq mm"}},
    {pascal,
     u"newtor per square meter|newtor per square metre",
     u"牛顿每平方米|牛顿/平方米|牛每平方米|牛/平方米",
     {u"N/m²|N·m⁻²", u"N/sq m"}},
    {1e7 * pascal,
     u"decanewton per square millimeter|decanewton per square millimetre",
     u"十牛顿每平方毫米|十牛每平方毫米|十牛顿/平方毫米|十牛/平方毫米",
     {u"daN/mm²|daN·mm⁻²", u"daN/sq mm"}},
    {10 * pascal,
     u"decanewton per square meter|decanewton per square metre|"
     u"dekanewton per square meter|dekanewton per square metre",
     u"十牛顿每平方米|十牛每平方米|十牛顿/平方米|十牛/平方米",
     {u"daN/m²|daN·m⁻²", u"daN/sq m"}},
    {1000 * pascal,
     u"kilonewton per square meter|kilonewton per square metre",
     u"千牛顿每平方米|千牛每平方米|千牛顿/平方米|千牛/平方米",
     {u"kN/m²|kN·m⁻²", u"kN/sq m"}},
    {1e6 * pascal,
     u"meganewton per square meter",
     u"兆牛顿每平方米|兆牛每平方米|兆牛顿/平方米|兆牛/平方米",
     {u"MN/m²|MN·m⁻²", u"MN/sq m"}},
    {kilopound / square(foot), u"kilopound per square foot", u"千磅每平方英尺|千磅/平方英尺"},
    {1e6 * kilogramForce / square(meter),
     u"kilogram force per square millimeter|kilogram force per square millimetre",
     u"千克力每平方毫米|千克力/平方毫米"},
    {10000 * kilogramForce / square(meter),
     u"kilogram force per square centimeter|kilogram force per square centimetre",
     u"千克力每平方厘米|千克力/平方厘米"},
    {kilogramForce / square(meter), u"kilogram force per square meter",
     u"千克力每平方米|千克力/平方米"},
    {10000 * tonForce / square(meter),
     u"ton force per square centimeter|ton force per square centimetre",
     u"吨力每平方厘米|吨力/平方厘米"},
    {tonForce / square(meter), u"ton force per square meter|ton force per square metre",
     u"吨力每平方米|吨力/平方米"},
    {tonForce / square(foot), u"ton force per square foot", u"吨力每平方英尺|吨力/平方英尺"},
    {poundForce / square(inch), u"pound force per square inch", u"磅力每平方英寸"},
    {12 * inchOfWater, u"foot of water", u"英尺水柱", {u"ftH₂O|ftH2O"}},
    {kip / square(inch), u"kip per square inch", u"千磅每平方英寸", {u"ksi"}},
    {kip / square(foot), u"kip per square foot", u"千磅每平方英尺", {u"ksf"}},
    {poundForce / square(foot), u"pound force per square foot", u"磅力每平方英尺"},
};

// This is weight per volume, not mass per volume, so a density needs a factor of gravity before it
// can be compared with these. One lbf/ft³ is about 157.09 N/m³. A cubic foot holds 1728 cubic
// inches, so 1 kip/in³ equals 1728 kip/ft³.
constexpr Unit kUnitWeight[] = {
    {newton / cubicMeter,
     u"newton per cubic meter|newton per cubic metre",
     u"牛顿每立方米|牛顿/立方米|牛每立方米|牛/立方米",
     {u"N/m³|N·m⁻³", u"N/cu m"}},
    {1000 * newton / cubicMeter,
     u"kilonewton per cubic meter|kilonewton per cubic metre",
     u"千牛每立方米|千牛/立方米|千牛顿每立方米|千牛顿/立方米",
     {u"kN/m³|kN·m⁻³", u"kN/cu m"}},
    {poundForce / cubicFoot, u"pound force per cubic foot", u"磅力每立方英尺"},
    {kip / cubicInch, u"kip per cubic inch", u"千磅每立方英寸|千磅/立方英寸"},
    {kip / cubicFoot, u"kip per cubic foot", u"千磅每立方英尺|千磅/立方英尺"},
};

// The lever arm and the length it is spread over cancel, which leaves the dimension of a plain
// force. They are still written out so that the scale mirrors the name. Because foot / foot and
// meter / meter both vanish, 1 kip-ft/ft is about 4.448 kN-m/m, the same ratio as kip to kN.
// Spellings are listed with both the typographic hyphen and the ASCII one.
constexpr Unit kLinearMoment[] = {
    {newton * meter / meter,
     u"newton‐meter per meter|newton-meter per meter|newton‐metre per metre|"
     u"newton-metre per metre",
     u"牛顿米每米",
     {u"N‐m/m|N-m/m|N‐m·m⁻¹|N-m·m⁻¹"}},
    {deca * newton * meter / meter,
     u"decanewton‐meter per meter|decanewton-meter per meter|"
     u"decanewton‐metre per metre|decanewton-metre per metre|"
     u"dekanewton‐meter per meter|dekanewton-meter per meter|"
     u"dekanewton‐metre per metre|dekanewton-metre per metre",
     u"十牛米每米",
     {u"daN‐m/m|daN-m/m|daN‐m·m⁻¹|daN-m·m⁻¹"}},
    {kilo * newton * meter / meter,
     u"kilonewton‐meter per meter|kilonewton-meter per meter|"
     u"kilonewton‐metre per metre|kilonewton-metre per metre",
     u"千牛米每米",
     {u"kN‐m/m|kN-m/m|kN‐m·m⁻¹|kN-m·m⁻¹"}},
    {mega * newton * meter / meter,
     u"meganewton‐meter per meter|meganewton-meter per meter|"
     u"meganewton‐metre per metre|meganewton-metre per metre",
     u"兆牛米每米",
     {u"MN‐m/m|MN-m/m|MN‐m·m⁻¹|MN-m·m⁻¹"}},
    {kip * foot / foot,
     u"kip‐foot per foot",
     u"千磅英尺每英尺",
     {u"kip‐ft/ft|kip-ft/ft|kip‐ft·ft⁻¹|kip-ft·ft⁻¹",
      u"kipf‐ft/ft|kipf-ft/ft|kipf‐ft·ft⁻¹|kipf-ft·ft⁻¹",
      u"klbf‐ft/ft|klbf-ft/ft|klbf‐ft·ft⁻¹|klbf-ft·ft⁻¹",
      u"klb‐ft/ft|klb-ft/ft|klb‐ft·ft⁻¹|klb-ft·ft⁻¹"}},
    {kilogramForce * meter / meter,
     u"kilogram force‐meter per meter|kilogram force-meter per meter|"
     u"kilogram force‐metre per metre|kilogram force-metre per metre",
     u"千克力米每米",
     {u"kgf‐m/m|kgf-m/m|kgf‐m·m⁻¹|kgf-m·m⁻¹", u"kp‐m/m|kp-m/m|kp‐m·m⁻¹|kp-m·m⁻¹",
      u"Gf‐m/m|Gf-m/m|Gf‐m·m⁻¹|Gf-m·m⁻¹"}},
    {tonForce * meter / meter,
     u"ton force‐meter per meter|ton force-meter per meter|ton force‐metre per metre|"
     u"ton force-metre per metre",
     u"吨力米每米",
     {u"tnf‐m/m|tnf-m/m|tnf‐m·m⁻¹|tnf-m·m⁻¹"}},
    {poundForce * foot / foot,
     u"pound force‐foot per foot",
     u"磅力英尺每英尺",
     {u"lbf‐ft/ft|lbf-ft/ft|lbf‐ft·ft⁻¹|lbf-ft·ft⁻¹"}},
};

// These scales have the dimension of energy, so the "(torque)" in the English names is what
// separates them from the rows in kEnergy; none of them has a symbol. Names with a plain kilogram,
// gram, pound or ounce still mean its weight, so the scales use the force constants: a gram
// centimeter is 0.001 kgf times 0.01 m, or 9.80665e-5 N·m.
constexpr Unit kTorque[] = {
    {newton * meter, u"newton meter (torque)|newton metre (torque)", u"牛顿米（扭矩）"},
    {newton * 0.01 * meter, u"newton centimeter (torque)|newton centimetre (torque)",
     u"牛顿厘米（扭矩）"},
    {newton * 10 * meter, u"newton decameter (torque)|newton decametre (torque)",
     u"牛顿十米（扭矩）"},
    {foot * poundForce, u"foot pound (torque)", u"英尺英磅（扭矩）"},
    {inch * poundForce, u"inch pound (torque)", u"英寸英磅（扭矩）"},
    {meter * kilogramForce, u"meter kilogram (torque)|metre kilogram (torque)", u"米千克（扭矩）"},
    {0.01 * meter * kilogramForce, u"centimeter kilogram (torque)|centimetre kilogram (torque)",
     u"厘米千克（扭矩）"},
    {inch * ounceForce, u"inch ounce (torque)", u"英寸盎司（扭矩）"},
    {0.001 * kilogramForce * (centi * meter), u"gram centimeter (torque)|gram centimetre (torque)",
     u"克厘米（扭矩）"},
    {10 * newton * meter,
     u"decanewton meter (torque)|decanewton metre (torque)|dekanewton meter (torque)|"
     u"dekanewton metre (torque)",
     u"十牛米（扭矩）"},
    {1000 * newton * meter, u"kilonewton meter (torque)|kilonewton metre (torque)",
     u"千牛米（扭矩）"},
    {1e6 * newton * meter, u"meganewton meter (torque)|meganewton metre (torque)",
     u"兆牛米（扭矩）"},
    {kip * foot, u"kip foot (torque)", u"千磅英尺（扭矩）"},
    {kilogramForce * meter, u"kilogram force meter (torque)|kilogram force metre (torque)",
     u"千克力米（扭矩）"},
    {tonForce * meter, u"ton force meter (torque)|ton force metre (torque)", u"吨力米（扭矩）"},
    {poundForce * foot, u"pound force foot (torque)", u"磅力英尺（扭矩）"},
};

// Gives a length for each unit of force, the inverse of a linear force. The brackets keep 1000 *
// newton together in the divisor, so 1 m/kN is 0.001 m/N; without them newton would multiply. One
// ft/kip is about 6.852e-5 m/N.
constexpr Unit kForceScale[] = {
    {meter / newton, u"meter per newton|metre per newton", u"米每牛", {u"m/N|m·N⁻¹"}},
    {meter / (1000 * newton),
     u"meter per kilonewton|metre per kilonewton",
     u"米每千牛",
     {u"m/kN|m·kN⁻¹"}},
    {foot / kip,
     u"foot per kip",
     u"米每千磅",
     {u"ft/kip|ft·kip⁻¹", u"ft/kipf|ft·kipf⁻¹", u"ft/klbf|ft·klbf⁻¹", u"ft/klb|ft·klb⁻¹"}},
};

// A length for each unit of linear force: meter over newton per meter gives square meter per
// newton, which is also the inverse of a pressure. One ft²/kip is about 2.0885e-5 m²/N.
constexpr Unit kLinearForceScale[] = {
    {squareMeter / newton,
     u"square meter per newton|square metre per newton",
     u"平方米每牛顿",
     {u"m²/N|m²·N⁻¹", u"sq m/N"}},
    {squareMeter / (1000 * newton),
     u"square meter per kilonewton|square metre per kilonewton",
     u"平方米每千牛",
     {u"m²/kN|m²·kN⁻¹", u"sq m/kN"}},
    {squareFoot / kip,
     u"square foot per kip",
     u"平方英尺每千磅",
     {u"sq ft/kip", u"ft²/kip|ft²·kip⁻¹", u"sq ft/kipf", u"ft²/kipf|ft²·kipf⁻¹", u"sq ft/klbf",
      u"ft²/klbf|ft²·klbf⁻¹", u"sq ft/klb", u"ft²/klb|ft²·klb⁻¹"}},
};

// Goes one power of length further than kLinearForceScale: a length for each unit of pressure,
// meter over newton per square meter, gives cubic meter per newton. One ft³/kip is about 6.366e-6
// m³/N.
constexpr Unit kAreaForceScale[] = {
    {cubicMeter / newton,
     u"cubic meter per newton|cubic metre per newton",
     u"立方米每牛顿",
     {u"m³/N|m³·N⁻¹", u"cu m/N"}},
    {cubicMeter / (1000 * newton),
     u"cubic meter per kilonewton|cubic metre per kilonewton",
     u"立方米每千牛",
     {u"m³/kN|m³·kN⁻¹", u"cu m/kN"}},
    {cubicFoot / kip,
     u"cubic foot per kip",
     u"立方英尺每千磅",
     {u"cu ft/kip", u"ft³/kip|ft³·kip⁻¹", u"cu ft/kipf", u"ft³/kipf|ft³·kipf⁻¹", u"cu ft/klbf",
      u"ft³/klbf|ft³·klbf⁻¹", u"cu ft/klb", u"ft³/klb|ft³·klb⁻¹"}},
};

// A length for each unit of moment, meter over newton meter, leaves the inverse of a force. The
// first row is 1 / newton spelled out in base units, so 1 per kN is 0.001 of it and 1 per kip
// about 0.000224809 of it.
constexpr Unit kMomentScale[] = {
    {square(second) / meter / kilogram,
     u"square second per meter kilogram|square second per metre kilogram",
     u"平方米每米每千克",
     {u"s²/(m·kg)|s²·m⁻¹·kg⁻¹", u"sq s/(m·kg)"}},
    {1 / (kilo * newton), u"inverse kilonewton", u"逆千牛", {u"inv kN"}},
    {1 / kip, u"inverse kip", u"逆千磅"},
};

// Pressure lost for each meter of run, the base of the scales in kFriction.
constexpr auto pascalPerMeter = pascal / meter;
// A figure of its own, not computed from inchOfWater, so a change to one doesn't reach the other.
// The 100 feet are already worked into the number and must not be divided out again.
constexpr auto inchOfWaterPer100Feet = 8.164042 * pascalPerMeter;

// The scales are per meter although most names speak of 100 feet. The factors take in that length:
// 4.374093 Pa/m over 30.48 m is about 133.32 Pa, one millimeter of mercury. A foot of water is 12
// inches of water over the same run, or 97.968504 Pa/m.
constexpr Unit kFriction[] = {
    {pascalPerMeter, u"pascal per meter|pascal per metre", u"帕斯卡每米", {u"Pa/m|Pa·m⁻¹"}},
    {inchOfWaterPer100Feet,
     u"inch of water per 100foot",
     u"英寸水柱每100英尺",
     {u"inH₂O/100ft|inH2O/100ft"}},
    {12 * inchOfWaterPer100Feet,
     u"foot of water per 100foot",
     u"英尺水柱每100英尺",
     {u"ftH₂O/100ft|ftH2O/100ft"}},
    {111.10193 * pascalPerMeter,
     u"inch of mercury per 100foot",
     u"英寸汞柱每100英尺",
     {u"inHg/100ft"}},
    {4.374093 * pascalPerMeter,
     u"millimeter of mercury per 100foot|millimetre of mercury per 100foot",
     u"毫米汞柱每100英尺",
     {u"mmHg/100ft"}},
};

// Moment for each degree of rotation, so a value given per radian has to be divided by about
// 57.296 before it fits these rows. One kip·ft/deg is about 1355.82 N·m/deg.
constexpr Unit kRotationalPointSpringCoefficient[] = {
    {newton * meter / degree,
     u"newton meter per degree|newton metre per degree",
     u"牛顿米每度",
     {u"N·m/deg|N·m·deg⁻¹"}},
    {kip * foot / degree,
     u"kip foot per degree",
     u"千磅英尺每度",
     {u"kip·ft/deg|kip·ft·deg⁻¹", u"kipf·ft/deg|kipf·ft·deg⁻¹", u"klbf·ft/deg|klbf·ft·deg⁻¹",
      u"klb·ft/deg|klb·ft·deg⁻¹"}},
    {1000 * newton * meter / degree,
     u"kilonewton meter per degree|kilonewton metre per degree",
     u"千牛米每度",
     {u"kN·m/deg|kN·m·deg⁻¹"}},
};

// Spreads the point stiffness over a length, which cancels the lever arm and leaves force per
// angle. The ratio between kip and metric rows therefore differs from the point table: 1
// kip·ft/(deg·ft) is about 4.448 kN·m/(deg·m), against 1.356 kN·m/deg for a point spring.
constexpr Unit kRotationalLineSpringCoefficient[] = {
    {newton * meter / degree / meter,
     u"newton meter per degree per meter|newton metre per degree per metre",
     u"牛顿米每度每米",
     {u"N·m/(deg·m)|N·m·deg⁻¹·m⁻¹"}},
    {kip * foot / degree / foot,
     u"kip foot per degree per foot",
     u"千磅英尺每度每英尺",
     {u"kip·ft/(deg·ft)|kip·ft·deg⁻¹·ft⁻¹", u"kipf·ft/(deg·ft)|kipf·ft·deg⁻¹·ft⁻¹",
      u"klbf·ft/(deg·ft)|klbf·ft·deg⁻¹·ft⁻¹", u"klb·ft/(deg·ft)|klb·ft·deg⁻¹·ft⁻¹"}},
    {1000 * newton * meter / degree / meter,
     u"kilonewton meter per degree per meter|kilonewton metre per degree per metre",
     u"千牛米每度每米",
     {u"kN·m/(deg·m)|kN·m·deg⁻¹·m⁻¹"}},
};

// A tenth of a pascal second, so the centipoise row comes to 0.001 Pa·s.
constexpr auto poise = 0.1 * pascal * second;

// Pascal second and mass over length and time are the same dimension, kilogram per meter second,
// so the pound mass rows need no force constant. Their brackets keep both foot and the time in the
// divisor. The row per hour is 1/3600 of the one per second.
constexpr Unit kDynamicViscosity[] = {
    {poise, u"poise", u"泊", {u"P"}},
    {0.01 * poise, u"centipoise", u"厘泊", {u"cP", u"cPs"}},
    {pascal * second, u"pascal second", u"帕秒", {u"Pa·s|Pa s"}},
    {metricPound / (foot * second),
     u"pound mass per foot second",
     u"磅每英尺秒",
     {u"lbm/ft·s|lbm·ft⁻¹·s", u"lb/ft·s|lb·ft⁻¹·s", u"#/ft·s"}},
    {metricPound / (foot * hour),
     u"pound mass per foot hour",
     u"英磅每英尺小时",
     {u"lbm/ft·h|lbm·ft⁻¹·h", u"lbm/ft·hr|lbm·ft⁻¹·hr"}},
};

// One square centimeter per second, written with 1e-4 to stay in meters.
constexpr auto stoke = 1e-4 * meter * meter / second;

// Holds no mass, so it converts to dynamic viscosity only with a density. At 1000 kg/m³, a
// viscosity of 1 cP is 0.001 Pa·s / 1000, or 1e-6 m²/s, which is 1 cSt.
constexpr Unit kKinematicViscosity[] = {
    {stoke, u"stoke", u"沲", {u"St"}},
    {0.01 * stoke, u"centistoke", u"厘沲", {u"cSt"}},
};

}  // namespace Mensura::Detail::Tables
