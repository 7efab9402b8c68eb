#pragma once

#include "modelbase/material/surface_material_iterator.h"
#include "modelbase/model/model.h"

namespace krModelDefn {

// Calls visit(file_texture_colour_channel&) or visit(file_texture_value_channel&) for each channel
// of the material that names a picture file. A shared one is met as often as it is used.
template <class Visit>
void forEachFileChannel(surface_material& material, Visit&& visit) {
  class Iterator : public surface_material_iterator {
   public:
    Iterator(surface_material& material, Visit& visit)
        : surface_material_iterator(&material), m_visit(visit) {}
    void visitFileTexture(file_texture_colour_channel* channel) override { m_visit(*channel); }
    void visitFileTexture(file_texture_value_channel* channel) override { m_visit(*channel); }

   private:
    Visit& m_visit;
  };

  Iterator(material, visit).iterate();
}

// The same for all materials of a model.
template <class Visit>
void forEachFileChannel(model& owner, Visit visit) {
  for (int i = 0; i < owner.style.getNumMaterials(); ++i)
    forEachFileChannel(*owner.style.getSurfaceMaterial(i), visit);
}

}  // namespace krModelDefn
