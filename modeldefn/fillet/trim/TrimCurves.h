#pragma once

#include "modeldefn/fillet/records/Records.h"

// The curves along which a fitted fillet meets its sides, in the (u, v) of their surfaces.
//
// A trim list has one member for each surface of a side, in their order: a curve whose pieces need
// not meet, or null where the fillet does not touch.
//
// To round a convex edge of a solid, a kernel shell (TrimCurvesTest.cpp does it; where edges meet,
// the smallest radius comes first):
//
// 1. zs_msf between the edge's two faces, with flips of 1, makes the fillet. At each end,
//    zs_msf_xtd_filSrf(header, end, 0, 0, length) takes it past the solid. Two radii do up to
//    corners of 140 degrees, and 1.5 tan(corner - 90 degrees) radii beside blunter ones: 4 at 160
//    degrees, 9 at 170. Far longer ones may enter the solid again.
// 2. Each face gets a cut in its (u, v). For these two, zs_msf_fit_trim_crvs gives it. For others
//    near the ends, earlier rounds too, nq_xss_3cvs gives one, and a piece of the fillet's cut.
// 3. nq_f_split_t divides each along its cut; where it adds nothing, the fillet ends before. The
//    fillet's pieces go into one curve for that, as one of them alone may end inside it. A second
//    cut of the same face has to be tried on all parts that the first one left. The parts beside
//    the old edge are slivers, which nq_db_face frees, like the fillet's ends. If the shell's
//    `face` is one of them, it must become another first.
// 4. nq_sh_join_face_e puts in the fillet's face, and nq_n_sh_null_twin tells that no gap is left.
//    Give it one and a half times the header's `dist_tol`, which may be more than was asked for.
//    On curved sides the edges slightly exceed it. Where a gap is left, radii that meet differ by
//    next to nothing: give these edges the same one.

// New lists; null for a side without surfaces. With `join`, pieces that meet become one, up to
// their corners. 0, -1 without a fillet, -10 aborted.
int zs_msf_fit_trim_crvs(const zs_msf_header* header, nq_crvl** trims0, nq_crvl** trims1, int join);

// Cuts off what lies outside the side's faces. The number of curves that lie on faces.
int zs_msf_clip_trim_crvs_to_active(const zs_msf_header* header, int side, nq_crvl* list);

// A new list of the pieces' images in space; null without any.
nq_crvl* zs_msf_trim_crvs_3d(const zs_msf_header* header, const nq_crvl* list, int side);

namespace msf {

void joinTrimPieces(nq_crvl* list);  // what `join` does

// Calls work(entry, curve) for each surface of the side that has a curve, which work may replace.
template <class Work>
void forEachTrimCurve(const zs_msf_header* header, int side, const nq_crvl* list, Work work) {
  if (!list || !header->multiSrf[side]) return;
  zs_msf_multiSrf_srf* entry = header->multiSrf[side]->first;
  for (nq_crvs* member : nqi::Ring(entry ? list->first : nullptr)) {
    if (member->crv) work(entry, member->crv);
    entry = entry->next;
  }
}

}  // namespace msf
