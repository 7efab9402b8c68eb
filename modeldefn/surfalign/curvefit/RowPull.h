#pragma once

#include "modeldefn/surfalign/rows/CurveEntity.h"

// Makes rows 0 to `depth` at edge 0 of the slave follow those of a fit surface over the same u
// interval; the slave keeps its knots. With `endTangents` the arms at the ends of each row, from
// degree 3 on, get the directions of the fit row's ends.
void zs_align_slaveSrf_to_fitSrf(nq_surface* slave, const nq_surface* fitSrf, int depth,
                                 int endTangents);

// Pulls the inner control points so that the spline comes nearer to the curve. 1 done; 0 and
// unchanged when it has fewer than four.
int zs_align_pull_CVs_to_crvEntity(nq_spline* bs, const zs_crvEntity* entity, int rounds,
                                   int reserved);
