/*
 * Walks the parts of a material in a fixed order and hands them to virtual hooks. iterate goes
 * through the slots, process reports an assignment and its constant, and visitFileTexturesIn
 * follows each channel into its alpha and colour balance. A second class starts from a model's
 * list of materials and erases those reported as used.
 */
#include "modelbase/material/surface_material_iterator.h"

#include <algorithm>

#include "kr/unordered_map.h"
#include "modelbase/model/model.h"

namespace krModelDefn {

void surface_material_iterator::iterate() {
  if (!m_material) return;
  if (constant_value_channel* value = m_material->getDiffuseValue()) visitConstant(value);
  process(m_material->getDiffuse(false));
  process(m_material->getSpecular(false));
  process(m_material->getSpecularExponent(false));
  process(m_material->getReflection(false));
  process(m_material->getReflectivity(false));
  process(m_material->getEccentricity(false));
  process(m_material->getSpecularRolloff(false));
  process(m_material->getTransparency(false));
  visitFileTexturesIn(m_material->getBumpMap());
  visitFileTexturesIn(m_material->getDisplacementMap());
  process(m_material->getEmission(false));
  process(m_material->getAmbient(false));
}

void surface_material_iterator::process(colour_assignment* assignment) {
  if (!assignment) return;
  visitColourAssignment(assignment);
  if (rgb_channel* constant = assignment->getColour()) {
    visitConstant(constant);
    // A constant has no picture of its own, but its alpha may be a texture.
    visitFileTexturesIn(constant->getAlpha());
  }
  visitFileTexturesIn(assignment->getTexture());
}

void surface_material_iterator::process(value_assignment* assignment) {
  if (!assignment) return;
  visitValueAssignment(assignment);
  if (constant_value_channel* constant = assignment->getValue()) visitConstant(constant);
  visitFileTexturesIn(assignment->getTexture());
}

void surface_material_iterator::visitFileTexturesIn(channel* top) {
  if (!top) return;
  // A list in place of recursion, so deep nesting can't exhaust the stack. It holds bare pointers:
  // a hook must not release a channel that still waits.
  kr::vector<channel*> waiting{top};
  // Made anew for each call, so a texture in two slots is visited twice.
  kr::unordered_set<const channel*> seen;  // balances may share channels or form a ring
  while (!waiting.isEmpty()) {
    channel* next = waiting.back();
    waiting.eraseBack();
    // Missing alphas, textures and colours are appended as null and dropped here.
    if (!next || !seen.insert(next).second) continue;
    if (auto* file = dynamic_cast<file_texture_value_channel*>(next)) visitFileTexture(file);
    if (auto* file = dynamic_cast<file_texture_colour_channel*>(next)) visitFileTexture(file);
    if (auto* colour = dynamic_cast<colour_channel*>(next)) waiting.append(colour->getAlpha());

    auto* texture = dynamic_cast<texture_colour_channel*>(next);
    colour_balance* balance = texture ? texture->getColourBalance() : nullptr;
    if (!balance) continue;
    for (colour_assignment* term : {balance->getRGBAoffset(), balance->getRGBAmult()}) {
      if (!term) continue;
      waiting.append(term->getTexture());
      // Taken along for its alpha only; constants inside a balance are not reported.
      waiting.append(term->getColour());
    }
  }
}

surface_materials_unused::surface_materials_unused(const model* owner) {
  const int count = owner ? owner->style.getNumMaterials(true) : 0;
  for (int i = 0; i < count; ++i) materials.append(owner->style.getSurfaceMaterial(i));
}

void surface_materials_unused::materialUsed(const surface_material* material) {
  // A second report of the same material finds nothing and changes nothing.
  const auto found = std::ranges::find(materials, material);
  if (found != materials.end()) materials.erase(found);
}

}  // namespace krModelDefn
