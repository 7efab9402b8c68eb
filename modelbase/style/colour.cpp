/*
 * Stores, compares, dumps and packs colours, both those given by free numbers and eight fixed ones
 * from a table. Each class packs its own data next to that of its base, and the readers have to
 * follow the writers' order exactly. Setters announce their changes, whereas reading fills the
 * fields directly, without clamping or messages.
 */
#include "modelbase/style/colour.h"

#include <algorithm>
#include <cmath>

#include "modelbase/entity/dump_file.h"
#include "modelbase/style/enumeration_code.h"

namespace krModelDefn {
namespace {

// In the order of colour_name, which indexes this table and the next: magenta is 5 and finds
// "magenta" and {1, 0, 1}. An entry added to one must be added to the other and to the enumeration
// at the same place.
constexpr const char* kColourNames[] = {"red",  "green",   "blue",  "yellow",
                                        "cyan", "magenta", "white", "black"};
constexpr double kColourComponents[][3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0},
                                           {0, 1, 1}, {1, 0, 1}, {1, 1, 1}, {0, 0, 0}};

}  // namespace

bool colour::isSameRGB(double red, double green, double blue, double tolerance) const {
  double r, g, b;
  evalRGB(r, g, b);
  // Strictly less, so a tolerance of 0 makes no colour the same, not even an identical one.
  return std::abs(r - red) < tolerance && std::abs(g - green) < tolerance &&
         std::abs(b - blue) < tolerance;
}

void colour::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  out.context().startChunk();
  entity::writeDataToTPF(out);
}

bool colour::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  // When there is no chunk to enter, the entity's data are left out and the read still succeeds.
  return !enterChunk(in) || entity::readDataFromTPF(in);
}

// ---- colour_specification

void colour_specification::setName(const kr::Reference<label>& name) {
  m_name.set(*this, name);
  sendChange(name_changed);
}

bool colour_specification::dump(dump_file& file, int level, const char* role) const {
  if (!dump_colour(file, level, role)) return false;
  file.dumpPart(m_name.get(), level + 1, "name");
  return true;
}

void colour_specification::writeDataToTPF(tpf_write_interface& out) const {
  // One packet with two chunks, the name and then the base's data, which open a packet of their
  // own inside it.
  const sub_packet group(out);
  out.context().startChunk();
  out.writePart(m_name.get());
  out.context().startChunk();
  colour::writeDataToTPF(out);
}

bool colour_specification::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  // If this chunk is absent the name stays as it was, and the next one is still tried.
  if (enterChunk(in)) m_name.hold(in.readReference<label>());
  return !enterChunk(in) || colour::readDataFromTPF(in);
}

// ---- colour_rgb

colour_rgb::colour_rgb(const kr::Reference<label>& name, double red, double green, double blue)
    : colour_specification(name) {
  // Uses store() and not setRGB(), so building a colour sends no message.
  store(red, green, blue);
}

void colour_rgb::store(double red, double green, double blue) {
  // Values outside the range move to its nearer end: (-0.5, 0.5, 2) becomes (0, 0.5, 1).
  m_red = std::clamp(red, 0.0, 1.0);
  m_green = std::clamp(green, 0.0, 1.0);
  m_blue = std::clamp(blue, 0.0, 1.0);
}

void colour_rgb::setRGB(double red, double green, double blue) {
  store(red, green, blue);
  sendChange(appearance_changed);
}

void colour_rgb::evalRGB(double& red, double& green, double& blue) const {
  red = m_red;
  green = m_green;
  blue = m_blue;
}

bool colour_rgb::dump(dump_file& file, int level, const char* role) const {
  if (!colour_specification::dump(file, level, role)) return false;
  file.printf("%s  (red, green, blue) = (%f, %.4f %.4f)\n", file.spaces(level + 1), m_red, m_green,
              m_blue);
  return true;
}

void colour_rgb::writeDataToTPF(tpf_write_interface& out) const {
  colour_specification::writeDataToTPF(out);
  const sub_packet group(out);
  for (double component : {m_red, m_green, m_blue}) out.context().writeDouble(component);
}

bool colour_rgb::readDataFromTPF(tpf_read_interface& in) {
  // The base's packet comes first; if it fails, the packet with the components is not opened.
  if (!colour_specification::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  for (double* component : {&m_red, &m_green, &m_blue}) in.context().readDouble(*component);
  return true;
}

void colour_rgb::readTPF(tpf_read_interface& in) { in.defineAndRead(new colour_rgb(in)); }

// ---- pre_defined_colour

pre_defined_colour::pre_defined_colour(const krString::IString& name) {
  // Only the copy is lowered, so that "MaGenta" matches the lower-case table.
  krString::IString lower = name;
  lower.toLowerCase();
  const auto isName = [&](const char* known) {
    return lower == krString::IString(known, krString::kUTF8);
  };
  // An unknown name yields the end of the table, index 8, which setColour() turns into red.
  setColour(colour_name(std::ranges::find_if(kColourNames, isName) - kColourNames));
}

void pre_defined_colour::setColour(colour_name which) {
  // A negative value fails this test as well, since isEnumerator() compares it as unsigned.
  m_which = isEnumerator(which, kColourNames) ? which : red;
  std::ranges::copy(kColourComponents[m_which], m_rgb);
  // Only the constructors come here, so a name given later through setName() is not overwritten.
  setName(new label(kColourNames[m_which]));
}

// Changes the label alone: a renamed cyan keeps its components and its code in packets.
void pre_defined_colour::setName(const kr::Reference<label>& name) {
  m_name.set(*this, name);
  sendChange(name_changed);
}

void pre_defined_colour::evalRGB(double& r, double& g, double& b) const {
  r = m_rgb[0];
  g = m_rgb[1];
  b = m_rgb[2];
}

bool pre_defined_colour::dump(dump_file& file, int level, const char* role) const {
  if (!dump_colour(file, level, role)) return false;
  file.printf("%s  (red, green, blue) = (%.4f, %.4f, %.4f)\n", file.spaces(level + 1), m_rgb[0],
              m_rgb[1], m_rgb[2]);
  return true;
}

void pre_defined_colour::writeDataToTPF(tpf_write_interface& out) const {
  colour::writeDataToTPF(out);
  const sub_packet group(out);
  for (double component : m_rgb) out.context().writeDouble(component);
  // The code is written beside the components, although it implies them for a colour made by name:
  // cyan gives 0, 1, 1 and then 5.
  out.context().writeInt(enumerationCode(m_which, kColourNames));
  // The name goes out as a V1 label, unlike that of colour_specification, which is written as a
  // part. Each reader matches its own writer, so neither form can be changed on one side alone.
  writeV1LabelToTPF(out, m_name.reference());
}

bool pre_defined_colour::readDataFromTPF(tpf_read_interface& in) {
  if (!colour::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  for (double& component : m_rgb) in.context().readDouble(component);
  // The components just read stay as they are, whatever the code says. An unknown code leaves
  // m_which at its initial red.
  decodeEnumeration(in.context().readInt(), m_which, kColourNames);
  m_name.hold(readV1LabelFromTPF(in));
  return true;
}

void pre_defined_colour::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new pre_defined_colour(in));
}

}  // namespace krModelDefn
