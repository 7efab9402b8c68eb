#pragma once

#include "modeldefn/surfalign/rows/AlignSlider.h"

// The arms of a surface's columns of control points. End 0 of an edge has the lower parameter.

// The curve across the edge at one end, starting on it. The caller's; null when there is no edge.
nq_spline* zs_srf_align_srf_extract_outer_edge(const nq_surface* srf, int edgeNo, int end);

// What curve/EndArms.h does, for that curve. In modes 0 and 1 the curvature point cannot be pulled.
double zs_srf_align_srf_get_tan_CV_armLen(const nq_surface* srf, int edgeNo, int end);
double zs_srf_align_srf_get_k_CV_armLen(const nq_surface* srf, int edgeNo, int end);
void zs_srf_align_srf_pull_tan_CV(const nq_surface* srf, int edgeNo, int end, double armLen,
                                  const double* target, double* point, double* scaledArmLen);
void zs_srf_align_srf_pull_k_CV(const nq_surface* srf, int edgeNo, int end, double armLen, int mode,
                                const double* target, double* point, double* scaledArmLen);

// Gives the inner columns at edge 0 the lengths of the options' laws: their control values if there
// is one for each column, else their values at the columns' places. 1 done, 0 no law applies.
int zs_align_correct_srf_CV_armLens(nq_surface* slave, int continuity,
                                    const zs_alignSlider* options);

// Puts the row at edge 0 back on that of `fitSrfCopy`, takes the arms along and pulls them to the
// master. 0 done; -1 and unchanged when there is no such row.
int zs_align_restore_POS_to_preAlign(int continuity, const nq_ob* master, nq_surface* slave,
                                     const zs_alignSlider* options, double* maxMove);
