/*
 * Converts numbers between units by way of the base units: the source's factor and offset lead
 * there, and the target's are undone on the way out. SetUnit looks both units up once and stores
 * their numbers for the inline Convert, while the static calls take the ids anew each time. Units
 * fit when their dimensions are equal, not when their groups are, so a joule converts to a newton
 * meter of torque.
 */
#include "units/Converter.h"

#include "units/UnitDatabase.h"

namespace Mensura {

using Detail::UnitConverter;
using Detail::UnitDatabase::converterOf;
using Detail::UnitDatabase::isSameUnit;

// An explicit instantiation compiles the template's members even where no caller uses them.
template class Quantity<0, 0, 0, 0, 0, 0, 0>;

ErrorCode Converter::SetUnit(int from, int to) {
  // On a fresh converter the kept unit is -1, so SetUnit(0x2017, 0) fails: the first call has to
  // name both units.
  if (!from) from = m_from;
  if (!to) to = m_to;
  static constexpr UnitConverter kSame;
  const UnitConverter* source = &kSame;
  const UnitConverter* target = &kSame;
  if (!isSameUnit(from, to)) {
    source = converterOf(from);
    target = converterOf(to);
    if (!source || !target || source->dimensions != target->dimensions)
      return ErrorCode::IncompatibleUnits;
  }
  // Members change only from here on, past the last failure, so a refused pair leaves the old one
  // whole.
  m_from = from;
  m_to = to;
  m_fromFactor = source->factor;
  m_fromOffset = source->offset;
  m_toFactor = target->factor;
  m_toOffset = target->offset;
  return ErrorCode::Success;
}

void Converter::GetUnit(int* from, int* to) const {
  if (from) *from = m_from;
  if (to) *to = m_to;
}

ErrorCode Converter::Convert(double value, int from, double& result, int to) {
  return Detail::UnitDatabase::convert(value, from, result, to);
}

double Converter::Factor(int from, int to) {
  if (isSameUnit(from, to)) return 1;
  const UnitConverter* source = converterOf(from);
  const UnitConverter* target = converterOf(to);
  if (!source || !target || source->dimensions != target->dimensions) return 0;
  // Foot to inch is 0.3048 / 0.0254 = 12. Unequal offsets would need a shift as well, which a
  // single factor cannot carry.
  return source->offset == target->offset ? source->factor / target->factor : 0;
}

ErrorCode Converter::Convert(double value, const int (&dims)[7], double& result, int unit) {
  const UnitConverter* target = converterOf(unit);
  if (!target || target->dimensions != Detail::Dimensions(dims))
    return ErrorCode::IncompatibleUnits;
  // The value is already in base units, so only the target's half of the conversion is left.
  result = target->fromBase(value);
  return ErrorCode::Success;
}

ErrorCode Converter::Convert(double value, int unit, double& result, const int (&dims)[7]) {
  const UnitConverter* source = converterOf(unit);
  if (!source || source->dimensions != Detail::Dimensions(dims))
    return ErrorCode::IncompatibleUnits;
  result = source->toBase(value);
  return ErrorCode::Success;
}

std::size_t Converter::GetUnitGroups(int* out) { return Detail::UnitDatabase::unitGroups(out); }

std::size_t Converter::GetUnitTypes(int group, int* out) {
  return Detail::UnitDatabase::unitTypes(group, out);
}

}  // namespace Mensura
