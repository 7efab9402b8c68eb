/*
 * Keeps an ordered list of materials and edits, compares, prints, writes and reads it. Null
 * materials are dropped on the way in, so the loops use the entries unchecked. Insertion,
 * replacement and removal each end with a signal from the shader itself, and a shader_table
 * depends on that to notice that its index is out of date.
 */
#include "modelbase/material/layered_shader.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

// Compares addresses, so two materials with equal content still differ. Going through get() lets
// the list of parts be compared with a plain vector of references.
constexpr auto isSameMaterial = [](const auto& a, const auto& b) { return a.get() == b.get(); };

}  // namespace

layered_shader::layered_shader(const kr::vector<Material>& materials) {
  for (const Material& material : materials)
    if (material) m_materials.append(*this, material);
}

void layered_shader::insertShader(int i, const Material& material) {
  // The position after the last one is allowed and appends.
  KR_CHECK(i >= 0 && i <= getNumShaders());
  if (!material) return;
  m_materials.append(*this, material);
  // The new material is appended and then rotated into place: x inserted at 1 into a, b, c gives
  // a, b, c, x and then a, x, b, c.
  std::rotate(m_materials.begin() + i, m_materials.end() - 1, m_materials.end());
  sendChange(appearance_changed);
}

// Null removes the entry, so those behind it move down by one.
void layered_shader::replaceShader(int i, const Material& material) {
  if (material)
    m_materials[i].set(*this, material);
  else
    m_materials.erase(i);
  sendEntityAttributeAssignment(material.get());
}

void layered_shader::eraseShader(int i) {
  m_materials.erase(i);
  sendChange(appearance_changed);
}

bool layered_shader::isEqual(const layered_shader* other) const {
  return other && std::ranges::equal(m_materials, other->m_materials, isSameMaterial);
}

bool layered_shader::isEqual(const kr::vector<Material>& materials) const {
  // Without the first test an empty list would match a shader without materials.
  return !materials.isEmpty() && std::ranges::equal(m_materials, materials, isSameMaterial);
}

void layered_shader::copyContentFrom(const layered_shader* other) {
  // With lists of 3 and 2, the first two materials take new content and the third stays as it is.
  // The list itself keeps its entries.
  const int common = other ? std::min(getNumShaders(), other->getNumShaders()) : 0;
  for (int i = 0; i < common; ++i) getShader(i)->copyContentFrom(other->getShader(i));
}

bool layered_shader::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  file.printf("%s  There are %d shaders:\n", file.spaces(level + 1), getNumShaders());
  for (const auto& material : m_materials) file.dumpPart(material.get(), level + 1);
  return true;
}

void layered_shader::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeInt(getNumShaders());
  for (const auto& material : m_materials) out.writePart(material.get());
}

bool layered_shader::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  // A null reference is skipped, so the list can end up shorter than the count that was written.
  for (int left = in.readCount(); left > 0; --left)
    if (auto* material = in.readReference<surface_material>()) m_materials.append(*this, material);
  return true;
}

void layered_shader::readTPF(tpf_read_interface& in) { in.defineAndRead(new layered_shader); }

}  // namespace krModelDefn
