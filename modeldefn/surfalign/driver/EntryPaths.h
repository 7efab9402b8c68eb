#pragma once

#include "modeldefn/surfalign/engine/AlignJob.h"

// The ways from an edge 0 to the engine, and round it.

namespace surfalign {

// Runs the engine; three times when the options ask for lengths of the arms at the ends, and then
// the slave is unchanged after a failure. An AlignResult.
int zs_align_srf_edge_dispatch(const AlignJob& job, nq_surface* slave, OwnedCurve& contact);

enum QuickStage : int { kCopyMasterColumns = 1, kFollowMasterColumns = 2, kFollowMasterHull = 3 };

// Aligns by the master's control net alone. False, and the slave is unchanged, when the stage does
// not apply to the job or fails.
bool zs_align_srf_quick_path(const AlignJob& job, QuickStage stage, nq_surface* slave);

}  // namespace surfalign
