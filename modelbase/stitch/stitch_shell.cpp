/*
 * Keeps the faces of a stitched shell in step with m_faceEntities, which names the member behind
 * each face by position. The kernel data can leave memory through the delegate and come back,
 * while that table stays.
 */
#include "modelbase/stitch/stitch_shell.h"

#include "modelbase/entity/dump_file.h"
#include "nq/Ring.h"

namespace krModelDefn {

int appendFaces(nq_shell& shell, nq_face* faces) {
  int count = 0;
  for (nq_face* const face : nqi::Ring(faces)) {
    nqi::append(shell.face, face);
    face->sh = &shell;
    ++count;
  }
  nq_boxdel(&shell);
  return count;
}

stitch_shell::stitch_shell(nq_shell* shell) : m_data(new spline_fit_data) {
  m_data->update(spline_fit_data::ShellHandle(shell));
}

void stitch_shell::addFace(nq_face* faces, int entityIndex) {
  KR_CHECK(getShell());
  // With 3 faces present and a ring of 2 for member 4, the table grows to 5 entries and the last
  // two hold 4.
  m_faceEntities.setSize(getNumFaces() + appendFaces(*getShell(), faces), entityIndex);
  setModifiedSinceLoad();
}

kr::Reference<tpf_delegate> stitch_shell::createTPFDelegate(tpf* file) {
  return new stitch_shell_tpf_delegate(file, this);
}

void stitch_shell::fastDestruction() {
  // The extra reference is not given back here, so the data outlives the shell and is not freed
  // with it.
  if (m_data) m_data->ref();
}

bool stitch_shell::dump(dump_file& out, int level, const char* name) const {
  if (!unloadable_entity::dump(out, level, name)) return false;
  out.printf("%s  there are %d associated entities\n", out.spaces(level + 1), getNumFaces());
  for (int i = 0; i < getNumFaces(); ++i)
    out.printf("%s  entity index %d = %d\n", out.spaces(level + 2), i, m_faceEntities[i]);
  out.dumpPart(m_data.get(), level + 1, "stitch_shell data");
  return true;
}

bool stitch_shell_tpf_delegate::load() {
  const kr::Reference<spline_fit_data> data = loadData();
  if (data) getOwner()->loadedSplineFitData(data.get());
  return bool(data);
}

bool stitch_shell_tpf_delegate::unload() {
  // The owner gives up its data only after unloadData has succeeded; otherwise it keeps them.
  if (!unloadData(getOwner()->m_data.get())) return false;
  getOwner()->throwAway();
  return true;
}

bool stitch_shell_tpf_delegate::dump(dump_file& out, int level, const char* name) const {
  if (!tpf_delegate::dump(out, level, name)) return false;
  out.printf("%s  delegate for stitch_shell = 0x%p\n", out.spaces(level + 1), getOwner());
  return true;
}

}  // namespace krModelDefn
