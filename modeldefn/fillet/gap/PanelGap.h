#pragma once

#include "modeldefn/fillet/gap/GapData.h"
#include "modeldefn/fillet/rolling/RollingFillet.h"

// Panel gaps: the rounded edges of two panels with a narrow gap between them. A primary fillet or
// tube places the first edge, a gap of mode 1 builds it, and a gap of mode 2 builds the other edge
// from that one. See GapData.h. At corners of the tube's rail both have mitres between surfaces.

// The sections of a rolling fillet, without surfaces; the arguments are those of zs_msf and of
// msf::GapShape. 0 when it has them, -1 no rail, -2 no sections, -10 aborted.
int zs_msf_primary_fillet(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1,
                          nq_ob* const* srfs1, const int* flips1, int reset, double dist_tol,
                          double angle_tol, double radius, const nq_spline* radius_law,
                          int chordType, double chord, int degree, int shapeKind, int chordChoice,
                          int modeRequest, int xsect_mode_opt, double k, zs_msf_header** hdr);

// An edge of the panel `srfs`, which the header uses again as zs_msf does. The flips say on which
// side of the panel the arcs have their centres; the radius counts in mode 2. When the primary has
// changed, `rebuild` must be 1, or the gap stays where it was.
//
// 1 built, or nothing had changed. -2 bad angle, -3 bad primary or pull direction, -4 no parting
// line or no sections, -5 no surface, -6 no extension, -7 no close-out, -10 aborted. Whether an
// edge meets its tolerance is told by `max_dev`, and by `has_hole` of its sections.
int zs_msf_panelGap_fillet(zs_msf_header* primary, int nSrfs, nq_ob* const* srfs, const int* flips,
                           int rebuild, double dist_tol, double angle_tol, int mode, int unused,
                           double radius, const nq_spline* radius_law, double width,
                           const nq_spline* width_law, int angle_mode, double angle,
                           const nq_spline* angle_law, const double* pull,
                           const nq_spline* pull_law, int coarse, int fit_split_mode,
                           int fit_split_side, double fit_split_dist, int fit_pass_max,
                           int fit_u_max, int fit_u_degree, int degree, int shapeKind,
                           int chordChoice, int modeRequest, int xsect_mode_opt, double k,
                           int fit_join_mode, int bez_spans, int clip, const double* clip_range,
                           int closeOut, double closeOut_len, const nq_spline* closeOut_law,
                           int closeOut_u_degree, int closeOut_u_max, zs_msf_header** header);

namespace msf {

struct GapShape {
  int degree = 3;       // across, up to 7
  int shapeKind = 0;    // 2: with the panel's curvature, else an arc
  int chordChoice = 0;  // of such sections; 2: they end without curvature
  int modeRequest = 0;  // not 0: their middle is shaped by the next two, see SectionKinds.h
  int mode_opt = 0;
  double k = 1;
};

struct PanelGapInput {
  SideInput panel;
  int rebuild = 0;
  double dist_tol = 0, angle_tol = 0;
  double radius = 0;
  const nq_spline* radius_law = nullptr;
  GapRequest gap = {};
  GapShape shape = {};
  FitOptions fit = {};
  int clip = 0;
  const double* clip_range = nullptr;
};
int panelGap(const PanelGapInput& input, zs_msf_header** header);  // as zs_msf_panelGap_fillet

}  // namespace msf
