/*
 * Makes a compact mesh an entity of a model that can be written, read back and printed, and turns
 * a change of the mesh into a message from the entity. The mesh goes out as a packet ahead of the
 * entity's own group, and the reader takes the fields in the order they were written. Both sides
 * branch on the kind of partition, so a change to one needs its match in the other.
 */
#include "modelbase/model/tovra_mesh.h"

#include "krGeom/packets.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

using krGeom::CompactMesh;

namespace {

void dumpCounts(dump_file& out, const char* indent, const CompactMesh& mesh) {
  out.printf("%s  num vertices = %d\n", indent, mesh.getNumVertices());
  if (mesh.getNormals()) out.printf("%s  has vertex normals\n", indent);
  if (mesh.getUVs()) out.printf("%s  has UVs\n", indent);
  if (mesh.getSTs()) out.printf("%s  has STs\n", indent);
  if (mesh.getColours()) out.printf("%s  has colours\n", indent);
  if (mesh.getNumTriangles() > 0) {
    out.printf("%s  num triangles = %d\n", indent, mesh.getNumTriangles());
    if (mesh.getTriangleNormals()) out.printf("%s  has triangle normals\n", indent);
  }
  // Prints nothing for an empty sequence. Two strips of 4 and 5 points give 9 points and 2 strips.
  const auto dumpRuns = [&](const krGeom::MeshSequence& runs, const char* kind, const char* name) {
    if (runs.size() == 0) return;
    out.printf("%s  num %s points = %d\n", indent, kind, runs.numIndices());
    out.printf("%s  num %s = %d\n", indent, name, runs.size());
  };
  dumpRuns(mesh.getTriStrips(), "tri strip", "tri strips");
  dumpRuns(mesh.getTriFans(), "tri fan", "tri fan starts");
  dumpRuns(mesh.getLineStrips(), "line strip", "line strip starts");
  dumpRuns(mesh.getPolys(), "poly", "poly starts");
}

void dumpIndices(dump_file& out, int level, const CompactMesh& mesh) {
  if (mesh.getNumTriangles() > 0) out.printf("%s  Triangles:\n", out.spaces(level));
  for (int i = 0; i < mesh.getNumTriangles(); ++i) {
    const int* const v = mesh.getTrianglesRaw() + 3 * i;
    out.printf("%s  verts: %3d %3d %3d\n", out.spaces(level + 1), v[0], v[1], v[2]);
  }
  // The points of all strips lie end to end, so position runs on from strip to strip: lengths 4
  // and 3 start at 0 and 4.
  for (int i = 0, position = 0; i < mesh.getNumTriStrips(); ++i) {
    const int length = mesh.getTriStripLengths()[i];
    out.printf("%s  Tri strip %d: start %d len %d\n", out.spaces(level), i, position, length);
    for (const int end = position + length; position < end; ++position)
      out.printf("%s  index: %d\n", out.spaces(level + 1), mesh.getTriStripPoints()[position]);
  }
}

}  // namespace

void tovra_mesh::setMesh(CompactMesh* mesh) {
  m_mesh = mesh ? mesh : new CompactMesh;
  listenTo(m_mesh->getModifiedSignal(), &tovra_mesh::meshModified);
}

void tovra_mesh::meshModified(krGeom::EntityModification& change) {
  // This is a local that holds the change by address, so a receiver must copy whatever it needs
  // later.
  tovra_mesh_modification own(this, &change);
  sendMessage(own);
}

bool tovra_mesh::dump(dump_file& out, int level, const char* name) const {
  if (!entity::dump(out, level, name)) return false;
  dumpCounts(out, out.spaces(level + 1), *m_mesh);
  if (out.shouldOutputTessellation()) dumpIndices(out, level + 1, *m_mesh);
  return true;
}

// In a partition of unloaded data meshes have no numbers: each follows right behind its packet.
void tovra_mesh::writeDataToTPF(tpf_write_interface& writer) const {
  ioWriteContext& context = writer.context();
  const bool numbered = !writer.isLevelOfDetailPartition();
  // With numbers, a mesh shared by several entities is written once. Without them nothing can
  // refer back, so it is written each time.
  if (!numbered || !context.isReferenceDefined(m_mesh.get()))
    krGeom::packetFile::writeMesh(context, m_mesh.get(), 1.0, numbered);
  const sub_packet group(writer);
  context.writeBool(true);
  // The null reference keeps the field in place, because the reader consumes one in either kind of
  // partition.
  context.writeReference(numbered ? m_mesh.get() : nullptr, false);
  context.startChunk();
  entity::writeDataToTPF(writer);
}

bool tovra_mesh::readDataFromTPF(tpf_read_interface& reader) {
  const sub_packet group(reader);
  const bool hasMesh = reader.context().readBool();
  if (reader.isLevelOfDetailPartition()) {
    reader.context().readReference();
    // Relies on the mesh packet having been read just before this group.
    setMesh(hasMesh ? reader.getTPF()->getUnload().getLastCompactMesh() : nullptr);
  } else {
    setMesh(reader.readMeshReference());
  }
  // Without a chunk the read succeeds and the entity's own fields stay as they are.
  return !enterChunk(reader) || entity::readDataFromTPF(reader);
}

void tovra_mesh::readTPF(tpf_read_interface& reader) {
  // This constructor reads nothing and leaves m_mesh null, so readDataFromTPF must run before the
  // object is handed on.
  const kr::Reference<tovra_mesh> read = new tovra_mesh(reader);
  read->readDataFromTPF(reader);
  if (reader.isLevelOfDetailPartition())
    reader.getTPF()->getUnload().appendMesh(read);
  else
    reader.defineEntity(read.get());
}

}  // namespace krModelDefn
