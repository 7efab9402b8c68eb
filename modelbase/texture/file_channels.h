#pragma once

#include "modelbase/material/surface_material_iterator.h"
#include "modelbase/model/model.h"

namespace krModelDefn {

// Calls visit(file_texture_colour_channel&) or visit(file_texture_value_channel&) for each channel
// of the model's materials that names a picture file. A shared one is met as often as it is used.
template <class Visit>
void forEachFileChannel(model& owner, Visit visit) {
  class Iterator : public surface_material_iterator {
   public:
    explicit Iterator(Visit& visit) : surface_material_iterator(nullptr), m_visit(visit) {}
    void visitFileTexture(file_texture_colour_channel* channel) override { m_visit(*channel); }
    void visitFileTexture(file_texture_value_channel* channel) override { m_visit(*channel); }

   private:
    Visit& m_visit;
  };

  Iterator iterator(visit);
  for (int i = 0; i < owner.style.getNumMaterials(); ++i) {
    iterator.reset(owner.style.getSurfaceMaterial(i));
    iterator.iterate();
  }
}

}  // namespace krModelDefn
