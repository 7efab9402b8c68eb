/*
 * Implements how the look of one surface side is changed, listed, and carried to and from a packet
 * file, together with the usage that binds it to a side. Setters of the style hand their part to
 * assignAppearance or end in sendChange, while reading attaches parts straight to the members.
 * Writing and reading mirror each other field by field and must stay in step, and the later fields
 * sit in chunks that a reader may find absent. The shader and the mapping have reading helpers of
 * their own, because one is shared through the model and the other is stored inline.
 */
#include "modelbase/style/surface_side_style.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model.h"
#include "modelbase/style/enumeration_code.h"

namespace krModelDefn {
namespace {

// Indexed by the value of surface_side, so the order must match the enumerators: positive is 0,
// negative 1, both 2.
constexpr const char* kSideNames[] = {"positive", "negative", "both"};

}  // namespace

kr::Reference<surface_side_style> surface_side_style::copyWith(
    const kr::Reference<layered_shader>& shader) const {
  // Only references are handed over, so a later change inside the fill or a line style shows in
  // this style and in the copy alike.
  const kr::Reference copy = new surface_side_style(shader);
  copy->setName(const_cast<label*>(getName()));
  copy->setFillAreaStyle(m_fill.reference());
  copy->setTextureMapping(m_mapping.reference());
  for (int i = 0; i < kNumLines; ++i) copy->setLineStyle(Lines(i), m_lines[i].reference());
  copy->setDirectionCount(m_uCount, m_vCount);
  copy->setDirectionCountSurface(m_countsFullSurface);
  return copy;
}

bool surface_side_style::getRGB(double& red, double& green, double& blue) const {
  // A fill style has the last word: if it can't give a colour, the result is false and the
  // materials aren't asked. With neither fill nor material the three outputs stay as they were.
  if (m_fill) return m_fill->getRGB(red, green, blue);
  const surface_material* material = m_shader ? m_shader->getFirstShader() : nullptr;
  return material && material->getRGB(red, green, blue);
}

void surface_side_style::setFillAreaStyle(const kr::Reference<fill_area_style>& fill) {
  assignAppearance(*this, m_fill, fill);
}

void surface_side_style::setLayeredShader(const kr::Reference<layered_shader>& shader) {
  assignAppearance(*this, m_shader, shader);
}

void surface_side_style::setTextureMapping(const kr::Reference<texture_mapping>& mapping) {
  assignAppearance(*this, m_mapping, mapping);
}

void surface_side_style::setLineStyle(Lines which, const CurveStyle& style) {
  assignAppearance(*this, m_lines[which], style);
}

void surface_side_style::getDirectionCount(int& u, int& v) const {
  u = m_uCount;
  v = m_vCount;
}

void surface_side_style::setDirectionCount(int u, int v) {
  // Both counts are stored before the one message goes out, so a listener doesn't meet a new u
  // with an old v.
  m_uCount = u;
  m_vCount = v;
  sendChange(appearance_changed);
}

void surface_side_style::setDirectionCountSurface(bool fullSurface) {
  m_countsFullSurface = fullSurface;
  sendChange(appearance_changed);
}

bool surface_side_style::dump(dump_file& file, int level, const char* role) const {
  if (!named_style::dump(file, level, role)) return false;
  file.dumpPart(m_fill.get(), level + 1);
  for (const auto& lines : m_lines) file.dumpPart(lines.get(), level + 1);
  // The counts matter only for parameter lines, so they are listed only when those have a style.
  // The file gets them regardless.
  if (getParameterLineStyle()) {
    const char* indent = file.spaces(level + 1);
    file.printf("%s  (u,v) direction count = (%d, %d)\n", indent, m_uCount, m_vCount);
    file.printf("%s  direction count full surface = %s\n", indent,
                file.dump_bool(m_countsFullSurface));
  }
  file.dumpPart(m_shader.get(), level + 1);
  return true;
}

void surface_side_style::writeDataToTPF(tpf_write_interface& out) const {
  // Goes out before the group is opened, because the group holds the shader only by reference.
  if (m_shader) m_shader->writeTPF(out, true);
  const sub_packet group(out);
  writeName(out);
  out.writePart(m_fill.get());
  for (const auto& lines : m_lines) out.writePart(lines.get());
  out.context().writeInt(m_uCount);
  out.context().writeInt(m_vCount);
  out.writeReference(m_shader ? m_shader->getFirstShader() : nullptr);  // for older readers
  // From here on the reader treats each chunk as optional: the entity data, the shader, then the
  // full-surface flag with the mapping. A new field belongs in a further chunk at the end, or
  // files already written would be misread.
  out.context().startChunk();
  entity::writeDataToTPF(out);
  out.context().startChunk();
  out.writeReference(m_shader.get());
  out.context().startChunk();
  out.context().writeBool(m_countsFullSurface);
  writeMapping(out);
}

bool surface_side_style::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  readName(in);
  // Passing *this ties each part to its owner, so a change to a part that came from a file climbs
  // like one to a part set by a caller.
  m_fill.set(*this, in.readReference<fill_area_style>());
  for (auto& lines : m_lines) lines.set(*this, in.readReference<curve_style>());
  m_uCount = in.context().readInt();
  m_vCount = in.context().readInt();
  surface_material* firstMaterial = in.readReference<surface_material>();
  // A missing chunk isn't an error; only entity data that is there but can't be read fails.
  if (enterChunk(in) && !entity::readDataFromTPF(in)) return false;
  // The material read before the chunks is held back until now, as it counts only if the shader
  // chunk brings nothing.
  readShader(in, firstMaterial);
  // Without this chunk the flag keeps its initial true and there is no mapping.
  if (enterChunk(in)) {
    m_countsFullSurface = in.context().readBool();
    readMapping(in);
  }
  return true;
}

// Equal shaders become one object of the model. Older files name only one material.
void surface_side_style::readShader(tpf_read_interface& in, surface_material* firstMaterial) {
  kr::Reference<layered_shader> shader;
  if (enterChunk(in)) shader = in.readReference<layered_shader>();
  if (!shader && firstMaterial) shader = new layered_shader({firstMaterial});
  // Without a model there is nothing to share with, and the style keeps the shader as read.
  m_shader.set(*this, in.getModel() ? in.getModel()->style.getUniqueShader(shader) : shader);
}

void surface_side_style::writeMapping(tpf_write_interface& out) const {
  // The flag tells readMapping whether fields follow. As they are stored inline and not as a
  // reference, a mapping shared by two styles comes back as two objects.
  out.context().writeBool(bool(m_mapping));
  if (m_mapping) m_mapping->writeFields(out);
}

void surface_side_style::readMapping(tpf_read_interface& in) {
  if (!in.context().readBool()) return;
  m_mapping.set(*this, new texture_mapping);
  m_mapping->readFields(in);
}

void surface_side_style::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new surface_side_style(in))->tellModel(in);
}

// ---- Usage

void dump_surface_side(dump_file& file, int level, surface_side side) {
  file.printf("%s  surface_side = %s\n", file.spaces(level), enumeratorName(side, kSideNames));
}

void writeToTPF(tpf_write_interface& out, const surface_side& side) {
  writeEnumeration(out, side, kSideNames);
}

void readFromTPF(tpf_read_interface& in, surface_side& side) {
  readEnumeration(in, side, kSideNames);
}

bool surface_style_usage::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  dump_surface_side(file, level + 1, m_side);
  file.dumpPart(m_style.get(), level + 1);
  return true;
}

void surface_style_usage::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  writeToTPF(out, m_side);
  out.writePart(m_style.get());
  out.context().startChunk();
  entity::writeDataToTPF(out);
}

bool surface_style_usage::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  readFromTPF(in, m_side);
  m_style.set(*this, in.readReference<surface_side_style>());
  // An absent chunk counts as success.
  return !enterChunk(in) || entity::readDataFromTPF(in);
}

void surface_style_usage::readTPF(tpf_read_interface& in) {
  // Side and style are only starting values until the packet's data replace them.
  in.defineAndRead(new surface_style_usage(surface_side::positive, nullptr));
}

}  // namespace krModelDefn
