#pragma once

#include "modeldefn/surfalign/engine/AlignJob.h"

// Aligns a slave's edge 0: its cross curves are aligned at a hundred or more stations, and new rows
// are fitted through them. All functions return an AlignResult.

namespace surfalign {

// `contact` becomes the contact curve in the modes that search the whole master. After a failure
// the slave is unchanged, but for a refit, and unless only that curve is missing.
int zs_align_srf_engine(const AlignJob& job, nq_surface* slave, OwnedCurve& contact);

// Tells where the columns at equal steps would go.
int alignedColumns(const AlignJob& job, const nq_surface* slave, int count,
                   std::vector<Station>& stations);
// The first and the last of them.
int alignedEndColumns(const AlignJob& job, const nq_surface* slave, std::array<Column, 2>& ends);
// Whether the far edge of an aligned slave of four rows leaves room for a third order.
bool hasRoomForThirdOrder(const AlignJob& job, const nq_surface* slave);

}  // namespace surfalign
