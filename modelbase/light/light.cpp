/*
 * Dumps the lights and moves them to and from packet files. Each kind first calls the method of
 * its base class, gives up if dumping or reading fails there, and then handles its own values in a
 * sub-packet of its own. A spot light thus passes through light, point_light and directional_light
 * before its own part. Nothing in the file names the values, so each reader must take them in the
 * order and with the types that the writer used.
 */
#include "modelbase/light/light.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/packet_triples.h"

namespace krModelDefn {
namespace {

// A template, so that points and vectors share it; it needs just x, y and z.
template <class Triple>
void dumpTriple(dump_file& file, int level, const char* title, const Triple& triple) {
  file.printf("%s %s: %f %f %f\n", file.spaces(level + 1), title, triple.x, triple.y, triple.z);
}

}  // namespace

bool light::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  m_colour.dump(file, level, name);
  file.printf("%s intensity: %f\n", file.spaces(level + 1), m_intensity);
  file.printf("%s enabled: %s\n", file.spaces(level + 1), file.dump_bool(m_enabled));
  return true;
}

// Three parts in a fixed order: colour, sub-packet, name. The braces end the sub-packet before the
// name is written, and readDataFromTPF() has the same ones around its group.
void light::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  out.writePart(&m_colour);
  {
    const sub_packet group(out);
    out.context().writeBool(m_enabled);
    out.context().writeDouble(m_intensity);
  }
  out.writePart(m_name.get());
}

bool light::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  // Just the RGB values are taken from the colour that was read, not the object itself. If there
  // is none, the light keeps the colour it has.
  if (const colour* const read = in.readReference<colour>()) {
    double red, green, blue;
    read->evalRGB(red, green, blue);
    setColour(red, green, blue);
  }
  {
    const sub_packet group(in);
    m_enabled = in.context().readBool();
    m_intensity = in.context().readDouble();
  }
  // Unlike the colour, the label itself is kept. Without one the present name stays.
  if (label* const name = in.readReference<label>()) m_name = name;
  return true;
}

bool point_light::dump(dump_file& file, int level, const char* name) const {
  if (!light::dump(file, level, name)) return false;
  dumpTriple(file, level, "position", m_position);
  file.printf("%s decay: %f\n", file.spaces(level + 1), m_decay);
  file.printf("%s shadows: %s\n", file.spaces(level + 1), file.dump_bool(m_shadows));
  return true;
}

void point_light::writeDataToTPF(tpf_write_interface& out) const {
  light::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeBool(m_shadows);
  writeTriple(out, m_position);
  out.context().writeDouble(m_decay);
}

// The order is that of writeDataToTPF(), shadows before position and decay, and differs from that
// of dump().
bool point_light::readDataFromTPF(tpf_read_interface& in) {
  if (!light::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_shadows = in.context().readBool();
  m_position = readTriple<krLinear::Point>(in);
  m_decay = in.context().readDouble();
  return true;
}

// The object gets its final type here, before the reader fills it, so each kind of light has a
// readTPF() of its own.
void point_light::readTPF(tpf_read_interface& in) { in.readAndDefine(new point_light); }

bool directional_light::dump(dump_file& file, int level, const char* name) const {
  if (!point_light::dump(file, level, name)) return false;
  dumpTriple(file, level, "direction", m_direction);
  return true;
}

// Adds one triple behind the two groups of the base classes. Spot lights write it too, since they
// go through this method.
void directional_light::writeDataToTPF(tpf_write_interface& out) const {
  point_light::writeDataToTPF(out);
  const sub_packet group(out);
  writeTriple(out, m_direction);
}

bool directional_light::readDataFromTPF(tpf_read_interface& in) {
  if (!point_light::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_direction = readTriple<krLinear::Vector>(in);
  return true;
}

void directional_light::readTPF(tpf_read_interface& in) { in.readAndDefine(new directional_light); }

// One table drives dumping, writing and reading, so the three cannot disagree. Its order is also
// the order in the file: spread is the first double, blendOffset the eighth. Moving or inserting
// an entry changes the layout and would make existing files read wrongly.
const spot_light::field spot_light::kFields[] = {
    {"spread", &spot_light::m_spread},         {"dropOff", &spot_light::m_dropOff},
    {"penumbra", &spot_light::m_penumbra},     {"edgeQuality", &spot_light::m_edgeQuality},
    {"resolution", &spot_light::m_resolution}, {"fogSamples", &spot_light::m_fogSamples},
    {"minDepth", &spot_light::m_minDepth},     {"blendOffset", &spot_light::m_blendOffset}};

bool spot_light::dump(dump_file& file, int level, const char* name) const {
  if (!directional_light::dump(file, level, name)) return false;
  for (const field& f : kFields)
    file.printf("%s %s: %f \n", file.spaces(level + 1), f.name, this->*f.value);
  return true;
}

void spot_light::writeDataToTPF(tpf_write_interface& out) const {
  directional_light::writeDataToTPF(out);
  const sub_packet group(out);
  for (const field& f : kFields) out.context().writeDouble(this->*f.value);
  // The up direction has a chunk of its own behind the eight doubles, so that the reader can tell
  // whether it is there.
  out.context().startChunk();
  writeTriple(out, m_upDirection);
}

bool spot_light::readDataFromTPF(tpf_read_interface& in) {
  if (!directional_light::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  for (const field& f : kFields) this->*f.value = in.context().readDouble();
  // Without the chunk the light keeps the up direction it was constructed with.
  if (enterChunk(in)) m_upDirection = readTriple<krLinear::Vector>(in);
  return true;
}

void spot_light::readTPF(tpf_read_interface& in) { in.readAndDefine(new spot_light); }

void area_light::readTPF(tpf_read_interface& in) { in.readAndDefine(new area_light); }

bool linear_light::dump(dump_file& file, int level, const char* name) const {
  if (!point_light::dump(file, level, name)) return false;
  dumpTriple(file, level, "Long Axis", m_longAxis);
  file.printf("%s DropOff: %f\n", file.spaces(level + 1), m_dropOff);
  file.printf("%s CutOff: %f\n", file.spaces(level + 1), m_cutOff);
  return true;
}

// Builds on point_light directly, so no direction is written; the long axis takes that place in
// the file.
void linear_light::writeDataToTPF(tpf_write_interface& out) const {
  point_light::writeDataToTPF(out);
  const sub_packet group(out);
  writeTriple(out, m_longAxis);
  out.context().writeFloat(m_dropOff);
  out.context().writeFloat(m_cutOff);
}

bool linear_light::readDataFromTPF(tpf_read_interface& in) {
  if (!point_light::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_longAxis = readTriple<krLinear::Vector>(in);
  // Both values are stored as floats, while the decay of the base class is a double. Reading with
  // the other width would misplace whatever follows.
  m_dropOff = in.context().readFloat();
  m_cutOff = in.context().readFloat();
  return true;
}

void linear_light::readTPF(tpf_read_interface& in) { in.readAndDefine(new linear_light); }

bool ambient_light::dump(dump_file& file, int level, const char* name) const {
  if (!light::dump(file, level, name)) return false;
  file.printf("%s shade factor: %f\n", file.spaces(level + 1), m_shade);
  return true;
}

void ambient_light::writeDataToTPF(tpf_write_interface& out) const {
  light::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeDouble(m_shade);
}

// The shade factor follows the common light part at once, since an ambient light has no position
// or decay.
bool ambient_light::readDataFromTPF(tpf_read_interface& in) {
  if (!light::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_shade = in.context().readDouble();
  return true;
}

void ambient_light::readTPF(tpf_read_interface& in) { in.readAndDefine(new ambient_light); }

bool volume_light::dump(dump_file& file, int level, const char* name) const {
  if (!light::dump(file, level, name)) return false;
  file.printf("%s shape: %d\n", file.spaces(level + 1), m_shape);
  return true;
}

// The shape goes into the file as its number. Renumbering volume_light_shape would thus change the
// meaning of existing files.
void volume_light::writeDataToTPF(tpf_write_interface& out) const {
  light::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeInt(m_shape);
}

bool volume_light::readDataFromTPF(tpf_read_interface& in) {
  if (!light::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  // The cast turns the stored number back into the enumerator with that value, so a shape written
  // as 2 comes back as the one numbered 2.
  m_shape = static_cast<volume_light_shape>(in.context().readInt());
  return true;
}

void volume_light::readTPF(tpf_read_interface& in) { in.readAndDefine(new volume_light); }

}  // namespace krModelDefn
