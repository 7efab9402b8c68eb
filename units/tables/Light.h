/*
 * Builds tables of photometric units at compile time, each entry pairing a quantity with its
 * English and Chinese spellings. The quantities start from candela and combine with areas, time
 * and power from the included tables, so a change to squareFoot or steradian carries through to
 * the entries here.
 */
#pragma once

#include "units/tables/Energy.h"

namespace Mensura::Detail::Tables {

constexpr auto candela = LuminousIntensity{1};

constexpr Unit kLuminousIntensity[] = {
    {candela, u"candela", u"坎德拉", {u"cd", u"㏅"}},
    {candela, u"lumen per steradian", u"流明每球面度", {u"lm/sr|lm·sr⁻¹"}},
    {candela, u"candlepower", u"烛光"},
};

// The steradian is a Ratio of 1, so the lumen keeps the candela's number.
constexpr auto lumen = candela * steradian;

constexpr Unit kLuminousFlux[] = {
    {lumen, u"luminous power", u"光功率"},
    {lumen, u"lumen", u"流明", {u"lm", u"㏐"}},
};

// A footcandle is a lumen per square foot: 1 / 0.09290304 gives 10.7639104.
constexpr Unit kIlluminance[] = {
    {lumen / squareMeter, u"Lux (Illuminance)", u"勒克斯（照度）", {u"lx (Illuminance)"}},
    {10.7639104 * (lumen / squareMeter),
     u"footcandle",
     u"尺烛光",
     {u"fc", u"ftc|ft‐c|ft-c", u"lm/ft²|lm·ft⁻²", u"lm/sq ft"}},
};

constexpr Unit kLuminousEnergy[] = {
    {lumen * second, u"lumen second", u"流明秒", {u"lm·s|lm s"}},
    {lumen * second, u"talbots", u"塔尔波特"},
};

// The foot lambert is 1/π candela per square foot, about 3.426 cd/m².
constexpr Unit kLuminance[] = {
    {candela / squareMeter,
     u"candela per square meter|candela per square metre",
     u"坎德拉每平方米|烛光每平方米|尼特",
     {u"cd/m²|cd·m⁻²", u"cd/sq m", u"nit"}},
    {0.3183098861837907 * candela / squareFoot, u"foot lambert", u"英尺-朗伯", {u"fl", u"ftl"}},
    {candela / squareFoot,
     u"candela per square foot",
     u"烛光每平方英尺",
     {u"cd/sq ft", u"cd/ft²|cd·ft⁻²"}},
};

constexpr Unit kLuminousEmittance[] = {
    {lumen / squareMeter, u"lux (emittance)", u"勒克斯(发光度)", {u"lx (emittance)"}},
};

constexpr Unit kLuminousEfficacy[] = {
    {lumen / watt, u"lumen per watt", u"流明每瓦特", {u"lm/W|lm·W⁻¹"}},
};

}  // namespace Mensura::Detail::Tables
