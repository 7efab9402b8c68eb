/*
 * Builds compile-time tables of units for energy, power, temperature and the ratios derived from
 * them, each row pairing a scale with English and Chinese names and, in most tables, symbols.
 * Scales are products and quotients of dimensioned constants, so one expression gives a row both
 * its size and its dimension. Constants stand before the tables because the rows and later
 * constants are built on them: joule leads to btu and watt, and btu leads to tonOfRefrigeration
 * and the airflow and area ratios at the end. The force constants, such as newton and poundForce,
 * must already be declared through the header included here.
 */
#pragma once

#include "units/tables/Electricity.h"

namespace Mensura::Detail::Tables {

// Derived from newton instead of being given as a bare number, so it carries the dimension
// kilogram times square meter per square second. Scales written as a number times joule take their
// dimension from here.
constexpr auto joule = newton * meter;
// The calorie behind kilocalorie and the calorie rates in kPower. The other calories in kEnergy
// have factors of their own, such as 4.184 for the thermochemical one, so a change here moves
// kcal/h but leaves those rows alone.
constexpr auto calorie = 4.1868 * joule;
constexpr auto kilocalorie = 1000 * calorie;
// Named because two rows need it: its own and the U.S. therm, which is 100000 of these, or
// 105480400 J. The EC therm is built on btu instead and comes to about 105505585 J, so the two
// constants can't be merged.
constexpr auto btu59F = 1054.804 * joule;
// The British thermal unit that the power, heat transfer and area ratio scales are built on, and
// the one the bare symbol BTU belongs to. One btu per hour is 1055.05585262 J over 3600 s, about
// 0.29307 W. A change here also moves tonOfRefrigeration and the ratios that divide by it.
constexpr auto btu = 1055.05585262 * joule;
// Coulomb times volt reduces to joule, so electronvolts convert to the other energies with no
// special case. The keV row, for example, comes to 1.602176487e-16 J.
constexpr auto electronvolt = 1.602176487e-19 * coulomb * volt;
// Equal to joule in both size and dimension, so 1 N·m converts to 1 J. Torque has the same
// dimension but a table of its own, where the names are marked "(torque)" to keep them apart from
// these.
constexpr auto newtonMeter = newton * meter;

// A vertical bar parts alternative spellings inside one string, and the symbol list may be left
// out, as in the foot pound force row. The British thermal units and calories differ only slightly
// by definition, 1054.5 J against 1055.87 J for instance, so each needs its own row and a
// qualifier in its name. The kilowatt rows are written out in joules: 1000 W for 3600 s gives
// 3600000 J, and for 60 s gives 60000 J.
constexpr Unit kEnergy[] = {
    {joule, u"joule", u"焦耳|焦", {u"J"}},
    {calorie, u"calorie|small calorie|gram calorie", u"卡路里|卡", {u"cal", u"㎈"}},
    {kilocalorie, u"kilocalorie|large calorie|kilogram calorie", u"千卡", {u"kcal", u"㎉"}},
    {1054.350264488889 * joule,
     u"British thermal unit (thermochemical)",
     u"英制热单位（热化学的）|英热单位（热化学的）|英（制）热单位（热化学的）|"
     u"英国热单位（热化学的）",
     {u"BTUth|BTU (th)"}},
    {1054.5 * joule,
     u"British thermal unit (ISO)",
     u"英制热单位（ISO）|英热单位（ISO）|英（制）热单位（ISO）|英国热单位（ISO）",
     {u"BTUISO|BTU (ISO)"}},
    {1054.6 * joule,
     u"British thermal unit (63°F)",
     u"英制热单位（63°F）|英热单位（63°F）|英（制）热单位（63°F）|英国热单位（63°F）",
     {u"BTU63°F|BTU (63°F)"}},
    {1054.68 * joule,
     u"British thermal unit (60°F)",
     u"英制热单位（60°F）|英热单位（60°F）|英（制）热单位（60°F）|英国热单位（60°F）",
     {u"BTU60°F|BTU (60°F)"}},
    {btu59F,
     u"British thermal unit (59°F)",
     u"英制热单位（59°F）|英热单位（59°F）|英（制）热单位（59°F）|英国热单位（59°F）",
     {u"BTU59°F|BTU (59°F)"}},
    {btu,
     u"British thermal unit (International Table)",
     u"英制热单位（国际）|英热单位（国际）|英（制）热单位（国际）|英国热单位（国际）",
     {u"BTUIT|BTU (IT)|BTU"}},
    {1055.8700000000001 * joule,
     u"British thermal unit (mean)",
     u"英制热单位（均值）|英热单位（均值）|英（制）热单位（均值）",
     {u"BTUmean|BTU (mean)"}},
    {1059.6699999999998 * joule,
     u"British thermal unit (39°F)",
     u"英制热单位（39°F）|英热单位（39°F）|英（制）热单位（39°F）|英国热单位（39°F）",
     {u"BTU39°F|BTU (39°F)"}},
    {1000 * electronvolt, u"kiloelectronvolt", u"千电子伏|千电子伏特", {u"keV"}},
    {1e6 * electronvolt, u"megaelectronvolt", u"兆电子伏|兆电子伏特", {u"MeV"}},
    {electronvolt, u"electronvolt", u"电子伏|电子伏特", {u"eV"}},
    {1e-7 * joule, u"erg", u"尔格", {u"erg"}},
    {3600000 * joule,
     u"kilowatt hour|Board of Trade Unit",
     u"千瓦小时|千瓦时",
     {u"kW·h|kW h|kWh", u"kW·hr|kW hr", u"B.O.T.U."}},
    {60000 * joule, u"kilowatt minute", u"千瓦分", {u"kW·min|kW min"}},
    {1000 * joule, u"kilowatt second", u"千瓦秒", {u"kW·s|kW s"}},
    {100000 * btu59F, u"therm (U.S.)|therm (us)", u"撒姆（美国）", {u"thm"}},
    {newtonMeter, u"newton meter|newton metre", u"牛顿米|牛米", {u"N·m|N m"}},
    {10 * newtonMeter,
     u"decanewton meter|dekanewton meter|decanewton metre|dekanewton metre",
     u"十牛米",
     {u"daN·m|daN m"}},
    {1000 * newtonMeter, u"kilonewton meter|kilonewton metre", u"千牛米", {u"kN·m|kN m"}},
    {1e6 * newtonMeter, u"meganewton meter|meganewton metre", u"兆牛米", {u"MN·m|MN m"}},
    {kilogramForce * meter, u"kilogram force meter|kilogram force metre", u"千克力米"},
    {kilogramForce * foot, u"kilogram force foot", u"千克力英尺"},
    {tonForce * foot, u"ton force foot", u"吨力英尺"},
    {tonForce * meter, u"ton force meter|ton force metre", u"吨力米"},
    {foot * kilopound, u"foot kilopound", u"英尺千磅"},
    {foot * poundForce, u"foot pound force", u"英尺磅力"},
    {4.1819 * joule, u"calorie (20°C)", u"卡路里（20°C）|卡（20°C）", {u"cal20°C|cal (20°C)"}},
    {4.184 * joule,
     u"calorie (thermochemical)",
     u"卡路里（热化学的）|卡（热化学的）",
     {u"calth|cal (th)"}},
    {4.1855 * joule, u"calorie (15°C)", u"卡路里（15°C）|卡（15°C）", {u"cal15°C|cal (15°C)"}},
    {4.19002 * joule, u"calorie (mean)", u"卡路里（mean）|卡（mean）", {u"calmean|cal (mean)"}},
    {4.2045 * joule,
     u"calorie (3.98°C)",
     u"卡路里（3.98°C）|卡（3.98°C）",
     {u"cal3.98°C|cal (3.98°C)"}},
    {100000 * btu, u"Therm (EC)", u"撒姆（欧共体）"},
};

// Reduces to kilogram times square meter per cubic second. Volt times ampere has the same
// dimension, which lets the volt ampere rows share a table with the watt.
constexpr auto watt = joule / second;
constexpr auto kilowatt = 1000 * watt;
// Evaluated from left to right as 12000 btu divided by an hour: about 12660670 J over 3600 s, or
// 3516.85 W. It is a power in spite of its name, which is why it can stand as the divisor in the
// airflow and area ratios.
constexpr auto tonOfRefrigeration = 12000 * btu / hour;

// The horsepowers are close but not equal: 75 kgf·m/s is about 735.5 W, the European electrical
// one 736 W, 550 ft·lbf/s about 745.7 W and the Imperial electrical one 746 W. In the BTU rates
// the prefix M stands for a million and k for a thousand, so 1 MBTU/h equals 1000 kBTU/h, about
// 293071 W. The symbol "ton" here means refrigeration power, not a mass or a force.
constexpr Unit kPower[] = {
    {watt, u"watt", u"瓦特", {u"W"}},
    {75 * meter * kilogramForce / second,
     u"horsepower (metric)",
     u"马力（米制）",
     {u"hp (metric)", u"㏋ (metric)"}},
    {736 * watt,
     u"horsepower (European electrical)",
     u"马力（欧洲 电子）",
     {u"hp (European electrical)", u"㏋ (European electrical)"}},
    {550 * foot * poundForce / second,
     u"horsepower (Imperial mechanical)",
     u"马力（皇制 机械）",
     {u"hp (Imperial mechanical)", u"㏋ (Imperial mechanical)"}},
    {746 * watt,
     u"horsepower (Imperial electrical)",
     u"马力（电）",
     {u"hp (Imperial electrical)", u"㏋ (Imperial electrical)"}},
    {kilocalorie / hour,
     u"kilocalorie per hour",
     u"千卡每小时",
     {u"kcal/h|kcal·h⁻¹", u"kcal/hr|kcal·hr⁻¹"}},
    {kilowatt, u"kilowatt", u"千瓦", {u"kW", u"㎾"}},
    {1e6 * watt, u"megawatt", u"兆瓦", {u"MW", u"㎿"}},
    {1e-6 * watt, u"microwatt", u"微瓦", {u"µW", u"uW", u"㎼"}},
    {volt * ampere, u"volt ampere", u"伏特 安培|伏安", {u"V·A|V A|VA"}},
    {millivolt * ampere, u"millivolt ampere", u"毫伏安", {u"mV·A|mV A|mVA"}},
    {kilovolt * ampere, u"kilovolt ampere", u"千伏安", {u"kV·A|kV A|kVA"}},
    {1e6 * volt * ampere, u"megavolt ampere", u"兆伏安", {u"MV·A|MV A|MVA"}},
    {0.001 * watt, u"milliwatt", u"毫瓦", {u"mW", u"㎽"}},
    {kilogramForce * meter / second,
     u"kilogram force meter per second|kilogram force metre per second",
     u"千克力米每秒",
     {u"kgf·m/s|kgf·m·s⁻¹", u"kp·m/s|kp·m·s⁻¹", u"Gf·m/s|Gf·m·s⁻¹"}},
    {foot * poundForce / second,
     u"foot pound‐force per second|foot pound-force per second|foot pound force per second",
     u"英尺吨力每秒",
     {u"ft·lbf/s|ft·lbf·s⁻¹"}},
    {calorie / second, u"calorie per second", u"卡每秒|卡路里每秒", {u"Int cal/s|Int cal·s⁻¹"}},
    {kilocalorie / second, u"kilocalorie per second", u"千卡每秒", {u"Int kcal/s|Int kcal·s⁻¹"}},
    {btu / second,
     u"British thermal unit (International Table) per second",
     u"英热单位每秒",
     {u"BTU/s|BTU·s⁻¹", u"Btu/s|Btu·s⁻¹"}},
    {btu / hour,
     u"British thermal unit (International Table) per hour",
     u"英热单位每小时",
     {u"BTU/h|BTU·h⁻¹", u"BTU/hr|BTU·hr⁻¹", u"Btu/h|Btu·h⁻¹", u"Btu/hr|Btu·hr⁻¹"}},
    {1e6 * btu / hour,
     u"million British thermal unit (International Table) per hour",
     u"兆英热单位每小时",
     {u"MBTU/h|MBTU·h⁻¹", u"MBTU/hr|MBTU·hr⁻¹", u"MBtu/h|MBtu·h⁻¹", u"MBtu/hr|MBtu·hr⁻¹"}},
    {1000 * btu / hour,
     u"thousand British thermal unit (International Table) per hour",
     u"千英热单位每小时",
     {u"kBTU/h|kBTU·h⁻¹", u"kBTU/hr|kBTU·hr⁻¹", u"kBtu/h|kBtu·h⁻¹", u"kBtu/hr|kBtu·hr⁻¹"}},
    {tonOfRefrigeration, u"ton of refrigeration", u"冷冻吨位", {u"ton"}},
};

// Dividing by the small cubic foot makes the scale larger: 1 W/ft³ is about 35.31 W/m³. The BTU
// row chains its divisions, so both hour and cubicFoot end up in the denominator, and 1
// BTU/(h·ft³) is about 10.35 W/m³.
constexpr Unit kPowerPerUnitOfVolume[] = {
    {watt / cubicMeter,
     u"watt per cubic meter|watt per cubic metre",
     u"瓦特每立方米",
     {u"W/m³|W·m⁻³", u"W/cu m"}},
    {watt / cubicFoot, u"watt per cubic foot", u"瓦特每立方英尺", {u"W/cu ft", u"W/ft³|W·ft⁻³"}},
    {btu / hour / cubicFoot,
     u"British thermal unit per hour cubic foot",
     u"英热单位每小时立方英尺",
     {u"BTU/(h·cu ft)", u"BTU/(h·ft³)|BTU·h⁻¹·ft³", u"BTU/(hr·cu ft)", u"BTU/(hr·ft³)|BTU·hr⁻¹·ft³",
      u"Btu/(h·cu ft)", u"Btu/(h·ft³)|Btu·h⁻¹·ft³", u"Btu/(hr·cu ft)",
      u"Btu/(hr·ft³)|Btu·hr⁻¹·ft³"}},
};

// The kilogram in watt cancels against the divisor, which leaves square meter per cubic second as
// the dimension.
constexpr Unit kPowerPerUnitOfMass[] = {
    {watt / kilogram, u"watt per kilogram", u"瓦特每千克", {u"W/kg|W·kg⁻¹"}},
};

// The square meters cancel and leave kilogram per cubic second. One BTU/(h·ft²) is about 0.29307 W
// over 0.092903 m², or 3.155 W/m².
constexpr Unit kPowerPerUnitOfArea[] = {
    {watt / squareMeter,
     u"watt per square meter|watt per square metre",
     u"瓦特每平方米",
     {u"W/m²|W·m⁻²", u"W/sq m"}},
    {kilowatt / squareMeter,
     u"kilowatt per square meter|kilowatt per square metre",
     u"千瓦每平方米",
     {u"kW/m²|kW·m⁻²", u"kW/sq m"}},
    {kilowatt / squareFoot,
     u"kilowatt per square foot",
     u"千瓦每平方英尺",
     {u"kW/sq ft", u"kW/ft²|kW·ft⁻²"}},
    {watt / squareFoot, u"watt per square foot", u"瓦特每平方英尺", {u"W/sq ft", u"W/ft²|W·ft⁻²"}},
    {btu / hour / squareFoot,
     u"British thermal unit per hour square foot",
     u"英热单位每小时每英尺",
     {u"BTU/(h·sq ft)", u"BTU/(hr·sq ft)", u"BTU/(h·ft²)|BTU·h⁻¹·ft⁻²",
      u"BTU/(hr·ft²)|BTU·hr⁻¹·ft⁻²", u"Btu/(h·sq ft)", u"Btu/(hr·sq ft)",
      u"Btu/(h·ft²)|Btu·h⁻¹·ft⁻²", u"Btu/(hr·ft²)|Btu·hr⁻¹·ft⁻²"}},
};

// The base step for the temperature scales. A degree Celsius is the same step, so rows named after
// Celsius use this constant and differ from kelvin at most by an offset.
constexpr auto kelvin = Temperature{1};
// The size of one Fahrenheit degree, without its zero point. The 5.0 matters: 5 / 9 in integers
// would be 0 and would wipe out each scale built on this constant.
constexpr auto fahrenheit = 5.0 / 9 * kelvin;

// Celsius and Fahrenheit carry a second quantity, the temperature in kelvins at which their scale
// reads zero; kelvin and Rankine start at absolute zero and need none. For 32 °F, 32 * 5 / 9 gives
// 17.778 K, and adding the offset of 255.372 K gives 273.15 K, which is also 0 °C. Symbols that
// begin with a degree sign are wrapped in tight(), while the "deg" spellings are not.
constexpr Unit kTemperature[] = {
    {kelvin, u"kelvin|degree Kelvin", u"开|开尔文", {u"K", u"deg K"}},
    {kelvin, 273.15 * kelvin, u"degree Celsius", u"摄氏度", {tight(u"°C"), u"deg C", tight(u"℃")}},
    {fahrenheit,
     459.67 * 5 / 9 * kelvin,
     u"degree Fahrenheit",
     u"华氏度",
     {tight(u"°F"), u"deg F", tight(u"℉")}},
    {fahrenheit,
     u"degree Rankine|rankine",
     u"兰氏度|兰金氏度|度（兰氏）|度（兰金氏）",
     {tight(u"°R"), tight(u"°Ra"), u"deg R"}},
};

// Rates concern temperature differences, in which the zero point cancels, so these rows must not
// carry the offsets used in kTemperature. A rate of 9 °F/min equals 5 °C/min.
constexpr Unit kTemperatureRate[] = {
    {kelvin / minute,
     u"celsius per minute",
     u"摄氏度每分",
     {tight(u"°C/min|°C·min⁻¹"), u"deg C/min|deg C·min⁻¹"}},
    {fahrenheit / minute,
     u"fahrenheit per minute",
     u"华氏度每分",
     {tight(u"°F/min|°F·min⁻¹"), u"deg F/min|deg F·min⁻¹"}},
};

// The temperature here is a difference too, so only the step size counts. One BTU/(h·ft²·°F) is
// about 3.155 W/m² over 5/9 K, or 5.678 W/(m²·K).
constexpr Unit kHeatTransferCoefficient[] = {
    {watt / squareMeter / kelvin,
     u"watt per square meter kelvin|watt per square metre kelvin",
     u"瓦特每平方米每开尔文",
     {u"W/(m²·K)|W·m⁻²·K⁻¹", u"W/(sq m·K)"}},
    {btu / hour / squareFoot / fahrenheit,
     u"British thermal unit per hour square foot fahrenheit",
     u"英热单位每小时每平方英尺每华氏度",
     {u"BTU/(h·sq ft·°F)", u"BTU/(h·ft²·°F)|BTU·h⁻¹·ft⁻²·°F⁻¹", u"BTU/(hr·sq ft·°F)",
      u"BTU/(hr·ft²·°F)|BTU·hr⁻¹·ft⁻²·°F⁻¹", u"Btu/(h·sq ft·°F)",
      u"Btu/(h·ft²·°F)|Btu·h⁻¹·ft⁻²·°F⁻¹", u"Btu/(hr·sq ft·°F)",
      u"Btu/(hr·ft²·°F)|Btu·hr⁻¹·ft⁻²·°F⁻¹"}},
};

// Taking the inverse turns the ratio round: the smaller Fahrenheit degree gives the larger scale,
// 1 / (5/9) or 1.8 per kelvin. Zero points play no part, so the Celsius row is simply 1 / kelvin.
constexpr Unit kCoefficientOfThermalExpansion[] = {
    {1 / fahrenheit, u"inverse fahrenheit|inverse degree fahrenheit", u"逆华氏度", {u"inv °F"}},
    {1 / kelvin, u"inverse celsius|inverse degree celsius", u"逆摄氏度", {u"inv °C"}},
};

constexpr Unit kAirflowDensity[] = {
    {cubicMeter / second / squareMeter,
     u"cubic meter per second square meter|cubic meter per second square metre",
     u"立方米每秒每平方米",
     {u"m³/(s·m²)|m³·s⁻¹·m⁻²", u"cu m/(s·sq m)"}},
    {cubicFoot / minute / squareFoot,
     u"cubic foot per minute square foot",
     u"立方英尺每分每平方英尺",
     {u"cu ft/(min·sq ft)", u"ft³/(min·ft²)|ft³·min⁻¹·ft⁻²"}},
    {liter / second / squareMeter,
     u"liter per second square meter|liter per second square metre|"
     u"litre per second square meter|litre per second square metre",
     u"升每秒每平方米",
     {u"L/(s·m²)|L·s⁻¹·m⁻²|l/(s·m²)|l·s⁻¹·m⁻²", u"L/(s·sq m)|l/(s·sq m)"}},
};

constexpr Unit kAirflowDividedByVolume[] = {
    {cubicMeter / second / cubicMeter,
     u"cubic meter per second cubic meter|cubic metre per second cubic metre",
     u"立方米每秒每立方米",
     {u"m³/(s·m³)|m³·s·m⁻³|m⁻³·s·m⁻³", u"cu m/(s·cu m)"}},
    {cubicFoot / minute / cubicFoot,
     u"cubic foot per minute cubic foot",
     u"立方英尺每分每立方英尺",
     {u"cu ft/(min·cu ft)", u"ft³/(min·ft³)|ft³·min·ft⁻³|ft⁻³·min·ft⁻³", u"cfm/ft³",
      u"cfm/cf|cfm·cf⁻¹"}},
    {liter / second / cubicMeter,
     u"liter per second cubic meter|litre per second cubic meter|"
     u"liter per second cubic metre|litre per second cubic metre",
     u"升每秒每立方米",
     {u"L/(s·m³)|L·s·m⁻³|l/(s·m³)|l·s·m⁻³", u"L/(s·cu m)|l/(s·cu m)"}},
};

constexpr Unit kAirflowDividedByPower[] = {
    {cubicMeter / second / watt,
     u"cubic meter per second watt|cubic metre per second watt",
     u"立方米每秒每瓦特",
     {u"m³/(s·W)|m³·s·W⁻¹", u"cu m/(s·W)"}},
    {cubicFoot / minute / tonOfRefrigeration,
     u"cubic foot per minute ton of refrigeration",
     u"立方英尺每分每冷冻吨位",
     {u"cfm/ton"}},
    {liter / second / (1000 * watt),
     u"liter per second kilowatt|litre per second kilowatt",
     u"升每秒每千瓦",
     {u"L/(s·kW)|L·s⁻¹·kW⁻¹|l/(s·kW)|l·s⁻¹·kW⁻¹"}},
};

// The last row needs its brackets so that the whole heat rate divides the area. As a ton of
// refrigeration is 12 thousand BTU per hour, 1 ft² per kBTU/h equals 12 ft² per ton.
constexpr Unit kAreaDividedByPower[] = {
    {squareMeter / watt,
     u"square meter per watt|square metre per watt",
     u"平方米每瓦特",
     {u"m²/W|m²·W", u"sq m/W"}},
    {squareFoot / tonOfRefrigeration,
     u"square foot per ton of refrigeration",
     u"平方英尺每冷冻吨位",
     {u"SF/ton"}},
    {squareMeter / kilowatt,
     u"square meter per kilowatt|square metre per kilowatt",
     u"平方米每千瓦",
     {u"m²/kW|m²·kW⁻¹", u"sq m/kW"}},
    {squareFoot / (1000 * btu / hour),
     u"square foot per thousand British thermal unit per hour",
     u"平方英尺每千英热单位每小时",
     {u"sq ft/(kBTU/h)", u"ft²/(kBTU/h)|ft²·kBTU⁻¹·h", u"sq ft/(kBTU/hr)",
      u"ft²/(kBTU/hr)|ft²·kBTU⁻¹·hr", u"sq ft/(kBtu/h)", u"ft²/(kBtu/h)|ft²·kBtu⁻¹·h",
      u"sq ft/(kBtu/hr)", u"ft²/(kBtu/hr)|ft²·kBtu⁻¹·hr"}},
};

}  // namespace Mensura::Detail::Tables
