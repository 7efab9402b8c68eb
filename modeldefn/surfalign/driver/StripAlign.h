#pragma once

#include "nq/nq_records.h"

// Lays a whole spline onto a master, a surface or a face, along the master's normals. With
// `smooth` 1 its control points are fitted to the contact curve anew, with 0 they stay spaced as
// they are. The other arguments are those of zs_srf_align_srf.
//
// 0, with the new spline and the contact curve in the master's parameter plane, both the caller's,
// and the largest distance that is left; else -1 and two nulls.
int zs_crv_align_srf_projNormal(const nq_spline* slave, const nq_ob* master, int smooth,
                                int careful, int fitCount, double distTol, nq_curve** contact,
                                nq_spline** aligned, double* maxDist);
