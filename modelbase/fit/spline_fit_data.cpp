/*
 * Holds the geometry of a fit in three references and moves it to and from packet files. Each
 * update() clears all three before it sets its own, so nothing of an earlier kind remains. In a
 * file the geometry comes first and the entity then refers to it.
 */
#include "modelbase/fit/spline_fit_data.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/nurbs/payload_packets.h"
#include "modelbase/tpf/tpf.h"
#include "nq/nq_topo.h"

namespace krModelDefn {

using krNQ::nqCompactSpline;
using krNQ::nqCompactSurface;

void spline_fit_data::update(nqCompactSpline* spline) {
  kr::Reference<nqCompactSpline> held = spline;  // it may be the one that is here
  clear();
  m_spline = std::move(held);
}

void spline_fit_data::update(nqCompactSurface* surface) {
  kr::Reference<nqCompactSurface> held = surface;
  clear();
  m_surface = std::move(held);
}

void spline_fit_data::update(nqCompactSurface* surface, nq_face* faces) {
  // Comes first, since it also clears the shell. With faces given, the surface must not be null.
  update(surface);
  if (!faces) return;
  m_shell = nq_bld_sh(nullptr, nullptr, nullptr, 0, faces);
  // Visits a ring once and also ends at a null link; a single face is handled in either case. The
  // box is deleted because it belonged to the replaced surface.
  nq_face* face = faces;
  do {
    krNQ::nqDelete(face->srf);
    face->srf = surface->toNQ();
    nq_boxdel(face);
    face = face->next;
  } while (face && face != faces);
}

void spline_fit_data::update(ShellHandle shell) {
  clear();
  m_shell = std::move(shell);
}

void spline_fit_data::clear() {
  m_spline.reset();
  m_surface.reset();
  m_shell = nullptr;
}

bool spline_fit_data::dump(dump_file& out, int level, const char* name) const {
  if (!entity::dump(out, level, name)) return false;
  out.printf("%s  spline = 0x%p\n", out.spaces(level + 1), m_spline.get());
  out.printf("%s  surface = 0x%p\n", out.spaces(level + 1), m_surface.get());
  out.printf("%s  shell = 0x%p\n", out.spaces(level + 1), m_shell.get());
  return true;
}

void spline_fit_data::writeDataToTPF(tpf_write_interface& writer) const {
  // The geometry is written ahead of the references to it, which readDataFromTPF() takes in the
  // same order: spline, surface, shell.
  writeToPacketFile(writer, m_spline.get());
  writeToPacketFile(writer, m_surface.get());
  writeToPacketFile(writer, m_shell.get());
  entity::writeDataToTPF(writer);
  const sub_packet group(writer);
  writer.context().writeReference(m_spline.get(), false);
  writer.context().writeReference(m_surface.get(), false);
  writer.context().writeReference(m_shell.get(), false);
}

bool spline_fit_data::readDataFromTPF(tpf_read_interface& reader) {
  if (!entity::readDataFromTPF(reader)) return false;
  const sub_packet group(reader);
  m_spline = readCompactSplineReference(reader);
  m_surface = readCompactSurfaceReference(reader);
  m_shell = readShellReference(reader);
  return true;
}

void spline_fit_data::readTPF(tpf_read_interface& reader) {
  const kr::Reference<spline_fit_data> read = new spline_fit_data;
  read->readDataFromTPF(reader);
  // Data from a partition of its own goes to the unloading side, not among the entities that the
  // reader defines.
  if (reader.isSplineFitPartition())
    reader.getTPF()->getUnload().setPartitionEntity(read);
  else
    reader.defineEntity(read.get());
}

}  // namespace krModelDefn
