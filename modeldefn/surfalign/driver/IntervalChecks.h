#pragma once

#include "nq/nq_records.h"

// 1 when the way from t0 to t1 on the master runs against the slave's edge, judged in the middle of
// both; else 0, also for missing input. Master edge -1 stands for the curve uvCrv on the master.
int zs_align_verify_master_crv_params(const nq_surface* slave, int edgeNo, const nq_ob* master,
                                      double t0, double t1);
int zs_align_verify_master_edge_params(const nq_surface* slave, int edgeNo,
                                       const nq_surface* master, int masterEdgeNo,
                                       const nq_ob* uvCrv, double t0, double t1);

// 0 and the largest distance between corresponding control points when a row of both surfaces is
// clamped and has the same degree and knots, and both or neither have weights; else -1 and 0.
int zs_srf_compare_common_CV_rows(const nq_surface* a, const nq_surface* b, int edgeNo, int depth,
                                  double* maxDist);
