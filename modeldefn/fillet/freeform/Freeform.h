#pragma once

#include "modeldefn/fillet/rails/OneRail.h"

// Free-form fillets: the caller draws both contact curves, and the sections between them meet each
// side with a continuity from G0 to G3.

// Builds *hdr when it is null, else does again what depends on a changed argument; surfaces and
// rails are read as zs_msf_init_1rail does. See msf::FreeformInput for the options.
//
// 1 built; 2 built, but not within the tolerance or upside down somewhere; 0 nothing had changed.
// -1 bad surfaces or rails (the header is freed), -2 no sections, -3 no surface, -10 aborted.
int zs_msf_ff(int nsrf0, nq_ob* const* srfs0, const int* flags0, int nsrf1, nq_ob* const* srfs1,
              const int* flags1, int npiece0, const int* piece_srf0,
              const nq_curve* const* piece_crv0, int npiece1, const int* piece_srf1,
              const nq_curve* const* piece_crv1, int reset, double dist_tol, double angle_tol,
              int ends, int crv_opt0, int crv_opt1, int ff_opt0, int ff_opt1, int unused,
              int ff_opt3, int side0_mode, int side0_code, int side0_fallback, int side1_mode,
              int side1_code, int side1_fallback, int xsectType, const double* centralK,
              int shoulder, int fit_split_mode, int fit_split_side, double fit_split_dist,
              int fit_pass_max, int fit_u_max, int fit_u_degree, int fit_join_mode, int bez_spans,
              zs_msf_header** hdr);

// The set-up alone: 0 for a new header, 1 for one that existed, else -1 or -10.
int zs_msf_init_ff(int nsrf0, nq_ob* const* srfs0, const int* flags0, int nsrf1,
                   nq_ob* const* srfs1, const int* flags1, int npiece0, const int* piece_srf0,
                   const nq_curve* const* piece_crv0, int npiece1, const int* piece_srf1,
                   const nq_curve* const* piece_crv1, int reset, double dist_tol, double angle_tol,
                   int ends, int crv_opt0, int crv_opt1, int ff_opt0, int ff_opt1, int ff_opt2,
                   int ff_opt3, int side0_mode, int side0_code, int side0_fallback, int side1_mode,
                   int side1_code, int side1_fallback, int xsectType, const double* centralK,
                   int shoulder, int fit_split_mode, int fit_split_side, double fit_split_dist,
                   int fit_pass_max, int fit_u_max, int fit_u_degree, int fit_join_mode,
                   int bez_spans, zs_msf_header** hdr);

// For a header without sections. 1 when all its sections can have a shoulder, and `xsect_mode`
// says so; 0 when one cannot; -1 when there are too few to tell.
int zs_msf_ff_shoulder_test(zs_msf_header* header);

namespace msf {

// The direction in which the sections leave a rail.
struct Leaving {
  // 1 at right angles; 2 along the iso-lines if the rail follows one, else as `fallback` says. Any
  // other: towards the other rail, unless that passes to the other side of this one; then to one
  // side as PassingRail.h has it.
  int mode = 0;
  int code = 0;  // 1 towards normal x tangent, 2 opposite; 0: where the other rail lies
  int fallback = 0;
};

struct FreeformInput {
  SideInput sides[2];
  int reset = 0;
  double dist_tol = 0, angle_tol = 0;
  int ends = kNoEnd;  // where the fillet reaches as far as the longer rail
  int crv_opt[2] = {};
  int ff_opt[4] = {};  // see zs_msf_freeRail_sync
  Leaving leaving[2] = {};
  int xsectType = 17;                // see SectionKinds.h; 8 stands for G1 and 9 for G2
  const double* centralK = nullptr;  // two factors of the arms' lengths, which null makes 0
  int shoulder = 0;                  // kShoulderMode: if all sections can; any other but 0: always
  FitOptions fit = {};
};
int freeform(const FreeformInput& input,
             zs_msf_header** header);  // zs_msf_ff, which sets ff_opt[2]

}  // namespace msf
