#pragma once

#include "modeldefn/fillet/rails/OneRail.h"

// The set-up of profile fillets. It builds *header when that is null (result 0), or frees what a
// change undoes (1); surfaces and rails are read as zs_msf_init_1rail does. See msf::ProfileInput.
//
// -1 for bad surfaces or rails, -4 for unusable profiles, -10 after an abort; the header is the
// caller's then too.

int zs_msf_init_profile(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                        nq_ob* const* srfs1, const int* flips1, int crvCount0, const int* idx0,
                        const nq_curve* const* crvs0, int crvCount1, const int* idx1,
                        const nq_curve* const* crvs1, int rebuild, double distTol, double angleTol,
                        int crvOpt0, int crvOpt1, int profileKind, const nq_crvl* profiles,
                        int cont0, double angle0, int cont1, double angle1, int extendedEnds,
                        int splitMode, int splitSide, double splitDist, int passMax, int uMax,
                        int uDegree, int joinMode, int bezSpans, zs_msf_header** header);

int zs_msf_init_profile_1rail(int count0, nq_ob* const* srfs0, const int* flips0, int crvCount0,
                              const int* idx0, const nq_curve* const* crvs0, int rebuild,
                              double distTol, double angleTol, int crvOpt0, const nq_crvl* profiles,
                              int cont0, int splitMode, int splitSide, double splitDist,
                              int passMax, int uMax, int uDegree, int joinMode, int bezSpans,
                              zs_msf_header** header);

namespace msf {

// How the sections meet a side.
struct Continuity {
  int cont = 0;      // G0 to G3, or kAtFixedAngle
  double angle = 0;  // that angle, in degrees above the tangent plane
};

struct ProfileInput {
  int sideCount = 2;  // 1: the profiles keep their shape and size, and their far ends are free
  SideInput sides[2];
  int reset = 0;
  double dist_tol = 0, angle_tol = 0;
  int crv_opt[2] = {};
  int kind = 0;  // kChordalPlacement: profiles are scaled with their chord; else they follow side 0
  // Polynomial curves in space of one piece each, from side to side in either direction. Copied.
  // With one side, a far end that lies on its surface, too, gives -4.
  const nq_crvl* profiles = nullptr;
  Continuity meets[2] = {};
  int extended_ends = kNoEnd;  // where the fillet reaches as far as the longer rail
  FitOptions fit = {};
};
ProfileInput oneRailProfileInput(const SideInput& side, int reset, double dist_tol,
                                 double angle_tol, int crv_opt, const nq_crvl* profiles, int cont,
                                 const FitOptions& fit);
int initProfile(const ProfileInput& input, zs_msf_header** header);

}  // namespace msf
