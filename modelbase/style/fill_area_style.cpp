/*
 * Dumps and packs the styles that wrap a single part, with one template for both. A
 * fill_area_style holds a fill_area_style_colour, which holds the colour, and getRGB() goes down
 * this chain to the numbers.
 */
#include "modelbase/style/fill_area_style.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

template <class Part>
bool wrapping_style<Part>::dump(dump_file& file, int level, const char* role) const {
  if (!named_style::dump(file, level, role)) return false;
  file.dumpPart(m_part.get(), level + 1);
  return true;
}

template <class Part>
void wrapping_style<Part>::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  writeName(out);
  out.writePart(m_part.get());
  out.context().startChunk();
  entity::writeDataToTPF(out);
}

template <class Part>
bool wrapping_style<Part>::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  readName(in);
  m_part.set(*this, in.readReference<Part>());
  // A packet that ends before the second chunk is still accepted.
  return !enterChunk(in) || entity::readDataFromTPF(in);
}

// The bodies above are visible only here, so each Part needs its instantiation in this place and
// its extern declaration in the header.
template class wrapping_style<colour>;
template class wrapping_style<fill_area_style_colour>;

void fill_area_style_colour::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new fill_area_style_colour(nullptr));
}

bool fill_area_style::getRGB(double& red, double& green, double& blue) const {
  // Either link may be null; the three outputs are then left untouched.
  const colour* filling = getColour() ? getColour()->getColour() : nullptr;
  if (filling) filling->evalRGB(red, green, blue);
  return filling;
}

void fill_area_style::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new fill_area_style(nullptr));
}

}  // namespace krModelDefn
