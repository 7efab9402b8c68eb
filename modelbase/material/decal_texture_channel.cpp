/*
 * Lists a decal_info and moves it to and from a single sub-packet: the file name, four triples for
 * the plane, the outline as a counted run of doubles, then four flags. Reader and writer depend on
 * this shared order. The outline is cut to the format's limit on both ways, while the listing
 * shows all the points in memory. At the end, the two channel classes get the functions that
 * create them from a packet.
 */
#include "modelbase/material/decal_texture_channel.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/packet_triples.h"

namespace krModelDefn {
namespace {

constexpr int kMostStoredPoints = 8;  // the format's limit

}  // namespace

void decal_info::dump(dump_file& file, int level) const {
  file.printf("%s  decal_info:\n", file.spaces(level));
  const char* indent = file.spaces(level + 1);
  if (m_filename.isEmpty())
    file.printf("%s  file name =\n", indent);
  else
    file.printf("%s  file name = %s\n", indent, m_filename.asMultibyte());
  const auto& [origin, normal, u, v] = m_plane;
  file.printf("%s  plane origin = %f %f %f\n", indent, origin.x, origin.y, origin.z);
  file.printf("%s  plane normal = %f %f %f\n", indent, normal.x, normal.y, normal.z);
  file.printf("%s  plane u vector = %f %f %f\n", indent, u.x, u.y, u.z);
  file.printf("%s  plane v vector = %f %f %f\n", indent, v.x, v.y, v.z);
  file.printf("%s  bounding box has %d points on the plane:\n", indent, m_outline.size());
  file.printf("%s  bounding box =\n", indent);
  dumpOutline(file, level + 2);
  file.printf("%s  chain faces = %d\n", indent, int(m_chainFaces));
  file.printf("%s  wrap face = %d\n", indent, int(m_wrapFace));
  file.printf("%s  use alpha transparency = %d\n", indent, int(m_alphaTransparency));
  file.printf("%s  use transparency mask = %d\n", indent, int(m_transparencyMask));
}

// Puts two points on a line and an odd last one on a line of its own: three points give a pair and
// a single. An empty outline prints nothing, as i + 1 < 0 is false at once.
void decal_info::dumpOutline(dump_file& file, int level) const {
  for (int i = 0; i + 1 < m_outline.size(); i += 2) {
    const krLinear::Point2 a = m_outline[i], b = m_outline[i + 1];
    file.printf("%s [%f, %f], [%f, %f]\n", file.spaces(level), a.x, a.y, b.x, b.y);
  }
  if (m_outline.size() % 2)
    file.printf("%s [%f, %f]\n", file.spaces(level), m_outline.back().x, m_outline.back().y);
}

void decal_info::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  writeToTPF(out, m_filename);
  writeTriple(out, m_plane.origin);
  writeTriple(out, m_plane.normal);
  writeTriple(out, m_plane.u);
  writeTriple(out, m_plane.v);
  writeOutline(out);
  for (bool flag : {m_chainFaces, m_wrapFace, m_alphaTransparency, m_transparencyMask})
    out.context().writeBool(flag);
}

bool decal_info::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  readFromTPF(in, m_filename);
  // The triples go into locals first because C++ does not fix the order in which function
  // arguments are evaluated; reads placed inside the constructor call could come in the wrong
  // order.
  const auto origin = readTriple<krLinear::Point>(in);
  const auto normal = readTriple<krLinear::Normal>(in);
  const auto u = readTriple<krLinear::Vector>(in);
  const auto v = readTriple<krLinear::Vector>(in);
  m_plane = krLinear::ParamPlane(origin, normal, u, v, false);
  readOutline(in);
  for (bool* flag : {&m_chainFaces, &m_wrapFace, &m_alphaTransparency, &m_transparencyMask})
    in.context().readBool(*flag);
  return true;
}

void decal_info::writeOutline(tpf_write_interface& out) const {
  kr::vector<double> values;
  for (int i = 0; i < std::min(m_outline.size(), kMostStoredPoints); ++i)
    values.append(kr::vector{m_outline[i].x, m_outline[i].y});
  // The count is of doubles, not of points: 3 points give 6, and 10 points are cut to 8 and give
  // 16.
  out.context().writeInt(values.size());
  out.context().writeDoubles(values.data(), values.size());
}

// Reads all the announced doubles even if it keeps fewer, so that the flags behind them are found
// in the right place. From 20 doubles the first 8 points are kept; from 7 come 3 points, as the
// division drops the unpaired last one.
void decal_info::readOutline(tpf_read_interface& in) {
  kr::vector<double> values(in.readCount());
  in.context().readDoubles(values.data(), values.size());
  // The points read replace the old outline instead of being added to it.
  m_outline.clear();
  for (int i = 0; i < std::min(values.size() / 2, kMostStoredPoints); ++i)
    m_outline.append({values[2 * i], values[2 * i + 1]});
}

void decal_file_texture_colour_channel::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new decal_file_texture_colour_channel(IString()));
}

void decal_file_texture_value_channel::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new decal_file_texture_value_channel(IString()));
}

}  // namespace krModelDefn
