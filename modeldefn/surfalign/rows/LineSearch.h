#pragma once

#include "nq/nq_records.h"

// Where a line through P along D meets a surface or comes nearest to a curve on it, and parts of
// vectors along and across a direction. Directions may have any length.

// The crossing nearest to P on either side, or else the point of the surface's edges that is
// nearest to the line. 0 found, 1 not.
int zs_srf_project_pt_along_dir(const double* P, const double* D, const nq_surface* srf, double tol,
                                double uv[2]);
// The first hit with the smallest gap, if that is below the bound. 1 picked, 0 none.
int zs_hits_pick_nearest(const nq_csx* hits, double bound, double uv[2]);

// The point between t0 and t1 of an edge, or of a curve in the parameter plane, that is nearest to
// the line. 0 done, 1 when it runs parallel to the line there.
int zs_srf_edge_closest_to_line(const double* P, const double* D, const nq_surface* srf, int edgeNo,
                                double t0, double t1, double uv[2]);
int zs_pcrv_closest_to_line(const double* P, const double* D, const nq_surface* srf,
                            const nq_ob* pcrv, double t0, double t1, double uv[2]);
// The distance of the curve's point at t from its foot on the line; `foot` may be null.
double zs_pcrv_pt_dist_to_line(const nq_surface* srf, const nq_ob* pcrv, double t, const double* P,
                               const double* D, double* foot);

// Scales the part of V across A; turns the part along A round.
void zs_vec_scale_perp_part(double* V, const double* A, double factor, int dim);
void zs_vec_flip_along_part(double* V, const double* A, int dim);
// Slides C along the direction from A to B until it lies `length` beyond A.
void zs_CV_set_arm_along_dir(const double* A, const double* B, double* C, double length, int dim);
