/*
 * Derives curve fonts from names or dash lengths, and changes, dumps and packs the styles that use
 * them. Each setter stores its value and then sends an appearance change, even if the value is the
 * same as before. A style that is read fills itself from its packets and is afterwards registered
 * with the model.
 */
#include "modelbase/style/curve_style.h"

#include <cmath>

#include "krLinear/tolerances.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/style/enumeration_code.h"

namespace krModelDefn {
namespace {

// In the order of the enumerators, for dumps only: "chain double dashed" is not a name that
// createLimitedCurveFontFromName() knows. The number of entries also limits the codes accepted
// from packets, here to 1 ... 5.
constexpr const char* kFontNames[] = {"continuous", "chain", "chain double dashed", "dashed",
                                      "dotted"};

}  // namespace

limited_curve_font createLimitedCurveFontFromName(const krString::IString& name) {
  if (name == u"chain") return limited_curve_font::chain;
  if (name == u"chain_double_dash") return limited_curve_font::chain_double_dash;
  if (name == u"dashed") return limited_curve_font::dashed;
  if (name == u"dotted") return limited_curve_font::dotted;
  return limited_curve_font::continuous;
}

limited_curve_font createLimitedCurveFontFromPattern(double dashLength, double gapLength) {
  // The gap has to be tested first: if both lengths are 0 they are also equal, and the curve would
  // come out dashed. Lengths 5 and 0 give continuous, 3 and 3 dashed, 1 and 3 dotted.
  if (std::abs(gapLength) < krLinear::epsilonTol) return limited_curve_font::continuous;
  if (std::abs(dashLength - gapLength) < krLinear::epsilonTol) return limited_curve_font::dashed;
  return limited_curve_font::dotted;
}

void dump_limited_curve_font(dump_file& file, int level, limited_curve_font font) {
  file.printf("%s  limited_curve_font = %s\n", file.spaces(level),
              enumeratorName(font, kFontNames));
}

void writeToTPF(tpf_write_interface& out, const limited_curve_font& font) {
  writeEnumeration(out, font, kFontNames);
}

void readFromTPF(tpf_read_interface& in, limited_curve_font& font) {
  readEnumeration(in, font, kFontNames);
}

void curve_style::setCurveFont(limited_curve_font font) {
  m_font = font;
  sendChange(appearance_changed);
}

void curve_style::setCurveWidth(double width) {
  m_width = width;
  sendChange(appearance_changed);
}

bool curve_style::dump(dump_file& file, int level, const char* role) const {
  if (!named_style::dump(file, level, role)) return false;
  dump_limited_curve_font(file, level + 1, m_font);
  file.printf("%s  curve_width = %f\n", file.spaces(level + 1), m_width);
  file.dumpPart(m_colour.get(), level + 1);
  return true;
}

void curve_style::writeDataToTPF(tpf_write_interface& out) const {
  // The entity's data stand before the style's own packet here, not in a last chunk as with
  // point_style, and the reader relies on that.
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  writeName(out);
  writeToTPF(out, m_font);
  out.context().writeDouble(m_width);
  out.writePart(m_colour.get());
}

bool curve_style::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  readName(in);
  // An unknown code leaves the font continuous, as the style was created.
  readFromTPF(in, m_font);
  m_width = in.context().readDouble();
  m_colour.set(*this, in.readReference<colour>());
  return true;
}

void curve_style::readTPF(tpf_read_interface& in) {
  // The model is told only after the style has read its data.
  in.defineAndRead(new curve_style)->tellModel(in);
}

}  // namespace krModelDefn
