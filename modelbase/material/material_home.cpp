/*
 * Gives access to the model from which picture names are resolved, and goes on doing so after that
 * model has ended. For this, modelEnds() saves its folder, name and package reader, from which
 * getModel() then sets up an empty model on each call.
 */
#include "modelbase/material/material_home.h"

#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf_read_model.h"

namespace krModelDefn {

material_home::material_home(const model& owner) : m_model(&owner) {}
material_home::~material_home() = default;

// Must be called once, while the model's file can still be read: a second call would go through a
// null pointer.
void material_home::modelEnds() {
  const model_file& file = m_model->file;
  m_folder = file.getFilenameBase();
  m_name = file.getRelativeFilename();
  if (file.getPackageFile()) m_package = file.getTPFReader();
  m_model = nullptr;
}

std::shared_ptr<const model> material_home::getModel() const {
  // The deleter does nothing, as the model belongs to others.
  if (m_model) return {m_model, [](const model*) {}};
  const kr::Reference<model> standIn = new model;
  if (!m_name.isEmpty()) standIn->file.setFilename(m_folder, m_name);
  standIn->file.setTPFReader(m_package.get(), false);
  // The deleter holds the reference, so the new model lives as long as the pointer and its copies.
  return {standIn.get(), [standIn](const model*) {}};
}

}  // namespace krModelDefn
