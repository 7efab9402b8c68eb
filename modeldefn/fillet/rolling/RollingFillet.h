#pragma once

#include "modeldefn/fillet/rails/OneRail.h"

// The fillet that a ball leaves behind as it rolls between two sides, each a set of surfaces or
// faces. One that is given twice spoils the rail. The result is `filSrf` of the header;
// trim/TrimCurves.h tells how it gets into a solid. Sides that meet in two places have no rail:
// each place needs a call with its edges (RoundEdge.h).

// Builds *header when it is null, else does again what depends on a changed argument; the caller
// frees it, also after a failure. The surfaces are borrowed; other ones are read only by a new
// header or with `reset`. A flip puts the fillet opposite to its object's normal. The law is copied
// and gives the radius or chord, its whole domain standing for the rail; `radius` should then be
// near its values. See SectionKinds.h for chordType and the sections, FitOptions for the fit.
// The default section is a cubic. Whatever dist_tol is, it leaves the true round by 0.0003 of the
// radius between sides at right angles and by 0.006 at 30 degrees; kSexticArc by 0.000006 at most.
// That holds for a ball's radius: sized by a chord or setback, kSexticArc is as rough as the cubic.
// `clip_range` is the wanted part of the rail, 0 to 1. Beyond these the fillet is extended as far
// as one of its sides goes, or goes on round a closed edge, up to the whole of it. Lengths below
// NQ_tol_dist count as 0, so that has to suit the unit, too: a thousandth of its value for models
// in metres. A dist_tol below 50 NQ_tol_dist counts as that, which the header then holds: for parts
// of a watch make NQ_tol_dist smaller.
//
// 1 built; 2 built, but outside the tolerances (see `max_dev`), folded over, if only in a tiny place
// (`max_dev` doesn't show that), across a stretch where the ball has no place, or only on a part of
// the rail; 0 nothing had changed.
// -1 no rail, -2 no sections, -3 no surface, -4 no extension beyond the rail, -10 aborted. With -3
// the ball may roll round a sharp edge where a side ends, as at a wing's trailing edge: clip the
// ends of the rail.
int zs_msf(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1, nq_ob* const* srfs1,
           const int* flips1, int reset, double dist_tol, double angle_tol, double radius,
           const nq_spline* radius_law, int chordType, double chord, int xsectType,
           const double* centralK, int xsect_mode, int xsect_mode_opt, int fit_split_mode,
           int fit_split_side, double fit_split_dist, int fit_pass_max, int fit_u_max,
           int fit_u_degree, int fit_join_mode, int bez, int clip, const double* clip_range,
           zs_msf_header** header);

// Stores the arguments, and frees what they undo: 1 for a header that existed, 0 for a new one.
int zs_msf_init(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1, nq_ob* const* srfs1,
                const int* flips1, int reset, double dist_tol, double angle_tol, double radius,
                const nq_spline* radius_law, int chordType, double chord, int xsectType,
                const double* centralK, int xsect_mode, int xsect_mode_opt, int fit_split_mode,
                int fit_split_side, double fit_split_dist, int fit_pass_max, int fit_u_max,
                int fit_u_degree, int fit_join_mode, int bez_spans, int clip,
                const double* clip_range, zs_msf_header** header);

namespace msf {

struct FilletSize {
  double radius = 0;
  const nq_spline* law = nullptr;
  int chordType = 0;
  double chord = 0;
};

struct SectionShape {
  int xsectType = 0;
  const double* centralK = nullptr;  // two values; null: 0
  int mode = 0, mode_opt = 0;
};

// The arguments of zs_msf.
struct RollingInput {
  SideInput sides[2];
  int reset = 0;
  double dist_tol = 0, angle_tol = 0;
  FilletSize size = {};
  SectionShape shape = {};
  FitOptions fit = {};
  int clip = 0;
  const double* clip_range = nullptr;
};
int rollingFillet(const RollingInput& input, zs_msf_header** header);  // as zs_msf
int initRolling(const RollingInput& input, zs_msf_header** header);    // as zs_msf_init

// The part of the set-up that all fillets with a centre rail share: the header itself, its sides
// and tolerances. A side with an object that is no surface or face stays empty.
zs_msf_header* setUpSides(const RollingInput& input, zs_msf_header** header);
// Stores the shape and brings the sections up to date.
void setSectionShape(zs_msf_header* header, const SectionShape& shape);

}  // namespace msf
