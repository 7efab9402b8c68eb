#include "modeldefn/model/check/write_nq.h"

#include <string>

#include "krNQ/Owned.h"
#include "krOS/File.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_topo.h"

namespace krModelDefn {

namespace {

using OpenFile = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

OpenFile openFile(const char* path, bool append) {
  if (!path) return {nullptr, std::fclose};
  const krString::IString name(path, krString::kMultibyte);
  if (!append) krOS::fileDelete(krOS::Filename(name));
  return {std::fopen(krOS::systemPath(name).asChar(), append ? "abe" : "wbe"), std::fclose};
}

}  // namespace

nq_traversal::nq_traversal(const char* path, const obj_type_select& selection)
    : debug_traversal(selection), m_file(openFile(path, false)) {}

void nq_traversal::handleSpline(krNQ::nqCompactSpline& spline) {
  write(krNQ::OwnedSpline(spline.toNQ()));
}

void nq_traversal::handleSurface(krNQ::nqCompactSurface& patch) {
  write(krNQ::OwnedSurface(patch.toNQ()));
}

void nq_traversal::write(const nq_ob* object) {
  if (!object || !m_file) return;
  nq_box(object);
  nq_write(object, m_file.get());
  std::fflush(m_file.get());
}

void write_nq(const kr::Reference<model_definition>& definition, const char* path,
              const obj_type_select& selection) {
  nq_traversal(path, selection).start(definition);
}

void write_nq(const char* path, const nq_ob* object, bool append) {
  if (!object) return;
  if (const OpenFile file = openFile(path, append)) nq_write(object, file.get());
}

void write_nq_boundary(const char* path, const nq_boundary* boundary, bool withPcurves) {
  if (!path || !boundary) return;
  if (const OpenFile file = openFile(path, false))
    for (const nq_tedge* edge : nqi::Ring(boundary->te)) {
      const krNQ::OwnedCurve along(nq_crv_copy(nq_edge_of_te(edge)));  // a pole has none
      if (along && edge->rev) nq_crv_dir_rev(along);
      if (along) nq_write(along, file.get());
    }
  if (!withPcurves) return;
  if (const OpenFile file = openFile((std::string(path) + "_pcurves.nq").c_str(), false))
    for (const nq_tedge* edge : nqi::Ring(boundary->te))
      if (edge->pcrv) nq_write(edge->pcrv, file.get());
}

void write_nq_boundaries(const char* prefix, const nq_boundary* first, bool withPcurves) {
  if (!prefix) return;
  int number = 0;
  for (const nq_boundary* boundary : nqi::Ring(first))
    write_nq_boundary((prefix + std::to_string(++number) + ".nq").c_str(), boundary, withPcurves);
}

}  // namespace krModelDefn
