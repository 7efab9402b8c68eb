/*
 * Describes how a curve is drawn, by a font, a width and an optional colour, and converts fonts
 * for dumps and packets. Changes made through the setters are announced to whoever holds the
 * style.
 */
#pragma once

#include "modelbase/style/colour.h"

namespace krModelDefn {

// The dash pattern of a curve.
enum class limited_curve_font : int { continuous, chain, chain_double_dash, dashed, dotted };

// The name is an enumerator's, letter for letter; any other gives `continuous`.
limited_curve_font createLimitedCurveFontFromName(const krString::IString& name);
// Neither chain font can result, since two lengths only tell continuous, dashed and dotted apart.
// Lengths that differ by less than epsilonTol count as equal.
limited_curve_font createLimitedCurveFontFromPattern(double dashLength, double gapLength);

void dump_limited_curve_font(dump_file& file, int level, limited_curve_font font);
void writeToTPF(tpf_write_interface& out, const limited_curve_font& font);
// Leaves `font` alone if the code is unknown, so it must hold a usable value before the call.
void readFromTPF(tpf_read_interface& in, limited_curve_font& font);

// How a curve is drawn.
class curve_style : public named_style {
 public:
  curve_style() = default;

  limited_curve_font getCurveFont() const { return m_font; }
  double getCurveWidth() const { return m_width; }
  // May be null; extract_renderInfo then takes nothing from the style, not even its name.
  const colour* getCurveColour() const { return m_colour.get(); }
  void setCurveFont(limited_curve_font font);
  void setCurveWidth(double width);
  void setCurveColour(const kr::Reference<colour>& value) {
    assignAppearance(*this, m_colour, value);
  }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  limited_curve_font m_font = limited_curve_font::continuous;
  double m_width = 1;
  appearance_part<colour> m_colour;
};

}  // namespace krModelDefn
