#pragma once

#include <memory>

#include "modeldefn/fillet/records/Records.h"

// Building, linking, finding and freeing the records of a fillet. What ends in _dbl frees a record
// with all it owns and clears the pointer to it; a missing record is no error.

zs_msf_header* zs_msf_header_bld(int rail_mode, double dist_tol, double angle_tol, int xsectType,
                                 const double* centralK, int xsect_mode);
void zs_msf_header_dbl(zs_msf_header** header);

// ---- Sides

void zs_msf_add_srf_to_multiSrf(zs_msf_header* header, nq_ob* srf, int side, int owned, int flip);
void zs_msf_multiSrf_srf_dbl(zs_msf_multiSrf* multiSrf, zs_msf_multiSrf_srf** entry);
void zs_msf_multiSrf_dbl(zs_msf_header* header, int side);
// The first entry made from this object, else the one at `index`, else null.
zs_msf_multiSrf_srf* zs_msf_find_srf_in_multiSrf(const zs_msf_header* header, const nq_ob* srf,
                                                 int side, int index);
int zs_msf_srf_to_index(const zs_msf_multiSrf_srf* entry, const zs_msf_multiSrf* multiSrf);  // -1
zs_msf_multiSrf_srf* zs_msf_index_to_srf(int index, const zs_msf_multiSrf* multiSrf);
int zs_msf_find_i_in_arr(int value, int n, const int* values);  // 1 when it is among them

// ---- Rails

// Takes the curves over.
void zs_msf_add_cenRail_piece(zs_msf_header* header, nq_curve* crv, nq_curve* uv_crv0,
                              nq_curve* uv_crv1, zs_msf_multiSrf_srf* srf0,
                              zs_msf_multiSrf_srf* srf1);
void zs_msf_cenRail_dbl(zs_msf_header* header);
// Gives the header an empty free-rail record; one that has pieces must be freed before. `ext_opt`
// is three values or null.
void zs_msf_freeRail_init(zs_msf_header* header, int crv_opt0, int crv_opt1, int has_ext_opt,
                          const int* ext_opt, int ff_opt0, int ff_opt1, int ff_opt2, int ff_opt3);
void zs_msf_freeRail_dbl(zs_msf_header* header);

// ---- Cross-sections

// Copies deg + 1 points; null when a section cannot hold them. Arrays that are null count as 0.
zs_msf_xsection* zs_msf_new_xsection(double u, double r, int deg, zs_msf_multiSrf_srf* srf0,
                                     zs_msf_multiSrf_srf* srf1, const double* uv0,
                                     const double* uv1, const double* centre, const double* ctl);
// Takes x over and links it behind `after` (null: the last). Behind the last, a u below the
// first's makes it the first. Returns x.
zs_msf_xsection* zs_msf_add_xsection(zs_msf_header* header, zs_msf_xsection* x,
                                     zs_msf_xsection* after);
void zs_msf_xsections_dbl(zs_msf_header* header);
void zs_msf_xsection_dbl(zs_msf_xsection** x);  // one that is in no header

// ---- Records of the special kinds

// Takes `profile` over; replaces the record that the header may have.
void zs_msf_init_profileDat(zs_msf_header* header, int profile_kind, nq_crvl* profile, int cont0,
                            double angle0, int cont1, double angle1);
void zs_msf_profile_data_dbl(zs_msf_header* header);
void zs_msf_tube_data_dbl(zs_msf_header* header);
void zs_msf_railWall_data_dbl(zs_msf_header* header);
void zs_msf_panelGap_data_dbl(zs_msf_header* header);
void zs_msf_panelGap_partingLineFun_dbl(zs_msf_header* header);
// Has no effect on a header that is no panel gap; reading then gives -1 and 0 to 1.
void zs_msf_panelGap_set_valid_uRange(zs_msf_header* header, double u0, double u1);
int zs_msf_panelGap_get_valid_uRange(const zs_msf_header* header, double* u0, double* u1);
zs_msf_align_data* zs_msf_bld_align_data();
void zs_msf_dbl_align_data(zs_msf_align_data** data);

// 1 when the header has this clip; a range that is null counts as 0 to 0.
int zs_msf_compare_clip_data(const zs_msf_header* header, int clip, const double* clip_range);

namespace msf {

// Each frees one stage of a job and all later ones.
void dropSides(zs_msf_header* header);
void dropRails(zs_msf_header* header);  // the centre rail and the free rails
void dropSections(zs_msf_header* header);
void dropSurfaces(zs_msf_header* header);

struct HeaderDeleter {
  void operator()(zs_msf_header* header) const { zs_msf_header_dbl(&header); }
};
using OwnedSection = std::unique_ptr<zs_msf_xsection>;  // one that is in no header
using OwnedHeader = std::unique_ptr<zs_msf_header, HeaderDeleter>;

}  // namespace msf
