// The few operations of the file classes that must know the model's own classes.

#include "modelbase/model/model.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/model/tovra_mesh.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

kr::Reference<model> tpf::readModel() {
  kr::Reference<model> read;
  // This counted reference keeps the model alive after the interface has let go of it. It stays
  // empty if no model was set.
  readModelPartition([&](tpf_read_interface& in) { read = in.getModel(); });
  if (read) {
    read->file.setFilename(m_filename);
    read->file.setIsTPF(true);
  }
  return read;
}

void tpf_read_interface::setModel(const kr::Reference<model>& read) {
  keep(read.get());
  m_model = read.get();
}

void tpf_write_interface::startPacket(const persistent_entity* record) {
  // Names the class outright instead of asking the object, so a null record can be passed too.
  startPacket(typeid(persistent_entity), record);
}

void tpf_unload::appendMesh(const kr::Reference<tovra_mesh>& mesh) { m_meshes.append(mesh); }

// The cast takes back the widening in appendMesh.
tovra_mesh* tpf_unload::getMesh(int i) const { return static_cast<tovra_mesh*>(m_meshes[i].get()); }

}  // namespace krModelDefn
