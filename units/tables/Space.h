/*
 * Defines lengths, areas, volumes and angles as compile-time quantities and lists them in tables
 * with their English and Chinese spellings. Lengths grow from meter, areas and volumes from square
 * and cube of those lengths, and angles from a Ratio of 1. A change to foot or inch therefore also
 * moves the areas and volumes made from them, and the densities in other tables. Order matters,
 * since a constexpr value can only use what is already defined above it. In a spelling list the
 * parts stand between bars, the written one first.
 */
#pragma once

#include "units/tables/Unit.h"

namespace Mensura::Detail::Tables {

// A plain number still gets an entry, with the factor 1 and names in both languages but no list of
// symbols.
constexpr Unit kDimensionless[] = {
    {Ratio{1}, nameOnly(u"unitless", u"无量纲")},
};

// The number in a Length counts meters, so the factors below can be read directly as meters.
constexpr auto meter = Length{1};
// The international foot is exactly 0.3048 m. Inch, yard, chain, mile and many others follow from
// it, so it is the one place where their size is set.
constexpr auto foot = 0.3048 * meter;
// 0.3048 / 12 gives 0.0254 m.
constexpr auto inch = foot / 12;
// The U.S. survey foot is 1200/3937 m, about two millionths longer than foot. The gap looks
// negligible but adds up to some 3.2 mm per mile, so survey units have to be derived from this
// value and not from foot.
constexpr auto surveyFoot = 0.3048006096012192 * meter;
constexpr auto yard = 3 * foot;
// 66 * 0.3048 gives 20.1168 m. The acre, the link and the furlong are defined through the chain.
constexpr auto chain = 66 * foot;
// Ten chains are 660 feet, or 201.168 m, so eight furlongs make a mile.
constexpr auto furlong = 10 * chain;
// 5280 * 0.3048 gives 1609.344 m.
constexpr auto mile = 5280 * foot;
// About 1609.3472 m, against 1609.344 m for mile. The table lists it both as the survey mile and
// as the statute mile.
constexpr auto surveyMile = 5280 * surveyFoot;
// Fixed in meters and independent of foot, unlike the admiralty mile below.
constexpr auto nauticalMile = 1852 * meter;
// 6080 * 0.3048 gives 1853.184 m, which is 1.184 m longer than nauticalMile.
constexpr auto admiraltyMile = 6080 * foot;
// The same length as a micrometer, named so that the square micron can be built from it.
constexpr auto micron = 1e-6 * meter;
constexpr auto angstrom = 1e-10 * meter;
// The literal is too large for a 32-bit int, so the language gives it a wider integer type without
// a suffix.
constexpr auto astronomicalUnit = 149597870691 * meter;
// A tenth of the nautical mile, 185.2 m.
constexpr auto cable = nauticalMile / 10;
// 18 * 0.0254 gives 0.4572 m.
constexpr auto cubit = 18 * inch;
constexpr auto fathom = 1.8288000000000029 * meter;
// Four inches, or 0.1016 m.
constexpr auto hand = 4 * inch;
// The speed of light, 299792458 m/s, times the 31557600 seconds of a year of 365.25 days.
constexpr auto lightYear = 9460730472580800 * meter;
// Six inches, or 0.1524 m. The span for cloth in kLength is a separate entry of nine inches, and
// the square and cubic spans use this one.
constexpr auto span = 6 * inch;
// The factor is the number of arcseconds in a radian, 180 * 3600 / π, because a parsec is the
// distance at which one astronomical unit spans one arcsecond. The result is about 3.0857e16 m.
constexpr auto parsec = 206264.8062 * astronomicalUnit;
// Three nautical miles, 5556 m, as opposed to the 4828.032 m of the land league below.
constexpr auto nauticalLeague = 3 * nauticalMile;
constexpr auto league = 3 * mile;
// A thousandth of an inch, 0.0254 mm. It isn't a millimeter, nor the Scandinavian mil of 10000 m
// in kLength.
constexpr auto mil = 0.001 * inch;
// A hundredth of a chain is 0.66 foot, or 0.201168 m.
constexpr auto link = chain / 100;
// 2.5 feet are 30 inches, or 0.762 m.
constexpr auto pace = 2.5 * foot;
constexpr auto palm = 3 * inch;
// 16.5 feet are 5.0292 m, a quarter of a chain.
constexpr auto rod = 16.5 * foot;
constexpr auto rope = 20 * foot;
constexpr auto skein = 360 * foot;
// A hundredth of an inch, so a caliber is ten mils, or 0.254 mm.
constexpr auto caliber = 0.01 * inch;
// Built on surveyFoot so that its square and cube keep the survey size as well.
constexpr auto surveyYard = 3 * surveyFoot;
// 36.576 m is 40 yards of 0.9144 m.
constexpr auto bolt = 36.576 * meter;

// The inch carries the combined notations of feet and inches besides its own symbols. Wherever
// spellings differ between the languages, both() takes the English list first and the Chinese
// second. The national feet differ only from the fourth decimal on, so their qualifiers must stay
// in the spelling to tell them apart. Case matters as well: "nm" is the nanometer and "NM" the
// nautical mile. Ramsden's chain has 100 feet, not 66, which makes his link exactly one foot.
constexpr Unit kLength[] = {
    {meter, u"meter|metre", u"米", {u"m"}},
    {yotta * meter, u"yottameter|yottametre", u"尧米", {u"Ym"}},
    {zetta * meter, u"zettameter|zettametre", u"泽米", {u"Zm"}},
    {exa * meter, u"exameter|exametre", u"艾米", {u"Em"}},
    {peta * meter, u"petameter|petametre", u"拍米", {u"Pm"}},
    {tera * meter, u"terameter|terametre", u"太米", {u"Tm"}},
    {giga * meter, u"gigameter|gigametre", u"吉米|千兆米", {u"Gm"}},
    {mega * meter, u"megameter|megametre", u"兆米", {u"Mm"}},
    {kilo * meter, u"kilometer|kilometre", u"千米", {u"km", u"㎞"}},
    {hecto * meter, u"hectometer|hectometre", u"百米", {u"hm"}},
    {deca * meter, u"decameter|dekameter|decametre|dekametre", u"十米", {u"dam"}},
    {deci * meter, u"decimeter|decimetre", u"分米", {u"dm"}},
    {centi * meter, u"centimeter|centimetre", u"厘米", {u"cm", u"㎝"}},
    {milli * meter, u"millimeter|millimetre", u"毫米", {u"mm", u"㎜"}},
    {micro * meter, u"micrometer|micrometre", u"微米", {u"µm", u"um", u"㎛"}},
    {nano * meter, u"nanometer|nanometre", u"纳米", {u"nm", u"㎚"}},
    {pico * meter, u"picometer|picometre", u"皮米|可米", {u"pm"}},
    {femto * meter, u"femtometer|femtometre", u"飞米|千万亿分之一公尺", {u"fm", u"㎙"}},
    {atto * meter, u"attometer|attometre", u"阿米", {u"am"}},
    {zepto * meter, u"zeptometer|zeptometre", u"仄米", {u"zm"}},
    {yocto * meter, u"yoctometer|yoctometre", u"幺米", {u"ym"}},
    {inch,
     u"inch",
     u"英寸",
     {u"in", u"㏌", tight(u"″"), feetInches, feetDashInches, feetFraction, feetDashFraction,
      inchFraction}},
    {foot, u"foot", u"英尺", {u"ft", tight(u"′")}},
    {0.304799735 * meter,
     u"foot (Benoît)|foot (benoit)|foot (ben)",
     u"英尺（本）",
     {both(u"ft (Ben)", u"ft (本)"), tight(u"′ (Ben)|' (ben)", u"′ (本)|' (本)")}},
    {0.3047972654 * meter,
     u"foot (Clarke's; Cape)|foot (clarke's)|foot (clarke)|foot (cape)",
     u"英尺（克拉克的；开普）|英尺（克拉克的）|英尺（克拉克）|英尺（开普）",
     {both(u"ft (Clarke's; Cape)|ft (clarke's)|ft (clarke)|ft (cape)",
           u"ft（克拉克的；开普）|ft（克拉克的）|ft（克拉克）|ft（开普）"),
      tight(u"′ (Clarke's; Cape)|′ (clarke's)|′ (clarke)|′ (cape)|' (clarke's; cape)|"
            u"' (clarke's)|' (clarke)|' (cape)",
            u"′（克拉克的；开普）|′（克拉克的）|′（克拉克）|′（开普）|'（克拉克的；开普）|"
            u"'（克拉克的）|'（克拉克）|'（开普）")}},
    {0.304799514 * meter,
     u"foot (Indian)",
     u"英尺（印度）",
     {both(u"ft (Indian)", u"ft（印度）"),
      tight(u"′ (Indian)|' (Indian)", u"′（印度）|'（印度）")}},
    {0.30479947 * meter,
     u"foot (Sear's)|foot (sear)",
     u"英尺（sear）",
     {u"ft (Sear's)|ft (sear)", tight(u"′ (Sear's)|′ (sear)|' (Sear's)|' (sear)")}},
    {surveyFoot,
     u"foot (U.S. Survey)|foot (us)|foot (u.s.)|foot (survey)",
     u"英尺（美国 测量）|英尺（美国）|英尺（测量）|测量英尺",
     {both(u"ft (U.S. Survey)|ft (us)|ft (u.s.)|ft (survey)",
           u"ft（美国 测量）|ft（美国）|ft（测量）"),
      tight(u"′ (U.S. Survey)|′ (us)|′ (u.s.)|′ (survey)|' (U.S. Survey)|' (us)|' (u.s.)|"
            u"' (survey)",
            u"′（美国 测量）|′（美国）|′（测量）|'（美国 测量）|'（美国）|'（测量）")}},
    {yard, u"yard", u"码", {u"yd"}},
    {chain, u"chain", u"测链", {u"ch"}},
    {100 * foot,
     u"chain (Ramsden's; Engineer's)|chain (ramsden's)|chain (ramsden)|"
     u"chain (engineer's)|chain (engineer)",
     u"chain（拉姆斯登的；工程师的）|chain（拉姆斯登的）|chain（拉姆斯登）|"
     u"chain（工程师的）|chain（工程师）",
     {both(u"ch (Ramsden's; Engineer's)|ch (ramsden's)|ch (ramsden)|ch (engineer's)|ch (engineer)",
           u"ch （拉姆斯登的；工程师的）|ch（拉姆斯登的）|ch（拉姆斯登）|ch（工程师的）|"
           u"ch（工程师）")}},
    {furlong, u"furlong", u"浪|弗隆", {u"fur"}},
    {mile, u"mile", u"英里", {u"mi"}},
    {6082 * foot, u"geographical mile", u"地理英里", {both(u"mi (geographical)", u"mi (地理)")}},
    {surveyMile,
     u"mile (U.S. Survey)|mile (u.s.)|mile (us)|mile (survey)|survey mile",
     u"测量英里|英里（美国）|英里（美国 测量）|英里（测量）",
     {both(u"mi (U.S. Survey)|mi (u.s.)|mi (us)|mi (Survey)",
           u"mi（美国 测量）|mi（美国）|mi（测量）")}},
    {nauticalMile, u"nautical mile|mile (nautical)", u"海里", {u"NM", u"nmi", u"n mile"}},
    {surveyMile, u"statute mile", u"英里规约", {both(u"mi (statute)", u"mi（规约）")}},
    {admiraltyMile,
     u"nautical mile (admiralty)",
     u"海里（英国）|海里（英国海军部）",
     {u"NM (Adm)", u"nmi (Adm)", u"nm (Adm)", u"n mile (Adm)"}},
    {micron, u"micron", u"微米", {u"µ", u"u"}},
    {1e-6 * inch, u"microinch", u"微英寸", {u"µin", u"uin"}},
    {angstrom, u"ångström|angstrom", u"埃", {u"Å"}},
    {astronomicalUnit, u"astronomical unit", u"天文单位", {u"AU", u"㍳"}},
    {cable, u"cable|cable length|cable's length", u"链"},
    {cubit, u"cubit", u"腕尺"},
    {fathom, u"fathom", u"拓|英寻", {u"fath"}},
    {hand, u"hand", u"掌宽"},
    {lightYear,
     u"light‐year|light year|light-year|light‒year|light—year",
     u"光年",
     {u"ly", u"l.y."}},
    {span, u"span", u"掌距"},
    {9 * inch, u"span (cloth)", u"掌距（衣服）"},
    {parsec, u"parsec", u"秒差距", {u"pc", u"㍶"}},
    {nauticalLeague, u"nautical league|league (nautical)", u"海里格", {u"NL", u"nl"}},
    {league, u"league|league (statute)", u"里格", {u"lea"}},
    {mil, u"mil", u"密耳", {u"thou", u"mil", u"㏕"}},
    {10000 * meter,
     u"mil (Sweden and Norway)|mil (sweden)|mil (norway)",
     u"密耳（瑞典和挪威）|密耳（瑞典）|密耳（挪威）",
     {u"thou (Sweden and Norway)|thou (sweden)|thou (norway)|thou（瑞典）|thou（挪威）",
      both(u"mil (Sweden and Norway)|mil (sweden)|mil (norway)",
           u"mil（瑞典和挪威）|mil（瑞典）|mil（挪威）")}},
    {link, u"link", u"环节", {u"lnk", u"l.", u"li.", u"lnk."}},
    {foot,
     u"link (Ramsden's; Engineer's)|link (ramsden; engineer)|link (ramsden's)|"
     u"link (ramsden)|link (engineer's)|link (engineer)",
     u"令（拉姆斯登的；工程师的）|令（拉姆斯登的）|令（拉姆斯登）|令（工程师的）|"
     u"令（工程师）|令（拉姆斯登；工程师）",
     {both(u"lnk (Ramsden's; Engineer's)|lnk (ramsden; engineer)|lnk (ramsden's)|"
           u"lnk (ramsden)|lnk (engineer's)|lnk (engineer)",
           u"lnk（拉姆斯登的；工程师的）|lnk（拉姆斯登；工程师）|lnk（拉姆斯登的）|"
           u"lnk（拉姆斯登）|lnk（工程师的）|lnk（工程师）")}},
    {pace, u"pace", u"步"},
    {palm, u"palm", u"手掌|一掌宽"},
    {rod, u"rod", u"杆", {u"rd", u"pole", u"perch"}},
    {rope, u"rope", u"绳", {u"rope"}},
    {skein, u"skein", u"束"},
    {caliber, u"caliber", u"口径"},
    {surveyFoot / 12, u"survey inch", u"测量英寸"},
    {surveyYard, u"survey yard", u"测量码"},
    {16.5 * surveyFoot, u"survey rod", u"测量杆"},
    {bolt, u"bolt", u"匹"},
};

// square() multiplies the dimension along with the number, so an area can't be put in a table of
// lengths unnoticed.
constexpr auto squareMeter = square(meter);
// 0.3048² gives 0.09290304 m². The light tables divide by it as well.
constexpr auto squareFoot = square(foot);
// Ten square chains are 10 * 66² = 43560 square feet, or 4046.8564224 m².
constexpr auto acre = 10 * square(chain);
// The factor is the square of 0.01, not 0.01 itself.
constexpr auto squareCentimeter = 1e-4 * squareMeter;
// The area of a circle one mil across: π/4 times the square of its diameter, about 5.067e-10 m².
constexpr auto circularMil = 0.7853981633974483 * square(mil);

// Metric prefixes are squared here: a square millimeter is 0.001² = 1e-6 m², and a square
// gigameter is (1e9)² = 1e18 m². The prefix thus can't be applied directly to squareMeter. A
// township is six survey miles on each side, hence 36 squares. The survey acre is ten square
// chains measured in survey feet, about 0.016 m² larger than acre. "m²|m2|m^2" is one symbol with
// three spellings, whereas "sq m" is a symbol of its own.
constexpr Unit kArea[] = {
    {squareMeter, u"square meter", u"平方米", {u"m²|m2|m^2", u"sq m", u"㎡"}},
    {square(inch), u"square inch", u"平方英寸", {u"sq in", u"in²|in2|in^2"}},
    {squareFoot, u"square foot", u"平方英尺", {u"sq ft", u"ft²|ft2|ft^2", u"sf|SF"}},
    {square(yard), u"square yard", u"平方码", {u"sq yd", u"yd²|yd2|yd^2"}},
    {acre, u"acre", u"英亩", {u"ac"}},
    {square(mile), u"section", u"平方英里"},
    {36 * square(surveyMile), u"township", u"平方六英里", {u"twp"}},
    {10000 * squareMeter, u"hectare", u"公顷", {u"ha", u"㏊"}},
    {1e6 * squareMeter,
     u"square kilometer|square kilometre",
     u"平方千米",
     {u"km²|km2|km^2", u"sq km", u"㎢"}},
    {square(mile), u"square mile", u"平方英里", {u"sq mi", u"mi²|mi2|mi^2"}},
    {squareCentimeter,
     u"square centimeter|square centimetre",
     u"平方厘米",
     {u"cm²|cm2|cm^2", u"sq cm", u"㎠"}},
    {1e-6 * squareMeter,
     u"square millimeter|square millimetre",
     u"平方毫米",
     {u"mm²|mm2|mm^2", u"sq mm", u"㎟"}},
    {circularMil, u"circular mil|circular thou", u"圆密耳", {u"cmil", u"circ mil"}},
    {1000 * circularMil,
     u"kilo‐circular mil|kilo circular thou|kilo circular mil|kilo‐circular thou|"
     u"kilo-circular mil|kilo-circular thou",
     u"千圆密耳",
     {u"kcmil"}},
    {100 * squareMeter, u"are", u"公亩", {u"a"}},
    {1e-28 * squareMeter, u"barn", u"靶恩", {u"b"}},
    {squareMeter, u"centare|centiare", u"平方公尺"},
    {square(angstrom), u"square angstrom", u"平方埃", {u"sq Å", u"Å²|Å2|Å^2"}},
    {square(bolt), u"square bolt", u"平方匹"},
    {square(cable), u"square cable", u"平方链"},
    {square(caliber), u"square caliber", u"平方口径"},
    {square(cubit), u"square cubit", u"平方腕尺"},
    {0.01 * squareMeter,
     u"square decimeter|square decimetre",
     u"平方分米",
     {u"dm²|dm2|dm^2", u"sq dm"}},
    {square(fathom), u"square fathom", u"平方拓|平方英寻"},
    {square(furlong), u"square furlong", u"平方浪|平方弗隆", {u"sq fur", u"fur²|fur2|fur^2"}},
    {1e18 * squareMeter,
     u"square gigameter|square gigametre",
     u"平方百万公里",
     {u"Gm²|Gm2|Gm^2", u"sq Gm"}},
    {square(hand), u"square hand", u"平方掌宽"},
    {square(nauticalLeague),
     u"square nautical league|square league (nautical)",
     u"平方海里格",
     {u"sq NL", u"sq nl", u"NL²|NL2|NL^2", u"nl²|nl2|nl^2"}},
    {square(league),
     u"square league (statute)|square league",
     u"平方里格",
     {u"sq lea", u"lea²|lea2|lea^2"}},
    {square(lightYear),
     u"square light‐year|square light-year|square light year",
     u"平方光年",
     {u"sq ly", u"sq l.y.", u"ly²|ly2|ly^2", u"l.y.²|l.y.2|l.y.^2"}},
    {square(link), u"square link", u"平方环节", {u"sq lnk", u"lnk²|lnk2|lnk^2"}},
    {square(micron), u"square micron", u"平方微米", {u"sq µ", u"µ²|µ2|µ^2", u"sq u", u"u²|u2|u^2"}},
    {square(admiraltyMile),
     u"square mile (UK nautical)|square mile (uk)|square mile (u.k.)|square mile (nautical)",
     u"平方海里（英国）|平方海里（英国海军部）",
     {u"sq NM (Adm)", u"sq nmi (Adm)", u"NM² (Adm)|NM2 (Adm)|NM^2 (Adm)",
      u"nmi² (Adm)|nmi2 (Adm)|nmi^2 (Adm)"}},
    {square(surveyMile),
     u"square mile (statute)",
     u"平方法令英里",
     {both(u"sq mi (statute)", u"sq mi（法令）"),
      both(u"mi² (statute)|mi2 (statute)|mi^2 (statute)",
           u"mi²（法令）|mi2（法令）|mi^2（法令）")}},
    {1e-18 * squareMeter, u"square millimicron", u"平方毫微米"},
    {square(pace), u"square pace", u"平方步"},
    {square(palm), u"square palm", u"平方手掌|平方一掌宽"},
    {square(parsec), u"square parsec", u"平方秒差距", {u"sq pc", u"pc²|pc2|pc^2"}},
    {square(rod), u"square perch|square rod|square pole", u"平方杆", {u"sq rd", u"rd²|rd2|rd^2"}},
    {square(rope), u"square rope", u"平方绳"},
    {square(skein), u"square skein", u"平方束"},
    {square(span), u"square span", u"平方掌距"},
    {square(surveyFoot), u"square survey foot", u"平方测量英尺"},
    {square(chain), u"square chain", u"平方测链"},
    {square(mil), u"square mil", u"平方密耳", {u"sq mil"}},
    {square(astronomicalUnit),
     u"square astronomical unit",
     u"平方天文单位",
     {u"sq AU", u"AU²|AU2|AU^2"}},
    {4046.872609874252 * squareMeter, u"survey acre", u"平方英亩"},
    {square(surveyYard), u"square survey yard", u"平方测量码"},
    {inch * foot, u"board", u"板", {u"bd"}},
    {192 * (inch * foot), u"cord", u"考得"},
};

// Volumes count cubic meters, so the liter below is 0.001 and not 1.
constexpr auto cubicMeter = cube(meter);
constexpr auto liter = 0.001 * cubicMeter;
constexpr auto cubicCentimeter = 1e-6 * cubicMeter;
// Equal to cubicCentimeter; spoons and cups are written in terms of this one.
constexpr auto milliliter = 1e-6 * cubicMeter;
// The imperial gallon is fixed in liters, while the U.S. gallon below rests on the inch.
constexpr auto imperialGallon = 4.54609 * liter;
// 4.54609 L / 160 gives 28.4130625 mL. The imperial gallon has 160 ounces and the U.S. gallon 128,
// so the two ounces differ by about 4 %.
constexpr auto imperialFluidOunce = imperialGallon / 160;
constexpr auto cubicInch = cube(inch);
// 231 * 0.0254³ m³ gives 3.785411784 L.
constexpr auto usGallon = 231 * cubicInch;
// 3.785411784 L / 128 gives 29.5735295625 mL, slightly more than the imperial ounce although the
// gallon is smaller.
constexpr auto usFluidOunce = usGallon / 128;
// The level U.S. bushel of 2150.42 cubic inches, about 35.239 L, is the root of the dry measures
// below.
constexpr auto dryBushel = 2150.42 * cubicInch;
// An eighth of a bushel is 268.8025 cubic inches, about 4.405 L. It is some 16 % more than
// usGallon, so dry and fluid quarts and pints must not share a base.
constexpr auto dryGallon = dryBushel / 8;
// 0.3048³ gives 0.028316846592 m³, or 1728 cubic inches.
constexpr auto cubicFoot = cube(foot);
// An eighth of the fluid gallon is 16 U.S. fluid ounces, about 473.18 mL.
constexpr auto usPint = usGallon / 8;
// Five imperial ounces, about 142.07 mL, while the U.S. gill in kVolume has four U.S. ounces.
constexpr auto imperialGill = 5 * imperialFluidOunce;
// 36 * 4.54609 L gives 163.65924 L. The imperial hogshead is twice this.
constexpr auto imperialBarrel = 36 * imperialGallon;
// This is the barrel for fluids in general, about 119.24 L. The petroleum barrel in kVolume has 42
// gallons instead.
constexpr auto usBarrel = 31.5 * usGallon;
// A quarter of the bushel, which equals two dry gallons.
constexpr auto dryPeck = dryBushel / 4;
// An area times a length gives a volume: one acre covered one foot deep, about 1233.48 m³.
constexpr auto acreFoot = acre * foot;
// A twelfth of the acre-foot, about 102.79 m³.
constexpr auto acreInch = acre * inch;

constexpr Unit kVolume[] = {
    {liter, u"liter|litre", u"升", {u"L|l"}},
    {cubicCentimeter,
     u"cubic centimeter|cubic centimetre",
     u"立方厘米",
     {u"cm³|cm3|cm^3", u"cu cm", u"㎤", u"cc|㏄"}},
    {15 * milliliter, u"tablespoon", u"大汤匙", {u"tbsp"}},
    {imperialFluidOunce / 2,
     u"tablespoon (Canadian)",
     u"大汤匙（加拿大）",
     {both(u"tbsp (Canadian)", u"tbsp（加拿大）")}},
    {usFluidOunce / 2,
     u"tablespoon (U.S.)|tablespoon (us)",
     u"大汤匙（美国）",
     {both(u"tbsp (U.S.)|tbsp (us)", u"tbsp（美国）")}},
    {imperialFluidOunce,
     u"fluid ounce (imperial)|fluid ounce (imp)",
     u"液量盎斯（皇制）",
     {u"fl oz (Imp)", u"fluid oz (Imp)", u"fl ounce (Imp)"}},
    {usFluidOunce,
     u"fluid ounce (U.S.)|fluid ounce (US)",
     u"液量盎斯（美国）",
     {u"US fl oz", u"US fluid oz", u"US fl ounce"}},
    {250 * milliliter, u"cup", u"杯", {u"c"}},
    {8 * imperialFluidOunce, u"cup (Canadian)", u"杯（加拿大）", {u"c (CA)"}},
    {8 * usFluidOunce, u"cup (U.S.)|cup (us)", u"杯（美国）", {u"c (US)"}},
    {imperialGallon / 4, u"quart (imperial)|quart (imp)", u"夸脱（黄制）", {u"qt (Imp)"}},
    {usGallon / 4,
     u"quart (U.S. fluid)|quart (us fluid)|quart (fluid)|quart",
     u"液体夸脱|夸脱（美国 液体）|夸脱（液体）|夸脱",
     {both(u"qt (US fluid)|qt (fluid)|qt", u"qt（美国 液体）|qt（液体）")}},
    {dryGallon / 4,
     u"quart (U.S. dry)|quart (us dry)|quart (dry)",
     u"干夸脱|夸脱（干）",
     {both(u"qt (US dry)|qt (dry)", u"qt（美国 干）|qt（干）")}},
    {imperialGallon, u"gallon (imperial)|gallon (imp)", u"加仑（黄制）", {u"gal (Imp)"}},
    {usGallon,
     u"gallon (U.S. fluid; Wine)|gallon (u.s. fluid)|gallon (us fluid|gallon (wine)|"
     u"gallon (fluid)|gallon (fluid; wine)|gallon",
     u"加仑|加仑（美国 液体；酒）|加仑（美国 液体）|加仑（液体）|加仑（酒）|液体加仑",
     {both(u"gal (US fluid)|gal (US wine)|gal (fluid)|gal (wine)|gal|gal (US)",
           u"gal|gal（酒）|gal（液体）")}},
    {dryGallon,
     u"gallon (U.S. dry)|gallon (us dry)|gallon (dry)",
     u"干加仑|加仑（美国 干）|加仑（干）",
     {u"gal (US dry)|gal (dry)|gal（干）"}},
    {282 * cubicInch, u"beer gallon", u"啤酒加仑", {u"beer gal"}},
    {8 * imperialGallon, u"bushel (imperial)|bushel (imp)", u"蒲式耳（黄制）", {u"bu (Imp)"}},
    {dryBushel,
     u"bushel (U.S. dry level)|bushel (us dry level)|bushel (dry level)",
     u"蒲式耳（U.S. dry level）",
     {u"bu (US lvl)"}},
    {1.25 * dryBushel,
     u"bushel (U.S. dry heaped)|bushel (us dry heaped)|bushel (dry heaped)",
     u"蒲式耳（U.S. dry heaped）",
     {u"bu (US)"}},
    {0.01 * liter, u"centiliter|centilitre", u"厘升", {u"cL|cl"}},
    {cubicFoot, u"cubic foot", u"立方英尺", {u"cu ft", u"ft³|ft3|ft^3", u"cf"}},
    {cubicInch, u"cubic inch", u"立方英寸", {u"cu in", u"in³|in3|in^3"}},
    {cubicMeter,
     u"cubic meter|cubic metre|stere|stère",
     u"立方米|立方公尺,",
     {u"m³|m3|m^3", u"cu m", u"㎥", u"㎥"}},
    {cube(yard), u"cubic yard", u"立方码", {u"cu yd", u"yd³|yd3|yd^3", u"cy"}},
    {usFluidOunce / 8, u"fluid dram", u"液体打兰", {u"fl dr"}},
    {1e-6 * liter, u"microliter|microlitre", u"微升", {u"µL|µl", u"uL|ul", u"㎕"}},
    {milliliter, u"milliliter|millilitre", u"毫升", {u"mL|ml"}},
    {imperialGallon / 8, u"pint (imperial)|pint (imp)", u"品脱（皇制）", {u"pt (Imp)"}},
    {usPint,
     u"pint (U.S. fluid)|pint (us fluid)|pint (fluid)|pint",
     u"美国液体品脱|品脱|液体品脱|品脱（美国 液体）",
     {u"pt (US fl)"}},
    {dryGallon / 8,
     u"pint (U.S. dry)|pint (us dry)|pint (dry)",
     u"美国干品脱|干品脱|品脱（干 ）|品脱（美国 干）",
     {u"pt (US dry)"}},
    {5 * milliliter, u"teaspoon", u"茶匙", {u"tsp"}},
    {imperialFluidOunce / 6, u"teaspoon (Canadian)", u"茶匙（加拿大）", {u"tsp (CA)"}},
    {usFluidOunce / 6, u"teaspoon (U.S.)|teaspoon (us)", u"茶匙（美国）", {u"tsp (US)"}},
    {imperialGill / 24, u"teaspoon (imperial)|teaspoon (imp)", u"茶匙（皇制）", {u"tsp (Imp)"}},
    {1e-9 * cubicMeter,
     u"cubic millimeter|cubic millimetre",
     u"立方毫米",
     {u"mm³|mm3|mm^3", u"cu mm", u"㎣"}},
    {imperialBarrel, u"barrel (imperial)|barrel (imp)", u"桶（皇制）", {u"bl (Imp)", u"bbl (Imp)"}},
    {42 * usGallon, u"barrel (petroleum)", u"桶|桶（石油）", {u"bl", u"bbl"}},
    {3.28125 * dryBushel,
     u"barrel (U.S. dry)|barrel (us dry)|barrel (dry)",
     u"干桶|桶（干 ）|桶（美国 干）",
     {u"bl (US)", u"bbl (US)"}},
    {usBarrel,
     u"barrel (U.S. fluid)|barrel (us fluid)|barrel (fluid)",
     u"液体桶|桶（液体）|桶（美国 液体）",
     {u"fl bl (US)", u"fl bbl (US)"}},
    {144 * cubicInch,
     u"board‐foot|board-foot|board foot",
     u"板英尺",
     {u"fbm", u"b.f.", u"B.F.", u"db.", u"ft.", u"bf", u"bf."}},
    {0.1 * cubicMeter, u"decistere", u"分立方米"},
    {10 * liter, u"dekaliter|decaliter|dekalitre|decalitre", u"十升", {u"daL|dal"}},
    {10 * cubicMeter, u"dekastere|decastere", u"十立方米|十立方公尺"},
    {3.6967e-6 * cubicMeter, u"dram", u"特拉姆", {u"dr"}},
    {9 * usGallon, u"firkin", u"费尔金"},
    {cube(angstrom), u"cubic ångström|cubic angstrom", u"立方埃", {u"cu Å", u"Å³|Å3|Å^3"}},
    {cube(astronomicalUnit),
     u"cubic astronomical unit",
     u"立方天文单位",
     {u"cu AU", u"AU³|AU3|AU^3"}},
    {cube(bolt), u"cubic bolt", u"立方匹"},
    {cube(cable), u"cubic cable", u"立方链"},
    {cube(caliber), u"cubic caliber", u"立方口径"},
    {cube(chain), u"cubic chain", u"立方测链", {u"cu ch", u"ch³|ch3|ch^3"}},
    {cube(cubit), u"cubic cubit", u"立方腕尺"},
    {cube(fathom), u"cubic fathom", u"拓", {u"cu fm", u"fm³|fm3|fm^3"}},
    {cube(furlong), u"cubic furlong", u"立方浪|立方弗隆", {u"cu fur", u"fur³|fur3|fur^3"}},
    {1e27 * cubicMeter,
     u"cubic gigameter|cubic gigametre",
     u"立方吉公里|立方咖公里",
     {u"Gm³|Gm3|Gm^3", u"cu Gm"}},
    {cube(hand), u"cubic hand", u"立方掌宽"},
    {1e6 * cubicMeter,
     u"cubic hectometer|cubic hectometre",
     u"立方百米",
     {u"hm³|hm3|hm^3", u"cu hm"}},
    {cube(nauticalLeague),
     u"cubic nautical league|cubic league (nautical)",
     u"立方海里格",
     {u"cu NL", u"cu nl", u"NL³|NL3|NL^3", u"nl³|nl3|nl^3"}},
    {cube(league), u"cubic league (statute)", u"立方格里", {u"cu lea", u"lea³|lea3|lea^3"}},
    {cube(lightYear),
     u"cubic light‐year|cubic light-year|cubic light year",
     u"立方光年",
     {u"cu ly", u"cu l.y.", u"ly³|ly3|ly^3", u"l.y.³|l.y.3|l.y.^3"}},
    {cube(link), u"cubic link", u"立方环节", {u"cu lnk", u"lnk³|lnk3|lnk^3"}},
    {cube(mil), u"cubic mil", u"立方密耳", {u"cu mil", u"mil³|mil3|mil^3"}},
    {cube(admiraltyMile),
     u"cubic mile (UK nautical)|cubic mile (uk)|cubic mile (u.k.)|"
     u"cubic mile (uk nautical)|cubic mile (u.k. nautical)",
     u"立方海里（英国）|立方海里（英国海军部）",
     {u"cu NM (Adm)", u"cu nmi (Adm)", u"NM³ (Adm)|NM3 (Adm)|NM^3 (Adm)",
      u"nmi³ (Adm)|nmi3 (Adm)|nmi^3 (Adm)"}},
    {cube(mile), u"cubic mile", u"立方英里", {u"cu mi", u"mi³|mi3|mi^3"}},
    {cube(admiraltyMile),
     u"cubic nautical mile|cubic mile (nautical)",
     u"立方海里",
     {u"cu NM", u"cu nmi", u"NM³|NM3|NM^3", u"nmi³|nmi3|nmi^3"}},
    {cube(surveyMile),
     u"cubic mile (statute)",
     u"立方英里规约",
     {both(u"cu mi (statute)", u"cu mi（规约）"),
      both(u"mi³ (statute)|mi3 (statute)|mi^3 (statute)",
           u"mi³（规约）|mi3（规约）|mi^3（规约）")}},
    {1e-27 * cubicMeter, u"cubic millimicron", u"立方毫微米"},
    {cube(pace), u"cubic pace", u"立方步"},
    {cube(palm), u"cubic palm", u"立方手掌|立方一掌宽"},
    {cube(parsec), u"cubic parsec", u"立方秒差距", {u"cu pc", u"pc³|pc3|pc^3"}},
    {cube(rod), u"cubic perch", u"立方杆", {u"cu rd", u"rd³|rd3|rd^3"}},
    {cube(rope), u"cubic rope", u"立方绳"},
    {cube(skein), u"cubic skein", u"立方束"},
    {cube(span), u"cubic span", u"立方跨度"},
    {cube(surveyFoot), u"cubic survey foot", u"立方测量英尺"},
    {0.001 * cubicMeter,
     u"cubic decimeter|cubic decimetre",
     u"立方分米",
     {u"dm³|dm3|dm^3", u"cu dm"}},
    {252 * usGallon, u"tun", u"桶（酒等液量单位）|酒桶|桶（酒）"},
    {dryPeck, u"peck", u"配克", {u"pk"}},
    {dryPeck,
     u"peck (U.S. dry)|peck (us dry)|peck (dry)",
     u"干配克|配克（美国 干）|配克（干）",
     {u"pk (US dry)|pk (dry)"}},
    {2 * imperialGallon, u"peck (imperial)|peck (imp)", u"配克（皇制）", {u"pk (Imp)"}},
    {imperialFluidOunce / 480,
     u"minim (imperial)|minim (imp)",
     u"英制量滴|量滴（皇制）",
     {u"min (Imp)"}},
    {usFluidOunce / 480, u"minim (U.S.)|minim (us)", u"美制量滴|量滴（美国）", {u"min (US)"}},
    {1000 * liter, u"kiloliter|kilolitre", u"千升", {u"kL|kl", u"㎘"}},
    {2 * usBarrel, u"hogshead (U.S.)|hogshead (us)", u"大桶（美国）|美制大桶", {u"hhd (US)"}},
    {2 * imperialBarrel,
     u"hogshead (imperial)|hogshead (imp)",
     u"大桶（皇制）|英制大桶",
     {u"hhd (Imp)"}},
    {imperialGill,
     u"gill (imperial)|gill (imp)",
     u"吉耳（皇制）|及耳（皇制）|英制吉耳|英制及耳",
     {u"gi (Imp)"}},
    {4 * usFluidOunce,
     u"gill (U.S.)|gill (us)",
     u"吉耳（美国）|及耳（美国）|美制吉耳|美制及耳",
     {u"gi (US)"}},
    {cube(surveyYard), u"cubic survey yard", u"立方测量码"},
    {16 * cubicFoot, u"cord‐foot|cord-foot|cord foot", u"考英尺"},
    {8 * foot * 4 * foot * 4 * foot, u"cord (firewood)", u"考得（木材）"},
    {100 * cubicFoot, u"register ton", u"注册吨位|登记吨位"},
    {acreFoot, u"acre‐foot|acre-foot|acre foot", u"英亩-英尺"},
    {acreInch, u"acre‐inch|acre-inch|acre inch", u"英亩-英寸"},
};

// Angles are plain ratios, of the same type as the number 1 in kDimensionless, so multiplying by
// an angle adds no dimension.
constexpr auto radian = Ratio{1};
// The factor is π / 180.
constexpr auto degree = 0.017453292519943295 * radian;
// 1/3600 of a degree is about 4.848e-6 radian. The arc minute in the table is divided from degree
// directly.
constexpr auto arcsecond = degree / 3600;

// The constants are fractions of the full circle of 2π: the grad is 1/400 of it, and the three
// angular mils are 1/6400 (NATO), 1/6300 (Sweden) and 1/6000 (USSR). None of these mils equals the
// milliradian, of which a circle has about 6283.2. The tight ′ and ″ are also the symbols of foot
// and inch in kLength, so a change to either use affects how the shared sign is resolved. The
// degree also carries two combined notations, one for degrees, minutes and seconds and one for
// bearings.
constexpr Unit kAngle[] = {
    {radian, u"radian", u"弧度", {u"rad", u"㎭"}},
    {degree, u"degree", u"度", {tight(u"°"), u"deg", degreesMinutesSeconds, bearing}},
    {0.001 * radian, u"milliradian", u"毫弧度", {u"mrad"}},
    {0.015707963267948967 * radian, u"grad|gon|gradian", u"百分度", {u"grad"}},
    {0.0009817477042468104 * radian, u"angular mil (NATO)", u"角密耳（北大西洋公约组织）"},
    {0.0009973310011396168 * radian, u"angular mil (Sweden)", u"角密耳（瑞典）"},
    {0.0010471975511965976 * radian, u"angular mil (USSR)", u"角密耳（苏联）"},
    {degree / 60,
     u"angle minute|minute of arc|arc minute",
     u"弧分",
     {u"arc min|arcmin", u"amin", u"MOA", tight(u"′")}},
    {arcsecond,
     u"angle second|second of arc|arc second",
     u"弧秒",
     {u"arc sec|arcsec", tight(u"″")}},
    {arcsecond / 1000, u"milliarc second", u"毫弧秒", {u"marc sec", u"mas"}},
};

// It has the same type and number as radian, so the type system can't tell the two apart; only the
// tables keep them separate. The lumen is built on it.
constexpr auto steradian = Ratio{1};

// One entry is enough to form a group, since its dimensions are compared only with its own.
constexpr Unit kSolidAngle[] = {
    {steradian, u"steradian", u"球面度", {u"sr", u"㏛"}},
};

}  // namespace Mensura::Detail::Tables
