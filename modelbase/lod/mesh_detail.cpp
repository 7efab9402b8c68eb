/*
 * Holds the meshes made with one settings object and remembers their counts and box while they are
 * unloaded. retained() refreshes these numbers from the data whenever it is present, so it has to
 * run before the data is dropped. The delegate moves the data to and from a partition of the file:
 * unload() writes and then throws away, load() reads and hands the result to loadedMeshData().
 */
#include "modelbase/lod/mesh_detail.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/unloadable_data.h"

namespace krModelDefn {

mesh_detail::mesh_detail(const kr::Reference<mesh_data>& data,
                         const kr::Reference<tessellation_settings>& settings)
    : m_settings(settings) {
  loadedMeshData(data);
  if (data) sendEntityAttributeAssignment(data.get());
}

// Nothing is retained yet, so the counts read -1 until the data has been loaded.
mesh_detail::mesh_detail(mesh_detail_tpf_delegate* delegate) { setDelegate(delegate); }

// While the data is there it is asked each time, so the numbers follow its changes.
const mesh_detail::Retained& mesh_detail::retained() const {
  // Overwrites the one copy that earlier callers may still refer to.
  if (m_data) m_retained = {m_data->totals(), m_data->getNumMesh()};
  return m_retained;
}

// Asking for the totals also makes the data announce its next change, which must mark this detail
// as modified.
void mesh_detail::loadedMeshData(const kr::Reference<mesh_data>& data) {
  m_data.set(*this, data);
  retained();
}

kr::Reference<tpf_delegate> mesh_detail::createTPFDelegate(tpf* file) {
  return new mesh_detail_tpf_delegate(file, this);
}

// With a delegate the data can come back, so the numbers taken here stay valid and are kept.
// Without one it is gone for good: the numbers return to unknown, and listeners are told that
// there is no data any more.
void mesh_detail::throwAwayData() {
  retained();
  m_data.hold(nullptr);
  if (hasDelegate()) return;
  m_retained = {};
  sendEntityAttributeAssignment(nullptr);
}

bool mesh_detail::dump(dump_file& file, int level, const char* role) const {
  if (!unloadable_entity::dump(file, level, role)) return false;
  const char* indent = file.spaces(level + 1);
  file.printf("%s  retained number of Meshes = %d\n", indent, getNumMeshes());
  file.printf("%s  retained number of vertices = %d\n", indent, getNumVertices());
  file.printf("%s  retained number of triangles = %d\n", indent, getNumTriangles());
  getBoundingBox().dump(file, level + 1, "retained bounding box");
  file.printf("%s  has curve data = %s\n", indent, file.dump_bool(hasCurveData()));
  file.printf("%s  has surface data = %s\n", indent, file.dump_bool(hasSurfaceData()));
  file.dumpPart(m_settings.get(), level + 1);
  file.dumpPart(m_data.get(), level + 1);
  if (!m_data) file.printf("%s  <the mesh is unloaded>\n", indent);
  return true;
}

void mesh_detail::writeDataToTPF(tpf_write_interface& out) const {
  unloadable_entity::writeDataToTPF(out);
  const Retained& known = retained();
  const sub_packet group(out);
  ioWriteContext& context = out.context();
  writeData(out, *this, [this] { return m_data.get(); });
  context.writeInt(known.numVertices);
  known.box.writeDataToTPF(out);
  out.writePart(m_settings.get());
  context.writeBool(known.hasCurves);
  context.writeBool(known.hasSurfaces);
  // Each count has a chunk of its own, so that the reader can find either of them missing and set
  // it to -1.
  for (const int count : {known.numTriangles, known.numMeshes}) {
    context.startChunk();
    const no_edit passing(out);  // unloaded data of older files lacks them until it is loaded
    context.writeInt(count);
  }
}

// Reads in the order of writeDataToTPF(). The numbers go straight into m_retained, as the data may
// be null here.
bool mesh_detail::readDataFromTPF(tpf_read_interface& in) {
  if (!unloadable_entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  ioReadContext& context = in.context();
  mesh_data* data = in.readReference<mesh_data>();
  m_retained.numVertices = context.readInt();
  m_retained.box.readDataFromTPF(in);
  m_settings = in.readReference<tessellation_settings>();
  m_retained.hasCurves = context.readBool();
  m_retained.hasSurfaces = context.readBool();
  m_retained.numTriangles = enterChunk(in) ? context.readInt() : -1;
  m_retained.numMeshes = enterChunk(in) ? context.readInt() : -1;
  // Comes last: with data present its own totals replace the numbers just read, and with null
  // those from the file remain.
  loadedMeshData(data);
  return true;
}

void mesh_detail::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new mesh_detail(nullptr, nullptr));
}

// ---- mesh_detail_tpf_delegate

bool mesh_detail_tpf_delegate::load() {
  if (!getOwner()) return false;
  const auto data = readPartition<mesh_data>(tpfLevelOfDetailPartition);
  if (data) getOwner()->loadedMeshData(data);
  return bool(data);
}

// The meshes are thrown away only after the partition has been written; if that fails, they stay
// in memory and the result is false.
bool mesh_detail_tpf_delegate::unload() {
  mesh_detail* owner = getOwner();
  if (!owner) return false;
  owner->retained();  // so that the totals are written, and needn't be computed at each load
  if (!writePartition(tpfLevelOfDetailPartition, owner->getMeshData())) return false;
  owner->throwAway();
  return true;
}

bool mesh_detail_tpf_delegate::dump(dump_file& file, int level, const char* role) const {
  if (!tpf_delegate::dump(file, level, role)) return false;
  file.printf("%s  delegate for mesh detail = 0x%p\n", file.spaces(level + 1), getOwner());
  return true;
}

void mesh_detail_tpf_delegate::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new mesh_detail_tpf_delegate(in));
}

}  // namespace krModelDefn
