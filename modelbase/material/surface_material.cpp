/*
 * Copies, prints, writes and reads a material whose look is spread over separate part slots.
 * Copying content shares the parts between both materials instead of duplicating them. The data
 * carry no slot names, so writeDataToTPF() and readDataFromTPF() must go through the slots in the
 * same order, chunk by chunk. The setters and copyContentFrom() finish with an appearance signal.
 */
#include "modelbase/material/surface_material.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

template <class... Parts>
void writeSlots(tpf_write_interface& out, const appearance_part<Parts>&... slots) {
  (out.writePart(slots.get()), ...);
}

template <class... Parts>
void readSlots(tpf_read_interface& in, entity& owner, appearance_part<Parts>&... slots) {
  (slots.set(owner, in.readReference<Parts>()), ...);
}

}  // namespace

// Only a constant diffuse colour gives an answer. Otherwise the result is false and the three
// numbers keep what the caller had in them.
bool surface_material::getRGB(double& red, double& green, double& blue) const {
  const rgb_channel* constant = m_diffuse ? m_diffuse->getColour() : nullptr;
  if (constant) constant->getRGB(red, green, blue);
  return constant;
}

// Name and asset stay, so a material in own_materials can take new content without losing its
// unique name. As the parts become common to both, own_materials passes a fresh copy here where
// pictures are involved.
void surface_material::copyContentFrom(const surface_material* other) {
  if (!other) return;
  m_shaderType = other->m_shaderType;
  m_shaderImplementation = other->m_shaderImplementation;
  m_diffuse.replace(*this, other->m_diffuse.reference());
  m_diffuseValue.replace(*this, other->m_diffuseValue.reference());
  m_specular.replace(*this, other->m_specular.reference());
  m_specularExponent.replace(*this, other->m_specularExponent.reference());
  m_reflection.replace(*this, other->m_reflection.reference());
  m_reflectivity.replace(*this, other->m_reflectivity.reference());
  m_eccentricity.replace(*this, other->m_eccentricity.reference());
  m_specularRolloff.replace(*this, other->m_specularRolloff.reference());
  m_transparency.replace(*this, other->m_transparency.reference());
  m_bumpMap.replace(*this, other->m_bumpMap.reference());
  m_displacementMap.replace(*this, other->m_displacementMap.reference());
  m_emission.replace(*this, other->m_emission.reference());
  m_ambient.replace(*this, other->m_ambient.reference());
  // Sent once all slots are filled, so whoever reacts to this signal sees the whole new content.
  sendChange(appearance_changed);
}

void surface_material::setShaderType(const krString::CString& type) {
  // The old value is not compared, so setting the same type again is announced too.
  m_shaderType = type;
  sendChange(appearance_changed);
}

void surface_material::setShaderImplementation(const krString::CString& implementation) {
  m_shaderImplementation = implementation;
  sendChange(appearance_changed);
}

bool surface_material::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  const char* indent = file.spaces(level + 1);
  // An unnamed material prints an empty text, as a null pointer must not reach %s.
  file.printf("%s  name = %s\n", indent, m_name ? m_name->asMultibyte() : "");
  file.printf("%s  shader type = %s\n", indent, m_shaderType.asChar());
  file.printf("%s  shader implementation = %s\n", indent, m_shaderImplementation.asChar());
  file.dumpPart(m_diffuseValue.get(), level + 1, "diffuse value");
  file.dumpPart(m_diffuse.get(), level + 1, "diffuse");
  file.dumpPart(m_specular.get(), level + 1, "specular");
  file.dumpPart(m_specularExponent.get(), level + 1, "specular exponent");
  file.dumpPart(m_reflection.get(), level + 1, "reflection");
  file.dumpPart(m_reflectivity.get(), level + 1, "reflectivity");
  file.dumpPart(m_eccentricity.get(), level + 1, "eccentricity");
  file.dumpPart(m_specularRolloff.get(), level + 1, "specular rolloff");
  file.dumpPart(m_transparency.get(), level + 1, "transparency");
  file.dumpPart(m_bumpMap.get(), level + 1, "bump map");
  file.dumpPart(m_displacementMap.get(), level + 1, "displacement map");
  file.dumpPart(m_emission.get(), level + 1, "emission");
  file.dumpPart(m_ambient.get(), level + 1, "ambient");
  return true;
}

// The data fall into three sections: name and basic slots, then a chunk for the base class, then
// one for the shader strings and the remaining slots. A value added or moved within a section
// shifts all that follow it there, unless the reader changes likewise.
void surface_material::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  writeV1LabelToTPF(out, m_name);
  writeSlots(out, m_ambient, m_diffuse, m_specular, m_specularExponent);
  out.writeReference(nullptr);  // a place that the format keeps free
  writeSlots(out, m_reflection, m_reflectivity, m_bumpMap, m_displacementMap, m_emission);
  // The base class data do not come first, as they do in layered_shader, but in a chunk of their
  // own.
  out.context().startChunk();
  entity::writeDataToTPF(out);
  out.context().startChunk();
  writeToTPF(out, m_shaderType);
  writeToTPF(out, m_shaderImplementation);
  writeSlots(out, m_eccentricity, m_specularRolloff, m_diffuseValue, m_transparency);
}

bool surface_material::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  m_name = readV1LabelFromTPF(in);
  readSlots(in, *this, m_ambient, m_diffuse, m_specular, m_specularExponent);
  // Reads the reference that is written as null after the specular exponent and drops it. Without
  // this step the reflection slot would take it, and the slots up to emission would each be off by
  // one.
  in.context().readReference();
  readSlots(in, *this, m_reflection, m_reflectivity, m_bumpMap, m_displacementMap, m_emission);
  // A chunk that cannot be entered is no error. Only a failure inside the base class data makes
  // the whole read fail.
  if (enterChunk(in) && !entity::readDataFromTPF(in)) return false;
  // Without this chunk both shader strings and the four slots keep what the constructor gave them,
  // and the result is still true.
  if (enterChunk(in)) {
    readFromTPF(in, m_shaderType);
    readFromTPF(in, m_shaderImplementation);
    readSlots(in, *this, m_eccentricity, m_specularRolloff, m_diffuseValue, m_transparency);
  }
  return true;
}

void surface_material::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new surface_material(in));
}

}  // namespace krModelDefn
