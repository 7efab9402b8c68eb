#pragma once

#include <span>

#include "modeldefn/fillet/records/Settings.h"

// The set-up of fillets that follow one rail on the surfaces of side 0.

// Builds a header of the kind when *header is null (result 0), or updates the given one (1) and
// frees the results that a change undoes. Surfaces and rails are read only when the header has
// none; `reset` sees to that, and so do other flips of the same surfaces. The surfaces are
// borrowed, the curves and the law copied. A flag is the surface's `flip`, or 2 to leave it out.
//
// -1 for a surface that is none and for a rail that names none or runs outside it, -10 after an
// abort; the header is the caller's then too.
int zs_msf_init_1rail(int kind, int nSrfs, nq_ob* const* srfs, const int* flags, int nRails,
                      const int* railSrfIdx, const nq_curve* const* rails, int reset,
                      double dist_tol, double angle_tol, int crv_opt, double radius,
                      const nq_spline* radius_law, int fit_split_mode, int fit_split_side,
                      double fit_split_dist, int fit_pass_max, int fit_u_max, int fit_u_degree,
                      int fit_join_mode, int bez_spans, int extended_ends, zs_msf_header** header);

namespace msf {

// The surfaces of one side and the rail on them, as an entry point receives them.
struct SideInput {
  int nSrfs = 0;
  nq_ob* const* srfs = nullptr;
  const int* flags = nullptr;
  int nRails = 0;
  const int* railSrfIdx = nullptr;
  const nq_curve* const* rails = nullptr;
};

// Whether each of the input's rails is a curve that runs on the surface it names.
bool railsAreSound(const SideInput& input);

// Whether a surface that the header has comes with another flip than before.
bool flipsDiffer(const zs_msf_header* header, std::span<const SideInput> sides);

// Gives a side that has no surfaces those of the input. False, and none are added, when one is
// no surface or face, or a rail lies on one that is left out.
bool addSideSurfaces(zs_msf_header* header, int side, const SideInput& input);

// Appends copies of the input's rails to a header that has their surfaces and a free-rail record.
// False for a rail that is none or names no surface.
bool addRailPieces(zs_msf_header* header, int side, const SideInput& input);

struct OneRailInput {
  int kind = kTube;
  SideInput side;
  int reset = 0;
  double dist_tol = 0, angle_tol = 0;
  int crv_opt = 0;
  double radius = 0;
  const nq_spline* radius_law = nullptr;
  FitOptions fit;
  int extended_ends = kNoEnd;
};
int initOneRail(const OneRailInput& input, zs_msf_header** header);  // as zs_msf_init_1rail

}  // namespace msf
