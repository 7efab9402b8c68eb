#pragma once

#include "kr/vector.h"
#include "modelbase/material/file_texture_channel.h"
#include "modelbase/material/surface_material.h"

// Helpers that look through materials. They borrow what they are given.
namespace krModelDefn {

class model;

// Visits the assignments of a material, each followed by its constant and its file texture. The
// textures within a texture's alpha and colour balance are visited after it, so that whoever saves
// or moves picture files meets all of them.
class surface_material_iterator {
 public:
  explicit surface_material_iterator(surface_material* material) : m_material(material) {}
  virtual ~surface_material_iterator() = default;

  void reset(surface_material* material) { m_material = material; }
  void iterate();  // nothing without a material

  // The arguments are never null.
  virtual void visitColourAssignment(colour_assignment*) {}
  virtual void visitValueAssignment(value_assignment*) {}
  virtual void visitFileTexture(file_texture_colour_channel*) {}
  virtual void visitFileTexture(file_texture_value_channel*) {}
  virtual void visitConstant(rgb_channel*) {}
  virtual void visitConstant(constant_value_channel*) {}

 private:
  void process(colour_assignment* assignment);
  void process(value_assignment* assignment);
  void visitFileTexturesIn(channel* top);

  surface_material* m_material;
};

// Starts as all materials of a model. Whoever uses one strikes it out; the rest is unused.
class surface_materials_unused {
 public:
  explicit surface_materials_unused(const model* owner);

  void materialUsed(const surface_material* material);  // null and unknown ones are ignored

  kr::vector<const surface_material*> materials;
};

}  // namespace krModelDefn
