#pragma once

#include "nq/nq_records.h"

// Derivatives across an edge of a surface, and third-order contact with a master.

namespace surfalign {

// Where the fourth control point of a cross curve starts from, and how it may move.
enum ThirdRowOption : int {
  kFromItsPlace = 0,
  kFromItsNeighbours = 1,  // between the third and the fifth, by a weight
  kKeepingItsDistance = 2  // from the third; with a prescribed direction as the first
};

}  // namespace surfalign

// New rows, the caller's: control point k is the derivative across edge 0 of the curve that column
// k spans. Null when the surface has too few rows.
nq_spline* zs_srf_get_first_deriv_bs(const nq_surface* srf);
nq_spline* zs_srf_get_second_deriv_bs(const nq_surface* srf);

// 1 when the first four points of every column advance along its tangent arm.
int zs_srf_check_D3_CVs_forward(const nq_surface* srf, int edgeNo);
// Moves row 3 so that the third derivative across the edge is 0. Nothing happens below degree 3.
void zs_srf_set_D3_to_zero(nq_surface* srf, int edgeNo);

// Moves row 3 of a slave that meets the master, a surface or a face, with G2, so that it has G3.
// The points move along `dir` in mode 1 and with two-stage option 1, along the normals of
// `reference` with two-stage option 2, and else along those of the control net.
//
// 0 done. Else the slave is unchanged: 1 for missing input, a degree below 3 across the edge or
// more than 100 points along it, 2 when a column has no solution.
int zs_srf_align_srf_G3(const nq_ob* master, nq_surface* slave, int edgeNo, int mode, int twoStage,
                        int option, double weight, const nq_surface* reference, const double* dir);

namespace surfalign {

// For a clamped slave that has G3 at edge 0 where its columns count most: moves the inner points of
// row 3, in any direction, so that it has G3 between those places too, as far as its knots allow.
void evenOutThirdOrder(const nq_surface* master, nq_surface* slave);

// Puts row 3 at the distance from row 2 that it has in `before`, on the same places, times what the
// tangent arms have lost since.
void restoreThirdLeg(const nq_surface* before, nq_surface* slave);

// How far row 2 of a slave that has G1 at edge 0 lies from G2, or row 3 of one that has G2 from G3:
// the root of the mean square, as a share of their arms if the rows lay at even distances. 0 below
// that degree.
double contactMiss(int order, const nq_surface* master, const nq_surface* slave);

}  // namespace surfalign
