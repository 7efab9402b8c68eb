#pragma once

#include <cstddef>

#include "units/ErrorCode.h"
#include "units/Quantity.h"

namespace Mensura {

// Converts values between two units, given by their ids:
//
//   0x2001 meter        0x3001 square meter         0x5001 kilogram     0x17001 newton
//   0x200d centimeter   0x300c square millimeter    0x8001 radian       0x2a002 degree Celsius
//   0x200e millimeter   0x4018 cubic meter          0x8002 degree       0x2c001 second
//   0x2016 inch         0x4024 cubic millimeter
//   0x2017 foot         0x4001 liter
//
// For the rest, GetUnitGroups gives the groups, GetUnitTypes the units of each, and
// Formatter::GetDisplayName their names. The id of a symbol stands for its unit. Two ids of one
// unit always convert, even when no such unit exists.
//
// The symbol lb and the pound of densities, mass flows and viscosities are the metric one of 500 g.
// That of 0.4536 kg is 0x5017, "pound" or "lb av".
class Converter {
 public:
  Converter() = default;  // leaves values as they are
  Converter(int from, int to) { SetUnit(from, to); }

  // 0 keeps the current unit. Changes nothing when it fails.
  ErrorCode SetUnit(int from, int to);
  void GetUnit(int* from, int* to) const;  // -1 when not set; either pointer may be null

  double Convert(double value) const {
    return (value * m_fromFactor + m_fromOffset - m_toOffset) / m_toFactor;
  }
  double Factor() const { return Factor(m_from, m_to); }

  static ErrorCode Convert(double value, int from, double& result, int to);

  // What a value in `from` is multiplied by to get it in `to`; 0 when there is no such number, as
  // between temperature scales that begin at different points.
  static double Factor(int from, int to);

  template <int... D>
  static ErrorCode Convert(Quantity<D...> value, double& result, int unit) {
    return Convert(value.value(), Quantity<D...>::s_dimensions, result, unit);
  }
  template <int... D>
  static ErrorCode Convert(double value, int unit, Quantity<D...>& result) {
    double base = 0;
    const ErrorCode error = Convert(value, unit, base, Quantity<D...>::s_dimensions);
    if (error == ErrorCode::Success) result = Quantity<D...>{base};
    return error;
  }

  // These return a count and write as many ids, so `out` needs the room; null asks for the count.
  static std::size_t GetUnitGroups(int* out);
  static std::size_t GetUnitTypes(int group, int* out);

 private:
  static ErrorCode Convert(double value, const int (&dims)[7], double& result, int unit);
  static ErrorCode Convert(double value, int unit, double& result, const int (&dims)[7]);

  int m_from = -1, m_to = -1;
  // Both steps are kept: one ratio in their place would change the last digit of some results.
  double m_fromFactor = 1, m_fromOffset = 0, m_toFactor = 1, m_toOffset = 0;
};

}  // namespace Mensura
