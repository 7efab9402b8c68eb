#pragma once

#include <optional>
#include <span>

#include "units/NumberStyle.h"
#include "units/TextWriter.h"
#include "units/UnitDatabase.h"

namespace Mensura::Detail {

// Writes a value, given in the symbol's unit, with the symbol.
void writeQuantity(TextWriter& out, const NumberStyle& style, const UnitSymbol& symbol,
                   double value);

// A compound notation has several numbers: feet and inches, or degrees, minutes and seconds. Their
// fractions of an inch are read in three variants: a plain number (0), a fraction (1), a number and
// a fraction (2).
constexpr int kMostParts = 4;
int partCount(Notation notation, int variant);  // 0 when there is no such variant
void writePart(TextWriter& out, const NumberStyle& style, Notation notation, int part,
               double value);

// The first part gives the sign, the others count by their magnitude. Nothing when a fraction
// divides by zero.
std::optional<double> valueOfParts(Notation notation, int variant, std::span<const double> parts);

}  // namespace Mensura::Detail
