#pragma once

#include "modeldefn/surfalign/engine/ColumnAlign.h"

// Which way the slave's sides leave the master, and how long its arms are beside the master's.

namespace surfalign {

// What an aligned column has to do to follow the curve that its end condition names.
struct EndDirection {
  double angle = 0;  // of the turn towards the edge's direction
  double sideCurvature = 0;
};

// For the station at an end of the edge. Both 0 where there is no such curve, or where it runs
// along the edge or back across it.
EndDirection zs_align_end_direction(const AlignJob& job, const nq_surface* slave, int condition,
                                    MasterDirection direction, const Station& station);

// The master's partial that the slave's cross curves follow at most places of the job's uv curve,
// or else one that leaves the curve to the slave's side.
MasterDirection zs_align_master_dir_vote(const AlignJob& job, const nq_surface* slave);

// The factor on the master's cross derivative with which the first tangent arm keeps its length;
// nothing when that derivative is 0.
std::optional<double> zs_align_end_arm_scale(const AlignJob& job, const nq_surface* slave);

MasterPoint masterEdgeEnd(const AlignJob& job, int end);
// A hundredth of the size of the slave: how near a boundary has to be, or a refit has to stay.
double searchTolerance(const nq_surface* slave);

}  // namespace surfalign
