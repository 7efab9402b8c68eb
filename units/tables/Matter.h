/*
 * Defines masses, amounts of substance and the ratios built on them, and lists them with their
 * spellings. Masses are numbers of kilograms, because kilogram is Mass{1} and gram is derived from
 * it; the avoirdupois and troy units hang on grain, so its value decides theirs. Lengths, areas
 * and volumes come from the tables of space. Two different pounds are in use, metricPound and
 * pound, and a new entry has to pick the right one.
 */
#pragma once

#include "units/tables/Space.h"

namespace Mensura::Detail::Tables {

// The base of the masses is the kilogram and not the gram, so a bare number of 1 means 1 kg.
constexpr auto kilogram = Mass{1};
constexpr auto gram = 0.001 * kilogram;
// At 500 g this is about 10 % heavier than the avoirdupois pound of 453.59237 g, so the two can't
// be exchanged.
constexpr auto metricPound = 500 * gram;  // also the pound of density, mass flow and viscosity
// The grain is common to the avoirdupois and troy systems, which is why both pounds below are
// whole multiples of it.
constexpr auto grain = 0.06479891 * gram;
// 7000 * 0.06479891 g gives exactly 453.59237 g.
constexpr auto pound = 7000 * grain;
// 5760 * 0.06479891 g gives 373.2417216 g, lighter than the avoirdupois pound.
constexpr auto troyPound = 5760 * grain;
// A sixteenth of 7000 grains is 437.5 grains, or 28.349523125 g.
constexpr auto ounce = pound / 16;
// The troy pound has 12 ounces and not 16, so its ounce is the heavier one: 480 grains, or
// 31.1034768 g.
constexpr auto troyOunce = troyPound / 12;
constexpr auto shortTon = 2000 * pound;
constexpr auto dalton = 1.6609021e-27 * kilogram;

// The plain symbol "lb" belongs to the metric pound of 500 g, while the avoirdupois pound is
// written "lb av". The kilogram leads the table, so the prefixed grams have no kilo line of their
// own. The two carats differ too: 3 grains are 0.19439673 g, the metric carat is 0.2 g. A
// pennyweight is 480 / 20 = 24 grains, and a tola is 0.375 * 480 = 180 grains.
constexpr Unit kMass[] = {
    {kilogram, u"kilogram|grave", u"千克", {u"kg", u"㎏"}},
    {gram, u"gram", u"克", {u"g"}},
    {yotta * gram, u"yottagram", u"尧克", {u"Yg"}},
    {zetta * gram, u"zettagram", u"泽克", {u"Zg"}},
    {exa * gram, u"exagram", u"艾克", {u"Eg"}},
    {peta * gram, u"petagram", u"拍克", {u"Pg"}},
    {tera * gram, u"teragram", u"太克", {u"Tg"}},
    {giga * gram, u"gigagram", u"吉克", {u"Gg"}},
    {mega * gram, u"megagram", u"兆克", {u"Mg"}},
    {hecto * gram, u"hectogram", u"百克", {u"hg"}},
    {deca * gram, u"decagram|dekagram", u"十克", {u"dag"}},
    {deci * gram, u"decigram", u"分克", {u"dg"}},
    {centi * gram, u"centigram", u"厘克", {u"cg"}},
    {milli * gram, u"milligram", u"毫克", {u"mg", u"㎎"}},
    {micro * gram, u"microgram", u"微克", {u"µg", u"ug", u"㎍"}},
    {nano * gram, u"nanogram", u"纳克", {u"ng"}},
    {pico * gram, u"picogram", u"皮克", {u"pg"}},
    {femto * gram, u"femtogram", u"飞克", {u"fg"}},
    {atto * gram, u"attogram", u"阿克", {u"ag"}},
    {zepto * gram, u"zeptogram", u"仄克", {u"zg"}},
    {yocto * gram, u"yoctogram", u"幺克", {u"yg"}},
    {metricPound, u"pound (meter)|pound (metre)", u"磅（米制）|英磅（米制）", {u"lb"}},
    {pound, u"pound|pound (avoirdupois)", u"磅|英磅", {u"lb av", u"#|♯"}},
    {troyPound, u"pound (troy)", u"金衡制磅|金衡制英磅|磅（金衡制）|英磅（金衡制）", {u"lb t"}},
    {ounce, u"ounce (avoirdupois)", u"重量盎司|盎司", {u"oz av"}},
    {troyOunce,
     u"ounce (apothecary; troy)|ounce (apothecary)|ounce (troy)",
     u"金衡制盎司|盎司（金衡制）",
     {u"oz t"}},
    {14 * pound, u"stone", u"石|英石", {u"st"}},
    {shortTon, u"short ton", u"短吨", {u"sh tn"}},
    {2240 * pound, u"long ton", u"长吨", {u"long tn"}},
    {3 * grain, u"carat", u"克拉", {u"kt"}},
    {0.2 * gram, u"carat (metric)", u"克拉（米制）", {u"ct"}},
    {27 * grain, u"dram (avoirdupois)", u"特拉姆", {u"dr av"}},
    {60 * grain,
     u"dram (apothecary; troy)|dram (apothecary)|dram (troy)",
     u"特拉姆（金衡制）|金衡制特拉姆",
     {u"dr t"}},
    {troyOunce / 20, u"pennyweight", u"本尼威特", {u"pwt", u"dwt"}},
    {50 * gram, u"tael", u"两"},
    {0.375 * troyOunce, u"tola", u"拖拉"},
    {112 * pound,
     u"long hundredweight|hundredweight (long)",
     u"长英担|英担",
     {u"long cwt", u"cwt"}},
    {100 * pound,
     u"short hundredweight|hundredweight (short)|cental",
     u"短英担|一百磅",
     {u"sh cwt"}},
    {grain, u"grain", u"格令", {u"gr"}},
    {0.05 * gram, u"pearl grain", u"珍珠克拉"},
    {dalton, u"dalton|unified atomic mass unit", u"道尔顿", {u"Da"}},
    {1000 * dalton, u"kilodalton", u"千道尔顿", {u"kDa"}},
};

// This pound is the avoirdupois one, not metricPound: 0.45359237 kg / 0.3048 m gives
// 1.488163943569554 kg/m.
constexpr Unit kLinearWeight[] = {
    {kilogram / meter,
     u"kilogram per meter|kilogram per metre",
     u"千克每米|千克/米",
     {u"kg/m|kg·m⁻¹"}},
    {1.488163943569554 * (kilogram / meter),
     u"pound per foot",
     u"英磅每英尺|英磅/英尺|磅每英尺|磅/英尺",
     {u"lb av/ft|lb av·ft⁻¹"}},
};

// Amount is a base of its own, so moles can't be mixed with masses in one group.
constexpr auto mole = Amount{1};

constexpr Unit kAmountOfSubstance[] = {
    {mole, u"mole", u"摩尔", {u"mol", u"㏖"}},
    {yotta * mole, u"yottamole", u"尧摩尔", {u"Ymol"}},
    {zetta * mole, u"zettamole", u"泽摩尔", {u"Zmol"}},
    {exa * mole, u"examole", u"艾摩尔", {u"Emol"}},
    {peta * mole, u"petamole", u"拍摩尔", {u"Pmol"}},
    {tera * mole, u"teramole", u"太摩尔", {u"Tmol"}},
    {giga * mole, u"gigamole", u"吉摩尔", {u"Gmol"}},
    {mega * mole, u"megamole", u"兆摩尔", {u"Mmol"}},
    {kilo * mole, u"kilomole", u"千摩尔", {u"kmol"}},
    {hecto * mole, u"hectomole", u"百摩尔", {u"hmol"}},
    {deca * mole, u"decamole|dekamole", u"十摩尔", {u"damol"}},
    {deci * mole, u"decimole", u"分摩尔", {u"dmol"}},
    {centi * mole, u"centimole", u"厘摩尔", {u"cmol"}},
    {milli * mole, u"millimole", u"毫摩尔", {u"mmol"}},
    {micro * mole, u"micromole", u"微摩尔", {u"µmol", u"umol"}},
    {nano * mole, u"nanomole", u"纳摩尔", {u"nmol"}},
    {pico * mole, u"picomole", u"皮摩尔", {u"pmol"}},
    {femto * mole, u"femtomole", u"飞摩尔", {u"fmol"}},
    {atto * mole, u"attomole", u"阿摩尔", {u"amol"}},
    {zepto * mole, u"zeptomole", u"仄摩尔", {u"zmol"}},
    {yocto * mole, u"yoctomole", u"幺摩尔", {u"ymol"}},
};

// For the square inch the divisor is 0.0254² m², so 1 g/in² comes to about 1.55 kg/m².
constexpr Unit kAreaDensity[] = {
    {gram / squareMeter,
     u"gram per square meter|gram per square metre",
     u"克每平方米|克/平方米",
     {u"g/sq m", u"g/m²|g/(m2)|g/(m^2)|g·m⁻²"}},
    {gram / square(inch),
     u"gram per square inch|gram per inch squared",
     u"克每平方英寸",
     {u"g/ sq in", u"g/in²|g/(in2)|g/(in^2)|g·in⁻²"}},
};

// Each factor restates the volume in liters. A deciliter is 0.1 L, so 1 ng/dL is 1e-9 / 0.1 = 1e-8
// g/L; a microliter is 1e-6 L, so 1 ng/µL is 1e-9 / 1e-6 = 0.001 g/L.
constexpr Unit kConcentration[] = {
    {1e-9 * gram / liter,
     u"nanogram per liter|nanogram per litre",
     u"纳克每升|纳克/升",
     {u"ng/L|ng/l|ng·L⁻¹|ng·l⁻¹"}},
    {1e-8 * gram / liter,
     u"nanogram per deciliter|nanogram per decilitre",
     u"纳克每分升|纳克/分升",
     {u"ng/dL|ng/dl|ng·dL⁻¹|ng·dl⁻¹"}},
    {1e-6 * gram / liter,
     u"nanogram per milliliter|nanogram per millilitre",
     u"纳克每毫升|纳克/毫升",
     {u"ng/mL|ng/ml|ng·mL⁻¹|ng·ml⁻¹"}},
    {0.001 * gram / liter,
     u"nanogram per microliter|nanogram per microlitre",
     u"纳克每微升|纳克/微升",
     {u"ng/µL|ng/µl|ng·µL⁻¹|ng·µl⁻¹", u"ng/uL|ng/ul|ng·uL⁻¹|ng·ul⁻¹"}},
};

constexpr auto partPerMillion = Ratio{1e-6};

// One part per billion is 0.001 * 1e-6 = 1e-9, so "billion" has the short scale's meaning of 1e9.
constexpr Unit kPartsPer[] = {
    {partPerMillion, u"part per million", u"份每百万|份/百万", {u"ppm", u"㏙"}},
    {0.001 * partPerMillion, u"part per billion", u"份每十亿|份/十亿", {u"ppb"}},
};

// The pounds here are metricPound, so a pound per gallon is 0.5 kg / 0.003785411784 m³, about
// 132.09 kg/m³; the ounce is the avoirdupois one. The gallon is the U.S. fluid gallon. A milligram
// per milliliter equals a gram per liter, as both parts of the fraction shrink by 1000.
constexpr Unit kDensity[] = {
    {kilogram / cubicMeter,
     u"kilogram per cubic meter|kilogram per cubic metre",
     u"千克每立方米|千克/立方米",
     {u"kg/m³|kg·m⁻³", u"kg/cu m"}},
    {kilogram / liter,
     u"kilogram per liter|kilogram per litre",
     u"千克每升|千克/升",
     {u"kg/L|kg·L⁻¹|kg/l|kg·l⁻¹"}},
    {0.001 * (kilogram / liter),
     u"gram per liter|gram per litre",
     u"克每升|克/升",
     {u"g/L|g·L⁻¹|g/l|g·l⁻¹"}},
    {1e-6 * gram / (0.001 * liter),
     u"microgram per milliliter|microgram per millilitre",
     u"微克每毫升|微克/毫升",
     {u"µg/mL|µg·mL⁻¹|µg/ml|µg·ml⁻¹", u"ug/mL|ug·mL⁻¹|ug/ml|ug·ml⁻¹"}},
    {0.001 * gram / (0.001 * liter),
     u"milligram per milliliter|milligram per millilitre",
     u"毫克每毫升|毫克/毫升",
     {u"mg/mL|mg·mL⁻¹|mg/ml|mg·ml⁻¹"}},
    {metricPound / usGallon, u"pound per gallon", u"英镑每加仑"},
    {ounce / usGallon, u"ounce per gallon", u"盎司每加仑"},
    {metricPound / cubicFoot, u"pound per cubic foot", u"英镑每立方英尺"},
    {metricPound / cubicInch, u"pound per cubic inch", u"英镑每立方英寸"},
};

}  // namespace Mensura::Detail::Tables
