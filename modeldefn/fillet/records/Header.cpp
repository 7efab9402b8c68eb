// Records own what hangs below them, from sides over rails and sections to surfaces; each drop
// function frees a stage with all that was made from it.

#include "modeldefn/fillet/records/Header.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

template <class... T>
void deleteObjects(T*&... objects) {
  (nq_delete(&objects), ...);
}

template <class T>
void deleteRecord(T*& record) {
  delete std::exchange(record, nullptr);
}

bool isPanelGap(const zs_msf_header* header) {
  return header && header->rail_mode == msf::kFreeRails && header->fillet_kind == msf::kPanelGap &&
         header->panelGap_data;
}

}  // namespace

zs_msf_header* zs_msf_header_bld(int rail_mode, double dist_tol, double angle_tol, int xsectType,
                                 const double* centralK, int xsect_mode) {
  auto* header = new zs_msf_header;
  header->rail_mode = rail_mode;
  header->dist_tol = header->fit_split_dist = dist_tol;
  header->angle_tol = angle_tol;
  header->xsectType = xsectType;
  if (centralK) std::copy_n(centralK, 2, header->centralK);
  header->xsect_mode = xsect_mode;
  return header;
}

void zs_msf_header_dbl(zs_msf_header** header) {
  if (!header || !*header) return;
  msf::dropSides(*header);
  nq_delete(&(*header)->radius_law);
  zs_msf_tube_data_dbl(*header);
  zs_msf_railWall_data_dbl(*header);
  zs_msf_profile_data_dbl(*header);
  zs_msf_panelGap_data_dbl(*header);
  deleteRecord(*header);
}

void msf::dropSides(zs_msf_header* header) {
  dropRails(header);
  for (int side : {0, 1}) zs_msf_multiSrf_dbl(header, side);
}

void msf::dropRails(zs_msf_header* header) {
  dropSections(header);
  zs_msf_cenRail_dbl(header);
  zs_msf_freeRail_dbl(header);
}

void msf::dropSections(zs_msf_header* header) {
  dropSurfaces(header);
  zs_msf_xsections_dbl(header);
}

void msf::dropSurfaces(zs_msf_header* header) { nq_delete(&header->filSrf); }

// ---- Sides

void zs_msf_add_srf_to_multiSrf(zs_msf_header* header, nq_ob* srf, int side, int owned, int flip) {
  zs_msf_multiSrf*& multiSrf = header->multiSrf[side != 0];
  if (!multiSrf) multiSrf = new zs_msf_multiSrf;
  auto* entry = new zs_msf_multiSrf_srf;
  entry->srf = srf;
  entry->owned = owned;
  entry->flip = entry->given_flip = flip;
  multiSrf->append(entry);
}

void zs_msf_multiSrf_srf_dbl(zs_msf_multiSrf* multiSrf, zs_msf_multiSrf_srf** entry) {
  if (!multiSrf || !entry || !*entry) return;
  zs_msf_multiSrf_srf* gone = std::exchange(*entry, nullptr);
  if (entry == &multiSrf->first) multiSrf->first = gone;
  multiSrf->unlink(gone);
  if (gone->owned != msf::kBorrowed && gone->owned != msf::kDuplicate) nq_delete(&gone->srf);
  delete gone;
}

void zs_msf_multiSrf_dbl(zs_msf_header* header, int side) {
  zs_msf_multiSrf*& multiSrf = header->multiSrf[side != 0];
  if (!multiSrf) return;
  while (zs_msf_multiSrf_srf* entry = multiSrf->last()) zs_msf_multiSrf_srf_dbl(multiSrf, &entry);
  deleteRecord(multiSrf);
}

zs_msf_multiSrf_srf* zs_msf_find_srf_in_multiSrf(const zs_msf_header* header, const nq_ob* srf,
                                                 int side, int index) {
  const zs_msf_multiSrf* multiSrf = header->multiSrf[side != 0];
  if (multiSrf && srf)
    for (zs_msf_multiSrf_srf* entry : *multiSrf)
      if (entry->srf == srf || entry->transposed_from == srf) return entry;
  return zs_msf_index_to_srf(index, multiSrf);
}

int zs_msf_srf_to_index(const zs_msf_multiSrf_srf* entry, const zs_msf_multiSrf* multiSrf) {
  if (!multiSrf) return -1;
  int index = 0;
  for (const zs_msf_multiSrf_srf* member : *multiSrf) {
    if (member == entry) return index;
    ++index;
  }
  return -1;
}

zs_msf_multiSrf_srf* zs_msf_index_to_srf(int index, const zs_msf_multiSrf* multiSrf) {
  if (!multiSrf || index < 0 || index >= multiSrf->count) return nullptr;
  zs_msf_multiSrf_srf* entry = multiSrf->first;
  for (; index > 0; --index) entry = entry->next;
  return entry;
}

int zs_msf_find_i_in_arr(int value, int n, const int* values) {
  return values && n > 0 && std::find(values, values + n, value) != values + n;
}

// ---- Rails

void zs_msf_add_cenRail_piece(zs_msf_header* header, nq_curve* crv, nq_curve* uv_crv0,
                              nq_curve* uv_crv1, zs_msf_multiSrf_srf* srf0,
                              zs_msf_multiSrf_srf* srf1) {
  if (!header->cenRail) header->cenRail = new zs_msf_cenRail;
  auto* piece = new zs_msf_cenRail_piece;
  piece->crv = crv;
  piece->uv_crv0 = uv_crv0;
  piece->uv_crv1 = uv_crv1;
  piece->srf0 = srf0;
  piece->srf1 = srf1;
  header->cenRail->append(piece);
}

void zs_msf_cenRail_dbl(zs_msf_header* header) {
  if (!header->cenRail) return;
  while (zs_msf_cenRail_piece* piece = header->cenRail->last()) {
    header->cenRail->unlink(piece);
    deleteObjects(piece->crv, piece->uv_crv0, piece->uv_crv1);
    delete piece;
  }
  deleteRecord(header->cenRail);
}

void zs_msf_freeRail_init(zs_msf_header* header, int crv_opt0, int crv_opt1, int has_ext_opt,
                          const int* ext_opt, int ff_opt0, int ff_opt1, int ff_opt2, int ff_opt3) {
  if (!header->freeRail) header->freeRail = new zs_msf_freeRail;
  zs_msf_freeRail fresh;
  fresh.crv_opt0 = crv_opt0;
  fresh.crv_opt1 = crv_opt1;
  fresh.has_ext_opt = has_ext_opt > 0;
  if (ext_opt) std::copy_n(ext_opt, 3, fresh.ext_opt);
  const int ff_opt[] = {ff_opt0, ff_opt1, ff_opt2, ff_opt3};
  std::ranges::copy(ff_opt, fresh.ff_opt);
  *header->freeRail = fresh;
}

void zs_msf_freeRail_dbl(zs_msf_header* header) {
  zs_msf_freeRail* rail = header->freeRail;
  if (!rail) return;
  for (int side : {0, 1})
    for (; rail->count(side) > 0; --rail->count(side)) {
      zs_msf_freeRail_piece* piece = rail->first(side)->prev;
      nqi::unlink(piece);
      nq_delete(&piece->uv_crv);
      delete piece;
    }
  deleteObjects(rail->align_crv0, rail->align_crv1, rail->align_law0, rail->align_law1,
                rail->src_filSrf, rail->src_rail0, rail->src_rail1);
  deleteRecord(header->freeRail);
}

// ---- Cross-sections

zs_msf_xsection* zs_msf_new_xsection(double u, double r, int deg, zs_msf_multiSrf_srf* srf0,
                                     zs_msf_multiSrf_srf* srf1, const double* uv0,
                                     const double* uv1, const double* centre, const double* ctl) {
  if (deg < 0 || deg >= msf::kMostSectionPoints) return nullptr;
  auto* x = new zs_msf_xsection;
  x->u = u;
  x->r = r;
  x->deg = deg;
  x->srf0 = srf0;
  x->srf1 = srf1;
  if (uv0) std::copy_n(uv0, 2, x->uv0);
  if (uv1) std::copy_n(uv1, 2, x->uv1);
  if (centre) std::copy_n(centre, 3, x->centre);
  if (ctl) std::copy_n(ctl, 3 * (deg + 1), x->ctl);
  return x;
}

zs_msf_xsection* zs_msf_add_xsection(zs_msf_header* header, zs_msf_xsection* x,
                                     zs_msf_xsection* after) {
  if (!x) return nullptr;
  if (!header->xsections) header->xsections = new zs_msf_xsection_ring;
  zs_msf_xsection_ring& ring = *header->xsections;
  if (ring.first && after) {
    nqi::link(x, after->next, after);
    ++ring.count;
  } else {
    ring.append(x);
  }
  if (x->next == ring.first && x->u < ring.first->u) ring.first = x;
  return x;
}

void zs_msf_xsections_dbl(zs_msf_header* header) {
  if (!header->xsections) return;
  while (zs_msf_xsection* x = header->xsections->last()) {
    header->xsections->unlink(x);
    delete x;
  }
  deleteRecord(header->xsections);
}

void zs_msf_xsection_dbl(zs_msf_xsection** x) {
  if (x) deleteRecord(*x);
}

// ---- Records of the special kinds

void zs_msf_init_profileDat(zs_msf_header* header, int profile_kind, nq_crvl* profile, int cont0,
                            double angle0, int cont1, double angle1) {
  if (header->profile_data && header->profile_data->profile == profile)
    header->profile_data->profile = nullptr;
  zs_msf_profile_data_dbl(header);
  auto* data = header->profile_data = new zs_msf_profile_data;
  data->profile_kind = profile_kind;
  data->profile = profile;
  data->cont0 = cont0;
  data->cont1 = cont1;
  data->angle0 = angle0;
  data->angle1 = angle1;
}

void zs_msf_profile_data_dbl(zs_msf_header* header) {
  if (zs_msf_profile_data* data = header->profile_data)
    deleteObjects(data->profile, data->profile_list, data->profile_obj_a, data->profile_obj_b);
  deleteRecord(header->profile_data);
}

void zs_msf_tube_data_dbl(zs_msf_header* header) {
  if (header->tube_data) nq_delete(&header->tube_data->tube_crv);
  deleteRecord(header->tube_data);
}

void zs_msf_railWall_data_dbl(zs_msf_header* header) {
  if (zs_msf_railWall_data* data = header->railWall_data)
    deleteObjects(data->draft_law, data->pull_law);
  deleteRecord(header->railWall_data);
}

void zs_msf_panelGap_data_dbl(zs_msf_header* header) {
  if (!header) return;
  if (zs_msf_panelGap_data* data = header->panelGap_data)
    deleteObjects(data->width_law, data->angle_law, data->pull_law, data->closeOut_law,
                  data->closeOut_srf, data->partingLineFun);
  deleteRecord(header->panelGap_data);
}

void zs_msf_panelGap_partingLineFun_dbl(zs_msf_header* header) {
  if (header && header->panelGap_data) nq_delete(&header->panelGap_data->partingLineFun);
}

void zs_msf_panelGap_set_valid_uRange(zs_msf_header* header, double u0, double u1) {
  if (!isPanelGap(header)) return;
  header->panelGap_data->valid_u0 = u0;
  header->panelGap_data->valid_u1 = u1;
}

int zs_msf_panelGap_get_valid_uRange(const zs_msf_header* header, double* u0, double* u1) {
  const bool gap = isPanelGap(header);
  *u0 = gap ? header->panelGap_data->valid_u0 : 0;
  *u1 = gap ? header->panelGap_data->valid_u1 : 1;
  return gap ? 0 : -1;
}

zs_msf_align_data* zs_msf_bld_align_data() { return new zs_msf_align_data; }

void zs_msf_dbl_align_data(zs_msf_align_data** data) {
  if (data) deleteRecord(*data);
}

int zs_msf_compare_clip_data(const zs_msf_header* header, int clip, const double* clip_range) {
  const auto same = [&](int end) {
    return std::abs((clip_range ? clip_range[end] : 0) - header->clip_range[end]) <= NQ_tol_knot;
  };
  return clip == header->clip && same(0) && same(1);
}
