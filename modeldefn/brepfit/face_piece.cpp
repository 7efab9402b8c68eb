// The outer boundary should be the one that the input names, or the only one that runs
// counter-clockwise in (u, v). Files can be wrong about both, so it must also hold a point of every
// other boundary; else the first one that does is taken. Without any, the rim of the whole domain
// is added.

#include "modeldefn/brepfit/face_piece.h"

#include "krLinear/operations.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/side_chains.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_topo.h"

namespace krModelDefn::impl {
namespace {

bool liesInside(const nq_boundary* inner, const nq_boundary* outer) {
  // Neither an end nor the middle, where boundaries tend to touch.
  constexpr double kShare = 0.42;
  const nq_spline* first = inner->te->pcrv->first;
  double range[2], uv[2];
  nq_domain(first, range);
  nq_eval1_0(std::lerp(range[0], range[1], kShare), first, uv);
  return nq_bnd_active(uv, outer);
}

// A long loop no wider than the tolerance runs neither way for sure, as when the short edges of a
// thin face were dropped. Taken for a hole, it would turn that face into its whole patch.
bool isSliver(const nq_boundary* boundary, const b_spline_surface& patch, double tolerance) {
  constexpr int kSamples = 8;
  std::vector<krLinear::Point> polygon;
  for (const nq_tedge* tedge : nqi::Ring(boundary->te))
    for (int i = 0; i < kSamples; ++i) {
      double range[2], uv[2];
      nq_domain(tedge->pcrv, range);
      nq_eval1_0(std::lerp(range[0], range[1], double(i) / kSamples), tedge->pcrv, uv);
      polygon.push_back(patch.evalPoint(uv[0], uv[1]));
    }
  const loop_size size = sizeOfLoop(polygon);
  return size.isNarrowerThan(tolerance) && !(size.isCompact() && hasNoRim(patch));
}

void closeUVGaps(const nq_face* built) {
  for (const nq_boundary* boundary : nqi::Ring(built->bnd))
    for (const nq_tedge* tedge : nqi::Ring(boundary->te)) {
      double* start = tedge->pcrv->first->first->crd;
      double* end = nq_cnd_bs_right(tedge->prev->pcrv->first->prev)->crd;
      for (int c : {0, 1}) start[c] = end[c] = std::midpoint(start[c], end[c]);
    }
}

}  // namespace

void face_piece::setOuterBoundary(owned_boundary boundary) {
  m_outer = int(m_entries.size());
  addInnerBoundary(std::move(boundary));
}

void face_piece::addInnerBoundary(owned_boundary boundary) {
  const bool outerType = nq_get_bnd_dir(boundary) > 0;
  m_entries.push_back({std::move(boundary), outerType});
}

bool face_piece::contains(const nq_boundary* inner) const {
  return m_outer >= 0 && liesInside(inner, m_entries[m_outer].boundary);
}

bool face_piece::containsAllOthers(int outer) const {
  for (int i = 0; i < int(m_entries.size()); ++i)
    if (i != outer && !liesInside(m_entries[i].boundary, m_entries[outer].boundary)) return false;
  return true;
}

// On a closed patch a clockwise one is a hole; on an open one it is taken for a mistake.
int face_piece::chooseLoneBoundary() {
  const b_spline_surface& patch = *m_ground.info.surface;
  if (patch.isUClosed() || patch.isVClosed()) return -1;
  m_ground.info.orientationProblem = true;
  report(
      "Warning: a face has a single boundary, and its clockwise.  The surface is\n"
      "    open in both directions, so this is likely an orientation problem.\n"
      "    Reversing the orientation of the boundary to be counter-clockwise.\n");
  reportId(1, "    Face ID #%d\n", m_ground.info.face);
  return 0;
}

// -1 if all are holes in the whole domain.
int face_piece::chooseOuterBoundary() {
  if (m_ground.info.keepsRim() && m_outer < 0) return -1;
  if (m_entries.size() == 1 && !m_entries[0].outerType)
    m_entries[0].outerType =
        isSliver(m_entries[0].boundary, *m_ground.info.surface, m_fitter.getPointTolerance());
  const auto outerTypes = std::ranges::count(m_entries, true, &entry::outerType);
  // Without a rim any loop has a face on either side, and "outer" says nothing. Only a hole in a
  // hole must run the wrong way.
  const bool isNested = m_entries.size() > 1 && m_outer >= 0 && containsAllOthers(m_outer);
  if (outerTypes == 0 && !isNested && hasNoRim(*m_ground.info.surface)) return -1;
  int outer = m_outer;
  if (outer < 0 && outerTypes == 1)
    outer = int(std::ranges::find(m_entries, true, &entry::outerType) - m_entries.begin());
  if (outer < 0 && m_entries.size() == 1) return chooseLoneBoundary();
  if (outer >= 0 && containsAllOthers(outer)) return outer;
  for (int i = 0; i < int(m_entries.size()); ++i)
    if (containsAllOthers(i)) return i;
  return -1;
}

void face_piece::attachBoundaries(int outer, nq_face* built) {
  std::rotate(m_entries.begin(), m_entries.begin() + outer, m_entries.begin() + outer + 1);
  int turned = 0;
  for (entry& each : m_entries) {
    nq_boundary* boundary = each.boundary.release();
    boundary->face = built;
    boundary->hole = built->bnd != nullptr;
    if (each.outerType == bool(boundary->hole)) nq_bnd_dir_rev(boundary), ++turned;
    if (!built->bnd) built->bnd = boundary;
    boundary->next = built->bnd;
    boundary->prev = built->bnd->prev;
    boundary->prev->next = boundary->next->prev = boundary;
  }
  if (turned == 0) return;
  m_ground.info.orientationProblem = true;
  report(
      "Warning: a face had incorrectly oriented boundaries, their orientation has\n"
      "   been adjusted.  Number of boundaries in face: %d.  Number adjusted: %d\n",
      int(m_entries.size()), turned);
}

// Faces that agree about their normals pass their common edge in opposite directions.
void face_piece::unpairOpposedEdges(nq_face* built) const {
  int unpaired = 0;
  for (const nq_boundary* boundary : nqi::Ring(built->bnd))
    for (nq_tedge* tedge : nqi::Ring(boundary->te)) {
      nq_tedge* twin = tedge->twin;
      const nq_face* neighbour = twin ? twin->bnd->face : nullptr;
      if (!neighbour || (tedge->rev != built->rev) != (twin->rev != neighbour->rev)) continue;
      (tedge->crv ? twin : tedge)->crv = nq_copy(nq_edge_of_te(tedge));
      tedge->twin = twin->twin = nullptr;
      ++unpaired;
    }
  if (unpaired == 0) return;
  m_ground.info.unpairedEdges += unpaired;
  report(
      "Warning: the orientation of two surfaces along an edge, do not agree.\n"
      "  The shell edge in this area has been unpaired.\n");
}

nq_face* face_piece::finishFace(nq_shell* shell, nq_surface* patch) {
  int outer = chooseOuterBoundary();
  if (outer < 0) {
    setOuterBoundary(createDomainBoundary(m_fitter, m_ground));
    outer = m_outer;
  }
  nq_face* built = nq_bld_face(nullptr, shell->face ? shell->face->prev : nullptr, shell, patch,
                               !m_ground.info.faceSense, 0, nullptr);
  if (!shell->face) shell->face = built;
  attachBoundaries(outer, built);
  unpairOpposedEdges(built);
  closeUVGaps(built);
  for (nq_boundary* boundary : nqi::Ring(built->bnd)) nq_set_bnd_mono(boundary);
  return built;
}

}  // namespace krModelDefn::impl
