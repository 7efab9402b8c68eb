#pragma once

#include "modeldefn/surfalign/Values.h"

// The rows of control points that run along an edge of a surface in space, and small operations on
// control points. Edges: 0 v = vmin, 1 u = umax, 2 v = vmax, 3 u = umin. Depth 0 is the edge's own
// row; every row runs as its parameter rises. What a function returns is the caller's.

// A curve with the knots and weights of the edge; null when there is no such row.
nq_spline* zs_get_CV_row_from_srf(const nq_surface* srf, int edgeNo, int depth);
// The surface first gets the knots that the row has in addition. Weights stay.
void zs_set_srf_CV_row_from_bs(nq_surface* srf, const nq_spline* row, int edgeNo, int depth);
// Largest distance between corresponding points of a row; 0 when the rows do not correspond.
double zs_srf_measure_CV_movment(const nq_surface* a, const nq_surface* b, int edgeNo, int depth);

// Turns the surface in place so that the edge is edge 0, and back.
void zs_srf_map_edgeNo_to_edge0(int edgeNo, nq_surface* srf);
void zs_srf_undo_map_edgeNo_to_edge0(int edgeNo, nq_surface* srf);
// The piece behind the stretch of an edge from t0 to t1, which is its edge 0 and has the u interval
// of `reference`. Null when the stretch is empty.
nq_surface* zs_srf_edge_interval_to_edge_0(const nq_surface* srf, const nq_surface* reference,
                                           int edgeNo, double t0, double t1);
void zs_srf_edge_uv_ends(const nq_surface* srf, int edgeNo, double t0, double t1, double uv0[2],
                         double uv1[2]);

// Point by point: a + b for a sign above 0, else a - b. Nothing happens when b has fewer points in
// a direction. The cached box is the caller's to drop.
void zs_srf_add_or_sub_srf(nq_surface* a, const nq_surface* b, int sign);
// a - b for a sign below 0, else a + b. Nothing happens unless dimensions and counts are equal.
void zs_bs_add_or_sub_bs(nq_spline* a, const nq_spline* b, int sign);
void zs_srf_zero_CVs(nq_surface* srf);

// Keeps the control points, and drops their weights.
void zs_bs_drop_rational(nq_spline* bs);
nq_surface* zs_srf_drop_rational(const nq_surface* srf);

// 1 for a surface or a face, -1 for a reversed face, 0 for anything else. The outputs borrow.
int zs_srfobj_face_and_srf(const nq_ob* object, nq_face** face, nq_surface** srf);

// The degree m, m (m - 1), m (m - 1) (m - 2), and how far the knots of the second to fourth control
// point lie behind the first one's; 0 for points that do not exist.
void zs_bs_start_deriv_factors(const nq_spline* bs, int* m, int* m2, int* m3, double* d1,
                               double* d2, double* d3);
